#pragma once
#include <string>
#include <vector>

class CArguments;
struct TPlugInEntry;

// A command of the program. Each lies in a file of its own, is declared here and listed in Main.cpp.
struct TCommand
{
    char const* m_pName;
    char const* m_pUsage;                                   // what stands behind the name; further lines as they are
    void (*m_pRun)(const std::vector<std::string>& vWords); // throws TUsageError or TFailure
    char const* m_pHelp = "";                               // what its options do
    char const* m_pMoreHelp = "";                           // and those that it shares with others
};
extern const TCommand kListCommand, kShowCommand, kRenderCommand, kPlayCommand, kAnalyzeCommand, kStretchCommand,
    kSeparateCommand;

// "play" with a plug-in that is found already
void Play(const TPlugInEntry& entry, const CArguments& arguments);
