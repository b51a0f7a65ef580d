#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Smooths the sum of its input and an offset, per control block, per frame, or both. For callers outside the library.
class CRCSmoother : public CGen
{
public:
    explicit CRCSmoother(CProcData& procData) : CGen(procData) {}
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex == 0 ? pBuffer : m_pInput; }
    void SetOutput(long lIndex, float* pBuffer) override; // 0 per control block, 1 per frame
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

    void SetTime(float fTime); // milliseconds for 90 % of the way
    // Reset jumps to the offset (0) or to the reset value (1), or changes nothing (2)
    void SetResetMode(long lMode) { m_lResetMode = lMode; }
    float ProcessSample(float x) { return m_fCtlValue += m_fControlWeight * (x - m_fCtlValue + 1e-10f); }

    TShared<float> m_fResetValue{ 0.0f }, m_fOffset{ 0.0f };
    float m_fCtlValue = 0.0f;

private:
    float *m_pInput = nullptr, *m_pControlOutput = nullptr, *m_pAudioOutput = nullptr;
    float m_fAudioValue = 0.0f;
    TShared<float> m_fControlWeight{ 1.0f }, m_fAudioWeight{ 1.0f };
    TShared<long> m_lResetMode{ 0 };
};
}
