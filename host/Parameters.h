#pragma once
#include "platform/PlugInTypes.h"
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
    std::string m_sUnit;            // that a number alone is read in
    std::string m_sDefaultText;     // as it stands
    std::string m_sRange;           // both ends as the parameter shows them
    float m_fMin, m_fMax, m_fValue; // to be printed: the ends, the first one first, and as it stands
    bool m_bInUnit = true;          // they are
    long m_lPositions;              // the last one
    long m_lFlags;
    std::vector<TEntry> m_vEntries; // of a menu
    bool IsReadOut() const;         // only shows something
};
std::vector<TParameter> ListParameters(CPlugInShell& plugIn);

// By index or name (Group/Name where names repeat), without regard to case. Of several with one name, the one that can
// have the value is meant. Throws TUsageError.
long FindParameter(CPlugInShell& plugIn, const std::string& sKey, const std::string& sValue);
// The value is what the parameter shows, a menu entry or a number in any unit of its kind; of numbers, the nearest one
// that it has. Throws TUsageError that says what would be right.
void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource);
