#pragma once
#include "instruments/drumlin/DS1Setting.h"
#include "instruments/drumlin/DrumSamples.h"

class CFileServer;
class CHost;

// The sample files that the drums of both kits play, and how settings name them. What a setting names and nobody finds
// is kept as it stood there, and written again. Main thread.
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
        std::vector<unsigned char> m_vRecord; // a missing file of several samples, and its path
        KolxRef<KolxObject const> m_pPaths;
        bool HasMissing() const { return !m_vMissing.empty() || !m_vRecord.empty(); }
        void ForgetMissing();
        std::vector<CFileRef> Files() const; // each once
    };

    explicit CDrumFiles(CHost* pHost);
    TDrum& Drum(long lDrum, bool bSecondKit = false) { return m_aaDrums[bSecondKit][lDrum]; }

    static bool IsKit(CFileRef const& file);   // an instrument of the host's sampler
    static bool CanPlay(CFileRef const& file); // a sound, or several in one file
    TSampleList Load(CFileRef const& file);    // empty: it can't be read
    // Asks the host, which may look elsewhere or ask the user, but not over and over. False when there is none, or when
    // the host takes care of it.
    bool Find(CFileRef& file, __KolxDictionary* pRequest, void const* pStoredPath = nullptr);
    // Finds and loads one layer of a drum, or keeps it as missing
    void AddLayer(TDrum& drum, long lPlace, DS1Setting::TLayer const& layer, CFileRef file, __KolxDictionary* pRequest,
                  void const* pStoredPath = nullptr);
    static DS1Setting::TLayer LayerOf(TSampleShareData const& sample);
    void AskAgain() { m_iMissed = 0; }
    void Relink(CFileRef const& now, CFileRef const& before);

    // Settings. Drums with a bit in uBuiltIn play what no file brings.
    void Read(DS1Setting::CReader const& setting, bool bSecondKit, __KolxDictionary* pRequest, bool bWithLastDrum);
    void Write(DS1Setting::CWriter& setting, uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const;
    static std::vector<CFileRef> List(DS1Setting::CReader const& setting, CHost* pHost); // that it names and are there

private:
    std::vector<unsigned char> Layers(uint32_t uBuiltIn) const;
    std::vector<unsigned char> Paths(uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const;

    CHost* m_pHost;
    std::shared_ptr<CFileServer> m_pServer;
    TDrum m_aaDrums[2][DS1Setting::kDrums];
    int m_iMissed = 0; // since something was found
};
