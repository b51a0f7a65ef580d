/*
 * Delays each channel by a time that its own low-passed sound moves, and mixes the result with the
 * same sound at the steady mean delay. Coefficients only sets targets: OnProcess glides to them
 * and Reset jumps to them. The channels share these ramps, m_ProcData and the scratch buffer
 * m_LowPassed, so they are worked through one after the other.
 */
#include "effects/distortion/PhaseDistortion.h"
#include "dsp/RangeCheck.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

CPhaseDistortion::CPhaseDistortion(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
      m_vChannels(size_t(lChannels)), m_LowPassed(size_t(lMaxFrames))
{
    for (CGlide* p : { &m_Mix, &m_Delay, &m_DryDelay, &m_Intensity, &m_Monitor, &m_Cutoff })
        p->SetLength(CGlide::Frames(30.0f, fFs));
    m_Cutoff.Set(std::log2(1000.0f));
    for (TChannel& channel : m_vChannels) {
        channel.m_Modulation.SetLength(CGlide::Frames(30.0f, fFs));
        channel.m_pLowPass = std::make_unique<CStateVarFilter>(m_ProcData);
        // The mean delay is at most half of LongestDelay and full modulation at most doubles it.
        // The tap in OnProcess reads one frame later, and one more to interpolate, hence the 2.
        channel.m_Line = CHistoryBuffer(LongestDelay(fFs) + 2, lMaxFrames);
    }
}

// A power of two of at least a tenth of a second: 4800 frames at 48 kHz become 8192.
long CPhaseDistortion::LongestDelay(float fFs) { return long(std::bit_ceil((unsigned long)(0.1f * fFs))); }

long CPhaseDistortion::Coefficients(float fValue, eParameter eWhich)
{
    CRangeCheck clamp;
    const auto percent = [&] { return clamp(fValue, 0.0f, 100.0f); };
    switch (eWhich) {
    case kMix: m_Mix.Set(0.01f * percent()); break;
    case kDelay: {
        const float fFrames = MeanDelay(percent(), m_fFs);
        m_Delay.Set(fFrames);
        // A whole number of frames, so that the dry tap doesn't interpolate once the glide has
        // ended. At 10 % and 48 kHz the wet delay is 409.6 frames and the dry one 409.
        m_DryDelay.Set(std::floor(fFrames));
        break;
    }
    case kIntensity: m_Intensity.Set(0.01f * percent()); break;
    case kCutoff: m_Cutoff.Set(std::log2(clamp(fValue, 20.0f, 20000.0f))); break;
    // Runs from 1.4 down to 0.01 and stays above zero, since OnProcess divides by it.
    case kResonance: m_fDamping = 1.4f - 0.0139f * percent(); break;
    case kMonitor: m_Monitor.Set(clamp(fValue, 0.0f, 1.0f) == 1.0f ? 1.0f : 0.0f); break;
    case kPhaseReverse: m_bReverse = fValue == 1.0f; break;
    }
    return clamp.Status();
}

// The more resonance, the smaller the modulation, so that the delay moves no farther
float CPhaseDistortion::Modulation(size_t uChannel) const
{
    return uChannel == 1 && m_bReverse ? -std::sqrt(m_fDamping) : std::sqrt(m_fDamping);
}

void CPhaseDistortion::Reset()
{
    for (CGlide* p : { &m_Mix, &m_Delay, &m_DryDelay, &m_Intensity, &m_Monitor, &m_Cutoff })
        p->Jump();
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        m_vChannels[c].m_Modulation.JumpTo(Modulation(c));
        m_vChannels[c].m_pLowPass->Reset();
        m_vChannels[c].m_Line.Reset();
    }
}

long CPhaseDistortion::OnProcess(TProcessInfo* pInfo)
{
    const int n = int(pInfo->m_lFrames);
    const TRamp mix = m_Mix.Next(n), delay = m_Delay.Next(n), dryDelay = m_DryDelay.Next(n),
                intensity = m_Intensity.Next(n), monitor = m_Monitor.Next(n), cutoff = m_Cutoff.Next(n);
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = m_vChannels[c];
        float* const pOut = pInfo->m_ppOutputs[c];
        float* const pLine = channel.m_Line.Append(n);
        std::copy_n(pInfo->m_ppInputs[c], n, pLine);
        float* const pLow = m_LowPassed.data();
        // While the cutoff glides, the filter gets a new setting at least every 32 frames: a block
        // of 100 is split into 32, 32, 32 and 4. Otherwise the whole block is one piece.
        for (int i = 0, k = n; i < n; i += k) {
            if (cutoff.Moves())
                k = std::min(32, n - i);
            m_ProcData.BeginBlock(k);
            channel.m_pLowPass->SetInput(0, pLine + i);
            channel.m_pLowPass->SetOutput(0, pLow + i);
            channel.m_pLowPass->SetParameter(std::exp2(cutoff.At(i + k - 1)), 1.0f, 1.0f / m_fDamping,
                                             CStateVarFilter::kLowPass);
            channel.m_pLowPass->Process();
        }
        channel.m_Modulation.To(Modulation(c), n).Scale(pLow, pLow, n);
        const auto tap = [pLine](int i, float fDelay) { // one frame later than fDelay
            const int iWhole = int(fDelay);
            // For a delay of 409.6 this takes 0.4 of the frame 410 back and 0.6 of the one 411
            // back, which is 410.6.
            const float* const p = pLine + i - 1 - iWhole;
            return p[0] + (fDelay - float(iWhole)) * (p[-1] - p[0]);
        };
        for (int i = 0; i < n; ++i) {
            // The limits keep the delay between zero and twice the mean, inside the history. The
            // order of arguments matters: with NaN second, std::max returns its first, -1.
            const float fMove = std::min(1.0f, std::max(-1.0f, pLow[i])); // also NaN
            const float fWet = tap(i, delay.At(i) * (1.0f + intensity.At(i) * fMove)), fDry = tap(i, dryDelay.At(i)),
                        fMixed = fDry + mix.At(i) * (fWet - fDry);
            pOut[i] = fMixed + monitor.At(i) * (pLow[i] - fMixed);
        }
    }
    return n;
}
}
