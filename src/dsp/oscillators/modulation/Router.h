#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// One slot of a modulation matrix: a source times an amount, into up to eight destinations. The amount goes from its
// minimum to its maximum with a second signal, the via; without one it is the minimum. One value per control block.
// Amounts may be set on any thread.
class CRouter : public CGen
{
public:
    enum EAddMode : long { kWrite, kAddSource, kAccumulate };

    explicit CRouter(CProcData& procData) : CGen(procData) {}
    using CGen::SetInput;
    using CGen::SetOutput;
    // Without a buffer the amount alone is sent
    void SetInput(long, float* pBuffer) override { m_pSource = pBuffer ? pBuffer : m_pOnesBuf; }
    void SetOutput(long lIndex, float* pBuffer) override;
    void Process() override;
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0 via, 1 the signal that kAddSource adds
    virtual float* GetInput(long) const { return m_pSource == m_pOnesBuf ? nullptr : m_pSource; }
    virtual float* GetModulation(long lIndex) const { return lIndex == 0 ? m_pVia : lIndex == 1 ? m_pAdd : nullptr; }
    virtual float* GetOutput(long lIndex) const { return lIndex >= 0 && lIndex < 8 ? m_apOutputs[lIndex] : nullptr; }

    // lValues: interleaved voices, each with one value per control block
    void Process(long lValues);
    void ProcessFirstStep() { ProcessFirstStep(1, 0, nullptr); } // sets the destinations before the first block
    void ProcessFirstStep(long lStride, long lOffset, ICGen** ppNodes);
    void Core(long lFrames, long lStride, long lOffset, ICGen**);
    void Core(long lFrames, long lValues);

    long GetNumActiveOutputs() const { return m_lOutputs; } // outputs before the first missing one
    void SetScaling(long lOutput, float fScale);            // output 0 has none
    void SetMin(float f)
    {
        m_fMin = f;
        CalcMod();
    }
    void SetMax(float f)
    {
        m_fMax = f;
        CalcMod();
    }
    void SetAmtMode(long lMode); // 1: semitones, fine near 0, up to 36
    void SetAddMode(long lMode)
    {
        if (lMode >= 0 && lMode <= 2)
            m_lAddMode = lMode;
    }
    void SetViaInvert(bool b) { m_bViaInvert = b; }
    void CalcMod();

    static float PitchAmount(float f); // semitones for an amount from -1 to 1

private:
    template <class F> void ForEachOutput(F&& run) const;

    float *m_pSource = m_pOnesBuf, *m_pVia = nullptr, *m_pAdd = nullptr;
    float* m_apOutputs[8] = {};
    TShared<float> m_afScales[8] = { 1.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f };
    long m_lOutputs = 0, m_lAmountMode = 0;
    float m_fMin = 0.0f, m_fMax = 0.0f;
    TShared<long> m_lAddMode{ kWrite };
    TShared<float> m_fUsedMin{ 0.0f }, m_fUsedMax{ 0.0f };
    TShared<bool> m_bViaInvert{ false };
};
}
