#pragma once
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include <string>
#include <vector>

inline namespace vxdsp {

std::string MakeUUID(); // random, 36 characters

// Named dictionaries in a property-list file: a library that several plug-ins read and add to
class CDictionaryFile
{
public:
    bool Open(CFileRef const& file);
    // Reads the file again. A missing file counts as empty. False: the file can't be read; the list stays as it is.
    bool Read();
    // Adds, replaces or, with null, removes an entry. It reads the file first, because others may have changed it.
    // False: the file can't be read or written; file and list are as before.
    bool Change(std::string const& sName, __KolxDictionary const* pEntry);

    __KolxDictionary const& All() const { return *m_pEntries; }
    __KolxDictionary const* Find(std::string const& sName) const // null: no entry has this name
    {
        return KolxCast<__KolxDictionary>(m_pEntries->Get(sName.c_str()));
    }
    std::string Path() const { return m_File.ExpandedPath(); }
    std::vector<std::string> Names() const; // of all entries that are dictionaries, sorted as people expect

private:
    using TEntries = KolxRef<__KolxDictionary const>;
    TEntries ReadFile() const;
    CFileRef m_File;
    TEntries m_pEntries = TEntries::Adopt(__KolxDictionary::CreateMutable());
};
}
