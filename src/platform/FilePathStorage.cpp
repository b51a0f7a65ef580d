/*
 * Keeps a file reference together with a path text, moves such references to new locations by a
 * map, and stores them in property lists. What CreatePList writes under "file" and "text",
 * SetFromPList reads back, and either of the two is enough to restore an object.
 */
#include "platform/FilePathStorage.h"

inline namespace vxdsp {

static std::string WithoutSlash(std::string s)
{
    if (s.ends_with('/'))
        s.pop_back();
    return s;
}

CFilePathStorage CFilePathStorage::TranslateAccordingToMap(CFileRef const& file, __KolxDictionary const* pMap)
{
    const std::string sPath = file.GetPath() ? file.GetPath() : "";
    std::string sOld, sNew;
    if (pMap)
        pMap->ForEach([&](void const* pKey, void const* pValue) {
            __KolxString const* const pOld = KolxCast<__KolxString>(pKey);
            __KolxString const* const pNew = KolxCast<__KolxString>(pValue);
            if (!pOld || !pNew)
                return;
            const std::string s = WithoutSlash(pOld->Text());
            // The added slash keeps "/old" from fitting "/older/x". With "/old" and "/old/a" in
            // the map, "/old/a/x.wav" takes the second, and its "/x.wav" is appended to the new
            // path.
            if (s.size() > sOld.size() && (sPath == s || sPath.starts_with(s + "/"))) {
                sOld = s;
                sNew = WithoutSlash(pNew->Text());
            }
        });
    if (sOld.empty())
        return CFilePathStorage(file);
    sNew += sPath.substr(sOld.size());
    return CFilePathStorage(CFileRef(sNew.c_str()), sNew.c_str());
}

__KolxDictionary* CFilePathStorage::CreatePList(int) const
{
    __KolxDictionary* const pList = __KolxDictionary::CreateMutable();
    if (__KolxData* const pFile = CreateBinaryPList())
        pList->Put("file", pFile);
    pList->Put("text", KolxStringCreate(m_sText));
    return pList;
}

bool CFilePathStorage::SetFromPList(void const* p)
{
    __KolxDictionary const* const pList = KolxCast<__KolxDictionary>(p);
    __KolxString const* const pText = pList ? KolxCast<__KolxString>(pList->Get("text")) : nullptr;
    __KolxData const* const pFile = pList ? KolxCast<__KolxData>(pList->Get("file")) : nullptr;
    // A local reference, so that this object stays untouched until the list has proved usable;
    // with only a text, it remains empty.
    CFileRef file;
    if (!file.SetFromBinaryPList(pFile, false) && !pText)
        return false;
    // A path that isn't valid UTF-8 was stored without a text
    *this = CFilePathStorage(file, pText ? pText->Text().c_str() : file.GetPath());
    return true;
}
}
