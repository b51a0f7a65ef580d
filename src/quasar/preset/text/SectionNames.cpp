/*
 * Turns section and capability ids of preset texts into their names and back. An id is the index
 * of its name, so each table has to keep the order of its enum. Input that isn't known is no
 * error: an id beyond the table gives an empty name, and an unknown name gives entry 0. The tables
 * are constant, so the functions can be called from different threads.
 */
#include "quasar/preset/text/SectionNames.h"
#include <algorithm>
#include <iterator>

namespace QuasarSharedLib2 {

static constexpr std::string_view kSectionNames[kNumSections] = {
    "", "quasarpreset", "quickquasarpreset", "perform", "filters", "master", "morph", "modulators", "lfo", "ahdsr",
    "mseg", "seq", "envfollow", "modmap", "arp", "effects", "convrevenv", "convrevfile", "waveshaperenv",
    "waveshapernegenv", "automationmap", "midimap", "source", "zone", "extensions", "quickquasar", "tagging",
    "oldsound"
};

static constexpr std::string_view kCapabilityNames[kNumCapabilities] = {
    "", "HasMobileQualityMode", "HasExtraLoopAndTempoParameters", "ConvertedRingModMix", "HasSteppedNoteProperties",
    "HasModTriggerModes", "HasMidiModulators", "NormalisedLfos", "HasSyncedLfoAttackAndDelay", "NewAdditiveEffects",
    "NewAddMagnetRange", "LegacySpectralFX", "HasRescaledAcousticReverbGateAttack", "LegacyCRStartEnd",
    "SampleQuasarDottedTripletSyncRates", "HasMidiCC74AutoAssignment"
};

template <class E, size_t N> static std::string_view NameOf(std::string_view const (&aNames)[N], E e)
{
    // A negative id becomes a huge unsigned number, so this one test catches both ends: -1 is
    // 4294967295 and gives an empty name.
    return unsigned(e) < N ? aNames[e] : std::string_view();
}

template <class E, size_t N> static E ByName(std::string_view const (&aNames)[N], std::string_view sName)
{
    // A name that isn't found gives 0, as an empty one does, since entry 0 is empty.
    const auto p = std::find(std::begin(aNames), std::end(aNames), sName);
    return E(p == std::end(aNames) ? 0 : p - aNames);
}

std::string_view sectionName(QVR_SECTION_ID eID) { return NameOf(kSectionNames, eID); }
std::string_view capabilityName(QVR_CAPABILITY_KEY eKey) { return NameOf(kCapabilityNames, eKey); }
QVR_SECTION_ID sectionByName(std::string_view sName) { return ByName<QVR_SECTION_ID>(kSectionNames, sName); }
QVR_CAPABILITY_KEY capabilityByName(std::string_view sName)
{
    return ByName<QVR_CAPABILITY_KEY>(kCapabilityNames, sName);
}
}
