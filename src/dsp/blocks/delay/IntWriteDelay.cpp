#include "dsp/blocks/delay/IntWriteDelay.h"
#include <algorithm>
#include <bit>
#include <cmath>

static constexpr long kKernel = 4; // slots that one sample is spread over

CIntWriteDelay::CIntWriteDelay(CProcData& procData, long lLength)
    : CGen(procData), m_Ring(std::bit_ceil(size_t(std::max(lLength, 1L) + kKernel - 1)))
{}

void CIntWriteDelay::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pIn = In(pBuffer);
}

void CIntWriteDelay::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOut = Out(pBuffer);
}

void CIntWriteDelay::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apMod[lIndex] = In(pBuffer);
}

void CIntWriteDelay::Reset()
{
    m_Ring.Clear();
    m_uRead = 0;
    m_fLastPos = 0.0f;
}

void CIntWriteDelay::SetInPosition(float fSamples) { m_fBase = std::clamp(fSamples, 0.0f, float(m_Ring.size() - 1)); }

void CIntWriteDelay::SetAmpModAngle(float fDegrees)
{
    m_fSin = std::sin(fDegrees * 0.017453292f);
    m_fCos = std::cos(fDegrees * 0.017453292f);
}

void CIntWriteDelay::Process()
{
    if (!GetUsed())
        return;
    const size_t uMask = m_Ring.size() - 1;
    const float fLevel = m_fLevel, fSin = m_fSin, fCos = m_fCos, fBase = m_fBase, fPosDepth = m_fPosDepth;
    const float fAmpDepth = m_fAmpDepth, fAmpForm = m_fAmpForm, fLastSlot = float(m_Ring.size() - kKernel);
    float* pRing = m_Ring.data();
    float fLastPos = m_fLastPos;
    size_t uRead = m_uRead;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const float fMod = m_apMod[0][i] * fSin + m_apMod[1][i] * fCos;
        const float fPos = std::clamp(fBase + fMod * fPosDepth, 0.0f, fLastSlot);
        const auto uPos = size_t(fPos);
        const float f = fPos - float(uPos);
        const float fUp = fMod + 1.0f, fAmp = 1.0f - fAmpDepth * fUp * fUp * fUp;
        const float fValue = (fLevel * m_pIn[i] + 1e-10f) * fAmp * (1.0f - fAmpForm * (1.0f - fAmp));

        // The write point passes so many slots a frame; the faster, the wider each sample is spread. A point that moves
        // back faster than time goes on counts as nearly standing.
        const float k = 1.0f / std::max(fPos - fLastPos + 1.0f, 0.0625f);
        fLastPos = fPos;
        const float aWeights[kKernel] = { 1.0f - k * (f + 1.0f), 1.0f - k * f, 1.0f + k * (f - 1.0f),
                                          1.0f + k * (f - 2.0f) };
        for (size_t j = 0; j < kKernel; ++j)
            pRing[(uRead + uPos + j) & uMask] += std::max(aWeights[j], 0.0f) * fValue;
        m_pOut[i] += pRing[uRead];
        pRing[uRead] = 0.0f;
        uRead = (uRead + 1) & uMask;
    }
    m_fLastPos = fLastPos;
    m_uRead = uRead;
}
