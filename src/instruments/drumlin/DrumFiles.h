#pragma once
#include "instruments/drumlin/DS1Setting.h"
#include "instruments/drumlin/DrumSamples.h"

inline namespace vxdsp {

class CFileServer;
class CHost;

// The sample files that the drums of both kits play, and how settings name them. The record of a missing file is kept
// as it stood in the setting, and written again. Main thread.
class CDrumFiles
{
public:
    struct TMissing
    {
        long m_lPlace; // among the layers of its drum
        DS1Setting::TLayer m_Layer;
        KolxRef<KolxObject const> m_pPath;
    };
    struct TDrum
    {
        TSampleList m_vSamples; // found
        std::vector<TMissing> m_vMissing;
        std::vector<unsigned char> m_vRecord; // a missing file that holds several samples; m_pPaths is its path
        KolxRef<KolxObject const> m_pPaths;
        std::vector<CFileRef> m_vUnreadable = {}; // files that are there, but count as missing
        bool HasMissing() const { return !m_vMissing.empty() || !m_vRecord.empty(); }
        void ForgetMissing();
        std::vector<CFileRef> Files() const; // each once
    };

    explicit CDrumFiles(CHost* pHost);
    TDrum& Drum(long lDrum, bool bSecondKit = false) { return m_aaDrums[bSecondKit][lDrum]; }

    static bool IsKit(CFileRef const& file);   // an instrument of the host's sampler
    static bool CanPlay(CFileRef const& file); // a sound, or several in one file
    TSampleList Load(CFileRef const& file);    // empty: it can't be read
    // Asks the host, which may look elsewhere or ask the user; after two misses in a row the user isn't asked any more.
    // False: not found, or the host takes care of it.
    bool Find(CFileRef& file, __KolxDictionary* pRequest, void const* pStoredPath = nullptr);
    // Finds and loads one layer of a drum, or keeps it as missing
    void AddLayer(TDrum& drum, long lPlace, DS1Setting::TLayer const& layer, CFileRef file, __KolxDictionary* pRequest,
                  void const* pStoredPath = nullptr);
    static DS1Setting::TLayer LayerOf(TSampleShareData const& sample);
    void AskAgain() { m_iMissed = 0; }
    std::vector<CFileRef> GetUnreadable() const; // of the kit that plays, each once
    void Relink(CFileRef const& now, CFileRef const& before);

    // Settings. uBuiltIn: one bit for each drum that plays a built-in sample, which has no file.
    void Read(DS1Setting::CReader const& setting, bool bSecondKit, __KolxDictionary* pRequest, bool bWithLastDrum);
    void Write(DS1Setting::CWriter& setting, uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const;
    // Files that exist among those that a setting names
    static std::vector<CFileRef> List(DS1Setting::CReader const& setting, CHost* pHost);

private:
    TSampleList FindAndLoad(TDrum& drum, CFileRef& file, __KolxDictionary* pRequest, void const* pStoredPath);
    std::vector<unsigned char> Layers(uint32_t uBuiltIn) const;
    std::vector<unsigned char> Paths(uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const;

    CHost* m_pHost;
    std::shared_ptr<CFileServer> m_pServer;
    TDrum m_aaDrums[2][DS1Setting::kDrums];
    int m_iMissed = 0; // searches without success since the last one that found a file
};
}
