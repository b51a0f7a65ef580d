#pragma once
#include "quasar/ProgressBar.h"
#include "quasar/Types.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/zones/ZoneMarkers.h"
#include <memory>
#include <string>
#include <utility>
#include <vector>

inline namespace vxdsp {
class CFloatMatrix;
class KAZone;
class KAZoneGroup;
class VXDSPTransientService;
enum KAZoneTrigger : int;
}

namespace QuasarAudioLib2 {
class AudioAnalyser;
}

namespace QuasarSharedLib2 {
class QuasarPreset;
class QuasarZone;

enum QuasarImportError : int {
    kImportOK,
    kImportUnreadable, // the instrument
    kImportDiskFull = 3,
    kImportCancelled,
    kImportFailed
};

enum QuasarImportFlags : uint32_t {
    kImportUsesLoopRange = 1, // regions say where their loop is
    kImportToCache = 2,       // there is a folder for analyses
    kImportSwitchesOn = 8,    // the sources
    kImportKeepsMarkers = 16,
    kImportAppends = 32,
    kImportReanalyses = 64, // existing zones get new sounds and keep their keys and groups
    kImportNewGroup = 128,
    kImportReverses = 256,
    kImportBoostsSpectral = 512
};

// What an import finds out about a region, for one source
struct AnalysisResults
{
    std::string path;
    AudioAssetRef sample; // the region's sample, or a transformed copy of it
    AudioAssetRef analysis;
    ZoneKeyMarkers markers;
    int rootKey = -1; // -1: none
    PitchLockImportMode pitchLock = kPitchLockOff;
    LoopMode loopMode = kLoopNone;
    float peakLevel = 0.0f, fineTune = 0.5f, tempo = 0.0f; // tempo in beats per minute; 0: none
    bool pitched = false;
    bool shared = false;  // copied from the results of another source
    bool missing = false; // there is no such sample
    bool analysisChanged = false;
    int error = 0; // status of the last file that was written
};

// Part of a sample that becomes a zone
struct ImportRegion
{
    std::string path;
    // First frame, and the frame behind the last. Both 0: the file's own region and loop; a part has no loop then
    std::pair<int64_t, int64_t> samples, loop;
    int rootKey = -1; // -1: to be found out
};

// A job that brings recordings into up to four sources: it loads and analyses them, and then puts them into zones.
// import() may take long and holds no lock; finalise() exchanges the zones that the preset plays. Both run on one
// thread, and a job is used once.
//
// Derived classes say which regions there are, and where on the keyboard their zones go.
class QuasarImportManager
{
public:
    struct Settings
    {
        std::vector<std::string> files; // paths, which may begin with a round robin group
        int firstZone = -1;             // first zone that is analysed anew; -1: none
        int targetGroup = -1;           // -1: the default one
        TImportAnalysisType types[kQuasarSources] = { kNoImport, kNoImport, kNoImport, kNoImport };
        bool formants[kQuasarSources] = {};
        PitchLockImportMode pitchLock = kPitchLockOff;
        float maxLength = 0.0f; // seconds; 0: no limit
        uint32_t flags = 0;     // QuasarImportFlags
    };

    virtual ~QuasarImportManager();
    QuasarImportManager(QuasarImportManager const&) = delete;

    QuasarImportError import();
    void finalise(QuasarImportError error);

    bool hasFoundSounds() const; // after import: false when no sample could be read
    void addIssue(std::string sText) { issues.push_back(std::move(sText)); } // shown to the user at the end
    bool hasIssues() const { return !issues.empty(); }

    static void initImportModesForSource(int iSource, Settings& settings, TImportAnalysisType eType, bool bFormants);
    // Takes the analysis types that the sources have now
    static void initImportModesForSources(QuasarPreset& preset, uint16_t uSources, Settings& settings);
    static int numAnalysesForImportMode(TImportAnalysisType eType, bool bFormants); // steps of progress

    // Reads notes from the names of files. They stand at the end, before velocity and a number: "Piano_F#2_v80_3.wav";
    // -1: no note
    static int getMidiNoteFromFilename(std::string const& sPath, int& iVelocity, int& iTrailing);
    static bool parseFilenameDigits(std::string const& sText, size_t& uPosition, int& iValue); // reads backwards
    // A group of round robins may stand before a path: "#3/Samples/Snare.wav". 0: none
    static int getRoundRobinGroupFromPath(std::string const& sPath, std::string& sWithout);
    static std::string addRoundRobinGroupToPath(std::string const& sPath, int iGroup);

    // Suffixes for the names of files that are made from a sample
    static std::string suffixForTransformedFile(PitchLockImportMode eMode, bool bReverse);
    static std::string suffixForImportCacheFile(TImportAnalysisType eType, int iRootKey, std::string const& sTransform);

protected:
    QuasarImportManager(QuasarPreset& preset, QuasarJob const& job, Settings const& settings);

    virtual QuasarImportError analyse() = 0;                                 // calls analyseSources
    virtual QuasarImportError analyseForSource(int iSource, int iCount) = 0; // calls analyseRegions
    virtual bool shouldImportRegion(int, int, ImportRegion&) const { return false; }
    // Gives the new zones their places on the keyboard and their groups. They have their sounds and markers already,
    // and are in no list yet. Called with all of the preset's mutexes held.
    virtual void applyResultsToSource(int) {}

    QuasarImportError analyseSources(int iCount);
    QuasarImportError analyseRegions(int iSource, int iCount);
    bool hasFlag(QuasarImportFlags eFlag) const { return flags & eFlag; }
    // A group that plays at several turns. The notes of all keys share the source's turns, so a key that has fewer
    // recordings than there are turns plays each of them at several turns.
    std::shared_ptr<KAZoneGroup> newGroupForTurns(int iSource, KAZoneTrigger eTrigger,
                                                  std::vector<int> const& vTurns) const;

    QuasarPreset& preset;
    AudioAssetManager* const assetManager; // null: nothing can be imported
    const QuasarJob job;
    std::vector<std::string> files; // without their round robin groups
    std::vector<int> roundRobinGroups;
    std::vector<AudioAssetRef> heldSamples; // whole files that regions are cut from
    std::vector<AnalysisResults> results[kQuasarSources];
    std::vector<std::shared_ptr<QuasarZone>> zones[kQuasarSources]; // one for each result; null: the zone was removed
    bool addsToSound[kQuasarSources] = {};                          // the new zones join the sound that the source has
    int copyFromSource[kQuasarSources];                             // an earlier source with the same results; -1: none
    int rootKeyOfZone(int iSource, int iRegion) const;              // of a zone that is analysed anew; -1: none
    TImportAnalysisType analysisTypes[kQuasarSources];
    bool formantAnalysis[kQuasarSources];
    const int targetGroup;
    const PitchLockImportMode pitchLock;
    const float maxLength;
    const uint32_t flags;

private:
    friend class QuasarTimeAligner;
    // A zone of a morphed source, whose markers are to be aligned with those of the other sources
    struct AlignRegion
    {
        std::weak_ptr<KAZone> zone;
        std::string path;
        unsigned sampleStart = 0, sampleEnd = 0; // both 0: all
        double loopStart = 0.0, loopEnd = 0.0;   // seconds
        int rootKey = 60;
        double duration = 0.0;
        ZoneMarkers markers; // new ones; empty: the zone keeps its own
        std::shared_ptr<CFloatMatrix> features;
        std::shared_ptr<VXDSPTransientService> transients;
    };
    struct LoadedRegion
    {
        AudioAssetRef sample;
        std::pair<long, long> range, loop; // frames; loop both 0: the file's
    };
    struct SampleAnalysis;

    void readMorphedSource(int iSource);
    LoadedRegion loadRegion(ImportRegion const& region);
    void analyseRegion(int iSource, ImportRegion const& region, AnalysisResults& r);

    void findTransformedSamples();
    AudioAssetRef transformSample(AnalysisResults& r, std::string const& sPath, long lFrames);
    AudioAssetRef getAnalysisQsa(AudioAssetRef const& sample, std::string const& sPath, std::pair<long, long> range);
    int updateImportCache(AnalysisResults& r);
    void assignAnalysisQsa(AnalysisResults& r, TImportAnalysisType eType, bool bFormants);

    void prepareZones(int iSource);
    void applyResultsToZone(int iSource, QuasarZone& zone, AnalysisResults const& r, bool bAllFour) const;
    void placeZones(int iSource, std::vector<std::shared_ptr<KAZone>>& vOld);
    // Forgets the sources that got another sound meanwhile. False: none is left.
    bool isAwaited();
    bool applyToPreset(); // false: all of its sources got another sound meanwhile
    void matchMorphedLoops();
    void alignIfAskedTo();
    void alignWarpMarkers();
    void alignLoopPoints();
    static void findBestLoopIndices(WarpPoints const& times, double dStart, double dEnd, int& iStart, int& iEnd);
    void reportIssues();

    ImportCacheEntry cacheEntry;
    std::vector<std::string> issues;
    struct TransformedSample
    {
        std::string path; // of the original sample
        int pitchLock;
        bool reverse;
        AudioAssetRef sample;
    };
    // Samples in the preset that were transformed already; only searched if there is no project folder for new ones
    std::vector<TransformedSample> transformedSamples;
    std::vector<std::weak_ptr<KAZone>> targets[kQuasarSources]; // zones to analyse anew
    std::vector<int> targetRootKeys[kQuasarSources];
    unsigned soundNumbers[kQuasarSources] = {}; // m_auSounds of the preset when the import began
    std::vector<AlignRegion> alignRegions[kQuasarSources];
    // Morphed sources that play recordings; the zones of the others only get the same number of markers
    bool morphed[kQuasarSources] = {};
    int numSourcesImported = 0, numMorphedSources = 0;
};

// Imports nothing: moves the markers of morphed sources so that the same marker lies where the same is heard in each
// sound
class QuasarTimeAligner final : public QuasarImportManager
{
public:
    QuasarTimeAligner(QuasarPreset& preset, QuasarJob const& job) : QuasarImportManager(preset, job, {}) {}

private:
    QuasarImportError analyse() override;
    QuasarImportError analyseForSource(int iSource, int iCount) override;
};

} // namespace QuasarSharedLib2
