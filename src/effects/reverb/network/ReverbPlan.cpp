/*
 * Turns the reverb's settings and a sample rate into a plan of lengths and gains, without
 * processing any sound. DesignReverb first fixes the counts and draws the comb lengths, since the
 * loop gains and the combs' inputs are worked out from those lengths. Allpasses, early reflections
 * and modulation follow, and the levels come last because they rest on the decay gains. The steps
 * write to one TReverbPlan and share no other state, and random numbers come from seeded
 * generators, so equal settings and rate give an equal plan. Settings are used as they come,
 * mostly without a range check.
 */
#include "effects/reverb/network/ReverbPlan.h"
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

inline namespace vxdsp {

namespace {
struct TRoomType
{
    double m_dCombTime, m_dCombTimeOffset;       // ms; values with an offset are scaled with the size, offsets are not
    double m_dSpan, m_dSpanOffset;               // ratio of the longest comb to the shortest at full density
    double m_dDensityCombs;                      // pairs that density adds
    double m_dShape;                             // 0 to 1: how much less input short combs get
    double m_dAllpassTime, m_dAllpassTimeOffset; // ms
    double m_dAllpasses;                         // pairs at full density
    // Gain that the chorus keeps over one comb time, on top of its own decay; 1 leaves that decay
    // as it is.
    double m_dChorusFeedback;
};
} // namespace
// The room type is the row number, and it isn't checked. The arrays in TReverbPlan are sized for
// the largest rows: size 1 and density 1 give 6 + 26 + 4 = 36 comb pairs, and at most 10 allpass
// pairs. A row with more needs a higher kMaxCombs or kMaxAllpasses.
static constexpr TRoomType kRoomTypes[kNumRoomTypes] = {
    { 22.7, 7.937, 2.32, 1.68, 21, 0.4, 1.134, 1.134, 8,  1   },
    { 15,   6.8,   2,    1.5,  25, 0,   1.8,   1.1,   2,  0.5 },
    { 10,   15,    7.5,  1.5,  25, 0.6, 3.04,  2,     3,  0.9 },
    { 28,   7.8,   1.6,  1.5,  15, 0.3, 1.8,   1.1,   4,  0.5 },
    { 22,   10,    2.32, 1.68, 20, 0.6, 2.134, 1.134, 6,  0.9 },
    { 12,   10,    2,    1.4,  20, 0.2, 2.134, 1.134, 2,  0.9 },
    { 10,   15,    7.5,  1.5,  25, 0,   4.04,  1,     8,  0.9 },
    { 38,   7.8,   1.6,  1.5,  15, 0.8, 1.8,   1.1,   4,  0.5 },
    { 8,    20,    6,    1.2,  20, 0.4, 2.8,   1,     10, 0.9 },
    { 22,   20,    4,    1.4,  2,  0.8, 2.134, 1.134, 2,  0.8 },
    { 28,   20,    2.32, 1.68, 20, 0.8, 1.134, 1.134, 1,  0.2 },
    { 12,   10,    2,    2.4,  12, 1,   2.1,   1.1,   1,  0.2 },
    { 10,   9.5,   2.2,  2.1,  12, 0,   1.8,   1,     6,  0.9 },
    { 10,   5,     1.7,  2.3,  26, 0,   1,     5,     0,  1   },
    { 7,    60.4,  1.1,  2.9,  18, 0.5, 1.3,   8,     3,  0.9 },
    { 27,   30,    1.2,  2.8,  26, 0.9, 1.3,   2,     1,  0.3 },
    { 15,   15,    1.9,  2.1,  5,  0.8, 1.1,   3,     3,  0.5 },
    { 1,    1,     1.7,  2.3,  26, 0,   1,     5,     1,  1   },
    { 10,   9.5,   2.2,  2.1,  12, 0,   1.8,   1,     6,  0.9 },
    { 10,   9.5,   2.2,  2.1,  12, 0,   1.8,   1,     6,  0.9 },
    { 10,   9.5,   2.2,  2.1,  12, 0,   1.8,   1,     6,  0.9 },
    { 10,   9.5,   2.2,  2.1,  12, 0,   1.8,   1,     6,  0.9 },
    { 22.7, 7.937, 2.32, 1.68, 21, 0.4, 1.134, 1.134, 8,  1   },
};

// Frames. FeedCombs divides by the comb length, and RunAllpass moves on by no more than its delay,
// so a length of 0 would break the one and hang the other.
static constexpr long kMinLength = 10;

namespace {
// Random numbers from 0 to 1: the same ones, and so the same lengths, for the same seed
class CDraw
{
public:
    // The fraction of the seed is dropped. A state of 0 would stay 0 at each multiplication, hence
    // at least 1.
    explicit CDraw(double dSeed) : m_u(std::max(uint64_t(dSeed), uint64_t(1))) {}
    // The remainder is below 2147483647, so the result stays below 1 and the next product fits
    // easily into 64 bits. Seed 34 first gives 34 * 16807 = 571438, which is about 0.00027.
    double operator()() { return double(m_u = m_u * 16807 % 2147483647) / 2147483647.0; }

private:
    uint64_t m_u;
};
} // namespace

static double Clamp01(double d) { return std::clamp(d, 0.0, 1.0); }

// Gain per frame of a band that falls by 60 dB in so many seconds
static double FrameGain(double dSeconds, double dRate) { return std::pow(10.0, -3.0 / (dSeconds * dRate)); }

namespace {
struct TBands
{
    double m_dLow, m_dMid, m_dHigh; // gains per frame, or for the time of a loop
    TBands Over(double dFrames) const
    {
        return { std::pow(m_dLow, dFrames), std::pow(m_dMid, dFrames), std::pow(m_dHigh, dFrames) };
    }
    // The outer bands are stored as differences from the middle one: positive if they fade faster,
    // negative if slower. If a loop keeps 0.5 of the middle and 0.25 of the high band, m_dLessHigh
    // is 0.25.
    TLoopGains Loop(long lFrames) const
    {
        const TBands gains = Over(double(lFrames));
        return { gains.m_dMid, gains.m_dMid - gains.m_dLow, gains.m_dMid - gains.m_dHigh };
    }
    // The largest gain per frame belongs to the band that rings longest.
    double Slowest() const { return std::max({ m_dLow, m_dMid, m_dHigh }); }
};
} // namespace

static double CrossoverPole(double dHz, double dRate)
{
    // The pole falls from nearly 1 at low frequencies to 0 at a quarter of the rate, and is
    // negative above. 1200 Hz at 48000 gives about 0.854. The callers' limit of 0.48 * dRate keeps
    // it above -1.
    const double w = 2.0 * M_PI * dHz / dRate;
    return (1.0 - std::abs(std::sin(w))) / std::cos(w);
}

// Comb lengths in frames, pair by pair
static void DrawCombs(const TReverbSettings& s, double dRate, double dTime, double dSpan, double dIndependent,
                      TReverbPlan& plan)
{
    const long lPairs = plan.m_lCombs / 2;
    // Less density raises the shortest time but not the longest, so fewer combs share a narrower
    // range. The default settings give about 20.0 to 35.0 ms.
    const double dMin = dTime * (1.0 + 0.3 * dSpan * (1.0 - s.m_dDensity)), dMax = dTime * dSpan;
    // Logarithmic steps: neighbouring values of t have the same ratio, not the same distance.
    const double dStep = std::log(dMax / dMin) / double(2 * lPairs);
    CDraw draw(s.m_dSeed);
    long aDrawn[TReverbPlan::kMaxCombs + 1];
    double x = dMin; // ms; the next time lies between this one and its mirror image beyond t
    for (long k = 0; k < 2 * lPairs; ++k) {
        const double t = dMin * std::exp(dStep * double(k));
        // At k = 0, t equals x, so the first time is dMin whatever is drawn. Later a time may
        // overshoot the next t, so the lengths don't strictly rise.
        x = t + 2.0 * (t - x) * (draw() - 0.5);
        aDrawn[k] = std::max(long(0.001 * x * dRate), kMinLength);
        // With 8 pairs and dIndependent 0.6, long(4.8) = 4 pairs get two draws each, and from k =
        // 8 on one draw serves both sides. The limit is even, so k stands on a left side here and
        // k + 1 is still within the pairs. Skipping it keeps t rising at the same pace.
        if (k >= 2 * long(dIndependent * double(lPairs))) { // the rest is alike on both sides
            aDrawn[k + 1] = aDrawn[k];
            ++k;
        }
    }
    // Lengths rise from short to long three times, and each time the sides change places
    const long lThird = lPairs / 3;
    // This only reorders: each drawn length is used once. With 13 pairs lThird is 4: the left side
    // takes 0, 6, 12, 18, then 3, 9, 15, 21, then 4, 10, 16, 22, and the pair left over takes 25
    // and 24. The order matters because FeedCombs sets delay and attack by the pair's position.
    for (long j = 0; j < lPairs; ++j) {
        // Fewer than three pairs make lThird 0, and the remainder would then divide by zero.
        const long i = j % std::max(lThird, 1L);
        const auto [lLeft, lRight] = j < lThird       ? std::pair{ 6 * i, 6 * i + 1 }
                                     : j < 2 * lThird ? std::pair{ 6 * i + 3, 6 * i + 2 }
                                     : j < 3 * lThird ? std::pair{ 6 * i + 4, 6 * i + 5 }
                                                      : std::pair{ 2 * j + 1, 2 * j };
        plan.m_aCombs[2 * j].m_lLength = aDrawn[lLeft];
        plan.m_aCombs[2 * j + 1].m_lLength = aDrawn[lRight];
    }
}

// How much of its input each comb takes, and from how long ago
static void FeedCombs(const TReverbSettings& s, double dShape, double dRate, double dSlowest, TReverbPlan& plan)
{
    const long lPairs = plan.m_lCombs / 2;
    // The attack's curve runs over the pairs. At full attack it starts at 0.1 - 0.5 = -0.4 and
    // climbs towards 3 - 0.5 = 2.5, so later pairs get more input. The factor 0.9 keeps the
    // logarithm finite there.
    const double dLow = std::log(1.0 - 0.9 * s.m_dAttack), dHigh = std::log(1.0 + 2.0 * s.m_dAttack);
    const double dShortest = 0.25 + 0.75 * (1.0 - dShape); // share of the input for a comb of length 0
    // Combs shorter than this get less input, about 5000 frames at 44100 Hz and size 0.5. At least
    // 1, because size 0 would lead to a division by zero below.
    const double dShort = std::max(std::trunc(dRate * s.m_dSize * 10.0 / 44.1), 1.0);
    for (long k = 0; k < lPairs; ++k) {
        const auto lOffset = long(s.m_dSpread * (double(k) * 20.0 / 44.1 * dRate / double(lPairs)));
        const double dAttack = s.m_dAttack * (std::exp((dHigh - dLow) / double(lPairs) * double(k) + dLow) - 0.5);
        for (TReverbPlan::TComb* p : { plan.m_aCombs + 2 * k, plan.m_aCombs + 2 * k + 1 }) {
            // Rounded down to whole rounds of the loop: an offset of 2500 with a length of 882
            // becomes 1764, and one shorter than the loop becomes 0.
            p->m_lOffset = lOffset / p->m_lLength * p->m_lLength;
            const double dLength = double(p->m_lLength);
            const double dShare = dLength < dShort ? dShortest + dLength * (1.0 - dShortest) / dShort : 1.0;
            // Input that comes later is weakened by what the slowest band would have lost in the
            // meantime, so it joins the decay at the right level.
            p->m_dInput = (std::pow(dSlowest, double(p->m_lOffset)) + dAttack) * dShare;
        }
    }
}

// Draws one length per pair, shuffles them and then gives them to both sides. The generator starts
// afresh from the seed, so the number of combs has no influence on these lengths.
static void DrawAllpasses(const TReverbSettings& s, double dRate, double dTime, TReverbPlan& plan)
{
    const long lPairs = plan.m_lAllpasses / 2;
    CDraw draw(s.m_dSeed);
    long aDrawn[TReverbPlan::kMaxAllpasses / 2];
    const double dStep = 0.2 * dTime / double(std::max(lPairs, 1L));
    for (long k = 0; k < lPairs; ++k) {
        aDrawn[k] = long(0.001 * dTime * dRate);
        // Each time builds on the one before: an even step, by which all pairs together add about
        // a fifth, and up to 0.135 ms more or less.
        dTime += dStep + 0.27 * draw() - 0.135;
    }
    for (long k = 0; k < lPairs; ++k)
        std::swap(aDrawn[k], aDrawn[std::min(long(draw() * double(lPairs)), lPairs - 1)]);
    for (long k = 0; k < lPairs; ++k) {
        plan.m_aAllpass[2 * k] = std::max(aDrawn[k], kMinLength);
        // Only a very wide room makes the right side longer, by 0 to 99 frames at any rate. These
        // draws come last, so crossing 0.9 leaves the other lengths as they were.
        plan.m_aAllpass[2 * k + 1] = std::max(aDrawn[k], kMinLength) + (s.m_dWidth > 0.9 ? long(draw() * 100.0) : 0);
    }
}

static void PlaceReflections(const TReverbSettings& s, double dRate, TReverbPlan& plan)
{
    // The pattern may hold kMaxReflections entries at most, since m_aTaps has room for two taps of
    // each.
    const std::vector<TReflection>& vPattern = ReflectionPatterns()[s.m_iRoomType];
    double dFirst = 1e4, dLast = 0.0;
    for (const TReflection& r : vPattern)
        for (const auto* p : { &r.m_Left, &r.m_Right }) {
            dFirst = std::min(dFirst, p->m_dTime);
            dLast = std::max(dLast, p->m_dTime);
        }
    // The 0.07 keeps the logarithm's argument positive: without spread it is 0.2 * 0.07 - 0.002 =
    // 0.012. dFall is negative throughout, and more spread makes the later taps fall less.
    const double dSpread = Clamp01(0.5 * s.m_dSpread + 0.07), dFall = std::log(0.2 * dSpread - 0.002);
    const double dBend = 1.2 - 0.2 * std::min(s.m_dDecayTime, 1.0), dWidth = 2.0 * s.m_dWidth;
    // The exponential undoes the fall that the earliest tap gets below, exactly so when dBend is
    // 1, that is from a decay time of 1 s on.
    const double dLevel = (1.0 + 0.8 * (1.0 - std::sqrt(dSpread))) * std::exp(-dFall / (dLast / dFirst + 1.0));
    plan.m_lTaps = long(vPattern.size());
    for (long k = 0; k < plan.m_lTaps; ++k)
        for (long i = 0; i < 2; ++i) {
            const TReflection::TTap& tap = i == 0 ? vPattern[k].m_Left : vPattern[k].m_Right;
            // Every other reflection is inverted.
            const double dGain = (k & 1 ? -dLevel : dLevel) * tap.m_dGain *
                                 std::exp(dFall / (dFirst + dLast) * std::pow(tap.m_dTime, dBend));
            // Below a width of 0.5 the taps move to the centre, above it to the sides. Width 0.125
            // turns a pan of 0.8 into 0.3 * 0.5 + 0.5 = 0.65, and width 0.75 turns it into 1 - 0.5
            // * 0.2 = 0.9. Both formulas meet at 0.5, where the pan is kept.
            const double p = tap.m_dPan;
            const double dPan = dWidth < 1.0 ? (p - 0.5) * std::sqrt(dWidth) + 0.5
                                : p < 0.5    ? p * (2.0 - dWidth)
                                             : 1.0 - (2.0 - dWidth) * (1.0 - p);
            plan.m_aTaps[2 * k + i] = { long((0.05 + 0.95 * s.m_dSize) * 0.001 * tap.m_dTime * dRate),
                                        dGain * (1.0 - dPan), dGain * dPan };
        }
    plan.m_dDirect = 0.5 * s.m_dAttack - 0.5;
    plan.m_lDiffusers = s.m_dDensity > 0.6 ? 3 : s.m_dDensity > 0.4 ? 2 : s.m_dDensity > 0.2 ? 1 : 0;
    // A fixed seed: the diffusers don't change with the seed in the settings.
    CDraw draw(34.0);
    for (long k = 0; k < 6; ++k)
        plan.m_aDiffuser[k] = std::max(long((20.0 * draw() + 80.0) * double(6 - k) / 44100.0 * dRate), kMinLength);
}

// The swing of chorus and echo
static void Modulate(const TReverbSettings& s, double dRate, TReverbPlan& plan)
{
    const auto set = [&](TReverbPlan::TSwing& swing, double dHz, double dDepth) {
        swing.m_dHz = dHz;
        // Half of a whole number of frames, as the swing goes to either side. Depth 0.5 at 44100
        // Hz gives trunc(551.25) = 551, so 275.5.
        swing.m_dDepth = 0.5 * std::trunc(Clamp01(dDepth) * Clamp01(dDepth) * 0.05 * dRate);
    };
    if (s.m_bManualMod) {
        const double f = s.m_dModHz, x = s.m_dModSpread, a = 0.5 * s.m_dModAmount;
        set(plan.m_aChorus[0], std::max(0.001, f * (1.0 + 0.2 * x)), a * (1.0 - 0.2 * x));
        set(plan.m_aChorus[1], std::max(0.001, f * (1.0 + 0.3 * x)), a * (1.0 - 0.2 * x));
        set(plan.m_aEcho[0], std::max(0.001, f * (1.0 - 0.3 * x)), a * (1.0 + 0.3 * x));
        set(plan.m_aEcho[1], std::max(0.001, f * (1.0 - 0.2 * x)), a * (1.0 + 0.3 * x));
        return;
    }
    // Up to 0.6 a higher m_dAutoMod deepens the swing; beyond that the depth stays and the swing
    // gets faster, by 16 % at 1.
    const double m = s.m_dAutoMod, v = m == 0.0 ? 0.0 : 1.0 + 0.4 * std::max(m - 0.6, 0.0);
    const double w = std::min(2.0 * m, 1.2);
    // 0.05 to 20 Hz. For q = 0.45 and v = 1 it is 0.05 + 19.95 * 0.2025, about 4.1 Hz.
    const auto hertz = [&](double q) { return 0.05 + 19.95 * Clamp01(q * v) * Clamp01(q * v); };
    set(plan.m_aChorus[0], hertz(0.19), 0.18 * w);
    set(plan.m_aChorus[1], hertz(0.23), 0.21 * w);
    set(plan.m_aEcho[0], hertz(0.45), 0.13 * w);
    set(plan.m_aEcho[1], hertz(0.35), 0.18 * w);
}

TReverbPlan DesignReverb(const TReverbSettings& s, double dRate)
{
    TReverbPlan plan;
    const TRoomType& type = kRoomTypes[s.m_iRoomType];
    // Each term is cut to a whole number on its own: the defaults give 1 + 10 + 4 = 15 pairs.
    const long lPairs = long(6.0 * s.m_dSize) + long(s.m_dDensity * type.m_dDensityCombs) + 4;
    plan.m_lCombs = 2 * lPairs;
    plan.m_lAllpasses = 2 * long(s.m_dDensity * s.m_dDensity * type.m_dAllpasses);
    plan.m_lPreDelay = long(0.001 * s.m_dPreDelay * dRate);
    const double dCombTime = type.m_dCombTime * s.m_dSize + type.m_dCombTimeOffset;

    // A wide room has different lengths on both sides; a narrow one brings them together
    double dIndependent = s.m_dWidth, dWidth = std::sqrt(s.m_dWidth);
    // With little modulation the width works in two halves: up to 0.5 it only parts the levels of
    // the sides, above that it also parts their lengths. A width of 0.8 gives dIndependent 0.6 and
    // full dWidth.
    if (s.m_dAutoMod <= 0.2) {
        dIndependent = std::max(2.0 * s.m_dWidth - 1.0, 0.0);
        dWidth = std::sqrt(std::min(2.0 * s.m_dWidth, 1.0));
    }
    DrawCombs(s, dRate, dCombTime, type.m_dSpan * s.m_dSize + type.m_dSpanOffset, dIndependent, plan);

    // Crossovers
    double dLowHz = s.m_dLowMidHz, dHighHz = s.m_dMidHighHz;
    // Crossovers in the wrong order are put around their mean: 4000 and 2000 Hz become 2700 and
    // 3300.
    if (dLowHz > dHighHz) {
        const double dMean = 0.5 * (dLowHz + dHighHz);
        dLowHz = 0.9 * dMean;
        dHighHz = 1.1 * dMean;
    }
    plan.m_dLowPole = plan.m_dEchoLowPole = CrossoverPole(std::clamp(dLowHz, 5.0, 0.48 * dRate), dRate);
    plan.m_dHighPole = CrossoverPole(std::clamp(dHighHz, 5.0, 0.48 * dRate), dRate);

    // Decay: echo and spread take some of the combs' time, because they add theirs
    const double x = 0.04 + 0.8 * std::sqrt(s.m_dEchoIntensity) + 0.1 * s.m_dSpread;
    // x is 0.94 at most, so the combs keep at least a fifth of the decay time. With neither echo
    // nor spread x is 0.04, and 2 s become about 1.997 s for the combs and 0.456 s for the echo.
    const double dCombs = s.m_dDecayTime * (1.0 - 0.9 * x * x), dEcho = s.m_dDecayTime * std::sqrt(1.3 * x);
    const auto bands = [&](double dSeconds) {
        return TBands{ FrameGain(dSeconds * s.m_dLowRatio, dRate), FrameGain(dSeconds * s.m_dMidRatio, dRate),
                       FrameGain(dSeconds * s.m_dHighRatio, dRate) };
    };
    TBands combs = bands(dCombs);
    const TBands echo = bands(dEcho);
    // Must come before the loop gains are taken from combs. The echo keeps its own bands and the
    // low pole copied above.
    if (dCombs * std::max({ s.m_dLowRatio, s.m_dMidRatio, s.m_dHighRatio }) < 0.08) {
        combs.m_dLow = FrameGain(0.2, dRate); // else so short a room has no bass at all
        plan.m_dLowPole = 0.9981;
    }
    for (long i = 0; i < plan.m_lCombs; ++i)
        plan.m_aCombs[i].m_Loop = combs.Loop(plan.m_aCombs[i].m_lLength);
    FeedCombs(s, type.m_dShape, dRate, combs.Slowest(), plan);
    DrawAllpasses(s, dRate, type.m_dAllpassTime * s.m_dSize + type.m_dAllpassTimeOffset, plan);
    PlaceReflections(s, dRate, plan);

    Modulate(s, dRate, plan);
    const double dLoop = 0.001 * dCombTime * dRate; // frames
    const double dChorus =
        type.m_dChorusFeedback * std::pow(10.0, -0.003 * dCombTime / std::min(0.5 * s.m_dDecayTime, 1.5));
    for (long i = 0; i < 2; ++i) {
        plan.m_aChorus[i].m_lLoop = long((i == 0 ? 0.307 : 0.229) * (0.6 + 0.9 * s.m_dSize) * dRate);
        // dChorus is the gain over one comb time; the power turns it into that of this loop. The
        // differences stay 0, so all bands fade alike.
        plan.m_aChorus[i].m_Gains.m_dMid = std::pow(dChorus, double(plan.m_aChorus[i].m_lLoop) / dLoop);
        plan.m_aEcho[i].m_lLoop = long((i == 0 ? 0.0009 : 0.0011) * s.m_dEchoSize * dRate);
        plan.m_aEcho[i].m_Gains = echo.Loop(plan.m_aEcho[i].m_lLoop);
    }
    // m_dAutoMod alone decides, with manual modulation too.
    plan.m_bChorus = s.m_dAutoMod > 0.0;

    // Levels: about as loud whatever the setting
    const TBands a = combs.Over(dLoop), b = echo.Over(dLoop);
    // Grows with what combs and echo keep over an average loop, so a long decay lowers the late
    // gain.
    const double dPass = 0.25 * std::sqrt(std::pow(a.m_dLow + b.m_dLow, 2.0) + std::pow(a.m_dMid + b.m_dMid, 2.0) +
                                          std::pow(a.m_dHigh + b.m_dHigh, 2.0));
    plan.m_dLateGain = std::sqrt((std::exp(1.38629 - 1.3375 * s.m_dDecayTime) + 1.0) / dPass);
    plan.m_dEarlyGain = 0.6 * (1.0 - s.m_dDiffusion);
    // More combs each get less input. The 10 softens this: from 4 to 36 pairs the divisor only
    // goes from 14 to 46.
    const double dInput = plan.m_dLateGain * 3.5 * (0.7 + 0.3 * s.m_dDiffusion) / double(lPairs + 10) *
                          (0.5 + 0.5 * s.m_dSize) * (1.0 + 1.2 * type.m_dShape) *
                          (0.4 + 0.8 * (s.m_dSpread + 0.2) * s.m_dEchoIntensity + 0.2 * s.m_dSpread) *
                          (1.0 - 0.2 * s.m_dAttack * s.m_dAttack);
    // Both shares add up to dInput. At dWidth 1 nothing crosses over; at 0 each side gets half.
    plan.m_dSame = (0.5 * dWidth + 0.5) * dInput;
    plan.m_dCross = dInput - plan.m_dSame;
    return plan;
}
}
