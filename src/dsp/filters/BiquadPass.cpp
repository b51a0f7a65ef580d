/*
 * Filters blocks of one or two channels through up to eight second-order sections with SIMD.
 * RunLanes puts the sections into neighbouring lanes and gives each lane the output that the lane
 * before had one frame earlier, so the chain is a pipeline that has to be filled and run empty.
 * CSectionAlone instead takes one settled section over the whole block, four frames per step. Both
 * load the states m_aZ1 and m_aSum and write them back at the end, so Run can choose the path anew
 * for each block.
 */
#include "dsp/filters/BiquadPass.h"
#include <cmath>

inline namespace vxdsp {

// Within each 16 bytes: the last lane of vPrev, then all lanes of v but the last
static inline TFloat4 ShiftIn(TFloat4 vPrev, TFloat4 v) { return __builtin_shufflevector(vPrev, v, 3, 4, 5, 6); }
// The two halves are two channels: lane 0 takes vPrev[3] and lane 4 takes vPrev[7], so nothing
// crosses from one channel to the other.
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
    // With two groups of four sections the last lane works 7 frames behind the first.
    constexpr long kDelay = G * kGroup - 1; // frames from the first section's lane to the last one's
    // Relies on the order of the enumerators: kGain follows the other coefficients, and the ramps
    // that move the gain follow the rest.
    constexpr int kUsed = R >= P::kGainMoves ? P::kNumCoeffs : P::kGain;

    constexpr bool kSmallMoves = R == P::kCoeffsMove || R == P::kGainMoves;
    V aTo[kUsed][G], aStep[kUsed][G], aMore[G], aZ1[G], aSum[G], aY[G];
    for (int g = 0; g < G; ++g) {
        for (int i = 0; i < kUsed; ++i) {
            aTo[i][g] = reinterpret_cast<const V*>(pass.m_aTo[i])[g];
            if constexpr (R != P::kSettled)
                aStep[i][g] = reinterpret_cast<const V*>(pass.m_aStep[i])[g];
        }
        if constexpr (kSmallMoves)
            aMore[g] = reinterpret_cast<const V*>(pass.m_aMore)[g];
        aZ1[g] = reinterpret_cast<const V*>(pass.m_aZ1)[g];
        aSum[g] = reinterpret_cast<const V*>(pass.m_aSum)[g];
        aY[g] = V{};
    }
    const long lFrames = pass.m_lFrames;
    const float* pIn0 = pass.m_apIn[0];
    const float* pIn1 = pass.m_apIn[kChannels - 1];
    float* pOut0 = pass.m_apOut[0];
    float* pOut1 = pass.m_apOut[kChannels - 1];

    // For each lane of the first group: how many frames are left after the present one
    V vLeft;
    // Lane s begins s frames late. With 64 frames lane 2 starts at 65, not yet busy, reaches 63
    // after two steps and 0 at its last frame.
    for (long i = 0; i < kLanes; ++i)
        vLeft[i] = T(lFrames - 1 + i % kGroup);

    const auto Step = [&]<bool kEdge>(V vIn) {
        V vPrev = vIn;
        for (int g = 0; g < G; ++g) {
            // aY[g] is still the output of the frame before. vPrev carries the last lane of one
            // group to the first lane of the next, so it has to be saved before aY[g] is
            // overwritten.
            const V vX = ShiftIn(vPrev, aY[g]);
            vPrev = aY[g];
            const V vHere = vLeft + T(g * kGroup);
            // Counts back from the target, so the last frame has exactly aTo, whatever rounding
            // the steps bring.
            const auto Coeff = [&](int i) { return R == P::kSettled ? aTo[i][g] : aTo[i][g] + vHere * aStep[i][g]; };
            V vSum = aSum[g];
            if constexpr (R == P::kFarMoves) {
                constexpr T kTiny = T(1e-20);
                // One frame earlier had one step more, so the ratio compares the coefficient now
                // with that of the frame before. kTiny turns 0 / 0 into 1.
                const V vNow = Coeff(P::kBackSum), vRatio = (vNow + kTiny) / (vNow + aStep[P::kBackSum][g] + kTiny);
                V vRoot;
                for (long k = 0; k < kLanes; ++k)
                    vRoot[k] = std::sqrt(vRatio[k]);
                vSum = P::SumAt(vSum, aZ1[g], Coeff(P::kBack1), vNow, vRoot);
            }
            V vZ1 = aZ1[g];
            // The gain scales only what goes out; the updates below use the plain aZ1.
            if constexpr (R >= P::kGainMoves)
                vZ1 *= Coeff(P::kGain);
            aY[g] = Coeff(P::kThrough) * vX + vZ1;
            V vNew1, vNewSum;
            // The small share is added to the input first: so the sum keeps its digits, and nothing has to wait
            if constexpr (kSmallMoves) {
                vNew1 = aZ1[g] + ((aMore[g] * vSum + Coeff(P::kIn1) * vX) + (vSum - Coeff(P::kBack1) * aZ1[g]));
                vNewSum = (aMore[g] * vSum + Coeff(P::kInSum) * vX) + (vSum - Coeff(P::kBackSum) * aZ1[g]);
            } else {
                // The transposed direct form II, with the sum of its two states kept in place of
                // the second: a1 is kBack1 - 2 and a2 is kBackSum - kBack1 + 1. For poles at low
                // frequencies both back coefficients are small, so the states change by small
                // amounts and keep their digits.
                vNew1 = aZ1[g] + ((Coeff(P::kIn1) * vX + vSum) - Coeff(P::kBack1) * aZ1[g]);
                vNewSum = (Coeff(P::kInSum) * vX + vSum) - Coeff(P::kBackSum) * aZ1[g];
            }
            if constexpr (kEdge) { // lanes that have not begun or are through keep their state
                const auto vBusy = (vHere >= T(0)) & (vHere < T(lFrames));
                vNew1 = vBusy ? vNew1 : aZ1[g];
                vNewSum = vBusy ? vNewSum : aSum[g];
            }
            aZ1[g] = vNew1;
            aSum[g] = vNewSum;
        }
        // Settled coefficients do not need the count between the edges; it is made up for before
        // the tail, where the mask needs it again.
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
    // Fills the pipeline; nothing comes out yet. A block of 3 frames with a delay of 7 feeds 3
    // frames and 4 zeros here, skips the next loop and gets its 3 outputs from the last one.
    for (; i < kDelay; ++i)
        Step.template operator()<true>(i < lFrames ? Read(i) : V{});
    for (; i < lFrames; ++i) {
        Step.template operator()<false>(Read(i));
        // Writes no further than the frame just read, so a channel's input and output may be the
        // same buffer.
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

// The number of lanes is fixed at 4 or 8 per channel. A chain of 5 sections runs through 8, so the
// spare lanes need coefficients that pass the signal on. The columns of kRun must follow the
// values of m_eRamp.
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
            // A difference of 1 means that a2 is 0, and equal input coefficients that the input
            // leaves the second state alone. The states have to agree too: a section that was of
            // second order before may still hold different ones.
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

// A settled section by itself, on four frames at once: only every fourth waits for the states. V holds all channels.
template <class V> class CSectionAlone
{
public:
    // Section 0 reads the input and the later ones the output of the section before, so they have
    // to run in order. m_lLeft and m_lRight must be declared before the vectors, because Both
    // reads them.
    CSectionAlone(TBiquadPass<float>& pass, long lSection)
        : m_Pass(pass), m_lLeft(P::Lane(kChannels, 0, lSection)), m_lRight(P::Lane(kChannels, kChannels - 1, lSection)),
          m_apIn(lSection == 0 ? pass.m_apIn : pass.m_apOut), m_vThrough(Both(pass.m_aTo[P::kThrough])),
          m_vIn1(Both(pass.m_aTo[P::kIn1])), m_vInSum(Both(pass.m_aTo[P::kInSum])),
          m_vBack1(Both(pass.m_aTo[P::kBack1])), m_vBackSum(Both(pass.m_aTo[P::kBackSum])), m_vZ1(Both(pass.m_aZ1)),
          m_vSum(Both(pass.m_aSum))
    {}

    void RunFirstOrder()
    {
        const V vLoss = m_vBackSum, vKeep = 1.0f - vLoss, vZero = {};
        V vLosses = vLoss;
        // A loss of 0.1 gives 0.1, 0.19, 0.271 and 0.3439.
        for (int i = 0; i < 3; ++i) // losses after one frame, two, three and four
            vLosses = vLoss + vKeep * ShiftIn(vZero, vLosses);
        long i = 0;
        for (; i + 4 <= m_Pass.m_lFrames; i += 4) {
            const V vX = Load(i);
            V vSum = m_vIn1 * vX;
            // Lane k now has its own input plus vKeep times the one before; the next line adds the
            // two frames before those, so the weights become 1, keep, keep^2 and keep^3.
            vSum += vKeep * ShiftIn(vZero, vSum);
            vSum += vKeep * vKeep * ShiftIn(vZero, ShiftIn(vZero, vSum));
            const V vNow = (vSum + m_vZ1) - vLosses * m_vZ1;
            // The output takes the state from before its own frame, hence the shift by one lane.
            Store(i, m_vThrough * vX + ShiftIn(m_vZ1, vNow));
            m_vZ1 = m_vSum = Last(vNow);
        }
        Finish(i, [&](V vX) { m_vZ1 = m_vSum = m_vZ1 + (m_vIn1 * vX - vLoss * m_vZ1); });
    }

    void Run()
    {
        // What an input of 1 and states of 1 leave in both states after one frame, two, three and four. Of states the
        // change counts, which is small at low frequencies.
        V avIn[2][4], vZ1FromZ1 = {}, vSumFromZ1 = {}, vZ1FromSum = {}, vSumFromSum = {};
        // After one frame a z1 of 1 has changed the states by -kBack1 and -kBackSum; a sum of 1
        // has added 1 to z1 and left itself unchanged.
        TStates in = { m_vIn1, m_vInSum }, fromZ1 = { -m_vBack1, -m_vBackSum }, fromSum = { Splat(1.0f), V{} };
        for (int k = 0; k < 4; ++k) {
            const auto frame = [k](V& to, V v) {
                for (long l = k; l <= kLast; l += 4)
                    to[l] = v[l];
            };
            avIn[0][k] = in.m_vZ1;
            avIn[1][k] = in.m_vSum;
            frame(vZ1FromZ1, fromZ1.m_vZ1);
            frame(vSumFromZ1, fromZ1.m_vSum);
            frame(vZ1FromSum, fromSum.m_vZ1);
            frame(vSumFromSum, fromSum.m_vSum);
            in = Next(in);
            fromZ1 = Next(fromZ1);
            fromZ1.m_vZ1 -= m_vBack1; // the change that the initial 1 makes in each frame
            fromZ1.m_vSum -= m_vBackSum;
            fromSum = Next(fromSum);
            fromSum.m_vZ1 += 1.0f;
        }

        const V vZero = {};
        long i = 0;
        for (; i + 4 <= m_Pass.m_lFrames; i += 4) {
            const V vX = Load(i) + 1e-10f; // keeps the recursions away from denormals
            // Zeros move in because the inputs of earlier steps are already in the states.
            const V vX1 = ShiftIn(vZero, vX), vX2 = ShiftIn(vZero, vX1), vX3 = ShiftIn(vZero, vX2);
            const auto In = [&](const V* pvIn) {
                return (pvIn[0] * vX + pvIn[1] * vX1) + (pvIn[2] * vX2 + pvIn[3] * vX3);
            };
            const V vZ1 = (m_vZ1 + vZ1FromSum * m_vSum) + (In(avIn[0]) + vZ1FromZ1 * m_vZ1);
            const V vSum = (m_vSum + vSumFromSum * m_vSum) + (In(avIn[1]) + vSumFromZ1 * m_vZ1);
            Store(i, m_vThrough * vX + ShiftIn(m_vZ1, vZ1));
            m_vZ1 = Last(vZ1);
            m_vSum = Last(vSum);
        }
        Finish(i, [this](V vX) {
            // Both states must be advanced from the old pair before either is overwritten.
            const TStates next = Next({ m_vZ1, m_vSum });
            m_vZ1 = next.m_vZ1 + m_vIn1 * vX;
            m_vSum = next.m_vSum + m_vInSum * vX;
        });
    }

private:
    using P = TBiquadPass<float>;
    static constexpr long kChannels = sizeof(V) / sizeof(TFloat4), kLast = 4 * kChannels - 1;
    struct TStates
    {
        V m_vZ1, m_vSum;
    };

    static V Splat(float f) { return V{} + f; }
    V Both(const float* p) const
    {
        V v;
        Spread(v, p[m_lLeft], p[m_lRight]);
        return v;
    }
    V Load(long i) const
    {
        if constexpr (kChannels == 2)
            return Join8(Load4(m_apIn[0] + i), Load4(m_apIn[1] + i));
        else
            return Load4(m_apIn[0] + i);
    }
    void Store(long i, V v) const
    {
        Store4(m_Pass.m_apOut[0] + i, __builtin_shufflevector(v, v, 0, 1, 2, 3));
        if constexpr (kChannels == 2)
            Store4(m_Pass.m_apOut[1] + i, __builtin_shufflevector(v, v, 4, 5, 6, 7));
    }
    TStates Next(TStates s) const // without an input
    {
        return { s.m_vZ1 + (s.m_vSum - m_vBack1 * s.m_vZ1), s.m_vSum - m_vBackSum * s.m_vZ1 };
    }
    // Has to be called even when no frames are left, as it stores the states. The output is formed
    // before step changes m_vZ1. With one channel, left and right are the same place and get the
    // same value.
    template <class F> void Finish(long i, F&& step) // the last frames one by one
    {
        for (; i < m_Pass.m_lFrames; ++i) {
            V vX;
            Spread(vX, m_apIn[0][i], m_apIn[kChannels - 1][i]);
            const V vOut = m_vThrough * vX + m_vZ1;
            step(vX);
            m_Pass.m_apOut[0][i] = vOut[0];
            m_Pass.m_apOut[kChannels - 1][i] = vOut[kLast];
        }
        m_Pass.m_aZ1[m_lLeft] = m_vZ1[0];
        m_Pass.m_aSum[m_lLeft] = m_vSum[0];
        m_Pass.m_aZ1[m_lRight] = m_vZ1[kLast];
        m_Pass.m_aSum[m_lRight] = m_vSum[kLast];
    }

    TBiquadPass<float>& m_Pass;
    const long m_lLeft, m_lRight;
    const float* const* const m_apIn;
    const V m_vThrough, m_vIn1, m_vInSum, m_vBack1, m_vBackSum;
    V m_vZ1, m_vSum;
};

template <> void TBiquadPass<float>::Run()
{
    // Alone a section takes a third of the time that four of them take together
    const bool bFirstOrder = m_eRamp == kSettled && AreFirstOrder(*this);
    // First-order sections run alone at any count and length. Others do so only if there are one
    // or two and the block is long enough to repay working out their responses; RunLanes would go
    // through at least four lanes for them.
    if (bFirstOrder || (m_eRamp == kSettled && m_lSections <= 2 && m_lFrames >= 32)) {
        const auto run = [=](auto&& section) { bFirstOrder ? section.RunFirstOrder() : section.Run(); };
        for (long s = 0; s < m_lSections; ++s)
            if (kWideLanes && m_lChannels == 2)
                run(CSectionAlone<TFloat8>(*this, s));
            else
                run(CSectionAlone<TFloat4>(*this, s));
        return;
    }
    if constexpr (kWideLanes)
        if (m_lChannels == 2)
            return RunGroups<float, TFloat8>(*this);
    RunGroups<float, TFloat4>(*this);
}

// Doubles go through RunLanes whatever the ramp and the length of the block.
template <> void TBiquadPass<double>::Run()
{
    if constexpr (kWideLanes)
        if (m_lChannels == 2)
            return RunGroups<double, TDouble4>(*this);
    RunGroups<double, TDouble2>(*this);
}
}
