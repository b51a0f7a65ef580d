#pragma once
#include "platform/PlugInTypes.h"
#include <map>
#include <string>
#include <vector>

class CHostedPlugIn;
class CPlugInShell;

// One parameter as a person reads it. What it shows can be set.
struct TParameter
{
    struct TEntry
    {
        long m_lPosition;
        std::string m_sText;
        float m_fValue;
    };
    long m_lIndex;
    std::string m_sName, m_sShortName, m_sGroup, m_sKind;
    std::string m_sUnit;             // that a number alone is read in
    std::string m_sText, m_sDefault; // as it stands, and by default
    std::string m_sRange;            // both ends as the parameter shows them
    float m_fMin, m_fMax;            // to be printed: the ends, the first one first
    float m_fValue, m_fDefault;      // the same, as it stands and by default
    bool m_bInUnit = true;           // all four are
    long m_lPositions;               // the last one
    long m_lFlags;
    std::vector<TEntry> m_vEntries; // of a menu
    bool IsReadOut() const;         // only shows something
    bool IsForHosts() const;        // they see it now
    bool IsInSemitones() const;     // although its unit is "s", as old instruments write
};
// Where parameters stand, by index. A choice may bring another one, or another scale.
struct TPosition
{
    std::string m_sName, m_sShown;
    long m_lPosition;
};
using TPositions = std::map<long, TPosition>;
TPositions PositionsOf(CPlugInShell& plugIn);
// Without defaults, they are where they stand; what came later has the plug-in's own
std::vector<TParameter> ListParameters(CPlugInShell& plugIn, TPositions const* pDefaults = nullptr);

// Names those that were set and stand elsewhere in a plug-in that has loaded the setting. Leaves that one as it falls.
std::vector<std::string> ListUnsaved(CHostedPlugIn& hosted, CPlugInShell& loaded);

// By index or name (Group/Name where names repeat), without regard to case. Of several with one name, the one that can
// have the value is meant. Throws TUsageError.
long FindParameter(CHostedPlugIn& hosted, const std::string& sKey, const std::string& sValue);
// The value is what the parameter shows, a menu entry or a number in any unit of its kind; of numbers, the nearest one
// that it has. Throws TUsageError that says what would be right.
void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource);
