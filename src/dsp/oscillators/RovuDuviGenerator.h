#pragma once
#include "dsp/oscillators/RovuDuviData.h"

inline namespace vxdsp {

class CDigiOscWavetable;

// The built-in spectra, 128 harmonics each, and wavetables made of them
class CRovuDuviGenerator
{
public:
    enum TWavetableType : int { kBasic, kStandard };
    static constexpr int kHarmonics = 128, kBasicWaves = 6, kStandardWaves = 101;

    // Converts to a pointer to the levels of the first spectrum. They are computed at the first access, which mustn't
    // be on the audio thread.
    struct TSpectra
    {
        operator const float*() const { return m_pGet(); }
        const float* (*m_pGet)();
    };
    static const TSpectra m_fBasicWavetable;    // sine, sawtooth, square, triangle, pulse, odd pulse
    static const TSpectra m_fStandardWavetable; // 101 spectra to scan through

    static bool GetTableData(TWavetableType eType, const float*& pSpectra, int& iWaves, int& iHarmonics);
    static float* CreateDigiOsc1Wavetable(TWavetableType eType);
    static void DeleteDigiOsc1Wavetable(float* pTable);
    static CDigiOscWavetable* CreateDigiOsc2Wavetable(TWavetableType eType, int iOrder);
    static CDigiOscWavetable* CreateDigiOsc2WavetableWithDefaultLUTOrder(TWavetableType eType)
    {
        return CreateDigiOsc2Wavetable(eType, 11);
    }
    static void DeleteDigiOsc2Wavetable(CDigiOscWavetable* pTable); // does nothing while an oscillator holds the table
};
}
