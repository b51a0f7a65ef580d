#pragma once
#include <string>
#include <vector>

class CArguments;
struct TPlugInEntry;

// A command of the program. Each has a file of its own, is declared here and listed in Main.cpp.
struct TCommand
{
    char const* m_pName;
    char const* m_pUsage; // follows the name in the usage text; further lines are printed as they are
    void (*m_pRun)(const std::vector<std::string>& vWords); // throws TUsageError or TFailure
    char const* m_pHelp = "";                               // what its options do
    char const* m_pMoreHelp = "";                           // the help for options that it shares with other commands
};
extern const TCommand kListCommand, kShowCommand, kRenderCommand, kPlayCommand, kAnalyzeCommand, kStretchCommand,
    kSeparateCommand;

// Does "play" with a plug-in that was found already
void Play(const TPlugInEntry& entry, const CArguments& arguments);
