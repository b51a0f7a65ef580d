/*
 * Measures the modelled filter types through the cache: their slopes, their behaviour at onset, at
 * extreme settings and when drive sets in, and the ring modulator's carrier. Choose is the common
 * way in; it looks up a key and applies the mode and gain compensation that belong to it. The
 * tests then set cutoff, resonance and drive, connect buffers and process blocks, mostly with a
 * new cache for each case so that no state is carried over.
 */
#include "Sound.h"
#include "ToneProbe.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include <doctest/doctest.h>
#include <memory>
#include <random>
#include <string>

static CMMFilterType* Choose(CMMFilterCache& cache, long lKey, CProcData& procData, long lChannels = 1)
{
    // The look-up alone is not enough: several keys may share one model, so the mode has to be set
    // from the key's specification before use.
    CMMFilterType* pFilter = cache.GetFilter(lKey, procData, lChannels, 20.0f, 20000.0f, false, 0);
    REQUIRE(pFilter);
    pFilter->SetMode(CMMFilterCache::GetFilterSpec(lKey)->mode);
    pFilter->SetResonanceGainComp(CMMFilterCache::GetFilterSpec(lKey)->resonanceGainComp);
    return pFilter;
}

TEST_CASE("Modelled filters: pass band, slope and side of every choice")
{
    // The cutoff is 1 kHz; gains in dB at 125 Hz, 250 Hz, 4 kHz and 8 kHz: the flat side near 0, the other falling by
    // so much an octave; band-passes fall on both sides
    const struct { long m_lKey; double m_dSlopeLow, m_dSlopeHigh; } aCases[] = {
        { eType_LP2_SVF, 0, 12 }, { eType_LP2_XP, 0, 12 }, { eType_LP2_MG, 0, 12 }, { eType_LP2_K20, 0, 12 }, { eType_LP2_Bee, 0, 12 },
        { eType_LP4_XP, 0, 24 }, { eType_LP4_MG, 0, 24 }, { eType_BP2_SVF, 6, 6 }, { eType_BP2_XP, 6, 6 }, { eType_BP2_MG, 6, 6 },
        { eType_BP2_K20, 6, 6 }, { eType_BP2_Bee, 6, 6 }, { eType_BP4_XP, 12, 12 }, { eType_BP4_MG, 12, 12 }, { eType_HP2_SVF, 12, 0 },
        { eType_HP2_XP, 12, 0 }, { eType_HP2_MG, 12, 0 }, { eType_HP2_K20, 6, 0 }, { eType_HP2_Bee, 12, 0 }, { eType_HP4_XP, 24, 0 },
        { eType_HP4_MG, 24, 0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(std::string(CMMFilterCache::GetEnumName(c.m_lKey)));
        // At 96 kHz the highest tone, 16 kHz, is far enough from half the rate for the slopes to
        // keep their shape.
        CProcData procData(512, 96000.0f, 32L);
        const auto Gain = [&](double dFreq) {
            // A new cache for each tone, so that nothing of the previous tone rings on in the
            // filter.
            CMMFilterCache cache;
            CMMFilterType* pFilter = Choose(cache, c.m_lKey, procData);
            pFilter->SetCutoff(float(std::log10(1000.0 / 20.0) / 3.0));
            return 20.0 * std::log10(ToneGain(procData, dFreq, [&](float* pIn, float* pOut, long) {
                       pFilter->SetInput(0, pIn);
                       pFilter->SetOutput(0, pOut);
                       pFilter->Process();
                   }));
        };
        // Each pair lies one octave apart, 62.5 and 125 Hz below the cutoff, 8 and 16 kHz above
        // it, so the difference of its gains is the slope in dB per octave.
        const double d125 = Gain(62.5), d250 = Gain(125.0), d4k = Gain(8000.0), d8k = Gain(16000.0);
        // The tolerance grows with the slope: 12 dB may be off by 0.2 * 12 + 1 = 3.4 dB, a flat
        // side by 1 dB.
        CHECK(std::abs(d250 - d125 - c.m_dSlopeLow) < 0.2 * c.m_dSlopeLow + 1.0);
        CHECK(std::abs(d4k - d8k - c.m_dSlopeHigh) < 0.2 * c.m_dSlopeHigh + 1.5);
        if (c.m_dSlopeLow == 0)
            CHECK(std::abs(d125) < 4.0);
        if (c.m_dSlopeHigh == 0)
            CHECK(std::abs(d8k) < 4.0);
    }
}

TEST_CASE("Modelled filters: one that begins amid sound doesn't overshoot, also with the cutoff close to half the rate")
{
    for (long lKey :
         { eType_HP2_SVF, eType_HP2_XP, eType_HP2_MG, eType_HP2_K20, eType_HP2_Bee, eType_HP4_XP, eType_HP4_MG })
        for (float fDrive : { 0.0f, 1.0f }) {
            CAPTURE(std::string(CMMFilterCache::GetEnumName(lKey)));
            CAPTURE(fDrive);
            CProcData procData(512, 44100.0f, 32L);
            CMMFilterCache cache;
            CMMFilterType* pFilter = Choose(cache, lKey, procData);
            // The top of the range, 20 kHz, with half the rate at 22.05 kHz.
            pFilter->SetCutoff(1.0f);
            pFilter->SetDrive(fDrive);
            float aIn[512], aOut[512], fPeak = 0.0f;
            // A constant from the very first sample acts as a step for a filter that starts empty,
            // and a high-pass lets the edge of a step through.
            std::fill_n(aIn, 512, 0.3f);
            pFilter->SetInput(0, aIn);
            pFilter->SetOutput(0, aOut);
            procData.BeginBlock(512);
            pFilter->Process();
            for (float f : aOut)
                fPeak = std::max(fPeak, std::abs(f));
            CHECK(fPeak < 2.0f);
        }
}

TEST_CASE("Synth filters: every choice that is built stays bounded at every setting, and falls silent again")
{
    // A fixed seed makes runs repeatable. The generator lives outside the loops, so the noise of
    // one case depends on the cases before it.
    std::mt19937 random(1);
    for (long lKey = 0; lKey < kNumTypeAndModes; ++lKey)
        for (float fFs : { 22050.0f, 48000.0f, 192000.0f })
            for (float fCutoff : { 0.0f, 0.5f, 1.0f })
                for (float fResonance : { 0.0f, 1.0f })
                    for (float fDrive : { 0.0f, 1.0f }) {
                        CProcData procData(512, fFs, 32L);
                        CMMFilterCache cache;
                        // Choices that yield no filter are skipped here, because Choose would fail
                        // the test on them.
                        if (!cache.GetFilter(lKey, procData, 2, 20.0f, 20000.0f, false, 0))
                            continue;
                        CAPTURE(std::string(CMMFilterCache::GetEnumName(lKey)));
                        CAPTURE(fFs);
                        CAPTURE(fCutoff);
                        CAPTURE(fResonance);
                        CAPTURE(fDrive);
                        CMMFilterType* pFilter = Choose(cache, lKey, procData, 2);
                        pFilter->SetCutoff(fCutoff);
                        pFilter->SetResonance(fResonance);
                        pFilter->SetDrive(fDrive);
                        float aIn[2][512], aOut[2][512] = {};
                        for (long c = 0; c < 2; ++c) {
                            pFilter->SetInput(c, aIn[c]);
                            pFilter->SetOutput(c, aOut[c]);
                        }
                        float fPeak = 0.0f;
                        // 509 frames end in the middle of a control block: 15 * 32 = 480, and 29
                        // are left. The length holds for all twelve calls of Process.
                        procData.BeginBlock(509);
                        for (int b = 0; b < 12; ++b) {
                            // Six blocks of random full-scale signs, then six of zeros; a filter
                            // that keeps growing on silence breaks the same bound.
                            for (auto& aChannel : aIn)
                                for (float& f : aChannel)
                                    f = b < 6 ? (random() & 1 ? 1.0f : -1.0f) : 0.0f;
                            pFilter->Process();
                            for (auto& aChannel : aOut)
                                for (long i = 0; i < 509; ++i)
                                    KeepLargest(fPeak, aChannel[i]);
                        }
                        CHECK(fPeak < 400.0f); // the plain state-variable types resonate by 40 dB
                    }
}

TEST_CASE("Ring modulator: the cutoff is the carrier's frequency, full resonance lets the signal through")
{
    CProcData data(512, 48000.0f, 32L);
    const std::unique_ptr<CMMFilterType> pFilter(
        CMMFilterType::createFilter(CMMFilterType::kRingMod, data, 2, 20.0f, 20000.0f, false, 0));
    // A constant input of 1 makes the output the carrier itself.
    std::vector<float> vIn(512, 1.0f), vLeft(512), vRight(512);
    pFilter->SetInput(0, vIn.data());
    pFilter->SetInput(1, vIn.data());
    pFilter->SetOutput(0, vLeft.data());
    pFilter->SetOutput(1, vRight.data());
    pFilter->SetCompatMode(1);
    // With the mapping set above, 0.475 * 120 + 12 is note 69.
    pFilter->SetCutoff(0.475f); // the note A at 440 Hz
    data.BeginBlock(512);
    pFilter->Process();
    // The phase advances before the first output, hence i + 1: sample 0 is already sin(2 * pi *
    // 440 / 48000) = 0.058.
    for (size_t i : { 0u, 20u, 100u, 511u })
        CHECK(vLeft[i] == doctest::Approx(std::sin(2.0 * M_PI * 440.0 * double(i + 1) / 48000.0)).epsilon(0.001));
    // Exactly equal, so both channels have to follow the same carrier phase.
    CHECK(vLeft == vRight);
    // Twice the full setting must act like the full one: the input comes back as 1, not as
    // something beyond it. Sample 100 leaves time for a glide.
    pFilter->SetResonance(2.0f);
    pFilter->Process();
    CHECK(vLeft[100] == doctest::Approx(1.0f));

    // A modulation that is no number for a moment
    std::vector<float> vMod(16, 0.0f);
    // One value per control block of 32, so this one belongs to samples 96 to 127. The carrier
    // must neither exceed its range nor fall silent for good.
    vMod[3] = NAN;
    pFilter->SetResonance(0.0f);
    pFilter->SetModulation(0, vMod.data());
    pFilter->Process();
    CHECK(Peak(vLeft) < 1.001f);
    CHECK(Peak(vLeft, 256) > 0.9f);
}

TEST_CASE("Modelled filters: drive that comes within a block doesn't thump")
{
    for (long lKey : { long(eType_LP2_XP), long(eType_LP4_MG), long(eType_LP2_K20), long(eType_LP2_Bee) }) {
        CAPTURE(std::string(CMMFilterCache::GetEnumName(lKey)));
        // The control block is as long as the whole block, so the drive has 512 samples in which
        // to move.
        CProcData procData(512, 48000.0f, 512L);
        CMMFilterCache cache;
        CMMFilterType* pFilter = Choose(cache, lKey, procData);
        pFilter->SetCutoff(1.0f);
        float aPeaks[60];
        for (int i = 0; i < 60; ++i) {
            std::vector<float> v(512, 0.02f), vOut(512);
            // A period of 64 samples fits 8 times into the block, so consecutive blocks join
            // without a step.
            for (size_t k = 0; k < 512; ++k)
                v[k] = 0.02f * std::sin(float(k) * float(M_PI) / 32.0f);
            pFilter->SetDrive(i < 30 ? 0.0f : 1.0f);
            procData.BeginBlock(512);
            pFilter->SetInput(0, v.data());
            pFilter->SetOutput(0, vOut.data());
            pFilter->Process();
            aPeaks[i] = Peak(vOut);
        }
        // Block 29 is the last without drive, block 59 the settled end with it. No block in
        // between may exceed the louder of the two by 6 percent or more; a thump would be a higher
        // peak on the way.
        CHECK(*std::max_element(aPeaks + 29, aPeaks + 60) < 1.06f * std::max(aPeaks[29], aPeaks[59]));
    }
}
