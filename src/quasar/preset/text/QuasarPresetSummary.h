#pragma once
#include "quasar/Types.h"
#include <string>
#include <utility>
#include <vector>

namespace QuasarSharedLib2 {

class QuasarSettingsLoader;

// What a text says about its preset before anything is loaded
struct QuasarPresetSummary
{
    // What the text has, and what its writer knew: see QVR_CAPABILITY_KEY
    enum EFlag : uint32_t {
        kHasEnvFollowers = 0x1,
        kHasEffectSlots = 0x2,
        kHasExtensions = 0x4,
        kMobileQualityMode = 0x8,
        kExtraLoopAndTempoParameters = 0x10,
        kConvertedRingModMix = 0x20,
        kSteppedNoteProperties = 0x40,
        kModTriggerModes = 0x80,
        kMidiModulators = 0x100,
        kNormalisedLfos = 0x200,
        kSyncedLfoAttackAndDelay = 0x400,
        kNewAdditiveEffects = 0x800,
        kNewAddMagnetRange = 0x1000,
        kNewSpectralEffects = 0x2000,
        kRescaledAcousticReverbGateAttack = 0x4000,
        kNewCRStartEnd = 0x8000,
        kOfSampleInstrument = 0x10000,
        kDottedTripletSyncRates = 0x20000,
        kMidiCC74AutoAssignment = 0x40000
    };

    std::string product, author, comments, tags, attributes, padLabels, performText, arpText;
    int presetMilestone = 0;
    uint32_t presetId = 0;
    std::vector<std::pair<std::string, std::string>> categories; // category, name
    int morphAll = 2, arpSource = 0, perSourceVoices = 0, numVoices = 8;
    int sourceVoices[kQuasarSources] = { 8, 8, 8, 8 };
    bool sourceOn[kQuasarSources] = {}, additiveOn[kQuasarSources] = {}, spectralOn[kQuasarSources] = {},
         vaOn[kQuasarSources] = {}, noiseOn[kQuasarSources] = {}, granularOn[kQuasarSources] = {};
    int granularMode[kQuasarSources] = {}, zoneCount[kQuasarSources] = {};
    std::string sourceFile[kQuasarSources];
    std::vector<std::string> zoneFileNames[kQuasarSources], zoneSourceFileNames[kQuasarSources];
    std::vector<std::string> impulseFiles;
    uint32_t summaryFlags = 0;

    void clear() { *this = QuasarPresetSummary(); }
    bool has(EFlag eFlag) const { return summaryFlags & eFlag; }
    bool load(QuasarSettingsLoader& text); // reads it to its end. False: the chunk before it is damaged
    std::string getPrimarySample() const;  // of the sample instrument
};
}
