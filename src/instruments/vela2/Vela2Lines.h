#pragma once
#include "synth/VoiceGroup.h"

inline namespace vxdsp {

// The signals that the nodes of four voices, which are rendered side by side, read and write
struct TVela2Lines
{
    enum EControl {
        // Lines that the modulation matrix can read
        kOnes, kLfo1, kLfo2, kEnv1, kEnv2, kAmp, kKeyboard, kVelocity, kBender, kWheel, kTouch, kCtrlA, kCtrlB, kCtrlC,
        kCtrlD, kCtrlE, kCtrlF, kPadX, kPadY, kWheelTouch, kRandom1, kRandom2, kSideChain,
        // Lines that it can write; those up to kCurve are 0 without a route, but kWaveB1 holds the index of FM
        kWave1, kWave2, kWave3, kWaveB1, kWaveB2, kWaveB3, kLevelScale, kAmpMod, kDiversity, kLfoRate, kAsymmetry,
        kCurve, kPitch1, kPitch2, kPitch3, kLevel1, kLevel2, kLevel3, kSineLevel, kCutoff1, kCutoff2, kReso1, kReso2,
        kFM, kBlend, kPan,
        // Phase steps of the oscillators
        kSteps1, kSteps2, kSteps3, kNumControls
    };
    enum EAudio { kOsc1, kOsc2, kOsc3, kSine, kMarks, kFiltered1, kFiltered2, kSilence, kNumAudios };
};
class CVela2Lines
    : public TVela2Lines,
      public TVoiceLines<TVela2Lines::EControl, TVela2Lines::kNumControls, TVela2Lines::EAudio, TVela2Lines::kNumAudios>
{
public:
    using TVoiceLines::TVoiceLines;
};

// Values that all voices share
struct TVela2Common
{
    static constexpr size_t kRoutes = 12;
    static constexpr float kGone = 0.003f; // a fade whose share is below this is over: the rest may jump
    enum EValue : size_t {
        kBend, kBender, kWheel, kTouch, kCtrlA, kCtrlF = kCtrlA + 5, kPadX, kPadY, kLevel1, kLevel2, kLevel3,
        kSineLevel, kFMIndex, kCutoff1, kCutoff2, kReso1, kReso2, kFM, kDrive, kBlend, kParallel, kBypass,
        kVecMix, kVecXY,                                // 1: the vector envelope plays the levels, or the pad
        kOscShare,                                      // of each oscillator: 0 while its wave is exchanged
        kMin = kOscShare + 3, kMax = kMin + kRoutes, kShare = kMax + kRoutes, // of the routes; kShare is like kOscShare
        kNumValues = kShare + kRoutes
    };
};
using CVela2Common = TCommonValues<TVela2Common::kNumValues>;
}
