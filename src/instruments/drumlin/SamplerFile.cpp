/*
 * Lists the zones of a sampler instrument, and on request copies their sounds, through a single
 * query function of the host. ReadSamplerFile opens a handle, loads the file into it, walks the
 * zones from one to the next and closes the handle. ReadAudio fills in one zone's sound, and a
 * zone whose sound fails is dropped.
 */
#include "instruments/drumlin/SamplerFile.h"
#include "platform/Host.h"
#include <algorithm>

inline namespace vxdsp {

static bool ReadAudio(auto&& ask, long long llSample, TSampleShareData& sample)
{
    const int iChannels = int(ask(kSamplerSoundChannels, llSample, 0));
    // The mask keeps the low 31 bits, so the count can't be negative.
    const long lFrames = ask(kSamplerSoundFrames, llSample, 0) & 0x7FFFFFFF;
    sample.m_fSampleRate = float(ask(kSamplerSoundRate, llSample, 0));
    if (sample.m_fSampleRate < 1.0f || iChannels < 1 || iChannels > 2 || lFrames < 1)
        return false;
    const auto pSamples = std::make_shared<std::vector<float>>(size_t(iChannels * lFrames));
    if ((ask(kSamplerSoundData, llSample, reinterpret_cast<long long>(pSamples->data())) & 0xFFFF) != 0)
        return false;
    sample.m_pSamples = pSamples->data();
    sample.m_iChannels = iChannels;
    sample.m_lFrames = lFrames;
    // m_pSamples points into this vector, so the owner has to live as long as the sample does.
    sample.m_pOwner = pSamples;
    return true;
}

bool ReadSamplerFile(CHost* pHost, CFileRef const& file, std::vector<TSamplerZone>& vZones, bool bWithAudio,
                     size_t uMostZones)
{
    const long long llHandle = pHost ? pHost->SamplerInstrumentQuery(kSamplerOpen, 0, 0, 0) : 0;
    if (!llHandle)
        return false;
    const auto ask = [=](ESamplerQuery eWhat, long long llItem, long long llArgument) {
        return pHost->SamplerInstrumentQuery(eWhat, llHandle, llItem, llArgument);
    };
    const bool bLoaded = (ask(kSamplerLoadFile, reinterpret_cast<long long>(&file), 0) & 0xFFFF) == 0;
    // A zone of 0 ends the list. After a failed load the loop is skipped, but the handle is still
    // closed below.
    for (long long z = bLoaded ? ask(kSamplerFirstZone, 0, 0) : 0; z && vZones.size() < uMostZones;
         z = ask(kSamplerNextZone, z, 0)) {
        const long long llSample = ask(kSamplerZoneSound, z, 0);
        if (!llSample)
            continue;
        const auto number = [&](ESamplerQuery eWhat) { return int(ask(eWhat, z, 0)); };
        TSamplerZone zone = { {},
                              number(kSamplerZoneSoundLowKey),
                              number(kSamplerZoneSoundHighKey),
                              number(kSamplerZoneRootKey),
                              number(kSamplerZoneFixedPitch) != 0 };
        TSampleShareData& sample = zone.m_Sample;
        if (bWithAudio)
            sample.m_File = file;
        else if (auto const* const pFile = reinterpret_cast<CFileRef const*>(ask(kSamplerSoundFile, llSample, 0)))
            sample.m_File = *pFile;
        // MIDI velocities become 0 to 1: 127 gives 1, 64 about 0.504.
        sample.m_fVelLow = std::clamp(float(number(kSamplerZoneSoundLowVelocity)) / 127.0f, 0.0f, 1.0f);
        sample.m_fVelHigh = std::clamp(float(number(kSamplerZoneSoundHighVelocity)) / 127.0f, 0.0f, 1.0f);
        // Each level has its own upper limit before they are added: 36 and 5 give 30 + 5 = 35.
        sample.m_iGain = std::min(number(kSamplerZoneLevel), 30) + std::min(number(kSamplerZoneGroupLevel), 20);
        if (bWithAudio ? ReadAudio(ask, llSample, sample) : sample.m_File.IsValid())
            vZones.push_back(std::move(zone));
    }
    ask(kSamplerClose, 0, 0);
    return bLoaded;
}
}
