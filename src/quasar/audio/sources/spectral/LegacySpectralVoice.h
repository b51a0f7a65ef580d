#pragma once
#include "quasar/audio/sources/spectral/OverlappedFrames.h"
#include "quasar/audio/sources/spectral/SpectralSettings.h"
#include <cstdint>

namespace QuasarAudioLib2 {

// Plays spectra that were analysed by old versions, as they sounded then: levels and frequencies at any time of the
// sound, from frames of 64 to 2048 samples, in mono. Phases follow from the frequencies of the loudest source; only at
// onsets they are those of the recording.
class LegacySpectralVoice
{
public:
    void reset();
    void stop();
    // See SpectralVoice::process
    void process(int iSource, SpectralSettings const& settings, float fSampleRate, SpectralWork& work, float* pLeft,
                 float* pRight, VXRandomnessSource& random);
    float const* getSpectralDisplayData(int iSource, int& iBins);

private:
    struct Source
    {
        bool m_bFirst; // m_aPhases may hold anything
        bool m_bOnset;
        float m_fOnsetTime, m_fTimeOffset; // seconds
        int m_iOnsetHint;
        int m_iFrameHint;
        uint32_t m_aPhases[Spectrum::kSize]; // 2^32 a turn
        OverlappedFrames m_Output;
    };

    void findOnset(Source& source, SpectralSettings::Source const& settings, int iBins, float fBlockSeconds);
    void addLevels(SpectralSettings::Source const& settings, float fTime, float fWeight, float const* pInverse,
                   bool bFrequencies, int iBins, int& iHint, float* pLevels, float* pHz) const;
    void computeFrame(int iSource, SpectralSettings const& settings, int iBins, float fWay, float fGain,
                      SpectralWork& work, VXRandomnessSource& random);

    int m_iShownSource = -1, m_iShownBins = 0;
    SpectralEffectPair m_aEffects[kQuasarSources];
    Source m_aSources[kQuasarSources]; // set by reset: memory that no note has needed is never touched
    float m_aShown[2 * Spectrum::kMaxBins];
};
}
