#include "dsp/blocks/dynamics/RmsLevelDetector.h"
#include "platform/VectorDSP.h"

CRmsLevelDetector::CRmsLevelDetector(CProcData& procData) : CGen(procData), m_Current(procData, 1e-5f, 7.5e-6f)
{
    Reset();
}

void CRmsLevelDetector::Process()
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    constexpr float kVoltsPerE = 0.05211534f;           // 6 mV per dB
    for (Vec::TLen i = 0; i < uFrames; ++i) {
        const float f = std::abs(m_pIn[i]);
        m_pOut[i] = kVoltsPerE * std::log(f > 1e-5f ? (f < 1e6f ? f : 1e6f) : 1e-5f);
    }
    const float fScale = m_bDb ? 1.0f / Sensivity() : 1.0f, fOffset = m_Current.GetEquilibrium();
    float fCapacitor = m_fCapacitor;
    for (Vec::TLen i = 0; i < uFrames; ++i) {
        float fStep = m_pOut[i] - fCapacitor;
        m_Current.ProcessSample(fStep);
        fCapacitor += fStep;
        m_pOut[i] = fScale * (fCapacitor + fOffset);
    }
    m_fCapacitor = fCapacitor;
}
