/*
 * Builds magnitude curves over frequency for nine pairs of amplifier and cabinet. A curve is a
 * smooth base line through four anchors, multiplied by a bell-shaped peak or dip. The tables are
 * static, so the spans handed out stay valid after the call.
 */
#include "effects/amps/bass/PowerToCabinet.h"
#include "dsp/Units.h"
#include <array>
#include <cmath>

inline namespace vxdsp {

// The last point, k = 339, lies at 20 * 10^3.38, about 48 kHz.
static constexpr int kPoints = 340; // 0 Hz, then 100 a decade from 20 Hz on

namespace {
// Levels at four frequencies, and the peak or dip between them: a resonance of the loudspeaker against the output
// transformer
struct TCurve
{
    float m_aAnchors[4]; // at 20, 200, 2000 and 20000 Hz
    float m_fFreq, m_fExtreme;
};
} // namespace
static constexpr TCurve kCurves[3][3] = {
    { { { 1.401f, 0.862f, 1.082f, 0.652f }, 62, 2.361f }, { { 0.896f, 0.809f, 1.157f, 0.708f }, 48, 2.488f },
      { { 1.389f, 0.633f, 1.091f, 0.822f }, 55, 1.842f } },
    { { { 0.732f, 0.779f, 0.940f, 2.531f }, 75, 0.509f }, { { 0.846f, 0.794f, 1.027f, 1.164f }, 70, 0.439f },
      { { 0.970f, 0.857f, 1.037f, 0.947f }, 60, 0.251f } },
    { { { 0.434f, 0.821f, 1.016f, 2.404f }, 45, 0.192f }, { { 1.042f, 0.859f, 1.084f, 0.625f }, 58, 2.389f },
      { { 0.831f, 0.784f, 1.063f, 1.485f }, 52, 0.463f } },
};

namespace {
struct TCurves
{
    std::array<float, kPoints> m_aFreqs;
    std::array<float, kPoints> m_aaaMagnitudes[3][3];
};
} // namespace

// Interpolates smoothly from one value to the next, without an overshoot
static float Between(const float (&anchors)[4], float fDecade)
{
    // Keeps i + 1 inside the anchors; above 20 kHz, t stops at 1 and the last anchor holds.
    const int i = std::min(int(fDecade), 2);
    const float t = std::min(fDecade - float(i), 1.0f);
    return anchors[i] + t * t * (3.0f - 2.0f * t) * (anchors[i + 1] - anchors[i]);
}

static TCurves MakeCurves()
{
    TCurves curves;
    // The lower limit avoids the logarithm of 0, so 0 Hz gets the value of 20 Hz.
    const auto Decade = [](float f) { return std::log10(std::max(f, 20.0f) / 20.0f); };
    for (int k = 0; k < kPoints; ++k)
        curves.m_aFreqs[k] = k == 0 ? 0.0f : 20.0f * std::pow(10.0f, 0.01f * float(k - 1));
    for (int a = 0; a < 3; ++a)
        for (int c = 0; c < 3; ++c) {
            const TCurve& curve = kCurves[a][c];
            // Dividing by the base line makes the product hit m_fExtreme at the centre: for the
            // first curve the base line at 62 Hz is about 1.14, so fHeight is about 2.07.
            const float fCentre = Decade(curve.m_fFreq),
                        fHeight = curve.m_fExtreme / Between(curve.m_aAnchors, fCentre);
            for (int k = 0; k < kPoints; ++k) {
                const float fDecade = Decade(curves.m_aFreqs[k]), d = (fDecade - fCentre) / 0.12f;
                // Far from the centre the exponent nears 0 and the factor 1; a height below 1
                // gives a dip.
                curves.m_aaaMagnitudes[a][c][k] =
                    Between(curve.m_aAnchors, fDecade) * std::pow(fHeight, std::exp(-0.5f * d * d));
            }
        }
    return curves;
}

TPowerToCabinet PowerToCabinet(long lAmp, long lCabinet)
{
    // Neither index is checked: both must be 0 to 2.
    static const TCurves s_Curves = MakeCurves();
    return { s_Curves.m_aFreqs, s_Curves.m_aaaMagnitudes[lAmp][lCabinet] };
}
}
