#pragma once
#include "dsp/glide/FilterGlide.h"
#include "dsp/filters/BiquadChain.h"
#include "framework/Smoothing.h"

inline namespace vxdsp {

// A filter band that glides to its settings (m_Filter), and one that has already arrived there, for drawing (m_Drawn)
class CGlidingBand
{
public:
    CGlidingBand(CProcData& procData, int iChannels, double* pSineTable)
        : m_Filter(iChannels, 1, procData, true, false), m_Drawn(1, 1, procData, false, false), m_pProcData(procData),
          m_fWeight(SmoothingWeight(30.0f, procData.m_fFs * procData.m_fInvControlRate))
    {
        m_Filter.SetDoublePrecision(true);
        m_Drawn.SetSineTable(pSineTable);
    }

    // Any thread
    void SetType(long lType) // at once
    {
        m_Filter.SetType(-1, 0, lType, true);
        m_Drawn.SetType(-1, 0, lType, true);
    }
    void SetFreq(float fHz)
    {
        m_Glide.SetFreq(fHz);
        m_Drawn.SetFrequency(-1, 0, fHz, true);
    }
    void SetQ(float fQ)
    {
        m_Glide.SetQ(fQ);
        m_Drawn.SetQ(-1, 0, fQ, -3.0f, true);
    }

    // The audio thread
    void Reset()
    {
        m_Glide.Reset();
        m_Filter.Reset();
    }
    void Glide() // once a block, before the filter runs
    {
        const float fShare = float(m_pProcData.m_lFrames) / float(m_pProcData.m_lControlBlockSize);
        if ((m_Glide.IsReset() || m_Glide.Moves()) && m_Glide.Step(WeightOfShare(m_fWeight, fShare))) {
            m_Filter.SetQ(-1, 0, m_Glide.Q(), -3.0f, false);
            m_Filter.SetFrequency(-1, 0, m_Glide.Freq(), true);
        }
    }

    CBiquadChain m_Filter, m_Drawn;

private:
    CProcData& m_pProcData;
    CFilterGlide m_Glide;
    const float m_fWeight;
};
}
