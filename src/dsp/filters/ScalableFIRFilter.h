#pragma once
#include "dsp/filters/FIRFilter.h"
#include "dsp/filters/ImpulseResponse.h"
#include "platform/Preparation.h"

inline namespace vxdsp {

// Plays a magnitude curve as a minimum-phase filter. The apply amount stretches or inverts its shape; the filter's mean
// level in the auto-scale range, at first 100 Hz to 10 kHz, is always 0 dB. Curve and amount are set by one thread at a
// time, also while it plays: the filter is made aside and faded in.
class CScalableFIRFilter : public CGen
{
public:
    CScalableFIRFilter(CProcData& procData, long lChannels, long lIRLength, long lMaxPoints);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_Filter.SetInput(lIndex, pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_Filter.SetOutput(lIndex, pBuffer); }
    void Reset() override
    {
        m_Design.FinishOffline();
        m_Filter.Reset();
    }
    void Process() override
    {
        m_Design.FinishOffline();
        if (m_lUsed)
            m_Filter.Process();
    }
    virtual void TickleMemory() { m_Filter.TickleMemory(); }

    // Frequencies rise, in Hz; lLinear 0: magnitudes in dB
    void SetMagResponse(long lCount, float* pfFreqs, float* pfMags, long lLinear);
    void SetAutoScaleRange(float fMin, float fMax) { m_Filter.SetAutoScaleRange(fMin, fMax); }
    void UpdateFIRCoeffs() { m_Design.Request(); } // after m_fApplyAmount changed

    TShared<float> m_fApplyAmount{ 1.0f }; // 0: no filter

private:
    struct TCurve
    {
        explicit TCurve(long lMaxPoints) : m_vFreqs(size_t(lMaxPoints)), m_vMags(size_t(lMaxPoints)) {}
        std::vector<float> m_vFreqs, m_vMags;
        long m_lPoints = 0;
        bool m_bLinear = false;
    };
    void Design();

    CFIRFilter m_Filter;
    std::unique_ptr<TCurve> m_pFilled; // filled by SetMagResponse
    TExchange<TCurve> m_NewCurve;
    // The members of the thread that designs
    std::unique_ptr<TCurve> m_pCurve;
    CImpulseResponse m_IR;
    std::vector<float> m_vLinear;
    float m_fApplied = 0.0f;                       // the amount of the last design
    CPreparation m_Design{ [this] { Design(); } }; // last, so that it ends first
};

class CScalableFIRFilterFX : public CBasicFX
{
public:
    CScalableFIRFilterFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames, long lIRLength);

    void Reset() override { m_Filter.Reset(); }
    void TickleMemory() override { m_Filter.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;
    void SetMagResponse(long lCount, float* pfFreqs, float* pfMags, long lLinear)
    {
        m_Filter.SetMagResponse(lCount, pfFreqs, pfMags, lLinear);
    }
    void SetApplyAmount(float fAmount, bool bUpdate);
    void SetAutoScaleRange(float fMin, float fMax) { m_Filter.SetAutoScaleRange(fMin, fMax); }

private:
    CProcData m_ProcData;
    CScalableFIRFilter m_Filter;
};
}
