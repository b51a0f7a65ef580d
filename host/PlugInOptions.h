#pragma once
#include "HostedPlugIn.h"
#include <string>
#include <vector>

class CArguments;
class CSoundReader;

// What the commands that play through a plug-in have in common
extern char const kPlayingHelp[];
std::vector<std::string> PlayingOptions(std::vector<std::string> vOwn); // with those of this page
CHostedPlugIn::TSetup SetupOf(const CArguments& arguments);             // --block, --tempo, --quality, --io
// Refuses results that would replace what the command reads, or each other
void CheckResults(const CArguments& arguments);
// --side-chain, or null; fits the set-up to it
std::unique_ptr<CSoundReader> OpenSideChain(const CArguments& arguments, CHostedPlugIn::TSetup& setup);
// --file, --settings, then each --set, now or at its time
void ApplySettings(const CArguments& arguments, CHostedPlugIn& hosted, const CHostedPlugIn::TSong& song);
void CheckScript(CHostedPlugIn& hosted); // after it has played: throws TFailure for a user's script that doesn't work
void CheckTimes(const CArguments& arguments, double dSeconds);          // refuses a --set after the end
void FinishPlaying(const CArguments& arguments, CHostedPlugIn& hosted); // --save-settings and --time
// Says so when the result ends while its sound still rings. The option that helps stands at dSeconds now.
void CheckEnd(CHostedPlugIn& hosted, const std::string& sResult, char const* pOption, double dSeconds);

// The notes go to the plug-in, with their file's tempo unless --tempo says otherwise
TNotes PlayNotes(const CArguments& arguments, const std::string& sNotes, CHostedPlugIn& hosted);
// Refuses the name of a file that holds no WAV sound
void CheckSoundName(const std::string& sPath);
