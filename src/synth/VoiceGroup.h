#pragma once
#include "framework/ControlSteps.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Memory.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

inline namespace vxdsp {

// Helpers for instruments that render four notes side by side. Signals lie interleaved: four floats, one a voice, for
// every control block or every frame.

// The lines that the nodes of a group read and write, named by two enumerations that end with their counts
template <class TControl, TControl kControls, class TAudio, TAudio kAudios> class TVoiceLines
{
public:
    explicit TVoiceLines(const CProcData& procData)
        : m_lControlLine(4 * (procData.m_lNumControlBlocks + 1)), m_lAudioLine(4 * procData.m_lMaxFrames),
          m_Controls(size_t(long(kControls) * m_lControlLine)), m_Audio(size_t(long(kAudios) * m_lAudioLine))
    {}
    float* operator[](TControl e) { return m_Controls.data() + long(e) * m_lControlLine; }
    float* operator[](TAudio e) { return m_Audio.data() + long(e) * m_lAudioLine; }
    void TickleMemory() const
    {
        TickleMemoryRange(m_Controls.data(), m_Controls.size() * sizeof(float));
        TickleMemoryRange(m_Audio.data(), m_Audio.size() * sizeof(float));
    }

private:
    long m_lControlLine, m_lAudioLine;
    CAlignedBuffer<float> m_Controls, m_Audio;
};

// Up to four voices that sound; lanes without one repeat the last one
template <class TVoice> struct TVoiceGroup
{
    template <class F> void Run(F&& node) const // one kind of node for all of them at once
    {
        ICGen* ap[] = { &node(*m_apVoices[0]), &node(*m_apVoices[1]), &node(*m_apVoices[2]), &node(*m_apVoices[3]) };
        ap[0]->Process(4, m_lCount, ap);
    }
    // Runs this group, which has to be full, together with the next one: for nodes that take eight voices
    template <class F> void RunWith(TVoiceGroup const& next, F&& node) const
    {
        ICGen* ap[8];
        for (int k = 0; k < 4; ++k) {
            ap[k] = &node(*m_apVoices[k]);
            ap[4 + k] = &node(*next.m_apVoices[k]);
        }
        ap[0]->Process(4, 4 + next.m_lCount, ap);
    }
    bool operator==(TVoiceGroup const&) const = default;
    TVoice* m_apVoices[4];
    long m_lCount;
};

template <class TVoice, class F> void ForGroups(TVoice* const* ppVoices, long lCount, F&& f)
{
    for (long i = 0; i < lCount; i += 4) {
        const auto voice = [&](long k) { return ppVoices[std::min(i + k, lCount - 1)]; };
        f(TVoiceGroup<TVoice>{ { voice(0), voice(1), voice(2), voice(3) }, std::min(lCount - i, 4L) });
    }
}

// Settings and controllers that all voices hear. They glide from control block to control block.
template <size_t N> struct TCommonValues
{
    using TRow = std::array<float, N>;

    explicit TCommonValues(const CProcData& procData) : m_vRows(size_t(procData.m_lNumControlBlocks + 2)) {}

    void Begin(const CProcData& procData) // computes the rows for the present call
    {
        int iMoves = 0, iNew = 0;
        for (size_t i = 0; i < N; ++i) {
            iMoves |= m_From[i] != m_To[i];
            iNew |= m_From[i] != m_vRows[0][i];
        }
        m_bIsAsBefore = std::exchange(m_bRests, iMoves == 0) && m_bRests && iNew == 0;
        if (m_bRests) {
            if (iNew != 0)
                m_vRows[0] = m_From;
            return;
        }
        const TControlSteps steps(procData);
        m_vRows[0] = m_From;
        for (long j = 0; j < steps.m_lCount; ++j) {
            TRow weights = m_Weights;
            if (steps.Share(j) < 1.0f)
                for (float& f : weights)
                    f = WeightOfShare(f, steps.Share(j));
            TRow const& from = m_vRows[j];
            TRow& to = m_vRows[j + 1];
            for (size_t i = 0; i < N; ++i) {
                const float fWay = m_To[i] - from[i];
                to[i] = std::abs(fWay) < 1e-5f ? m_To[i] : from[i] + weights[i] * fWay;
            }
        }
    }
    void End(const CProcData& procData)
    {
        if (!m_bRests)
            m_From = m_vRows[procData.m_lNumSubBlocks];
    }
    // Ends a value's glide, and answers how far back it was
    float Jump(size_t i) { return std::exchange(m_From[i], m_To[i]) - m_To[i]; }
    // By control block; 0 is where the last call ended
    TRow const& Row(long j) const { return m_bRests ? m_From : m_vRows[j]; }
    bool Rests() const { return m_bRests; }           // all rows are the same
    bool IsAsBefore() const { return m_bIsAsBefore; } // and the same as in the last call
    bool Stays(size_t i, float f) const { return m_From[i] == f && m_To[i] == f; }

    TRow m_From{}, m_To{}, m_Weights{}; // m_Weights: for a whole control block

private:
    std::vector<TRow> m_vRows;
    bool m_bRests = false, m_bIsAsBefore = false;
};

// Eight values of each voice that glide from m_Now to m_To, by control block: a vector for each value
template <class TVoice> class TVoiceControls
{
public:
    using TValues = TFloat8 TVoice::*;
    TVoiceControls(TVoiceGroup<TVoice> const& group, TFloat8 const* pWeights, // weights of each voice
                   TValues pNow = &TVoice::m_Now, TValues pTo = &TVoice::m_To)
        : m_pNow(pNow)
    {
        for (int k = 0; k < 4; ++k) {
            m_aNow[k] = group.m_apVoices[k]->*pNow;
            m_aTo[k] = group.m_apVoices[k]->*pTo;
            m_aWeights[k] = pWeights[k];
        }
    }
    void Step(float fShare) // fShare: length, as a share of a control block
    {
        if (fShare < 1.0f)
            for (TFloat8& weights : m_aWeights)
                for (int i = 0; i < 8; ++i)
                    weights[i] = WeightOfShare(weights[i], fShare);
        TInt8 moves = {};
        for (int k = 0; k < 4; ++k) {
            m_av[k] = m_aNow[k] + m_aWeights[k] * (m_aTo[k] - m_aNow[k]);
            moves |= m_av[k] != m_aNow[k];
            m_aNow[k] = m_av[k];
        }
        m_bRests = !AnyNegative8(TFloat8(moves));
        Transpose4(m_av);
    }
    bool Rests() const { return m_bRests; } // the next steps won't change anything
    TFloat4 operator[](int i) const
    {
        const TFloat8 v = m_av[i & 3];
        return i < 4 ? __builtin_shufflevector(v, v, 0, 1, 2, 3) : __builtin_shufflevector(v, v, 4, 5, 6, 7);
    }
    void Keep(TVoiceGroup<TVoice> const& group) const // stores the values reached, from which the next call goes on
    {
        for (long k = 0; k < group.m_lCount; ++k)
            group.m_apVoices[k]->*m_pNow = m_aNow[k];
    }

private:
    TFloat8 m_aNow[4], m_aTo[4], m_aWeights[4], m_av[4];
    TValues m_pNow;
    bool m_bRests = false;
};

// A note begins where the shared bend goes. Voices that sounded before keep in m_fBendLeft what was left of its glide,
// and lose it at the same pace.
template <class TVoice> class TBendLeft
{
public:
    explicit TBendLeft(TVoiceGroup<TVoice> const& group)
    {
        for (int k = 0; k < 4; ++k)
            m_v[k] = group.m_apVoices[k]->m_fBendLeft;
    }
    void Step(float fWeight)
    {
        m_v -= fWeight * m_v;
        m_v = m_v * m_v > 1e-10f ? m_v : TFloat4{};
    }
    bool Rests() const { return m_v[0] == 0.0f && m_v[1] == 0.0f && m_v[2] == 0.0f && m_v[3] == 0.0f; }
    TFloat4 Value() const { return m_v; }
    void Keep(TVoiceGroup<TVoice> const& group) const
    {
        for (long k = 0; k < group.m_lCount; ++k)
            group.m_apVoices[k]->m_fBendLeft = m_v[k];
    }

private:
    TFloat4 m_v;
};

// Calls frame(i, values) with what moves in a straight line from control block to control block: row(j, values) tells
// where it is after j of them. Two frames of four lanes at once, but for a last odd one. Steady: nothing moves, and
// only the first two rows are asked for.
template <size_t N, class TRows, class F>
void ForFrames(const CProcData& procData, TRows&& row, F&& frame, bool bSteady = false)
{
    const long lFrames = procData.m_lFrames, lBlock = bSteady ? lFrames : procData.m_lControlBlockSize;
    TFloat4 av[N], avTo[N];
    TFloat8 avTwo[N], avStep[N];
    row(0, av);
    for (long lFrom = 0, j = 1; lFrom < lFrames; lFrom += lBlock, ++j) {
        const long lEnd = std::min(lFrom + lBlock, lFrames);
        const float fInverse = 1.0f / float(lEnd - lFrom);
        row(j, avTo);
        for (size_t n = 0; n < N; ++n) {
            const TFloat4 step = fInverse * (avTo[n] - av[n]);
            avTwo[n] = Join8(av[n] - step, av[n]);
            avStep[n] = 2.0f * Join8(step, step);
        }
        long i = 4 * lFrom;
        for (; i + 8 <= 4 * lEnd; i += 8) {
            for (size_t n = 0; n < N; ++n)
                avTwo[n] += avStep[n];
            frame(i, avTwo);
        }
        if (i < 4 * lEnd)
            frame(i, avTo);
        std::copy_n(avTo, N, av);
    }
}

// Adds a group's sound to two sums that are still four lanes. gains(j, left, right) gives the gains at the end of a
// control block. Voices have m_fLeft and m_fRight, the gains reached; and m_lFine, the frames that are left of an
// attack so short that m_Amp gives it frame by frame. The first group of a call overwrites the sums. Steady: the gains
// are those that were reached.
template <class TVoice, class F>
void AddVoices(TVoiceGroup<TVoice> const& group, const CProcData& procData, float* pSound, float* pLeft, float* pRight,
               bool bFirst, F&& gains, bool bSteady = false)
{
    const long lFrames = procData.m_lFrames;
    TFloat4 avReached[2], avTo[2]; // left and right
    gains(0, avTo[0], avTo[1]);
    for (long k = 0; k < 4; ++k) {
        TVoice& voice = *group.m_apVoices[k];
        const bool bFine = voice.m_lFine > 0; // the attack's curve gives the level
        avReached[0][k] = bFine ? avTo[0][k] : voice.m_fLeft;
        avReached[1][k] = bFine ? avTo[1][k] : voice.m_fRight;
    }
    for (long k = 0; k < group.m_lCount; ++k) {
        TVoice& voice = *group.m_apVoices[k];
        if (voice.m_lFine <= 0)
            continue;
        float const* const pCurve = voice.m_Amp.GetFineAttack() + procData.m_lControlBlockSize - voice.m_lFine;
        const long lCurve = std::min(voice.m_lFine, lFrames);
        for (long i = 0; i < lCurve; ++i)
            pSound[4 * i + k] *= pCurve[i];
        voice.m_lFine -= lCurve;
    }
    const TInt4 used = TInt4{ 0, 1, 2, 3 } < int32_t(group.m_lCount);
    for (long i = 0; i < 4 * lFrames && group.m_lCount < 4; i += 4) // lanes without a voice may hold anything
        Store4(pSound + i, used ? Load4(pSound + i) : TFloat4{});
    const auto row = [&](long j, TFloat4* pv) {
        if (j > 0)
            gains(j - 1, avTo[0], avTo[1]);
        std::copy_n(j > 0 ? avTo : avReached, 2, pv);
    };
    if (bFirst)
        ForFrames<2>(
            procData, row,
            [=]<class V>(long i, V const* pv) {
                const V v = LoadLanes<V>(pSound + i);
                StoreLanes(pLeft + i, pv[0] * v);
                StoreLanes(pRight + i, pv[1] * v);
            },
            bSteady);
    else
        ForFrames<2>(
            procData, row,
            [=]<class V>(long i, V const* pv) {
                const V v = LoadLanes<V>(pSound + i);
                StoreLanes(pLeft + i, LoadLanes<V>(pLeft + i) + pv[0] * v);
                StoreLanes(pRight + i, LoadLanes<V>(pRight + i) + pv[1] * v);
            },
            bSteady);
    for (long k = 0; k < group.m_lCount; ++k) {
        group.m_apVoices[k]->m_fLeft = avTo[0][k];
        group.m_apVoices[k]->m_fRight = avTo[1][k];
    }
}
}
