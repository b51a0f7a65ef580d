#pragma once
#include "effects/modulation/ChannelLanes.h"
#include "effects/modulation/PhaseCatchUp.h"
#include "effects/modulation/PhaserStages.h"
#include "effects/modulation/SurroundPhase.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A phaser that sweeps itself: by two triangles, whose phases are spread over the speakers, and by an envelope
// follower, which can also change the rate of the first triangle. Mono to surround.
class CPhaserFX final : public CBasicFXPlusNew
{
public:
    struct TSettings
    {
        float m_fRate1 = 0.0f, m_fRate2 = 0.0f;     // Hz, to 50; below 0 the last rate stays: FollowSong sets it
        float m_fLfoMix = 0.0f, m_fFeedback = 0.0f; // %; an LFO mix of 100 is LFO 2 alone
        float m_fSweepStart = 40.0f, m_fSweepStop = 10000.0f; // Hz, 20 to 20000
        float m_fStages = 4.0f;                               // 4 to 12
        float m_fEnvelopeToRate = 0.0f;                       // %, -100 to 100, of LFO 1
        float m_fPhaseSpread = 0.0f;                          // degrees, -180 to 360
        float m_fMix = 0.0f;                                  // %; below 0 the phased sound is inverted
        float m_fEnvelopeDepth = 0.0f;                        // %, -100 to 100
        bool m_bWarmth = false, m_bFeedbackFilter = false;
        float m_fHighCut = 20000.0f, m_fLowCut = 20.0f; // Hz, of the feedback
        long m_lPhaseMode = 0, m_lRandomSeed = 0;       // see CSurroundPhase; another mode keeps the last one
        bool m_bExponential = false;
    };

    // eFormat 0: the usual layout for so many outputs. Throws std::invalid_argument for layouts that it can't serve.
    CPhaserFX(float fFs, long lInputs, long lOutputs, long lMaxFrames, TAudioBusFormat eFormat);

    long Coefficients(const TSettings& settings);          // kOutOfRange: something had to be clamped
    void SetLfoRate(long lLfo, float fHz);                 // LFO 1 or 2
    void FollowSong(long lLfo, float fHz, float fPhase);   // the phase of the next block's first frame, from 0 to 1
    void SetLfoSyncPoint(long lLfo, long lOffset);         // frames into the next block at which its cycle begins
    long RegionGate() const { return long(0.5f * m_fFs); } // frames that it may ring on
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256; // frames that are processed at once
    struct TLfo
    {
        double m_dPhase = 0.25; // cycles; at 0 the sweep is at its start, at 0.5 at its stop
        float m_fStep = 0.0f;   // cycles a sample
        long m_lSyncPoint = -1;
        CGlide m_Depth;
        CPhaseCatchUp m_CatchUp;
        CAlignedBuffer<float> m_vPhase;
    };

    void Core(float* pIn, float* pOut, long, long lChannel) override // notes the channel's buffers
    {
        m_Channels.SetInput(lChannel, pIn);
        m_Channels.SetOutput(lChannel, pOut);
    }
    void TakePhaseOffsets();
    void RunLfos(long lFrames, long lHeard);
    void FollowEnvelopes(long lFrames);

    CChannelLanes m_Channels;
    CPhaserStages m_Stages;
    CSurroundPhase m_SurroundPhase;
    TLfo m_aLfo[2];
    float m_fLfoMix = 0.0f, m_fMix = 0.0f, m_fEnvelopeDepth = 0.0f, m_fEnvelopeToRate = 0.0f;
    bool m_bStarts = true;
    CGlide m_MixGlide, m_EnvelopeGlide;
    CGlide m_OffsetGlide; // from the old phase offsets to the new ones
    // By groups of four channels
    std::vector<TFloat4> m_vOldOffset, m_vOffset; // of the phases, in cycles
    std::vector<TFloat4> m_vEnvelope;
    CAlignedBuffer<TFloat4> m_vPosition, m_vWet;
};
}
