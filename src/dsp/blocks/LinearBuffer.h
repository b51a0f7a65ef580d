#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// The last seconds of several channels, each in one piece, found by their position since the last reset.
// For callers outside the library.
class CLinearBuffer : public CGen
{
public:
    CLinearBuffer(CProcData& procData, int iChannels, float fSeconds);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    float* BufferForPosition(long long llPosition, int iChannel); // null outside the window

private:
    struct TChannel
    {
        float *m_pIn = m_pNullBuf, *m_pOldest = nullptr;
        CHistoryBuffer m_History;
    };

    std::vector<TChannel> m_vChannels;
    long m_lLength;
    long long m_llStart; // position of the first sample
};
}
