#pragma once
#include "framework/DSPLibLoader.h"
#include <string>

struct TParameter;

// Finds the fader position at which a parameter shows what a person types. It asks the plug-in in the way of editors,
// because the calls for hosts leave out what only editors reach.

struct TShown
{
    bool m_bThere = false;
    std::string m_sText, m_sUnit;
    float m_fValue = 0.0f;
    std::string All() const { return m_sText + (m_sText.empty() || m_sUnit.empty() ? "" : " " + m_sUnit); }
};
TShown ShownAt(CPlugInShell& plugIn, long lIndex, long lPosition);

// Fills in unit, ends and value of a parameter that isn't a menu
void DescribeScale(CPlugInShell& plugIn, TParameter& p);

struct TPlace
{
    long m_lPosition = -1; // -1: no position shows the text
    bool m_bOther = false; // the position shows the nearest number, not the same one
};
TPlace FindPlace(CPlugInShell& plugIn, const TParameter& p, const std::string& sText);
