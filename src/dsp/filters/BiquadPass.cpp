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

// First-order sections have one state only: z1 and the sum are the same
static bool AreFirstOrder(const TBiquadPass<float>& pass)
{
    using P = TBiquadPass<float>;
    for (long c = 0; c < pass.m_lChannels; ++c)
        for (long s = 0; s < pass.m_lSections; ++s) {
            const long l = P::Lane(pass.m_lChannels, c, s);
            const float fZ1 = pass.m_aZ1[l];
            const bool bFirst = std::abs(pass.m_aTo[P::kBack1][l] - pass.m_aTo[P::kBackSum][l] - 1.0f) < 2e-7f &&
                                std::abs(pass.m_aTo[P::kIn1][l] - pass.m_aTo[P::kInSum][l]) < 2e-7f &&
                                std::abs(pass.m_aSum[l] - fZ1) <= 1e-6f * std::abs(fZ1);
            if (!bFirst)
                return false;
        }
    return true;
}

static inline TFloat4 Last(TFloat4 v) { return __builtin_shufflevector(v, v, 3, 3, 3, 3); }
static inline TFloat8 Last(TFloat8 v) { return __builtin_shufflevector(v, v, 3, 3, 3, 3, 7, 7, 7, 7); }

// A settled one of them takes four frames at once, so that only every fourth waits for the state. V holds those of all
// channels.
template <class V> static void RunFirstOrder(TBiquadPass<float>& pass, long lSection)
{
    using P = TBiquadPass<float>;
    constexpr long kChannels = sizeof(V) / sizeof(TFloat4);
    const long lLeft = P::Lane(kChannels, 0, lSection), lRight = P::Lane(kChannels, kChannels - 1, lSection);
    const auto both = [=](const float* p) {
        V v;
        Spread(v, p[lLeft], p[lRight]);
        return v;
    };
    const V vThrough = both(pass.m_aTo[P::kThrough]), vIn = both(pass.m_aTo[P::kIn1]),
            vLoss = both(pass.m_aTo[P::kBackSum]), vKeep = 1.0f - vLoss, vZero = {};
    V vLosses = vLoss, vState = both(pass.m_aZ1);
    for (int i = 0; i < 3; ++i) // of one frame, two, three and four
        vLosses = vLoss + vKeep * ShiftIn(vZero, vLosses);

    const float* const* const apIn = lSection == 0 ? pass.m_apIn : pass.m_apOut;
    const float *const pIn0 = apIn[0], *const pIn1 = apIn[kChannels - 1];
    float *const pOut0 = pass.m_apOut[0], *const pOut1 = pass.m_apOut[kChannels - 1];
    long i = 0;
    for (; i + 4 <= pass.m_lFrames; i += 4) {
        V vX;
        if constexpr (kChannels == 2)
            vX = Join8(Load4(pIn0 + i), Load4(pIn1 + i));
        else
            vX = Load4(pIn0 + i);
        V vSum = vIn * vX;
        vSum += vKeep * ShiftIn(vZero, vSum);
        vSum += vKeep * vKeep * ShiftIn(vZero, ShiftIn(vZero, vSum));
        const V vNow = (vSum + vState) - vLosses * vState, vOut = vThrough * vX + ShiftIn(vState, vNow);
        vState = Last(vNow);
        Store4(pOut0 + i, __builtin_shufflevector(vOut, vOut, 0, 1, 2, 3));
        if constexpr (kChannels == 2)
            Store4(pOut1 + i, __builtin_shufflevector(vOut, vOut, 4, 5, 6, 7));
    }
    for (; i < pass.m_lFrames; ++i) {
        V vX;
        Spread(vX, pIn0[i], pIn1[i]);
        const V vOut = vThrough * vX + vState;
        vState += vIn * vX - vLoss * vState;
        pOut0[i] = vOut[0];
        pOut1[i] = vOut[4 * (kChannels - 1)];
    }
    pass.m_aZ1[lLeft] = pass.m_aSum[lLeft] = vState[0];
    pass.m_aZ1[lRight] = pass.m_aSum[lRight] = vState[4 * (kChannels - 1)];
}

template <> void TBiquadPass<float>::Run()
{
    if (m_eRamp == kSettled && AreFirstOrder(*this)) {
        for (long s = 0; s < m_lSections; ++s)
            if constexpr (kWideLanes)
                m_lChannels == 2 ? RunFirstOrder<TFloat8>(*this, s) : RunFirstOrder<TFloat4>(*this, s);
            else
                RunFirstOrder<TFloat4>(*this, s);
        return;
    }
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
