#include "Response.h"
#include "dsp/filters/FFTFilter.h"
#include <doctest/doctest.h>

TEST_CASE("FFT filter: each output has its own response, late by half the FFT size")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    CFFTFilter filter(procData, 2, 8, 10);
    CHECK(filter.GetLatency() == 128);
    CHECK(filter.GetIRLength() == 1024);
    float aFreqs[] = { 100.0f, 1000.0f, 10000.0f }, aMags[] = { 1.0f, 0.25f, 1.0f };
    filter.SetMagResponse(0, 3, aFreqs, aMags, false);
    filter.SincLowpass(1, 4.0f, false, true, 60.0f);
    std::vector<float> v(2048, 0.0f), vLow(2048, 0.0f);
    v[0] = 1.0f;
    for (long i = 0; i < 2048; i += 256) {
        filter.SetInput(0, v.data() + i);
        filter.SetOutput(0, v.data() + i);
        filter.SetOutput(1, vLow.data() + i);
        procData.BeginBlock(256);
        filter.Process();
    }
    CHECK(std::abs(ResponsedB(v, 1000.0) + 12.04) < 0.6);                   // the window rounds the kink
    CHECK(std::abs(ResponsedB(v, 15000.0)) < 0.1);
    CHECK(std::max_element(v.begin(), v.end()) - v.begin() == 128 + 512);
    CHECK(std::abs(ResponsedB(vLow, 3000.0)) < 0.01);
    CHECK(ResponsedB(vLow, 7000.0) < -58.0);
}
