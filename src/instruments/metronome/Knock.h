#pragma once
#include "platform/SyncValues.h"
#include "synth/SynthBackplane.h"
#include <cmath>

inline namespace vxdsp {

// One click: a resonant filter that is struck, and rings at its pitch
class CKnockVoice
{
public:
    explicit CKnockVoice(float fFs) : m_fFs(fFs), m_fRestDecay(std::exp(-1000.0f / fFs)) {}

    void Reset() { m_fBand = m_fLow = m_fRest = 0.0f; }
    void Strike(float fLevel);
    void End();                              // as fast as it can be without a jump
    void SetCutoff(float f);                 // 0 to 1 is 20 Hz to 20 kHz
    void SetQ(float f);                      // 0 a knock to 1 a tone
    void Process(float* pOut, long lFrames); // adds
    bool GetSignal() const { return std::abs(m_fBand) + std::abs(m_fLow) + std::abs(m_fRest) > 2e-10f; }

private:
    void CalcCoeffs();

    float m_fFs, m_fRestDecay;
    float m_fCutoff = 1.0f, m_fQ = 1.0f, m_fLevel = 1.0f;
    float m_fCoeff = 0.0f, m_fDamping = 1.0f;
    float m_fBand = 0.0f, m_fLow = 0.0f;
    float m_fRest = 0.0f; // the level at which the last click had to end: it fades from there
};

class CKnockBackplane final : public CSynthBackplane
{
public:
    static constexpr long kVoices = 4;
    static constexpr float kCutoffPerSemitone = 0.008361903f; // the whole range is three decades

    CKnockBackplane(CProcData& procData, long lOutputs); // throws std::invalid_argument unless it is one output
    void Reset() override;
    void Setup() override {}
    using CSynthBackplane::Start;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float fRelease) override
    {
        m_aVoices[lVoice].SetQ(Resonance(m_fTonality * (1.0f - m_fDamp)));
    }
    void Process(float** ppIn, float** ppOut) override;

    void EndAll()
    {
        for (CKnockVoice& voice : m_aVoices)
            voice.End();
    }
    void SetTuning(float fSemitones) { m_fTuning = fSemitones; }
    void SetNoteOffDamp(float f) { m_fDamp = f; }
    void SetLevelViaVel(float f) { m_fLevelViaVel = f; }
    void SetTonality(float f); // sounding clicks follow
    // 1 for every stretch in which a click begins
    void SetActivity(CSyncValues const* pValues) { m_pActivity = pValues; }

private:
    static float Resonance(float fTonality) { return 1.0f - std::pow(1.0f - fTonality, 3.0f); }

    CKnockVoice m_aVoices[kVoices];
    float m_fTuning = 0.0f, m_fTonality = 0.0f, m_fDamp = 0.0f, m_fLevelViaVel = 0.0f;
    CSyncValues const* m_pActivity = nullptr;
    bool m_bStruck = false;
};

class CKnock final : public CSynth
{
public:
    CKnock(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, long lVoices);
    CKnockBackplane& Backplane() { return static_cast<CKnockBackplane&>(*m_pBackplane); }
    void ShutdownAllVoices() override { Backplane().EndAll(); }
    void SetPoly(bool bPoly) { m_lPolyphony = bPoly ? m_lNumVoices : 1; }
};
}
