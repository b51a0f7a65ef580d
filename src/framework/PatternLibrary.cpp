/*
 * Merges two files of named patterns into one numbered list for menus, and changes only the
 * user's. Open comes first; Entries then builds the list that ValueOfUserPattern searches. After
 * ChangeOrAlert an older list holds stale pointers and has to be built anew.
 */
#include "framework/PatternLibrary.h"
#include "framework/BundleTools.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

void CPatternLibrary::Open(char const* pFolder, char const* pName, char const* pOurFolder, bool bUser)
{
    const std::string sFile = std::string(pName) + ".plist";
    CFileRef factory, user;
    StandardFolder(2, 3, pFolder, factory);
    factory.AddToPath(sFile.c_str());
    // Our bundle is searched only if the host has no such file. If both lack it, m_Factory isn't
    // opened.
    if (factory.IsFile() || SetFileRefToDataFileInBundle(factory, pName, "plist", pOurFolder))
        m_Factory.Open(factory);
    StandardFolder(0, 3, pFolder, user);
    user.AddToPath(sFile.c_str());
    if (bUser)
        m_User.Open(user);
}

std::vector<CPatternLibrary::TEntry> CPatternLibrary::Entries(char const* pFactorySubmenu,
                                                              bool (*pIsPattern)(void const*)) const
{
    std::vector<TEntry> vEntries;
    // Only entries that are kept use up a number: if the second of three factory patterns is left
    // out, the others get 10000 and 10001.
    const auto add = [&](CDictionaryFile const& file, char const* pSubmenu, float fValue) {
        for (std::string const& sName : file.Names())
            if (__KolxDictionary const* const p = file.Find(sName); !pIsPattern || pIsPattern(p))
                vEntries.push_back({ sName, pSubmenu, fValue++, p });
    };
    add(m_Factory, pFactorySubmenu, kFirstFactoryPattern);
    add(m_User, "User", kFirstUserPattern);
    return vEntries;
}

float CPatternLibrary::ValueOfUserPattern(std::vector<TEntry> const& vEntries, std::string const& sName, float fNone)
{
    // The limit passes over factory patterns of the same name.
    for (TEntry const& entry : vEntries)
        if (entry.m_fValue >= kFirstUserPattern && entry.m_sName == sName)
            return entry.m_fValue;
    return fNone;
}

std::string CPatternLibrary::FreeName(std::string const& sName) const
{
    std::string sFree = sName;
    // Numbers are added to the original name, so after "Pad" and "Pad-1" comes "Pad-2", not
    // "Pad-1-1".
    for (int i = 1; m_User.All().Get(sFree.c_str()); ++i)
        sFree = sName + "-" + std::to_string(i);
    return sFree;
}

bool CPatternLibrary::ChangeOrAlert(CPlugInShell* pShell, std::string const& sName, __KolxDictionary const* pPattern)
{
    if (m_User.Change(sName, pPattern))
        return true;
    const std::string sMessage = "The file \"" + m_User.Path() + "\" can't be read or written. It stays as it is.";
    // The adopted strings live until the call has returned.
    pShell->LocalizableAlert(KolxAdopt(KolxStringCreate("The user patterns could not be changed.")).Get(),
                             KolxAdopt(KolxStringCreate(sMessage)).Get(), CPlugInShell::kTextsAsTheyAre);
    return false;
}
}
