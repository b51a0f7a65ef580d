#include "dsp/strings/FDPickup.h"
#include <algorithm>
#include <utility>

void CFDPickup::ProcessBlockStart(long lSteps, long lElements)
{
    m_lStep = 0;
    m_lElements = lElements;
    m_fGlide = (m_fTarget - m_fPosition) / float(std::max(lSteps, 1L));
}

void CFDPickup::ProcessOneCRStep(long lFrames)
{
    if (!m_lUsed)
        return;
    m_fPosition += m_fGlide;
    const float fPosition = std::clamp(m_fPosition + m_pPositionMod[m_lStep++], 0.0f, 1.0f);
    const float fElement = (float(m_lElements) - 0.5f) * fPosition; // at most half-way to the fixed end
    if (std::exchange(m_bStarts, false))
        m_fElement = fElement;
    m_fStep = (fElement - m_fElement) / float(lFrames);
}
