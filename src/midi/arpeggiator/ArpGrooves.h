#pragma once
#include "midi/arpeggiator/ArpNotes.h"
#include "platform/DictionaryFile.h"
#include <optional>
#include <string>
#include <vector>

inline namespace vxdsp {

// Rhythms as the user stores them. A groove is a dictionary of "Version", "ActiveSteps", "UUID" and "Steps".
using TArpGroove = std::vector<CArpStep>;

KolxRef<__KolxDictionary> MakeGrooveDict(TArpGroove const& groove, int iActiveSteps, std::string const& sUUID = "");
std::optional<TArpGroove> ReadGrooveDict(__KolxDictionary const* pGroove); // none: it isn't one
bool HasGrooveVersion(__KolxDictionary const* pGroove);
int ActiveStepsOfGroove(__KolxDictionary const* pGroove);
std::string UUIDOfGroove(__KolxDictionary const* pGroove); // empty: none
int CountGrooveSteps(TArpGroove const& groove);            // as "ActiveSteps" counts: cut to whole steps after each one

// pGroove null: removes the pattern. An unreadable file is kept under another name. False: the file was not written.
bool StoreGroove(CDictionaryFile& library, std::string const& sName, __KolxDictionary const* pGroove);
}
