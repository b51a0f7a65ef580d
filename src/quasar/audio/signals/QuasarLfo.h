#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {
class VXRandomnessSource;
}

namespace QuasarAudioLib2 {
class SynthWaveform;

// Five points a block, from 0 to 1, or from -0.5 to 0.5 when bipolar
class QuasarLfo
{
public:
    void trigger(float fPhase, float fDelaySeconds, LfoShapeMode eMode, VXRandomnessSource& random);

    // The phase of a cycle of dCycle beats at a place in the song, 0 to 1. setPhase moves the LFO there
    // or, for kLfoRandomGlide, starts a new glide if the song has begun a new cycle
    static float computePhaseFromPpq(double dPosition, double dCycle);
    void setPhase(float fSongPhase, LfoShapeMode eMode);

    // Renders the next block. fAttack: seconds from the end of the delay to the full swing. Without a waveform,
    // kLfoTable rests
    void advance(float fSampleRate, LfoShapeMode eMode, bool bBipolar, float fAttack, float fRateHz,
                 const SynthWaveform* pWaveform, float* pPoints, VXRandomnessSource& random);

private:
    void StartSegment(float fFrom, VXRandomnessSource& random);

    double m_dPhase = 0.0; // 0 to 1
    float m_fTime = 0.0f;  // seconds since the trigger
    float m_fDelay = 0.0f; // seconds
    float m_fSongPhase = 0.0f;
    float m_fRandomStart = 0.0f, m_fRandomSlope = 0.0f; // of the line that a random shape follows, over the whole cycle
    bool m_bSongWrapped = false; // the song has begun a new cycle, and a random glide has to follow
};
}
