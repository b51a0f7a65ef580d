/*
 * Turns a place on a line or on the pad into a level for each of four sources. Both layouts give
 * weights that sum to 1; curve() raises the ones in between, so the sum no longer holds until
 * normalise() restores it for a chosen set. XFadeWeights() runs these steps for sources that sound
 * side by side.
 */
#include "quasar/audio/voice/MorphWeights.h"
#include <algorithm>

namespace QuasarAudioLib2 {

MorphWeights MorphWeights::onLine(float fPlace, int iLine)
{
    MorphWeights weights;
    const float fWay = iLine == kLineAToD ? 3.0f * fPlace : fPlace;
    // The clamp keeps D reachable: place 1 gives 3, which becomes the pair C and D with f = 1.
    // Place 0.5 gives 1.5, so B and C get half each.
    const int iFirst = iLine == kLineCToD ? 2 : iLine == kLineAToD ? std::clamp(int(fWay), 0, 2) : 0;
    const float f = iLine == kLineAToD ? fWay - float(iFirst) : fWay;
    weights[iFirst] = 1.0f - f;
    weights[iFirst + 1] = f;
    return weights;
}

MorphWeights MorphWeights::onPad(float fX, float fY)
{
    return { { (1.0f - fX) * fY, fX * fY, (1.0f - fX) * (1.0f - fY), fX * (1.0f - fY) } };
}

void MorphWeights::curve()
{
    for (float& f : m_a) { // a quarter of a sine
        const float f2 = f * f;
        f *= 1.5707963f + f2 * (-0.64596409f + f2 * (0.07969262f + f2 * (-0.00468175f + f2 * 0.00016044f)));
    }
}

void MorphWeights::normalise(const bool* pIncluded)
{
    float fSum = 0.0f;
    int iCount = 0;
    for (int s = 0; s < kQuasarSources; ++s) {
        m_a[s] = pIncluded[s] ? m_a[s] : 0.0f;
        fSum += m_a[s];
        iCount += pIncluded[s];
    }
    // If nothing is included, all weights end as 0 and the zero count is never divided by.
    for (int s = 0; s < kQuasarSources; ++s)
        m_a[s] = fSum != 0.0f ? m_a[s] / fSum : pIncluded[s] ? 1.0f / float(iCount) : 0.0f;
}

void MorphWeights::keep(const bool* pIncluded)
{
    for (int s = 0; s < kQuasarSources; ++s)
        if (!pIncluded[s])
            m_a[s] = 0.0f;
}

MorphWeights XFadeWeights(const MorphWay& way, float fX, float fY, bool bCurved)
{
    const bool bLine = way.m_eMode == kXFadeLine || (way.m_eMode == kMorphLine && !way.m_bLegacyLineXFade);
    MorphWeights weights = bLine ? MorphWeights::onLine(fX, way.m_iLine) : MorphWeights::onPad(fX, fY);
    if (bCurved)
        weights.curve();
    // Has to follow the curve: LevelOutsideLine() already allows for it, and 0.707 would be bent a
    // second time.
    if (bLine && way.m_iLine != kLineAToD)
        for (int s = 0; s < kQuasarSources; ++s)
            if ((s >= 2) != (way.m_iLine == kLineCToD))
                weights[s] = LevelOutsideLine(bCurved);
    return weights;
}
}
