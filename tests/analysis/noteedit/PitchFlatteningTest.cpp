/*
 * Flattens a melody of four notes in three modes and checks that energy moves from the recorded
 * notes to the wanted ones. The same melody goes in as a sound in memory and as a file, and both
 * ways must agree. Silence and a missing file must be reported as failures.
 */
#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/noteedit/PitchFlattening.h"
#include "analysis/stretch/Stretched.h"
#include <doctest/doctest.h>

static constexpr double kFs = 44100.0;
static constexpr int kNotes[] = { 57, 65, 53, 69 }; // half a second each

static double LevelOf(const std::vector<float>& v, int iNumber, double dNote)
{
    // Covers 0.15 to 0.35 s of a note, clear of its start and of the gap that begins at 0.45 s.
    return std::abs(Partial(&v[size_t((0.5 * iNumber + 0.15) * kFs)], 8820, NoteHz(dNote) / kFs));
}

TEST_CASE("A melody is brought to one pitch, to its octaves, or to its fifths as well")
{
    const std::vector<float> v = Sung(2.0, float(kFs), [](double t) {
        // Each half second ends in 0.05 s of silence. The min keeps the index valid should t reach
        // 2.0.
        return std::fmod(t, 0.5) < 0.45 ? NoteHz(kNotes[std::min(int(2.0 * t), 3)]) : 0.0;
    });
    TSource source({ v, v }, kFs);
    TTempSoundFile file(v, long(kFs));
    // With octaves, 65 goes down to 60, five semitones away, and not up to 72, seven away. With
    // fifths, distance alone doesn't decide: 57 is expected at 60 although 55 is nearer, and 69 at
    // 72 although 67 is nearer.
    const struct
    {
        ePitchLockMode m_eMode;
        int m_aiNotes[4];
    } kCases[] = { { kLockPitch, { 60, 60, 60, 60 } },
                   { kLockOctave, { 60, 60, 48, 72 } },
                   { kLockOctaveAndFifth, { 60, 67, 55, 72 } } };
    for (const auto& wanted : kCases) {
        CAPTURE(wanted.m_eMode);
        std::vector<std::vector<float>> vSound, vOfFile;
        REQUIRE(PliantPitchOffLineProcess(source, 60.0f, wanted.m_eMode, vSound));
        REQUIRE(vSound.size() == 2);
        REQUIRE(vSound[0].size() == v.size());
        CHECK(vSound[0].back() == 0.0f);
        CHECK(Difference(vSound[0], vSound[1]) == 0.0f);
        for (int i = 0; i < 4; ++i) {
            CAPTURE(i);
            CHECK(LevelOf(vSound[0], i, wanted.m_aiNotes[i]) > 0.3 * LevelOf(v, i, kNotes[i]));
            // No wanted note equals the recorded one, so the old pitch must have vanished in all
            // twelve cases.
            CHECK(LevelOf(vSound[0], i, kNotes[i]) < 0.1 * LevelOf(v, i, kNotes[i]));
        }
        REQUIRE(PliantPitchOffLineProcess(file.m_Ref, 60.0f, wanted.m_eMode, vOfFile));
        CHECK(Difference(vOfFile[0], vSound[0]) < 1e-4f);
    }
    std::vector<std::vector<float>> vSound;
    TSource silence({ std::vector<float>(20000) }, kFs);
    CHECK(!PliantPitchOffLineProcess(silence, 60.0f, kLockPitch, vSound));
    CFileRef missing("/nowhere.wav");
    CHECK(!PliantPitchOffLineProcess(missing, 60.0f, kLockPitch, vSound));
}
