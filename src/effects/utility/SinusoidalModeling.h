#pragma once
#include "analysis/notes/PartialTracker.h"
#include "dsp/oscillators/AddOsc.h"
#include "framework/BasicFX.h"
#include <memory>

inline namespace vxdsp {

// Splits a sound into partials, and plays the lasting ones with oscillators. For callers outside the library.
class CSinusoidalModeling : public CGen
{
public:
    CSinusoidalModeling(CProcData& procData, long lPartials, CTimeToFreqSetup const& setup, bool bHistory);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_Tracker.SetInput(0, pBuffer); }
    void SetOutput(long, float* pBuffer) override { m_Oscillators.SetOutput(0, pBuffer); }
    void Reset() override;
    void Process() override;

private:
    static constexpr long kMinAge = 10; // spectra that a partial has to last

    CPartialTracker m_Tracker;
    CAddOsc m_Oscillators;
    const long m_lNumOscillators;
    const float m_fLevel; // of an oscillator, for a partial of level 1 in the spectrum
    long m_lPlaying = 0;  // oscillators that were heard in the last block
};

// The same as an effect, where each channel has its own partials
class CSinusoidalModelingFX final : public CBasicFX
{
public:
    CSinusoidalModelingFX(float fFs, long lChannels, long lMaxFrames, long lPartials);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    std::vector<std::unique_ptr<CSinusoidalModeling>> m_vpChannels;
};
}
