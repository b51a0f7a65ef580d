#pragma once
#include <cstdint>

inline namespace vxdsp {

// What the machine is. For free memory see HVHardwareUtilities_HasEnoughMemoryFor in platform/SystemServices.h.
class HVHardwareUtilitiesProtocol
{
public:
    virtual ~HVHardwareUtilitiesProtocol() = default;
    virtual int SocFamily() = 0;      // -1: not known
    virtual int machineCpuType() = 0; // 0x0100000C: 64-bit Arm
    virtual unsigned long long physicalRAM() = 0;
};

class HVHardwareUtilities final : public HVHardwareUtilitiesProtocol
{
public:
    int SocFamily() override { return -1; }
    // On every machine: the code that asks for it runs on any processor here
    int machineCpuType() override { return 0x0100000C; }
    unsigned long long physicalRAM() override;
    static bool processIsTranslated() { return false; }
};

// Cores, and the threads that they run at once. False if the system doesn't tell.
bool NumberOfProcessors(int& iCores, int& iThreads);

// Whether code for registers of 64 bytes can run here and is faster
bool HasWideLanes();

// Counts memory for hosts that share it among processes. Here there is none, and callers do without.
namespace MemoryAvailability {
class Manager
{
public:
    static Manager* SharedInstance() { return nullptr; }
    virtual ~Manager() = default;
    virtual bool HasEnoughMemoryFor(unsigned long long uBytes) = 0;
};
}

// Posted on the default notification centre when memory runs short; from level 1 on caches are emptied
inline constexpr char kMemoryNotification[] = "VXHardwareDidReceiveMemoryNotification";
inline constexpr char kMemoryNotificationLevel[] = "VXHardwareMemoryNotificationLevel"; // key in its user information
}
