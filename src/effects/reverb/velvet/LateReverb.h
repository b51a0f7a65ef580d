#pragma once
#include "dsp/spectral/Oversampler.h"
#include "effects/reverb/velvet/CutPair.h"
#include "effects/reverb/velvet/ReverbTank.h"
#include "effects/reverb/velvet/SwingSource.h"

inline namespace vxdsp {

// The tank with cuts and allpasses before it, at the host's rate or twice as much
class CLateReverb
{
public:
    static constexpr long kMaxAllpasses = 10;
    struct TSettings
    {
        CReverbTank::TSettings m_Tank;
        long m_lAllpasses = 4;
        float m_fFirstHalf = 0.75f, m_fSecondHalf = 0.625f; // gains of both halves of the allpasses
        float m_fLowCut = 20.0f, m_fHighCut = 20000.0f;     // Hz
        CSwingSource::TSettings m_Swing;
    };

    CLateReverb(float fFs, bool bMayDouble);
    void Set(const TSettings& settings) { m_Settings = settings; }
    void SetFreeze(bool bFreeze) { m_Tank.SetFreeze(bFreeze); }
    void SetDoubleRate(bool bOn) { m_bWanted = bOn; } // starts from silence
    void Reset();
    void TickleMemory() const { m_Tank.TickleMemory(); }
    void Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames); // in place too

private:
    // Host frames that are computed at once, and the latency: so the sound doesn't depend on the host's blocks
    static constexpr long kGrid = CSwingSource::kFrames, kMaxInner = 2 * kGrid;

    void BeginAtRate();
    void RunGrid();
    void RunAllpasses(float* const (&apSides)[2], long lFrames);

    const float m_fFs;
    bool m_bWanted = false, m_bPlaying = false; // twice the rate: as set, and as it plays
    TSettings m_Settings;
    COversampler m_Rate;
    CCutPair m_Cuts;
    CReverbLine<float> m_aaAllpasses[2][kMaxAllpasses];
    CReverbTank m_Tank;
    CSwingSource m_Swing;
    CGlide m_Fade, m_Input; // of output and input, for a change of the rate
    CPlanFade m_AllpassFade;
    struct TAllpasses
    {
        long m_lCount = 0;
        float m_aGain[kMaxAllpasses] = {};
        bool operator==(const TAllpasses&) const = default;
    };
    TAllpasses m_OldAllpasses, m_Allpasses;

    bool m_bFresh = true;
    size_t m_uNow = 0; // in frames of the inner rate
    float m_fInnerFs = 0.0f;
    long m_lFilled = 0;
    float m_aaIn[2][kGrid] = {}, m_aaOut[2][kGrid] = {};
};
}
