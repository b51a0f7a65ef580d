/*
 * Compares the autocorrelation of frames of 4, 32 and 512 samples with a directly computed sum for
 * every lag.
 */
#include "dsp/spectral/Autocorrelation.h"
#include <doctest/doctest.h>
#include <cmath>
#include <vector>

TEST_CASE("Autocorrelation: each lag is the sum of its products, and nothing comes round")
{
    for (int iOrder : { 2, 5, 9 }) {
        CAPTURE(iOrder);
        const long n = 1L << iOrder;
        std::vector<float> frame(n), result(n);
        for (long i = 0; i < n; ++i)
            frame[i] = float((i * i + 3) % 17) - 7.5f;
        frame.front() = frame.back() = 20.0f; // would meet at a lag of 1
        CAutocorrelation correlation;
        correlation.SetOrder(iOrder);
        correlation.Process(frame.data(), result.data());
        for (long m = 0; m < n; ++m) {
            double dSum = 0.0;
            for (long i = 0; i + m < n; ++i)
                dSum += double(frame[i]) * double(frame[i + m]);
            CAPTURE(m);
            // Results come scaled by 8 * n, which is divided out first. The tolerance grows with
            // the frame, as the sums do: 0.004 for 4 samples, 0.512 for 512.
            CHECK(std::abs(double(result[m]) / double(8 * n) - dSum) < 1e-5 * double(100 * n));
        }
    }
}
