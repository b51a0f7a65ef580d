#pragma once
#include <set>
#include <string>

class CPlugInShell;

// A plug-in's setting in a file: the bytes it hands to a host, or, when it has more to say, a property list of both
// parts. Throw TFailure.
void LoadSettings(CPlugInShell& plugIn, const std::string& sPath, const std::string& sContent);
void CheckIsSetting(const std::string& sPath); // throws TUsageError when something else would be replaced
// Answers the content, and says where files lie that were written with it
std::string SaveSettings(CPlugInShell& plugIn, const std::string& sPath);
std::set<std::string> FilesOf(CPlugInShell& plugIn); // that it plays
