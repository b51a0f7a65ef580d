/*
 * Runs a state machine for each bin. process moves a busy bin on with advance, or checks whether
 * an idle one may start, and then writes the held value times its envelope. Stage lengths are
 * counted in frames, which framesOf derives from m_iBins, so the bin count has to be set before
 * reset and parametersChanged run. At the end the random phases turn the whole result.
 */
#include "quasar/audio/sources/spectral/SpectralEffectGateAndHold.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

int SpectralEffectGateAndHold::framesOf(float fSeconds) const
{
    // Frames are m_iBins / 2 samples apart: with 1024 bins, 0.05 seconds are 2205 / 512 = 4.3, so
    // 5 frames. Rounding up gives a time above 0 at least one frame.
    return int(std::ceil(fSeconds * 44100.0f / float(m_iBins / 2)));
}

void SpectralEffectGateAndHold::reset()
{
    m_iHold = IsCloud() ? framesOf(1.45f) : m_eType == kSpectralGate ? framesOf(0.05f) : 0;
    m_iOtherHold = IsCloud() ? framesOf(1.0f) : m_iHold;
    m_iMostRest = IsCloud() ? framesOf(0.5f) : m_eType == kSpectralGate ? 0 : framesOf(0.4f);
    m_iRelease = IsCloud() ? framesOf(5.0f) : framesOf(1.6f);
    m_Phases.fill(m_iBins, m_Random);
    m_bFirstWaits = true;
}

void SpectralEffectGateAndHold::parametersChanged(bool const*, float const* pParams, bool, float)
{
    // A power, as process compares squared levels: 1e-10 at setting 0, and 10 to the -1.6, about
    // 0.025, at 1.
    m_fThreshold = std::pow(10.0f, 2.0f * (0.1f * (42.0f * pParams[1] - 60.0f) + 1.0f));
    m_iLoudest = int(50.0f * pParams[1] + 0.5f);
    m_iAttack = framesOf(5.0f * pParams[2]);
    if (m_eType == kSpectralBloom) {
        m_fOutputScalar = 2.0f * std::exp2(5.0f * pParams[2]);
        m_iShift = int(200.0f * pParams[3] - 100.0f);
    } else if (IsCloud()) {
        m_iLeastRest = framesOf(20.0f * pParams[3]);
    } else {
        m_iRelease = framesOf(5.0f * pParams[3]);
    }
}

int SpectralEffectGateAndHold::restFrames()
{
    // The bounds may come in either order: in clouds the least can reach 20 seconds while the most
    // stays at 0.5.
    return std::max(int(float(m_iLeastRest) + m_Random.Uniform() * float(m_iMostRest - m_iLeastRest)), 0);
}

void SpectralEffectGateAndHold::findLoudest(Spectrum const& x)
{
    float aPower[Spectrum::kSize];
    int aBins[Spectrum::kSize];
    for (int k = 0; k <= m_iBins; ++k) {
        aPower[k] = x.m_aRe[k] * x.m_aRe[k] + x.m_aIm[k] * x.m_aIm[k];
        aBins[k] = k;
        m_aLoud[k] = false;
    }
    const int iCount = std::clamp(m_iLoudest, 0, m_iBins + 1);
    std::partial_sort(aBins, aBins + iCount, aBins + m_iBins + 1,
                      [&](int a, int b) { return aPower[a] > aPower[b] || (aPower[a] == aPower[b] && a < b); });
    // With few sounding bins, silent ones get among the first iCount; they must not start.
    for (int i = 0; i < iCount; ++i)
        m_aLoud[aBins[i]] = aPower[aBins[i]] > 0.0f;
}

void SpectralEffectGateAndHold::beginRelease(int k)
{
    m_aStage[k] = kRelease;
    m_aFrames[k] = m_iRelease;
    m_aGain[k] = 1.0f;
    m_aStep[k] = -1.0f / float(std::max(m_iRelease, 1));
}

void SpectralEffectGateAndHold::start(int k, float fRe, float fIm)
{
    m_Held.m_aRe[k] = fRe;
    m_Held.m_aIm[k] = fIm;
    m_aDecay[k] = 1.0f;
    if (m_iAttack >= 1) {
        m_aStage[k] = kAttack;
        m_aFrames[k] = m_iAttack;
        m_aGain[k] = 0.0f;
        m_aStep[k] = 1.0f / float(m_iAttack);
    } else if (m_iHold >= 1) {
        m_aStage[k] = kHold;
        m_aFrames[k] = m_iHold;
    } else {
        beginRelease(k);
    }
}

// Goes on to the next stage that takes any time
void SpectralEffectGateAndHold::advance(int k)
{
    // Stages of 0 frames are passed in one go. A bin that becomes idle here can start with the
    // next frame at the earliest.
    while (m_aStage[k] != kIdle && m_aFrames[k] == 0)
        switch (m_aStage[k]) {
        case kAttack:
            m_aStage[k] = kHold;
            m_aFrames[k] = m_iHold;
            if (m_iOtherHold != m_iHold)
                m_aFrames[k] += int(m_Random.Uniform() * float(m_iOtherHold - m_iHold));
            break;
        case kHold: beginRelease(k); break;
        case kRelease:
            m_aStage[k] = kRest;
            m_aFrames[k] = m_iMostRest ? restFrames() : 0;
            break;
        default: m_aStage[k] = kIdle;
        }
}

void SpectralEffectGateAndHold::process(Spectrum& x, float)
{
    if (m_bFirstWaits)
        for (int k = 0; k <= m_iBins; ++k) {
            // Rests depend on m_iLeastRest, which parametersChanged sets after reset has run, so
            // the first ones are drawn here.
            m_aFrames[k] = m_iMostRest ? restFrames() : 0;
            m_aStage[k] = m_aFrames[k] ? kRest : kIdle;
        }
    m_bFirstWaits = false;
    if (IsCloud())
        findLoudest(x);

    Spectrum out;
    for (int k = 0; k <= m_iBins; ++k) {
        if (m_aStage[k] != kIdle) {
            advance(k);
        } else if (IsCloud()) {
            if (m_aLoud[k])
                start(k, 0.01f, 0.0f);
        } else if (const int i = k - m_iShift; i >= 0 && i <= m_iBins) {
            const float fRe = x.m_aRe[i], fIm = x.m_aIm[i];
            if (fRe * fRe + fIm * fIm >= m_fThreshold)
                start(k, fRe, fIm);
        }

        if (m_aStage[k] == kIdle || m_aFrames[k] < 1) {
            out.m_aRe[k] = IsCloud() ? x.m_aRe[k] : 0.0f;
            out.m_aIm[k] = IsCloud() ? x.m_aIm[k] : 0.0f;
            continue;
        }
        --m_aFrames[k];
        if (m_aStage[k] == kRest) {
            out.m_aRe[k] = out.m_aIm[k] = 0.0f;
            continue;
        }
        float fGain = m_aDecay[k];
        if (m_aStage[k] != kHold) {
            // Squared, an attack of 4 frames has the gains 0, 0.0625, 0.25 and 0.5625, apart from
            // the decay.
            fGain *= m_aGain[k] * m_aGain[k];
            m_aGain[k] += m_aStep[k];
        }
        // Halves the level in about 44 frames, and goes on through attack, hold and release.
        m_aDecay[k] *= 63.0f / 64.0f;
        out.m_aRe[k] = fGain * m_Held.m_aRe[k];
        out.m_aIm[k] = fGain * m_Held.m_aIm[k];
    }
    // A bloom reads bins m_iShift away, so writing into x within the loop could overwrite bins
    // that are still to be read.
    x = out;
    m_Phases.turn(x, m_Random);
}
}
