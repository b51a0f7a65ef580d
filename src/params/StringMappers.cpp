/*
 * Turns controller values into text, and typed text back into fader positions or values. The
 * mappers go through their controller: a position becomes a value, the value is put on the shown
 * scale and printed, and reading takes these steps backwards. The formatters know no positions and
 * convert between value and text; the range mapper reads through the controller's formatter if
 * there is one. The prefix formatter also keeps the unit of the value it printed last, so the text
 * has to be made before the unit is asked for.
 */
#include "params/StringMappers.h"
#include "params/NumberText.h"
#include "platform/Collections.h"
#include "platform/Preferences.h"
#include <strings.h>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <stdexcept>

inline namespace vxdsp {

namespace {
// Metric prefixes by the number of digits before the point. m_dFactor is a double, so that a thousandth of 3000 becomes
// exactly 3 in float.
struct TPrefix
{
    // Both ends of the range belong to it. Numbers below 1 have 0 or fewer digits: 0.5 has 0 and
    // 0.05 has -1.
    int m_iFrom, m_iTo, m_iShift;
    double m_dFactor;
    char const* m_pText;
};
} // namespace
static constexpr TPrefix kPrefixes[] = {
    { 7, 9, -6, 1e-6, "M" }, { 4, 6, -3, 1e-3, "k" }, { -2, 0, 3, 1e3, "m" }, { -5, -3, 6, 1e6, "\u00B5" }
};

// 0 has no logarithm and counts as one digit.
static int IntegerDigits(float f) { return f == 0.0f ? 1 : int(std::floor(std::log10(std::abs(f)))) + 1; }

// Scales the value to its prefix
static char const* TakePrefix(float& fValue, int& iDigits)
{
    for (const TPrefix& prefix : kPrefixes)
        if (fValue != 0.0f && iDigits >= prefix.m_iFrom && iDigits <= prefix.m_iTo) {
            // Count and value shift together: 1500 with 4 digits becomes 1.5 with 1.
            iDigits += prefix.m_iShift;
            fValue = float(double(fValue) * prefix.m_dFactor);
            return prefix.m_pText;
        }
    return "";
}

// Reads a number, a prefix and perhaps the unit. bShown: there is text behind the number.
static bool ReadPrefixed(char const* pText, char const* pUnit, float& fValue, bool& bShown)
{
    char const* pRest;
    if (!ParseNumber(pText, fValue, &pRest))
        return false;
    while (*pRest == ' ')
        ++pRest;
    bShown = *pRest != 0;
    if (*pUnit && std::strncmp(pRest, pUnit, std::strlen(pUnit)) == 0)
        return true; // in "ms" the m is part of the unit, not a prefix
    // The prefixes begin with different characters, so at most one applies. Dividing undoes
    // TakePrefix: "1.5 k" is 1.5 / 0.001 = 1500.
    for (const TPrefix& prefix : kPrefixes)
        if (std::strncmp(pRest, prefix.m_pText, std::strlen(prefix.m_pText)) == 0)
            fValue = float(double(fValue) / prefix.m_dFactor);
    return true;
}

CCTRLMapperRangeDisplay::CCTRLMapperRangeDisplay(CCTRLController* pController)
    : CCTRLMapperRangeDisplay(pController, 0.0f, 0.0f)
{
    // The other constructor has read both ends by now.
    m_fShownMin = m_fFirst;
    m_fShownMax = m_fLast;
}

CCTRLMapperRangeDisplay::CCTRLMapperRangeDisplay(CCTRLController* pController, float fMin, float fMax,
                                                 char const* pFormat)
    : CCTRLFaderposStringMapperImpl(pController), m_fShownMin(fMin), m_fShownMax(fMax), m_pFormat(pFormat)
{
    pController->MapFaderPosToValue(pController->GetMaxPosition(), m_fLast);
    pController->MapFaderPosToValue(0, m_fFirst);
}

bool CCTRLMapperRangeDisplay::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    float v;
    if (p < 0 || p > m_pController->GetMaxPosition()) {
        CopyText(pBuffer, uSize, "");
        return false;
    }
    const bool bMapped = m_pController->MapFaderPosToValue(p, v);
    // The share of the value, not of the position, so the controller's own curve is kept. With 0
    // to 1 shown as 0 to 100, 0.25 prints as 25. Equal ends would mean a division by 0.
    const float t = m_fLast != m_fFirst ? (v - m_fFirst) / (m_fLast - m_fFirst) : 0.0f;
    m_pController->MakeValueString(pBuffer, uSize, m_fShownMax * t + m_fShownMin * (1.0f - t), m_pFormat);
    return bMapped;
}

bool CCTRLMapperRangeDisplay::MapStringToFaderPos(char const* pText, long& p)
{
    p = 0;
    float fShown;
    // The special value is a controller value already and skips the conversion.
    if (m_pController->IsSpecialText(pText))
        return m_pController->MapValueToFaderPos(m_pController->m_fSpecialValue, p);
    // It may show prefixes, so it has to read the text
    CCTRLValueStringFormatter* const pFormatter = m_pController->m_pFormatter.get();
    if (!(pFormatter ? pFormatter->ReadValue(pText, fShown) : ParseNumber(pText, fShown)) || m_fShownMax == m_fShownMin)
        return false;
    const float t = (fShown - m_fShownMin) / (m_fShownMax - m_fShownMin);
    return m_pController->MapValueToFaderPos(m_fLast * t + m_fFirst * (1.0f - t), p);
}

// For a symmetric controller fMin is ignored and -fMax takes its place. The unit is set on the
// controller itself.
CCTRLMapperDisplayPercentage::CCTRLMapperDisplayPercentage(CCTRLController* pController, float fMin, float fMax)
    : CCTRLMapperRangeDisplay(pController, pController->CheckFlag(CCTRLController::kFlagSymmetric) ? -fMax : fMin, fMax)
{
    pController->SetUnit("%");
}

CCTRLMapperLogRangeDisplay::CCTRLMapperLogRangeDisplay(CCTRLController* pController)
    : CCTRLFaderposStringMapperImpl(pController)
{
    // Only the last value is kept: the formulas take 0 as the controller value that shows
    // m_fShownMin.
    pController->MapFaderPosToValue(pController->GetMaxPosition(), m_fLast);
}

bool CCTRLMapperLogRangeDisplay::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    float v;
    if (!pBuffer || p < 0 || p > m_pController->GetMaxPosition()) {
        CopyText(pBuffer, uSize, "");
        return false;
    }
    const bool bMapped = m_pController->MapFaderPosToValue(p, v);
    // Equal value steps give equal frequency ratios: for 20 to 20000 Hz, half of m_fLast gives 20
    // * 1000^0.5 = 632.5.
    const float f = m_fShownMin * std::pow(10.0f, std::log10(m_fShownMax / m_fShownMin) * v / m_fLast);
    PrintNumber(pBuffer, uSize,
                f >= 10000.0f  ? "%5.0f Hz"
                : f >= 1000.0f ? "%4.0f Hz"
                : f >= 100.0f  ? "%3.1f Hz"
                               : "%2.1f Hz",
                double(f));
    return bMapped;
}

bool CCTRLMapperLogRangeDisplay::MapStringToFaderPos(char const* pText, long& p)
{
    p = 0;
    float fShown;
    if (m_pController->IsSpecialText(pText))
        return m_pController->MapValueToFaderPos(m_pController->m_fSpecialValue, p);
    if (!ParseNumber(pText, fShown) || !(fShown > 0.0f))
        return false;
    return m_pController->MapValueToFaderPos(
        m_fLast * std::log10(fShown / m_fShownMin) / std::log10(m_fShownMax / m_fShownMin), p);
}

bool CCTRLMapperFloatDisplay::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    constexpr int kDigits = 4;
    float v = 0.0f;
    const bool bMapped = m_pController->MapFaderPosToValue(p, v);
    int iDigits = IntegerDigits(v);
    char const* const pPrefix = iDigits ? TakePrefix(v, iDigits) : ""; // values from 0.1 to below 1 have no prefix
    // iWidth counts the digits before the point, and decimals fill up to three: 1500 is "1.50 k",
    // 15000 is "15.0 k". 0 gets no decimals.
    const int iWidth = std::min(kDigits - 1, std::max(iDigits, 0));
    PrintNumber(pBuffer, uSize, "%*.*f %s", iWidth, v == 0.0f ? 0 : std::max(kDigits - 1 - iWidth, 0), double(v),
                pPrefix);
    return bMapped;
}

bool CCTRLMapperFloatDisplay::MapStringToFaderPos(char const* pText, long& p)
{
    float fValue;
    bool bShown;
    return ReadPrefixed(pText, "", fValue, bShown) && m_pController->MapValueToFaderPos(fValue, p);
}

// The second curve has the same points with the axes swapped, for reading. pFormat is kept as a
// pointer, so the string must outlive the mapper.
CCTRLMapperInterpolator::CCTRLMapperInterpolator(CCTRLController* pController, float const* pValues,
                                                 float const* pShown, int iPoints, char const* pFormat)
    : CCTRLFaderposStringMapperImpl(pController), m_Forward(pValues, pShown, iPoints),
      m_Inverse(pShown, pValues, iPoints), m_pFormat(pFormat)
{}

bool CCTRLMapperInterpolator::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    float v;
    if (!m_pController->MapFaderPosToValue(p, v)) {
        CopyText(pBuffer, uSize, "n/a");
        return false;
    }
    PrintNumber(pBuffer, uSize, m_pFormat, double(m_Forward.GetValue(v)));
    return true;
}

bool CCTRLMapperInterpolator::MapStringToFaderPos(char const* pText, long& p)
{
    float fShown;
    if (!ParseNumber(pText, fShown))
        return false;
    m_pController->MapValueToFaderPos(m_Inverse.GetValue(fShown), p);
    return true;
}

// pUnit is kept as a pointer and must outlive the formatter; m_aUnit starts without a prefix.
CCTRLPrefixNumberFormatter::CCTRLPrefixNumberFormatter(char const* pUnit, float fScale, int iDigits)
    : m_pUnit(pUnit), m_fScale(fScale), m_iDigits(iDigits)
{
    std::snprintf(m_aUnit, sizeof m_aUnit, "%s", pUnit);
}

bool CCTRLPrefixNumberFormatter::UnitString(char* pBuffer, unsigned long uSize)
{
    return CopyText(pBuffer, uSize, m_aUnit);
}

void CCTRLPrefixNumberFormatter::MakeValueString(char* pBuffer, unsigned long uSize, float fValue)
{
    float x = m_fScale * fValue;
    int iDigits = IntegerDigits(x);
    char const* const pPrefix = TakePrefix(x, iDigits);
    const int iRest = m_iDigits - iDigits;
    // Fills up to m_iDigits digits, but a whole number with room left gets one decimal. With three
    // digits 1500 is "1.50", 2000 is "2.0" and 150 is "150".
    const int iDecimals = std::clamp(iRest >= 1 && x == std::floor(x) ? 1 : iRest, 0, m_iDigits);
    PrintNumber(pBuffer, uSize, "%*.*f", std::max(std::min(iDigits, m_iDigits), 0), iDecimals, double(x));
    // From here on UnitString gives this value's unit, until the next value is printed.
    std::snprintf(m_aUnit, sizeof m_aUnit, "%s%s", pPrefix, m_pUnit);
}

bool CCTRLPrefixNumberFormatter::ReadValue(char const* pText, float& fValue)
{
    bool bShown;
    if (!ReadPrefixed(pText, m_pUnit, fValue, bShown))
        return false;
    // With text behind it, the number is in the shown form: for a scale of 0.001 and the unit "s",
    // "20 ms" is read as 0.02 and gives 20.
    if (bShown)
        fValue /= m_fScale; // a bare number is the value itself
    return true;
}

CCTRLNoteNumberFormatter::CCTRLNoteNumberFormatter(bool bSharpSign)
{
    static constexpr char kLetters[12] = { 'C', 'C', 'D', 'D', 'E', 'F', 'F', 'G', 'G', 'A', 'A', 'B' };
    static constexpr bool kSharp[12] = {
        false, true, false, true, false, false, true, false, true, false, true, false
    };
    bool bExists;
    // bExists gets its value from the call, so the call must come first. Note 60 has 60 / 12 = 5,
    // which becomes octave 4 or 3. The names are built once, so a later change of the setting does
    // not reach this object.
    const int iOffset = PrefsGetBool("MiddleC", bExists) && bExists ? -1 : -2;
    for (int n = 0; n < 128; ++n)
        m_aNames[n] = kLetters[n % 12] +
                      std::string(!kSharp[n % 12] ? ""
                                  : bSharpSign    ? "\u266F"
                                                  : "#") +
                      std::to_string(n / 12 + iOffset);
}

bool CCTRLNoteNumberFormatter::UnitString(char* pBuffer, unsigned long uSize) { return CopyText(pBuffer, uSize, ""); }

void CCTRLNoteNumberFormatter::MakeValueString(char* pBuffer, unsigned long uSize, float fValue)
{
    // Clamping first keeps large numbers within the range of int, and -1 and 128 still count as no
    // note. Fractions are cut: 60.9 is 60.
    const int n = int(std::clamp(fValue, -1.0f, 128.0f));
    if (n < 0 || n > 127)
        throw std::out_of_range("CCTRLNoteNumberFormatter: no note");
    utf8_strlcpy(pBuffer, (m_aNames[n] + " (" + std::to_string(n) + ")").c_str(), uSize);
}

bool CCTRLNoteNumberFormatter::ReadValue(char const* pText, float& fValue)
{
    if (ParseNumber(pText, fValue))
        return true;
    if (!pText)
        return false;
    for (int n = 0; n < 128; ++n) {
        const size_t uLength = m_aNames[n].size();
        // The name has to end there: where 60 is C3, "c3" and "C3 (60)" match but "C33" does not.
        if (strncasecmp(pText, m_aNames[n].c_str(), uLength) == 0 && (!pText[uLength] || pText[uLength] == ' ')) {
            fValue = float(n);
            return true;
        }
    }
    return false;
}

bool CCTRLDecibelNumberFormatter::UnitString(char* pBuffer, unsigned long uSize)
{
    return CopyText(pBuffer, uSize, "dB");
}
// The reference itself is 0 dB and a tenth of it -20 dB; 0 gives minus infinity.
float CCTRLDecibelNumberFormatter::Value(float fValue) const { return 20.0f * std::log10(fValue / m_fReference); }
void CCTRLDecibelNumberFormatter::MakeValueString(char* pBuffer, unsigned long uSize, float fValue)
{
    PrintNumber(pBuffer, uSize, "%.2f", double(Value(fValue)));
}
bool CCTRLDecibelNumberFormatter::ReadValue(char const* pText, float& fValue)
{
    if (pText && strncasecmp(pText, "-inf", 4) == 0) { // how silence is shown
        fValue = 0.0f;
        return true;
    }
    if (!ParseNumber(pText, fValue))
        return false;
    // The inverse of Value: -20 with a reference of 2 gives 0.2.
    fValue = m_fReference * std::pow(10.0f, fValue / 20.0f);
    return true;
}
}
