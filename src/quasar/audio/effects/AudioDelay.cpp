/*
 * Echoes a stereo block through two delay lines with feedback. The echoes are read first; they are
 * mixed into the output and, together with the new input, go through two filters and a limiter
 * back into the lines. As the filters sit inside this loop, an echo is filtered again on each
 * round. A block has kQuasarBlock frames, whatever the caller passes. A negative m_fMono, left by
 * reset and rest, makes the next block take its delay times and mono setting at once.
 */
#include "quasar/audio/effects/AudioDelay.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/effects/Silence.h"
#include "quasar/audio/signals/RateSync.h"
#include <cmath>

namespace QuasarAudioLib2 {

static long LongestFrames(float fSampleRate) { return long(AudioDelay::kLongest * fSampleRate); }
static long FadeFrames(float fSampleRate) { return long(0.5f * fSampleRate) + 1; }

AudioDelay::AudioDelay(float fSampleRate)
    : m_aLines{ { LongestFrames(fSampleRate), FadeFrames(fSampleRate) },
                { LongestFrames(fSampleRate), FadeFrames(fSampleRate) } },
      m_aFilters{ SwitchedFilter(fSampleRate), SwitchedFilter(fSampleRate) }
{
    m_fSampleRate = fSampleRate;
}

void AudioDelay::reset(float fSampleRate)
{
    for (CFadingDelay& line : m_aLines)
        if (fSampleRate != m_fSampleRate)
            line.Prepare(LongestFrames(fSampleRate), FadeFrames(fSampleRate));
    m_fSampleRate = fSampleRate;
    m_lSilentFrames = 0;
    rest();
}

void AudioDelay::rest()
{
    for (CFadingDelay& line : m_aLines)
        line.Reset();
    for (SwitchedFilter& filter : m_aFilters)
        filter.reset(m_fSampleRate);
    m_fMono = -1.0f;
}

float AudioDelay::convertParamToDelaySec(float fValue, bool bSync, float fTempo)
{
    const float fBeats = getRateSyncTableEntryForValue(kRateSyncDelay, fValue, !bSync, false);
    // One beat at a tempo of 120 lasts 0.5 s. An entry that is not positive counts as one beat.
    return 60.0f / fTempo * (fBeats > 0.0f ? fBeats : 1.0f);
}

void AudioDelay::process(float* pLeft, float* pRight, int, const SProcessParams& params, float fTempo, double)
{
    const auto seconds = [&](int iRate, int iOffset) {
        return convertParamToDelaySec(Param(iRate, params), IsSettingOn(kFxDelSync), fTempo) +
               0.25f * Param(iOffset, params);
    };
    const auto filter = [&](int iCutoff, int iResonance, int iOn, int iType, int iVersion, int iFat) {
        // Type and version are stored as fractions of 38 and 999; the added 0.5 rounds to the
        // nearest number, so a stored 0.5 gives type 19.
        return TFilter{ IsSettingOn(iOn),
                        { int(SettingValue(iType) * 38.0f + 0.5f), true, int(SettingValue(iVersion) * 999.0f + 0.5f),
                          !m_pPreset->isMobixFilterOversamplingOff(),
                          Setting(iFat) ? kSaturationFat : kSaturationDefault },
                        Param(iCutoff, params),
                        Param(iResonance, params) };
    };
    TSettings s;
    s.m_aSeconds[0] = seconds(kFxDelLRate, kFxDelLOff);
    s.m_aSeconds[1] = seconds(kFxDelRRate, kFxDelROff);
    s.m_Mix = ParamOverBlock(kFxDelMix, params);
    s.m_aFeedback[0] = ParamOverBlock(kFxDelFback, params);
    s.m_aFeedback[1] = ParamOverBlock(kFxDelFbaR, params);
    s.m_Cross = ParamOverBlock(kFxDelCross, params);
    s.m_Pan = ParamOverBlock(kFxDelIPan, params);
    s.m_bMono = IsSettingOn(kFxDelMono);
    s.m_aFilters[0] = filter(kFxDelF1Cut, kFxDelF1Res, kFxDelF1On, kFxDelF1Typ, kFxDelF1Ver, kFxDelF1Fat);
    s.m_aFilters[1] = filter(kFxDelF2Cut, kFxDelF2Res, kFxDelF2On, kFxDelF2Typ, kFxDelF2Ver, kFxDelF2Fat);
    process(s, pLeft, pRight);
}

// Feedback through resonant filters may have a gain above 1: keeps samples below 1000
static void Limit(float* pBuffer)
{
    bool bLoud = false;
    // Written as a negation so that a NaN, for which the comparison is false, counts as loud too.
    for (int i = 0; i < kQuasarBlock; ++i)
        bLoud |= !(std::abs(pBuffer[i]) <= 500.0f);
    if (!bLoud)
        return;
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float f = KeptSample(pBuffer[i]), fKept = std::clamp(f, -500.0f, 500.0f);
        // Up to 500 nothing changes; only the excess is bent, so an f of 1000 becomes 500 + 500 *
        // tanh(1), about 881.
        pBuffer[i] = fKept + 500.0f * std::tanh((f - fKept) / 500.0f);
    }
}

void AudioDelay::process(const TSettings& s, float* pLeft, float* pRight)
{
    const bool bSilent = IsSilent(pLeft, pRight, kQuasarBlock);
    if (bSilent && m_lSilentFrames > LongestFrames(m_fSampleRate))
        return rest(); // no echo can come any more

    alignas(32) float aaEchoes[2][kQuasarBlock], aaFeed[2][kQuasarBlock];
    for (int c = 0; c < 2; ++c) { // a block is read before it is written
        // At least one block, because the echoes are read before this block's feed is in the line;
        // at 48 kHz that is 1.3 ms.
        const long lDelay = std::max(long(std::min(s.m_aSeconds[c], kLongest) * m_fSampleRate), long(kQuasarBlock));
        if (m_aKnobs[c].HasArrived(lDelay != m_aLines[c].Delay(), kQuasarBlock, m_fSampleRate) || m_fMono < 0.0f)
            m_aLines[c].SetDelay(lDelay);
        m_aLines[c].ReadAhead(aaEchoes[c], kQuasarBlock);
    }

    const float fMono = s.m_bMono ? 0.5f : 0.0f;
    const ParamRamp mono = { m_fMono < 0.0f ? fMono : m_fMono, fMono };
    m_fMono = fMono;
    const auto at = [](const ParamRamp& ramp, int i) {
        // Counts from i + 1, so the last frame of the block reaches m_fEnd exactly.
        return ramp.m_fStart + (ramp.m_fEnd - ramp.m_fStart) / float(kQuasarBlock) * float(i + 1);
    };
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fLeft = pLeft[i], fRight = pRight[i], fEchoLeft = aaEchoes[0][i], fEchoRight = aaEchoes[1][i];
        // With mono at 0.5 both sides get the mean: 1 and 0 become 0.5 and 0.5. A cross of 1 swaps
        // the echoes, so that they alternate between the sides.
        const float fOther = at(mono, i) * (fRight - fLeft), fCross = at(s.m_Cross, i) * (fEchoRight - fEchoLeft);
        // A pan of 0.5 weighs both inputs with 1; a pan of 0 weighs the left with 2 and the right
        // with 0.
        const float fPan = 2.0f * at(s.m_Pan, i), fMix = at(s.m_Mix, i);
        aaFeed[0][i] = at(s.m_aFeedback[0], i) * (fEchoLeft + fCross) + (2.0f - fPan) * (fLeft + fOther);
        aaFeed[1][i] = at(s.m_aFeedback[1], i) * (fEchoRight - fCross) + fPan * (fRight - fOther);
        pLeft[i] = fLeft + fMix * (fEchoLeft - fLeft);
        pRight[i] = fRight + fMix * (fEchoRight - fRight);
    }

    for (int k = 0; k < 2; ++k) {
        const TFilter& filter = s.m_aFilters[k];
        m_aFilters[k].process(filter.m_bOn, filter.m_Settings, filter.m_fCutoff, filter.m_fResonance, aaFeed[0],
                              aaFeed[1]);
    }
    for (int c = 0; c < 2; ++c) {
        Limit(aaFeed[c]);
        m_aLines[c].Write(aaFeed[c], kQuasarBlock);
    }
    // Counts what goes into the lines, not what comes out: once that was silent for the longest
    // delay, they hold no more echoes.
    m_lSilentFrames = bSilent && IsSilent(aaFeed[0], aaFeed[1], kQuasarBlock) ? m_lSilentFrames + kQuasarBlock : 0;
}

} // namespace QuasarAudioLib2
