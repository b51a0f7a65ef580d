/*
 * Declares parameters that are chosen from a list of entries, and one that holds a text. A menu
 * has a fixed number of entries, which are named in the constructor or afterwards through
 * SetSelectionName. The base class works with positions, and the overridden mapping methods tie
 * these to values and texts. Derived menus differ in the entries they set up, except for
 * CCTRLMenuAutoAdapt, which also changes how a value is set.
 */
#pragma once
#include "params/CTRLController.h"
#include <utility>

inline namespace vxdsp {

class __KolxString;

// Chooses one of several named entries; a position is an entry
class CCTRLMenu : public CCTRLController
{
public:
    // Entries are named afterwards. With bOwnsNames the menu keeps copies, otherwise the caller's texts must last.
    CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, long lEntries, CCTRLDelegate* pDelegate,
              long lFlags, bool bOwnsNames);
    // The values are the positions 0, 1, 2 and so on.
    CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate, long lFlags,
              std::vector<char const*> vNames);
    // Each name comes with its value.
    CCTRLMenu(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate, long lFlags,
              std::vector<std::pair<char const*, float>> vEntries);

    void SetSelectionName(int iEntry, char const* pName, char const* pShortName, char const* pPath, float fValue,
                          bool bNotify);
    // Only for menus with names of their own
    void SetSelectionName(int iEntry, __KolxString const* pName, float fValue, bool bNotify);
    void SetSelectionValue(int iEntry, float fValue);
    // Addresses the entry by position, EnableValue by its exact value.
    void EnableSelection(int iEntry, bool bEnable, bool bNotify);
    bool EnableValue(float fValue, bool bEnable, bool bNotify, bool bFlag);
    void SetNoteNameSelections(long lFirstEntry); // twelve entries, the first one at lFirstEntry

    bool GetFaderPosEnabled(long lPosition) const override;
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    // May be null, as may the menu path.
    char const* MapFaderPosToShortString(long lPosition) const override;
    char const* GetMenuPathForFaderPos(long lPosition) const override;

private:
    struct TEntry
    {
        // Point either to the caller's texts or into m_apOwned, depending on m_bOwnsNames.
        TShared<char const*> m_pName{ nullptr }, m_pShortName{ nullptr }, m_pPath{ nullptr };
        // Name, short name and path, in this order; they stay null in a menu that doesn't own its
        // names.
        std::unique_ptr<std::string> m_apOwned[3];
        // An entry that has not been set up yet can therefore be found by values near -1.
        TShared<float> m_fValue{ -1.0f };
        TShared<bool> m_bEnabled{ true };
    };
    // Negative positions are tested first, because the cast would turn them into huge ones.
    bool Has(long lPosition) const { return lPosition >= 0 && size_t(lPosition) < m_vEntries.size(); }
    void ItemsChanged(bool bNotify, bool bFlag);

    // Never resized after construction, so positions keep their meaning.
    std::vector<TEntry> m_vEntries;
    bool m_bOwnsNames;
};

// Off is 0 and On is 1. It also carries the switch flag, which the other menus with two entries
// don't set themselves.
class CCTRLMenuOnOff : public CCTRLMenu
{
public:
    CCTRLMenuOnOff(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags = 0);
};
// The first text has the value 0, the second one 1. Neither is copied.
class CCTRLMenuToggle : public CCTRLMenu
{
public:
    CCTRLMenuToggle(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, char const* pFirst,
                    char const* pSecond, long lFlags = 0);
};
// Free is 0 and Sync is 1.
class CCTRLMenuSync : public CCTRLMenu
{
public:
    CCTRLMenuSync(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags = 0);
};
// Values 0 to 11, from C to B.
class CCTRLMenuNoteSelection : public CCTRLMenu
{
public:
    CCTRLMenuNoteSelection(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags = 0);
};
// None is 0, so the notes are one higher than in CCTRLMenuNoteSelection: C is 1 and B is 12.
class CCTRLMenuRootNoteSelection : public CCTRLMenu
{
public:
    CCTRLMenuRootNoteSelection(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate, long lFlags = 0);
};

// One entry, iAdaptable, takes over values that are 1 or more away from all entries. Two printf formats name it.
class CCTRLMenuAutoAdapt : public CCTRLMenu
{
public:
    CCTRLMenuAutoAdapt(char const* pName, char const* pShortName, char const* pUnit, long lEntries,
                       CCTRLDelegate* pDelegate, long lFlags, int iAdaptable, char const* pNameFormat,
                       char const* pShortNameFormat);
    // Values that are near an entry, including the adaptable one as it stands, go to the base
    // class without any change to the menu.
    bool SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) override;

private:
    // Position of the entry that is rewritten.
    int m_iAdaptable;
    char const *m_pNameFormat, *m_pShortNameFormat;
};

// Holds a text of plain characters instead of a number
class CCTRLText : public CCTRLController
{
public:
    CCTRLText(char const* pName, char const* pShortName, char const* pUnit, CCTRLDelegate* pDelegate,
              char const* pText);
    bool SetValueFromString(char const* pText, long lMode) override;
    bool MapFaderPosToValue(long, float& fValue) const override
    {
        fValue = 0.0f;
        return true;
    }
    // Accepts any number, as all of them lead to the single position.
    bool MapValueToFaderPos(float, long& lPosition) const override
    {
        lPosition = 0;
        return true;
    }
    // Only checks whether the text is allowed; SetValueFromString stores it.
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    // Empty until a text has been accepted.
    std::string m_sText;
};
}
