#pragma once
#include "quasar/audio/sources/analog/ValuePair.h"

namespace QuasarAudioLib2 {

// How a handle moves the place at which a cloud plays: by steps, and hosts with long blocks move it rarely
class PlaceMotion
{
public:
    // Goes on by a block. Seconds: of the sample, and of output
    void Step(ValuePair place, bool bLed, double dBlock);

    bool Rests() const { return m_bLed && m_dSinceMoved > kSoon; } // or creeps
    bool Leaps() const { return m_bFast && m_dFast < kClick; }     // as by a click: nothing between is played
    bool Sweeps() const { return m_bFast && !Leaps(); }            // as by a fast LFO: all that it passes is
    bool Arrives() const { return m_bArrives; }                    // behind a leap
    float Before() const { return m_fBefore; }                     // where it was when it leapt

private:
    static constexpr double kSoon = 0.1;   // seconds
    static constexpr double kClick = 0.02; // no handle glides longer when it is moved once

    bool m_bLed = false, m_bFast = false, m_bArrives = false;
    float m_fBefore = 0.0f;
    double m_dSinceMoved = 1.0; // seconds since a handle moved it
    double m_dFast = 0.0;       // seconds for which it has been fast, less those since
};
}
