/*
 * Checks a biquad filter chain by what comes out of it: impulses give its frequency response,
 * noise is compared with a plain cascade, and sines or constants show clicks, ringing and
 * instability. A rig owns the processing context and the chain. A test first makes its settings,
 * then Run cuts the signal into blocks; for each it announces the length, connects the buffers and
 * calls Process. Filter state lives on in the chain between blocks and between runs, so several
 * tests run once to settle, change a setting and run again. Output replaces input, so buffers are
 * refilled or copied beforehand.
 */
#include "Response.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/BiquadChainResponse.h"
#include <algorithm>
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

// Runs a chain on blocks of a length that does not fit the lanes
struct TRig
{
    TRig(int iChannels, int iBands, bool bInterpolate, bool bPerChannel, float fFs = 48000.0f)
        : m_ProcData(512, fFs, 0.0004f), m_Chain(iChannels, iBands, m_ProcData, bInterpolate, bPerChannel)
    {}

    // Channel c hears input c; works in place like most owners do
    void Run(std::vector<std::vector<float>>& vChannels, long lBlock = 61)
    {
        // Channel 0 sets the length for the whole run, so the other channels must be at least as
        // long.
        const long lFrames = long(vChannels[0].size());
        for (long i = 0; i < lFrames; i += lBlock) {
            // The last block is cut to what remains: 600 frames at 61 a block make nine full
            // blocks and one of 51.
            m_ProcData.BeginBlock(std::min(lBlock, lFrames - i));
            for (size_t c = 0; c < vChannels.size(); ++c) {
                m_Chain.SetInput(long(c), vChannels[c].data() + i);
                m_Chain.SetOutput(long(c), vChannels[c].data() + i);
            }
            m_Chain.Process();
        }
    }
    // Channel 0 alone gets a signal, so this suits rigs with one channel.
    std::vector<float> Impulse(long lFrames, long lBlock = 61)
    {
        std::vector<std::vector<float>> v(1, std::vector<float>(size_t(lFrames)));
        v[0][0] = 1.0f;
        Run(v, lBlock);
        return v[0];
    }

    // The context stands before the chain because members are built in this order and the chain's
    // constructor is handed the context.
    CProcData m_ProcData;
    CBiquadChain m_Chain;
};

TEST_CASE("Biquad chain: every response type has its gain where it belongs")
{
    // At its natural frequency a second-order low pass of Q 0.5 would lie at 20 log10(0.5) = -6
    // dB. The -3 dB wanted here mean that the set frequency is where the level has fallen by the
    // -3 dB given to SetQ. With Q 0.7071 both meet, and an octave below the corner a high pass is
    // down by 10 log10(1 + 2^4) = 12.3 dB.
    const struct { const char* m_pWhat; long m_lType; float m_fQ, m_fdB; double m_dFreq, m_ddB; } aCases[] = {
        { "low pass, corner",            eBQLowPass,      0.5f,    0.0f,  1000.0,  -3.0 },
        { "low pass, passes below",      eBQLowPass,      0.7071f, 0.0f,    50.0,   0.0 },
        { "high pass, corner",           eBQHighPass,     0.5f,    0.0f,  1000.0,  -3.0 },
        { "high pass, an octave below",  eBQHighPass,     0.7071f, 0.0f,   500.0, -12.3 },
        { "band pass, centre",           eBQBandPass,     2.0f,    0.0f,  1000.0,   0.0 },
        { "peak, boost",                 eBQPeak,         1.0f,    6.0f,  1000.0,   6.0 },
        { "peak, cut",                   eBQPeak,         1.0f,   -6.0f,  1000.0,  -6.0 },
        { "high shelf, first order",     eBQHighShelf1,   1.0f,    6.0f, 20000.0,   6.0 },
        { "high shelf, above",           eBQHighShelf2,   0.7f,    6.0f, 20000.0,   6.0 },
        { "high shelf, middle",          eBQHighShelf2,   0.7f,    6.0f,  1000.0,   3.0 },
        { "high shelf, below",           eBQHighShelf2,   0.7f,   -6.0f,    20.0,   0.0 },
        { "low shelf, below",            eBQLowShelf2,    0.7f,   -6.0f,    20.0,  -6.0 },
        { "low shelf, above",            eBQLowShelf2,    0.7f,   -6.0f, 20000.0,   0.0 },
        { "low shelf, first order",      eBQLowShelf1,    1.0f,   -6.0f,    20.0,  -6.0 },
        { "low pass, first order",       eBQLowPass1,     1.0f,    0.0f,  1000.0,  -3.01 },
        { "high pass, first order",      eBQHighPass1,    1.0f,    0.0f,  1000.0,  -3.01 },
        { "all pass, first order",       eBQAllPass1,     1.0f,    0.0f,  3000.0,   0.0 },
        { "all pass, second order",      eBQAllPass2,     1.0f,    0.0f,  1000.0,   0.0 },
        { "notch, an octave above",      eBQNotch,       10.0f,    0.0f,  2000.0,   0.0 },
        { "resonator band pass, centre", eBQResonatorBandPass, 10.0f, 0.0f, 1000.0, 0.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        TRig rig(1, 1, false, false);
        // The settings that precede the last one pass false as their final argument; SetQ passes
        // true once the set is complete.
        rig.m_Chain.SetType(-1, 0, c.m_lType, false);
        rig.m_Chain.SetFrequency(-1, 0, 1000.0f, false);
        rig.m_Chain.SetGaindB(-1, 0, c.m_fdB, false);
        rig.m_Chain.SetQ(-1, 0, c.m_fQ, -3.0f, true);
        CHECK(std::abs(ResponsedB(rig.Impulse(8192), c.m_dFreq) - c.m_ddB) < 0.15);
        // The calculated curve has to agree with the measured one. It is built with two points
        // here, which could not hold a peak at 1 kHz, so the value has to be worked out at the
        // frequency asked for.
        CHECK(std::abs(CBiquadChainResponse(&rig.m_Chain, 2, 20.0f, 20000.0f).GetEQValueAtFreq(-1, float(c.m_dFreq)) -
                       c.m_ddB) < 0.2);
    }
}

TEST_CASE("Biquad chain: Butterworth cascades fall 6 dB per octave and order, and reach -3 dB at the corner")
{
    for (const int iOrder : { 1, 2, 3, 4, 6, 8 }) {
        CAPTURE(iOrder);
        TRig rig(1, 4, false, false);
        for (int s = 0; s < 4; ++s) {
            // Two orders share a section and an odd order needs one more: order 3 switches on (3 +
            // 1) / 2 = 2 sections, order 8 all four.
            rig.m_Chain.SetActive(-1, s, s < (iOrder + 1) / 2, false);
            rig.m_Chain.SetType(-1, s, eBQHighPass, false);
            rig.m_Chain.SetFrequency(-1, s, 500.0f, false);
            // Sections are counted from 1 here, unlike the band index.
            rig.m_Chain.SetQ_VariButtN(-1, s, 0.7071078f, iOrder, s + 1, true);
        }
        const std::vector<float> v = rig.Impulse(16384);
        CHECK(std::abs(ResponsedB(v, 500.0) + 3.01) < 0.15);
        // 125 Hz is a quarter of the corner, hence the 4.0. Order 2 must be down by 10 log10(1 +
        // 4^4) = 24.1 dB, order 8 by about 96 dB.
        CHECK(std::abs(ResponsedB(v, 125.0) + 10.0 * std::log10(1.0 + std::pow(4.0, 2 * iOrder))) < 1.0);
        // Ten times above the corner even order 1 loses just 10 log10(1.01) = 0.04 dB.
        CHECK(std::abs(ResponsedB(v, 5000.0)) < 0.1);
    }
}

// The sections as written in textbooks, in double precision, one after the other
static std::vector<float> Reference(std::vector<float> vSignal, const std::vector<TCoreCoeffs>& vSections)
{
    for (const TCoreCoeffs& c : vSections) {
        double z1 = 0.0, z2 = 0.0;
        for (float& f : vSignal) {
            // The feedback takes w, which leaves out the direct part, so a section's response is
            // direct + B/A. Folding direct into b0 would give another filter.
            const double x = f, w = c.b0 * x + z1;
            z1 = c.b1 * x - c.a1 * w + z2;
            z2 = c.b2 * x - c.a2 * w;
            // The state stays in double precision, but what passes to the next section is rounded
            // to float.
            f = float(c.direct * x + w);
        }
    }
    return vSignal;
}

TEST_CASE("Biquad chain: any number of bands and channels, in any block length, gives the plain cascade")
{
    for (const bool bPerChannel : { false, true })
        for (const bool bDouble : { false, true })
            for (const int iChannels : { 1, 2, 3, 5 })
                for (const int iBands : { 1, 3, 4, 5, 8, 14 })
                    for (const long lBlock : { 1L, 5L, 7L, 8L, 64L, 509L }) {
                        CAPTURE(bPerChannel);
                        CAPTURE(bDouble);
                        CAPTURE(iChannels);
                        CAPTURE(iBands);
                        CAPTURE(lBlock);
                        TRig rig(iChannels, iBands, true, bPerChannel);
                        rig.m_Chain.SetDoublePrecision(bDouble);
                        // Braces still mean a count here, as a size_t doesn't convert implicitly
                        // to a vector; each channel starts with an empty list of sections.
                        std::vector<std::vector<TCoreCoeffs>> vSections{ size_t(iChannels) };
                        for (int c = 0; c < iChannels; ++c)
                            for (int b = 0; b < iBands; ++b) {
                                // Of five bands channel 0 keeps three and channel 2 keeps four.
                                // With a single band channel 1 keeps none, and its output must
                                // equal its input. Without settings per channel c drops out, and
                                // each channel writes the same values again.
                                const bool bOn = (b + (bPerChannel ? c : 0)) % 3 != 1; // channels differ in length
                                TBiquadParams params;
                                params.m_lType = b % 2 ? eBQPeak : eBQHighShelf1;
                                // The design wants the frequency as a fraction of the sampling
                                // rate, the chain wants hertz, so the rate is multiplied back in
                                // below.
                                params.m_dFreq = double(300.0f * float(b + 1 + (bPerChannel ? c : 0))) / 48000.0;
                                params.m_dGaindB = b % 4 < 2 ? 3.0 : -4.0;
                                rig.m_Chain.SetType(c, b, params.m_lType, false);
                                rig.m_Chain.SetFrequency(c, b, float(params.m_dFreq * 48000.0), false);
                                rig.m_Chain.SetGaindB(c, b, float(params.m_dGaindB), true);
                                rig.m_Chain.SetActive(c, b, bOn, false);
                                if (bOn)
                                    vSections[size_t(c)].push_back(DesignBiquad(params));
                            }
                        TSound v;
                        // A seed of its own for each channel makes swapped or mixed channels show
                        // up.
                        for (int c = 0; c < iChannels; ++c)
                            v.push_back(Noise(600, 0.5f, uint32_t(c + 1)));
                        // Run overwrites v, and the reference needs the untouched input.
                        const auto vIn = v;
                        // The rig interpolates, yet settings made before the first block must hold
                        // from its first frame; a fade at the start would count as a difference.
                        rig.Run(v, lBlock);
                        for (size_t c = 0; c < v.size(); ++c)
                            CHECK(Difference(v[c], Reference(vIn[c], vSections[c])) < 2e-5f);
                    }
}

TEST_CASE("Biquad chain: nothing clicks when a setting changes")
{
    // At the change bands 0 and 2 are on and band 1 is off. The last case swaps the all pass in
    // band 2 for a peak of 0 dB, which leaves the signal as it is: the level stays, but the phase
    // would jump. The lambdas capture nothing, so they convert to plain function pointers.
    const struct { const char* m_pWhat; void (*m_pChange)(CBiquadChain&); } aCases[] = {
        { "gain",         [](CBiquadChain& c) { c.SetGaindB(-1, 0, -12.0f, true); } },
        { "frequency",    [](CBiquadChain& c) { c.SetFrequency(-1, 0, 60.0f, true); } },
        { "band off",     [](CBiquadChain& c) { c.SetActive(-1, 0, false, false); } },
        { "band on",      [](CBiquadChain& c) { c.SetActive(-1, 1, true, false); } },
        { "gain to zero", [](CBiquadChain& c) { c.SetGaindB(-1, 0, 0.0f, true); } },
        { "type",         [](CBiquadChain& c) { c.SetType(-1, 0, eBQLowPass, true); } },
        { "type to one that does nothing", [](CBiquadChain& c) { c.SetGaindB(-1, 2, 0.0f, false); c.SetType(-1, 2, eBQPeak, true); } },
    };
    for (const auto& c : aCases)
        for (const bool bDouble : { false, true }) {
            CAPTURE(c.m_pWhat);
            CAPTURE(bDouble);
            TRig rig(1, 3, true, false);
            rig.m_Chain.SetDoublePrecision(bDouble);
            for (int b = 0; b < 3; ++b) {
                rig.m_Chain.SetType(-1, b, b == 2 ? eBQAllPass2 : eBQLowShelf2, false);
                rig.m_Chain.SetFrequency(-1, b, 200.0f, false);
                rig.m_Chain.SetGaindB(-1, b, 6.0f, true);
                rig.m_Chain.SetActive(-1, b, b != 1, false);
            }
            // A 50 Hz sine moves by 0.0066 a frame; louder through the shelf. Its second difference shows any click.
            const std::vector<float> vSine = Sine(512 * 12, 50.0f, 1.0f);
            std::vector<float> vAll;
            for (long b = 0; b < 12; ++b) {
                // Six blocks, 3072 frames, have gone by, so the change meets a settled filter in
                // the middle of the sine.
                if (b == 6)
                    c.m_pChange(rig.m_Chain);
                std::vector<std::vector<float>> vBlock(
                    1, std::vector<float>(vSine.begin() + 512 * b, vSine.begin() + 512 * (b + 1)));
                rig.Run(vBlock, 512);
                // The blocks are joined before the check, so a kink between two of them counts as
                // well.
                vAll.insert(vAll.end(), vBlock[0].begin(), vBlock[0].end());
            }
            CHECK(LargestBend(vAll, 512) < 0.012f); // a kink where a fade begins; a step would be tenths
        }
}

TEST_CASE("Biquad chain: a moving filter sounds the same in blocks of any length")
{
    for (const bool bDouble : { false, true }) {
        CAPTURE(bDouble);
        // Blocks of one frame give the finest steps a glide can take and serve as the measure for
        // blocks of 480.
        const auto Sweep = [=](long lBlock) {
            TRig rig(1, 1, true, false);
            rig.m_Chain.SetDoublePrecision(bDouble);
            rig.m_Chain.SetGlideTime(-1, 0, 100.0f);
            rig.m_Chain.SetQ(-1, 0, 3.0f, -3.0f, true);
            // v has to be copied here, before the first run overwrites vStart. 9600 frames hold
            // 100 whole periods of 500 Hz, so the second run carries on the sine without a step.
            std::vector<std::vector<float>> vStart{ Sine(9600, 500.0f, 1.0f) }, v = vStart;
            // This output is dropped; the run is there to settle the filter at its starting
            // frequency.
            rig.Run(vStart, lBlock);
            rig.m_Chain.SetFrequency(-1, 0, 1050.0f, true); // 0.5 % in 480 frames
            rig.Run(v, lBlock);
            return v;
        };
        CHECK(Difference(Sweep(480), Sweep(1)) < 1e-4f);
    }
}

TEST_CASE("Biquad chain: useless settings neither explode nor stay as NaN")
{
    // The loops try 900 combinations, with frequencies below zero, above half the sampling rate
    // and not a number at all.
    for (long lType = -1; lType <= 18; ++lType)
        for (const float fFreq : { 0.0f, -5.0f, 15000.0f, 1e9f, NAN })
            for (const float fQ : { 0.0f, 0.7f, 1e6f })
                for (const float fdB : { -38.0f, 0.0f, 40.0f }) {
                    CAPTURE(lType);
                    CAPTURE(fFreq);
                    CAPTURE(fQ);
                    CAPTURE(fdB);
                    TRig rig(1, 1, true, false, 44100.0f);
                    rig.m_Chain.SetFrequency(-1, 0, fFreq, false);
                    rig.m_Chain.SetQ(-1, 0, fQ, -3.0f, false);
                    rig.m_Chain.SetGaindB(-1, 0, fdB, false);
                    rig.m_Chain.SetType(-1, 0, lType, true);
                    const std::vector<float> v = rig.Impulse(3000);
                    // The comparison is false for NaN too, so one test covers values that are too
                    // large, infinite or undefined.
                    CHECK(std::all_of(v.begin(), v.end(), [](float f) { return std::abs(f) < 1e4f; }));
                }

    TRig rig(2, 2, true, false); // a bad input passes, and is over with the block
    // 61 frames are exactly one block of Run, so the second run below begins with the very next
    // block.
    std::vector<std::vector<float>> v(2, std::vector<float>(61));
    v[1][3] = NAN;
    rig.Run(v);
    v.assign(2, std::vector<float>(61, 0.5f));
    rig.Run(v);
    CHECK(std::isfinite(v[1][60]));
}

TEST_CASE("Biquad chain: single precision is exact enough for the lowest bands at the highest rates")
{
    for (const auto& [fFreq, fTo] : { std::pair(2.0f, 2.0f), { 40.0f, 40.0f }, { 40.0f, 50.0f }, { 2e4f, 2e4f } }) {
        CAPTURE(fFreq);
        CAPTURE(fTo);
        // Indexed by bDouble: 0 holds the single precision output, 1 the double precision one it
        // is measured against.
        std::vector<std::vector<float>> aOut[2];
        for (const bool bDouble : { false, true }) {
            TRig rig(1, 1, true, false, 192000.0f);
            rig.m_Chain.SetDoublePrecision(bDouble);
            rig.m_Chain.SetType(-1, 0, eBQPeak, false);
            rig.m_Chain.SetGaindB(-1, 0, 6.0f, false);
            rig.m_Chain.SetGlideTime(-1, 0, 1000.0f);
            rig.m_Chain.SetFrequency(-1, 0, fFreq, true);
            rig.m_Chain.Reset();
            // One frame goes through between the two frequencies, so the second is a change to a
            // chain that has already run. In the pair 40 to 50 Hz this puts the glide under test,
            // in the other pairs the frequency stays.
            rig.Impulse(1);
            rig.m_Chain.SetFrequency(-1, 0, fTo, true);
            auto& v = aOut[bDouble];
            v.assign(1, std::vector<float>(200000));
            for (size_t i = 0; i < v[0].size(); ++i)
                v[0][i] = float(0.5 * std::sin(2.0 * M_PI * 60.0 / 192000.0 * double(i)) +
                                0.3 * std::sin(2.0 * M_PI * 997.0 / 192000.0 * double(i)));
            rig.Run(v, 512);
        }
        // The error is a root mean square over a little more than a second: 1e-6 lies 120 dB below
        // full scale.
        double dError = 0.0;
        for (size_t i = 0; i < aOut[0][0].size(); ++i)
            dError += std::pow(double(aOut[0][0][i]) - aOut[1][0][i], 2);
        CHECK(std::sqrt(dError / 200000.0) < 1e-6);
    }
}

TEST_CASE("Biquad chain: a steep sweep over long blocks stays stable in single precision")
{
    TRig rig(1, 1, true, false, 96000.0f);
    rig.m_Chain.SetType(-1, 0, eBQHighPass, false);
    rig.m_Chain.SetQ(-1, 0, 10.0f, -3.0f, false);
    std::vector<std::vector<float>> v(1, std::vector<float>(512));
    float fPeak = 0.0f;
    for (int b = 0; b < 400; ++b) {
        // The target turns round with each block, so the filter is kept moving for all 400 blocks.
        rig.m_Chain.SetFrequency(-1, 0, b % 2 ? 40.0f : 45.0f, true);
        // Run left its output in v. After the impulse in the first block the input is silence, so
        // whatever sounds later comes from the filter's own state.
        std::fill(v[0].begin(), v[0].end(), 0.0f);
        if (b == 0)
            v[0][0] = 1.0f;
        rig.Run(v, 512);
        KeepLargest(fPeak, Peak(v[0]));
    }
    // The impulse passes the high pass at nearly its full height of 1, which leaves about 0.1 for
    // anything the sweep adds.
    CHECK(fPeak < 1.1f);
    CHECK(std::abs(v[0][511]) < 1e-3f);
}

TEST_CASE("Biquad chain: what sounds when a filter is turned down doesn't ring up")
{
    for (const long lType : { long(eBQLowPass), long(eBQPeak) })
        for (const long lBlock : { 16L, 64L, 512L }) {
            CAPTURE(lType);
            CAPTURE(lBlock);
            TRig rig(1, 1, true, false);
            rig.m_Chain.SetType(-1, 0, lType, false);
            rig.m_Chain.SetGaindB(-1, 0, 20.0f, false);
            rig.m_Chain.SetQ(-1, 0, 10.0f, -3.0f, false);
            std::vector<std::vector<float>> v(1);
            float fBefore = 0.0f;
            // The first pass lets the sine ring at the filter's own frequency; the second drops
            // the filter to 40 Hz with that energy still in its state. 9600 frames are 400 whole
            // periods of 2 kHz, so the input runs on smoothly.
            for (const float fHz : { 2000.0f, 40.0f }) {
                rig.m_Chain.SetFrequency(-1, 0, fHz, true);
                v[0] = Sine(9600, 2000.0f, 0.1f);
                rig.Run(v, lBlock);
                if (fHz == 2000.0f)
                    fBefore = Peak(v[0]);
            }
            // v holds the second pass by now, with the moment of the change at its start.
            CHECK(Peak(v[0]) < 1.2f * fBefore);
        }
}

TEST_CASE("Biquad chain: a steep pass moves through the whole range without passing a resonance")
{
    for (const long lType : { eBQLowPass, eBQHighPass })
        for (const long lBlock : { 61L, 512L })
            for (const float fGlide : { 0.0f, 20.0f }) {
                CAPTURE(lType);
                CAPTURE(lBlock);
                CAPTURE(fGlide);
                TRig rig(1, 8, true, false);
                for (int b = 0; b < 8; ++b) {
                    rig.m_Chain.SetType(-1, b, lType, false);
                    rig.m_Chain.SetGlideTime(-1, b, fGlide);
                }
                for (int i = 0; i < 10; ++i) {
                    // The eight sections are moved before the next run, so no block is processed
                    // with part of them at the old target.
                    for (int b = 0; b < 8; ++b)
                        rig.m_Chain.SetFrequency(-1, b, i % 2 ? 100.0f : 16000.0f, true);
                    std::vector<std::vector<float>> v{ Noise(4800, 0.5f) };
                    rig.Run(v, lBlock);
                    CHECK(Peak(v[0]) < 1.0f);
                }
            }
}

TEST_CASE("Biquad chain: primed, a high pass starts on a constant input without a step")
{
    TRig rig(1, 1, true, false);
    rig.m_Chain.SetType(-1, 0, eBQHighPass, false);
    rig.m_Chain.SetFrequency(-1, 0, 100.0f, true);
    // Prime comes after the design and puts the state where a long constant input of 0.5 would
    // have brought it. A high pass then answers with silence; from an empty state it would start
    // with a step of nearly 0.5.
    rig.m_Chain.Prime(0.5f, -1, 0);
    std::vector<std::vector<float>> v(1, std::vector<float>(300, 0.5f));
    rig.Run(v);
    CHECK(Peak(v[0]) < 1e-4f);
}

TEST_CASE("Biquad chain: a resonator band measures one frequency")
{
    TRig rig(1, 1, false, false);
    rig.m_Chain.SetDoublePrecision(true);
    rig.m_Chain.SetType(-1, 0, eBQResonator, false);
    rig.m_Chain.SetFrequency(-1, 0, 1000.0f, true);
    TSound v{ Sine(4800, 1000.0f, 0.25f) };
    rig.Run(v);
    // A sine of amplitude A over N frames measures A * N / 2, here 600. The 4800 frames hold 100
    // whole periods and arrive in blocks of 61, so the measurement has to build up across blocks.
    CHECK(rig.m_Chain.GortzelMagnitude(0, 0) == doctest::Approx(0.25 * 4800 / 2).epsilon(0.01));
}

TEST_CASE("Biquad chain: a low-pass prototype becomes a band pass of the wanted width")
{
    TRig rig(1, 2, false, false);
    float ai[2], bi[2], fGain;
    // One second-order low pass turns into two band-pass sections. The test stops on any other
    // count, because ai, bi and fGain are used below.
    REQUIRE(rig.m_Chain.GetAiBiLP2BP(1.4142f, 1.0f, 0.5f, ai[0], bi[0], ai[1], bi[1], fGain) == 2);
    for (int b = 0; b < 2; ++b) {
        rig.m_Chain.SetType(-1, b, eBQBandPass2, false);
        rig.m_Chain.SetAiBi(-1, b, ai[b], bi[b], false);
        rig.m_Chain.SetFrequency(-1, b, 1000.0f, true);
    }
    // The gains of a cascade multiply, so the correction for the whole filter goes to one section.
    rig.m_Chain.SetGain(-1, 0, fGain, true);
    const std::vector<float> v = rig.Impulse(8192);
    CHECK(std::abs(ResponsedB(v, 1000.0)) < 0.1);
    // 1.2808 - 1 / 1.2808 = 0.5, so the -3 dB points lie near 781 and 1281 Hz, 500 Hz apart around
    // the centre of 1000 Hz.
    for (const double d : { 1.0 / 1.2808, 1.2808 }) // half the width to either side of the centre: f - 1/f = 0.5
        CHECK(std::abs(ResponsedB(v, 1000.0 * d) + 3.0) < 0.15);
}

TEST_CASE("Biquad chain: designs cross to a running chain whole")
{
    TRig rig(2, 4, true, true);
    std::atomic<bool> bStop{ false };
    std::vector<std::thread> vThreads;
    // t is captured by value, as the loop goes on counting while the threads run; the rest is
    // shared by reference.
    for (int t = 0; t < 2; ++t)
        vThreads.emplace_back([&, t] {
            // Both threads write to the same four bands while the main thread processes. Type,
            // frequency and gain arrive as three separate changes, so the chain may meet any
            // mixture of them, but each design has to be complete in itself.
            for (int i = t; !bStop; ++i) {
                rig.m_Chain.SetType(-1, i % 4, i % 5 ? eBQPeak : eBQLowPass, true);
                rig.m_Chain.SetFrequency(-1, i % 4, i % 2 ? 30.0f : 18000.0f, true);
                rig.m_Chain.SetGaindB(-1, i % 4, i % 3 ? -12.0f : 0.0f, true);
            }
        });
    std::vector<std::vector<float>> v(2, std::vector<float>(128));
    float fPeak = 0.0f;
    for (int b = 0; b < 3000; ++b) {
        for (auto& vChannel : v)
            std::fill(vChannel.begin(), vChannel.end(), 0.5f);
        rig.Run(v, 32);
        for (const auto& vChannel : v)
            for (const float f : vChannel)
                KeepLargest(fPeak, f);
    }
    // The threads loop until they see this, so it must come before the joins.
    bStop = true;
    for (std::thread& thread : vThreads)
        thread.join();
    // Which settings meet is left to chance, so the limit is wide and catches a filter that blows
    // up on the constant 0.5.
    CHECK(fPeak < 20.0f);
}

TEST_CASE("Biquad chain: the path of a flat curve is short, a band's peak lies on it, and it fits any number of bands")
{
    TRig rig(1, 40, false, false);
    for (int b = 0; b < 40; ++b) {
        rig.m_Chain.SetType(-1, b, eBQPeak, false);
        rig.m_Chain.SetFrequency(-1, b, 100.0f * float(b + 1), true);
    }
    // The response keeps a pointer to the chain and is asked again after each change of gain,
    // without being built anew.
    CBiquadChainResponse response(&rig.m_Chain, 480, 20.0f, 20000.0f);
    long lCount;
    // GetXYPath sets both pointers. The test neither allocates nor frees the arrays, and fetches
    // them again with each path.
    float *pX, *pY;
    REQUIRE(response.GetXYPath(3, lCount, &pX, &pY) == 1);
    CHECK(lCount < 30);
    rig.m_Chain.SetGaindB(-1, 3, 12.0f, true);
    REQUIRE(response.GetXYPath(-1, lCount, &pX, &pY) == 1);
    // 480 points of the grid, one more for each of 40 bands and 2 to spare make 522 at the most.
    CHECK(lCount <= 480 + 40 + 2);
    CHECK(*std::max_element(pY, pY + lCount) == doctest::Approx(0.75).epsilon(0.002));
    // Points added for the bands have to be sorted in among those of the grid.
    CHECK(std::is_sorted(pX, pX + lCount));
    for (int b = 0; b < 40; ++b)
        rig.m_Chain.SetGaindB(-1, b, b % 2 ? 20.0f : -20.0f, true); // no point can be left out
    REQUIRE(response.GetXYPath(-1, lCount, &pX, &pY) == 1);
    CHECK(lCount <= 480 + 40 + 2);
}
