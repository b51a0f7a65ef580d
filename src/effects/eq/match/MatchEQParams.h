#pragma once
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers; those from 101 on are not saved
namespace MatchEQ {
enum EMatchEQParam : int {
    kMatchAnalyzer = 1, kMatchAnalyzerPosition, kMatchHideOthers, kMatchAnalyzerTop, kMatchPhase, kMatchMatch,
    kMatchAmount, kMatchLink, kMatchSmoothing, kMatchUseModify, kMatchView, kMatchEase, kMatchEaseInHigh,
    kMatchEaseOutLow, kMatchLFE, kMatchEaseInLow, kMatchEaseOutHigh, kMatchLimitBoost, kMatchBoostMax, kMatchLimitCut,
    kMatchCutMax,
    kNumSavedMatchParams,
    kMatchAction = 101, kMatchLearnReference, kMatchLearnCurrent, kMatchChannel, kMatchAllChannels,
    // A bell that the mouse drags on the curve
    kMatchModify, kMatchModifyFreq, kMatchModifyGain, kMatchModifyQ, kMatchModifyOffset,
    kMatchMouseButton, kMatchMouseX, kMatchMouseGain, kMatchMouseQ, kMatchMouseStart,
    kMatchReferenceActions, kMatchCurrentActions,
    kNumMatchParams
};
enum EMatchEQView : long { kViewReference = 1, kViewCurrent, kViewCurve };
enum EMatchEQSpectrumAction : long {
    kSpectrumClear = 1,
    kSpectrumCopy,
    kSpectrumPaste,
    kSpectrumFromSetting,
    kSpectrumFromSound
};
} // namespace MatchEQ

extern const TParamRow kMatchEQParams[30]; // all but those for frequencies, channels and the LFE
}
