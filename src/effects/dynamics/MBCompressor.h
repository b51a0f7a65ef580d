#pragma once
#include "framework/BasicFX.h"
#include "platform/HandOver.h"
#include "platform/Lanes.h"
#include <cmath>

inline namespace vxdsp {

// Multiband compressor with four bands. Each has an expander below one threshold and a compressor above another; all
// share one look-ahead. All channels, four at most, get the same gains. Parameters may change on any thread, and glide.
class CMBCompressor : public CBasicFX
{
public:
    static constexpr int kBands = 4; // from the highest to the lowest

    struct tParameter
    {
        float crossover; // Hz, to the next lower band
        float response;  // ms: of the level detector
        float reserved;
        float floor;                                            // dB: the expander goes no lower
        float expThreshold, expRatio, compThreshold, compRatio; // dB and ratios
        float makeUp;                                           // dB
        float attack, release;                                  // ms
        float state; // 2: the band works. Below 2: its fixed gain. 0: its range joins the next lower band.
    };

    CMBCompressor(float fFs, long lChannels, long lMaxFrames); // throws std::invalid_argument without frames

    // fBands: 2 to 4, without an effect. Look-ahead in ms, output gain in dB, one record for each band. fAutoGain 0:
    // the gain at full scale is the make-up, and lower levels are raised; otherwise the curve's highest gain is the
    // make-up.
    long Coefficients(float fBands, float fLookahead, float fOutputGain, tParameter* pBands, float fAutoGain);
    static long LookaheadFrames(float fMilliseconds, float fFs) { return std::lround(fMilliseconds * 0.001f * fFs); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    long GetProcessDelay() override { return m_lLookahead; }

    // Meters in dB; gains and output levels are those since the last call
    float GetGainReduction(long lBand) { return LinToDB(m_aBands[lBand].m_fGain.Take(1e10f)); }
    float GetPureGainReduction(long lBand); // relative to the curve's highest gain
    float GetInputLevel(long lBand) { return LinToDB(m_aBands[lBand].m_fInputPeak); }
    float GetOutputLevel(long lBand) { return LinToDB(m_aBands[lBand].m_fOutput.Take(0.0f)); }
    float GetMasterLevel(long lChannel) { return LinToDB(m_aMasterPeaks[lChannel]); }
    float GetMaxGainReduction() const { return m_fMaxGain; } // the highest gain since Reset, linear
    static float LinToDB(float f) { return f > 0.0f ? 20.0f * std::log10(f) : -100.0f; }

private:
    // Values that glide, one lane for each band. Levels, gains (but kFixed), weights per sample and the split's tangent
    // are logarithms to base 2, so that a crossover takes equally long for each octave.
    enum ELane {
        kBelow, kExpSlope, kExpThreshold, kFloor, kCompSlope, kCompThreshold, kNormal, kActive, kFixed,
        kJoined, // 1: not split from the next lower band
        kSplit, kAttack, kRelease, kResponse,
        kMost, // the curve's highest gain
        kNumLanes
    };
    struct TSettings
    {
        TFloat4 m_a[kNumLanes] = {};
        float m_fOutputGain = 1.0f;
        long m_lLookahead = 0;
    };
    // The last value stays if it has been taken and no block has come since
    struct THold
    {
        TShared<float> m_fHold{ 0.0f }, m_fLast{ 0.0f };
        float Take(float fRestart)
        {
            m_fHold = fRestart;
            return m_fLast;
        }
    };
    struct TBand
    {
        THold m_fGain, m_fOutput;
        TShared<float> m_fInputPeak{ 0.0f }, m_fReference{ 1.0f };
    };

    static TFloat4 Gains(TFloat4 const* p, TFloat4 vLevel); // levels and gains are logarithms to base 2
    template <int iChannels, bool bGlides> void Run(TProcessInfo* pInfo, TSettings const& settings);

    const long m_lLanes; // channels that are computed: 1, 2 or 4
    const long m_lMask;  // of the delay line
    const float m_fFall, m_fGlide;
    THandOver<TSettings> m_Settings;
    TShared<long> m_lLookahead{ 0 };

    TFloat4 m_aNow[kNumLanes] = {};
    TFloat4 m_aSplitStates[kBands - 1] = {}; // one lane for each channel
    TFloat4 m_vDetector{}, m_vGain{};
    CAlignedBuffer<TFloat4> m_Delay; // for each frame and channel a vector of the bands
    long m_lWrite = 0, m_lDelay = 0, m_lOldDelay = 0;
    float m_fOutputGain = 1.0f, m_fOldDelayShare = 0.0f;
    bool m_bReset = true;

    TFloat4 m_vMaxLevel{}, m_vMaxGain{}; // highest of the last block
    TBand m_aBands[kBands];
    TShared<float> m_aMasterPeaks[4], m_fMaxGain{ 0.0f };
};
}
