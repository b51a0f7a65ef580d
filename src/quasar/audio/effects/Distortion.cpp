/*
 * Distorts a block in place: pre-gain, exciter, bit reducer, two shapers, post-gain. One overload
 * of process turns control values into TSettings, the other runs the stages and skips those that
 * are off. Amounts run from their value at the start of the block to that at its end, and the two
 * gains glide by means of BlockGain's memory.
 */
#include "quasar/audio/effects/Distortion.h"
#include "quasar/PresetInterface.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void Exciter::setSampleRate(float fSampleRate)
{
    KAFilterBiquad design;
    design.makeHighPassFilter(fSampleRate, 7000.0f, 1.0f, false);
    for (KAFilterBiquad& highPass : m_aHighPass) {
        highPass.setSampleRate(fSampleRate);
        highPass.copyFilterCoeffs(design);
    }
    m_Follower.reset(fSampleRate);
}

void Exciter::process(float* pLeft, float* pRight, int iFrames, float fFrom, float fTo)
{
    float aaHigh[2][kQuasarBlock];
    std::copy_n(pLeft, iFrames, aaHigh[0]);
    std::copy_n(pRight, iFrames, aaHigh[1]);
    // Filters copies, since the full signal is still needed for the sum below.
    m_aHighPass[0].process2(aaHigh[0], aaHigh[1], iFrames, &m_aHighPass[1]);
    const float fStep = (fTo - fFrom) / float(iFrames);
    for (int i = 0; i < iFrames; ++i) {
        const float fBoth = aaHigh[0][i] + aaHigh[1][i];
        // One follower serves both sides, so they get the same treble gain. It stops rising at 3,
        // when the follower returns 0.3.
        const float k = std::min(10.0f * m_Follower.Follow(150.0f * fBoth), 3.0f);
        const auto excite = [=](float x, float fHigh) {
            // The amount blends between the input and the clipped sum. With x = 0.5, treble 0.1, k
            // = 3 and amount 0.5, the sum is 0.8 and the result 0.65.
            return x + (fFrom + fStep * float(i + 1)) * (std::clamp(x + k * fHigh, -0.999f, 0.999f) - x);
        };
        pLeft[i] = excite(pLeft[i], aaHigh[0][i]);
        pRight[i] = excite(pRight[i], aaHigh[1][i]);
    }
}

void Distortion::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Exciter.setSampleRate(fSampleRate);
    m_PreGain.reset();
    m_PostGain.reset();
}

void Distortion::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    enum { kCrush, kMech, kTube, kExciter, kPostGain, kPreGain };
    const auto cube = [](float x) { return x * x * x; };
    const ParamRamp mech = ParamOverBlock(kMech, params), tube = ParamOverBlock(kTube, params),
                    exciter = ParamOverBlock(kExciter, params);
    TSettings s;
    // 0 gives 16 bits, which skips the reducer; 0.5 gives 9 and 1 gives 1.
    s.m_iBits = 16 - int(15.0f * Param(kCrush, params));
    s.m_bLegacy = m_pPreset->getLegBtRed();
    s.m_fMechFrom = mech.m_fStart;
    s.m_fMechTo = mech.m_fEnd;
    s.m_fTubeFrom = tube.m_fStart;
    s.m_fTubeTo = tube.m_fEnd;
    s.m_fExciterFrom = exciter.m_fStart;
    s.m_fExciterTo = exciter.m_fEnd;
    // The pre-gain is 1 at about 0.63 and 4 at full value; the post-gain can only attenuate.
    s.m_fPreGain = 4.0f * cube(Param(kPreGain, params));
    s.m_fPostGain = cube(Param(kPostGain, params));
    process(s, iFrames, pLeft, pRight);
}

void Distortion::process(const TSettings& s, int iFrames, float* pLeft, float* pRight)
{
    m_PreGain.Apply(s.m_fPreGain, iFrames, pLeft, pRight);
    // Testing both ends keeps a stage running through the block in which its amount rises from 0
    // or falls to 0.
    if (s.m_fExciterFrom > 0.0f || s.m_fExciterTo > 0.0f)
        m_Exciter.process(pLeft, pRight, iFrames, s.m_fExciterFrom, s.m_fExciterTo);
    for (float* pBuffer : { pLeft, pRight }) {
        if (s.m_iBits < 16)
            processBitRed(pBuffer, iFrames, s.m_iBits, s.m_bLegacy);
        if (s.m_fMechFrom > 0.0f || s.m_fMechTo > 0.0f)
            processMech(pBuffer, iFrames, s.m_fMechFrom, s.m_fMechTo);
        if (s.m_fTubeFrom > 0.0f || s.m_fTubeTo > 0.0f)
            processTube(pBuffer, iFrames, s.m_fTubeFrom, s.m_fTubeTo);
    }
    m_PostGain.Apply(s.m_fPostGain, iFrames, pLeft, pRight);
}

void Distortion::processBitRed(float* pBuffer, int iFrames, int iBits, bool bLegacy)
{
    if (iBits < 1)
        return;
    constexpr float kLeast = 1.0f / 32768.0f; // a sample above this level never becomes quieter than that
    // With 2 bits a step is 0.25: 0.3 becomes floor(1.7) / 4 = 0.25 and -0.3 becomes floor(-0.7) /
    // 4 = -0.25. Legacy truncation turns -0.7 into 0, which the next step replaces with kLeast.
    const float fSteps = std::exp2(float(iBits)), fInv = 1.0f / fSteps;
    const auto reduce = [=](auto round) {
        for (int i = 0; i < iFrames; ++i) {
            const float x = pBuffer[i], y = round(x * fSteps + 0.5f) * fInv;
            pBuffer[i] = std::abs(x) > kLeast && std::abs(y) < kLeast ? (y < 0.0f ? -kLeast : kLeast) : y;
        }
    };
    if (bLegacy)
        reduce([](float x) { return std::trunc(x); });
    else
        reduce([](float x) { return std::floor(x); });
}

void Distortion::processMech(float* pBuffer, int iFrames, float fFrom, float fTo)
{
    // Up to 0.75 the line has slope k, and beyond it the slope is scaled by c, chosen so that a
    // full-scale input comes out at 1. For amount 0.1, k is 2 and c 0.2: input 1 gives 0.75 + 1.25
    // * 0.2 = 1. Amount 0 makes both 1, which changes nothing.
    float k = 1.0f + 10.0f * fFrom, c = 0.25f / (k - 0.75f);
    const float fEnd = 1.0f + 10.0f * fTo, fInv = 1.0f / float(iFrames);
    const float fStep = (fEnd - k) * fInv, fSlopeStep = (0.25f / (fEnd - 0.75f) - c) * fInv;
    for (int i = 0; i < iFrames; ++i, k += fStep, c += fSlopeStep) {
        const float v = k * pBuffer[i], fStraight = std::clamp(v, -0.75f, 0.75f);
        pBuffer[i] = fStraight + (v - fStraight) * c;
    }
}

void Distortion::processTube(float* pBuffer, int iFrames, float fFrom, float fTo)
{
    float k = 1.0f + 4.0f * fFrom;
    const float fStep = 4.0f * (fTo - fFrom) / float(iFrames);
    for (int i = 0; i < iFrames; ++i, k += fStep) {
        // u runs from 0 at level 0.6 to 1 at full scale, where the parabola flattens out at 1.
        // With k = 2, input 0.65 gives v = 1.3, u = 0.5 and output 0.9. As k is at least 1, the
        // divisor stays above 0.
        const float v = k * pBuffer[i], u = (std::abs(v) - 0.6f) / (k - 0.6f);
        // Above full scale the curve turns back, to -1 at most
        const float y = std::max(0.6f + 0.4f * u * (2.0f - u), -1.0f);
        pBuffer[i] = u > 0.0f ? (v < 0.0f ? -y : y) : v;
    }
}

} // namespace QuasarAudioLib2
