#include "dsp/blocks/dynamics/DynDetect.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

CDynDetect::CDynDetect(CProcData& procData, int iChannels, double* pSineTable)
    : CGen(procData), m_iChannels(std::clamp(iChannels, 1, 2)), m_Filter(m_iChannels, 1, procData, true, false), m_Drawn(1, 1, procData, false, false),
      m_fGlide(SmoothingWeight(30.0f, procData.m_fFs * procData.m_fInvControlRate)),
      m_fRelease(SmoothingWeight(20.0f, procData.m_fFs) * procData.m_fInvControlRate)
{
    m_Filter.SetDoublePrecision(true);
    m_Drawn.SetSineTable(pSineTable);
    for (int c = 0; c < m_iChannels; ++c) {
        m_aWork[c].Allocate(size_t(procData.m_lMaxFrames));
        m_Filter.SetInput(c, m_aWork[c].data());
        m_Filter.SetOutput(c, m_aWork[c].data());
    }
    m_Filter.SetGaindB(-1, 0, 0.0f, false);
    m_Filter.SetType(-1, 0, eBQBandPass, false);
    m_Drawn.SetType(-1, 0, eBQBandPass, false);
    SetQ(1.0f);
}

void CDynDetect::Reset()
{
    m_fHeld = -30.0f;
    m_Filter.Reset();
    m_Glide.Reset();
}

void CDynDetect::SetFreq(float fHz)
{
    m_Glide.SetFreq(fHz);
    m_Drawn.SetFrequency(-1, 0, fHz, true);
}

void CDynDetect::SetQ(float fQ)
{
    m_Glide.SetQ(fQ);
    m_Drawn.SetQ(-1, 0, fQ, -3.0f, true);
}

void CDynDetect::SetType(int iType)
{
    m_iType = iType;
    if (iType < kLowPass || iType > kUnfiltered)
        return;
    m_fOffset = iType == kBandPass ? 12.0f : 0.0f;
    if (iType != kUnfiltered)
        for (CBiquadChain* p : { &m_Filter, &m_Drawn })
            p->SetType(-1, 0, iType == kLowPass ? eBQLowPass : iType == kBandPass ? eBQBandPass : eBQHighPass, true);
}

float CDynDetect::Calc()
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    for (int c = 0; c < m_iChannels; ++c)
        Vec::Copy(m_apIn[c], m_aWork[c].data(), uFrames);
    if (m_Glide.Step(m_fGlide)) {
        m_Filter.SetQ(-1, 0, m_Glide.Q(), -3.0f, false);
        m_Filter.SetFrequency(-1, 0, m_Glide.Freq(), true);
    }
    if (m_iType != kUnfiltered)
        m_Filter.Process();
    float fPeak = 0.0f;
    for (int c = 0; c < m_iChannels; ++c)
        fPeak = std::max(fPeak, Vec::MaxMagnitude(m_aWork[c].data(), uFrames));
    const float fLevel = FastLinToDB(fPeak) + m_fOffset, fHeld = m_fHeld;
    m_fHeld = fLevel > fHeld ? fLevel : fHeld + (fLevel - fHeld) * m_fRelease;
    return fLevel;
}

void CDynDetect::CopyMonitor(float** ppOut, long long llCount) const
{
    for (int c = 0; c < m_iChannels; ++c)
        Vec::Copy(m_aWork[c].data(), ppOut[c], Vec::TLen(llCount));
}
