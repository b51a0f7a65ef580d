/*
 * Plays a curve at points 16 frames apart and keeps its place, direction and release gain between
 * blocks. advance plans a block as a start and an end on the curve, changes them for a loop, then
 * reads the curve along the way. release only moves the place and sets up a gain, which later
 * calls of advance use up. A block's last point is also the next one's first, so the place moves
 * on by one step less than the points written.
 */
#include "quasar/audio/signals/Mseg.h"
#include "quasar/audio/signals/Envelope.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// A number out of range means the first or last point. The curve must have points, since
// std::clamp needs its bounds in order; callers leave early on an empty one.
static float PlaceOf(const Envelope& curve, int iPoint)
{
    return curve.getX(std::clamp(iPoint, 0, curve.getNumPoints() - 1));
}

void Mseg::advance(float fSampleRate, float fTempo, const Envelope& curve, bool bSynced, int iLoopMode, int iLoopStart,
                   int iLoopEnd, float* pPoints)
{
    if (curve.empty()) {
        std::fill_n(pPoints, kQuasarBlockPoints, 0.0f);
        return;
    }
    // At 48000 Hz, five points span 80 frames or 1.67 ms; synced at a tempo of 60, half of that.
    const double dSpan = (bSynced ? fTempo / 120 : 1.0) * kQuasarBlockPoints * 16 / fSampleRate;
    double dStart = m_dPosition, dEnd = dStart + dSpan * m_dDirection;
    double dTurn = 0.0;
    bool bTurns = false; // at dTurn, within this block

    if (iLoopMode == kLoopForwardBack || iLoopMode == kLoopContinuous || (iLoopMode == kLoopSustain && m_bHeld)) {
        const double dLoopStart = PlaceOf(curve, iLoopStart), dLoopEnd = PlaceOf(curve, iLoopEnd);
        const double dLength = dLoopEnd - dLoopStart, dLimit = m_dDirection > 0 ? dLoopEnd : dLoopStart;
        const bool bReaches = (dEnd - dLimit) * m_dDirection > 0;
        if (bReaches && iLoopMode != kLoopForwardBack && m_dDirection > 0) {
            if (dLength <= 0) {
                dEnd = dLoopStart; // waits at a single point
                dStart = std::min(dStart, dLoopStart);
            } else {
                // fmod changes only a start at or behind the loop's end, so the jump comes at a
                // block's start: in a loop from 1 to 2, 2.0005 becomes 1.0005.
                dStart = dLoopStart + std::fmod(dStart - dLoopStart, dLength);
                dEnd = dStart + dSpan;
            }
        } else if (bReaches && dLength > dSpan && (dLimit - dStart) * m_dDirection >= 0) {
            dTurn = dLimit;
            bTurns = true;
        } else if (bReaches) { // the limit has moved, or the two limits are too close
            m_dDirection = -m_dDirection;
            dEnd = dStart + dSpan * m_dDirection;
        }
    }

    const double dStep = (dEnd - dStart) / kQuasarBlockPoints;
    // Places behind the turn are mirrored: with a turn at 2, 2.001 is read at 1.999.
    const auto isBehindTurn = [&](double d) { return bTurns && (d - dTurn) * m_dDirection > 0; };
    for (int k = 0; k < kQuasarBlockPoints; ++k) {
        const double d = dStart + k * dStep;
        float fLevel = curve.getCurveValueAt(float(isBehindTurn(d) ? 2 * dTurn - d : d), m_iHint);
        if (m_iGainSteps > 0) {
            fLevel *= float(m_dGain);
            if (k < kQuasarBlockPoints - 1) { // the last point is the next block's first
                m_dGain += m_dGainStep;
                --m_iGainSteps;
            }
        }
        pPoints[k] = std::clamp(fLevel, 0.0f, 1.0f); // the gain may be large, where the curve is near 0 at the release
    }
    m_dPosition = dEnd - dStep;
    if (isBehindTurn(m_dPosition)) { // goes back as far as it would have gone on, so that the loop stays in time
        m_dPosition = 2 * dTurn - m_dPosition;
        m_dDirection = -m_dDirection;
    }
}

void Mseg::release(float fSampleRate, const Envelope& curve, int iLoopMode, int iReleasePoint)
{
    m_bHeld = false;
    if (curve.empty() || (iLoopMode != kLoopNone && iLoopMode != kLoopSustain))
        return;
    iReleasePoint = std::clamp(iReleasePoint, 0, curve.getNumPoints() - 1);
    const float fPlace = curve.getX(iReleasePoint);
    if (m_dPosition >= fPlace)
        return;

    const float fFrom = curve.getCurveValueAt(float(m_dPosition), m_iHint);
    const float fTo = curve.getCurveValueAt(fPlace, m_iHint);
    // This is 0 at the last point, and then there is no glide.
    const float fSeconds = PlaceOf(curve, iReleasePoint + 1) - fPlace;
    m_dGain = 1;
    m_dGainStep = 0;
    m_iGainSteps = 0;
    if (fSeconds > 0 && fTo != 0) {
        m_iGainSteps = int(fSeconds * fSampleRate / 16);
        // From a level of 0.8 to a curve at 0.4, the gain starts at 2 and falls evenly to 1.
        m_dGain = std::max(double(fFrom) / fTo, 0.0);
        m_dGainStep = m_iGainSteps ? (1 - m_dGain) / m_iGainSteps : 0;
    }
    m_dPosition = fPlace;
}
}
