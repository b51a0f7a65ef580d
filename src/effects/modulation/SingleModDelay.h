#pragma once
#include "dsp/blocks/delay/SweptDelay.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/modulation/ModulationDelayParams.h"

inline namespace vxdsp {

// A delay that a signal moves, sample by sample, by up to a width beyond its base delay, with feedback, filters in
// front and a mix with the dry sound. The sound is written where it arrives and read at the moving place.
//
// De-warbling sends the mix through a second delay that moves the other way, so that dry and delayed sound bend their
// pitch by opposite halves; the whole is then late by up to the width.
class CSingleModDelay final : public CGen
{
public:
    // The line holds the next power of two samples. bFine: a sharper read tap, one sample later, and no width
    // above WidestSweep.
    CSingleModDelay(CProcData& procData, float fMaxDelayMs, bool bFine);
    static float WidestSweep(float fFs) { return 1500.0f * std::max(fFs / 48000.0f, 1.0f); } // samples

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* p) override { m_pInput = p ? p : m_pNullBuf; }
    void SetOutput(long, float* p) override { m_pOutput = p ? p : m_pDummyBuf; }
    void SetModulation(long, float* p) override { m_pModulation = p ? p : m_pNullBuf; } // -1 to 1, a value a sample
    void SetParameter(ModulationDelay::TParaID eID, float fValue);
    void SetBaseDelay(long lSamples); // exactly, 1 or more; kDelaySamples begins at 3
    void Reset() override;
    void Process() override;

private:
    // A value that approaches its target by the same part of the way in every sample
    struct TApproach
    {
        // The distance to the target shrinks to 0. Small steps of the value itself would get lost in rounding.
        float m_fTarget = 0.0f, m_fRest = 0.0f;
        void Set(float f)
        {
            m_fRest += m_fTarget - f;
            m_fTarget = f;
        }
        void Step(float fWeight)
        {
            m_fRest -= fWeight * m_fRest;
            m_fRest = std::abs(m_fRest) < 1e-4f ? 0.0f : m_fRest;
        }
    };

    void SetWidth(float fSamples);
    void Sweep(long lFrames);
    const float* ShiftsOfNewDelay(long lFrames);
    const float* DryWithAllpass(long lFrames);
    void DeWarble(long lFrames);
    void ModulateVolume(TRamp const& volume, long lFrames);

    const bool m_bFine;
    CSweptDelay m_Line;
    CInterpolatedDelayLine m_Counter; // for de-warbling
    long m_lLength, m_lWrite = 0;
    CBiquadChain m_Cuts;
    float *m_pInput = m_pNullBuf, *m_pOutput = m_pDummyBuf, *m_pModulation = m_pNullBuf;

    // Settings
    float m_fMix = 0.0f, m_fFeedback = 0.0f, m_fVolumeMod = 0.0f, m_fSmoothing, m_fAllpass = 0.0f;
    float m_fCounterDepth = 0.0f; // follows the mix
    float m_fLowCut = 20.0f, m_fHighCut = 20000.0f;
    bool m_bAllpass = false, m_bDeWarble = false, m_bDeWarbleBypass = false;
    long m_lDelay = 3;

    // Carried from block to block
    CGlide m_MixGlide, m_FeedbackGlide, m_VolumeGlide, m_AllpassGlide, m_AllpassCoeffGlide, m_CounterGlide,
        m_DepthGlide, m_VolumeJump;
    float m_fLastMod = 0.0f;
    TApproach m_Delay, m_Width;
    double m_dPosition = 0.0; // of the sweep, 0 to 1
    float m_aAllpass[2] = {};
    bool m_bStarts = true;

    CAlignedBuffer<float> m_vCut, m_vWidth, m_vSweep, m_vWet, m_vDry;
};
}
