/*
 * Lets a pickup's place follow its target: once per control block it turns the relative position
 * into a way per frame, which Read adds up.
 */
#include "dsp/strings/FDPickup.h"
#include "framework/ControlSteps.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

CFDPickup::CFDPickup(CProcData& procData) : CGen(procData), m_fGlide(WeightOfTime(procData, kGlideMs)) {}

void CFDPickup::ProcessBlockStart(long, long lElements)
{
    m_lStep = 0;
    m_lElements = lElements;
}

void CFDPickup::ProcessOneCRStep(long lFrames)
{
    if (!m_lUsed)
        return;
    m_fPosition += WeightOfShare(m_fGlide, float(lFrames) * m_pProcData.m_fInvControlRate) * (m_fTarget - m_fPosition);
    const float fPosition = std::clamp(m_fPosition + m_pPositionMod[m_lStep++], 0.0f, 1.0f);
    // With 10 elements, position 1 gives 9.5, so Read's second element is index 10, the fixed end.
    const float fElement = (float(m_lElements) - 0.5f) * fPosition; // at most half-way to the fixed end
    if (std::exchange(m_bStarts, false))
        m_fElement = fElement;
    m_fStep = (fElement - m_fElement) / float(lFrames);
}
}
