/*
 * Delays a group of channels by one common number of samples, with a dry and a wet gain, or in
 * peak mode puts out the largest magnitude among the current sample and the m_lDelay samples
 * before it. Each channel has its own ring, but all share the write counter, which Process moves
 * on only after the last channel is done. Process first calls RunGroup for the buffer offset, then
 * takes one of three routes: peaks, straight into the outputs, or through temporary chunks.
 */
#include "dsp/blocks/delay/SimpleDelay.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

// The ring has room for the longest delay and the current sample: lMaxDelay 1000 gives 1024 cells
// and the mask 1023, which is also the limit in SetDelayTime.
CSimpleDelay::CSimpleDelay(CProcData& procData, long lMaxDelay, long lChannels)
    : CGen(procData), m_vChannels(size_t(std::clamp(lChannels, 0L, kMaxChannels))),
      m_uMask(std::bit_ceil(size_t(std::max(lMaxDelay, 0L)) + 1) - 1)
{
    for (TChannel& c : m_vChannels) {
        c.m_pOut = m_pDummyBuf;
        c.m_Ring.Allocate(m_uMask + 1);
    }
}

void CSimpleDelay::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pIn = In(pBuffer);
    m_bInPlace = std::any_of(m_vChannels.begin(), m_vChannels.end(), [this](const TChannel& in) {
        return std::any_of(m_vChannels.begin(), m_vChannels.end(),
                           [&](const TChannel& out) { return in.m_pIn == out.m_pOut; });
    });
}

void CSimpleDelay::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pOut = Out(pBuffer);
    // Channel -1 sets no input; the call only works out m_bInPlace again for the new output.
    SetInput(-1, nullptr);
}

void CSimpleDelay::Reset()
{
    for (TChannel& c : m_vChannels)
        c.m_Ring.Clear();
    // Every delay is larger than -1, so the next FindPeaks rebuilds its queues, whose positions
    // refer to the old ring contents.
    m_lPeakDelay = -1;
}

void CSimpleDelay::SetDelayTime_ms(float fMilliseconds)
{
    SetDelayTime(long(std::max(fMilliseconds, 0.0f) * 0.001f * m_pProcData.m_fFs));
}
void CSimpleDelay::SetDelayTime(long lSamples) { m_lDelay = std::clamp(lSamples, 0L, long(m_uMask)); }

void CSimpleDelay::SetPeakMode(bool bOn)
{
    if (bOn)
        for (TChannel& c : m_vChannels)
            if (c.m_Peaks.empty())
                c.m_Peaks.Allocate(m_uMask + 1);
    m_bPeakMode = bOn;
    m_lPeakDelay = -1;
}

void CSimpleDelay::PushPeak(TChannel& c, uint32_t uPos, uint32_t uMask)
{
    const float f = std::abs(c.m_Ring[uPos & uMask]);
    // The queue holds positions whose magnitudes fall from first to last. After 3, 5, 2 it holds 5
    // and 2; a 4 removes the 2 and leaves 5 and 4. Equal values go too, as the newer one stays in
    // the window longer, and the negated test also drops a NaN at the next push.
    while (c.m_uEnd != c.m_uFirst && !(std::abs(c.m_Ring[c.m_Peaks[(c.m_uEnd - 1) & uMask] & uMask]) > f))
        --c.m_uEnd;
    c.m_Peaks[c.m_uEnd++ & uMask] = uPos;
}

void CSimpleDelay::FindPeaks(TChannel& c, long lStride, long lOffset, uint32_t uDelay)
{
    const auto uMask = uint32_t(m_uMask);
    // A shorter window only needs the loop below to drop old positions, but a longer one takes in
    // samples that have already left the queue.
    if (long(uDelay) > m_lPeakDelay) { // the window grew: look at the past again
        c.m_uFirst = c.m_uEnd = 0;
        for (uint32_t i = uDelay; i > 0; --i)
            PushPeak(c, m_uWrite - i, uMask);
    }
    for (uint32_t i = 0; i < uint32_t(m_pProcData.m_lFrames); ++i) {
        const long lPos = lOffset + long(i) * lStride;
        const uint32_t uWrite = m_uWrite + i;
        while (c.m_uEnd != c.m_uFirst && uWrite - c.m_Peaks[c.m_uFirst & uMask] > uDelay)
            ++c.m_uFirst; // left the window, before its place in the ring is taken
        c.m_Ring[uWrite & uMask] = c.m_pIn[lPos];
        PushPeak(c, uWrite, uMask);
        c.m_pOut[lPos] = std::abs(c.m_Ring[c.m_Peaks[c.m_uFirst & uMask] & uMask]);
    }
}

// Samples from before the chunk come from the ring, those of the chunk itself straight from the input
void CSimpleDelay::DelayChunk(TChannel& c, long lFrom, long lCount, long lStride, long lOffset, long lDelay,
                              float* pOut)
{
    const float* pIn = c.m_pIn + lOffset + lFrom * lStride;
    alignas(64) float aPlain[kChunk];
    // aPlain holds kChunk samples, so a call with another stride must not ask for more; with
    // stride 1 lCount may be a whole block.
    if (lStride != 1) {
        Vec::Copy(pIn, lStride, aPlain, 1, Vec::TLen(lCount));
        pIn = aPlain;
    }
    const size_t uSize = m_uMask + 1, uWrite = size_t(m_uWrite + uint32_t(lFrom)) & m_uMask;
    const size_t uRead = (uWrite - size_t(lDelay)) & m_uMask;
    // With a delay of 3 and 8 frames, 3 samples come from the ring and 5 from the input. The ring
    // is read before it is written below, since the new samples may take the same cells.
    const long lOld = std::min(lDelay, lCount), lUntilEnd = std::min(lOld, long(uSize - uRead));
    Vec::Copy(c.m_Ring.data() + uRead, pOut, Vec::TLen(lUntilEnd));
    Vec::Copy(c.m_Ring.data(), pOut + lUntilEnd, Vec::TLen(lOld - lUntilEnd));
    Vec::Copy(pIn, pOut + lOld, Vec::TLen(lCount - lOld));

    // If the block is longer than the ring, only its last uSize samples are stored: with 4 cells
    // and 64 frames, writing starts at sample 60.
    for (long lDone = std::max(lCount - long(uSize), 0L); lDone < lCount;) {
        const size_t uTo = (uWrite + size_t(lDone)) & m_uMask;
        const long lPart = std::min(lCount - lDone, long(uSize - uTo));
        Vec::Copy(pIn + lDone, c.m_Ring.data() + uTo, Vec::TLen(lPart));
        lDone += lPart;
    }
    const float fDry = m_fDry, fWet = m_fWet;
    if (fWet != 1.0f)
        Vec::Scale(pOut, fWet, pOut, Vec::TLen(lCount));
    if (fDry != 0.0f)
        Vec::ScaleAdd(pIn, fDry, pOut, pOut, Vec::TLen(lCount));
}

void CSimpleDelay::Process(long lStride, long lCount, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    const long lOffset = RunGroup(lStride, lCount, ppNodes);
    const long lFrames = m_pProcData.m_lFrames, lDelay = m_lDelay;
    if (m_bPeakMode) {
        for (TChannel& c : m_vChannels)
            FindPeaks(c, lStride, lOffset, uint32_t(lDelay));
        // Set after the loop, because each channel compares its window with the old value; set
        // earlier, the later channels would miss their rebuild.
        m_lPeakDelay = lDelay;
    } else if (lStride == 1 && !m_bInPlace) {
        for (TChannel& c : m_vChannels)
            DelayChunk(c, 0, lFrames, 1, lOffset, lDelay, c.m_pOut + lOffset);
    } else {
        alignas(64) float aaOut[kMaxChannels][kChunk];
        for (long lFrom = 0; lFrom < lFrames; lFrom += kChunk) {
            const long lPart = std::min(kChunk, lFrames - lFrom);
            for (size_t c = 0; c < m_vChannels.size(); ++c)
                DelayChunk(m_vChannels[c], lFrom, lPart, lStride, lOffset, lDelay, aaOut[c]);
            for (size_t c = 0; c < m_vChannels.size(); ++c) // only now: the outputs may be inputs
                Vec::Copy(aaOut[c], 1, m_vChannels[c].m_pOut + lOffset + lFrom * lStride, lStride, Vec::TLen(lPart));
        }
    }
    m_uWrite += uint32_t(lFrames);
}
}
