/*
 * Renders two sines of equal speed from one table of sine and cosine pairs. CalcOffset stores the
 * step of the set pitch as a reference, and Process subtracts it from the step buffer, so that
 * only modulation is left to move m_dPhase. The pitch setters and Reset call CalcOffset; without
 * it, a new pitch would set the sines moving. OnSetPhase changes the distance between the outputs
 * and leaves m_dPhase alone.
 */
#include "dsp/oscillators/QuadOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
struct TQuadTable
{
    TQuadTable()
    {
        for (int k = 0; k < CQuadOsc::kCycle + 3; ++k) {
            const double dAngle = 2.0 * M_PI * double(k - 1) / CQuadOsc::kCycle;
            m_aPairs[k][0] = float(std::sin(dAngle));
            m_aPairs[k][1] = float(std::cos(dAngle));
        }
    }
    float m_aPairs[CQuadOsc::kCycle + 3][2]; // begins one step before 0, so that four neighbours can be read anywhere
};
} // namespace
static const TQuadTable s_Table;

CQuadOsc::CQuadOsc(CProcData& procData) : COscillator(procData), m_pOther(m_pDummyBuf)
{
    SetBase(kCycle);
    CalcOffset();
}

void CQuadOsc::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = Out(pBuffer);
    else if (lIndex == 1)
        m_pOther = Out(pBuffer);
}

void CQuadOsc::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 1)
        m_pLinearMod = In(pBuffer);
    else if (lIndex == 2)
        m_pExponentialMod = In(pBuffer);
    else
        COscillator::SetModulation(lIndex, pBuffer);
}

void CQuadOsc::CalcOffset()
{
    // 440 Hz at 44100 frames per second gives 1024 * 440 / 44100, about 10.2 table steps per
    // frame.
    m_fReference = std::clamp(kCycle * GetFrequency(0.0f) * m_pProcData.m_fInvFs, 0.0f, 0.499f * kCycle);
}

void CQuadOsc::Reset()
{
    m_dPhase = 0.0;
    CalcOffset();
}

void CQuadOsc::OnSetPhase(float fPhase)
{
    const double dAngle = 2.0 * M_PI * fPhase;
    // Exact at quarter cycles, so that outputs can be equal
    const bool bQuarters = fPhase * 4.0f == std::floor(fPhase * 4.0f);
    m_fAheadCos = float(bQuarters ? std::round(std::cos(dAngle)) : std::cos(dAngle));
    m_fAheadSin = float(bQuarters ? std::round(std::sin(dAngle)) : std::sin(dAngle));
}

void CQuadOsc::Process()
{
    COscillator::Process();
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fAheadCos = m_fAheadCos, fAheadSin = m_fAheadSin, fReference = m_fReference;
    double dPhase = m_dPhase;
    for (long lStart = 0, j = 0; lStart < lFrames; lStart += lBlock, ++j) {
        // The scale acts on the difference from the reference, so it moves nothing by itself. A
        // speed of -10 steps is wrapped to 1014, which lands on the same phases.
        const double dScale = m_pExponentialMod[j] != 0.0f ? std::exp2(double(m_pExponentialMod[j]) / 12.0) : 1.0;
        // Any speed is wrapped into one cycle per frame, so that the phase needs only one comparison
        const double dStep =
            kCycle * AdvancePhase(dScale * double(m_pStepBuf[j] + m_pLinearMod[j] - fReference) / kCycle);
        const long lEnd = std::min(lStart + lBlock, lFrames);
        for (long i = lStart; i < lEnd; ++i) {
            // dPhase stays below 1024, so n is at most 1023 and the four pairs end at index 1026,
            // the last one in the table.
            const int n = int(dPhase);
            const float f = float(dPhase - n), f2 = f * f, f3 = f2 * f;
            const float(*const p)[2] = s_Table.m_aPairs + n;
            // Cubic through the table steps n - 1 to n + 2. Halfway, at f = 0.5, the weights are
            // -0.0625, 0.5625, 0.5625 and -0.0625, which add up to 1.
            const float aWeights[] = { -f / 3.0f + f2 / 2.0f - f3 / 6.0f, 1.0f - f / 2.0f - f2 + f3 / 2.0f,
                                       f + f2 / 2.0f - f3 / 2.0f, (f3 - f) / 6.0f };
            float fSine = 0.0f, fCosine = 0.0f;
            for (int k = 0; k < 4; ++k) {
                fSine += aWeights[k] * p[k][0];
                fCosine += aWeights[k] * p[k][1];
            }
            m_pOutput[i] = fSine;
            // sin(x + a) = sin(a) cos(x) + cos(a) sin(x), so the lead needs no second table
            // position.
            m_pOther[i] = fAheadSin * fCosine + fAheadCos * fSine;
            dPhase += dStep;
            dPhase = dPhase >= kCycle ? dPhase - kCycle : dPhase;
        }
    }
    m_dPhase = dPhase;
}
}
