#pragma once
#include "platform/Lanes.h"
#include "quasar/audio/effects/KAEffect.h"

namespace QuasarAudioLib2 {

// Up to 32 all-passes of first order, whose frequencies a sine sweeps
class Phaser final : public KAEffect
{
public:
    static constexpr int kMaxStages = 32;
    struct TSettings
    {
        int m_iStages = 4;
        float m_fRate = 0.0f;      // Hz
        double m_dPhase = -1.0;    // of the sweep at the block's start, 0 to 1; below 0: goes on from the last block
        float m_fCentre = 1000.0f; // Hz
        float m_fOctaves = 0.0f;   // that the sweep spans
        float m_fFeedback = 0.0f;  // 0 to 1
        float m_fSpread = 0.0f;    // 1: each stage lies 5 % above the one before
        float m_fMixFrom = 1.0f, m_fMixTo = 1.0f;
    };

    Phaser() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, int iFrames, float* pLeft, float* pRight);

private:
    struct TGlide // values at a block's end
    {
        float m_fLow, m_fWidth; // of the sweep, Hz
        float m_fFeedback;
        int m_iStages;
    };
    TGlide m_Last;
    bool m_bFresh = true;
    float m_fPhase = 0.0f;                          // of the sweep, in 2048ths
    TDouble2 m_aIn[kMaxStages], m_aOut[kMaxStages]; // of each stage, one frame ago; both channels
};

} // namespace QuasarAudioLib2
