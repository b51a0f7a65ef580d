/*
 * Checks what the import manager reads from the names of sample files and how it builds new names.
 * Tables drive the first two cases: one looks for a MIDI note, velocity and trailing number, the
 * other for a round robin group in front of a path. The last case covers the suffixes of derived
 * files.
 */
#include "quasar/preset/import/QuasarImportManager.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;
using Import = QuasarImportManager;

TEST_CASE("Quasar import: notes and velocities in the names of samples")
{
    const struct
    {
        char m_aPath[56];
        // C3 is 60, so a note is 12 * (octave + 2) plus its place in the octave: A-1 gives 12 + 9
        // = 21. B9 would be 143 and Cb-2 would be -1, both outside 0 to 127.
        int m_iNote, m_iVelocity = -1, m_iTrailing = -1;
    } aCases[] = {
        { "/Samples/Set/Piano C3.wav", 60 },
        { "/Samples/Set/Piano_D#3.wav", 63 },
        { "/Samples/Set/Piano_Eb3.wav", 63 },
        { "/Samples/Set/Bass b1.wav", 47 },
        { "/Samples/Set/Strings-A-1.aif", 21 },
        { "/Samples/Set/Piano_F#2_v80_3.aif", 54, 80, 3 },
        { "/Samples/Set/Piano_F#2v80.aif", 54, 80 },
        { "/Samples/Set/Piano_C3-2.wav", -1 }, // minus two
        { "/Samples/Set/C3.wav", -1 },
        { "/Samples/Set/Kick 1.wav", -1, -1, 1 },
        { "/Samples/Set/Piano_H3.wav", -1 },
        { "/Samples/Set/Piano_C10.wav", -1 },
        { "/Samples/Set/Piano_B9.wav", -1 }, // beyond the last note
        { "/Samples/Set/Piano_Cb-2.wav", -1 },
        { "x_C3.wav", 60 },
        { "_C3.wav", -1 },
        { "3.wav", -1 },
        { "x3.wav", -1 },
        { "v3.wav", -1 },
        { "_v3_3.wav", -1, -1, 3 },
        { "Piano", -1 },
        { "", -1 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aPath);
        int iVelocity, iTrailing;
        CHECK(Import::getMidiNoteFromFilename(c.m_aPath, iVelocity, iTrailing) == c.m_iNote);
        // The outputs start uninitialised and are read only after a note was expected.
        if (c.m_iNote != -1) {
            CHECK(iVelocity == c.m_iVelocity);
            CHECK(iTrailing == c.m_iTrailing);
        }
    }
    int iVelocity, iTrailing;
    // Twenty digits exceed even an unsigned 64-bit integer, so reading them has to cope with
    // overflow.
    CHECK(Import::getMidiNoteFromFilename("/Take_20261224183000999999.wav", iVelocity, iTrailing) == -1);
}

TEST_CASE("Quasar import: round robin groups before paths")
{
    const struct
    {
        char m_aPath[24];
        int m_iGroup;
        char m_aRest[24];
    } aCases[] = {
        { "#12/Users/a.wav", 12, "/Users/a.wav" }, { "#5000/x", 0, "/x" }, { "#/x", 0, "/x" }, { "#1a/x", 0, "/x" },
        { "#99999999999999/x", 0, "/x" },          { "12/x", 0, "12/x" },  { "#3", 0, "#3" },  { "", 0, "" },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aPath);
        std::string s = c.m_aPath;
        // Input and output are the same string, so the result may replace the input. An unusable
        // number gives group 0, but its prefix still goes if a slash follows: #5000/x leaves /x,
        // while #3 stays whole.
        CHECK(Import::getRoundRobinGroupFromPath(s, s) == c.m_iGroup);
        CHECK(s == c.m_aRest);
    }
    CHECK(Import::addRoundRobinGroupToPath("/a.wav", 3) == "#3/a.wav");
    CHECK(Import::addRoundRobinGroupToPath("/a.wav", 5000) == "/a.wav");
    CHECK(Import::addRoundRobinGroupToPath("a.wav", 3) == "a.wav");
}

TEST_CASE("Quasar import: names of files that are made from samples")
{
    CHECK(Import::suffixForTransformedFile(kPitchLockOctaveAndFifth, true) == "r5");
    CHECK(Import::suffixForTransformedFile(kPitchLockOff, false).empty());
    // The number becomes two hex digits behind a k: 127 gives 7f, 9 gives 09, and -1 adds nothing.
    CHECK(Import::suffixForImportCacheFile(kImportAdditiveSpectral, 127, "p") == "p2k7f");
    CHECK(Import::suffixForImportCacheFile(kImportSampler, -1, "").empty());
    CHECK(Import::suffixForImportCacheFile(kImportAdditive, 9, "") == "k09");
}
