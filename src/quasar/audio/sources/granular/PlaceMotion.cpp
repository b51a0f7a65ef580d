/*
 * Compares how fast the place moves with the recording's own speed, once a block, and derives the
 * states of motion from that.
 */
#include "quasar/audio/sources/granular/PlaceMotion.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void PlaceMotion::Step(ValuePair place, bool bLed, double dBlock)
{
    constexpr double kFastest = 15.0, kSlowest = 0.1; // times the recording's speed
    const double dSpeed = double(std::abs(place.m_fEnd - place.m_fStart)) / dBlock;
    const bool bLeapt = Leaps();
    // A leap may take several blocks, so the place before its first one is kept until it has
    // arrived.
    if (!bLeapt)
        m_fBefore = place.m_fStart;
    m_bLed = bLed;
    m_bFast = bLed && dSpeed > kFastest;
    m_bArrives = bLeapt && !m_bFast;
    m_dFast = std::clamp(m_dFast + (m_bFast ? dBlock : -dBlock), 0.0, 2.0 * kClick);
    if (m_bArrives)
        m_dSinceMoved = 1.0; // it rests there at once
    else
        m_dSinceMoved = bLed && dSpeed > kSlowest ? 0.0 : m_dSinceMoved + dBlock;
}
}
