#pragma once

inline namespace vxdsp {

// The parameters of CModulationDelay::SetParameter
namespace ModulationDelay {
enum TParaID : long {
    kMix, // %
    kDelaySamples, kWidthSamples, // the least delay, and how much the modulation adds to it
    kDeWarble,                    // on above 0
    kVolumeMod,                   // %
    kAllpassOn, kAllpassFreq,     // phase shift of the dry sound; on for exactly 1; Hz
    kFeedback,                    // %, negative ones invert
    kSmoothTime,                  // ms, of delay, width and modulation
    kDeWarbleBypass,
    kLfo1Rate, kLfo1StartPhase, kLfo1Wave, kLfo1Curve, kLfo1Asymmetry, // Hz; see CPolyLfo for the others
    kLfo2Rate, kLfo2StartPhase, kLfo2Wave, kLfo2Curve, kLfo2Asymmetry,
    kLfoMix,                      // % of LFO 2
    kConstantMod,                 // divides the width by LFO 1's rate, so that the pitch moves equally far at any rate
    kDelayMs, kWidthMs,
    // Of all channels together, except the cuts
    kRandomSeed, kPhaseSpread, kPhaseMode, // see CSurroundPhase; degrees
    kUnlinkLfos,                           // not 0: every channel runs freely at its own rates
    kLfo1RateL, kLfo1RateR, kLfo2RateL, kLfo2RateR, // Hz; linked channels take the left ones
    kAllpassFreqL, kAllpassFreqR,
    kLowCut, kHighCut,            // Hz, of the delay's input; off at 20 and 20000
    kOutputCrossMix               // %, 100: half of the other side's delayed sound, inverted; stereo only
};
}
}
