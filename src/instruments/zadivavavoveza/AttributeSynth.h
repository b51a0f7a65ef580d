#pragma once
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include "synth/GridBackplane.h"

inline namespace vxdsp {

// A synthesizer whose sound is not set value by value but by attributes, which players engage by hand, by MIDI, by
// velocity and by the place of a voice in a unison. Only for the audio thread, apart from the data.
class CZadivavavOvezaBackplane final : public TGridBackplane<CZadivavavOvezaVoiceBase, 16>
{
public:
    enum ETarget : int { kX, kY, kFirstMidi, kCommonTargets = kFirstMidi + 4 }; // what all voices share
    enum EVoiceSource : int { kVelocitySource, kSpreadSource, kVoiceSources };  // what each voice has for itself

    using TMakeVoice = std::unique_ptr<CZadivavavOvezaVoiceBase> (*)(CProcData&, CAttributeLanes&, float const*);
    CZadivavavOvezaBackplane(CProcData& procData, CZadivavavOvezaData const& data, TMakeVoice pMakeVoice);

    void Reset() override;
    void SetPitchbend(float f) override;

    // An attribute is named by its index; -1 engages none
    void SetAttribute(int iTarget, int iAttribute) { m_aCommon[iTarget].m_iAttribute = iAttribute; }
    void SetValue(int iTarget, float f) { m_aCommon[iTarget].m_fValue = f; }
    void SetController(int iTarget, int iController)
    {
        m_aCommon[iTarget].m_iController = iController < kNumControllers ? iController : -1;
    }
    void SetAttribute(EVoiceSource eSource, int iTarget, int iAttribute)
    {
        m_aaOwn[eSource][iTarget].m_iAttribute = iAttribute;
    }
    void SetScaling(EVoiceSource eSource, int iTarget, float f) { m_aaOwn[eSource][iTarget].m_fValue = f; }
    void SetSpread(long lVoice, float fPan, float fSpread) { m_apVoices[lVoice]->SetPlace(fPan, fSpread); }

private:
    struct TTarget
    {
        int m_iAttribute = -1, m_iController = -1; // the latter's value replaces m_fValue; -1: none
        float m_fValue = 0.0f;
    };
    void Render() override;
    void Engage(TTarget const& target);
    bool FindParameters(); // answers whether they differ from voice to voice
    void FindParameters(CZadivavavOvezaVoiceBase const& voice);

    CZadivavavOvezaData const& m_Data;
    CAttributeLanes m_Lanes;
    std::vector<float> m_vCommon, m_vVoice;    // every parameter's value: for all voices, for the one that renders
    std::vector<float> m_avOwn[kVoiceSources]; // what a voice's velocity or spread of 1 adds
    std::vector<float> m_vTarget;              // goals of the one of these that is computed at the moment
    TTarget m_aCommon[kCommonTargets], m_aaOwn[kVoiceSources][2];
    std::vector<float> m_vKept; // share of its distance that a gliding parameter keeps in a control block
    bool m_bJumps = true;       // nothing sounds: parameters jump to their goals, which can't click
};

class CZadivavavOveza final : public CSynth
{
public:
    CZadivavavOveza(float fFs, CBasicFXHost* pHost, CZadivavavOvezaData const& data,
                    CZadivavavOvezaBackplane::TMakeVoice pMakeVoice);
    CZadivavavOvezaBackplane& Backplane() { return static_cast<CZadivavavOvezaBackplane&>(*m_pBackplane); }
    void SetVoiceUsage(long lUsage, bool bUnison); // lUsage: 0 legato, 1 mono, else the number of voices
};
}
