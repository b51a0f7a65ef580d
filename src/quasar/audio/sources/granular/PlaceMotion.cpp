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
    constexpr double kFastest = 15.0, kSlowest = 0.1, kGlide = 0.015; // times the recording's speed; seconds
    const bool bFast = bLed && std::abs(dWay) > kFastest * dBlock;
    if (bFirst || !bLed) { // the blocks before and behind a turn are shorter or longer
        const auto isTurn = [&](float f) { return f == loop.m_fEnd || f == loop.m_fStart; };
        if (bFirst || loop == ValuePair{} || !(isTurn(block.m_fStart) || isTurn(block.m_fEnd)))
            m_dSpeed = bFast ? 0.0 : dSpeed; // a note may begin just behind a click
        m_dDrift = m_dSpeed;
        m_dMoved = bFirst ? kClick : 0.0;
        m_dLeapt = bFast ? dBlock : 0.0;
        m_dBefore = double(block.m_fStart);
        m_dRested = 0.0;
        m_dCalm = kClick;
    } else {
        const bool bMoves = std::abs(dWay) > kSlowest * dBlock;
        const bool bGlidesOn = bMoves && m_dLeapt > 0.0 && m_dLeapt < kGlide;
        const bool bLeaps = bFast || bGlidesOn;
        if (m_dLeapt == 0.0)
            m_dBefore = double(block.m_fStart);
        if (!bLeaps)
            m_dCalm = m_dLeapt > 0.0 ? dBlock : m_dCalm + dBlock;
        m_dLeapt = bLeaps ? m_dLeapt + dBlock : 0.0;
        m_dRested = bMoves ? 0.0 : m_dRested + dBlock;
        if (bLeaps || m_dRested > 0.1) {
            m_dSpeed = m_dDrift = m_dMoved = 0.0;
        } else if (m_dMoved < kClick) { // a click to a place nearby is as fast, but ends there
            m_dMoved += bMoves ? dBlock : 0.0;
        } else {
            m_dSpeed += dBlock / 0.05 * (dSpeed - m_dSpeed);
            m_dDrift += dBlock / 0.3 * (dSpeed - m_dDrift);
        }
    }
    m_bStands = bLed && (m_dMoved < kClick || std::abs(m_dDrift) * double(fSampleRate) < 0.1 * dRate);
}
}
