/*
 * Runs the reverb's comb filters in groups, one comb per vector lane. SetPlans lays out the old
 * and the new plan side by side, and Process blends between them as the share tells. For each
 * group, the ends of the loops are read and added to the outputs, new input is mixed in, and the
 * result is damped and written back to the lines. Each comb's line and its lane of the filter
 * states belong together: where one is cleared, so is the other. Input must already be in the
 * histories when Process reads it.
 */
#include "effects/reverb/network/CombBank.h"
#include <cstring>

inline namespace vxdsp {

template <class T> CCombBank<T>::CCombBank(long lMaxLength) : m_lMaxLength(lMaxLength)
{
    for (long i = 0; i < kMaxCombs; ++i)
        m_aLines[i].Allocate(lMaxLength, size_t(i));
    Begin(0);
}

template <class T> void CCombBank<T>::Begin(size_t uNow)
{
    for (CReverbLine<T>& line : m_aLines)
        line.Begin(uNow);
    for (TGroup& group : m_aGroups)
        group.m_vLast = group.m_vLow = group.m_vHigh = TVector{};
}

template <class T> void CCombBank<T>::SetPlans(const TReverbPlan& old, const TReverbPlan& now, size_t uNow)
{
    const TReverbPlan* const apPlans[2] = { &old, &now };
    const long lSounding = std::max(old.m_lCombs, now.m_lCombs);
    // Rounds up to whole groups: 10 combs in lanes of 8 need 2 groups, the last with 6 idle lanes.
    m_lGroups = (lSounding + kLanes - 1) / kLanes;
    for (long g = 0; g < m_lGroups; ++g)
        m_aGroups[g].m_lShortest = kMaxFrames;
    for (long i = 0; i < m_lGroups * kLanes; ++i) {
        TComb& comb = m_aCombs[i];
        TGroup& group = m_aGroups[i / kLanes];
        const long k = i % kLanes;
        // Clears the line and the filter lane of combs that the old plan lacks, so that nothing
        // left from earlier use sounds again. Other lanes of the group play on undisturbed.
        if (i >= old.m_lCombs) {
            m_aLines[i].Begin(uNow);
            group.m_vLast[k] = group.m_vLow[k] = group.m_vHigh[k] = T(0);
        }
        for (long p = 0; p < 2; ++p) {
            // Where one of the plans lacks a comb, it has the other plan's lengths, but no input and output. So do idle
            // lanes.
            const bool bHas = i < apPlans[p]->m_lCombs;
            // Going from 4 combs to 6 with 8 lanes, combs 4 and 5 use the new lengths on both
            // sides, so their loops don't glide while input and output fade in. Lanes 6 and 7 copy
            // comb 5 without input and output, which keeps them from shortening the group's
            // blocks.
            const TReverbPlan& larger = old.m_lCombs > now.m_lCombs ? old : now;
            const TReverbPlan::TComb& plan = (bHas ? *apPlans[p] : larger).m_aCombs[std::min(i, lSounding - 1)];
            comb.m_aLength[p] = std::min(plan.m_lLength, m_lMaxLength);
            comb.m_aOffset[p] = plan.m_lOffset;
            comb.m_aInput[p] = bHas ? T(plan.m_dInput) : T(0);
            comb.m_aOutput[p] = bHas ? T(1) : T(0);
            group.m_aMid[p][k] = T(plan.m_Loop.m_dMid);
            group.m_aLessLow[p][k] = T(plan.m_Loop.m_dLessLow);
            group.m_aLessHigh[p][k] = T(plan.m_Loop.m_dLessHigh);
            group.m_lShortest = std::min(group.m_lShortest, comb.m_aLength[p]);
        }
    }
    for (long p = 0; p < 2; ++p) {
        m_aLowPole[p] = T(apPlans[p]->m_dLowPole);
        m_aHighPole[p] = T(apPlans[p]->m_dHighPole);
    }
}

template <class T>
void CCombBank<T>::Process(size_t uNow, const TPlanShare<T>& share, const CReverbLine<T> (&aHistories)[2], T* pLeft,
                           T* pRight, long lFrames)
{
    for (long g = 0; g < m_lGroups; ++g)
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            // A block must not be longer than the group's shortest loop, or it would read frames
            // that it has yet to write. With a shortest loop of 40, 100 frames run as 40, 40 and
            // 20. Lengths must be at least 1, else n stays 0 and the loop doesn't end.
            n = std::min(lFrames - lDone, m_aGroups[g].m_lShortest);
            T* const apOut[2] = { pLeft + lDone, pRight + lDone };
            RunGroup(m_aGroups[g], g * kLanes, uNow + size_t(lDone), share.From(lDone), aHistories, apOut, n);
        }
}

template <class T>
void CCombBank<T>::RunGroup(TGroup& group, long lFirst, size_t uNow, const TPlanShare<T>& share,
                            const CReverbLine<T> (&aHistories)[2], T* const (&apOut)[2], long lFrames)
{
    alignas(32) T aaRows[kLanes][kMaxFrames];
    for (long k = 0; k < kLanes; ++k) {
        const long i = lFirst + k;
        const TComb& comb = m_aCombs[i];
        T aLoop[kMaxFrames], aInput[kMaxFrames];
        const T* const pLoop = m_aLines[i].Read(uNow, comb.m_aLength[0], comb.m_aLength[1], share, aLoop, lFrames);
        const T* const pInput =
            aHistories[i & 1].Read(uNow, comb.m_aOffset[0], comb.m_aOffset[1], share, aInput, lFrames);
        // Combs 0 to 3 play left, right, left, right, and combs 4 to 7 right, left, right, left.
        // Input comes from the history of i & 1, so combs 4 to 7 cross over to the other side.
        T* const pOut = apOut[(i ^ (i >> 2)) & 1]; // every other two pairs play on the opposite side
        T* const pRow = aaRows[k];
        if (share.Moves()) {
            for (long j = 0; j < lFrames; ++j) {
                pOut[j] += share.Mix(comb.m_aOutput[0], comb.m_aOutput[1], j) * pLoop[j];
                pRow[j] = pLoop[j] + share.Mix(comb.m_aInput[0], comb.m_aInput[1], j) * pInput[j];
            }
        } else {
            // Without a fade just the new plan counts. Its output gain is 0 or 1, so a test
            // replaces the multiplication.
            const T gain = comb.m_aInput[1];
            if (comb.m_aOutput[1] != T(0))
                for (long j = 0; j < lFrames; ++j)
                    pOut[j] += pLoop[j];
            for (long j = 0; j < lFrames; ++j)
                pRow[j] = pLoop[j] + gain * pInput[j];
        }
    }
    if (share.Moves())
        Damp<true>(group, share, aaRows, lFrames);
    else
        Damp<false>(group, share, aaRows, lFrames);
    // Written after damping, so a sound is damped once for each round, while the output took the
    // loop's end before this round's damping.
    for (long k = 0; k < kLanes; ++k)
        m_aLines[lFirst + k].Write(uNow, aaRows[k], lFrames);
}

// Four frames of each comb: a vector per frame, and back
static void LoadFrames(const float (*paRows)[CReverbLine<float>::kMaxFrames], long i, TFloat8 (&av)[4])
{
    for (long k = 0; k < 4; ++k)
        av[k] = Join8(Load4(paRows[k] + i), Load4(paRows[k + 4] + i));
    Transpose4(av);
}
static void StoreFrames(float (*paRows)[CReverbLine<float>::kMaxFrames], long i, TFloat8 (&av)[4])
{
    Transpose4(av);
    for (long k = 0; k < 4; ++k) {
        Store4(paRows[k] + i, __builtin_shufflevector(av[k], av[k], 0, 1, 2, 3));
        Store4(paRows[k + 4] + i, __builtin_shufflevector(av[k], av[k], 4, 5, 6, 7));
    }
}
// Swaps rows and columns, so a second call restores the first order. a collects elements 0 and 2
// of the first two vectors, c those of the last two; their lower halves make up the new av[0],
// element 0 of all four.
static void Transpose4(TDouble4 (&av)[4])
{
    const TDouble4 a = __builtin_shufflevector(av[0], av[1], 0, 4, 2, 6),
                   b = __builtin_shufflevector(av[0], av[1], 1, 5, 3, 7);
    const TDouble4 c = __builtin_shufflevector(av[2], av[3], 0, 4, 2, 6),
                   d = __builtin_shufflevector(av[2], av[3], 1, 5, 3, 7);
    av[0] = __builtin_shufflevector(a, c, 0, 1, 4, 5);
    av[1] = __builtin_shufflevector(b, d, 0, 1, 4, 5);
    av[2] = __builtin_shufflevector(a, c, 2, 3, 6, 7);
    av[3] = __builtin_shufflevector(b, d, 2, 3, 6, 7);
}
static void LoadFrames(const double (*paRows)[CReverbLine<double>::kMaxFrames], long i, TDouble4 (&av)[4])
{
    for (long k = 0; k < 4; ++k)
        std::memcpy(&av[k], paRows[k] + i, sizeof av[k]);
    Transpose4(av);
}
static void StoreFrames(double (*paRows)[CReverbLine<double>::kMaxFrames], long i, TDouble4 (&av)[4])
{
    Transpose4(av);
    for (long k = 0; k < 4; ++k)
        std::memcpy(paRows[k] + i, &av[k], sizeof av[k]);
}

template <class T>
template <bool kMoves>
void CCombBank<T>::Damp(TGroup& group, const TPlanShare<T>& share, T (*paRows)[kMaxFrames], long lFrames)
{
    TVector vMid = group.m_aMid[1], vLessLow = group.m_aLessLow[1], vLessHigh = group.m_aLessHigh[1];
    TVector vLast = group.m_vLast, vLow = group.m_vLow, vHigh = group.m_vHigh;
    T lowPole = m_aLowPole[1], highPole = m_aHighPole[1];
    // Works on four frames at a time, and during a fade the gains change once per four. For 6
    // frames the second round loads and stores frames 4 to 7, but the inner loop stops after 5, so
    // the filter states don't take in the excess. Rows must have room for the rounded count.
    for (long i = 0; i < lFrames; i += 4) {
        if constexpr (kMoves) {
            const auto mix = [f = share.At(i)](const auto(&a)[2]) { return a[0] + f * (a[1] - a[0]); };
            vMid = mix(group.m_aMid);
            vLessLow = mix(group.m_aLessLow);
            vLessHigh = mix(group.m_aLessHigh);
            lowPole = mix(m_aLowPole);
            highPole = mix(m_aHighPole);
        }
        // These factors make the low pass pass a steady signal at gain 1 and the high pass do so
        // at half the sample rate. With a pole of 0.9, low is 0.05, and a constant 1 settles at
        // 0.05 * 2 / (1 - 0.9) = 1.
        const T low = T(0.5) * (T(1) - lowPole), high = T(0.5) * (T(1) + highPole);
        TVector av[4];
        LoadFrames(paRows, i, av);
        for (long j = 0; j < std::min(lFrames - i, 4L); ++j) {
            const TVector v = av[j];
            vLow = lowPole * vLow + low * (v + vLast);
            vHigh = highPole * vHigh + high * (v - vLast);
            vLast = v;
            // With a mid gain of 0.9 and 0.2 less for the lows, a steady signal returns at 0.2 -
            // 0.9 = -0.7, while the middle band returns at about -0.9.
            av[j] = vLessLow * vLow + vLessHigh * vHigh - vMid * v; // inverted, so that the loops hum less
        }
        StoreFrames(paRows, i, av);
    }
    group.m_vLast = vLast;
    group.m_vLow = vLow;
    group.m_vHigh = vHigh;
}

// The templates are defined here, so these two types are the ones that other sources can link to.
template class CCombBank<float>;
template class CCombBank<double>;
}
