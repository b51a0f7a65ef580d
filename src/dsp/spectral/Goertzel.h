#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <memory>

inline namespace vxdsp {

// Measures the power at chosen frequencies: a bank of resonators that start afresh with every time slice. Output row 0
// holds each one's latest power. Setters may be called while it runs.
class CGoertzel : public CGen
{
public:
    static constexpr long kMaxResonators = 127;

    // The resonator of one frequency. When a slice ends within a block, the rest of that block is not analysed.
    class CResonator
    {
    public:
        CResonator(CProcData& procData, float fFreq, float fTimeSliceMs, float fWindowMs, long lHistoryLen);

        void SetFreq(float fFreq);
        void SetTimeSlice(float fMilliseconds);  // 10 at least
        void SetWindowTime(float fMilliseconds); // the input fades in for so long at each slice's start
        void Reset();
        bool Process(float* pInput, long lResultIndex); // answers whether a slice ended

        float GetResult(long lIndex) const { return m_Results[lIndex]; }

    private:
        friend class CGoertzel;

        CProcData* m_pProcData;
        TShared<long> m_lTimeSlice{ 1 }, m_lWindow{ 1 };
        TShared<float> m_fCoef{ 2.0f };
        float m_fState1 = 0.0f, m_fState2 = 0.0f;
        CAlignedBuffer<float> m_Results;
        long m_lCountdown = 0, m_lRamp = 0;
    };

    CGoertzel(CProcData& procData, long lResonators, long lTimeSliceMs, long lWindowMs, long lOutputs);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override;
    void Reset() override { m_bReset = true; } // with the next block
    void Process() override;

    void SetFreq(int iResonator, float fFreq);
    void SetFrequencyRange(float fLow, float fHigh); // spread at equal ratios
    void SetAllFreqsToSemitonesStartingAt(float fFreq);
    void SetTimeSlice(float fMilliseconds);
    void SetWindowTime(float fMilliseconds);

    long GetNumResonators() const { return m_lNumResonators; }
    const float* GetOutput(long lRow) const { return m_Outputs.data() + lRow * m_lNumResonators; }

private:
    float* m_pInput = m_pNullBuf;
    long m_lNumResonators, m_lNumOutputs;
    std::unique_ptr<CResonator> m_apResonators[kMaxResonators];
    TShared<bool> m_bReset{ false };
    CAlignedBuffer<float> m_Outputs, m_Weighted;
};
}
