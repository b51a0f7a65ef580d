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

class CFloatMatrix;
class KAZone;
class KAZoneGroup;
class VXDSPTransientService;
enum KAZoneTrigger : int;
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
    kImportReanalyses = 64, // zones that are there get new sounds and keep the rest
    kImportNewGroup = 128,
    kImportReverses = 256,
    kImportBoostsSpectral = 512
};

// What an import finds out about a region, for one source
struct AnalysisResults
{
    std::string path;
    AudioAssetRef sample; // or its transformed copy
    AudioAssetRef analysis;
    ZoneKeyMarkers markers;
    int rootKey = -1; // -1: none
    PitchLockImportMode pitchLock = kPitchLockOff;
    LoopMode loopMode = kLoopNone;
    float peakLevel = 0.0f, fineTune = 0.5f, tempo = 0.0f; // tempo in beats per minute; 0: none
    bool pitched = false;
    bool shared = false;  // with a source before this one
    bool missing = false; // there is no such sample
    bool analysisChanged = false;
    int error = 0; // status of the last file that was written
};

// Part of a sample that becomes a zone
struct ImportRegion
{
    std::string path;
    std::pair<int64_t, int64_t> samples, loop; // first frame and the one behind the last; both 0: all, or none
    int rootKey = -1;                          // -1: to be found out
};

// A job that brings recordings into up to four sources: it loads and analyses them, and then puts them into zones.
// import() takes as long as it takes and holds no lock; finalise() exchanges what the preset plays. Both run on one
// thread, and a job is used once.
//
// Those who derive from it say which regions there are, and where on the keyboard their zones go.
class QuasarImportManager
{
public:
    struct Settings
    {
        std::vector<std::string> files; // with their round robin groups
        int firstZone = -1;             // of those to analyse anew; -1: none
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
    void addIssue(std::string sText) { issues.push_back(std::move(sText)); } // told to the user in the end
    bool hasIssues() const { return !issues.empty(); }

    static void initImportModesForSource(int iSource, Settings& settings, TImportAnalysisType eType, bool bFormants);
    static void initImportModesForSources(QuasarPreset& preset, uint16_t uSources, Settings& settings); // as they are
    static int numAnalysesForImportMode(TImportAnalysisType eType, bool bFormants); // steps of progress

    // What names of files tell. Notes stand at the end: "Piano_F#2_v80_3.wav"; -1: none
    static int getMidiNoteFromFilename(std::string const& sPath, int& iVelocity, int& iTrailing);
    static bool parseFilenameDigits(std::string const& sText, size_t& uPosition, int& iValue); // backwards
    // A group of round robins may stand before a path: "#3/Samples/Snare.wav". 0: none
    static int getRoundRobinGroupFromPath(std::string const& sPath, std::string& sWithout);
    static std::string addRoundRobinGroupToPath(std::string const& sPath, int iGroup);

    // Of files that are made from a sample
    static std::string suffixForTransformedFile(PitchLockImportMode eMode, bool bReverse);
    static std::string suffixForImportCacheFile(TImportAnalysisType eType, int iRootKey, std::string const& sTransform);

protected:
    QuasarImportManager(QuasarPreset& preset, QuasarJob const& job, Settings const& settings);

    virtual QuasarImportError analyse() = 0;                                 // calls analyseSources
    virtual QuasarImportError analyseForSource(int iSource, int iCount) = 0; // calls analyseRegions
    virtual bool shouldImportRegion(int, int, ImportRegion&) const { return false; }
    // Zones have their sounds and markers, and are in no list yet: this gives them their places on the keyboard and
    // their groups. Called with all of the preset's mutexes held
    virtual void applyResultsToSource(int) {}

    QuasarImportError analyseSources(int iCount);
    QuasarImportError analyseRegions(int iSource, int iCount);
    bool hasFlag(QuasarImportFlags eFlag) const { return flags & eFlag; }
    // Notes of all keys take the source's turns one after the other. So a key that has fewer recordings than there are
    // turns plays each of them in several
    std::shared_ptr<KAZoneGroup> newGroupForTurns(int iSource, KAZoneTrigger eTrigger,
                                                  std::vector<int> const& vTurns) const;

    QuasarPreset& preset;
    AudioAssetManager* const assetManager; // null: nothing can be imported
    const QuasarJob job;
    std::vector<std::string> files; // without their groups
    std::vector<int> roundRobinGroups;
    std::vector<AudioAssetRef> heldSamples; // whole files that regions are cut from
    std::vector<AnalysisResults> results[kQuasarSources];
    std::vector<std::shared_ptr<QuasarZone>> zones[kQuasarSources]; // one for each result; null: its zone has gone
    bool addsToSound[kQuasarSources] = {};                          // which goes on sounding as it does
    int copyFromSource[kQuasarSources];                             // which has the same results; -1: none
    int rootKeyOfZone(int iSource, int iRegion) const;              // of one that is analysed anew; -1: none
    TImportAnalysisType analysisTypes[kQuasarSources];
    bool formantAnalysis[kQuasarSources];
    const int targetGroup;
    const PitchLockImportMode pitchLock;
    const float maxLength;
    const uint32_t flags;

private:
    friend class QuasarTimeAligner;
    // A zone of a source that is morphed, to be brought in time with the others
    struct AlignRegion
    {
        std::weak_ptr<KAZone> zone;
        std::string path;
        unsigned sampleStart = 0, sampleEnd = 0; // both 0: all
        double loopStart = 0.0, loopEnd = 0.0;   // seconds
        int rootKey = 60;
        double duration = 0.0;
        ZoneMarkers markers; // new ones; none: it keeps its own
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
    bool isAwaited();     // forgets the sources that got another sound meanwhile
    bool applyToPreset(); // false: nobody waits for it any more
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
        std::string path; // of what it was made from
        int pitchLock;
        bool reverse;
        AudioAssetRef sample;
    };
    std::vector<TransformedSample> transformedSamples;          // that play, if no project can have new ones
    std::vector<std::weak_ptr<KAZone>> targets[kQuasarSources]; // zones to analyse anew
    std::vector<int> targetRootKeys[kQuasarSources];
    unsigned soundNumbers[kQuasarSources] = {}; // of what each source had at first
    std::vector<AlignRegion> alignRegions[kQuasarSources];
    bool morphed[kQuasarSources] = {}; // those that play recordings; the others only get as many markers
    int numSourcesImported = 0, numMorphedSources = 0;
};

// Imports nothing: brings the markers of sources that are morphed to where the same is heard
class QuasarTimeAligner final : public QuasarImportManager
{
public:
    QuasarTimeAligner(QuasarPreset& preset, QuasarJob const& job) : QuasarImportManager(preset, job, {}) {}

private:
    QuasarImportError analyse() override;
    QuasarImportError analyseForSource(int iSource, int iCount) override;
};

} // namespace QuasarSharedLib2
