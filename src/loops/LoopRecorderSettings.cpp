// The recorder's settings: the parameters, and the name of the file that holds the loop. That is written when a setting
// is saved, always under a new name, because older settings may name the old one.
#include "loops/LoopRecorderShell.h"
#include "loops/LooperSettings.h"
#include "platform/Clocks.h"
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>

using C = CCTRLController;

static constexpr CLooperSettings kSettings(4292);

void CLoopRecorderShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    kSettings.Swap(pTo, pFrom, lSize);
}

bool CLoopRecorderShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    return pBlob && lSize >= long(sizeof(tSetHeader)) && CheckCompatibility(ReadSetHeader(pBlob)) &&
           kSettings.GetValue(pBlob, lSize, lIndex, fValue);
}

// A name that no file has, and that no other recorder has been given
static CFileRef NewTapeLoop(long lChannel, long lSlot)
{
    static std::mutex s_Mutex;
    static long s_lLast = 0;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    CFileRef file;
    do {
        if (!StandardFolder(0, 3, "", file))
            return CFileRef();
        s_lLast = std::max(s_lLast + 1, long(WallClockSeconds()));
        char acName[1024];
        std::snprintf(acName, sizeof acName, "Reelspin Tape Loop %2ld %2ld %ld.aif", lChannel, lSlot, s_lLast);
        file.AddToPath("Tape Loops", true);
        file.AddToPath(acName);
    } while (file.Exists());
    return file;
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
    const bool bChanged = loop.m_uVersion != m_uSavedVersion;
    if (!bChanged && (m_bFileMissing || loop.m_Sound.IsEmpty() || m_TapeLoop.Exists()))
        return;
    const CFileRef file = bChanged || !m_TapeLoop.IsValid()
                              ? NewTapeLoop(long(CtrlValue(kRecChannel)), long(CtrlValue(kRecSlot)))
                              : m_TapeLoop;
    if (!loop.m_Sound.IsEmpty()) {
        if (const short s = m_pEngine->ExportTapeLoop(file)) { // the next save tries again
            if (s == -34 && GetHost())
                GetHost()->Notice(2);
            ReportFailure(file);
            return;
        }
        m_TapeLoop = file;
    }
    m_uSavedVersion = loop.m_uVersion;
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
    const CLooperSettings::TChunk aChunks[] = { { CLooperSettings::kFileChunk, m_pSavedFile } };
    const long lSize = kSettings.Size(aChunks);
    if (!pBuffer)
        return lSize;
    std::memset(pBuffer, 0, size_t(lSize));
    CPlugInShell::OnGetSettings(pBuffer); // with the values where others have them
    kSettings.Finish(pBuffer, GetNumSavedControllers(), bool(m_pSavedFile), aChunks);
    return lSize;
}

// The loop and its file are one from here on
int CLoopRecorderShell::ImportTapeLoop(CFileRef const& file)
{
    const int iResult = m_pEngine->ImportFile(file);
    m_TapeLoop = file;
    m_bFileMissing = iResult != CLoopRecorderFX::kImported; // what is saved goes on naming it
    m_uSavedVersion = m_pEngine->GetNewestLoop().m_uVersion;
    return iResult;
}

bool CLoopRecorderShell::OnSetSettings(void const* pBlob, long, long lFlags, __KolxDictionary* pDictionary)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header))
        return false;
    const long lValues = kSettings.NumValues(header);
    for (long i = std::max(lValues, 1L); i < GetNumSavedControllers(); ++i)
        ResetControllerToDefaultValue(i);
    for (long i = 1; i < std::min(lValues, GetNumSavedControllers()); ++i)
        if (C* p = GetController(int(i)); p && !p->CheckFlag(C::kFlagNotSaved))
            p->SetValue(CLooperSettings::ValueAt(pBlob, i), C::kModeLoad, nullptr, -1, kSourceLibrary);

    if (CFileRef file; kSettings.FindFile(pBlob, file)) {
        if (ImportTapeLoop(file) != CLoopRecorderFX::kImported && FindPlaybackSampleRef(file, pDictionary))
            ImportTapeLoop(file);
        m_bBufferChanged = true;
    }
    ControllerChanged();
    m_bRefresh = true;
    if (lFlags & 1) { // without its loop
        m_pEngine->SetClearToZero(true);
        Set(kRecClear, 1.0f, C::kModeHost);
    }
    Idle();
    return true;
}

long CLoopRecorderShell::GetUsedFiles(std::vector<CFileRef>& vFiles)
{
    if (!m_TapeLoop.IsValid())
        return 0;
    vFiles.push_back(m_TapeLoop);
    return 1;
}

long CLoopRecorderShell::GetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    CFileRef file;
    if (!pSetting || !kSettings.FindFile(pSetting, file))
        return 0;
    vFiles.push_back(file);
    return long(vFiles.size());
}

long CLoopRecorderShell::SetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&,
                                      bool bRecordOnly)
{
    constexpr long kSoundFiles = 0x4003;
    if (vFiles.empty())
        return 0;
    CFileRef file = vFiles[0];
    if (bRecordOnly) {
        m_TapeLoop = file;
        return 0;
    }
    while (ImportTapeLoop(file) == CLoopRecorderFX::kNoFile && GetHost() &&
           GetHost()->OpenFileDialog(kSoundFiles, 0, "Please Locate", nullptr, this, &file)) {
    }
    m_bRefresh = true;
    Tell(kBufferChanged);
    return 0;
}

bool CLoopRecorderShell::FindPlaybackSampleRef(CFileRef& file, __KolxDictionary* pDictionary)
{
    constexpr int kTapeLoop = 5;
    CFilePathStorage storage(file, file.GetPath());
    bool bHandled = false;
    if (!file.IsValid() || !GetHost() || GetHost()->FindSampleFile(kTapeLoop, storage, 1, &bHandled, pDictionary) != 0)
        return false;
    file.Set(storage);
    return true;
}
