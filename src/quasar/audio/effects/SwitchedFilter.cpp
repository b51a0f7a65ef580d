#include "quasar/audio/effects/SwitchedFilter.h"
#include "quasar/Types.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void SwitchedFilter::reset(float fSampleRate)
{
    m_Filter.reset(fSampleRate);
    m_bFresh = true;
}

void SwitchedFilter::process(bool bOn, const TMMFilterSettings& settings, float fCutoff, float fResonance, float* pLeft,
                             float* pRight)
{
    const float fDirect = bOn ? 0.0f : 1.0f;
    // A fat filter at full resonance turns the signal over
    const float fFiltered = bOn ? (settings.m_saturation == kSaturationFat ? 0.6f : 1.0f) - 0.8f * fResonance : 0.0f;
    if (m_bFresh) {
        m_bFresh = false;
        m_fDirect = fDirect;
        m_fFiltered = fFiltered;
    }
    if (!bOn && m_fDirect == 1.0f)
        return;

    alignas(32) float aaWet[2][kQuasarBlock];
    std::copy_n(pLeft, kQuasarBlock, aaWet[0]);
    std::copy_n(pRight, kQuasarBlock, aaWet[1]);
    m_Filter.process(settings, fCutoff, fResonance, 0.0f, aaWet[0], aaWet[1]);
    const float fDirectStep = (fDirect - m_fDirect) / float(kQuasarBlock),
                fFilteredStep = (fFiltered - m_fFiltered) / float(kQuasarBlock);
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fDry = m_fDirect + fDirectStep * float(i), fWet = m_fFiltered + fFilteredStep * float(i);
        pLeft[i] = fDry * pLeft[i] + fWet * aaWet[0][i];
        pRight[i] = fDry * pRight[i] + fWet * aaWet[1][i];
    }
    m_fDirect = fDirect;
    m_fFiltered = fFiltered;
}

} // namespace QuasarAudioLib2
