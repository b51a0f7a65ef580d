/*
 * Mixes each channel's direct sound with two octaves divided down from it. Process cuts the block
 * at the tracker's hops, and in each piece a channel copies, low-passes and tracks the sound in
 * m_First. Divide then switches the polarity there and leaves the second divider's gains in
 * m_Second, which become the second octave once multiplied by the filtered first. Both octaves
 * pass the tube before they join the direct sound. The generators take the piece's length from
 * m_Context, so BeginBlock must come before the channels run.
 */
#include "effects/pitch/Octaver.h"
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/FiniteSound.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Milliseconds, for the volumes and the filters
static constexpr float kGlide = 5.0f, kFilterGlide = 20.0f;

// Filters, tracker and tube keep addresses of this object's buffers and members, so a channel must
// stay where it was built.
COctaver::TChannel::TChannel(CProcData& procData)
    : m_LowPass(procData, kFilterGlide), m_FirstLowPass(procData, kFilterGlide),
      m_SecondLowPass(procData, kFilterGlide), m_Tracker(procData, 1), m_Tube(procData)
{
    const auto wire = [](CGen& node, float* pIn, float* pOut) {
        node.SetInput(0, pIn);
        node.SetOutput(0, pOut);
    };
    for (CBiquad* p : { &m_LowPass, &m_FirstLowPass, &m_SecondLowPass })
        p->SetType(eBQLowPass);
    m_LowPass.SetFrequency(200.0f);
    m_FirstLowPass.SetFrequency(200.0f);
    m_SecondLowPass.SetFrequency(150.0f);
    wire(m_LowPass, m_First.data(), m_First.data());
    wire(m_FirstLowPass, m_First.data(), m_First.data());
    wire(m_SecondLowPass, m_Second.data(), m_Second.data());
    wire(m_Tube, m_Second.data(), m_Second.data());
    m_Tracker.SetOrder(CAKF_PeriodicityAnalyzer::OrderForRate(procData.m_fFs));
    m_Tracker.SetDiscrimination(0.7f); // a low B has few waves in a frame
    m_Tracker.SetMaxFrequency(10000.0f);
    m_Tracker.SetInput(0, m_First.data());
    m_Tracker.SetOutput(1, &m_fPitch);
    m_Tracker.SetOutput(2, &m_fState);
    m_Tube.SetType(CWaveShaper::kTube);
    m_Tube.SetInputScale(0.0f);
    for (CGlide* p : { &m_DirectVol, &m_FirstVol, &m_SecondVol, &m_TubeVol })
        p->SetLength(CGlide::Frames(kGlide, procData.m_fFs));
    m_DirectVol.Set(1.0f);
    m_FirstVol.Set(2.0f);
    m_SecondVol.Set(2.0f);
    m_TubeVol.Set(1.0f);
}

void COctaver::TChannel::Reset()
{
    for (CGen* p : std::initializer_list<CGen*>{ &m_LowPass, &m_FirstLowPass, &m_SecondLowPass, &m_Tracker, &m_Tube })
        p->Reset();
    for (CGlide* p : { &m_DirectVol, &m_FirstVol, &m_SecondVol, &m_TubeVol })
        p->Jump();
    // With no pitch tracked the phase stands still, and no edge comes until the tracker is steady.
    m_fTracked = m_fPhase = m_fLast = 0.0f;
    m_bSquare = m_bFirst = m_bSecond = false;
    // Differs from m_bSquare, so the first zero crossing is accepted: it switches no divider, as
    // m_bFirst is false already, but it aligns the phase with the sound.
    m_bAccepted = true;
}

// An edge of the square wave allows the dividers to switch, which they do at the sound's next zero crossing
void COctaver::TChannel::Divide(float fPitch, long lFrames)
{
    constexpr float kOther = -0.78f; // gain while a divider is off
    // The phase after a switch, in periods: so the next edge comes safely before the next crossing of that kind
    constexpr float kEarly = 0.2f;
    for (long i = 0; i < lFrames; ++i) {
        // Smooths steps between hops: from 0.01 to 0.02 it goes by way of 0.019 and 0.0199.
        m_fTracked += 0.9f * (fPitch - m_fTracked);
        m_fPhase += m_fTracked;
        // One subtraction is enough, since Process limits the pitch to 0.5 cycles a sample.
        if (m_fPhase >= 1.0f) {
            m_bSquare = !m_bSquare;
            m_fPhase -= 1.0f;
        }
        const float x = m_First[i];
        // At 0.01 cycles a sample, a switch at a rising crossing is followed by the next edge some
        // 80 samples later, and the rising crossing at 100 switches again. The falling one near 50
        // finds both flags equal and passes.
        if (m_bSquare != m_bAccepted && ((x > 0.0f && m_fLast <= 0.0f) || (x < 0.0f && m_fLast >= 0.0f))) {
            m_bAccepted = m_bSquare;
            m_fPhase = kEarly;
            // The second divider flips only when the first goes on: over four switches the first
            // reads 1 0 1 0 and the second 1 1 0 0.
            if (std::exchange(m_bFirst, m_bSquare) != m_bSquare)
                m_bSecond ^= m_bFirst;
        }
        m_fLast = x;
        m_First[i] = x * (m_bFirst ? 1.0f : kOther);
        m_Second[i] = m_bSecond ? 1.0f : kOther;
    }
}

void COctaver::TChannel::Process(float const* pIn, float* pOut, long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    CopyFinite(pIn, m_First.data(), lFrames);
    m_LowPass.Process();
    m_Tracker.Process();
    // Must follow the tracker, because Divide overwrites the buffer it reads. Unless the state is
    // steady, m_fTracked is passed back in, which holds the last pitch.
    Divide(m_fState == float(CPitchTrackerBase::kSteady) ? std::min(m_fPitch, 0.5f) : m_fTracked, lFrames);
    m_FirstLowPass.Process();
    Vec::Mul(m_First.data(), m_Second.data(), m_Second.data(), uFrames);
    m_SecondLowPass.Process();
    // About 1 / 0.78, so the second divider's gains of 1 and -0.78 become 1.282 and -1.
    Vec::Scale(m_Second.data(), 1.282f, m_Second.data(), uFrames);
    m_SecondVol.Next(lFrames).Scale(m_Second.data(), m_Second.data(), lFrames);
    m_FirstVol.Next(lFrames).Add(m_First.data(), m_Second.data(), lFrames);
    m_Tube.Process();
    // Reads pIn once more, so nothing may write to pOut before this, in case both are one buffer.
    m_DirectVol.Next(lFrames).Scale(pIn, pOut, lFrames);
    m_TubeVol.Next(lFrames).Add(m_Second.data(), pOut, lFrames);
}

COctaver::COctaver(CProcData& procData, long lChannels) : CGen(procData), m_Context(kPiece, procData.m_fFs, kPiece)
{
    for (long c = 0; c < lChannels; ++c)
        m_vChannels.push_back(std::make_unique<TChannel>(m_Context));
    Reset();
}

// An index outside the channels is ignored; -1 does not mean all here, as it does for the
// settings.
void COctaver::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel]->m_pInput = In(pBuffer);
}
void COctaver::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel]->m_pOutput = pBuffer;
}

void COctaver::Reset()
{
    // Hops are counted from this number, so it restarts together with the trackers.
    m_Context.m_lTotalFrames = 0;
    for (auto& pChannel : m_vChannels)
        pChannel->Reset();
}

void COctaver::Process()
{
    for (long lDone = 0, n; lDone < m_pProcData.m_lFrames; lDone += n) {
        const long lHop = m_vChannels.front()->m_Tracker.GetHop(); // within which the pitch stays the same
        // Ends the piece at the next hop at the latest: with a hop of 256 and 100 frames counted,
        // n is at most 156.
        n = std::min({ lHop - long(m_Context.m_lTotalFrames % uint64_t(lHop)), kPiece, m_pProcData.m_lFrames - lDone });
        m_Context.BeginBlock(n, long(m_Context.m_lTotalFrames));
        for (auto& pChannel : m_vChannels)
            pChannel->Process(pChannel->m_pInput + lDone, Out(pChannel->m_pOutput) + lDone, n);
    }
}

long COctaver::GetLatency()
{
    long lLatency = 0;
    for (auto& pChannel : m_vChannels)
        lLatency = std::max(lLatency, pChannel->m_Tube.GetLatency());
    return lLatency;
}

// With two channels, -1 sets both, 1 sets the second and 5 sets none.
template <class F> void COctaver::For(long lChannel, F&& set)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (lChannel < 0 || size_t(lChannel) == c)
            set(*m_vChannels[c]);
}
void COctaver::SetDirectVol(long lChannel, float f)
{
    For(lChannel, [=](TChannel& c) { c.m_DirectVol.Set(0.01f * f); });
}
void COctaver::SetOct1Vol(long lChannel, float f)
{
    For(lChannel, [=](TChannel& c) { c.m_FirstVol.Set(0.015f * f); });
}
void COctaver::SetOct2Vol(long lChannel, float f)
{
    For(lChannel, [=](TChannel& c) { c.m_SecondVol.Set(0.02f * f); });
}
void COctaver::SetTubeDrive(long lChannel, float f)
{
    For(lChannel, [=](TChannel& c) {
        // Drive moves both values: 0 gives -0.5 and a volume of 1, 50 gives 0 and 1.5, 100 gives
        // 0.5 and 2.
        c.m_Tube.SetInputScale(0.01f * f - 0.5f);
        c.m_TubeVol.Set(0.01f * f + 1.0f);
    });
}
void COctaver::SetLPF0Cutoff(long lChannel, float fHz)
{
    For(lChannel, [=](TChannel& c) { c.m_LowPass.SetFrequency(fHz); });
}
void COctaver::SetLPF1Cutoff(long lChannel, float fHz)
{
    For(lChannel, [=](TChannel& c) { c.m_FirstLowPass.SetFrequency(fHz); });
}
void COctaver::SetLPF2Cutoff(long lChannel, float fHz)
{
    For(lChannel, [=](TChannel& c) { c.m_SecondLowPass.SetFrequency(fHz); });
}
}
