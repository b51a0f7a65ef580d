// The convolution reverb's settings, including those of all older versions
#include "effects/reverb/convolution/ConvReverbRecord.h"
#include "effects/reverb/convolution/ConvReverbShell.h"
#include "effects/reverb/convolution/ResponseRate.h"
#include "platform/FilePathStorage.h"
#include "platform/Forever.h"
#include "platform/Host.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>

// Saves the reverb's state as one record of fixed size and brings it back, from older versions
// too. Loading has a set order: the record is read, its response file looked for, the mode set and
// only then the values, because the mode picks the presets that stand in for missing values. Two
// sets of values are stored, those that play and those that wait for the other mode. Byte swapping
// and the listing of used files work on the raw setting and leave the plug-in's state alone.
inline namespace vxdsp {

// Files that the host didn't find (-43), except relative paths: it isn't asked for them again
namespace {
// One list serves all instances in the process, hence the lock. Paths are only added; a file that
// turns up later gets past the list through the Exists test in FindFile.
class CLostFiles
{
public:
    void Add(std::string sPath)
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        m_vPaths.push_back(std::move(sPath));
    }
    bool Has(std::string const& sPath)
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        return std::find(m_vPaths.begin(), m_vPaths.end(), sPath) != m_vPaths.end();
    }

private:
    std::mutex m_Mutex;
    std::vector<std::string> m_vPaths;
};
CLostFiles& LostFiles()
{
    static TForever<CLostFiles> s_Files;
    return *s_Files;
}
}

bool CConvReverbShell::CheckCompatibility(tSetHeader const& header)
{
    // Only the copy's version is replaced; the rest of the header goes to the base class as it
    // came.
    tSetHeader current = header; // all versions can be read
    current.version = uint16_t(GetCurrentSettingsVersion());
    return CPlugInShell::CheckCompatibility(current);
}

long CConvReverbShell::OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary)
{
    // A null buffer asks for the size alone.
    if (!pBuffer)
        return sizeof(TConvReverbRecord);
    // Value-initialised, so that parts with nothing to store, such as an absent path, hold no
    // stray memory.
    TConvReverbRecord record{};
    record.m_Header = NewSetting(GetNumSavedControllers()).Header();
    record.m_Header.size = sizeof record;
    for (int i = 1; i < kNumConvParams; ++i)
        if (float* const p = record.Value(i)) {
            *p = CtrlValue(i);
            *record.Waiting(i) = m_afWaiting[i];
        }
    // SetQualityForRate replaces High by values for this sample rate alone: High is stored
    if (const float fDivisor = GetSampleRate() / FullRate(GetSampleRate()); fDivisor != 1.0f)
        for (float* const p : { record.m_afValues, record.m_afWaiting })
            if (p[kQuality] == fDivisor && p[kPreserveLength] != 0.0f) {
                // With 96 kHz and a full rate of 48 kHz the divisor is 2: a pair of 2 and 1 is
                // stored as 1 and 0, and SetQualityForRate can derive it anew at the rate that
                // loads the setting.
                p[kQuality] = 1.0f;
                p[kPreserveLength] = 0.0f;
            }
    record.m_uMode = IsSampled() ? 0 : 1;
    record.m_iSeed = m_iSeed;
    WriteFile(record, pDictionary);
    std::memcpy(pBuffer, &record, sizeof record);
    return sizeof record;
}

void CConvReverbShell::WriteFile(TConvReverbRecord& record, __KolxDictionary const* pDictionary) const
{
    if (IsZPMModeANY() && !IsSampled())
        return;
    // The file is stored in up to three forms, path, reference and old file spec, so that FindFile
    // can fall back from one to another.
    CFilePathStorage file(m_File);
    if (pDictionary)
        file = CFilePathStorage::TranslateAccordingToMap(
            m_File, KolxCast<__KolxDictionary>(pDictionary->Get("TranslateAssetPaths")));
    char const* const pPath = file.HasPathText() ? file.PathText() : file.GetPath();
    if (!pPath)
        return;
    record.SetPath(pPath);
    const auto pReference = KolxAdopt(file.CreateBinaryPList());
    // A reference that doesn't fit is left out whole rather than cut. Its size is then not set,
    // and FindFile goes by the path.
    if (pReference && pReference->Length() < long(sizeof record.m_aucReference)) {
        record.m_iReferenceSize = int32_t(pReference->Length());
        std::memcpy(record.m_aucReference, pReference->Bytes(), size_t(pReference->Length()));
    }
    ConvertToSpecFromRef(&record.m_OldFile, &m_File);
}

bool CConvReverbShell::OnSetSettings(void const* pBlob, long lSize, long, __KolxDictionary* pDictionary)
{
    TConvReverbRecord record = TConvReverbRecord::Read(pBlob, lSize);
    // The engine exists only after OnSetup. A refused setting has changed nothing yet.
    if (!m_pFX || !CheckCompatibility(record.m_Header))
        return false;
    const bool bHasFile = FindFile(record, pDictionary);
    Tell(kNewsValuesChange);
    // Before LoadValues, which reads presets that depend on the mode.
    LoadMode(record, bHasFile);
    LoadValues(record);
    Tell(kNewsAllValues);
    Tell(kNewsSetting);
    // Last, because it tests the quality that has just been loaded.
    SetQualityForRate();
    return true;
}

// Where the response lies now; the host may know better than the setting
bool CConvReverbShell::FindFile(TConvReverbRecord const& record, __KolxDictionary* pDictionary)
{
    constexpr int kResponse = 0, kAskAndTell = 3, kQuiet = 4, kFound = 0, kNotFound = -43;
    CFilePathStorage file;
    // This size comes from the setting itself, so it must lie within the buffer before anything is
    // read by it.
    const long lReference = record.m_iReferenceSize;
    if (record.m_Header.version > 4 && lReference > 0 && lReference <= long(sizeof record.m_aucReference))
        file.SetFromBinaryPList(KolxAdopt(__KolxData::Create(record.m_aucReference, lReference)).Get(), true);
    const std::string sPath = record.Path();
    const bool bAbsolute = !sPath.empty() && (sPath[0] == '/' || sPath[0] == '~');
    const bool bRelative = !sPath.empty() && !bAbsolute; // to the song: another song may have the file
    // An absolute path counts only if the reference gave no valid file, whereas a relative one is
    // combined with whatever the reference gave. The old file spec is the last resort.
    if (bAbsolute && !file.IsValid())
        file.Set(sPath.c_str());
    else if (bRelative)
        file = CFilePathStorage(file, sPath.c_str());
    else if (!file.IsValid() && record.m_OldFile.m_u8Length > 0 && ConvertToRefFromSpec(&file, &record.m_OldFile))
        file = CFilePathStorage(file, file.GetPath());
    // Set before the search, so that m_File names the wanted file even when the search fails.
    m_File = file;
    if ((!IsFileNamed() && !file.HasPathText()) || (!file.HasPathText() && file.IsFolder()))
        return false;

    const std::string sWanted = file.IsValid() ? file.ExpandedPath() : file.PathText();
    // Relative paths skip this shortcut, as the same text can mean another file in another song.
    if (!bRelative && LostFiles().Has(sWanted) && !file.Exists())
        return false;
    bool bHostLoadsIt = false;
    // A synthesized setting can still name a file. It doesn't play now, so the host is asked with
    // kQuiet.
    const int iResult = GetHost()->FindSampleFile(kResponse, file, record.m_uMode == 1 ? kQuiet : kAskAndTell,
                                                  &bHostLoadsIt, pDictionary);
    if (iResult == kNotFound && !bRelative)
        LostFiles().Add(sWanted);
    if (iResult != kFound && !file.IsFile()) // not every host searches
        return false;
    if (file.IsValid())
        m_File = file;
    if (!bHostLoadsIt)
        HandOver(m_File);
    return true;
}

void CConvReverbShell::LoadMode(TConvReverbRecord const& record, bool bHasFile)
{
    m_iSeed = record.m_iSeed;
    // Only 1 means synthesized; other numbers count as sampled. SetModePresets reads the mode, so
    // it has to follow.
    m_eMode = record.m_uMode == 1 ? EResponseMode::Synthesized : EResponseMode::Sampled;
    SetModePresets();
    if (IsSampled() && !bHasFile)
        PlayMissing();
    ShowMode();
    Tell(kNewsModeChanged);
    if (!IsSampled())
        Tell(kNewsFile);
}

void CConvReverbShell::LoadValues(TConvReverbRecord& record)
{
    const bool bOld = record.m_Header.version < 5;
    record.Convert(GetController(kSize)->GetPresetValue());
    // Fills all waiting values from the presets first, since load replaces only those that the
    // record has.
    SetWaitingValues();
    const auto load = [&](int i) {
        float const* const pValue = record.Value(i);
        if (!pValue || !GetController(i))
            return;
        // In settings before version 5, size and high spread are taken from the converted record
        // even where HasValue denies them.
        if (record.HasValue(i) || (bOld && (i == kSize || i == kSpreadHigh)))
            SetParam(i, *pValue);
        else
            ResetControllerToDefaultValue(i);
        if (record.HasWaiting(i))
            m_afWaiting[i] = *record.Waiting(i);
    };
    load(kPreDelaySync); // it decides what the pre-delay means
    for (int i = 1; i < kNumConvParams; ++i)
        if (i != kPreDelaySync)
            load(i);
}

// Texts and the file's reference have no byte order
void CConvReverbShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    // Byte offsets into TConvReverbRecord, each end excluded and equal to the next start. The
    // table must change together with the record's layout.
    static constexpr struct { long m_lStart, m_lEnd; bool m_bNumbers; } kParts[] = {
        { 96,   552,   true },                          // from the mode on
        { 552,  1572,  false },
        { 1572, 1576,  true },                          // the reference's size
        { 1576, 1832,  false },
        { 1832, 2000,  true },
        { 2000, 10192, false },
        { 10192, 10368, true },
    };
    // The old file spec lies between the header and offset 96 and has its own swapping. The header
    // isn't touched here.
    if (lSize >= kParts[0].m_lStart)
        SwapEmbeddedFSSpec(pTo + sizeof(tSetHeader), pFrom + sizeof(tSetHeader));
    for (auto const& part : kParts) {
        // Short settings end early: with 1600 bytes the part from 1576 gives 24 bytes, and the
        // next one, from 1832, gives -232 and is skipped.
        const long lBytes = std::min(part.m_lEnd, lSize) - part.m_lStart;
        if (lBytes > 0 && part.m_bNumbers)
            PSwapCopyInt32(pTo + part.m_lStart, pFrom + part.m_lStart, lBytes / 4);
        else if (lBytes > 0)
            std::memcpy(pTo + part.m_lStart, pFrom + part.m_lStart, size_t(lBytes));
    }
}

long CConvReverbShell::OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    if (!pSetting)
        return 0;
    // The caller passes no size, so the one in the header is used.
    const TConvReverbRecord record = TConvReverbRecord::Read(pSetting, long(ReadSetHeader(pSetting).size));
    if (record.m_uMode == 1)
        return 0;
    const std::string sPath = record.Path();
    if (sPath.empty()) {
        std::fputs("GetUsedFiles: Setting does not contain a path\n", stderr);
        return 0;
    }
    vFiles.emplace_back(sPath.c_str());
    return long(vFiles.size());
}
}
