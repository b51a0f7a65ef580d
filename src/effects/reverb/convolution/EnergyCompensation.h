#pragma once

inline namespace vxdsp {

struct TResponse;
struct TReverbSpeakers;

// The gain at which an impulse response plays about as loud as others. Windows of the response are summed as they would
// overlap in a steady sound, with equal and with alternating signs.
float CalcEnergyCompensation3(float** ppPaths, long lPaths, long lLength, float fFs);

// The same for a whole response. A pair with a correlation below -0.5 counts as its louder half.
float CalcEnergyCompensation(TResponse const& response, float fFs);

// The number of samples around the split that CalcSumGain looks at
long SumWindow(float fFs);

// The level of the sum of all sources, so that nothing becomes louder or softer where they begin to share a response
float CalcSumGain(TResponse const& response, TReverbSpeakers const& speakers, float fFs);
}
