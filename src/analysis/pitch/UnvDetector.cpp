/*
 * Compares how loud a low band and a high band of the modulator are, sample by sample, and where
 * the high one prevails writes filtered noise into the carrier buffers in place. In kBrightCopy it
 * runs the modulator through three equal high sections instead and scales the result by the
 * carriers' envelope. The filters and levels keep their state from block to block, and a change of
 * mode clears them.
 */
#include "analysis/pitch/UnvDetector.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CUnvDetector::CUnvDetector(CProcData& procData)
    : CGen(procData), m_pModulator(m_pNullBuf), m_pGate(m_pNullBuf), m_fSlow(SmoothingWeight(100.0f, procData.m_fFs)),
      m_fFast(SmoothingWeight(10.0f, procData.m_fFs))
{
    m_apOutputs.fill(m_pDummyBuf);
    // The bilinear transform's cotangent for 500 Hz. With the zeros that Step adds for fZero = 2,
    // this section passes a constant input with a gain of 1.
    const double dLow = 1.0 / std::tan(M_PI * 500.0 / double(procData.m_fFs)), dLow2 = 0.4142 * dLow * dLow;
    const double dGain = 1.0 / (1.0 + 1.2872 * dLow + dLow2);
    m_Low.m_fB = float(dGain);
    m_Low.m_fA1 = float(2.0 * (1.0 - dLow2) * dGain);
    m_Low.m_fA2 = float((1.0 - 1.2872 * dLow + dLow2) * dGain);
    // The cap keeps the tangent positive at low rates: at 8000 Hz, 7000 Hz would lie above
    // Nyquist, so 0.45 * 8000 = 3600 Hz is used.
    const double dHigh = 1.0 / std::tan(M_PI * std::min(7000.0 / double(procData.m_fFs), 0.45));
    const double dNorm = 1.0 + dHigh / 1.2 + dHigh * dHigh;
    m_High.m_fB = float(dHigh / 1.2 / dNorm);
    m_High.m_fA1 = float(2.0 * (1.0 - dHigh * dHigh) / dNorm);
    m_High.m_fA2 = 1.0f - 2.0f * m_High.m_fB;
    // Both take over the coefficients of m_High and differ only in their zeros: BandPass for the
    // noise, Step with -2 for the copy. So m_High must be finished before.
    m_NoiseFilter = m_High;
    m_aBright.fill(m_High);
}

void CUnvDetector::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pModulator = In(pBuffer);
    else if (lIndex == 1)
        m_pGate = In(pBuffer);
}
void CUnvDetector::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < 4)
        m_apOutputs[lIndex] = Out(pBuffer);
}

void CUnvDetector::Reset()
{
    for (TSection* p : { &m_Low, &m_High, &m_NoiseFilter, &m_aBright[0], &m_aBright[1], &m_aBright[2] })
        p->m_fW1 = p->m_fW2 = 0.0f;
    m_fLowLevel = m_fHighLevel = m_fEnvelope = 0.0f;
    m_fFadeIn = 1.0f;
    m_Random = {};
}
void CUnvDetector::SetMode(long lMode)
{
    if (lMode == m_lMode)
        return;
    m_lMode = lMode;
    // The envelope outlives the reset, so the new mode starts at the carriers' present level and
    // not from silence.
    const float fEnvelope = m_fEnvelope;
    Reset();
    m_fEnvelope = fEnvelope;
    m_fFadeIn = 0.0f;
}

void CUnvDetector::MakeNoise(float fEnvelope, long i)
{
    const float f = m_NoiseFilter.BandPass(0.02f * m_fLevel * m_Random() * fEnvelope + 1e-10f);
    const float fKept = m_lMode == kNoiseAdded ? 1.0f : 0.0f;
    for (size_t c = 0; c < 2; ++c)
        m_apOutputs[c][i] = f + fKept * m_apOutputs[c][i];
}

static void Follow(float& fLevel, float f, float fWeight) // rises at once, falls slowly
{
    fLevel = f > fLevel ? f : fLevel + fWeight * (f - fLevel + 1e-10f);
}

void CUnvDetector::Process()
{
    if (!GetUsed() || m_lMode < kNoise || m_lMode > kBrightCopy) {
        m_fFadeIn = m_fEnvelope = 0.0f; // when it is used again, the carrier is another one
        return;
    }
    float fEnvelope = m_bFixedEnvelope ? 0.5f : m_fEnvelope;
    const float fFollow = m_bFixedEnvelope && m_lMode != kBrightCopy ? 0.0f : m_fSlow;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const float x = m_pModulator[i];
        // Read before MakeNoise may overwrite this sample, otherwise the envelope would follow the
        // noise.
        const float fCarrier = std::max(std::abs(m_apOutputs[0][i]), std::abs(m_apOutputs[1][i]));
        fEnvelope += fFollow * (fCarrier - fEnvelope + 1e-10f);
        if (m_lMode == kBrightCopy) {
            float f = x;
            for (TSection& section : m_aBright)
                f = section.Step(f, -2.0f);
            m_fFadeIn += m_fFast * (1.0f - m_fFadeIn);
            m_apOutputs[2][i] = m_apOutputs[3][i] = m_fFadeIn * m_fFadeIn * m_fLevel * f * fEnvelope;
            continue;
        }
        if (m_bRemote) {
            if (m_pGate[i / m_pProcData.m_lControlBlockSize] == 0.0f)
                MakeNoise(fEnvelope, i);
            continue;
        }
        m_fFadeIn += m_fFast * (1.0f - m_fFadeIn);
        Follow(m_fLowLevel, std::abs(m_Low.Step(x, 2.0f)), m_fSlow);
        Follow(m_fHighLevel, std::abs(m_High.Step(x, -2.0f)), m_fFast);
        // SetSensivity(20) gives a factor of 1, so noise sounds once the high level exceeds the
        // low one. At 0 it never does.
        if (m_fFadeIn > 0.99f && m_fSensitivity * m_fHighLevel > m_fLowLevel)
            MakeNoise(fEnvelope, i);
    }
    m_fEnvelope = m_bFixedEnvelope ? 0.0f : fEnvelope;
    // The sum is not finite as soon as one of its parts isn't, so one test covers them all.
    if (!std::isfinite(m_fEnvelope + m_fLowLevel + m_fHighLevel + m_aBright[2].m_fW1))
        Reset(); // one bad sample must not stay
}
}
