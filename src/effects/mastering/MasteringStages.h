#pragma once
#include "dsp/glide/Glide.h"
#include "effects/dynamics/Compressor.h"
#include "effects/dynamics/Limiter.h"
#include "effects/distortion/WaveShaper.h"
#include "effects/eq/match/MatchEQ.h"

inline namespace vxdsp {

// Findings of the analysis of a song, for every later run of the stages
struct TMasteringFindings
{
    enum EGain { kLeftGain, kRightGain, kLimiterGain, kNumGains = 20 };
    float m_afGains[kNumGains] = {}; // dB, in the order in which the stages take them
    float m_fWidth = 0.0f;
    // In LUFS: the recording, and the mastered song with the loudness at -1 and at 1
    float m_fOriginal = -14.0f, m_fSoftest = -15.0f, m_fLoudest = -13.0f;
};

// Gains of the middle and the sides for a width from -1 (mono) to 1
struct TWidthGains
{
    explicit TWidthGains(float fWidth);
    float m_fMid, m_fSide;
};

// What automatic mastering does to a stereo sound, stage by stage in this order and in place: width, tone, levels,
// compressors, a soft clipper and two limiters. One thread at a time, with blocks up to the size it was made for.
class CMasteringStages
{
public:
    static constexpr float kTarget = -14.0f; // LUFS, in the middle of the loudness range

    CMasteringStages(float fFs, long lMaxFrames);

    void SetWidth(float f) { m_fWidth = f; } // from -1 to 1, as the loudness
    void SetLoudness(float f) { m_fLoudness = f; }
    void SetGains(const TMasteringFindings& findings);
    void SetLimiterGain(float fDB) { m_fLimiterGain = fDB; }
    void Reset(); // also lets everything that glides jump

    void BeginBlock(long lFrames, long lPosition);
    void Widen(float** pp);
    void Match(float** pp) { Run(m_Match, pp); }
    void Balance(float** pp); // gains in front of the compressors
    void Compress(float** pp);
    void Clip(float** pp);
    void Limit(float** pp);

    CMatchEQFX& MatchEQ() { return m_Match; }
    long GetClipDelay() { return CWaveShaper::kLatency; }
    long GetDelay() { return m_Match.GetDelay() + GetClipDelay() + m_Limiter.GetDelay() + m_Limiter2.GetDelay(); }

private:
    void Run(CBasicFX& fx, float** pp);
    void Run(CGen& node, float** pp);
    void LoadReference();

    CProcData m_ProcData;
    CMatchEQAMFX m_Match;
    CCompressor m_Compressor, m_Compressor2;
    CWaveShaper m_Clipper;
    CLimiter m_Limiter, m_Limiter2;

    float m_fWidth = 0.0f, m_fLoudness = 0.0f, m_afGains[2] = {}, m_fLimiterGain = 0.0f; // dB
    CGlide m_Mid, m_Side, m_aGains[2], m_Loudness;
    float m_fHeardLoudness = 0.0f; // in this block
};
}
