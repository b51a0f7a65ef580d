/*
 * Makes an all-pass filter whose delay depends on frequency, by writing its spectrum and turning
 * that into an impulse response. SetPhaseSkew only requests a new design, and Design does the
 * work.
 */
#include "effects/reverb/spring/SchroederPhase.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CSchroederPhaseFilter::CSchroederPhaseFilter(CProcData& procData, long lChannels)
    : CGen(procData), m_Filter(procData, lChannels, OrderForFs(procData.m_fFs), OrderForFs(procData.m_fFs)),
      m_Response(procData.m_fFs, OrderForFs(procData.m_fFs)), m_vBins(size_t(1) << OrderForFs(procData.m_fFs))
{}

void CSchroederPhaseFilter::SetPhaseSkew(float fSkew)
{
    fSkew = std::clamp(fSkew, -0.5f, 0.5f);
    // An unchanged skew doesn't start another design.
    if (m_fSkew.Exchange(fSkew) != fSkew)
        m_Design.Request();
}

void CSchroederPhaseFilter::Design()
{
    const float fSkew = m_fSkew;
    const double dBins = double(m_vBins.size());
    for (size_t k = 0; k < m_vBins.size(); ++k) { // a quadratic phase: the delay changes linearly
        const double x = double(k) / dBins;
        // The size stays 1 and only the phase turns. At a skew of 0.5 the delay falls from a
        // quarter of the length at bin 0 to none at the middle bin.
        m_vBins[k] = std::complex<float>(std::polar(1.0, -M_PI * double(fSkew) * dBins * x * (1.0 - x)));
    }
    m_Response.SetComplexSpectrum(m_vBins, CImpulseResponse::eCentered, 0);
    m_Filter.SetIR(long(m_vBins.size()), m_Response.GetIRData(), false);
}
}
