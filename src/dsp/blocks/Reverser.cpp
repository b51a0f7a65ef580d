/*
 * Records the input into one half of a ring while the other half is read from its end to its
 * start. Settings wait in shared fields until a block takes them over, in the order reset, phase,
 * sync. In each frame the ring's length glides, the old sample is read and faded, the new one is
 * stored, and the write position moves on by one or by the sync's step. Two ranges track what was
 * written since the reset.
 */
#include "dsp/blocks/Reverser.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

CReverser::CReverser(CProcData& procData, long lChannels, float fMaxMs)
    : CGen(procData), m_vChannels(size_t(lChannels)), m_fMaxMs(fMaxMs),
      m_lFade(std::max(long(procData.m_fFs * 0.005f), 1L))
{
    for (TChannel& c : m_vChannels) {
        c.m_pOut = m_pDummyBuf;
        // Room for two of the longest segments, each with about 1 ms to spare.
        c.m_Ring.Allocate(2 * size_t(procData.m_fFs * (0.001f * fMaxMs + 0.001001f)));
    }
    SetDelay(-1, std::min(500.0f, fMaxMs));
    SetDelaySmooth(-1, 310.0f);
}

void CReverser::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pIn = In(pBuffer);
}

void CReverser::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pOut = Out(pBuffer);
}

template <class F> void CReverser::ForEachChannel(long lChannel, F&& f)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (lChannel < 0 || size_t(lChannel) == c)
            f(m_vChannels[c]);
}

void CReverser::SetDelay(long lChannel, float fMilliseconds)
{
    // Doubling after the cut to whole frames keeps both segments equally long: 500 ms at 48 kHz
    // give 24000 frames and a ring of 48000.
    const long lSegment = long(std::clamp(fMilliseconds, 0.0f, m_fMaxMs) * 0.001f * m_pProcData.m_fFs);
    ForEachChannel(lChannel, [=](TChannel& c) { c.m_lTarget = 2 * lSegment; });
}

void CReverser::SetDelaySmooth(long lChannel, float fMilliseconds)
{
    const float f = SmoothingWeight(fMilliseconds, m_pProcData.m_fFs);
    ForEachChannel(lChannel, [=](TChannel& c) { c.m_fSmoothing = f; });
}

void CReverser::SetDry(long lChannel, float fPercent)
{
    ForEachChannel(lChannel, [=](TChannel& c) { c.m_fDry = fPercent * 0.01f; });
}
void CReverser::SetWet(long lChannel, float fPercent)
{
    ForEachChannel(lChannel, [=](TChannel& c) { c.m_fWet = fPercent * 0.01f; });
}
void CReverser::SetSyncPoint(long lFrames)
{
    ForEachChannel(-1, [=](TChannel& c) { c.m_lSyncPoint = lFrames; });
}
void CReverser::SetSyncPhase(float fPhase)
{
    // Negative values mean that no jump is waiting, so they must not come in from outside.
    ForEachChannel(-1, [=](TChannel& c) { c.m_fPhase = std::max(fPhase, 0.0f); });
}

void CReverser::Reset()
{
    // Drops a sync and a jump that are still waiting, or they would move the write position right
    // after the reset.
    SetSyncPoint(-1);
    ForEachChannel(-1, [](TChannel& c) { c.m_fPhase = -1.0f; });
    m_bReset = true;
}

// Steers the write position to a segment start, so that it arrives there after lFrames. With 0 frames the segment
// should start now: the write position catches up by the end of the block.
void CReverser::StartSync(TChannel& c, long lFrames)
{
    const long lLate = lFrames == 0 ? long(m_pProcData.m_lFrames) : 0;
    lFrames += lLate;
    const auto dTarget = double(c.m_lTarget);
    // The length that the glide in Process will have reached by then, since each frame leaves 1 -
    // smoothing of the distance. The segment starts must be those of that moment.
    const double dThen = dTarget + (c.m_dLength - dTarget) * std::pow(1.0 - c.m_fSmoothing, double(lFrames));
    const long lLength = std::max(long(dThen), 1L), lHalf = lLength / 2, w = c.m_lWrite;
    long lWay; // 0 and the ring's end are the same place
    // If plain writing would pass the ring's end in this time anyway, it goes on to there.
    // Otherwise the nearest start is taken, even backwards: in a ring of 1000, 200 goes to 0, 300
    // to 500 and 600 back to 500.
    if (lLate == 0 && (w + lFrames) % lLength < w)
        lWay = lLength - w;
    else if (w <= lHalf)
        lWay = lHalf - w > w ? -w : lHalf - w;
    else
        lWay = w - lHalf > lLength - w ? lLength - w : lHalf - w;
    // A late sync aims one block behind the start, where writing would be had it started there
    // now. With a ring of 1000, a block of 64 and the position at 450, the target is 564 and the
    // step 114 / 64.
    c.m_lSyncTarget = ((w + lWay == lHalf ? lHalf : 0) + lLate) % lLength;
    c.m_lSyncLeft = lFrames;
    c.m_dSyncPos = double(w);
    c.m_dSyncStep = double(lWay + lLate) / double(lFrames);
}

void CReverser::Store(TChannel& c, long lPos, float f)
{
    c.m_Ring[lPos] = f;
    if (lPos < c.m_lValid || (lPos >= c.m_lValidFrom && lPos < c.m_lValidTo))
        return;
    if (lPos == c.m_lValid) {
        ++c.m_lValid;
        // The first range has reached the second and takes it in: with 0 to 300 and 300 to 400
        // written, it now ends at 400.
        if (c.m_lValid == c.m_lValidFrom)
            c.m_lValid = c.m_lValidTo;
        return;
    }
    // There is only one second range, so a new one replaces it and the samples of the old one read
    // as silence from now on.
    if (lPos != c.m_lValidTo) // after a jump
        c.m_lValidFrom = lPos;
    c.m_lValidTo = lPos + 1;
}

void CReverser::Process(TChannel& c, bool bReset)
{
    const float fSmoothing = c.m_fSmoothing, fDry = c.m_fDry, fWet = c.m_fWet;
    const double dTarget = std::clamp(double(c.m_lTarget), double(m_lFade), double(c.m_Ring.size()));
    if (bReset) {
        c.m_dLength = dTarget;
        c.m_lWrite = c.m_lValid = c.m_lValidFrom = c.m_lValidTo = c.m_lSyncLeft = 0;
    }
    // The jump comes before the sync, so that a sync in the same block starts from the new
    // position. Exchange makes each request act once.
    if (c.m_fPhase >= 0.0f) {
        c.m_lWrite = long(float(c.m_lTarget / 2) * c.m_fPhase.Exchange(-1.0f));
        c.m_lSyncLeft = 0;
    }
    if (const long lFrames = c.m_lSyncPoint.Exchange(-1); lFrames >= 0)
        StartSync(c, lFrames);

    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const double dMissing = dTarget - c.m_dLength;
        c.m_dLength = std::abs(dMissing) > 0.001 ? c.m_dLength + fSmoothing * dMissing : dTarget;
        const long lLength = long(c.m_dLength), lHalf = lLength / 2;
        // Both ranges must end within the ring, because samples beyond it would count as valid
        // when it grows again.
        if (c.m_lValid > lLength || c.m_lValidTo > lLength || c.m_lWrite >= lLength) { // the ring has become shorter
            c.m_lWrite %= lLength;
            c.m_lValid = std::min(c.m_lValid, lLength);
            c.m_lValidTo = std::min(c.m_lValidTo, lLength);
            if (c.m_lValidFrom >= c.m_lValidTo)
                c.m_lValidFrom = c.m_lValidTo = 0;
        }
        // In a ring of 1000, writing at 600 reads 399 and writing at 601 reads 398. While the
        // length glides, the place has a fraction and two neighbours are mixed.
        const double dRead = std::max(c.m_dLength - 1.0 - double(c.m_lWrite), 0.0);
        const long lRead = std::min(long(dRead), lLength - 1), lNext = lRead + 1 < lLength ? lRead + 1 : 0;
        const auto at = [&c](long k) {
            return k < c.m_lValid || (k >= c.m_lValidFrom && k < c.m_lValidTo) ? c.m_Ring[k] : 0.0f;
        };
        float y = at(lRead);
        y += float(dRead - double(lRead)) * (at(lNext) - y);

        const long lFromStart = lRead < lHalf ? lRead : lRead - lHalf,
                   lToEnd = (lRead < lHalf ? lHalf : lLength) - lRead;
        // Distance to the border of the written range. It is 0 or less outside, which gives
        // silence, and fades the sound in where the recording begins or breaks off.
        const long lToGap =
            lRead < c.m_lValid ? c.m_lValid - lRead : std::min(lRead + 1 - c.m_lValidFrom, c.m_lValidTo - lRead);
        const long lEdge = std::max(std::min({ lFromStart, lToEnd, lToGap }), 0L);
        // The nearest of all borders sets the gain: 60 frames away with a fade of 240 gives 0.25.
        if (lEdge < m_lFade)
            y *= float(lEdge) / float(m_lFade);

        // NaN would be heard even with a dry level of 0 %
        const float x = std::abs(c.m_pIn[i]) < 1e10f ? c.m_pIn[i] : 0.0f;
        c.m_pOut[i] = fWet * y + fDry * x;
        Store(c, c.m_lWrite, x);
        if (c.m_lSyncLeft > 0) {
            c.m_dSyncPos += c.m_dSyncStep;
            // The last step takes the exact target, so that rounding in the summed steps can't
            // miss the segment start.
            const long lTo = --c.m_lSyncLeft ? long(c.m_dSyncPos) : c.m_lSyncTarget;
            for (long k = c.m_lWrite + 1; k < std::min(lTo, lLength); ++k)
                Store(c, k, x); // fills the places that it skips, where old samples would remain
            c.m_lWrite = std::max(lTo, 0L);
            if (c.m_lWrite >= lLength) { // on into the next segment
                c.m_lWrite -= lLength;
                c.m_dSyncPos -= double(lLength);
            }
        } else {
            c.m_lWrite = c.m_lWrite + 1 < lLength ? c.m_lWrite + 1 : 0;
        }
    }
}

void CReverser::Process()
{
    if (!GetUsed())
        return;
    // Taken once for all channels, so that they restart together. A reset requested while the
    // block is unused stays waiting, because the return above comes first.
    const bool bReset = m_bReset && m_bReset.Exchange(false);
    for (TChannel& c : m_vChannels)
        Process(c, bReset);
}
}
