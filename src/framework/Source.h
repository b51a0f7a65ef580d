#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// A control value as a node: one smoothed value per control block
class ICSource : public ICGen
{
public:
    virtual void SetValue(float fValue, bool bImmediate) = 0;
    virtual float GetValue(bool bTarget) = 0;
    virtual void SetTime(float fMilliseconds) = 0;
    virtual void SetMode(bool bExponential) = 0;
    virtual float* GetInput(long lIndex) = 0;
    virtual float* GetOutput(long lIndex) = 0;
};

// Turns the jumps of SetValue into a smooth control signal: exponential (90 % of a jump in the set time) or a linear
// ramp. Writes the signal, adds it to an input, or multiplies a buffer by it (output 1).
class CSource : public ICSource
{
public:
    CSource(CProcData& procData, int iSubValues);

    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppSources) override;
    void SetUsed(bool bUsed) override
    {
        m_Gen.SetUsed(bUsed);
        Changed();
    }
    long GetUsed() override { return m_Gen.GetUsed(); }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    void SetValue(float fValue, bool bImmediate) override;
    float GetValue(bool bTarget) override { return bTarget || m_bFirst ? m_fTarget : m_bJumps ? m_fJump : m_fCurrent; }
    void SetTime(float fMilliseconds) override;
    void SetMode(bool bExponential) override;
    float* GetInput(long lIndex) override { return lIndex == 0 ? m_pInput : nullptr; }
    float* GetOutput(long lIndex) override { return lIndex == 0 || lIndex == 1 ? m_pOutput : nullptr; }

    float GetWeight() const { return m_fCoeff; } // per control block, in exponential mode
    bool Rests() const { return m_bRests; }      // the output keeps its last value until something is set
    void SetSubValue(float fValue, int iIndex, bool bImmediate); // the target is the sum of all sub-values
    void SetTimeMod(float fModifier); // -3: no time, 0: the time as set, 3: 256 times as long
    void CalcCoeffs();

private:
    enum EBufferMode { kWrite, kAdd, kMultiply };

    void JumpTo(float fValue)
    {
        m_fJump = fValue;
        m_bJumps = true;
    }
    void Changed() { m_bChanged.Exchange(true); } // call it after the change
    void ProcessOne(long lStride, long lOffset);
    template <class F> void Run(long lOffset, long lStride, F&& next);

    CGen m_Gen;
    float* m_pInput = nullptr;
    float* m_pOutput = nullptr;
    CAlignedBuffer<float> m_vSubValues;
    EBufferMode m_eMode = kWrite;
    // Written by any thread
    TShared<float> m_fTarget{ 0.0f }, m_fJump{ 0.0f };
    TShared<float> m_fCoeff{ 1.0f };                    // weight per control block; 0 in linear mode
    TShared<float> m_fTime{ 0.0f }, m_fTimeMod{ 1.0f }; // milliseconds, factor
    TShared<bool> m_bJumps{ false }, m_bNewRamp{ false }, m_bExponential{ true };
    TShared<bool> m_bFirst{ true }; // nothing was output since construction or Reset: the next value jumps
    TShared<bool> m_bChanged{ true };
    // Written by the processing thread
    TShared<float> m_fCurrent{ 0.0f };
    float m_fIncrement = 0.0f, m_fRemaining = 0.0f; // control blocks left on the ramp
    bool m_bRests = false;                          // until something changes, every value is the same
};
}
