/*
 * Teaches CLinearPrediction a decay, a tone and silence, and checks the filter it finds and the
 * samples it predicts. Learn sets both the coefficients and the past that Predict continues from,
 * and each Predict goes on where the last one stopped.
 */
#include "dsp/spectral/LinearPrediction.h"
#include <doctest/doctest.h>
#include <cmath>

TEST_CASE("Linear prediction: carries a decay and a tone on, in one call or several")
{
    CLinearPrediction model(512, 5);
    float aOut[8] = { 9, 9, 9, 9, 9, 9, 9, 9 };
    model.Predict(aOut, 8);
    CHECK(aOut[7] == 0.0f); // nothing learnt

    float aBlock[64];
    for (int n = 0; n < 64; ++n)
        aBlock[n] = std::pow(0.5f, float(n));
    model.Learn(aBlock, 64, 1);
    // Errors are minimised forwards and backwards: -2 * 0.5 / (1 + 0.25) = -0.8, where a forward
    // fit alone would give -0.5.
    CHECK(model.Coefficients()[1] == doctest::Approx(-0.8));
    model.Predict(aOut, 2);
    CHECK(aOut[1] == doctest::Approx(0.64f * aBlock[63]));

    float aTone[512];
    for (int n = 0; n < 512; ++n)
        aTone[n] = std::sin(0.3f * float(n));
    model.Learn(aTone, 64, 2);
    CHECK(model.Reflections()[0] == doctest::Approx(-0.955).epsilon(0.005));
    // A pure tone would need a reflection of 1, with poles on the unit circle; the limit of 0.998
    // keeps the prediction from growing.
    CHECK(model.Reflections()[1] == 0.998f);
    model.Learn(aTone, 512);
    CHECK(model.ActiveOrder() == 5);
    CLinearPrediction copy(model);
    // A copy takes over the setup but nothing learnt.
    CHECK(copy.ActiveOrder() == 0);
    model.Predict(aOut, 4);
    model.Predict(aOut + 4, 4);
    for (int n = 0; n < 8; ++n)
        CHECK(aOut[n] == doctest::Approx(std::sin(0.3 * (512 + n))).epsilon(0.05));

    float aSilence[16] = {};
    model.Learn(aSilence, 16);
    model.Predict(aOut, 8);
    CHECK((model.Coefficients()[1] == 0.0f && aOut[7] == 0.0f));
    model.Learn(aTone, 3); // shorter than the order
    // Three samples support an order of two at most.
    CHECK(model.ActiveOrder() == 2);
}
