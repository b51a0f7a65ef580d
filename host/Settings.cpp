/*
 * Moves a plug-in's setting between the plug-in and a file, in one of two forms: the plug-in's
 * bare bytes, or a property list that holds them as "blob" beside a "dictionary". ContentOf
 * chooses the form when saving and LoadSettings recognises it when loading, so both must agree on
 * the two keys. SaveSettings also compares the plug-in's files before and after, to tell the user
 * about those that came with the save.
 */
#include "Settings.h"
#include "Errors.h"
#include "ResultFile.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/PropertyLists.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <map>
#include <set>

void LoadSettings(CPlugInShell& plugIn, const std::string& sPath, const std::string& sContent)
{
    const auto pList = KolxAdopt(
        static_cast<KolxObject const*>(KolxPListCreateFromData(sContent.data(), long(sContent.size()), true)));
    __KolxDictionary const* pFile = KolxCast<__KolxDictionary>(pList.Get());
    __KolxData const* pBlob = pFile ? KolxCast<__KolxData>(pFile->Get("blob")) : nullptr;
    __KolxDictionary const* pDictionary = pFile ? KolxCast<__KolxDictionary>(pFile->Get("dictionary")) : nullptr;
    // Without a "blob", the content goes to the plug-in as it is, even if it parsed as a property
    // list, and the plug-in's status decides.
    const long lStatus =
        pBlob ? plugIn.SetSettings(pBlob->Bytes(), pBlob->Length(), 0, const_cast<__KolxDictionary*>(pDictionary))
              : plugIn.SetSettings(sContent.data(), long(sContent.size()), 0, nullptr);
    if (lStatus != 0)
        throw TFailure(sPath + " is no setting of this plug-in (status " + std::to_string(lStatus) + ")");
}

// Whether it is a setting of any plug-in
static bool IsSetting(const std::string& s)
{
    using namespace QuasarSharedLib2;
    const auto pList = ReadPList(s.data(), long(s.size()));
    __KolxDictionary const* const pFile = KolxCast<__KolxDictionary>(pList.Get());
    const QVR_SECTION_ID eText = QuasarSettingsLoader(s.data(), s.size()).getHeader();
    // GetPlugInIDFromSetting gets a pointer and no length, so the size is compared with the header
    // first.
    return (pFile && pFile->Get("blob")) || eText == kSectionQuasarPreset || eText == kSectionQuickQuasarPreset ||
           (s.size() >= sizeof(tSetHeader) && CPlugInShell::GetPlugInIDFromSetting(s.data()) != ~0u);
}

void CheckIsSetting(const std::string& sPath)
{
    std::error_code error;
    // A missing or empty file passes, as nothing would be lost. A pipe passes unread, because
    // reading would use up its data.
    if (std::filesystem::is_regular_file(sPath, error) && !std::filesystem::is_empty(sPath, error) &&
        !IsSetting(ReadWholeFile(sPath)))
        throw TUsageError("can't write " + sPath + ": that file is no setting, and would be lost");
}

std::set<std::string> FilesOf(CPlugInShell& plugIn)
{
    std::vector<CFileRef> vFiles;
    plugIn.GetUsedFiles(vFiles);
    std::set<std::string> paths;
    for (const CFileRef& file : vFiles)
        if (file.IsValid() && file.Exists())
            paths.insert(file.GetPath());
    return paths;
}

static std::string ContentOf(CPlugInShell& plugIn)
{
    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    // The first call has no buffer and serves to get the size; a negative answer counts as 0
    // instead of becoming a huge size_t.
    std::string sBlob(size_t(std::max(0L, plugIn.GetSettings(nullptr, pDictionary.Get()))), '\0');
    plugIn.GetSettings(sBlob.data(), pDictionary.Get());
    if (pDictionary->Count() == 0)
        return sBlob;
    const auto pFile = KolxAdopt(__KolxDictionary::CreateMutable());
    pFile->Put("blob", __KolxData::Create(sBlob.data(), long(sBlob.size())));
    pFile->Set("dictionary", pDictionary.Get());
    const auto pData = KolxAdopt(KolxPListCreateData(pFile.Get(), kPListXML));
    if (!pData)
        throw TFailure("this plug-in's setting can't be written to a file");
    return std::string(static_cast<char const*>(pData->Bytes()), size_t(pData->Length()));
}

std::string SaveSettings(CPlugInShell& plugIn, const std::string& sPath)
{
    // Must come before ContentOf, because a plug-in may write files of its own during GetSettings.
    const std::set<std::string> before = FilesOf(plugIn);
    const std::string sContent = ContentOf(plugIn);
    WriteWholeFile(sPath, sContent);
    std::map<std::string, int> written; // number of files by folder
    for (const std::string& s : FilesOf(plugIn))
        if (!before.contains(s))
            ++written[std::filesystem::path(s).parent_path().string()];
    // Goes to standard error, because the setting itself may go to standard output. New files
    // /a/x.wav and /a/y.wav give one line with "2 files" and /a.
    for (const auto& [sFolder, iCount] : written)
        std::fprintf(stderr, "vxhost: %s needs %d file%s that the plug-in wrote into %s\n", sPath.c_str(), iCount,
                     iCount == 1 ? "" : "s", sFolder.c_str());
    return sContent;
}
