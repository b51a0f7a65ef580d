#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Where a block reads a sample: places between its frames, at a speed that may change
struct SamplePath
{
    double m_dPlace = 0.0;
    float m_fStep = 1.0f; // frames of the sample for each frame of output; below 0: backwards
    float m_fBend = 0.0f; // how much the step changes with each

    double At(int i) const // after i frames of output
    {
        return m_dPlace + double(i) * (double(m_fStep) + 0.5 * double(i - 1) * double(m_fBend));
    }
};

// Weights of the frames around a place, for each of its positions between two frames. They keep the treble and leave
// out what would mirror it. A sample that is played faster gets weights that leave out what would fold back; otherwise,
// on a frame, only that one counts. The sum of a row is kOne.
struct ReadingWeights
{
    static constexpr int kPositions = 1024, kFrames = 16, kBefore = kFrames / 2 - 1, kOne = 16384;
    static constexpr int kSpeeds = 7; // four in an octave, from 1 on
    typedef short TRow[kFrames];

    ReadingWeights();
    const TRow* For(float fStep) const // the nearest speed
    {
        int i = 0;
        for (float f = std::abs(fStep); i + 1 < kSpeeds && f > 1.0905077f; f *= 0.8408964f)
            ++i;
        return m_aaRows[i];
    }

private:
    alignas(32) TRow m_aaRows[kSpeeds][kPositions + 1];
};
extern const ReadingWeights kReadingWeights;

// A loop's frames as a reader finds them around it: behind its last one comes its first one, and the other way round.
// On a side that isn't joined they are those of the sample.
struct SampleSeam
{
    int m_iStart = 0, m_iEnd = 0;
    bool m_bBefore = false, m_bBehind = false;
};

// Reads one channel of a sample, eight frames at a time. Places outside are read as the nearest frame, so whoever asks
// for too many only gets values that mean nothing.
class SampleReader
{
public:
    // Frames 0 to iLast + 1 are there
    SampleReader(const short* pFrames, int iLast, SamplePath const& path, SampleSeam const& seam = {})
        : m_pFrames(pFrames), m_iLast(iLast + 1), m_Seam(seam),
          m_iLowest((seam.m_bBefore ? seam.m_iStart : 0) + ReadingWeights::kBefore),
          m_iHighest((seam.m_bBehind ? seam.m_iEnd - 1 : m_iLast) - ReadingWeights::kBefore - 1),
          m_pWeights(kReadingWeights.For(path.m_fStep)), m_vFirst(Splat(int(path.m_dPlace))),
          m_vFraction(Splat8(float(path.m_dPlace - double(int(path.m_dPlace))))), m_vStep(Splat8(path.m_fStep)),
          m_vHalfBend(Splat8(0.5f * path.m_fBend))
    {}

    struct Places
    {
        TInt8 m_vFrames;
        TFloat8 m_vBetween; // 0 to 1
    };
    Places PlacesAt(int i) const // of output frames i to i + 7
    {
        const TFloat8 v = kCountTo8 + Splat8(float(i - 1));
        const TFloat8 vPlace = m_vFraction + v * (m_vStep + (v - 1.0f) * m_vHalfBend);
        const TInt8 vWhole = __builtin_convertvector(vPlace, TInt8);
        const TFloat8 vRounded = __builtin_convertvector(vWhole, TFloat8);
        const TInt8 vBelow = vRounded > vPlace; // -1 where rounding went up
        return { m_vFirst + vWhole + vBelow, vPlace - vRounded - __builtin_convertvector(vBelow, TFloat8) };
    }

    TFloat8 Read(Places const& places) const
    {
        constexpr int kLastRow = ReadingWeights::kPositions;
        TInt8 vRows = __builtin_convertvector(places.m_vBetween * float(kLastRow) + 0.5f, TInt8);
        vRows = vRows < 0 ? Splat(0) : vRows > kLastRow ? Splat(kLastRow) : vRows;
        const TInt8 vOutside = (places.m_vFrames < m_iLowest) | (places.m_vFrames > m_iHighest);
        if (AnyNegative8(TFloat8(vOutside)))
            return ReadAtEdge(places.m_vFrames, vRows);
        const short* const pFrames = m_pFrames - ReadingWeights::kBefore;
        const short* const pWeights = m_pWeights[0];
        const auto vFrames = TUInt8(places.m_vFrames), vWeights = TUInt8(vRows * ReadingWeights::kFrames);
        TInt8 aSums[8];
        for (int k = 0; k < 8; ++k)
            aSums[k] = Weigh(pFrames + vFrames[k], pWeights + vWeights[k]);
        return Sums(aSums);
    }

private:
    typedef short TShort16 __attribute__((vector_size(32)));
    typedef short TShort16U __attribute__((vector_size(32), aligned(2), may_alias));

    static TInt8 Splat(int i) { return TInt8{ i, i, i, i, i, i, i, i }; }

    static TInt8 AddPairs(TInt8 a, TInt8 b) // in both halves: pairs of a, then of b
    {
        const auto va = TFloat8(a), vb = TFloat8(b); // floats are shuffled in one instruction
        return TInt8(__builtin_shufflevector(va, vb, 0, 2, 8, 10, 4, 6, 12, 14)) +
               TInt8(__builtin_shufflevector(va, vb, 1, 3, 9, 11, 5, 7, 13, 15));
    }
    static TFloat8 Sums(const TInt8* p) // of each of eight
    {
        const TInt8 a = AddPairs(AddPairs(p[0], p[1]), AddPairs(p[2], p[3])),
                    b = AddPairs(AddPairs(p[4], p[5]), AddPairs(p[6], p[7]));
        const TInt8 v = __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11) +
                        __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
        return __builtin_convertvector(v, TFloat8) * (1.0f / float(ReadingWeights::kOne));
    }
    static TInt8 Weigh(const short* pFrames, const short* pWeights) // a sum in eight pieces
    {
#if defined(__AVX2__)
        typedef short TArgument __attribute__((vector_size(32)));
        return TInt8(__builtin_ia32_pmaddwd256(TArgument(*reinterpret_cast<const TShort16U*>(pFrames)),
                                               TArgument(*reinterpret_cast<const TShort16*>(pWeights))));
#else
        TInt8 v = {};
        for (int i = 0; i < 8; ++i)
            v[i] = pFrames[2 * i] * pWeights[2 * i] + pFrames[2 * i + 1] * pWeights[2 * i + 1];
        return v;
#endif
    }
    TFloat8 ReadAtEdge(TInt8 vFrames, TInt8 vRows) const;
    TInt8 WeighAtEdge(int iFrame, const short* pWeights, const short* pJoined) const;
    void JoinLoop(short* pJoined) const;

    const short* m_pFrames;
    const int m_iLast;
    const SampleSeam m_Seam;
    const int m_iLowest, m_iHighest; // between them, all frames lie side by side
    const ReadingWeights::TRow* const m_pWeights;
    const TInt8 m_vFirst;
    const TFloat8 m_vFraction, m_vStep, m_vHalfBend;
};
}
