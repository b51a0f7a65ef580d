/*
 * Sends both channels through a chain of all-passes and mixes the result with the input, which
 * makes notches that move with a sine. The first process() reads the knobs and, if synced, derives
 * rate and phase from the song; the second glides from the last block's values in m_Last to the
 * new ones, frame by frame. Each stage's last input and output and the sweep's phase carry over.
 * After reset() the first block has no old values, so it starts at its targets.
 */
#include "quasar/audio/effects/Phaser.h"
#include "dsp/oscillators/SineTables.h"
#include "quasar/ControlScales.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void Phaser::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_fPhase = 0.0f;
    m_bFresh = true;
    std::fill_n(m_aIn, kMaxStages, TDouble2{});
    std::fill_n(m_aOut, kMaxStages, TDouble2{});
}

void Phaser::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                     double dSongPosition)
{
    enum { kRate, kDepth, kFrequency, kFeedback, kSpread, kMix, kPoles };
    TSettings s;
    // From 1 to 32 stages: 0.5 gives int(16.0) + 1 = 17.
    s.m_iStages = int(Param(kPoles, params) * 31.0f + 0.5f) + 1;
    if (const int iMost = m_pPreset->getMobixPhaserMaxPoles(); iMost > 0)
        s.m_iStages = std::min(s.m_iStages, iMost);
    const ParamRamp mix = ParamOverBlock(kMix, params);
    s.m_fMixFrom = mix.m_fStart;
    s.m_fMixTo = mix.m_fEnd;
    const float fRate = Param(kRate, params);
    s.m_fRate = 20.0f * fRate;
    if (Setting(0) == 1) { // one sweep lasts a note, in step with the song position
        int iCount = 0;
        const float* const pBeats = getRateSyncTable(kRateSyncDelay, iCount);
        const double dBeats = double(pBeats[std::clamp(int(fRate * 22.0f), 0, iCount - 1)]);
        // At 120 beats a minute and a note of half a beat this is 4 Hz.
        s.m_fRate = float(double(fTempo) / 60.0 / dBeats);
        const double dCycles = dSongPosition / dBeats;
        s.m_dPhase = dCycles - std::floor(dCycles);
    }
    s.m_fOctaves = 4.0f * Param(kDepth, params);
    s.m_fCentre = HzOfControl(Param(kFrequency, params));
    s.m_fFeedback = Param(kFeedback, params);
    s.m_fSpread = Param(kSpread, params);
    process(s, iFrames, pLeft, pRight);
}

void Phaser::process(const TSettings& s, int iFrames, float* pLeft, float* pRight)
{
    const SineLutTemplate<2048u> sine;
    const float fInv = 1.0f / float(iFrames), fMixStep = (s.m_fMixTo - s.m_fMixFrom) * fInv;
    // The limit keeps a step well below 2048, so that one addition or subtraction in the loop is
    // enough to wrap the phase.
    float fPhaseStep = std::min(2048.0f * s.m_fRate / m_fSampleRate, 1000.0f);
    if (s.m_dPhase >= 0.0) {
        // A phase just below 1 can round up to 2048 as a float, which lies outside the table's
        // range.
        const float fWanted = std::min(float(2048.0 * s.m_dPhase), 2047.99f);
        if (m_bFresh)
            m_fPhase = fWanted;
        // After a jump of the song, the sweep takes the shorter way to its new phase, a fifth of it in each block
        const float fOff = fWanted - m_fPhase, fWay = fOff - 2048.0f * std::round(fOff / 2048.0f);
        // From 2000 to a wanted 100, fOff is -1900 and fWay is 148, forwards through the wrap;
        // this block covers about 30 of it. A rest of 1 or less is taken whole.
        fPhaseStep += (std::abs(fWay) > 1.0f ? 0.2f * fWay : fWay) * fInv;
    }
    TGlide to;
    // A centre of 1000 Hz and 2 octaves give a low end of 500 Hz and a width of 1500 Hz, so the
    // sweep reaches 2000 Hz.
    to.m_fLow = s.m_fCentre * std::exp2(-0.5f * s.m_fOctaves);
    to.m_fWidth = to.m_fLow * (std::exp2(s.m_fOctaves) - 1.0f);
    to.m_fFeedback = std::min(s.m_fFeedback, 0.999f); // at 1 a DC offset would grow for ever
    to.m_iStages = std::clamp(s.m_iStages, 1, kMaxStages);
    const TGlide from = m_bFresh ? to : m_Last;
    m_Last = to;
    m_bFresh = false;

    // pi / fs times each stage's share of the frequency
    alignas(32) float aFactors[kMaxStages];
    float fUp = 1.0f;
    for (int j = 0; j < kMaxStages; ++j, fUp *= 1.05f)
        aFactors[j] = 3.1415927f / m_fSampleRate * (1.0f - s.m_fSpread + s.m_fSpread * fUp);

    // A new number of stages fades in. Added stages begin with the output of the last old one
    const int iStages = std::max(from.m_iStages, to.m_iStages);
    for (int j = from.m_iStages; j < to.m_iStages; ++j)
        m_aIn[j] = m_aOut[j] = m_aOut[from.m_iStages - 1];
    float fPhase = m_fPhase, fMix = s.m_fMixFrom;
    for (int i = 0; i < iFrames; ++i) {
        const float fDone = fInv * float(i + 1);
        const auto glide = [fDone](float fFrom, float fTo) { return fFrom + fDone * (fTo - fFrom); };
        // Starts and ends with a slope of 0, so the fade between two numbers of stages has no
        // corners.
        const double dNew = double(fDone * fDone * (3.0f - 2.0f * fDone));
        const auto last = [&] { return m_aOut[from.m_iStages - 1] * (1.0 - dNew) + m_aOut[to.m_iStages - 1] * dNew; };

        fPhase += fPhaseStep;
        fPhase += fPhase < 0.0f ? 2048.0f : 0.0f;
        fPhase -= fPhase >= 2048.0f ? 2048.0f : 0.0f;
        const float f =
            glide(from.m_fLow, to.m_fLow) + glide(from.m_fWidth, to.m_fWidth) * 0.5f * (sine.getValue(fPhase) + 1.0f);
        alignas(32) float aCoeffs[kMaxStages];
        // Works in groups of 8, so 9 stages fill 16 coefficients. This stays within the array
        // because kMaxStages is a multiple of 8.
        for (int j = 0; j < iStages; j += 8) {
            const TFloat8 g = f * Load8(aFactors + j);
            // For any positive g the result lies between -1 and 1, so each stage is stable however
            // high its frequency gets.
            Store8(aCoeffs + j, (1.0f - g) / (1.0f + g));
        }
        const TDouble2 vIn = { double(pLeft[i]), double(pRight[i]) };
        // The stages haven't run yet, so last() still answers the previous frame's output here:
        // the feedback is one frame late. After the loop it answers the new one.
        TDouble2 v = vIn + double(glide(from.m_fFeedback, to.m_fFeedback)) * last();
        for (int j = 0; j < iStages; ++j) {
            const double a = double(aCoeffs[j]);
            // A first-order all-pass: it keeps the level of each frequency and only turns its
            // phase. The notches come from the mix with the input.
            const TDouble2 y = a * v + (a * m_aOut[j] - m_aIn[j]);
            m_aIn[j] = v;
            m_aOut[j] = y;
            v = y;
        }
        v = last();
        fMix += fMixStep;
        pLeft[i] += fMix * (float(v[0]) - pLeft[i]);
        pRight[i] += fMix * (float(v[1]) - pRight[i]);
    }
    m_fPhase += fPhaseStep * float(iFrames); // rounded once a block
    m_fPhase -= 2048.0f * std::floor(m_fPhase / 2048.0f);
    // Removes NaN and runaway feedback
    if (!(std::abs(m_aOut[iStages - 1][0]) + std::abs(m_aOut[iStages - 1][1]) <= 1e6)) {
        // The test is negated because a comparison with NaN is false. The block is muted as well,
        // since it already holds the bad samples.
        reset(m_fSampleRate);
        std::fill_n(pLeft, iFrames, 0.0f);
        std::fill_n(pRight, iFrames, 0.0f);
    }
}

} // namespace QuasarAudioLib2
