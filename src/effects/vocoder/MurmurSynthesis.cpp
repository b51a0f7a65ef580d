/*
 * Splits a carrier into bands, eight to a group, weights them with the voice's levels and mixes
 * them to stereo. Set only computes targets. Aim, called once before each control block, moves the
 * glide towards them and derives the step a frame; Process then renders and adds to the outputs.
 * The glide lives in m_Reached, while m_Now and m_End hold the coefficients at the two ends of a
 * block. Process takes at most one control block of frames.
 */
#include "effects/vocoder/MurmurSynthesis.h"
#include "dsp/FastMath.h"
#include <algorithm>
#include <cmath>
#include <tuple>

inline namespace vxdsp {

static constexpr float kGlide = 0.004f; // seconds
// Hz. At lower sample rates, bands that are too high fade out; from here on they are only lowered.
static constexpr float kFullRate = 44100.0f;

CMurmurSynthesis::CMurmurSynthesis(float fFs, long lControlBlock)
    : m_fFs(fFs), m_lControlBlock(lControlBlock), m_vCarrier(size_t(lControlBlock)), m_vLeft(size_t(lControlBlock)),
      m_vRight(size_t(lControlBlock))
{
    const float fCutoff = std::min(0.45f * fFs, 10000.0f);
    m_aLowPass[0].SetPrototype(fCutoff, 1.8478, 1.0, fFs); // together of the fourth order
    m_aLowPass[1].SetPrototype(fCutoff, 0.7654, 1.0, fFs);
    // Render divides by kIn, so it must not be 0 in a band that was never used.
    for (TGroup& group : m_aGroups) // damps unused bands, too
        group.m_Target[kDamping1] = group.m_Target[kDamping2] = group.m_Target[kIn] = Splat8(1.0f);
    Set({});
}

void CMurmurSynthesis::Reset()
{
    for (TGroup& group : m_aGroups)
        group.Clear();
    for (CTwoPole& filter : m_aLowPass)
        filter.Reset();
    // The next Aim goes straight to the targets, since there is no sound left that a glide would
    // have to protect.
    m_bJumps = true;
}

void CMurmurSynthesis::Set(TSettings const& settings)
{
    // Equal settings must not start the glide again. m_bSet lets the constructor's call through,
    // whose settings may equal the initial ones.
    if (m_bSet && settings == m_Settings)
        return;
    m_bSet = true;
    m_Settings = settings;
    const TSettings& s = m_Settings;
    float fLow = s.m_fLow, fHigh = s.m_fHigh;
    // With 80 to 8000 Hz the middle is 800 Hz, and a stretch of 0.5 leaves about 253 to 2530 Hz. A
    // stretch of 2 gives 40 to 16000 Hz.
    if (s.m_fStretch < 1.0f) { // narrows the range around its middle
        const float fMiddle = std::sqrt(fLow * fHigh);
        fLow = fMiddle * std::pow(fLow / fMiddle, s.m_fStretch);
        fHigh = fMiddle * std::pow(fHigh / fMiddle, s.m_fStretch);
    } else {
        fLow /= s.m_fStretch;
        fHigh *= s.m_fStretch;
    }
    const TMurmurBands bands(s.m_lBands, fLow, fHigh);
    const long lBands = bands.m_lCount;
    const float fDamping = std::clamp(1.0f / (bands.m_fQ * s.m_fResonance), 0.01f, 1.4f);
    const float fHalfTurn = float(M_PI) / m_fFs;
    const auto value = [&](long b, EValue e) -> float& {
        TFloat8& v = m_aGroups[b / 8].m_Target[e];
        return reinterpret_cast<float*>(&v)[b % 8];
    };
    for (long b = 0; b < TMurmurBands::kLanes; ++b) {
        value(b, kLeft) = value(b, kRight) = 0.0f;
        value(b, kSecond) = s.m_bTwoStages ? 1.0f : 0.0f;
        value(b, kShape) = s.m_bDistorts ? 1.0f : 0.0f;
        if (b >= lBands)
            continue; // an unused band fades at its last frequency
        const float f = bands.Frequency(b), fStagger = s.m_bTwoStages ? bands.m_fStagger : 1.0f;
        const bool bLow = s.m_bLowPass && b == 0, bHigh = s.m_bHighPass && b == lBands - 1;
        // These are angles, not yet coefficients: 1000 Hz at 48 kHz gives 0.065. AimGroup can thus
        // apply the formant shift as a plain factor before it takes the sine.
        value(b, kCoeff1) = f * fStagger * fHalfTurn;
        value(b, kCoeff2) = f / bands.m_fStagger * fHalfTurn;
        // Lower for strong resonances, or their stored sound would burst out when they become weaker
        value(b, kIn) = bLow || bHigh ? 1.0f : fDamping;
        for (const auto& [eDamping, eHigh, eBand, eLow, fGain] :
             { std::tuple(kDamping1, kHigh1, kBand1, kLow1, s.m_fResonance),
               { kDamping2, kHigh2, kBand2, kLow2, 10.0f } }) {
            value(b, eDamping) = bLow || bHigh ? 1.4f : fDamping;
            value(b, eHigh) = bHigh ? 1.0f : 0.0f;
            // At its centre a band filter passes kIn / damping = 1, and Render multiplies by 1 /
            // kIn. The factor here makes the peak fGain, however narrow the band is.
            value(b, eBand) = bLow || bHigh ? 0.0f : fGain * fDamping;
            value(b, eLow) = bLow && !bHigh ? 1.0f : 0.0f;
        }
    }
    PlaceBands(lBands);
    // Counted in control blocks: at 48 kHz and 32 frames, 4 ms are 6 blocks. At least one is
    // needed for the targets to be reached.
    m_lGlideLeft = std::max(long(kGlide * m_fFs / float(m_lControlBlock)), 1L);
}

// Places the bands in the stereo image: from the middle outwards, and back from each edge
void CMurmurSynthesis::PlaceBands(long lBands)
{
    const auto place = [&](long b, float f) {
        m_aGroups[b / 8].m_Target[kLeft][b % 8] = 1.0f - f;
        m_aGroups[b / 8].m_Target[kRight][b % 8] = f;
    };
    // Four bands with spread 1 around 0.5 have a step of 1/3 and lie at 0, 1/3, 2/3 and 1, where 0
    // is left.
    const float fStep = m_Settings.m_fSpread / float(lBands - 1);
    for (const long lSide : { 1L, -1L }) {
        float f = m_Settings.m_fCentre, fMove = float(lSide) * fStep;
        const auto fold = [&] {
            // A loop, because a step above 1 can cross both edges: 0.9 + 1.25 = 2.15 becomes -0.15
            // and then 0.15.
            while (f > 1.0f || f < 0.0f) {
                f = f > 1.0f ? 2.0f - f : -f;
                fMove = -fMove;
            }
        };
        long b = lBands / 2;
        if (lBands % 2 == 0) { // two share the middle
            f += 0.5f * fMove;
            b -= lSide < 0 ? 1 : 0;
            fold();
        }
        for (; b >= 0 && b < lBands; b += lSide, f += fMove, fold())
            place(b, f);
    }
}

// 2 sin(w), for w up to a right angle
static TFloat8 TwiceSine(TFloat8 w)
{
    // The sine's series up to the ninth power, nested; the divisors are 2·3, 4·5, 6·7 and 8·9.
    const TFloat8 w2 = w * w;
    return 2.0f * w *
           (1.0f -
            w2 * (1.0f / 6.0f) * (1.0f - w2 * 0.05f * (1.0f - w2 * (1.0f / 42.0f) * (1.0f - w2 * (1.0f / 72.0f)))));
}
static TFloat8 Clamp8(TFloat8 x, TFloat8 low, TFloat8 high)
{
    x = x > low ? x : low;
    return x < high ? x : high;
}

void CMurmurSynthesis::AimGroup(TGroup& group, float fPart, float fRatio)
{
    // Taken before the loop changes the two sides. A silent band takes its new frequency at once
    // and only its loudness glides, so it fades in where it belongs instead of sweeping there.
    const auto isHeard = group.m_Reached[kLeft] + group.m_Reached[kRight] > 0.0f;
    for (int i = 0; i < kNumValues; ++i) {
        const TFloat8 from = group.m_Reached[i], to = group.m_Target[i];
        const TFloat8 next = fPart == 1.0f ? to : from + fPart * (to - from);
        group.m_Reached[i] = i == kLeft || i == kRight || fPart == 1.0f ? next : isHeard ? next : to;
    }
    group.m_Now = group.m_End;
    group.m_End = group.m_Reached;
    const float fHalfTurn = float(M_PI) / m_fFs;
    const TFloat8 lowest = Splat8(20.0f * fHalfTurn), highest = Splat8(std::min(20000.0f, 0.45f * m_fFs) * fHalfTurn);
    TFloat8 held = Splat8(1.0f);
    for (const auto& [eCoeff, eDamping] : { std::pair(kCoeff1, kDamping1), { kCoeff2, kDamping2 } }) {
        // Below this limit, everything between two settings is stable, too
        const TFloat8 d = group.m_End[eDamping], limit = 0.85f * (2.0f - d + 0.207f * d * d);
        const TFloat8 c = TwiceSine(Clamp8(fRatio * group.m_Reached[eCoeff], lowest, highest));
        group.m_End[eCoeff] = c < limit ? c : limit;
        if (m_fFs < kFullRate) { // bands above the limit would all ring there, so they fade out within 5 %
            // At the limit the share is 1, at 1.025 times the limit 0.5 and at 1.05 times 0. The
            // second filter counts only as far as kSecond lets it be heard.
            const TFloat8 share = Clamp8(21.0f - 20.0f * c / limit, TFloat8{}, Splat8(1.0f));
            held *= eCoeff == kCoeff1 ? share : 1.0f - group.m_End[kSecond] * (1.0f - share);
        }
    }
    // Applied to m_End and not to m_Reached, or the fade would multiply up from block to block.
    group.m_End[kLeft] *= held;
    group.m_End[kRight] *= held;
}

void CMurmurSynthesis::Aim(float fShift)
{
    // At rest, m_Now is set to m_End once to remove the rounding errors of the added steps. After
    // that Render runs without steps.
    if (m_lGlideLeft == 0 && !m_bJumps && fShift == m_fShift) {
        for (TGroup& group : m_aGroups)
            if (m_bMoves)
                group.m_Now = group.m_End;
        m_bMoves = false;
        return;
    }
    m_fShift = fShift;
    const float fRatio = ExactExp2(9.9657843f * std::clamp(fShift, -4.0f, 4.0f)); // 1 is three decades
    // With three blocks left the parts are 1/3, 1/2 and 1, which makes equal steps: from 0 to 6 by
    // way of 2 and 4.
    const float fPart = m_bJumps ? 1.0f : 1.0f / float(std::max(m_lGlideLeft, 1L));
    const float fInvBlock = 1.0f / float(m_lControlBlock);
    m_lGroups = 0;
    m_bShapes = false;
    for (size_t g = 0; g < m_aGroups.size(); ++g) {
        TGroup& group = m_aGroups[g];
        AimGroup(group, fPart, fRatio);
        if (m_bJumps)
            group.m_Now = group.m_End;
        for (int i = 0; i < kNumValues; ++i)
            group.m_Step[i] = fInvBlock * (group.m_End[i] - group.m_Now[i]);
        // Both ends of the block count, so a band that fades out is rendered until it is silent.
        const TFloat8 heard = group.m_Now[kLeft] + group.m_Now[kRight] + group.m_End[kLeft] + group.m_End[kRight];
        const TFloat8 shaped = group.m_Now[kShape] + group.m_End[kShape];
        for (int i = 0; i < 8; ++i) {
            m_lGroups = heard[i] > 0.0f ? long(g) + 1 : m_lGroups;
            m_bShapes = m_bShapes || shaped[i] > 0.0f;
        }
    }
    for (size_t g = size_t(m_lGroups); g < m_aGroups.size(); ++g)
        m_aGroups[g].Clear(); // unheard groups aren't processed, and must not come back with old sound
    m_bMoves = !m_bJumps;
    m_lGlideLeft = m_bJumps ? 0 : std::max(m_lGlideLeft - 1, 0L);
    m_bJumps = false;
}

template <bool kMoves, bool kShapes> void CMurmurSynthesis::Render(TGroup& group, float const* pLevels, long lFrames)
{
    TValues v = group.m_Now;
    TFloat8 band1 = group.m_aBand[0], low1 = group.m_aLow[0], band2 = group.m_aBand[1], low2 = group.m_aLow[1];
    TFloat8 out = 1.0f / v[kIn];
    // Each frame has a full row of levels for all groups, and pLevels starts at this group's
    // eight.
    for (long i = 0; i < lFrames; ++i, pLevels += TMurmurBands::kLanes) {
        if constexpr (kMoves) {
            for (int k = 0; k < kNumValues; ++k)
                v[k] += group.m_Step[k];
            // Here out still belongs to the frame before, so the product is new / old: kIn going
            // from 0.2 to 0.19 keeps 0.95 of the stored sound.
            TFloat8 taken = v[kIn] * out; // share that a band keeps when it becomes narrow
            taken = taken < 1.0f ? taken : Splat8(1.0f);
            out = 1.0f / v[kIn];
            band1 *= taken;
            low1 *= taken;
            band2 *= taken;
            low2 *= taken;
        }
        // The order matters: band uses the new high, and low uses the new band. The limit in
        // AimGroup holds for this form of the filter.
        const TFloat8 high1 = v[kIn] * m_vCarrier[i] - v[kDamping1] * band1 - low1;
        band1 += v[kCoeff1] * high1;
        low1 += v[kCoeff1] * band1;
        TFloat8 x = (v[kHigh1] * high1 + v[kBand1] * out * band1 + v[kLow1] * low1) * Load8(pLevels);
        // The second filter hears its share: while the first one is heard alone, x is ten times as loud
        const TFloat8 high2 = v[kIn] * v[kSecond] * x - v[kDamping2] * band2 - low2;
        band2 += v[kCoeff2] * high2;
        low2 += v[kCoeff2] * band2;
        // A crossfade: kSecond 0 leaves the first filter's sound, and 1 replaces it by the
        // second's.
        x += v[kSecond] * (v[kHigh2] * high2 + v[kBand2] * out * band2 + v[kLow2] * low2 - x);
        if constexpr (kShapes) { // soft clipping, which begins sooner below zero
            // The curve is flat at both ends, so clamping adds no corner: 1 becomes 0.857 and -1
            // becomes -0.667.
            const TFloat8 y = Clamp8(x, Splat8(-1.0f), Splat8(1.0f)), y2 = y * y;
            x += v[kShape] * (y * (1.0f - (y < 0.0f ? 0.333f * y2 : 0.142857f * y2 * y2 * y2)) - x);
        }
        m_vLeft[i] += v[kLeft] * x;
        m_vRight[i] += v[kRight] * x;
    }
    group.m_Now = v;
    group.m_aBand[0] = band1;
    group.m_aLow[0] = low1;
    group.m_aBand[1] = band2;
    group.m_aLow[1] = low2;
}

void CMurmurSynthesis::Process(float const* pCarrier, float const* pLevels, long lFrames, float* pLeft, float* pRight)
{
    // This copies the filters, so their state has to be written back after the loop.
    auto [first, second] = m_aLowPass;
    for (long i = 0; i < lFrames; ++i)
        m_vCarrier[i] = second.LowPass(first.LowPass(pCarrier[i]));
    m_aLowPass = { first, second };

    std::fill_n(m_vLeft.begin(), lFrames, TFloat8{});
    std::fill_n(m_vRight.begin(), lFrames, TFloat8{});
    for (long g = 0; g < m_lGroups; ++g) {
        TGroup& group = m_aGroups[g];
        if (m_bMoves)
            m_bShapes ? Render<true, true>(group, pLevels + 8 * g, lFrames)
                      : Render<true, false>(group, pLevels + 8 * g, lFrames);
        else
            m_bShapes ? Render<false, true>(group, pLevels + 8 * g, lFrames)
                      : Render<false, false>(group, pLevels + 8 * g, lFrames);
    }
    for (long i = 0; i < lFrames; ++i) {
        const TFloat8 l = m_vLeft[i], r = m_vRight[i];
        // Folds two sums of eight into one vector: lanes 0 to 3 are left, 4 to 7 are right.
        const TFloat8 sums = __builtin_shufflevector(l, r, 0, 1, 2, 3, 8, 9, 10, 11) +
                             __builtin_shufflevector(l, r, 4, 5, 6, 7, 12, 13, 14, 15);
        pLeft[i] += (sums[0] + sums[1]) + (sums[2] + sums[3]);
        pRight[i] += (sums[4] + sums[5]) + (sums[6] + sums[7]);
    }
}
}
