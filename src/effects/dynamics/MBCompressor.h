#pragma once
#include "framework/BasicFX.h"
#include "platform/HandOver.h"
#include "platform/Lanes.h"
#include <cmath>

// Four bands, each with an expander below one threshold and a compressor above another one, that share one look-ahead.
// The bands' gains are the same for all channels, of which there may be four. Changes on any thread glide.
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
        float state; // 2: works; below 2 the band's fixed gain, and at 0 its range joins the next lower band
    };

    CMBCompressor(float fFs, long lChannels, long lMaxFrames); // throws std::invalid_argument without frames

    // Bands (2 to 4, without an effect), look-ahead in ms, output gain in dB, one record for each band. The auto-gain
    // switch at 0 brings full scale back to 0 dB below the thresholds; otherwise the highest gain is the make-up.
    long Coefficients(float fBands, float fLookahead, float fOutputGain, tParameter* pBands, float fAutoGain);
    static long LookaheadFrames(float fMilliseconds, float fFs) { return std::lround(fMilliseconds * 0.001f * fFs); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    long GetProcessDelay() override { return m_lLookahead; }

    // Meters in dB since the last call
    float GetGainReduction(long lBand) { return LinToDB(m_aBands[lBand].m_fGain.Take(1e10f)); }
    float GetPureGainReduction(long lBand); // without make-up
    float GetInputLevel(long lBand) { return LinToDB(m_aBands[lBand].m_fInputPeak); }
    float GetOutputLevel(long lBand) { return LinToDB(m_aBands[lBand].m_fOutput.Take(0.0f)); }
    float GetMasterLevel(long lChannel) { return LinToDB(m_aMasterPeaks[lChannel]); }
    float GetMaxGainReduction() const { return m_fMaxGain; } // linear, since Reset
    static float LinToDB(float f) { return f > 0.0f ? 20.0f * std::log10(f) : -100.0f; }

private:
    // What glides, one lane for each band. Levels, gains, weights per sample and the split's tangent are powers of 2,
    // so that a crossover takes as long for each octave.
    enum ELane {
        kBelow, kExpSlope, kExpThreshold, kFloor, kCompSlope, kCompThreshold, kNormal, kActive, kFixed,
        kJoined, // no split
        kSplit, kAttack, kRelease, kResponse,
        kMost, // of the curve's gains
        kNumLanes
    };
    struct TSettings
    {
        TFloat4 m_a[kNumLanes] = {};
        float m_fOutputGain = 1.0f;
        long m_lLookahead = 0;
    };
    // The last value stays when it was taken and no block has come since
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

    static TFloat4 Gains(TFloat4 const* p, TFloat4 vLevel); // of levels as powers of 2, likewise
    template <int iChannels, bool bGlides> void Run(TProcessInfo* pInfo, TSettings const& settings);

    const long m_lLanes; // channels as they are computed: 1, 2 or 4
    const long m_lMask;  // of the delay line
    const float m_fFall, m_fGlide;
    THandOver<TSettings> m_Settings;
    TShared<long> m_lLookahead{ 0 };

    TFloat4 m_aNow[kNumLanes] = {};
    TFloat4 m_aSplitStates[kBands - 1] = {}; // one lane for each channel
    TFloat4 m_vDetector{}, m_vGain{};
    CAlignedBuffer<TFloat4> m_Delay; // frames of channels of bands
    long m_lWrite = 0, m_lDelay = 0, m_lOldDelay = 0;
    float m_fOutputGain = 1.0f, m_fOldDelayShare = 0.0f;
    bool m_bReset = true;

    TFloat4 m_vMaxLevel{}, m_vMaxGain{}; // of the block
    TBand m_aBands[kBands];
    TShared<float> m_aMasterPeaks[4], m_fMaxGain{ 0.0f };
};
