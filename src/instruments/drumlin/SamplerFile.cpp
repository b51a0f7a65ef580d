#include "instruments/drumlin/SamplerFile.h"
#include "platform/Host.h"
#include <algorithm>

// What it is asked
enum EQuery : int {
    kOpen, kClose, kLoad, kFirstZone = 6, kNextZone = 8, kLowVelocity, kHighVelocity, kZoneLevel, kGroupLevel, kSample,
    kSampleFile, kLowKey, kHighKey, kRootKey, kFixedPitch, kChannels = 21, kFrames, kSampleRate, kAudio
};

static bool ReadAudio(auto&& ask, long long llSample, TSampleShareData& sample)
{
    const int iChannels = int(ask(kChannels, llSample, 0));
    const long lFrames = ask(kFrames, llSample, 0) & 0x7FFFFFFF;
    sample.m_fSampleRate = float(ask(kSampleRate, llSample, 0));
    if (sample.m_fSampleRate < 1.0f || iChannels < 1 || iChannels > 2 || lFrames < 1)
        return false;
    const auto pSamples = std::make_shared<std::vector<float>>(size_t(iChannels * lFrames));
    if ((ask(kAudio, llSample, reinterpret_cast<long long>(pSamples->data())) & 0xFFFF) != 0)
        return false;
    sample.m_pSamples = pSamples->data();
    sample.m_iChannels = iChannels;
    sample.m_lFrames = lFrames;
    sample.m_pOwner = pSamples;
    return true;
}

bool ReadSamplerFile(CHost* pHost, CFileRef const& file, std::vector<TSamplerZone>& vZones, bool bWithAudio,
                     size_t uMostZones)
{
    const long long llHandle = pHost ? pHost->SamplerInstrumentQuery(kOpen, 0, 0, 0) : 0;
    if (!llHandle)
        return false;
    const auto ask = [=](EQuery eWhat, long long llItem, long long llArgument) {
        return pHost->SamplerInstrumentQuery(eWhat, llHandle, llItem, llArgument);
    };
    const bool bLoaded = (ask(kLoad, reinterpret_cast<long long>(&file), 0) & 0xFFFF) == 0;
    for (long long z = bLoaded ? ask(kFirstZone, 0, 0) : 0; z && vZones.size() < uMostZones; z = ask(kNextZone, z, 0)) {
        const long long llSample = ask(kSample, z, 0);
        if (!llSample)
            continue;
        const auto number = [&](EQuery eWhat) { return int(ask(eWhat, z, 0)); };
        TSamplerZone zone = { {}, number(kLowKey), number(kHighKey), number(kRootKey), number(kFixedPitch) != 0 };
        TSampleShareData& sample = zone.m_Sample;
        if (bWithAudio)
            sample.m_File = file;
        else if (auto const* const pFile = reinterpret_cast<CFileRef const*>(ask(kSampleFile, llSample, 0)))
            sample.m_File = *pFile;
        sample.m_fVelLow = std::clamp(float(number(kLowVelocity)) / 127.0f, 0.0f, 1.0f);
        sample.m_fVelHigh = std::clamp(float(number(kHighVelocity)) / 127.0f, 0.0f, 1.0f);
        sample.m_iGain = std::min(number(kZoneLevel), 30) + std::min(number(kGroupLevel), 20);
        if (bWithAudio ? ReadAudio(ask, llSample, sample) : sample.m_File.IsValid())
            vZones.push_back(std::move(zone));
    }
    ask(kClose, 0, 0);
    return bLoaded;
}
