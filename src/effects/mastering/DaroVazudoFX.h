#pragma once
#include "dsp/spectral/SpectrumAnalyzerFX.h"
#include "effects/mastering/DaroVazudo.h"
#include "effects/metering/CorrelationMeterFX.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/metering/LoudnessMeterFX.h"

inline namespace vxdsp {

// Automatic mastering with meters of what is heard
class CDaroVazudoFX final : public CBasicFX
{
public:
    explicit CDaroVazudoFX(float fFs);

    long GetProcessDelay() override { return m_Engine.GetProcessDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // The spectrum that is heard, for the main thread: 1 is 120 dB. The slope is in dB per decade.
    float* GetSpectrum(float fSlope);

    CDaroVazudo m_Engine;
    CLevelMeterFX m_Levels;
    CLoudnessMeterFX m_Loudness;
    CCorrelationMeterFX m_Correlation;

private:
    static constexpr long kMaxFrames = 1024;

    CSpectrumAnalyzerFX m_Analyzer;
    CAlignedBuffer<float> m_aHeard[2], m_Spectrum;
    float* m_apHeard[2];
};
}
