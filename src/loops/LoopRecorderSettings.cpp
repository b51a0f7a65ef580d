// The recorder's settings: the parameters, and the name of the file that holds the loop. A changed loop is written when
// a setting is saved, under a new name, because older settings may name the old file. If no setting does, the old file
// is deleted.
#include "framework/FileError.h"
#include "loops/LoopRecorderShell.h"
#include "platform/Clocks.h"
#include "platform/Host.h"
#include "platform/SystemServices.h"
#include <cstdio>

inline namespace vxdsp {

using C = CCTRLController;

// An empty file under a name of its own. Other recorders may save in the same second, in other processes too.
static CFileRef NewTapeLoop(long lChannel, long lSlot)
{
    CFileRef folder;
    if (!StandardFolder(0, 3, "", folder))
        return CFileRef();
    folder.AddToPath("Tape Loops", true);
    CFileUtilCreateDir(folder, 0755);
    for (long lTime = long(WallClockSeconds());; ++lTime) {
        char acName[1024];
        std::snprintf(acName, sizeof acName, "Reelspin Tape Loop %2ld %2ld %ld.aif", lChannel, lSlot, lTime);
        CFileRef file = folder;
        file.AddToPath(acName);
        if (FILE* const p = std::fopen(file.ExpandedPath().c_str(), "wx"))
            std::fclose(p);
        else if (file.Exists())
            continue;
        return file; // or one that can't be written, which shows soon
    }
}

void CLoopRecorderShell::ReportFailure(CFileRef const& file)
{
    const auto text = [](std::string const& s) { return KolxAdopt(KolxStringCreate(s)); };
    LocalizableAlert(text("The loop could not be saved.").Get(),
                     text(std::string(file.GetPath() ? file.GetPath() : "") +
                          ": check the disk and the folder's access rights. The loop is still there.")
                         .Get(),
                     kTextsAsTheyAre);
}

void CLoopRecorderShell::SaveTapeLoop()
{
    TRecordedLoop const& loop = m_pEngine->GetNewestLoop();
    const uint32_t uVersion = loop.m_uVersion; // what is written may be newer already
    const bool bChanged = uVersion != m_uSavedVersion;
    if (!bChanged && (m_bFileMissing || loop.m_Sound.IsEmpty() || m_TapeLoop.Exists()))
        return;
    if (!loop.m_Sound.IsEmpty()) {
        const bool bNew = bChanged || !m_TapeLoop.IsValid();
        const CFileRef file = bNew ? NewTapeLoop(long(CtrlValue(kRecChannel)), long(CtrlValue(kRecSlot))) : m_TapeLoop;
        if (const short s = m_pEngine->ExportTapeLoop(file)) { // the next save tries again
            if (bNew)
                CFileUtilDelete(file);
            if (s == -34 && GetHost())
                GetHost()->Notice(2);
            ReportFailure(file);
            m_bBufferChanged = true; // the idle pass tells the host that there is something to save
            return;
        }
        if (bNew && !std::exchange(m_bNamed, false))
            CFileUtilDelete(m_TapeLoop);
        m_TapeLoop = file;
    }
    m_uSavedVersion = uVersion;
    m_bFileMissing = false;
}

// A host asks for the size before every save. The size depends on the file's name, so the file is written then.
long CLoopRecorderShell::OnGetSettings(void* pBuffer)
{
    Request(kSaving);
    if (!pBuffer) {
        SaveTapeLoop();
        const bool bFile = m_TapeLoop.IsValid() && (m_bFileMissing || !m_pEngine->GetNewestLoop().m_Sound.IsEmpty());
        m_pSavedFile = KolxAdopt(bFile ? m_TapeLoop.CreateBinaryPList(tCFileRefPListCreationType(3)) : nullptr);
    }
    m_bNamed = m_bNamed || pBuffer;
    return CLooperShell::OnGetSettings(pBuffer);
}

// Loads the loop from a file, which counts as its saved state from then on
int CLoopRecorderShell::ImportTapeLoop(CFileRef const& file)
{
    const uint32_t uBefore = m_pEngine->GetNewestLoop().m_uVersion;
    const int iResult = m_pEngine->ImportFile(file, true);
    m_TapeLoop = file;
    m_bNamed = true;
    m_bFileMissing = iResult != CLoopRecorderFX::kImported; // settings go on naming it
    m_uSavedVersion = m_bFileMissing ? uBefore : m_pEngine->GetImportedVersion();
    return iResult;
}

bool CLoopRecorderShell::OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    constexpr int kTapeLoop = 5;
    const CLooperSetting setting(pBlob, lSize, m_lPlaces);
    if (!CheckCompatibility(setting.Header()))
        return false;
    CFileRef file;
    const bool bFile = setting.FindFile(file);
    // Without another loop the old one stays, and with it its metre
    const bool bStays = !bFile && !(lFlags & kLoadAsDefault) && !m_pEngine->isBufferEmpty();
    ReadValues(setting, C::kFlagNotSaved | (bStays ? C::kFlagFixed : 0));
    const bool bSaved = !m_bFileMissing && !m_pEngine->HasNewerLoop() &&
                        m_pEngine->GetNewestLoop().m_uVersion == m_uSavedVersion &&
                        !m_pEngine->GetNewestLoop().m_Sound.IsEmpty(); // a cleared loop comes back from its file
    int iResult = CLoopRecorderFX::kImported;
    if (bFile && !(bSaved && file == m_TapeLoop)) { // else it plays on
        iResult = ImportTapeLoop(file);
        if (iResult != CLoopRecorderFX::kImported && FindSampleFile(file, kTapeLoop, pDictionary))
            iResult = ImportTapeLoop(file);
    }
    ControllerChanged();
    m_bRefresh = true;
    if (lFlags & kLoadAsDefault) { // without its loop
        m_pEngine->SetClearToZero(true);
        Set(kRecClear, 1.0f, C::kModeHost);
    }
    OnIdle();
    m_bBufferChanged = m_bBufferChanged || bFile; // what is recorded meanwhile is no part of the setting
    const bool bUnreadable = iResult != CLoopRecorderFX::kImported && iResult != CLoopRecorderFX::kNoFile;
    TellUnreadableFiles(bUnreadable ? std::vector{ file } : std::vector<CFileRef>(), m_vTold);
    return true;
}

long CLoopRecorderShell::OnGetUsedFiles(std::vector<CFileRef>& vFiles)
{
    if (!m_TapeLoop.IsValid())
        return 0;
    vFiles.push_back(m_TapeLoop);
    m_bNamed = true;
    return 1;
}

long CLoopRecorderShell::OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    CFileRef file;
    if (!FindFileOf(pSetting, file))
        return 0;
    vFiles.push_back(file);
    return long(vFiles.size());
}

long CLoopRecorderShell::OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&,
                                        bool bRecordOnly)
{
    constexpr long kSoundFiles = 0x4003;
    if (vFiles.empty())
        return 0;
    CFileRef file = vFiles[0];
    if (bRecordOnly) {
        m_TapeLoop = file;
        m_bNamed = true;
        return 0;
    }
    CFileRef last; // asks no more when the answer doesn't change
    while (ImportTapeLoop(file) == CLoopRecorderFX::kNoFile && GetHost() &&
           GetHost()->OpenFileDialog(kSoundFiles, 0, "Please Locate", nullptr, this, &file) && !(file == last))
        last = file;
    m_bRefresh = true;
    Tell(kBufferChanged);
    return 0;
}
}
