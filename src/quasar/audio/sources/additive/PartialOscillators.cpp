/*
 * Adds a block of partials to one or two outputs. Levels move in a straight line from m_From to
 * m_To, and phases are 32-bit integers that wrap round by overflow, once a cycle. Sines are
 * computed in lanes of eight. Other waves are read from the band that suits their pitch or, if a
 * band has few harmonics, computed in lanes as polynomials of sine and cosine. Sounding partials
 * leave their phase at the block's end in pPhases, where the next block takes it up.
 */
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
// About -90 dB. A partial that is no louder than this at either end of a block isn't played.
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

// Levels and phases of eight partials, from a block's start to its end
struct Lanes
{
    Lanes(const PartialBlock& block, int i, const uint32_t* pPhases, bool bGlides)
    {
        const TFloat8 vFrom = Load8(block.m_From.m_Levels.m_a + i), vTo = Load8(block.m_To.m_Levels.m_a + i);
        // The comparison gives a mask for each lane. A partial that sounds at one end only must
        // stay in, or its fade would be cut off.
        const TInt8 vSounds = vFrom > kSilent || vTo > kSilent;
        m_vFrom = vSounds ? vFrom : TFloat8{};
        m_vTo = vSounds ? vTo : TFloat8{};
        std::memcpy(&m_vPhase, pPhases + i, sizeof m_vPhase);
        const TFloat8 vScale = Splat8(1.0f / block.m_fSampleRate), vHz = Load8(block.m_From.m_Hz.m_a + i);
        m_vCycles = vHz * vScale;
        m_vStep = Units(m_vCycles);
        // The frequency changes by the same small amount in each frame, so that the new pitch is
        // reached with the first frame of the next block.
        m_vGrowth =
            bGlides ? Units((Load8(block.m_To.m_Hz.m_a + i) - vHz) * vScale * (1.0f / float(kFrames))) : TUInt8{};
        // The sum of all steps of the block: the first step counts in each frame, and its growth 0
        // + 1 + 2 and so on. For 8 frames that would be 8 steps and 28 growths. Integers make this
        // the same, bit for bit, as adding frame by frame.
        m_vEnd = m_vPhase + uint32_t(kFrames) * m_vStep + uint32_t(kFrames * (kFrames - 1) / 2) * m_vGrowth;
        // Partials of a silent lane stay at their phase if the block asks for it. Otherwise they
        // move on unheard.
        if (block.m_bSilentStand)
            m_vEnd = vSounds ? m_vEnd : m_vPhase;
        m_bSounds = AnyNegative8(TFloat8(vSounds));
    }
    // The conversion is signed, so a partial has to move by less than half a cycle a frame.
    // Negative growth comes out right, as adding it wraps round.
    static TUInt8 Units(TFloat8 vCycles) { return TUInt8(__builtin_convertvector(vCycles * kCycle, TInt8)); }
    // Read as a signed number, the phase runs from -1 to 1 in half turns, the unit of ExactSine. A
    // quarter of a cycle, 0x40000000, is 0.5.
    static TFloat8 HalfTurns(TUInt8 vPhase) { return __builtin_convertvector(TInt8(vPhase), TFloat8) * 0x1p-31f; }

    Gains GetGains() const { return { m_vFrom, (m_vTo - m_vFrom) * (1.0f / float(kFrames)) }; }
    // vFromShare, vToShare: how much of the level goes to this side, at the start and at the end
    Gains GetGains(TFloat8 vFromShare, TFloat8 vToShare) const
    {
        // The factor 2 gives a centred partial its full level on both sides, just as without pans.
        // A pan of 0.75 gives 0.5 on the left and 1.5 on the right.
        const TFloat8 vFirst = 2.0f * m_vFrom * vFromShare;
        return { vFirst, (2.0f * m_vTo * vToShare - vFirst) * (1.0f / float(kFrames)) };
    }

    TFloat8 m_vFrom, m_vTo, m_vCycles;
    TUInt8 m_vPhase, m_vStep, m_vGrowth, m_vEnd;
    bool m_bSounds;
};

// Eight sines that keep their pitch. Each value follows from the last one and the last difference, which stays exact at
// low frequencies, too
struct SteadySines
{
    explicit SteadySines(const Lanes& lanes)
    {
        const TFloat8 vHalf = ExactSine(lanes.m_vCycles); // sine of half a step
        m_vValue = ExactSine(Lanes::HalfTurns(lanes.m_vPhase));
        // The difference between the first value and the one before it: twice the sine of half a
        // step, times the cosine in the middle between the two. The added quarter of a cycle turns
        // sine into cosine.
        m_vWay = 2.0f * vHalf * ExactSine(Lanes::HalfTurns(lanes.m_vPhase - lanes.m_vStep / 2 + 0x40000000u));
        m_vTurn = 4.0f * vHalf * vHalf;
    }
    TFloat8 Next()
    {
        const TFloat8 v = m_vValue;
        // The difference has to be brought up to date before the value. It shrinks by 4 sin² of
        // half a step times the value, which is exactly how the differences of a sine behave.
        m_vWay -= m_vTurn * v;
        m_vValue += m_vWay;
        return v;
    }
    TFloat8 m_vValue, m_vWay, m_vTurn;
};

// Eight sines whose pitch changes. The recursion for steady ones needs a fixed step, so here the
// sine is computed anew from the phase in each frame.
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

// N groups of eight partials at once, so that the processor needn't wait for a single recursion
template <int N, int iSides, class Sines>
static void Render(const PartialBlock& block, uint32_t* pPhases, bool bGlides, Sums* pSums)
{
    // Works in whole groups of 8 * N, so levels, frequencies and phases are read, and phases
    // written, beyond m_iCount. The rows must be long enough for that: with N = 4, 33 partials
    // take 64 places.
    for (int i = 0; i < block.m_iCount; i += 8 * N) {
        const auto Make = [&]<size_t... k>(std::index_sequence<k...>)
        {
            // The lanes must be loaded before the next line overwrites their phases.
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
                    // The left side gets what the pan leaves over, so a pan of 0 is fully left and
                    // 1 fully right.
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
                        // The step follows the use, so frame 0 has the level of the block's start,
                        // and the end's level is left to frame 0 of the next block.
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
            // Folds eight lanes into four for each of four frames. After the transposition, each
            // vector holds one part of all four frames, so three additions finish them together.
            av[k] = __builtin_shufflevector(v, v, 0, 1, 2, 3) + __builtin_shufflevector(v, v, 4, 5, 6, 7);
        }
        Transpose4(av);
        Store4(pOut + n, Load4(pOut + n) + (av[0] + av[1]) + (av[2] + av[3]));
    }
}

static bool Differ(const PartialRow& a, const PartialRow& b, int iCount)
{
    // Collects the differences without leaving the loop early, so that it has no branch and can
    // run in lanes.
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
    // With a held pitch in mono, the block keeps the frequencies of its start, and the change
    // takes effect at the next block. This allows the cheaper steady sines.
    const bool bGlides = (pRight || !m_bHoldPitch) && Differ(m_From.m_Hz, m_To.m_Hz, m_iCount);
    // If all partials are centred at both ends, the sides are equal, so one is computed and added
    // to both outputs.
    const bool bCentred = !pRight || (AreCentred(m_From.m_Pans, m_iCount) && AreCentred(m_To.m_Pans, m_iCount));
    Sums aSums[2] = {};
    if (bCentred) {
        // Gliding sines need more registers and have no recursion to wait for in the sine itself,
        // so two groups are run side by side rather than four.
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

// A partial's phase step, and its growth from frame to frame
struct Steps
{
    // The conversion goes through int64_t because a falling pitch has a negative growth, which
    // must wrap round instead of being undefined.
    Steps(const PartialBlock& block, int i, float fScale)
    {
        const float fFirst = block.m_From.m_Hz[i] * fScale, fLast = block.m_To.m_Hz[i] * fScale;
        m_uFirst = uint32_t(int64_t(fFirst * kCycle));
        m_uGrowth = uint32_t(int64_t((fLast - fFirst) * (kCycle / float(kFrames))));
    }
    uint32_t End(uint32_t uPhase) const
    {
        // The same sum over the frames as in Lanes, for a single partial. It has to agree with the
        // places that ReadBlock visits, or the next block would begin with a click.
        return uPhase + uint32_t(kFrames) * m_uFirst + uint32_t(kFrames * (kFrames - 1) / 2) * m_uGrowth;
    }
    uint32_t m_uFirst, m_uGrowth;
};

namespace {
// One band of a wave, read at many places
struct WaveReader
{
    // The offset is the mean of the wave, which is taken out of each value. Symmetry stretches the
    // halves, so their means count by the time they take: at 0.25, the first half lasts a quarter
    // of the cycle and counts 0.25.
    WaveReader(const SynthWaveform& wave, int iBand, float fSymmetry)
        : m_pSamples(wave.getFrame(iBand)),
          m_fOffset(fSymmetry * wave.getHalfMeans(iBand)[0] + (1.0f - fSymmetry) * wave.getHalfMeans(iBand)[1]),
          m_fSymmetry(fSymmetry)
    {}

    template <bool bSymmetric> void ReadBlock(uint32_t uPhase, uint32_t uStep, uint32_t uGrowth, float* pOut) const
    {
        constexpr TUInt8 kCount = { 0, 1, 2, 3, 4, 5, 6, 7 }, kBefore = { 0, 0, 1, 3, 6, 10, 15, 21 }; // n (n - 1) / 2
        // Frame n lies n steps and n (n - 1) / 2 growths after the start, so frame 3 is 3 steps
        // and 3 growths on.
        TUInt8 vPhase = uPhase + kCount * uStep + kBefore * uGrowth;
        // From frame n to n + 8, the phase moves by 8 steps and 8 n + 28 growths. Eight frames
        // later that move is itself larger by 64 growths.
        TUInt8 vMove = 8 * uStep + (8 * kCount + 28) * uGrowth; // to the next eight frames
        for (int n = 0; n < kFrames; n += 8) {
            Store8(pOut + n, Read<bSymmetric>(vPhase));
            vPhase += vMove;
            vMove += 64 * uGrowth;
        }
    }

private:
    template <bool bSymmetric> TFloat8 Read(TUInt8 vPhase) const
    {
        TInt8 vPlace;
        TFloat8 vBetween;
        if constexpr (bSymmetric) {
            // The upper 11 bits choose one of 2048 samples and the lower 21 the place between it
            // and the next. This holds only as long as kFrameSize is 2048.
            vPlace = TInt8(vPhase >> 21);
            vBetween = __builtin_convertvector(TInt8(vPhase & 0x1fffffu), TFloat8) * 0x1p-21f;
        } else {
            // Drops the lowest 8 bits, as a float holds 24 bits exactly.
            const TFloat8 v = __builtin_convertvector(TInt8(vPhase >> 8), TFloat8) * 0x1p-24f;
            // The first half of the wave is spread over the cycle up to the symmetry, the second
            // over the rest. At 0.25, a phase of 0.125 is the middle of the first part and reads
            // at a quarter of the frame.
            const TFloat8 vFirst = v * (0.5f * kSize / m_fSymmetry);
            const TFloat8 vSecond = 0.5f * kSize + (v - m_fSymmetry) * (0.5f * kSize / (1.0f - m_fSymmetry));
            // Rounding could reach the frame's end, so the place is kept just below it. The next
            // sample is read as well, so a frame needs one sample more than its size.
            const TFloat8 vExact = Min8(v < m_fSymmetry ? vFirst : vSecond, Splat8(kSize - 0.0002f));
            vPlace = __builtin_convertvector(vExact, TInt8);
            vBetween = vExact - __builtin_convertvector(vPlace, TFloat8);
        }
        int32_t a[8];
        std::memcpy(a, &vPlace, sizeof a);
        const TFloat8 vA = Join8(Pairs(a[0], a[1]), Pairs(a[4], a[5])),
                      vB = Join8(Pairs(a[2], a[3]), Pairs(a[6], a[7]));
        // Puts the lanes back in order: the pairs for frames 2 and 3 are in vB, between those for
        // 1 and 4 in vA. Even places hold the samples themselves, odd ones their successors.
        const TFloat8 vHere = __builtin_shufflevector(vA, vB, 0, 2, 8, 10, 4, 6, 12, 14);
        const TFloat8 vNext = __builtin_shufflevector(vA, vB, 1, 3, 9, 11, 5, 7, 13, 15);
        return vHere + vBetween * (vNext - vHere) - m_fOffset;
    }

    static constexpr float kSize = float(SynthWaveform::kFrameSize);
    TFloat4 Pairs(int a, int b) const // the samples at a and b, each with the next one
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

// Bands are half an octave apart. The last ones, with the fewest harmonics, are for the highest pitches
static int BandOf(float fCycles)
{
    // The logarithm is that of the samples moved in a frame. One sample gives band 2 and two
    // samples, an octave higher, band 4. The lower limit keeps the logarithm finite at 0 Hz.
    const int i = int(2.0f * ExactLog2(std::max(fCycles * float(SynthWaveform::kFrameSize), 1e-6f)));
    return i < -2 ? 0 : std::min(i, SynthWaveform::kSynthFrames - 3) + 2;
}

static void AddRamp(const float* pIn, float fFrom, float fTo, float* pOut)
{
    const float fStep = (fTo - fFrom) * (1.0f / float(kFrames));
    // The lanes begin with the levels of frames 0 to 7, the first of which is fFrom itself.
    TFloat8 vLevel = fFrom + fStep * (kCountTo8 - 1.0f);
    for (int n = 0; n < kFrames; n += 8) {
        Store8(pOut + n, Load8(pOut + n) + Load8(pIn + n) * vLevel);
        vLevel += 8.0f * fStep;
    }
}

namespace {
typedef SynthWaveform::Polynomial Polynomial;
struct DullPartial
{
    int m_i;
    const Polynomial* m_pWave;
};

// Eight partials side by side whose waves have so few harmonics that they are polynomials
struct DullWaves
{
    DullWaves(const PartialBlock& block, const DullPartial* pPartials, int iCount, int iHarmonics, uint32_t* pPhases,
              int iSides)
    {
        static constexpr Polynomial kNone;
        float aFrom[8] = {}, aTo[8] = {}, aFromPans[8] = {}, aToPans[8] = {};
        TUInt8 vPhase = {}, vStep = {}, vGrowth = {};
        const float fScale = 1.0f / block.m_fSampleRate;
        for (int q = 0; q < 8; ++q) {
            // Lanes without a partial get an empty wave and keep level 0, so a group that isn't
            // full needs no special case.
            const Polynomial& wave = q < iCount ? *pPartials[q].m_pWave : kNone;
            for (int k = 0; k <= iHarmonics; ++k) {
                m_aaEven[k][q] = wave.m_aEven[k];
                m_aaOdd[k][q] = wave.m_aOdd[k];
            }
            if (q >= iCount)
                continue;
            const int i = pPartials[q].m_i;
            aFrom[q] = block.m_From.m_Levels[i];
            aTo[q] = block.m_To.m_Levels[i];
            aFromPans[q] = block.m_From.m_Pans[i];
            aToPans[q] = block.m_To.m_Pans[i];
            const Steps steps(block, i, fScale);
            vPhase[q] = pPhases[i];
            vStep[q] = steps.m_uFirst;
            vGrowth[q] = steps.m_uGrowth;
            m_bGlides |= steps.m_uGrowth != 0;
            // The phase is moved on as soon as it has been read, so each partial may be put into a
            // group only once in a block.
            pPhases[i] = steps.End(pPhases[i]);
        }
        const auto Sine = [](TUInt8 vu) { return ExactSine(Lanes::HalfTurns(vu)); };
        constexpr uint32_t kQuarter = 0x40000000u;
        m_vCos = Sine(vPhase + kQuarter);
        m_vSin = Sine(vPhase);
        m_vStepCos = Sine(vStep + kQuarter);
        m_vStepSin = Sine(vStep);
        // The phase one step before the start, found by turning back by a step. The steady
        // recursion needs two values to begin with.
        m_vLastCos = m_vCos * m_vStepCos + m_vSin * m_vStepSin;
        m_vLastSin = m_vSin * m_vStepCos - m_vCos * m_vStepSin;
        m_vGrowthSin = Sine(vGrowth);
        // The growth is tiny, so its cosine is almost 1 and a float would lose the difference.
        // Only the difference is kept, approximated by minus half the squared sine.
        m_vGrowthCos = -0.5f * m_vGrowthSin * m_vGrowthSin;
        const TFloat8 vFrom = Load8(aFrom), vTo = Load8(aTo);
        for (int c = 0; c < iSides; ++c) {
            const auto Share = [&](const float* p) { return 2.0f * (c ? Load8(p) : 1.0f - Load8(p)); };
            const TFloat8 vFirst = iSides == 1 ? vFrom : vFrom * Share(aFromPans);
            const TFloat8 vLast = iSides == 1 ? vTo : vTo * Share(aToPans);
            m_aGains[c] = { vFirst, (vLast - vFirst) * (1.0f / float(kFrames)) };
        }
    }

    template <int iHarmonics, bool bGlides> TFloat8 Next()
    {
        TFloat8 vEven = Load8(m_aaEven[iHarmonics]), vOdd = Load8(m_aaOdd[iHarmonics - 1]);
#pragma GCC unroll 8
        // Evaluates two polynomials in the cosine from the highest power down. The second, one
        // degree lower, is multiplied by the sine. Any sum of harmonics can be written this way,
        // as cos(2x) is 2 cos²(x) - 1 and sin(2x) is 2 sin(x) cos(x).
        for (int k = iHarmonics - 1; k >= 0; --k) {
            vEven = vEven * m_vCos + Load8(m_aaEven[k]);
            if (k > 0)
                vOdd = vOdd * m_vCos + Load8(m_aaOdd[k - 1]);
        }
        const TFloat8 v = vEven + m_vSin * vOdd, vCos = m_vCos, vSin = m_vSin;
        if constexpr (bGlides) {
            m_vCos = vCos * m_vStepCos - vSin * m_vStepSin;
            m_vSin = vCos * m_vStepSin + vSin * m_vStepCos;
            // Kept aside because the sine of the step, on the next line, still needs the old
            // cosine.
            const TFloat8 vMore = m_vStepCos * m_vGrowthCos - m_vStepSin * m_vGrowthSin;
            m_vStepSin += m_vStepCos * m_vGrowthSin + m_vStepSin * m_vGrowthCos;
            m_vStepCos += vMore;
        } else { // this recursion is exact enough for high frequencies, as all are here
            // Uses cos(a + b) = 2 cos(b) cos(a) - cos(a - b), and the same for the sine. The old
            // values in vCos and vSin then become the last ones.
            m_vCos = 2.0f * m_vStepCos * vCos - m_vLastCos;
            m_vSin = 2.0f * m_vStepCos * vSin - m_vLastSin;
            m_vLastCos = vCos;
            m_vLastSin = vSin;
        }
        return v;
    }

    bool m_bGlides = false;
    float m_aaEven[Polynomial::kMost + 1][8], m_aaOdd[Polynomial::kMost + 1][8];
    TFloat8 m_vCos, m_vSin, m_vLastCos, m_vLastSin; // of the phases, now and a frame ago
    TFloat8 m_vStepCos, m_vStepSin;                 // how they turn from frame to frame
    TFloat8 m_vGrowthCos, m_vGrowthSin;             // how that step turns; the cosine less 1
    Gains m_aGains[2];
};
}

// Two groups of eight at once, so that the processor needn't wait for a single recursion
template <int iHarmonics, int iSides, bool bGlides> static void RenderDull(DullWaves* pWaves, Sums* pSums)
{
    DullWaves a = pWaves[0], b = pWaves[1];
    for (int n = 0; n < kFrames; ++n) {
        const TFloat8 vA = a.Next<iHarmonics, bGlides>(), vB = b.Next<iHarmonics, bGlides>();
        for (int c = 0; c < iSides; ++c) {
            pSums[c].m_av[n] += vA * a.m_aGains[c].m_vFirst + vB * b.m_aGains[c].m_vFirst;
            a.m_aGains[c].m_vFirst += a.m_aGains[c].m_vStep;
            b.m_aGains[c].m_vFirst += b.m_aGains[c].m_vStep;
        }
    }
}

template <int iSides>
static void AddDull(const PartialBlock& block, const DullPartial* pPartials, int iCount, uint32_t* pPhases, Sums* pSums)
{
    for (int q = 0; q < iCount; q += 16) {
        // The wave with the most harmonics sets the degree for all 16. The others are read up to
        // that degree, too, so their unused coefficients must be 0.
        int iHarmonics = 0;
        for (int i = q; i < std::min(q + 16, iCount); ++i)
            iHarmonics = std::max(iHarmonics, pPartials[i].m_pWave->m_iHarmonics);
        const auto Render = [&]<int iMost>() {
            const auto Make = [&](int i) {
                // With 20 partials, the pass from 16 on has 4 in its first group. The second would
                // begin at 24, so it is moved back to 20 and gets none.
                const int iFirst = std::min(i, iCount);
                return DullWaves(block, pPartials + iFirst, std::min(iCount - iFirst, 8), iMost, pPhases, iSides);
            };
            DullWaves aWaves[2] = { Make(q), Make(q + 8) };
            if (aWaves[0].m_bGlides || aWaves[1].m_bGlides)
                RenderDull<iMost, iSides, true>(aWaves, pSums);
            else
                RenderDull<iMost, iSides, false>(aWaves, pSums);
        };
        if (iHarmonics <= 2)
            Render.template operator()<2>();
        else if (iHarmonics <= 3)
            Render.template operator()<3>();
        else
            Render.template operator()<Polynomial::kMost>();
    }
}

void PartialBlock::AddWaves(const SynthWaveform& wave, float fSymmetry, uint32_t* pPhases, float* pLeft,
                            float* pRight) const
{
    // Equal sides are computed once, in mono, and added to both outputs. The inner call has no
    // right side, so it can't come back here.
    if (pRight && AreCentred(m_From.m_Pans, m_iCount) && AreCentred(m_To.m_Pans, m_iCount)) {
        float aBoth[kFrames] = {};
        AddWaves(wave, fSymmetry, pPhases, aBoth, nullptr);
        AddRamp(aBoth, 1.0f, 1.0f, pLeft);
        AddRamp(aBoth, 1.0f, 1.0f, pRight);
        return;
    }
    const float fScale = 1.0f / m_fSampleRate;
    int aSounding[PartialRow::kMost], iSounding = 0;
    for (int i = 0; i < m_iCount; ++i) {
        if (m_From.m_Levels[i] > kSilent || m_To.m_Levels[i] > kSilent)
            aSounding[iSounding++] = i;
        else if (!m_bSilentStand)
            pPhases[i] = Steps(*this, i, fScale).End(pPhases[i]);
    }

    // Four partials share a band, that of the highest. If only one or two are left over at the end, behind a multiple
    // of 64, each has its own
    const int iAlone = iSounding % 64 <= 2 ? iSounding - iSounding % 64 : iSounding;
    const bool bSymmetric = fSymmetry == 0.5f;
    DullPartial aDull[PartialRow::kMost];
    int iBand = 0, iDull = 0;
    for (int q = 0; q < iSounding; ++q) {
        // Too high a band only loses harmonics, while too low a band would bring some above half
        // the sample rate. So the last of the four decides, the highest as long as frequencies
        // rise with the number.
        if (q % 4 == 0 || q >= iAlone)
            iBand = BandOf(m_From.m_Hz[aSounding[q >= iAlone ? q : std::min(q + 3, iSounding - 1)]] * fScale);
        const int i = aSounding[q];
        // The polynomials describe the wave at symmetry 0.5 only, so a skewed one is read from its
        // samples. No harmonics means that the band has no polynomial. The phases of collected
        // partials are left alone until AddDull() reads them.
        if (const Polynomial& polynomial = wave.getPolynomial(iBand); bSymmetric && polynomial.m_iHarmonics) {
            aDull[iDull++] = { i, &polynomial };
            continue;
        }

        const WaveReader reader(wave, iBand, fSymmetry);
        const Steps steps(*this, i, fScale);
        float aValues[kFrames];
        if (bSymmetric)
            reader.ReadBlock<true>(pPhases[i], steps.m_uFirst, steps.m_uGrowth, aValues);
        else
            reader.ReadBlock<false>(pPhases[i], steps.m_uFirst, steps.m_uGrowth, aValues);
        // Moved on only after the block has been read from the old phase.
        pPhases[i] = steps.End(pPhases[i]);
        const float fFrom = m_From.m_Levels[i], fTo = m_To.m_Levels[i];
        if (!pRight) {
            AddRamp(aValues, fFrom, fTo, pLeft);
            continue;
        }
        const float fFromPan = m_From.m_Pans[i], fToPan = m_To.m_Pans[i];
        // Same scale as for sines: a centred partial has its full level on both sides.
        AddRamp(aValues, 2.0f * fFrom * (1.0f - fFromPan), 2.0f * fTo * (1.0f - fToPan), pLeft);
        AddRamp(aValues, 2.0f * fFrom * fFromPan, 2.0f * fTo * fToPan, pRight);
    }
    if (!iDull)
        return;
    // The collected partials are rendered together at the end, since they need full lanes to pay
    // off.
    Sums aSums[2] = {};
    if (pRight)
        AddDull<2>(*this, aDull, iDull, pPhases, aSums);
    else
        AddDull<1>(*this, aDull, iDull, pPhases, aSums);
    AddTo(aSums[0], pLeft);
    if (pRight)
        AddTo(aSums[1], pRight);
}
}
