#pragma once
#include <string>
#include <utility>
#include <vector>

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
    float m_fMin, m_fMax, m_fValue; // at the first and last position, and as it stands
    std::string m_sRange;           // both ends as the parameter shows them
    long m_lPositions;              // the last one
    long m_lFlags;
    std::vector<TEntry> m_vEntries; // of a menu
};
std::vector<TParameter> ListParameters(CPlugInShell& plugIn);

// "KEY=VALUE": KEY is an index or a name (Group/Name where names repeat), VALUE a number as the parameter shows it, or
// a text that it shows, as a menu entry. Throws TUsageError that says what would be right.
void SetParameter(CPlugInShell& plugIn, const std::string& sSetting);
