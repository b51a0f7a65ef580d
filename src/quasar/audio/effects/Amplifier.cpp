/*
 * Holds two effects that only change levels: a gain shared by both channels, and a pan that raises
 * one side while it lowers the other, gliding from the position of the block before.
 */
#include "quasar/audio/effects/Amplifier.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"

namespace QuasarAudioLib2 {

// The last frame stays one step short of fTo, with which the next block starts: 0 to 1 over 64
// frames ends at 63/64.
static void Glide(float* pBuffer, int iFrames, float fFrom, float fTo)
{
    const float fStep = (fTo - fFrom) / float(iFrames);
    for (int i = 0; i < iFrames; ++i)
        pBuffer[i] *= fFrom + fStep * float(i);
}

void Amplifier::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Gain.reset();
}

void Amplifier::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    const float v = Param(0, params);
    // The cube puts a gain of 1 at 0.5 and of 8, or 18 dB, at 1.
    process(m_pPreset->getBoolParamValue(kLegEfAmp) ? v : 8.0f * v * v * v, iFrames, pLeft, pRight);
}

void Amplifier::process(float fGain, int iFrames, float* pLeft, float* pRight)
{
    m_Gain.Apply(fGain, iFrames, pLeft, pRight);
}

void Panner::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_fPan = -1.0f;
}

void Panner::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    process(Param(0, params), iFrames, pLeft, pRight);
}

void Panner::process(float fPan, int iFrames, float* pLeft, float* pRight)
{
    const auto gain = [](float x) { // gain of the side that x leads to: 1 in the middle, 3 dB at its end
        constexpr float kSide = 0.70794578f, c = 2.0f - 4.0f * kSide;
        return (c * x * x + (1.0f - c) * x) / kSide;
    };
    // After a reset there is no position to come from, so the block starts at its target.
    const float fFrom = m_fPan < 0.0f ? fPan : m_fPan;
    Glide(pLeft, iFrames, gain(1.0f - fFrom), gain(1.0f - fPan));
    Glide(pRight, iFrames, gain(fFrom), gain(fPan));
    m_fPan = fPan;
}

} // namespace QuasarAudioLib2
