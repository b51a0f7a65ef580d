#pragma once
#include "dsp/glide/TakeOver.h"
#include "framework/BasicFX.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

class CFFTFilter;

// An FFT filter for up to 16 channels whose responses change without clicks: new ones are loaded aside, for all
// channels and bands together, and faded in over 20 ms. A response that comes during a fade waits. Silent before the
// first one.
class CFFTFilterInt : public CGen
{
public:
    static constexpr long kMaxChannels = 16;

    // FFT order and IR order as CFFTFilter has them. Each band filters the same input with a response of its own.
    CFFTFilterInt(CProcData& procData, long lChannels, long lFFTOrder, long lIROrder, long lBands = 1);
    ~CFFTFilterInt() override;

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override { SetOutputForBand(lChannel, 0, pBuffer); }
    void SetOutputForBand(long lChannel, long lBand, float* pBuffer);
    void Reset() override; // a response loaded before the next block then begins at once
    void Process() override;
    long GetLatency() override;
    virtual long GetIRLength();

    // Any thread. lChannels: if it is the filter's own count, each channel has an array; otherwise the first one serves
    // all.
    void SetIR(long lCount, float* pfIR, bool bMinPhase) { SetIR(1, lCount, &pfIR, bMinPhase); }
    void SetIR(long lChannels, long lCount, float** ppfIRs, bool bMinPhase);
    void SetMagSpectrum(long lChannels, long lBins, float** ppfMags, bool bMinPhase);
    void SetResponse(long lPoints, float* pfFreqs, float* pfMags, bool bMinPhase)
    {
        SetResponse(1, lPoints, pfFreqs, &pfMags, bMinPhase);
    }
    void SetResponse(long lChannels, long lPoints, float* pfFreqs, float** ppfMags, bool bMinPhase);
    void SetBandIRs(long lCount, float** ppfIRs); // one for each band, the same for all channels

private:
    static constexpr long kSlots = 3; // one plays, one comes in, one is loaded
    template <class F> void Load(F&& load);
    void TakeResponse();
    void EnableSlots();
    long Output(long lSlot, long lBand) const { return lSlot * m_lBands + lBand; }

    const long m_lChannels, m_lBands;
    std::vector<std::unique_ptr<CFFTFilter>> m_vFilters; // per channel
    std::vector<float*> m_vInputs, m_vOutputs;           // outputs channel by channel; null is not connected
    CAlignedBuffer<float> m_vNew;                        // output of the incoming response, per band

    std::mutex m_Mutex; // held while responses load; the audio thread only tries it
    TShared<bool> m_bPending{ false };
    long m_lSpare = 0; // under the mutex: the slot to load

    // The audio thread's
    long m_lCurrent = -1, m_lIncoming = -1;
    CTakeOver m_TakeOver;
    bool m_bJustReset = true;
};

class CFFTFilterFX : public CBasicFX
{
public:
    CFFTFilterFX(float fFs, long lChannels, long lMaxFrames, long lFFTOrder, long lIROrder);

    void Reset() override { m_Filter.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    // Linear phase
    void SetResponse(long lPoints, float* pfFreqs, float* pfMags)
    {
        m_Filter.SetResponse(lPoints, pfFreqs, pfMags, false);
    }
    void SetResponse(long lChannels, long lPoints, float* pfFreqs, float** ppfMags)
    {
        m_Filter.SetResponse(lChannels, lPoints, pfFreqs, ppfMags, false);
    }
    long GetDelay() { return m_Filter.GetLatency() + m_Filter.GetIRLength() / 2; }
    CFFTFilterInt* GetFilter() { return &m_Filter; }

private:
    CProcData m_ProcData;
    CFFTFilterInt m_Filter;
};
}
