/*
 * Checks two processors for recordings. The canceller gets a played sound and a recording that
 * holds its echo plus a voice, and what it leaves is compared with the voice alone. The filter
 * works in place on interleaved stereo.
 */
#include "Sound.h"
#include "analysis/services/PlaybackCanceller.h"
#include "analysis/services/RecordingFilter.h"
#include <doctest/doctest.h>

TEST_CASE("Playback canceller: what was played leaves the recording, what was said stays")
{
    // 468 whole blocks of 512 frames, and 484 frames that don't fill another.
    static constexpr size_t kFrames = 48000 * 5 + 100;
    std::vector<float> vPlayed = Noise(kFrames, 0.3f), vRoom = Noise(60, 0.3f, 7), vEcho(kFrames);
    // Runs forwards in place, as each sample builds on the one already changed before it.
    for (size_t i = 1; i < kFrames; ++i)
        vPlayed[i] += 0.8f * vPlayed[i - 1]; // music is no white noise either
    for (size_t i = 0; i < kFrames; ++i)
        for (size_t k = 0; k < std::min(i + 1, vRoom.size()); ++k)
            vEcho[i] += vRoom[k] * vPlayed[i - k];
    std::vector<float> vVoice = Sine(kFrames, 440.0f, 0.05f), vRecorded = Sum(vEcho, vVoice);
    // The value 9 marks frames that were never written.
    std::vector<float> vCleaned(kFrames, 9.0f);
    VXDSPPlaybackCancellerServiceForBuffer(vPlayed.data(), vRecorded.data(), vCleaned.data(), kFrames, 512, 0.1f, 2);
    const auto power = [&](auto&& value) {
        double d = 0.0;
        for (size_t i = 0; i < 48000 * 4; ++i)
            d += double(value(i)) * double(value(i));
        return d;
    };
    const double dLeft = power([&](size_t i) { return vCleaned[i] - vVoice[i]; });
    // The error counts from the first sample on, so the time the canceller takes to adapt is
    // included.
    CHECK(10.0 * std::log10(dLeft / power([&](size_t i) { return vEcho[i]; })) < -30.0);
    CHECK(vCleaned.back() == 9.0f); // no whole block

    std::vector<float> vSilence(kFrames);
    VXDSPPlaybackCancellerServiceForBuffer(vSilence.data(), vRecorded.data(), vCleaned.data(), 51200, 512, 0.1f, 2);
    // With nothing played there is nothing to take away, and 100 whole blocks come out bit for
    // bit.
    CHECK(std::equal(vCleaned.begin(), vCleaned.begin() + 51200, vRecorded.begin()));
}

TEST_CASE("Recording filter: takes away rumble, sets the level")
{
    // The first and last cases differ only in the flags: with 2, a tone of 10 Hz drops to 0.21,
    // with 0 it passes. A gain of -6.0206 dB halves the level.
    const struct
    {
        int iFlags;
        float fHz, fDb, fLevel;
    } aCases[] = { { 2, 10.0f, 0.0f, 0.21f }, { 2, 1000.0f, -6.0206f, 0.5f }, { 0, 10.0f, 0.0f, 1.0f } };
    for (const auto& c : aCases) {
        CAPTURE(c.fHz);
        VXDSPMusicRecDSP filter(48000.0f, c.iFlags);
        filter.SetGaindB(c.fDb);
        std::vector<float> vStereo(96000);
        for (size_t i = 0; i < 48000; ++i)
            vStereo[2 * i] = float(std::sin(2.0 * M_PI * double(c.fHz) * double(i) / 48000.0));
        filter.GWRecordingDSP(vStereo.data(), 48000, 2);
        // Index 48000 is frame 24000, so the first half second is left out.
        CHECK(Peak(vStereo, 48000) == doctest::Approx(c.fLevel).epsilon(0.05));
        CHECK(Largest(0, 48000, [&](size_t i) { return vStereo[2 * i + 1]; }) < 1e-9f); // the other channel
    }
}
