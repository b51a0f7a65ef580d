/*
 * Keeps two lists of named wavetables in memory and loads both from property list files. Changes
 * go to the user's file alone: the list is read again from disk, changed in a copy and written,
 * and it replaces the one in memory only after the write has succeeded.
 */
#include "instruments/larkspur/WavetableStore.h"
#include "platform/PropertyLists.h"

using TTables = KolxRef<__KolxDictionary const>;

static TTables NoTables() { return TTables::Adopt(__KolxDictionary::CreateMutable()); }

// A missing file is an empty list. Null: there is one, but it can't be read.
static TTables ReadTables(CFileRef const& file)
{
    if (!file.IsValid() || !file.Exists())
        return NoTables();
    const auto pTree = KolxRef<KolxObject const>::Adopt(
        static_cast<KolxObject const*>(KolxPListCreateFromPath(file.ExpandedPath(), false)));
    return TTables(KolxCast<__KolxDictionary>(pTree.Get()));
}

CWavetableStore::CWavetableStore() : m_pSupplied(NoTables()), m_pUser(NoTables()) {}

void CWavetableStore::Open(CFileRef const& supplied, CFileRef const& user)
{
    m_UserFile = user;
    // If one file exists but can't be read, its list stays as it was and the other is still
    // loaded.
    for (auto [pFile, pTables] : { std::pair(&supplied, &m_pSupplied), { &user, &m_pUser } })
        if (TTables p = ReadTables(*pFile))
            *pTables = p;
}

bool CWavetableStore::Change(std::string const& sName, __KolxDictionary const* pTable)
{
    const TTables pNow = ReadTables(m_UserFile); // another instance may have changed it
    if (!m_UserFile.IsValid() || !pNow)
        return false;
    const auto pChanged = KolxAdopt(__KolxDictionary::CreateMutableCopy(pNow.Get()));
    pChanged->Set(sName.c_str(), pTable);
    // The folder may not exist before the first save.
    CFileUtilCreateDir(m_UserFile.Parent(), 0755);
    if (!KolxPListWritePath(pChanged.Get(), m_UserFile.ExpandedPath(), kPListXML))
        return false;
    m_pUser = pChanged;
    return true;
}
