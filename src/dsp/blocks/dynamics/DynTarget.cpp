/*
 * Applies one gain in dB to each block, either as a ramp over the samples already in the output
 * buffers or through a gliding filter band whose gain is redesigned. Calc chooses by type and
 * stores the gain it got, which starts the next ramp and serves as the default for the drawn
 * curve.
 */
#include "dsp/blocks/dynamics/DynTarget.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CDynTarget::CDynTarget(CProcData& procData, int iChannels, double* pSineTable)
    : CGen(procData), m_iChannels(std::clamp(iChannels, 1, 2)), m_Band(procData, m_iChannels, pSineTable),
      m_Gains(size_t(procData.m_lMaxFrames))
{
    m_Band.SetType(eBQPeakBandOnly);
    SetQ(1.0f);
}

void CDynTarget::SetOutput(long lChannel, float* pBuffer)
{
    m_Band.m_Filter.SetOutput(lChannel, pBuffer);
    if (lChannel >= 0 && lChannel < m_iChannels)
        m_apOut[lChannel] = pBuffer;
}

void CDynTarget::Reset()
{
    m_fLastGain = 0.0f;
    m_Band.Reset();
}

void CDynTarget::SetType(int iType)
{
    static constexpr EBiquadType kTypes[] = { eBQLowShelf2, eBQPeak, eBQHighShelf2 };
    m_iType = iType;
    // kLevel has no entry in the table, so the band keeps its former shape.
    if (iType >= kLowShelf && iType <= kHighShelf)
        m_Band.SetType(kTypes[iType]);
}

void CDynTarget::Calc(float fGaindB)
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    if (m_iType == kLevel) {
        // Starts at the last block's gain, so a change from 0 to -6 dB runs from 1.0 to about 0.5
        // without a step.
        Vec::RampTo(GainFromDb(m_fLastGain), GainFromDb(fGaindB), m_Gains.data(), uFrames);
        for (float* pOut : m_apOut)
            if (pOut)
                Vec::Mul(pOut, m_Gains.data(), pOut, uFrames);
    } else {
        m_Band.Glide();
        const float fGain = std::abs(fGaindB) < 0.001f ? 0.0f : fGaindB;
        // A redesign is needed only if the gain changed; values within 0.001 dB of 0 count as 0.
        if (m_fDesignedGain != fGain)
            m_Band.m_Filter.SetGaindB(-1, 0, fGain, true);
        m_fDesignedGain = fGain;
        m_Band.m_Filter.Process();
    }
    m_fLastGain = fGaindB;
}

void CDynTarget::GetGraphData(float* pOut, int iCount, float fScale, float fGaindB)
{
    m_Band.m_Drawn.SetGaindB(-1, 0, fGaindB != 0.0f ? fGaindB : m_fLastGain.Get(), true);
    m_Band.m_Drawn.GetGraphData(pOut, iCount, 0, 0, long(fScale));
}
}
