#include "quasar/audio/sources/granular/PlaceMotion.h"
#include "quasar/Types.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

// What has just begun to move may be clicked to another place and rest there, and what is far faster than the recording
// leaps. What goes to and fro stands
void PlaceMotion::Step(ValuePair block, ValuePair loop, bool bLed, double dRate, float fSampleRate)
{
    const bool bFirst = std::exchange(m_bFirstBlock, false);
    const double dBlock = double(kQuasarBlock) / double(fSampleRate); // seconds
    const double dWay = double(block.m_fEnd - block.m_fStart), dSpeed = dWay * dRate / double(kQuasarBlock);
    if (bFirst || !bLed) { // the blocks before and behind a turn are shorter or longer
        const auto isTurn = [&](float f) { return f == loop.m_fEnd || f == loop.m_fStart; };
        if (bFirst || loop == ValuePair{} || !(isTurn(block.m_fStart) || isTurn(block.m_fEnd)))
            m_dSpeed = dSpeed;
        m_dDrift = m_dSpeed;
        m_dMoved = bFirst ? kClick : 0.0;
        m_dLeapt = m_dRested = 0.0;
    } else {
        constexpr double kFastest = 15.0, kGlide = 0.015; // times the recording's speed; seconds
        const bool bMoves = dWay != 0.0, bGlidesOn = bMoves && m_dLeapt > 0.0 && m_dLeapt < kGlide;
        const bool bLeaps = std::abs(dWay) > kFastest * dBlock || bGlidesOn;
        if (m_dLeapt == 0.0)
            m_dBefore = double(block.m_fStart);
        m_dLeapt = bLeaps ? m_dLeapt + dBlock : 0.0;
        m_dRested = bMoves ? 0.0 : m_dRested + dBlock;
        if (bLeaps || m_dRested > 0.1) {
            m_dSpeed = m_dDrift = m_dMoved = 0.0;
        } else {
            m_dSpeed += dBlock / 0.05 * (dSpeed - m_dSpeed);
            m_dDrift += dBlock / 0.3 * (dSpeed - m_dDrift);
            m_dMoved += bMoves ? dBlock : 0.0;
        }
    }
    m_bStands = bLed && (m_dMoved < kClick || std::abs(m_dDrift) * double(fSampleRate) < 0.1 * dRate);
}
}
