/*
 * Holds a constant table of starting sounds for a family of instruments and looks up single
 * parameters in it. A sub ID picks an entry through Vela2VariantOf, and Value then answers,
 * parameter by parameter, with what the entry sets or with the preset that the caller passes in.
 * An entry has just the differences: plain parameter values in one list, modulation routes in
 * another. Both functions read constant data and change nothing, so they can be called in any
 * order.
 */
#include "instruments/vela2/shell/Vela2Variants.h"
#include <iterator>

// In the table below, names behind V:: are the sources, targets and controls of routes, while bare
// names are parameter numbers. One word can be both: V::kVelocity is a source, kVelocity a
// parameter. Sums such as kWave + kOsc2 move a parameter number on to another oscillator, kSustain
// + kEnv3 to another envelope.
inline namespace vxdsp {

using namespace Vela2Param;
using V = TVela2Variant;

// clang-format off
static constexpr V kVariants[] = {
    // The synthesizer itself: three saws; an envelope and the keys open the filter, the wheel has a vibrato
    { "Vela2", "Vela2", "large analog synth, also with wavetables", 0, 8, {},
      { { 1, V::kLfo2, V::kPitch, V::kByWheel, 0, 0.2f },
        { 6, V::kEnv2, V::kCutoffs, V::kNone, 0.5f, 0.5f },
        { 7, V::kKeys, V::kCutoffs, V::kNone, 0.25f, 0.25f } },
      { { kDetune + kOsc2, 3 }, { kDetune + kOsc3, -3 }, { kFilterBlend, -1 }, { kCutoff1, 0.5f }, { kCutoff2, 0 },
        { kSustain, 0.5f } } },

    // A polysynth for everything: two saws drift against each other, hard notes open the filter
    { "Analog Basic", "AnBasic", "analog synth for everything", -5, 20, { 48, 67 },
      { { 1, V::kLfo2, V::kPitch, V::kByWheel, 0, 0.2f },
        { 2, V::kVelocity, V::kCutoffs, V::kNone, 0.2f, 1 },
        { 3, V::kMax, V::kCutoffs, V::kNone, 0.25f, 1 },
        { 4, V::kTouch, V::kCutoffs, V::kNone, 0.2f, 1 },
        { 5, V::kMax, V::kLevel, V::kNone, 0.4f, 1 },
        { 6, V::kEnv2, V::kCutoffs, V::kNone, 0.5f, 1 },
        { 7, V::kKeys, V::kCutoffs, V::kNone, 0.3f, 1 },
        { 9, V::kEnv1, V::kCutoffs, V::kNone, 0, 1 },                   // slow notes still have a beginning
        { 10, V::kEnv1, V::kLevel2, V::kNone, 0, 1 } },
      { { kTable + kOsc2, 99 }, { kWave + kOsc3, kPulse + 20 }, { kFilterBlend, 1 }, { kFilter2Mode, 2 },
        { kFatness, 1 }, { kVelocity + kEnv3, 0.7f }, { kModRate, 0.5f }, { kModIntensity, 25 } } },

    // Three voices in one: basses and leads that slide
    { "Analog Mono", "AnMono", "analog basses and leads that slide", -2, 3, { 48, 62 },
      { { 1, V::kEnv2, V::kCutoff2, V::kByVelocity, 0.3f, 0 },
        { 2, V::kLfo2, V::kPitch, V::kByWheel, 0, 0.2f },
        { 3, V::kKeys, V::kCutoff2, V::kNone, 0.35f, 1 },
        { 4, V::kTouch, V::kCutoff2, V::kNone, 0.25f, 1 },
        { 5, V::kWheel, V::kReso2, V::kNone, 0.2f, 1 },
        { 6, V::kMax, V::kAmp, V::kNone, -0.8f, 1 } },
      { { kKeyboardMode, 2 }, { kUnison, 1 }, { kWave + kOsc2, kSaw }, { kSemitone + kOsc2, -12 },
        { kWave + kOsc3, kPulse }, { kSemitone + kOsc3, -12 }, { kFilterBlend, 1 }, { kCutoff1, 0.354f },
        { kFilter2Mode, 2 }, { kFatness, 1 }, { kDrive, 0.3f }, { kSustain + kEnv3, 0.8f } } },

    // Wide chords that breathe
    { "Analog Pad", "AnPad", "analog pads: wide, soft chords", -5, 20, { 72 },
      { { 1, V::kEnv2, V::kCutoffs, V::kByVelocity, 0, 0 },
        { 2, V::kMax, V::kAmp, V::kNone, 0, 1 },                        // makes up for the chorus
        { 3, V::kLfo1, V::kPitch, V::kByWheel, 0, 0.15f },
        { 4, V::kKeys, V::kCutoffs, V::kNone, 0.3f, 1 },
        { 5, V::kMax, V::kCutoffs, V::kNone, -0.6f, 1 },
        { 6, V::kLfo1, V::kWave2, V::kNone, 0.3f, 1 },
        { 7, V::kLfo2, V::kCutoffs, V::kNone, 0.1f, 1 },
        { 8, V::kMax, V::kEnv3Release, V::kNone, 0.5f, 1 },
        { 9, V::kMax, V::kLevel, V::kNone, 0.7f, 1 },
        { 10, V::kMax, V::kAmp, V::kByEnv2, -0.6f, 0.5f } },            // they swell
      { { kOscX, 0.715f }, { kWave + kOsc2, kPulse + 10 }, { kWave + kOsc3, kSaw }, { kSemitone + kOsc3, -12 },
        { kAttackSoft, 1500 }, { kAttack, 800 }, { kSustain, 0.65f }, { kVelocity, 0.8f }, { kRelease, 1500 },
        { kLfo2Rate, 0.2f }, { kModRate, 0.4f } } },

    // Strings through a phaser, going round
    { "Analog Swirl", "AnSwirl", "analog strings through a phaser", -9, 20, { 48 },
      { { 1, V::kEnv2, V::kCutoff2, V::kNone, 0.4f, 1 },
        { 2, V::kLfo1, V::kPan, V::kNone, 0.3f, 1 },
        { 3, V::kLfo2, V::kPitch, V::kByWheel, 0, 0.15f },
        { 4, V::kKeys, V::kCutoff2, V::kNone, 0.3f, 1 },
        { 5, V::kMax, V::kCutoff2, V::kNone, 0.2f, 1 },
        { 6, V::kVelocity, V::kCutoff2, V::kNone, 0.15f, 1 },
        { 7, V::kMax, V::kLevel, V::kNone, 1, 1 },
        { 8, V::kMax, V::kAmp, V::kNone, 0.35f, 1 } },
      { { kWave + kOsc2, kSaw }, { kTable + kOsc2, 99 }, { kWave + kOsc3, kSaw }, { kFilterBlend, 1 },
        { kCutoff1, 0.252f }, { kModType, 2 }, { kModRate, 0.3f }, { kModIntensity, 60 } } },

    // The tearing lead: two oscillators begin again with the first one
    { "Analog Sync", "AnSync", "analog lead that tears (oscillator sync)", -12, 20, { 43 },
      { { 1, V::kEnv2, V::kCutoff2, V::kNone, 0.5f, 1 },
        { 2, V::kEnv2, V::kPitch2, V::kByVelocity, 0, 0 },
        { 3, V::kLfo2, V::kPitch2, V::kNone, 0, 1 },
        { 4, V::kEnv2, V::kPitch3, V::kByVelocity, 0, 0 },
        { 5, V::kKeys, V::kCutoff2, V::kNone, 0.3f, 1 },
        { 6, V::kLfo1, V::kPitch, V::kByWheel, 0, 0.2f },
        { 7, V::kLfo2, V::kPitch3, V::kNone, 0, 1 },
        { 8, V::kKeys, V::kCutoff2, V::kNone, 0, 1 },
        { 9, V::kMax, V::kAmp, V::kNone, 1, 1 },
        { 10, V::kMax, V::kEnv3Release, V::kNone, 0.7f, 1 } },
      { { kSemitone, -12 }, { kWave, kPulse1 }, { kWave + kOsc2, kSyncedSaw }, { kWave + kOsc3, kSyncedSaw },
        { kFilterBlend, 1 }, { kCutoff1, 1 }, { kFilter2Mode, 1 }, { kDrive, 0.2f }, { kLfo1Rate, 5.5f } } },

    // Struck keys from a wavetable, an octave of body below them
    { "Digital Basic", "DgBasic", "digital keys with a struck sound", -14, 20, { 83 },
      { { 1, V::kLfo2, V::kPan, V::kByWheel, 0, 0.4f },
        { 2, V::kVelocity, V::kCutoff1, V::kNone, 0.25f, 1 },
        { 3, V::kKeys, V::kCutoff1, V::kNone, 0.3f, 1 },
        { 4, V::kMax, V::kCutoff1, V::kNone, -0.1f, 1 },
        { 5, V::kMax, V::kLevel, V::kNone, 0.8f, 1 },
        { 6, V::kKeys, V::kPan, V::kNone, -0.35f, 1 },                  // low ones on the left
        { 8, V::kEnv2, V::kWave1, V::kNone, 0, 1 } },
      { { kWave, kDigital1 }, { kTable, 60 }, { kWave + kOsc2, kDigital }, { kFilterBlend, -1 }, { kCutoff2, 0.796f },
        { kVelocity + kEnv3, 0.8f }, { kVectorMode, kVectorOff } } },

    // One line of phase modulation, from plucks to growls
    { "Digital Mono", "DgMono", "digital plucks and growls, one at a time", -9, 2, { 82 },
      { { 1, V::kLfo2, V::kPitch, V::kByWheel, 0, 0.2f },
        { 2, V::kEnv2, V::kWave1, V::kByVelocity, 0, 0 },
        { 3, V::kKeys, V::kCutoff1, V::kNone, 0.3f, 1 },
        { 4, V::kTouch, V::kWave1, V::kNone, 0.3f, 1 },
        { 5, V::kVelocity, V::kWave1, V::kNone, 0.2f, 1 },
        { 6, V::kWheel, V::kWave1, V::kNone, 0.4f, 1 },
        { 7, V::kMax, V::kCutoff1, V::kNone, 0.15f, 1 },
        { 8, V::kMax, V::kWaveB1, V::kNone, 0, 1 } },
      { { kKeyboardMode, 2 }, { kUnison, 1 }, { kOscX, 1 }, { kOscY, 1.1547f }, { kWave, kFM1 + 3 },
        { kWave + kOsc2, kDigital }, { kFilterBlend, -1 }, { kSustain, 0.4f }, { kVectorMode, kVectorOff },
        { kModRate, 0.4f }, { kModIntensity, 20 } } },

    // Steps in time with the song
    { "Digital Stepper", "DgStepr", "digital sounds that step in time", -5, 20, { 42, 67 },
      { { 1, V::kWheel, V::kCutoff2, V::kNone, 0.2f, 1 },
        { 2, V::kLfo2, V::kCutoff2, V::kNone, 0, 1 },
        { 3, V::kLfo2, V::kWave1, V::kNone, 0, 1 },
        { 4, V::kLfo2, V::kWave2, V::kNone, 0, 1 },
        { 5, V::kLfo2, V::kReso2, V::kNone, 0, 1 },
        { 6, V::kKeys, V::kCutoff2, V::kNone, 0.3f, 1 },
        { 7, V::kVelocity, V::kCutoff2, V::kNone, 0.15f, 1 },
        { 8, V::kMax, V::kEnv3Attack, V::kNone, -0.7f, 1 },
        { 9, V::kMax, V::kLevel, V::kNone, 0.48f, 1 } },
      { { kFilterReset, 1 }, { kWave, kDigital1 }, { kWave + kOsc2, kDigital }, { kFilterBlend, 1 }, { kLfo2Wave, 5 },
        { kLfo2Rate, -8 }, { kTime, 1216 }, { kRelTime, 1216 }, { kEndSeg, 5 }, { kVectorMode, kVectorOff } } },
};
// clang-format on

V const& Vela2VariantOf(long lSubID)
{
    // Sub IDs follow the order of the table from its second entry on, here 67 to 74. A new variant
    // belongs at the end, because one put in between would give the IDs after it to other sounds.
    // kCount grows with the table by itself.
    constexpr long kFirst = 67, kCount = long(std::size(kVariants)) - 1;
    // 67 gives entry 1, Analog Basic, and 74 gives entry 8, Digital Stepper. Other numbers, such
    // as 0 or 75, fall back to entry 0, the full synthesizer, which therefore has to stay first.
    // The reference points into static data, and the arrays behind the entry's lists live just as
    // long.
    return kVariants[lSubID >= kFirst && lSubID < kFirst + kCount ? lSubID - kFirst + 1 : 0];
}

// Searches the plain values, then the routes, and returns fPreset if neither knows lParam. A
// caller can thus ask for any parameter number without checking first whether the variant has it.
float V::Value(long lParam, float fPreset) const
{
    // The first match ends the search, so a value listed here wins over a route that has the same
    // parameter. A listed 0 counts as a value too, as kCutoff2 in the first entry does.
    for (TValue const& value : m_Values)
        if (value.m_iParam == lParam)
            return value.m_fValue;
    // Routes count from 1 and their parameters lie kPerRoute apart, so the subtraction brings
    // lParam back to the numbers of route 1, which the cases name. The target of route 3 is
    // kTarget + 2 * kPerRoute: with m_iRoute 3 the difference is kTarget and the first case
    // answers, with m_iRoute 2 it is kPerRoute too high and the search goes on.
    for (TRoute const& route : m_Routes)
        switch (lParam - (route.m_iRoute - 1) * kPerRoute) {
        // A listed route answers for all five of its parameters, even where they are 0 or kNone.
        // Vela2Param:: is spelled out because a member function finds names that TVela2Variant
        // takes from its enums first.
        case Vela2Param::kTarget: return route.m_eTarget;
        case Vela2Param::kSource: return route.m_eSource;
        case Vela2Param::kVia: return route.m_eVia;
        case Vela2Param::kAmount: return route.m_fAmount;
        case Vela2Param::kAmountVia: return route.m_fAmountVia;
        default: break;
        }
    // Reached for what the variant doesn't mention. Analog Basic has no route 8, for instance, so
    // that route keeps its presets.
    return fPreset;
}
}
