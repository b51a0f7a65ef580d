#include "quasar/audio/sources/additive/PartialOscillators.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/LaneLimits.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;
static constexpr float kSilent = 0.00003f;
static constexpr float kCycle = 0x1p32f;

// Sines, eight partials side by side

namespace {
struct Gains // of eight partials on one side
{
    TFloat8 m_vFirst, m_vStep;
};

struct Sums // of all partials, lane by lane
{
    TFloat8 m_av[kFrames];
};

// Where eight partials begin and where they go
struct Lanes
{
    Lanes(const PartialBlock& block, int i, const uint32_t* pPhases, bool bGlides)
    {
        const TFloat8 vFrom = Load8(block.m_From.m_Levels.m_a + i), vTo = Load8(block.m_To.m_Levels.m_a + i);
        const TInt8 vSounds = vFrom > kSilent || vTo > kSilent;
        m_vFrom = vSounds ? vFrom : TFloat8{};
        m_vTo = vSounds ? vTo : TFloat8{};
        std::memcpy(&m_vPhase, pPhases + i, sizeof m_vPhase);
        const TFloat8 vScale = Splat8(1.0f / block.m_fSampleRate), vHz = Load8(block.m_From.m_Hz.m_a + i);
        m_vCycles = vHz * vScale;
        m_vStep = Units(m_vCycles);
        m_vGrowth =
            bGlides ? Units((Load8(block.m_To.m_Hz.m_a + i) - vHz) * vScale * (1.0f / float(kFrames))) : TUInt8{};
        m_vEnd = m_vPhase + uint32_t(kFrames) * m_vStep + uint32_t(kFrames * (kFrames - 1) / 2) * m_vGrowth;
        if (block.m_bSilentStand)
            m_vEnd = vSounds ? m_vEnd : m_vPhase;
        m_bSounds = AnyNegative8(TFloat8(vSounds));
    }
    static TUInt8 Units(TFloat8 vCycles) { return TUInt8(__builtin_convertvector(vCycles * kCycle, TInt8)); }
    static TFloat8 HalfTurns(TUInt8 vPhase) { return __builtin_convertvector(TInt8(vPhase), TFloat8) * 0x1p-31f; }

    Gains GetGains() const { return { m_vFrom, (m_vTo - m_vFrom) * (1.0f / float(kFrames)) }; }
    // pFrom, pTo: how much of it goes to this side
    Gains GetGains(TFloat8 vFromShare, TFloat8 vToShare) const
    {
        const TFloat8 vFirst = 2.0f * m_vFrom * vFromShare;
        return { vFirst, (2.0f * m_vTo * vToShare - vFirst) * (1.0f / float(kFrames)) };
    }

    TFloat8 m_vFrom, m_vTo, m_vCycles;
    TUInt8 m_vPhase, m_vStep, m_vGrowth, m_vEnd;
    bool m_bSounds;
};

// Eight sines that keep their pitch: each value follows from the one before and the way to it, which loses no digits at
// low frequencies either
struct SteadySines
{
    explicit SteadySines(const Lanes& lanes)
    {
        const TFloat8 vHalf = ExactSine(lanes.m_vCycles); // of half a step
        m_vValue = ExactSine(Lanes::HalfTurns(lanes.m_vPhase));
        m_vWay = 2.0f * vHalf * ExactSine(Lanes::HalfTurns(lanes.m_vPhase - lanes.m_vStep / 2 + 0x40000000u));
        m_vTurn = 4.0f * vHalf * vHalf;
    }
    TFloat8 Next()
    {
        const TFloat8 v = m_vValue;
        m_vWay -= m_vTurn * v;
        m_vValue += m_vWay;
        return v;
    }
    TFloat8 m_vValue, m_vWay, m_vTurn;
};

struct GlidingSines
{
    explicit GlidingSines(const Lanes& lanes)
        : m_vPhase(lanes.m_vPhase), m_vStep(lanes.m_vStep), m_vGrowth(lanes.m_vGrowth)
    {}
    TFloat8 Next()
    {
        const TFloat8 v = ExactSine(Lanes::HalfTurns(m_vPhase));
        m_vPhase += m_vStep;
        m_vStep += m_vGrowth;
        return v;
    }
    TUInt8 m_vPhase, m_vStep, m_vGrowth;
};
}

// N groups at once: the processor needn't wait for one recursion
template <int N, int iSides, class Sines>
static void Render(const PartialBlock& block, uint32_t* pPhases, bool bGlides, Sums* pSums)
{
    for (int i = 0; i < block.m_iCount; i += 8 * N) {
        const auto Make = [&]<size_t... k>(std::index_sequence<k...>)
        {
            const Lanes aLanes[N] = { Lanes(block, i + int(k) * 8, pPhases, bGlides)... };
            (std::memcpy(pPhases + i + 8 * k, &aLanes[k].m_vEnd, sizeof(TUInt8)), ...);
            if (!(aLanes[k].m_bSounds || ...))
                return;
            Sines aSines[N] = { Sines(aLanes[k])... };
            Gains aGains[iSides][N];
            for (int g = 0; g < N; ++g) {
                if constexpr (iSides == 1) {
                    aGains[0][g] = aLanes[g].GetGains();
                } else {
                    const TFloat8 vFrom = Load8(block.m_From.m_Pans.m_a + i + 8 * g);
                    const TFloat8 vTo = Load8(block.m_To.m_Pans.m_a + i + 8 * g);
                    aGains[0][g] = aLanes[g].GetGains(1.0f - vFrom, 1.0f - vTo);
                    aGains[1][g] = aLanes[g].GetGains(vFrom, vTo);
                }
            }
            for (int n = 0; n < kFrames; ++n) {
                TFloat8 avSums[iSides];
                for (int c = 0; c < iSides; ++c)
                    avSums[c] = pSums[c].m_av[n];
#pragma GCC unroll 8
                for (int g = 0; g < N; ++g) {
                    const TFloat8 v = aSines[g].Next();
                    for (int c = 0; c < iSides; ++c) {
                        avSums[c] += v * aGains[c][g].m_vFirst;
                        aGains[c][g].m_vFirst += aGains[c][g].m_vStep;
                    }
                }
                for (int c = 0; c < iSides; ++c)
                    pSums[c].m_av[n] = avSums[c];
            }
        };
        Make(std::make_index_sequence<N>());
    }
}

// Adds up the lanes
static void AddTo(const Sums& sums, float* pOut)
{
    for (int n = 0; n < kFrames; n += 4) {
        TFloat4 av[4];
        for (int k = 0; k < 4; ++k) {
            const TFloat8 v = sums.m_av[n + k];
            av[k] = __builtin_shufflevector(v, v, 0, 1, 2, 3) + __builtin_shufflevector(v, v, 4, 5, 6, 7);
        }
        Transpose4(av);
        Store4(pOut + n, Load4(pOut + n) + (av[0] + av[1]) + (av[2] + av[3]));
    }
}

static bool Differ(const PartialRow& a, const PartialRow& b, int iCount)
{
    int iDifferent = 0;
    for (int i = 0; i < iCount; ++i)
        iDifferent |= int(a[i] != b[i]);
    return iDifferent;
}

static bool AreCentred(const PartialRow& pans, int iCount)
{
    int iAside = 0;
    for (int i = 0; i < iCount; ++i)
        iAside |= int(pans[i] != 0.5f);
    return !iAside;
}

void PartialBlock::AddSines(uint32_t* pPhases, float* pLeft, float* pRight) const
{
    const bool bGlides = (pRight || !m_bHoldPitch) && Differ(m_From.m_Hz, m_To.m_Hz, m_iCount);
    const bool bCentred = !pRight || (AreCentred(m_From.m_Pans, m_iCount) && AreCentred(m_To.m_Pans, m_iCount));
    Sums aSums[2] = {};
    if (bCentred) {
        if (bGlides)
            Render<2, 1, GlidingSines>(*this, pPhases, true, aSums);
        else
            Render<4, 1, SteadySines>(*this, pPhases, false, aSums);
    } else {
        if (bGlides)
            Render<2, 2, GlidingSines>(*this, pPhases, true, aSums);
        else
            Render<4, 2, SteadySines>(*this, pPhases, false, aSums);
    }
    AddTo(aSums[0], pLeft);
    if (pRight)
        AddTo(aSums[bCentred ? 0 : 1], pRight);
}

// Waves

namespace {
// One band of a wave, read at many places
struct WaveReader
{
    WaveReader(const SynthWaveform& wave, int iBand, float fSymmetry)
        : m_pSamples(wave.getFrame(iBand)),
          m_fOffset(fSymmetry * wave.getHalfMeans(iBand)[0] + (1.0f - fSymmetry) * wave.getHalfMeans(iBand)[1]),
          m_fSymmetry(fSymmetry)
    {}

    // A block from a phase on; answers the phase behind it
    template <bool bSymmetric> uint32_t ReadBlock(uint32_t uPhase, uint32_t uStep, uint32_t uGrowth, float* pOut) const
    {
        constexpr TUInt8 kCount = { 0, 1, 2, 3, 4, 5, 6, 7 }, kBefore = { 0, 0, 1, 3, 6, 10, 15, 21 }; // n (n - 1) / 2
        TUInt8 vPhase = uPhase + kCount * uStep + kBefore * uGrowth;
        TUInt8 vMove = 8 * uStep + (8 * kCount + 28) * uGrowth; // to the next eight frames
        for (int n = 0; n < kFrames; n += 8) {
            Store8(pOut + n, Read<bSymmetric>(vPhase));
            vPhase += vMove;
            vMove += 64 * uGrowth;
        }
        return vPhase[0];
    }

private:
    template <bool bSymmetric> TFloat8 Read(TUInt8 vPhase) const
    {
        TInt8 vPlace;
        TFloat8 vBetween;
        if constexpr (bSymmetric) {
            vPlace = TInt8(vPhase >> 21);
            vBetween = __builtin_convertvector(TInt8(vPhase & 0x1fffffu), TFloat8) * 0x1p-21f;
        } else {
            const TFloat8 v = __builtin_convertvector(TInt8(vPhase >> 8), TFloat8) * 0x1p-24f;
            const TFloat8 vFirst = v * (0.5f * kSize / m_fSymmetry);
            const TFloat8 vSecond = 0.5f * kSize + (v - m_fSymmetry) * (0.5f * kSize / (1.0f - m_fSymmetry));
            const TFloat8 vExact = Min8(v < m_fSymmetry ? vFirst : vSecond, Splat8(kSize - 0.0002f));
            vPlace = __builtin_convertvector(vExact, TInt8);
            vBetween = vExact - __builtin_convertvector(vPlace, TFloat8);
        }
        int32_t a[8];
        std::memcpy(a, &vPlace, sizeof a);
        const TFloat8 vA = Join8(Pairs(a[0], a[1]), Pairs(a[4], a[5])),
                      vB = Join8(Pairs(a[2], a[3]), Pairs(a[6], a[7]));
        const TFloat8 vHere = __builtin_shufflevector(vA, vB, 0, 2, 8, 10, 4, 6, 12, 14);
        const TFloat8 vNext = __builtin_shufflevector(vA, vB, 1, 3, 9, 11, 5, 7, 13, 15);
        return vHere + vBetween * (vNext - vHere) - m_fOffset;
    }

    static constexpr float kSize = float(SynthWaveform::kFrameSize);
    TFloat4 Pairs(int a, int b) const // with the samples behind them
    {
        double dA, dB;
        std::memcpy(&dA, m_pSamples + a, sizeof dA);
        std::memcpy(&dB, m_pSamples + b, sizeof dB);
        return std::bit_cast<TFloat4>(TDouble2{ dA, dB });
    }

    const float* m_pSamples;
    float m_fOffset, m_fSymmetry;
};
}

// Half an octave each; the dullest ones hold for the highest pitches
static int BandOf(float fCycles)
{
    const int i = int(2.0f * ExactLog2(std::max(fCycles * float(SynthWaveform::kFrameSize), 1e-6f)));
    return i < -2 ? 0 : std::min(i, SynthWaveform::kSynthFrames - 3) + 2;
}

static void AddRamp(const float* pIn, float fFrom, float fTo, float* pOut)
{
    const float fStep = (fTo - fFrom) * (1.0f / float(kFrames));
    TFloat8 vLevel = fFrom + fStep * (kCountTo8 - 1.0f);
    for (int n = 0; n < kFrames; n += 8) {
        Store8(pOut + n, Load8(pOut + n) + Load8(pIn + n) * vLevel);
        vLevel += 8.0f * fStep;
    }
}

void PartialBlock::AddWaves(const SynthWaveform& wave, float fSymmetry, uint32_t* pPhases, float* pLeft,
                            float* pRight) const
{
    const float fScale = 1.0f / m_fSampleRate;
    int aSounding[PartialRow::kMost], iSounding = 0;
    for (int i = 0; i < m_iCount; ++i) {
        if (m_From.m_Levels[i] > kSilent || m_To.m_Levels[i] > kSilent)
            aSounding[iSounding++] = i;
        else if (!m_bSilentStand)
            pPhases[i] +=
                uint32_t(int64_t(double(m_From.m_Hz[i] + m_To.m_Hz[i]) * double(fScale) * (0.5 * kFrames) * 0x1p32));
    }

    // Four partials share a band, that of the highest. The last one or two of 64 have their own
    const int iAlone = iSounding % 64 <= 2 ? iSounding - iSounding % 64 : iSounding;
    int iBand = 0;
    for (int q = 0; q < iSounding; ++q) {
        if (q % 4 == 0 || q >= iAlone)
            iBand = BandOf(m_From.m_Hz[aSounding[q >= iAlone ? q : std::min(q + 3, iSounding - 1)]] * fScale);
        const WaveReader reader(wave, iBand, fSymmetry);
        const int i = aSounding[q];
        const float fFirst = m_From.m_Hz[i] * fScale, fLast = m_To.m_Hz[i] * fScale;
        const auto uStep = uint32_t(int64_t(fFirst * kCycle));
        const auto uGrowth = uint32_t(int64_t((fLast - fFirst) * (kCycle / float(kFrames))));

        float aValues[kFrames];
        pPhases[i] = fSymmetry == 0.5f ? reader.ReadBlock<true>(pPhases[i], uStep, uGrowth, aValues)
                                       : reader.ReadBlock<false>(pPhases[i], uStep, uGrowth, aValues);
        const float fFrom = m_From.m_Levels[i], fTo = m_To.m_Levels[i];
        if (!pRight) {
            AddRamp(aValues, fFrom, fTo, pLeft);
            continue;
        }
        const float fFromPan = m_From.m_Pans[i], fToPan = m_To.m_Pans[i];
        AddRamp(aValues, 2.0f * fFrom * (1.0f - fFromPan), 2.0f * fTo * (1.0f - fToPan), pLeft);
        AddRamp(aValues, 2.0f * fFrom * fFromPan, 2.0f * fTo * fToPan, pRight);
    }
}
}
