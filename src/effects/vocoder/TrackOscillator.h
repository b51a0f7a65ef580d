#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "analysis/pitch/PitchTracker.h"
#include "dsp/oscillators/DigiOsc2.h"
#include "dsp/oscillators/FMOsc.h"
#include "framework/Source.h"

inline namespace vxdsp {

// An oscillator that sings along with a voice: one of three trackers finds the pitch, which may be pulled to the notes
// of a scale, and a wavetable or two FM operators play it. Works in whole control blocks.
class CTrackOscillator
{
public:
    enum ETracker : int { kPeaks, kCepstrum, kAutocorrelation, kNumTrackers };
    struct TSettings
    {
        ETracker m_eTracker = kAutocorrelation;
        float m_fMaxFrequency = 200.0f;      // Hz
        float m_fGlide = 0.0f;               // milliseconds
        float m_fStrength = 0.0f;            // 0 to 1: how far the pitch is pulled to the notes
        unsigned m_uNotes = 0xFFF;           // pitch classes from C on, one bit each
        float m_fTune = 440.0f;              // Hz
        int m_iFixedNote = 0;                // 0: follows the voice
        float m_fTranspose = 0.0f;           // semitones
        float m_fRatio = 1.0f, m_fFM = 0.0f; // the modulator's frequency ratio; its strength, 0 to 1
        int m_iWave = 0;                     // 0: a sawtooth, then the standard spectra
    };

    explicit CTrackOscillator(CProcData& controlBlock);
    void Set(TSettings const& settings);
    void Reset();

    // Renders one control block. pVoice: the voice of the last control block. fBend: 0.01 raises the pitch by 1 %.
    float const* Next(float* pVoice, float fBend);
    float* Voicing() { return &m_fVoicing; } // 0: the voice has no pitch; kPeaks leaves it as it is

private:
    CPitchTrackerBase& Tracker() { return *m_apTrackers[m_Settings.m_eTracker]; }
    float SungPitch(); // cycles a frame
    void DrawModulator();

    CProcData& m_ControlBlock;
    TSettings m_Settings;
    CPitchTracker m_Peaks;
    CCepstrumAnalyzer m_Cepstrum;
    CAKF_Analyzer m_Autocorrelation;
    CPitchTrackerBase* const m_apTrackers[kNumTrackers] = { &m_Peaks, &m_Cepstrum, &m_Autocorrelation };
    CDigiOsc2 m_Osc;
    CFMOsc m_Carrier; // the oscillator modulates it
    CSource m_FM;
    CAlignedBuffer<float> m_Pitch, m_Out;
    double m_dCycles = 0.0; // of the carrier
    float m_fSung = 0.0f, m_fClarity = 0.0f, m_fGlided = 0.0f, m_fGlideWeight = 1.0f;
    bool m_bSung = false; // there was a clear note since the reset
    float m_fOscStep = 0.0f, m_fCarrierStep = 0.0f, m_fIndex = 0.0f, m_fVoicing = 1.0f;
};
}
