#pragma once
#include "Parameters.h"

// Parameters of plug-ins that have no controller objects: what the plug-in answers when a host asks for them. Hidden
// ones can be set, but aren't listed.
bool IsAskedParameter(CPlugInShell& plugIn, long lIndex); // false: there is a controller, or no such parameter
bool IsListed(CPlugInShell& plugIn, long lIndex);
TParameter AskForParameter(CPlugInShell& plugIn, long lIndex);
std::string AskForName(CPlugInShell& plugIn, long lIndex);
std::string AskForGroup(CPlugInShell& plugIn, long lIndex);
// The position that shows a text, a menu entry or a number with or without its unit; -1 when there is none
long AskForPosition(CPlugInShell& plugIn, const TParameter& parameter, const std::string& sText);
