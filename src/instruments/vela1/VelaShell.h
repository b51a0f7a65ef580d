#pragma once
#include "effects/distortion/Distortion.h"
#include "effects/modulation/ModDelay.h"
#include "framework/PlugInShell.h"
#include "instruments/vela1/Vela1.h"

inline namespace vxdsp {

// What the four plug-ins around CVela1 share: notes, bend ranges, and the way of the sound from the mono engine through
// an overdrive and a chorus. They differ in their parameters and in the sound that they make of them.
class CVelaShell : public CPlugInShell
{
public:
    struct TModel
    {
        char const *m_pName, *m_pMenuName;
        long m_lID;
        CVela1::ESynthType m_eType;
        int m_iBendUp, m_iBendDown; // numbers of their parameters
    };
    explicit CVelaShell(TModel const& model, char const* pSideChainMenu = nullptr,
                        char const* pSideChainItem = nullptr);

    bool SupportsEditorViewControllers() override { return true; }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool) override;
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }

    void ControlChange(long lIndex) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;
    void OnFadeOut(long lFrames) override { m_pSynth->FadeOutBlock(lFrames); }

protected:
    void MakeEngine();
    virtual TVela1Settings Sound() const = 0;
    virtual void SetEffects() {}
    void SetChorus(long lKind);                       // off, two choruses, an ensemble
    void SetOverdrive(float fPercent, float fVolume); // fVolume acts behind the overdrive, be it on or off

    const TModel m_Model;
    std::unique_ptr<CVela1> m_pSynth;
    std::unique_ptr<CDistortion> m_pOverdrive; // where there is one
    CGlide m_Volume;
    std::unique_ptr<CModDelay> m_pChorus;
};

TVela1Settings::TRange Soften(float fHard, float fSoftness); // %
}
