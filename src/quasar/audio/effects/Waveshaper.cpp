/*
 * Shapes a stereo signal with a table made from an envelope. SetCurve() builds the table and
 * publishes it under a mutex; process() looks for a new one at the start of a block without taking
 * that mutex. The sound runs through the pre filter, the pre gain, the curve, the DC blocker, the
 * post filter and the post gain, and is then mixed with the dry input. While a new curve fades in,
 * the old and the new one shape the same input and their outputs are crossfaded.
 */
#include "quasar/audio/effects/Waveshaper.h"
#include "dsp/blocks/delay/DelayLine.h"
#include "platform/Lanes.h"
#include "quasar/ControlScales.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/signals/Envelope.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static float Cube(float f) { return f * f * f; }

void Waveshaper::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Curves.EndFade();
    // The next block then takes a waiting curve without a crossfade.
    m_bFresh = true;
    m_aLast[0] = m_aLast[1] = 0.0f;
    m_DCBlocker = {};
    m_fWet = 0.0f;
    m_fWetStep = 1.0f / (0.02f * fSampleRate);
    rest();
}

void Waveshaper::rest()
{
    m_PreGain.reset();
    m_PostGain.reset();
    m_PreFilter.reset();
    m_PostFilter.reset();
}

// The envelope is dereferenced at once, so it can't be null. Without a preset the curve counts as
// bipolar.
void Waveshaper::setEnvelope(const Envelope* pEnvelope, bool bAtOnce)
{
    SetCurve(*pEnvelope, !m_pPreset || SettingValue(kFxWsBipolr) > 0.5f, bAtOnce);
}

void Waveshaper::SetCurve(const Envelope& envelope, bool bBipolar, bool bAtOnce)
{
    constexpr int kHalf = TCurve::kEntries / 2;
    auto pCurve = std::make_unique<TCurve>();
    pCurve->m_bAtOnce = bAtOnce;
    int iHint = 0;
    const auto value = [&](int i, int iLast) {
        return KeptSample(envelope.getCurveValueAt(float(i) / float(iLast), iHint));
    };
    float* const p = pCurve->m_a;
    // The envelope's range from 0 to 1 is spread over inputs from -1 to 1, hence the factor of 2
    // on the outputs. No 1 is subtracted, because taking off the value at silence removes any
    // constant anyway.
    if (bBipolar)
        for (int i = 0; i <= TCurve::kEntries; ++i)
            p[i] = 2.0f * value(i, TCurve::kEntries);
    else
        for (int i = 0; i <= kHalf; ++i) {
            // At i = 0 both lines write the middle entry, and the second one wins.
            const float f = value(i, kHalf);
            p[kHalf - i] = -f;
            p[kHalf + i] = f;
        }
    // Silence lies between the two middle entries. It stays silent: the DC blocker needs a while for an offset
    const float fSilence = 0.5f * (p[kHalf - 1] + p[kHalf]);
    for (int i = 0; i <= TCurve::kEntries; ++i)
        p[i] -= fSilence;
    // The highest place is 1023, and the four entries loaded from there end at index 1026, the
    // last of the array.
    std::fill(p + TCurve::kEntries + 1, std::end(pCurve->m_a), p[TCurve::kEntries]);
    // Calls from several threads publish one after the other. The table is finished by now, so the
    // lock is held only for the hand-over.
    const std::lock_guard<std::mutex> lock(m_PublishMutex);
    m_Curves.Publish(std::move(pCurve));
}

void Waveshaper::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    // Control 0 gives 0.25 cubed, which is 1/64, and control 1 gives 8 cubed, which is 512.
    const auto gain = [&](int iParam) { // -36 to 54 dB; 0 dB at a third
        const float v = Param(iParam, params) - 1.0f / 3.0f;
        return Cube(1.0f + (v < 0.0f ? 2.25f : 10.5f) * v);
    };
    const auto kind = [&](int iSetting) {
        return int(SettingValue(iSetting) * float(RolloffFilter::kKinds - 1) + 0.5f);
    };
    TSettings s;
    s.m_Mix = ParamOverBlock(kFxWSMix, params);
    s.m_fPreGain = gain(kFxWSPrGain);
    s.m_fPostGain = gain(kFxWSPoGain);
    s.m_iPreKind = kind(kFxWSPrRoll);
    s.m_iPostKind = kind(kFxWSPoRoll);
    s.m_fPreFrequency = HzOfControl(Param(kFxWSPrFreq, params));
    s.m_fPostFrequency = HzOfControl(Param(kFxWSPoFreq, params));
    process(s, pLeft, pRight);
}

// Each output is the mean of the curve at four points between two samples. pIn begins with the last sample before the
// block
void Waveshaper::Shape(const TCurve& curve, const float* pIn, float* pOut)
{
    // Inputs from -1 to 1 map to places 0 to 1023. An input of 0 lands on 511.5, the point that
    // SetCurve() has moved to zero.
    constexpr float kLast = float(TCurve::kEntries - 1), kScale = 0.5f * kLast;
    for (int i = 0; i < kQuasarBlock; i += 8) {
        // From 0 to 1 the curve is read at 0.25, 0.5, 0.75 and 1; a straight curve thus gives a
        // mean of 0.625.
        const TFloat8 vFrom = Load8(pIn + i), vStep = 0.25f * (Load8(pIn + i + 1) - vFrom);
        TFloat8 vSum = {};
        for (int k = 1; k <= 4; ++k) {
            TFloat8 vPlace = kScale + kScale * (vFrom + float(k) * vStep);
            // The limits come before the conversion, since the whole part is used as an index
            // without a further check.
            vPlace = vPlace > 0.0f ? vPlace : Splat8(0.0f);
            vPlace = vPlace < kLast ? vPlace : Splat8(kLast);
            const TInt8 viPlace = __builtin_convertvector(vPlace, TInt8);
            TFloat8 av[4]; // transposed: eight entries in av[0], the ones behind them in av[1]
            for (int l = 0; l < 4; ++l)
                av[l] = Join8(Load4(curve.m_a + viPlace[l]), Load4(curve.m_a + viPlace[l + 4]));
            Transpose4(av);
            vSum += av[0] + (vPlace - __builtin_convertvector(viPlace, TFloat8)) * (av[1] - av[0]);
        }
        Store8(pOut + i, 0.25f * vSum);
    }
}

void Waveshaper::process(const TSettings& s, float* pLeft, float* pRight)
{
    // A curve that arrives during a fade waits until that fade has ended.
    if (!m_Curves.Fading() && m_Curves.HasNew()) {
        m_Curves.TakeNewAndFade();
        if (m_bFresh)
            m_Curves.EndFade();
        // At 48000 Hz, 0.1 s make 75 blocks of 64 frames. At least one block is needed, as the
        // step is divided by the count.
        const int iBlocks = m_Curves.Playing()->m_bAtOnce ? 1 : int(0.1f * m_fSampleRate / float(kQuasarBlock));
        m_fFade = 0.0f;
        m_fFadeStep = 1.0f / float(std::max(iBlocks, 1) * kQuasarBlock);
    }
    const TCurve* const pCurve = m_Curves.Playing();
    // A curve present in the first block after a reset is heard in full at once. If there is none,
    // m_fWet stays 0 and a later first curve fades in over 20 ms.
    if (m_bFresh && pCurve)
        m_fWet = 1.0f;
    m_bFresh = false;
    if (!pCurve)
        return;

    alignas(32) float aaIn[2][kQuasarBlock + 1], aaWet[2][kQuasarBlock];
    const float* const apBuffers[2] = { pLeft, pRight };
    for (int c = 0; c < 2; ++c) {
        // The kept sample has already been through the pre filter and the pre gain, so both work
        // from index 1 on and don't touch it again.
        aaIn[c][0] = m_aLast[c];
        for (int i = 0; i < kQuasarBlock; ++i)
            aaIn[c][i + 1] = KeptSample(apBuffers[c][i]);
    }
    m_PreFilter.process(s.m_iPreKind, s.m_fPreFrequency, m_fSampleRate, aaIn[0] + 1, aaIn[1] + 1);
    m_PreGain.Apply(s.m_fPreGain, kQuasarBlock, aaIn[0] + 1, aaIn[1] + 1);
    const TCurve* const pOld = m_Curves.Fading();
    for (int c = 0; c < 2; ++c) {
        m_aLast[c] = aaIn[c][kQuasarBlock];
        Shape(*pCurve, aaIn[c], aaWet[c]);
        if (pOld) {
            float aOld[kQuasarBlock];
            Shape(*pOld, aaIn[c], aOld);
            for (int i = 0; i < kQuasarBlock; ++i)
                aaWet[c][i] = aOld[i] + (m_fFade + m_fFadeStep * float(i + 1)) * (aaWet[c][i] - aOld[i]);
        }
    }
    m_fFade += m_fFadeStep * float(kQuasarBlock);
    // Many small steps may add up to slightly less than 1, and an exact test could then keep the
    // old curve for another block.
    if (pOld && m_fFade > 0.9999f)
        m_Curves.EndFade();
    m_DCBlocker.Process(aaWet[0], aaWet[1], m_fSampleRate);
    m_PostFilter.process(s.m_iPostKind, s.m_fPostFrequency, m_fSampleRate, aaWet[0], aaWet[1]);
    m_PostGain.Apply(s.m_fPostGain, kQuasarBlock, aaWet[0], aaWet[1]);

    const float fMixStep = (s.m_Mix.m_fEnd - s.m_Mix.m_fStart) / float(kQuasarBlock);
    for (int i = 0; i < kQuasarBlock; ++i) {
        // The cube makes the fade-in start gently: halfway through, only an eighth of the mix is
        // heard. Counting from i + 1 lets the last sample reach the end value of the mix.
        const float fWet =
            (s.m_Mix.m_fStart + fMixStep * float(i + 1)) * Cube(std::min(m_fWet + m_fWetStep * float(i + 1), 1.0f));
        pLeft[i] += fWet * (aaWet[0][i] - pLeft[i]);
        pRight[i] += fWet * (aaWet[1][i] - pRight[i]);
    }
    m_fWet = std::min(m_fWet + m_fWetStep * float(kQuasarBlock), 1.0f);
}

} // namespace QuasarAudioLib2
