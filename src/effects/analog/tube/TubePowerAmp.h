#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/filters/BiquadChain.h"
#include "effects/analog/tube/TubeCurves.h"
#include "effects/analog/tube/TubeOversampling.h"
#include <map>
#include <memory>

inline namespace vxdsp {

// The output section of a tube amplifier: a phase splitter (12AU7) and a push-pull power stage (6550) with grid current
// and a bias that follows the level, at a multiple of the sample rate. A pair of shelves around them is the tone
// control. Setters and processing belong to the audio thread.
//
// Even without a signal the stages have an output. CalcResetValues finds this operating point for the present settings,
// so that silence gives silence; it takes half a millisecond. Call it at set-up for each combination that will be used,
// and RecallResetValues where the modes are changed.
class CTubePowerAmp final : public CGen
{
public:
    enum eMode : int { eOff = 0, eV1 = 1, eV2 = 2, eV3 = 3 };

    // The resampling filters have 2^(iSizeExponent - 1) taps. Usual are an iOversampling of 4 and an iSizeExponent of
    // 7. Throws std::invalid_argument without frames or oversampling.
    CTubePowerAmp(CProcData& procData, int iChannels, int iOversampling, int iSizeExponent);
    ~CTubePowerAmp() override;

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override; // may be the input
    void Reset() override;
    void Process() override;
    long GetLatency() override { return m_Oversampling.GetLatency(); } // the dry sound is not delayed

    void SetDrive(float fdB);
    void SetMix(float fMix); // 0: dry, and nothing is computed
    void SetPostDrive(float fdB);
    void SetTone(float fdB); // treble into the tubes, and as much less behind them
    // Gain between the phase splitter and the power stage
    void SetInterstageDrive(float fGain) { m_Settings.m_fInterstageDrive = fGain; }
    // Bias of an eV1 power stage; above 1 it follows the level
    void SetBias(float fBias) { m_Settings.m_fBias = fBias; }
    // Output gain of an eV3 phase splitter; into an eV3 power stage it only drives the bias
    void SetBiasInjection(float fGain) { m_Settings.m_fBiasInjection = fGain; }
    // How far an eV2 power stage follows the level
    void SetBiasScale(float fScale) { m_Settings.m_fBiasScale = fScale; }
    // Where the power tubes' grids begin to conduct
    void SetBiasOffset(float fOffset) { m_Settings.m_fBiasOffset = fOffset; }
    void SetPhaseSplitter(eMode eSplitter) { m_Settings.m_eSplitter = eSplitter; }
    void SetPowerStage(eMode ePower) { m_Settings.m_ePower = ePower; }

    bool CalcResetValues(int iKey);   // false when the model does not settle; a known key is only recalled
    void RecallResetValues(int iKey); // the output at rest changes at once, the stages' states with the next reset

private:
    struct TStages; // curves and constants
    struct TState   // voltages of the coupling capacitors on both sides, and the smoothed bias
    {
        float m_aSplitter[2] = { 0.0f, 0.0f }, m_aPower[2] = { 0.0f, 0.0f }, m_fBias = 0.0f;
        bool operator==(const TState&) const = default;
        bool IsNear(const TState& other) const;
        float Sum() const { return m_aSplitter[0] + m_aSplitter[1] + m_aPower[0] + m_aPower[1] + m_fBias; }
    };
    struct TKnobs // glide to the settings, so that changes don't click
    {
        float m_fDrive, m_fBias, m_fFollows; // m_fFollows: share of the bias that follows the level
    };
    struct TSettings // all that the operating point depends on
    {
        float m_fInterstageDrive = 2.0f, m_fBias = 2.0f, m_fBiasInjection = 1.2f, m_fBiasScale = 0.428f,
              m_fBiasOffset = 0.0f;
        eMode m_eSplitter = eV2, m_ePower = eV2;
        bool operator==(const TSettings&) const = default;
    };
    struct TOperatingPoint
    {
        TSettings m_For;
        TState m_State;
        float m_fOutput = 0.0f;
    };
    struct TChannel
    {
        CAlignedBuffer<float> m_Buffer; // before and after the stages
        TState m_State;
        TOperatingPoint m_Rest;
    };

    void CalcDrive();
    void ResetStages(); // all but the levels, which glide
    TKnobs Knobs() const
    {
        const float fBias = m_Settings.m_fBias;
        return { m_Settings.m_fInterstageDrive, std::min(fBias, 1.0f), fBias > 1.0f ? 1.0f : 0.0f };
    }
    template <int SPLITTER, int POWER>
    void RunStages(TState& state, TKnobs& knobs, float fRest, float* pSound, long lFrames) const;
    void AmpProcess(TState& state, TKnobs& knobs, float fRest, float* pSound, long lFrames) const;
    void AmpProcess(TChannel& channel, TKnobs& knobs, float* pSound, long lFrames) const;

    const long m_lChannels;
    CTubeOversampling m_Oversampling;
    std::unique_ptr<const TStages> m_pStages;
    CMixNtoM m_InputMixer, m_OutputMixer;
    CBiquadChain m_InputFilter, m_OutputFilter;
    std::vector<TChannel> m_vChannels;
    std::map<int, TOperatingPoint> m_Rests;

    float m_fMix = 1.0f, m_fDriveGain = 1.0f, m_fPostGain = 1.0f;
    TSettings m_Settings;
    TKnobs m_Played = Knobs();
    bool m_bRests = false;
};
}
