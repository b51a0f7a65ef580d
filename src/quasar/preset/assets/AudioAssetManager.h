#pragma once
#include "quasar/preset/assets/AudioAsset.h"
#include <functional>
#include <list>
#include <unordered_map>
#include <vector>

// The analyses that one import made, kept for ten minutes so that the next one needn't repeat them
struct ImportCacheEntry
{
    explicit ImportCacheEntry(std::string sFolder = {});
    void addAudioAsset(AudioAssetRef const& asset); // under its name; one without is left out

    std::string folder;
    std::unordered_map<std::string, AudioAssetRef> assets;
    int64_t created; // seconds since 1970
};

// Owns all sounds and analyses of the process. The same file is loaded once, whoever asks for it; what nobody uses any
// more stays for a while, longer when memory isn't short. Any thread but the audio thread.
//
// Its mutex is the innermost: it is never held while another one is asked for.
class AudioAssetManager
{
public:
    // One for all. The limits count for the first call only; -1: as usual. A cache of 0 MB keeps nothing.
    static std::shared_ptr<AudioAssetManager> getInstance(int64_t llMaxAgeSeconds = -1, int64_t llMegabytes = -1);
    explicit AudioAssetManager(int64_t llMaxAgeSeconds = -1, int64_t llMegabytes = -1);
    ~AudioAssetManager(); // no reference may be left
    AudioAssetManager(AudioAssetManager const&) = delete;
    AudioAssetManager& operator=(AudioAssetManager const&) = delete;

    AudioAssetRef newAudioAsset(AudioAssetType eType);        // empty, and nobody else finds it
    AudioAssetRef copyAudioAsset(AudioAssetRef const& asset); // to be changed: not loaded, so nobody else finds it
    // Of that name and kind, loaded, and from a file of that date (-1: any), since files are exchanged for older ones,
    // too. Segments also have to begin at a and to have b frames, noises to have the rate f.
    AudioAssetRef findAudioAsset(std::string const& sName, int64_t llFileTime, AudioAssetType eType, int a, int b,
                                 float f);
    void setAudioAssetFilename(AudioAssetRef const& asset, std::string const& sName);

    // Data of analyses. The manager keeps them as long as anybody else does.
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> createNewAdditiveData();
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> copyAdditiveData(
        std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> const& pData);
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> createNewSpectralData();
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> copySpectralData(
        std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> const& pData);

    void addImportCacheEntry(ImportCacheEntry& entry); // which is empty after that

    // Deletes what has been out of use for too long. Unless it is to be all of it, this doesn't wait and does nothing
    // more than once a second. Answers how many there were.
    int purgeUnusedAudioAssets(bool bAll);
    int maxAgeBeforePurge(int64_t llBytes) const; // seconds, when so much is out of use

    // From a file, or as it was loaded before. Empty when that can't be.
    AudioAssetRef getQsaAsset(std::string const& sPath, QuasarAudioLib2::QsaLoadCallbacks const& callbacks);
    AudioAssetRef getSampleAsset(std::string const& sPath);
    AudioAssetRef getMultiSampleAsset(std::string const& sPath, std::vector<AudioAssetRef>& vWholeFiles);
    AudioAssetRef getNoiseSampleAsset(std::string const& sPath, float fRate);
    AudioAssetRef getImpulseResponseAsset(std::string const& sPath);
    AudioAssetRef getSynthWaveformAsset(std::string const& sPath);
    AudioAssetRef getLFOWaveformAsset(std::string const& sPath);
    // From a file that was made from the source: it has the source's date
    AudioAssetRef getImportCacheQsaAsset(AudioAssetRef const& source, std::string const& sPath,
                                         QuasarAudioLib2::QsaLoadCallbacks const& callbacks);
    AudioAssetRef getDerivedSampleAsset(AudioAssetRef const& source, std::string const& sPath);
    // Parts of a sample. The loop lies in the source: in frames, or in seconds after the start.
    AudioAssetRef getSegmentSampleAsset(AudioAssetRef const& source, int iStart, int iLength, int iLoopStart,
                                        int iLoopEnd);
    AudioAssetRef getSegmentSampleAsset(std::string const& sPath, std::vector<AudioAssetRef>& vWholeFiles, int iStart,
                                        int iLength, double dLoopStart, double dLoopEnd);

private:
    friend class AudioAsset;
    friend class AudioAssetRef;
    using TReader = std::function<bool(AudioAsset& asset)>;

    std::string FilenameOf(AudioAsset const& asset) const;
    uint64_t NextRelease() { return ++m_uReleases; }
    void SetReleased() { m_bReleased = true; }

    AudioAssetRef Make(AudioAssetType eType, std::string const& sName, int64_t llFileTime, unsigned uFlags,
                       TReader const& read);
    AudioAssetRef LoadFile(AudioAssetType eType, std::string const& sPath, TReader const& read, float f = 0.0f);
    AudioAssetRef LoadDerived(AudioAssetType eType, AudioAssetRef const& source, std::string const& sPath,
                              unsigned uFlags, TReader const& read);
    AudioAssetRef CutSegment(AudioAssetRef const& source, int iStart, int iLength, int64_t llLoopStart,
                             int64_t llLoopEnd);

    // With the mutex held. What is to be deleted is moved to the list, which is emptied without it.
    using TAssets = std::list<AudioAsset>;
    void ClearFilename(AudioAsset& asset, bool bDeleteFile);
    void TakeUnusable(TAssets& deleted);
    void TakeOut(TAssets::iterator i, TAssets& deleted);
    void RefreshImportCache(int64_t llNow);

    mutable std::recursive_mutex m_Mutex;
    TAssets m_Assets;
    std::unordered_map<std::string, std::vector<AudioAsset*>> m_ByName;         // latest first
    std::unordered_map<std::string, std::list<ImportCacheEntry>> m_ImportCache; // by folder, latest first
    int64_t m_llLastPurge = -1;
    const float m_fMaxAge, m_fMemoryLimit; // seconds, bytes
    std::atomic<uint64_t> m_uReleases{ 0 };
    std::atomic<bool> m_bReleased{ false }; // something has gone out of use

    std::mutex m_DataMutex; // taken after the other one, if at all
    std::vector<std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData>> m_vAdditiveData;
    std::vector<std::shared_ptr<QuasarAudioLib2::ZoneSpectralData>> m_vSpectralData;
};
