// The recorder's settings: the parameters, and the name of the file that holds the loop. That is written when a setting
// is saved, always under a new name, because older settings may name the old one.
#include "loops/LoopRecorderShell.h"
#include "platform/AudioContainer.h"
#include "platform/Clocks.h"
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>

using C = CCTRLController;

// Values begin one place later than in other settings: a word says whether a file follows
static constexpr long kFlagAt = sizeof(tSetHeader), kFirstValueAt = kFlagAt + 8, kChunksAt = 4292, kChunkHeader = 8;
static constexpr uint32_t kFileChunk = FourCC("FILE");

void CLoopRecorderShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    std::memcpy(pTo + kFlagAt, pFrom + kFlagAt, size_t(std::max(lSize - kFlagAt, 0L)));
    PSwapInt32(pTo + kFlagAt, (std::min(lSize, kChunksAt) - kFlagAt) / 4);
    if (lSize >= kChunksAt + kChunkHeader)
        PSwapInt32(pTo + kChunksAt, kChunkHeader / 4);
}

// How many values a setting has, counted as parameters are: the first one is number 1
static long NumValues(tSetHeader const& header)
{
    return std::min(long(header.count), (std::min(long(header.size), kChunksAt) - kFirstValueAt) / 4 + 1);
}

static float ValueAt(void const* pBlob, long lIndex)
{
    float f;
    std::memcpy(&f, static_cast<char const*>(pBlob) + kFirstValueAt + 4 * (lIndex - 1), 4);
    return f;
}

bool CLoopRecorderShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    if (!pBlob || lSize < kFirstValueAt)
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    if (long(header.size) > lSize || !CheckCompatibility(header) || lIndex < 1 || lIndex >= NumValues(header))
        return false;
    fValue = ValueAt(pBlob, lIndex);
    return true;
}

// The file that a setting names
static bool FindFile(void const* pBlob, CFileRef& file)
{
    const long lSize = long(ReadSetHeader(pBlob).size);
    char const* const p = static_cast<char const*>(pBlob);
    for (long lAt = kChunksAt; lAt + kChunkHeader <= lSize;) {
        uint32_t aHead[2];
        std::memcpy(aHead, p + lAt, sizeof aHead);
        const long lLength = long(aHead[1]);
        if (lLength < kChunkHeader || lAt + lLength > lSize)
            return false;
        if (aHead[0] == kFileChunk)
            return file.SetFromBinaryPList(
                KolxAdopt(__KolxData::Create(p + lAt + kChunkHeader, lLength - kChunkHeader)).Get(), true);
        lAt += lLength;
    }
    return false;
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
    const long lFile = m_pSavedFile ? m_pSavedFile->Length() : 0,
               lSize = kChunksAt + (lFile ? kChunkHeader + lFile : 0);
    if (!pBuffer)
        return lSize;

    char* const p = static_cast<char*>(pBuffer);
    std::memset(p, 0, size_t(lSize));
    CPlugInShell::OnGetSettings(pBuffer); // with the values where others have them
    std::memmove(p + kFirstValueAt, p + kFirstValueAt - 4, 4 * size_t(GetNumSavedControllers() - 1));
    const uint32_t uSize = uint32_t(lSize), aFlags[] = { lFile ? 1u : 0u, 0 };
    std::memcpy(p, &uSize, sizeof uSize);
    std::memcpy(p + kFlagAt, aFlags, sizeof aFlags);
    if (lFile) {
        const uint32_t aHead[] = { kFileChunk, uint32_t(kChunkHeader + lFile) };
        std::memcpy(p + kChunksAt, aHead, sizeof aHead);
        std::memcpy(p + kChunksAt + kChunkHeader, m_pSavedFile->Bytes(), size_t(lFile));
    }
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
    const long lValues = NumValues(header);
    for (long i = std::max(lValues, 1L); i < GetNumSavedControllers(); ++i)
        ResetControllerToDefaultValue(i);
    for (long i = 1; i < std::min(lValues, GetNumSavedControllers()); ++i)
        if (C* p = GetController(int(i)); p && !p->CheckFlag(C::kFlagNotSaved))
            p->SetValue(ValueAt(pBlob, i), C::kModeLoad, nullptr, -1, kSourceLibrary);

    if (CFileRef file; FindFile(pBlob, file)) {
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
    if (!pSetting || !FindFile(pSetting, file))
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
