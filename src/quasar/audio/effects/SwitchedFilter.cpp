#include "quasar/audio/effects/SwitchedFilter.h"
#include "quasar/Types.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void SwitchedFilter::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Filter.reset(fSampleRate);
    m_bFresh = true;
}

void SwitchedFilter::process(bool bOn, const TMMFilterSettings& settings, float fCutoff, float fResonance, float* pLeft,
                             float* pRight)
{
    const float fDirect = bOn ? 0.0f : 1.0f;
    // With kSaturationFat, the gain becomes negative at high resonance: the signal is inverted
    const float fFiltered = bOn ? (settings.m_saturation == kSaturationFat ? 0.6f : 1.0f) - 0.8f * fResonance : 0.0f;
    if (m_bFresh) {
        m_bFresh = false;
        m_fDirect = fDirect;
        m_fFiltered = fFiltered;
    }
    if (!bOn && m_fDirect == 1.0f)
        return;

    const bool bSwitched = fDirect != m_fDirect;
    const auto way = [=](int i) { // a smooth curve when the filter is switched, else a line
        const float f = float(i) / float(kQuasarBlock);
        return bSwitched ? f * f * (3.0f - 2.0f * f) : f;
    };
    alignas(32) float aaWet[2][kQuasarBlock];
    std::copy_n(pLeft, kQuasarBlock, aaWet[0]);
    std::copy_n(pRight, kQuasarBlock, aaWet[1]);
    if (bSwitched && bOn) {
        m_Filter.reset(m_fSampleRate); // without what it heard before it was switched off
        m_fFiltered = fFiltered;       // the input fades in, or each echo would begin with a click
        for (float* pWet : aaWet)
            for (int i = 0; i < kQuasarBlock; ++i)
                pWet[i] *= way(i);
    }
    m_Filter.process(settings, fCutoff, fResonance, 0.0f, aaWet[0], aaWet[1]);
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fDry = m_fDirect + (fDirect - m_fDirect) * way(i),
                    fWet = m_fFiltered + (fFiltered - m_fFiltered) * way(i);
        pLeft[i] = fDry * pLeft[i] + fWet * aaWet[0][i];
        pRight[i] = fDry * pRight[i] + fWet * aaWet[1][i];
    }
    m_fDirect = fDirect;
    m_fFiltered = fFiltered;
}

} // namespace QuasarAudioLib2
