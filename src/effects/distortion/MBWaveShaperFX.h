#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/LinearPhaseCrossover.h"
#include "effects/distortion/WaveShaper.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Splits the sound into three bands, sends each through a waveshaper of its own and adds them up again. Filters behind
// the waveshapers can take away the overtones that lie outside their bands.
class CMBWaveShaperFX final : public CBasicFX
{
public:
    static constexpr int kBands = 3;
    // Parameters of a band: their number plus kPerBand times the band's number, counted from 1
    enum EParameter : long {
        kLowMidHz = 2, kMidHighHz, kLowMidSlope, kMidHighSlope, kPostFilter, kMinPhase,
        kType = 1, kInputScale, kReferenceLevel, kShape, kDry, kWet, kOversampling, kOptimized, kLevelCompensation,
        kFilterOffset, kCrossoverGain,
        kPerBand = 100
    };

    CMBWaveShaperFX(float fFs, long lChannels, long lMaxFrames);

    // Hz, dB per octave (12 means 24), percent, octaves, dB; switches are on above 0, oversampling at 2. Unknown
    // numbers are ignored.
    void Coefficients(long lParameter, float fValue);
    // Any thread: sets the crossover's parameters only. Coefficients then finds the crossover designed.
    void DesignCrossover(long lParameter, float fValue);
    void SetBandLevel(int iBand, float fGain); // linear; the crossover's gain counts with minimal phase only
    long GetProcessDelay() override { return m_Crossover.GetDelay() + m_aShaper[0].GetLatency(); }
    static long DelayAt(float fFs, bool bMinPhase, bool bOversampling) // bOversampling: in any band
    {
        return CLinearPhaseCrossover::DelayAt(fFs, bMinPhase) + (bOversampling ? CWaveShaper::kLatency : 0);
    }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void TickleMemory() override;

private:
    void CalcFilter(int iBand);
    void SetBandParameter(int iBand, long lParameter, float fValue);

    CProcData m_ProcData;
    CLinearPhaseCrossover m_Crossover;
    CWaveShaper m_aShaper[kBands];
    CBiquadChain m_PostFilter;
    CMixNtoM m_Mixer;
    std::vector<CAlignedBuffer<float>> m_vBands; // channel by channel; all stages work in place
    float m_afFilterOffset[kBands] = {};         // octaves
    bool m_abOversampling[kBands] = {};
};
}
