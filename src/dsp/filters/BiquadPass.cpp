#include "dsp/filters/BiquadPass.h"
#include <cmath>

// Within each 16 bytes: the last lane of vPrev, then all lanes of v but the last
static inline TFloat4 ShiftIn(TFloat4 vPrev, TFloat4 v) { return __builtin_shufflevector(vPrev, v, 3, 4, 5, 6); }
static inline TFloat8 ShiftIn(TFloat8 vPrev, TFloat8 v)
{
    return __builtin_shufflevector(vPrev, v, 3, 8, 9, 10, 7, 12, 13, 14);
}
static inline TDouble2 ShiftIn(TDouble2 vPrev, TDouble2 v) { return __builtin_shufflevector(vPrev, v, 1, 2); }
static inline TDouble4 ShiftIn(TDouble4 vPrev, TDouble4 v) { return __builtin_shufflevector(vPrev, v, 1, 4, 3, 6); }

static inline void Spread(TFloat4& v, float a, float) { v = TFloat4{ a, a, a, a }; }
static inline void Spread(TFloat8& v, float a, float b) { v = TFloat8{ a, a, a, a, b, b, b, b }; }
static inline void Spread(TDouble2& v, float a, float) { v = TDouble2{ a, a }; }
static inline void Spread(TDouble4& v, float a, float b) { v = TDouble4{ a, a, b, b }; }

// V holds one group of sections of every channel, G such groups follow each other
template <class T, class V, int G, int R> static void RunLanes(TBiquadPass<T>& pass)
{
    using P = TBiquadPass<T>;
    constexpr long kLanes = sizeof(V) / sizeof(T), kGroup = P::kGroup, kChannels = kLanes / kGroup;
    constexpr long kDelay = G * kGroup - 1; // frames from the first section's lane to the last one's
    constexpr int kUsed = R >= P::kGainMoves ? P::kNumCoeffs : P::kGain;

    V aTo[kUsed][G], aStep[kUsed][G], aZ1[G], aSum[G], aY[G];
    for (int g = 0; g < G; ++g) {
        for (int i = 0; i < kUsed; ++i) {
            aTo[i][g] = reinterpret_cast<const V*>(pass.m_aTo[i])[g];
            if constexpr (R != P::kSettled)
                aStep[i][g] = reinterpret_cast<const V*>(pass.m_aStep[i])[g];
        }
        aZ1[g] = reinterpret_cast<const V*>(pass.m_aZ1)[g];
        aSum[g] = reinterpret_cast<const V*>(pass.m_aSum)[g];
        aY[g] = V{};
    }
    const long lFrames = pass.m_lFrames;
    const float* pIn0 = pass.m_apIn[0];
    const float* pIn1 = pass.m_apIn[kChannels - 1];
    float* pOut0 = pass.m_apOut[0];
    float* pOut1 = pass.m_apOut[kChannels - 1];

    // Frames that each lane of the first group still has to do behind the one at hand
    V vLeft;
    for (long i = 0; i < kLanes; ++i)
        vLeft[i] = T(lFrames - 1 + i % kGroup);

    const auto Step = [&]<bool kEdge>(V vIn) {
        V vPrev = vIn;
        for (int g = 0; g < G; ++g) {
            const V vX = ShiftIn(vPrev, aY[g]);
            vPrev = aY[g];
            const V vHere = vLeft + T(g * kGroup);
            const auto Coeff = [&](int i) { return R == P::kSettled ? aTo[i][g] : aTo[i][g] + vHere * aStep[i][g]; };
            V vSum = aSum[g];
            if constexpr (R == P::kFarMoves) {
                constexpr T kTiny = T(1e-20);
                const V vNow = Coeff(P::kBackSum), vRatio = (vNow + kTiny) / (vNow + aStep[P::kBackSum][g] + kTiny);
                V vRoot;
                for (long k = 0; k < kLanes; ++k)
                    vRoot[k] = std::sqrt(vRatio[k]);
                vSum = P::SumAt(vSum, aZ1[g], Coeff(P::kBack1), vNow, vRoot);
            }
            V vZ1 = aZ1[g];
            if constexpr (R >= P::kGainMoves)
                vZ1 *= Coeff(P::kGain);
            aY[g] = Coeff(P::kThrough) * vX + vZ1;
            V vNew1 = aZ1[g] + ((Coeff(P::kIn1) * vX + vSum) - Coeff(P::kBack1) * aZ1[g]);
            V vNewSum = (Coeff(P::kInSum) * vX + vSum) - Coeff(P::kBackSum) * aZ1[g];
            if constexpr (kEdge) { // lanes that have not begun or are through keep their state
                const auto vBusy = (vHere >= T(0)) & (vHere < T(lFrames));
                vNew1 = vBusy ? vNew1 : aZ1[g];
                vNewSum = vBusy ? vNewSum : aSum[g];
            }
            aZ1[g] = vNew1;
            aSum[g] = vNewSum;
        }
        if constexpr (kEdge || R != P::kSettled)
            vLeft -= T(1);
    };
    const auto Read = [&](long i) {
        V v;
        Spread(v, pIn0[i] + 1e-10f, pIn1[i] + 1e-10f); // keeps the recursions away from denormals
        return v;
    };
    const auto Write = [&](long i) {
        pOut0[i] = float(aY[G - 1][kGroup - 1]);
        if constexpr (kChannels == 2)
            pOut1[i] = float(aY[G - 1][kLanes - 1]);
    };

    long i = 0;
    for (; i < kDelay; ++i)
        Step.template operator()<true>(i < lFrames ? Read(i) : V{});
    for (; i < lFrames; ++i) {
        Step.template operator()<false>(Read(i));
        Write(i - kDelay);
    }
    if constexpr (R == P::kSettled)
        vLeft -= T(lFrames > kDelay ? lFrames - kDelay : 0);
    for (; i < lFrames + kDelay; ++i) {
        Step.template operator()<true>(V{});
        Write(i - kDelay);
    }
    for (int g = 0; g < G; ++g) {
        reinterpret_cast<V*>(pass.m_aZ1)[g] = aZ1[g];
        reinterpret_cast<V*>(pass.m_aSum)[g] = aSum[g];
    }
}

template <class T, class V> static void RunGroups(TBiquadPass<T>& pass)
{
    using P = TBiquadPass<T>;
    constexpr int kSmall = 4 / P::kGroup, kLarge = 8 / P::kGroup;
    static constexpr void (*kRun[2][4])(P&) = {
        { RunLanes<T, V, kSmall, P::kSettled>, RunLanes<T, V, kSmall, P::kCoeffsMove>, RunLanes<T, V, kSmall, P::kGainMoves>, RunLanes<T, V, kSmall, P::kFarMoves> },
        { RunLanes<T, V, kLarge, P::kSettled>, RunLanes<T, V, kLarge, P::kCoeffsMove>, RunLanes<T, V, kLarge, P::kGainMoves>, RunLanes<T, V, kLarge, P::kFarMoves> },
    };
    kRun[pass.m_lSections > 4][pass.m_eRamp](pass);
}

template <> void TBiquadPass<float>::Run()
{
    if constexpr (kWideLanes)
        if (m_lChannels == 2)
            return RunGroups<float, TFloat8>(*this);
    RunGroups<float, TFloat4>(*this);
}

template <> void TBiquadPass<double>::Run()
{
    if constexpr (kWideLanes)
        if (m_lChannels == 2)
            return RunGroups<double, TDouble4>(*this);
    RunGroups<double, TDouble2>(*this);
}
