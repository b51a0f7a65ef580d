/*
 * Filters one mono block with coefficients that don't change within it. SetParameter derives
 * damping, volume and coefficients; Process picks the output formula of the mode and gives it to
 * Run, which updates the band and low integrators sample by sample. The one-pole and difference
 * modes don't use Run and keep their single state in m_fBand.
 */
#include "dsp/synthfilters/StateVarFilter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CStateVarFilter::SetParameter(float fFreq, float fVolume, float fQ, long lMode)
{
    // Damping and mode come first, since SetVolume and SetFrequency read them. A Q of 0.5 gives
    // damping 2, a Q of 1000 gives 0.001.
    m_fDamping = 1.0f / std::clamp(fQ, 0.5f, 1000.0f);
    m_lMode = std::clamp(lMode, long(kHighPass), long(kDifference));
    SetVolume(fVolume);
    SetFrequency(std::min(fFreq, 20000.0f));
}

// A difference between neighbouring samples is smaller at higher rates, which the volume makes up for
void CStateVarFilter::SetVolume(float fVolume)
{
    // At 88.2 kHz the difference mode doubles the volume, at 44.1 kHz it leaves it alone.
    m_fVolume = m_lMode == kDifference ? fVolume * m_pProcData.m_fFs / 44100.0f : fVolume;
}

void CStateVarFilter::SetFrequency(float fFreq)
{
    // Engines at half the rate ask for frequencies that they cannot have
    const float fAngle = 3.1415927f * std::clamp(fFreq * m_pProcData.m_fInvFs, 0.0f, 0.45f);
    // The second term stays just below the bound of stability, sqrt(d^2 + 4) - d: 1.207 against
    // 1.236 at damping 1. Beyond the bound the integrators would grow without end.
    m_fCoeff = std::min(2.0f * std::sin(fAngle), 2.0f - m_fDamping + 0.207f * m_fDamping * m_fDamping);
    m_fOnePole = m_lMode == kDifference ? 1.0f : 1.0f - std::exp(-2.0f * fAngle);
}

template <class F> void CStateVarFilter::Run(F&& output)
{
    const long lFrames = m_pProcData.m_lFrames;
    const float f = m_fCoeff, fBoth = m_fDamping + f;
    const float* pIn = m_pInput;
    float* pOut = m_pOutput;
    float fBand = m_fBand, fLow = m_fLow;
    for (long i = 0; i < lFrames; ++i) {
        const float x = pIn[i];
        // The tiny constant keeps the recursion out of slow denormal numbers when the input is
        // silent.
        const float fHigh = (x + 1e-10f - fLow) - fBoth * fBand; // from the next low value: a shorter recursion
        fLow += f * fBand;
        fBand += f * fHigh;
        // The old output is handed over before it is overwritten, because kBandPassAdd adds to it.
        pOut[i] = output(x, fHigh, fBand, fLow, pOut[i]);
    }
    const bool bSound = std::isfinite(fBand + fLow); // NaN or infinity in the input doesn't stay
    // Both are cleared together, since one bad value would spread to the other with the next
    // sample.
    m_fBand = bSound ? fBand : 0.0f;
    m_fLow = bSound ? fLow : 0.0f;
}

void CStateVarFilter::Process()
{
    if (!m_lUsed)
        return;
    const float v = m_fVolume, d = m_fDamping, dv = d * v;
    switch (m_lMode) {
    case kHighPass: Run([=](float, float h, float, float, float) { return v * h; }); return;
    case kBandPass: Run([=](float, float, float b, float, float) { return v * b; }); return;
    case kBandPassAdd: Run([=](float, float, float b, float, float o) { return o + v * b; }); return;
    case kLowPass: Run([=](float, float, float, float l, float) { return v * l; }); return;
    case kPeak: Run([=](float, float h, float, float l, float) { return v * (l - h); }); return;
    case kNotch: Run([=](float x, float, float b, float, float) { return v * (x - d * b); }); return;
    case kBell: Run([=](float x, float, float b, float, float) { return x + dv * b; }); return;
    case kBandPassNorm: Run([=](float, float, float b, float, float) { return dv * b; }); return;
    case kHighPassNorm: Run([=](float, float h, float, float, float) { return dv * h; }); return;
    default: break;
    }
    const long lFrames = m_pProcData.m_lFrames;
    const float g = m_fOnePole;
    float s = m_fBand;
    for (long i = 0; i < lFrames; ++i) {
        // For kDifference g is 1, so s is the previous sample: 0.2 after 0.5 gives a rest of -0.3.
        const float fRest = m_pInput[i] - s + 1e-10f;
        s += g * fRest;
        m_pOutput[i] = v * (m_lMode == kOnePoleLowPass ? s : fRest);
    }
    m_fBand = std::isfinite(s) ? s : 0.0f;
}
}
