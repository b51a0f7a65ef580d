/*
 * Turns each channel's level, pan and polarity into two gains of the N-to-2 matrix of CMixNtoM.
 * Each setter stores one value, and CalcCoeffsForChannel derives both gains anew from all three.
 */
#include "dsp/blocks/mixing/StereoMixer.h"
#include "dsp/Units.h"

inline namespace vxdsp {

CStereoMixer::CStereoMixer(CProcData& procData, int iChannels, float fRampMs, bool bAdd)
    : CMixNtoM(procData, unsigned(iChannels), 2, fRampMs, bAdd), m_vChannels(size_t(iChannels))
{}

void CStereoMixer::SetLeveldBForChannel(int iChannel, float fDB)
{
    m_vChannels[iChannel].m_fLevel = GainFromDb(fDB);
    CalcCoeffsForChannel(iChannel);
}

void CStereoMixer::SetPanForChannel(int iChannel, float fPan)
{
    m_vChannels[iChannel].m_fPos = 0.5f + 0.005f * fPan;
    CalcCoeffsForChannel(iChannel);
}

void CStereoMixer::SetPhaseForChannel(int iChannel, float f)
{
    m_vChannels[iChannel].m_fPolarity = f >= 0.0f ? 1.0f : -1.0f;
    CalcCoeffsForChannel(iChannel);
}

void CStereoMixer::CalcCoeffsForChannel(int iChannel)
{
    const TChannel& c = m_vChannels[iChannel];
    const double dLevel = double(c.m_fLevel) * c.m_fPolarity, p = c.m_fPos;
    // Each side falls with the square of the distance: pan 0 gives p = 0.5 and 0.75 on both sides,
    // pan 100 gives 0 left and 1 right.
    SetLevelForInOut(float((1.0 - p * p) * dLevel), unsigned(iChannel), 0, 0.0f);
    SetLevelForInOut(float((1.0 - (1.0 - p) * (1.0 - p)) * dLevel), unsigned(iChannel), 1, 0.0f);
}
}
