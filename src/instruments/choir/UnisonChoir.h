#pragma once
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/filters/Biquad.h"
#include "instruments/choir/UnisonChoirVoice.h"
#include "synth/SynthBackplane.h"
#include <array>

struct TUnisonChoirSettings
{
    long m_lVoices = 5;
    float m_fBendUp = 0.0f, m_fBendDown = 0.0f; // semitones
    float m_fVoicesLevel = 1.0f, m_fDirectLevel = 1.0f;
    float m_fPanSpread = 0.0f; // 0 to 1
    float m_fMaxOffset = 0.0f; // samples, with the wheel up
    TChoirBlock m_Voices;      // its settings
};

// Listens to the singer and renders the choir. Works in control blocks of its own, so that the host's don't matter.
class CUnisonChoirBackplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = 6;
    static constexpr long kDirectDelay = 2048; // samples at every rate

    CUnisonChoirBackplane(CProcData& procData, long lControlBlock, long lOutputs);
    void Set(TUnisonChoirSettings const& settings);

    void Setup() override {}
    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float) override { m_apVoices[size_t(lVoice)]->Stop(); }
    long Shutdown(long lVoice, long lFrames) override;
    bool SetNoteDetune(long lVoice, float f, bool bAtOnce) override;
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fSemitones) override { m_Block.m_fBend = fSemitones; }
    void SetModWheel(float f) override { m_fWheel = f; }

private:
    void Render();

    CProcData m_ControlBlock;
    TChoirBlock m_Block;
    CAKF_PeriodicityAnalyzer m_Analyzer;
    CGrainCutter m_Cutter;
    CBiquad m_HighPass;
    std::array<std::unique_ptr<CUnisonChoirVoice>, kVoices> m_apVoices;
    CMixer m_Mixer; // the direct sound, then the voices
    CAlignedBuffer<float> m_In, m_Direct, m_Pitch, m_Voicing, m_Past;
    std::array<CAlignedBuffer<float>, 2> m_aOut;
    size_t m_uPast = 0;
    float m_fWheel = 0.0f, m_fMaxOffset = 0.0f;
    long m_lDone = 0; // frames of the control block
};

// A singer becomes a choir, whose voices come in with the keys
class CUnisonChoir : public CSynth
{
public:
    CUnisonChoir(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);
    void Set(TUnisonChoirSettings const& settings);
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CUnisonChoirBackplane& Backplane() { return static_cast<CUnisonChoirBackplane&>(*m_pBackplane); }

    CAlignedBuffer<float> m_In; // the outputs may be the input
};
