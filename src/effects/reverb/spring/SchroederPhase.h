#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/ImpulseResponse.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include "platform/Preparation.h"

inline namespace vxdsp {

// Delays each frequency by another time: a click becomes a chirp. A strong skew also weakens the lowest and highest
// tones. For up to 16 channels.
class CSchroederPhaseFilter final : public CGen
{
public:
    CSchroederPhaseFilter(CProcData& procData, long lChannels);

    static long OrderForFs(float fFs) { return fFs < 60000.0f ? 11 : fFs < 120000.0f ? 12 : 13; }
    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_Filter.SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_Filter.SetOutput(lChannel, pBuffer); }
    void Reset() override
    {
        m_Design.FinishOffline();
        m_Filter.Reset();
    }
    void Process() override
    {
        m_Design.FinishOffline();
        m_Filter.Process();
    }

    // fSkew: -0.5 to 0.5, how much later the lows come than the middle tones, as a share of the response. Silent
    // before the first call. CPreparation makes the filter, not the audio thread.
    void SetPhaseSkew(float fSkew);
    long GetDelay() { return m_Filter.GetLatency() + m_Response.GetIRLength(false) / 2; } // of the middle tones, frames
    long GetLatency() override { return GetDelay(); }

private:
    void Design();

    CFFTFilterInt m_Filter;
    TShared<float> m_fSkew{ 1.0f }; // out of range: none set yet
    // Written by Design
    CImpulseResponse m_Response;
    std::vector<std::complex<float>> m_vBins;
    CPreparation m_Design{ [this] { Design(); } }; // last, so that it ends first
};

class CSchroederPhaseFX final : public CBasicFX
{
public:
    CSchroederPhaseFX(float fFs, long lChannels)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Filter(m_ProcData, lChannels)
    {}
    void SetSkew(float f) { m_Filter.SetPhaseSkew(0.5f * f); } // -1 to 1
    long GetProcessDelay() override { return m_Filter.GetDelay(); }
    long RegionGate() { return 2 * m_Filter.GetDelay(); } // the middle tones come half way through
    void Reset() override { m_Filter.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Filter);
        return pInfo->m_lFrames;
    }

private:
    static constexpr long kMaxFrames = 512;

    CProcData m_ProcData;
    CSchroederPhaseFilter m_Filter;
};
}
