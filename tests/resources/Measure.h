#pragma once
#include "Sound.h"

// Figures of responses

inline double LeveldB(const std::vector<float>& v, double dRate, double f)
{
    return 10.0 * std::log10(std::norm(ResponseAt(v, f / dRate)) + 1e-30);
}
inline double PhaseOf(const std::vector<float>& v, double dRate, double f)
{
    return std::arg(ResponseAt(v, f / dRate));
}

// The mean level of a band, on a logarithmic frequency axis
inline double BanddB(const std::vector<float>& v, double dRate, double dFrom, double dTo, int iPoints = 40)
{
    double d = 0.0;
    for (int i = 0; i < iPoints; ++i)
        d += LeveldB(v, dRate, dFrom * std::pow(dTo / dFrom, (i + 0.5) / iPoints)) / iPoints;
    return d;
}

// What a narrow band-pass lets through
inline std::vector<float> Filtered(const std::vector<float>& v, double dRate, double f, double dQ = 4.0)
{
    const double w = 2.0 * M_PI * f / dRate, a = std::sin(w) / (2.0 * dQ);
    std::vector<double> x(v.begin(), v.end());
    for (int iPass = 0; iPass < 2; ++iPass) {
        double x1 = 0.0, x2 = 0.0, y1 = 0.0, y2 = 0.0;
        for (double& s : x) {
            const double y = (a * (s - x2) + 2.0 * std::cos(w) * y1 - (1.0 - a) * y2) / (1.0 + a);
            x2 = x1;
            x1 = s;
            y2 = y1;
            y1 = s = y;
        }
    }
    return { x.begin(), x.end() };
}

// From the energy that is left: the time to fall from -5 to -25 dB, times 3
inline double T60(const std::vector<float>& v, double dRate)
{
    std::vector<double> vLeft(v.size() + 1);
    for (size_t i = v.size(); i-- > 0;)
        vLeft[i] = vLeft[i + 1] + double(v[i]) * double(v[i]);
    const auto reach = [&](double dDB) {
        return double(std::find_if(vLeft.begin(), vLeft.end(),
                                   [&](double d) { return d < vLeft[0] * std::pow(10.0, dDB / 10.0); }) -
                      vLeft.begin());
    };
    return 3.0 * (reach(-25.0) - reach(-5.0)) / dRate;
}
