#pragma once
#include <cstdint>

// What the machine is. Whether memory is left: HVHardwareUtilities_HasEnoughMemoryFor in platform/SystemServices.h.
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
    int machineCpuType() override { return 0x0100000C; } // everywhere: what asks runs on any processor here
    unsigned long long physicalRAM() override;
    static bool processIsTranslated() { return false; }
};

// Cores, and threads that they run at once. False when the system doesn't tell.
bool NumberOfProcessors(int& iCores, int& iThreads);

// Whether code for registers of 64 bytes can run and is faster
bool HasWideLanes();

// Counts memory for hosts that share it among processes. Ours don't, and whoever asks goes on without.
namespace MemoryAvailability {
class Manager
{
public:
    static Manager* SharedInstance() { return nullptr; }
    virtual ~Manager() = default;
    virtual bool HasEnoughMemoryFor(unsigned long long uBytes) = 0;
};
}

// Told on the default notification centre when memory runs short; from level 1 on caches are emptied
inline constexpr char kMemoryNotification[] = "VXHardwareDidReceiveMemoryNotification";
inline constexpr char kMemoryNotificationLevel[] = "VXHardwareMemoryNotificationLevel"; // in its user information
