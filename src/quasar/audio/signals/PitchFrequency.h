#pragma once

inline namespace vxdsp {

// Frequency of a pitch from tables, without a power: 440 Hz at pitch 69. Pitches are limited to 0 to 199.
// For callers outside the library.
class QuasarFastMidiPitchFreqConverter
{
public:
    static float getFreq(float fPitch)
    {
        const float fInside = fPitch > 0 ? (fPitch < 199 ? fPitch : 199) : 0; // NaN: 0
        const int iNote = int(fInside);
        const float fCents = (fInside - float(iNote)) * 100;
        const int i = int(fCents);
        const float f = fCents - float(i);
        return ((1 - f) * s_Tables.m_aCents[i] + f * s_Tables.m_aCents[i + 1]) * s_Tables.m_aNotes[iNote];
    }

private:
    struct Tables
    {
        Tables();
        float m_aNotes[200]; // Hz
        float m_aCents[102]; // ratios; the last one is only there to be read with a weight of 0
    };
    static const Tables s_Tables;
};
}
