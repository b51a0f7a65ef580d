/*
 * Adds delayed copies of the input to the output buffers. Process writes a channel's block into
 * its line once, and the channel's taps then read it back, each at its own delay, straight from
 * the ring's memory. The setters leave targets in the taps through ForEachTap; Process compares
 * them with what the tap played last and mixes at a steady gain, along a gain ramp, or as a
 * cross-fade between two delays.
 */
#include "dsp/blocks/delay/DelayFilterMultiTap.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CDelayFilterMultiTap::CDelayFilterMultiTap(CProcData& procData, float fMaxDelayMs, long lChannels, long lTaps)
    : CGen(procData), m_lChannels(std::clamp(lChannels, 0L, kMaxChannels))
{
    for (long c = 0; c < m_lChannels; ++c) {
        m_aChannels[c].m_pOut = m_pDummyBuf;
        m_aChannels[c].m_pLine = std::make_unique<CDelayLine>(
            std::max(long(fMaxDelayMs * 0.001f * procData.m_fFs), 1L) + procData.m_lMaxFrames, 0);
        m_lMaxDelay = m_aChannels[c].m_pLine->Size() - procData.m_lMaxFrames; // the block is written first
    }
    SetNumTaps(lTaps, -1);
}

void CDelayFilterMultiTap::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_aChannels[lChannel].m_pIn = In(pBuffer);
}

void CDelayFilterMultiTap::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_aChannels[lChannel].m_pOut = Out(pBuffer);
}

void CDelayFilterMultiTap::Reset()
{
    for (long c = 0; c < m_lChannels; ++c)
        m_aChannels[c].m_pLine->Reset();
    m_bProcessed = false;
}

void CDelayFilterMultiTap::TickleMemory()
{
    for (long c = 0; c < m_lChannels; ++c)
        m_aChannels[c].m_pLine->TickleMemory();
}

template <class F> void CDelayFilterMultiTap::ForEachTap(long lTap, long lChannel, F&& f)
{
    // A tap number out of range is ignored, and a channel number beyond the last one matches
    // nothing.
    if (lTap >= 0 && lTap < kMaxTaps)
        for (long c = 0; c < m_lChannels; ++c)
            if (lChannel < 0 || lChannel == c)
                f(m_aChannels[c].m_aTaps[lTap]);
}

void CDelayFilterMultiTap::SetDelayTimeOfTap_ms(float fMilliseconds, long lTap, long lChannel)
{
    SetDelayTimeOfTap(long(fMilliseconds * 0.001f * m_pProcData.m_fFs), lTap, lChannel);
}

void CDelayFilterMultiTap::SetDelayTimeOfTap(long lSamples, long lTap, long lChannel)
{
    ForEachTap(lTap, lChannel, [=, this](TTap& tap) { tap.m_lTarget = std::clamp(lSamples, 1L, m_lMaxDelay); });
}

void CDelayFilterMultiTap::SetTapGainOfTap(float fGain, long lTap, long lChannel)
{
    ForEachTap(lTap, lChannel, [=](TTap& tap) { tap.m_fGain = fGain; });
}

void CDelayFilterMultiTap::SetNumTaps(long lTaps, long lChannel)
{
    for (long c = 0; c < m_lChannels; ++c)
        if (lChannel < 0 || lChannel == c)
            m_aChannels[c].m_lTaps = std::clamp(lTaps, 0L, kMaxTaps);
}

void CDelayFilterMultiTap::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!GetUsed() || lFrames < 1)
        return;
    for (long c = 0; c < m_lChannels; ++c) {
        TChannel& channel = m_aChannels[c];
        float* pOut = channel.m_pOut;
        // Taken before the write, this is the position of the block's first frame, from which the
        // taps count back. Writing first lets a tap be shorter than the block.
        const long lWrite = channel.m_pLine->GetWritePosition();
        channel.m_pLine->Write(channel.m_pIn, lFrames);
        for (long t = 0; t < channel.m_lTaps; ++t) {
            TTap& tap = channel.m_aTaps[t];
            const float fGain = tap.m_fGain, fOldGain = m_bProcessed ? tap.m_fPlayedGain : fGain;
            const long lNew = tap.m_lTarget, lOld = m_bProcessed ? tap.m_lDelay : lNew;
            // Stored even for a silent tap, so that one turned up later fades in from 0 at its
            // current delay.
            tap.m_lDelay = lNew;
            tap.m_fPlayedGain = fGain;
            // Only a tap that was silent and stays so can be skipped; one that has just been set
            // to 0 still has to fade out.
            if (fGain == 0.0f && fOldGain == 0.0f)
                continue;
            if (lOld == lNew && fOldGain == fGain) {
                channel.m_pLine->ForEachStretch(lWrite - lNew, lFrames, [=](float* p, long lFirst, long lCount) {
                    Vec::ScaleAdd(p, fGain, pOut + lFirst, pOut + lFirst, Vec::TLen(lCount));
                });
                continue;
            }
            const auto ramp = [&](long lDelay, float fFrom, float fTo) {
                const float fStep = (fTo - fFrom) / float(lFrames);
                channel.m_pLine->ForEachStretch(lWrite - lDelay, lFrames, [=](float* p, long lFirst, long lCount) {
                    // A stretch may begin within the block, where the ring wraps. On a ramp from 0
                    // to 1 over 512 frames, one that begins at frame 128 starts at 0.25.
                    float fStart = fFrom + float(lFirst) * fStep;
                    Vec::RampMulAdd(p, fStart, fStep, pOut + lFirst, Vec::TLen(lCount));
                });
            };
            if (lOld == lNew) {
                ramp(lNew, fOldGain, fGain);
            } else {
                // The old delay fades out while the new one fades in, both within this block. At a
                // steady gain of 0.8 each has 0.4 halfway, so the gains still add up to 0.8.
                ramp(lOld, fOldGain, 0.0f);
                ramp(lNew, 0.0f, fGain);
            }
        }
    }
    m_bProcessed = true;
}
}
