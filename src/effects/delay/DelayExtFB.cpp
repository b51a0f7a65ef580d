/*
 * Plays echoes from one line per channel and feeds them back, in one of two ways. Without nodes,
 * each channel alternates between reading and writing in pieces short enough for the echoes to
 * exist already. With nodes, the echoes of all channels are read for the whole block, pass the
 * chain in place, and only then are mixed and written. All channels share the write position,
 * which moves on once at the end of the block.
 */
#include "effects/delay/DelayExtFB.h"
#include "framework/Smoothing.h"

inline namespace vxdsp {

// Seconds. The lines hold a block more than this, at 48 kHz and 512 frames 288512 samples, while
// the head stops at 288000.
static constexpr float kLongest = 6.0f;

CDelayExtFB::CDelayExtFB(CProcData& procData, long lChannels, long lNodes, CGen** ppNodes)
    : CGen(procData), m_vChannels(size_t(lChannels), TChannel(long(kLongest * procData.m_fFs) + procData.m_lMaxFrames)),
      m_Way(size_t(procData.m_lMaxFrames)), m_Echo(size_t(lChannels * procData.m_lMaxFrames))
{
    for (TChannel& channel : m_vChannels)
        channel.m_pOut = m_pDummyBuf;
    SetDelay(-1, 500.0f);
    SetDelaySmooth(-1, 310.0f);
    SetFeedbackSmooth(-1, 50.0f);
    SetWetSmooth(-1, 0.0f);
    SetDry(-1, 100.0f);
    SetWet(-1, 100.0f);
    SetExtFBModule(lNodes, ppNodes);
}

template <class F> void CDelayExtFB::ForEach(long lChannel, F&& f)
{
    // A negative channel reaches all of them, one beyond the last reaches none.
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (lChannel < 0 || size_t(lChannel) == c)
            f(m_vChannels[c]);
}

void CDelayExtFB::SetInput(long lChannel, float* pBuffer)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_pIn = pBuffer ? pBuffer : m_pNullBuf; });
}
void CDelayExtFB::SetOutput(long lChannel, float* pBuffer)
{
    ForEach(lChannel, [=, this](TChannel& channel) { channel.m_pOut = pBuffer ? pBuffer : m_pDummyBuf; });
}
void CDelayExtFB::SetModulation(long lChannel, float* pBuffer)
{
    // Null stays null here, unlike for the inputs, because MoveHead takes it as no modulation.
    ForEach(lChannel, [=](TChannel& channel) { channel.m_pMod = pBuffer; });
}
void CDelayExtFB::SetLFO(long lChannel, float* pBuffer)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_pLfo = pBuffer; });
}

void CDelayExtFB::SetExtFBModule(long lNodes, CGen** ppNodes)
{
    if (lNodes > 0 && std::find(ppNodes, ppNodes + lNodes, nullptr) != ppNodes + lNodes)
        return;
    // A count of 0 or less empties the chain, which brings back the reading and writing in pieces.
    m_vNodes.assign(ppNodes, ppNodes + std::max(lNodes, 0L));
    Reset();
}

void CDelayExtFB::SetDelay(long lChannel, float fMs)
{
    // Only the target changes, to 24000 samples for 500 ms at 48 kHz; the head glides there in
    // MoveHead.
    ForEach(lChannel, [=, this](TChannel& channel) { channel.m_lDelay = long(0.001f * fMs * m_pProcData.m_fFs); });
}
void CDelayExtFB::SetDelaySmooth(long lChannel, float fMs)
{
    ForEach(lChannel, [=, this](TChannel& channel) { channel.m_fWeight = SmoothingWeight(fMs, m_pProcData.m_fFs); });
}
void CDelayExtFB::SetFeedback(long lChannel, float fGain)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_Feedback.Set(std::clamp(fGain, -1.0f, 1.0f)); });
}
void CDelayExtFB::SetFeedbackSmooth(long lChannel, float fMs)
{
    ForEach(lChannel,
            [=, this](TChannel& channel) { channel.m_Feedback.SetLength(CGlide::Frames(fMs, m_pProcData.m_fFs)); });
}
void CDelayExtFB::SetLFOIntensity(long lChannel, float fSamples)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_fLfoDepth = fSamples; });
}
void CDelayExtFB::SetModIntensity(long lChannel, float fSamples)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_fModDepth = fSamples; });
}
void CDelayExtFB::SetDry(long lChannel, float fPercent)
{
    // The dry level changes at once, while the wet level has a glide.
    ForEach(lChannel, [=](TChannel& channel) { channel.m_fDry = 0.01f * fPercent; });
}
void CDelayExtFB::SetWet(long lChannel, float fPercent)
{
    ForEach(lChannel, [=](TChannel& channel) { channel.m_Wet.Set(0.01f * fPercent); });
}
void CDelayExtFB::SetWetSmooth(long lChannel, float fMs)
{
    ForEach(lChannel,
            [=, this](TChannel& channel) { channel.m_Wet.SetLength(CGlide::Frames(fMs, m_pProcData.m_fFs)); });
}

void CDelayExtFB::Start()
{
    for (CGen* pNode : m_vNodes)
        pNode->Start();
}
void CDelayExtFB::Stop()
{
    for (CGen* pNode : m_vNodes)
        pNode->Stop();
}

void CDelayExtFB::Reset()
{
    for (TChannel& channel : m_vChannels)
        channel.m_Line.Clear();
    for (CGen* pNode : m_vNodes)
        pNode->Reset();
    // Makes the next block jump to its delay and levels. The write position can stay, as the head
    // reads relative to it.
    m_bFresh = true;
}

void CDelayExtFB::MoveHead(TChannel& channel)
{
    // Works out the head's path for the block, in samples. With nodes and blocks of up to 512
    // frames, a delay of 100 samples is raised to 516.
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const bool bMoves = channel.m_pLfo || channel.m_pMod;
    // Each control value holds for a whole control block: with 32 frames to a block, frame 40
    // takes value 1. The two signals add up.
    for (long i = 0; bMoves && i < lFrames; ++i)
        m_Way[i] = (channel.m_pLfo ? channel.m_fLfoDepth * channel.m_pLfo[i / lBlock] : 0.0f) +
                   (channel.m_pMod ? channel.m_fModDepth * channel.m_pMod[i / lBlock] : 0.0f);
    // The echoes that pass the nodes have to be there for the whole block
    const double dTarget = double(std::max(channel.m_lDelay, HasExtFBModule() ? m_pProcData.m_lMaxFrames + 4 : 0L));
    // After a reset there is no old echo to glide from, so the head and the gains start at their
    // targets.
    if (m_bFresh) {
        channel.m_Head.JumpTo(dTarget);
        channel.m_Feedback.Jump();
        channel.m_Wet.Jump();
    }
    // The channels share m_Way, so it is overwritten for each of them; Process reads a channel's
    // echoes before it moves the next head.
    channel.m_Head.Move(dTarget, bMoves ? m_Way.data() : nullptr, m_Way.data(), double(channel.m_fWeight), 1e9,
                        double(kLongest * m_pProcData.m_fFs), lFrames);
}

// pOut may be the input: the line gets its sound first
void CDelayExtFB::Write(TChannel& channel, const float* pEcho, long lFrom, long lFrames)
{
    const float* const pIn = channel.m_pIn + lFrom;
    float* const pOut = channel.m_pOut + lFrom;
    // Both glides advance by lFrames here, so each frame of a block has to pass through Write just
    // once per channel.
    const TRamp feedback = channel.m_Feedback.Next(lFrames), wet = channel.m_Wet.Next(lFrames);
    const float fDry = channel.m_fDry;
    float aFed[kPiece];
    // The fed signal goes through a small buffer on the stack: 1200 frames take pieces of 512, 512
    // and 176. The ramp is read at lDone + i and so runs on across them.
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(kPiece, lFrames - lDone);
        for (long i = 0; i < n; ++i)
            aFed[i] = BoundedSample(pIn[lDone + i] + feedback.At(lDone + i) * pEcho[lDone + i]);
        channel.m_Line.WriteAtPosition(m_lWrite + lFrom + lDone, aFed, n);
    }
    // The echo is used as it comes from the nodes, so their effect is heard and fed back alike.
    for (long i = 0; i < lFrames; ++i)
        pOut[i] = fDry * pIn[i] + wet.At(i) * pEcho[i];
}

void CDelayExtFB::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!GetUsed() || lFrames < 1)
        return;
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = m_vChannels[c];
        float* const pEcho = m_Echo.data() + c * size_t(m_pProcData.m_lMaxFrames);
        MoveHead(channel);
        for (long lFrom = 0, n; lFrom < lFrames; lFrom += n) {
            // Without nodes a piece ends where the head would need samples that Write has yet to
            // store. With nodes the loop runs once, which the raised minimum delay in MoveHead
            // allows.
            n = HasExtFBModule() ? lFrames : channel.m_Head.Ahead(lFrom, lFrames - lFrom);
            channel.m_Head.Read(channel.m_Line, m_lWrite + lFrom, lFrom, pEcho + lFrom, n);
            if (!HasExtFBModule())
                Write(channel, pEcho + lFrom, lFrom, n);
        }
    }
    // Cleared only after the loop, because MoveHead tests it for each channel.
    m_bFresh = false;
    if (HasExtFBModule()) {
        // Each node reads and writes the same echo rows, so the chain works in place, in the order
        // of m_vNodes. All channels are connected before the first node runs, since one call
        // processes them together.
        for (size_t c = 0; c < m_vChannels.size(); ++c)
            for (CGen* pNode : m_vNodes) {
                pNode->SetInput(long(c), m_Echo.data() + c * size_t(m_pProcData.m_lMaxFrames));
                pNode->SetOutput(long(c), m_Echo.data() + c * size_t(m_pProcData.m_lMaxFrames));
            }
        for (CGen* pNode : m_vNodes)
            pNode->Process();
        for (size_t c = 0; c < m_vChannels.size(); ++c)
            Write(m_vChannels[c], m_Echo.data() + c * size_t(m_pProcData.m_lMaxFrames), 0, lFrames);
    }
    // Moved only now, because all channels write relative to the same start of the block.
    m_lWrite += lFrames;
}
}
