/*
 * Simulates a spring with four delay lines, two for each direction, joined by a reflecting point
 * in the middle and closed by reflections at both ends. OnProcess collects the summed input into
 * blocks of kBlock frames and plays the block computed before, whatever the host's block size.
 * RunSpring advances both waves by one such block. Its buffers carry the reflected waves over to
 * the next block, so its steps depend on their order. New delays are crossfaded, and reflections
 * glide.
 */
#include "effects/reverb/spring/SpringReverbFX.h"
#include "dsp/FiniteSound.h"
#include <cmath>

inline namespace vxdsp {

static constexpr float kMaxReflection = 0.98f; // else a spring would never come to rest

CSpringReverbFX::CSpringReverbFX(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, 512),
      m_ProcData(kBlock, fFs, 1L), m_aTwang{ { m_ProcData, 1 }, { m_ProcData, 1 } }
{
    for (size_t i = 0; i < kDelays; ++i)
        m_aLines[i].Allocate(long(fFs), i);
    // Rounded up to whole blocks, at least one, because RunSpring handles the fade block by block.
    m_Fade.SetLength((CGlide::Frames(30.0f, fFs) / kBlock + 1) * kBlock);
    for (CGlide* p : { &m_Start, &m_Mid, &m_End })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    m_aTwang[0].SetInput(0, m_aForward);
    m_aTwang[0].SetOutput(0, m_aOut);
    m_aTwang[1].SetInput(0, m_aBackward);
    m_aTwang[1].SetOutput(0, m_aBackward);
}

void CSpringReverbFX::SetCoefficient(ECoefficient eWhich, float fValue)
{
    // The comparisons and array indices rely on the order of ECoefficient. Delays turn from ms
    // into frames, so 250 ms at 48 kHz is about 12000. All four lines are allocated alike, so the
    // first one's limit holds for the others.
    if (eWhich <= kBackward2)
        m_aNextDelays[eWhich] = std::min(long(std::max(fValue, 0.0f) * 0.001f * m_fFs), m_aLines[0].MaxDelay());
    else if (eWhich <= kBackwardTwang)
        m_aTwang[eWhich - kForwardTwang].SetPhaseSkew(fValue);
    else if (eWhich == kReflectMid)
        m_Mid.Set(std::clamp(fValue, -1.0f, 1.0f));
    else {
        const bool bEnd = eWhich == kReflectEnd;
        m_aEnds[bEnd] = std::clamp(fValue, -kMaxReflection, kMaxReflection);
        (bEnd ? m_End : m_Start).Set(m_aEnds[bEnd]);
    }
}

// A wave is reflected at one end or the other after every way along the spring
long CSpringReverbFX::RegionGate()
{
    const long lWay = std::max(m_aNextDelays[kForward1], m_aNextDelays[kBackward1]) +
                      std::max(m_aNextDelays[kForward2], m_aNextDelays[kBackward2]) + 2 * GetProcessDelay();
    const float fStays = std::max(std::abs(m_aEnds[0]), std::abs(m_aEnds[1]));
    // Counts the reflections until the stronger end has brought a wave to a thousandth: about 10
    // at 0.5, about 342 at 0.98. With no reflection only the first way counts.
    const float fWays = fStays > 0.0f ? std::log(0.001f) / std::log(fStays) : 0.0f; // to -60 dB
    return long((1.0f + fWays) * float(lWay));
}

void CSpringReverbFX::Reset()
{
    for (CSchroederPhaseFilter& filter : m_aTwang)
        filter.Reset();
    for (CReverbLine<float>& line : m_aLines)
        line.Begin(m_uNow);
    // Takes the newest delays at once, without a fade, and drops a half-filled block. m_uNow
    // counts on, and the lines begin anew from it.
    std::copy_n(m_aNextDelays, kDelays, m_aDelays);
    std::copy_n(m_aNextDelays, kDelays, m_aOldDelays);
    m_Fade.Stop();
    for (CGlide* p : { &m_Start, &m_Mid, &m_End })
        p->Jump();
    m_lFilled = 0;
    for (float* p : { m_aIn, m_aOut, m_aForward, m_aBackward })
        std::fill_n(p, kBlock, 0.0f);
}

long CSpringReverbFX::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        // Takes as much as the host's block offers and the current block still needs. m_aOut is
        // read at the position where m_aIn is filled, which delays the sound by exactly kBlock
        // frames. All inputs are read before the outputs are written, so a channel may be
        // processed in place.
        n = std::min(pInfo->m_lFrames - lDone, kBlock - m_lFilled);
        float* const pIn = m_aIn + m_lFilled;
        CopyFinite(pInfo->m_ppInputs[0] + lDone, pIn, n);
        for (long c = 1; c < m_lNumInputs; ++c) {
            float aOther[kBlock];
            CopyFinite(pInfo->m_ppInputs[c] + lDone, aOther, n);
            for (long i = 0; i < n; ++i)
                pIn[i] += aOther[i];
        }
        for (long c = 0; c < m_lNumOutputs; ++c)
            std::copy_n(m_aOut + m_lFilled, n, pInfo->m_ppOutputs[c] + lDone);
        m_lFilled += n;
        if (m_lFilled == kBlock) {
            RunSpring();
            m_lFilled = 0;
        }
    }
    return pInfo->m_lFrames;
}

void CSpringReverbFX::RunDelay(long lWhich, const TPlanShare<float>& share, float* pInOut)
{
    float aRead[kBlock];
    // Written before it is read, so that a delay shorter than a block, even 0, finds the frames of
    // this block.
    m_aLines[lWhich].Write(m_uNow, pInOut, kBlock);
    const float* const p = m_aLines[lWhich].Read(m_uNow, m_aOldDelays[lWhich], m_aDelays[lWhich], share, aRead, kBlock);
    std::copy_n(p, kBlock, pInOut);
}

void CSpringReverbFX::RunSpring()
{
    // Delays set during a fade wait until it is over; then the latest values start a new one.
    if (!m_Fade.Moves() && !std::equal(m_aDelays, m_aDelays + kDelays, m_aNextDelays)) {
        std::copy_n(m_aNextDelays, kDelays, m_aDelays);
        m_Fade.Start();
    }
    const TPlanShare<float> share = m_Fade.Share<float>();
    const TRamp start = m_Start.Next(kBlock), mid = m_Mid.Next(kBlock), end = m_End.Next(kBlock);
    // At this point m_aBackward holds the wave that reached the near end in the last block, and
    // m_aForward the one reflected at the far end. The first joins the input as the new forward
    // wave; the second runs back towards the middle.
    start.Add(m_aBackward, m_aIn, kBlock);
    RunDelay(kForward1, share, m_aIn);
    RunDelay(kBackward1, share, m_aForward);
    for (long i = 0; i < kBlock; ++i) {
        const float m = mid.At(i), fThrough = 1.0f - m;
        // At m = 0 the waves pass each other unchanged, at 1 they are turned back completely.
        // Below 0 the weights 1 - m and -m add up to 1 - 2m, so the gain divides by that: at -1
        // the forward wave is (2 * fForward - fBackward) / 3.
        const float fGain = m < 0.0f ? 1.0f / (1.0f - 2.0f * m) : 1.0f; // never more than there was
        // Both are copied first because m_aForward is overwritten before the backward wave is
        // computed.
        const float fForward = m_aIn[i], fBackward = m_aForward[i];
        m_aForward[i] = fGain * (fThrough * fForward + m * fBackward);
        m_aBackward[i] = fGain * (m * fForward + fThrough * fBackward);
    }
    RunDelay(kForward2, share, m_aForward);
    RunDelay(kBackward2, share, m_aBackward);
    m_ProcData.BeginBlock(kBlock);
    for (CSchroederPhaseFilter& filter : m_aTwang)
        filter.Process();
    // What arrives at the far end is the output, and its reflection is kept in m_aForward for the
    // next block.
    end.Scale(m_aOut, m_aForward, kBlock);
    // Moves on only after all four lines have used the same time.
    m_uNow += size_t(kBlock);
    if (m_Fade.Advance(kBlock))
        std::copy_n(m_aDelays, kDelays, m_aOldDelays);
}
}
