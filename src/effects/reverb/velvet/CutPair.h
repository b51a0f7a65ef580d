/*
 * Runs a stereo block in place through a chain of two filter stages, stage 0 for the low cut and
 * stage 1 for the high cut. Set changes the frequencies between blocks, and Process takes blocks
 * of up to the lMaxFrames given at construction.
 */
#pragma once
#include "dsp/filters/BiquadChain.h"

inline namespace vxdsp {

// A low and a high cut of 6 dB an octave for a stereo sound. At 20 Hz and 20 kHz they are off.
class CCutPair
{
public:
    CCutPair(float fFs, long lMaxFrames) : m_ProcData(lMaxFrames, fFs, 1L), m_Cuts(2, 2, m_ProcData, true, false)
    {
        m_Cuts.SetType(-1, 0, eBQHighPass, false);
        for (int i = 0; i < 2; ++i)
            m_Cuts.SetQ_VariButtN(-1, i, 0.707f, 1, 1, false);
        SetRate(fFs);
    }
    void SetRate(float fFs) // also clears the filters
    {
        // The new rate has to be known before the coefficients are calculated from it.
        m_ProcData.SetFs(fFs);
        for (int i = 0; i < 2; ++i)
            m_Cuts.SetGlideTime(-1, i, 20.0f);
        m_Cuts.ForceCalcAllCoeffs();
        Forget();
    }
    void Forget() { m_Cuts.Reset(); }
    void Set(float fLowHz, float fHighHz)
    {
        // Cheap to call for each block, as equal values end here.
        if (fLowHz == m_fLowHz && fHighHz == m_fHighHz)
            return;
        m_fLowHz = fLowHz;
        m_fHighHz = fHighHz;
        m_Cuts.SetFrequency(-1, 0, fLowHz, true);
        m_Cuts.SetActive(-1, 0, fLowHz > 20.0f, false);
        m_Cuts.SetFrequency(-1, 1, fHighHz, true);
        m_Cuts.SetActive(-1, 1, fHighHz < 20000.0f, false);
    }
    void Process(float* const (&apSides)[2], long lFrames)
    {
        m_ProcData.BeginBlock(lFrames);
        for (long c = 0; c < 2; ++c) {
            m_Cuts.SetInput(c, apSides[c]);
            m_Cuts.SetOutput(c, apSides[c]);
        }
        m_Cuts.Process();
    }

private:
    // Has to stay before m_Cuts, whose constructor takes it.
    CProcData m_ProcData;
    CBiquadChain m_Cuts;
    float m_fLowHz = 0.0f, m_fHighHz = 0.0f;
};
}
