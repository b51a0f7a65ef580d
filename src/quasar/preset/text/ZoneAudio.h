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

// Gives a zone its sample or analysis. sStored tells which of the two it is, and is the zone's file name if the sound
// isn't found. vWholeFiles keeps the files that segments are cut from. False: the sound is missing.
bool loadZoneAudioData(QuasarPreset& preset, QuasarZone& zone, int iSource, std::string const& sFound,
                       std::string const& sStored, std::vector<AudioAssetRef>& vWholeFiles,
                       ZoneAudioOptions const& options);
// The analysis out of a preset; false, and the zone as it was, when it can't be read
bool loadQsa(QuasarPreset& preset, QuasarZone& zone, QuasarAudioLib2::FileIO& io, bool bOpenPartials);
// Call it when a source has its zones: switches formants off if it has analyses, but none with formants. Missing sounds
// may have some.
void updateFormantAnalysis(QuasarPreset& preset, int iSource);

// The sounds of a source's zones, and how they come back after its text was read again
std::vector<AudioAssetRef> soundsOf(QuasarPreset const& preset, int iSource);
void bringBackSounds(QuasarPreset& preset, int iSource, std::vector<AudioAssetRef> const& vSounds);
}
