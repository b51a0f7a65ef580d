/*
 * Wraps a CSynthTemplate as a plug-in: audio, MIDI, resets and voice counts go straight through to
 * the engine that m_pSynth owns. The engine is made in OnSetup, not in the constructor, so
 * processing, reset and memory calls have to come after it. The MIDI and voice count calls may
 * come earlier and then return -1.
 */
#pragma once
#include "framework/PlugInShell.h"
#include "synth/template/SynthTemplate.h"

inline namespace vxdsp {

// The template's parameters, for every plug-in around such an engine
class CSynthTemplateShell : public CPlugInShell
{
public:
    CSynthTemplateShell(char const* pName, EPlugInID eID) : CPlugInShell(pName, nullptr, pName, 0)
    {
        SetPluginInfo(eID, kInstrument, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "plain synth, to build others from";
    }

    long OnSetup() override;
    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    // Phases go on through a reset; notes keep to a time grid that begins with the block
    unsigned GetPeculiarities() const override { return kGoesOnThroughReset | kOwnTimeGrid; }
    void OnReset() override { m_pSynth->Reset(); }
    void OnTickleMemory() override { m_pSynth->TickleMemory(); }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
    }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetSpecialControl(TSpecialControl e) const override;

private:
    // A derived plug-in overrides this to bring its own engine. It works because OnSetup makes the
    // call: from the base constructor, a virtual call would not reach the override.
    virtual std::unique_ptr<CSynthTemplate> MakeSynth()
    {
        return std::make_unique<CSynthTemplate>(GetSampleRate(), NumOutputChannels(), this, 512, 32);
    }

    std::unique_ptr<CSynthTemplate> m_pSynth;
};
}
