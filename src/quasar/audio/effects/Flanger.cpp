/*
 * Mixes the input with a delayed copy of itself whose delay a sine sweeps, and feeds that copy
 * back into two ring buffers, one for each channel. The first process() turns knobs into settings,
 * the second decides which taps are in use and whether a crossfade or a rest is due, and Run()
 * does the work for each frame. The write position, the sweep's phase and the fade counter carry
 * over between blocks. reset() has to come first, as it sizes the rings and sets the mask.
 */
#include "quasar/audio/effects/Flanger.h"
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/oscillators/SineTables.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/effects/Silence.h"
#include <algorithm>
#include <bit>
#include <utility>

namespace QuasarAudioLib2 {

void Flanger::reset(float fSampleRate)
{
    // The longest delay is 30 ms plus 5 ms of depth, and 2 frames more leave room for
    // interpolation. A power of two lets a mask wrap the positions: at 44.1 kHz, 1543 + 2 = 1545
    // becomes 2048.
    const size_t uLength = std::bit_ceil(size_t(0.035f * fSampleRate) + 2);
    for (CAlignedBuffer<float>* pLine : { &m_Left, &m_Right })
        if (pLine->size() != uLength)
            pLine->Allocate(uLength);
        else
            pLine->Clear();
    m_fSampleRate = fSampleRate;
    m_uMask = unsigned(uLength) - 1;
    // Negative, so that the next block takes its taps at once instead of fading from old ones.
    m_Taps.m_fDelay = -1.0f;
    m_fPhase = 0.0f;
    m_iFadeFrames = int(0.1f * fSampleRate + 0.5f);
    m_iFadeLeft = m_iSilentFrames = 0;
}

void Flanger::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    TSettings s;
    s.m_fDelay = 4.5351473e-5f + 0.029954648f * Param(kFxModDelay, params); // from 2 frames at 44.1 kHz to 30 ms
    s.m_fDepth = 0.005f * Param(kFxModDepth, params);
    s.m_fRate = 10.0f * Param(kFxModRate, params);
    s.m_Feedback = ParamOverBlock(kFxModFback, params);
    // Keeps the loop gain below 1, so that echoes die away even with the knob at its end.
    s.m_Feedback = { 0.999f * s.m_Feedback.m_fStart, 0.999f * s.m_Feedback.m_fEnd };
    s.m_Mix = ParamOverBlock(kFxModMix, params);
    s.m_Stereo = ParamOverBlock(kFxModSte, params);
    process(s, iFrames, pLeft, pRight);
}

void Flanger::process(const TSettings& s, int iFrames, float* pLeft, float* pRight)
{
    // A frame is written only after the taps are read, and the nearer read is at uWrite - iWhole +
    // 1. With less than 2 frames it would hit uWrite itself, which still holds a sample from one
    // ring length ago.
    const TTaps taps = { std::max(s.m_fDelay * m_fSampleRate, 2.0f), s.m_fDepth * m_fSampleRate };
    const bool bArrived = m_Knobs.HasArrived(!(taps == m_Taps), iFrames, m_fSampleRate);
    if (m_Taps.m_fDelay < 0.0f) {
        m_Taps = taps;
    } else if (m_iFadeLeft <= 0 && bArrived) {
        // A change during a fade isn't lost: the taps still differ from m_Taps, so it starts its
        // own fade once this one is over.
        m_OldTaps = std::exchange(m_Taps, taps);
        m_iFadeLeft = m_iFadeFrames;
    }

    // After a whole ring of near silence no echo is left to play, so silent input can stay as it
    // is. The count stands still meanwhile, and the first audible block runs at once.
    const bool bRests = m_iSilentFrames > int(m_uMask) && IsSilent(pLeft, pRight, iFrames);
    if (bRests) // only the sweep goes on
        m_iFadeLeft = 0;
    else {
        const float fPeak =
            m_iFadeLeft > 0 ? Run<true>(s, iFrames, pLeft, pRight) : Run<false>(s, iFrames, pLeft, pRight);
        // The cap keeps the count from overflowing in a long silence; it must stay above the ring
        // length.
        m_iSilentFrames = fPeak < 1e-8f ? std::min(m_iSilentFrames + iFrames, 1 << 20) : 0;
    }
    m_fPhase += 2048.0f * s.m_fRate / m_fSampleRate * float(iFrames);
    m_fPhase -= 2048.0f * std::floor(m_fPhase / 2048.0f);
}

// Answers the peak of the signal that enters the lines
template <bool bFades> float Flanger::Run(const TSettings& s, int iFrames, float* pLeft, float* pRight)
{
    const SineLutTemplate<2048u> sine;
    const unsigned uMask = m_uMask;
    const float fPhaseStep = 2048.0f * s.m_fRate / m_fSampleRate, fFadeStep = 1.0f / float(m_iFadeFrames);
    const float fInv = 1.0f / float(iFrames);
    const float fFeedbackStep = (s.m_Feedback.m_fEnd - s.m_Feedback.m_fStart) * fInv,
                fStereoStep = (s.m_Stereo.m_fEnd - s.m_Stereo.m_fStart) * fInv,
                fMixStep = (s.m_Mix.m_fEnd - s.m_Mix.m_fStart) * fInv;
    unsigned uWrite = m_uWrite;
    float fPeak = 0.0f;

    for (int i = 0; i < iFrames; ++i, ++uWrite) {
        const float fLeft = KeptSample(pLeft[i]), fRight = KeptSample(pRight[i]);
        const float fFeedback = s.m_Feedback.m_fStart + fFeedbackStep * float(i + 1),
                    fStereo = s.m_Stereo.m_fStart + fStereoStep * float(i + 1),
                    fMix = s.m_Mix.m_fStart + fMixStep * float(i + 1);
        // From 0 to 1. The right channel takes 1 - fSweep, so one side's delay is longest when the
        // other's is shortest.
        const float fSweep = 0.5f + 0.5f * sine.getValueWrap(m_fPhase + fPhaseStep * float(i + 1));

        const auto read = [&](const TTaps& taps, float& fWetLeft, float& fWetRight) {
            const auto tap = [&](const float* pLine, float fShare) {
                const float fDelay = taps.m_fDelay + taps.m_fDepth * fShare;
                const int iWhole = int(fDelay);
                const float fNear = pLine[(uWrite - unsigned(iWhole) + 1) & uMask];
                // With a delay of 2.25 this is the sample at uWrite - 1 and a quarter of the way
                // to the one at uWrite - 2.
                return fNear + (fDelay - float(iWhole)) * (pLine[(uWrite - unsigned(iWhole)) & uMask] - fNear);
            };
            const float fTapLeft = tap(m_Left.data(), fSweep), fTapRight = tap(m_Right.data(), 1.0f - fSweep);
            const float fMiddle = 0.5f * (fTapLeft + fTapRight);
            fWetLeft = fMiddle + fStereo * (fTapLeft - fMiddle);
            fWetRight = fMiddle + fStereo * (fTapRight - fMiddle);
        };
        float fWetLeft, fWetRight;
        read(m_Taps, fWetLeft, fWetRight);
        if constexpr (bFades) {
            float fOldLeft, fOldRight;
            read(m_OldTaps, fOldLeft, fOldRight);
            // Goes from 1 to 0 over m_iFadeFrames; the limit at 0 serves a fade that ends within
            // the block.
            const float fOld = std::max(fFadeStep * float(m_iFadeLeft - i), 0.0f);
            fWetLeft += fOld * (fOldLeft - fWetLeft);
            fWetRight += fOld * (fOldRight - fWetRight);
        }
        // The crossfaded sound is fed back: the new taps alone would begin with a click
        const float fInLeft = fLeft + fFeedback * fWetLeft, fInRight = fRight + fFeedback * fWetRight;
        m_Left[uWrite & uMask] = fInLeft;
        m_Right[uWrite & uMask] = fInRight;
        fPeak = std::max({ fPeak, std::abs(fInLeft), std::abs(fInRight) });
        pLeft[i] = fLeft + fMix * (fWetLeft - fLeft);
        pRight[i] = fRight + fMix * (fWetRight - fRight);
    }
    // Never wrapped: the ring length divides the range of unsigned, so the masked position stays
    // right even when the counter overflows.
    m_uWrite = uWrite;
    m_iFadeLeft -= bFades ? iFrames : 0;
    return fPeak;
}

} // namespace QuasarAudioLib2
