#pragma once
#include "dsp/glide/DelayFade.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// A gain into a limiter at full scale that looks ahead: the gain that the loudest sample within the look-ahead needs is
// averaged over the same time, so that it arrives there smoothly. All channels share it.
class CEnergizerFX final : public CBasicFX
{
public:
    enum EParameter : long { kInputGain = 1, kLookahead, kAttack, kRelease }; // dB, ms

    CEnergizerFX(float fFs, long lChannels, long lMaxFrames, float fMaxLookahead);
    void Coefficients(long lParameter, float fValue);
    static long LookaheadFrames(float fMilliseconds, float fFs) { return long(fFs * fMilliseconds * 0.001f); }
    long GetProcessDelay() override { return m_lLookahead; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    void FindGains(const float* pPeaks, float* pGains, long lFrames);

    const long m_lMaxLookahead;
    long m_lLookahead = 0;
    float m_fAttack = 0.0f, m_fRelease = 0.0f; // ms
    float m_fAttackWeight = 1.0f, m_fReleaseWeight = 1.0f;

    CGlide m_Gain;
    CDelayFade m_Delay;
    std::vector<CHistoryBuffer> m_vSignals; // by channel
    CHistoryBuffer m_Peaks, m_Reductions;   // the loudest channel; 1 minus the gain that it needs
    double m_dReduction = 0.0;              // sum over the look-ahead
    long m_lSummed = 0;                     // number of frames in that sum
    float m_fEnvelope = 1.0f;
    CAlignedBuffer<float> m_Work, m_Gains, m_Loudest, m_Faded;
};
}
