#include "Recipes.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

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

namespace {
// A horn or a drum in its cabinet, at a sample rate
class CRotor
{
public:
    CRotor(char const* pCode, double dRate)
        : m_dRate(dRate), m_bHorn(pCode[0] == 'H'), m_bWalls(pCode[1] != 'O'),
          m_dDistance(pCode[2] == 'V' ? 0.75 : 0.55), m_uFrames(size_t((m_bHorn ? 384 : 768) * dRate / 44100.0)),
          m_Band(std::bit_ceil(m_uFrames) * 2)
    {
        const bool bDynamic = pCode[2] == 'S' || pCode[2] == 'R';
        const TSignal v = MinimumPhase(
            [=, this](double f) {
                const double d = m_bHorn ? HighPass(f, 250, 2) + LowPass(f, 6500, 3) + Bell(f, 2200, 4, 1)
                                         : HighPass(f, 45, 2) + LowPass(f, 1400, 3);
                return d + (bDynamic ? Bell(f, 4500, 3, 1) : 0.0);
            },
            dRate, m_Band.re.size() / 2);
        std::copy(v.begin(), v.end(), m_Band.re.begin());
        Transform(m_Band, false);
    }

    size_t NumFrames() const { return m_uFrames; }

    // What a microphone in one direction hears of a speaker that points to another one, in radians
    TSignal Response(double dMic, double dAxis) const
    {
        static constexpr struct
        {
            double x, y, dGain;
        } kWalls[] = { { 0.6, 0.0, -13 }, { 0.0, 0.5, -15 }, { 0.0, -0.5, -15 } }; // behind, at the sides
        const double dRadius = m_bHorn ? 0.16 : 0.19, dBeam = m_bHorn ? 0.72 : 0.60, dBeamHz = m_bHorn ? 1500.0 : 350.0;
        const TPoint mic{ m_dDistance * std::cos(dMic), m_dDistance * std::sin(dMic) },
            axis{ std::cos(dAxis), std::sin(dAxis) }, source{ dRadius * axis.x, dRadius * axis.y };
        const size_t n = m_Band.re.size();
        TSpectrum s(n);
        AddPath(s, m_dRate, source, axis, mic, m_dDistance, dRadius, dBeam, dBeamHz, false, 1.0);
        for (const auto& wall : kWalls)
            if (m_bWalls) {
                const bool bX = wall.x != 0.0;
                const TPoint image{ bX ? -2.0 * wall.x - source.x : source.x, bX ? source.y : 2.0 * wall.y - source.y };
                AddPath(s, m_dRate, image, { bX ? -axis.x : axis.x, bX ? axis.y : -axis.y }, mic, m_dDistance, dRadius,
                        dBeam, dBeamHz, true, std::pow(10.0, wall.dGain / 20.0));
            }
        for (size_t i = 0; i <= n / 2; ++i) {
            const double re = s.re[i] * m_Band.re[i] - s.im[i] * m_Band.im[i],
                         im = s.re[i] * m_Band.im[i] + s.im[i] * m_Band.re[i];
            s.re[i] = s.re[(n - i) % n] = re;
            s.im[i] = i == 0 || i == n / 2 ? 0.0 : im;
            s.im[(n - i) % n] = -s.im[i];
        }
        Transform(s, true);
        // The player fades the last frames: nothing sounds there
        s.re.resize(m_uFrames - size_t(60.0 * m_dRate / 44100.0));
        Fade(s.re, m_uFrames / 4);
        s.re.resize(m_uFrames);
        return s.re;
    }

private:
    double m_dRate;
    bool m_bHorn, m_bWalls;
    double m_dDistance;
    size_t m_uFrames;
    TSpectrum m_Band;
};
}

TSignal Horn(double dRate, double dAway)
{
    constexpr double kMic = M_PI / 4.0;
    return CRotor("HFPS", dRate).Response(kMic, kMic + dAway * M_PI / 180.0);
}

TRotorSet Rotor(const TRotor& rotor)
{
    const char* const pCode = rotor.m_pCode;
    const bool bPair = pCode[2] == 'V';
    const CRotor speaker(pCode, 44100.0);
    TRotorSet set{ pCode[0] == 'H' ? 128u : 32u, speaker.NumFrames(), bPair, {} };
    for (size_t c = 0; c < 2; ++c) {
        const double dMic = (c ? -1.0 : 1.0) * (pCode[1] == 'F' ? 45.0 : 135.0) * M_PI / 180.0;
        for (size_t a = 0; a < set.m_uAngles; ++a) {
            const TSignal v = speaker.Response(dMic, 2.0 * M_PI * double(a) / double(set.m_uAngles));
            set.m_aChannels[c].insert(set.m_aChannels[c].end(), v.begin(), v.end());
        }
    }
    if (bPair)
        for (size_t i = 0; i < set.m_aChannels[0].size(); ++i) {
            const double l = set.m_aChannels[0][i], r = set.m_aChannels[1][i];
            set.m_aChannels[0][i] = 0.5 * (l + r);
            set.m_aChannels[1][i] = 0.5 * (l - r);
        }
    // With the player's correction every set comes out as loud as the others, and as the modelled cabinets. The player
    // turns a middle and side pair by 30 degrees and decodes it at half its level.
    const double dEnergy =
        (bPair ? 0.625 : 1.0) * Energy(set.m_aChannels[0]) + (bPair ? 0.375 : 1.0) * Energy(set.m_aChannels[1]);
    const double dLoudness = std::sqrt(dEnergy / double(2 * set.m_uAngles)) * rotor.m_dCorrection;
    for (TSignal& v : set.m_aChannels)
        Scale(v, 0.2 / dLoudness);
    return set;
}
}
}
