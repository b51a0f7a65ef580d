#pragma once
#include "platform/FileRef.h"
#include <functional>
#include <memory>
#include <optional>
#include <vector>

inline namespace vxdsp {

class HVHardwareUtilitiesProtocol;

namespace VXDSP {

// Takes a mix apart and writes a sound file for each stem. One extraction at a time, never on the audio thread.
class AudioSourceSeparationService
{
public:
    using TProgress = std::function<bool(float, std::optional<int>)>; // the share done, seconds left; false cancels

    // The order of the files
    enum EOutput { kCentre, kPercussion, kBass, kLeft, kRight, kAmbience, kNumOutputs };

    virtual ~AudioSourceSeparationService() = default;
    // Processes the frames from iFirst to before iEnd. Stems have the input's channels, two at most, and its bits per
    // sample. If it is cancelled or fails, there are no files; errno is then the error of a file, or else 0.
    virtual bool Process(CFileRef const& input, unsigned uFileType, unsigned uOutputRate, int iFirst, int iEnd,
                         std::vector<CFileRef> const& stems, TProgress const& fnProgress) = 0;
    virtual int GetNumStems() const { return 0; }
    virtual unsigned long long GetRequiredMemoryInBytes() const { return 0; }
};

struct AudioSourceSeparationServiceInfo
{
    std::vector<unsigned char> m_vStems; // what hosts call them
    unsigned long long m_ullMemory = 0;  // bytes
};

// Only kind 0 exists; all others have no stems and do nothing
class AudioSourceSeparationServiceFactory
{
public:
    virtual ~AudioSourceSeparationServiceFactory() = default;
    virtual AudioSourceSeparationServiceInfo GetServiceInfo(int iKind) const = 0;
    virtual std::unique_ptr<AudioSourceSeparationService> CreateService(int iKind) const = 0;
};
std::shared_ptr<AudioSourceSeparationServiceFactory> GetProductionAudioSourceSeparationServiceFactory();

// Whether the machine's processor and memory suffice
bool AudioSourceSeparationServiceIsAvailable(unsigned long long ullMemory, HVHardwareUtilitiesProtocol* pHardware);
bool AudioSourceSeparationServiceHasEnoughMemory(unsigned long long ullMemory); // always true on this platform

}
}
