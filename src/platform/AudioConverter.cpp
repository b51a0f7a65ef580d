/*
 * Converts sample rates with a windowed sinc whose rows are computed in advance for many fractions
 * of an input frame. The first Reset or Fill calls Prepare, which builds the rows, sizes the input
 * buffers and calls Restart. Fill then pulls input into one buffer per channel, blends two
 * neighbouring rows for the current fraction and multiplies them with the held frames. lPosition
 * and dFraction carry the reading place from one Fill to the next, until Restart sets them back.
 */
#include "platform/AudioConverter.h"
#include "platform/AlignedBuffer.h"
#include "platform/Bessel.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <new>
#include <vector>

inline namespace vxdsp {

namespace {
constexpr double kPhases = 256.0; // filter rows per period of the lower rate
constexpr long kRoom = 2048;      // input frames that the buffers hold beyond the filter's reach
constexpr int kBadParameter = -50;

// Reach in periods of the lower rate to each side; cutoff as a share of that rate; stop band in dB
struct TDesign
{
    double dReach, dCutoff, dStopBand;
};
}

struct AudioConverter
{
    AudioStreamDescription in, out;
    unsigned quality = 64, complexity = kConverterComplexityNormal, primeMethod = 0;
    double phase = 0.0;

    bool bDesigned = false;
    long lTaps = 1, lBefore = 0;              // lBefore: the filter begins that many frames before the reading position
    long lPhases = 1;                         // per input frame
    CAlignedBuffer<float> rows, kernel;       // lPhases + 1 filters; the one interpolated between two of them
    std::vector<CAlignedBuffer<float>> input; // per channel
    long lHeld = 0, lPosition = 0;            // frames in the buffers; reading position in them
    double dFraction = 0.0;

    TDesign Design() const
    {
        if (complexity == kConverterComplexityBest)
            return { 64.0, 0.48, 120.0 };
        return quality > 32 ? TDesign{ 24.0, 0.46, 80.0 } : TDesign{ 16.0, 0.45, 70.0 };
    }
    // Only then does each output frame fall exactly on an input frame. A phase other than 0 needs
    // the filter even at equal rates.
    bool Copies() const { return in.rate == out.rate && phase == 0.0; }

    void Prepare();
    void Restart();
    int Fill(AudioConverterInputProc pInput, void* pContext, unsigned& frames, AudioBufferList& list);
};

// Computes a Kaiser-windowed sinc for all fractions of an input frame
void AudioConverter::Prepare()
{
    if (bDesigned)
        return;
    const TDesign design = Design();
    // Going down, the filter is stretched to cut at the output's rate. From 96000 to 48000 the
    // scale is 0.5: a reach of 24 becomes 48 input frames to each side, with 96 taps, lBefore 47
    // and 128 phases. Going up, the scale stays 1. dBeta is Kaiser's formula for stop bands beyond
    // 50 dB.
    const double dScale = std::min(1.0, out.rate / in.rate), dBeta = 0.1102 * (design.dStopBand - 8.7),
                 dPeak = BesselI0(dBeta);
    const long lHalf = Copies() ? 0 : long(std::ceil(design.dReach / dScale));
    lTaps = std::max(2 * lHalf, 1L);
    lBefore = std::max(lHalf - 1, 0L);
    lPhases = std::max(long(std::ceil(kPhases * dScale)), 1L);

    // Linear interpolation between this many points of the smooth window is exact enough
    std::vector<double> window(4097);
    // Point 4096 is the edge of the window; the interpolation below needs it as upper neighbour of
    // point 4095.
    for (size_t i = 0; i < window.size(); ++i) {
        const double x = double(i) / 4096.0;
        window[i] = BesselI0(dBeta * std::sqrt(1.0 - x * x)) / dPeak;
    }
    // The additional row belongs to fraction 1.0, so that Fill finds an upper neighbour for the
    // last phase too.
    rows.Allocate(size_t(lTaps * (lPhases + 1)));
    rows[0] = 1.0f;
    std::vector<double> row(size_t(lTaps), 0.0);
    for (long p = 0; p <= lPhases && lHalf; ++p) {
        double dSum = 0.0;
        for (long i = 0; i < lTaps; ++i) {
            // t is the distance of this tap from the output frame in periods of the lower rate,
            // and w the same distance as a place in the window table.
            const double t = (double(i - lBefore) - double(p) / double(lPhases)) * dScale,
                         w = std::abs(t) / design.dReach * 4096.0;
            double d = 0.0;
            // Beyond the reach a tap is zero; the test also keeps j + 1 inside the table.
            if (w < 4096.0) {
                const size_t j = size_t(w);
                const double x = 2.0 * M_PI * design.dCutoff * t;
                d = (t == 0.0 ? 1.0 : std::sin(x) / x) * (window[j] + (w - double(j)) * (window[j + 1] - window[j]));
            }
            row[i] = d;
            dSum += d;
        }
        for (long i = 0; i < lTaps; ++i) // normalised, so that a constant stays the same at every fraction
            rows[p * lTaps + i] = float(row[i] / dSum);
    }
    kernel.Allocate(size_t(lTaps));
    // Besides the filter and kRoom there is space for one whole step, because at high ratios the
    // position jumps many frames at a time.
    input.assign(in.channels, CAlignedBuffer<float>(size_t(lTaps + kRoom + long(in.rate / out.rate) + 1)));
    bDesigned = true;
    Restart();
}

// Zeros in front let the filter look back from the first input frame. Needs lBefore and the
// buffers from Prepare.
void AudioConverter::Restart()
{
    for (CAlignedBuffer<float>& buffer : input)
        std::fill_n(buffer.begin(), lBefore, 0.0f);
    lHeld = lPosition = lBefore;
    dFraction = phase;
}

// Each turn of the loop fetches input, copies, or computes one frame. If the input ends or fails,
// the place is kept and the next Fill goes on from there; frames tells how much was written.
int AudioConverter::Fill(AudioConverterInputProc pInput, void* pContext, unsigned& frames, AudioBufferList& list)
{
    // The list type has room for one buffer; 63 more make the 64 channels that AudioConverterNew
    // allows, without using the heap.
    alignas(AudioBufferList) unsigned char aList[sizeof(AudioBufferList) + 63 * sizeof(AudioBuffer)];
    AudioBufferList& delivered = *new (aList) AudioBufferList;
    const double dStep = in.rate / out.rate;
    const long lStep = long(dStep), lAfter = lTaps - lBefore, lRoom = long(input[0].size()), lFrames = frames;
    const bool bCopy = Copies();
    int iStatus = 0;
    long lDone = 0;
    while (lDone < lFrames) {
        if (lPosition + lAfter > lHeld) { // the filter needs frames that aren't in the buffers yet
            // Frames before the filter's begin are no longer needed. After a large step the
            // position may lie beyond the held frames, so no more than lHeld can go.
            const long lDrop = std::min(lPosition - lBefore, lHeld);
            // Moving costs time, so it waits until the buffer is full, more than half of it is
            // done with, or the filter would reach beyond its end.
            if (lHeld + 1 > lRoom || lDrop > lRoom / 2 || lPosition + lAfter > lRoom) {
                for (CAlignedBuffer<float>& buffer : input)
                    Vec::Copy(buffer.data() + lDrop, buffer.data(), Vec::TLen(lHeld - lDrop));
                lHeld -= lDrop;
                lPosition -= lDrop;
            }
            // What this frame lacks, plus the steps to the last frame wanted. At the start of
            // 96000 to 48000, 49 frames are missing; for 512 frames of output that makes 49 + 511
            // * 2 = 1071, and one more is asked for against rounding.
            const double dNeeded = double(lPosition + lAfter - lHeld) + double(lFrames - lDone - 1) * dStep;
            unsigned uPackets = unsigned(std::min(dNeeded + 1.0, double(lRoom - lHeld)));
            delivered.count = in.channels;
            for (unsigned c = 0; c < in.channels; ++c)
                delivered.buffers[c] = { 1, 0, nullptr };
            const unsigned uAsked = uPackets;
            iStatus = pInput(this, uPackets, delivered, nullptr, pContext);
            if (iStatus || !uPackets)
                break;
            const long n = std::min(uPackets, uAsked);
            for (unsigned c = 0; c < in.channels; ++c) {
                // A channel that is missing or too short is filled up with silence, so that the
                // channels stay equally long.
                const unsigned uHas = c < delivered.count && delivered.buffers[c].data
                                          ? std::min(unsigned(n), delivered.buffers[c].byteSize / 4)
                                          : 0;
                Vec::Copy(static_cast<const float*>(delivered.buffers[c].data), input[c].data() + lHeld, uHas);
                Vec::Clear(input[c].data() + lHeld + uHas, Vec::TLen(n - uHas));
            }
            lHeld += n;
            continue;
        }
        if (bCopy) {
            const long n = std::min(lHeld - lPosition, lFrames - lDone);
            for (unsigned c = 0; c < std::min(list.count, in.channels); ++c)
                Vec::Copy(input[c].data() + lPosition, static_cast<float*>(list.buffers[c].data) + lDone, Vec::TLen(n));
            lPosition += n;
            lDone += n;
            continue;
        }
        // With 256 phases a fraction of 0.3 gives 76.8: row 76 blended with 0.8 of the way to row
        // 77. The fraction is below 1, so the next row exists.
        const double dRow = dFraction * double(lPhases);
        const long lRow = long(dRow);
        const float* const pRow = rows.data() + lRow * lTaps;
        const float f = float(dRow - double(lRow));
        for (long i = 0; i < lTaps; ++i)
            kernel[i] = pRow[i] + f * (pRow[i + lTaps] - pRow[i]);
        for (unsigned c = 0; c < std::min(list.count, in.channels); ++c)
            static_cast<float*>(list.buffers[c].data)[lDone] =
                Vec::Dot(input[c].data() + lPosition - lBefore, kernel.data(), Vec::TLen(lTaps));
        ++lDone;
        // Whole frames and fraction advance separately, so the fraction keeps its precision
        // however long the stream is. From 44100 to 48000 the step is 0.91875: lStep is 0, and the
        // position moves when the fraction passes 1.
        lPosition += lStep;
        dFraction += dStep - double(lStep);
        if (dFraction >= 1.0) {
            dFraction -= 1.0;
            ++lPosition;
        }
    }
    frames = unsigned(lDone);
    for (unsigned c = 0; c < list.count; ++c)
        list.buffers[c].byteSize = 4 * frames;
    return iStatus;
}

AudioStreamDescription PlanarFloatDescription(double dRate, unsigned uChannels)
{
    return { dRate, kAudioFormatLinearPCM, kAudioFlagsPlanarFloat, 4, 1, 4, uChannels, 32 };
}

AudioBufferList* AudioBufferListCreate(unsigned uBuffers)
{
    AudioBufferList* const p =
        static_cast<AudioBufferList*>(std::calloc(1, sizeof(AudioBufferList) + uBuffers * sizeof(AudioBuffer)));
    if (!p)
        throw std::bad_alloc();
    p->count = uBuffers;
    return p;
}

AudioConverter* AudioConverterNew(const AudioStreamDescription& in, const AudioStreamDescription& out)
{
    // The rate tests are negated to refuse values that are not numbers.
    for (const AudioStreamDescription* p : { &in, &out })
        if (p->format != kAudioFormatLinearPCM || p->flags != kAudioFlagsPlanarFloat || p->bytesPerFrame != 4 ||
            !(p->rate > 0.0) || !(p->rate < 1e9))
            return nullptr;
    // The ratio sets the filter's length: at 1000 the best quality takes about 128000 taps.
    if (!in.channels || in.channels > 64 || in.channels != out.channels || in.rate / out.rate > 1000.0)
        return nullptr;
    AudioConverter* const p = new AudioConverter;
    p->in = in;
    p->out = out;
    return p;
}

void AudioConverterDispose(AudioConverter* p) { delete p; }

int AudioConverterReset(AudioConverter* p)
{
    if (!p)
        return kBadParameter;
    // Prepare does nothing once the design exists, so Restart has to be called here as well.
    p->Prepare();
    p->Restart();
    return 0;
}

int AudioConverterFill(AudioConverter* p, AudioConverterInputProc pInput, void* pContext, unsigned& frames,
                       AudioBufferList& out)
{
    if (!p || !pInput) {
        frames = 0;
        return kBadParameter;
    }
    p->Prepare();
    return p->Fill(pInput, pContext, frames, out);
}

int AudioConverterSet(AudioConverter* p, EAudioConverterProperty eProperty, double dValue)
{
    // The limit is the largest value that the conversion to unsigned below can take.
    if (!p || !(dValue >= 0.0) || dValue > 4294967295.0)
        return kBadParameter;
    const bool bCopied = p->Copies();
    const TDesign old = p->Design();
    switch (eProperty) {
    case kConverterQuality: p->quality = unsigned(dValue); break;
    case kConverterComplexity: p->complexity = unsigned(dValue); break;
    case kConverterPrimeMethod: p->primeMethod = unsigned(dValue); break;
    case kConverterInitialPhase:
        if (dValue >= 1.0)
            return kBadParameter;
        p->phase = dValue;
    }
    // The reach differs between the three designs, so it can stand for the whole design. Quality
    // 64 to 40 changes nothing and the stream goes on; 64 to 32 builds new rows and forgets the
    // input.
    if (p->bDesigned && (p->Copies() != bCopied || p->Design().dReach != old.dReach)) {
        p->bDesigned = false;
        p->Prepare();
    } else if (eProperty == kConverterInitialPhase && p->bDesigned)
        p->Restart();
    return 0;
}

double AudioConverterGet(AudioConverter* p, EAudioConverterProperty eProperty)
{
    if (!p)
        return 0.0;
    switch (eProperty) {
    case kConverterQuality: return p->quality;
    case kConverterComplexity: return p->complexity;
    case kConverterPrimeMethod: return p->primeMethod;
    default: return p->phase;
    }
}

AudioConverterPriming AudioConverterGetPriming(AudioConverter* p)
{
    if (!p)
        return { 0, 0 };
    // Going up, a period of the lower rate spans several output frames: from 24000 to 48000 a
    // reach of 24 becomes 48.
    const unsigned uReach = unsigned(std::ceil(p->Design().dReach * std::max(1.0, p->out.rate / p->in.rate)));
    return { uReach, uReach };
}
}
