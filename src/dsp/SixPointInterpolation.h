#pragma once

inline namespace vxdsp {

// Interpolates between x[2] and x[3] of six samples, at f from 0 to 1, and passes through both. For delays whose read
// position moves: the sound keeps its treble and nothing is added to it. At 48 kHz the error stays below -64 dB up to 4
// kHz, -50 dB up to 10 kHz and -37 dB up to 12 kHz; interpolation between four samples has -55, -24 and -19 dB there. T
// is a float or lanes of them.
//
// Each weight is a polynomial of the distance from the middle, t; the weights of the right three samples mirror those
// of the left. The polynomials have the least error up to 12 kHz, low frequencies counting most, among all that
// reproduce constants and the samples themselves exactly.
template <class T> T SixPoints(const T* x, T f)
{
    const T t = f - 0.5f, t2 = t * t;
    const T s0 = x[0] + x[5], s1 = x[1] + x[4], s2 = x[2] + x[3];
    const T d0 = x[0] - x[5], d1 = x[1] - x[4], d2 = x[2] - x[3];
    const T even0 = 0.0196328343f * s0 - 0.118249965f * s1 + 0.598617131f * s2;
    const T even2 = -0.0887574619f * s0 + 0.501653101f * s1 - 0.412895639f * s2;
    const T even4 = 0.0409044984f * s0 - 0.114612963f * s1 + 0.0737084651f * s2;
    const T odd1 = -0.00733273859f * d0 + 0.0761421213f * d1 - 1.19207402f * d2;
    const T odd3 = 0.0293309543f * d0 - 0.304568485f * d1 + 0.768296097f * d2;
    return even0 + t2 * (even2 + t2 * even4) + t * (odd1 + t2 * odd3);
}
}
