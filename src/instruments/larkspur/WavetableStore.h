#pragma once
#include "platform/DictionaryFile.h"

// Two files of wavetables: those that came with the synthesizer, and those that its user has saved
class CWavetableStore
{
public:
    void Open(CFileRef const& supplied, CFileRef const& user)
    {
        m_Supplied.Open(supplied);
        m_User.Open(user);
    }
    __KolxDictionary const& Supplied() const { return m_Supplied.All(); } // by name
    __KolxDictionary const& User() const { return m_User.All(); }

    // Adds, replaces or, with null, removes one. False: the file can't be read or written; it and the list are as
    // before.
    bool Change(std::string const& sName, __KolxDictionary const* pTable) { return m_User.Change(sName, pTable); }

private:
    CDictionaryFile m_Supplied, m_User;
};
