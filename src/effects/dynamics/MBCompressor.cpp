/*
 * Compresses and expands four frequency bands at once, with one vector lane for each band.
 * Coefficients turns the parameters into a set of mostly logarithmic values and publishes it;
 * OnProcess takes the latest set for a block, chooses the form of Run by channel count and by
 * whether values still glide, and updates the meters afterwards. Run splits the input, finds each
 * band's level over all channels, reads the gain from the curve in Gains and applies it to the
 * delayed bands before adding them up. Reset clears the meters and leaves a flag, by which the
 * next OnProcess restarts the signal state.
 */
#include "effects/dynamics/MBCompressor.h"
#include "dsp/FastMath.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "framework/Gen.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <stdexcept>

inline namespace vxdsp {

// A 4095th of full scale, as a logarithm to base 2: curves are flat below it
static constexpr float kLowest = -11.99965f;
static constexpr float kPerDb = 0.16609640f; // logarithm to base 2 of a gain of 1 dB

// Three channels use four lanes. The delay line holds the longest look-ahead, 20 ms, rounded up to
// a power of two so that m_lMask can wrap its indexes: at 48 kHz 962 frames become 1024, and the
// mask is 1023.
CMBCompressor::CMBCompressor(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_lLanes(lChannels <= 2 ? std::max(lChannels, 1L) : 4),
      m_lMask(long(std::bit_ceil(uint64_t(fFs * 0.02f + 2.0f))) - 1), m_fFall(SmoothingWeight(200.0f, fFs)),
      m_fGlide(SmoothingWeight(20.0f, fFs)), m_Delay(size_t((m_lMask + 1) * m_lLanes))
{
    if (lMaxFrames < 1)
        throw std::invalid_argument("CMBFilterBak: buffer size > 0 required");
}

// Levels and gains are logarithms to base 2. The expander's line rises towards its threshold,
// limited by kFloor and kBelow, and the compressor's line takes over where it is lower. With ratio
// 4, threshold -20 dB and no make-up, kBelow is 15 dB; a level of -8 dB then gets 15 - 0.75 * 12 =
// 6 dB, and full scale gets 0 dB.
inline TFloat4 CMBCompressor::Gains(TFloat4 const* p, TFloat4 vLevel)
{
    const TFloat4 vExpanded = p[kBelow] + p[kExpSlope] * (vLevel - p[kExpThreshold]);
    const TFloat4 vCompressed = p[kBelow] + p[kCompSlope] * (vLevel - p[kCompThreshold]);
    return Min4(Min4(Max4(vExpanded, p[kFloor]), p[kBelow]), vCompressed) + p[kNormal];
}

// pBands must point to kBands entries whose compRatio is not 0. The returned status covers the
// three values checked by clamp, not those of the bands.
long CMBCompressor::Coefficients(float fBands, float fLookahead, float fOutputGain, tParameter* pBands, float fAutoGain)
{
    CRangeCheck clamp;
    clamp(fBands, 2.0f, 4.0f);
    // Weights glide as logarithms, so a change of time moves by equal ratios and the weight stays
    // above 0.
    const auto weight = [this](float fMs) { return std::log2(SmoothingWeight(fMs, m_fFs)); };
    TSettings s;
    s.m_lLookahead = LookaheadFrames(clamp(fLookahead, 0.0f, 20.0f), m_fFs);
    s.m_fOutputGain = GainFromDb(clamp(fOutputGain, -20.0f, 20.0f));
    for (int b = 0; b < kBands; ++b) {
        tParameter const& band = pBands[b];
        const float fMakeUp = kPerDb * band.makeUp;
        s.m_a[kAttack][b] = weight(band.attack);
        s.m_a[kRelease][b] = weight(band.release);
        s.m_a[kResponse][b] = weight(band.response);
        s.m_a[kExpSlope][b] = band.expRatio - 1.0f;
        s.m_a[kExpThreshold][b] = kPerDb * band.expThreshold;
        s.m_a[kFloor][b] = kPerDb * band.floor;
        s.m_a[kCompSlope][b] = 1.0f / band.compRatio - 1.0f;
        s.m_a[kCompThreshold][b] = kPerDb * band.compThreshold;
        s.m_a[kBelow][b] = s.m_a[kCompSlope][b] * kPerDb * band.compThreshold + (fAutoGain == 0.0f ? fMakeUp : 0.0f);
        // State 2 compresses the band, state 1 passes it with a fixed gain of 1, and state 0 joins
        // it to the next lower band, which gets its signal in Run.
        const bool bActive = band.state >= 2.0f;
        s.m_a[kActive][b] = bActive ? 1.0f : 0.0f;
        s.m_a[kFixed][b] = bActive ? 0.0f : band.state;
        s.m_a[kJoined][b] = band.state > 0.0f ? 0.0f : 1.0f;
        // The limit of 0.49 keeps the tangent finite, as it has a pole at half the sample rate.
        s.m_a[kSplit][b] = std::log2(std::tan(float(M_PI) * std::clamp(band.crossover / m_fFs, 20.0f / m_fFs, 0.49f)));
    }
    // The curves consist of straight lines: the highest gain is where two of them meet, or at an end
    TFloat4 vHighest = Splat4(-1000.0f);
    // A ratio of 1 gives a slope of 0. These tiny minimum slopes keep the divisions below defined;
    // a meeting point that lands far away is clamped to the range of levels later.
    const TFloat4 vRising = Max4(s.m_a[kExpSlope], Splat4(1e-6f)), vFalling = Min4(s.m_a[kCompSlope], Splat4(-1e-6f));
    const TFloat4 aLevels[] = { Splat4(kLowest),
                                Splat4(0.0f),
                                s.m_a[kExpThreshold],
                                s.m_a[kCompThreshold],
                                (vRising * s.m_a[kExpThreshold] - vFalling * s.m_a[kCompThreshold]) /
                                    (vRising - vFalling),
                                s.m_a[kExpThreshold] + (s.m_a[kFloor] - s.m_a[kBelow]) / vRising,
                                s.m_a[kCompThreshold] + (s.m_a[kFloor] - s.m_a[kBelow]) / vFalling };
    // Searches the same range to which Run limits the detector, from kLowest to full scale.
    for (TFloat4 const& vLevel : aLevels)
        vHighest = Max4(vHighest, Gains(s.m_a, Max4(Min4(vLevel, Splat4(0.0f)), Splat4(kLowest))));
    for (int b = 0; b < kBands; ++b) {
        const float fMakeUp = kPerDb * pBands[b].makeUp;
        // Auto gain shifts the curve so that its highest point is the make-up gain: with a highest
        // gain of 15 dB and a make-up of 3 dB, kNormal is -12 dB. It depends on vHighest and
        // therefore comes after the search.
        if (fAutoGain != 0.0f)
            s.m_a[kNormal][b] = fMakeUp - vHighest[b];
        s.m_a[kMost][b] = fAutoGain == 0.0f ? vHighest[b] : fMakeUp;
        m_aBands[b].m_fReference = std::exp2(s.m_a[kMost][b]);
    }
    m_lLookahead = s.m_lLookahead;
    m_Settings.Publish(s);
    return clamp.Status();
}

void CMBCompressor::Reset()
{
    m_bReset = true;
    for (TBand& band : m_aBands) {
        band.m_fGain.m_fHold = band.m_fGain.m_fLast = 1.0f;
        band.m_fOutput.m_fHold = band.m_fOutput.m_fLast = band.m_fInputPeak = 0.0f;
    }
    for (auto& fPeak : m_aMasterPeaks)
        fPeak = 0.0f;
    m_fMaxGain = 0.0f;
}

float CMBCompressor::GetPureGainReduction(long lBand)
{
    // The gain is related to the highest one of the curve, so make-up does not hide a reduction:
    // gain 1 with reference 2 gives about -6 dB. A reference of 0 is not divided by.
    const float fReference = m_aBands[lBand].m_fReference, fGain = m_aBands[lBand].m_fGain.Take(1e10f);
    return LinToDB(fReference > 0.0f ? fGain / fReference : fGain);
}

// Splits the signal by filters of the first order, whose bands add up to the input
template <int iChannels, bool bGlides> void CMBCompressor::Run(TProcessInfo* pInfo, TSettings const& settings)
{
    float const* apIn[4];
    float* apOut[4] = {};
    for (long c = 0; c < 4; ++c) {
        apIn[c] = c < m_lNumInputs ? pInfo->m_ppInputs[c] : CGen::m_pNullBuf;
        if (c < m_lNumOutputs)
            apOut[c] = pInfo->m_ppOutputs[c];
    }
    // State lives in local copies during the loop and is written back after it; a new state
    // variable needs both steps.
    TFloat4 aNow[kNumLanes];
    std::copy_n(m_aNow, int(kNumLanes), aNow);
    TFloat4 z0 = m_aSplitStates[0], z1 = m_aSplitStates[1], z2 = m_aSplitStates[2], vDetector = m_vDetector,
            vGain = m_vGain;
    TFloat4 vMaxLevel = {}, vMaxGain = {};
    // Fades from the old delay to the new one in 5 ms, 240 frames at 48 kHz.
    const float fFadeStep = 200.0f / m_fFs;
    const TFloat4 vFall = Splat4(m_fFall);
    TFloat4 vSplit, vAttack, vRelease, vResponse;
    const auto takeWeights = [&] {
        const TFloat4 vTangent = ExactExp2(aNow[kSplit]);
        vSplit = vTangent / (1.0f + vTangent);
        vAttack = ExactExp2(aNow[kAttack]);
        vRelease = ExactExp2(aNow[kRelease]);
        vResponse = ExactExp2(aNow[kResponse]);
    };
    takeWeights();
    TFloat4* const pDelay = m_Delay.data();

    for (long i = 0; i < pInfo->m_lFrames; ++i) {
        TFloat4 aBefore[kNumLanes];
        if constexpr (bGlides) {
            // The values before this step are kept, because the gain correction below needs the
            // difference between the old and the new curve at the same level.
            std::copy_n(aNow, int(kNumLanes), aBefore);
            for (int k = 0; k < kNumLanes; ++k)
                aNow[k] += m_fGlide * (settings.m_a[k] - aNow[k]);
            takeWeights();
            m_fOutputGain += m_fGlide * (settings.m_fOutputGain - m_fOutputGain);
            m_fOldDelayShare = std::max(m_fOldDelayShare - fFadeStep, 0.0f);
        }
        // One lane for each channel ...
        TFloat4 aBands[kBands], v = { apIn[0][i], apIn[1][i], 0.0f, 0.0f };
        if constexpr (iChannels > 2) {
            v[2] = apIn[2][i];
            v[3] = apIn[3][i];
        }
        const auto split = [&](int k, TFloat4& z) {
            const float fWeight = vSplit[k];
            const TFloat4 w = v - (2.0f * fWeight - 1.0f) * z;
            TFloat4 vLow = fWeight * (w + z);
            z = w;
            // For a joined band vLow becomes the whole signal and the band itself gets nothing.
            // The filter state is updated all the same, so the band can glide back in.
            vLow += aNow[kJoined][k] * (v - vLow);
            aBands[k] = v - vLow;
            v = vLow;
        };
        // The order matters: each split takes the high part of what the last one left in v. Band 0
        // is therefore the highest, and band 3 is the rest.
        split(0, z0);
        split(1, z1);
        split(2, z2);
        aBands[3] = v;
        // ... and from here on for each band
        Transpose4(aBands);
        // The loudest channel sets the level, so a band has the same gain in all channels and the
        // stereo image does not move.
        TFloat4 vLevel = Abs4(aBands[0]);
        for (int c = 1; c < iChannels; ++c)
            vLevel = Max4(vLevel, Abs4(aBands[c]));
        const TFloat4 vSquare = vLevel * vLevel;
        const TInt4 bRises = vSquare > vDetector;
        vDetector += (bRises ? vResponse : vFall) * (vSquare - vDetector);
        // Half the logarithm of the square is the logarithm of the level: 0.5 squared is 0.25, and
        // half of -2 is -1. The lower limit is the square of a 4095th, which also avoids the
        // logarithm of 0.
        const TFloat4 vPower = 0.5f * ExactLog2(Max4(Min4(vDetector, Splat4(1.0f)), Splat4(5.9634e-8f)));
        const TFloat4 vTarget = Gains(aNow, vPower);
        // Changes of the curve move the gain at once, whatever attack and release are, but not beyond the curve's
        // highest gain
        if constexpr (bGlides)
            vGain = Min4(vGain * ExactExp2(vTarget - Gains(aBefore, vPower)), ExactExp2(Max4(vTarget, aNow[kMost])));
        // The direction of the level, not of the gain, selects the weight; a rising level thus
        // also opens the expander with the attack time.
        vGain += (bRises ? vAttack : vRelease) * (ExactExp2(vTarget) - vGain);
        const TFloat4 vApplied = aNow[kFixed] + aNow[kActive] * vGain;
        vMaxLevel = Max4(vMaxLevel, vLevel);
        vMaxGain = Max4(vMaxGain, vApplied);

        for (int c = 0; c < iChannels; ++c) {
            // Written before it is read, so that a delay of 0 yields the present frame.
            pDelay[m_lWrite * iChannels + c] = aBands[c];
            // The mask also wraps negative indexes: write position 0 with delay 3 and mask 1023
            // reads entry 1021.
            TFloat4 vHeard = pDelay[((m_lWrite - m_lDelay) & m_lMask) * iChannels + c];
            if constexpr (bGlides)
                vHeard += m_fOldDelayShare * (pDelay[((m_lWrite - m_lOldDelay) & m_lMask) * iChannels + c] - vHeard);
            // With three channels the fourth lane has no output buffer.
            if (iChannels < 4 || apOut[c])
                apOut[c][i] = m_fOutputGain * Sum4(vApplied * vHeard);
        }
        m_lWrite = (m_lWrite + 1) & m_lMask;
    }

    std::copy_n(aNow, int(kNumLanes), m_aNow);
    m_aSplitStates[0] = z0;
    m_aSplitStates[1] = z1;
    m_aSplitStates[2] = z2;
    m_vDetector = vDetector;
    m_vGain = vGain;
    m_vMaxLevel = vMaxLevel;
    m_vMaxGain = vMaxGain;
}

long CMBCompressor::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (lFrames < 1 || m_lNumOutputs < 1)
        return lFrames;
    TSettings const& settings = m_Settings.Latest();
    // Starts at the targets without gliding, with an empty delay line and the gain that the curve
    // has for silence.
    if (m_bReset) {
        m_bReset = false;
        std::copy_n(settings.m_a, int(kNumLanes), m_aNow);
        std::fill(std::begin(m_aSplitStates), std::end(m_aSplitStates), TFloat4{});
        m_Delay.Clear();
        m_vDetector = TFloat4{};
        m_vGain = ExactExp2(Gains(m_aNow, Splat4(kLowest)));
        m_fOutputGain = settings.m_fOutputGain;
        m_lDelay = m_lOldDelay = settings.m_lLookahead;
        m_fOldDelayShare = 0.0f;
    }
    // A new look-ahead waits until the last fade has ended; replacing the old delay in the middle
    // of a fade would make the sound jump.
    if (m_fOldDelayShare == 0.0f && m_lDelay != settings.m_lLookahead) {
        m_lOldDelay = m_lDelay;
        m_lDelay = settings.m_lLookahead;
        m_fOldDelayShare = 1.0f;
    }
    bool bGlides = m_fOldDelayShare > 0.0f || m_fOutputGain != settings.m_fOutputGain;
    for (int k = 0; k < kNumLanes; ++k)
        for (int b = 0; b < kBands; ++b)
            bGlides |= m_aNow[k][b] != settings.m_a[k][b];
    const auto run = [&]<int iChannels> {
        bGlides ? Run<iChannels, true>(pInfo, settings) : Run<iChannels, false>(pInfo, settings);
    };
    m_lLanes == 1 ? run.operator()<1>() : m_lLanes == 2 ? run.operator()<2>() : run.operator()<4>();
    if (bGlides) { // values that have nearly arrived jump to their targets
        // A glide comes ever closer without having to reach its target. Since bGlides compares for
        // equality, the slower form of Run could otherwise go on without end.
        const auto arrive = [](float fNow, float fTo) {
            return std::abs(fTo - fNow) <= 1e-4f * std::abs(fTo) + 1e-6f ? fTo : fNow;
        };
        for (int k = 0; k < kNumLanes; ++k)
            for (int b = 0; b < kBands; ++b)
                m_aNow[k][b] = arrive(m_aNow[k][b], settings.m_a[k][b]);
        m_fOutputGain = arrive(m_fOutputGain, settings.m_fOutputGain);
    }
    // Written as a negated comparison because comparisons with NaN are false, so NaN leads to the
    // restart, too.
    if (!(Sum4(m_vDetector) < 1e30f &&
          std::abs(Sum4(m_aSplitStates[0] + m_aSplitStates[1] + m_aSplitStates[2])) < 1e30f))
        m_bReset = true; // NaN or infinity must not stay

    // The power makes the fall of the meters independent of the block size: 512 frames leave about
    // 0.95 of a peak.
    const float fDecay = std::pow(0.9999f, float(lFrames));
    const auto follow = [fDecay](TShared<float>& fPeak, float fNew) {
        fPeak = std::max(fNew < 1e30f ? fNew : 0.0f, fDecay * fPeak);
    };
    for (int b = 0; b < kBands; ++b) {
        TBand& band = m_aBands[b];
        const float fGain = m_vMaxGain[b];
        follow(band.m_fInputPeak, settings.m_a[kJoined][b] > 0.0f ? 0.0f : m_vMaxLevel[b]);
        // The lowest block gain is kept until it is taken; a band that is not active counts as 1,
        // no reduction.
        band.m_fGain.m_fLast = std::min(band.m_fGain.m_fHold.Get(), settings.m_a[kActive][b] > 0.0f ? fGain : 1.0f);
        band.m_fGain.m_fHold = band.m_fGain.m_fLast.Get();
        // The output level is not measured but estimated from the block's highest gain and the
        // decaying input peak.
        band.m_fOutput.m_fLast = std::max(band.m_fOutput.m_fHold.Get(), fGain * band.m_fInputPeak);
        band.m_fOutput.m_fHold = band.m_fOutput.m_fLast.Get();
        m_fMaxGain = std::max(m_fMaxGain.Get(), fGain);
    }
    for (long c = 0; c < std::min(m_lNumOutputs, 4L); ++c)
        follow(m_aMasterPeaks[c], Vec::MaxMagnitude(pInfo->m_ppOutputs[c], Vec::TLen(lFrames)));
    return lFrames;
}
}
