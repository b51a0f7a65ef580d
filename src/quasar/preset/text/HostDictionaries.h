#pragma once
#include "quasar/Types.h"
#include <string>
#include <vector>

inline namespace vxdsp {
class __KolxDictionary;
enum TImportAnalysisType : int;
}

namespace QuasarSharedLib2 {

// What the host tells when it saves or loads a setting. Any of it may be missing.
struct THostSettings
{
    explicit THostSettings(__KolxDictionary const* pDictionary);

    std::string m_sDataLocation;
    int m_iContext = 0; // 12 and 13: a step of the host's undo history
    bool m_bCopySamples = false, m_bCopyFactorySamples = false, m_bSongLoading = false;
};

// Sounds to be imported, in place of a setting
struct THostImport
{
    explicit THostImport(__KolxDictionary const* pDictionary);

    std::vector<std::string> m_vFiles; // empty: the host asks for no import
    int m_iContext = 0;
    TImportAnalysisType m_eType = TImportAnalysisType(1);
    int m_iSource = 0;
    bool m_bWithFormant = true;
};
}
