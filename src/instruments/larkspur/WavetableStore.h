#pragma once
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include <string>

// The wavetables that came with the synthesizer, and those that its user has saved, each in a file of its own
class CWavetableStore
{
public:
    CWavetableStore();
    void Open(CFileRef const& supplied, CFileRef const& user);

    __KolxDictionary const& Supplied() const { return *m_pSupplied; } // by name
    __KolxDictionary const& User() const { return *m_pUser; }

    // Adds, replaces or, with null, removes one. False: the file can't be read or written; it and the list are as
    // before.
    bool Change(std::string const& sName, __KolxDictionary const* pTable);

private:
    CFileRef m_UserFile;
    KolxRef<__KolxDictionary const> m_pSupplied, m_pUser;
};
