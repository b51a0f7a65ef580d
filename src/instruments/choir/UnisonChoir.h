#pragma once
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/filters/Biquad.h"
#include "instruments/choir/UnisonChoirVoice.h"
#include "synth/GridBackplane.h"

inline namespace vxdsp {

struct TUnisonChoirSettings
{
    long m_lVoices = 5;
    float m_fBendUp = 0.0f, m_fBendDown = 0.0f; // semitones
    float m_fVoicesLevel = 1.0f, m_fDirectLevel = 1.0f;
    float m_fPanSpread = 0.0f; // 0 to 1
    float m_fMaxOffset = 0.0f; // samples into the past, with the modulation wheel fully up
    TChoirBlock m_Voices;      // the settings in it; the rest isn't used
};

// Tracks the singer's pitch and renders the choir
class CUnisonChoirBackplane : public TGridBackplane<CUnisonChoirVoice, 6>
{
public:
    static constexpr long kDirectDelay = 2048; // samples, the same at every sample rate

    CUnisonChoirBackplane(CProcData& procData, long lOutputs);
    void Set(TUnisonChoirSettings const& settings);

    void Reset() override;
    void SetPitchbend(float fSemitones) override { m_Block.m_fBend = fSemitones; }
    void SetModWheel(float f) override { m_fWheel = f; }

private:
    void TakeInput(float** ppIn, long lFrom, long lTo, long lFrames) override
    {
        std::copy_n(ppIn[0] + lFrom, lFrames, m_In.data() + lTo);
    }
    void Render() override;

    TChoirBlock m_Block;
    CAKF_PeriodicityAnalyzer m_Analyzer;
    CGrainCutter m_Cutter;
    CBiquad m_HighPass;
    CMixer m_Mixer; // inputs: the direct sound, then the voices
    CAlignedBuffer<float> m_In, m_Direct, m_Pitch, m_Voicing, m_Past;
    size_t m_uPast = 0;
    float m_fWheel = 0.0f, m_fMaxOffset = 0.0f;
};

// Makes a choir of the singer at its input: each held key adds a voice
class CUnisonChoir : public CSynth
{
public:
    CUnisonChoir(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);
    void Set(TUnisonChoirSettings const& settings);
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CUnisonChoirBackplane& Backplane() { return static_cast<CUnisonChoirBackplane&>(*m_pBackplane); }

    CAlignedBuffer<float> m_In; // a copy, since the outputs may be the same buffers as the input
};
}
