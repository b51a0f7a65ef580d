#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <memory>

inline namespace vxdsp {

// Feedback comb for flangers. Its modulation input, one value from 0 to 1 per sample, moves the comb's frequency from
// 20 Hz to 20 kHz.
class CCombFilter : public CGen
{
public:
    explicit CCombFilter(CProcData& procData); // throws std::invalid_argument for a context without frames

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_pIn = In(pBuffer); }
    void SetOutput(long, float* pBuffer) override { m_pOut = Out(pBuffer); }
    void SetModulation(long, float* pBuffer) override { m_pMod = In(pBuffer); }
    void SetMix(float fMix) { m_fMix = fMix; }                     // 1: only the delayed signal
    void SetFeedback(float fFeedback) { m_fFeedback = fFeedback; } // from 1 on it grows without end
    void Reset() override;
    void Process() override;

private:
    static constexpr long kCurveSize = 1024;
    static std::shared_ptr<const float[]> DelayCurve(float fFs);

    TShared<float> m_fMix{ 0.0f }, m_fFeedback{ 0.0f };
    std::shared_ptr<const float[]> m_pCurve; // delay in frames over modulation, shared by all of one sample rate
    CAlignedBuffer<float> m_vLine;           // a power of two long
    CAlignedBuffer<float> m_vDelay;          // delay of each frame of the block
    float* m_pIn = m_pNullBuf;
    float* m_pOut = m_pDummyBuf;
    float* m_pMod = m_pNullBuf;
    float m_fMixNow = 0.0f, m_fFeedbackNow = 0.0f;
    long m_lWrite = 0;
    bool m_bLineClear = true;
};
}
