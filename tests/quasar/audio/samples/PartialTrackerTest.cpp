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
    }
}
