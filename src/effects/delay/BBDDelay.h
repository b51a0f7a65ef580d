#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/delay/BBDDelayLine.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// An analog echo: a bucket brigade between steep filters, with a compander against its noise. An LFO may modulate its
// clock. One channel, or two from one or two inputs. Belongs to the audio thread.
class CBBDDelay : public CBasicFX
{
public:
    static constexpr float kShortest = 15.0f, kLongest = 1000.0f; // ms

    struct TSettings
    {
        float m_fDry = 50.0f, m_fWet = 50.0f; // %
        float m_afTime[2] = { 35.0f, 35.0f }; // ms, by channel; synced: ms at 1 beat a minute
        bool m_bSynced = false;
        float m_fFeedback = 0.0f; // %
        float m_fDrive = 0.0f;    // dB
        long m_lStages = 8192;    // 2048 to 16384
        float m_fLowCut = 20.0f;  // Hz
        bool m_bHighPass = false; // false: a shelf of -15 dB
        float m_fHighCut = 4000.0f;
        float m_fRate = 0.05f, m_fDepth = 0.0f; // Hz, %
        float m_fPhase = 0.0f;                  // degrees by which the right channel's LFO is ahead
        CPolyLfo::EWave m_eWave = CPolyLfo::kSine;
        float m_fNoise = -60.0f; // dB
        bool m_bCompander = true;
        float m_fCapacity = 0.82f;   // microfarads at 10 kilohms: the compander's time constant
        bool m_bLevelled = true;     // compensates the drive's level: it makes the echo dirtier, not louder
        float m_fLevelDelay = 35.0f; // ms until the compensation is heard on the left; right: as much later as the echo
    };

    CBBDDelay(float fFs, long lInputs, long lOutputs);

    void Set(const TSettings& settings);
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; }
    void FollowSong(float fHertz, float fPhase); // rate and phase of the LFO, for the next block
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = CBBDDelayLine::kMaxFrames;

    struct TCompressor
    {
        float m_fDetected, m_fOutput; // m_fDetected follows the output
    };
    struct TChannel
    {
        TChannel(CProcData& procData, float fFs);
        CBBDDelayLine m_Line;
        CPolyLfo m_Lfo;
        CGlide m_Position; // the delay time, from kShortest to kLongest on a logarithmic scale
        CFadingDelay m_LevelDelay;
        TCompressor m_Compressor;
        float m_fExpander; // the level that it detects
        TRandomSequence m_Noise;
        alignas(64) float m_aSway[kPiece], m_aWet[kPiece], m_aFed[kPiece];
    };

    float TimeOf(long lChannel) const; // ms
    float PositionOf(long lChannel) const;
    void RunPiece(TProcessInfo& info, long lFrom, long lFrames);
    void RunClock(TChannel& channel, const TRamp& position, const TRamp& depth, float* pSteps, long lFrames) const;
    void Compress(long lFrames);
    void Expand(long lFrames);

    TSettings m_Set;
    float m_fBPM = 120.0f;
    CProcData m_ProcData;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    CBiquadChain m_LowCut, m_AntiAlias, m_Reconstruction;
    CGlide m_Dry, m_Wet, m_Feedback, m_Drive, m_Level, m_Depth;
    float m_fFirstLevel = 1.0f; // the level compensation before anything has passed m_LevelDelay
    float m_fFollow = 0.0f;     // smoothing weight of the compander, per frame
    bool m_bFresh = true;       // nothing was played since the reset
};
}
