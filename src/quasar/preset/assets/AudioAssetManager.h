#pragma once
#include "quasar/preset/assets/AudioAsset.h"
#include <functional>
#include <list>
#include <unordered_map>
#include <vector>

inline namespace vxdsp {

// The analyses that one import made, kept for ten minutes so that the next one needn't repeat them
struct ImportCacheEntry
{
    explicit ImportCacheEntry(std::string sFolder = {});
    void addAudioAsset(AudioAssetRef const& asset); // under its file name; assets without a name are left out

    std::string folder;
    std::unordered_map<std::string, AudioAssetRef> assets;
    int64_t created; // seconds since 1970
};

// Owns all sounds and analyses of the process. A file is loaded only once for all instances. Unused assets stay for a
// while, the longer the less memory they take together. For any thread but the audio thread.
//
// Its m_Mutex is the innermost: of all other mutexes, only m_DataMutex may be taken while it is held.
class AudioAssetManager
{
public:
    // The one manager of the process. The limits only count at the first call; -1: the defaults, 60 seconds and 20 MB.
    // With 0 MB no unused asset is kept.
    static std::shared_ptr<AudioAssetManager> getInstance(int64_t llMaxAgeSeconds = -1, int64_t llMegabytes = -1);
    explicit AudioAssetManager(int64_t llMaxAgeSeconds = -1, int64_t llMegabytes = -1);
    ~AudioAssetManager(); // no reference may be left
    AudioAssetManager(AudioAssetManager const&) = delete;
    AudioAssetManager& operator=(AudioAssetManager const&) = delete;

    AudioAssetRef newAudioAsset(AudioAssetType eType); // empty, and nobody else finds it
    // Copies of analyses have data of their own, all others share the data. A copy isn't loaded yet, so nobody else
    // finds it; but one with a new name is found under that name.
    AudioAssetRef copyAudioAsset(AudioAssetRef const& asset, std::string const& sNewName = {});
    // Finds a loaded asset by its name, its type and the date of its file (-1: any). The date has to be the same, since
    // a file may also be replaced by an older one. Segments also have to begin at frame a and have b frames, noises
    // have to have the sample rate f.
    AudioAssetRef findAudioAsset(std::string const& sName, int64_t llFileTime, AudioAssetType eType, int a, int b,
                                 float f);
    void setAudioAssetFilename(AudioAssetRef const& asset, std::string const& sName);

    // Data of analyses. The manager frees it once nobody else refers to it.
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> createNewAdditiveData();
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> copyAdditiveData(
        std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> const& pData);
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> createNewSpectralData();
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> copySpectralData(
        std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> const& pData);

    void addImportCacheEntry(ImportCacheEntry& entry); // moves the entry into the cache, if it has a folder and assets

    // Deletes assets that have been unused for too long, and answers how many. bAll: all unused assets. Otherwise it
    // doesn't wait for the mutex, and does nothing more than once a second.
    int purgeUnusedAudioAssets(bool bAll);
    int maxAgeBeforePurge(int64_t llBytes) const; // seconds; llBytes: size of all unused assets

    // Loads a file, or finds the asset that was loaded from it before. Empty: the file can't be loaded.
    AudioAssetRef getQsaAsset(std::string const& sPath, QuasarAudioLib2::QsaLoadCallbacks const& callbacks);
    AudioAssetRef getSampleAsset(std::string const& sPath);
    AudioAssetRef getMultiSampleAsset(std::string const& sPath, std::vector<AudioAssetRef>& vWholeFiles);
    AudioAssetRef getNoiseSampleAsset(std::string const& sPath, float fRate);
    AudioAssetRef getImpulseResponseAsset(std::string const& sPath);
    AudioAssetRef getSynthWaveformAsset(std::string const& sPath);
    AudioAssetRef getLFOWaveformAsset(std::string const& sPath);
    // Loads a file that was made from the source. Such files have the source's date; empty if this one hasn't.
    AudioAssetRef getImportCacheQsaAsset(AudioAssetRef const& source, std::string const& sPath,
                                         QuasarAudioLib2::QsaLoadCallbacks const& callbacks);
    AudioAssetRef getDerivedSampleAsset(AudioAssetRef const& source, std::string const& sPath);
    // Parts of a sample. The ends of the loop are frames of the source, or seconds after the start of the part.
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

    // With m_Mutex held. Assets that are to be deleted move to the list, which is emptied without the mutex.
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
    std::atomic<bool> m_bReleased{ false }; // an asset has gone out of use

    std::mutex m_DataMutex; // taken after m_Mutex, if both are needed
    std::vector<std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData>> m_vAdditiveData;
    std::vector<std::shared_ptr<QuasarAudioLib2::ZoneSpectralData>> m_vSpectralData;
};
}
