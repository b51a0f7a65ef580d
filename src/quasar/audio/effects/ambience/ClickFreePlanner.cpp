#include "quasar/audio/effects/ambience/ClickFreePlanner.h"
#include "dsp/FastMath.h"
#include "quasar/audio/effects/ambience/Shelf.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace QuasarAudioLib2 {

static constexpr float kFadeSeconds = 0.02f;

static bool IsSameNetwork(const AmbienceSettings& a, const AmbienceSettings& b)
{
    return a.m_fSize == b.m_fSize && a.m_iPairs == b.m_iPairs && a.m_iSeed == b.m_iSeed;
}

static bool AreSameFilters(const AmbienceSettings& a, const AmbienceSettings& b)
{
    return a.m_fTime == b.m_fTime && a.m_fLowCorner == b.m_fLowCorner && a.m_fHighCorner == b.m_fHighCorner &&
           a.m_fLowTime == b.m_fLowTime && a.m_fHighTime == b.m_fHighTime;
}

void ClickFreePlanner::Set(const AmbienceSettings& settings)
{
    const AmbienceSettings old = std::exchange(m_Settings, settings);
    // While the reverb holds its sound, it keeps its network
    if (!m_Settings.m_bHold && !IsSameNetwork(m_Settings, m_Built)) {
        m_Built = m_Settings;
        m_iFadeFrames = std::max(int(kFadeSeconds * m_fSampleRate), 1);
        m_Worker.gainChange(0.0f, 0.0f, m_iFadeFrames);
    }
    if (m_iFadeFrames > 0)
        return; // the new network starts with everything that is set by then
    const bool bHold = m_Settings.m_bHold != old.m_bHold;
    if (bHold || m_Settings.m_fDiffusion != old.m_fDiffusion ||
        (!m_Settings.m_bHold && !AreSameFilters(m_Settings, old)))
        ChangeFilters(Worker::kMaxFrames); // so that values which change in each block glide evenly
    if (bHold || (!m_Settings.m_bHold && m_Settings.m_fTime != old.m_fTime))
        ChangeGains(kFadeSeconds);
}

void ClickFreePlanner::tick(int iFrames)
{
    if (m_iFadeFrames > 0 && (m_iFadeFrames -= iFrames) <= 0)
        Rebuild(kFadeSeconds);
}

void ClickFreePlanner::snap()
{
    if (m_iFadeFrames > 0) {
        Rebuild(0.0f);
    } else if (m_Worker.isChanging()) {
        ChangeFilters(0);
        ChangeGains(0.0f);
    }
}

static bool IsPrime(int n)
{
    if (n % 2 == 0)
        return n == 2;
    for (int i = 3; i * i <= n; i += 2)
        if (n % i == 0)
            return false;
    return n > 1;
}

namespace {
// Sounds depend on every number it draws
struct Generator
{
    explicit Generator(uint32_t s)
        : x(s * 103797521 + 127345612), y(s * 1293623821 + 75162312), z(s * 127364612 + 1562831),
          w(s * 519258261 + 198612848)
    {}
    uint32_t Draw()
    {
        const uint32_t t = x ^ (x << 15);
        x = y;
        y = z;
        z = w;
        return w = w ^ (w >> 21) ^ t ^ (t >> 4);
    }
    uint32_t x, y, z, w;
};
}

// The worker runs row after row, each for many frames. So a line that reads within these frames what another one writes
// belongs into a later row. Within a row, the worker takes steps of four frames.
void ClickFreePlanner::Arrange(const int* piReaders, const int* piGaps, int* piPlaces)
{
    constexpr int kStep = 4, kRowPairs = Worker::kLanes / 2;
    const int iPairs = m_iLines / 2;
    // Lines that a pair waits for, because they aren't placed yet; -1: the pair is placed
    int aiWaits[Worker::kMaxLines / 2] = {};
    const auto forReaders = [&](int iPair, auto&& f) {
        for (const int i : { piReaders[2 * iPair], piReaders[2 * iPair + 1] })
            if (i / 2 != iPair && piGaps[i] < Worker::kMaxFrames)
                f(i / 2);
    };
    for (int i = 0; i < iPairs; ++i)
        forReaders(i, [&](int iReader) { ++aiWaits[iReader]; });
    int aiPairs[Worker::kMaxLines / 2];
    for (int iPlaced = 0; iPlaced < iPairs;) {
        const int iFrom = iPlaced;
        for (int i = 0; i < iPairs; ++i)
            if (aiWaits[i] == 0)
                aiPairs[iPlaced++] = i;
        if (iPlaced == iFrom) // they wait for each other
            for (int i = 0; i < iPairs; ++i)
                if (aiWaits[i] > 0)
                    aiPairs[iPlaced++] = i;
        for (int k = iFrom; k < iPlaced; ++k)
            aiWaits[aiPairs[k]] = -1;
        for (int k = iFrom; k < iPlaced; ++k)
            forReaders(aiPairs[k], [&](int iReader) { aiWaits[iReader] -= aiWaits[iReader] > 0; });
    }
    for (int k = 0; k < iPairs; ++k)
        for (int c = 0; c < 2; ++c)
            piPlaces[2 * aiPairs[k] + c] = k / kRowPairs * Worker::kLanes + c * kRowPairs + k % kRowPairs;
    m_Plan.m_iRows = (iPairs + kRowPairs - 1) / kRowPairs;

    m_Plan.m_iFramesAtOnce = Worker::kMaxFrames;
    for (int i = 0; i < m_iLines; ++i) {
        const int iRow = piPlaces[i] / Worker::kLanes, iReader = piReaders[i],
                  iReaderRow = piPlaces[iReader] / Worker::kLanes;
        if (iReaderRow < iRow || (iReaderRow == iRow && piGaps[iReader] < kStep))
            m_Plan.m_iFramesAtOnce = std::min(m_Plan.m_iFramesAtOnce, piGaps[iReader]);
    }
}

void ClickFreePlanner::Rebuild(float fFadeSeconds)
{
    m_iFadeFrames = 0;
    m_Built = m_Settings;
    const int iLines = m_iLines = 2 * std::clamp(m_Settings.m_iPairs, 1, Worker::kMaxLines / 2);
    const float fLength = m_fSampleRate * m_Settings.m_fSize * float(iLines) / 1000.0f + 0.5f;
    int iLength = std::max(iLines, int(std::min(fLength, float(m_Worker.getCapacity()))));
    while (!IsPrime(iLength))
        ++iLength;
    iLength = m_Plan.m_iLength = std::min(iLength, m_Worker.getCapacity());

    Generator generator{ uint32_t(m_Settings.m_iSeed) };
    int aiPositions[Worker::kMaxLines], aiOrder[Worker::kMaxLines];
    for (int i = 0; i < iLines; ++i)
        do
            aiPositions[i] = int(double(generator.Draw()) / 4294967296.0 * double(iLength));
        while (std::find(aiPositions, aiPositions + i, aiPositions[i]) != aiPositions + i);
    std::iota(aiOrder, aiOrder + iLines, 0);
    std::sort(aiOrder, aiOrder + iLines, [&](int a, int b) { return aiPositions[a] < aiPositions[b]; });

    // Each line reads what the next one ahead has written
    int aiReaders[Worker::kMaxLines], aiSources[Worker::kMaxLines], aiGaps[Worker::kMaxLines];
    for (int k = 0; k < iLines; ++k) {
        const int i = aiOrder[k], iSource = aiOrder[(k + 1) % iLines];
        aiSources[i] = iSource;
        aiReaders[iSource] = i;
        aiGaps[i] = aiPositions[iSource] - aiPositions[i];
        aiGaps[i] += aiGaps[i] <= 0 ? iLength : 0;
    }
    int aiPlaces[Worker::kMaxLines];
    Arrange(aiReaders, aiGaps, aiPlaces);

    std::fill_n(m_Plan.m_aiPositions, Worker::kMaxLines, -1);
    for (float* pf : { m_Plan.m_afMix, m_Plan.m_afLeft, m_Plan.m_afRight }) // rows needn't be full
        std::fill_n(pf, Worker::kMaxLines, 0.0f);
    std::fill_n(m_afWays, Worker::kMaxLines, 1.0f);
    const float fScale = 4.0f * std::sqrt(float(iLength) / (m_fSampleRate * 0.5f * float(iLines)));
    for (int i = 0; i < iLines; ++i) {
        const int p = aiPlaces[i];
        m_Plan.m_aiPositions[p] = aiPositions[i];
        m_Plan.m_aiGaps[p] = aiGaps[i];
        m_afWays[p] = float(aiGaps[aiReaders[i]] + 1);
        // One line of a pair adds its partner, the other one subtracts it; which one it is alternates from pair to pair
        m_Plan.m_afMix[p] = (i + i / 2) % 2 ? -1.0f : 1.0f;

        // Input from the left is heard mainly on the left; each line's place between the sides differs a little
        const float fAngle = (float(double(generator.Draw()) / 4294967295.0) - 0.5f) * 3.141592f * 0.125f;
        const float fCos = fScale * std::cos(fAngle), fSin = fScale * std::sin(fAngle);
        const bool bRight = aiSources[i] % 2;
        m_Plan.m_afLeft[p] = bRight ? -fSin : fCos;
        m_Plan.m_afRight[p] = bRight ? fCos : fSin;
    }

    m_Worker.setPlan(m_Plan);
    m_Worker.gainChange(0.0f, 0.0f, 0);
    ChangeFilters(0);
    ChangeGains(fFadeSeconds);
}

void ClickFreePlanner::ChangeGains(float fSeconds)
{
    const float fIn = m_Settings.m_bHold ? 0.0f : 1.0f / std::sqrt(0.5f * float(m_iLines));
    m_Worker.gainChange(fIn * std::sqrt(1000.0f / m_Settings.m_fTime), 1.0f, int(m_fSampleRate * fSeconds));
}

static TFloat8 Exp2(TFloat8 v)
{
    return Join8(ExactExp2(__builtin_shufflevector(v, v, 0, 1, 2, 3)),
                 ExactExp2(__builtin_shufflevector(v, v, 4, 5, 6, 7)));
}

// (1 - 2^-x) / x, also near 0
static TFloat8 DecayShare(TFloat8 x)
{
    const TFloat8 e = 0.69314718f * x;
    const TFloat8 vNear = 0.69314718f * (1.0f - e * (0.5f - e * (1.0f / 6.0f - e * (1.0f / 24.0f))));
    const TFloat8 vFar = (1.0f - Exp2(-x)) / x;
    return x * x < 0.01f ? vNear : vFar;
}

// For lines with a gain of 2^-vLoss: the shelf's gain that makes their decay fTime times as long, and the steepness
// with which it is sqrt(fTime) times as long at the corner
static void DesignDecay(TFloat8 vLoss, float fTime, TFloat8& vGain, TFloat8& vSteepness)
{
    const float q = 1.0f / std::sqrt(fTime);
    const TFloat8 vMiddle = 2.0f * (q - 1.0f) * vLoss;
    vGain = Exp2((1.0f - q * q) * vLoss);
    const TFloat8 v = Exp2(-vMiddle) * q * DecayShare(q * vMiddle) / DecayShare(vMiddle);
    for (int l = 0; l < Worker::kLanes; ++l)
        vSteepness[l] = std::sqrt(v[l]);
}

void ClickFreePlanner::ChangeFilters(int iFrames)
{
    const AmbienceSettings& s = m_Settings;
    const float fLossPerFrame = s.m_bHold ? 0.0f : 9.9657843f * 1000.0f / (s.m_fTime * m_fSampleRate); // 60 dB
    const auto tangent = [&](float fCorner) {
        return float(std::tan(M_PI * std::clamp(double(fCorner / m_fSampleRate), 1e-5, 0.49)));
    };
    const float fLowTan = tangent(s.m_fLowCorner), fHighTan = tangent(s.m_fHighCorner);
    Worker::FilterRow aRows[Worker::kMaxRows];
    for (int r = 0; r < m_Plan.m_iRows; ++r) {
        TFloat8* const pv = aRows[r].m_av;
        const TFloat8 vLoss = fLossPerFrame * Load8(m_afWays + Worker::kLanes * r);
        const TFloat8 g = 0.84089642f * Exp2(-0.5f * vLoss); // both stages together also undo the mix's gain of sqrt(2)
        if (s.m_bHold) {
            std::fill_n(pv, int(Worker::kNumFilterValues), TFloat8{});
            pv[Worker::kGain1] = g;
            pv[Worker::kGain2] = -g;
        } else {
            TFloat8 vGain, vSteepness;
            DesignDecay(vLoss, s.m_fLowTime, vGain, vSteepness);
            const auto low = Shelf<TFloat8>::Low(vGain, vSteepness, fLowTan);
            DesignDecay(vLoss, s.m_fHighTime, vGain, vSteepness);
            const auto high = Shelf<TFloat8>::High(vGain, vSteepness, fHighTan);
            pv[Worker::kGain1] = g * low.m_Gain;
            pv[Worker::kPole1] = low.m_Pole;
            pv[Worker::kZeroPole1] = low.m_Zero + low.m_Pole;
            pv[Worker::kGain2] = -g * high.m_Gain;
            pv[Worker::kPole2] = high.m_Pole;
            pv[Worker::kZeroPole2] = high.m_Zero + high.m_Pole;
        }
    }
    const float fTan = tangent(s.m_fDiffusion);
    m_Worker.filterChange(aRows, (1.0f - fTan) / (1.0f + fTan), iFrames);
}

} // namespace QuasarAudioLib2
