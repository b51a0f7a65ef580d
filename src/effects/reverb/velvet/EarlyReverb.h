#pragma once
#include "dsp/blocks/Reverser.h"
#include "dsp/blocks/TrueTapeProc.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/velvet/CutPair.h"
#include "effects/reverb/velvet/EarlyPattern.h"
#include "effects/reverb/velvet/SwingSource.h"

inline namespace vxdsp {

// Early reflections: a pattern of echoes, some of them from the other side, diffused by allpasses. The input may also
// be played into them backwards, as from an old tape.
class CEarlyReverb
{
public:
    struct TSettings
    {
        TEarlyPattern::TSettings m_Pattern;
        float m_fCrossfeed = 0.0f, m_fDiffusion = 0.0f;     // 0 to 1
        float m_fLowCut = 20.0f, m_fHighCut = 20000.0f;     // Hz
        float m_fReversed = 0.0f, m_fReversedTime = 100.0f; // gain; ms, up to 300
        CSwingSource::TSettings m_Swing;
    };

    explicit CEarlyReverb(float fFs);
    void Set(const TSettings& settings);
    void Reset();
    void TickleMemory() const
    {
        for (const CReverbLine<float>& line : m_aInputs)
            line.TickleMemory();
    }
    void Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames); // in place too

private:
    static constexpr long kChunk = CSwingSource::kFrames, kPaths = 8;

    void AddReversed(const float* const (&apIn)[2], const TRamp& level, long lFrames);
    void Diffuse(float* const (&apSides)[2], const TSwing& swing, long lFrames);

    const float m_fFs;
    TSettings m_Settings;
    TEarlyPattern::TSettings m_Playing;
    TEarlyPattern m_Old, m_Now;
    CPlanFade m_Fade;
    bool m_bFresh = true;

    size_t m_uNow = 0;
    CReverbLine<float> m_aInputs[2];
    struct TPath
    {
        CSwingAllpass m_Spread;
        CReverbLine<float> m_Delay;
        long m_lSpread = 1, m_alTaps[2] = {}; // frames
        float m_fGain = 0.0f;
    };
    TPath m_aPaths[kPaths];
    CSwingSource m_SwingSource;
    TSwing m_Swing;
    CProcData m_ProcData;
    CReverser m_Reverser;
    CTrueTapeProc m_Tape;
    CCutPair m_Cuts;
    CGlide m_Reversed, m_Crossfeed, m_Diffusion;
    bool m_bReverses = false;
};
}
