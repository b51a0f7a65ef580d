/*
 * Turns the level of the side chain into a gain through a lookup table, and lets attack and
 * release smooth that gain. One model computes its curve from threshold, ratio and knee, the other
 * interpolates between measured outputs. Parameter calls store shared values and mark the table as
 * old; the next audio block takes the mark, renews the table and runs Follow, which fills the
 * gains that are then metered and handed to FinishBlock. The drawn curves are computed without the
 * table, because that belongs to the audio thread.
 */
#include "effects/dynamics/TableCompressor.h"
#include "dsp/FastMath.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <cmath>

inline namespace vxdsp {

void CTableCompressor::OnReset()
{
    m_fGain = 1.0f;
    ResetMeters();
}

void CTableCompressor::SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp)
{
    TakeOver(fGain, fAutoGain, fMakeUp);
    m_fGain = Reachable(fGain); // a gain beyond the curve would take the whole release, or attack, to come back
}

// Each frame moves the gain by a fixed share of its distance to the target: with weight 0.1, gain
// 1 and target 0.5 the next gain is 0.95. bLimits is a template parameter so that the loop without
// limiter carries no test for it.
template <bool bLimits, class F> float CTableCompressor::Follow(float fRest, F& fTarget, float& fAction)
{
    const float fAttack = m_fAttack, fRelease = m_fRelease, fFastRelease = m_fFastRelease;
    TLimiterRamp scale = bLimits ? RampLimiter() : TLimiterRamp{};
    const float fNearlyDone = 0.9f * fRest;
    const long lFrames = m_pProcData.m_lFrames;
    float fGain = m_fGain;
    for (long i = 0; i < lFrames; ++i) {
        const float fTo = fTarget(i);
        // The target decides here, not the gain reached so far: at rest gain 1, a target of 0.95
        // takes the fast release even while the gain is still 0.3, and a target of 0.8 takes the
        // normal one.
        const float fUp = fTo >= fNearlyDone ? fFastRelease : fRelease;
        fGain += (fTo < fGain ? fAttack : fUp) * (fTo - fGain);
        if constexpr (bLimits) {
            const float fLimit = LimiterTarget(std::abs(m_pLimitIn[i] + 1e-10f) * scale.Next());
            // The limiter has no attack: the gain drops to the limit at once, and as it is also
            // the state of the smoothing, the release starts from there. For gain 0.8 and limit
            // 0.4 the action is 2; the largest of the block goes to the meter.
            if (fLimit < fGain) {
                fAction = std::max(fAction, fGain / fLimit);
                fGain = fLimit;
            }
        }
        m_pGains[i] = fGain;
    }
    return fGain;
}

template <class F> void CTableCompressor::Follow(float fRest, bool bLimits, F&& fTarget)
{
    float fAction = kRest;
    m_fGain = bLimits ? Follow<true>(fRest, fTarget, fAction) : Follow<false>(fRest, fTarget, fAction);
    MeterAction(fAction);
}

void CTableCompressor::DrawLimited(float* pGains, float const* pLevels, long lCount) const
{
    // A single point is drawn without the limiter, since factor 0 makes its bound 1 / max(1, 0) =
    // 1. Otherwise factor 2 and level 1 give the bound 0.5, which replaces a gain of 0.8.
    const float fScale = Scale(lCount), fLimit = lCount == 1 ? 0.0f : LimiterScale();
    for (long i = 0; i < lCount; ++i)
        pGains[i] = fScale * std::min(pGains[i], 1.0f / std::max(1.0f, fLimit * pLevels[i]));
}

CCompressorLP::CCompressorLP(CProcData& procData)
    : CTableCompressor(procData),
      m_fDetectorRelease(SmoothingWeight(160.0f, procData.m_fFs)) // slows short releases, too: songs rely on it
{}

// Without branches, so that the compiler vectorises it: the table is made again with every move of the threshold
inline float CCompressorLP::TCurve::Gain(float fLevel) const
{
    // Ratio 2 with a hard knee and threshold 0.1: level 0.4 gives x = 4, f = 4^-0.5 = 0.5 and gain
    // 1 - 0.5 = 0.5. A softer knee raises the distance from 1 to a higher power, which flattens
    // the start. Below the start x is 1 and the distance 0, so 1e-30 keeps the logarithm finite
    // and the gain stays 1.
    const float x = std::max(fLevel * m_fInvStart, 1.0f), f = ExactExp2(m_fExponent * ExactLog2(x));
    return 1.0f + m_fSign * ExactExp2(m_fKnee * ExactLog2(std::max(m_fSign * (f - 1.0f), 1e-30f)));
}

// The knee begins below the threshold
CCompressorLP::TCurve CCompressorLP::Curve() const
{
    // Each shared value is read once, so a parameter change in the meantime cannot give one curve
    // two different ratios.
    const float fRatio = m_fRatio, fKnee = m_fKnee + 1.0f,
                fThreshold = GainFromDb(std::clamp(m_fThreshold.Get(), -60.0f, 0.0f));
    // Ratio 4 gives 0.75 and ratio 0.5 gives 0.5. Ratio 1 gives 0, which would put the start of a
    // soft knee at 0; the bound of 1e-9 below avoids the division by zero. When raising, the
    // exponent is divided by the knee because Gain applies the knee as a power afterwards, so high
    // levels still approach the full slope.
    const float fSlope = 1.0f - (fRatio >= 1.0f ? 1.0f / fRatio : fRatio);
    return { 1.0f / (fKnee == 1.0f ? fThreshold : std::max(fSlope * fThreshold / fKnee, 1e-9f)),
             fRatio >= 1.0f ? -fSlope : fSlope / fKnee, fKnee, fRatio >= 1.0f ? -1.0f : 1.0f };
}

// A raising curve grows with the level, so its largest gain is the one at level 1. The inner
// maximum keeps the upper bound of the clamp from falling below the lower one.
float CCompressorLP::Reachable(float fGain) const
{
    return m_fRatio < 1.0f ? std::clamp(fGain, 1.0f, std::max(Curve().Gain(1.0f), 1.0f)) : std::min(fGain, 1.0f);
}

// A new table costs as much as hundreds of frames. So short blocks make a piece of it each, and until it is complete
// they compute the missing entries that they need.
template <class F> void CCompressorLP::FollowLevels(bool bLimits, F&& fLevel)
{
    float* const pTable = m_Table.m_a.data();
    // Take the mark before Curve reads the parameters: a change that comes in between sets it
    // again, and the next block starts over. Finished entries of an older curve are dropped by
    // going back to 0.
    if (m_bNewTable.Take())
        m_iMade = 0;
    if (m_iMade <= kLast) {
        const TCurve curve = Curve();
        constexpr float fStep = 1.0f / float(kLast);
        // Blocks of 64 frames make 256 entries each and complete the 1024 entries in the fourth
        // block; from 256 frames on, one block is enough.
        const int iFrames = int(m_pProcData.m_lFrames), iFrom = m_iMade,
                  iEnd = std::min(iFrom + 4 * iFrames, int(kLast) + 1);
        for (int i = iFrom; i < iEnd; ++i)
            pTable[i] = curve.Gain(float(i) * fStep);
        // The copy lets At read a right neighbour at level 1. It has its final value once the last
        // piece is made.
        pTable[kLast + 1] = pTable[kLast];
        m_iMade = iEnd;
        if (iEnd <= kLast) {
            // fLevel advances the detector's envelope, so it may run just once per frame and in
            // order. The levels are therefore kept in the gain buffer, where Follow overwrites
            // each one after reading it.
            float* const pGains = m_pGains;
            for (int i = 0; i < iFrames; ++i)
                pGains[i] = fLevel(i);
            // At reads an entry and its right neighbour, so the finished part serves if the
            // loudest level lies below its last entry. With 256 entries that means levels below
            // 255 / 1023, about 0.249.
            if (Vec::MaxValue(pGains, Vec::TLen(iFrames)) * float(kLast) < float(iEnd - 1))
                return Follow(pTable[0], bLimits, [=, this](long i) { return m_Table.At(pGains[i]); });
            // Interpolates between the same points as TTable::At, so the gain does not jump when
            // the table is complete. From level 1 on the share of the right neighbour is 0.
            for (int i = 0; i < iFrames; ++i) {
                const float p = pGains[i] * float(kLast), q = p < float(kLast) ? p : float(kLast);
                const int iEntry = int(q);
                const float fEntry = curve.Gain(float(iEntry) * fStep);
                pGains[i] = fEntry + (q - float(iEntry)) * (curve.Gain(float(iEntry + 1) * fStep) - fEntry);
            }
            return Follow(pTable[0], bLimits, [=](long i) { return pGains[i]; });
        }
    }
    Follow(pTable[0], bLimits, [&](long i) { return m_Table.At(fLevel(i)); });
}

long CCompressorLP::Coefficients(long lIndex, float fValue)
{
    bool bNewCurve = false;
    switch (lIndex) {
    case kThresholdDb: bNewCurve = m_fThreshold.Exchange(fValue) != fValue; break;
    case kRatio: bNewCurve = m_fRatio.Exchange(fValue) != fValue; break;
    case kKnee: bNewCurve = m_fKnee.Exchange(fValue) != fValue; break;
    case kAttackMs: m_fAttackMs = fValue; break;
    case kReleaseMs: m_fReleaseMs = fValue; break;
    case kReleaseFactor: m_fReleaseFactor = fValue; break;
    case kDetector: m_bRms = fValue != 0.0f; break;
    default: SetCommonCoefficient(lIndex, fValue); return 0;
    }
    // The ratio belongs here too: crossing 1 swaps which of the two times leads downwards. Follow
    // uses m_fAttack for falling and m_fRelease for rising gains, whichever way the curve bends.
    if (lIndex != kThresholdDb && lIndex != kKnee)
        m_NewWeights.Run([this] {
            const bool bLifts = m_fRatio < 1.0f; // then the attack is the way up
            const auto weight = [this](float fMs) { return SmoothingWeight(fMs, m_pProcData.m_fFs); };
            const float fDown = bLifts ? m_fReleaseMs : m_fAttackMs, fUp = bLifts ? m_fAttackMs : m_fReleaseMs;
            m_fAttack = weight(fDown);
            m_fRelease = weight(fUp);
            m_fFastRelease = weight(fUp * m_fReleaseFactor);
        });
    if (bNewCurve)
        RenewTable();
    if (bNewCurve || lIndex == kDetector) {
        CalcAutoGain();
        m_bSmooth = true;
    }
    // The value is stored all the same and Curve clamps it: a threshold of 6 dB answers
    // kOutOfRange and works as 0 dB.
    return lIndex == kThresholdDb && (fValue < -60.0f || fValue > 0.0f) ? kOutOfRange : 0;
}

long CCompressorLP::Coefficients(float fThreshold, float fRatio, float fAttack, float fRelease, float fReleaseFactor,
                                 float fMakeUp, float fKnee, float fDetector, float fAutoGainPoint, float)
{
    // These values are stored directly, and the detector call after them brings the smoothing
    // weights up to date. As this bypasses the comparison with the old values, the table is
    // renewed explicitly. The threshold comes last because its answer is the result.
    m_fRatio = fRatio;
    m_fKnee = fKnee;
    m_fAttackMs = fAttack;
    m_fReleaseMs = fRelease;
    m_fReleaseFactor = fReleaseFactor;
    Coefficients(kDetector, fDetector);
    Coefficients(kMakeUpDb, fMakeUp);
    Coefficients(kAutoGainPointDb, fAutoGainPoint);
    RenewTable();
    return Coefficients(kThresholdDb, fThreshold);
}

float CCompressorLP::MakeAutoGain(float fLevel)
{
    // The level is rounded down to a table entry, 0.5 to 511 / 1023. A gain of 0.5 is made up by 2
    // with the peak detector, but at ratio 4 with RMS by 0.625 / 0.5 = 1.25.
    const float fGain = Curve().Gain(std::floor(fLevel * float(kLast)) / float(kLast));
    return (m_bRms ? 0.5f / m_fRatio + 0.5f : 1.0f) / fGain;
}

void CCompressorLP::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    const bool bRms = m_bRms;
    // The envelope holds squares for RMS and plain levels for peak. Converting it, 0.5 to 0.25 or
    // back, keeps the detected level steady when the detector is switched.
    if (bRms != m_bWasRms)
        m_fEnvelope = bRms ? m_fEnvelope * m_fEnvelope : std::sqrt(m_fEnvelope);
    m_bWasRms = bRms;

    const bool bLifts = m_fRatio < 1.0f, bLimits = m_bLimiter && !bLifts;
    const float fRelease = m_fDetectorRelease;
    float fEnvelope = m_fEnvelope;
    if (bRms)
        FollowLevels(bLimits, [&, pIn = m_pSideChain](long i) {
            fEnvelope += fRelease * (pIn[i] * pIn[i] - fEnvelope);
            return std::sqrt(fEnvelope);
        });
    else
        FollowLevels(bLimits, [&, pIn = m_pSideChain](long i) {
            // Rises at once and falls gradually: from 0.8 with weight 0.1, input 0.2 gives 0.74
            // and input 1 gives 1. If the envelope is NaN the comparison fails and the input
            // replaces it.
            const float x = std::abs(pIn[i]), fFall = fEnvelope + fRelease * (x - fEnvelope);
            return fEnvelope = fFall > x ? fFall : x;
        });
    m_fEnvelope = fEnvelope < 1e30f ? fEnvelope : 0.0f; // NaN or infinity must not stay
    const auto uFrames = Vec::TLen(lFrames);
    if (bLifts)
        MeterLargest(Vec::MaxValue(m_pGains, uFrames));
    else
        MeterBlock(Vec::MinValue(m_pGains, uFrames));
    FinishBlock();
}

void CCompressorLP::OnReset()
{
    CTableCompressor::OnReset();
    m_fEnvelope = 0.0f;
}

void CCompressorLP::SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp)
{
    CTableCompressor::SetCurrentAttenuation(fGain, fAutoGain, fMakeUp);
    // Detection restarts from full level, which is 1 for peak and for RMS. ScaleGain calls the
    // base version directly and so leaves the envelope alone.
    m_fEnvelope = 1.0f;
}

void CCompressorLP::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const TCurve curve = Curve();
    for (long i = 0; i < lCount; ++i)
        pGains[i] = curve.Gain(std::min(pLevels[i], 1.0f));
    // The sign comes from the curve just drawn, not from a second look at the ratio. Raising
    // curves get no limiter, as in Process.
    if (curve.m_fSign < 0.0f)
        DrawLimited(pGains, pLevels, lCount);
    else
        Vec::Scale(pGains, Scale(lCount), pGains, Vec::TLen(lCount));
}

namespace {
// The output level in dB for the highest, the middle and the lowest input that was measured, 25 dB apart; a column for
// each position of the ratio control. Between them lies a smooth curve that begins at the bottom without compression.
struct TMeasured
{
    // Columns in use; the remaining ones are zero, and MeasuredGain stops at the last used one.
    long m_lColumns;
    float m_aOutput[3][9];
    // Brings the input to the table's range: a scaled level of 1 is the highest measured input, 50
    // dB above the lowest.
    float m_fScale;
};
} // namespace
static constexpr TMeasured kMeasured[3] = {
    { 5, { { 23.2f, -0.96f, -2.52f, -3.23f, -3.54f }, { -1.8f, -8.73f, -6.46f, -6.19f, -5.11f }, { -26.8f, -26.8f, -26.8f, -26.8f, -26.8f } }, 0.03981072f },
    { 7, { { 11.1f, -1.05f, -4.52f, -10.2f, -15.1f, -19.8f, -25.1f }, { -13.9f, -17.8f, -18.9f, -20.5f, -21.9f, -23.3f, -24.7f },
           { -38.9f, -38.9f, -39.1f, -39.1f, -39.2f, -39.3f, -39.3f } }, 0.011885022f },
    { 9, { { -9.3f, -16.09f, -16.03f, -15.9f, -15.7f, -15.43f, -14.97f, -14.56f, -14.03f },
           { -34.3f, -35.38f, -35.21f, -34.87f, -34.31f, -33.46f, -31.97f, -30.39f, -28.42f },
           { -59.3f, -59.31f, -59.12f, -58.7f, -57.96f, -56.87f, -54.57f, -51.85f, -47.23f } }, 0.010592537f }
};

// The output in dB above the lowest measured output, for an input fRow dB above the lowest measured input
static float MeasuredRise(TMeasured const& unit, long lColumn, float fRow)
{
    constexpr float kStep = 25.0f;
    const auto c = size_t(lColumn);
    // Slopes in dB of output per dB of input. Variant 0, column 1 has 18.07 / 25 = 0.72 below and
    // 7.77 / 25 = 0.31 above, and the middle slope becomes 0.43. Where the output falls towards
    // the top, as in the last column of variant 1, the middle slope is 0.
    const float fLower = (unit.m_aOutput[1][c] - unit.m_aOutput[2][c]) / kStep,
                fUpper = (unit.m_aOutput[0][c] - unit.m_aOutput[1][c]) / kStep;
    // Slope in the middle, between both neighbours' slopes
    const float fMiddle = fUpper > 0.0f ? 2.0f * fLower * fUpper / (fLower + fUpper) : 0.0f;
    // With this slope the upper cubic ends without curvature.
    const float fTop = 1.5f * fUpper - 0.5f * fMiddle;
    const bool bUpper = fRow > kStep;
    const float t = (fRow - (bUpper ? kStep : 0.0f)) / kStep;
    // The bottom begins with slope 1, that is without compression. The bound of three times the
    // mean slope prevents an overshoot if that slope is below 1/3.
    const float fSlope = bUpper ? fUpper : fLower, fFrom = bUpper ? fMiddle : std::min(1.0f, 3.0f * fLower),
                fTo = bUpper ? fTop : fMiddle;
    const float fCurve = t * (fFrom + t * (3.0f * fSlope - 2.0f * fFrom - fTo + t * (fFrom + fTo - 2.0f * fSlope)));
    return kStep * (fCurve + (bUpper ? fLower : 0.0f));
}

CCompressorClassA::CCompressorClassA(CProcData& procData, long lVariant)
    : CTableCompressor(procData), m_lVariant(std::clamp(lVariant, 0L, 2L))
{}

float CCompressorClassA::MeasuredGain(float fRow) const
{
    TMeasured const& unit = kMeasured[m_lVariant];
    // Position 0.6 with 5 columns gives 2.4: columns 2 and 3, the right one with share 0.4.
    // Position 1 uses the last pair with share 1, so there is a right neighbour there too.
    const float fColumn = std::clamp(m_fRatioPosition.Get(), 0.0f, 1.0f) * float(unit.m_lColumns - 1);
    const auto lColumn = std::min(long(fColumn), unit.m_lColumns - 2);
    const float fLeft = MeasuredRise(unit, lColumn, fRow), fRight = MeasuredRise(unit, lColumn + 1, fRow);
    // Between the measured levels the curve may rise faster than the input, but the gain never exceeds 1
    return std::min(GainFromDb(fLeft + (fColumn - float(lColumn)) * (fRight - fLeft) - fRow), 1.0f);
}

void CCompressorClassA::MakeTable(float* pTable) const
{
    float aGains[kRows + 2];
    // The costly curve is evaluated for 51 rows instead of for each table entry; the entries are
    // then interpolated between rows.
    for (long i = 0; i <= kRows; ++i)
        aGains[i] = MeasuredGain(float(i));
    aGains[kRows + 1] = aGains[kRows];
    // The table first holds row positions: entry 1023 is row 50, entry 512 about row 44, and
    // entries 1 to 3 lie below the lowest level and become row 0. Entry 0 is left out because its
    // logarithm is infinite.
    for (int i = 1; i <= kLast; ++i) // the last entry is 50 dB above the lowest level
        pTable[i] = std::max(0.0f, float(kRows) + 6.0206003f * ExactLog2(float(i) / float(kLast)));
    pTable[0] = 1.0f;
    for (int i = 1; i <= kLast; ++i) {
        const int iRow = int(pTable[i]);
        pTable[i] = aGains[iRow] + (pTable[i] - float(iRow)) * (aGains[iRow + 1] - aGains[iRow]);
    }
    pTable[kLast + 1] = pTable[kLast];
}

long CCompressorClassA::Coefficients(long lIndex, float fValue)
{
    switch (lIndex) {
    case kThresholdDb:
        // The threshold scales the input instead of bending the curve, so it needs no new table:
        // -10 dB lifts the level by 10 dB before the lookup.
        m_fScale = GainFromDb(-fValue);
        CalcAutoGain();
        m_bSmooth = true;
        break;
    case kRatioPosition:
        m_fRatioPosition = fValue;
        CalcRatio();
        CalcAutoGain();
        m_bSmooth = true;
        break;
    case kAttackMs: m_fAttack = SmoothingWeight(fValue, m_pProcData.m_fFs); break;
    case kReleaseMs:
        m_fReleaseMs = fValue;
        CalcRelease();
        break;
    case kReleaseFactor:
        m_fReleaseFactor = fValue;
        CalcRelease();
        break;
    case kVariant:
        // Checked before the conversion, which is undefined for floats beyond the range of long.
        // NaN and values outside are ignored; 2.9 selects variant 2.
        if (fValue >= 0.0f && fValue < 3.0f) {
            m_lVariant = long(fValue);
            CalcRatio();
            CalcAutoGain();
        }
        break;
    default: SetCommonCoefficient(lIndex, fValue); break;
    }
    return 0;
}

void CCompressorClassA::Process()
{
    if (m_pProcData.m_lFrames < 1)
        return;
    const float fScale = m_fScale * kMeasured[m_lVariant].m_fScale;
    if (m_bNewTable.Take())
        MakeTable(m_Table.m_a.data());
    Follow(m_Table.m_a[0], m_bLimiter,
           [&, pIn = m_pSideChain](long i) { return m_Table.At(fScale * std::abs(pIn[i])); });
    MeterBlock(Vec::MinValue(m_pGains, Vec::TLen(m_pProcData.m_lFrames)));
    FinishBlock();
}

void CCompressorClassA::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const float fScale = m_fScale * kMeasured[m_lVariant].m_fScale;
    // A scaled level of 0.1 is row 30. The small addend keeps the logarithm of silence finite, and
    // the clamp then makes it row 0.
    for (long i = 0; i < lCount; ++i)
        pGains[i] = MeasuredGain(
            std::clamp(float(kRows) + 20.0f * std::log10(fScale * pLevels[i] + 1e-10f), 0.0f, float(kRows)));
    DrawLimited(pGains, pLevels, lCount);
}
}
