/*
 * Runs an allpass whose delay moves along a straight line, interpolating between four neighbouring
 * samples. Process takes whole vectors while length and gain hold still and the place stays
 * between the same two samples. RunAny does the remaining frames and crossfades when the length
 * changes. The allpass feeds on what it has written itself, so a stretch must be no longer than
 * the shortest delay it reads at.
 */
#include "effects/reverb/velvet/SwingAllpass.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Lanes.h"
#include <cmath>

inline namespace vxdsp {

// Interpolates at eight places in a row, the first of them between p[1] and p[2]
static TFloat8 Hermite8(const float* p, TFloat8 f)
{
    return Hermite(Load8(p), Load8(p + 1), Load8(p + 2), Load8(p + 3), f);
}

// How many frames can be read before the first of them is written: whole vectors if possible
long CSwingAllpass::StepAt(long lDelay, const TSwing& swing, long lFrames)
{
    // A straight line is farthest out at one of its ends, so two places suffice. The newest of the
    // four samples can be two frames newer than the whole part of the swing: a delay of 100 with a
    // swing of 20.5 leaves 100 - 20 - 2 = 78 frames, cut to 72.
    const float fLargest = std::max(std::abs(swing.m_fFrom), std::abs(swing.From(lFrames).m_fFrom));
    const long lStep = std::clamp(lDelay - long(fLargest) - 2, 1L, kMaxFrames);
    return lStep > 8 ? lStep & -8 : lStep;
}

void CSwingAllpass::Process(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain,
                            const TPlanShare<float>& share, const TAim& aim, const float* pIn, float* pOut,
                            long lFrames)
{
    // Eight frames are computed at once, so they must not depend on each other
    const long lEights = !aim.m_bStays || aim.m_lFarthest < 12 || share.Moves() ? 0 : lFrames & -8;
    // With the oldest sample 12 frames back the newest is 9 back, so the eighth frame of a vector
    // still reads 2 frames before its first.
    if (lEights > 0) {
        const float* const p = m_Line.ReadInRow(uNow, aim.m_lFarthest);
        m_Line.Fill(uNow, lEights, [=, fStep = aim.m_fStep, f = aim.m_fPlace](float* pNew) {
            TFloat8 v = f - fStep * (kCountTo8 - 1.0f);
            for (long i = 0; i < lEights; i += 8, v -= 8.0f * fStep) {
                const TFloat8 in = Load8(pIn + i), out = Hermite8(p + i, v) - fNewGain * in;
                Store8(pNew + i, in + fNewGain * out);
                Store8(pOut + i, out);
            }
        });
    }
    if (lEights < lFrames)
        RunAny(uNow + size_t(lEights), lOld, lNow, fOldGain, fNewGain, share.From(lEights), aim.m_Swing.From(lEights),
               aim.m_fRange, pIn + lEights, pOut + lEights, lFrames - lEights);
}

// The general case: the length may change, and the place may move past samples
void CSwingAllpass::RunAny(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain,
                           const TPlanShare<float>& share, const TSwing& swing, float fRange, const float* pIn,
                           float* pOut, long lFrames)
{
    if (swing.Rests())
        return RunAllpass(m_Line, uNow, lOld, lNow, fOldGain, fNewGain, share, pIn, pOut, lFrames);
    // Each length has its own limit: a delay of 10 swings by at most 7 frames, even if fRange is
    // 100.
    const TSwing now = swing.Times(Range(lNow, fRange)), old = swing.Times(Range(lOld, fRange));
    // If only the gain moves, one read is enough.
    const bool bFades = share.Moves() && lOld != lNow;
    const long lStep = std::min(StepAt(bFades ? lOld : lNow, bFades ? old : now, lFrames), StepAt(lNow, now, lFrames));
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lStep);
        float aRead[kMaxFrames], aOld[kMaxFrames], aNew[kMaxFrames];
        Read(uNow + size_t(lDone), lNow, now.From(lDone), aRead, n);
        if (bFades) {
            Read(uNow + size_t(lDone), lOld, old.From(lDone), aOld, n);
            for (long i = 0; i < n; ++i)
                aRead[i] = share.Mix(aOld[i], aRead[i], lDone + i);
        }
        for (long i = 0; i < n; ++i) {
            // The input is taken before pOut is written, as both may be one buffer.
            const float fGain = share.Mix(fOldGain, fNewGain, lDone + i), fIn = pIn[lDone + i];
            const float fOut = aRead[i] - fGain * fIn;
            aNew[i] = fIn + fGain * fOut;
            pOut[lDone + i] = fOut;
        }
        m_Line.Write(uNow + size_t(lDone), aNew, n);
    }
}

// Interpolates, in stretches that stay between the same samples
void CSwingAllpass::Read(size_t uNow, long lDelay, const TSwing& swing, float* pOut, long lFrames) const
{
    const float fStep = swing.m_fStep;
    for (long i = 0, n; i < lFrames; i += n) {
        const float fPlace = -swing.From(i).m_fFrom, fBefore = std::floor(fPlace), f = fPlace - fBefore;
        // The last place tells whether to cut the stretch. From 0.5 with a step of 0.2, 0.5 / 0.2
        // = 2.5 gives 2 + 1 = 3 frames, at 0.5, 0.3 and 0.1.
        n = lFrames - i;
        if (const float fLast = f - fStep * float(int(n - 1)); fLast < 0.0f || fLast >= 1.0f)
            n = long(std::min((fStep > 0.0f ? f : f - 1.0f) / fStep, float(int(n - 1)))) + 1;
        const float* const p = m_Line.Read(uNow + size_t(i), lDelay + 1 - long(fBefore));
        for (int32_t j = 0; j < int32_t(n); ++j)
            pOut[i + j] = Hermite(p[j], p[j + 1], p[j + 2], p[j + 3], f - fStep * float(j));
    }
}
}
