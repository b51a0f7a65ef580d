/*
 * Holds the table of body models and synthesizes an impulse response for each from its length, its
 * peak and a random sequence. GetBodyResponses makes the whole set at 44.1 kHz, converts it to the
 * requested rate and shares it among callers at that rate for as long as one of them keeps it. The
 * bands of the table play no part in this; they are for the formant filters.
 */
#include "instruments/monolith/BodyModels.h"
#include "dsp/RandomSequence.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "dsp/filters/BiquadDesign.h"
#include "platform/AudioConverter.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

inline namespace vxdsp {

static constexpr long kPeak = eBQPeak, kLow = eBQLowShelf2, kHigh = eBQHighShelf2;
// The lengths and peaks in the table are frames at this rate, and MakeResponse works at it
// throughout.
static constexpr double kRate = 44100.0;

// Name, length and peak of the response, then the bands: type, Hz, Q or slope, dB
const TBodyModel kBodies[kBodyModels] = {
    { "Lo Mid Hi", 1, 0, {} },
    { "Acoustic Guitar 1", 1024, 92,
      { { kPeak, 500, 1, 12 },        { kPeak, 1000, 1, -12 },       { kPeak, 2000, 1, 12 },
        { kPeak, 3000, 1, -12 },      { kPeak, 5000, 1, 12 },        { kPeak, 7000, 1, 0 } } },
    { "Acoustic Guitar 2", 2048, 65,
      { { kLow, 62, 0.95f, -11 },     { kPeak, 114, 8, 12 },         { kPeak, 192, 8, 14 },
        { kPeak, 1240, 5.9f, 9.5f },  { kPeak, 2850, 5.3f, -10 },    { kHigh, 2600, 0.71f, -8.5f } } },
    { "Violin 1", 2048, 10,
      { { kLow, 285, 0.71f, -11 },    { kPeak, 290, 8.6f, 9 },       { kPeak, 550, 8.2f, 13.5f },
        { kPeak, 630, 0.71f, 9 },     {},                            { kHigh, 3150, 0.71f, -10 } } },
    { "Violin 2", 2048, 10,
      { { kLow, 330, 0.95f, -11 },    { kPeak, 290, 8, 12 },         { kPeak, 550, 8, 14 },
        { kPeak, 1120, 5.9f, 12 },    { kPeak, 2850, 6.2f, 6.5f },   { kHigh, 3150, 0.71f, -9 } } },
    { "Western Guitar 1", 2048, 117,
      { { kLow, 53, 1.1f, -10.5f },   { kPeak, 174, 4.8f, 8 },       { kPeak, 750, 3.6f, 7 },
        { kPeak, 1360, 3.2f, 8.5f },  { kPeak, 6200, 0.7f, 12 },     {} } },
    { "Western Guitar 2", 1745, 96,
      { { kLow, 490, 1.1f, -4 },      { kPeak, 180, 4.3f, 8.5f },    { kPeak, 580, 2.8f, 7 },
        { kPeak, 1220, 5.3f, 7 },     { kPeak, 3400, 5, 4.5f },      { kHigh, 2900, 0.7f, 11 } } },
    { "Alto Flute ", 1932, 87,
      { { kLow, 345, 1.1f, -8 },      { kPeak, 166, 2.3f, 5.5f },    { kPeak, 680, 2.3f, 6 },
        { kPeak, 2900, 3.4f, 6.5f },  { kPeak, 6800, 3.2f, 9 },      { kHigh, 10000, 0.7f, 2.5f } } },
    { "Banjo", 2048, 120,
      { { kLow, 305, 1.1f, 2 },       { kPeak, 540, 3.4f, 9 },       { kPeak, 2600, 4, 9 },
        { kPeak, 5100, 4.8f, 8 },     { kPeak, 7800, 2.6f, 9.5f },   { kHigh, 10400, 0.7f, -15 } } },
    { "Bass Flute", 1642, 103,
      { { kLow, 315, 1.1f, -10 },     { kPeak, 106, 1.5f, 3 },       { kPeak, 940, 3.2f, 6 },
        { kPeak, 2150, 2.8f, 7.5f },  { kPeak, 6900, 1.6f, 11 },     { kHigh, 5700, 0.7f, 0 } } },
    { "Cello 1", 2971, 18,
      { { kLow, 61, 0.9f, -10.5f },   { kPeak, 100, 4, 8.5f },       { kPeak, 295, 4, 5 },
        { kPeak, 600, 5, 9.5f },      { kPeak, 1100, 5, 9 },         { kHigh, 6500, 0.5f, -14 } } },
    { "Cello 2", 2048, 118,
      { { kLow, 70, 0.9f, -8 },       { kPeak, 176, 5, 7.5f },       { kPeak, 375, 7.8f, 10 },
        { kPeak, 1720, 3.8f, 8 },     { kPeak, 5500, 1, 8 },         { kHigh, 13800, 0.7f, -10.5f } } },
    { "Dobro Guitar", 2048, 65,
      { { kLow, 81, 0.8f, -12 },      { kPeak, 205, 4.8f, 10 },      { kPeak, 1020, 3.4f, 6 },
        { kPeak, 2300, 3.4f, 8.5f },  { kPeak, 7400, 0.7f, 12 },     {} } },
    { "Double Bass 1", 4096, 55,
      { { kLow, 55, 1.1f, -7.5f },    { kPeak, 73, 1, 8.5f },        { kPeak, 9900, 2.5f, -6 },
        { kPeak, 1000, 2.1f, 8.5f },  { kPeak, 5000, 3.1f, -9 },     { kHigh, 8700, 0.7f, -17.5f } } },
    { "Double Bass 2", 4096, 97,
      { { kLow, 32, 1.1f, -8.5f },    { kPeak, 62, 2.8f, 7.5f },     { kPeak, 176, 5.3f, 8 },
        { kPeak, 295, 7.8f, 8.5f },   { kPeak, 1480, 7.8f, 12 },     { kHigh, 8800, 0.5f, -20 } } },
    { "Kalimba", 2048, 23,
      { { kLow, 33.5f, 1.1f, -8.5f }, { kPeak, 166, 1.6f, -20.5f },  { kPeak, 465, 6.2f, 9 },
        { kPeak, 830, 6.2f, 13.5f },  { kPeak, 2250, 3.8f, 7 },      { kHigh, 14600, 0.7f, -13 } } },
    { "Mandolin", 2048, 123,
      { { kLow, 230, 2, -9.5f },      { kPeak, 1280, 11, 8 },        { kPeak, 2600, 12, 7.5f },
        { kPeak, 5700, 2.1f, 11 },    { kPeak, 10000, 12, 12 },      { kHigh, 12000, 0.8f, -6 } } },
    { "Semiacoustic Guitar", 2048, 16,
      { { kLow, 270, 0.7f, -16.5f },  { kPeak, 86, 3.1f, 6 },        { kPeak, 860, 4.3f, 5 },
        { kPeak, 2800, 2.3f, 5.5f },  { kPeak, 10800, 0.8f, 13.5f }, {} } },
    { "Ukulele 1", 1795, 50,
      { { kLow, 130, 0.9f, -24 },     { kPeak, 395, 1.8f, 14.5f },   { kPeak, 1860, 7, 9 },
        { kPeak, 2800, 7, 9 },        { kPeak, 5900, 1.7f, 19 },     { kHigh, 12400, 0.7f, -14.5f } } },
    { "Ukulele 2", 1024, 12,
      { { kLow, 172, 1, -20 },        { kPeak, 255, 6.2f, 10.5f },   { kPeak, 485, 5.6f, 9.5f },
        { kPeak, 890, 7, 10 },        { kPeak, 2550, 1.1f, 6 },      { kHigh, 1960, 0.9f, 17 } } },
    { "Violin 3", 2048, 31,
      { { kLow, 160, 1.1f, -7 },      { kPeak, 96, 4.3f, 6 },        { kPeak, 270, 4, 9 },
        { kPeak, 840, 2.2f, 12.5f },  { kPeak, 4750, 1.5f, 10.5f },  { kHigh, 10000, 0.7f, 0 } } },
};

// The direct sound, which rises within 2 ms, then the body's modes and its short noise
static TBodyResponse MakeResponse(long lModel)
{
    TBodyModel const& model = kBodies[lModel];
    const long lPeak = model.m_lPeak;
    // The frames start as zeros. The peak must lie below the length, as it is used as an index
    // right away.
    TBodyResponse response{ std::vector<float>(size_t(model.m_lLength)), lPeak };
    std::vector<float>& v = response.m_v;
    v[lPeak] = 1.0f;
    // Model 0 is left with a single frame of 1, which passes a signal through a convolution
    // unchanged.
    if (lModel == 0)
        return response;

    // The seed depends on the model alone, so a model sounds the same each time it is made. The
    // unsigned product may wrap around, which is well defined. The draws below share one sequence:
    // adding or moving one changes everything after it.
    TRandomSequence random{ uint32_t(lModel) * 2654435761u };
    // 2 ms are 88 frames. A peak at 92 gets the full rise, from frame 4 to 91, while a peak at 10
    // leaves room for only 10 frames. The number of modes lies between 24 and 39, for instance 25
    // for model 1.
    const long lRise = std::min(lPeak, long(0.002 * kRate)), lModes = 24 + lModel % 16;
    // The rise ends one frame before the peak, so the 1 there is untouched. The square keeps the
    // early frames faint: halfway through, the factor is about 0.025, at the end nearly 0.1.
    for (long i = 1; i <= lRise; ++i) {
        const float f = float(i) / float(lRise + 1);
        v[lPeak - lRise + i - 1] = 0.1f * f * f * random();
    }
    float fLow = 0.0f; // low frequencies of the noise, which are taken out: only the modes have any
    for (long i = 1; i < model.m_lLength - lPeak; ++i) {
        const float f = 0.1f * random();
        // A one-pole low-pass follows the noise, and subtracting it in the next line leaves the
        // high frequencies.
        fLow += 0.2f * (f - fLow);
        // exp(-6.908) is about 0.001, or -60 dB, so the noise has fallen that far after 20 ms,
        // which is 882 frames.
        v[lPeak + i] = (f - fLow) * float(std::exp(-6.908 * double(i) / (0.020 * kRate)));
    }
    // Modes are added on top of the noise, each a decaying sine.
    for (long m = 0; m < lModes; ++m) {
        // dPlace runs from 0 to 1 over the modes, with a random shift off the even grid. The
        // frequency follows it exponentially from 80 to 4000 Hz, so modes are evenly spaced in
        // pitch: 0.5 gives 80 * sqrt(50), about 566 Hz.
        const double dPlace = (double(m) + 0.5 + 0.4 * double(random())) / double(lModes),
                     f = 80.0 * std::pow(50.0, dPlace);
        // Higher modes die away sooner: before the random part, the T60 is 75 ms at place 0 and 35
        // ms at place 1. At 566 Hz and 55 ms, dFall is about 126 per second and the level below
        // about 0.0054.
        const double dFall = 6.908 / (0.055 - 0.04 * (dPlace - 0.5) + 0.005 * double(random())); // T60 30 to 80 ms
        // Each mode has nearly as much energy as the direct sound has around the mode's frequency
        const double dLevel = std::sqrt(0.8 * f * dFall) / kRate * (m % 2 ? 1.0 : -1.0);
        const double w = 2.0 * M_PI * f / kRate;
        // Starts one frame after the peak, like the noise, so that the direct sound stays exactly
        // 1.
        for (long i = 1; i < model.m_lLength - lPeak; ++i)
            v[lPeak + i] += float(dLevel * std::exp(-dFall * double(i) / kRate) * std::sin(w * double(i)));
    }
    return response;
}

std::shared_ptr<TBodyResponses const> GetBodyResponses(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::map<float, std::weak_ptr<TBodyResponses const>>> s_Responses;
    // Held while the set is being made, so a second caller at the same rate waits and then shares
    // it instead of making its own.
    const std::lock_guard lock(s_Mutex);
    // A new rate gets an empty weak pointer here, whose lock() answers null. The map doesn't own
    // the responses: once the last user lets go they are freed, and the next call makes them
    // again.
    auto& pKept = (*s_Responses)[fFs];
    if (auto p = pKept.lock())
        return p;
    const auto p = std::make_shared<TBodyResponses>();
    for (long i = 0; i < kBodyModels; ++i) {
        TBodyResponse& response = (*p)[i];
        response = MakeResponse(i);
        // A single frame must not be converted: at 22050 Hz its length would round down to 0.
        if (double(fFs) == kRate || response.m_v.size() == 1)
            continue;
        // Length and peak are scaled alike and rounded down. At 48 kHz, 1024 frames become 1114
        // and a peak at 92 moves to 100.
        const auto at = [=](long l) { return long(double(l) * double(fFs) / kRate); };
        std::vector<float> v(size_t(at(long(response.m_v.size()))));
        ConvertRate(response.m_v.data(), long(response.m_v.size()), kRate, v.data(), long(v.size()), double(fFs),
                    kConverterComplexityNormal);
        // Replaced only now, because the conversion reads the old frames and the new peak is
        // calculated from the old one.
        response = { std::move(v), at(response.m_lPeak) };
    }
    // Stored once the set is complete; from here on it is handed out as const.
    pKept = p;
    return p;
}
}
