#pragma once
#include "quasar/audio/sources/analog/ValuePair.h"

namespace QuasarAudioLib2 {

// Finds out how a handle moves the place at which a cloud plays. Handles move in steps, and rarely in hosts with long
// blocks
class PlaceMotion
{
public:
    // Called once a block. place: seconds in the sample; dBlock: seconds of output
    void Step(ValuePair place, bool bLed, double dBlock);

    bool Rests() const { return m_bLed && m_dSinceMoved > kSoon; } // or only creeps
    bool Leaps() const { return m_bFast && m_dFast < kClick; }     // jumps, as by a click: skips the sound between
    bool Sweeps() const { return m_bFast && !Leaps(); }            // moves fast, as by an LFO: plays the sound between
    bool Arrives() const { return m_bArrives; }                    // has just leapt
    float Before() const { return m_fBefore; }                     // the place before the leap

private:
    static constexpr double kSoon = 0.1;   // seconds
    static constexpr double kClick = 0.02; // seconds; a handle that is moved once glides for less

    bool m_bLed = false, m_bFast = false, m_bArrives = false;
    float m_fBefore = 0.0f;
    double m_dSinceMoved = 1.0; // seconds since a handle moved it
    double m_dFast = 0.0;       // seconds of fast motion, less the slow ones since
};
}
