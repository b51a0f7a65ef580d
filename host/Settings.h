#pragma once
#include "framework/DSPLibLoader.h"
#include <set>
#include <string>

// A plug-in's setting in a file: the bytes that it gives to a host, or, if there is a dictionary too, a property list
// of both parts. These functions throw TFailure.
void LoadSettings(CPlugInShell& plugIn, const std::string& sPath, const std::string& sContent);
// Throws TUsageError if the file is something else, which would be replaced
void CheckIsSetting(const std::string& sPath);
// Answers the content, and tells the user where files lie that were written with it
std::string SaveSettings(CPlugInShell& plugIn, const std::string& sPath);
std::set<std::string> FilesOf(CPlugInShell& plugIn); // files that the plug-in plays
