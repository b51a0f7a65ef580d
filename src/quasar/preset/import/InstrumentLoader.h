#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline namespace vxdsp {
class QuasarShellInterface;
}

namespace QuasarSharedLib2 {

class QuasarImportManager;

// A zone of an instrument, or a group of zones. A zone begins as a copy of its group.
struct InstrRegion
{
    std::string path;                                   // of the sample; groups have none
    std::string name;                                   // of the group
    int lokey = -1, hikey = -1, lovel = 0, hivel = 127; // -1: not known
    bool hikeyExplicit = false;                         // the instrument itself says where the keys end
    bool seqPositionSet = false;                        // takes turns with other groups
    int seqPosition = 1, seqCount = 1;                  // turn of the group, from 1 on; number of turns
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
    kSizeFourLayers, // two velocity layers, two turns of round robins
    kSizeUnlimited
};

// Loads one instrument of the host's sampler. The host opens the file and answers questions about it; the loader makes
// regions of the answers, and fewer of them if asked to.
class InstrumentLoader
{
public:
    static constexpr size_t kMostRegions = 4999; // the rest is left out
    static constexpr int kAllKeyswitches = -1, kLowestKeyswitch = -2;

    explicit InstrumentLoader(QuasarImportManager* pManager = nullptr) : importManager(pManager) {}

    // False: there is no region that could play. Groups that are silent while their controller is at 0 are left out,
    // unless bKeepControllerConditions is set.
    bool load(QuasarShellInterface& shell, std::string const& sPath, bool bKeepControllerConditions);

    // The loaded regions and groups, with all keys filled in. iKeyswitch: a note, or one of the two constants above;
    // kLowestKeyswitch becomes the lowest note that is a key switch, if there is any.
    void process(InstrRegions& vRegions, InstrRegions& vGroups, int& iKeyswitch, bool bMergeGroups, ImportSize eSize,
                 bool bFullVelocityForOneGroup) const;

    // The first turn that has a region for all of these keys and velocities; -1: none
    static int getFirstSeqPosition(InstrRegions const& vRegions, int iLoKey, int iHiKey, int iLoVel, int iHiVel);

    // Merges groups with the same start conditions into one, and gives it the name that they have in common. Zones that
    // start without any condition are in no group afterwards. Groups that take turns stay. False: nothing was merged.
    static bool mergeInstrGroups(InstrRegions& vRegions, InstrRegions& vGroups);
    static std::string commonSubstrings(std::string const& a, std::string const& b, size_t uLeastLetters);
    static std::string minWordSize(std::string const& s, size_t uLeastLetters); // leaves out shorter words

    // The sample for the preview before an import: the one nearest to middle C, and on the same key the one with the
    // highest velocity. At most 5 seconds.
    static std::string getPreviewPath(InstrRegions const& vRegions, int64_t& llStart, float& fSeconds);

private:
    void loadGroups(auto&& ask, bool bKeepControllerConditions);
    void loadZones(auto&& ask, QuasarShellInterface& shell, std::string const& sFolder);

    QuasarImportManager* importManager; // is told which samples are missing; may be null
    InstrRegions regions, groups;
    std::vector<long long> groupHandles; // the host's
};

} // namespace QuasarSharedLib2
