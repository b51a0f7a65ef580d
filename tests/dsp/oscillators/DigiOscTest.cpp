/*
 * Tests two wavetable oscillators, the built-in spectra, and the tables the second oscillator
 * plays. A spectrum is a row of harmonic levels, and a table is made from one or more such rows.
 * Both oscillators go through the same checks of tuning, aliasing, selection and morphing;
 * windowed sync and replacement during play are tested on the second alone. That one lets go of an
 * old table only in Process, and until then DeleteWavetable returns false and the table has to be
 * kept.
 */
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/DigiOsc2.h"
#include "dsp/oscillators/Listen.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("Built-in spectra")
{
    const float *p, *pBasic;
    int iWaves, iHarmonics;
    CHECK_FALSE(CRovuDuviGenerator::GetTableData(CRovuDuviGenerator::TWavetableType(2), p, iWaves, iHarmonics));
    REQUIRE(CRovuDuviGenerator::GetTableData(CRovuDuviGenerator::kBasic, pBasic, iWaves, iHarmonics));
    CHECK(iWaves == 6);
    // Harmonic n of row r is at r * 128 + n - 1, so this is the second harmonic of row 1, half of
    // the 0.54466 that the tuning test expects for the first.
    CHECK(pBasic[128 + 1] == doctest::Approx(0.27233));
    CHECK(pBasic[3 * 128 + 2] == doctest::Approx(-0.813144 / 9.0));
    REQUIRE(CRovuDuviGenerator::GetTableData(CRovuDuviGenerator::kStandard, p, iWaves, iHarmonics));
    CHECK(iWaves == 101);
    CHECK(iHarmonics == 128);
    const struct
    {
        int m_iRow, m_iBasic;
    } aSame[] = { { 0, 0 }, { 15, 4 }, { 20, 5 }, { 21, 2 } };
    for (const auto& c : aSame)
        CHECK(std::equal(p + c.m_iRow * 128, p + c.m_iRow * 128 + 128, pBasic + c.m_iBasic * 128));
    // The last two rows are the same, so the check for copies below stops at row 99.
    CHECK(std::equal(p + 99 * 128, p + 100 * 128, p + 100 * 128));

    const auto level = [&](int r) {
        double d = 0.0;
        for (int n = 0; n < 128; ++n)
            d += double(p[r * 128 + n]) * p[r * 128 + n];
        return 10.0 * std::log10(d);
    };
    for (int r = 0; r <= 100; ++r) {
        CAPTURE(r);
        int iEnd = 128;
        while (p[r * 128 + iEnd - 1] == 0.0f)
            --iEnd;
        CHECK((r == 0 ? iEnd == 1 : r == 62 ? iEnd == 100 : r == 87 ? iEnd == 82 : r == 91 ? iEnd == 84 : iEnd >= 127));
        CHECK(*std::min_element(p + r * 128, p + r * 128 + 128) >= 0.0f);
        CHECK(*std::max_element(p + r * 128, p + r * 128 + 128) <= 1.08285f);
        // Scanning stays even in level, apart from the fixed rows
        if (r > 1 && r != 15 && r != 16 && r != 20 && r != 21 && r != 22)
            CHECK(std::abs(level(r) - level(r - 1)) < 3.0);
        if (r > 0 && r < 100) { // varied, not copies
            double dDiff = 0.0;
            for (int n = 0; n < 128; ++n)
                KeepLargest(dDiff, double(p[r * 128 + n]) - p[r * 128 - 128 + n]);
            CHECK(dDiff > 0.001);
        }
    }
}

TEST_CASE("Wavetable oscillators: in tune and without folding")
{
    for (const bool bSecond : { false, true }) {
        // These are 440.9, 2784.7 and 13185 Hz. For the highest, the second harmonic at 26370 Hz
        // is past half the sample rate, so the fundamental alone may sound.
        for (const long lCycles : { 301L, 1901L, 9001L }) {
            CAPTURE(bSecond);
            CAPTURE(lCycles);
            TRig rig;
            CDigiOsc first(rig.m_Data);
            CDigiOsc2 second(rig.m_Data, 11);
            COscillator& osc = bSecond ? static_cast<COscillator&>(second) : first;
            first.SetWaveform(1);
            second.SetWaveform(1);
            osc.SetSemitone(-40.0f);
            osc.SetHertz(float(lCycles) * 48000.0f / 32768.0f);
            const auto v = rig.Run(osc, 32768, { 512, 100 });
            CHECK(std::abs(CentsOff(v, double(lCycles) / 32768.0)) < 0.02);
            CHECK(std::abs(Partial(v.data(), 32768, double(lCycles) / 32768.0)) ==
                  doctest::Approx(0.54466).epsilon(0.01));
            CHECK(NoiseFloorDb(v, lCycles, 0.5) < (bSecond ? -75.0 : -50.0));
        }
    }
}

TEST_CASE("Wavetable oscillators: selection and morphing")
{
    // Waves that are constant over the cycle would be silent, so each is a sine of its own level
    float aSpectra[5 * 2] = { 0.1f, 0, 0.2f, 0, 0.4f, 0, 0.8f, 0, 1.6f, 0 };
    const float aLevels[] = { 0.1f, 0.2f, 0.4f, 0.8f, 1.6f };
    // The level a morph position should give: 1.2 lies between waves 1 and 2, so 0.2 + 0.2 * (0.4
    // - 0.2) = 0.24. The index stops at 3 so that 4.0 still has an upper neighbour.
    const auto between = [&](double d) {
        const int i = std::min(int(d), 3);
        return aLevels[i] + (d - i) * (aLevels[i + 1] - aLevels[i]);
    };
    TRig rig;
    CDigiOsc first(rig.m_Data);
    CDigiOsc2 second(rig.m_Data, 11);
    float* const pTable = CDigiOsc::CreateWavetable(aSpectra, 5, 2);
    CDigiOscWavetable* const pTable2 = CDigiOsc2::CreateWavetable(aSpectra, 5, 2, 11);
    std::vector<float> vPosition(16), vShape(16);
    const auto play = [&](COscillator& osc) { // at the top of the sine
        osc.SetStartPhase(0.25f);
        osc.Start();
        return rig.Run(osc, 32)[0];
    };
    first.SetWaveform(5);
    first.SetWavetable(pTable, 5); // one wave less: the selection has to give way
    second.SetWaveform(5);
    second.SetWavetable(pTable2);
    CHECK(play(first) == doctest::Approx(1.6).epsilon(0.01));
    CHECK(play(second) == doctest::Approx(1.6).epsilon(0.01));
    CHECK_FALSE(CDigiOsc2::DeleteWavetable(pTable2));
    for (const long lWave : { 0L, 2L }) {
        // A modulation of 1 spans 4 waves and is added to the selected one: wave 2 and 0.3 give
        // 3.2, level 0.96. Values past either end stay at the last wave there, even 1e30.
        for (const float fPosition : { -1.0f, 0.0f, 0.3f, 0.5f, 1.0f, 7.0f, 1e30f }) {
            CAPTURE(lWave);
            CAPTURE(fPosition);
            std::fill(vPosition.begin(), vPosition.end(), fPosition);
            for (COscillator* pOsc : { static_cast<COscillator*>(&first), static_cast<COscillator*>(&second) }) {
                first.SetWaveform(lWave);
                second.SetWaveform(lWave);
                pOsc->SetModulation(1, vPosition.data());
                CHECK(play(*pOsc) ==
                      doctest::Approx(between(std::clamp(lWave + 4.0 * fPosition, 0.0, 4.0))).epsilon(0.01));
            }
        }
    }

    // From one control block to the next the second one glides, through neighbours or straight to a far wave
    const struct
    {
        // The half-way level tells the routes apart. From 1.8 to 2.4 it is that of position 2.1,
        // 0.44, where a straight fade would give 0.46. From 0.5 to 3.5 it is the mean of the two
        // end levels, (0.15 + 1.2) / 2 = 0.675, where position 2.0 would give 0.4.
        float m_fFrom, m_fTo, m_fHalfWay;
    } aMoves[] = { { 1.2f, 1.8f, 0.3f }, { 1.8f, 2.4f, 0.44f }, { 0.5f, 3.5f, 0.675f } };
    second.SetWaveform(0);
    second.SetSemitone(-40.0f);
    for (const auto& c : aMoves) {
        vPosition[0] = c.m_fFrom / 4.0f;
        vPosition[1] = c.m_fTo / 4.0f;
        second.Start();
        const auto v = rig.Run(second, 64);
        // A control block is 32 frames: frame 31 still has the first position, 47 is half-way
        // through the glide and 63 is its end.
        CHECK(v[31] == doctest::Approx(between(c.m_fFrom)).epsilon(0.01));
        CHECK(v[47] == doctest::Approx(c.m_fHalfWay).epsilon(0.01));
        CHECK(v[63] == doctest::Approx(between(c.m_fTo)).epsilon(0.01));
    }
    second.SetWavetable(nullptr);
    CHECK_FALSE(CDigiOsc2::DeleteWavetable(pTable2)); // still plays it
    // The oscillator needs one Process call to take the null and let go of the table.
    rig.Run(second, 1);
    CHECK(CDigiOsc2::DeleteWavetable(pTable2));
    first.SetWavetable(nullptr, 0);
    CDigiOsc::DeleteWavetable(pTable);
}

TEST_CASE("Wavetable oscillator: windowed sync")
{
    TRig rig;
    CDigiOsc2 osc(rig.m_Data, 11);
    std::vector<float> vSync(16, 1.0f); // 8 times
    osc.SetModulation(3, vSync.data());
    osc.SetSemitone(-40.0f);
    osc.SetHertz(101.0f * 48000.0f / 32768.0f);
    const auto v = rig.Run(osc, 32768);
    CHECK(std::abs(Partial(v.data(), 32768, 808.0 / 32768.0)) > 0.2);
    CHECK(NoiseFloorDb(v, 101, 0.5) < -60.0); // it repeats with the oscillator's own cycle
    for (size_t i = 1; i < v.size(); ++i)
        REQUIRE(std::abs(v[i] - v[i - 1]) < 0.4f); // no click at the restart
}

TEST_CASE("Wavetable: levels and longer spectra")
{
    float aLevels[64];
    const auto fill = [&](int n) {
        for (int i = 0; i < 64; ++i)
            aLevels[i] = i < n ? 1.0f / float(i + 1) : 7.0f;
    };
    fill(21);
    // 21 levels are too few to be carried on, and zeros follow them. The 7s from fill would show a
    // value left unwritten.
    CDigiOscWavetable::ExtendSpectrum(aLevels, 21, 64);
    CHECK(aLevels[21] == 0.0f);
    fill(40);
    // 40 levels are carried on in steps of 20, each quieter by 21 / 37 = 0.568: index 40 comes
    // from index 20, 0.568 / 21 = 0.027, and index 63 from index 23 by two steps.
    CDigiOscWavetable::ExtendSpectrum(aLevels, 40, 64);
    const float fFall = (1.0f / 37.0f) / (1.0f / 21.0f);
    CHECK(aLevels[40] == doctest::Approx(fFall / 21.0f));
    CHECK(aLevels[63] == doctest::Approx(fFall * fFall / 24.0f));

    const float* const pBasic = CRovuDuviGenerator::m_fBasicWavetable;
    const CRovuDuviDataSimple data(pBasic, 6, 128);
    const struct
    {
        int m_iLimit, m_iLevels;
    } aCases[] = { { 0, 14 }, { 200, 17 }, { 1, 1 }, { 100000, 20 } };
    for (const auto& c : aCases)
        CHECK(CDigiOscWavetable(&data, 10, c.m_iLimit).NumLevels() == c.m_iLevels);
    float aCopy[4] = { 9, 9, 9, 9 };
    // Row 6 is past the last row and a null target takes nothing: both give 0. A source with two
    // harmonics gives 2, and the rest of the target becomes 0.
    CHECK(data.GetHarmonicLevels(6, 4, aCopy) == 0);
    CHECK(data.GetHarmonicLevels(0, 4, nullptr) == 0);
    CHECK(CRovuDuviDataSimple(pBasic, 1, 2).GetHarmonicLevels(0, 4, aCopy) == 2);
    CHECK(aCopy[3] == 0.0f);
}

TEST_CASE("Wavetable: replaced and deleted while it plays")
{
    TRig rig;
    CDigiOsc2 osc(rig.m_Data, 8);
    std::vector<float> vBlock(512);
    osc.SetOutput(0, vBlock.data());
    rig.m_Data.BeginBlock(64);
    std::atomic<bool> bDone{ false };
    // The audio thread calls Process without a pause while this thread keeps changing the table,
    // so a change can fall at any point of a block.
    std::thread audio([&] {
        while (!bDone)
            osc.Process();
    });
    const float aSine[1] = { 1.0f };
    std::vector<CDigiOscWavetable*> vOld;
    for (int i = 0; i < 3000; ++i) {
        vOld.push_back(CDigiOsc2::CreateWavetable(aSine, 1, 1, 8));
        osc.SetWavetable(vOld.back());
        // A table may still be in use just after it was replaced. Those refused stay in the list
        // and are tried again in the next round.
        std::erase_if(vOld, [](CDigiOscWavetable* p) { return CDigiOsc2::DeleteWavetable(p); });
    }
    bDone = true;
    audio.join();
    osc.SetWavetable(nullptr);
    // The thread has ended, so this call is what takes the null and releases the last table.
    osc.Process();
    for (CDigiOscWavetable* p : vOld)
        CHECK(CDigiOsc2::DeleteWavetable(p));
}
