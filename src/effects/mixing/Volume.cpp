/*
 * Reduces gain, balance, polarity, swap and mono to one level for each pair of input and output.
 * Coefficients hands these levels to the mixer, which glides to them while OnProcess runs it over
 * the blocks.
 */
#include "effects/mixing/Volume.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

CVolume::CVolume(float fFs, long lInputs, long lOutputs, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, lMaxFrames), m_ProcData(std::max(lMaxFrames, 1L), fFs, 1L),
      m_Mixer(m_ProcData, unsigned(lInputs), unsigned(lOutputs), 20.0f, false)
{}

long CVolume::Coefficients(float fGain, float fBalance, float fPhaseL, float fPhaseR, float fSwap, float fMono)
{
    CRangeCheck clamp;
    // Clamped just for the status: the code below asks whether a switch is above 0, and so uses
    // the original values.
    for (float fSwitch : { fPhaseL, fPhaseR, fSwap, fMono })
        clamp(fSwitch, 0.0f, 1.0f);
    const float fLevel = GainFromDb(clamp(fGain, -100.0f, 100.0f));
    // Balance lowers the opposite side and leaves the other at 1: 50 gives { 0.5, 1 }, -30 gives {
    // 1, 0.7 }.
    const float fRight = 0.01f * clamp(fBalance, -100.0f, 100.0f),
                aSide[2] = { 1.0f - std::max(fRight, 0.0f), 1.0f + std::min(fRight, 0.0f) };
    const bool bPan = m_lNumInputs == 1 && m_lNumOutputs == 2;
    for (long i = 0; i < m_lNumInputs; ++i)
        for (long o = 0; o < m_lNumOutputs; ++o) {
            // From mono to stereo the balance has to differ between outputs, so it moves from the
            // input's factor to the route.
            const float fInput = ((i ? fPhaseR : fPhaseL) > 0.0f ? -fLevel : fLevel) * (bPan ? 1.0f : aSide[i & 1]);
            // Mono takes precedence over swap. Half of each side keeps the level of a sound that
            // is the same on both.
            const float fRoute = fMono > 0.0f       ? 0.5f
                                 : fSwap > 0.0f     ? float(i != o)
                                 : m_lNumInputs > 1 ? float(i == o)
                                 : bPan             ? aSide[o]
                                                    : 1.0f;
            m_Mixer.SetLevelForInOut(fInput * fRoute, unsigned(i), unsigned(o), 0.0f);
        }
    return clamp.Status();
}

long CVolume::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames);
    m_Mixer.SetInputBuffers(pInfo->m_ppInputs);
    m_Mixer.SetOutputBuffers(pInfo->m_ppOutputs);
    m_Mixer.Process();
    return pInfo->m_lFrames;
}
}
