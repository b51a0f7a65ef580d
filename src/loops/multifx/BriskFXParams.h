#pragma once

inline namespace vxdsp {

class CPlugInShell;

// Brisk FX's parameters. Settings and automation store these numbers.
namespace Brisk {
enum EParam : int {
    // The gate's and the pan's parameters are only targets for modulation; kNone stands for no target
    kGateMix = 1, kPan, kGateAdd = 63, kNone = 62,
    kFilterHeading = 3, kFilterOn, kFilterType, kFilterCutoff, kFilterResonance, kFilterMix,
    kDistortionHeading = 14, kDistortionOn, kExciter, kDirt,
    kModFXHeading = 22, kModFXOn, kModFXDelay, kModFXRate, kModFXDepth, kModFXFeedback, kModFXMix,
    kDelayHeading = 33, kDelayOn, kDelayFeedback, kDelayCutoff, kDelayMix, kDelaySync, kDelayLeft, kDelayRight,
    kDelayMode,
    kReverbHeading = 46, kReverbOn, kReverbTime, kReverbMix, kReverbMode,
    kMasterHeading = 55, kInputGain, kMix, kOutput,
    kPadHeading = 162, kXOn, kYOn, kX, kY, kXTarget1, kXDepth1, kXTarget2, kXDepth2,
    kYTarget1 = 183, kYDepth1, kYTarget2, kYDepth2,
    kShownLane = 200,                                   // the step modulator that the editor shows

    // The first step modulator's parameters; Of(…) answers those of the others
    kLaneHeading = 201, kLaneOn, kTarget, kDepth, kSync, kRate, kSwing, kAttack, kAttackCurve, kHold, kRelease,
    kReleaseCurve,
    kNumSteps = 216,
    kStepValue = 217, kStepTie = 729, kStepLength = 1241, kStepRest = 1753,

    // Menus of the patterns. kPattern and kFile: of the first step modulator; those of the others follow.
    kEdit = 29001, kPattern = 29002, kFile = 29010, kBrowse = 29018,
    kNumParams
};
constexpr int kLanes = 3, kLaneStride = 3600, kMaxSteps = 128;
constexpr int Of(int iLane, int iParam) { return iParam + iLane * kLaneStride; }

void AddModuleParams(CPlugInShell& shell); // those before the step modulators', module by module
void AddLaneParams(CPlugInShell& shell);
void AddPadParams(CPlugInShell& shell);
}
}
