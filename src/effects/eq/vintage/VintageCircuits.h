#pragma once
#include "effects/eq/vintage/PassiveEQ.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

// The circuits of the vintage equalisers. The controls count from CPassiveEQFX::kModel.

// A passive program equaliser with its amplifier, then a passive one for the middle. Knobs 0 to 10, or 0 to 1 where the
// knob moves the wiper itself; frequencies in Hz.
namespace TubeEQ {
enum EControl {
    kLowBoost, kLowAttenuation, kLowHz,                 // 0 to 10, 0 to 10
    kHighAttenuation, kHighAttenuationHz, kHighBoost, kHighBoostHz, kHighBandwidth, // 0 to 1
    kProgramOn,
    kLowPeak, kLowPeakHz,                               // 0 to 1
    kDip, kDipHz, kDipQ,                                // 0 to 10; the Q has no part in the circuit
    kHighPeak, kHighPeakHz,                             // 0 to 1
    kMidRangeOn
};
}
extern const TPassiveModel kTubeEQ;

// Ten bands around two amplifiers: controls 0 to 9 from 31 Hz to 16 kHz, 0 to 1 and flat at 0.5; then the bands' switch
extern const TPassiveModel kGraphicEQ;

// Shelves, a peak and a low cut. Gains from -1 to 1.
namespace ConsoleEQ {
enum EControl { kHighGain, kMidGain, kMidKHz, kLowGain, kLowHz, kLowOn, kLowCutHz, kLowCutOn, kHighOn, kMidOn };
}
extern const TPassiveModel kConsoleEQ;

// Interpolates component values between the positions of the hardware's switches
template <int N> float BetweenPoints(const float (&aX)[N], const float (&aY)[N], float x)
{
    return CInterpolator::GetInterpolatedValue(aX, aY, N, x);
}
}
