/*
 * Turns fader positions, typed texts and values into one another for a plug-in parameter and
 * carries each change through its rules to the owner. Values and texts are first mapped to a
 * position, and SetFaderPosition then snaps it, lets filter rules alter or refuse it, stores it,
 * tells the delegate and finally the update rules. GetValue derives the value from the stored
 * position and caches it. In the other direction, MapFaderPosToString maps a position to a value
 * and formats it. Rules are held as plain pointers in four lists, so they must be removed before
 * they are destroyed.
 */
#include "params/CTRLController.h"
#include "params/DEPDependency.h"
#include "params/NumberText.h"
#include "platform/Collections.h"
#include "platform/PlainLocale.h"
#include "platform/Random.h"
#include <strings.h>
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string_view>

inline namespace vxdsp {

// Shortens in steps. With uSize 16, prefix "Oscillator" and name "Volume" come to 16 characters
// and don't fit, so a short prefix "Osc" is tried and gives "Osc Volume". The short name is used
// only if that is still too long or there is no short prefix.
void CNamedObj::GetName(char* pBuffer, unsigned long uSize) const
{
    if (!pBuffer || !uSize)
        return;
    const auto Length = [](char const* p) { return p ? std::strlen(p) : 0; };
    const auto Fits = [&](char const* a, char const* b) { return Length(a) + Length(b) < uSize; };
    char const *const pPrefix = m_pNamePrefix, *const pShortPrefix = m_pShortNamePrefix;
    char const *pFirst = nullptr, *pSecond = m_pName;
    if (!pPrefix) {
        if (m_pShortName && Length(m_pName) >= uSize)
            pSecond = m_pShortName;
    } else if (Fits(pPrefix, m_pName)) {
        pFirst = pPrefix;
    } else {
        pFirst = pShortPrefix ? pShortPrefix : pPrefix;
        if (m_pShortName && !(pShortPrefix && Fits(pFirst, m_pName)))
            pSecond = m_pShortName;
    }
    // An empty prefix counts as none, otherwise the name would begin with a space.
    if (pFirst && *pFirst)
        utf8_strlcpy(pBuffer, (std::string(pFirst) + " " + (pSecond ? pSecond : "")).c_str(), uSize);
    else
        utf8_strlcpy(pBuffer, pSecond, uSize);
}

bool CCTRLValueStringFormatter::ReadValue(char const* pText, float& fValue) { return ParseNumber(pText, fValue); }

CCTRLController::CCTRLController(char const* pName, char const* pShortName, char const* pUnit, long lMaxPosition,
                                 CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits)
    : CNamedObj(pName, pShortName), m_pDelegate(pDelegate), m_lMaxPosition(lMaxPosition), m_pUnit(pUnit),
      m_lRoundDigits(std::abs(lDigits)), m_lRoundCap(lDigits < 0 ? -lDigits : 0), m_bPlusSign(bPlusSign)
{
    if (!pDelegate)
        throw std::invalid_argument("CCTRLController: m_pShell required");
    if (!pUnit)
        throw std::invalid_argument("CCTRLController: m_pUName required");
    if (!pFormat)
        throw std::invalid_argument("CCTRLController: format string required");
    // The 'r' must go before the next tests, which look for '#' and "%f" at the start of the
    // format.
    if (*pFormat == 'r') {
        m_b125 = true;
        ++pFormat;
    }
    m_sFormat = pFormat;
    if (m_sFormat.size() >= 4 && m_sFormat[0] == '#') {
        m_iSignificant = m_sFormat[1] - '0';
        m_iMaxDecimals = m_sFormat[3] - '0';
    }
    m_bAutoDecimals = m_sFormat == "%f";
    // With a maximum of 0 there is only position 0, so the controller acts as a trigger. The
    // changed flags become their initial 0x30 plus the two flags set here, 0x80 and 0x400.
    if (lMaxPosition == 0) {
        m_iFlags = kFlagTakenOver | kFlagMomentary;
        m_iChangedFlags = 0x4B0;
        pDelegate->SetValuesTouched(true);
    }
}

CCTRLController::CCTRLController(char const* pName, CCTRLDelegate* pDelegate)
    : CNamedObj(pName), m_pDelegate(pDelegate), m_lMaxPosition(0), m_pUnit(""), m_lRoundDigits(0), m_lRoundCap(0),
      m_bPlusSign(false)
{
    if (!pDelegate)
        throw std::invalid_argument("CCTRLController: m_pShell required");
    m_iFlags = kFlagNotSaved | kFlagTakenOver | kFlagMomentary | kFlagFixed | kFlagPlaceholder;
}

CCTRLController::~CCTRLController() = default;

// The upper half of the cache word is the position, the lower half the bits of the float. One
// atomic word means that a reader can't combine the position of one change with the value of
// another.
float CCTRLController::GetValue() const
{
    uint64_t uCache = m_uCache.load(std::memory_order_acquire);
    const long lPosition = std::max(m_lPosition.Get(), 0L);
    if (uint32_t(uCache >> 32) == uint32_t(lPosition))
        return std::bit_cast<float>(uint32_t(uCache));
    float fValue = 0.0f;
    MapFaderPosToValue(lPosition, fValue);
    // Stores only if the word is still the one loaded above. If InvalidateValue ran during the
    // mapping, the exchange fails and the value is returned but not kept.
    m_uCache.compare_exchange_strong(uCache, uint64_t(uint32_t(lPosition)) << 32 | std::bit_cast<uint32_t>(fValue),
                                     std::memory_order_relaxed);
    return fValue;
}

void CCTRLController::InvalidateValue()
{
    // The count makes each invalidation a different word. With a constant one, a reader that began
    // before a second invalidation would find the word unchanged and store its outdated value.
    m_uCache.store(kNoPosition | m_uInvalidations.fetch_add(1, std::memory_order_relaxed), std::memory_order_release);
}

void CCTRLController::Touch()
{
    m_bDirty = true;
    m_pDelegate->SetValuesTouched(true);
}

// Clearing the mark tells the delegate nothing; only setting it does.
void CCTRLController::SetDirty(bool bDirty)
{
    m_bDirty = bDirty;
    if (bDirty)
        m_pDelegate->SetValuesTouched(true);
}

void CCTRLController::ShowAgain()
{
    Touch();
    if (m_lIndex != -1)
        m_pDelegate->ParameterValueChanged(m_lIndex, nullptr, false);
}

// Steps run in a fixed order: clamp, snap, filter, store, report, put in effect, tell update
// rules. Rules called from here mustn't add or remove dependencies of this controller, because
// that would invalidate the iterators of the loops.
void CCTRLController::SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause,
                                       EventSource eSource, bool bFlag)
{
    const long lCurrent = m_lPosition, lIndex = m_lIndex;
    long p = std::clamp(lPosition, 0L, std::max(m_lMaxPosition, 0L));

    // From position 3, a request for a disabled 5 tries 6, 7 and so on up to the maximum, then 4,
    // 3 and down to 0. If nothing is enabled, the current position stays. Touch is called even
    // then, since the request wasn't met as asked.
    if (lMode & kSnap && !GetFaderPosEnabled(p)) {
        // The next enabled entry in the direction of the move, else the other way
        const long lStep = p > lCurrent ? 1 : -1;
        const auto Search = [&](long lDirection) {
            for (long i = p + lDirection; i >= 0 && i <= m_lMaxPosition; i += lDirection)
                if (GetFaderPosEnabled(i))
                    return i;
            return -1L;
        };
        long lFound = Search(lStep);
        if (lFound < 0)
            lFound = Search(-lStep);
        p = lFound >= 0 ? lFound : lCurrent;
        Touch();
    }

    if (lMode & kFilter) {
        const long lAsked = p;
        // Each filter gets the result of the one before, so the order in which rules were added
        // matters. A negative answer refuses the change, and editors are told to show the old
        // value again.
        for (CDEPDependency* pRule : m_avRules[0]) {
            if (pRule == pSender)
                continue;
            p = pRule->FilterRequest(lIndex, p, lMode);
            if (p < 0) {
                ShowAgain();
                return;
            }
        }
        // Filters led back to the current position. Without kAnnounce nothing below would run, and
        // an editor would go on showing the position that was asked for.
        if (p != lAsked && p == lCurrent)
            ShowAgain();
    }

    const bool bMoved = p != lCurrent;
    if (bMoved) {
        Touch();
        // The setting counts as edited only for these sources, and not for parameters that aren't
        // saved with it.
        if ((eSource == kSourceUser || eSource == kSourceAutomation || eSource == kSourceLibrary) &&
            !CheckFlag(kFlagNotSaved))
            m_pDelegate->SetSettingDirty(true);
        m_lPosition = p;
    } else if (!(lMode & kAnnounce)) {
        return;
    }
    // Needed although the cache knows its position: with kAnnounce the position may be the same
    // while its value has changed. It comes after the store and before the calls, so that callees
    // reading GetValue get the new value.
    InvalidateValue();
    m_pDelegate->ParameterValueChanged(lIndex, nullptr, pSender && !bFlag);

    const TAutoCallbackHint eHint =
        (eSource == kSourceAutomation || eSource == kSourceLibrary) && !CheckFlag(kFlagTakenOver)
            ? kHintChanged
            : kHintChangedSilently;
    // With kChange the delegate hears of each move of an indexed controller, but without kReport
    // only by the silent hint. PutInEffect also runs for an announced change that moved nothing. A
    // controller without an index can't be named to the delegate, so ControllerChanged stands in
    // for it.
    if (lMode & kChange) {
        if (lIndex != -1 && bMoved)
            m_pDelegate->AutomationCallback(lIndex, lMode & kReport ? eHint : kHintChangedSilently, lCause, eSource);
        if (lIndex != -1)
            PutInEffect(eSource, bMoved);
        else
            m_pDelegate->ControllerChanged();
    } else if (lMode & kReport && bMoved && lIndex != -1) {
        m_pDelegate->AutomationCallback(lIndex, eHint, lCause, eSource);
    }

    // Last, so that rules which move other controllers find this one already stored and in effect.
    // The sender is left out, or it would be answering its own change.
    if (lMode & kUpdate)
        for (CDEPDependency* pRule : m_avRules[1])
            if (pRule != pSender)
                pRule->UpdateRequest(lIndex, p, lMode, eSource);
}

// Another thread may move the fader meanwhile. The loop keeps the thread that finishes last from leaving an older value
// in effect.
void CCTRLController::PutInEffect(EventSource eSource, bool bMoved)
{
    m_pDelegate->RememberControlChange(m_lIndex);
    if (m_bSoftMute) // after remembering, because the remembered change waits for the mute, never the other way round
        m_pDelegate->SetMute();
    // Counts moves, not calls. If this thread reads 5 and another one moves the fader during
    // ControlChange, the count is 6 afterwards and ControlChange runs again. The delegate must
    // therefore cope with several calls for one move.
    uint32_t uMoves = m_uMoves.fetch_add(bMoved, std::memory_order_acq_rel) + bMoved, uBefore;
    do {
        uBefore = uMoves;
        m_pDelegate->ControlChange(m_lIndex, eSource);
        uMoves = m_uMoves.fetch_add(0, std::memory_order_acq_rel);
    } while (uMoves != uBefore);
}

bool CCTRLController::ValueLoadingBlockedByRestriction() const
{
    // A parameter with mask 0x17 shares no bit with a load of 0x8 and is blocked, but shares 0x4
    // with a load of 0x4 and is changed.
    return !(m_uRestrictionMask & m_pDelegate->GetRestrictionMask());
}

// A blocked value returns true, as if it had been set. False means that the value had no position,
// even when the preset was put in its place.
bool CCTRLController::SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource)
{
    if (ValueLoadingBlockedByRestriction())
        return true;
    long lPosition = 0;
    // NaN and infinity are stopped here, before a mapping converts them to an integer.
    if (std::isfinite(fValue) && MapValueToFaderPos(fValue, lPosition)) {
        SetFaderPosition(lPosition, lMode, pSender, lCause, eSource, false);
        return true;
    }
    if (lMode & kPresetFallback && MapValueToFaderPos(m_fPreset, lPosition))
        SetFaderPosition(lPosition, lMode, pSender, -1, kSourceLibrary, false);
    return false;
}

// With a string mapper, the mapper is asked directly and an override of MapStringToFaderPos isn't
// called.
bool CCTRLController::MapTypedText(char const* pText, long& lPosition)
{
    const CPlainLocale plain; // in Turkish, "LINEAR" isn't "Linear"
    const auto Map = [&](char const* p) {
        return m_pStringMapper ? m_pStringMapper->MapStringToFaderPos(p, lPosition) : MapStringToFaderPos(p, lPosition);
    };
    const std::string_view sText = pText ? pText : "";
    const size_t uFirst = sText.find_first_not_of(' ');
    // Null, empty or blank text, and text without outer spaces, has nothing to trim and goes on
    // unchanged.
    if (uFirst == std::string_view::npos || (uFirst == 0 && sText.back() != ' '))
        return Map(pText);
    // The untrimmed text gets a second try, because an entry's own text may have spaces around it.
    return Map(std::string(sText.substr(uFirst, sText.find_last_not_of(' ') + 1 - uFirst)).c_str()) || Map(pText);
}

// On failure editors show the current value again in place of the rejected text. On success Touch
// follows even if the position stayed, where SetFaderPosition may return without it.
bool CCTRLController::SetValueFromString(char const* pText, long lMode)
{
    long lPosition = 0;
    if (!MapTypedText(pText, lPosition)) {
        ShowAgain();
        return false;
    }
    SetFaderPosition(lPosition, lMode);
    Touch();
    return true;
}

bool CCTRLController::MapFaderPosToValue(long lPosition, float& fValue) const
{
    fValue = float(lPosition);
    return true;
}

bool CCTRLController::MapValueToFaderPos(float fValue, long& lPosition) const
{
    // Converting a float beyond the range of long is undefined, hence the limits, which fit a
    // 64-bit long. The fraction is dropped: 2.9 gives 2. Positions beyond the scale are left to
    // SetFaderPosition to clamp.
    lPosition = long(std::clamp(fValue, -9e18f, 9e18f));
    return true;
}

bool CCTRLController::ConvertStringToValue(char const* pText, float& fValue) { return ParseNumber(pText, fValue); }

bool CCTRLController::IsSpecialText(char const* pText) const
{
    // Compares only as many characters as were typed, so "of" matches "Off", and so does an empty
    // text.
    return m_pSpecialText && pText && strncasecmp(pText, m_pSpecialText, std::strlen(pText)) == 0;
}

// Tries the whole special text, then a number, and last the beginning of the special text, so that
// an abbreviation can't hide a number. With a formatter, only its ReadValue reads numbers, and the
// search for the shown text is left out.
bool CCTRLController::MapStringToFaderPos(char const* pText, long& lPosition)
{
    if (m_pStringMapper)
        return m_pStringMapper->MapStringToFaderPos(pText, lPosition);
    lPosition = 0;
    // Before reading a number, because the special text may begin with one: "10.0 s"
    if (m_pSpecialText && pText && strcasecmp(pText, m_pSpecialText) == 0)
        return MapValueToFaderPos(m_fSpecialValue, lPosition);
    float fValue;
    if (pText && m_pFormatter && m_pFormatter->ReadValue(pText, fValue))
        return MapValueToFaderPos(fValue, lPosition);
    if (pText && !m_pFormatter && ConvertStringToValue(pText, fValue))
        return MapValueToFaderPos(fValue, lPosition) && FindShown(fValue, lPosition);
    return IsSpecialText(pText) && MapValueToFaderPos(m_fSpecialValue, lPosition);
}

// Texts have fewer digits than values, so the position that shows this number may be beside the nearest one
bool CCTRLController::FindShown(float fNumber, long& lPosition)
{
    for (long p : { lPosition, lPosition + 1, lPosition - 1 }) {
        char aText[64];
        float fValue, fShown;
        if ((p == lPosition && MapFaderPosToValue(p, fValue) && fValue == fNumber) ||
            (MapFaderPosToString(aText, sizeof aText, p) && ConvertStringToValue(aText, fShown) && fShown == fNumber)) {
            lPosition = p;
            break;
        }
    }
    return true;
}

// A string mapper gets the position unchecked and must handle the range itself. Otherwise a
// position off the scale gives an empty text and false.
bool CCTRLController::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    if (m_pStringMapper)
        return m_pStringMapper->MapFaderPosToString(pBuffer, uSize, lPosition);
    if (lPosition < 0 || lPosition > m_lMaxPosition) {
        if (pBuffer && uSize)
            *pBuffer = 0;
        return false;
    }
    float fValue = 0.0f;
    const bool bMapped = MapFaderPosToValue(lPosition, fValue);
    if (m_pFormatter)
        m_pFormatter->MakeValueString(pBuffer, uSize, fValue);
    else
        MakeValueString(pBuffer, uSize, fValue);
    return bMapped;
}

// A float is exact to six digits; the rest is noise, as in 19.299999
static double WithoutNoise(float fValue)
{
    double dScale = 1e6;
    // Each digit before the point takes one decimal away: 19.299999 has two, so the scale is 1e4
    // and the result 19.3. The lower limit of the scale ends the loop for infinity.
    for (double d = 1.0; d <= std::abs(double(fValue)) && dScale > 1e-30; d *= 10.0)
        dScale /= 10.0;
    return std::round(double(fValue) * dScale) / dScale;
}

void CCTRLController::MakeValueString(char* pBuffer, unsigned long uSize, float fValue, char const* pFormat)
{
    if (!pBuffer || !uSize)
        return;
    const auto print = [=, this](char* pTo, unsigned long uRoom, float f) {
        if (m_pFormatter)
            return m_pFormatter->MakeValueString(pTo, uRoom, f);
        char aText[128];
        // For "#5.3", 19.25 has two integer digits and gets min(5 - 2, 3) = 3 decimals, 1234.5
        // gets one, and 123456 none. A format passed by the caller has no effect here. The limit
        // of 40 ends the loop for infinity.
        if (m_iSignificant) {
            int iIntegerDigits = 1;
            for (double d = 10.0; d <= std::abs(double(f)) && iIntegerDigits < 40; d *= 10.0)
                ++iIntegerDigits;
            PrintNumber(aText, sizeof aText, "%.*f",
                        std::max(std::min(m_iSignificant - iIntegerDigits, m_iMaxDecimals), 0), double(f));
        } else {
            PrintNumber(aText, sizeof aText, pFormat ? pFormat : m_sFormat.c_str(),
                        m_bAutoDecimals ? WithoutNoise(f) : double(f));
        }
        AdjustValueString(aText, pTo, uRoom);
    };
    m_bUnitSuppressed = m_pSpecialText && fValue == m_fSpecialValue;
    if (!m_bUnitSuppressed)
        print(pBuffer, uSize, fValue);
    if (m_pSpecialText && !m_bUnitSuppressed) {
        char aSpecial[128]; // other values that show the same number get the special text, too
        // With "%.1f" and "Off" at 0, the value 0.04 prints as "0.0", just as 0 does, and becomes
        // "Off". Both texts get the same room, so that a small buffer cuts them alike and they
        // still compare equal.
        print(aSpecial, std::min(sizeof aSpecial, uSize), m_fSpecialValue);
        m_bUnitSuppressed = std::strcmp(aSpecial, pBuffer) == 0;
    }
    if (m_bUnitSuppressed)
        utf8_strlcpy(pBuffer, m_pSpecialText, uSize);
}

// Finds the decimals that all values of the scale need, up to three, and whether any of them is negative. In long
// scales it only looks at runs of neighbours.
void CCTRLController::FindDecimals()
{
    constexpr long kRun = 100, kRuns = 20;
    // A maximum of 10000 gives 500 - 100 = 400 positions to skip: 0 to 99, 500 to 599 and so on
    // are examined, and then 10000 itself, because the jump stops at the maximum. Up to 2000
    // nothing is skipped.
    const long lSkip = std::max(m_lMaxPosition / kRuns - kRun, 0L);
    int iDecimals = 0;
    bool bNegative = false;
    for (long p = 0; p <= m_lMaxPosition; ++p) {
        if (p % (kRun + lSkip) == kRun)
            p = std::min(p + lSkip, m_lMaxPosition);
        float fValue = 0.0f;
        MapFaderPosToValue(p, fValue);
        bNegative = bNegative || fValue < 0.0f;
        // Three is the most, but the loop goes on, as a later value may still be negative.
        if (iDecimals == 3)
            continue;
        // 0.25 gives 250 thousandths: divisible by 10 but not by 100, so two decimals. The last
        // remainder turns a fraction that rounds up to 1000 thousandths into 0.
        const long lThousandths = std::lround(std::fmod(std::abs(WithoutNoise(fValue)), 1.0) * 1e6) / 1000 % 1000;
        iDecimals = std::max(iDecimals, lThousandths % 10 ? 3 : lThousandths % 100 ? 2 : lThousandths ? 1 : 0);
    }
    // A plus sign only helps to tell positive values from negative ones, and this scale has none.
    if (!bNegative)
        m_bPlusSign = false;
    m_iDecimals = iDecimals;
}

void CCTRLController::AdjustValueString(char const* pIn, char* pOut, unsigned long uSize)
{
    // Must come before the plus sign is decided, because FindDecimals may switch it off. The
    // search runs once, and its result is kept.
    if (m_bAutoDecimals && m_iDecimals < 0)
        FindDecimals();
    float fNumber = 0.0f;
    const bool bPlus = m_bPlusSign && ParseNumber(pIn, fNumber) && fNumber > 0.0f;
    if (bPlus)
        pIn += std::strspn(pIn, " "); // skips spaces that the format left for the sign, as in "+5"
    int iLength = int(std::strlen(pIn));
    // "%f" prints six decimals, and the surplus is cut, not rounded: with one decimal, "19.300000"
    // keeps four characters, "19.3". With none, the point goes too.
    if (m_bAutoDecimals)
        if (char const* pPoint = std::strchr(pIn, '.'))
            iLength = std::min(iLength, int(pPoint - pIn) + (m_iDecimals > 0 ? 1 + m_iDecimals : 0));
    // Comes after the cut, which can itself make a zero: "-0.040000" cut to "-0.0" becomes "0.0".
    if (*pIn == '-' && int(std::strspn(pIn + 1, "0.")) + 1 >= iLength) {
        ++pIn; // a value shown as zero has no sign
        --iLength;
    }
    std::snprintf(pOut, uSize, "%s%.*s", bPlus ? "+" : "", iLength, pIn);
}

char const* CCTRLController::GetUnitString() const { return m_pFormatter ? m_pFormatter->UnitString() : m_pUnit; }

// Without a formatter this uses up the mark left by the last value text, so it must be called
// right after the text it belongs to. A second call gives the unit again.
bool CCTRLController::GetUnitString(char* pBuffer, unsigned long uSize)
{
    if (!pBuffer || !uSize)
        return false;
    if (m_pFormatter)
        return m_pFormatter->UnitString(pBuffer, uSize);
    utf8_strlcpy(pBuffer, m_bUnitSuppressed.Exchange(false) ? "" : m_pUnit, uSize);
    return true;
}

// Scales the value until it has the wanted digits before the point, rounds, and scales back. With
// two digits 12345 becomes 12000. With -2 the scale stops at 100, so 123.45 is rounded and the
// result is 12300.
float CCTRLController::RoundValue(float fValue) const
{
    // Zero must leave here: multiplying it by 10 never reaches fLow, and the second loop wouldn't
    // end.
    if (fValue == 0.0f || m_lRoundDigits == 0 || !std::isfinite(fValue))
        return fValue;
    const float fLow = std::pow(10.0f, float(m_lRoundDigits - 1));
    const float fMostScale = m_lRoundCap ? std::pow(10.0f, float(m_lRoundCap)) : INFINITY;
    float v = fValue, fScale = 1.0f;
    while (std::abs(v) >= 10.0f * fLow && fScale < fMostScale) {
        v /= 10.0f;
        fScale *= 10.0f;
    }
    while (std::abs(v) < fLow && fScale < fMostScale) {
        v *= 10.0f;
        fScale /= 10.0f;
    }
    if (m_b125) {
        // m is the value brought between 1 and 10, and it picks the step. With two digits, 13.37
        // has m = 1.337 and step 0.2, giving 13.4, while 37.3 has step 0.5 and gives 37.5.
        // Negative values have no logarithm and take step 1.
        const float m = v > 0.0f ? v * std::pow(10.0f, -std::floor(std::log10(v))) : 10.0f;
        const float fStep = m < 2.0f ? 0.2f : m < 5.0f ? 0.5f : 1.0f;
        return fStep * std::floor(v / fStep + 0.5f) * fScale;
    }
    return std::floor(v + 0.5f) * fScale;
}

void CCTRLController::ChangeMouseState(bool bDown, CDEPDependency* pSender, long lCause)
{
    if (m_bMouseDown == bDown)
        return;
    bool bReport = true;
    for (CDEPDependency* pRule : m_avRules[2])
        if (pRule != pSender)
            bReport = pRule->MouseRequest(m_lIndex, bDown) && bReport;
    m_bMouseDown = bDown;
    if (bReport)
        m_pDelegate->AutomationCallback(m_lIndex, bDown ? kHintTouchBegins : kHintTouchEnds, lCause, kSourceLibrary);
}

void CCTRLController::SetPresetValue(float fValue, CDEPDependency* pSender)
{
    if (fValue == m_fPreset)
        return;
    // Stored before the rules are told: if a rule sets the same preset here again, the comparison
    // above ends the circle.
    m_fPreset = fValue;
    for (CDEPDependency* pRule : m_avRules[3])
        if (pRule != pSender)
            pRule->PresetRequest(m_lIndex, fValue);
    if (m_lIndex >= 0)
        m_pDelegate->ParameterInfoChanged(m_lIndex, nullptr, false);
}

void CCTRLController::SetNeutralPosition(long lPosition)
{
    if (lPosition == m_lNeutralPosition)
        return;
    m_lNeutralPosition = lPosition;
    if (m_lIndex >= 0)
        m_pDelegate->ParameterInfoChanged(m_lIndex, nullptr, false);
}

void CCTRLController::SetNeutralValue(float fValue)
{
    long lPosition = 0;
    // A value without a position leaves the old neutral position in place.
    if (MapValueToFaderPos(fValue, lPosition))
        SetNeutralPosition(lPosition);
}

// Collects which flags changed, not their new state, so setting and clearing a flag add the same
// bits. Bits pile up here, and the delegate is told while any are pending.
void CCTRLController::SetFlagsDirty(long lBits)
{
    if ((m_iChangedFlags |= int(lBits)) != 0)
        m_pDelegate->SetValuesTouched(true);
}

bool CCTRLController::SetFlag(int iBits)
{
    // Runs before the flag is set, so that a touch still under way is ended while the controller
    // isn't hidden yet.
    if (iBits & kFlagHidden && !CheckFlag(kFlagHidden))
        ChangeMouseState(false, nullptr, -1); // hosts hear nothing more of it
    const int iOld = m_iFlags;
    if ((m_iFlags |= iBits) == iOld)
        return false;
    if (iBits & (kFlagFixed | kFlagHidden | kFlagDisabled) && m_lIndex >= 0)
        m_pDelegate->ParameterStateChanged(m_lIndex, nullptr, false);
    SetFlagsDirty(iBits);
    return true;
}

bool CCTRLController::ClrFlag(int iBits)
{
    const int iOld = m_iFlags;
    if ((m_iFlags &= ~iBits) == iOld)
        return false;
    if (iBits & (kFlagFixed | kFlagHidden | kFlagDisabled) && m_lIndex >= 0)
        m_pDelegate->ParameterStateChanged(m_lIndex, nullptr, false);
    SetFlagsDirty(iBits);
    return true;
}

void CCTRLController::Deviate(float fPercent, long lMode)
{
    if (CheckFlag(kFlagFixed))
        return;
    // From -0.5 to 0.5, so with 10 percent of a scale of 100 the step is at most 5 either way.
    const double dRandom = double(PlatformRandom32() & 0x7FFFFFFF) / 2147483647.0 - 0.5;
    const long lFrom = std::max(m_lPosition.Get(), 0L);
    double dStep = double(fPercent) * 0.01 * double(m_lMaxPosition) * dRandom;
    // At either end the step is turned inwards, otherwise half of the random steps would be lost
    // to the clamp.
    if (lFrom == 0)
        dStep = std::abs(dStep);
    else if (lFrom == m_lMaxPosition)
        dStep = -std::abs(dStep);
    SetFaderPosition(std::clamp(std::lround(double(lFrom) + dStep), 0L, m_lMaxPosition), lMode);
}

// Bit i of the mask selects list i: a mask of 3 enters the rule as filter and update rule. A rule
// added twice is called twice.
void CCTRLController::AddDependency(CDEPDependency* pRule, long lMask)
{
    for (int i = 0; i < 4; ++i)
        if (lMask & 1 << i)
            m_avRules[i].push_back(pRule);
}

void CCTRLController::RemoveDependency(CDEPDependency* pRule)
{
    for (auto& vRules : m_avRules) {
        // Takes out one entry from each list, so a rule that was added twice has to be removed
        // twice.
        const auto it = std::find(vRules.begin(), vRules.end(), pRule);
        if (it != vRules.end())
            vRules.erase(it);
    }
}

bool CCTRLController::HasDependencies() const
{
    return std::any_of(std::begin(m_avRules), std::end(m_avRules), [](const auto& vRules) { return !vRules.empty(); });
}

// The moved rules follow those that pOther already has, in their old order. pOther must be a
// different controller, since the lists here are cleared afterwards. The rules themselves aren't
// told.
void CCTRLController::MoveDependenciesTo(CCTRLController* pOther)
{
    for (int i = 0; i < 4; ++i) {
        if (pOther)
            pOther->m_avRules[i].insert(pOther->m_avRules[i].end(), m_avRules[i].begin(), m_avRules[i].end());
        m_avRules[i].clear();
    }
}

void CCTRLController::Description(bool bVerbose)
{
    if (bVerbose)
        std::fprintf(stderr, "%s: %f %s\n", m_pName, double(GetValue()), GetUnitString());
}
}
