#pragma once
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// The saturation before the converters: soft up to its range, then it clips. Everything glides.
class RoomSimulatorNonLinear
{
public:
    explicit RoomSimulatorNonLinear(float fFs);

    void SetUsed(bool bUsed) { m_Share.Set(bUsed ? 1.0f : 0.0f); }
    void SetRange(float fRange) { m_Range.Set(fRange); } // the loudest sample, above 0
    void Reset();
    bool Process(float* const* ppInOut, long lChannels, long lFrames); // false: it is off

private:
    CGlide m_Share, m_Range;
};
}
