// Settings: parameters and up to three spectra, in records behind them
#include "effects/eq/match/MatchEQShell.h"
#include "effects/eq/match/SpectrumRecord.h"
#include "framework/FileError.h"
#include "framework/SettingChunks.h"
#include "platform/Host.h"
#include <algorithm>
#include <cstring>

using C = CCTRLController;
using M = CMatchEQFX;

static constexpr float kMissing = 1e30f; // a parameter that the writer didn't have

std::vector<char> CMatchEQShell::MakeSetting()
{
    std::unique_ptr<M::CSpecData> apSpectra[M::kNumSpectra];
    const long lValues = CPlugInShell::OnGetSettings(nullptr);
    long lSize = lValues;
    for (long s = 0; s < M::kNumSpectra; ++s)
        if (s != M::kModification || !m_pFX->IsModificationOutdated())
            if ((apSpectra[s] = m_pFX->GetSpecData(s, false)))
                lSize += SpectrumRecordSize(*apSpectra[s]);
    std::vector<char> v(static_cast<size_t>(lSize));
    CPlugInShell::OnGetSettings(v.data());
    tSetHeader header = ReadSetHeader(v.data());
    header.size = uint32_t(lSize);
    std::memcpy(v.data(), &header, sizeof header);
    for (long i = 1; i < kNumSavedMatchParams; ++i)
        if (!GetController(int(i)))
            std::memcpy(v.data() + sizeof header + 4 * i, &kMissing, 4);
    // The parameter itself only follows in UserIdle
    const float fUseModify = m_pFX->UsesModification();
    std::memcpy(v.data() + sizeof header + 4 * kMatchUseModify, &fUseModify, 4);

    CChunkWriter writer(reinterpret_cast<unsigned char*>(v.data()) + lValues, (unsigned long)(lSize - lValues));
    for (long s = 0; s < M::kNumSpectra; ++s)
        if (apSpectra[s])
            WriteSpectrumRecord(writer, kSpectrumTags[s], *apSpectra[s]);
    return v;
}

long CMatchEQShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer)
        return WriteSetting(pBuffer, m_vKeptSetting, [this] { m_vKeptSetting = MakeSetting(); });
    m_vKeptSetting = MakeSetting();
    return long(m_vKeptSetting.size());
}

// Loads a spectrum from a whole setting, whose header has been checked. True if it holds anything but zeros.
bool CMatchEQShell::LoadSpectrum(void const* pBlob, long lChunk, long lSpectrum, bool bClear)
{
    CChunkReader reader = ChunksOfSetting(pBlob);
    const std::unique_ptr<M::CSpecData> pSpectrum = ReadSpectrumRecord(reader, kSpectrumTags[lChunk]);
    if (!pSpectrum) {
        if (bClear)
            m_pFX->ClearSpecData(lSpectrum);
        return false;
    }
    m_pFX->SetSpecData(lSpectrum, *pSpectrum);
    return std::any_of(std::begin(pSpectrum->m_avSpectra), std::end(pSpectrum->m_avSpectra), [](auto const& vLevels) {
        return std::any_of(vLevels.begin(), vLevels.end(), [](float f) { return f != 0.0f; });
    });
}

bool CMatchEQShell::LoadParts(void const* pBlob, unsigned uParts)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header))
        return false;
    GetController(kMatchAction)->SetValue(0.0f, C::kModeLoad); // learning ends
    m_vKeptSetting.clear();
    m_pFX->Suspend(true);
    bool abHas[M::kNumSpectra] = {};
    for (long s = 0; s < M::kNumSpectra; ++s)
        if (uParts & (kReferencePart << s))
            abHas[s] = LoadSpectrum(pBlob, s, s, true);
    // If only one spectrum is asked for and the setting lacks it, the other one takes its place
    if (uParts == kReferencePart && !abHas[M::kReference])
        LoadSpectrum(pBlob, M::kCurrent, M::kReference, false);
    if (uParts == kCurrentPart && !abHas[M::kCurrent])
        LoadSpectrum(pBlob, M::kReference, M::kCurrent, false);
    if (uParts & kParameters) {
        float aValues[kNumSavedMatchParams] = {};
        std::memcpy(aValues, static_cast<char const*>(pBlob) + sizeof header,
                    4 * std::min(size_t(header.count), std::size(aValues)));
        LoadParameters(header, aValues, abHas);
    }
    m_pFX->Suspend(false);
    if (uParts & kParameters)
        m_pFX->TakeModificationCleared();
    ControllerChanged();
    return true;
}

void CMatchEQShell::LoadParameters(tSetHeader const& header, float const* pValues, bool const (&abHas)[M::kNumSpectra])
{
    const long lStored = std::min(long(header.count), long(kNumSavedMatchParams));
    for (long i = 1; i < kNumSavedMatchParams; ++i) {
        C* const p = GetController(int(i));
        if (!p || p->CheckFlag(C::kFlagNotSaved))
            continue;
        if (i >= lStored || pValues[i] == kMissing) {
            ResetControllerToDefaultValue(i);
            continue;
        }
        float fValue = pValues[i];
        if (i == kMatchView && fValue <= 0.0f) { // from before there were views: what was worked on last
            const bool bModified = abHas[M::kModification] && pValues[kMatchUseModify] > 0.0f;
            fValue = pValues[kMatchMatch] > 0.0f || bModified      ? float(kViewCurve)
                     : abHas[M::kReference] && !abHas[M::kCurrent] ? float(kViewReference)
                                                                   : float(kViewCurrent);
        }
        p->SetValue(fValue, C::kModeLoad);
    }
}

bool CMatchEQShell::SpectrumFromSetting(long lSpectrum)
{
    CFileRef file = m_SettingFile;
    if (m_bMustSuppressDialogs ||
        !GetHost()->OpenFileDialog(0x1000, 0, "Load spectrum from setting file", nullptr, nullptr, &file))
        return false;
    std::vector<unsigned char> v = ReadWholeFile(file);
    const auto load = [&] {
        if (v.size() < sizeof(tSetHeader))
            return false;
        if (SwapSettingsHeader(v.data(), v.data()))
            SwapSettingsData(v.data(), v.data(), long(v.size()));
        const tSetHeader header = ReadSetHeader(v.data());
        return header.size <= v.size() && sizeof header + 4 * uint64_t(header.count) <= header.size &&
               LoadParts(v.data(), kReferencePart << lSpectrum);
    };
    if (!load()) {
        FileError(*this, file);
        return false;
    }
    m_SettingFile = file;
    return true;
}

void CMatchEQShell::SpectrumFromSound(long lSpectrum, CFileRef const& file, bool bDelete)
{
    const bool bBusy = m_pFX->IsReadingFile();
    if (!m_pFX->GenerateSpectrumFromAudioFile(lSpectrum, &file, bDelete)) {
        if (!bBusy)
            FileError(*this, file);
        return;
    }
    m_bReadsFile = m_bActionsChanged = true;
    char aName[256] = "";
    file.GetFileName(aName, sizeof aName);
    m_sFileName = aName;
    CtrlSetValue(kMatchView, float(lSpectrum + kViewReference));
    TellProperty(kReferenceProgress + lSpectrum);
}
