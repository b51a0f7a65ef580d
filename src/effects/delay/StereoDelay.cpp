/*
 * Turns one or two channels into echoes with a pair of delay lines that feed themselves and each
 * other. Coefficients only sets targets and times. OnProcess takes them up, cuts the block into
 * pieces that fit the shorter delay and hands each to ProcessPiece, which reads both lines,
 * filters the echoes in RunCuts, writes the new feedback and mixes the output. Glides and filter
 * states carry over from piece to piece, so the pieces have to run in order. After Reset the next
 * block starts at the targets instead of gliding there.
 */
#include "effects/delay/StereoDelay.h"
#include "dsp/RangeCheck.h"
#include "dsp/filters/OnePole.h"
#include "framework/Smoothing.h"
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kLongest = 4.0f, kGlideMs = 20.0f;

CStereoDelay::TDelay::TDelay(float fFs) : m_Line(long(kLongest * fFs) - 1, CGlide::Frames(kGlideMs, fFs))
{
    for (CGlide& glide : m_aGlides)
        glide.SetLength(CGlide::Frames(kGlideMs, fFs));
}

CStereoDelay::CStereoDelay(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, 0), m_aDelays{ TDelay(fFs), TDelay(fFs) }
{
    if (lInputs < 1 || lOutputs > 2 || lInputs > lOutputs)
        throw std::invalid_argument("configuration issue");
}

// Both corners lie at half the frequency and drift away towards Nyquist. Higher rates imitate the response at 44.1 and
// 48 kHz. The low pass that is subtracted comes a sample late, which counts as part of its delay: dividing its weight
// by the factor keeps the sum of both.
static float RateFactor(float fFs) { return std::max(std::round(fFs / 48000.0f), 1.0f); }
static float HighCutWeight(float fHz, float fFs)
{
    // At 96 kHz the factor is 2: the weight is worked out for 48 kHz and then shared between two
    // samples, here by WeightOfShare, in LowCutWeight by plain division.
    const float fTimes = RateFactor(fFs);
    return WeightOfShare(COnePole::Weight(fHz, fFs / fTimes), 1.0f / fTimes);
}
static float LowCutWeight(float fHz, float fFs)
{
    const float fTimes = RateFactor(fFs);
    return COnePole::Weight(fHz, fFs / fTimes) / fTimes;
}

long CStereoDelay::Coefficients(const TSide& left, const TSide& right, bool bSynced)
{
    CRangeCheck clamp;
    m_bSynced = bSynced;
    Set(m_aDelays[0], left, 0, bSynced, clamp);
    Set(m_aDelays[1], right, 1, bSynced, clamp);
    return clamp.Status();
}

void CStereoDelay::Set(TDelay& delay, const TSide& side, long lOwn, bool bSynced, CRangeCheck& clamp) const
{
    delay.m_aGlides[kMix].Set(0.01f * clamp(side.m_fMix, 0.0f, 100.0f));
    // Without sync, 500 ms at 48 kHz are 24000 samples. With sync, a quarter note is 60000 ms at 1
    // beat a minute, so the limit of 2000 can't apply. That makes 2880000, which OnProcess divides
    // by 120 beats to get 24000 again.
    delay.m_dTime = 0.001 * double(m_fFs) * double(bSynced ? side.m_fTime : clamp(side.m_fTime, 0.0f, 2000.0f));
    // 99 * 0.010101 is 0.999999, just below 1, whereas the crossfeed ends at 0.99.
    delay.m_aGlides[kFeedback].Set(clamp(side.m_fFeedback, -99.0f, 99.0f) * 0.010101f); // all but endless
    delay.m_aGlides[kCrossfeed].Set(clamp(side.m_fCrossfeed, -99.0f, 99.0f) * 0.01f);
    delay.m_aGlides[kHighCut].Set(HighCutWeight(clamp(side.m_fHighCut, 20.0f, 20000.0f), m_fFs));
    delay.m_aGlides[kLowCut].Set(LowCutWeight(clamp(side.m_fLowCut, 20.0f, 20000.0f), m_fFs));
    // One row for each ERouting value, with the weights of the left and right input. An unknown
    // routing mutes the input rather than index past the table.
    static constexpr float kInputs[][2] = { { 0, 0 }, { 1, 0 }, { 0, 1 }, { 1, 1 }, { 1, -1 } };
    const bool bKnown = side.m_lRouting >= kOff && side.m_lRouting <= kDifference;
    // For the right delay the row 1, -1 turns into -1, 1, which is right minus left.
    const float fSign = side.m_lRouting == kDifference && lOwn == 1 ? -1.0f : 1.0f;
    for (int i = 0; i < 2; ++i)
        delay.m_aGlides[kFromLeft + i].Set(bKnown ? fSign * kInputs[side.m_lRouting][i] : 0.0f);
}

void CStereoDelay::Reset()
{
    for (TDelay& delay : m_aDelays) {
        delay.m_Line.Reset();
        delay.m_fLowPass1 = delay.m_fLowPass2 = 0.0f;
    }
    m_bFresh = true;
}

long CStereoDelay::OnProcess(TProcessInfo* pInfo)
{
    // With one channel the last index is 0 too, so both pointers name the same buffer.
    float* apIn[2] = { pInfo->m_ppInputs[0], pInfo->m_ppInputs[m_lNumInputs - 1] };
    float* apOut[2] = { pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[m_lNumOutputs - 1] };
    for (TDelay& delay : m_aDelays) {
        for (CGlide& glide : delay.m_aGlides)
            if (m_bFresh)
                glide.Jump();
        // Worked out anew for each block, as the tempo may have changed. The minimum of one sample
        // leaves something to read ahead even at 0 ms.
        delay.m_Line.SetDelay(std::max(long(m_bSynced ? delay.m_dTime / double(m_fBPM) : delay.m_dTime), 1L));
    }
    m_bFresh = false;
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min({ pInfo->m_lFrames - lDone, kPiece, m_aDelays[0].m_Line.Ahead(), m_aDelays[1].m_Line.Ahead() });
        ProcessPiece(apIn, apOut, n);
        for (int i = 0; i < 2; ++i) {
            apIn[i] += n;
            apOut[i] += n;
        }
    }
    return pInfo->m_lFrames;
}

// A low pass minus a lower one. Both sides run together, so that neither waits for the other.
void CStereoDelay::RunCuts(float (&aaWet)[2][kPiece], long lFrames)
{
    TDelay &left = m_aDelays[0], &right = m_aDelays[1];
    const auto run = [&, lFrames](const TRamp& high0, const TRamp& high1, const TRamp& low0, const TRamp& low1,
                                  auto&& at) {
        float fA0 = left.m_fLowPass1, fA1 = right.m_fLowPass1, fB0 = left.m_fLowPass2, fB1 = right.m_fLowPass2;
        for (long i = 0; i < lFrames; ++i) {
            const float fHigh0 = at(high0, i), fHigh1 = at(high1, i), fLow0 = at(low0, i), fLow1 = at(low1, i);
            fA0 = (1.0f - fHigh0) * fA0 + fHigh0 * aaWet[0][i];
            fA1 = (1.0f - fHigh1) * fA1 + fHigh1 * aaWet[1][i];
            // fB0 still belongs to the sample before. Updating it first would remove the sample of
            // delay that LowCutWeight allows for.
            aaWet[0][i] = fA0 - fB0;
            aaWet[1][i] = fA1 - fB1;
            fB0 = (1.0f - fLow0) * fB0 + fLow0 * fA0;
            fB1 = (1.0f - fLow1) * fB1 + fLow1 * fA1;
        }
        left.m_fLowPass1 = fA0;
        right.m_fLowPass1 = fA1;
        left.m_fLowPass2 = fB0;
        right.m_fLowPass2 = fB1;
    };
    const TRamp high0 = left.m_aGlides[kHighCut].Next(lFrames), high1 = right.m_aGlides[kHighCut].Next(lFrames),
                low0 = left.m_aGlides[kLowCut].Next(lFrames), low1 = right.m_aGlides[kLowCut].Next(lFrames);
    // With all four at rest, their end values serve for the whole piece and no weight has to be
    // worked out for each sample.
    if (high0.Moves() || high1.Moves() || low0.Moves() || low1.Moves())
        run(high0, high1, low0, low1, [](const TRamp& ramp, long i) { return ramp.At(i); });
    else
        run(high0, high1, low0, low1, [](const TRamp& ramp, long) { return ramp.m_fTo; });
}

// lFrames is no longer than the shorter delay, so that all echoes are there before anything is written
void CStereoDelay::ProcessPiece(float* const* ppIn, float* const* ppOut, long lFrames)
{
    alignas(64) float aaWet[2][kPiece], aaFed[2][kPiece];
    TDelay &left = m_aDelays[0], &right = m_aDelays[1];
    left.m_Line.ReadAhead(aaWet[0], lFrames);
    right.m_Line.ReadAhead(aaWet[1], lFrames);

    RunCuts(aaWet, lFrames);

    for (int d = 0; d < 2; ++d) {
        TDelay &delay = m_aDelays[d], &other = m_aDelays[1 - d];
        float* const pFed = aaFed[d];
        // Scale fills the buffer and the others add to it, so it has to come first. The crossfeed
        // level is the sender's, hence other.
        delay.m_aGlides[kFeedback].Next(lFrames).Scale(aaWet[d], pFed, lFrames);
        other.m_aGlides[kCrossfeed].Next(lFrames).Add(aaWet[1 - d], pFed, lFrames);
        for (int i = 0; i < 2; ++i)
            delay.m_aGlides[kFromLeft + i].Next(lFrames).Add(ppIn[i], pFed, lFrames);
        for (long i = 0; i < lFrames; ++i)
            pFed[i] = BoundedSample(pFed[i]);
        delay.m_Line.Write(pFed, lFrames);
    }

    const TRamp aMix[2] = { left.m_aGlides[kMix].Next(lFrames), right.m_aGlides[kMix].Next(lFrames) };
    if (m_lNumOutputs == 1) { // the left mix sets the dry level
        aMix[0].Mix(ppIn[0], aaWet[0], ppOut[0], lFrames);
        aMix[1].Add(aaWet[1], ppOut[0], lFrames);
        return;
    }
    // With mono to stereo in place, ppIn[0], ppIn[1] and ppOut[0] are one buffer. Writing the left
    // side first would give the right one a mixed signal as its dry input.
    const int iFirst = ppOut[0] == ppIn[1]; // one input for both sides: the output in its buffer comes last
    for (int d : { iFirst, 1 - iFirst })
        aMix[d].Mix(ppIn[d], aaWet[d], ppOut[d], lFrames);
}
}
