/*
 * Splits both sides into two bands, replaces the low ones by their mean and fades between the
 * plain sound and this one. While it is off and the fade is over, Process leaves the sound alone.
 */
#include "effects/reverb/velvet/MonoMaker.h"

inline namespace vxdsp {

CMonoMaker::CMonoMaker(CProcData& procData)
    : m_ProcData(procData), m_Crossover(procData, 2, 2), m_Split(CGlide::Frames(20.0f, procData.m_fFs))
{
    for (long b = 0; b < 2; ++b)
        for (long c = 0; c < 2; ++c) {
            m_aaBands[b][c].Allocate(size_t(procData.m_lMaxFrames));
            m_Crossover.SetOutputForBand(c, b, m_aaBands[b][c].data());
        }
}

void CMonoMaker::Set(bool bOn, float fHz)
{
    m_bOn = bOn;
    m_Crossover.SetFrequencyForIdx(0, fHz); // also while it is off, so that it is ready when it is switched on
}

void CMonoMaker::Reset()
{
    m_Crossover.Reset();
    m_Split.JumpTo(m_bOn ? 1.0f : 0.0f);
    m_lFilled = 0;
}

void CMonoMaker::Process(float* const (&apSides)[2], long lFrames)
{
    // After switching off, the crossover still runs until the fade has reached zero.
    if (!m_bOn && m_Split.Value() == 0.0f) {
        m_lFilled = 0;
        return;
    }
    if (m_lFilled == 0)
        m_Crossover.Reset();
    m_lFilled += lFrames;
    // The fade waits until the crossover has been fed for more than twice its delay, since its
    // first output is still silence.
    const bool bReady = m_Split.Value() == 1.0f || m_lFilled > 2 * DelayWhenOn(m_ProcData.m_fFs);
    const TRamp split = m_Split.To(m_bOn && bReady ? 1.0f : 0.0f, lFrames);
    for (long c = 0; c < 2; ++c)
        m_Crossover.SetInput(c, apSides[c]);
    m_Crossover.Process();
    float *const pLeft = m_aaBands[0][0].data(), *const pRight = m_aaBands[0][1].data();
    // The left low band now holds the mean, which both sides use below.
    for (long i = 0; i < lFrames; ++i)
        pLeft[i] = 0.5f * (pLeft[i] + pRight[i]);
    for (long c = 0; c < 2; ++c) {
        float* const pHigh = m_aaBands[1][c].data();
        for (long i = 0; i < lFrames; ++i)
            pHigh[i] += pLeft[i];
        split.Mix(apSides[c], pHigh, apSides[c], lFrames);
    }
}
}
