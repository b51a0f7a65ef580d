#pragma once
#include "quasar/audio/filters/MMFilter.h"

namespace QuasarAudioLib2 {

// A filter within an effect. It fades when it is switched, and its gain falls with the resonance.
class SwitchedFilter
{
public:
    explicit SwitchedFilter(float fSampleRate) : m_Filter(fSampleRate), m_fSampleRate(fSampleRate) {}
    void reset(float fSampleRate);
    void process(bool bOn, const TMMFilterSettings& settings, float fCutoff, float fResonance, float* pLeft,
                 float* pRight); // 64 frames

private:
    MMFilter m_Filter;
    float m_fSampleRate;
    bool m_bFresh = true;
    float m_fDirect = 1.0f, m_fFiltered = 0.0f; // at the end of the last block
};

} // namespace QuasarAudioLib2
