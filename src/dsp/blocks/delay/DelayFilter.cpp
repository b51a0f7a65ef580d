/*
 * Runs each channel's block through a delay line of its own. ProcessChannel fixes the values that
 * hold for the block and then works in chunks: ReadChunk fetches the delayed samples, the gains
 * turn them into the output, and the line receives what the mode keeps. With feedback a chunk
 * can't be longer than the delay, so very short delays go through ProcessShort one sample at a
 * time. The delay setters only store targets; the next block fades to them, or takes them at once
 * if nothing has been processed since a reset.
 */
#include "dsp/blocks/delay/DelayFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

CDelayFilter::CDelayFilter(CProcData& procData, float fMaxDelayMs, long lChannels)
    : CGen(procData), m_vChannels(size_t(std::clamp(lChannels, 0L, kMaxChannels)))
{
    // The block is written before it is read, and must not reach the oldest samples that modulation and interpolation
    // read
    const long lMargin = procData.m_lMaxFrames + long(std::ceil(ModulationRange(1L << 40))) + 4;
    for (TChannel& c : m_vChannels) {
        c.m_pOut = m_pDummyBuf;
        c.m_pLine = std::make_unique<CInterpolatedDelayLine>(std::max(long(fMaxDelayMs * 0.001f * procData.m_fFs), 1L) +
                                                             lMargin);
        // The line rounds its length up to a power of two, so longer delays than requested may be
        // allowed. For 1000 ms at 44100 Hz and blocks of 512 the margin is 616, the line gets
        // 65536 samples and the longest delay is 64920.
        m_lMaxDelay = c.m_pLine->Size() - lMargin;
    }
}

void CDelayFilter::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pIn = In(pBuffer);
}

void CDelayFilter::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pOut = Out(pBuffer);
}

void CDelayFilter::SetModulation(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pMod = In(pBuffer);
}

void CDelayFilter::Reset()
{
    for (TChannel& c : m_vChannels)
        c.m_pLine->Reset();
    m_bProcessed = false;
}

void CDelayFilter::SetDelayTime_ms(float fMilliseconds, long lChannel)
{
    SetDelayTime(long(std::floor(fMilliseconds * 0.001f * m_pProcData.m_fFs)), lChannel);
}

void CDelayFilter::SetDelayTime(long lSamples, long lChannel)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (lChannel < 0 || size_t(lChannel) == c)
            m_vChannels[c].m_lTarget = std::clamp(lSamples, 1L, m_lMaxDelay);
}

void CDelayFilter::SetFilterMode(FilterMode eMode)
{
    m_eMode = eMode;
    // The unused gains have to be zeroed because ProcessChannel applies feedback and feed-forward
    // alike in the comb and allpass modes. The allpass keeps both as they were.
    if (eMode == kDelay)
        m_fFeedback = 0.0f;
    if (eMode == kComb)
        m_fFeedForward = 0.0f;
    if (eMode == kComb || eMode == kAllpass)
        m_fDelayedGain = 1.0f;
    Reset();
}

void CDelayFilter::SetModulationParameters(long lChannel, float fDepth, bool bInvert)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (lChannel < 0 || size_t(lChannel) == c)
            m_vChannels[c].m_fDepth = bInvert ? -fDepth : fDepth;
}

void CDelayFilter::GetDelayTap(long lOffset, long lChannel, float* pOut, long lCount)
{
    // Counts from the start of the last block, which is the write position less lCount, so lCount
    // has to be that block's length and lChannel a valid index. With a delay of 100 an lOffset of
    // 30 gives a tap at 70; larger offsets than the delay end at 0.
    TChannel& c = m_vChannels[lChannel];
    c.m_pLine->ReadAtPosition(c.m_pLine->GetWritePosition() - c.m_lDelay - lCount + std::min(lOffset, c.m_lDelay), pOut,
                              lCount);
}

void CDelayFilter::TickleMemory()
{
    for (TChannel& c : m_vChannels)
        c.m_pLine->TickleMemory();
}

// How far the read position of a delay may move: never closer than 3 samples behind the writer
float CDelayFilter::ModulationRange(long lDelay) const
{
    // At 44100 Hz a delay of 1000 may move by 100 samples, one of 50 by 47, and one of 3 or less
    // stands still. The constructor asks with a huge delay to learn the widest range.
    return float(std::clamp(lDelay - 3, 0L, long(m_pProcData.m_fFs * 100.0f / 44100.0f)));
}

static float Shift(float fMod, float fDepth)
{
    const float f = fMod * fDepth;
    // Limits the product, not the depth, so that the read position stays inside ModulationRange,
    // which the line's margin and the chunk length rely on.
    return f < -1.0f ? -1.0f : f > 1.0f ? 1.0f : f;
}

// The delayed samples of a chunk whose first frame is written at lWrite, cross-fading from the old delay to the new one
void CDelayFilter::ReadChunk(TChannel& c, const TBlock& block, long lWrite, long lFrom, long lCount, float* pOut)
{
    alignas(64) float aShift[kChunk], aNew[kChunk];
    const auto read = [&](long lDelay, float fRange, float* p) {
        if (block.m_bMoving)
            c.m_pLine->ReadMoving(lWrite - lDelay, aShift, fRange, p, lCount);
        else
            c.m_pLine->ReadAtPosition(lWrite - lDelay, p, lCount);
    };
    // Worked out once for both delays of a fade; each read then scales the shifts by its own
    // range.
    if (block.m_bMoving)
        for (long i = 0; i < lCount; ++i)
            aShift[i] = Shift(c.m_pMod[lFrom + i], c.m_fDepth);
    read(block.m_lOld, block.m_fOldRange, pOut);
    if (block.m_lOld == block.m_lNew)
        return;
    read(block.m_lNew, block.m_fNewRange, aNew);
    const float fStep = 1.0f / float(block.m_lFrames);
    // lFrom makes the fade run on across chunks: in a block of 512, frame 256 is half old and half
    // new. The next block starts with the new delay alone.
    for (int32_t i = 0; i < int32_t(lCount); ++i)
        pOut[i] += fStep * float(int32_t(lFrom) + i) * (aNew[i] - pOut[i]);
}

// For a delay so short that the filter's own output comes back within a few samples
void CDelayFilter::ProcessShort(TChannel& c, const TBlock& block)
{
    // The modulation serves as feed-forward k and, negated, as feedback: y = f + k * x and memory
    // = x - k * y. The opposite signs are what gives an allpass at a gain of 1.
    const bool bModulated = m_eModulationMode == kCoefficient && m_eMode == kAllpass;
    const float fFeedback = m_fFeedback, fFeedForward = m_fFeedForward, fGain = m_fDelayedGain, fDepth = c.m_fDepth;
    CInterpolatedDelayLine& line = *c.m_pLine;
    const float fStep = 1.0f / float(block.m_lFrames);
    for (long i = 0; i < block.m_lFrames; ++i) {
        const long lWrite = line.GetWritePosition();
        const float x = c.m_pIn[i], fMod = c.m_pMod[i], fShift = block.m_bMoving ? Shift(fMod, fDepth) : 0.0f;
        const auto read = [&](long lDelay, float fRange) {
            return block.m_bMoving ? line.ReadBetween(lWrite - lDelay, fShift * fRange)
                                   : line.ReadSampleAtPosition(lWrite - lDelay);
        };
        // Comes before WriteSample: at a delay of 1 this finds the previous frame's memory, which
        // already contains its feedback.
        float f = read(block.m_lOld, block.m_fOldRange);
        if (block.m_lOld != block.m_lNew)
            f += fStep * float(i) * (read(block.m_lNew, block.m_fNewRange) - f);
        const float y = fGain * f + (bModulated ? fMod : fFeedForward) * x;
        line.WriteSample(KeptSample(x + (bModulated ? -fMod : fFeedback) * y));
        c.m_pOut[i] = y;
    }
}

void CDelayFilter::ProcessChannel(TChannel& c)
{
    CInterpolatedDelayLine& line = *c.m_pLine;
    const int eMode = m_eMode, eModulation = m_eModulationMode;
    const float fFeedback = m_fFeedback, fFeedForward = m_fFeedForward, fGain = m_fDelayedGain;
    TBlock block{ m_pProcData.m_lFrames, c.m_lDelay, c.m_lTarget, 0.0f, 0.0f, false };
    // After a reset the line is silent and there is no earlier delay to fade from.
    if (!m_bProcessed)
        block.m_lOld = block.m_lNew;
    c.m_lDelay = block.m_lNew;
    // Remembers the gain for the next block. After a reset the old gain equals the new one, so the
    // step is 0.
    const float fOldGain = m_bProcessed ? std::exchange(c.m_fPlayedGain, fGain) : c.m_fPlayedGain = fGain;
    const float fGainStep = (fGain - fOldGain) / float(block.m_lFrames);
    long lRoom = std::min(block.m_lOld, block.m_lNew); // frames until the filter needs its own output
    if (eModulation >= kReadLinear && eModulation <= kReadHermite && c.m_fDepth != 0.0f) {
        block.m_bMoving = true;
        block.m_fOldRange = ModulationRange(block.m_lOld);
        block.m_fNewRange = ModulationRange(block.m_lNew);
        line.m_iInterpolation = eModulation - kReadLinear;
        // A moving head comes closest to the writer at full shift, and the 1 allows for
        // interpolation reaching beyond the read position. A delay of 300 with a range of 100
        // leaves 199 frames.
        lRoom = std::min(block.m_lOld - long(block.m_fOldRange), block.m_lNew - long(block.m_fNewRange)) - 1;
    }
    // A modulated delay of 1 has no room at all, and chunks of 0 frames would never get through
    // the block.
    if (eMode != kDelay && lRoom < 8) {
        ProcessShort(c, block);
        return;
    }
    const long lMost = eMode == kDelay ? kChunk : std::min(kChunk, lRoom);
    for (long lFrom = 0; lFrom < block.m_lFrames; lFrom += lMost) {
        const long lCount = std::min(lMost, block.m_lFrames - lFrom), lWrite = line.GetWritePosition();
        const float* pIn = c.m_pIn + lFrom;
        float* pOut = c.m_pOut + lFrom;
        alignas(64) float aDelayed[kChunk], aMemory[kChunk];
        if (eMode == kDelay) {
            // Without feedback the input can go in first, so even a delay shorter than the chunk
            // finds its samples in the line.
            line.Write(pIn, lCount);
            ReadChunk(c, block, lWrite, lFrom, lCount, aDelayed);
            // Fading from 0 to 1 over 512 frames, the chunk at frame 256 starts at 0.5.
            float fStart = fOldGain + float(lFrom) * fGainStep;
            if (fGainStep == 0.0f)
                Vec::Scale(aDelayed, fGain, pOut, Vec::TLen(lCount));
            else
                Vec::RampMul(aDelayed, fStart, fGainStep, pOut, Vec::TLen(lCount));
            continue;
        }
        ReadChunk(c, block, lWrite, lFrom, lCount, aDelayed);
        if (eModulation == kCoefficient && eMode == kAllpass) {
            const float* pMod = c.m_pMod + lFrom;
            for (long i = 0; i < lCount; ++i) {
                aDelayed[i] = fGain * aDelayed[i] + pMod[i] * pIn[i];
                aMemory[i] = KeptSample(pIn[i] - pMod[i] * aDelayed[i]);
            }
        } else {
            for (long i = 0; i < lCount; ++i) {
                // aDelayed becomes the output y here, since the memory in the next step takes its
                // feedback from y and not from the delayed sample.
                aDelayed[i] = fGain * aDelayed[i] + fFeedForward * pIn[i];
                aMemory[i] = KeptSample(pIn[i] + fFeedback * aDelayed[i]);
            }
        }
        line.Write(aMemory, lCount);
        // The output is stored last, when the chunk's input has been used, so both may share one
        // buffer.
        Vec::Copy(aDelayed, pOut, Vec::TLen(lCount));
    }
}

void CDelayFilter::Process()
{
    if (!GetUsed() || m_pProcData.m_lFrames < 1)
        return;
    for (TChannel& c : m_vChannels)
        ProcessChannel(c);
    // Set after the loop, because each channel has to find the same state when it decides whether
    // to fade.
    m_bProcessed = true;
}
}
