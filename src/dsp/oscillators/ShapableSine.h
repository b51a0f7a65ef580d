#pragma once
#include <algorithm>

inline namespace vxdsp {

// A sine bent out of shape, over a phase from -1 to 1 with the trough at the asymmetry and the peak at both ends
struct TSineShape
{
    // Phase of the trough, slopes on both sides of it, gain before clipping, coefficients of the polynomial
    enum { kAsymmetry, kRising, kFalling, kSaturation, kC1, kC3, kC5, kNumValues };

    // fStep: phase per frame. Asymmetry and saturation shrink as it grows, and are off from 0.25 on, since their
    // harmonics would alias. A step of 0 leaves them unchanged.
    TSineShape(float fStep, float fAsymmetry, float fSaturation, float fWarp)
    {
        const bool bTooFast = fStep > 0.25f;
        const float a =
            std::clamp((bTooFast ? 0.0f : 1.0f - fStep - 12.0f * fStep * fStep) * fAsymmetry, -0.9999f, 0.9999f);
        const float s =
            std::max((bTooFast ? 0.0f : 1.0f - 3.0f * fStep - 4.0f * fStep * fStep) * fSaturation, 0.0f) + 1.0f;
        const float v = (2.0f * fWarp + 1.0f) * 1.5707964f;
        m_a[kAsymmetry] = a;
        m_a[kRising] = 1.0f / (1.0f - a);
        m_a[kFalling] = -1.0f / (1.0f + a);
        m_a[kSaturation] = s * s * s * s;
        m_a[kC1] = 2.0f * v;
        m_a[kC3] = (2.5f - 2.0f * v) * 8.0f;
        m_a[kC5] = (v - 1.5f) * 32.0f;
    }

    float m_a[kNumValues];
};

// The polynomial's argument, -0.5 in the trough to 0.5 at the peak
template <class V> inline V SineShapeLine(V fPhase, const V* pShape)
{
    const V fAway = fPhase - pShape[TSineShape::kAsymmetry];
    const V fRising = fAway * pShape[TSineShape::kRising], fFalling = fAway * pShape[TSineShape::kFalling];
    return (fRising > fFalling ? fRising : fFalling) - 0.5f;
}

template <class V> inline V SineShapeClip(V f)
{
    const V fTop = V{} + 0.5f;
    f = f < 0.5f ? f : fTop;
    return f > -0.5f ? f : -fTop;
}

template <class V> inline V SineShapeWave(V y, const V* pShape)
{
    const V y2 = y * y;
    return y * (pShape[TSineShape::kC1] + y2 * (pShape[TSineShape::kC3] + y2 * pShape[TSineShape::kC5]));
}

template <class V> inline V ShapedSine(V fPhase, const V* pShape)
{
    return SineShapeWave(SineShapeClip(pShape[TSineShape::kSaturation] * SineShapeLine(fPhase, pShape)), pShape);
}
}
