#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"
#include "instruments/larkspur/LarkspurBackplane.h"
#include "instruments/larkspur/LarkspurFX.h"
#include "synth/Synth.h"

inline namespace vxdsp {

// The synthesizer with four kinds of oscillators. It is given one complete sound at a time.
class CLarkspur : public CSynth
{
public:
    CLarkspur(float fFs, CBasicFXHost* pHost, long lMaxFrames);

    void Set(TLarkspurSettings const& settings, TLarkspurFXSettings const& effect);
    void BeginSound() { Backplane().BeginSound(); }
    void SetWavetable(CDigiOscWavetable* pTable) { Backplane().SetWavetable(pTable); } // any thread
    float GetLfoValue(long lLfo) { return Backplane().GetLfoValue(lLfo); }             // -1 to 1
    float GetLfoRate(long lLfo) const { return m_afRates[lLfo]; }                      // Hz
    long OnProcess(TProcessInfo* pInfo) override;
    void ProcessFX(TProcessInfo* pInfo) override { m_FX.Process(pInfo); }
    void ResetFX() override
    {
        m_FX.Reset();
        // Not when only the voices restart: then the controller stays where the player has it
        Backplane().ResetBrightness();
    }

private:
    static constexpr long kMaxFrames = 128; // longer blocks are cut: the voices' buffers stay in the cache

    CLarkspurBackplane& Backplane() { return static_cast<CLarkspurBackplane&>(*m_pBackplane); }
    void SetVoices(long lVoices, long lUnison);
    void SetRates() { Backplane().SetLfoRates(m_afRates[0], m_afRates[1]); }

    TLarkspurSettings m_Settings;
    CLarkspurFX m_FX;
    CTimeSync m_aSync[2]; // LFO and vibrato
    float m_afRates[2] = { 1.0f, 1.0f };
    float m_afNextPhases[2] = {}; // of the next block, unless they jump
};
}
