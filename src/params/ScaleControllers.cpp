/*
 * Converts between whole fader positions and parameter values for scales of several shapes.
 * Constructors work out steps and factors once, and the const mapping methods only read them.
 * MapFaderPosToValue answers false for a position outside the scale, while MapValueToFaderPos
 * always answers true and sends values beyond the range to a limit or the nearest fit. Shown
 * values are often rounded, so the way back usually starts from an inverse formula and then
 * compares what nearby positions really show, through Shown or Nearest.
 */
#include "params/ScaleControllers.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static bool IsWhole(float f) { return f == std::floor(f + 0.5f); }
static bool Inside(long lPosition, long lMax) { return lPosition >= 0 && lPosition <= lMax; }

// For a position outside the scale: fFirst below it, fLast above it, and the answer is false
static bool Outside(long lPosition, float fFirst, float fLast, float& fValue)
{
    fValue = lPosition < 0 ? fFirst : fLast;
    return false;
}

// Answers lPosition or one of two neighbours on either side: the one whose shown value is nearest, so that every saved
// value finds its way back
static long Nearest(const CCTRLController& ctrl, float fValue, long lPosition)
{
    lPosition = std::clamp(lPosition, 0L, ctrl.GetMaxPosition()); // for NaN it may be any
    long lBest = lPosition;
    float fBest = INFINITY;
    // The start comes first and only a smaller distance replaces it, so it wins every tie; between
    // two equal neighbours the lower one wins. If fValue is NaN, no distance compares as smaller
    // and the clamped start is the answer.
    for (long p : { lPosition, lPosition - 1, lPosition + 1, lPosition - 2, lPosition + 2 }) {
        float fShown;
        if (!Inside(p, ctrl.GetMaxPosition()) || !ctrl.MapFaderPosToValue(p, fShown))
            continue;
        const float fDistance = std::abs(fShown - fValue);
        if (fDistance < fBest || (fDistance == fBest && p == lPosition)) {
            lBest = p;
            fBest = fDistance;
        }
    }
    return lBest;
}

// The position, unless rounding shows another value there: then one nearby may show the one that was saved
static long Shown(const CCTRLController& ctrl, float fValue, long lPosition)
{
    // The comparison is exact on purpose: a value that this scale once showed comes out of the
    // same calculation again, bit for bit. Only other values pay for the search.
    float fShown;
    return ctrl.MapFaderPosToValue(lPosition, fShown) && fShown == fValue ? lPosition
                                                                          : Nearest(ctrl, fValue, lPosition);
}

// The step is the value of one position, negative when fMax is below fMin; the divisor of at least
// 1 covers a fader with a single position. When both ends and the step are whole, as for 0 to 100
// in 20 positions with step 5, m_bInteger selects integer arithmetic. 0 to 1 in 4 positions has
// step 0.25 and doesn't qualify.
CCTRLLinear::CCTRLLinear(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                         long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fMax(fMax), m_fStep((fMax - fMin) / float(std::max(lMaxPosition, 1L))),
      m_bInteger(lMaxPosition >= 1 && IsWhole(fMin) && IsWhole(fMax) && IsWhole(m_fStep))
{
    if (fMin == -fMax)
        SetFlag(kFlagSymmetric);
    // Needs three positions or more, so a plain switch between 0 and 1 isn't marked. pUnit is read
    // here and must not be null.
    if (lMaxPosition >= 2 && fMin == 0.0f && fMax == 1.0f && !*pUnit)
        SetFlag(kFlagNormalised);
    SetPresetValue(fMin);
}

bool CCTRLLinear::MapFaderPosToValue(long p, float& fValue) const
{
    const float fLow = std::min(m_fMin, m_fMax), fHigh = std::max(m_fMin, m_fMax);
    if (!Inside(p, GetMaxPosition()))
        return Outside(p, fLow, fHigh, fValue);
    // Whole steps need no RoundValue: from 20 in steps of 5, position 3 gives exactly 35. The
    // other branch divides by the last position in double, so that the quotient there is exactly
    // 1.
    if (m_bInteger)
        fValue = float(long(m_fMin) + long(m_fStep) * p);
    else
        fValue = RoundValue(
            float(double(m_fMin) + double(p) / double(std::max(GetMaxPosition(), 1L)) * double(m_fMax - m_fMin)));
    // Rounding can carry a value just past an end. The limits were sorted above because the scale
    // may fall.
    fValue = std::clamp(fValue, fLow, fHigh);
    return true;
}

// A falling scale needs no formula of its own, since difference and step are both negative. From
// 10 down to 0 in 10 positions, 7 gives (7 - 10) / -1 + 0.5 = 3.5 and so position 3. A step of 0,
// where both ends are equal, would divide by zero and answers position 0 instead.
bool CCTRLLinear::MapValueToFaderPos(float fValue, long& p) const
{
    const bool bRising = m_fMax > m_fMin;
    if (fValue < std::min(m_fMin, m_fMax))
        p = bRising ? 0 : GetMaxPosition();
    else if (fValue > std::max(m_fMin, m_fMax))
        p = bRising ? GetMaxPosition() : 0;
    else
        p = m_fStep != 0.0f ? Shown(*this, fValue, long((fValue - m_fMin) / m_fStep + 0.5f)) : 0;
    return true;
}

// Two straight pieces that meet at fBreak. lBreakPosition has to lie strictly between 0 and
// lMaxPosition, or one of the steps divides by zero, and the values must rise. With 0, 10 and 100
// and the break at 50 of 100, the steps are 0.2 and 1.8, so position 60 shows 10 + 1.8 * 10 = 28.
CCTRL2Linear::CCTRL2Linear(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fBreak,
                           float fMax, long lBreakPosition, long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign,
                           char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fMax(fMax), m_fBreak(fBreak), m_lBreakPosition(lBreakPosition),
      m_fLowerStep((fBreak - fMin) / float(lBreakPosition)),
      m_fUpperStep((fMax - fBreak) / float(lMaxPosition - lBreakPosition))
{
    SetPresetValue(fMin);
}

bool CCTRL2Linear::MapFaderPosToValue(long p, float& fValue) const
{
    if (!Inside(p, GetMaxPosition()))
        return Outside(p, m_fMin, m_fMax, fValue);
    const float v = p <= m_lBreakPosition ? m_fMin + m_fLowerStep * float(p)
                                          : m_fBreak + m_fUpperStep * float(p - m_lBreakPosition);
    fValue = std::clamp(RoundValue(v), m_fMin, m_fMax);
    return true;
}

bool CCTRL2Linear::MapValueToFaderPos(float fValue, long& p) const
{
    // Written as a negation so that NaN, which fails every comparison, ends at position 0 and
    // never reaches the conversions to long below. The same form is used in the other scales.
    if (!(fValue >= m_fMin))
        p = 0;
    else if (fValue <= m_fBreak)
        p = Shown(*this, fValue, long((fValue - m_fMin) / m_fLowerStep + 0.5f));
    else if (fValue <= m_fMax)
        p = Shown(*this, fValue, m_lBreakPosition + long((fValue - m_fBreak) / m_fUpperStep + 0.5f));
    else
        p = GetMaxPosition();
    return true;
}

// m_fK is the number of decades per position, so equal moves multiply the value by equal factors.
// fMin must not be 0 and fMax / fMin must be positive. 20 to 20000 in 300 positions gives 3 / 300
// = 0.01, and position 100 shows 20 * 10 = 200.
CCTRLLog::CCTRLLog(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                   long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fMax(fMax), m_fK(std::log10(fMax / fMin) / float(std::max(lMaxPosition, 1L)))
{
    SetPresetValue(fMin);
}

bool CCTRLLog::MapFaderPosToValue(long p, float& fValue) const
{
    if (!Inside(p, GetMaxPosition()))
        return Outside(p, m_fMin, m_fMax, fValue);
    // The ends are returned as given, because neither pow nor RoundValue is sure to hit them
    // exactly.
    fValue = p == 0                  ? m_fMin
             : p == GetMaxPosition() ? m_fMax
                                     : std::clamp(RoundValue(m_fMin * std::pow(10.0f, m_fK * float(p))),
                                                  std::min(m_fMin, m_fMax), std::max(m_fMin, m_fMax));
    return true;
}

bool CCTRLLog::MapValueToFaderPos(float fValue, long& p) const
{
    if (!(fValue >= m_fMin)) {
        p = 0;
    } else if (fValue > m_fMax) {
        p = GetMaxPosition();
    } else {
        // The neighbour whose shown value is nearer, the lower one when both are as near
        const long lFloor = long(std::floor(std::log10(fValue / m_fMin) / m_fK));
        float fFloor = 0.0f, fCeil = 0.0f;
        // A float error can leave the quotient just below a whole number, so that floor lands one
        // position too low; comparing both shown values corrects this. At the last position the
        // upper neighbour is outside, its mapping answers false and the lower one stays.
        const bool bFloor = MapFaderPosToValue(lFloor, fFloor), bCeil = MapFaderPosToValue(lFloor + 1, fCeil);
        p = bCeil && (!bFloor || std::abs(fCeil - fValue) < std::abs(fFloor - fValue)) ? lFloor + 1 : lFloor;
    }
    return true;
}

CCTRLPoly::CCTRLPoly(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                     long lExponent, long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat,
                     long lDigits, float fLinearShare)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fMax(fMax), m_lExponent(std::max(lExponent, 1L)), m_fLinearShare(fLinearShare)
{
    SetPresetValue(fMin);
}

bool CCTRLPoly::MapFaderPosToValue(long p, float& fValue) const
{
    if (!Inside(p, GetMaxPosition()))
        return Outside(p, m_fMin, m_fMax, fValue);
    // Blends a straight line with a power of x. The two weights add up to 1, so both ends are kept
    // whatever the share. From 0 to 100 with exponent 3 and share 0.2, the middle gives 0.2 * 0.5
    // + 0.8 * 0.125 = 0.2, hence 20 before rounding.
    const float x = float(p) / float(std::max(GetMaxPosition(), 1L)), fRange = m_fMax - m_fMin;
    float fPower = x;
    for (long i = 1; i < m_lExponent; ++i)
        fPower *= x;
    fValue = std::clamp(RoundValue(m_fMin + fRange * (m_fLinearShare * x + (1.0f - m_fLinearShare) * fPower)), m_fMin,
                        m_fMax);
    return true;
}

bool CCTRLPoly::MapValueToFaderPos(float fValue, long& p) const
{
    const long lMax = GetMaxPosition();
    if (!(fValue >= m_fMin)) {
        p = 0;
    } else if (fValue > m_fMax) {
        p = lMax;
    } else {
        // Halves the interval on the shown values, so no inverse of the blend is needed and
        // rounding is already included. Values at lLow stay below fValue, except perhaps at
        // position 0, and those at lHigh are never below it. This holds only while the scale never
        // falls.
        long lLow = 0, lHigh = lMax; // the scale rises
        while (lHigh - lLow > 1) {
            const long lMiddle = (lLow + lHigh) / 2;
            float fMiddle;
            MapFaderPosToValue(lMiddle, fMiddle);
            (fMiddle < fValue ? lLow : lHigh) = lMiddle;
        }
        float fLow, fHigh;
        MapFaderPosToValue(lLow, fLow);
        MapFaderPosToValue(lHigh, fHigh);
        // Takes the nearer of the two that are left; a tie goes to the upper one, unlike in
        // CCTRLLog.
        p = fHigh - fValue > fValue - fLow ? lLow : lHigh;
    }
    return true;
}

// fMin and fMax are magnitudes that both halves share, with 0 alone at the centre. An even
// lMaxPosition gives equal halves: with 10, positions 0 to 4 are negative, 5 is 0 and 6 to 10 are
// positive. A reversed half has its largest magnitude next to the centre and its smallest at the
// outer end.
CCTRLPoly2::CCTRLPoly2(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                       float fExponent, long lMaxPosition, bool bReversePositive, bool bReverseNegative,
                       CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fMax(fMax), m_fExponent(fExponent), m_lCentre((lMaxPosition + 1) / 2), m_bReversePositive(bReversePositive),
      m_bReverseNegative(bReverseNegative)
{
    if (bReversePositive || bReverseNegative)
        m_pSpecialText = "Off";
}

bool CCTRLPoly2::MapFaderPosToValue(long p, float& fValue) const
{
    const long lMax = GetMaxPosition();
    if (!Inside(p, lMax)) {
        fValue = (p < 0 ? m_bReverseNegative : m_bReversePositive) ? m_fMin : m_fMax;
        return false;
    }
    // The centre belongs to neither half. In an upper half that isn't reversed it would count as
    // -1 steps, and pow of a negative base with a fractional exponent is NaN.
    if (p == m_lCentre) {
        fValue = 0.0f;
        return true;
    }
    // Steps away from the smallest value of this half, out of the steps that the half has
    const long lSteps = p < m_lCentre ? (m_bReverseNegative ? p : m_lCentre - 1 - p)
                                      : (m_bReversePositive ? lMax - p : p - m_lCentre - 1);
    // Each half has lMax / 2 positions and so lMax / 2 - 1 steps. With lMax 10, position 8 is 2
    // steps out and x = 4 / 8 = 0.5; exponent 2 over 0 to 100 makes that 25, and position 2 shows
    // -25. With lMax 2 a half is a single position, and x = 0 avoids dividing by zero.
    const float x = lMax > 2 ? 2.0f * float(lSteps) / float(lMax - 2) : 0.0f;
    const float v = std::clamp(RoundValue(m_fMin + (m_fMax - m_fMin) * std::pow(x, m_fExponent)), m_fMin, m_fMax);
    fValue = p < m_lCentre ? -v : v;
    return true;
}

bool CCTRLPoly2::MapValueToFaderPos(float fValue, long& p) const
{
    const long lMax = GetMaxPosition();
    const float fMagnitude = std::abs(fValue);
    // The test for 0 matters when fMin is 0: zero would then pass the first test and land beside
    // the centre. Magnitudes below fMin and NaN go to the centre, too.
    if (!(fMagnitude >= m_fMin) || fValue == 0.0f) {
        p = m_lCentre;
    } else if (fMagnitude > m_fMax) {
        p = fValue < 0.0f ? 0 : lMax;
    } else {
        // Undoes the power with its root. For 25 in the example of 0 to 100, exponent 2 and lMax
        // 10, this is 0.5 * 8 * 0.5 + 0.5 = 2.5, so 2 steps, which leads back to position 8 or,
        // for -25, to 2.
        const long lSteps = long(
            0.5f * float(lMax - 2) * std::pow((fMagnitude - m_fMin) / (m_fMax - m_fMin), 1.0f / m_fExponent) + 0.5f);
        if (fValue < 0.0f)
            p = m_bReverseNegative ? lSteps : m_lCentre - 1 - lSteps;
        else
            p = m_bReversePositive ? lMax - lSteps : m_lCentre + 1 + lSteps;
        p = Nearest(*this, fValue, p);
    }
    return true;
}

// The fader is linear in the square root of the value, and m_fK is the number of positions per
// unit of that root. fMin must not be negative and fMax must be greater. 0 to 100 in 50 positions
// gives 50 / 10 = 5, so position 25 shows (25 / 5) squared = 25.
CCTRLSquare::CCTRLSquare(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                         long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits), m_fMin(fMin),
      m_fRootMin(std::sqrt(fMin)), m_fMax(fMax), m_fK(float(lMaxPosition) / (std::sqrt(fMax) - std::sqrt(fMin)))
{
    SetPresetValue(fMin);
}

bool CCTRLSquare::MapFaderPosToValue(long p, float& fValue) const
{
    // Both ends skip the formula and show their limits exactly. Outside serves only to pick the
    // value here: position 0 is passed as -1 to get fMin, its answer is dropped, and Inside
    // decides whether the position was valid.
    if (p <= 0 || p >= GetMaxPosition()) {
        Outside(p < 1 ? -1 : p, m_fMin, m_fMax, fValue);
        return Inside(p, GetMaxPosition());
    }
    const float s = float(p) / m_fK + m_fRootMin;
    fValue = std::clamp(RoundValue(s * s), m_fMin, m_fMax);
    return true;
}

bool CCTRLSquare::MapValueToFaderPos(float fValue, long& p) const
{
    if (!(fValue >= m_fMin))
        p = 0;
    else if (fValue > m_fMax)
        p = GetMaxPosition();
    else
        p = Nearest(*this, fValue, long((std::sqrt(fValue) - m_fRootMin) * m_fK + 0.5f));
    return true;
}

// Each rate is one divided by its step. The length of the fader in the constructor below repeats
// the rates as plain numbers, so all three have to change together.
static constexpr float kVolumeSteps[5] = { 2.0f, 1.0f, 0.5f, 0.2f, 0.1f };  // dB a position
static constexpr float kVolumeRates[5] = { 0.5f, 1.0f, 2.0f, 5.0f, 10.0f }; // positions a dB

// s0 is the value of the mute position, and s1 to s6 bound five segments whose steps become finer
// towards the top. With -100, -60, -40, -20, -10, 0 and 6, the segments take 10, 20, 20, 50 and 60
// positions, and one more for mute makes 161 the last.
CCTRLVolume::CCTRLVolume(char const* pName, char const* pShortName, float s0, float s1, float s2, float s3, float s4,
                         float s5, float s6, CCTRLDelegate* pDelegate, char const* pFormat)
    : CCTRLController(pName, pShortName, "dB",
                      long((s3 - s2) + 0.5f * (s2 - s1) + 2.0f * (s4 - s3) + 5.0f * (s5 - s4) + 10.0f * (s6 - s5)) + 1,
                      pDelegate, s6 > 0.0f,
                      pFormat                                  ? pFormat
                      : s4 == 0.0f && s5 == 0.0f && s6 == 0.0f ? "%2.0f"
                                                               : "%2.1f",
                      0),
      m_aStarts{ s0, s1, s2, s3, s4, s5, s6 }
{
    // Position 0 is mute, so the first segment starts at 1. Each entry is the position where a
    // segment starts, which in the example gives 1, 11, 31, 51, 101 and 161.
    m_aPositions[0] = 1;
    for (int i = 0; i < 5; ++i)
        m_aPositions[i + 1] = m_aPositions[i] + long((m_aStarts[i + 2] - m_aStarts[i + 1]) * kVolumeRates[i]);
    SetPresetValue(0.0f);
    m_pSpecialText = "Mute";
    m_fSpecialValue = s0;
    SetFlag(kFlagVolume);
}

bool CCTRLVolume::MapFaderPosToValue(long p, float& fValue) const
{
    if (p < 1 || p >= GetMaxPosition()) {
        fValue = p < 1 ? m_aStarts[0] : m_aStarts[6];
        return Inside(p, GetMaxPosition());
    }
    for (int i = 0; i < 5; ++i)
        if (p < m_aPositions[i + 1]) {
            // In the example position 41 lies in the segment that starts at 31 with -20 dB, and
            // shows -20 + 0.5 * 10 = -15.
            fValue = m_aStarts[i + 1] + kVolumeSteps[i] * float(p - m_aPositions[i]);
            return true;
        }
    fValue = m_aStarts[6]; // the last segment may not be a whole number of steps
    return true;
}

bool CCTRLVolume::MapValueToFaderPos(float fValue, long& p) const
{
    if (!(fValue > m_aStarts[0])) {
        p = 0;
    } else if (fValue >= m_aStarts[6]) {
        p = GetMaxPosition();
    } else {
        int i = 0;
        // Finds the segment that holds the value. A boundary belongs to the segment above it,
        // which also passes over empty segments, and the limit of 4 keeps the index within the
        // five rates.
        while (i < 4 && fValue >= m_aStarts[i + 2])
            ++i;
        // Between s0 and s1 the difference is negative, and max turns it into position 1; Nearest
        // then weighs that against mute. With -100 and -60, a value of -90 becomes mute and -70
        // becomes position 1.
        p = Nearest(*this, fValue,
                    m_aPositions[i] + long(std::max(fValue - m_aStarts[i + 1], 0.0f) * kVolumeRates[i] + 0.5f));
    }
    return true;
}

// The way back uses the same points with positions and values exchanged, so a value leads back to
// one position only if no two points share it. The last point's position is the end of the fader.
// At least one point is needed, as pValues[0] is read.
CCTRLInterpol::CCTRLInterpol(char const* pName, char const* pShortName, char const* pUnit, int iPoints,
                             float* pPositions, float* pValues, CCTRLDelegate* pDelegate, bool bPlusSign,
                             char const* pFormat, long lDigits)
    : CCTRLController(pName, pShortName, pUnit, iPoints > 0 && pPositions ? long(pPositions[iPoints - 1]) : 0,
                      pDelegate, bPlusSign, pFormat, lDigits),
      m_Forward(pPositions, pValues, iPoints), m_Inverse(pValues, pPositions, iPoints)
{
    SetPresetValue(pValues[0]);
}

// Unlike the other scales here, this one leaves fValue untouched for a position outside, so
// callers must check the answer.
bool CCTRLInterpol::MapFaderPosToValue(long p, float& fValue) const
{
    if (!Inside(p, GetMaxPosition()))
        return false;
    fValue = m_Forward.GetValue(float(p));
    return true;
}

bool CCTRLInterpol::MapValueToFaderPos(float fValue, long& p) const
{
    p = long(m_Inverse.GetValue(fValue) + 0.5f);
    return true;
}

// A constant with position 0 as its only one. It is hidden and not saved, and its value is fixed
// at construction.
CCTRLFix::CCTRLFix(float fValue, CCTRLDelegate* pDelegate)
    : CCTRLController("Fix", "Fix", "--", 0, pDelegate, false, "%f", 0), m_fValue(fValue)
{
    SetPresetValue(fValue);
    // All arguments, because the short form would call the override of this class, which moves nothing
    CCTRLController::SetFaderPosition(0, kSnap | kFilter, nullptr, -1, kSourceLibrary, false);
    CCTRLController::SetFlag(kFlagNotSaved | kFlagTakenOver | kFlagHidden | kFlagFixed);
    m_uRestrictionMask = kPlayersSetup;
}

// The position never changes. Requests from the host and those made while loading are still
// reported to the delegate, which must not be null; other modes are ignored.
void CCTRLFix::SetFaderPosition(long, long lMode, CDEPDependency*, long, EventSource eSource, bool)
{
    if (lMode == kModeHost || lMode == kModeHostText || IsLoading(lMode))
        m_pDelegate->ControlChange(GetIndex(), eSource);
}
}
