#pragma once
#include "dsp/FastMath.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The curves of the waveshaper. MapGain and MapShape turn the engine's settings into the curve's own, which glide; Set
// takes them, and the call operator shapes a sample. The curves are measured for their loudness at a level that can be
// set, the sines at a fixed one.

inline float ClipToOne(float f) { return std::min(std::max(f, -1.0f), 1.0f); }
// Not copysign, because shoulders may have crossed 0
inline float WithSign(float f, float fSign) { return fSign < 0.0f ? -f : f; }

// sin(u), nearly, and exactly 1 at its top
inline float WaveShaperSine(float u)
{
    float p = u * 0.31830988f - 0.5f;
    p -= 2.0f * std::floor((p + 1.0f) * 0.5f);
    const float a = 0.5f - std::abs(p), a2 = a * a;
    return a * (3.1415927f + a2 * (-5.1327419f + a2 * 2.2654839f));
}

struct TWaveShaperCurve
{
    static constexpr bool kUsesReferenceLevel = true, kTurnsBack = false; // kTurnsBack: more input can give less output
    static float MapGain(float g) { return g; }
    static float MapShape(float s) { return s; }
    void Set(float fGain, float fShape)
    {
        g = fGain;
        s = fShape;
    }
    float g = 1.0f, s = 0.0f;
};

// tanh, from the first terms of its exponential
struct CWaveShaperCore : TWaveShaperCurve
{
    static float MapShape(float s) { return 0.75f * s; }
    float operator()(float x) const
    {
        const float u = x * g + s, z = 2.0f * std::abs(u);
        // exp(z) - 1, summed up without the 1, beside which rounding would leave little of quiet sounds
        const float e = z * (1.0f + z * (0.5f + z * (0.1666667f + z * (0.041666672f + z * 0.0083f))));
        return std::copysign(e / (e + 2.0f), u);
    }
};
struct CWSCoreSine : TWaveShaperCurve
{
    static constexpr bool kUsesReferenceLevel = false, kTurnsBack = true;
    static float MapGain(float g) { return float(3.14159265358979 * double(g)); }
    static float MapShape(float s) { return float(0.4 * M_PI) * s; }
    float operator()(float x) const { return WaveShaperSine(x * g + s); }
};
struct CWSCoreLinCube : TWaveShaperCurve
{
    static constexpr bool kTurnsBack = true;
    static float MapGain(float g) { return 2.0f * g; }
    static float MapShape(float s) { return 0.5f * s; }
    float operator()(float x) const
    {
        const float u = x * g, c = ClipToOne(u);
        return s * u + (1.0f - s) * c * (1.5f - 0.5f * c * c);
    }
};
struct CWSCoreTube : TWaveShaperCurve
{
    static float MapShape(float s) { return 0.25f * s; }
    float operator()(float x) const
    {
        const float u = std::min(std::max(x * g + s, -1.7548f), 0.32001799f);
        const float v = u + 1.03084f, v2 = v * v, v4 = v2 * v2;
        return u > -0.08862f ? u * (3.9375f - 6.152f * u) : 0.75f * (0.33333299f * v + v4 * v4 * v4) - 1.0f;
    }
};
struct CWSCoreSine2 : TWaveShaperCurve
{
    static constexpr bool kUsesReferenceLevel = false, kTurnsBack = true;
    static float MapGain(float g) { return CWSCoreSine::MapGain(g); }
    float operator()(float x) const { return WaveShaperSine(x * g) + s * WaveShaperSine(2.0f * x * g); }
};
struct CWSCoreSquared : TWaveShaperCurve
{
    static float MapShape(float s) { return 0.5f * s; }
    float operator()(float x) const
    {
        const float b = 1.0f + s, v = std::max(x * g + b, 0.0f);
        return std::min(v * v - b * b, 1.0f);
    }
};
struct CWSCoreDiode : TWaveShaperCurve
{
    static float MapGain(float g) { return 0.5f * g; }
    void Set(float fGain, float fShape)
    {
        if (fShape != s || m_fUp == 0.0f) {
            const float r = std::sqrt(std::abs(fShape)),
                        m = std::copysign(1.05f * (1.0f - 1.0f / (1.0f + 20.0f * r * r * r)), fShape);
            m_fUp = 10.0f * (1.01f + m);
            m_fDown = 10.0f * (1.01f - m);
        }
        TWaveShaperCurve::Set(fGain, fShape);
        m_fInvGain = 1.0f / fGain;
    }
    float operator()(float x) const
    {
        const float u = x * g;
        return u / (m_fInvGain + (u > 0.0f ? m_fUp * u : -m_fDown * u));
    }
    float m_fUp = 0.0f, m_fDown = 0.0f, m_fInvGain = 1.0f;
};
// Polynomials that reach 1 with a slope of 0: integrals of (1 - x^2)^2, (1 - x^4)^2 and (1 - x^6)^2
template <int N> struct TSuperSoft : TWaveShaperCurve
{
    static float MapGain(float g) { return 2.0f * g; }
    static float MapShape(float s) { return 0.5f * s; }
    float operator()(float x) const
    {
        const float c = ClipToOne(x * g + s), c2 = c * c, c4 = c2 * c2;
        if constexpr (N == 5)
            return 1.8750001f * c * (1.0f - 0.6666667f * c2 + 0.2f * c4);
        else if constexpr (N == 9)
            return 1.4062501f * c * (1.0f - 0.4f * c4 + 0.11111111f * c4 * c4);
        else
            return 1.263889f * c * (1.0f - 0.2857143f * c4 * c2 + 0.07692308f * c4 * c4 * c4);
    }
};
using CWSCore5thSuperSoft = TSuperSoft<5>;
using CWSCore9thSuperSoft = TSuperSoft<9>;
using CWSCore13thSuperSoft = TSuperSoft<13>;

// A straight middle with shoulders: a parabola (ZestTube), or straight and flatter (ZestMech)
struct CWSCoreZestTube : TWaveShaperCurve
{
    static constexpr bool kTurnsBack = true;
    void Set(float fGain, float fShape)
    {
        m_fDrive = fShape > 0.0f ? 1.0f + 4.0f * fShape : 1.0f;
        m_fSlope = 1.0f / (m_fDrive - 0.6f);
        g = fGain * m_fDrive;
    }
    float operator()(float x) const
    {
        const float u = x * g, a = std::abs(u), t = (1.0f - (a - 0.6f) * m_fSlope) * 0.70710701f;
        return a > 0.6f ? WithSign(0.6f + 0.79999995f * (0.5f - t * t), u) : u;
    }
    float m_fDrive = 1.0f, m_fSlope = 2.5f;
};
struct CWSCoreZestMech : TWaveShaperCurve
{
    void Set(float fGain, float fShape)
    {
        const float fDrive = fShape > 0.0f ? 1.0f + 10.0f * fShape : 1.0f;
        m_fSlope = 0.25f / (fDrive - 0.75f);
        g = fGain * fDrive;
    }
    float operator()(float x) const
    {
        const float u = x * g, a = std::abs(u);
        return a > 0.75f ? WithSign(0.75f + (a - 0.75f) * m_fSlope, u) : u;
    }
    float m_fSlope = 1.0f;
};
// Steps: as many as a whole number of bits gives, or any number
template <bool kWholeBits> struct TWaveShaperBits : TWaveShaperCurve
{
    void Set(float fGain, float fShape)
    {
        if (fShape != s || m_fSteps == 0.0f) {
            const float a = std::abs(fShape), fBits = a > 0.999f ? 0.0f : 16.0f * (1.0f - a);
            m_fSteps = std::exp2(kWholeBits ? std::floor(fBits) : fBits);
        }
        TWaveShaperCurve::Set(fGain, fShape);
    }
    float operator()(float x) const
    {
        const float v = x * g * m_fSteps + 0.5f;
        return (s >= 0.0f ? std::floor(v) : std::trunc(v)) / m_fSteps;
    }
    float m_fSteps = 0.0f;
};
using CWSCoreZestBit = TWaveShaperBits<true>;
using CWSCoreZestBit2 = TWaveShaperBits<false>;

struct CWSCoreLinear : TWaveShaperCurve
{
    float operator()(float x) const { return x; }
};
struct CWSCoreOverdrive : TWaveShaperCurve
{
    float operator()(float x) const
    {
        const float c = ClipToOne(x * g + s);
        return c * (1.5f - 0.5f * c * c);
    }
};
// Between -1 and 1 along an exponential knee; the shape is its sharpness
struct CWSLogExpKnee : TWaveShaperCurve
{
    static float MapShape(float s) { return std::min(std::pow(10.0f, s + 0.5f), 35.0f); }
    void Set(float fGain, float fShape)
    {
        const float k = std::max(fShape, 0.1f);
        if (k != s)
            m_fOffset = std::log(std::exp(2.0f * k) - 1.0f) / k - 1.0f;
        TWaveShaperCurve::Set(fGain, k);
    }
    float operator()(float x) const
    {
        const float u = std::min(x * g, 1.0f); // log(exp(s (u + offset)) + 1) / s - 1
        return 0.69314718f / s * ExactLog2(ExactExp2(1.4426950f * s * (u + m_fOffset)) + 1.0f) - 1.0f;
    }
    float m_fOffset = 0.0f;
};
// The measured curve of RoomSimulatorNonLinear.cpp
struct CWSQuantec : TWaveShaperCurve
{
    float operator()(float x) const
    {
        const float u = std::min(std::max(x * 0.80447865f * g, -0.80447865f), 0.80341017f);
        float p = 5.3427453f;
        for (float f : { 0.022573795f, -9.5139084f, -0.044622164f, 6.5600562f, 0.029369557f, -2.7978354f,
                         -0.0081283003f, 0.60506129f, 0.0023203194f, 0.59054589f, -0.00048207317f })
            p = p * u + f;
        return 2.358552f * p + 0.0011369946f;
    }
};
}
