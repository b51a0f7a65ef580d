/*
 * Checks the simpler pitch calls, which name one note for a whole sound or one frequency for a
 * single frame. Stretches strings sung notes and silences together, and each case hands the
 * samples to one call and compares note, cents or flags. Silence, room hum and rests are mixed in
 * because the calls must report a missing pitch as well as a present one.
 */
#include "Material.h"
#include "analysis/pitch/CepstrumService.h"
#include "analysis/pitch/FindNote.h"
#include <doctest/doctest.h>

static constexpr float kFs = 44100.0f;

// Stretches of notes, 0 for silence
static std::vector<float> Stretches(std::vector<std::pair<double, double>> const& vNotes)
{
    std::vector<float> v;
    for (auto const& [dNote, dSeconds] : vNotes) {
        // The pitch function returns a frequency, and 0 Hz stands for silence, so note 0 must not
        // go through NoteHz.
        const std::vector<float> vPart = Sung(dSeconds, kFs, [&](double) { return dNote > 0.0 ? NoteHz(dNote) : 0.0; });
        v.insert(v.end(), vPart.begin(), vPart.end());
    }
    return v;
}

TEST_CASE("The note of a sound: the first that holds, with its cents")
{
    // Cents count from the nearest semitone: 64.3 is note 64 and 30 cents. With a rest between two
    // notes of equal length, the earlier one is named.
    const struct { char const* m_pName; std::vector<std::pair<double, double>> m_vSound; bool m_bFound; int m_iNote; float m_fCents; } aCases[] = {
        { "a tone",              { { 57.0, 1.5 } },                             true,  57, 0.0f },
        { "a sharp one",         { { 64.3, 1.5 } },                             true,  64, 30.0f },
        { "after silence",       { { 0.0, 1.0 }, { 50.0, 1.5 } },               true,  50, 0.0f },
        { "before a long rest",  { { 69.0, 1.5 }, { 0.0, 3.0 }, { 60.0, 1.5 } }, true, 69, 0.0f },
        { "silence",             { { 0.0, 1.5 } },                              false, 0,  0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        const std::vector<float> v = Stretches(c.m_vSound);
        int iNote = 0;
        float fCents = 0.0f;
        CHECK(VXDSPFindNoteAndDetune(v.data(), long(v.size()), &iNote, &fCents, kFs, 440.0f) == c.m_bFound);
        CHECK(iNote == c.m_iNote);
        CHECK(std::abs(fCents - c.m_fCents) < 2.5f);
    }
}

TEST_CASE("The hum of a room doesn't name a note that is recorded in it")
{
    for (const double dNote : { 45.0, 69.0, 81.0 }) {
        CAPTURE(dNote);
        // The hum lasts for all 4.5 s, the note for 1 s of them. 100 Hz lies between the notes 43
        // and 44, far from the three that are asked for.
        const std::vector<float> v = Sum(Stretches({ { 0.0, 1.5 }, { dNote, 1.0 }, { 0.0, 2.0 } }),
                                         Sine(size_t(4.5f * kFs), 100.0f, 0.001f, kFs));
        int iNote = 0;
        float fCents = 0.0f;
        CHECK(VXDSPFindNoteAndDetune(v.data(), long(v.size()), &iNote, &fCents, kFs, 440.0f));
        CHECK(iNote == int(dNote));
    }
}

TEST_CASE("A constant pitch: moved into the range, and only constant when it is there most of the time")
{
    // The expected notes fit a shift of two octaves down, then octaves up into the range: 60
    // becomes 36; 64 becomes 40 and then 52, as 48 is the lowest. 66 gives 42 and 54, but 66 again
    // would pass 64, so the lowest note, 60, is the answer. A pitch held for 3 of 9 seconds is
    // found but isn't constant.
    const struct { char const* m_pName; std::vector<std::pair<double, double>> m_vSound; int m_iLowest, m_iHighest, m_iNote, m_iResult; bool m_bConstant; } aCases[] = {
        { "as it is",        { { 60.0, 5.0 } },              0,  100, 36, 1, true },
        { "moved up",        { { 64.0, 5.0 } },              48, 59,  52, 1, true },
        { "held in a range", { { 66.0, 5.0 } },              60, 64,  60, 1, true },
        { "half of it",      { { 60.0, 3.0 }, { 0.0, 6.0 } }, 0, 100, 36, 1, false },
        { "silence",         { { 0.0, 2.0 } },               0,  100, 60, 0, false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        const std::vector<float> v = Stretches(c.m_vSound);
        // Starts as the opposite of what is expected, so the call has to write it.
        bool bCancelled = false, bConstant = !c.m_bConstant;
        int iNote = 0;
        CHECK(VXDSPServiceAnalyzeConstantPitchForAudioBuffer(&bCancelled, v.data(), (long long)(v.size()), &iNote,
                                                             &bConstant, c.m_iLowest, c.m_iHighest,
                                                             kFs) == c.m_iResult);
        CHECK(iNote == c.m_iNote);
        CHECK(bConstant == c.m_bConstant);
    }
}

TEST_CASE("Cepstrum service: the pitch of one frame, also of a short one")
{
    for (const int iFrames : { 8192, 5000 }) {
        CCepstrumService* const p = VXDSPCepstrumServiceCreate(iFrames, VXDSPCepstrumServiceGetBestOrder(), kFs);
        REQUIRE(p);
        std::vector<float> v = Stretches({ { 57.0, 0.5 } });
        float fFrequency = 0.0f;
        // Returns 0 for a pitch and 1 for none. The offset of 5000 skips the beginning of the tone
        // and leaves enough samples for the longer frame.
        CHECK(VXDSPCepstrumServiceAnalyze(p, &fFrequency, v.data() + 5000) == 0);
        // The frequency comes as a share of the sample rate: 220 Hz are about 0.005.
        CHECK(fFrequency * kFs == doctest::Approx(220.0).epsilon(0.001));
        std::vector<float> vSilence(8192);
        CHECK(VXDSPCepstrumServiceAnalyze(p, &fFrequency, vSilence.data()) == 1);
        VXDSPCepstrumServiceDelete(p);
    }
    // An order that doesn't suit the frame gives no service, and a null service answers like
    // silence.
    CHECK(!VXDSPCepstrumServiceCreate(8192, 40, kFs));
    CHECK(VXDSPCepstrumServiceAnalyze(nullptr, nullptr, nullptr) == 1);
}
