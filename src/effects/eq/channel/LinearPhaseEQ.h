#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/ResponseDesign.h"
#include "effects/eq/channel/EQBands.h"
#include "platform/HandOver.h"
#include "platform/Worker.h"

inline namespace vxdsp {

// Plays the bands' curve in linear phase. A thread of its own designs the response, which is then faded in.
class CLinearPhaseEQ
{
public:
    CLinearPhaseEQ(float fFs, long lChannels, long lMaxFrames);

    // On any thread: requests a response for the bands that makeBands() answers
    template <class F> void Update(F&& makeBands)
    {
        m_Bands.Update(makeBands);
        m_Designer.Request();
    }
    void WaitOffline() const { m_Designer.WaitOffline(); }
    long GetDelay() { return m_Filter.GetDelay(); }
    long GetLength() const { return m_Design.Length(); } // of the response, in frames

    CFFTFilterFX m_Filter;

private:
    void Design();

    THandOver<TEQBands> m_Bands;
    CResponseDesign m_Design;
    CEQGrid m_Grid; // the design's bins
    std::vector<float> m_vMagnitudes;
    CWorker m_Designer{ "Linear Phase EQ", [this] { Design(); } }; // last, so that it ends first
};
}
