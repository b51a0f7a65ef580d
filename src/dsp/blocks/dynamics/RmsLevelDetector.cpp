/*
 * Turns samples into a level in three passes over the output buffer: logarithms as voltages, a
 * capacitor voltage that follows them by steps from a table, then offset and scale. The
 * capacitor's voltage is carried from block to block.
 */
#include "dsp/blocks/dynamics/RmsLevelDetector.h"
#include "dsp/FastMath.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CRmsLevelDetector::CRmsLevelDetector(CProcData& procData) : CGen(procData), m_Current(procData, 1e-5f, 7.5e-6f)
{
    Reset();
}

void CRmsLevelDetector::TakeLogarithms()
{
    // A doubling is 6.0206 dB, which at 6 mV each makes 36.1236 mV.
    constexpr float kVoltsPerOctave = 0.03612360f; // 6 mV per dB
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    for (Vec::TLen i = 0; i < uFrames; ++i) {
        const float f = std::abs(m_pIn[i]);
        // The lower limit is -100 dB, as in MinValue_dB. NaN fails the comparison and ends there
        // too.
        m_pOut[i] = kVoltsPerOctave * ExactLog2(f > 1e-5f ? (f < 1e6f ? f : 1e6f) : 1e-5f);
    }
}

void CRmsLevelDetector::Finish()
{
    const float fScale = m_bDb ? 1.0f / Sensivity() : 1.0f;
    // The capacitor settles below the input by the equilibrium voltage, which is added back here.
    Vec::ScaleAddScalar(m_pOut, fScale, fScale * m_Current.GetEquilibrium(), m_pOut, Vec::TLen(m_pProcData.m_lFrames));
}

void CRmsLevelDetector::Process()
{
    TakeLogarithms();
    float fCapacitor = m_fCapacitor;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i)
        m_pOut[i] = fCapacitor += m_Current.Step(m_pOut[i] - fCapacitor);
    m_fCapacitor = fCapacitor;
    Finish();
}

void CRmsLevelDetector::ProcessPair(CRmsLevelDetector& a, CRmsLevelDetector& b)
{
    a.TakeLogarithms();
    b.TakeLogarithms();
    float fA = a.m_fCapacitor, fB = b.m_fCapacitor, *pA = a.m_pOut, *pB = b.m_pOut;
    // The frame count of a serves both, so their blocks must be equally long.
    for (long i = 0; i < a.m_pProcData.m_lFrames; ++i) {
        const float fStepA = a.m_Current.Step(pA[i] - fA), fStepB = b.m_Current.Step(pB[i] - fB);
        pA[i] = fA += fStepA;
        pB[i] = fB += fStepB;
    }
    a.m_fCapacitor = fA;
    b.m_fCapacitor = fB;
    a.Finish();
    b.Finish();
}
}
