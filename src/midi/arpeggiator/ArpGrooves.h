#pragma once
#include "midi/arpeggiator/ArpNotes.h"
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include <optional>
#include <string>
#include <vector>

// Rhythms as the user stores them. A groove is a dictionary of "Version", "ActiveSteps", "UUID" and "Steps".
using TGroove = std::vector<CArpStep>;

KolxRef<__KolxDictionary> MakeGrooveDict(TGroove const& groove, int iActiveSteps, std::string const& sUUID = "");
std::optional<TGroove> ReadGrooveDict(__KolxDictionary const* pGroove); // none: it isn't one
bool HasGrooveVersion(__KolxDictionary const* pGroove);
int ActiveStepsOfGroove(__KolxDictionary const* pGroove);
std::string UUIDOfGroove(__KolxDictionary const* pGroove); // empty: none
std::string MakeUUID();
int CountGrooveSteps(TGroove const& groove); // as "ActiveSteps" counts them: in whole steps at every point

// Named grooves in a file
class CGrooveLibrary
{
public:
    void Open(CFileRef const& file) { m_File = file; }
    bool Read(); // false: there is something that can't be read
    // Null removes it. An unreadable file is kept under another name. False: the file was not written
    bool Store(char const* pName, __KolxDictionary const* pGroove);
    __KolxDictionary const* Find(char const* pName) const { return KolxCast<__KolxDictionary>(m_pGrooves->Get(pName)); }
    std::vector<std::string> Names() const; // sorted

private:
    CFileRef m_File;
    KolxRef<__KolxDictionary> m_pGrooves = KolxAdopt(__KolxDictionary::CreateMutable());
};
