/*
 * Tells an effect about changed settings, hands it a scaled and unpacked copy of the frame, and
 * mixes the result with the dry frame. reset(int) has to come before the first frame, as it sets
 * the bin count. RandomPhases keeps a ring of random phases: fill makes it, and turn applies it
 * and moves its start on.
 */
#include "quasar/audio/sources/spectral/SpectralEffect.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void SpectralEffect::reset(int iBins)
{
    m_iBins = iBins;
    m_bFirst = true;
}

void SpectralEffect::process(Spectrum& frame, float const* pParams, float fPitchHz, float fTempo)
{
    const bool bFirst = m_bFirst, bPitch = bFirst || m_fLastPitchHz != fPitchHz;
    bool aChanged[4] = {}, bChanged = bPitch;
    for (int i = 1; i < 4; ++i) {
        // With the first frame, m_aLastParams holds nothing yet; testing bFirst first keeps it
        // from being read.
        aChanged[i] = bFirst || m_aLastParams[i] != pParams[i];
        bChanged |= aChanged[i];
        m_aLastParams[i] = pParams[i];
    }
    m_fLastPitchHz = fPitchHz;
    m_bFirst = false;
    if (bFirst)
        reset();
    if (bChanged)
        parametersChanged(aChanged, pParams, bPitch, fPitchHz);

    const int n = m_iBins;
    const float fScale = 1.0f / float(n);
    Spectrum x;
    for (int k = 0; k < n; ++k) {
        x.m_aRe[k] = frame.m_aRe[k] * fScale;
        x.m_aIm[k] = frame.m_aIm[k] * fScale;
    }
    // The value of the last bin comes packed into the imaginary part of bin 0. The effect gets it
    // as bin n, and it is packed again afterwards.
    x.m_aRe[n] = x.m_aIm[0];
    x.m_aIm[n] = x.m_aIm[0] = 0.0f;
    process(x, fTempo);
    x.m_aIm[0] = x.m_aRe[n];

    // float(n) undoes fScale. With the default scalar of 2, a wet share of 0.25 adds the effect at
    // 0.5 to 0.75 of the dry frame.
    const float fWet = pParams[0] * getOutputScalar() * float(n), fDry = 1.0f - pParams[0];
    for (int k = 0; k < n; ++k) {
        frame.m_aRe[k] = fDry * frame.m_aRe[k] + fWet * x.m_aRe[k];
        frame.m_aIm[k] = fDry * frame.m_aIm[k] + fWet * x.m_aIm[k];
    }
}

void RandomPhases::fill(int iBins, VXRandomnessSource& random)
{
    constexpr unsigned kSteps = 1024;
    const SineCosineLutTemplate<kSteps> lut;
    m_iCount = iBins + 1;
    m_iFirst = 0;
    for (int k = 0; k < m_iCount; ++k) {
        const int i = int(random.Next() >> 22);
        m_aRe[k] = lut.getCosineValue(i);
        m_aIm[k] = lut.getSineValue(i);
    }
}

void RandomPhases::turn(Spectrum& x, VXRandomnessSource& random)
{
    const auto Turn = [&](int iFrom, int iTo, float const* pRe, float const* pIm) {
        for (int k = iFrom; k < iTo; ++k) {
            const float fRe = x.m_aRe[k], fIm = x.m_aIm[k];
            x.m_aRe[k] = fRe * pRe[k] - fIm * pIm[k];
            x.m_aIm[k] = fRe * pIm[k] + fIm * pRe[k];
        }
    };
    // With 5 phases and m_iFirst 3, bins 0 and 1 take phases 3 and 4, and bins 2 to 4 take phases
    // 0 to 2.
    const int iUntilEnd = m_iCount - m_iFirst;
    Turn(0, iUntilEnd, m_aRe + m_iFirst, m_aIm + m_iFirst);
    Turn(iUntilEnd, m_iCount, m_aRe - iUntilEnd, m_aIm - iUntilEnd);
    const int iHalf = m_iCount / 2;
    m_iFirst = (m_iFirst + std::min(RandomUpTo(random, iHalf) + 1, iHalf)) % m_iCount;
}
}
