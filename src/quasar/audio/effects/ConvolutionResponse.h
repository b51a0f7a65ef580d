#pragma once
#include "quasar/audio/signals/Envelope.h"
#include <vector>

namespace QuasarAudioLib2 {

struct StereoSound
{
    std::vector<float> m_avChannels[2]; // of the same length
    float m_fSampleRate = 44100.0f;
    int Length() const { return int(m_avChannels[0].size()); }
};

// How a response is made from a sound
struct ResponseShape
{
    float m_fStart = 0.0f, m_fEnd = 1.0f; // the part of the sound that is used
    float m_fStretch = 0.5f;              // 0.5: original length, 1: five times as long
    bool m_bReverse = false, m_bEnvelope = false;
    bool operator==(const ResponseShape&) const = default;
};

// The response at fSampleRate, with limited energy. Empty if nothing is left of the sound
StereoSound MakeConvolutionResponse(const StereoSound& source, const ResponseShape& shape, const Envelope& envelope,
                                    float fSampleRate);

} // namespace QuasarAudioLib2
