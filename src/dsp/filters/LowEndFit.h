#pragma once
#include <array>
#include <vector>

inline namespace vxdsp {

// A linear-phase response is too short for sharp resonances near its own period: at 48 kHz and 4096 samples below 100
// Hz. This changes its lowest bins so that the response keeps to the curve as closely as its length allows, in
// decibels.
class CLowEndFit
{
public:
    static constexpr long kPoints = 96; // frequencies i / (4 x length) of the sample rate, from 0 on

    explicit CLowEndFit(long lLength);
    void Fit(float* pResponse, float const* pMagnitudes) const; // the response has its middle at half the length

private:
    static constexpr long kBins = 12;

    double Response(double const* pHalf, long lPoint) const;

    const long m_lHalf;
    // Samples of one bin after the other, from the response's middle to its end
    std::vector<double> m_vBins;
    std::vector<std::array<double, kBins>> m_vBinsAt; // what each bin adds to the response at the points
};
}
