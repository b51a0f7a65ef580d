#pragma once
#include "framework/DSPLibLoader.h"
#include <memory>
#include <string>
#include <vector>

// One plug-in of the library
struct TPlugInEntry
{
    long m_lIndex = -1; // position in the exported list; -1 for plug-ins outside the table
    long m_lID = 0, m_lSubID = 0;
    std::string m_sName, m_sCategory; // for a plug-in that this build lacks, the name of its class
    std::string m_sType;              // "effect", "instrument" or "midi"
    bool m_bBuilt = false;
    CPlugInShell* (*m_pFactory)() = nullptr;
    std::string m_sWhat = {}; // what it does, in a few words; may be empty

    std::unique_ptr<CPlugInShell> Create() const; // null if this build lacks it
    std::string Number() const;                   // the identifier: "154" or, with a sub-identifier, "213:20"
    std::string Label() const { return Number() + " " + m_sName; }
};

enum class EHostKind : int { Main = 1, Live = 8, Desktop = 32, Mobile = 64, All = 0x69 };

// Initialises the library for a kind of host and lists the plug-ins that it offers, in list order
std::vector<TPlugInEntry> ListPlugIns(EHostKind eHost);
// Instruments that hosts create by functions of their own: Quasar and Sample Quasar
std::vector<TPlugInEntry> ListInstruments();
// These instruments, and plug-ins with an exported factory but no row in the table: templates and development plug-ins
std::vector<TPlugInEntry> ListUnlistedPlugIns();
// A line for each identifier that plug-ins with different names share: settings of one would load in the others
std::vector<std::string> SharedIdentifiers(const std::vector<TPlugInEntry>& vEntries);

// Finds a plug-in by identifier ("154"), identifier and sub-identifier ("213:20") or name without regard to case. Looks
// through every host's list, then through the unlisted ones. Throws TUsageError if none or several fit.
TPlugInEntry FindPlugIn(const std::string& sText);
// What to type for it on a command line: the name, quoted if it has spaces, or the identifier if names repeat
std::string NameToType(const TPlugInEntry& entry);
