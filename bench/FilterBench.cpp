// Filters: nanoseconds a frame at 48 kHz in blocks of 512, beside a plain loop over the same sections
#include "Timing.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/FIRFilter.h"
#include <cstdio>
#include <vector>

// Compares the biquad chain with straightforward loops over equivalent sections, and measures the
// FIR filter at several lengths and block sizes. Every timed call covers 512 frames for all
// channels, and Time divides by that count, so figures are per frame and not per channel. Both
// tests draw their input from the same repeatable noise.
static constexpr long kFrames = 512;

// Nanoseconds a frame
template <class F> static double Time(F&& block) { return Nanoseconds(block) / double(kFrames); }

// Each call starts from the same seed, so a shorter result is the beginning of a longer one. 24
// bits scaled to 0..1 minus 0.5 give values from -0.5 to just below 0.5.
static std::vector<float> Noise(size_t uCount)
{
    std::vector<float> v(uCount);
    unsigned u = 1;
    for (float& f : v)
        f = float((u = u * 1664525u + 1013904223u) >> 8) / 16777216.0f - 0.5f;
    return v;
}

// One section in transposed direct form II. The state in z carries over from call to call, and pIn
// may equal pOut because each sample is read before it is written.
static void Plain(const TCoreCoeffs& c, float (&z)[2], const float* pIn, float* pOut)
{
    // The coefficients describe a direct path plus a filter without it. Bringing both over the
    // common denominator 1 + a1/z + a2/z² adds direct times 1, a1 and a2 to the numerator.
    const float b0 = float(c.direct + c.b0), b1 = float(c.direct * c.a1 + c.b1), b2 = float(c.direct * c.a2 + c.b2);
    const float a1 = float(c.a1), a2 = float(c.a2);
    // Local copies can stay in registers; z could alias pOut, which would force a store and reload
    // for every sample.
    float z1 = z[0], z2 = z[1];
    for (long i = 0; i < kFrames; ++i) {
        const float x = pIn[i], y = b0 * x + z1;
        z1 = b1 * x - a1 * y + z2;
        z2 = b2 * x - a2 * y;
        pOut[i] = y;
    }
    z[0] = z1;
    z[1] = z2;
}

static void Chains()
{
    std::vector<float> vIn = Noise(8 * kFrames), vOut(8 * kFrames);
    for (const int iChannels : { 1, 2, 6 })
        for (const int iBands : { 1, 4, 8 }) {
            CProcData procData(kFrames, 48000.0f, 0.0004f);
            CBiquadChain chain(iChannels, iBands, procData, true, false);
            std::vector<TCoreCoeffs> vSections;
            for (int b = 0; b < iBands; ++b) {
                // An octave apart: eight bands reach from 100 Hz to 12800 Hz, still below half the
                // sample rate.
                const double dFreq = 100.0 * double(1 << b);
                chain.SetType(-1, b, eBQPeak, false);
                chain.SetFrequency(-1, b, float(dFreq), false);
                chain.SetGaindB(-1, b, 6.0f, true);
                // The same peak for the plain loop, with its frequency as a fraction of the sample
                // rate.
                vSections.push_back(DesignBiquad({ eBQPeak, dFreq / 48000.0, 1.0, 1.0, 6.0, {} }));
            }
            for (int c = 0; c < iChannels; ++c) {
                chain.SetInput(c, &vIn[size_t(c * kFrames)]);
                chain.SetOutput(c, &vOut[size_t(c * kFrames)]);
            }
            const auto Run = [&] {
                procData.BeginBlock(kFrames);
                chain.Process();
            };
            const double dSettled = Time(Run);
            float fdB = 6.0f;
            const double dMoving = Time([&] {
                // Alternates between 6.1 and 6.0 dB, so that every call brings a real change of
                // gain to the last band.
                fdB = 12.0f - fdB + 0.1f;
                chain.SetGaindB(-1, iBands - 1, fdB, true);
                Run();
            });
            float aZ[8][8][2] = {};
            // The first band reads the input; each later one works in place on what the band
            // before it left in vOut.
            const double dPlain = Time([&] {
                for (int c = 0; c < iChannels; ++c)
                    for (int b = 0; b < iBands; ++b)
                        Plain(vSections[size_t(b)], aZ[c][b], &(b ? vOut : vIn)[size_t(c * kFrames)],
                              &vOut[size_t(c * kFrames)]);
            });
            std::printf(
                "biquad chain, %d channels, %d bands: %5.2f ns/frame, moving %.2f times that, plain loops %.2f times\n",
                iChannels, iBands, dSettled, dMoving / dSettled, dPlain / dSettled);
        }
}

static void FIRs()
{
    std::vector<float> vIn = Noise(2 * kFrames), vOut(2 * kFrames);
    for (const long lTaps : { 64, 512, 4800 })
        for (const long lBlock : { 512, 64 }) {
            CProcData procData(kFrames, 48000.0f, 0.0004f);
            CFIRFilter filter(procData, CFIRFilter::kOneForAll, 2, 2, lTaps);
            filter.SetIR(0, 0, lTaps, 0, Noise(size_t(lTaps)).data(), 1.0f);
            const double dTime = Time([&] {
                // Blocks of 64 take eight rounds, so that each timed call still covers 512 frames
                // and the figures compare.
                for (long i = 0; i < kFrames; i += lBlock) {
                    for (long c = 0; c < 2; ++c) {
                        // The pointers move on with each block and must be set again before
                        // Process.
                        filter.SetInput(c, &vIn[size_t(c * kFrames + i)]);
                        filter.SetOutput(c, &vOut[size_t(c * kFrames + i)]);
                    }
                    procData.BeginBlock(lBlock);
                    filter.Process();
                }
            });
            std::printf("FIR without delay, stereo, %4ld taps, blocks of %3ld: %5.2f ns/frame\n", lTaps, lBlock, dTime);
        }
}

int main()
{
    Chains();
    FIRs();
}
