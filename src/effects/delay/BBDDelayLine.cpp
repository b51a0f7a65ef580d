/*
 * Moves sound through a ring of buckets at a clock rate that may change with every frame. Read
 * finds the ticks in a block, takes out the bucket that leaves at each and notes the time; Write
 * then samples the input at those times and moves the ring on. They must therefore alternate, over
 * the same frames. SetBuckets changes the length while the chain is full, by a fade or by
 * spreading its sound.
 */
#include "effects/delay/BBDDelayLine.h"
#include "dsp/CubicInterpolation.h"
#include "dsp/oscillators/BlitService.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

CBBDDelayLine::CBBDDelayLine()
    : m_pSteps(CBlitService::BlepResidualRisingTable(kPhases, kTaps, true)), m_Buckets(kMaxBuckets),
      m_Ticks(kMaxBuckets + 1)
{}

void CBBDDelayLine::SetBuckets(long lBuckets)
{
    // The bucket that was written lTicks ago; ago(m_lBuckets) is the next to leave. The mask wraps
    // negative indices too, as kMaxBuckets is a power of two.
    const auto ago = [this](long lTicks) -> float& { return m_Buckets[(m_lNext - lTicks) & (kMaxBuckets - 1)]; };
    const long lOld = m_lBuckets;
    for (long l = lOld; l > 0 && m_lFading > 0; --l) // puts the rest of an earlier fade into the buckets
        ago(l) += float(m_lFading--) / float(kFade) * (ago(l + m_lOldBuckets - lOld) - ago(l));
    m_lBuckets = std::clamp(lBuckets, 1L, kMaxBuckets);
    m_lOldBuckets = lOld;
    // A shorter chain fades from the old reading point to the new one, as a jump between them
    // would click.
    m_lFading = m_lBuckets < lOld ? kFade : 0;
    // The sound in the chain spreads over added buckets and plays on as it did; sound that has left the chain doesn't
    // come back
    const float fRatio = float(lOld) / float(m_lBuckets);
    // From 4096 to 8192 buckets, bucket 8192 takes the value of 4096, and 8191 the mean of 4095
    // and 4096. Going downwards, it reads sources before they are overwritten.
    for (long l = m_lBuckets; l > 0 && fRatio < 1.0f; --l) {
        const float fFrom = std::max(fRatio * float(l), 1.0f);
        const long lFrom = std::min(long(fFrom), lOld - 1);
        ago(l) = ago(lFrom) + (fFrom - float(lFrom)) * (ago(lFrom + 1) - ago(lFrom));
    }
}

void CBBDDelayLine::Reset()
{
    m_Buckets.Clear();
    m_lNext = m_lTicks = m_lFading = 0;
    m_fPhase = m_fHeld = 0.0f;
    std::fill_n(m_aTail, kTaps, 0.0f);
    std::fill_n(m_aBefore, 3, 0.0f);
}

void CBBDDelayLine::Read(const float* pSteps, float* pOut, long lFrames)
{
    alignas(16) float aOut[kMaxFrames + kTaps] = {};
    std::copy_n(m_aTail, kTaps, aOut);
    float fPhase = m_fPhase, fHeld = m_fHeld;
    long lTicks = 0;
    // Write hasn't moved m_lNext yet, so this block's ticks are added. After as many ticks as
    // there are buckets this would reach one that isn't filled yet.
    const auto after = [this, &lTicks](long lBuckets) {
        return m_Buckets[(m_lNext + lTicks - lBuckets) & (kMaxBuckets - 1)];
    };
    for (long i = 0; i < lFrames; ++i) {
        fPhase += pSteps[i];
        if (fPhase >= 1.0f) {
            const float fPerTick = 1.0f / pSteps[i];
            TFloat4 aSum[2] = {};
            do {
                fPhase -= 1.0f;
                // The phase left over tells when the tick came: with 0.4 ticks per frame, 0.2 left
                // means half a frame ago.
                const float fAgo = std::min(fPhase * fPerTick, 1.0f); // frames
                float fLeaves = after(m_lBuckets);
                if (m_lFading > 0)
                    fLeaves += float(m_lFading--) / float(kFade) * (after(m_lOldBuckets) - fLeaves);
                m_Ticks[lTicks++] = float(i + 1) - fAgo;
                const float* const pStep = m_pSteps + long(fAgo * float(kPhases - 1)) * kTaps;
                for (long k : { 0, 1 })
                    aSum[k] += Splat4(fLeaves - fHeld) * Load4(pStep + 4 * k);
                fHeld = fLeaves;
            } while (fPhase >= 1.0f && lTicks <= m_lBuckets);
            for (long k : { 0, 1 })
                Store4(aOut + i + 4 * k, Load4(aOut + i + 4 * k) + aSum[k]);
        }
        // The plain staircase goes to tap 3, where the residual expects its jump. Hence the 3
        // frames of delay.
        aOut[i + 3] += fHeld;
    }
    m_fPhase = std::min(fPhase, 1.0f);
    m_fHeld = fHeld;
    m_lTicks = lTicks;
    std::copy_n(aOut, lFrames, pOut);
    // Holds the last held values as well as the residuals, since both reach past the block.
    std::copy_n(aOut + lFrames, kTaps, m_aTail);
}

void CBBDDelayLine::Write(const float* pIn, long lFrames)
{
    float aIn[kMaxFrames + 3];
    std::copy_n(m_aBefore, 3, aIn);
    std::copy_n(pIn, lFrames, aIn + 3);
    std::copy_n(aIn + lFrames, 3, m_aBefore);
    for (long l = 0; l < m_lTicks; ++l) {
        const float fAt = m_Ticks[l];
        // A tick right at the end of the block has fAt = lFrames. It uses the last frame with a
        // fraction of 1, so as not to read past aIn.
        const long i = std::min(long(fAt), lFrames - 1);
        m_Buckets[m_lNext] = Hermite(aIn[i], aIn[i + 1], aIn[i + 2], aIn[i + 3], fAt - float(i));
        m_lNext = (m_lNext + 1) & (kMaxBuckets - 1);
    }
    m_lTicks = 0;
}
}
