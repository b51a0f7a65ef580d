#pragma once
#include "dsp/spectral/LinearPrediction.h"

inline namespace vxdsp {

// Hides missing blocks in a stream, channel by channel. For callers outside the library.
class VXDSPGapFillerService
{
public:
    enum eFillMode : unsigned {
        kFillModeFadeIn,  // leaves gaps as they are; the sound behind them fades in
        kFillModePredict, // the default: continues the sound before the gap, then cross-fades
        kFillModeMarker   // makes gaps audible
    };

    static VXDSPGapFillerService* Create(unsigned long uMaxFrames, unsigned long uChannels); // null on failure
    static void Destroy(VXDSPGapFillerService* pService);
    virtual ~VXDSPGapFillerService();

    virtual bool SetMode(eFillMode eMode) = 0; // false: there is no such mode
    virtual eFillMode Mode() = 0;
    virtual void Reset() = 0; // has no effect
    // One channel's block in place; bGap: it is missing
    virtual void Process(float* pBlock, unsigned long uFrames, unsigned long uChannel, bool bGap) = 0;
};
}
