#pragma once
#include "dsp/spectral/ConvolverCell.h"

namespace QuasarAudioLib2 {

// Convolves two channels, each with a response of its own. The output is 128 frames late
class QuasarConvolver
{
public:
    static constexpr int kMaxFrames = 64;

    QuasarConvolver(const float* pLeft, const float* pRight, int iLength, float fSampleRate);
    void process_frames(const float* pLeft, const float* pRight, float* pOutLeft, float* pOutRight, int iFrames);
    void clear_buffers();

private:
    CProcData m_ProcData;
    CConvolverCell m_Left, m_Right;
};

} // namespace QuasarAudioLib2
