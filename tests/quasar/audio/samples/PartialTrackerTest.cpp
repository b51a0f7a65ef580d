/*
 * Builds tones out of harmonics with known levels, frequencies and places and checks the partials
 * that PartialTracker finds in them. Each test gives its envelopes three values per point, runs
 * the analysis on one or two channels of floats, and reads level, deviation and place at times
 * away from the changes in the sound. Pitch curves, silence before the onset, decay and added
 * noise are tried one after the other. The last test also passes the sound through
 * SpectralSoundAnalyser, to see that tone and noise are separated by both sides of the work.
 */
#include "quasar/audio/samples/PartialTracker.h"
#include "platform/Random.h"
#include "quasar/ProgressBar.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include "quasar/audio/signals/Envelope.h"
#include <doctest/doctest.h>
#include <cmath>
#include <vector>

using namespace QuasarAudioLib2;

TEST_CASE("Quasar partials: a tone is found on either side, and as loud as one in the centre")
{
    for (const float fRight : { 0.0f, 0.25f, 0.5f, 1.0f }) {
        CAPTURE(fRight);
        std::vector<float> avSides[2];
        for (int i = 0; i < 44100; ++i) {
            const float f = float(std::sin(2.0 * M_PI * 441.0 * i / 44100.0));
            // Both sides add up to 1 wherever the tone is, so the level found must not depend on
            // the place. At fRight = 0.25 the sides have 0.75 and 0.25, and the place is 0.25.
            avSides[0].push_back((1.0f - fRight) * f);
            avSides[1].push_back(fRight * f);
        }
        ZoneAdditiveData data;
        // The envelopes need room for all three values before the analysis fills them.
        for (Envelope& partial : data.partialEnvelopes)
            partial = Envelope(3);
        REQUIRE(PartialTracker::analyse(44100, avSides[0].data(), avSides[1].data(), data,
                                        { .m_fFundamental = 441.0f, .m_bSingleResolution = true }, Envelope(),
                                        QuasarJob()));
        float aValues[3]; // level, deviation, place; players make it twice as loud on one side
        data.partialEnvelopes[0].getValueAt(0.5f, aValues);
        CHECK(aValues[0] == doctest::Approx(1).epsilon(0.05));
        CHECK(std::abs(aValues[1]) < 0.01f);
        CHECK(aValues[2] == doctest::Approx(double(fRight)).epsilon(0.02));
        data.partialEnvelopes[1].getValueAt(0.5f, aValues); // silent, but others may be morphed with it
        // Nothing sounds at the second harmonic, so there is no place to measure, and the centre
        // is expected rather than either side.
        CHECK(aValues[2] == 0.5f);
    }
}

TEST_CASE("Quasar partials: notes of a tune have all of them, wherever the root is")
{
    const struct
    {
        float m_fFirst, m_fSecond, m_fRoot; // keys
    } aCases[] = { { 60, 84, 84 }, { 60, 67, 67 }, { 60, 67, 60 }, { 72, 48, 48 } };
    // Key 69 is 440 Hz and twelve keys are an octave, so key 84 is about 1047 Hz. Its eighth
    // harmonic at 8372 Hz is still well below half the rate.
    const auto hz = [](float fKey) { return 440.0f * std::exp2((fKey - 69.0f) / 12.0f); };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fSecond);
        CAPTURE(c.m_fRoot);
        std::vector<float> vSound;
        double dCycles = 0.0;
        for (int i = 0; i < 88200; ++i) {
            // The phase is summed up from sample to sample, so that it doesn't jump where the note
            // changes.
            dCycles += double(hz(i < 44100 ? c.m_fFirst : c.m_fSecond)) / 44100.0;
            float f = 0.0f;
            // Only the fraction of a cycle goes into the sine. The added h gives each harmonic its
            // own phase, so that their peaks don't all fall together.
            for (int h = 1; h <= 8; ++h)
                f += 0.1f * float(std::sin(2.0 * M_PI * std::fmod(h * dCycles, 1.0) + h));
            vSound.push_back(f);
        }
        Envelope pitch;
        // The curve is in keys relative to the root: for the notes 60 and 67 with root 67 it is
        // -7, then 0. Envelopes run smoothly between points, so the two points at 0.999 and 1.0 s
        // make the change a step instead of a glide.
        pitch.insert(0, 0.0f, { c.m_fFirst - c.m_fRoot });
        pitch.insert(1, 0.999f, { c.m_fFirst - c.m_fRoot });
        pitch.insert(2, 1.0f, { c.m_fSecond - c.m_fRoot });
        ZoneAdditiveData data;
        for (Envelope& partial : data.partialEnvelopes)
            partial = Envelope(3);
        REQUIRE(PartialTracker::analyse(88200, vSound.data(), nullptr, data,
                                        { .m_fFundamental = hz(c.m_fRoot), .m_bSingleResolution = true }, pitch,
                                        QuasarJob()));
        // These are the middles of the two notes, far from the change at 1 s. There each of the
        // eight harmonics must be found around the note that sounds, not around the root.
        for (const float fTime : { 0.5f, 1.5f })
            for (int h = 1; h <= 8; ++h) {
                CAPTURE(fTime);
                CAPTURE(h);
                float aValues[3];
                data.partialEnvelopes[size_t(h) - 1].getValueAt(fTime, aValues);
                CHECK(aValues[0] == doctest::Approx(0.2).epsilon(0.1)); // mono: as loud as on both sides
                CHECK(std::abs(aValues[1]) < 0.05f);
            }
    }
}

TEST_CASE("Quasar partials: each has its level and frequency from its onset on, and fades as it did")
{
    constexpr float kHz = 220.0f, kFade = 3.0f;
    for (const int iStart : { 0, 11025 }) {
        CAPTURE(iStart);
        // The second case has 11025 samples, or 0.25 s, of silence first.
        std::vector<float> vSound(size_t(iStart), 0.0f);
        for (int i = 0; i < 88200; ++i) {
            float f = 0.0f;
            // The phase grows to some 11000 radians, too much for a float to hold finely, so it is
            // reduced in double before it is converted.
            for (int h = 1; h <= 4; ++h)
                f += std::sin(float(std::fmod(2.0 * M_PI * h * double(kHz) * i / 44100.0, 2.0 * M_PI)) + float(h));
            vSound.push_back(0.1f * f * std::exp(-kFade * float(i) / 44100.0f));
        }
        ZoneAdditiveData data;
        for (Envelope& partial : data.partialEnvelopes)
            partial = Envelope(3);
        REQUIRE(PartialTracker::analyse(int(vSound.size()), vSound.data(), nullptr, data,
                                        { .m_fFundamental = kHz, .m_bSingleResolution = true }, Envelope(),
                                        QuasarJob()));
        for (int h = 1; h <= 4; ++h)
            for (const float fTime : { 0.012f, 0.1f, 0.7f, 1.2f, 1.7f }) {
                CAPTURE(h);
                CAPTURE(fTime);
                float aValues[3];
                // Times count from the onset, so the silence in front has to be added.
                data.partialEnvelopes[size_t(h) - 1].getValueAt(fTime + float(iStart) / 44100.0f, aValues);
                CHECK(aValues[0] == doctest::Approx(0.2 * std::exp(-kFade * fTime)).epsilon(0.07));
                CHECK(std::abs(aValues[1]) < 0.01f);
            }
    }
}

TEST_CASE("Quasar partials: beside their noise they keep their levels, and the noise has its own")
{
    constexpr float kBreath = 0.02f;
    for (const float fHz : { 110.0f, 261.6f, 440.0f })
        for (const bool bBreath : { false, true }) {
            CAPTURE(fHz);
            CAPTURE(bBreath);
            std::vector<float> vTone, vNoise;
            VXRandomnessSource random("test", 1, true);
            for (int i = 0; i < 44100; ++i) {
                float f = 0.0f;
                for (int h = 1; h <= 8; ++h)
                    f += 0.1f * float(std::sin(2.0 * M_PI * std::fmod(double(fHz) * h * i / 44100.0, 1.0) + h));
                // The random bits are taken as a signed number and scaled by 2^-31 to -1 to 1. The
                // noise is kept by itself even when the tone goes without it, since its power is
                // the measure in both cases.
                vNoise.push_back(kBreath * float(int32_t(random.Next())) * 0x1p-31f);
                vTone.push_back(f + (bBreath ? vNoise.back() : 0.0f));
            }
            ZoneAdditiveData data;
            for (Envelope& partial : data.partialEnvelopes)
                partial = Envelope(3);
            // Here only the tones are asked for, so noise near a harmonic must not add to its
            // level.
            REQUIRE(PartialTracker::analyse(
                44100, vTone.data(), nullptr, data,
                { .m_fFundamental = fHz, .m_bSingleResolution = true, .m_fSizeSelector = fHz, .m_bTonesOnly = true },
                Envelope(), QuasarJob()));
            for (size_t h = 1; h <= 8; ++h) {
                float aValues[3];
                data.partialEnvelopes[h - 1].getValueAt(0.5f, aValues);
                CHECK(aValues[0] == doctest::Approx(0.2).epsilon(0.06));
            }

            // The highest harmonic, 8 * 440 = 3520 Hz, lies below this band, so what is measured
            // is noise or what leaks from the tone. Frames 10 to 69 keep away from both ends of
            // the second.
            const auto power = [&](std::vector<float> const& v, bool bSplit) { // 6 to 12 kHz
                ZoneSpectralData spectra(kSpectralBins);
                bool bSharp;
                SpectralSoundAnalyser::analyse(kSpectralBins, 44100, v.data(), nullptr, spectra, bSharp, QuasarJob(),
                                               bSplit);
                // This needs the spectra just filled, and the same choice of splitting. The
                // frequency is turned into a key: 110 Hz gives 69 - 24 = 45.
                SpectralSoundAnalyser::computeZoneSpectralPeakBins(spectra, bSplit, Envelope(),
                                                                   69.0f + 12.0f * std::log2(fHz / 440.0f));
                double d = 0.0;
                for (int k = 280; k < 560; ++k)
                    for (int f = 10; f < 70; ++f)
                        d += std::pow(double(spectra.amp(spectra.record(f, 0), k)), 2.0);
                return d;
            };
            // The noise alone is measured without splitting, as the reference for what splitting
            // leaves of tone and noise.
            const double dNoise = power(vNoise, false), dFound = power(vTone, true) / dNoise;
            if (bBreath) {
                // Most of the breath has to survive the split without being blown up, while a
                // clean tone may leave less than a hundredth of that power.
                CHECK(dFound > 0.6);
                CHECK(dFound < 1.6);
            } else
                CHECK(dFound < 0.01);
        }
}
