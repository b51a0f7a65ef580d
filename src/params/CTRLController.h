#pragma once
#include "params/CTRLDelegate.h"
#include "params/StringMapping.h"
#include "platform/Shared.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

class CDEPDependency;

// Names of a parameter. The texts belong to the caller and must live as long as this object; all but the name may be
// null.
class CNamedObj
{
public:
    explicit CNamedObj(char const* pName, char const* pShortName = nullptr) : m_pName(pName), m_pShortName(pShortName)
    {}
    // With its prefix; a short form if the full name is too long
    void GetName(char* pBuffer, unsigned long uSize) const;

    char const* m_pName;
    char const* m_pShortName;
    char const* m_pPath = nullptr;                                                // group, as "Glide/Autobend"
    TShared<char const*> m_pNamePrefix{ nullptr }, m_pShortNamePrefix{ nullptr }; // rules may change them
};

// One parameter of a plug-in: a fader position from 0 to a maximum, which a subclass maps to values and texts. Every
// change goes through SetFaderPosition, which asks the rules (CDEPDependency), tells them, and reports to the plug-in.
class CCTRLController : public CNamedObj
{
public:
    // Hosts get these bits as they are (CtrlGetFlags)
    enum EFlags : int {
        kFlagMenu = 0x1,
        kFlagSwitch = 0x2,
        kFlagPlaceholder = 0x4,
        kFlagUnrestricted = 0x8,
        kFlagFixed = 0x10,
        kFlagHidden = 0x20,
        kFlagDisabled = 0x40,
        kFlagTakenOver = 0x80, // its changes are reported as kHintChangedSilently: hosts don't record them
        // Mostly for hosts, up to kFlagPlayed
        kFlagNotInUse = 0x100, // with kFlagHidden: this layout or mode has no use for it
        kFlagReadout = 0x200,  // shows something, sets nothing
        kFlagMomentary = 0x400,
        kFlagNotAutomated = 0x800,
        kFlagPlayedChoice = 0x1000, // a switch or menu that people use while playing
        kFlagAngle = 0x2000,
        kFlagCentred = 0x4000, // drawn from the middle
        kFlagPlayed = 0x8000,  // a knob that people turn while playing
        kFlagSymmetric = 0x10000,
        kFlagNeutralIsMax = 0x20000,
        kFlagNotSaved = 0x100000,
        kFlagLeads = 0x200000, // other parameters depend on it
        kFlagLed = 0x400000,   // it depends on other parameters
        kFlagHighestFirst = 0x800000, // a menu that begins with its highest entry; for hosts
        kFlagHighlighted = 0x1000000,
        kFlagNormalised = 0x2000000, // a number from 0 to 1 without a unit
        kFlagAccessible = 0x4000000, // hosts reach it, although it is hidden and taken over
        kFlagCommand = 0x8000000,    // does something once; for hosts
        kFlagVolume = 0x10000000,
        kFlagsInternal = kFlagHidden | kFlagTakenOver // both together: hosts can't reach it
    };
    // Which loads of a setting (VXDSPPlugIn::ELoadFlags) change a parameter. Songs, steps of the undo history,
    // kLoadAsDefault and kLoadUpdate change all of these.
    enum ERestriction : uint64_t {
        kPartOfSound = 0xFFFFFFEF,    // most parameters: kLoadPlayersPart leaves them alone
        kPlayersControllers = 0x17,   // assigned MIDI controllers and the like: kLoadSound leaves them alone
        kPlayersSetup = 0x13,         // MIDI channels, an editor's page: kLoadSoundAndControllers leaves it alone, too
        kInEachLoad = ~uint64_t(0),
        // Kinds of loads: each changes the parameters that share a bit with it
        kLoadsWhole = 0xFFFFFFEF, kLoadsSoundAndControllers = 1 << 2, kLoadsSound = 1 << 3, kLoadsPlayersPart = 1 << 4
    };
    // What a change does; below, the combinations that most changes use
    enum EMode : long {
        kToPreset = 0x1,        // marks a reset to the preset
        kSnap = 0x2,            // goes to an enabled position
        kFilter = 0x4,          // rules are asked
        kUpdate = 0x8,          // rules are told
        kReport = 0x10,         // the host may record it
        kChange = 0x20,         // the owner puts it in effect
        kAnnounce = 0x40,       // does all this but reporting also if the position stays the same
        kPresetFallback = 0x80, // the preset replaces values that the parameter doesn't have
        kModeRule = kSnap | kFilter | kUpdate | kChange,
        kModeHost = kModeRule | kReport,
        kModeHostText = kModeHost | kAnnounce,
        kModeReset = kModeHostText | kToPreset,
        kModeLoad = kUpdate | kChange | kAnnounce | kPresetFallback
    };
    // True for a change by a loaded setting, or made like one. Its values fit each other as they are: no filter is
    // asked, and most rules leave them alone.
    static constexpr bool IsLoading(long lMode) { return lMode & kPresetFallback; }
    enum ERules : long { kFilterRules = 1, kUpdateRules = 2, kMouseRules = 4, kPresetRules = 8 };

    // Formats are printf's, with extensions: a leading 'r' rounds to steps of 0.2, 0.5 or 1 of the last digit, "#5.3"
    // shows 5 significant digits with at most 3 decimals, and exactly "%f" as many decimals as the scale needs.
    // lDigits: significant digits of the values, 0 for all, also with 'r'; negative: as many, but rounded to that power
    // of ten at most (-2: to hundreds).
    CCTRLController(char const* pName, char const* pShortName, char const* pUnit, long lMaxPosition,
                    CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    CCTRLController(char const* pName, CCTRLDelegate* pDelegate); // a placeholder, as for headings
    virtual ~CCTRLController();
    CCTRLController(const CCTRLController&) = delete;
    CCTRLController& operator=(const CCTRLController&) = delete;

    virtual void SetIndex(long lIndex) { m_lIndex = lIndex; }
    // pSender: the rule that makes the change and isn't asked itself, or null. lCause: index of the controller that
    // this change follows from, or -1.
    virtual void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                                  bool bFlag);
    virtual bool GetFaderPosEnabled(long lPosition) const { return lPosition >= 0 && lPosition <= m_lMaxPosition; }
    virtual bool SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource);
    // The same for changes that the plug-in makes by itself: all rules are asked and told, and kSourceLibrary is the
    // source
    bool SetValue(float fValue, long lMode = kModeHost) { return SetValue(fValue, lMode, nullptr, -1, kSourceLibrary); }
    void SetFaderPosition(long lPosition, long lMode = kModeHost)
    {
        SetFaderPosition(lPosition, lMode, nullptr, -1, kSourceLibrary, false);
    }
    virtual bool SetValueFromString(char const* pText, long lMode);
    virtual bool GetUnitString(char* pBuffer, unsigned long uSize);
    virtual bool MapFaderPosToValue(long lPosition, float& fValue) const;
    virtual bool MapValueToFaderPos(float fValue, long& lPosition) const;
    virtual bool MapStringToFaderPos(char const* pText, long& lPosition);
    bool MapTypedText(char const* pText, long& lPosition); // the same; tries the text without spaces around it first
    virtual bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition);
    virtual char const* MapFaderPosToShortString(long) const { return nullptr; }
    virtual bool SetFlag(int iBits);
    virtual bool ClrFlag(int iBits);
    virtual bool SetSync(bool, bool) { return false; }
    virtual char const* GetMenuPathForFaderPos(long) const { return nullptr; }

    void ChangeMouseState(bool bDown, CDEPDependency* pSender, long lCause);
    void SetPresetValue(float fValue, CDEPDependency* pSender = nullptr);
    void SetNeutralPosition(long lPosition);
    void SetNeutralValue(float fValue);
    void Deviate(float fPercent, long lMode); // a random step, up to half that share of the scale either way

    void AddDependency(CDEPDependency* pRule, long lMask);
    void RemoveDependency(CDEPDependency* pRule);
    bool HasDependencies() const;
    void MoveDependenciesTo(CCTRLController* pOther); // null: this controller only forgets its rules

    // The value of the position, or of position 0 when none was set. Any thread.
    float GetValue() const;
    // Makes the owner react to the value, on this thread and in its engine
    void PutInEffect(EventSource eSource = kSourceLibrary, bool bMoved = false);
    long GetPosition() const { return m_lPosition; } // negative: never set
    long GetMaxPosition() const { return m_lMaxPosition; }
    long GetIndex() const { return m_lIndex; }
    float GetPresetValue() const { return m_fPreset; }
    long GetNeutralPosition() const { return m_lNeutralPosition; } // -1: none
    int GetFlags() const { return m_iFlags; }
    bool CheckFlag(int iBits) const { return (m_iFlags & iBits) != 0; }
    void SetFlagsDirty(long lBits);
    int GetChangedFlags() const { return m_iChangedFlags; }
    void SetDirty(bool bDirty);
    bool IsDirty() const { return m_bDirty; }
    bool IsMouseDown() const { return m_bMouseDown; }
    CCTRLDelegate* GetDelegate() const { return m_pDelegate; }
    char const* GetFormat() const { return m_sFormat.c_str(); }
    bool ShowsPlusSign() const { return m_bPlusSign; }
    bool ValueLoadingBlockedByRestriction() const;

    char const* GetUnitString() const;
    void SetUnit(char const* pUnit) { m_pUnit = pUnit; }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue)
    {
        MakeValueString(pBuffer, uSize, fValue, nullptr);
    }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue, char const* pFormat);
    float RoundValue(float fValue) const;
    static bool ConvertStringToValue(char const* pText, float& fValue);
    bool IsSpecialText(char const* pText) const; // the special text, or its beginning, in any case
    void Description(bool bVerbose);

    // Set directly after construction
    float m_fSpecialValue = 0.0f; // shown as a text of its own, such as "Off"
    char const* m_pSpecialText = nullptr;
    uint64_t m_uRestrictionMask = kPartOfSound; // ERestriction
    bool m_bLoadSetsPreset = false;
    bool m_bSoftMute = false;                                   // its changes are heard after a short fade
    std::unique_ptr<CCTRLFaderposStringMapper> m_pStringMapper; // does all conversion between positions and texts
    std::unique_ptr<CCTRLValueStringFormatter> m_pFormatter;    // makes value texts and units

protected:
    CCTRLDelegate* m_pDelegate;
    void InvalidateValue(); // the same position has another value now
    void ShowAgain();       // editors show the value anew
    void Touch();           // marks the controller dirty, and tells the owner that values were touched
    bool m_bAutoDecimals = false;

private:
    static constexpr uint64_t kNoPosition = uint64_t(0xFFFFFFFF) << 32;
    void AdjustValueString(char const* pIn, char* pOut, unsigned long uSize);
    void FindDecimals();
    bool FindShown(float fNumber, long& lPosition);

    TShared<long> m_lIndex{ -1 };
    long m_lMaxPosition;
    TShared<long> m_lPosition{ -1 };
    // The cached value and its position, in one word. With kNoPosition the lower half counts invalidations, so that no
    // reader stores a value that has become outdated while it computed it.
    mutable std::atomic<uint64_t> m_uCache{ kNoPosition };
    std::atomic<uint32_t> m_uInvalidations{ 0 }, m_uMoves{ 0 };
    TShared<bool> m_bMouseDown{ false }, m_bDirty{ true };
    TShared<int> m_iChangedFlags{ 0x30 };
    TShared<float> m_fPreset{ 0.0f };
    TShared<long> m_lNeutralPosition{ -1 };
    char const* m_pUnit;
    std::string m_sFormat;
    long m_lRoundDigits, m_lRoundCap;
    int m_iSignificant = 0, m_iMaxDecimals = 0;
    TShared<bool> m_bUnitSuppressed{ false }; // the last text was the special one: no unit behind it
    TShared<int> m_iFlags{ 0 };
    TShared<bool> m_bPlusSign;
    bool m_b125 = false;
    TShared<int> m_iDecimals{ -1 };            // for "%f"; found with the first text
    std::vector<CDEPDependency*> m_avRules[4]; // filter, update, mouse, preset
};
}
