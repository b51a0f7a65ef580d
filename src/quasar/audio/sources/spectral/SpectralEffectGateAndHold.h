#pragma once
#include "quasar/Types.h"
#include "quasar/audio/sources/spectral/SpectralEffect.h"

namespace QuasarAudioLib2 {

// "Bloom", "Cloud" and "Gate": each bin has an envelope of its own. A bin that is loud enough starts: it keeps the
// value that it had then (in clouds 0.01), fades in, holds and fades out. Except in gates, it then rests before it can
// start again.
class SpectralEffectGateAndHold final : public SpectralEffect
{
public:
    SpectralEffectGateAndHold(SpectralEffectType eType, VXRandomnessSource& random) : m_eType(eType), m_Random(random)
    {}

private:
    enum Stage : int { kIdle, kAttack, kHold, kRelease, kRest };

    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;
    float getOutputScalar() const override { return m_fOutputScalar; }

    bool IsCloud() const { return m_eType == kSpectralCloud; }
    int framesOf(float fSeconds) const;
    int restFrames();
    void findLoudest(Spectrum const& x);
    void start(int iBin, float fRe, float fIm);
    void beginRelease(int iBin);
    void advance(int iBin);

    const SpectralEffectType m_eType;
    VXRandomnessSource& m_Random;
    float m_fThreshold = 0.0f; // squared
    int m_iLoudest = 0;        // in clouds: how many bins of each frame may start, the loudest ones
    int m_iShift = 0;          // in blooms: a bin starts with the value of the one this far below it
    int m_iAttack = 0, m_iRelease = 0, m_iLeastRest = 0;
    // m_iHold, m_iOtherHold: frames to hold, the first without an attack, behind an attack anything between them
    int m_iHold, m_iOtherHold, m_iMostRest;
    bool m_bFirstWaits = false; // except in gates, bins rest before their first start
    float m_fOutputScalar = 2.0f;

    RandomPhases m_Phases;
    Spectrum m_Held;
    int m_aStage[Spectrum::kSize], m_aFrames[Spectrum::kSize]; // frames that are left of the stage
    float m_aGain[Spectrum::kSize], m_aStep[Spectrum::kSize];  // of attack and release
    float m_aDecay[Spectrum::kSize];                           // since the start
    bool m_aLoud[Spectrum::kSize];
};
}
