#pragma once
#include "effects/eq/channel/EQBands.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers
namespace ChannelEQ {
enum EChannelEQParam : int {
    kEQBands = 1,                                       // four for each band: see EQParam
    kEQMasterGain = 33, kEQAnalyzer, kEQAnalyzerResolution, kEQAnalyzerTop, kEQWarp, kEQBandSelect,
    kEQAnalyzerPosition, kEQAnalyzerMode, kEQAnalyzerDecay, kEQGainQ, kEQGainQMode,
    kEQOversampling = 45, kEQProcessing, kEQVisualizeGain, kEQScaleMode, kEQScaleShift, kEQAnalyzerRange, kEQWindowType,
    kNumSavedEQParams,
    kEQRealQ = 1001,                                    // of the four peaks: the heard Q, from Q-Factor and gain
    kEQHandleY = 1005,                                  // of the eight bands: height of the handle on the graph
    kNumEQParams = 1013
};
enum EEQControl : int { kEQOn, kEQFreq, kEQGain, kEQQ };
inline constexpr int EQParam(long lBand, EEQControl eControl) { return kEQBands + 4 * int(lBand) + eControl; }
inline constexpr int EQRealQ(long lBand) { return kEQRealQ + int(lBand - kEQPeak1); }
inline constexpr int EQHandleY(long lBand) { return kEQHandleY + int(lBand); }
} // namespace ChannelEQ

extern const TParamRow kChannelEQParams[55];    // of every channel equaliser
extern const TParamRow kChannelEQViewParams[5]; // not in the simplified hosts
extern const TParamRow kChannelEQViewFixed[3];  // in place of kChannelEQViewParams in the simplified hosts
extern const TParamRow kChannelEQStereoParams[1], kChannelEQMonoFixed[1];
extern const TParamRow kChannelEQWindow[1], kChannelEQWindowFixed[1];
}
