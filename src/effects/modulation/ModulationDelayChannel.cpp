/*
 * Renders one channel: two oscillators fill a buffer each, the second is mixed into the first, and
 * the result modulates the delay line. SetParameter keeps for itself what concerns the
 * oscillators, their mix and the width, and passes the rest to the line. m_aSyncPhase holds the
 * channel's own sync phases, whereas FollowLfos gives the oscillators phases derived from another
 * channel and leaves these fields alone.
 */
#include "effects/modulation/ModulationDelayChannel.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

using namespace ModulationDelay;

static CProcData& Checked(CProcData& procData)
{
    // Called from the base class initializer, so that it throws before any member is built with
    // this block size.
    if (procData.m_lMaxFrames < 1)
        throw std::invalid_argument("buffer size > 0 required");
    return procData;
}

static float WrapPhase(float f) { return f - std::floor(f); }

CModulationDelayChannel::CModulationDelayChannel(CProcData& procData, float fMaxDelayMs, bool bFine)
    : CGen(Checked(procData)), m_aLfo{ { procData, true }, { procData, true } }, m_Line(procData, fMaxDelayMs, bFine),
      m_LfoMixGlide(CGlide::Frames(40.0f, procData.m_fFs))
{
    for (int i = 0; i < 2; ++i) {
        m_avLfo[i].Allocate(size_t(procData.m_lMaxFrames));
        m_aLfo[i].SetOutput(0, m_avLfo[i].data());
        m_aLfo[i].SetWave(CPolyLfo::kTriangle);
        m_aLfo[i].SetRateModMode(CPolyLfo::kLinearRate);
        if (bFine)
            m_aLfo[i].SetPhaseMode(2);
        m_aLfo[i].SetRate(0.0f);
    }
    // The line reads the first oscillator's buffer, which is why Process writes the mix back into
    // it.
    m_Line.SetModulation(0, m_avLfo[0].data());
}

void CModulationDelayChannel::SetParameter(TParaID eID, float fValue)
{
    const float fPerMs = 0.001f * m_pProcData.m_fFs;
    // Relies on the enum listing all parameters of the second oscillator in one run from kLfo2Rate
    // to kLfo2Asymmetry. Everything outside that run selects the first one.
    const bool bSecond = eID >= kLfo2Rate && eID <= kLfo2Asymmetry;
    CPolyLfo& lfo = m_aLfo[bSecond];
    switch (eID) {
    case kLfo1Rate:
        m_fRate = fValue;
        lfo.SetRate(fValue);
        CalcWidth();
        break;
    case kLfo2Rate: lfo.SetRate(fValue); break;
    case kLfo1StartPhase:
    case kLfo2StartPhase: lfo.SetStartPhase(fValue); break;
    case kLfo1Wave:
    case kLfo2Wave: lfo.SetWave(long(fValue)); break;
    case kLfo1Curve:
    case kLfo2Curve: lfo.SetCurve(fValue); break;
    case kLfo1Asymmetry:
    case kLfo2Asymmetry: lfo.SetAsymmetry(fValue); break;
    case kLfoMix: m_fLfoMix = 0.01f * fValue; break;
    // Milliseconds become samples before the shared case: at 44100 Hz, 2 ms give 88.2.
    case kWidthMs: fValue *= fPerMs; [[fallthrough]];
    case kWidthSamples:
        m_fWidth = fValue;
        CalcWidth();
        break;
    case kConstantMod:
        m_bConstantMod = fValue == 1.0f;
        CalcWidth();
        break;
    case kDelayMs: SetParameter(kDelaySamples, fValue * fPerMs); break;
    case kDelaySamples:
        m_Line.SetParameter(eID, fValue);
        CalcWidth();
        break;
    default: m_Line.SetParameter(eID, fValue); break;
    }
}

void CModulationDelayChannel::SetBaseDelay(long lSamples)
{
    m_Line.SetBaseDelay(lSamples);
    CalcWidth();
}

void CModulationDelayChannel::CalcWidth()
{
    // With constant modulation a width of 40 samples at 2 Hz becomes 20. A rate of 0 keeps the
    // full width, which avoids a division by zero. Has to run after each change of rate, width or
    // switch.
    m_Line.SetParameter(kWidthSamples, m_bConstantMod && m_fRate != 0.0f ? m_fWidth / m_fRate : m_fWidth);
}

void CModulationDelayChannel::SetRateModulation(float* pBuffer)
{
    for (CPolyLfo& lfo : m_aLfo)
        lfo.SetModulation(0, pBuffer);
}

float CModulationDelayChannel::PhaseOfLfo(int iLfo) const
{
    return IsLfo(iLfo) ? WrapPhase(m_aLfo[iLfo].GetPhase()) : 0.0f;
}

void CModulationDelayChannel::SetPhaseOfLfo(int iLfo, float fPhase)
{
    if (IsLfo(iLfo))
        m_aLfo[iLfo].SetPhase(fPhase);
}

void CModulationDelayChannel::SetLfoSyncPoint(int iLfo, long lOffset)
{
    if (!IsLfo(iLfo))
        return;
    // Set again because FollowLfos may have left the oscillator with another channel's sync phase
    // plus an offset.
    m_aLfo[iLfo].SetSyncPhase(m_aSyncPhase[iLfo]);
    m_aLfo[iLfo].SetSyncPoint(lOffset, false);
}

void CModulationDelayChannel::SetLfoSyncPhase(int iLfo, float fPhase, long lMode)
{
    if (!IsLfo(iLfo))
        return;
    if (lMode < 3)
        m_aLfo[iLfo].SetPhaseMode(lMode);
    m_aSyncPhase[iLfo] = fPhase;
    m_aLfo[iLfo].SetSyncPhase(fPhase);
}

void CModulationDelayChannel::PlaceLfo(int iLfo, float fCycles)
{
    if (IsLfo(iLfo))
        m_aLfo[iLfo].FollowPhase(m_aSyncPhase[iLfo] + fCycles);
}

long CModulationDelayChannel::GetLfoGraphData(int iLfo, float* pPoints, long lCount)
{
    return IsLfo(iLfo) ? m_aLfo[iLfo].GetGraphData(pPoints, lCount, 2.0f, 8.0f, 0.0f) : 0;
}

void CModulationDelayChannel::FollowLfos(const CModulationDelayChannel& leader, float fOffset)
{
    for (int i = 0; i < 2; ++i) {
        m_aLfo[i].FollowPhase(leader.PhaseOfLfo(i) + fOffset);
        // The sum can leave the range from 0 to 1, so it is wrapped: 0.75 + 0.5 becomes 0.25, and
        // 0.25 - 0.5 becomes 0.75.
        m_aLfo[i].SetSyncPhase(WrapPhase(leader.m_aSyncPhase[i] + fOffset));
    }
}

void CModulationDelayChannel::Reset()
{
    for (int i = 0; i < 2; ++i) {
        m_aLfo[i].SetSyncPhase(m_aSyncPhase[i]);
        m_aLfo[i].Reset();
    }
    m_bStarts = true;
    m_Line.Reset();
}

void CModulationDelayChannel::Process()
{
    if (!m_lUsed)
        return;
    // The first block after a reset takes the mix at once instead of gliding from an old value.
    // The early return above leaves m_bStarts set, so the jump waits for the first block that is
    // rendered.
    if (m_bStarts)
        m_LfoMixGlide.JumpTo(m_fLfoMix);
    m_bStarts = false;
    const TRamp mix = m_LfoMixGlide.To(m_fLfoMix, m_pProcData.m_lFrames);
    m_aLfo[0].Process();
    // The order of the test matters: Skip is only called when the second oscillator is inaudible
    // throughout the block. If it returns false, the oscillator is processed normally.
    if (!mix.Is(0.0f) || !m_aLfo[1].Skip())
        m_aLfo[1].Process();
    if (!mix.Is(0.0f))
        mix.Mix(m_avLfo[0].data(), m_avLfo[1].data(), m_avLfo[0].data(), m_pProcData.m_lFrames);
    m_Line.Process();
}
}
