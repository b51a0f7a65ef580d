/*
 * Filters groups of four channels through a swept allpass chain with feedback. The setters merely
 * store targets; Process turns them into one ramp per block, shares the ramps among the groups and
 * picks the Run variant that does no more work than needed. Run carries each group's filter states
 * from block to block. A new stage count is faded in across blocks, and Process completes that
 * fade before it starts another. MixPhased blends the result with the dry channels afterwards.
 */
#include "effects/modulation/PhaserStages.h"
#include "dsp/FastMath.h"
#include "effects/modulation/AllpassLanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kPi = 3.1415927f;

// The group count is rounded up, so 5 channels take two groups.
CPhaserStages::CPhaserStages(float fFs, long lChannels) : m_fFs(fFs), m_vGroups(size_t(lChannels + 3) / 4)
{
    for (CGlide* p : { &m_Feedback, &m_Start, &m_Stop, &m_LogStart, &m_LogStop, &m_Exponential, &m_Warmth, &m_BandLimit,
                       &m_LowCut, &m_HighCut, &m_Fade })
        p->SetLength(CGlide::Frames(30.0f, fFs));
}

float CPhaserStages::FilterWeight(float fHz) const
{
    // The weight of a one-pole lowpass. A quarter of the sample rate gives tan(pi / 4) = 1 and so
    // 0.5; the limit of 0.49 stays short of the tangent's pole at one half.
    const float f = std::tan(kPi * std::clamp(fHz / m_fFs, 0.0f, 0.49f));
    return f / (1.0f + f);
}

// The soft clipper amplifies quiet sounds by 1.5, so with a loop gain above 2/3 the feedback would whistle by itself
float CPhaserStages::LoopGain() const
{
    // With warmth the cap of 0.66 times 1.5 leaves a loop gain of 0.99, and it takes hold from a
    // feedback of about 0.89. The sign follows m_lNext, so during a change from 4 to 5 stages the
    // feedback glides through zero to its inverted value.
    const float f = m_bWarmth ? std::min(0.7425f * m_fFeedback, 0.66f) : 0.99f * m_fFeedback;
    return m_lNext % 2 ? -f : f;
}

void CPhaserStages::SetSweep(float fStart, float fStop, bool bExponential)
{
    // The lower limit keeps the log2 in Process finite. The upper one keeps the angle at 0.455 *
    // pi, about 1.43, below the tangent's pole at pi / 2.
    m_fStart = std::clamp(fStart, 1.0f, 0.455f * m_fFs);
    m_fStop = std::clamp(fStop, 1.0f, 0.455f * m_fFs);
    m_bExponential = bExponential;
}

void CPhaserStages::SetStages(long lStages) { m_lStages = std::clamp(lStages, 1L, kMaxStages); }

void CPhaserStages::Reset()
{
    std::fill(m_vGroups.begin(), m_vGroups.end(), TGroup());
    // Makes the next Process jump to the targets instead of gliding there.
    m_bStarts = true;
}

static TFloat4 SoftClip(TFloat4 v)
{
    // Clamping comes first because the cubic is only wanted up to 1, where it reaches 1 with a
    // slope of zero and joins the flat part smoothly. An input of 0.5 gives 0.6875.
    const TFloat4 c = Max4(Min4(v, Splat4(1.0f)), Splat4(-1.0f));
    return c * (1.5f - 0.5f * c * c);
}

static TFloat4 Between(float fStart, float fStop, TFloat4 p) { return fStart + (fStop - fStart) * p; }

template <bool kMoves, bool kExponential>
void CPhaserStages::Run(TGroup& group, const TControls& c, const TFloat4* pIn, const TFloat4* pPosition, TFloat4* pWet,
                        long lFrames) const
{
    // Without movement both counts are equal, since an unfinished fade always counts as movement.
    // During a fade the longer chain runs and contains the shorter one.
    const long lPlaying = m_lPlaying, lNext = m_lNext, lStages = kMoves ? std::max(lPlaying, lNext) : lPlaying;
    // A switch just turned off stays in the loop until its glide has ended, otherwise it would
    // click.
    const bool bWarmth = m_bWarmth || (kMoves && c.m_Warmth.Moves());
    const bool bBandLimit = m_bBandLimit || (kMoves && c.m_BandLimit.Moves());
    const auto At = [](const TRamp& ramp, long i) { return kMoves ? ramp.At(i) : ramp.m_fTo; };
    TFloat4 avStage[kMaxStages];
    std::copy_n(group.m_avStage, kMaxStages, avStage);
    TFloat4 vLast = group.m_vLast, vHigh = group.m_vHigh, vLow = group.m_vLow;
    for (long i = 0; i < lFrames; ++i) {
        const TFloat4 p = pPosition[i];
        TFloat4 w;
        if constexpr (!kExponential || kMoves)
            w = Between(At(c.m_Start, i), At(c.m_Stop, i), p * p);
        if constexpr (kExponential) {
            // Interpolating the logarithms gives equal musical intervals. From 600 to 6000 Hz,
            // position 0.5 lands at about 1897 Hz, while the squared law gives 600 + 5400 * 0.25 =
            // 1950 Hz.
            const TFloat4 vExp = ExactExp2(Between(At(c.m_LogStart, i), At(c.m_LogStop, i), p));
            w = kMoves ? w + At(c.m_Exponential, i) * (vExp - w) : vExp;
        }
        // An allpass with this coefficient turns by 90 degrees at about w radians a sample
        const TFloat4 a = OneOverOnePlusTan(w);

        // The part of each output that comes from the stages' states (vHeld) is computed apart from the input's part
        // (vShare), because only the input has to wait for the last output
        const TFloat4 vFirst = pIn[i] + At(c.m_Feedback, i) * vLast;
        TFloat4 u = vFirst, vHeld = {}, vShare = Splat4(1.0f), vFaded = {};
        for (long k = 0; k < lStages; ++k) {
            vHeld = avStage[k] - a * vHeld;
            vShare *= -a;
            const TFloat4 v = vHeld + vShare * vFirst;
            // The new state needs this stage's input, so u may be replaced by the output only
            // afterwards.
            avStage[k] = u + a * v;
            u = v;
            if constexpr (kMoves)
                if (k == std::min(lPlaying, lNext) - 1)
                    vFaded = v;
        }
        if constexpr (kMoves)
            if (lPlaying != lNext) {
                // f is the share of the longer chain: it rises when stages are added and falls
                // when they are removed. Going from 4 to 6 at a fade of 0.25, the output is 75 %
                // of stage 4 and 25 % of stage 6.
                const float f = lPlaying < lNext ? c.m_Fade.At(i) : 1.0f - c.m_Fade.At(i);
                u = vFaded + f * (u - vFaded);
            }
        if (bWarmth)
            u += At(c.m_Warmth, i) * (SoftClip(u) - u);
        // Taken after the clipper but before the band limit, so warmth is heard directly while the
        // filters shape only the feedback.
        pWet[i] = u;
        if (bBandLimit) {
            vHigh += At(c.m_HighCut, i) * (u - vHigh);
            // Subtracting the slow lowpass from the fast one leaves the band between the cutoffs.
            const TFloat4 vBand = vHigh - vLow;
            vLow += At(c.m_LowCut, i) * vBand;
            u += At(c.m_BandLimit, i) * (vBand - u);
        }
        vLast = u;
    }
    for (long k = 0; k < kMaxStages; ++k)
        group.m_avStage[k] = Kept(avStage[k]);
    group.m_vLast = Kept(vLast);
    group.m_vHigh = Kept(vHigh);
    group.m_vLow = Kept(vLow);
}

void CPhaserStages::Process(const TFloat4* pIn, const TFloat4* pPosition, TFloat4* pWet, long lFrames)
{
    if (m_bStarts)
        m_lPlaying = m_lNext = m_lStages;
    if (m_lPlaying == m_lNext && m_lStages != m_lNext) { // one change at a time
        m_lNext = m_lStages;
        m_Fade.JumpTo(0.0f);
        // Stages that join start from silence instead of an old state; with fewer stages the inner
        // loop does nothing.
        for (TGroup& group : m_vGroups)
            for (long k = m_lPlaying; k < m_lNext; ++k)
                group.m_avStage[k] = TFloat4{};
    }
    const float fRadians = kPi / m_fFs;
    const struct
    {
        CGlide& m_Glide;
        float m_fTarget;
    } aTargets[] = {
        { m_Feedback, LoopGain() },
        { m_Start, fRadians * m_fStart },
        { m_Stop, fRadians * m_fStop },
        { m_LogStart, std::log2(fRadians * m_fStart) },
        { m_LogStop, std::log2(fRadians * m_fStop) },
        { m_Exponential, float(m_bExponential) },
        { m_Warmth, float(m_bWarmth) },
        { m_BandLimit, float(m_bBandLimit) },
        { m_LowCut, m_fLowCut },
        { m_HighCut, m_fHighCut },
        { m_Fade, float(m_lPlaying != m_lNext) },
    };
    TRamp aRamps[std::size(aTargets)];
    bool bMoves = false;
    for (size_t k = 0; k < std::size(aTargets); ++k) {
        // Jumping before To makes the first ramps flat, so a fresh start does not sweep in from
        // old values.
        if (m_bStarts)
            aTargets[k].m_Glide.JumpTo(aTargets[k].m_fTarget);
        aRamps[k] = aTargets[k].m_Glide.To(aTargets[k].m_fTarget, lFrames);
        bMoves = bMoves || aRamps[k].Moves();
    }
    m_bStarts = false;
    // Filled by index, so aTargets and the fields of TControls must keep the same order.
    const TControls c{ aRamps[0], aRamps[1], aRamps[2], aRamps[3], aRamps[4], aRamps[5],
                       aRamps[6], aRamps[7], aRamps[8], aRamps[9], aRamps[10] };
    for (TGroup& group : m_vGroups) {
        if (bMoves)
            Run<true, true>(group, c, pIn, pPosition, pWet, lFrames);
        else if (m_bExponential)
            Run<false, true>(group, c, pIn, pPosition, pWet, lFrames);
        else
            Run<false, false>(group, c, pIn, pPosition, pWet, lFrames);
        pIn += lFrames;
        pPosition += lFrames;
        pWet += lFrames;
    }
    // The fade has arrived: the new count becomes the playing one, and the fade returns to 0,
    // ready for a change that may be waiting.
    if (m_Fade.Value() == 1.0f) {
        m_lPlaying = m_lNext;
        m_Fade.JumpTo(0.0f);
    }
}

void MixPhased(const TRamp& mix, const TFloat4* pWet, CChannelLanes& channels, long lFrames)
{
    for (long g = 0; g < channels.GetNumGroups(); ++g, pWet += lFrames) {
        TFloat4* const p = channels.Group(g, lFrames);
        for (long i = 0; i < lFrames; ++i) {
            const float fWet = mix.At(i);
            // The dry share depends on the size of the mix, not its sign: -0.5 gives half the
            // input minus half the wet sound, and 1 or -1 removes the input.
            p[i] = (1.0f - std::abs(fWet)) * p[i] + fWet * pWet[i];
        }
    }
}
}
