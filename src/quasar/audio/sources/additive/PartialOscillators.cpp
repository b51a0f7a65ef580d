#include "quasar/audio/sources/additive/PartialOscillators.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/SineShape.h"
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
                std::memcpy(pPhases + i + 8 * g, &aLanes[g].m_vEnd, sizeof(TUInt8));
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
          m_vOffset(Splat4(fSymmetry * wave.getHalfMeans(iBand)[0] + (1.0f - fSymmetry) * wave.getHalfMeans(iBand)[1])),
          m_vSymmetry(Splat4(fSymmetry)), m_vFirst(Splat4(0.5f / fSymmetry)),
          m_vSecond(Splat4(0.5f / (1.0f - fSymmetry)))
    {}

    TFloat4 Read(TUInt4 vPhase, bool bSymmetric) const
    {
        TInt4 vPlace;
        TFloat4 vBetween;
        if (bSymmetric) {
            vPlace = TInt4(vPhase >> 21);
            vBetween = __builtin_convertvector(TInt4(vPhase & 0x1fffffu), TFloat4) * 0x1p-21f;
        } else {
            const TFloat4 v = __builtin_convertvector(TInt4(vPhase >> 8), TFloat4) * 0x1p-24f;
            const TFloat4 vInWave = v < m_vSymmetry ? v * m_vFirst : 0.5f + (v - m_vSymmetry) * m_vSecond;
            const TFloat4 vExact = Min4(vInWave * float(SynthWaveform::kFrameSize), Splat4(2047.9998f));
            vPlace = __builtin_convertvector(vExact, TInt4);
            vBetween = vExact - __builtin_convertvector(vPlace, TFloat4);
        }
        const TFloat4 vA = Pairs(vPlace[0], vPlace[1]), vB = Pairs(vPlace[2], vPlace[3]);
        const TFloat4 vHere = __builtin_shufflevector(vA, vB, 0, 2, 4, 6);
        const TFloat4 vNext = __builtin_shufflevector(vA, vB, 1, 3, 5, 7);
        return vHere + vBetween * (vNext - vHere) - m_vOffset;
    }

private:
    TFloat4 Pairs(int a, int b) const // with the samples behind them
    {
        double dA, dB;
        std::memcpy(&dA, m_pSamples + a, sizeof dA);
        std::memcpy(&dB, m_pSamples + b, sizeof dB);
        return std::bit_cast<TFloat4>(TDouble2{ dA, dB });
    }

    const float* m_pSamples;
    TFloat4 m_vOffset, m_vSymmetry, m_vFirst, m_vSecond;
};
}

// Half an octave each; the dullest ones hold for the highest pitches
static int BandOf(float fCycles)
{
    const int i = int(2.0f * ExactLog2(std::max(fCycles * float(SynthWaveform::kFrameSize), 1e-6f)));
    return i < -2 ? 0 : std::min(i, SynthWaveform::kSynthFrames - 3) + 2;
}

void PartialBlock::AddWaves(const SynthWaveform& wave, float fSymmetry, uint32_t* pPhases, float* pLeft,
                            float* pRight) const
{
    const float fScale = 1.0f / m_fSampleRate;
    const bool bSymmetric = fSymmetry == 0.5f;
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
    for (int q = 0; q < iSounding; ++q) {
        const int i = aSounding[q], iLeader = aSounding[q >= iAlone ? q : std::min(q | 3, iSounding - 1)];
        const WaveReader reader(wave, BandOf(m_From.m_Hz[iLeader] * fScale), fSymmetry);
        const float fFirst = m_From.m_Hz[i] * fScale, fLast = m_To.m_Hz[i] * fScale;
        const auto uStep = uint32_t(int64_t(fFirst * kCycle));
        const auto uGrowth = uint32_t(int64_t((fLast - fFirst) * (kCycle / float(kFrames))));

        // Phases of four frames, and how they move on to the next four
        constexpr TUInt4 kCount = { 0, 1, 2, 3 }, kBefore = { 0, 0, 1, 3 }; // n (n - 1) / 2
        TUInt4 vPhase = pPhases[i] + kCount * uStep + kBefore * uGrowth;
        TUInt4 vMove = 4 * uStep + (4 * kCount + 6) * uGrowth;
        const auto Play = [&](auto&& add) {
            for (int n = 0; n < kFrames; n += 4) {
                add(n, reader.Read(vPhase, bSymmetric));
                vPhase += vMove;
                vMove += 16 * uGrowth;
            }
        };
        constexpr TFloat4 kFrame = { 0.0f, 1.0f, 2.0f, 3.0f };
        const float fFrom = m_From.m_Levels[i], fTo = m_To.m_Levels[i];
        const auto Add = [=](float* p, float fLevel, float fStep, int n, TFloat4 v) {
            Store4(p + n, Load4(p + n) + v * (fLevel + fStep * (kFrame + float(n))));
        };
        if (!pRight) {
            const float fStep = (fTo - fFrom) / float(kFrames);
            Play([=](int n, TFloat4 v) { Add(pLeft, fFrom, fStep, n, v); });
        } else {
            const float fLeft = 2.0f * fFrom * (1.0f - m_From.m_Pans[i]), fRight = 2.0f * fFrom * m_From.m_Pans[i];
            const float fLeftStep = (2.0f * fTo * (1.0f - m_To.m_Pans[i]) - fLeft) / float(kFrames);
            const float fRightStep = (2.0f * fTo * m_To.m_Pans[i] - fRight) / float(kFrames);
            Play([=](int n, TFloat4 v) {
                Add(pLeft, fLeft, fLeftStep, n, v);
                Add(pRight, fRight, fRightStep, n, v);
            });
        }
        pPhases[i] = vPhase[0];
    }
}
}
