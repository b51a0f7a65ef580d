#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/spectral/LibFFT.h"
#include "effects/eq/channel/EQBands.h"

// The bands' curve without their phase. The response is designed aside and faded in.
class CLinearPhaseEQ
{
public:
    CLinearPhaseEQ(float fFs, long lChannels, long lMaxFrames);

    void Design(TEQBands const& bands); // not on the audio thread; one thread at a time
    long GetDelay() { return m_Filter.GetDelay(); }
    long GetLength() const { return m_lLength; } // of the response, in frames

    CFFTFilterFX m_Filter;

private:
    const long m_lLength;
    CEQGrid m_Grid; // the bins of a transform that is longer than the response, so that it doesn't fold
    CLibFFT m_FFT;
    std::vector<float> m_vMagnitudes, m_vSpectrum, m_vResponse, m_vWindow;
};
