/*
 * Keeps the last samples in a ring and moves an amplitude towards their highest absolute value.
 * Calc1 does so on straight lines and CalcSlope1 by factors; both push one sample per call and
 * share the amplitude and the state. The ring is allocated once, and a shorter attack uses only
 * its beginning.
 */
#include "effects/dynamics/DynAmp.h"
#include "dsp/Units.h"
#include "dsp/blocks/delay/DelayLine.h"
#include <algorithm>

inline namespace vxdsp {

CDynAmp::CDynAmp(float fFs, float fAttackMs, float fReleaseMs)
    : m_fFs(fFs), m_vRing(size_t(std::max(std::lround(fFs * 0.001f * fAttackMs), 1L)))
{
    SetAttackFrames((long long)m_vRing.size());
    SetReleaseTime(fReleaseMs);
}

void CDynAmp::SetAttackFrames(long long llFrames)
{
    m_lAttack = std::clamp(long(llFrames), 1L, long(m_vRing.size()));
    // The write position has to stay inside the part in use, or the next sample would land where
    // PullMax doesn't look.
    m_lWrite %= m_lAttack;
}

void CDynAmp::SetReleaseTime(float fMs)
{
    m_fReleaseMs = fMs;
    m_fReleaseWeight = SmoothingWeight(fMs, m_fFs);
    m_lRelease = std::max(long(m_fFs * fMs * 0.001f), 1L);
}

void CDynAmp::AmpInit()
{
    m_fAmp = m_fHeldPeak = m_fRatio = 0.0f;
    m_fFactor = 1.0f;
    m_iState = -1;
}

void CDynAmp::Reset()
{
    AmpInit();
    m_lWrite = 0;
    std::fill(m_vRing.begin(), m_vRing.end(), 0.0f);
}

void CDynAmp::PushNew(float f)
{
    m_vRing[m_lWrite] = KeptSample(f);
    m_lWrite = (m_lWrite + 1) % m_lAttack;
}

float CDynAmp::PullMax() const
{
    float fMax = 0.0f;
    for (long i = 0; i < m_lAttack; ++i)
        fMax = std::max(fMax, std::abs(m_vRing[i]));
    return fMax;
}

float CDynAmp::Calc(long long llSteps, float f)
{
    while (llSteps-- > 0)
        Calc1(f);
    return m_fAmp;
}

// With an attack of 4 and a release of 8 frames, a single 1 followed by zeros gives 0.25, 0.5,
// 0.75 and 1 while the ring still holds it, and then loses 1/8 per call. A new rise starts from
// its own peak, not from an older, higher one.
float CDynAmp::Calc1(float f)
{
    const float fPeak = PushNewAndPullMax(f);
    const int iState = fPeak >= m_fAmp ? 0 : 1;
    // Also kept while falling, at a speed that depends on it: after a click the peak may already be 0
    m_fHeldPeak = iState == m_iState || iState ? std::max(m_fHeldPeak, fPeak) : fPeak;
    m_iState = iState;
    m_fAmp = iState ? m_fAmp - m_fHeldPeak / float(m_lRelease)
                    : std::min(m_fAmp + m_fHeldPeak / float(m_lAttack), m_fHeldPeak);
    if (m_fAmp < 0.0f)
        AmpInit();
    return m_fAmp;
}

float CDynAmp::CalcSlope1(float f)
{
    const float fPeak = PushNewAndPullMax(f);
    const int iState = fPeak >= m_fAmp ? 0 : 1;
    if (iState != m_iState) {
        m_fRatio = 0.0f;
        m_fFactor = 1.0f;
    }
    m_iState = iState;
    if (iState) {
        // The tiny addend keeps the decay in silence from sinking into denormal numbers.
        m_fAmp += m_fReleaseWeight * (fPeak - m_fAmp) + 1e-10f;
    } else {
        const float fRatio = m_fAmp > 0.0f ? fPeak / m_fAmp : 0.0f;
        // Only a larger ratio renews the factor. From 0.1 to 0.8 in 3 frames the ratio is 8 and
        // the factor 2; the ratios 4 and 2 that follow leave it alone, so the peak is reached on
        // time.
        if (fRatio > m_fRatio) {
            m_fRatio = fRatio;
            m_fFactor = std::pow(fRatio, 1.0f / float(m_lAttack));
        }
        m_fAmp = m_fAmp > 0.0f ? std::min(m_fAmp * m_fFactor, fPeak)
                               : std::min(1e-10f, fPeak); // from 0 no factor leads anywhere
    }
    return m_fAmp;
}

// Walks from the peak towards newer samples and stops at the oldest one. With 10 frames and a fall
// 3 frames after the peak the result is 7.
long CDynAmp::EstimateReleaseTime()
{
    const auto begin = m_vRing.begin(), end = begin + m_lAttack;
    const long lPeak = std::max_element(begin, end) - begin;
    const float fThreshold = 0.3f * m_vRing[lPeak];
    long i = (lPeak + 1) % m_lAttack;
    while (i != m_lWrite && m_vRing[i] >= fThreshold)
        i = (i + 1) % m_lAttack;
    return (lPeak + m_lAttack - i) % m_lAttack;
}

float CDynAmp::FuncY(float x, int iType, float fExponent) const
{
    if (x <= 0.0f || x >= 1.0f)
        return x <= 0.0f ? 0.0f : 1.0f;
    if (iType < 0)
        iType = m_iCurve;
    if (iType != 1 && iType != 2)
        return x;
    constexpr auto kPi = float(M_PI);
    const float fBase = iType == 2 ? 0.5f + 0.5f * std::atan(kPi * (x - 0.5f)) : 0.5f - 0.5f * std::cos(kPi * x);
    return std::pow(fBase, 1.0f + (fExponent < 0.0f ? m_fExponent : fExponent));
}
}
