#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Up to 16 channels delayed by the same number of whole samples and mixed with the input. Starts as a plain wire: a
// pure delay wants dry 0 and wet 1. In peak mode the output is the largest magnitude of the input within the delay.
class CSimpleDelay : public CGen
{
public:
    CSimpleDelay(CProcData& procData, long lMaxDelay, long lChannels);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

    void SetDry(float fGain) { m_fDry = fGain; }
    void SetWet(float fGain) { m_fWet = fGain; }
    void SetDelayTime_ms(float fMilliseconds);
    void SetDelayTime(long lSamples); // up to the maximum
    void SetPeakMode(bool bOn);       // at set-up: the first time it allocates

private:
    static constexpr long kMaxChannels = 16, kChunk = 256;

    struct TChannel
    {
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
        CAlignedBuffer<float> m_Ring;
        // Peak mode: the samples of the window that no later one exceeds, largest first
        CAlignedBuffer<uint32_t> m_Peaks;
        uint32_t m_uFirst = 0, m_uEnd = 0;
    };
    static void PushPeak(TChannel& c, uint32_t uPos, uint32_t uMask);
    void FindPeaks(TChannel& c, long lStride, long lOffset, uint32_t uDelay);
    void DelayChunk(TChannel& c, long lFrom, long lCount, long lStride, long lOffset, long lDelay, float* pOut);

    std::vector<TChannel> m_vChannels;
    size_t m_uMask;
    uint32_t m_uWrite = 0; // a counter; the ring takes its low bits
    TShared<long> m_lDelay{ 0 };
    TShared<float> m_fDry{ 1.0f }, m_fWet{ 0.0f };
    bool m_bInPlace = false, m_bPeakMode = false;
    long m_lPeakDelay = -1; // the window that the peaks were collected for
};
}
