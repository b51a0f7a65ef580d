#pragma once
#include <vector>

inline namespace vxdsp {

// Always hands out the newest samples of a stream in one piece, for analysis in a sliding window.
// For callers outside the library.
class CLinRingBuffer
{
public:
    CLinRingBuffer(long long llCapacity, long long llWindow);

    void Init(); // the past is silence
    void WriteData(float* pIn, long long llCount);
    // Answers the newest llCount samples, oldest first. For 0, or more than the window, these are the whole window, and
    // llCount gets its length.
    float* ReadDataLinear(long long& llCount);

private:
    std::vector<float> m_vRing, m_vWindow;
    long long m_llWrite = 0;
};
}
