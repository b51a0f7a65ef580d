#pragma once
#include "instruments/vela1/Vela1Backplane.h"
#include "synth/Synth.h"

inline namespace vxdsp {

// The compact analog synthesizer that four plug-ins share. It is given one complete sound at a time.
class CVela1 : public CSynth
{
public:
    enum ESynthType : long { kPlain = 1, kVela1, kVelaE, kVelaM, kVelaP };
    enum EVoices : long { kSixteen = 16, kLegatoVoice, kAllKeys, kThirtyTwo, kSixtyFour }; // up to 16: number of voices

    CVela1(float fFs, long lInputs, CBasicFXHost* pHost, long lMaxFrames, ESynthType eType); // mono

    void Set(TVela1Settings const& settings);
    void SetMidiRemote(bool bOn) { Backplane().m_bMidiRemote = bOn; } // only for kVela1: controllers turn its knobs
    void ProcessAux(long lFrames, long lPosition) override;
    void ProcessFX(TProcessInfo* pInfo) override;
    void ResetFX() override { m_Level.Jump(); }

private:
    static constexpr long kMaxFrames = 512;
    CVela1Backplane& Backplane() { return static_cast<CVela1Backplane&>(*m_pBackplane); }
    void SetVoices(long lVoices);

    CLfoSync m_LfoSync;
    long m_lVoices = -1;
    CGlide m_Level;
    bool m_bSounded = false; // at the end of the last block
};
}
