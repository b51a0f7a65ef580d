/*
 * Shapes onsets and decays with a gain that comes from three followers of the level. Run works in
 * chunks: it stores the input in the histories, takes the level, lets FindGains turn it into
 * gains, multiplies in the output level and applies the result to the delayed signal. As the level
 * is taken before the delay, the gain can move ahead of the sound that causes it. Coefficients
 * sets the weights and the look-ahead that Run and Reset use.
 */
#include "effects/dynamics/Enveloper.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// For a fall in about 40 ms
static float PeakWeight(float fFs) { return 1.0f / (1.0f / std::tan(1.0f / (0.04f * fFs)) + 1.0f); }

CEnveloper::CEnveloper(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, 0), m_fPeakWeight(PeakWeight(fFs)),
      m_fGlide(SmoothingWeight(20.0f, fFs)), m_fQuietKeep(1.0f - SmoothingWeight(10.0f, fFs)),
      m_vChannels(size_t(lInputs))
{
    // Room for the longest look-ahead, 0.1 s, to which Coefficients limits m_lLookahead; at 44100
    // Hz these are 4410 frames and one more.
    for (TChannel& channel : m_vChannels)
        channel.m_History = CHistoryBuffer(long(0.1f * fFs) + 1, kChunk);
}

long CEnveloper::Coefficients(float fAttack, float fRelease, float fAttackGain, float fReleaseGain, float fThreshold,
                              float fLookahead, float fLevel, float fFs)
{
    // One object does all the clamping, so its status at the end covers every value. A value out
    // of range is still used, clamped.
    CRangeCheck clamp;
    fFs = clamp(fFs, 1000.0f, 400000.0f);
    m_fAttackWeight = SmoothingWeight(clamp(fAttack, 0.0f, 2000.0f), fFs);
    m_fReleaseWeight = SmoothingWeight(clamp(fRelease, 0.0f, 2000.0f), fFs);
    // 100 % becomes 0.999 and not 1: FindGains divides by a mix of peak and follower, and 0.001 of
    // the peak has to remain in it. An attack is thus raised by a factor of 1000 at most.
    m_fAttackAmount = 0.00999f * clamp(fAttackGain, -100.0f, 100.0f);
    m_fReleaseAmount = 0.00999f * clamp(fReleaseGain, -100.0f, 100.0f);
    m_fThreshold = GainFromDb(clamp(fThreshold, -100.0f, 0.0f));
    fLookahead = clamp(fLookahead, 0.0f, 100.0f);
    // The weights use the rate passed in, but this limit uses m_fFs, for which the histories were
    // allocated.
    m_lLookahead = std::min(LookaheadFrames(fLookahead, fFs), long(0.1f * m_fFs));
    m_fGainWeight = SmoothingWeight(fLookahead, fFs); // the gain moves within the look-ahead
    m_fLevel = GainFromDb(clamp(fLevel, -60.0f, 60.0f));
    return clamp.Status();
}

void CEnveloper::Reset()
{
    for (TChannel& channel : m_vChannels) {
        channel.m_fAttack = channel.m_fRelease = channel.m_fPeak = 0.0f;
        channel.m_fGain = 1.0f; // the first sound doesn't fade in
        channel.m_History.Reset();
        channel.m_Delay.Reset(m_lLookahead);
        channel.m_Level.Reset();
    }
}

void CEnveloper::FindGains(TChannel& d, const float* pLevels, long lFrames)
{
    constexpr float kTiny = 1e-10f;
    const float fPeakWeight = m_fPeakWeight, fAttackWeight = m_fAttackWeight, fReleaseWeight = m_fReleaseWeight,
                fThreshold = m_fThreshold;
    float p = d.m_fPeak, a = d.m_fAttack, r = d.m_fRelease;
    for (long i = 0; i < lFrames; ++i) {
        // The peak jumps up at once and falls slowly. kTiny lets it settle just above a silent
        // input instead of sinking into denormal numbers, which are slow to compute.
        const float x = pLevels[i], fFalling = p + fPeakWeight * (x - p + kTiny), fBefore = p;
        p = x > p ? x : fFalling;
        if (p < fThreshold) { // too quiet: the followers join the peak, but not at once, which would click
            // The factor p / fBefore keeps a follower's distance in proportion to the falling
            // peak, and m_fQuietKeep then shrinks it. For a peak that goes from 0.01 to 0.009, a
            // distance of 0.004 becomes 0.0036 before that shrinking.
            const float fKeep = a != fBefore || r != fBefore ? m_fQuietKeep * p / (fBefore + kTiny) : 0.0f;
            a = p + fKeep * (a - fBefore);
            r = p + fKeep * (r - fBefore);
        }
        // Apart from kTiny, this keeps a <= p <= r: the attack follower lags only when rising, the
        // release follower only when falling, and each joins the peak in the other direction.
        const float fRising = a + fAttackWeight * (p - a + kTiny), fDecaying = r + fReleaseWeight * (p - r + kTiny);
        a = p > a ? fRising : p;
        r = p < r ? fDecaying : p;
        m_aPeaks[i] = p;
        m_aAttacks[i] = a;
        m_aReleases[i] = r;
    }
    d.m_fPeak = p;
    d.m_fAttack = a;
    d.m_fRelease = r;

    // A follower that is equal to the peak contributes a factor of 1
    const float fAttack = std::abs(m_fAttackAmount), fRelease = std::abs(m_fReleaseAmount);
    const bool bLouderAttack = m_fAttackAmount > 0.0f, bLongerDecay = m_fReleaseAmount > 0.0f;
    // The followers have run even so, and are up to date when an amount leaves 0.
    if (fAttack == 0.0f && fRelease == 0.0f) {
        std::fill_n(m_aGains, lFrames, 1.0f);
    } else {
        for (long i = 0; i < lFrames; ++i) {
            // With a peak of 0.8, an attack follower of 0.2 and +50 %, fSlowA is about 0.5 and the
            // gain 0.8 / 0.5 = 1.6. With -50 % the two swap places and the gain is 0.625.
            const float fPeak = m_aPeaks[i] + kTiny, fSlowA = fPeak + fAttack * (m_aAttacks[i] - m_aPeaks[i]),
                        fSlowR = fPeak + fRelease * (m_aReleases[i] - m_aPeaks[i]);
            const float fOver = (bLouderAttack ? fPeak : fSlowA) * (bLongerDecay ? fSlowR : fPeak);
            const float fUnder = (bLouderAttack ? fSlowA : fPeak) * (bLongerDecay ? fPeak : fSlowR);
            m_aGains[i] = fOver / fUnder;
        }
    }
    const float fGainWeight = m_fGainWeight;
    float g = d.m_fGain;
    for (long i = 0; i < lFrames; ++i)
        m_aGains[i] = g += fGainWeight * (m_aGains[i] - g);
    d.m_fGain = g;
    // The sum tests both at once; either would carry a NaN on from sample to sample.
    if (!std::isfinite(g + p)) { // one NaN or infinite sample must not silence the rest
        d.m_fPeak = d.m_fAttack = d.m_fRelease = 0.0f;
        d.m_fGain = 1.0f;
    }
}

// For one or two channels with one gain, whose state the first channel holds
void CEnveloper::Run(float* const* ppIn, float* const* ppOut, long lCount, long lFrames, long lChannel)
{
    // The work arrays are members with room for kChunk frames, so longer blocks are split.
    for (long lFrom = 0; lFrom < lFrames; lFrom += kChunk) {
        const long n = std::min(kChunk, lFrames - lFrom);
        const auto uFrames = Vec::TLen(n);
        TChannel& first = m_vChannels[lChannel];
        float* apNew[2] = {};
        for (long c = 0; c < lCount; ++c) {
            // The input is copied before any output is written, so both may be the same buffer.
            apNew[c] = m_vChannels[lChannel + c].m_History.Append(n);
            Vec::Copy(ppIn[c] + lFrom, apNew[c], uFrames);
        }
        Vec::Abs(apNew[0], m_aLevels, uFrames);
        // The louder channel decides: 0.3 and -0.7 give a level of 0.7.
        if (lCount == 2)
            for (long i = 0; i < n; ++i)
                m_aLevels[i] = std::max(m_aLevels[i], std::abs(apNew[1][i]));
        FindGains(first, m_aLevels, n);
        // FindGains is done with m_aLevels, which now serves the glide of the output level.
        if (first.m_Level.Run(m_fLevel, m_fGlide, m_aLevels, n))
            Vec::Mul(m_aGains, m_aLevels, m_aGains, uFrames);
        else if (m_fLevel != 1.0f)
            Vec::Scale(m_aGains, m_fLevel, m_aGains, uFrames);
        // One Begin and one End enclose the reads of both channels, which keeps their delays
        // equal.
        first.m_Delay.Begin(m_lLookahead, long(0.01f * m_fFs));
        for (long c = 0; c < lCount; ++c)
            Vec::Mul(first.m_Delay.Read(apNew[c], ppOut[c] + lFrom, n), m_aGains, ppOut[c] + lFrom, uFrames);
        first.m_Delay.End(n);
    }
}

void CEnveloper::Core(float* pIn, float* pOut, long lFrames, long lChannel) { Run(&pIn, &pOut, 1, lFrames, lChannel); }

void CEnveloper::Core(float* pInL, float* pInR, float* pOutL, float* pOutR, long lFrames)
{
    float *const apIn[] = { pInL, pInR }, *const apOut[] = { pOutL, pOutR };
    Run(apIn, apOut, 2, lFrames, 0);
}

long CEnveloper::OnProcess(TProcessInfo* pInfo)
{
    // Other channel counts get a gain for each channel, from its own entry in m_vChannels. Inputs
    // without an output are left out.
    if (m_lNumInputs == 2)
        Core(pInfo->m_ppInputs[0], pInfo->m_ppInputs[1], pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1],
             pInfo->m_lFrames);
    else
        for (long c = 0; c < std::min(m_lNumInputs, m_lNumOutputs); ++c)
            Core(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
    return pInfo->m_lFrames;
}
}
