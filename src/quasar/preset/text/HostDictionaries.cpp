/*
 * Turns the dictionary that a host passes along into plain fields, so that other code needs no
 * dictionary keys. Without a dictionary, both constructors return early and the defaults from the
 * header remain.
 */
#include "quasar/preset/text/HostDictionaries.h"
#include "platform/Bundles.h"

namespace QuasarSharedLib2 {

static std::string PathFrom(void const* pValue)
{
    __KolxURL const* pURL = KolxCast<__KolxURL>(pValue);
    return pURL ? pURL->Path() : std::string();
}

THostSettings::THostSettings(__KolxDictionary const* pDictionary)
{
    if (!pDictionary)
        return;
    m_sDataLocation = PathFrom(pDictionary->Get("SettingsDataLocation"));
    m_iContext = IntFromKolxNumber(pDictionary->Get("SettingsContext"));
    m_bCopySamples = BoolFromKolxNumber(pDictionary->Get("SettingsCopyQuasarSamples"));
    m_bCopyFactorySamples = BoolFromKolxNumber(pDictionary->Get("SettingsCopyIncludeFactoryAssets"));
    m_bSongLoading = BoolFromKolxNumber(pDictionary->Get("IsSongLoading"));
}

THostImport::THostImport(__KolxDictionary const* pDictionary)
{
    if (!pDictionary)
        return;
    // Entries that yield no path are skipped, so positions in m_vFiles may differ from those in
    // the host's array.
    if (__KolxArray const* pFiles = KolxCast<__KolxArray>(pDictionary->Get("SettingsImportFileURLs")))
        for (long i = 0; i < pFiles->Count(); ++i)
            if (std::string s = PathFrom(pFiles->At(i)); !s.empty())
                m_vFiles.push_back(std::move(s));
    m_iContext = IntFromKolxNumber(pDictionary->Get("SettingsContext"));
    // Looked up before it is converted, because the default is 1: a missing entry must leave it
    // alone. The same goes for the formant setting, which defaults to true.
    if (void const* p = pDictionary->Get("SettingsImportAnalysisType"))
        m_eType = TImportAnalysisType(IntFromKolxNumber(p));
    m_iSource = IntFromKolxNumber(pDictionary->Get("SettingsImportSourceIndex"));
    if (void const* p = pDictionary->Get("SettingsImportWithFormant"))
        m_bWithFormant = BoolFromKolxNumber(p);
}
}
