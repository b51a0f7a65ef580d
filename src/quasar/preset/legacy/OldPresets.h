#pragma once
#include "quasar/ControlScales.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>

// How presets of earlier versions become today's. OldPresets.cpp has the order, which the rules rely on: later ones
// know what earlier ones have made. A rule for versions up to 19 says `version < 20`.
namespace QuasarSharedLib2 {

void updateFirstVersions(PresetLoad& load); // to version 25; not for projects, which bring their own state
void updateOldFilters(QuasarPreset& preset, int iVersion);
// Whether a performance control (from 0 on) moves morphing up or down
bool movesMorphingUp(QuasarPreset& preset, int iControl);
// Whether grains are morphed, in a mode in which each element has a morph position of its own
bool morphsGrains(QuasarPreset& preset);

// Sources. Some elements play the sound that another element had, and take over its automation: m_uOtherElements has
// flags for these, shifted by the source.
enum { kMadeAnalog = 1, kMadeNoise = 1 << kQuasarSources };
void useAnalogElements(QuasarPreset& preset, int iVersion);
void updateFirstSources(PresetLoad& load);
void updateOldSources(PresetLoad& load);
void updateSpectralModes(QuasarPreset& preset);

// Filters have been renumbered three times
int filterTypeOfVersion6(int iType);         // to the numbers of version 7
int todaysFilterType(int iType, bool& bFat); // of versions up to 128
int filterTypeWithoutRemoved(int iType);     // of versions 129 to 147

// Types whose knobs worked differently before version 24 (ring modulator) or 26, by the numbers of version 7
constexpr int kOldRingModulator = 11;
constexpr bool isOctaveTooLow(int iType) { return iType >= 15 && iType <= 32; }
inline float octaveHigher(float fCutoff) { return convertHz(2.0f * HzOfControl(fCutoff)); }

constexpr int kRingModulator = 36; // as filter type
constexpr float kLastFilterType = 38.0f;
inline int filterTypeOf(float fSetting) { return int(fSetting * kLastFilterType + 0.5f); } // of an effect's filter
inline float settingOfFilterType(int iType) { return std::clamp(float(iType) / kLastFilterType, 0.0f, 1.0f); }

// Amplifiers up to version 130 had a linear gain up to 0 dB. Converts a signal to the same levels by the other law,
// with its modulators.
void convertAmplifier(ControlSignalCSD& signal, bool bToOld);
bool isAboveOldAmplifiers(ControlSignalCSD const& signal); // by today's law

int rateOfVersion17(int iRate); // today's number of a synced rate: there are more note lengths now

inline float limit01(float f) { return std::clamp(f, 0.0f, 1.0f); }
}
