#pragma once
#include "framework/DSPLibLoader.h"
#include "platform/PlugInTypes.h"
#include <map>
#include <string>
#include <vector>

class CHostedPlugIn;

// One parameter as a person reads it. Every text that it shows can also be used to set it.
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
    std::string m_sUnit;             // the unit in which a number alone is read
    std::string m_sText, m_sDefault; // its current text, and that of the default
    std::string m_sRange;            // both ends as the parameter shows them, or a menu's entries
    float m_fMin, m_fMax;            // values at both ends, for printing; the first position's first
    float m_fValue, m_fDefault;      // the current value and the default, for printing
    bool m_bInUnit = true;           // whether these four numbers are in m_sUnit
    long m_lPositions;               // the last position
    long m_lFlags;
    std::vector<TEntry> m_vEntries; // entries of a menu
    bool IsReadOut() const;         // whether it only shows something
    bool IsForHosts() const;        // whether hosts can reach it now
    bool IsInSemitones() const;     // although its unit is "s", as old instruments write it
};
// Positions of all parameters, by index. Choosing a menu entry may bring another parameter, or another scale.
struct TPosition
{
    std::string m_sName, m_sShown;
    long m_lPosition;
};
using TPositions = std::map<long, TPosition>;
TPositions PositionsOf(CPlugInShell& plugIn);
// pDefaults null: the defaults are the current positions. Parameters that came later have the plug-in's own default.
std::vector<TParameter> ListParameters(CPlugInShell& plugIn, TPositions const* pDefaults = nullptr);

// Names the parameters that were set and have another value in a plug-in that has loaded the setting, except macros. It
// may change values of that plug-in.
std::vector<std::string> ListUnsaved(CHostedPlugIn& hosted, CPlugInShell& loaded);

// By index or name (Group/Name where names repeat), without regard to case. If several have the name, the one that can
// have the value is taken. Throws TUsageError.
long FindParameter(CHostedPlugIn& hosted, const std::string& sKey, const std::string& sValue);
// sValue is what the parameter shows, a menu entry, or a number in any unit of its kind; the parameter gets the nearest
// number that it has. Throws TUsageError that says what would be right; the plug-in may be in any state then.
void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource);
