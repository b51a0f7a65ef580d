#include "dsp/oscillators/ChirpOscillator.h"
#include "dsp/oscillators/Listen.h"
#include <doctest/doctest.h>

TEST_CASE("Chirp: flat, periodic and full scale at every length")
{
    TRig rig;
    CChirpOscillator osc(rig.m_Data);
    CHECK(rig.Run(osc, 100).back() == 0.0f);
    for (const long lOrder : { 16L, 12L, 2L }) { // longer ones first: the position has to come back
        CAPTURE(lOrder);
        osc.SetOrder(lOrder);
        osc.SetOrder(17);
        const size_t n = size_t(1) << lOrder;
        const auto v = rig.Run(osc, long(2 * n), { 512, 33 });
        CHECK(std::equal(v.begin(), v.begin() + long(n), v.begin() + long(n)));
        float fPeak = 0.0f;
        for (const float f : v)
            KeepLargest(fPeak, f);
        CHECK(fPeak == 1.0f);
        std::vector<std::complex<double>> vSpectrum(v.begin(), v.begin() + long(n));
        Transform(vSpectrum.data(), n);
        for (size_t k = 1; k < n / 2; ++k)
            REQUIRE(std::abs(vSpectrum[k]) == doctest::Approx(std::abs(vSpectrum[1])).epsilon(1e-3));
    }
    // One sweep, evenly down the band: zero crossings in its quarters
    osc.SetOrder(16);
    osc.Reset();
    const auto v = rig.Run(osc, 65536);
    long aCrossings[4] = {};
    for (size_t i = 1; i < v.size(); ++i)
        aCrossings[i / 16384] += (v[i] > 0.0f) != (v[i - 1] > 0.0f);
    const long aExpected[] = { 3, 1, 7, 5 }; // in 1/16 of the sample rate, on average; it starts in the middle
    for (int k = 0; k < 4; ++k)
        CHECK(std::abs(aCrossings[k] - aExpected[k] * 2048) < 20);
}
