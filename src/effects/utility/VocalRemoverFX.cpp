#include "effects/utility/VocalRemoverFX.h"
#include <algorithm>
#include <cmath>

CVocalRemoverFX::CVocalRemoverFX(float fFs) : CBasicFX(fFs, 2, 2, nullptr, 0), m_Center(CGlide::Frames(20.0f, fFs))
{
    // The overlapping windows add up to one. The transforms scale by twice their length.
    for (size_t i = 0; i < kFrame; ++i)
        m_aWindow[i] = float((0.5 - 0.5 * std::cos(2.0 * M_PI * double(i) / kFrame)) / (2.0 * kFrame));
    SetBand(150.0f, 2500.0f);
    Reset();
}

void CVocalRemoverFX::SetBand(float fMinHz, float fMaxHz)
{
    m_lFirstBin = std::clamp(long(fMinHz * float(kFrame) / m_fFs), 1L, kHop);
    m_lEndBin = std::clamp(long(fMaxHz * float(kFrame) / m_fFs), m_lFirstBin, kHop);
}

void CVocalRemoverFX::SetCenterCut(bool bOn)
{
    if (bOn != m_bCenterCut)
        Reset();
    m_bCenterCut = bOn;
}

void CVocalRemoverFX::Reset()
{
    m_Center.Jump();
    for (size_t c = 0; c < 2; ++c) {
        m_aInput[c].fill(0.0f);
        m_aNew[c].fill(0.0f);
    }
    m_aOverlap.fill(0.0f);
    m_lPos = 0;
}

long CVocalRemoverFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_bCenterCut)
        CutCenter(pInfo->m_ppInputs, pInfo->m_ppOutputs, pInfo->m_lFrames);
    else
        CancelPhase(pInfo->m_ppInputs, pInfo->m_ppOutputs, pInfo->m_lFrames);
    return pInfo->m_lFrames;
}

void CVocalRemoverFX::CancelPhase(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const TRamp center = m_Center.Next(lFrames);
    for (long i = 0; i < lFrames; ++i) {
        const float fSide = float(M_SQRT1_2) * (ppIn[0][i] - ppIn[1][i]),
                    fMid = float(M_SQRT1_2) * (ppIn[0][i] + ppIn[1][i]);
        ppOut[0][i] = ppOut[1][i] = fSide + center.At(i) * (fMid - fSide);
    }
}

void CVocalRemoverFX::CutCenter(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const TRamp center = m_Center.Next(lFrames);
    for (long i = 0; i < lFrames; ++i) {
        const auto uPos = size_t(m_lPos);
        const float fCenter = m_aOverlap[uPos];
        for (size_t c = 0; c < 2; ++c) {
            m_aNew[c][uPos] = ppIn[c][i];
            const float fSide = m_aInput[c][uPos] - fCenter;
            ppOut[c][i] = fSide + center.At(i) * (fCenter - fSide);
        }
        if (++m_lPos == kHop)
            NextFrame();
    }
}

void CVocalRemoverFX::NextFrame()
{
    m_lPos = 0;
    for (size_t c = 0; c < 2; ++c) {
        TBuffer& aInput = m_aInput[c];
        std::copy(aInput.begin() + kHop, aInput.end(), aInput.begin());
        std::copy(m_aNew[c].begin(), m_aNew[c].end(), aInput.begin() + kHop);
        for (size_t i = 0; i < kHop; ++i) {
            m_aSpectra[c].m_aReal[i] = aInput[2 * i];
            m_aSpectra[c].m_aImag[i] = aInput[2 * i + 1];
        }
        const DSPSplitComplex spectrum{ m_aSpectra[c].m_aReal.data(), m_aSpectra[c].m_aImag.data() };
        m_FFT.FwdFFT_R_IP(&spectrum);
    }
    FindCenter();
    const DSPSplitComplex center{ m_aSpectra[0].m_aReal.data(), m_aSpectra[0].m_aImag.data() };
    m_FFT.InvFFT_R_IP(&center);
    std::copy(m_aOverlap.begin() + kHop, m_aOverlap.end(), m_aOverlap.begin());
    std::fill(m_aOverlap.begin() + kHop, m_aOverlap.end(), 0.0f);
    for (size_t i = 0; i < kHop; ++i) {
        m_aOverlap[2 * i] += m_aWindow[2 * i] * center.re[i];
        m_aOverlap[2 * i + 1] += m_aWindow[2 * i + 1] * center.im[i];
    }
}

// For each bin the sound that leaves both sides without anything in common; it takes the left spectrum's place
void CVocalRemoverFX::FindCenter()
{
    TSpectrum &left = m_aSpectra[0], &right = m_aSpectra[1];
    std::fill_n(left.m_aReal.begin(), m_lFirstBin, 0.0f);
    std::fill_n(left.m_aImag.begin(), m_lFirstBin, 0.0f);
    std::fill(left.m_aReal.begin() + m_lEndBin, left.m_aReal.end(), 0.0f);
    std::fill(left.m_aImag.begin() + m_lEndBin, left.m_aImag.end(), 0.0f);
    for (auto k = size_t(m_lFirstBin); k < size_t(m_lEndBin); ++k) {
        const double lr = left.m_aReal[k], li = left.m_aImag[k], rr = right.m_aReal[k], ri = right.m_aImag[k];
        const double d = lr * rr + li * ri, a = d / (lr * lr + li * li + 1e-7), b = d / (rr * rr + ri * ri + 1e-7);
        const double cr = a * lr + b * rr, ci = a * li + b * ri, p = cr * cr + ci * ci;
        const double q = -(cr * (lr + rr) + ci * (li + ri));
        const double dRoot = std::sqrt(std::max(q * q - 4.0 * p * d, 0.0)); // below 0 only by rounding
        const double dShare = p > 1e-8 ? (-q - dRoot) / (2.0 * p) : 0.0;
        left.m_aReal[k] = float(dShare * cr);
        left.m_aImag[k] = float(dShare * ci);
    }
}
