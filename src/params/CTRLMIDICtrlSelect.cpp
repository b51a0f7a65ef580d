/*
 * Translates between three views of a MIDI source: its position in the menu, its entry number,
 * which is the parameter's value, and its texts. NumbersOfSet expands a bit set into an ordered
 * list of numbers, separators and headings included. From this list the constructor fills two
 * tables that must mirror each other: m_vEntries leads from position to number, m_aPositions from
 * number to position. The mapping methods read both and take fixed texts from the one table in
 * EntryData that all selectors share.
 */
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Collections.h"
#include <strings.h>
#include <algorithm>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

using S = CCTRLMIDICtrlSelect;

// Entries with names of their own; other control changes show their number
static constexpr CCTRLMIDICtrlSelect::TEntry kNames[] = {
    { -1, "Off", "Off" }, { 0, "0 Bank Select", "0 BnkSel" }, { 1, "1 Mod Wheel", "1 ModWhl" }, { 2, "2 Breath", "2 Breath" },
    { 4, "4 Foot", "4 Foot" }, { 5, "5 Portamento Time", "5 PrtTim" }, { 6, "6 Data Entry", "6 Data" }, { 7, "7 Volume", "7 Vol" },
    { 8, "8 Balance", "8 Balnce" }, { 10, "10 Panorama", "10 Pan" }, { 11, "11 Expression", "11 Exp" }, { 16, "16 General Purpose 1", "16 GP1" },
    { 17, "17 General Purpose 2", "17 GP2" }, { 18, "18 General Purpose 3", "18 GP3" }, { 19, "19 General Purpose 4", "19 GP4" },
    { 64, "64 Sustain", "64 Sustn" }, { 65, "65 Portamento", "65 Porta" }, { 66, "66 Sostenuto", "66 Sosten" }, { 67, "67 Soft", "67 Soft" },
    { 70, "70 Sound Variation", "70 SndVar" }, { 71, "71 Harmonic Content", "71 HarCnt" }, { 72, "72 Release Time", "72 RelTim" },
    { 73, "73 Attack Time", "73 AttTim" }, { 74, "74 Brightness", "74 Bright" }, { 80, "80 General Purpose 5", "80 GP5" },
    { 81, "81 General Purpose 6", "81 GP6" }, { 82, "82 General Purpose 7", "82 GP7" }, { 83, "83 General Purpose 8", "83 GP8" },
    { 84, "84 Porta Control", "84 PrtCtr" }, { 91, "91 FX1 Depth", "91 FX1" }, { 92, "92 FX2 Depth", "92 FX2" }, { 93, "93 FX3 Depth", "93 FX3" },
    { 94, "94 FX4 Depth", "94 FX4" }, { 95, "95 Phaser Depth", "95 PhDpth" }, { 96, "96 Data Increment", "96 DtaInc" },
    { 97, "97 Data Decrement", "97 DtaDec" }, { 98, "98 NRPN LSB", "98 NRPN L" }, { 99, "99 NRPN MSB", "99 NRPN M" },
    { 100, "100 RPN LSB", "100 RPN L" }, { 101, "101 RPN MSB", "101 RPN M" }, { 120, "120 All Sound Off", "120 SndOff" },
    { 121, "121 Reset All Ctrl", "121 RstCtr" }, { 122, "122 Local Control", "122 Local" }, { 123, "123 All Notes Off", "123 AlNOff" },
    { 124, "124 Omni Off", "124 OmniOf" }, { 125, "125 Omni On", "125 OmniOn" }, { 126, "126 Mono On", "126 MonoOn" },
    { 127, "127 Poly On", "127 PolyOn" }, { 128, "Note Number", "Number" }, { 129, "Velocity", "Velocity" }, { 130, "Aftertouch", "Aftertouch" },
    { 131, "Pitchbend", "Pitchbend" }, { 132, "Program Change", "ProgramChange" }, { 133, "Pitchbend Up", "Pitch Up" },
    { 134, "Pitchbend Down", "Pitch Down" }, { 135, "Poly Aftertouch", "PolyTouch" }, { 136, "Release Velocity", "Rel Velocity" },
    { 137, "Tuning", "Tuning" }, { 139, "- Learn Plug-in Parameter -", "- Learn Parameter -" }, { 140, "Undefined", "Undefined" },
    { 142, "- Learn MIDI -", "Learn" }, { 144, "MIDI Events", "MIDI Events" }, { 146, "MIDI CCs", "MIDI CCs" },
};

namespace {
// The groups of the menu, each behind a separator. A range of entries is included if its bit is set.
struct TRange
{
    S::EGroup m_eBit;
    long m_lFirst, m_lLast;
};
struct TGroup
{
    // Both are entry numbers. A negative heading means that the group has none.
    long m_lSeparator, m_lHeading;
    // Places left out of an initializer are zero, and a zero bit fails the test in NumbersOfSet,
    // so a group may list fewer than ten ranges.
    TRange m_aRanges[10];
};
} // namespace
// The order here is the order in the menu, which need not be numeric: Pitchbend, 131, follows
// Tuning, 137. Ranges must not overlap, because m_aPositions has room for one position per number.
// The separator of the first group is never used, as the list is still empty when that group is
// reached.
static constexpr TGroup kGroups[] = {
    { -2, -2, { { S::kGroupOff, -1, -1 } } },
    { 138, -2, { { S::kGroupLearnParameter, 139, 140 } } },
    { 141, -2, { { S::kGroupLearnMIDI, 142, 142 } } },
    { 143, 144, { { S::kGroupNoteNumber, 128, 128 }, { S::kGroupVelocity, 129, 129 }, { S::kGroupReleaseVelocity, 136, 136 },
                  { S::kGroupAftertouch, 130, 130 }, { S::kGroupPolyAftertouch, 135, 135 }, { S::kGroupTuning, 137, 137 },
                  { S::kGroupPitchBend, 131, 131 }, { S::kGroupPitchBendUpDown, 133, 134 }, { S::kGroupProgramChange, 132, 132 } } },
    { 145, 146, { { S::kGroupCC0, 0, 0 }, { S::kGroupModWheel, 1, 1 }, { S::kGroupCC2To31, 2, 31 }, { S::kGroupCC32, 32, 32 },
                  { S::kGroupCC33To63, 33, 63 }, { S::kGroupPedals, 64, 69 }, { S::kGroupCC70To95, 70, 95 },
                  { S::kGroupCC96To101, 96, 101 }, { S::kGroupCC102To119, 102, 119 }, { S::kGroupCC120To127, 120, 127 } } },
};

// Lists the entry numbers of a set in menu order. For kGroupOff | kGroupLearnMIDI the result is
// -1, 141, 142: Off, a separator, Learn MIDI. A set without known bits gives an empty list.
static std::vector<long> NumbersOfSet(long lSet)
{
    std::vector<long> vNumbers;
    for (TGroup const& group : kGroups) {
        bool bFirst = true;
        for (TRange const& range : group.m_aRanges) {
            if (!(lSet & range.m_eBit))
                continue;
            // Separator and heading wait for the first range that is included, so a group without
            // a chosen range leaves no trace, and a menu never starts with a separator.
            if (bFirst && !vNumbers.empty())
                vNumbers.push_back(group.m_lSeparator);
            if (bFirst && group.m_lHeading >= 0)
                vNumbers.push_back(group.m_lHeading);
            bFirst = false;
            for (long l = range.m_lFirst; l <= range.m_lLast; ++l)
                vNumbers.push_back(l);
        }
    }
    return vNumbers;
}

// The count includes separators and headings, since they take up positions too. Numbers outside
// the set are not written to pPositions, so the caller has to preset them.
long CCTRLMIDICtrlSelect::CountSetEntries(long lSet, long* pPositions)
{
    const std::vector<long> vNumbers = NumbersOfSet(lSet);
    if (pPositions)
        for (size_t i = 0; i < vNumbers.size(); ++i)
            pPositions[vNumbers[i]] = long(i);
    return long(vNumbers.size());
}

// Built on the first call and kept until the program ends, so the entries and their texts can be
// handed out as plain pointers.
CCTRLMIDICtrlSelect::TEntry const* CCTRLMIDICtrlSelect::EntryData()
{
    struct TTable
    {
        TEntry m_aEntries[kNumNumbers];
        // Three digits and the terminating zero. The entries point into this array, so a copy of
        // the table would still refer to the texts of the original.
        char m_aNumbers[128][4];
        TTable()
        {
            // Three passes, each overriding the one before: a dash for every number, digits for 0
            // to 127, then the names. So 3 shows "3", 7 shows "7 Volume", and 138, which has no
            // name, keeps the dash of a separator.
            for (long l = kFirst; l <= kLast; ++l)
                m_aEntries[l - kFirst] = { l, "-", "-" };
            for (int i = 0; i < 128; ++i) {
                std::snprintf(m_aNumbers[i], sizeof m_aNumbers[i], "%u", unsigned(i) & 127);
                m_aEntries[i - kFirst].m_pName = m_aEntries[i - kFirst].m_pShortName = m_aNumbers[i];
            }
            for (TEntry const& entry : kNames)
                m_aEntries[entry.m_lNumber - kFirst] = entry;
        }
    };
    static const TTable s_Table;
    // kFirst is -1, so the result points to the second element, and index -1 reaches the first
    // one, "Off".
    return s_Table.m_aEntries - kFirst;
}

// The base needs the highest position before m_vEntries exists, so the set is expanded once for
// the count and again below for the entries.
CCTRLMIDICtrlSelect::CCTRLMIDICtrlSelect(char const* pName, char const* pShortName, bool bShortTexts, long lSet,
                                         CCTRLDelegate* pDelegate, long lFlags, bool bVolumeAndPan)
    : CCTRLController(pName, pShortName, "", CountSetEntries(lSet, nullptr) - 1, pDelegate, false, "%f", 0),
      m_bShortTexts(bShortTexts)
{
    // Numbers that are not in the set keep -1, which MapValueToFaderPos reports as a failure.
    std::fill(std::begin(m_aPositions), std::end(m_aPositions), -1);
    for (long l : NumbersOfSet(lSet)) {
        m_aPositions[l - kFirst] = long(m_vEntries.size());
        // Separators, headings and the learned entry can't be chosen at first. EnableValue can
        // still enable them later by their number.
        const bool bText = l == 138 || l == kLearned || l == 141 || l == 143 || l == kEventsHeading || l == 145 ||
                           l == kControlsHeading;
        m_vEntries.push_back({ l, !bText && (bVolumeAndPan || (l != kVolume && l != kPan)) });
    }
    m_bAutoDecimals = false;
    SetPresetValue(float(kOff));
    SetFlag(int(lFlags) | kFlagTakenOver | kFlagMenu);
}

// Finds the entry by its number; a number occurs at most once in a menu. The result tells whether
// the set contains it, not whether its state has changed.
bool CCTRLMIDICtrlSelect::EnableValue(float fNumber, bool bEnable)
{
    for (TPosition& entry : m_vEntries)
        if (float(entry.m_lNumber) == fNumber) {
            entry.m_bEnabled = bEnable;
            Touch();
            if (GetIndex() != -1)
                GetDelegate()->ParameterMenuItemsChanged(GetIndex(), nullptr, false);
            return true;
        }
    return false;
}

void CCTRLMIDICtrlSelect::SetLearnedName(char const* pName, char const* pShortName)
{
    utf8_strlcpy(m_aLearnedName, pName, sizeof m_aLearnedName);
    utf8_strlcpy(m_aLearnedShortName, pShortName, sizeof m_aLearnedShortName);
}

bool CCTRLMIDICtrlSelect::GetFaderPosEnabled(long p) const { return Has(p) && m_vEntries[p].m_bEnabled; }

bool CCTRLMIDICtrlSelect::MapFaderPosToValue(long p, float& fValue) const
{
    // Positions beyond either end give the entry at that end. The empty menu is handled first
    // because its highest position is -1, and clamp must not get an upper limit below the lower
    // one.
    fValue = m_vEntries.empty() ? float(kOff) : float(m_vEntries[std::clamp(p, 0L, GetMaxPosition())].m_lNumber);
    return true;
}

bool CCTRLMIDICtrlSelect::IsLearnEntry(long p) const
{
    return Has(p) &&
           (m_vEntries[size_t(p)].m_lNumber == kLearnParameter || m_vEntries[size_t(p)].m_lNumber == kLearnMIDI);
}

// Fails for numbers that are not in the set, with p at -1, and for values out of range, with p
// unchanged.
bool CCTRLMIDICtrlSelect::MapValueToFaderPos(float fValue, long& p) const
{
    // Adding 1 turns a number into an index, and 0.5 makes the cast round: 7.4 becomes 8.9 and
    // then index 8, the place of number 7.
    const float fEntry = fValue + 1.5f; // the nearest number, counted from 0
    // NaN fails this test as well. Sums between -1 and 0 are let through because the cast cuts
    // them to 0, so values above -2.5 and below -0.5 mean Off.
    if (!(fEntry > -1.0f && fEntry < float(kNumNumbers)))
        return false;
    p = m_aPositions[long(fEntry)];
    return p >= 0;
}

// Compares whole texts without regard to case, in menu order, and also finds disabled entries.
// What matches no text, such as "7" for "7 Volume", is left to the base class.
bool CCTRLMIDICtrlSelect::MapStringToFaderPos(char const* pText, long& p)
{
    if (pText && std::strcmp(pText, "-") != 0) // separators
        for (size_t i = 0; i < m_vEntries.size(); ++i) {
            TEntry const& entry = EntryData()[m_vEntries[i].m_lNumber];
            const bool bLearned = entry.m_lNumber == kLearned;
            for (char const* pName : { entry.m_pName, entry.m_pShortName, bLearned ? m_aLearnedName : "",
                                       bLearned ? m_aLearnedShortName : "" })
                if (*pName && strcasecmp(pName, pText) == 0) {
                    p = long(i);
                    return true;
                }
        }
    return CCTRLController::MapStringToFaderPos(pText, p);
}

// A position outside the menu gives an empty text, and the result is true even then.
bool CCTRLMIDICtrlSelect::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    if (!pBuffer || !uSize)
        return true;
    char const* pText = "";
    if (Has(p)) {
        TEntry const& entry = EntryData()[m_vEntries[p].m_lNumber];
        // A learned name is shown in full even if the selector uses short texts.
        pText = entry.m_lNumber == kLearned && *m_aLearnedName ? m_aLearnedName
                : m_bShortTexts                                ? entry.m_pShortName
                                                               : entry.m_pName;
    }
    utf8_strlcpy(pBuffer, pText, uSize);
    return true;
}

// The pointer leads either to the shared table or into this object's buffer, whose content changes
// with SetLearnedName.
char const* CCTRLMIDICtrlSelect::MapFaderPosToShortString(long p) const
{
    if (!Has(p))
        return nullptr;
    TEntry const& entry = EntryData()[m_vEntries[p].m_lNumber];
    return entry.m_lNumber == kLearned && *m_aLearnedShortName ? m_aLearnedShortName : entry.m_pShortName;
}
}
