/*
 * Takes settings and recordings from the host and passes them to the preset. Settings are told
 * apart by their header or by the import context: the host's sampler, a recording with or without
 * settings, or Quasar's own presets. A recording travels from Import through ProceedWithImport to
 * ImportNow, perhaps with a copy into the project or a question to the user in between. The wanted
 * range and the waiting file are kept in members meanwhile, and they are reset so that they don't
 * affect the next recording.
 */
#include "platform/AudioFileIO.h"
#include "platform/Bundles.h"
#include "platform/FileRef.h"
#include "platform/MainLoop.h"
#include "quasar/preset/text/HostDictionaries.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include "quasar/sampleinstrument/SampleQuasarShell.h"
#include <algorithm>

inline namespace vxdsp {

// Settings, and the recordings that hosts and editors hand over
using namespace QuasarSharedLib2;

// Settings. Those of the host's sampler have a header of their own

bool SampleQuasarShell::HasSamplerSettings(void const* pData, long lSize) const
{
    constexpr uint32_t kType = 0x53414D50, kSampler = 0x50525254;
    // The size is checked before the header is read from the data.
    if (!pData || lSize < long(sizeof(tSetHeader)))
        return false;
    const tSetHeader header = ReadSetHeader(pData);
    return header.magic2 == kType && header.plugInID == kSampler;
}

bool SampleQuasarShell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>*)
{
    if (HasSamplerSettings(pBlob, lSize))
        return true;
    if (!pBlob || lSize == 0)
        return false;
    constexpr long kLongest = 0x100000; // if the host doesn't know the length, the text ends with a zero
    auto const* const pText = static_cast<char const*>(pBlob);
    const size_t uSize = lSize > 0 ? size_t(lSize) : size_t(std::find(pText, pText + kLongest, '\0') - pText);
    return QuasarSettingsLoader(pText, uSize).getHeader() == kSectionQuickQuasarPreset;
}

// Lets the host read its sampler's settings and asks it for the zones one by one. The first zone
// with a valid file supplies the recording and its range; later zones are ignored. Without such a
// zone the settings are refused.
long SampleQuasarShell::ImportSamplerSettings(void const* pData, long lSize)
{
    if (!m_pHost)
        return kErrSetting;
    const long long llHandle = m_pHost->SamplerInstrumentQuery(kSamplerOpen, 0, 0, 0);
    const auto ask = [&](ESamplerQuery eWhat, long long llItem, long long llArgument = 0) {
        return m_pHost->SamplerInstrumentQuery(eWhat, llHandle, llItem, llArgument);
    };
    std::string sFile;
    long lStart = -1, lEnd = -1;
    if (llHandle) {
        ask(kSamplerLoadSettings, reinterpret_cast<long long>(pData), lSize);
        for (long long llZone = ask(kSamplerFirstZone, 0); llZone && sFile.empty();
             llZone = ask(kSamplerNextZone, llZone))
            if (auto const* const pFile = reinterpret_cast<CFileRef const*>(ask(kSamplerZoneFile, llZone));
                pFile && pFile->IsValid()) {
                // The path is copied while the handle is open, since the file reference belongs to
                // the host and the handle is closed before the import.
                sFile = pFile->GetPath();
                lStart = long(ask(kSamplerZoneStart, llZone));
                lEnd = long(ask(kSamplerZoneEnd, llZone));
            }
        ask(kSamplerClose, 0);
    }
    if (sFile.empty())
        return kErrSetting;
    Import(sFile, false, lStart, lEnd);
    return 0;
}

long SampleQuasarShell::OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary)
{
    const auto change = Change();
    // On a call without a buffer, a recording still being brought in is awaited before the base
    // class answers.
    if (!pBuffer && m_pPreset)
        Preset()->awaitNewRecording();
    return QuasarBaseShell::OnGetSettings(pBuffer, pDictionary);
}

static constexpr int kImportContext = 14;

// Takes Quasar's presets, or one recording
bool SampleQuasarShell::TakesNonPSTSettings(void const* pData, long lSize, __KolxDictionary* pDictionary)
{
    // In an import context the number of files alone decides, whatever the data hold: one is
    // taken, none or several are refused.
    if (const THostImport import(pDictionary); import.m_iContext == kImportContext)
        return import.m_vFiles.size() == 1;
    return pData &&
           QuasarSettingsLoader(static_cast<char const*>(pData), size_t(lSize)).getHeader() == kSectionQuasarPreset;
}

long SampleQuasarShell::OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    const auto change = Change();
    if (HasSamplerSettings(pData, lSize))
        return ImportSamplerSettings(pData, lSize);
    if (const THostImport import(pDictionary); import.m_iContext == kImportContext) {
        if (import.m_vFiles.size() != 1)
            return kErrSetting;
        // The settings are loaded before the recording, so that the import works on the sound they
        // bring.
        if (CheckCompatibility(pData, lSize, nullptr)) // setting and recording both came before the set-up
            QuasarBaseShell::OnSetNonPSTSettings(pData, lSize, lFlags, pDictionary);
        // Fewer than two entries count as no range, and -1 for both ends then imports the
        // recording whole.
        auto const* const pRange = KolxCast<__KolxArray>(pDictionary->Get("SettingsImportSampleStartEnd"));
        const bool bRange = pRange && pRange->Count() >= 2;
        Import(import.m_vFiles[0], false, bRange ? LongFromKolxNumber(pRange->At(0)) : -1,
               bRange ? LongFromKolxNumber(pRange->At(1)) : -1);
        return 0;
    }
    m_sWaitingFile.clear(); // the file was for the sound before
    m_lImportStart = m_lImportEnd = -1;
    // A locked recording stays when another setting is chosen. Songs and undo steps bring their own
    const std::string sSample = m_pPreset ? Preset()->getRecording() : "";
    // The present recording's path was read above because this call can replace it.
    const long lResult = QuasarBaseShell::OnSetNonPSTSettings(pData, lSize, lFlags, pDictionary);
    if (lResult != 0 || !m_pPreset)
        return lResult;
    const CSettingOperation operation(this); // this belongs to what is loaded, too
    m_pPreset->postSetSettings(lFlags & ~kLoadWhole && Preset()->quick.SampleLock ? sSample : "");
    return 0;
}

long SampleQuasarShell::OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld,
                                       bool bRenameOnly)
{
    const auto change = Change();
    return QuasarBaseShell::OnSetUsedFiles(vNew, vOld, bRenameOnly);
}

// Recordings

void SampleQuasarShell::Import(std::string const& sPath, bool bIntoProject, long lStart, long lEnd)
{
    // The range is stored first, because the import may go on later from the host's callback,
    // which passes just the file.
    m_lImportStart = lStart;
    m_lImportEnd = lEnd;
    const CFileRef file(sPath.c_str());
    constexpr int kSample = 8;
    // The callback holds a bare this, so it first checks that the preset it began with still
    // exists. It also does nothing if the host has changed projects meanwhile.
    const auto done = [this, pLifeSign = std::weak_ptr<void>(m_pPreset ? m_pPreset->m_pLifeSign : nullptr)](
                          CFileRef const& imported, bool bSameProject) {
        if (bSameProject && !pLifeSign.expired())
            ProceedWithImport(imported);
    };
    // The file is used where it lies if no copy is wanted, there is no host or the host doesn't
    // take on the copying.
    if (!bIntoProject || !m_pHost || !m_pHost->ImportFileToProject(file, kSample, done))
        ProceedWithImport(file);
}

// The listener gets the text first and the path second. An empty array means that there is nothing
// to ask.
KolxRef<__KolxArray> SampleQuasarShell::ImportQuestion(std::string const& sFile)
{
    auto pArray = KolxAdopt(__KolxArray::CreateMutable());
    if (sFile.empty())
        return pArray;
    pArray->Append(KolxAdopt(KolxStringCreate("This file is longer than one minute. Sample Quasar can import up to a "
                                              "minute of audio. Press OK if you would like to import the first "
                                              "minute."))
                       .Get());
    pArray->Append(KolxAdopt(KolxStringCreate(sFile)).Get());
    return pArray;
}

// Imports a long recording only if the user agrees. If nobody can be asked, it is imported after a while
void SampleQuasarShell::ProceedWithImport(CFileRef const& file)
{
    constexpr double kLongest = 60.0, kPatience = 3.0; // seconds
    // Packs four letters into one number, the first in the highest byte. The casts to uint8_t keep
    // a negative char from filling the higher bits.
    constexpr auto kind = [](char const(&a)[5]) {
        return uint32_t(uint8_t(a[0])) << 24 | uint32_t(uint8_t(a[1])) << 16 | uint32_t(uint8_t(a[2])) << 8 |
               uint8_t(a[3]);
    };
    constexpr uint32_t kKinds[] = {
        kind("WAVE"), kind("AIFF"), kind("caff"), kind("M4A "), kind("MPG3"), kind("adts")
    };
    AudioFileInfo info;
    // Unreadable files and other formats are dropped without a message. The test for a rate of
    // zero also protects the division below.
    if (GetAudioFileInfo(file, 0, &info, nullptr, 0, kGetInfo) != 0 || info.m_uSampleRate == 0 ||
        std::find(std::begin(kKinds), std::end(kKinds), info.m_uFileType) == std::end(kKinds)) {
        m_lImportStart = m_lImportEnd = -1; // the next recording is imported whole
        return;
    }
    const std::string sPath = file.GetPath();
    // 2646000 frames at 44100 Hz are exactly 60 seconds and are imported at once; one frame more
    // leads to the question.
    if (double(info.m_llFrames) / double(info.m_uSampleRate) <= kLongest)
        return ImportNow(sPath);
    m_sWaitingFile = sPath;
    if (HasPlugInUser()) {
        BroadcastPropertyChange(MakePropertyID(kPropConfirmImport), ImportQuestion(sPath).Get(), true);
        return;
    }
    if (!m_pPreset)
        return;
    // The import goes ahead after three seconds if the same file is still waiting. A newer long
    // recording puts its own path there, and ImportNow or new settings clear it, so the timer then
    // does nothing.
    MainQueue::AsyncAfter(kPatience, [this, sPath, pLifeSign = std::weak_ptr<void>(m_pPreset->m_pLifeSign)] {
        if (!pLifeSign.expired() && m_sWaitingFile == sPath)
            ImportNow(sPath);
    });
}

void SampleQuasarShell::ImportNow(std::string const& sPath)
{
    const auto change = Change();
    m_sWaitingFile.clear();
    // A range counts if it starts at 0 or later and ends after its start; otherwise the whole
    // recording is taken.
    const bool bRange = m_lImportStart >= 0 && m_lImportStart < m_lImportEnd;
    if (m_pPreset && CFileRef(sPath.c_str()).Exists()) {
        const SampleQuasarPreset::HistoryStep step(*Preset());
        m_pPreset->importToAllSources(sPath, true, bRange ? m_lImportStart : -1, bRange ? m_lImportEnd : -1);
    }
    // Reset even if the file was gone and nothing was imported, or the next recording would be cut
    // to this range.
    m_lImportStart = m_lImportEnd = -1;
}
}
