/*
 * Wraps a filter as an effect that owns it, so its state lives as long as the effect and is
 * cleared by reset().
 */
#pragma once
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/filters/MMFilter.h"

inline namespace vxdsp {

// The filter of the voices as an effect
class MMFilterEffect final : public KAEffect
{
public:
    // The reset also stores the rate in the base class, whose forget() and rest() pass it on
    // later.
    explicit MMFilterEffect(float fSampleRate) : m_Filter(fSampleRate) { reset(fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;

private:
    QuasarAudioLib2::MMFilter m_Filter;
};
}
