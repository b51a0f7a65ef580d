#pragma once

namespace QuasarAudioLib2 {

// A shelf of first order: gain * (1 + zero / z) / (1 - pole / z). For one filter or several side by side
template <class V> struct Shelf
{
    V m_Gain, m_Pole, m_Zero;

    // gain: below or above the corner. steepness: decides about the gain at the corner itself; the root of the gain
    // leads to half the decibels there. fTan: tan(pi * corner / sample rate)
    static Shelf Low(V gain, V steepness, float fTan) { return Make(gain, steepness / fTan, -1.0f); }
    static Shelf High(V gain, V steepness, float fTan) { return Make(gain, steepness * fTan, 1.0f); }

private:
    static Shelf Make(V gain, V x, float fSign)
    {
        x = x > 1e-5f ? x : V{} + 1e-5f; // else the pole might end on the unit circle
        x = x < 1e5f ? x : V{} + 1e5f;
        return { (x + gain) / (x + 1.0f), fSign * (1.0f - x) / (1.0f + x), fSign * (x - gain) / (x + gain) };
    }
};

} // namespace QuasarAudioLib2
