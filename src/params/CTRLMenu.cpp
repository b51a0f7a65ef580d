/*
 * Implements menus whose entries each carry a value, texts and an enabled state, and a parameter
 * that holds a text. Menu positions are indexes into m_vEntries, and the mapping methods search or
 * read that vector to convert between position, value and text. Setters change an entry first and
 * tell the delegate afterwards, so that a delegate that reads back meets the new state. The
 * smaller menu classes just fill in entries, while CCTRLMenuAutoAdapt rewrites one of them before
 * a value is set.
 */
#include "params/CTRLMenu.h"
#include "params/NumberText.h"
#include "platform/Collections.h"
#include <strings.h>
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

// Black keys carry both spellings, the sharp one first, with a bar between them.
static char const* const kNoteNames[12] = { "C", "C\u266F|D\u266D", "D", "D\u266F|E\u266D", "E", "F", "F\u266F|G\u266D",
                                            "G", "G\u266F|A\u266D", "A", "A\u266F|B\u266D", "B" };

// The number of entries is fixed here, and the setters ignore indexes beyond it. A count of zero
// or less gives an empty menu.
CCTRLMenu::CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, long lEntries,
                     CCTRLDelegate* pDelegate, long lFlags, bool bOwnsNames)
    : CCTRLController(pName, pShortName, pUnit, lEntries - 1, pDelegate, false, "%f", 0),
      m_vEntries(size_t(lEntries > 0 ? lEntries : 0)), m_bOwnsNames(bOwnsNames)
{
    m_bAutoDecimals = false;
    SetFlag(int(lFlags) | kFlagMenu);
}

// Each entry's value is its position. Only the pointers are taken over, so the texts have to
// outlive the menu.
CCTRLMenu::CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate,
                     long lFlags, std::vector<char const*> vNames)
    : CCTRLMenu(pName, pShortName, pUnit, long(vNames.size()), pDelegate, lFlags, false)
{
    for (size_t i = 0; i < vNames.size(); ++i)
        SetSelectionName(int(i), vNames[i], nullptr, nullptr, float(i), false);
}

// The values may come in any order, since MapValueToFaderPos looks at all entries. Here too the
// texts themselves are not copied.
CCTRLMenu::CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate,
                     long lFlags, std::vector<std::pair<char const*, float>> vEntries)
    : CCTRLMenu(pName, pShortName, pUnit, long(vEntries.size()), pDelegate, lFlags, false)
{
    for (size_t i = 0; i < vEntries.size(); ++i)
        SetSelectionName(int(i), vEntries[i].first, nullptr, nullptr, vEntries[i].second, false);
}

// Touch happens in any case; bNotify governs only the message to the delegate, which is also left
// out while the index is -1.
void CCTRLMenu::ItemsChanged(bool bNotify, bool bFlag)
{
    Touch();
    if (bNotify && GetIndex() != -1)
        m_pDelegate->ParameterMenuItemsChanged(GetIndex(), nullptr, bFlag);
}

// Replaces all texts and the value of an entry. Without a name, the short name and the path are
// dropped as well.
void CCTRLMenu::SetSelectionName(int iEntry, char const* pName, char const* pShortName, char const* pPath, float fValue,
                                 bool bNotify)
{
    if (!Has(iEntry))
        return;
    TEntry& entry = m_vEntries[iEntry];
    char const* apTexts[3] = { pName, pName ? pShortName : nullptr, pName ? pPath : nullptr };
    // The copies are held by pointer because swapping pointers leaves the strings where they are,
    // so the results of c_str() stay valid. A swap of the strings themselves could move short
    // texts.
    std::unique_ptr<std::string> apOwned[3]; // keeps the old texts until the new ones are in place
    for (int i = 0; i < 3; ++i)
        if (m_bOwnsNames && apTexts[i]) {
            apOwned[i] = std::make_unique<std::string>(apTexts[i]);
            apTexts[i] = apOwned[i]->c_str();
        }
    // The entry points to the new texts before the old ones are given up by the swap below; those
    // are freed when the function returns. Since the copies were made earlier, a caller may even
    // pass a text that this entry owns.
    entry.m_pName = apTexts[0];
    entry.m_pShortName = apTexts[1];
    entry.m_pPath = apTexts[2];
    for (int i = 0; i < 3 && m_bOwnsNames; ++i)
        entry.m_apOwned[i].swap(apOwned[i]);
    entry.m_fValue = fValue;
    InvalidateValue();
    ItemsChanged(bNotify, false);
    // Sent even without bNotify, because the value or text at the chosen position may now be
    // different.
    if (GetIndex() != -1)
        m_pDelegate->ParameterValueChanged(GetIndex(), nullptr, false);
}

void CCTRLMenu::SetSelectionName(int iEntry, __KolxString const* pName, float fValue, bool bNotify)
{
    // A menu that doesn't own its names can't keep the converted text, so its entry gets the value
    // but no name.
    SetSelectionName(iEntry, m_bOwnsNames ? KolxStringUTF8(pName) : nullptr, nullptr, nullptr, fValue, bNotify);
}

// Nothing is sent if the value stays the same. Otherwise the delegate gets ParameterInfoChanged,
// not the message for menu items.
void CCTRLMenu::SetSelectionValue(int iEntry, float fValue)
{
    if (!Has(iEntry) || m_vEntries[iEntry].m_fValue == fValue)
        return;
    m_vEntries[iEntry].m_fValue = fValue;
    InvalidateValue();
    Touch();
    if (GetIndex() != -1)
        m_pDelegate->ParameterInfoChanged(GetIndex(), nullptr, false);
}

void CCTRLMenu::EnableSelection(int iEntry, bool bEnable, bool bNotify)
{
    if (!Has(iEntry) || m_vEntries[iEntry].m_bEnabled == bEnable)
        return;
    m_vEntries[iEntry].m_bEnabled = bEnable;
    ItemsChanged(bNotify, false);
}

// Needs an exactly equal value, unlike MapValueToFaderPos, and affects only the first entry that
// has it. The result is true if there is one, even if its state was already right.
bool CCTRLMenu::EnableValue(float fValue, bool bEnable, bool bNotify, bool bFlag)
{
    for (TEntry& entry : m_vEntries)
        if (entry.m_fValue == fValue) {
            if (entry.m_bEnabled != bEnable) {
                entry.m_bEnabled = bEnable;
                ItemsChanged(bNotify, bFlag);
            }
            return true;
        }
    return false;
}

// The value of each note is its position in the menu, not its place in the octave: starting at 1,
// C has the value 1 and B has 12.
void CCTRLMenu::SetNoteNameSelections(long lFirstEntry)
{
    for (long k = 0; k < 12; ++k)
        SetSelectionName(int(lFirstEntry + k), kNoteNames[k], nullptr, nullptr, float(lFirstEntry + k), true);
}

bool CCTRLMenu::GetFaderPosEnabled(long p) const { return Has(p) && m_vEntries[p].m_bEnabled; }

bool CCTRLMenu::MapFaderPosToValue(long p, float& fValue) const
{
    // Positions beyond either end give the first or last entry: with three entries, -1 reads entry
    // 0 and 5 reads entry 2. An empty menu gives 0.
    fValue = m_vEntries.empty() ? 0.0f
                                : m_vEntries[p < 0    ? 0
                                             : Has(p) ? size_t(p)
                                                      : m_vEntries.size() - 1]
                                      .m_fValue.Get();
    return true;
}

// The entry with this value, else the nearest one less than 1 away
bool CCTRLMenu::MapValueToFaderPos(float fValue, long& p) const
{
    p = 0;
    // Starting at 1 with a strict comparison excludes entries exactly 1 away and lets the first of
    // equally near ones win. With values 0, 1 and 2, 1.5 finds position 1, while 3 fails and
    // leaves p at 0. NaN fails too.
    float fNearest = 1.0f;
    for (size_t i = 0; i < m_vEntries.size(); ++i) {
        const float fDistance = std::abs(m_vEntries[i].m_fValue - fValue);
        if (fDistance < fNearest) {
            p = long(i);
            fNearest = fDistance;
        }
    }
    return fNearest < 1.0f;
}

// Removes a unit from the end of the text, then rates every name and short name against the rest
// and takes the best fit. Among equal fits the first entry wins.
bool CCTRLMenu::MapStringToFaderPos(char const* pText, long& p)
{
    p = 0;
    if (!pText)
        return false;
    std::string sText = pText;
    char const* const pUnit = GetUnitString();
    const size_t uUnit = std::strlen(pUnit), uRest = sText.size() - std::min(sText.size(), uUnit);
    // For the unit "ms", "20 ms" has uRest 3 and is cut to "20", its space included. A letter
    // before the unit means that it is the end of a word, and a text that is nothing but the unit
    // stays as it is.
    if (uUnit && uRest && strcasecmp(pText + uRest, pUnit) == 0 && !std::isalpha((unsigned char)pText[uRest - 1]))
        sText.resize(uRest - (pText[uRest - 1] == ' '));

    float fNumber, fFound;
    char const* pRest;
    // Counts as a number only if nothing follows it.
    const bool bNumber = ParseNumber(sText.c_str(), fNumber, &pRest) && !*pRest;
    int iBest = kFitsNot;
    for (size_t i = 0; i < m_vEntries.size(); ++i)
        for (char const* pName : { m_vEntries[i].m_pName, m_vEntries[i].m_pShortName }) {
            int iFit = pName ? FitOfText(pName, sText.c_str()) : kFitsNot;
            // If the text "1" fits the beginnings of both "10" and "1 x", the entry whose value is
            // 1 is rated kFitsValue, and the other one isn't.
            if (iFit == kFitsBeginning && bNumber && m_vEntries[i].m_fValue == fNumber)
                iFit = kFitsValue;
            if (iFit > iBest) {
                iBest = iFit;
                p = long(i);
            }
        }
    // Applies only if the best entry's own name starts with a number. If no entry has the value 0
    // and a name that isn't a number, the earlier find stays.
    if (iBest == kFitsInside && bNumber && fNumber == 0.0f && ParseNumber(m_vEntries[size_t(p)].m_pName, fFound))
        for (size_t i = 0; i < m_vEntries.size(); ++i) // "None" is 0, but "-20 s", which contains a 0, isn't
            if (m_vEntries[i].m_fValue == 0.0f && !ParseNumber(m_vEntries[i].m_pName, fFound))
                p = long(i);
    return iBest != kFitsNot;
}

// Unlike in CCTRLMIDICtrlSelect, a missing buffer or an unknown position is a failure; the latter
// also empties the buffer.
bool CCTRLMenu::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    if (!pBuffer || !uSize)
        return false;
    if (!Has(p)) {
        *pBuffer = 0;
        return false;
    }
    if (char const* pName = m_vEntries[p].m_pName)
        utf8_strlcpy(pBuffer, pName, uSize);
    else
        std::snprintf(pBuffer, uSize, "(noname %li)", p);
    return true;
}

// Null if the position is unknown or the entry has no short name. In a menu that owns its names,
// the text lasts only until the entry is named again.
char const* CCTRLMenu::MapFaderPosToShortString(long p) const
{
    return Has(p) ? m_vEntries[p].m_pShortName.Get() : nullptr;
}
char const* CCTRLMenu::GetMenuPathForFaderPos(long p) const { return Has(p) ? m_vEntries[p].m_pPath.Get() : nullptr; }

CCTRLMenuOnOff::CCTRLMenuOnOff(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags)
    : CCTRLMenu(pName, pShortName, "", pDelegate, lFlags, std::vector<char const*>{ "Off", "On" })
{
    SetFlag(kFlagSwitch);
}
CCTRLMenuToggle::CCTRLMenuToggle(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate,
                                 char const* pFirst, char const* pSecond, long lFlags)
    : CCTRLMenu(pName, pShortName, "", pDelegate, lFlags, std::vector<char const*>{ pFirst, pSecond })
{}
CCTRLMenuSync::CCTRLMenuSync(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags)
    : CCTRLMenu(pName, pShortName, "", pDelegate, lFlags, std::vector<char const*>{ "Free", "Sync" })
{}
CCTRLMenuNoteSelection::CCTRLMenuNoteSelection(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate,
                                               long lFlags)
    : CCTRLMenu(pName, pShortName, "", 12, pDelegate, lFlags, false)
{
    SetNoteNameSelections(0);
}
CCTRLMenuRootNoteSelection::CCTRLMenuRootNoteSelection(char const* pName, char const* pShortName,
                                                       CCTRLDelegate* pDelegate, long lFlags)
    : CCTRLMenu(pName, pShortName, "", 13, pDelegate, lFlags, false)
{
    SetSelectionName(0, "None", nullptr, nullptr, 0.0f, true);
    SetNoteNameSelections(1);
}

// The menu owns its names because SetValue prints them into local buffers. The two formats are
// kept as pointers and have to outlive it.
CCTRLMenuAutoAdapt::CCTRLMenuAutoAdapt(char const* pName, char const* pShortName, char const* pUnit, long lEntries,
                                       CCTRLDelegate* pDelegate, long lFlags, int iAdaptable, char const* pNameFormat,
                                       char const* pShortNameFormat)
    : CCTRLMenu(pName, pShortName, pUnit, lEntries, pDelegate, lFlags, true), m_iAdaptable(iAdaptable),
      m_pNameFormat(pNameFormat), m_pShortNameFormat(pShortNameFormat)
{}

bool CCTRLMenuAutoAdapt::SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource)
{
    long lPosition;
    // NaN and infinity never become the value of an entry, and a load that is blocked must not
    // change the menu either.
    if (std::isfinite(fValue) && !MapValueToFaderPos(fValue, lPosition) && !ValueLoadingBlockedByRestriction()) {
        char aName[200], aShortName[200];
        PrintNumber(aName, sizeof aName, m_pNameFormat, double(fValue));
        PrintNumber(aShortName, sizeof aShortName, m_pShortNameFormat, double(fValue));
        SetSelectionName(m_iAdaptable, aName, aShortName, nullptr, fValue, true);
        EnableSelection(m_iAdaptable, true, true);
        m_pDelegate->AutomationCallback(GetIndex(), kHintDescriptionsChanged, -1, kSourceLibrary);
        lMode |= kAnnounce; // counts as a change, even if this entry was chosen before
    }
    return CCTRLMenu::SetValue(fValue, lMode, pSender, lCause, eSource);
}

CCTRLText::CCTRLText(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate,
                     char const* pText)
    : CCTRLController(pName, pShortName, pUnit, 0, pDelegate, false, "%f", 0)
{
    // There is a single position, 0, whatever the text is.
    SetFlag(kFlagTakenOver | kFlagMomentary | kFlagHidden | kFlagMenu);
    if (pText)
        SetValueFromString(pText, kSnap | kFilter);
}

bool CCTRLText::MapStringToFaderPos(char const* pText, long& lPosition)
{
    lPosition = 0;
    if (!pText)
        return false;
    // The cast makes the test the same on platforms where char is unsigned. An empty text passes.
    for (; *pText; ++pText)
        if ((signed char)*pText < 32) // control characters, and non-ASCII ones, whose bytes are negative
            return false;
    return true;
}

// The text is stored only after the base class has accepted it, so a rejected one leaves the old
// text in place.
bool CCTRLText::SetValueFromString(char const* pText, long lMode)
{
    if (!CCTRLController::SetValueFromString(pText, lMode))
        return false;
    m_sText = pText;
    // The mapped number is 0 for every text, so it can't show that the text has changed.
    ShowAgain();
    return true;
}

bool CCTRLText::MapFaderPosToString(char* pBuffer, unsigned long uSize, long)
{
    if (pBuffer && uSize)
        std::snprintf(pBuffer, uSize, "%s", m_sText.c_str());
    return true;
}
}
