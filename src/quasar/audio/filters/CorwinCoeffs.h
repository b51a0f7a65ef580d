#pragma once
#include <array>
#include <cstdint>

namespace QuasarAudioLib2 {

// Designs for effects that run their recursions themselves, outside the library. Frequencies are in cycles per sample.

// y = c[0] * (x + c[1] x1 + c[2] x2) + c[3] y1 + c[4] y2
class FFXCorwinBiquadCoeffs
{
public:
    enum EType { kLowPass, kHighPass, kBandPass, kNotch, kAllPass }; // anything else leaves the signal alone

    void cook(int type, float f, float q);
    void cookFast(int type, float cosW, float sinW, float invQ); // from the angle per sample
    void cookPeaking(float f, float bandwidthOctaves, float gain);
    // Gains, all linear: of the rest, at the band's edge, at the centre
    void cookPeaking(float gRest, float fBand, float gBand, float fCentre, float g);
    // The plateau's gain is a squared; direction 1 is a low shelf, -1 high
    void cookShelf(float f, float a, float direction);

    static int param2type(float p);
    static float type2param(int type) { return (float(type) + 0.5f) / 4.0f; }
    static const char* type2name(int type);

    std::array<float, 5> m_c{};
};

// H(z) = c[0] (1 + c[2] / z) / (1 - c[1] / z)
class FFXCorwinOnePoleOneZeroCoeffs
{
public:
    void cookUnity() { m_c = { 1.0f, 0.0f, 0.0f }; }
    void cookShelf(double gDC, double f, double gF, double gNyquist); // gains at 0, at f and at half the sample rate
    void cookLowshelf(float f, float g);
    void cookHighshelf(float f, float g);
    void cookVariableSlope(double f, double slope);
    // For a feedback path that takes t seconds: rates are 1 / the time in which the signal falls by 60 dB
    void cookReverbShelf(double rLow, double f, double rMid, double rHigh, double t);

    std::array<float, 3> m_c{ 1.0f, 0.0f, 0.0f };
};

// Glides from one design to another. It steps through the bit patterns of positive floats, which is nearly a geometric
// glide and can't lead to an unstable filter.
template <class TCoeffs, unsigned N> class TCorwinSmoother
{
public:
    void interpolateTo(const TCoeffs& coeffs, int steps); // leaves the current values as they are
    void step();                                          // call m_steps times
    TCoeffs coeffs() const;                               // the design that the current values stand for

    std::array<int32_t, N> m_current = Ones(), m_increments{};
    int m_steps = 0;

private:
    static constexpr std::array<int32_t, N> Ones()
    {
        std::array<int32_t, N> a{};
        for (int32_t& l : a)
            l = 0x3f800000;
        return a;
    }
};
using FFXCorwinBiquadCoeffsSmoother = TCorwinSmoother<FFXCorwinBiquadCoeffs, 5>;
using FFXCorwinOnePoleOneZeroCoeffsSmoother = TCorwinSmoother<FFXCorwinOnePoleOneZeroCoeffs, 3>;
extern template class TCorwinSmoother<FFXCorwinBiquadCoeffs, 5>;
extern template class TCorwinSmoother<FFXCorwinOnePoleOneZeroCoeffs, 3>;

} // namespace QuasarAudioLib2
