/*
 * Turns a block of stereo sound into a mono sum, lets it circulate in delay lines for each side
 * and mixes the filtered, delayed result back in place. The first process translates parameters
 * into TSettings for the second, which does the work. All lines share one write position, which
 * moves on once a block, after both sides have run. reset sizes the lines and must come first, as
 * the constructor ensures. rest leaves the lines alone and makes the next block start without
 * ramps; after a long silence, process calls it instead of computing.
 */
#include "quasar/audio/effects/Reverb.h"
#include "quasar/ControlScales.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/effects/Silence.h"
#include <algorithm>
#include <bit>

namespace QuasarAudioLib2 {

// Frames at 44.1 kHz: the combs, then the all-passes of the left side; those of the right are longer
static constexpr int kLengths[] = { 1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617, 556, 441, 341, 225 };
static constexpr int kRightIsLonger = 23;
static constexpr float kLongestPredelay = 0.3f, kPredelayFade = 0.5f; // seconds

void Reverb::reset(float fSampleRate)
{
    // At construction the rate may already equal the default, so the empty lines show that the
    // predelays still have to be prepared.
    const bool bNewRate = m_Lines.empty() || fSampleRate != m_fSampleRate;
    const float fRatio = fSampleRate / 44100.0f;
    int iLongest = 0;
    for (int c = 0; c < 2; ++c)
        for (int k = 0; k < kLines; ++k) {
            // At least one block long, so that a block reads only what earlier blocks have
            // written. The shortest line has 225 frames at 44100 Hz; at 8000 Hz it would have 41
            // and is raised to 64.
            m_aaiLengths[c][k] = std::max(int(fRatio * float(kLengths[k] + c * kRightIsLonger) + 0.5f), kQuasarBlock);
            iLongest = std::max(iLongest, m_aaiLengths[c][k]);
        }
    // At 44100 Hz: 1640 + 64 = 1704 frames, so a ring of 2048 and a stride of 2112.
    const unsigned uRing = std::bit_ceil(unsigned(iLongest + kQuasarBlock));
    m_uMask = uRing - 1;
    m_uStride = uRing + kQuasarBlock; // not a power of two, for the cache
    if (m_Lines.size() != m_uStride * 2 * kLines)
        m_Lines.Allocate(m_uStride * 2 * kLines);
    else
        m_Lines.Clear();
    std::fill_n(m_aaDamped[0], kCombs / 2, TFloat4{});
    for (CFadingDelay& predelay : m_aPredelays)
        if (bNewRate)
            predelay.Prepare(long(kLongestPredelay * fSampleRate), long(kPredelayFade * fSampleRate));
    m_fSampleRate = fSampleRate;
    m_uWrite = 0;
    m_iSilentFrames = 0;
    rest();
}

void Reverb::rest()
{
    m_bFresh = true;
    for (CFadingDelay& predelay : m_aPredelays)
        predelay.Reset();
    for (TCut* pCut : { &m_LowCut, &m_HighCut }) {
        pCut->m_fFrequency = -1.0f;
        for (KAFilterBiquad& filter : pCut->m_aFilters)
            filter.setSampleRate(m_fSampleRate);
    }
}

void Reverb::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    TSettings s;
    s.m_fSize = Param(kFxRevSize, params);
    s.m_fMix = Param(kFxRevMix, params);
    s.m_fDamp = Param(kFxRevDamp, params);
    s.m_fPredelay = kLongestPredelay * Param(kFxRevDelay, params);
    s.m_fLowCut = HzOfControl(Param(kFxRevLoCut, params));
    s.m_fHighCut = HzOfControl(Param(kFxRevHiCut, params));
    process(s, pLeft, pRight);
}

void Reverb::process(const TSettings& s, float* pLeft, float* pRight)
{
    const bool bSilent = IsSilent(pLeft, pRight, kQuasarBlock);
    // At 44100 Hz this takes more than 17640 frames. They are counted from the input and the wet
    // sound before the predelay, so the wait has to outlast the longest predelay of 0.3 s. The
    // buffers stay as they are.
    if (bSilent && float(m_iSilentFrames) > (kLongestPredelay + 0.1f) * m_fSampleRate)
        return rest(); // nothing is left in the lines

    // A large room is a little quieter on the right
    const float fRight = s.m_fSize > 0.5f ? 1.0f - 0.3f * (s.m_fSize - 0.5f) : 1.0f;
    // Sizes from 0 to 1 give a feedback of 0.7 to 0.98, below 1 so that the combs die away. A mix
    // of 0.3 gives 0.7 dry and 0.45 wet.
    const TGains gains = { 0.7f + 0.28f * s.m_fSize, 1.0f - s.m_fMix, { 1.5f * s.m_fMix, 1.5f * fRight * s.m_fMix } };
    const long lPredelay = long(s.m_fPredelay * m_fSampleRate);
    const bool bNewPredelay = lPredelay != m_aPredelays[0].Delay();
    if (m_PredelayKnob.HasArrived(bNewPredelay, kQuasarBlock, m_fSampleRate) || m_bFresh)
        for (CFadingDelay& predelay : m_aPredelays)
            predelay.SetDelay(lPredelay);
    if (m_bFresh)
        m_Gains = gains;
    m_bFresh = false;
    m_fDamp = 0.4f * s.m_fDamp;
    // Reaches fTo on the last frame, where the next block's ramp begins: from 0 to 0.64 it gives
    // 0.01, 0.02 and so on.
    const auto at = [](float fFrom, float fTo, int i) {
        return fFrom + (fTo - fFrom) / float(kQuasarBlock) * float(i + 1);
    };

    alignas(32) float aIn[kQuasarBlock], aFeedback[kQuasarBlock], aaWet[2][kQuasarBlock];
    for (int i = 0; i < kQuasarBlock; ++i) {
        pLeft[i] = KeptSample(pLeft[i]);
        pRight[i] = KeptSample(pRight[i]);
        aIn[i] = 0.015f * (pLeft[i] + pRight[i]);
        aFeedback[i] = at(m_Gains.m_fFeedback, gains.m_fFeedback, i);
    }
    for (int c = 0; c < 2; ++c) {
        RunCombs(c, aIn, aFeedback, aaWet[c]);
        for (int k = 0; k < kAllPasses; ++k)
            RunAllPass(c, kCombs + k, aaWet[c]);
    }
    m_uWrite = (m_uWrite + kQuasarBlock) & m_uMask;
    const bool bWetSilent = IsSilent(aaWet[0], aaWet[1], kQuasarBlock);
    m_iSilentFrames = bSilent && bWetSilent ? m_iSilentFrames + kQuasarBlock : 0;

    const auto cut = [&](TCut& cut, float fFrequency, auto make) {
        fFrequency = KAFilterBiquad::NextFrequency(cut.m_fFrequency, fFrequency);
        if (fFrequency != cut.m_fFrequency) {
            cut.m_fFrequency = fFrequency;
            KAFilterBiquad design;
            make(design, fFrequency);
            for (KAFilterBiquad& filter : cut.m_aFilters)
                filter.copyFilterCoeffs(design);
        }
        cut.m_aFilters[0].process2(aaWet[0], aaWet[1], kQuasarBlock, &cut.m_aFilters[1]);
    };
    cut(m_LowCut, s.m_fLowCut,
        [&](KAFilterBiquad& design, float f) { design.makeHighPassFilter(m_fSampleRate, f, 1.5f, false); });
    cut(m_HighCut, s.m_fHighCut,
        [&](KAFilterBiquad& design, float f) { design.makeLowPassFilter(m_fSampleRate, f, 0.5f, true); });

    float* const apBuffers[2] = { pLeft, pRight };
    for (int c = 0; c < 2; ++c) {
        // Writing comes first, as the delayed sound replaces the wet block in the same buffer.
        m_aPredelays[c].Write(aaWet[c], kQuasarBlock);
        m_aPredelays[c].ReadWritten(aaWet[c], kQuasarBlock);
        for (int i = 0; i < kQuasarBlock; ++i)
            apBuffers[c][i] = at(m_Gains.m_fDry, gains.m_fDry, i) * apBuffers[c][i] +
                              at(m_Gains.m_aWet[c], gains.m_aWet[c], i) * aaWet[c][i];
    }
    m_Gains = gains;
}

// Repeats the first block of a ring behind its end, if that block was written just now
static void Mirror(float* pLine, unsigned uWrite, size_t uRing)
{
    // Needed for reads that cross the ring's end: with a ring of 2048, a write position of 1088
    // and a length of 1116, a block starts at 2020 and takes its last 36 frames from this copy.
    if (uWrite == 0)
        std::copy_n(pLine, kQuasarBlock, pLine + uRing);
}

void Reverb::RunCombs(int iSide, const float* pIn, const float* pFeedback, float* pOut)
{
    const TFloat4 vKeeps = Splat4(m_fDamp), vTakes = Splat4(1.0f - m_fDamp);
    std::fill_n(pOut, kQuasarBlock, 0.0f);
    const float* apFrom[kCombs];
    float* apTo[kCombs];
    for (int k = 0; k < kCombs; ++k) {
        apFrom[k] = Delayed(iSide, k);
        apTo[k] = Line(iSide, k) + m_uWrite;
    }
    // Four combs share a vector: four frames of each are transposed at a time
    TFloat4 aDamped[2] = { m_aaDamped[iSide][0], m_aaDamped[iSide][1] };
    for (int i = 0; i < kQuasarBlock; i += 4) {
        TFloat4 aa[2][4], vSum = {};
        for (int h = 0; h < 2; ++h) {
            for (int k = 0; k < 4; ++k) {
                aa[h][k] = Load4(apFrom[4 * h + k] + i);
                // Before the transposition each vector holds four frames of one comb, so this adds
                // the combs frame by frame.
                vSum += aa[h][k];
            }
            Transpose4(aa[h]);
        }
        Store4(pOut + i, vSum);
        for (int k = 0; k < 4; ++k)
            for (int h = 0; h < 2; ++h) {
                // The low-pass needs its state from the frame before, hence the transposed order:
                // aa[h][k] now holds frame k of four combs.
                aDamped[h] = vTakes * aa[h][k] + vKeeps * aDamped[h];
                aa[h][k] = pIn[i + k] + pFeedback[i + k] * aDamped[h];
            }
        for (int h = 0; h < 2; ++h) {
            Transpose4(aa[h]);
            for (int k = 0; k < 4; ++k)
                Store4(apTo[4 * h + k] + i, aa[h][k]);
        }
    }
    m_aaDamped[iSide][0] = aDamped[0];
    m_aaDamped[iSide][1] = aDamped[1];
    for (int k = 0; k < kCombs; ++k)
        Mirror(Line(iSide, k), m_uWrite, m_uMask + 1);
}

void Reverb::RunAllPass(int iSide, int iLine, float* pInOut)
{
    const float* const pFrom = Delayed(iSide, iLine);
    float* const pTo = Line(iSide, iLine) + m_uWrite;
    for (int i = 0; i < kQuasarBlock; i += 8) {
        const TFloat8 vOld = Load8(pFrom + i), vIn = Load8(pInOut + i);
        // Both vectors were loaded before these stores, as the block is changed in place. A single
        // 1 comes out as -1 at once, then as 1, 0.5 and 0.25 after one, two and three line
        // lengths.
        Store8(pTo + i, vIn + 0.5f * vOld);
        Store8(pInOut + i, vOld - vIn);
    }
    Mirror(Line(iSide, iLine), m_uWrite, m_uMask + 1);
}

} // namespace QuasarAudioLib2
