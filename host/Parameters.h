#pragma once
#include "platform/PlugInTypes.h"
#include <string>
#include <utility>
#include <vector>

class CHostedPlugIn;
class CPlugInShell;

// One parameter as a person reads it
struct TParameter
{
    struct TEntry
    {
        long m_lPosition;
        std::string m_sText;
        float m_fValue;
    };
    long m_lIndex;
    std::string m_sName, m_sShortName, m_sGroup, m_sUnit, m_sKind, m_sDefaultText;
    float m_fMin, m_fMax, m_fValue; // the ends of the scale, the first one first, and as it stands: what can be set
    std::string m_sRange;           // both ends as the parameter shows them
    long m_lPositions;              // the last one
    long m_lFlags;
    std::vector<TEntry> m_vEntries; // of a menu
    bool IsReadOut() const;         // only shows something
};
std::vector<TParameter> ListParameters(CPlugInShell& plugIn);

// By index or name (Group/Name where names repeat), without regard to case. Of menus with one name, the one that has
// the value is meant. Throws TUsageError.
long FindParameter(CPlugInShell& plugIn, const std::string& sKey, const std::string& sValue);
// The value is a number as the parameter shows it, or a text that it shows, as a menu entry. Throws TUsageError that
// says what would be right.
void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource);
