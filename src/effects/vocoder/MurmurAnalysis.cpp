#include "effects/vocoder/MurmurAnalysis.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CMurmurAnalysis::Set(TMurmurBands const& bands, float fAttack, float fRelease)
{
    m_fAttack = SmoothingWeight(fAttack, m_fFs);
    m_fRelease = SmoothingWeight(fRelease, m_fFs);
    m_lGroups = MurmurGroups(bands.m_lCount);
    const double k = 1.0 / double(bands.m_fQ);
    // Narrow bands get a lower input gain, or their stored sound would burst out when they become wide. When bands
    // become narrow, what they have stored is scaled down to the lower gain.
    const float fTaken = std::min(float(std::min(k, 1.0)) / m_fIn, 1.0f);
    m_fIn = float(std::min(k, 1.0));
    for (TGroup& group : m_aGroups)
        for (size_t s = 0; s < 2; ++s) { // both stages' gains act on the second one
            group.m_aStages[s].m_Band *= s ? fTaken * fTaken : fTaken;
            group.m_aStages[s].m_Low *= s ? fTaken * fTaken : fTaken;
        }
    const auto warped = [&](double dHz) { return std::tan(M_PI * std::min(dHz / double(m_fFs), 0.49)); };
    for (long b = 0; b < 8 * m_lGroups; ++b) {
        const double f = double(bands.Frequency(std::min(b, bands.m_lCount - 1)));
        const double aWarped[] = { warped(f * double(bands.m_fStagger)), warped(f / double(bands.m_fStagger)) };
        TGroup& group = m_aGroups[b / 8];
        for (size_t s = 0; s < 2; ++s) {
            const double g = aWarped[s], a = 1.0 / (1.0 + g * (g + k));
            group.m_aStages[s].m_A[b % 8] = float(a);
            group.m_aStages[s].m_AG[b % 8] = float(a * g);
            group.m_aStages[s].m_AGG[b % 8] = float(a * g * g);
        }
        // Both stages peak at 1. Together they have a gain of 1 at the band's centre, and more near Nyquist.
        const double r = warped(f) / aWarped[1],
                     dUpper = k * r * k * r / ((1.0 - r * r) * (1.0 - r * r) + k * r * k * r);
        group.m_Gain[b % 8] = b < bands.m_lCount ? float(std::max(k * k, 1.0) / dUpper) : 0.0f;
    }
    for (long b = bands.m_lCount; b < TMurmurBands::kLanes && !m_bFrozen; ++b)
        SetLevel(b, 0.0f);
}

void CMurmurAnalysis::Reset()
{
    for (TGroup& group : m_aGroups) {
        for (TStage& stage : group.m_aStages)
            stage.m_Band = stage.m_Low = TFloat8{};
        if (!m_bFrozen)
            group.m_Level = TFloat8{};
    }
}

void CMurmurAnalysis::Process(float const* pIn, long lFrames, float* pLevels)
{
    const TFloat8 attack = Splat8(m_bFrozen ? 0.0f : m_fAttack), release = Splat8(m_bFrozen ? 0.0f : m_fRelease);
    for (long g = 0; g < m_lGroups; ++g) {
        TGroup& group = m_aGroups[g];
        const TFloat8 gain = group.m_Gain;
        auto [first, second] = group.m_aStages;
        TFloat8 level = group.m_Level;
        const auto pass = [fIn = m_fIn](TStage& s, TFloat8 x) { // the band between two integrators
            const TFloat8 d = fIn * x - s.m_Low;
            const TFloat8 band = s.m_A * s.m_Band + s.m_AG * d, low = s.m_Low + s.m_AG * s.m_Band + s.m_AGG * d;
            s.m_Band = 2.0f * band - s.m_Band;
            s.m_Low = 2.0f * low - s.m_Low;
            return band;
        };
        float* p = pLevels + 8 * g;
        for (long i = 0; i < lFrames; ++i, p += TMurmurBands::kLanes) {
            const TFloat8 y = gain * pass(second, pass(first, Splat8(pIn[i])));
            const TFloat8 away = (y < 0.0f ? -y : y) - level;
            level += (away > 0.0f ? attack : release) * away;
            Store8(p, level);
        }
        group.m_aStages = { first, second };
        group.m_Level = level;
    }
}
}
