#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/ResponseDesign.h"
#include "effects/eq/channel/EQBands.h"

// The bands' curve without their phase. The response is designed aside and faded in.
class CLinearPhaseEQ
{
public:
    CLinearPhaseEQ(float fFs, long lChannels, long lMaxFrames);

    void Design(TEQBands const& bands); // not on the audio thread; one thread at a time
    long GetDelay() { return m_Filter.GetDelay(); }
    long GetLength() const { return m_Design.Length(); } // of the response, in frames

    CFFTFilterFX m_Filter;

private:
    CResponseDesign m_Design;
    CEQGrid m_Grid; // the design's bins
    std::vector<float> m_vMagnitudes;
};
