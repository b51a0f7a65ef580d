/*
 * Turns a slow oscillator into straight lines of kFrames frames, each starting where the last one
 * ended. Set maps amount and shape to the range of the chosen wave, and Next follows the
 * oscillator's value only as fast as the allpasses allow.
 */
#include "effects/reverb/velvet/SwingSource.h"

inline namespace vxdsp {

CSwingSource::CSwingSource(float fFs)
    : m_ProcData(kFrames, fFs, kFrames), m_Lfo(m_ProcData, false),
      m_fLongestStep(CSwingAllpass::kMaxSlope / (0.001f * CSwingAllpass::kRangeMs * fFs))
{
    m_Lfo.SetOutput(0, &m_fValue);
    m_Lfo.SetStartPhase(-1.0f);
    m_Lfo.SetWave(CPolyLfo::kSmoothRandom);
    m_Lfo.SetRate(m_Settings.m_fHz);
    Reset();
}

void CSwingSource::Set(const TSettings& s)
{
    if (s == m_Settings)
        return;
    m_Settings = s;
    m_Lfo.SetWave(s.m_lWave == kSine     ? CPolyLfo::kSine
                  : s.m_lWave == kRandom ? CPolyLfo::kSmoothRandom
                                         : CPolyLfo::kNoise);
    m_Lfo.SetCurve(s.m_lWave == kSine     ? 1.5f * s.m_fShape - 0.75f
                   : s.m_lWave == kRandom ? s.m_fShape
                                          : 2.0f * s.m_fShape - 1.0f);
    m_Lfo.SetRate(s.m_fHz);
    m_fDepth = s.m_fHz <= 0.0f ? 0.0f : s.m_fAmount * (s.m_lWave == kSine ? 0.4f : s.m_lWave == kRandom ? 1.0f : 0.6f);
}

void CSwingSource::Reset()
{
    m_Lfo.Reset();
    m_Lfo.Start();
    m_fPlace = 0.0f;
}

TSwing CSwingSource::Next()
{
    m_ProcData.BeginBlock(kFrames);
    m_Lfo.Process();
    const float fFrom = m_fPlace, fTarget = std::clamp(m_fDepth * m_fValue, -1.0f, 1.0f);
    // At 44100 Hz the widest swing is 100 frames, so the limit is 0.25 / 100 = 0.0025 per frame,
    // or 0.16 per block.
    const float fStep = std::clamp((fTarget - fFrom) / float(kFrames), -m_fLongestStep, m_fLongestStep);
    // Taking the target itself drops rounding errors: at zero depth the place reaches exactly 0,
    // and the allpasses can rest.
    m_fPlace = std::abs(fStep) < m_fLongestStep ? fTarget : fFrom + fStep * float(kFrames);
    return { fFrom, fStep };
}
}
