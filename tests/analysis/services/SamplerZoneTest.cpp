/*
 * Writes made-up notes to sound files and checks what the zone analyser makes of them: key,
 * detuning, start, end and loop. Most tests use the same note, which begins at sample 22050 and
 * ends at 198450, so the expected positions are known. An analysis has to succeed before its
 * results are read, hence the required checks. The start may lie up to 0.1 s before the note, but
 * hardly behind it.
 */
#include "Sound.h"
#include "TempSoundFile.h"
#include "analysis/services/SamplerZoneAnalyser.h"
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/mman.h>

static constexpr float kFs = 44100.0f;

// A note from 0.5 s to 4.5 s in five seconds of hardly anything
static std::vector<float> OneNote(double dKey)
{
    std::vector<float> v = Noise(size_t(5.0f * kFs), 1e-5f);
    const double dStep = 2.0 * M_PI * 440.0 * std::exp2((dKey - 69.0) / 12.0) / double(kFs);
    for (size_t i = 22050; i < 198450; ++i) {
        // Rises over 10 ms and falls over the last 20 ms: 5 ms after the beginning the level is
        // 0.5, and 10 ms before the end it is 0.5 again.
        const double t = double(i - 22050) / double(kFs), dLevel = std::min({ 1.0, t / 0.01, (4.0 - t) / 0.02 });
        // Five harmonics, each weaker by its number.
        for (int h = 1; h < 6; ++h)
            v[i] += float(0.4 * dLevel / h * std::sin(dStep * h * double(i)));
    }
    return v;
}

TEST_CASE("Sampler zones: one sustained note")
{
    TTempSoundFile file(OneNote(57.2), long(kFs));
    VXDSPSamplerZoneAnalyser zone;
    REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAnalysedOrFile, true, 0.4f, 0, 0, 0.0f, 0.0f));
    int iKey, iStart, iEnd, iLoopStart, iLoopEnd, iCrossfade;
    float fCents;
    zone.GetPitchAndDetune(iKey, fCents);
    CHECK(iKey == 57);
    // Key 57.2 is key 57 and 20 cents.
    CHECK(fCents == doctest::Approx(20.0f).epsilon(0.1));
    CHECK(zone.GetNumDiffPitchedNotes() == 1);
    CHECK(zone.GetHarmonicity() > 0.9f);
    zone.GetSampleStartAndEnd(iStart, iEnd);
    CHECK(std::abs(iStart - 22050) < 4410); // before the attack, and not long
    CHECK(iStart <= 22150);
    // The fall begins at 197568, so most of it has to be kept.
    CHECK(iEnd > 198000);
    zone.GetLoopPoints(iLoopStart, iLoopEnd, iCrossfade);
    CHECK(zone.GetLoopOn());
    // The loop has to begin more than 0.1 s after the note does, well past the attack.
    CHECK(iLoopStart > 22050 + 4410);
    CHECK(iLoopEnd < 198450);
    CHECK(iLoopEnd - iLoopStart > 22050);
    CHECK(zone.GetLoudness() == doctest::Approx(-10.5f).epsilon(0.15));
}

TEST_CASE("Sampler zones: a sound that can't be written to is analysed, too")
{
    TTempSoundFile file(OneNote(57.0), long(kFs));
    // The file exists only in memory and only as long as the descriptor is open, so it is closed
    // after the analysis.
    const int iSealed = memfd_create("sound", MFD_ALLOW_SEALING); // even for root
    const std::string sSealed = "/proc/self/fd/" + std::to_string(iSealed);
    // Copied before sealing, as the seals forbid writing. The path already exists, hence the
    // option to overwrite.
    std::filesystem::copy_file(file.m_sPath, sSealed, std::filesystem::copy_options::overwrite_existing);
    REQUIRE(fcntl(iSealed, F_ADD_SEALS, F_SEAL_WRITE | F_SEAL_GROW | F_SEAL_SHRINK) == 0);
    CFileRef sealed(sSealed.c_str());
    VXDSPSamplerZoneAnalyser zone;
    CHECK(zone.AnalyseZone(sealed, VXDSPSamplerZoneAnalyser::kAnalysedOrFile, true, 0.4f, 0, 0, 0.0f, 0.0f));
    int iKey;
    float fCents;
    zone.GetPitchAndDetune(iKey, fCents);
    CHECK(iKey == 57);
    close(iSealed);
}

TEST_CASE("Sampler zones: a start within the attack moves back to before it")
{
    TTempSoundFile file(OneNote(57.0), long(kFs));
    VXDSPSamplerZoneAnalyser zone;
    // The given start of 24000 is 1950 samples, or 44 ms, behind the note's beginning.
    REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAlwaysC3, true, 0.4f, 24000, 0, 0.5f, 0.0f));
    int iStart, iEnd;
    zone.GetSampleStartAndEnd(iStart, iEnd);
    CHECK(iStart <= 22150);
    CHECK(iStart > 22050 - 4410);
}

TEST_CASE("Sampler zones: silence before a note is left out, and nothing of a soft one")
{
    // Silence may be exact zeros, a constant of one 16-bit step, or a larger constant offset. The
    // last case is a note 40 dB softer.
    const struct
    {
        float m_fSilence, m_fLevel;
    } aCases[] = { { 0.0f, 1.0f }, { 1.0f / 32768.0f, 1.0f }, { -0.001f, 1.0f }, { 0.0f, 0.01f } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fSilence);
        CAPTURE(c.m_fLevel);
        std::vector<float> vNote = OneNote(57.0);
        for (float& f : vNote)
            f *= c.m_fLevel;
        // Filled after scaling, so the constant before the note isn't scaled with it.
        std::fill_n(vNote.begin(), 22050, c.m_fSilence);
        TTempSoundFile file(vNote, long(kFs));
        VXDSPSamplerZoneAnalyser zone;
        REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAnalysedOrFile, true, 0.4f, 0, 0, 0.0f, 0.0f));
        int iStart, iEnd;
        zone.GetSampleStartAndEnd(iStart, iEnd);
        CHECK(iStart <= 22150);
        CHECK(iStart > 22050 - 4410);
        CHECK(iEnd > 198000);
        CHECK(zone.GetLoopOn());
    }
}

TEST_CASE("Sampler zones: the hum of a room is longer than a note, but has no say in its key")
{
    std::vector<float> vNote = OneNote(57.0);
    // Cuts the note to one second, while the hum lasts for all five. The hum is 40 dB below the
    // note's fundamental and would be nearest to key 43.
    std::fill(vNote.begin() + 66150, vNote.end(), 0.0f);
    TTempSoundFile file(Sum(vNote, Sine(vNote.size(), 100.0f, 0.004f, kFs)), long(kFs));
    VXDSPSamplerZoneAnalyser zone;
    REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAnalysedOrFile, true, 0.4f, 0, 0, 0.0f, 0.0f));
    int iKey;
    float fCents;
    zone.GetPitchAndDetune(iKey, fCents);
    CHECK(iKey == 57);
    CHECK(zone.GetNumDiffPitchedNotes() == 1);
}

TEST_CASE("Sampler zones: what isn't one")
{
    VXDSPSamplerZoneAnalyser zone;
    CFileRef missing("/nowhere/at/all.wav");
    CHECK_FALSE(zone.AnalyseZone(missing, VXDSPSamplerZoneAnalyser::kAlwaysC3, true, 0.4f, 0, 0, 0.0f, 0.0f));
    // Pulses without a zero crossing: the end stays
    std::vector<float> vPulses(size_t(2.0f * kFs), 0.1f);
    for (size_t i = 0; i < vPulses.size(); i += 200)
        std::fill_n(&vPulses[i], std::min<size_t>(50, vPulses.size() - i), 0.6f);
    TTempSoundFile file(vPulses, long(kFs));
    // The same analyser is used again after a failed call and has to work as usual.
    REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAlwaysC3, true, 0.4f, 0, 0, 0.0f, 0.0f));
    int iKey, iStart, iEnd;
    float fCents;
    zone.GetPitchAndDetune(iKey, fCents);
    // This mode gives key 60 whatever the sound is.
    CHECK(iKey == 60);
    zone.GetSampleStartAndEnd(iStart, iEnd);
    // All samples are positive, so there is no crossing to move the end to, and it stays on the
    // last sample, 88199.
    CHECK(iEnd == int(vPulses.size()) - 1);
}
