#pragma once
#include "quasar/preset/zones/QuasarZone.h"

namespace QuasarSharedLib2 {

// How the sound of a zone was saved
struct ZoneAudioOptions
{
    bool m_bLoopFromSample = false; // samplers take the loop that the file has
    bool m_bLegacyLoop = false;     // preset without "extensions"
    bool m_bOpenPartials = false;   // before version 141 partials could go on behind the last marker
};

// Gives a zone its sample or analysis. The stored path tells which of them it is, and names one that wasn't found.
// vWholeFiles keeps what segments are cut from. False: it is missing now
bool loadZoneAudioData(QuasarPreset& preset, QuasarZone& zone, int iSource, std::string const& sFound,
                       std::string const& sStored, std::vector<AudioAssetRef>& vWholeFiles,
                       ZoneAudioOptions const& options);
// The analysis out of a preset; false, and the zone as it was, when it can't be read
bool loadQsa(QuasarPreset& preset, QuasarZone& zone, QuasarAudioLib2::FileIO& io, bool bOpenPartials);
// Once a source has its zones: formants that none of them has are off. Those that are missing may have some
void updateFormantAnalysis(QuasarPreset& preset, int iSource);

// The sounds of a source's zones, and how they come back after its text was read again
std::vector<AudioAssetRef> soundsOf(QuasarPreset const& preset, int iSource);
void bringBackSounds(QuasarPreset& preset, int iSource, std::vector<AudioAssetRef> const& vSounds);
}
