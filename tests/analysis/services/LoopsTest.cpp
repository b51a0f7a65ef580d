/*
 * Builds sounds whose repeats are known to the sample and checks that the loop searches find them.
 * The first half covers searches that compare spectra taken every 512 or 307 samples, so the
 * repeats are whole numbers of these hops and match without a remainder. The second half covers
 * automatic loops within a given range, judged by how well the sound after the loop's end fits the
 * sound after its start. In both, a lower score means a better loop.
 */
#include "Sound.h"
#include "analysis/services/AutoLoop.h"
#include "analysis/services/LoopSearchForHosts.h"
#include <doctest/doctest.h>

static constexpr float kFs = 44100.0f;

// Notes of 0.25 s that come again after a phrase of eight
static std::vector<float> Phrases(double dSeconds)
{
    // Ten seconds hold 441000 samples, nearly five phrases of 8 * 11264 = 90112.
    std::vector<float> v(size_t(dSeconds * double(kFs)));
    static constexpr double kHz[] = { 220.0, 330.0, 277.2, 440.0, 247.0, 370.0, 554.4, 294.0 };
    const size_t uNote = 11264; // 22 hops
    for (size_t i = 0; i < v.size(); ++i) {
        // Time starts again at zero with each note, so a note that comes back is the same sample
        // for sample, phase included.
        const double dTime = double(i % uNote) / double(kFs);
        const double dPhase = 2.0 * M_PI * kHz[i / uNote % 8] * dTime;
        v[i] = float(0.3 * std::exp(-6.0 * dTime) * (std::sin(dPhase) + 0.5 * std::sin(2.0 * dPhase)));
    }
    return v;
}

TEST_CASE("Loop search: finds the length of a phrase")
{
    const std::vector<float> vSound = Phrases(10.0);
    for (const bool bKeymap : { false, true }) {
        CAPTURE(bKeymap);
        VXDSPLoopSearch search(kFs, 50.0f, 8000.0f, 2048, 4);
        search.SetMinLoopLength(44100);
        long long llStart = -1, llLength = -1;
        // Both methods have the same signature, so one pointer to member runs the same checks on
        // either.
        const auto pfnSearch = bKeymap ? &VXDSPLoopSearch::CalcLoopLengthKeymap : &VXDSPLoopSearch::CalcLoopLength;
        REQUIRE((search.*pfnSearch)(vSound.data(), (long long)vSound.size(), llStart, llLength));
        // Whole phrases only: a loop of four or five notes would be longer than the least length
        // of 44100, too, but goes on with the wrong note.
        CHECK(llLength % (8 * 11264) == 0);
        CHECK_FALSE((search.*pfnSearch)(vSound.data(), 1000, llStart, llLength)); // shorter than any loop
        const std::vector<float> vSilence(200000);
        CHECK_FALSE((search.*pfnSearch)(vSilence.data(), 200000, llStart, llLength));
    }
}

TEST_CASE("Loop search: finds an end for a given start, and the same loop whatever the band")
{
    const std::vector<float> vSound = Phrases(10.0);
    CLoopSearch search(kFs, vSound.data(), long(vSound.size()), 1, 2048, 4, CLoopSearch::kWholeLoop);
    long lStart = -1, lEnd = -1;
    // The first two numbers are the same, which pins the start to the second note.
    CHECK(search.Search({ 11264, 11264, 0, long(vSound.size()), 44100, 80000 }, lStart, lEnd) < 0.01);
    CHECK(lStart == 11264);
    CHECK((lEnd - lStart) % (8 * 11264) == 0);

    int iStart = -1, iEnd = -1;
    CLoopSearchV2 version(kFs, vSound.data(), int(vSound.size()), 1, 0.0f, 0.0f, 2048, 4, 1, nullptr);
    CHECK(version.VXDSPChooseLoopPoints9WithPreProcessedAnalysis(0, 20000, 0, int(vSound.size()), 0, 44100, true,
                                                                 &iStart, &iEnd, true, 0.0f, 1e6f) < 0.01);
    CHECK((iEnd - iStart) % (8 * 11264) == 0);
    CHECK(version.LoopContinuationScore(iStart, iEnd, 44100, 0.0f, 1e6f) < 0.01);
    // With the end one note later, a different note follows than after the start, and the score
    // has to show it.
    CHECK(version.LoopContinuationScore(iStart, iEnd + 11264, 44100, 0.0f, 1e6f) > 0.1);

    long long llStart, llLength, llNarrow;
    CHECK(VXDSPLoopSearch(kFs, 0.0f, 1e6f, 2048, 4)
              .CalcLoopLength(vSound.data(), (long long)vSound.size(), llStart, llLength));
    // The lowest note is at 220 Hz, so this band holds none of the partials and just a few bins,
    // 21.5 Hz apart.
    CHECK(VXDSPLoopSearch(kFs, 20.0f, 100.0f, 2048, 4)
              .CalcLoopLength(vSound.data(), (long long)vSound.size(), llStart, llNarrow));
    CHECK(llNarrow == llLength);
}

TEST_CASE("Loop search: loops longer than half of the sound, and sounds of few bins")
{
    std::vector<float> v = Noise(176400, 0.5f);
    constexpr int kPeriod = 215 * 512;
    // The first 66320 samples come again 110080 samples later, beyond the middle at 88200. As the
    // distance is a whole number of hops, the spectra are equal and the score can be exactly zero.
    std::copy(v.begin(), v.end() - kPeriod, v.begin() + kPeriod);
    int iStart = -1, iEnd = -1;
    CLoopSearchV2 rest(kFs, v.data(), int(v.size()), 1, 0.0f, 0.0f, 2048, 4, 0, nullptr);
    // Generic, as the versions searched are of different classes.
    const auto search = [&](auto& version, float fLowHz, float fHighHz) {
        return version.VXDSPChooseLoopPoints9WithPreProcessedAnalysis(0, int(v.size()), 0, int(v.size()), 0, 44100,
                                                                      true, &iStart, &iEnd, true, fLowHz, fHighHz);
    };
    CHECK(search(rest, 0.0f, 1e6f) == 0.0);
    CHECK(iEnd - iStart == kPeriod);

    // A period of exactly 512 samples, one hop, makes all spectra alike. The band from 60 to 150
    // Hz leaves four bins, 3 to 6. The vector gets a new buffer here, so the search built on the
    // old one isn't used again.
    v = Sine(176400, kFs / 512.0f, 0.5f, kFs);
    CLoopSearchV0 older(kFs, v.data(), int(v.size()), 0.0f, 0.0f, 2048, 4, false);
    CHECK(search(older, 60.0f, 150.0f) < 1e-3);
    // The length may fall short of the least one by up to a hop.
    CHECK(iEnd - iStart >= 44100 - 512);
}

TEST_CASE("Loop search: the beats of a loop lie where its spectra are strong")
{
    // 48 clicks to a loop of 4 s: hops of a twelfth of a click, so phases are exact to 0.1
    const long lHop = 307, lPulse = 12 * lHop;
    for (const float fPhase : { 0.2f, 0.6f }) {
        std::vector<float> v(size_t(48 * lPulse * 5 / 2));
        const std::vector<float> vNoise = Noise(48 * lPulse, 0.5f);
        for (size_t i = 0; i < v.size(); ++i) {
            // Position within the pulse, counted from the click's start and wrapped to 0..1. With
            // a phase of 0.6 the click is loud from 0.6 to 0.8 of the pulse.
            const float f = std::fmod(float(long(i) % lPulse) / float(lPulse) + 1.0f - fPhase, 1.0f);
            // The noise comes again only after 48 pulses, so a shorter loop has the right beat but
            // the wrong sound.
            v[i] = vNoise[i % vNoise.size()] * (f < 0.2f ? 1.0f : 0.01f);
        }
        int iStart = -1, iEnd = -1;
        CLoopSearchV1 search(kFs, v.data(), int(v.size()), 1, 0.0f, 0.0f, int(2 * lHop), 2, true, nullptr);
        search.VXDSPChooseLoopPoints9WithPreProcessedAnalysis(0, 0, 0, int(v.size()), 0, int(40 * lPulse), true,
                                                              &iStart, &iEnd, true, 0.0f, 1e6f);
        CHECK(iEnd == 48 * lPulse);
        // The wave's crest, a quarter behind its start, lies in the middle of the click
        const float fMiddle = fPhase + 0.1f - 1.0f / 12.0f; // spectra begin half a window early
        // For a phase of 0.2 the middle is 0.3 - 0.083 = 0.217, so a beat phase near 0.033 is
        // expected. The remainder wraps the difference to -0.5..0.5, so that phases just below 1
        // and just above 0 count as neighbours.
        CHECK(std::remainder(0.25f - fMiddle - search.BeatPhase(), 1.0f) == doctest::Approx(0.0f).epsilon(0.1));
    }
}

// A tone that swings by 8 Hz around 221.3 Hz four times a second, so the pitch fits again only
// after a whole swing or at a matching point of it.
static std::vector<float> Vibrato(double dSeconds)
{
    std::vector<float> v(size_t(dSeconds * double(kFs)));
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(0.5 * std::sin(2.0 * M_PI * 221.3 * double(i) / double(kFs) +
                                    2.0 * std::sin(2.0 * M_PI * 4.0 * double(i) / double(kFs))));
    return v;
}

TEST_CASE("Automatic loops: a note goes on without a step")
{
    std::vector<float> vNote = Vibrato(4.0);
    // In the long ranges the loop must last about a third of the range, as asked for: 140000 / 3
    // is 46667, and 46000 is demanded. The short ranges have to give much less, and the last one
    // touches the end of the sound.
    const struct
    {
        int iStart, iEnd;
        long lLeast;
    } aCases[] = { { 20000, 160000, 46000 }, { 5000, 60000, 18000 }, { 5000, 6400, 100 }, { 175000, 176400, 0 } };
    for (const auto& c : aCases) {
        CAPTURE(c.iStart);
        int iStart = -1, iEnd = -1;
        ZAZA7AutoLoopLowRes(vNote.data(), 1, int(vNote.size()), kFs, 1.0f / 3.0f, c.iStart, c.iEnd, iStart, iEnd,
                            nullptr);
        CHECK(iStart >= c.iStart);
        CHECK(iEnd <= c.iEnd);
        CHECK(iEnd - iStart >= c.lLeast);
        // Close to the end of the sound there aren't 500 samples left to compare.
        if (iEnd + 500 < int(vNote.size()))
            CHECK(Largest(0, 500, [&](size_t i) { return vNote[size_t(iEnd) + i] - vNote[size_t(iStart) + i]; }) <
                  0.1f);
    }
}

TEST_CASE("Automatic loops: steady notes have no step at the edge of the range either")
{
    for (const float fHz : { 60.0f, 83.7f, 110.3f, 151.1f, 221.3f })
        for (const int iEnd : { 60000, 77777, 100000 }) {
            CAPTURE(fHz);
            CAPTURE(iEnd);
            std::vector<float> v = Sine(200000, fHz, 0.5f, kFs);
            for (size_t i = 0; i < v.size(); ++i) // louder outside of the range
                v[i] *= i < 20000 || i > size_t(iEnd) ? 1.5f : 1.0f;
            int iFrom = -1, iTo = -1;
            ZAZA7AutoLoopLowRes(v.data(), 1, int(v.size()), kFs, 1.0f / 3.0f, 20000, iEnd, iFrom, iTo, nullptr);
            // On the way back, the start follows the loop's last sample instead of its own
            // predecessor, so these two have to be nearly equal. For a loop that starts at 20000,
            // the predecessor is already in the louder part.
            CHECK(std::abs(v[size_t(iTo) - 1] - v[size_t(iFrom) - 1]) < 0.02f);
        }
}

TEST_CASE("Automatic loops: points that are known roughly are put right")
{
    std::vector<float> v;
    for (float f : Sine(60000, 441.0f, 0.5f, kFs)) // periods of 100 frames, on the left
        v.insert(v.end(), { f, 0.0f });
    int iStart = 0, iEnd = 0;
    // The rough length is 20037 frames, 37 more than 200 periods. Lengths and positions count
    // frames, not floats, of the interleaved sound.
    AutoLoopFineTune(v.data(), 2, 60000, 20010, 40047, 60, 1, &iStart, &iEnd);
    CHECK((iEnd - iStart) % 100 == 0);
    AutoLoopShortSearch(v.data(), 2, 60000, 20010, 21047, 700, 4, &iStart, &iEnd, 20000, 22000);
    CHECK((iEnd - iStart) % 100 == 0);
    CHECK(iStart >= 20000);
    CHECK(iEnd <= 22000);
    CHECK(iEnd - iStart >= 700);
}

TEST_CASE("Automatic loops: the score tells what loops well")
{
    int iStart, iEnd;
    // Takes the vector by value, so a temporary lives until the search has returned.
    const auto score = [&](std::vector<float> v) {
        return ZAZA7AutoLoopLowRes(v.data(), 1, int(v.size()), kFs, 0.3f, 0, int(v.size()), iStart, iEnd, nullptr);
    };
    for (const float fLevel : { 1.0f, 0.01f }) {
        CAPTURE(fLevel);
        std::vector<float> vGliding(150000);
        // The pitch climbs from 140 Hz to 561 Hz and never comes back, so no two places fit. The
        // same limit of 0.07 has to hold 40 dB lower.
        for (size_t i = 0; i < vGliding.size(); ++i)
            vGliding[i] = fLevel * float(std::sin(0.02 * double(i) + 2e-7 * double(i) * double(i)));
        CHECK(score(Sine(150000, 221.3f, 0.5f * fLevel, kFs)) < 0.07f);
        CHECK(score(vGliding) > 0.07f);
    }
}

TEST_CASE("Automatic loops: short buffers and cancelling")
{
    std::vector<float> vNoise = Noise(100000);
    for (const int iFrames : { 0, 1, 500, 999, 1500, 2500, 5000 }) {
        int iStart = -1, iEnd = -1;
        // The range reaches beyond the buffer on both sides and has to be cut to it, down to a
        // buffer of no frames.
        ZAZA7AutoLoopLowRes(vNoise.data(), 1, iFrames, kFs, 0.9f, -10, 100000, iStart, iEnd, nullptr);
        CHECK(iStart >= 0);
        CHECK(iEnd <= iFrames);
    }
    int iStart, iEnd;
    for (const int iSpan : { 600, 1000, 1500 }) { // there is a loop, somewhere behind the start
        ZAZA7AutoLoopLowRes(vNoise.data(), 1, 2000 + iSpan, kFs, 1.0f / 3.0f, 1000, 1000 + iSpan, iStart, iEnd,
                            nullptr);
        CHECK(iEnd - iStart >= iSpan / 8);
    }
    // The callback's true stops the search, which then leaves an empty loop.
    ZAZA7AutoLoopLowRes(vNoise.data(), 1, 100000, kFs, 0.3f, 0, 100000, iStart, iEnd, [](float) { return true; });
    CHECK(iStart == iEnd);
}
