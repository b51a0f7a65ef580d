// Files that presets name, dialogs, and what the library's folders hold
#include "framework/BundleTools.h"
#include "platform/Bundles.h"
#include "platform/ContentFolders.h"
#include "platform/FilePathStorage.h"
#include "platform/Forever.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include "platform/Paths.h"
#include "quasar/PlayingThread.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <algorithm>
#include <map>

inline namespace vxdsp {

using F = QuasarSystemFeatures;

// bForce overrides only the silence under a test host; m_bMustSuppressDialogs and a null message
// win over it.
void QuasarBaseShell::showAlert(char const* pMessage, bool bForce) const
{
    if (m_bMustSuppressDialogs || (!bForce && isTestHost()) || !pMessage)
        return;
    // The text is copied because the alert may run after the caller's buffer is gone. The name is
    // captured as a bare pointer, so it has to outlive the queued call.
    const auto show = [pName = m_pName, sMessage = std::string(pMessage)] {
        ShowAlert(AlertLevel::Caution, pName, sMessage.c_str(), "OK", 10.0);
    };
    CTellingLater::Here() ? MainQueue::Async(show) : show();
}

int QuasarBaseShell::fileLoadDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder)
{
    char const* const pTitle = eTypes == kFileSource            ? "Load Quasar Source"
                               : eTypes == kFileMidi            ? "Import MIDI file"
                               : eTypes == kFileImpulseResponse ? "Load Impulse Response"
                                                                : "Load audio file";
    // Goes into the dialog with the folder and comes back with the user's choice. sPath is written
    // only on success and keeps its value when 0 is returned.
    CFileRef file(sFolder.c_str());
    if (!m_pHost || !m_pHost->OpenFileDialog(long(eTypes), 0, pTitle, nullptr, nullptr, &file) || !file.IsValid())
        return 0;
    sPath = file.GetPath();
    return 1;
}

int QuasarBaseShell::fileSaveDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder,
                                    std::string const& sName)
{
    // A saved sample's name is taken as it is; for the other types the extension is added below,
    // also to "Untitled".
    std::string sTitle = "Save Sample File", sFile = sName.empty() ? "Untitled.wav" : sName;
    if (eTypes != kFileSavedSample) {
        const std::string sExtension = F::fileExtensionForFileType(eTypes);
        sTitle = "Save " + sExtension + " File";
        sFile = VXPathUtils::addFilenameExtension(sName.empty() ? "Untitled" : sName, sExtension);
    }
    CFileRef file(VXPathUtils::addPathComponent(sFolder, sFile).c_str());
    if (!m_pHost || !m_pHost->SaveFileDialog(long(eTypes), sTitle.c_str(), &file) || !file.IsValid())
        return 0;
    sPath = file.GetPath();
    return 1;
}

void QuasarBaseShell::showInTrovel(char const* pPath)
{
    CFileRef file(pPath);
    ShowInScout(file);
}

std::string QuasarBaseShell::projectDirectory(QuasarProjDirType eType) const
{
    // The caller owns what GetProjectFile returns, hence the unique_ptr. Without a host or a
    // project the answer is an empty string.
    const std::unique_ptr<CFileRef> pProject(m_pHost ? m_pHost->GetProjectFile() : nullptr);
    return pProject ? F::projectDirectory(*pProject, eType) : "";
}

namespace {
// Results of the three functions below
enum EResolved : int { kFound, kHandledByHost, kNotFound };
// Kinds that hasTunerackSearchPrefix reports through iKind, as far as they matter here.
enum ESearchPrefix : int { kNoPrefix, kLibraryPrefix = 3, kPresetPrefix = 4 };
} // namespace

// With bNoCheck the candidate is the answer without a look at the disk. Otherwise sResult gets the
// path that doesPathExist reports, and stays untouched on kNotFound, which is why the callers
// first set it to the path they were given.
static int Existing(std::string const& sCandidate, std::string& sResult, bool bNoCheck)
{
    std::string sExisting;
    if (!bNoCheck && !F::doesPathExist(sCandidate, sExisting, false, false))
        return kNotFound;
    sResult = bNoCheck ? sCandidate : sExisting;
    return kFound;
}

int QuasarBaseShell::resolveResourcePath(std::string const& sPath, std::string& sResult, bool bEditorLibraries,
                                         bool bNoCheck)
{
    const std::string s = sPath; // a copy, because sResult may be sPath itself
    sResult = s;
    int iKind;
    const size_t uPrefix = VXPathClassifier::hasTunerackSearchPrefix(s, iKind);
    // Only the library prefix is cut off and replaced by the resource folder; a path of another
    // kind is tried as it stands.
    return Existing(iKind == kLibraryPrefix ? m_SystemFeatures.getResourcePath(s.substr(uPrefix), bEditorLibraries) : s,
                    sResult, bNoCheck);
}

int QuasarBaseShell::resolvePresetPath(std::string const& sPath, std::string& sResult, bool bNoCheck) const
{
    std::string sCandidate = sPath, sExisting;
    sResult = sPath;
    int iKind;
    const size_t uPrefix = VXPathClassifier::hasTunerackSearchPrefix(sCandidate, iKind);
    if (iKind == kPresetPrefix) {
        const std::string sRest = sCandidate.substr(uPrefix);
        sCandidate = VXPathUtils::addPathComponent(m_SystemFeatures.directoryForFactoryContent(kContentPresets), sRest);
        // The factory folder is looked up even with bNoCheck, because the choice between it and
        // the legacy folder depends on this. Only the legacy path can then be answered unchecked.
        if (F::doesPathExist(sCandidate, sExisting, false, false)) {
            sResult = bNoCheck ? sCandidate : sExisting;
            return kFound;
        }
        sCandidate = VXPathUtils::addPathComponent(m_SystemFeatures.directoryForLegacyContent(kContentPresets), sRest);
    }
    return Existing(sCandidate, sResult, bNoCheck);
}

int QuasarBaseShell::resolveSamplePath(std::string const& sPathGiven, std::string& sResult, bool bHostKind3,
                                       bool bInteractive, bool bQuiet, __KolxDictionary* pDictionary)
{
    const std::string sPath = sPathGiven; // a copy, because sResult may be sPathGiven itself
    sResult = sPath;
    // A budget of 0 ends the search before the disk is touched, so even a file that exists is not
    // found then.
    if (m_iSampleSearchBudget == 0 || sPath.empty())
        return kNotFound;
    // One report at most, until the flag is set again. The location is judged first, so a file
    // that exists outside the sample folders is reported too and still found below.
    if (!bQuiet && m_bReportMissingSample) {
        char const* const pFault = !m_SystemFeatures.isInFactoryLocation(sPath, kContentSamples)
                                       ? " is not located in an appropriate sample directory"
                                   : !F::doesPathExist(sPath, true) ? " was not located on first attempt"
                                                                    : nullptr;
        if (pFault) {
            showAlert(("Sample " + sPath + pFault).c_str(), false);
            m_bReportMissingSample = false;
        }
    }
    // A file that lies where the preset says needs no search
    if (std::string sExisting; F::doesPathExist(sPath, sExisting, true, false)) {
        sResult = sExisting;
        return kFound;
    }

    constexpr int kMayAsk = 1, kWithMessages = 2, kQuiet = 4, kSampler = 2, kHostSampler = 3;
    const int iAsk = m_bInteractiveSampleSearch && bInteractive && !bQuiet ? kMayAsk : 0;
    // Bits for the host: a search with messages passes 2, or 3 if it may also ask the user. A
    // quiet one passes 4 alone, since iAsk is 0 then.
    const int iMode = bQuiet ? kQuiet : kWithMessages;
    const auto ask = [&](std::string const& s, int iBits) {
        const CFileRef given(s.c_str());
        CFilePathStorage file(given);
        bool bHandled = false;
        // In a quiet search the host gets no place to say that it handled the file, so bHandled
        // stays false and the status alone decides.
        const int iStatus = m_pHost ? m_pHost->FindSampleFile(bHostKind3 ? kHostSampler : kSampler, file, iBits,
                                                              bQuiet ? nullptr : &bHandled, pDictionary)
                                    : -1;
        if ((iStatus != 0 && !bHandled) || !file.IsValid())
            return int(kNotFound);
        const std::string sFound = file.GetPath();
        if (!bHandled && !bQuiet) { // the host may be wrong
            std::string sExisting;
            if (!F::doesPathExist(sFound, sExisting, true, false))
                return int(kNotFound);
            sResult = sExisting;
            return int(kFound);
        }
        // Reached by a file that the host handled and by the result of a quiet search; neither is
        // checked on the disk.
        sResult = sFound;
        return int(bHandled ? kHandledByHost : kFound);
    };
    // Where content comes packed, samples may have been converted
    const std::string sExtension = VXPathUtils::filenameExtension(sPath);
    // Files that already have the "caf" extension or one of m_qsaFileExtensions get no second
    // attempt.
    const bool bAlternative =
        !bHostKind3 && m_SystemFeatures.m_zpmMode && m_SystemFeatures.m_zpmUseLiveDBSearch &&
        !VXPathUtils::isValidFilenameExtension(sExtension, { "caf" }, false) &&
        !VXPathUtils::isValidFilenameExtension(sExtension, m_SystemFeatures.m_qsaFileExtensions, false);
    // The user is asked in the last attempt only: "kick.wav" is first searched without asking,
    // then "kick.caf" with it. Without an alternative the first attempt is also the last.
    int iResult = ask(sPath, iMode | (bAlternative ? 0 : iAsk));
    if (iResult == kNotFound && bAlternative)
        iResult = ask(VXPathUtils::deleteFilenameExtension(sPath) + ".caf", iMode | iAsk);
    if (iResult != kNotFound)
        return iResult;
    if (iAsk)
        m_bInteractiveSampleSearch = false; // the user didn't find this one, and isn't asked for others
    // Only failures that aren't quiet cost budget. From 1 it falls to 0, and the next call gives
    // up at once; a negative budget is never counted down and so sets no limit.
    if (!bQuiet && m_iSampleSearchBudget > 0)
        --m_iSampleSearchBudget;
    return kNotFound;
}

// The library's folders

std::shared_ptr<TResourceFolder const> QuasarBaseShell::ScanResources(std::string const& sRoot, ResourceType eType,
                                                                      bool bAgain)
{
    // One cache for all instances, by root folder. The lock is held during the scan, so an
    // instance that starts meanwhile waits and then takes the finished result.
    static std::mutex s_Mutex;
    static TForever<std::map<std::string, std::shared_ptr<TResourceFolder const>>> s_Folders;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // A new root gets a null entry here, which the next test tells from a known one. The type
    // isn't part of the key: a known root answers with the list of its last scan.
    std::shared_ptr<TResourceFolder const>& pKnown = (*s_Folders)[sRoot];
    if (pKnown && !bAgain)
        return pKnown;
    const auto pFolder = std::make_shared<TResourceFolder>();
    std::vector<std::string> vExtensions;
    F::fileExtensionsForResourceType(eType, vExtensions);
    F::getDirectoryTree(sRoot, pFolder->m_Tree, vExtensions, true);
    F::getFlatListFromDirectoryTree(pFolder->m_Tree, pFolder->m_vList);
    // The empty result is stored all the same, so the folder isn't scanned again before someone
    // asks with bAgain.
    if (pFolder->m_vList.empty())
        CheckLibraryFiles(GetCurrentBundle());
    pFolder->m_Tree.name = sRoot;
    // Must follow the test for an empty list, which this entry would defeat.
    if (eType >= kResourceLfo)
        pFolder->m_vList.emplace_back(); // ends the menu
    // A rescan replaces the folder and never changes the old one, so instances that still hold
    // that one can go on reading it.
    return pKnown = pFolder;
}

void QuasarBaseShell::enumerateResources()
{
    // Without bAgain, so that only the first instance pays for the scan.
    for (int i = 0; i < kResourceLfo; ++i)
        m_apResources[i] = ScanResources(
            m_SystemFeatures.getResourcePath(F::subdirectoryForResourceType(ResourceType(i), false), false),
            ResourceType(i), false);
}

void QuasarBaseShell::reenumerateResource(ResourceType eType, bool bUser)
{
    // Refreshes the cache and this instance; others keep their old folder until they enumerate
    // again. Nothing happens for the user's folders or for types from kResourceLfo on.
    if (eType >= 0 && eType < kResourceLfo && !bUser)
        m_apResources[eType] = ScanResources(
            m_SystemFeatures.getResourcePath(F::subdirectoryForResourceType(eType, false), false), eType, true);
}

KATree const* QuasarBaseShell::getResourceFileTree(ResourceType eType, bool bUser) const
{
    // Points into the folder that m_apResources holds, so don't keep it across a new enumeration
    // of this type. Null before the first one.
    return eType >= 0 && eType < kResourceLfo && !bUser && m_apResources[eType] ? &m_apResources[eType]->m_Tree
                                                                                : nullptr;
}

std::vector<std::string> const* QuasarBaseShell::getResourceFileList(ResourceType eType, bool bUser) const
{
    return eType >= 0 && eType < kResourceLfo && !bUser && m_apResources[eType] ? &m_apResources[eType]->m_vList
                                                                                : nullptr;
}

// The history of imported files

int QuasarBaseShell::addToImportHistory(CFileRef const& file)
{
    constexpr size_t kMost = 128;
    // A known file keeps its place and index; it doesn't move to the end.
    if (const int i = isInImportHistory(file); i != -1)
        return i;
    m_vImportHistory.push_back(file);
    // The 129th file pushes out the oldest and gets index 127. All others move down by one, so
    // indices answered earlier no longer fit.
    if (m_vImportHistory.size() > kMost)
        m_vImportHistory.erase(m_vImportHistory.begin());
    return int(m_vImportHistory.size()) - 1;
}

int QuasarBaseShell::isInImportHistory(CFileRef const& file) const
{
    const auto i = std::find(m_vImportHistory.begin(), m_vImportHistory.end(), file);
    return i == m_vImportHistory.end() ? -1 : int(i - m_vImportHistory.begin());
}
}
