#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"
#include "instruments/vela2/Vela2Controls.h"
#include "instruments/vela2/Vela2FX.h"
#include "synth/Synth.h"
#include <limits>

inline namespace vxdsp {

// The large analog synthesizer: three oscillators in a triangle, two filters, a modulation matrix and a vector
// envelope. A shell hands changed parameters over in three steps, see the folder's README.
class CVela2 final : public CSynth, public CVela2Controls
{
public:
    // Inputs are the side chain's channels. Throws std::invalid_argument for blocks of less than three control blocks.
    CVela2(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, TAudioBusFormat eFormat, long lMaxFrames,
           long lMaxVoices);

    // Audio thread
    void Coefficients(long lParam, float fValue);
    void ApplyChanges(); // after all parameters that came together
    void ResetFX() override;
    void ProcessFX(TProcessInfo* pInfo) override;
    void ProcessAux(long lFrames, long lPosition) override;

    // Any thread: whether MIDI controller 74 moves the cutoff
    void EnableFilter1CC74Modulation(bool b) { Backplane().EnableFilter1CC74Modulation(b); }
    void EnableFilter2CC74Modulation(bool b) { Backplane().EnableFilter2CC74Modulation(b); }
    long GetFXTail() const { return m_lRegionGate; } // frames that the effects may ring on, see CVela2FX::PhaserRing

private:
    CVela2Backplane& Backplane() { return static_cast<CVela2Backplane&>(*m_pBackplane); }
    void SetOscillator(int iOsc, long lKind, float fValue);
    void SetRoute(int iRoute, long lKind, float fValue);
    void SetVector(long lParam, float fValue);
    void SetVoices();
    void SetDetune();
    void SetBendRange();

    CVela2FX m_FX;
    TVela2FXSettings m_FXSettings;
    CLfoSync m_Lfo2Sync, m_LoopSync;
    bool m_bLfo2Synced = false, m_bLoopSynced = false;
    static constexpr double kNowhere = std::numeric_limits<double>::quiet_NaN();
    double m_dLfo2Phase = kNowhere; // phase in cycles that the synced LFO 2 will have as the next block begins
    long m_lFXTail = 0;             // frames that the effects run on behind the last voice
    long m_lFXLeft = 0;             // what is left of them
    TShared<long> m_lRegionGate{ 0 };

    // Settings that take effect together, in ApplyChanges
    long m_lVoicesSet = 8, m_lKeyboard = 0;
    bool m_bUnison = false, m_bNewVoices = true, m_bNewFX = true, m_bNewDetune = true;
    std::array<long, 3> m_Voicing{};                       // voices, keyboard mode and unison that play
    float m_fBeatDetune = 0.0f, m_afDetune[3] = {};        // share, cents
    float m_fBendRangeUp = 2.0f, m_fBendRangeDown = -1.0f; // semitones; the latter below 0: as up
    long m_lSoloPoint = 1, m_lSoloOn = 0;
};
}
