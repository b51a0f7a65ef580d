#pragma once
#include "HostedPlugIn.h"
#include <string>
#include <vector>

class CArguments;
class CSoundReader;

// What the commands that play through a plug-in have in common
extern char const kPlayingHelp[];
std::vector<std::string> PlayingOptions(std::vector<std::string> vOwn); // adds the options of this file
CHostedPlugIn::TSetup SetupOf(const CArguments& arguments);             // --block, --tempo, --quality, --io
// Refuses results that would replace a file that the command reads, or each other. Only a setting may be saved over the
// one that was loaded.
void CheckResults(const CArguments& arguments);
// Opens --side-chain, or answers null; enters its channels in the set-up
std::unique_ptr<CSoundReader> OpenSideChain(const CArguments& arguments, CHostedPlugIn::TSetup& setup);
// Applies --file, --settings, then each --set, at once or at its time
void ApplySettings(const CArguments& arguments, CHostedPlugIn& hosted, const CHostedPlugIn::TSong& song);
void CheckScript(CHostedPlugIn& hosted); // after playing: throws TFailure if the user's script doesn't work
void CheckTimes(const CArguments& arguments, double dSeconds);          // refuses a --set after the end
void FinishPlaying(const CArguments& arguments, CHostedPlugIn& hosted); // --save-settings and --time
// Warns if the result ends while its sound still rings, unless it rings for ever. pOption is the option that would
// help; its value now is dSeconds.
void CheckEnd(CHostedPlugIn& hosted, const std::string& sResult, char const* pOption, double dSeconds);

// Sends the notes to the plug-in, with their file's tempo unless --tempo says otherwise
TNotes PlayNotes(const CArguments& arguments, const std::string& sNotes, CHostedPlugIn& hosted);
// Refuses file names that aren't for WAV sound
void CheckSoundName(const std::string& sPath);
