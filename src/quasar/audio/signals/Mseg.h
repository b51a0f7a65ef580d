#pragma once
#include "quasar/Types.h"

namespace QuasarAudioLib2 {
class Envelope;

// Runs along a curve: five points a block, from 0 to 1. The curve's places are seconds, at 120 beats a minute when
// synced. Loop points are numbers of the curve's points.
class Mseg
{
public:
    void trigger() { *this = {}; }

    // Renders the next block. iLoopMode: kLoopNone to kLoopForwardBack
    void advance(float fSampleRate, float fTempo, const Envelope& curve, bool bSynced, int iLoopMode, int iLoopStart,
                 int iLoopEnd, float* pPoints);
    // With a sustaining loop or none: jumps ahead to iReleasePoint. Unless the curve is at 0 there, it glides from the
    // current level to the curve until the next point
    void release(float fSampleRate, const Envelope& curve, int iLoopMode, int iReleasePoint);

    float getPosition() const { return float(m_dPosition); }

private:
    double m_dPosition = 0.0, m_dDirection = 1.0;
    double m_dGain = 1.0, m_dGainStep = 0.0; // of the glide after a release
    int m_iGainSteps = 0;                    // steps left of that glide, one for each point
    int m_iHint = 0;                         // for searches on the curve
    bool m_bHeld = true;
};
}
