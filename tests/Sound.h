#pragma once
#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <vector>

// Sounds to feed, and what can be told of those that come out. NaN counts as infinite, so that no limit lets it pass.

using TSound = std::vector<std::vector<float>>; // channels

inline std::vector<float> Noise(size_t uFrames, float fLevel = 1.0f, uint32_t uSeed = 1)
{
    std::vector<float> v(uFrames);
    for (float& f : v)
        f = fLevel * (float((uSeed = uSeed * 1664525u + 1013904223u) >> 8) / 8388608.0f - 1.0f);
    return v;
}

inline std::vector<float> Sine(size_t uFrames, float fHz, float fLevel, float fFs = 48000.0f)
{
    std::vector<float> v(uFrames);
    for (size_t i = 0; i < uFrames; ++i)
        v[i] = fLevel * float(std::sin(2.0 * M_PI * fHz * double(i) / fFs));
    return v;
}

inline std::vector<float> Sum(std::vector<float> a, const std::vector<float>& b)
{
    std::transform(a.begin(), a.end(), b.begin(), a.begin(), [](float x, float y) { return x + y; });
    return a;
}

template <class T> void KeepLargest(T& largest, std::type_identity_t<T> value)
{
    largest = std::isnan(value) ? T(INFINITY) : std::max(largest, std::abs(value));
}

// The largest magnitude of value(i) for the frames from uFrom to before uTo
template <class F> float Largest(size_t uFrom, size_t uTo, F&& value)
{
    float fLargest = 0.0f;
    for (size_t i = uFrom; i < uTo; ++i)
        KeepLargest(fLargest, value(i));
    return fLargest;
}

inline float Peak(const std::vector<float>& v, size_t uFrom = 0, size_t uTo = size_t(-1))
{
    return Largest(uFrom, std::min(uTo, v.size()), [&](size_t i) { return v[i]; });
}

inline float Peak(const TSound& sound)
{
    return Largest(0, sound.size(), [&](size_t c) { return Peak(sound[c]); });
}

// From frame to frame: a click or a step
inline float LargestJump(const std::vector<float>& v, size_t uFrom = 1, size_t uTo = size_t(-1))
{
    return Largest(std::max(uFrom, size_t(1)), std::min(uTo, v.size()), [&](size_t i) { return v[i] - v[i - 1]; });
}

// The second difference, which finds smaller clicks in smooth sounds
inline float LargestBend(const std::vector<float>& v, size_t uFrom = 1, size_t uTo = size_t(-1))
{
    return Largest(std::max(uFrom, size_t(1)), std::min(uTo, v.size() - 1),
                   [&](size_t i) { return v[i + 1] - 2.0f * v[i] + v[i - 1]; });
}

inline float Difference(const std::vector<float>& a, const std::vector<float>& b)
{
    return a.size() == b.size() ? Largest(0, a.size(), [&](size_t i) { return a[i] - b[i]; }) : INFINITY;
}

inline float Difference(const TSound& a, const TSound& b)
{
    return a.size() == b.size() ? Largest(0, a.size(), [&](size_t c) { return Difference(a[c], b[c]); }) : INFINITY;
}

// What an impulse response does to a frequency, in cycles per frame
inline std::complex<double> ResponseAt(const std::vector<float>& vImpulse, double dFrequency)
{
    std::complex<double> sum;
    for (size_t i = 0; i < vImpulse.size(); ++i)
        sum += double(vImpulse[i]) * std::polar(1.0, -2.0 * M_PI * dFrequency * double(i));
    return sum;
}

// Strength and phase of one frequency (cycles per frame) in a sound, Hann window
inline std::complex<double> Partial(const float* p, long n, double dFrequency)
{
    // Both waves turn by the same angle in every frame
    const std::complex<double> step = std::polar(1.0, -2.0 * M_PI * dFrequency),
                               windowStep = std::polar(1.0, 2.0 * M_PI / double(n));
    std::complex<double> sum = 0.0, wave = 1.0, window = std::polar(1.0, M_PI / double(n));
    double dWeight = 0.0;
    for (long i = 0; i < n; ++i) {
        const double w = 0.5 - 0.5 * window.real();
        sum += w * double(p[i]) * wave;
        dWeight += w;
        wave *= step;
        window *= windowStep;
    }
    return 2.0 * sum / dWeight;
}
