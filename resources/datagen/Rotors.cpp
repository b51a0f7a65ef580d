#include "Recipes.h"
#include <algorithm>
#include <cmath>

namespace datagen {
// Horn or Drum; microphones in front, or behind with (Middle, Rear) or without (Open) the cabinet's walls; dynamic ones
// (S, R), condensers (P, U) or a middle and side pair (V)
const std::array<TRotor, 15> kRotors = { {
    { "DRRM", 0.14 }, { "DRUM", 0.371 }, { "DRV_", 1.68 }, { "DFRM", 0.42 }, { "DFUM", 0.21 }, { "DFVS", 0.938 }, { "HFPS", 1.05 }, { "HFSS", 1.05 },
    { "HFVS", 2.1 }, { "HOPS", 1.19 }, { "HOSS", 1.05 }, { "HOVS", 1.47 }, { "HMPS", 1.05 }, { "HMSS", 1.05 }, { "HMVS", 2.1 },
} };

struct TPoint
{
    double x, y;
};

// Adds one way from the speaker to the microphone. Away from its axis a speaker is duller and quieter.
static void AddPath(TSpectrum& s, double dRate, TPoint source, TPoint axis, TPoint mic, double dDistance,
                    double dRadius, double dBeam, double dBeamHz, bool bWall, double dGain)
{
    const size_t n = s.re.size();
    const double dx = mic.x - source.x, dy = mic.y - source.y, r = std::hypot(dx, dy);
    const double dShade = 1.0 - std::pow(std::max(0.5 + 0.5 * (dx * axis.x + dy * axis.y) / r, 0.0), 1.3);
    const double dDelay = (r - dDistance + dRadius) / 343.0 * dRate + 16.0;
    for (size_t i = 0; i <= n / 2; ++i) {
        const double f = double(i) * dRate / double(n), q = f * f / (dBeamHz * dBeamHz), k = q / (1.0 + q);
        double a = dGain * std::pow(dDistance / r, std::max(k, 0.2)) * (1.0 - k * dBeam * dShade);
        if (bWall)
            a *= std::pow(10.0, LowPass(f, 3500, 2) / 20.0);
        const double p = -2.0 * M_PI * double(i) * dDelay / double(n);
        s.re[i] += a * std::cos(p);
        s.im[i] += a * std::sin(p);
    }
}

TRotorSet Rotor(const TRotor& rotor)
{
    constexpr double kRate = 44100.0;
    const char* const pCode = rotor.m_pCode;
    const bool bHorn = pCode[0] == 'H', bFront = pCode[1] == 'F', bWalls = pCode[1] != 'O', bPair = pCode[2] == 'V',
               bDynamic = pCode[2] == 'S' || pCode[2] == 'R';
    TRotorSet set{ bHorn ? 128u : 32u, bHorn ? 384u : 768u, bPair, {} };
    const double dRadius = bHorn ? 0.16 : 0.19, dBeam = bHorn ? 0.72 : 0.60, dBeamHz = bHorn ? 1500.0 : 350.0,
                 dDistance = bPair ? 0.75 : 0.55;
    const size_t n = 2 * (bHorn ? 512 : 1024);

    const TSignal vBand = MinimumPhase(
        [=](double f) {
            const double d = bHorn ? HighPass(f, 250, 2) + LowPass(f, 6500, 3) + Bell(f, 2200, 4, 1)
                                   : HighPass(f, 45, 2) + LowPass(f, 1400, 3);
            return d + (bDynamic ? Bell(f, 4500, 3, 1) : 0.0);
        },
        kRate, n / 2);
    TSpectrum band(n);
    std::copy(vBand.begin(), vBand.end(), band.re.begin());
    Transform(band, false);

    struct TWall
    {
        double x, y, dGain;
    } const aWalls[] = { { 0.6, 0.0, -13 }, { 0.0, 0.5, -15 }, { 0.0, -0.5, -15 } }; // behind, at the sides
    for (size_t c = 0; c < 2; ++c) {
        const double dMic = (c ? -1.0 : 1.0) * (bFront ? 45.0 : 135.0) * M_PI / 180.0;
        const TPoint mic{ dDistance * std::cos(dMic), dDistance * std::sin(dMic) };
        for (size_t a = 0; a < set.m_uAngles; ++a) {
            const double p = 2.0 * M_PI * double(a) / double(set.m_uAngles);
            const TPoint axis{ std::cos(p), std::sin(p) }, source{ dRadius * axis.x, dRadius * axis.y };
            TSpectrum s(n);
            AddPath(s, kRate, source, axis, mic, dDistance, dRadius, dBeam, dBeamHz, false, 1.0);
            for (const TWall& wall : aWalls)
                if (bWalls) {
                    const bool bX = wall.x != 0.0;
                    const TPoint image{ bX ? -2.0 * wall.x - source.x : source.x,
                                        bX ? source.y : 2.0 * wall.y - source.y };
                    AddPath(s, kRate, image, { bX ? -axis.x : axis.x, bX ? axis.y : -axis.y }, mic, dDistance, dRadius,
                            dBeam, dBeamHz, true, std::pow(10.0, wall.dGain / 20.0));
                }
            for (size_t i = 0; i <= n / 2; ++i) {
                const double re = s.re[i] * band.re[i] - s.im[i] * band.im[i],
                             im = s.re[i] * band.im[i] + s.im[i] * band.re[i];
                s.re[i] = s.re[(n - i) % n] = re;
                s.im[i] = i == 0 || i == n / 2 ? 0.0 : im;
                s.im[(n - i) % n] = -s.im[i];
            }
            Transform(s, true);
            s.re.resize(set.m_uFrames - 60); // the player fades the last frames: nothing sounds there
            Fade(s.re, set.m_uFrames / 4);
            s.re.resize(set.m_uFrames);
            set.m_aChannels[c].insert(set.m_aChannels[c].end(), s.re.begin(), s.re.end());
        }
    }
    if (bPair)
        for (size_t i = 0; i < set.m_aChannels[0].size(); ++i) {
            const double l = set.m_aChannels[0][i], r = set.m_aChannels[1][i];
            set.m_aChannels[0][i] = 0.5 * (l + r);
            set.m_aChannels[1][i] = 0.5 * (l - r);
        }
    // With the player's correction every set comes out as loud as the others. The player turns a middle and side pair
    // by 30 degrees and decodes it at half its level.
    const double dEnergy =
        (bPair ? 0.625 : 1.0) * Energy(set.m_aChannels[0]) + (bPair ? 0.375 : 1.0) * Energy(set.m_aChannels[1]);
    const double dLoudness = std::sqrt(dEnergy / double(2 * set.m_uAngles)) * rotor.m_dCorrection;
    for (TSignal& v : set.m_aChannels)
        Scale(v, 1.0 / dLoudness);
    return set;
}
}
