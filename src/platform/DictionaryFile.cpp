/*
 * Keeps the dictionary of a property-list file in memory and in step with the disk. A read
 * replaces the copy in memory if it succeeds. A change goes through a fresh read, a mutable copy
 * and the disk before the copy in memory follows. Open comes first, because without a file there
 * is nothing to write to.
 */
#include "platform/DictionaryFile.h"
#include "platform/PropertyLists.h"
#include "platform/Random.h"
#include <algorithm>
#include <cstdio>

inline namespace vxdsp {

std::string MakeUUID()
{
    const uint32_t a[] = { PlatformRandom32(), PlatformRandom32(), PlatformRandom32(), PlatformRandom32() };
    char aText[40];
    // Sets the fixed bits of a random (version 4) UUID: the third group begins with 4, and 0x8000
    // with 14 random bits makes the fourth one 8000 to BFFF. The 36 characters and the final zero
    // fit into 40.
    std::snprintf(aText, sizeof aText, "%08X-%04X-4%03X-%04X-%04X%08X", a[0], a[1] >> 16, a[1] & 0xFFF,
                  0x8000 | (a[2] >> 16 & 0x3FFF), a[2] & 0xFFFF, a[3]);
    return aText;
}

bool CDictionaryFile::Open(CFileRef const& file)
{
    m_File = file;
    return Read();
}

// Null: the file can't be read
CDictionaryFile::TEntries CDictionaryFile::ReadFile() const
{
    if (!m_File.IsValid() || !m_File.Exists())
        return TEntries::Adopt(__KolxDictionary::CreateMutable());
    const auto pTree = KolxRef<KolxObject const>::Adopt(
        static_cast<KolxObject const*>(KolxPListCreateFromPath(m_File.ExpandedPath(), false)));
    return TEntries(KolxCast<__KolxDictionary>(pTree.Get()));
}

bool CDictionaryFile::Read()
{
    const TEntries pEntries = ReadFile();
    if (pEntries)
        m_pEntries = pEntries;
    return bool(pEntries);
}

bool CDictionaryFile::Change(std::string const& sName, __KolxDictionary const* pEntry)
{
    const TEntries pNow = ReadFile();
    // ReadFile gives an empty dictionary for an invalid reference, so validity needs its own test.
    if (!m_File.IsValid() || !pNow)
        return false;
    const auto pChanged = KolxAdopt(__KolxDictionary::CreateMutableCopy(pNow.Get()));
    pChanged->Set(sName.c_str(), pEntry);
    CFileUtilCreateDir(m_File.Parent(), 0755);
    if (!KolxPListWritePath(pChanged.Get(), m_File.ExpandedPath(), kPListXML))
        return false;
    // The write has succeeded by now; any earlier return leaves the old list in place.
    m_pEntries = pChanged;
    return true;
}

std::vector<std::string> CDictionaryFile::Names() const
{
    std::vector<KolxRef<__KolxString const>> vNames;
    m_pEntries->ForEach([&](void const* pKey, void const* pValue) {
        if (KolxCast<__KolxString>(pKey) && KolxCast<__KolxDictionary>(pValue))
            vNames.emplace_back(KolxCast<__KolxString>(pKey));
    });
    std::sort(vNames.begin(), vNames.end(),
              [](auto const& a, auto const& b) { return KolxStringCompareLocalized(a.Get(), b.Get()) < 0; });
    std::vector<std::string> vTexts;
    for (auto const& pName : vNames)
        vTexts.push_back(pName->Text());
    return vTexts;
}
}
