/*
 * Reports unreadable files to the user, either one through the plug-in's own alert or several in
 * one common alert. For several, the caller keeps the list between calls, and only files missing
 * from it are told.
 */
#include "framework/FileError.h"
#include "framework/PlugInShell.h"
#include "framework/RuntimeFeatures.h"
#include "platform/FileRef.h"
#include "platform/Notifications.h"
#include <algorithm>

inline namespace vxdsp {

void FileError(CPlugInShell& plugIn, CFileRef const& file)
{
    char acName[200] = "";
    file.GetFileName(acName, sizeof acName);
    plugIn.LocalizableAlert(KolxAdopt(KolxStringCreate("The file could not be read.")).Get(),
                            KolxAdopt(KolxStringCreate(acName)).Get(), CPlugInShell::kTextsAsTheyAre);
}

void TellUnreadableFiles(std::vector<CFileRef> vFiles, std::vector<CFileRef>& vTold)
{
    std::string sPaths;
    for (CFileRef const& file : vFiles)
        if (std::find(vTold.begin(), vTold.end(), file) == vTold.end())
            sPaths += (sPaths.empty() ? "" : "\n") + std::string(file.GetPath());
    // Replaced even if no alert appears. A file absent from this call drops out, so it is told
    // again if it fails later.
    vTold = std::move(vFiles);
    if (!sPaths.empty() && !CRuntimeFeatures::m_bMustSuppressDialogs)
        ShowAlert(AlertLevel::Note, "These sounds could not be read:", sPaths.c_str(), "OK", 10.0);
}
}
