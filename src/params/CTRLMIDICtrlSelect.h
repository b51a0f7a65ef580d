#pragma once
#include "platform/Shared.h"
#include "params/CTRLController.h"

inline namespace vxdsp {

// Chooses a MIDI message. Values are entry numbers: -1 off, 0 to 127 control changes, from 128 on the others.
class CCTRLMIDICtrlSelect : public CCTRLController
{
public:
    enum ENumber : long {
        kOff = -1, kVolume = 7, kPan = 10, kNoteNumber = 128, kVelocity, kAftertouch, kPitchBend, kProgramChange,
        kPitchBendUp, kPitchBendDown, kPolyAftertouch, kReleaseVelocity, kTuning, kLearnParameter = 139, kLearned =
        140, kLearnMIDI = 142, kEventsHeading = 144, kControlsHeading = 146, kFirst = -1, kLast = 146, kNumNumbers =
        kLast - kFirst + 1
    };
    // Groups of entries: a selector offers those of its set
    enum EGroup : long {
        kGroupOff = 1 << 0,
        kGroupLearnParameter = 1 << 1,
        kGroupLearnMIDI = 1 << 2,
        kGroupAftertouch = 1 << 3,
        kGroupVelocity = 1 << 4,
        kGroupPitchBend = 1 << 5,
        kGroupPitchBendUpDown = 1 << 6, // one entry for each direction
        kGroupPolyAftertouch = 1 << 7,
        kGroupNoteNumber = 1 << 8,
        kGroupReleaseVelocity = 1 << 9,
        kGroupTuning = 1 << 10,
        kGroupProgramChange = 1 << 11,
        // Control changes by number
        kGroupCC0 = 1 << 12,
        kGroupModWheel = 1 << 13,
        kGroupCC2To31 = 1 << 14,
        kGroupCC32 = 1 << 15,
        kGroupCC33To63 = 1 << 16,
        kGroupPedals = 1 << 17, // 64 to 69
        kGroupCC70To95 = 1 << 18,
        kGroupCC96To101 = 1 << 19,
        kGroupCC102To119 = 1 << 20,
        kGroupCC120To127 = 1 << 21,
        kAllGroups = (1 << 22) - 1,
        // Groups that several sets share
        kKnobGroups = kGroupCC2To31 | kGroupCC70To95 | kGroupCC102To119,
        kPlayedGroups = kGroupOff | kGroupLearnMIDI | kGroupAftertouch | kGroupModWheel | kKnobGroups
    };
    struct TEntry
    {
        long m_lNumber;
        char const *m_pName, *m_pShortName;
    };

    // lSet: bits of EGroup
    CCTRLMIDICtrlSelect(char const* pName, char const* pShortName, bool bShortTexts, long lSet,
                        CCTRLDelegate* pDelegate, long lFlags, bool bVolumeAndPan);

    bool EnableValue(float fNumber, bool bEnable);
    // Texts of the entry that stands for a learned plug-in parameter; empty: "Undefined"
    void SetLearnedName(char const* pName, char const* pShortName);

    bool IsLearnEntry(long lPosition) const; // either of the two learn entries

    bool GetFaderPosEnabled(long lPosition) const override;
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override; // the texts of entries, and their numbers
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    char const* MapFaderPosToShortString(long lPosition) const override;

    // Number of entries of a set. pPositions, addressed by number from -1 on, receives the position of each.
    static long CountSetEntries(long lSet, long* pPositions);
    static TEntry const* EntryData(); // addressed by number from -1 on

private:
    bool Has(long lPosition) const { return lPosition >= 0 && size_t(lPosition) < m_vEntries.size(); }

    struct TPosition
    {
        long m_lNumber;
        TShared<bool> m_bEnabled; // rules change it on the thread that turned a knob
    };
    std::vector<TPosition> m_vEntries;
    long m_aPositions[kNumNumbers]; // position of each number, -1 if it isn't in the set
    bool m_bShortTexts;
    char m_aLearnedName[256] = "", m_aLearnedShortName[256] = "";
};
}
