/*
 * Runs a copy of the block through the filter and blends it with the dry signal by a mix that
 * glides over the block. It works on kQuasarBlock frames, whatever iFrames says.
 */
#include "quasar/audio/effects/MMFilterEffect.h"
#include "quasar/PresetInterface.h"
#include <algorithm>

inline namespace vxdsp {

using namespace QuasarAudioLib2;

void MMFilterEffect::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Filter.reset(fSampleRate);
}

void MMFilterEffect::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    enum { kCutoff, kResonance, kDrive, kMix };
    enum { kType, kVersion, kFat };
    const float fCutoff = Param(kCutoff, params), fResonance = Param(kResonance, params),
                fDrive = Param(kDrive, params);
    const ParamRamp mix = ParamOverBlock(kMix, params);
    // Settings from 0 to 1 become whole numbers by rounding: a type of 0.25 gives 9.5 + 0.5, so
    // 10.
    const TMMFilterSettings settings = { int(SettingValue(kType) * 38.0f + 0.5f), m_pPreset->getLegBtRed(),
                                         int(SettingValue(kVersion) * 999.0f + 0.5f),
                                         !m_pPreset->isMobixFilterOversamplingOff(),
                                         Setting(kFat) ? kSaturationFat : kSaturationDefault };

    float *const pWetLeft = params.scratchLeft, *const pWetRight = params.scratchRight;
    // The filter overwrites what it gets, and the mix below still needs the dry samples, so the
    // filter works in the scratch buffers.
    std::copy_n(pLeft, kQuasarBlock, pWetLeft);
    std::copy_n(pRight, kQuasarBlock, pWetRight);
    m_Filter.process(settings, fCutoff, fResonance, fDrive, pWetLeft, pWetRight);
    const float fStep = (mix.m_fEnd - mix.m_fStart) / float(kQuasarBlock);
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float m = mix.m_fStart + fStep * float(i);
        pLeft[i] += m * (pWetLeft[i] - pLeft[i]);
        pRight[i] += m * (pWetRight[i] - pRight[i]);
    }
}
}
