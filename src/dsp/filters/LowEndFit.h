#pragma once
#include <array>
#include <vector>

// A linear-phase response is too short for sharp resonances near its own period: at 48 kHz and 4096 samples below 100
// Hz. This turns its lowest bins so that the response keeps to the curve as closely as its length allows, in decibels.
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
    std::vector<double> m_vBins;                      // one after the other, from the middle to the end
    std::vector<std::array<double, kBins>> m_vBinsAt; // what each makes of the points
};
