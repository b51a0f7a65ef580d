/*
 * Measures the peak level of one or two channels in decibels, after an optional filter. Calc
 * copies the inputs to work buffers, which the filter changes in place, so the inputs stay
 * untouched. CopyMonitor hands out those same buffers and therefore belongs after Calc in the same
 * block.
 */
#include "dsp/blocks/dynamics/DynDetect.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

CDynDetect::CDynDetect(CProcData& procData, int iChannels, double* pSineTable)
    : CGen(procData), m_iChannels(std::clamp(iChannels, 1, 2)), m_Band(procData, m_iChannels, pSineTable),
      m_fRelease(SmoothingWeight(20.0f, procData.m_fFs) * procData.m_fInvControlRate)
{
    for (int c = 0; c < m_iChannels; ++c) {
        m_aWork[c].Allocate(size_t(procData.m_lMaxFrames));
        m_Band.m_Filter.SetInput(c, m_aWork[c].data());
        m_Band.m_Filter.SetOutput(c, m_aWork[c].data());
    }
    m_Band.SetType(eBQBandPass);
    SetQ(1.0f);
}

void CDynDetect::Reset()
{
    m_fHeld = -30.0f;
    m_Band.Reset();
    // Without this, the first monitored block could fade from a sample heard before the reset.
    m_iHeardType = m_iType;
    m_fShare = 1.0f;
}

void CDynDetect::SetType(int iType)
{
    m_iType = iType;
    if (iType < kLowPass || iType > kUnfiltered)
        return;
    m_fOffset = iType == kBandPass ? 12.0f : 0.0f;
    if (iType != kUnfiltered)
        m_Band.SetType(iType == kLowPass ? eBQLowPass : iType == kBandPass ? eBQBandPass : eBQHighPass);
}

void CDynDetect::SetRelease(float fMs) { m_fRelease = SmoothingWeight(0.01f * fMs, m_pProcData.m_fFs); }

float CDynDetect::Calc()
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    for (int c = 0; c < m_iChannels; ++c)
        Vec::Copy(m_apIn[c], m_aWork[c].data(), uFrames);
    m_Band.Glide();
    if (m_iType != kUnfiltered)
        m_Band.m_Filter.Process();
    float fPeak = 0.0f;
    for (int c = 0; c < m_iChannels; ++c)
        fPeak = std::max(fPeak, Vec::MaxMagnitude(m_aWork[c].data(), uFrames));
    const float fLevel = FastLinToDB(fPeak) + m_fOffset, fHeld = m_fHeld;
    // Rises at once and falls by a share per call: from -10 towards -30 with weight 0.1 it goes to
    // -12. The caller gets the level that isn't held.
    m_fHeld = fLevel > fHeld ? fLevel : fHeld + (fLevel - fHeld) * m_fRelease;
    return fLevel;
}

void CDynDetect::CopyMonitor(float** ppOut, long long llCount)
{
    const int iType = m_iType;
    if (std::exchange(m_iHeardType, iType) != iType) {
        // The fade starts from the last sample heard, so a change of type makes no click, even in
        // the middle of an earlier fade.
        std::copy_n(m_aHeard, 2, m_aRest);
        m_fShare = 0.0f;
    }
    // A fade takes 1/200 second: 240 samples at 48 kHz.
    const float fStep = 200.0f / m_pProcData.m_fFs;
    for (int c = 0; c < m_iChannels && llCount > 0; ++c) {
        Vec::Copy(m_aWork[c].data(), ppOut[c], Vec::TLen(llCount));
        // A copy per channel, so that both fade alike; the member moves on once, after the loop.
        float fShare = m_fShare;
        for (long i = 0; i < llCount && fShare < 1.0f; ++i, fShare += fStep)
            ppOut[c][i] = fShare * ppOut[c][i] + (1.0f - fShare) * m_aRest[c];
        m_aHeard[c] = ppOut[c][llCount - 1];
    }
    m_fShare = std::min(m_fShare + fStep * float(llCount), 1.0f);
}
}
