#pragma once
#include "quasar/audio/sources/analog/ValuePair.h"

namespace QuasarAudioLib2 {

// How the place moves at which a cloud plays. It goes by itself, or is led by a handle: that moves by steps, and hosts
// with long blocks move it rarely
class PlaceMotion
{
public:
    // Goes on by a block. Its ends and the loop are seconds of the sample
    void Step(ValuePair block, ValuePair loop, bool bLed, double dRate, float fSampleRate);

    double Speed() const { return m_dSpeed; } // frames of the sample for each of output
    // It rests where a handle is, or hardly moves: it may never come to what lies ahead
    bool Stands() const { return m_bStands; }
    // It has left for another place, and nothing between is played. A fast LFO leaps again at once: it plays all of it
    bool Leaps() const { return m_dLeapt > 0.0 && m_dLeapt < kClick && m_dCalm >= kClick; }
    double Before() const { return m_dBefore; } // seconds: where it was

private:
    static constexpr double kClick = 0.02; // seconds: no handle glides longer when it is moved once

    bool m_bFirstBlock = true;
    double m_dSpeed = 0.0;
    double m_dDrift = 0.0;  // the same over a longer time
    double m_dRested = 0.0; // seconds since a handle last moved it, or for which it has crept
    double m_dMoved = 0.0;  // seconds for which it has moved since it rested or leapt
    double m_dLeapt = 0.0;  // seconds since it began to leap; 0: it doesn't
    double m_dBefore = 0.0; // where it was then
    double m_dCalm = 0.0;   // seconds between the last leap and this one, or now
    bool m_bStands = false;
};
}
