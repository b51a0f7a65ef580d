#include "TestHome.h"
#include "platform/FileTools.h"
#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

namespace {
struct TNote
{
    int m_iKey, m_iVelocity, m_iStart, m_iEnd; // ticks, 96 a beat
};
}

// A tempo track, then one of four beats with these notes, one after the other
static std::string MidiFile(std::initializer_list<TNote> notes)
{
    std::string sTrack;
    int iNow = 0;
    const auto at = [&](int iTick, std::initializer_list<int> bytes) {
        const int iDelta = iTick - iNow;
        sTrack += char(0x80 | iDelta >> 7);
        sTrack += char(iDelta & 0x7F);
        for (const int i : bytes)
            sTrack += char(i);
        iNow = iTick;
    };
    for (const TNote& note : notes) {
        at(note.m_iStart, { 0x90, note.m_iKey, note.m_iVelocity });
        at(note.m_iEnd, { 0x80, note.m_iKey, 0 });
    }
    at(384, { 0xFF, 0x2F, 0 });
    const auto chunk = [](std::string const& sContent) {
        return "MTrk" + std::string{ 0, 0, char(sContent.size() >> 8), char(sContent.size()) } + sContent;
    };
    return std::string("MThd\0\0\0\6\0\1\0\2\0\x60", 14) + chunk(std::string("\0\xFF\x2F\0", 4)) + chunk(sTrack);
}

TEST_CASE("MIDI import: notes become steps of a sequencer and of a pattern")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/song.mid";
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    QuasarPreset& preset = *pPreset;
    SequencerSettings& seq = preset.sequencers[1];
    CHECK_FALSE(preset.importMidiToSeq(sPath, 1, true, false));
    REQUIRE(ReplaceFileContent(sPath, MidiFile({})));
    CHECK_FALSE(preset.importMidiToSeq(sPath, 1, true, false)); // nothing would be left

    // Sixteenths: three steps, a late one, two octaves above
    REQUIRE(ReplaceFileContent(sPath, MidiFile({ { 62, 127, 0, 72 }, { 72, 64, 78, 96 }, { 86, 32, 240, 264 } })));
    preset.sequencers[1].Shuff.m_fValue = 0.5f;
    REQUIRE(preset.importMidiToSeq(sPath, 1, false, true));
    CHECK(seq.NStep == 16);
    CHECK(seq.Quant == 24);
    CHECK(seq.Shuff.m_fValue == 0);
    // The steps come again and again
    const struct
    {
        int m_iStep;
        float m_fValue, m_fSwing;
        bool m_bTie;
    } aSteps[] = { { 0, 1 / 12.0f, 0.5f, true },  { 1, 1 / 12.0f, 0.5f, true }, { 2, 1 / 12.0f, 0.5f, false },
                   { 3, 0.5f, 0.75f, false },     { 4, 0, 0.5f, false },        { 10, 1, 0.5f, false },
                   { 16, 1 / 12.0f, 0.5f, true }, { 115, 0.5f, 0.75f, false } };
    for (const auto& step : aSteps) {
        CAPTURE(step.m_iStep);
        CHECK(seq.values[step.m_iStep] == doctest::Approx(step.m_fValue));
        CHECK(seq.swings[step.m_iStep] == doctest::Approx(step.m_fSwing));
        CHECK(seq.ties[step.m_iStep] == step.m_bTie);
    }

    REQUIRE(preset.importMidiToSeq(sPath, 1, true, false));
    CHECK(seq.values[3] == doctest::Approx(64 / 127.0f));
    seq.values[3] = 0.125f;
    seq.NStep = 7;
    REQUIRE(preset.importMidiToSeq(sPath, 1, false, false)); // only the timing
    CHECK(seq.values[3] == 0.125f);
    CHECK(seq.NStep == 7);
    CHECK(seq.swings[3] == doctest::Approx(0.75f));

    for (const auto& [iLength, iSteps] : { std::pair{ 16, 6 }, { 19, 12 }, { 22, 24 }, { 25, 48 }, { 28, 96 } }) {
        seq.Dur = iLength; // parts of thirds
        REQUIRE(preset.importMidiToSeq(sPath, 1, true, false));
        CHECK(seq.NStep == iSteps);
    }

    REQUIRE(preset.importMidiToArp(sPath, 2));
    ArpSettings const& arp = preset.arps[0];
    CHECK(arp.NStep[2] == 16);
    CHECK(arp.steps[2][1].Tie);
    CHECK(arp.steps[2][3].Tune == doctest::Approx(0.5f)); // an octave above the lowest C
    CHECK(arp.steps[2][0].Tune == doctest::Approx(0.5f - 10 / 96.0f));
    CHECK(arp.steps[2][10].Amp == doctest::Approx(32 / 127.0f));
    CHECK(arp.steps[2][4].Amp == 0);
}
