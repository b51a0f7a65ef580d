#pragma once
#include "effects/modulation/ModulationDelayBank.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The chorus inside synthesizers: a modulated delay for up to eight channels whose base delay can be as short as one
// sample
class CModDelay final : public CBasicFXPlus
{
public:
    struct TSettings
    {
        float m_fMix = 0.0f;                       // %
        float m_fDelay = 0.0f;                     // tens of samples at any sample rate, 0 to 100
        float m_fDepth = 0.0f;                     // tens of samples at 44.1 kHz, 0 to 100
        CModulationDelayBank::TRates m_Rates = {}; // up to 20 Hz; linked channels take the left ones
        float m_fLfoMix = 0.0f, m_fFeedback = 0.0f, m_fVolumeMod = 0.0f; // %
        bool m_bSecondTap = false;   // moves the other way, so that dry and delayed sound share the change of pitch
        bool m_bConstantMod = false; // divides the depth by the rate of LFO 1
        float m_fPhaseSpread = 0.0f; // degrees, -180 to 360
        bool m_bAllpass = false, m_bUnlinked = false;
        float m_fAllpassFreqL = 1000.0f, m_fAllpassFreqR = 1000.0f; // Hz
        long m_lPhaseMode = 0, m_lRandomSeed = 0;                   // see CSurroundPhase
    };

    // pfAngles: azimuths in degrees, one for every output; may be null for up to two. Throws std::invalid_argument for
    // layouts that it can't serve.
    CModDelay(float fFs, long lInputs, long lOutputs, long lMaxFrames, float const* pfAngles);

    long Coefficients(const TSettings& settings); // kOutOfRange: something had to be clamped
    void Reset() override { m_Bank.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    long RegionGate() const { return m_lRegionGate; } // frames that it may ring on

private:
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

    CModulationDelayBank m_Bank;
    float m_fDepth = 0.0f; // samples
    long m_lRegionGate = 0;
};
}
