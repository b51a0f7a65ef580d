/*
 * Turns a recorded sound into an impulse response: it stretches the sound, cuts out a part,
 * resamples it, optionally reverses it and shapes it with a curve, then limits its energy.
 * Stretching and conversion of the rate are a single interpolation step, so the pitch changes with
 * the length.
 */
#include "quasar/audio/effects/ConvolutionResponse.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static double StretchFactor(double x)
{
    // Both branches meet at factor 1 for x = 0.5. Above that the fourth power dominates: 0.75
    // gives about 1.8, and 1 gives 5. At 0 nothing is left of the sound.
    if (x <= 0.5)
        return 2.0 * x;
    const double u = 2.0 * x - 1.0;
    return 1.0 + 4.0 * (0.314 * u + 0.686 * u * u * u * u);
}

// Catmull-Rom interpolation; around the sound there is silence
static float Between(const std::vector<float>& v, double dPosition)
{
    const long i = long(std::floor(dPosition));
    const float t = float(dPosition - double(i));
    const auto at = [&](long k) { return k >= 0 && k < long(v.size()) ? v[size_t(k)] : 0.0f; };
    const float y0 = at(i - 1), y1 = at(i), y2 = at(i + 1), y3 = at(i + 2);
    const float c1 = 0.5f * (y2 - y0), c2 = y0 - 2.5f * y1 + 2.0f * y2 - 0.5f * y3,
                c3 = 0.5f * (3.0f * (y1 - y2) - y0 + y3);
    return ((c3 * t + c2) * t + c1) * t + y1;
}

StereoSound MakeConvolutionResponse(const StereoSound& source, const ResponseShape& shape, const Envelope& envelope,
                                    float fSampleRate)
{
    StereoSound response;
    response.m_fSampleRate = fSampleRate;
    const double dFrames = std::floor(source.Length() * StretchFactor(double(shape.m_fStretch)) + 0.5);
    const double dWhole = std::floor(dFrames * double(fSampleRate) / double(source.m_fSampleRate) + 0.5);
    // An end before the start counts as an empty part, which leads to the early return below.
    const double dPart = double(std::max(shape.m_fEnd - shape.m_fStart, 0.0f));
    const auto uLength = size_t(dPart * dWhole + 0.5);
    if (!uLength)
        return response;

    // With m_bReverse, start and end are positions in the reversed sound
    const double dFirst = std::floor(double(shape.m_bReverse ? 1.0f - shape.m_fEnd : shape.m_fStart) * dWhole + 0.5);
    // Source frames per frame of the response. It can't divide by zero, since dWhole = 0 would
    // have made uLength 0. For 44100 frames at 44100 Hz, unstretched and wanted at 88200 Hz,
    // dWhole is 88200 and the step 0.5.
    const double dStep = source.Length() / dWhole;
    for (int c = 0; c < 2; ++c) {
        std::vector<float>& v = response.m_avChannels[c];
        v.resize(uLength);
        for (size_t k = 0; k < uLength; ++k)
            v[k] = Between(source.m_avChannels[c], (dFirst + double(k)) * dStep);
        // With start 0.1 and end 0.4, the frames from 0.6 to 0.9 of the source were read;
        // reversed, they begin at 0.9, which is position 0.1 of the reversed sound.
        if (shape.m_bReverse)
            std::reverse(v.begin(), v.end());
        if (shape.m_bEnvelope && !envelope.empty()) {
            int iHint = 0;
            float fSlope;
            for (size_t k = 0; k < uLength; ++k)
                v[k] *= envelope.getValueAt(float((dFirst + double(k)) / dWhole), iHint, fSlope);
        }
        // Equally loud at any sample rate: at a higher one, the convolution adds up more frames
        const double dMore = double(fSampleRate) / double(source.m_fSampleRate);
        double dEnergy = 0.0;
        for (const float f : v)
            dEnergy += double(f) * double(f) / dMore;
        // The lower bound of 1 means that a quiet response isn't amplified. At equal rates, energy
        // 4 gives gain 0.5 and energy 0.25 gives gain 1. Each side gets a gain of its own.
        const float fGain = float(1.0 / (dMore * std::sqrt(std::max(dEnergy, 1.0))));
        for (float& f : v)
            f *= fGain;
    }
    return response;
}

} // namespace QuasarAudioLib2
