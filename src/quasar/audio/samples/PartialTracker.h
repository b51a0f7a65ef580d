#pragma once
#include "quasar/audio/samples/ZoneData.h"

inline namespace vxdsp {
struct QuasarJob;
}

namespace QuasarAudioLib2 {

// Follows the harmonics of a sound whose pitch is known, for the additive source: level, deviation and pan of each over
// the time
class PartialTracker
{
public:
    struct TSettings
    {
        float m_fFundamental = 440.0f;    // Hz
        bool m_bSingleResolution = false; // five analyses otherwise: longer ones for lower harmonics
        float m_fSizeSelector = 440.0f;   // Hz; below 160 a single resolution is a longer one
        bool m_bTonesOnly = false;        // noise is left to the spectral source
    };
    // The sound is at 44100 Hz; right may be null. Pitch: semitones from the fundamental over the time. The envelopes
    // are empty and have three values. False: cancelled; they are as far as they came.
    static bool analyse(int iSamples, float const* pLeft, float const* pRight, ZoneAdditiveData& data,
                        TSettings const& settings, Envelope const& pitch, QuasarJob const& job);
};
}
