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

// An analog echo: a bucket brigade between steep filters, with a compander against its noise. An oscillator may sway
// its clock. One channel, or two from one or two inputs. The audio thread's.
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
        bool m_bHighPass = false; // else a shelf that takes 15 dB
        float m_fHighCut = 4000.0f;
        float m_fRate = 0.05f, m_fDepth = 0.0f; // Hz, %
        float m_fPhase = 0.0f;                  // degrees that the right channel sways ahead
        CPolyLfo::EWave m_eWave = CPolyLfo::kSine;
        float m_fNoise = -60.0f; // dB
        bool m_bCompander = true;
        float m_fCapacity = 0.82f;   // microfarad: its time, at 10 kiloohms
        bool m_bLevelled = true;     // the drive makes it dirtier, not louder
        float m_fLevelDelay = 35.0f; // ms until that is heard on the left; on the right by as much later as the echo
    };

    CBBDDelay(float fFs, long lInputs, long lOutputs);

    void Set(const TSettings& settings);
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; }
    void FollowSong(float fHertz, float fPhase); // of the oscillator, in the next block
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = CBBDDelayLine::kMaxFrames;

    struct TCompressor
    {
        float m_fDetected, m_fOutput; // it follows its own output
    };
    struct TChannel
    {
        TChannel(CProcData& procData, float fFs);
        CBBDDelayLine m_Line;
        CPolyLfo m_Lfo;
        CGlide m_Position; // of the time between the shortest and the longest, in equal ratios
        CFadingDelay m_LevelDelay;
        TCompressor m_Compressor;
        float m_fExpander; // what it detected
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
    float m_fFirstLevel = 1.0f; // before anything has reached the end of the line
    float m_fFollow = 0.0f;     // of the compander, per frame
    bool m_bFresh = true;       // nothing was played since the reset
};
