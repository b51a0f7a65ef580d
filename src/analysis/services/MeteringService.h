#pragma once
#include "dsp/spectral/LevelMeter.h"
#include "effects/metering/LoudnessMeter.h"
#include <array>
#include <memory>
#include <vector>

inline namespace vxdsp {

struct AudioBufferList;

// Loudness and true peaks of up to 8 channels, for hosts; of 3 or 5 channels only the peaks. One thread at a time.
// Peaks between samples are found 32 frames late: the last ones of a sound need as much silence behind it.
class VXDSPMeteringService
{
public:
    // kIntegrated and kRange need kLoudness
    enum EFlag : unsigned { kLoudness = 1, kIntegrated = 2, kRange = 4, kTruePeak = 8 };
    static constexpr unsigned kMaxChannels = 8;
    static constexpr float kNoLoudness = -100.0f, kNoPeak = -240.0f;

    VXDSPMeteringService(unsigned uChannels, float fFs, long lMaxFrames, unsigned uFlags);

    void Initialize(); // creates new meters
    void Reset();      // a new measurement; the integrated loudness changes with the next call of Process
    float Process(float** ppChannels, long lChannels, long lFrames); // any length; answers the momentary loudness
    float Process(AudioBufferList const& list, unsigned uFrames);

    float GetMomentary() const { return m_fMomentary; } // LUFS
    float GetMaxMomentary() const { return m_fMaxMomentary; }
    float GetShortTerm() const { return m_fShortTerm; }
    float GetMaxShortTerm() const { return m_fMaxShortTerm; }
    float GetIntegrated() const { return m_fIntegrated; } // too low until 0.4 s were heard
    float GetRange() const { return m_fRange; }           // LU; 0 before Process, -1 while too little was heard
    void GetLastTruePeakValues(float* pOut) const;        // of the last call, in dB; one for each channel
    void GetMaxTruePeakValues(float* pOut) const;
    float GetMaxTruePeakValueOfAllChannels() const;

private:
    const unsigned m_uChannels, m_uFlags;
    CProcData m_ProcData;
    std::unique_ptr<CLoudnessMeter> m_pLoudness;
    std::vector<std::unique_ptr<CLevelMeter>> m_vPeakMeters;
    float m_fMomentary, m_fMaxMomentary, m_fShortTerm, m_fMaxShortTerm, m_fIntegrated = kNoLoudness, m_fRange;
    std::array<float, kMaxChannels> m_afLastPeaks, m_afMaxPeaks;
};
}
