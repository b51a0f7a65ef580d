/*
 * Calls the filter kernels directly, with hand-filled structs of coefficients, state and pointers.
 * The same 64 samples go through the mono and the stereo biquad and through a plain loop in double
 * precision, and the three must agree. The convolution kernel then filters that input through a
 * ring much shorter than the signal, checked against its taps written out.
 */
#include "dsp/filters/ExportedKernels.h"
#include <doctest/doctest.h>
#include <vector>

TEST_CASE("Exported kernels: biquads of one and two channels agree, the convolution wraps around its ring")
{
    std::vector<float> vIn(64), vMono(64), vStereo(128), vWanted(64);
    // Whole numbers from -8 to 8, which float holds exactly: i = 5 gives 25 % 17 - 8 = 0.
    for (size_t i = 0; i < 64; ++i)
        vIn[i] = float(i * i % 17) - 8.0f;
    const float b0 = 0.3f, b1 = 0.2f, b2 = 0.1f, a1 = -0.9f, a2 = 0.4f, fDirect = 0.5f;
    double z1 = 0.0, z2 = 0.0;
    for (size_t i = 0; i < 64; ++i) {
        const double w = vIn[i] - a1 * z1 - a2 * z2; // the other standard form
        vWanted[i] = float(fDirect * vIn[i] + b0 * w + b1 * z1 + b2 * z2);
        // z2 has to take over the old z1 before z1 is replaced.
        z2 = z1;
        z1 = w;
    }
    // This struct wants a1 and a2 with their signs turned, while the stereo one below takes them
    // as they are. The empty braces start the state at zero.
    TBiquadMonoKernel mono{ 0,
                            0,
                            b1,
                            -a1,
                            { b0, b0, b0, b0 },
                            { b2, b2 },
                            { -a2, -a2 },
                            { fDirect, fDirect, fDirect, fDirect },
                            {},
                            vIn.data(),
                            vIn.data() + 4,
                            vIn.data() + 8,
                            vMono.data(),
                            vMono.data() + 4,
                            64 };
    ZUDOrarivo_CBiquadChain_TransposedMono1(&mono);
    // Both channels read the same input and write one after the other into vStereo, the second
    // from index 64.
    TBiquadStereoKernel stereo{ { { b0, b0 + b1 }, { b0, b0 + b1 } },
                                { { b2, b2 }, { b2, b2 } },
                                { { a2, a2 }, { a2, a2 } },
                                { { fDirect, fDirect }, { fDirect, fDirect } },
                                { a1, a1 },
                                { b1, b1 },
                                {},
                                {},
                                { vIn.data(), vIn.data() },
                                { vStereo.data(), vStereo.data() + 64 },
                                64 };
    ZUDOrarivo_CBiquadChain_TransposedStereo1(&stereo);
    for (size_t i = 0; i < 64; ++i) {
        CHECK(vMono[i] == doctest::Approx(vWanted[i]).epsilon(1e-4));
        // Exact equality, unlike the line above: both kernels have to round alike.
        CHECK(vStereo[i] == vMono[i]);
        CHECK(vStereo[64 + i] == vMono[i]);
    }

    const float aTaps[8] = { 0.5f, -0.25f, 0.0f, 1.0f, 0.0f, 0.0f, 2.0f, 0.0f };
    // The position starts at 12 of 16, so the ring wraps early and then again and again over 64
    // frames.
    std::vector<float> vRing(16, 0.0f), vOut(64);
    TFIRMonoKernel fir{ vIn.data(),        vOut.data(),     vRing.data(), vRing.data() + 12,
                        vRing.data() + 16, vIn.data() + 64, aTaps,        aTaps + 8 };
    ZUDOrarivo_CFIRFilter_MonoNoFade(&fir);
    // The last tap that isn't zero reaches back six frames; before frame 6 the index i - 6 would
    // wrap around.
    for (size_t i = 6; i < 64; ++i)
        CHECK(vOut[i] == doctest::Approx(0.5f * vIn[i] - 0.25f * vIn[i - 1] + vIn[i - 3] + 2.0f * vIn[i - 6]));
}
