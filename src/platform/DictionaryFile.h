#pragma once
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include <string>
#include <vector>

std::string MakeUUID(); // random, 36 characters

// Named dictionaries in a property-list file, as a library that several plug-ins read and add to
class CDictionaryFile
{
public:
    bool Open(CFileRef const& file);
    // Again. A missing file is an empty one. False: there is something that can't be read; the list stays as it is.
    bool Read();
    // Adds, replaces or, with null, removes an entry of the file as it is now: others may have changed it. False: it
    // can't be read or written; file and list are as before.
    bool Change(std::string const& sName, __KolxDictionary const* pEntry);

    __KolxDictionary const& All() const { return *m_pEntries; }
    __KolxDictionary const* Find(std::string const& sName) const // null: none of that name
    {
        return KolxCast<__KolxDictionary>(m_pEntries->Get(sName.c_str()));
    }
    std::string Path() const { return m_File.ExpandedPath(); }
    std::vector<std::string> Names() const; // of all that are dictionaries, in the order in which people look for them

protected:
    CFileRef m_File;

private:
    using TEntries = KolxRef<__KolxDictionary const>;
    TEntries ReadFile() const;
    TEntries m_pEntries = TEntries::Adopt(__KolxDictionary::CreateMutable());
};
