/*
 * Tests the four-pole and state-variable filters, whose coefficients follow modulation in control
 * blocks, and the fixed state-variable filter. Gains are measured with tones in dB, boundedness
 * with impulses, noise and NaN. GroupDifference carries the comparison of voices: it runs the same
 * settings and noise through filters processed together and through twins processed singly, and
 * returns how far the outputs part. The last test makes the same kind of comparison between a
 * stereo filter and two mono ones.
 */
#include "Sound.h"
#include "ToneProbe.h"
#include "dsp/synthfilters/FourPoleTV.h"
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include "dsp/synthfilters/StateVarFilter.h"
#include "dsp/synthfilters/StateVarTV.h"
#include <doctest/doctest.h>
#include <memory>
#include <random>

// Cutoff position of a frequency
static float PositionOf(double dFreq) { return float(std::log10(dFreq / 20.0) / 3.0); }
static double DB(double dGain) { return 20.0 * std::log10(dGain); }

TEST_CASE("Four-pole filter: slopes and unity gain at low frequencies")
{
    // Each mode adds one pole, worth 6 dB per octave.
    const struct
    {
        long m_lMode;
        double m_dSlope;
    } aCases[] = { { 0, 6.0 }, { 1, 12.0 }, { 2, 18.0 }, { 3, 24.0 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lMode);
        CProcData procData(512, 48000.0f, 32L);
        C4poleTV filter(procData);
        filter.SetMode(c.m_lMode);
        // PositionOf inverts 20 * 1000^p, so 500 Hz becomes log10(25) / 3 = 0.466.
        filter.SetCutoff(PositionOf(500.0));
        const auto Gain = [&](double dFreq) {
            return DB(ToneGain(procData, dFreq, [&](float* pIn, float* pOut, long) {
                filter.SetInput(0, pIn);
                filter.SetOutput(0, pOut);
                filter.Process();
            }));
        };
        CHECK(std::abs(Gain(30.0)) < 0.3);
        // Two and three octaves above the cutoff the slope is almost reached: one pole falls by 10
        // * log10(65 / 17) = 5.8 dB between these tones, which the 15 percent allow for.
        CHECK(std::abs(Gain(2000.0) - Gain(4000.0) - c.m_dSlope) < 0.15 * c.m_dSlope);
    }
}

// Runs noise through filters side by side and through the same ones one by one. Each four have buffers of their own.
template <class TFilter, class TMake, class TSet> static float GroupDifference(TMake&& make, TSet&& set, long lCount)
{
    // Samples of four voices are interleaved: frame n of lane k is at 4 * n + k. Eight voices
    // therefore take two sets of 4 * 512 samples, and their modulation two sets of 4 * 16 values,
    // one per control block of 32 frames.
    CProcData procData(512, 48000.0f, 32L);
    std::vector<std::unique_ptr<TFilter>> vGroup, vSingle;
    std::vector<float> vIn(8 * 512), vGroupOut(8 * 512), vOut(8 * 512), vCutoffMod(8 * 16), vResonanceMod(8 * 16);
    std::mt19937 random(1);
    // Offsets between 0 and 0.2 that differ from one control block and lane to the next, so a
    // voice that reads the wrong one is noticed.
    for (float& f : vCutoffMod)
        f = float(random() % 1000) * 0.0002f;
    for (float& f : vResonanceMod)
        f = float(random() % 1000) * 0.0002f;
    ICGen* apGroup[8];
    for (long j = 0; j < 8; ++j) {
        // Voice 6 belongs to the second set, lane 2. Its buffers are given by the start of the
        // set, not of the lane; the lane comes from the call of Process.
        const long lFour = j / 4;
        // Both twins are made and set alike and read the same input and modulation. Only their
        // outputs go to separate buffers.
        for (auto* pSet : { &vGroup, &vSingle }) {
            pSet->push_back(make(procData));
            TFilter& filter = *pSet->back();
            filter.SetInput(0, vIn.data() + 4 * 512 * lFour);
            filter.SetOutput(0, (pSet == &vGroup ? vGroupOut : vOut).data() + 4 * 512 * lFour);
            filter.SetModulation(0, vCutoffMod.data() + 4 * 16 * lFour);
            filter.SetModulation(1, vResonanceMod.data() + 4 * 16 * lFour);
            set(filter, j % 4);
        }
        // The filter stays where it is on the heap when the vector grows, so the pointer remains
        // valid.
        apGroup[j] = vGroup.back().get();
    }
    float fDifference = 0.0f;
    // Blocks of full, broken and minimal length follow one another without a reset, so differences
    // in the state left behind by one length show up in the next.
    for (long lFrames : { 512L, 100L, 1L, 333L, 512L }) {
        for (float& f : vIn)
            f = float(random() % 20001) * 0.0001f - 1.0f;
        procData.BeginBlock(lFrames);
        // With a list of nodes the second argument is the number of voices. In the single calls
        // below, which pass no list, it is the lane.
        vGroup[0]->Process(4, lCount, apGroup);
        for (long j = 0; j < lCount; ++j)
            vSingle[size_t(j)]->Process(4, j % 4, nullptr);
        // Voice 6 starts at 1 * 4 * 512 + 2 = 2050 and goes on in steps of 4. Lanes without a
        // running voice are not compared.
        for (long j = 0; j < lCount; ++j)
            for (long i = j / 4 * 4 * 512 + j % 4, n = 0; n < lFrames; ++n, i += 4)
                KeepLargest(fDifference, vGroupOut[size_t(i)] - vOut[size_t(i)]);
    }
    return fDifference;
}

TEST_CASE("Voices side by side sound like one by one")
{
    // A single voice, a group with a lane empty, a full one, and the same again with a second
    // group behind the first.
    for (long lCount : { 1L, 3L, 4L, 7L, 8L }) {
        CAPTURE(lCount);
        for (long lMode = 0; lMode < 4; ++lMode) {
            CAPTURE(lMode);
            CHECK(GroupDifference<C4poleTV>(
                      [](CProcData& procData) { return std::make_unique<C4poleTV>(procData); },
                      [=](C4poleTV& filter, long j) {
                          // Cutoff, resonance and fatness differ from lane to lane, so mixed-up
                          // lanes would not go unnoticed. The last lane's resonance reaches 1.2,
                          // beyond 1.
                          filter.SetMode(lMode);
                          filter.SetCutoff(0.2f * float(j + 1));
                          filter.SetResonance(0.4f * float(j) +
                                              (lMode == 0 ? 0.1f : 0.0f)); // without any, modes 0 and 1 are simpler
                          filter.SetFatness(0.3f * float(j));
                      },
                      lCount) < 1e-4f);
        }
        for (long lMode : { 0L, 6L, 10L, 14L }) {
            CAPTURE(lMode);
            CHECK(GroupDifference<CStateVarTV>(
                      [](CProcData& procData) { return std::make_unique<CStateVarTV>(procData, 2L); },
                      [=](CStateVarTV& filter, long j) {
                          filter.SetMode(lMode);
                          filter.SetCutoff(0.2f * float(j + 1));
                          filter.SetQ(0.2f * float(j));
                          // Falls from 1 to -0.2 over the lanes, so one group mixes both signs.
                          filter.SetGain(1.0f - 0.4f * float(j));
                      },
                      lCount) < 1e-4f);
        }
        if (lCount > 4) // the others take four
            continue;
        for (auto [eType, lMode] :
             { std::pair(CMMFilterType::kBee, 0L), { CMMFilterType::kOTA, 3L }, { CMMFilterType::kMS20, 1L } }) {
            CAPTURE(int(eType));
            CHECK(GroupDifference<CMMFilterType>(
                      [=](CProcData& procData) {
                          // The factory returns a raw pointer that its caller owns; the unique_ptr
                          // takes it over at once.
                          return std::unique_ptr<CMMFilterType>(
                              CMMFilterType::createFilter(eType, procData, 1, 20.0f, 20000.0f, false, 0));
                      },
                      [=](CMMFilterType& filter, long j) {
                          filter.SetMode(lMode);
                          filter.SetCutoff(0.2f * float(j + 1));
                          filter.SetResonance(0.2f * float(j));
                          filter.SetDrive(0.2f * float(j));
                      },
                      lCount) < 1e-4f);
        }
    }
}

TEST_CASE("State-variable filter: bounded at every cutoff and damping, with the widest of them too")
{
    for (long lLaw = 0; lLaw < 4; ++lLaw)
        for (long lMode = 0; lMode < CStateVarTV::kNumModes; ++lMode)
            for (float fQ : { 0.01f, 0.1f, 0.45f, 1.0f, 5.0f })
                for (float fCutoff : { 0.0f, 0.5f, 0.6f, 0.8f, 1.0f }) {
                    CAPTURE(lLaw);
                    CAPTURE(lMode);
                    CAPTURE(fQ);
                    CAPTURE(fCutoff);
                    CProcData procData(512, 44100.0f, 32L);
                    CStateVarTV filter(procData, 1);
                    filter.SetQMode(lLaw);
                    filter.SetMode(lMode);
                    filter.SetGain(lMode == CStateVarTV::kParEQMod ? -0.9f : 1.0f);
                    filter.SetQ(fQ);
                    filter.SetCutoff(fCutoff);
                    // An impulse: the 1 is heard in the first block only and is taken out of the
                    // input after it.
                    float aIn[512] = { 1.0f }, aOut[512] = {};
                    filter.SetInput(0, aIn);
                    filter.SetOutput(0, aOut);
                    procData.BeginBlock(512);
                    for (int i = 0; i < 20; ++i) {
                        filter.Process();
                        aIn[0] = 0.0f;
                    }
                    // Looks at the last sample after 20 blocks, about 0.23 s. A filter that grows
                    // has left the bound by then, one that merely rings has had time to decay.
                    // REQUIRE ends the test at the first bad combination.
                    REQUIRE(std::abs(aOut[511]) < 2.0f); // false for NaN as well
                }
}

TEST_CASE("State-variable filter: modes without resonance have none, whatever the quality and its law")
{
    for (long lMode : { CStateVarTV::kLowPassNoQ, CStateVarTV::kHighPassNoQ })
        for (long lLaw = 0; lLaw < 4; ++lLaw)
            for (float fQ : { 0.0f, 0.95f }) {
                CAPTURE(lMode);
                CAPTURE(lLaw);
                CAPTURE(fQ);
                CProcData procData(512, 48000.0f, 32L);
                CStateVarTV filter(procData, 1);
                filter.SetQMode(lLaw);
                filter.SetMode(lMode);
                filter.SetQ(fQ);
                filter.SetCutoff(PositionOf(1000.0));
                // Measured right at the cutoff, where two poles without resonance give 1 /
                // sqrt(2), or -3 dB, in the low-pass and the high-pass alike. A quality that got
                // through would move this value.
                const double dGain = DB(ToneGain(procData, 1000.0, [&](float* pIn, float* pOut, long) {
                    filter.SetInput(0, pIn);
                    filter.SetOutput(0, pOut);
                    filter.Process();
                }));
                CHECK(std::abs(dGain + 3.0) < 0.3);
            }
}

TEST_CASE("State-variable filter: what a resonance has stored doesn't burst out when it is turned down")
{
    using F = CStateVarTV;
    // One voice and a full group, because the two may take different paths through the filter.
    for (long lCount : { 1L, 4L })
        for (long lMode : { F::kNotch, F::kParEQ, F::kBandPassNorm, F::kLowPassNorm, F::kHighPassNorm, F::kParEQMod }) {
            CAPTURE(lCount);
            CAPTURE(lMode);
            CProcData procData(512, 48000.0f, 32L);
            std::vector<float> vIn(4 * 512), vOut(4 * 512);
            std::vector<std::unique_ptr<F>> vpFilters;
            ICGen* apNodes[4] = {};
            // For the three modes from kBandPassNorm to kHighPassNorm a setting of 0.1 is thus
            // passed on as 10. The range test relies on their values being consecutive.
            const auto setQ = [&](float f) { // these read the quality as its reciprocal
                for (const auto& p : vpFilters)
                    p->SetQ(lMode >= F::kBandPassNorm && lMode <= F::kHighPassNorm ? 1.0f / f : f);
            };
            for (long j = 0; j < lCount; ++j) {
                vpFilters.push_back(std::make_unique<F>(procData, 1));
                apNodes[j] = vpFilters.back().get();
                apNodes[j]->SetInput(0, vIn.data());
                apNodes[j]->SetOutput(0, vOut.data());
                vpFilters.back()->SetMode(lMode);
                // The same 200 Hz as the tone below, so the filter stores as much of it as it can.
                vpFilters.back()->SetCutoff(PositionOf(200.0));
            }
            setQ(1.0f);
            float fPeak = 0.0f;
            for (size_t b = 0; b < 120; ++b) {
                // After 100 blocks the tone has settled; the change then comes at once, and 20
                // more blocks show what it releases.
                if (b == 100)
                    setQ(0.1f);
                // Dividing by 4 gives all four lanes the same sample, and 512 * b carries the
                // phase on over the block border, so the input has no step that could be taken for
                // a burst.
                for (size_t i = 0; i < vIn.size(); ++i)
                    vIn[i] = 0.25f * float(std::sin(2.0 * M_PI * 200.0 / 48000.0 * double(512 * b + i / 4)));
                procData.BeginBlock(512);
                vpFilters[0]->Process(4, lCount, apNodes);
                // Lane 0 is used with one voice and with four, and the others hear the same tone.
                for (size_t i = 0; i < vOut.size(); i += 4)
                    KeepLargest(fPeak, vOut[i]);
            }
            CHECK(fPeak < 0.6f);
        }
}

TEST_CASE("Fixed state-variable filter: a setting above half the rate is the highest cutoff, not a low one")
{
    // Half the rate is 11025 Hz. A setting of 20000 Hz mirrored there would land at 2050 Hz, which
    // is why 2000 Hz is the setting it must differ from.
    CProcData procData(512, 22050.0f, 32L);
    // Each setting gets a new filter, and the gain is taken at 3 kHz, above the low cutoff and
    // below the high one.
    const auto Gain = [&](float fSetting) {
        CStateVarFilter filter(procData);
        filter.SetParameter(fSetting, 1.0f, 2.0f, CStateVarFilter::kLowPass);
        return DB(ToneGain(procData, 3000.0, [&](float* pIn, float* pOut, long) {
            filter.SetInput(0, pIn);
            filter.SetOutput(0, pOut);
            filter.Process();
        }));
    };
    CHECK(Gain(20000.0f) == doctest::Approx(Gain(9900.0f)).epsilon(0.01));
    CHECK(Gain(20000.0f) > Gain(2000.0f) + 1.0);
}

TEST_CASE("Fixed state-variable filter: what is no number doesn't stay, in any mode")
{
    CProcData procData(512, 48000.0f, 32L);
    // Relies on the modes being numbered without gaps from kHighPass to kDifference.
    for (long lMode = CStateVarFilter::kHighPass; lMode <= CStateVarFilter::kDifference; ++lMode) {
        CAPTURE(lMode);
        CStateVarFilter filter(procData);
        filter.SetParameter(1000.0f, 1.0f, 2.0f, lMode);
        // A whole block of NaN, so it also fills the output, from where an adding mode would take
        // it up again.
        std::vector<float> vIn(512, NAN), vOut(512);
        filter.SetInput(0, vIn.data());
        filter.SetOutput(0, vOut.data());
        procData.BeginBlock(512);
        filter.Process();
        std::vector<float> vSine = Sine(512, 1000.0f, 0.5f);
        filter.SetInput(0, vSine.data());
        std::fill(vOut.begin(), vOut.end(), 0.0f); // one mode adds to it
        filter.Process();
        // The lower bound rules out a filter that escapes the damage by falling silent.
        CHECK(Peak(vOut) > 0.05f);
        CHECK(Peak(vOut) < 10.0f);
    }
}

TEST_CASE("Wrapped filter types: stereo sounds like two mono filters, with drive and modulation too")
{
    for (long lKey : { 49L, 55L, 56L, 58L }) {
        CAPTURE(lKey);
        CProcData procData(512, 48000.0f, 32L);
        // A cache returns the same instance for the same key, so left and right need caches of
        // their own to keep separate states.
        CMMFilterCache stereo, left, right;
        std::vector<float> aIn[2], aOut[2], aMono[2], vMod(16, 0.1f);
        std::mt19937 random(1);
        CMMFilterType* apFilters[3] = { stereo.GetFilter(lKey, procData, 2, 20.0f, 20000.0f, false, 0),
                                        left.GetFilter(lKey, procData, 1, 20.0f, 20000.0f, false, 0),
                                        right.GetFilter(lKey, procData, 1, 20.0f, 20000.0f, false, 0) };
        for (CMMFilterType* pFilter : apFilters) {
            pFilter->SetMode(CMMFilterCache::GetFilterSpec(lKey)->mode);
            pFilter->SetCutoff(0.5f);
            pFilter->SetResonance(0.5f);
            pFilter->SetDrive(0.05f);
            // The same constant 0.1 for each of the 16 control blocks, on two of the modulation
            // inputs.
            pFilter->SetModulation(0, vMod.data());
            pFilter->SetModulation(2, vMod.data());
        }
        for (int c = 0; c < 2; ++c) {
            aIn[c].resize(512);
            aOut[c].resize(512);
            aMono[c].resize(512);
            for (float& f : aIn[c])
                f = float(random() % 20001) * 0.0001f - 1.0f;
            // Fetched again on purpose: the cache has to return the filter that apFilters[0]
            // points to, otherwise that one would run without this input.
            stereo.GetFilter(lKey, procData, 2, 20.0f, 20000.0f, false, 0)->SetInput(c, aIn[c].data());
            apFilters[0]->SetOutput(c, aOut[c].data());
            apFilters[1 + c]->SetInput(0, aIn[c].data());
            apFilters[1 + c]->SetOutput(0, aMono[c].data());
        }
        // 500 frames leave a last control block of 20, so the end of a block is compared as well.
        procData.BeginBlock(500);
        float fPeak = 0.0f;
        for (CMMFilterType* pFilter : apFilters)
            pFilter->Process();
        for (int c = 0; c < 2; ++c)
            for (size_t i = 0; i < 500; ++i) {
                KeepLargest(fPeak, aOut[c][i]);
                REQUIRE(std::abs(aOut[c][i] - aMono[c][i]) < 1e-4f);
            }
        // Two silent outputs would agree too, so there has to be sound.
        CHECK(fPeak > 0.1f);
    }
}
