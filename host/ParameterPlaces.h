#pragma once
#include <string>

class CPlugInShell;
struct TParameter;

// Where on its fader a parameter shows what a person types. The plug-in answers as it answers editors: hosts' calls
// leave out what only editors reach.

struct TShown
{
    bool m_bThere = false;
    std::string m_sText, m_sUnit;
    float m_fValue = 0.0f;
    std::string All() const { return m_sText + (m_sText.empty() || m_sUnit.empty() ? "" : " " + m_sUnit); }
};
TShown ShownAt(CPlugInShell& plugIn, long lIndex, long lPosition);

// Unit, ends and value of a parameter that is no menu
void DescribeScale(CPlugInShell& plugIn, TParameter& p);

struct TPlace
{
    long m_lPosition = -1; // none shows that
    bool m_bOther = false; // it is the nearest number, but another one
};
TPlace FindPlace(CPlugInShell& plugIn, const TParameter& p, const std::string& sText);
