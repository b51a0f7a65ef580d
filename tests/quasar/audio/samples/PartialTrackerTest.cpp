#include "quasar/audio/samples/PartialTracker.h"
#include "quasar/ProgressBar.h"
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
            avSides[0].push_back((1.0f - fRight) * f);
            avSides[1].push_back(fRight * f);
        }
        ZoneAdditiveData data;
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
        CHECK(aValues[2] == 0.5f);
    }
}

TEST_CASE("Quasar partials: notes of a tune are equally loud, also two octaves below the root")
{
    constexpr float kFirst = 261.6f, kRoot = 1046.5f;
    std::vector<float> vSound;
    double dCycles = 0.0;
    for (int i = 0; i < 88200; ++i) {
        dCycles += double(i < 44100 ? kFirst : kRoot) / 44100.0;
        vSound.push_back(float(std::sin(2.0 * M_PI * dCycles)));
    }
    Envelope pitch;
    pitch.insert(0, 0.0f, { -24.0f });
    pitch.insert(1, 0.999f, { -24.0f });
    pitch.insert(2, 1.0f, { 0.0f });
    ZoneAdditiveData data;
    for (Envelope& partial : data.partialEnvelopes)
        partial = Envelope(3);
    REQUIRE(PartialTracker::analyse(88200, vSound.data(), nullptr, data,
                                    { .m_fFundamental = kRoot, .m_bSingleResolution = true }, pitch, QuasarJob()));
    for (const float fTime : { 0.5f, 1.5f }) {
        CAPTURE(fTime);
        float aValues[3];
        data.partialEnvelopes[0].getValueAt(fTime, aValues);
        CHECK(aValues[0] == doctest::Approx(2).epsilon(0.1)); // mono: as loud as on both sides
        CHECK(std::abs(aValues[1]) < 0.01f);
    }
}

TEST_CASE("Quasar partials: each has its level and frequency from its onset on, and fades as it did")
{
    constexpr float kHz = 220.0f, kFade = 3.0f;
    for (const int iStart : { 0, 11025 }) {
        CAPTURE(iStart);
        std::vector<float> vSound(size_t(iStart), 0.0f);
        for (int i = 0; i < 88200; ++i) {
            float f = 0.0f;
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
        for (int h = 1; h <= 4; ++h) // times are those at which frames of 1024 samples begin
            for (const float fTime : { 0.0f, 0.003f, 0.1f, 0.7f, 1.2f, 1.7f }) {
                CAPTURE(h);
                CAPTURE(fTime);
                float aValues[3];
                data.partialEnvelopes[size_t(h) - 1].getValueAt(fTime + float(iStart) / 44100.0f, aValues);
                CHECK(aValues[0] == doctest::Approx(0.2 * std::exp(-kFade * (fTime + 0.0116f))).epsilon(0.07));
                CHECK(std::abs(aValues[1]) < 0.01f);
            }
    }
}
