// The player's settings and its file. A file that can't be found stays named in them, with its markers.
#include "loops/LoopPlayerShell.h"
#include "platform/Notifications.h"
#include "platform/Preferences.h"
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;

// MakeSetting() writes the markers under this tag and OnSetSettings() looks them up by it, so a
// changed value would lose the markers of settings already saved.
static constexpr uint32_t kMarkerRecord = 0x4D524B52; // "MRKR"
static constexpr long kSoundFiles = 0x40A3;           // what dialogs offer

// One flag for all players: the first file with several tempi shows the note, later ones stay
// quiet until OnSetUsedFiles() or a player's destructor clears it.
TShared<bool> CLoopPlayerShell::m_sbWarnedAboutMultipleTempoMarkers{ false };

// Without an open file this hands back what LocateFile() kept, so saving a setting while the file
// is missing doesn't drop its markers. With an open file that has no markers, the data is null but
// frames and rate are still filled in.
CLoopPlayerShell::TMarkers CLoopPlayerShell::GetMarkersOfFile() const
{
    TLoopFile const* const pFile = m_pEngine->GetFile();
    if (!pFile)
        return m_MissingMarkers;
    return { KolxAdopt(NumMarkers() > 0 ? pFile->m_pMarkers->CreateDataFromMarker() : nullptr), pFile->m_lFrames,
             pFile->m_dFs };
}

// Markers fit a copy of the same sound; another file has its own
bool CLoopPlayerShell::TMarkers::Fit(TLoopFile const& file) const
{
    // Frames are known when the markers were taken from an open file; then both length and rate
    // must match. Markers read from a setting come as bare data, so all that can be tested is
    // whether they lie within the new file.
    if (m_lFrames > 0)
        return file.m_lFrames == m_lFrames && file.m_dFs == m_dFs;
    return m_pData && CLoopPlaybackFXMarkers::LieWithin(m_pData.Get(), file.m_lFrames);
}

// Stores m_File even when it couldn't be opened. The marker record is left out when there is no
// data, which OnSetSettings() reads as a file without markers.
CStoredSetting CLoopPlayerShell::MakeSetting()
{
    const auto pFile = KolxAdopt(m_File.CreateBinaryPList(tCFileRefPListCreationType(3)));
    CStoredSetting setting = NewLooperSetting(pFile.Get());
    if (const auto pMarkers = GetMarkersOfFile().m_pData)
        setting.AddRecord(kMarkerRecord, pMarkers->Bytes(), size_t(pMarkers->Length()));
    return setting;
}

bool CLoopPlayerShell::OnSetSettings(void const* pBlob, long lSize, long, __KolxDictionary* pDictionary)
{
    const CLooperSetting setting(pBlob, lSize, m_lPlaces);
    // Tested before anything is changed, so a refused setting leaves values, file and markers as
    // they were.
    if (!CheckCompatibility(setting.Header()))
        return false;
    ReadValues(setting, C::kFlagNotSaved | C::kFlagFixed);
    m_pEngine->TakeWasPlayingAtReset(); // the song must not bring back what played before
    // A setting that names no file, or whose reference can't be resolved, leaves the open file and
    // its markers in place.
    if (CFileRef file; setting.HasFile() && setting.FindFile(file)) {
        const auto record = setting.Record(kMarkerRecord);
        const auto pMarkers = KolxAdopt(__KolxData::Create(record.data(), long(record.size())));
        TLoopFile* const pOpen = m_pEngine->GetFile();
        // The file is already open, so only its markers are exchanged. They are cleared first
        // because an empty record means that the setting has none.
        if (pOpen && file == m_File) {
            pOpen->m_pMarkers->ClearMarkers();
            if (!record.empty())
                pOpen->m_pMarkers->MarkerFromData(pMarkers.Get());
            MasterSeek(-1.0);
            RefreshAfterFileLoaded(false);
        } else {
            LocateFile(file, { pMarkers }, true, pDictionary); // empty ones, too: removed markers stay removed
        }
    }
    ControllerChanged();
    m_bFileChanged = m_bRefreshEditor = m_bRedraw = true;
    // Called directly so that the flags set above are handled now and not at the next idle call.
    OnIdle();
    return true;
}

// ---- The file

CAudioDataProvider* CLoopPlayerShell::OpenDiskStream(CFileRef const& file)
{
    Set(kPlayerLargeBuffer, 1.0f, C::kModeHost);
    return GetHost() ? GetHost()->OpenDiskStream(file) : nullptr;
}

// Changes m_File and drops the kept markers only after the engine reports success; on failure the
// caller decides what to keep. Several tempi count as success, since the file still plays. The
// pitch is looked for only in monophonic mode.
eLooperErrorCodes CLoopPlayerShell::OpenFile(CFileRef const& file)
{
    const bool bFindPitch = long(CtrlValue(kPlayerMode)) == kPliantMonophonic;
    const eLooperErrorCodes eCode = m_pEngine->OpenFileCommand(file, bFindPitch, *this);
    if (eCode != kLoopFileOpened && eCode != kLoopFileSeveralTempi)
        return eCode;
    m_File = file;
    m_MissingMarkers = {};
    m_pEngine->TakeWasPlayingAtReset();
    RefreshPosition(0.0);
    return eCode;
}

eLooperErrorCodes CLoopPlayerShell::OpenFile(CFileRef const& file, TMarkers const& markers, bool bTheirs)
{
    const eLooperErrorCodes eCode = OpenFile(file);
    if (eCode != kLoopFileOpened && eCode != kLoopFileSeveralTempi)
        return eCode;
    // With bTheirs the given markers replace the file's own in any case, otherwise only if they
    // fit. If they don't, the file keeps the markers it was opened with.
    if (TLoopFile const& opened = *m_pEngine->GetFile(); bTheirs || markers.Fit(opened)) {
        opened.m_pMarkers->ClearMarkers();
        if (markers.m_pData && markers.m_pData->Length() > 0)
            opened.m_pMarkers->MarkerFromData(markers.m_pData.Get());
    }
    MasterSeek(0.0); // what waits was meant for the file before
    return eCode;
}

// Opens a file that settings or the host name. While it is missing, there is silence rather than another file.
void CLoopPlayerShell::LocateFile(CFileRef file, TMarkers const& markers, bool bTheirs, __KolxDictionary* pDictionary)
{
    constexpr int kPlayerFile = 4;
    eLooperErrorCodes eCode = OpenFile(file, markers, bTheirs);
    // The reference is passed by value, so the second attempt can use what the search leaves in it
    // without touching the caller's.
    if (eCode == kLoopFileMissing && FindSampleFile(file, kPlayerFile, pDictionary))
        eCode = OpenFile(file, markers, bTheirs);
    const bool bPlays = eCode == kLoopFileOpened || eCode == kLoopFileSeveralTempi;
    // Reference and markers stay behind after a failure, so that the next MakeSetting() writes
    // them again and a later search can still apply them.
    if (!bPlays) {
        m_pEngine->FreeFileIO();
        m_File = file;
        m_MissingMarkers = markers;
    }
    // Remembers the last file that failed for a reason other than being missing. If A is
    // unreadable, the first load finds no earlier A and shows the alert; loading A again finds it
    // and stays quiet. A missing file clears the memory, so the dialog comes each time.
    const CFileRef told = std::exchange(m_Told, bPlays || eCode == kLoopFileMissing ? CFileRef() : file);
    const bool bAgain = m_Told.IsValid() && m_Told == told; // an undo loads the setting again
    if (!bAgain && HandleErrorReturnCode(eCode))
        FileOpenUI("Please locate", markers);
    RefreshAfterFileLoaded(false);
}

// Answers whether to ask for another file
bool CLoopPlayerShell::HandleErrorReturnCode(eLooperErrorCodes eCode)
{
    char const* pKey = nullptr;
    AlertLevel eLevel = AlertLevel::Caution;
    switch (eCode) {
    case kLoopFileOpened: return false;
    case kLoopFileMissing: return true;
    case kLoopFileNotReadable: pKey = "PlaybackFileOpenError"; break;
    case kLoopFileUnsupported: pKey = "PlaybackUnsupportedFile"; break;
    case kLoopFileTooShort: pKey = "PlaybackFileTooShort"; break;
    case kLoopFileSeveralTempi:
        // Exchange() gives the old value while setting the new one, so just the first caller gets
        // past this line.
        if (m_sbWarnedAboutMultipleTempoMarkers.Exchange(true))
            return false;
        pKey = "PlaybackTempoMarkerError";
        eLevel = AlertLevel::Note; // the file plays all the same
        break;
    }
    const KolxReleaseScope scope;
    const auto text = [&](char const* pEnd) {
        // Header and message differ only in the end of the key: "PlaybackFileTooShort" becomes
        // "PlaybackFileTooShortHeader" and "PlaybackFileTooShortMessage".
        const auto pFull = KolxAdopt(KolxStringCreate(std::string(pKey) + pEnd));
        return std::string(KolxStringUTF8(LocalizedString(pFull.Get(), nullptr, kTextsOfLibrary)));
    };
    if (!m_bMustSuppressDialogs)
        ShowAlert(eLevel, text("Header").c_str(), text("Message").c_str(), "OK", 10.0);
    return false;
}

int CLoopPlayerShell::PreviewCB(void* pShell, CFileRef* pFile, eAudioFileDialogFlags eFlags)
{
    constexpr int kStart = 8, kStop = 16;
    CLoopPlayerShell& shell = *static_cast<CLoopPlayerShell*>(pShell);
    // Stop comes before start, so flags of 24, which hold both bits, end the old preview and begin
    // the new one.
    if (eFlags & kStop)
        shell.m_pEngine->PreviewFileStop();
    return eFlags & kStart && pFile && shell.m_pEngine->PreviewFileStart(*pFile, shell);
}

void CLoopPlayerShell::FileOpenUI(char const* pPrompt, TMarkers const& markers)
{
    constexpr char kFolder[] = "playbackPluginDir";
    CFileRef file = m_File;
    if (!file.IsValid()) {
        const auto pFolder = KolxAdopt(static_cast<KolxObject const*>(PrefsCopyValue(kFolder)));
        file.Set(KolxCast<__KolxString>(pFolder.Get()), kPosixPath, true);
    }
    CFileRef last; // asks no more when the answer doesn't change
    // Ends when the user cancels, picks the same file twice in a row, or picks one that isn't
    // missing. The first pass can't end by the comparison with a valid choice, as last is still
    // empty.
    while (GetHost() && GetHost()->OpenFileDialog(kSoundFiles, 1, pPrompt, PreviewCB, this, &file) && !(file == last)) {
        last = file;
        // Keeps the folder of the choice for the next dialog that has no file to start from.
        PrefsSet(kFolder, KolxAdopt((file.IsFolder() ? file : file.Parent()).CopyFileSystemPath()).Get());
        const eLooperErrorCodes eCode = OpenFile(file, markers, false);
        const bool bAgain = HandleErrorReturnCode(eCode);
        if (eCode == kLoopFileOpened || eCode == kLoopFileSeveralTempi)
            RefreshAfterFileLoaded(true);
        if (!bAgain)
            break;
    }
    // Runs however the loop ended, so a preview can't go on after the dialog is gone.
    m_pEngine->PreviewFileStop();
}

void CLoopPlayerShell::RemoveFile()
{
    m_pEngine->FreeFileIO();
    m_File.Invalidate();
    m_MissingMarkers = {};
    RefreshPosition(0.0);
    RefreshAfterFileLoaded(true);
}

void CLoopPlayerShell::RefreshAfterFileLoaded(bool bByUser)
{
    // Not while a setting is loaded: its transposition would be lost
    if (!isEmpty() && !m_pEngine->fileReallyHasBeats() && !SettingOperation())
        Set(kPlayerSync, 0.0f, C::kModeHost);
    if (bByUser) {
        SetSettingDirty(true);
        // The value itself means nothing here; flipping it between 0 and 1 makes each edit a
        // change that can be noticed.
        Set(kPlayerEdited, CtrlValue(kPlayerEdited) != 0.0f ? 0.0f : 1.0f, C::kModeHost);
        AutomationCallback(kPlayerEdited, kHintChangedSilently, -1, kSourceLibrary);
    }
    m_bFileChanged = m_bRefreshEditor = m_bRedraw = true;
}

long CLoopPlayerShell::OnGetUsedFiles(std::vector<CFileRef>& vFiles)
{
    vFiles = { m_File };
    return 1;
}

long CLoopPlayerShell::OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    CFileRef file;
    FindFileOf(pSetting, file);
    vFiles = { file };
    return long(vFiles.size());
}

long CLoopPlayerShell::OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&,
                                      bool bRecordOnly)
{
    if (vFiles.empty())
        return 0;
    m_sbWarnedAboutMultipleTempoMarkers = false;
    // Only the reference is replaced; the file isn't opened and the playing one goes on.
    if (bRecordOnly) {
        m_File = vFiles[0];
        return 0;
    }
    // The markers are collected before the open file is replaced. As they aren't forced, a moved
    // copy of the same sound keeps the user's markers, while a different file uses its own.
    LocateFile(vFiles[0], GetMarkersOfFile(), false, nullptr);
    return 0;
}
}
