#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Two delays of up to two seconds (synced: four), one a side, that feed themselves and each other through a band pass.
// All of it belongs to the audio thread. A new time cross-fades, the levels glide.
class CStereoDelay : public CBasicFX
{
public:
    enum ERouting : long { kOff, kLeft, kRight, kSum, kDifference }; // the difference starts with the delay's own side
    struct TSide
    {
        float m_fMix, m_fTime;           // % and ms, or ms at 1 beat a minute
        float m_fFeedback, m_fCrossfeed; // %; crossfeed goes to the other side
        float m_fHighCut, m_fLowCut;     // Hz
        long m_lRouting;
    };

    CStereoDelay(float fFs, long lInputs, long lOutputs); // throws std::invalid_argument but for 1-1, 1-2 and 2-2

    long Coefficients(const TSide& left, const TSide& right, bool bSynced); // 0, or kOutOfRange when it had to clamp
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = CFadingDelay::kMaxFrames;

    enum EGlide { kMix, kFeedback, kCrossfeed, kFromLeft, kFromRight, kHighCut, kLowCut, kNumGlides }; // cuts: weights
    struct TDelay
    {
        explicit TDelay(float fFs);
        CFadingDelay m_Line;
        double m_dTime = 1.0; // samples, or samples at 1 beat a minute
        CGlide m_aGlides[kNumGlides];
        float m_fLowPass1 = 0.0f, m_fLowPass2 = 0.0f; // states of the one-pole filters
    };

    void Set(TDelay& delay, const TSide& side, long lOwn, bool bSynced, class CRangeCheck& clamp) const;
    void RunCuts(float (&aaWet)[2][kPiece], long lFrames);
    void ProcessPiece(float* const* ppIn, float* const* ppOut, long lFrames);

    TDelay m_aDelays[2];
    bool m_bSynced = false;
    bool m_bFresh = true; // nothing was played since the reset
    float m_fBPM = 120.0f;
};
}
