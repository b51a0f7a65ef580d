#include "dsp/blocks/dynamics/DynTarget.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

CDynTarget::CDynTarget(CProcData& procData, int iChannels, double* pSineTable)
    : CGen(procData), m_iChannels(std::clamp(iChannels, 1, 2)), m_Filter(m_iChannels, 1, procData, true, false),
      m_Drawn(1, 1, procData, false, false), m_Gains(size_t(procData.m_lMaxFrames)),
      m_fGlide(SmoothingWeight(30.0f, procData.m_fFs * procData.m_fInvControlRate))
{
    m_Filter.SetDoublePrecision(true);
    ForBoth([=](CBiquadChain& chain) {
        chain.SetSineTable(pSineTable);
        chain.SetType(-1, 0, eBQPeakBandOnly, false);
        chain.SetQ(-1, 0, 1.0f, -3.0f, true);
    });
}

void CDynTarget::SetOutput(long lChannel, float* pBuffer)
{
    m_Filter.SetOutput(lChannel, pBuffer);
    if (lChannel >= 0 && lChannel < m_iChannels)
        m_apOut[lChannel] = pBuffer;
}

void CDynTarget::Reset()
{
    m_fLastGain = 0.0f;
    m_Glide.Reset();
    m_Filter.Reset();
}

void CDynTarget::SetType(int iType)
{
    static constexpr EBiquadType kTypes[] = { eBQLowShelf2, eBQPeak, eBQHighShelf2 };
    m_iType = iType;
    if (iType >= kLowShelf && iType <= kHighShelf)
        ForBoth([=](CBiquadChain& chain) { chain.SetType(-1, 0, kTypes[iType], true); });
}

void CDynTarget::SetFreq(float fHz)
{
    m_Glide.SetFreq(fHz);
    m_Drawn.SetFrequency(-1, 0, fHz, true);
}

void CDynTarget::SetQ(float fQ)
{
    m_Glide.SetQ(fQ);
    m_Drawn.SetQ(-1, 0, fQ, -3.0f, true);
}

void CDynTarget::Calc(float fGaindB)
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    if (m_iType == kLevel) {
        Vec::RampTo(GainFromDb(m_fLastGain), GainFromDb(fGaindB), m_Gains.data(), uFrames);
        for (float* pOut : m_apOut)
            if (pOut)
                Vec::Mul(pOut, m_Gains.data(), pOut, uFrames);
    } else {
        if (m_Glide.Step(m_fGlide)) {
            m_Filter.SetQ(-1, 0, m_Glide.Q(), -3.0f, false);
            m_Filter.SetFrequency(-1, 0, m_Glide.Freq(), true);
        }
        const float fGain = std::abs(fGaindB) < 0.001f ? 0.0f : fGaindB;
        if (m_fDesignedGain != fGain)
            m_Filter.SetGaindB(-1, 0, fGain, true);
        m_fDesignedGain = fGain;
        m_Filter.Process();
    }
    m_fLastGain = fGaindB;
}

void CDynTarget::GetGraphData(float* pOut, int iCount, float fScale, float fGaindB)
{
    m_Drawn.SetGaindB(-1, 0, fGaindB != 0.0f ? fGaindB : m_fLastGain.Get(), true);
    m_Drawn.GetGraphData(pOut, iCount, 0, 0, long(fScale));
}
