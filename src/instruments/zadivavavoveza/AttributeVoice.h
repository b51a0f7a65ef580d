#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "framework/Source.h"
#include "instruments/zadivavavoveza/AttributeData.h"
#include "synth/Synth.h"

// What both kinds of voices have: pitch, envelopes, an LFO, a filter and the way out. A voice renders one control block
// at a time, for which every parameter has one value from 0 to 10, in an array that all voices share.
class CZadivavavOvezaVoiceBase : public CSynthDefines
{
public:
    CZadivavavOvezaVoiceBase(CProcData& procData, float const* pParameters, long lOutputs);
    virtual ~CZadivavavOvezaVoiceBase() = default;

    void SetOutput(long lIndex, float* p) { m_Out.SetOutput(lIndex, p); } // adds to it
    void Start(float fPitch, float fVelocity, long lMode);
    void Stop() { m_bStop = true; }
    void Shutdown(long lBlocks);
    void SetNoteDetune(float f, bool bAtOnce) { m_Detune.SetValue(f, bAtOnce); }
    void SetPitchbend(float f) { m_Bend.SetValue(f, false); }
    void SetPan(float f) { m_Out.SetPanOffset(f); }
    bool GetSignal() const { return m_bStart || m_aEnvelopes[0].GetStage() != CADSRrc::kIdle; }
    float GetVelocity() const { return m_fVelocity; }
    void Reset();
    void Process();

protected:
    static constexpr long kEnvelopes = 3; // 0 is the amplitude
    // The numbers of an envelope's attack, decay, sustain and release; and of an LFO's rate, curve and asymmetry
    struct TEnvelopeNumbers
    {
        int m_iAttack, m_iDecay, m_iSustain, m_iRelease;
    };

    virtual void Render() = 0; // the sound, from m_fPitch on into m_vAudio
    virtual void ResetOscillators() = 0;
    virtual void StartOscillators() {}

    float Value(int i) const { return m_pParameters[i]; }
    void UseEnvelope(int iEnvelope, TEnvelopeNumbers const& numbers) { m_aNumbers[iEnvelope] = numbers; }
    void SetUpLfo(CPolyLfo& lfo, float* pOut, int iFirst, float* pRate);
    static float LfoRate(float f) { return 2.0f * f - 1.0f; }

    CProcData& m_ProcData;
    float const* m_pParameters;
    CAlignedBuffer<float> m_vAudio;
    float m_fPitch = 0.0f; // semitones
    float m_afEnvelope[kEnvelopes] = {}, m_fLfo1 = 0.0f;
    float m_fCutoff = 0.0f, m_fResonance = 0.0f; // 0 to 1
    int m_iGlide = 0, m_iLfo1 = 0;
    float m_fLevel = 1.0f;

private:
    static float Time(float fValue, float fLongest) // milliseconds
    {
        return fValue > 0.0f ? fLongest * (0.01f * fValue + 0.99f * fValue * fValue * fValue * fValue) : 0.0f;
    }

    CSource m_Note, m_Detune, m_Bend;
    CADSRrc m_aEnvelopes[kEnvelopes];
    TEnvelopeNumbers m_aNumbers[kEnvelopes] = {};
    CStateVarTV m_Filter;
    CMixer m_Out;
    float m_fVelocity = 0.0f;
    bool m_bStart = false, m_bStop = false, m_bFromSilence = true;
};

// The FM voice and the analog one
std::vector<TVoiceParameter> FFMParameters();
std::vector<TVoiceParameter> AnalogParameters();
std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceFFM(CProcData& procData, float const* pParameters, long lOutputs);
std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceAnalog(CProcData& procData, float const* pParameters, long lOutputs);
