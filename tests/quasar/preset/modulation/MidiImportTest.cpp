/*
 * Checks the import of MIDI files into a sequencer and an arpeggiator pattern. MidiFile builds a
 * small file in memory from a list of notes, the test writes it to a temporary home, and the
 * import reads it from there by its path. The first test follows pitch, velocity, ties and timing
 * into the steps, the second how many steps come out when a track ends with its last note.
 */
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

// A tempo track, then one with these notes, one after the other
static std::string MidiFile(std::vector<TNote> const& notes, int iEnd = 384)
{
    std::string sTrack;
    int iNow = 0;
    // Delta times take two bytes of seven bits, the higher first and marked with 0x80: 384 becomes
    // 0x83 0x00. They can't be negative, so notes must be in order without overlap and iEnd not
    // before the last one's end.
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
    at(iEnd, { 0xFF, 0x2F, 0 });
    // The length is big-endian with its upper two bytes fixed at 0, which limits a track to 65535
    // bytes.
    const auto chunk = [](std::string const& sContent) {
        return "MTrk" + std::string{ 0, 0, char(sContent.size() >> 8), char(sContent.size()) } + sContent;
    };
    // The sizes 14 and 4 are needed because the literals contain zeros, at which a plain C string
    // would end. The header says format 1, two tracks and 0x60 = 96 ticks a beat.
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
    // A step is 24 ticks. The first note fills steps 0 to 2, so 0 and 1 are tied. The second
    // starts at 78, 6 ticks after step 3: 0.5 + 6 / 24 = 0.75. Pitch counts from 60, the C below
    // the lowest note, over 24 semitones: 62 gives 2 / 24, 72 gives 12 / 24, and 86 would give 26
    // / 24 but stops at 1. Step 115 is 7 * 16 + 3, so it repeats step 3.
    for (const auto& step : aSteps) {
        CAPTURE(step.m_iStep);
        CHECK(seq.values[step.m_iStep] == doctest::Approx(step.m_fValue));
        CHECK(seq.swings[step.m_iStep] == doctest::Approx(step.m_fSwing));
        CHECK(seq.ties[step.m_iStep] == step.m_bTie);
    }

    // With the first flag the values come from velocity, with the second, as above, from pitch.
    REQUIRE(preset.importMidiToSeq(sPath, 1, true, false));
    CHECK(seq.values[3] == doctest::Approx(64 / 127.0f));
    seq.values[3] = 0.125f;
    seq.NStep = 7;
    REQUIRE(preset.importMidiToSeq(sPath, 1, false, false)); // only the timing
    CHECK(seq.values[3] == 0.125f);
    CHECK(seq.NStep == 7);
    CHECK(seq.swings[3] == doctest::Approx(0.75f));

    // The file lasts 384 ticks, so 6 steps are 64 ticks each, two thirds of a beat, and 96 steps
    // are 4 ticks each.
    for (const auto& [iLength, iSteps] : { std::pair{ 16, 6 }, { 19, 12 }, { 22, 24 }, { 25, 48 }, { 28, 96 } }) {
        seq.Dur = iLength; // parts of thirds
        REQUIRE(preset.importMidiToSeq(sPath, 1, true, false));
        CHECK(seq.NStep == iSteps);
    }

    ArpSettings& arp = preset.arps[0];
    arp.Sus[0].m_fValue = arp.Shf[0].m_fValue = 0.5f; // all patterns play with these
    REQUIRE(preset.importMidiToArp(sPath, 2));
    CHECK(arp.Sus[0].m_fValue == 1);
    CHECK(arp.Shf[0].m_fValue == 0);
    CHECK(arp.NStep[2] == 16);
    CHECK(arp.steps[2][1].Tie);
    CHECK(arp.steps[2][3].Tune == doctest::Approx(0.5f)); // an octave above the lowest C
    // In a pattern 0.5 stands for key 72 and a semitone is 1/96, so key 62 lies 10 / 96 below.
    CHECK(arp.steps[2][0].Tune == doctest::Approx(0.5f - 10 / 96.0f));
    CHECK(arp.steps[2][10].Amp == doctest::Approx(32 / 127.0f));
    CHECK(arp.steps[2][4].Amp == 0);
}

TEST_CASE("MIDI import: tracks that end with their last note have all of their beats")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/song.mid";
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    // The length is rounded up to whole beats: 312 ticks are 13 steps and become 16. A note at 384
    // would be step 16, the start of the next bar, and is left out instead of making it 20. At 380
    // it is nearest to the same step, so it is treated alike.
    const struct
    {
        char m_aWhat[40];
        int m_iNotes, m_iLast, m_iEnd, m_iSteps; // notes on beats, then one more: ticks
    } aCases[] = {
        { "kicks on four beats", 3, 288, 312, 16 },
        { "the last one comes a little early", 3, 284, 308, 16 },
        { "a bar that ends on the next one", 4, 384, 408, 16 },
        { "the same, a little early", 4, 380, 404, 16 },
        { "two bars", 7, 672, 696, 32 },
        { "a single stroke", 0, 0, 24, 4 },
        { "three beats of silence behind it", 0, 0, 384, 16 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<TNote> vNotes;
        for (int i = 0; i < c.m_iNotes; ++i)
            vNotes.push_back({ 36, 100, 96 * i, 96 * i + 24 });
        vNotes.push_back({ 36, 100, c.m_iLast, c.m_iLast + 24 });
        REQUIRE(ReplaceFileContent(sPath, MidiFile(vNotes, c.m_iEnd)));
        REQUIRE(pPreset->importMidiToSeq(sPath, 0, true, false));
        CHECK(pPreset->sequencers[0].NStep == c.m_iSteps);
        // The last note falls on beat m_iNotes, even when it comes early: 284 ticks count as step
        // 12, not 11.
        for (int i = 0; i < c.m_iSteps; ++i)
            CHECK((pPreset->sequencers[0].values[i] > 0.0f) == (i % 4 == 0 && i / 4 <= c.m_iNotes));
    }
}
