// Settings: parameters and up to three spectra, in records behind them
#include "effects/eq/match/MatchEQShell.h"
#include "effects/eq/match/SpectrumRecord.h"
#include "framework/FileError.h"
#include "platform/Host.h"
#include <algorithm>

// Turns the plug-in's state into a stored setting and puts a setting, or one spectrum from it,
// back into the engine. Both the host's settings and setting files chosen by the user go through
// LoadParts, which takes a mask of parts. It loads the spectra first, because LoadParameters has
// to know which of them came with the setting. Sound files go another way: SpectrumFromSound just
// starts the reading, and OnIdle notices its end.
inline namespace vxdsp {

using C = CCTRLController;
using M = CMatchEQFX;

CStoredSetting CMatchEQShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    setting.Set(kMatchUseModify, m_pFX->UsesModification()); // the parameter itself only follows in UserIdle
    // A modification that the engine calls outdated gets no record, and neither does a spectrum
    // that the engine does not have.
    for (long s = 0; s < M::kNumSpectra; ++s)
        if (s != M::kModification || !m_pFX->IsModificationOutdated())
            if (const auto pSpectrum = m_pFX->GetSpecData(s, false))
                AddSpectrumRecord(setting, kSpectrumTags[s], *pSpectrum);
    return setting;
}

// True if the loaded spectrum holds anything but zeros
bool CMatchEQShell::LoadSpectrum(CStoredSetting const& setting, long lChunk, long lSpectrum, bool bClear)
{
    CChunkReader reader = setting.Records();
    const std::unique_ptr<M::CSpecData> pSpectrum = ReadSpectrumRecord(reader, kSpectrumTags[lChunk]);
    if (!pSpectrum) {
        // Without a record, bClear decides between emptying the target and leaving it alone. The
        // substitute loads in LoadParts pass false, since the first attempt has already cleared
        // it.
        if (bClear)
            m_pFX->ClearSpecData(lSpectrum);
        return false;
    }
    m_pFX->SetSpecData(lSpectrum, *pSpectrum);
    // A spectrum of nothing but zeros is still handed to the engine, yet counts as absent, so
    // LoadParts looks for a substitute.
    return std::any_of(std::begin(pSpectrum->m_avSpectra), std::end(pSpectrum->m_avSpectra), [](auto const& vLevels) {
        return std::any_of(vLevels.begin(), vLevels.end(), [](float f) { return f != 0.0f; });
    });
}

bool CMatchEQShell::LoadParts(CStoredSetting const& setting, unsigned uParts)
{
    if (!CheckCompatibility(setting.Header()))
        return false;
    GetController(kMatchAction)->SetValue(0.0f, C::kModeLoad); // learning ends
    m_pFX->Suspend(true);
    bool abHas[M::kNumSpectra] = {};
    // The shift gives 2, 4 and 8, the values of EPart for reference, current and modification, so
    // both enums must keep the same order.
    for (long s = 0; s < M::kNumSpectra; ++s)
        if (uParts & (kReferencePart << s))
            abHas[s] = LoadSpectrum(setting, s, s, true);
    // If only one spectrum is asked for and the setting lacks it, the other one takes its place
    if (uParts == kReferencePart && !abHas[M::kReference])
        LoadSpectrum(setting, M::kCurrent, M::kReference, false);
    if (uParts == kCurrentPart && !abHas[M::kCurrent])
        LoadSpectrum(setting, M::kReference, M::kCurrent, false);
    if (uParts & kParameters)
        LoadParameters(setting, abHas);
    // After a whole setting the engine's note of a cleared modification is taken and dropped here.
    // Otherwise OnIdle would announce it as news.
    m_pFX->Suspend(false);
    if (uParts & kParameters)
        m_pFX->TakeModificationCleared();
    ControllerChanged();
    return true;
}

void CMatchEQShell::LoadParameters(CStoredSetting const& setting, bool const (&abHas)[M::kNumSpectra])
{
    for (long i = 1; i < kNumSavedMatchParams; ++i) {
        C* const p = GetController(int(i));
        float fValue = setting.Get(i);
        if (!p || p->CheckFlag(C::kFlagNotSaved))
            continue;
        // Example: with matching off and no modification in use, a lone reference opens the
        // reference view; with both spectra or neither, it is the current one.
        if (i == kMatchView && fValue <= 0.0f) { // from before there were views: what was worked on last
            const bool bModified = abHas[M::kModification] && setting.Get(kMatchUseModify, 0.0f) > 0.0f;
            fValue = setting.Get(kMatchMatch, 0.0f) > 0.0f || bModified ? float(kViewCurve)
                     : abHas[M::kReference] && !abHas[M::kCurrent]      ? float(kViewReference)
                                                                        : float(kViewCurrent);
        }
        LoadValue(i, fValue);
    }
}

bool CMatchEQShell::SpectrumFromSetting(long lSpectrum)
{
    CFileRef file = m_SettingFile;
    if (m_bMustSuppressDialogs ||
        !GetHost()->OpenFileDialog(0x1000, 0, "Load spectrum from setting file", nullptr, nullptr, &file))
        return false;
    const std::vector<unsigned char> vFile = ReadWholeFile(file);
    const CStoredSetting setting = CStoredSetting::FromOutside(*this, vFile.data(), long(vFile.size()));
    if (!setting.IsWhole() || !LoadParts(setting, kReferencePart << lSpectrum)) {
        FileError(*this, file);
        return false;
    }
    m_SettingFile = file;
    return true;
}

void CMatchEQShell::SpectrumFromSound(long lSpectrum, CFileRef const& file, bool bDelete)
{
    // Asked before the call, so that a refusal while another file is being read shows no error.
    const bool bBusy = m_pFX->IsReadingFile();
    if (!m_pFX->GenerateSpectrumFromAudioFile(lSpectrum, &file, bDelete)) {
        if (!bBusy)
            FileError(*this, file);
        return;
    }
    // Makes the next OnIdle lock the spectrum actions until the reading ends.
    m_bReadsFile = m_bActionsChanged = true;
    char aName[256] = "";
    file.GetFileName(aName, sizeof aName);
    m_sFileName = aName;
    CtrlSetValue(kMatchView, float(lSpectrum + kViewReference));
    TellProperty(kReferenceProgress + lSpectrum);
}
}
