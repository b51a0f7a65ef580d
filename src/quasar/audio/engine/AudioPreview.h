#pragma once
#include "platform/AlignedBuffer.h"

namespace QuasarAudioLib2 {

// Plays the first seconds of a sound as a preview. All functions need the preset's mutex.
class AudioPreview
{
public:
    void Start(const float* pLeft, const float* pRight, int iFrames, float fSampleRate); // pRight null: mono
    void Stop() { m_iFrames = 0; }
    void Add(float* pLeft, float* pRight, int iFrames); // to what the buffers hold

private:
    static constexpr int kCapacity = 220500; // 5 s: sounds arrive at 44.1 kHz

    CAlignedBuffer<float> m_aSound[2] = { CAlignedBuffer<float>(kCapacity), CAlignedBuffer<float>(kCapacity) };
    int m_iFrames = 0, m_iChannels = 1;
    double m_dPosition = 0.0, m_dStep = 1.0;
};
}
