/*
 * Measures small recursive filters by what they do to impulses, sines and silence. Impulse
 * responses are turned into dB at single frequencies and compared with design values or with the
 * filter's own curve. Changes of settings are followed block by block, to see how long a glide
 * takes and whether it clicks. Other checks make sure that a delay line forgets old sound and that
 * resonance stays bounded.
 */
#include "Response.h"
#include "dsp/RangeCheck.h"
#include "dsp/filters/Biquad.h"
#include "dsp/filters/CombFilter.h"
#include "dsp/filters/FirstOrderPass.h"
#include "dsp/filters/SingleBandBiquadChain.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include <algorithm>
#include <doctest/doctest.h>

// Runs frame by frame and so needs no buffers or BeginBlock; the filter goes on from the state and
// design its last block left. For a CBiquad this function is preferred to the template of the same
// name.
static std::vector<float> ImpulseOf(CBiquad& biquad, long lFrames)
{
    std::vector<float> v(size_t(lFrames), 0.0f);
    for (long i = 0; i < lFrames; ++i)
        v[size_t(i)] = biquad.ProcessFrame(i ? 0.0f : 1.0f);
    return v;
}

TEST_CASE("Biquad: gain of each type, and a glide that ends on the design")
{
    // The test sets only type and gain, so frequency and Q are the defaults; the values place the
    // corner at 1 kHz. A shelf has half its dB there: 4.5 of 9. Playback and cutting mirror each
    // other at 10 kHz, -13.73 against 13.73 dB.
    const struct { const char* m_pWhat; int32_t m_iType; float m_fdB; double m_dFreq, m_ddB; } aCases[] = {
        { "low pass",                 0,  0.0f,  1000.0,  -3.0 },
        { "high pass",                2,  0.0f,  1000.0,  -3.0 },
        { "peak",                     4,  9.0f,  1000.0,   9.0 },
        { "high shelf, middle",       6,  9.0f,  1000.0,   4.5 },
        { "huge high shelf, below",   6, 40.0f,    50.0,   0.4 },
        { "low shelf",                8, -9.0f,    20.0,  -9.0 },
        { "all pass, far up",        11,  0.0f, 20000.0,   0.0 },
        { "record playback, 1 kHz",  14,  0.0f,  1000.0,   0.0 },
        { "record playback, 20 Hz",  14,  0.0f,    20.0,  19.27 },
        { "record playback, 10 kHz", 14,  0.0f, 10000.0, -13.73 },
        { "record cutting, 10 kHz",  13,  0.0f, 10000.0,  13.73 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        CProcData procData(512, 48000.0f, 0.0004f);
        CBiquad biquad(procData, 20.0f);
        biquad.SetType(c.m_iType);
        biquad.SetGaindB(c.m_fdB);
        // Silence lets the 20 ms glide run out without leaving anything in the filter's memory, so
        // the impulse afterwards meets the finished design.
        std::vector<float> vSilence(512);
        biquad.SetInput(0, vSilence.data());
        biquad.SetOutput(0, vSilence.data());
        for (int b = 0; b < 3; ++b) { // the glide of 960 frames ends in the second block
            procData.BeginBlock(512);
            biquad.Process();
        }
        CHECK(std::abs(ResponsedB(ImpulseOf(biquad, 16384), c.m_dFreq) - c.m_ddB) < 0.25);
    }
}

TEST_CASE("Biquad: a block gives what single frames give, also while it glides")
{
    // 5 ms are 240 frames, so the block of 512 holds both the glide and the settled part.
    CProcData procData(512, 48000.0f, 0.0004f);
    CBiquad one(procData, 5.0f), other(procData, 5.0f);
    std::vector<float> v(512);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i % 37) / 37.0f;
    // The first filter works in place, so the second needs its own copy of the input.
    const std::vector<float> vIn = v;
    one.SetFrequency(5000.0f);
    other.SetFrequency(5000.0f);
    one.SetInput(0, v.data());
    one.SetOutput(0, v.data());
    procData.BeginBlock(512);
    one.Process();
    // The second filter gets the same input one frame at a time. Its coefficients must move on the
    // same frames as in the block, or the results drift apart during the glide.
    for (size_t i = 0; i < v.size(); ++i)
        CHECK(v[i] == doctest::Approx(other.ProcessFrame(vIn[i])).epsilon(1e-5));
    // In a recursive filter a NaN would feed itself forever; the very next frame already has to be
    // finite.
    other.ProcessFrame(NAN); // must not stay
    CHECK(std::isfinite(other.ProcessFrame(0.0f)));
}

TEST_CASE("Single-band chain: each mode has its own shape, and keeps what was set for others")
{
    using namespace SingleBandBiquadChain;
    // Each order adds about 6 dB per octave. Order 3 two octaves below the corner gives 3 * 2 *
    // 6.02 = 36.1 dB, and order 8 one octave below gives 48.2. At the corner it is 3 dB whatever
    // the order, as the case with order 6 shows.
    const struct { Mode m_eMode; int m_iOrder; double m_dFreq, m_ddB; } aCases[] = {
        { eLowCut,    3,   250.0, -36.1 }, { eLowCut,   8,  500.0, -48.2 }, { eLowCut,    1,  8000.0, 0.0 },
        { eHighCut,   2,  4000.0, -25.0 }, { eHighCut,  6, 1000.0,  -3.0 }, { eHighCut,   4,   100.0, 0.0 },
        { eLowShelf,  4,    20.0,   6.0 }, { eHighShelf, 4, 20000.0, 6.0 }, { ePeak,      4,  1000.0, 6.0 },
    };
    // One chain serves all the cases, so each starts with what the one before has set. Before any
    // mode is chosen it has to be flat.
    CSingleBandBiquadChainFX fx(48000.0f, 2, 512, false);
    CHECK(ResponsedB(ImpulseOf(fx, 1024, 2), 1000.0) == doctest::Approx(0.0));
    for (const auto& c : aCases) {
        CAPTURE(int(c.m_eMode));
        CAPTURE(c.m_iOrder);
        // Each setter is called in each mode, also those the mode has no use for, such as the gain
        // of a cut. They must not bend the curve.
        fx.GetChain()->SetFilterMode(c.m_eMode);
        fx.GetChain()->SetFrequency(1000.0f);
        fx.GetChain()->SetOrder(c.m_iOrder);
        fx.GetChain()->SetQ(0.7071078f);
        fx.GetChain()->SetShelfQ(0.7f);
        fx.GetChain()->SetGain(6.0f);
        fx.GetChain()->SetOrder(5); // no such order: changes nothing
        fx.Reset();
        CHECK(std::abs(ResponsedB(ImpulseOf(fx, 16384, 2), c.m_dFreq) - c.m_ddB) < 0.6);
    }
}

TEST_CASE("First-order passes: 3 dB at the frequency, 6 dB per octave and section; the curve tells the same")
{
    for (const bool bHigh : { false, true })
        for (const int iOrder : { 1, 2, 5, 12 }) {
            CAPTURE(bHigh);
            CAPTURE(iOrder);
            CHighPass high(48000.0f, 2, 2);
            CLowPass low(48000.0f, 2, 2);
            // The cast gives both branches the same type; the two classes by themselves have no
            // common one to refer to. Below 12 the order is passed with 0.7 added, as 2.7 for 2,
            // while the limits further down count whole sections.
            CFirstOrderPass& fx = bHigh ? static_cast<CFirstOrderPass&>(high) : low;
            // Not processed yet: no time
            CHECK(fx.Coefficients(1000.0f, float(iOrder) + 0.7f * (iOrder < 12), 20.0f) == kOutOfRange);
            // Twelve equal sections with their corner at 1 kHz would be 36 dB down there. To stay
            // at 3 dB, the corner of the sections has to move with the order.
            const std::vector<float> v = ImpulseOf(fx, 16384, 2);
            CHECK(std::abs(ResponsedB(v, 1000.0) + 3.0) < 0.6);
            const double dFar = bHigh ? 50.0 : 10000.0;
            // The curve takes each frequency as a pair, sine and cosine of its angle per frame,
            // and is multiplied onto the gain passed in, hence the 1.
            float aSinCos[2] = { float(std::sin(2.0 * M_PI * dFar / 48000.0)),
                                 float(std::cos(2.0 * M_PI * dFar / 48000.0)) },
                  fGain = 1.0f;
            CHECK(fx.FrequencyResponse(&fGain, &fGain, aSinCos, 1) == 0);
            const double ddB = 20.0 * std::log10(fGain);
            CHECK(ddB < -9.0 * iOrder);
            // Further down, the rounding of the float samples weighs too much against so small a
            // level for a useful comparison.
            if (ddB > -110.0)
                CHECK(std::abs(ResponsedB(v, dFar) - ddB) < 0.3);
        }
}

TEST_CASE("First-order passes: a change glides over the set time and clicks neither then nor with the order")
{
    CLowPass fx(48000.0f, 1, 1);
    fx.Coefficients(200.0f, 2.0f, 100.0f);
    std::vector<float> vAll = Sine(512 * 120, 1000.0f, 1.0f);
    for (long b = 0; b < 120; ++b) {
        // In block 10 the corner jumps from 200 Hz to 15 kHz, which lets the sine through; in
        // block 90 only the order changes, from 2 to 5. Both times the sine keeps running, so a
        // step in the coefficients would show as a jump.
        if (b == 10)
            CHECK(fx.Coefficients(15000.0f, 2.0f, 100.0f) == 0);
        if (b == 90)
            CHECK(fx.Coefficients(15000.0f, 5.0f, 100.0f) == 0);
        float* p = vAll.data() + 512 * b; // in place
        TProcessInfo info(512 * b, 512, &p, &p);
        fx.Process(&info);
    }
    const auto PeakOf = [&](size_t uBlock) { return Peak(vAll, 512 * uBlock, 512 * (uBlock + 1)); };
    CHECK(PeakOf(9) < 0.1f);
    CHECK(PeakOf(10) < 0.9f); // 10 of about 460 ms
    // Block 70 starts 60 * 512 frames, or 640 ms, after the change, when the glide is over.
    CHECK(PeakOf(70) > 0.98f);
    CHECK(LargestJump(vAll, 512) < 0.135f); // a full-scale sine of 1 kHz moves by 0.131 a frame
}

TEST_CASE("First-order passes: the steeper one is, the sooner it arrives")
{
    for (const auto& [fOrder, bThere] : { std::pair(2.0f, false), { 12.0f, true } }) {
        CLowPass fx(48000.0f, 1, 1);
        fx.Coefficients(15000.0f, fOrder, 100.0f);
        std::vector<float> v = Sine(512 * 16, 1000.0f, 1.0f);
        for (long b = 0; b < 16; ++b) {
            // The corner falls from far above the sine to far below it. The last block starts 13 *
            // 512 frames later, about 139 ms: by then order 12 has removed the sine, while order 2
            // still lets some through.
            if (b == 2)
                fx.Coefficients(200.0f, fOrder, 100.0f);
            float* p = v.data() + 512 * b;
            TProcessInfo info(512 * b, 512, &p, &p);
            fx.Process(&info);
        }
        CHECK((Peak(v, 512 * 15) < 0.1f) == bThere);
    }
}

TEST_CASE("Comb: delays by the period of the modulated frequency, and plays no old sound after a pause")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    CCombFilter comb(procData);
    std::vector<float> v(512), vMod(512);
    // The pointers are set only once. That works because the blocks below refill the two vectors
    // and never resize them.
    comb.SetModulation(0, vMod.data());
    comb.SetInput(0, v.data());
    comb.SetOutput(0, v.data());
    comb.SetMix(1.0f);
    comb.SetFeedback(0.9f);
    comb.Reset();
    // Plays one block in place, with a constant modulation and at most one impulse in its first
    // frame, and returns the frame with the largest output.
    const auto Block = [&](float fMod, float fFirst) {
        std::fill(vMod.begin(), vMod.end(), fMod);
        std::fill(v.begin(), v.end(), 0.0f);
        v[0] = fFirst;
        procData.BeginBlock(512);
        comb.Process();
        return std::max_element(v.begin(), v.end()) - v.begin();
    };
    // One third of the way up is 200 Hz: 240 frames, and one for the interpolation
    CHECK(std::abs(Block(341.0f / 1024.0f, 1.0f) - 241) <= 1);
    // Interpolation may spread the echo over neighbouring frames, so its sum is checked rather
    // than a single peak.
    CHECK(v[240] + v[241] + v[242] == doctest::Approx(1.0).epsilon(0.2));

    // With feedback 0.9 the echoes die slowly. The impulse sent during the bypass must not turn up
    // either once the mix goes back to 1.
    comb.SetMix(0.0f);
    for (int b = 0; b < 60; ++b)
        Block(0.3f, 0.0f);
    Block(0.3f, 1.0f);
    CHECK(v[0] == 1.0f); // bypassed: untouched
    comb.SetMix(1.0f);
    for (int b = 0; b < 20; ++b) {
        Block(0.3f, 0.0f);
        CHECK(Peak(v) < 1e-6f);
    }
}

TEST_CASE("Steep filter: 60 dB per octave beside a flat pass band, bounded at full resonance")
{
    for (const bool bHigh : { false, true }) {
        CAPTURE(bHigh);
        CProcData procData(512, 48000.0f, 32L);
        CMMFilterCache cache;
        const long lKey = bHigh ? eType_HP10_SVF : eType_LP10_SVF;
        // Sends one impulse through the filter and returns all blocks in a row. The cache owns the
        // filter, so nothing is deleted here, and the second run asks for the same key again; the
        // Reset keeps the first one out of it.
        const auto Run = [&](float fResonance, float fLevel, long lBlocks) {
            CMMFilterType* pFilter = cache.GetFilter(lKey, procData, 2, 20.0f, 20000.0f, false, 0);
            REQUIRE(pFilter);
            pFilter->SetMode(CMMFilterCache::GetFilterSpec(lKey)->mode);
            // The cutoff is a position from 0 to 1 on a logarithmic scale over the three decades
            // from 20 Hz to 20 kHz: 1 kHz is log10(50) / 3 = 0.566.
            pFilter->SetCutoff(float(std::log10(1000.0 / 20.0) / 3.0));
            pFilter->SetResonance(fResonance);
            pFilter->SetDrive(0.5f);
            pFilter->Reset();
            std::vector<float> vAll, v(512);
            for (long b = 0; b < lBlocks; ++b) {
                std::fill(v.begin(), v.end(), 0.0f);
                v[0] = b ? 0.0f : fLevel;
                for (long c = 0; c < 2; ++c) {
                    pFilter->SetInput(c, v.data());
                    pFilter->SetOutput(c, v.data());
                }
                procData.BeginBlock(512);
                pFilter->Process();
                vAll.insert(vAll.end(), v.begin(), v.end());
            }
            return vAll;
        };
        // An impulse of 0.001 is small enough to keep the drive from bending the curve. It is also
        // -60 dB, which the 60 added to the pass band makes up for.
        const std::vector<float> vQuiet = Run(0.3f, 1e-3f, 16);
        const double dPass = ResponsedB(vQuiet, bHigh ? 12000.0 : 50.0) + 60.0;
        CHECK(std::abs(dPass) < 1.0);
        // Both pairs lie one octave apart in the stop band, so their difference is the slope,
        // wanted at -60 dB.
        CHECK(std::abs(ResponsedB(vQuiet, bHigh ? 250.0 : 4000.0) - ResponsedB(vQuiet, bHigh ? 500.0 : 2000.0) + 60.0) <
              8.0);
        // Full resonance and a strong impulse over 51200 frames, more than a second, give a
        // runaway time to grow. A NaN fails the comparison below as well.
        const std::vector<float> vLoud = Run(1.0f, 10.0f, 100);
        CHECK(std::all_of(vLoud.begin(), vLoud.end(), [](float f) { return std::abs(f) < 20.0f; }));
    }
}
