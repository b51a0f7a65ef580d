#pragma once
#include <string_view>

// Names in preset texts. Stored files know them by their text only.
namespace QuasarSharedLib2 {

enum QVR_SECTION_ID : int {
    kSectionNone, // any name that isn't known
    kSectionQuasarPreset,
    kSectionQuickQuasarPreset, // of the sample instrument
    kSectionPerform,
    kSectionFilters,
    kSectionMaster,
    kSectionMorph,
    kSectionModulators,
    kSectionLfo,
    kSectionAhdsr,
    kSectionMseg,
    kSectionSeq,
    kSectionEnvFollow,
    kSectionModMap,
    kSectionArp,
    kSectionEffects,
    kSectionConvRevEnv,
    kSectionConvRevFile,
    kSectionWaveshaperEnv,
    kSectionWaveshaperNegEnv,
    kSectionAutomationMap,
    kSectionMidiMap,
    kSectionSource,
    kSectionZone,
    kSectionExtensions,
    kSectionQuickQuasar,
    kSectionTagging,
    kSectionOldSound, // earlier programs skip it
    kNumSections
};

// Features that the writer of a text knew already: a line with 0 or 1 for each
enum QVR_CAPABILITY_KEY : int {
    kCapNone,
    kCapMobileQualityMode,
    kCapExtraLoopAndTempoParameters,
    kCapConvertedRingModMix,
    kCapSteppedNoteProperties,
    kCapModTriggerModes,
    kCapMidiModulators,
    kCapNormalisedLfos,
    kCapSyncedLfoAttackAndDelay,
    kCapNewAdditiveEffects,
    kCapNewAddMagnetRange,
    kCapLegacySpectralFX, // 0 in new texts, as kCapLegacyCRStartEnd
    kCapRescaledAcousticReverbGateAttack,
    kCapLegacyCRStartEnd,
    kCapSampleQuasarDottedTripletSyncRates,
    kCapMidiCC74AutoAssignment,
    kNumCapabilities
};

constexpr int kPresetVersion = 166; // of the texts that are written

std::string_view sectionName(QVR_SECTION_ID eID); // empty beyond the table, as for a capability
std::string_view capabilityName(QVR_CAPABILITY_KEY eKey);
QVR_SECTION_ID sectionByName(std::string_view sName);
QVR_CAPABILITY_KEY capabilityByName(std::string_view sName); // kCapNone: it isn't one
}
