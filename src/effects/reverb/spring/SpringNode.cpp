/*
 * Mixes all inputs into one mono buffer, runs the reverb on it and adds the result to each
 * channel's dry sound. Setters only store targets, and Process glides towards them block by block.
 * Switching off or choosing another response first fades the wet level to 0. Only then is the
 * reverb cleared and the slot changed, so neither is heard. Derived classes supply the sound
 * through Buffer, Reverberate and ResetReverb.
 */
#include "effects/reverb/spring/SpringNode.h"
#include "dsp/FiniteSound.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CSpringNode::CSpringNode(CProcData& procData, long lChannels)
    : CGen(procData), m_lChannels(lChannels), m_Dry(CGlide::Frames(30.0f, procData.m_fFs)),
      m_Wet(CGlide::Frames(30.0f, procData.m_fFs)), m_In(CGlide::Frames(10.0f, procData.m_fFs), 1.0f)
{
    if (lChannels < 1 || lChannels > kMaxChannels)
        throw std::invalid_argument("CSpringNode: 1 to 8 channels");
    std::fill_n(m_apIn, kMaxChannels, m_pNullBuf);
    std::fill_n(m_apOut, kMaxChannels, m_pDummyBuf);
}

void CSpringNode::MakeConvolver(long lSlots, long lMaxLength)
{
    m_lSlots = lSlots;
    m_pConvolver = std::make_unique<CSpringConvolver>(m_pProcData, lSlots, lMaxLength);
}

void CSpringNode::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_apIn[lChannel] = pBuffer ? pBuffer : m_pNullBuf;
}

void CSpringNode::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_apOut[lChannel] = pBuffer ? pBuffer : m_pDummyBuf;
}

void CSpringNode::SelectIR(long lSlot)
{
    // Only notes the wish; ResetReverb makes the change once the old response is silent. Without a
    // convolver m_lSlots is 0 and every slot is ignored.
    if (lSlot >= 0 && lSlot < m_lSlots)
        m_lWanted = lSlot;
}

void CSpringNode::ResetReverb()
{
    if (!m_pConvolver)
        return;
    if (m_lSlot != m_lWanted)
        m_pConvolver->Select(m_lSlot = m_lWanted);
    m_pConvolver->Reset();
}

void CSpringNode::Reset()
{
    ResetReverb();
    m_Dry.JumpTo(m_fDry);
    m_Wet.JumpTo(m_bOn ? m_fWet : 0.0f);
    m_In.JumpTo(1.0f);
    m_bRests = !m_bOn;
}

void CSpringNode::Process(long lStride, long lCount, ICGen** ppNodes)
{
    RunGroup(lStride, lCount, ppNodes);
    if (!m_lUsed)
        return;
    const long lFrames = long(m_pProcData.m_lFrames);
    // A block still runs while the wet level fades out. After a new SelectIR, bWanted is false
    // until the fade ends and ResetReverb switches the slot; the next block then finds bWanted
    // true and m_bRests set, and fades the input in.
    const bool bWanted = m_bOn && m_lSlot == m_lWanted, bRuns = bWanted || !m_bRests;
    const TRamp dry = m_Dry.To(m_fDry, lFrames), wet = m_Wet.To(bWanted ? m_fWet : 0.0f, lFrames);
    if (bRuns) {
        if (m_bRests) // the spring starts again while sound is playing: its input fades in
            m_In.JumpTo(0.0f);
        // The sum is taken before any output is written, because an output may be its own
        // channel's input buffer.
        Vec::Copy(m_apIn[0], Buffer(), Vec::TLen(lFrames));
        for (long c = 1; c < m_lChannels; ++c)
            Vec::Add(Buffer(), m_apIn[c], Buffer(), Vec::TLen(lFrames));
        CopyFinite(Buffer(), Buffer(), lFrames);
        m_In.To(1.0f, lFrames).Scale(Buffer(), Buffer(), lFrames);
        Reverberate();
        if (m_lChannels > 1) // the spring stands in the middle
            Vec::Scale(Buffer(), 0.75f, Buffer(), Vec::TLen(lFrames));
    }
    for (long c = 0; c < m_lChannels; ++c) {
        dry.Scale(m_apIn[c], m_apOut[c], lFrames);
        if (bRuns)
            wet.Add(Buffer(), m_apOut[c], lFrames);
    }
    // A wet level of 0 alone doesn't bring rest, since bWanted must be false too. The reverb is
    // cleared once on coming to rest, and again if another slot is chosen while resting, not in
    // every silent block.
    m_bRests = !bWanted && m_Wet.Value() == 0.0f;
    if (m_bRests && (bRuns || m_lSlot != m_lWanted))
        ResetReverb();
}
}
