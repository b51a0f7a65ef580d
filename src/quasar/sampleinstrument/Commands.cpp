/*
 * Carries out the menu commands for the recording and lets the user pick one from the import
 * history. Loading and picking both end in importToAllSources, with -1 for both ends of the range.
 * While the preset is loading, commands are ignored, whereas a picked position is still stored,
 * without an import.
 */
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/FileTypes.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"

// The menu beside the recording
namespace QuasarSharedLib2 {

void SampleQuasarPreset::runSampleCommand(int iCommand)
{
    enum { kShow = 1, kClearHistory, kLoad, kExport };
    QuasarShellInterface& shell = *getShellInterface();
    if (isLoading())
        return;
    const std::string sSample = getZoneSourceSampleFilename(0, 0);
    switch (iCommand) {
    case kShow:
        if (!sSample.empty())
            shell.showInTrovel(sSample.c_str());
        break;
    case kClearHistory: {
        std::vector<CFileRef> vFiles;
        shell.getImportHistory(vFiles);
        if (vFiles.empty())
            break;
        // The position is brought into the list before use: of three files, -1 gives the first and
        // 7 the last. That file is copied out because it is put back as the sole entry once the
        // history is cleared, which is why the position becomes 0.
        const CFileRef current = vFiles[std::min(size_t(std::max<int>(quick.CurrentSample, 0)), vFiles.size() - 1)];
        shell.clearImportHistory();
        quick.CurrentSample = 0;
        shell.addToImportHistory(current);
        shell.broadcastParameterMenuItemsChange(kQACurrentSample);
        notify(kQACurrentSample);
        shell.broadcastParameterMenuItemsChange(kQASampleCommands);
        break;
    }
    case kLoad:
        if (std::string sPath; shell.fileLoadDialog(sPath, kFileSound, sSample) && !sPath.empty()) {
            // Opened after the dialog has returned a path, so cancelling leaves no step.
            const HistoryStep step(*this);
            importToAllSources(sPath, true, -1, -1);
        }
        break;
    case kExport: exportSample(); break;
    default: break;
    }
}

void SampleQuasarPreset::exportSample()
{
    QuasarShellInterface& shell = *getShellInterface();
    std::string sSample, sTarget;
    std::vector<long long> vPositions;
    if (!getZoneSampleDetails(0, 0, sSample, vPositions) || sSample.empty())
        return;
    // Without an earlier export the dialog starts in the user's samples folder.
    if (m_sExportFolder.empty() && shell.getSystemFeatures())
        m_sExportFolder = shell.getSystemFeatures()->directoryForUserContent(kContentSamples);
    if (!shell.fileSaveDialog(sTarget, kFileSavedSample, m_sExportFolder, VXPathUtils::lastPathComponent(sSample)) ||
        sTarget.empty())
        return;
    // The folder is remembered for the next export if the copy succeeds; a failure leaves the
    // former one.
    if (VXFSUtils::copyFile(sSample, sTarget))
        m_sExportFolder = VXPathUtils::deleteLastPathComponent(sTarget);
    else
        shell.showAlert(("Cannot export audio to " + sTarget).c_str(), false);
}

// Chooses a recording from the history
void SampleQuasarPreset::setCurrentSample(int iPosition)
{
    std::vector<CFileRef> vFiles;
    getShellInterface()->getImportHistory(vFiles);
    const bool bThere = iPosition >= 0 && size_t(iPosition) < vFiles.size();
    // A position outside a filled list is refused. With an empty list it passes and is stored, but
    // there is nothing to import.
    if (!bThere && !vFiles.empty())
        return;
    storeQuick(kQACurrentSample, iPosition);
    if (bThere && !isLoading())
        importToAllSources(vFiles[size_t(iPosition)].GetPath(), true, -1, -1);
}

} // namespace QuasarSharedLib2
