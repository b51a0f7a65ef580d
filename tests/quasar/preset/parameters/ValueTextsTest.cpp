/*
 * Checks how parameter values are turned into text and back. Tables pin single texts, and a sweep
 * shows each value of many forms, reads the text and shows the result again. Reading gives a value
 * from 0 to 1, or -1 if the text can't be understood. Note names and tempo times get round trips
 * of their own.
 */
#include "quasar/preset/parameters/NoteNames.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include <doctest/doctest.h>
#include <clocale>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar texts: values read as they should")
{
    // The numbers show the laws behind the texts. For kShowDB the value is cubed: 60 · log10(0.5)
    // = -18.06, shown as "-18.1". kShowLevelDB takes it as it is: 20 · log10(0.5) = -6.02.
    // kShowZoneDB lies 12 higher than the cubic law, so 0.630957 gives 0. A form that leaves
    // fields out gets their defaults.
    const struct
    {
        TValueForm m_Form;
        float m_fValue;
        char const* m_pText;
    } aCases[] = {
        { { kShowDB }, 0.0f, "-∞" },
        { { kShowDB }, 1.0f, "0" },
        { { kShowDB }, 0.5f, "-18.1" },
        { { kShowZoneDB }, 0.630957f, "0" },
        { { kShowZoneDB }, 1.0f, "12" },
        { { kShowDistortionGain }, 0.63f, "0.0016" },
        { { kShowDistortionGain }, 1.0f, "12" },
        { { kShowLevelDB }, 0.5f, "-6.02" },
        { { kShowAmplifierGain }, 0.5f, "0" },
        { { kShowAmplifierGain, 0, 0, false, false, true }, 0.5f, "-6.02" },
        { { kShowTime }, 1.0f, "20.00" },
        { { kShowTime }, 0.3f, "0.0520" },
        { { kShowTime, 0, 0, true }, 0.0f, "0" },
        { { kShowTime, 0, 0, true }, 1.0f, "8" },
        { { kShowWait }, 1.0f, "∞" },
        { { kShowWait }, 0.999f, "8" },
        { { kShowRemixRate }, 1.0f, "Off" },
        { { kShowRemixRate }, 0.5f, "1/4T" },
        { { kShowPhase }, 1.0f, "Random" },
        { { kShowTempo }, 0.0f, "None" },
        { { kShowSpeed }, 0.00025f, ".05" },
        { { kShowSpeed }, 0.25f, "50.0" },
        { { kShowSpeed }, 0.5f, "100.0" },
        { { kShowHz }, 0.0f, "16" },
        { { kShowHz }, 0.5f, "523" },
        { { kShowHz }, 1.0f, "20000" },
        { { kShowArpRate, 0, 0, true }, 0.5f, "1/4T" },
        { { kShowArpRate }, 0.0f, "256.0000" },
        { { kShowDelayTime }, 0.0f, "32.0000" },
        { { kShowDelayTime }, 1.0f, "0.0833" },
        { { kShowPhaserRate, 0, 0, true }, 0.0f, "8" },
        { { kShowPhaserRate }, 0.0f, "0" },
        { { kShowPartials }, 1.0f, "600" },
        { { .m_eKind = kShowRangeLog, .m_fMin = 1.1f, .m_fMax = 10, .m_fBase = 200 }, 0.0f, "1.1" },
        { { .m_eKind = kShowRangeLog, .m_fMin = 1.1f, .m_fMax = 10, .m_fBase = 200 }, 1.0f, "10" },
        { { kShowRangeInt, 0, 200 }, 0.5f, "100" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_Form.m_eKind);
        CHECK(displayValue(c.m_Form, c.m_fValue) == c.m_pText);
    }
    CHECK(displayAdditiveRippleGroup(0) == "All");
    CHECK(displayAdditiveRippleGroup(0.5f) == "No Octaves");
    CHECK(displayAdditiveRippleGroup(1) == "Random");
}

TEST_CASE("Quasar texts: every text that a value shows leads to a value that shows it")
{
    // The loop counts through the enumerators by number, so a kind declared outside this span
    // isn't swept.
    for (int iKind = kShowPercent; iKind <= kShowHzOrNote; ++iKind)
        for (int iForm = 0; iForm < 2; ++iForm) {
            // The second form turns on all three flags and widens the range, so each kind is swept
            // plain and synced.
            const TValueForm form = { ParamDisplay(iKind),
                                      iKind == kShowTimeMs ? 0.01f : 1.1f,
                                      iForm ? 10.0f : 2.0f,
                                      iForm > 0,
                                      iForm > 0,
                                      iForm > 0,
                                      16,
                                      200 };
            for (int i = 0; i <= 2000; ++i) {
                const std::string sText = displayValue(form, float(i) / 2000);
                // A form may show nothing for a value, and an empty text has no way back.
                if (sText.empty() || (iKind == kShowSpeed && sText == "100")) // the same as "100.0"
                    continue;
                const float fValue = convertValue(form, sText);
                // Texts are compared, not values, since rounding lets many neighbouring values
                // share one text. A result a little above 1 is brought back to 1 first.
                const std::string sAgain = displayValue(form, std::fmin(fValue, 1.0f));
                if (fValue < 0 || sAgain != sText) {
                    FAIL_CHECK("kind " << iKind << std::string(iForm ? " synced" : "") << ", " << float(i) / 2000
                                       << ": " << sText << " became " << sAgain << " at " << fValue);
                    // Leaves the sweep of this form only, so a broken kind reports its first bad
                    // value instead of up to 2001 of them.
                    break;
                }
            }
        }
}

TEST_CASE("Quasar texts: what can't be read, and what can in spite of its unit or the locale")
{
    char const* pBefore = std::setlocale(LC_ALL, nullptr);
    // Copied at once, because the next setlocale call may overwrite the string that pBefore points
    // to.
    const std::string sBefore = pBefore ? pBefore : "C";
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    // German writes a decimal comma; the point has to work in both directions all the same.
    CHECK(convertValue({ kShowPercent }, "12.5 %") == 0.125f);
    CHECK(displayValue({ kShowPercent }, 0.125f) == "12.50");
    // The locale belongs to the whole process, so it is put back before other checks run.
    std::setlocale(LC_ALL, sBefore.c_str());
    CHECK(convertValue({ kShowArpRate, 0, 0, true }, "1/4t") == convertValue({ kShowArpRate, 0, 0, true }, "1/4T"));
    CHECK(convertValue({ kShowTempo }, "NONE") == 0.0f);
    for (char const* pText : { "abc", "nan", "inf", "" })
        CHECK(convertValue({ kShowPercent }, pText) == -1.0f);
    // The space at the end makes this unreadable, while the percent sign above is passed over.
    CHECK(convertValue({ kShowRate, 0, 0, true }, "1/4 ") == -1.0f);
    CHECK(convertValue({ kShowNote }, "H3") == -1.0f);
    // The cubic law would give 10^(-140/60) = 0.0046; so low a level has to be read as exactly 0.
    CHECK(convertValue({ kShowDB }, "-140") == 0.0f);
    // The upper half runs evenly from 60 to 600: (300 - 60) / 1080 = 0.222 above the middle.
    CHECK(convertValue({ kShowPartials }, "300") == doctest::Approx(0.5 + 240 / 1080.0));
}

TEST_CASE("Quasar texts: note names")
{
    // Octaves start at -2, so a note is 12 · (octave + 2) + semitone: A#-1 is 12 + 10 = 22, and
    // Cb4 is 72 - 1 = 71.
    const struct
    {
        char const* m_pName;
        int m_iNote;
    } aCases[] = { { "C3", 60 }, { "c3", 60 }, { "A#-1", 22 }, { "Cb4", 71 }, { "C -2", 0 }, { "H2", -1 }, { "", -1 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        CHECK(stringToMidiPitch(c.m_pName) == c.m_iNote);
    }
    // The padded spelling must be readable too, for all 128 notes.
    for (int iNote = 0; iNote < 128; ++iNote)
        for (bool bPad : { false, true })
            CHECK(stringToMidiPitch(midiPitchToString(iNote, bPad)) == iNote);
    CHECK(midiPitchToString(61, true) == "C#3");
    CHECK(midiPitchToString(-1, true) == "");
}

TEST_CASE("Quasar texts: times that follow the tempo")
{
    CHECK(ahdsrLfoTimeWithSync(1, 120) == 16);
    CHECK(ahdsrLfoTimeWithSync(0, 120) == 0);
    // The way back is given no tempo here. The 24 steps lie 1/23 apart, from 0 to 1.
    for (int i = 0; i <= 23; ++i)
        CHECK(convertAhdsrLfoTimeWithSyncToParam(ahdsrLfoTimeWithSync(float(i) / 23, 120)) ==
              doctest::Approx(i / 23.0));
}
