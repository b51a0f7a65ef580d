#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

inline namespace vxdsp {

// What the recipes for responses, noises and curves are made of. Everything gives the same numbers on every machine.
namespace datagen {
using TSignal = std::vector<double>;
using TShape = std::function<double(double)>; // a level in dB over the frequency in Hz

// A complex spectrum or signal of a power of two
struct TSpectrum
{
    explicit TSpectrum(size_t n) : re(n), im(n) {}
    TSignal re, im;
};
void Transform(TSpectrum& s, bool bInverse); // the inverse divides by the length

class CRandom
{
public:
    explicit CRandom(uint64_t uSeed) : m_u(uSeed * 0x9e3779b97f4a7c15u + 1) {}
    double Unit(); // 0 to 1
    double Between(double a, double b) { return a + (b - a) * Unit(); }
    double Normal(); // variance 1
private:
    uint64_t m_u;
};

// Levels in dB. Orders count poles; shelves have a slope of the second order.
double Bell(double f, double f0, double dGain, double dQ);
double HighPass(double f, double fc, int iOrder);
double LowPass(double f, double fc, int iOrder);
double HighShelf(double f, double fc, double dGain);
double LowShelf(double f, double fc, double dGain);

double DecayGain(double dSeconds, double dT60); // 60 dB down after T60

constexpr size_t kShapeSize = 8192; // frames that responses are computed with
// The causal response of that shape with the least delay, faded out over its last quarter
TSignal MinimumPhase(const TShape& shape, double dRate, size_t uFrames);
// White noise through that shape, which falls by 60 dB within T60 (0: goes on, and joins its own beginning)
TSignal Noise(const TShape& shape, double dT60, double dRate, size_t uFrames, uint64_t uSeed);

struct TMode
{
    double f, a, dT60;
};
TSignal Modes(const std::vector<TMode>& vModes, double dRate, size_t uFrames);

// A control curve with one flat step for each entry of a menu that it may reach: entry and last entry of the menu
std::vector<std::pair<double, double>> Stairs(const std::vector<int>& vEntries, int iLast);

// Through points (frequency, level) on a logarithmic frequency axis, held beyond them
TShape Curve(std::vector<std::pair<double, double>> vPoints);

double Peak(const TSignal& v);
double Energy(const TSignal& v);
void Scale(TSignal& v, double f);
void Fade(TSignal& v, size_t uLast); // a raised cosine over the last frames
}
}
