#pragma once
#include "HostedPlugIn.h"
#include <string>

class CArguments;
struct TSound;

// What the commands that play through a plug-in have in common
CHostedPlugIn::TSetup SetupOf(const CArguments& arguments);            // --block, --tempo, --quality
void ApplySettings(const CArguments& arguments, CPlugInShell& plugIn); // --settings, then each --set
// The sound goes to OUT.wav, the second plain argument; then --save-settings and --time
void WriteResults(const CArguments& arguments, CHostedPlugIn& hosted, const std::string& sName, const TSound& output);
