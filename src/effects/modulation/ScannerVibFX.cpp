/*
 * Runs one scanner vibrato per output, both reading the block's length from one shared CProcData.
 * OnProcess() therefore starts the block there first, then ties the right rotor to the left one
 * and runs the scanners. SetMode(), SetChorusInt() and Reset() reach both scanners, even with a
 * single output.
 */
#include "effects/modulation/ScannerVibFX.h"
#include <stdexcept>

inline namespace vxdsp {

// Called in the base's initialiser, so a bad layout throws before the base and the members are
// built. One input with two outputs passes.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lOutputs > 2 || lInputs > lOutputs)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CScannerVibFX::CScannerVibFX(float fFs, long lInputs, long lOutputs, long lMaxFrames)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, lMaxFrames),
      m_ProcData(lMaxFrames, fFs, 0.001f), m_aScanners{ { m_ProcData, false }, { m_ProcData, false } }
{}

void CScannerVibFX::SetMode(eVibratoMode eMode)
{
    for (CScannerVibrato& scanner : m_aScanners)
        scanner.SetMode(eMode);
}

void CScannerVibFX::SetChorusInt(float f)
{
    for (CScannerVibrato& scanner : m_aScanners)
        scanner.SetChorusInt(f);
}

void CScannerVibFX::SetRates(float fLeft, float fRight)
{
    m_aScanners[0].SetRate(fLeft);
    m_aScanners[1].SetRate(fRight);
}

void CScannerVibFX::Reset()
{
    for (CScannerVibrato& scanner : m_aScanners)
        scanner.Reset();
}

long CScannerVibFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    // Both phases are still those of the block's start. With the left at 0.9 and 0.25 set, the
    // right gets 1.15, which SetPhase() wraps to 0.15.
    if (m_fStereoPhase >= 0.0f)
        m_aScanners[1].SetPhase(m_aScanners[0].GetPhase() + m_fStereoPhase);
    // Backwards, because the left output may be the buffer of the only input
    for (long c = m_lNumOutputs; c-- > 0;) {
        m_aScanners[c].SetInput(0, pInfo->m_ppInputs[c < m_lNumInputs ? c : 0]);
        m_aScanners[c].SetOutput(0, pInfo->m_ppOutputs[c]);
        m_aScanners[c].Process();
    }
    return pInfo->m_lFrames;
}
}
