#pragma once
#include <cstdint>
#include <string>
#include <vector>

class QuasarShellInterface;

namespace QuasarSharedLib2 {

class QuasarImportManager;

// A zone of an instrument, or a group of zones, which begin as copies of theirs
struct InstrRegion
{
    std::string path;                                   // of the sample; groups have none
    std::string name;                                   // of the group
    int lokey = -1, hikey = -1, lovel = 0, hivel = 127; // -1: not known
    bool hikeyExplicit = false;                         // the instrument says so itself
    bool seqPositionSet = false;                        // takes turns with other groups
    int seqPosition = 1, seqCount = 1;                  // of so many
    bool hasKeyswitch = false;
    int keyswitch = -1;
    bool hasController = false;
    int controller = -1, controllerLo = 0, controllerHi = 127;
    int trigger = 1;                                                     // KAZoneTrigger; 0: never heard
    float volume = 0.0f, fineTune = 0.0f, coarseTune = 0.0f, pan = 0.0f; // dB, cents, semitones, -100 to 100
    int rootKey = -1;
    int loopMode = -2; // -2: not known
    bool stereo = false;
    int64_t sampleStart = 0, sampleEnd = 0, loopStart = 0, loopEnd = 0, loopCrossfade = 0; // frames
    float sampleRate = 44100.0f;
    int groupIndex = -1; // -1: in no group
};
typedef std::vector<InstrRegion> InstrRegions;

// How much of an instrument is wanted; the numbers are those of the menu
enum ImportSize : int {
    kSizeSingleSample,
    kSizeOctaves,
    kSizeTwoPerOctave,
    kSizeOneLayer,
    kSizeFourLayers, // two for velocities, two that take turns
    kSizeUnlimited
};

// An instrument of the host's sampler. The host opens the file and answers questions about it; this makes regions of
// the answers, and fewer of them if asked to. For one instrument.
class InstrumentLoader
{
public:
    static constexpr size_t kMostRegions = 4999; // the rest is left out
    static constexpr int kAllKeyswitches = -1, kLowestKeyswitch = -2;

    explicit InstrumentLoader(QuasarImportManager* pManager = nullptr) : importManager(pManager) {}

    // False: there is nothing that could play. Groups that wait for a controller which isn't at 0 are left out unless
    // they are to be kept
    bool load(QuasarShellInterface& shell, std::string const& sPath, bool bKeepControllerConditions);

    // What was loaded, with all keys filled in. The key switch: one of the two above, or a note; becomes the lowest one
    void process(InstrRegions& vRegions, InstrRegions& vGroups, int& iKeyswitch, bool bMergeGroups, ImportSize eSize,
                 bool bFullVelocityForOneGroup) const;

    // The turn that comes first over all of these keys and velocities; -1: none
    static int getFirstSeqPosition(InstrRegions const& vRegions, int iLoKey, int iHiKey, int iLoVel, int iHiVel);

    // One zone group for each way to start: others are merged into it and get the name that they have in common. Zones
    // that just start are in no group afterwards. False: all stays
    static bool mergeInstrGroups(InstrRegions& vRegions, InstrRegions& vGroups);
    static std::string commonSubstrings(std::string const& a, std::string const& b, size_t uLeastLetters);
    static std::string minWordSize(std::string const& s, size_t uLeastLetters); // without shorter words

    // The sample that is heard before an import: nearest to the middle C, the loudest there. At most 5 seconds
    static std::string getPreviewPath(InstrRegions const& vRegions, int64_t& llStart, float& fSeconds);

private:
    void loadGroups(auto&& ask, bool bKeepControllerConditions);
    void loadZones(auto&& ask, QuasarShellInterface& shell, std::string const& sFolder);

    QuasarImportManager* importManager; // hears what is missing; may be null
    InstrRegions regions, groups;
    std::vector<long long> groupHandles; // the host's
};

} // namespace QuasarSharedLib2
