#pragma once
#include "dsp/blocks/dynamics/NoisegateFX.h"

inline namespace vxdsp {

// The gate without its peak follower: the filtered key itself is compared with the thresholds.
// For callers outside the library.
class CSlowGear : public CNoisegateFX
{
public:
    using CNoisegateFX::CNoisegateFX;

protected:
    void PeakTracking(float*, long) override {}
};
}
