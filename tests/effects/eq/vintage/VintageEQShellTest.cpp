/*
 * Tests the vintage equalizers as a host sees them, by parameter numbers, names, displayed texts
 * and stored settings. Name() and Text() turn the shell's character buffers into strings for
 * comparison. One test loads a setting in an older layout and follows the converted detune into
 * the band names, another converts gains to text and back, and the last turns one control at a
 * time and compares the sound with that of an untouched copy.
 */
#include "../../OldSetting.h"
#include "Sound.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <string>

// Parameters, by the numbers that songs store
enum : int { kHighestBand = 1 }; // of the graphic one
enum : int { kConsoleHighGain = 1, kConsoleMidGain };

CPlugInShell* NewInstanceCVintageGraphicEQShell();
CPlugInShell* NewInstanceCVintageConsoleEQShell();
CPlugInShell* NewInstanceCVintageTubeEQShell();

static std::string Name(CPlugInShell& plugIn, long lIndex)
{
    char aName[64];
    plugIn.CtrlGetName(lIndex, aName, sizeof aName);
    return aName;
}
// Shows the control at its present position, so set the value first.
static std::string Text(CPlugInShell& plugIn, long lIndex)
{
    char aText[64];
    plugIn.CtrlGetValueString(lIndex, aText, sizeof aText, plugIn.CtrlGetFaderPosition(lIndex));
    return aText;
}

TEST_CASE("Vintage Graphic EQ: bands are named after where the detune moves them, also that of old settings")
{
    CTestPlugIn eq(NewInstanceCVintageGraphicEQShell());
    const auto names = [&] {
        std::string s;
        // Parameter 10 is the lowest band and parameter 1 the highest, hence the way down.
        for (long i = 10; i > 0; --i)
            s += Name(*eq, i) + " ";
        return s;
    };
    CHECK(names() == "31 63 125 250 500 1.0K 2.0K 4.0K 8.0K 16.0K ");
    std::vector<float> vValues(17);
    constexpr int kDetune = 12;
    // Old settings hold a frequency here, the new parameter semitones: 12 * log2(2000 / 1000) =
    // 12, an octave up for all bands.
    vValues[kDetune] = 2000.0f; // where the 1 kHz band was to be
    const std::vector<char> vSetting = Setting(*eq, vValues);
    CHECK(eq->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(eq->CtrlValue(kDetune) == 12.0f);
    CHECK(names() == "62 126 250 500 1000 2.0K 4.0K 8.0K 16.0K 32.0K ");
    eq->CtrlSetValue(kDetune, -1.0f);
    // A semitone down from 1 kHz: 1000 * 2^(-1/12) = 944.
    CHECK(Name(*eq, 5) == "944");
}

TEST_CASE("Vintage EQs: gains are shown as the hardware has them")
{
    CTestPlugIn graphic(NewInstanceCVintageGraphicEQShell()), console(NewInstanceCVintageConsoleEQShell());
    graphic->CtrlSetValue(kHighestBand, -3.0f);
    CHECK(Text(*graphic, kHighestBand) == "-1.5");
    console->CtrlSetValue(kConsoleHighGain, -0.46f);
    CHECK(Text(*console, kConsoleHighGain) == "-6.6");
    long lPosition = 0;
    // The way back, from typed text over the fader position to the value. The scales differ
    // between controls: 0.46 is 6 for the middle gain, but 6.6 for the high one.
    REQUIRE(console->CtrlMapStringToFaderPos(kConsoleMidGain, "6", lPosition));
    console->CtrlSetFaderPosition(kConsoleMidGain, lPosition, kSourceUser);
    CHECK(console->CtrlValue(kConsoleMidGain) == doctest::Approx(0.46));
}

TEST_CASE("Vintage EQs: every control is heard")
{
    // m_lSilent is the parameter to pass over. 0 passes over none, since the ranges start at 1 or
    // 2.
    const struct { CPlugInShell* (*m_pfnNew)(); long m_lFirst, m_lLast; long m_lSilent; } aCases[] = {
        { NewInstanceCVintageTubeEQShell, 2, 23, 17 }, // Dip Q moves nothing in the hardware's circuit
        { NewInstanceCVintageGraphicEQShell, 1, 16, 0 },
        { NewInstanceCVintageConsoleEQShell, 1, 15, 0 },
    };
    for (const auto& c : aCases)
        for (long i = c.m_lFirst; i <= c.m_lLast; ++i) {
            const auto play = [&](bool bOther) {
                CTestPlugIn eq(c.m_pfnNew());
                // A range of 100 gives position 66. Controls with a range of 3 or less keep the
                // position that they start with.
                for (long k = c.m_lFirst; k <= c.m_lLast; ++k) // everything in the middle, switches on
                    if (eq->CtrlGetRange(k) > 3)
                        eq->CtrlSetFaderPosition(k, eq->CtrlGetRange(k) * 2 / 3, kSourceUser);
                // Any position but 0 goes to 0, and 0 goes to 1, so the control is sure to differ
                // from the reference.
                if (bOther)
                    eq->CtrlSetFaderPosition(i, eq->CtrlGetFaderPosition(i) ? 0 : 1, kSourceUser);
                eq->Reset();
                TSound sound;
                for (int b = 0; b < 20; ++b) {
                    // The seed depends on the block alone, so both runs hear the same noise and a
                    // difference can come only from the control.
                    std::copy_n(Noise(512, 0.5f, uint32_t(b + 1)).data(), 512, eq.m_vIn[0].data());
                    eq.Run(512);
                    sound.push_back(eq.m_vOut[0]);
                }
                return sound;
            };
            CAPTURE(i);
            // Parameters whose names end in " EQ" are not tested for a difference either.
            if (i != c.m_lSilent && !Name(*CTestPlugIn(c.m_pfnNew()), i).ends_with(" EQ"))
                CHECK(Difference(play(true), play(false)) > 1e-3f);
        }
}
