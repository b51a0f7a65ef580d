/*
 * Plays one slice out of the recording. Start() sets up its way, envelope and fades; Read() cuts a
 * block into stretches within which the way stays the same, and for each one computes gains, reads
 * the delay lines through a TWay and mixes in the way that is fading out. LoopCalculator supplies
 * the positions, and m_Level carries the smoothed level from stretch to stretch. LeadOver() and
 * KeepLevel() have to follow Start(), which drops a running fade and, for another slice, resets
 * the level.
 */
#include "effects/remix/slicer/SliceReader.h"
#include "framework/Interpolator.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Chopshop;

TDeclick::TDeclick(float fAmount, float fFs)
{
    static constexpr float kAmount[] = { 0.0f, 0.4f, 0.5f, 0.7f, 1.0f }, kFadeOut[] = { 0.0f, 3.5f, 5.0f, 8.0f, 15.0f },
                           kFadeIn[] = { 0.0f, 0.5f, 1.0f, 3.0f, 10.0f }; // ms
    const float fOut = CInterpolator::GetInterpolatedValue(kAmount, kFadeOut, 5, fAmount),
                fIn = CInterpolator::GetInterpolatedValue(kAmount, kFadeIn, 5, fAmount);
    // At 48 kHz the table's entry for 0.5 means 240 frames out and 48 in. The fade between rounds
    // takes 5 ms whatever the amount.
    m_lFadeOut = std::lround(0.001f * fFs * fOut);
    m_lFadeIn = std::lround(0.001f * fFs * fIn);
    m_lRoundFade = std::lround(0.005f * fFs);
    m_fWeight = SmoothingWeight(0.592f * fOut, fFs); // twice: 90 % of a step within the fade
}

void CSliceReader::Start(Slice const& slice, TDeclick const& declick, double dLength, double dLoop, long lStart,
                         long lFrame, CTempoMemory const& tempos, bool bGoesOn)
{
    constexpr double kRounding = 2.0; // frames: hosts round the song's position
    // Copied before m_Loop is replaced, because Plan() below is given the old way when the slice
    // goes on.
    const LoopCalculator before = m_Loop;
    const bool bSame = bGoesOn && std::abs(double(lStart - m_lStart)) <= kRounding &&
                       std::abs(dLength * dLoop - m_dFrames) <= kRounding && slice.StartsAs(m_Slice);
    // Keeping the old start spares the sound a jump of a frame or two when only the host's
    // rounding differs.
    if (bSame)
        lStart = m_lStart;
    m_Slice = slice;
    m_Declick = m_NextDeclick = declick;
    m_dFrames = dLength * dLoop;
    m_Volume = CVolumeEnvelope(slice, dLength);
    m_Loop = LoopCalculator(slice, m_dFrames, dLoop, declick.m_lRoundFade, tempos.At(lFrame), lFrame - lStart);
    m_lRoundFadeLeft = 0;
    m_lStart = lStart;
    m_Loop.Plan(lFrame - lStart, bSame ? &before : nullptr);
    // A slice entered in its middle takes at once the level its envelope has there; one that goes
    // on keeps its smoothed level.
    if (!bSame)
        SetLevel(m_Volume.Gain(std::clamp(double(lFrame - lStart) / m_dFrames, 0.0, 1.0)));
}

bool CSliceReader::LeadOver(CSliceReader const& before)
{
    if (before.m_lRoundFadeLeft > 0)
        return false;
    // There is room for one outgoing way only, which is why a reader that is mixing two itself was
    // refused above.
    m_LastRound = before.m_Loop;
    m_lLastStart = before.m_lStart;
    m_lRoundFadeLeft = m_Declick.m_lRoundFade;
    return true;
}

bool CSliceReader::IsInput(long lFrame, long lEnd, long lFrames) const
{
    // Each condition excludes something that would make the output differ from the input: a fade
    // between rounds, a bent or ending way, the slice's end within the block, another place in the
    // recording, fades at the ends, or a level that isn't resting at 1.
    return m_lRoundFadeLeft == 0 && m_Loop.IsStraight() && m_Loop.End() == LoopCalculator::kOpen &&
           lFrame + lFrames <= lEnd && Position(lFrame) == double(lFrame) && !m_Slice.m_bFadeIn &&
           !m_Slice.m_bFadeOut && !m_Volume.Moves() && m_Level == TLevel{ 1.0f, 1.0f } && m_Volume.Gain(0.0) == 1.0f;
}

// Here x and lEnd count from the slice's start, unlike the frames that Read() is given.
bool CSliceReader::WriteGains(float* p, long x, long lEnd, long lFrames)
{
    const float fWeight = m_Declick.m_fWeight, fGain = m_Volume.Gain(0.0);
    const bool bRests = !m_Volume.Moves() && m_Level == TLevel{ fGain, fGain };
    if (bRests) {
        std::fill_n(p, lFrames, fGain);
    } else {
        TLevel level = m_Level;
        for (long i = 0; i < lFrames; ++i)
            p[i] = m_Volume.Moves() ? m_Volume.Gain(std::min(double(x + i) / m_dFrames, 1.0)) : fGain;
        // The targets in p are replaced in place by the level smoothed twice. With a weight of 0.1
        // a step from 0 to 1 begins with 0.01 and 0.028.
        for (long i = 0; i < lFrames; ++i) {
            level.m_fFirst += fWeight * (p[i] - level.m_fFirst);
            p[i] = level.m_fSecond += fWeight * (level.m_fFirst - level.m_fSecond);
        }
        // Smoothing comes ever closer without quite arriving. Setting the level to the exact gain
        // lets bRests here and the comparison in IsInput() become true.
        const bool bThere =
            !m_Volume.Moves() && std::abs(level.m_fFirst - fGain) + std::abs(level.m_fSecond - fGain) < 1e-6f;
        m_Level = bThere ? TLevel{ fGain, fGain } : level;
    }
    bool bOnes = bRests && fGain == 1.0f;

    // Where the way begins or ends, unless the neighbours lead into it
    const auto fade = [](float f) { return f * f * (3.0f - 2.0f * f); }; // without corners
    // What is left runs to the end of the way or of the slice, whichever comes first.
    const long lPassed = x - m_Loop.Start(), lLeft = std::min(m_Loop.End(), lEnd) - x;
    const bool bFadesIn = FadesIn();
    // A short way that starts at its full level doesn't fade for longer than it lasts. Even without a fade nothing is
    // heard after the end.
    const long lFadeOut =
        std::max(bFadesIn ? m_Declick.m_lFadeOut : std::min(m_Declick.m_lFadeOut, lPassed + lLeft), 1L);
    if (bFadesIn && lPassed < m_Declick.m_lFadeIn) {
        const float fStep = 1.0f / float(m_Declick.m_lFadeIn);
        for (long i = 0; i < std::min(lFrames, m_Declick.m_lFadeIn - lPassed); ++i)
            p[i] *= fade(fStep * float(lPassed + i));
        bOnes = false;
    }
    // Only the last lFadeOut frames are touched: with 300 left and a fade of 240, frames from 60
    // on are scaled, starting at a factor of 1. Frames beyond the end get 0. As lFadeOut is at
    // least 1, the division is defined.
    if ((m_Slice.m_bFadeOut || m_Loop.End() < lEnd) && lLeft - lFrames < lFadeOut) {
        const float fStep = 1.0f / float(lFadeOut);
        for (long i = std::max(lLeft - lFadeOut, 0L); i < lFrames; ++i)
            p[i] *= fade(fStep * float(std::max(lLeft - i, 0L)));
        bOnes = false;
    }
    return !bOnes;
}

// Each delay tells how far a frame lags behind reading at normal speed: from position 10 at half
// speed they are 0, 0.5 and 1. The limit of -m_lAhead keeps a fast way from reading beyond the
// frame being recorded. m_lAhead is computed from m_lWhole, so that has to stay declared before
// it.
CSliceReader::TWay::TWay(LoopCalculator const& loop, long x, long lFrames)
    : m_bStraight(loop.IsStraight()), m_lWhole(long(std::floor(loop.Position(x)))), m_lAhead(x - m_lWhole)
{
    // Whole positions apart, which keeps the fractions exact
    if (!m_bStraight)
        for (long i = 0; i < lFrames; ++i)
            m_afDelays[i] = float(std::max(double(m_lWhole + i) - loop.Position(x + i), -double(m_lAhead)));
}

void CSliceReader::TWay::Read(CInterpolatedDelayLine& line, long lStart, float* pOut, long lFrames) const
{
    if (m_bStraight)
        line.ReadAtPosition(lStart + m_lWhole, pOut, lFrames);
    else
        line.ReadDelayed(lStart + m_lWhole, m_lAhead, m_afDelays, pOut, lFrames);
}

void CSliceReader::Read(TLines& lines, long lFrame, long lEnd, long lFrames, float* const* ppOut)
{
    // These buffers and the one in TWay limit lFrames to kMaxFrames.
    float afGains[kMaxFrames], afLast[kMaxFrames];
    for (long lDone = 0; lDone < lFrames;) {
        const long x = lFrame + lDone - m_lStart;
        if (x >= m_Loop.End()) {
            // A new declick takes effect only here, so that a fade already running keeps its
            // length.
            m_Declick = m_NextDeclick;
            m_Loop.Plan(x);
            m_lRoundFadeLeft = 0;
        } else if (x >= m_Loop.RoundEnd()) {
            // Has to be copied before NextRound() changes m_Loop, since the old round is still
            // read while the new one takes over.
            m_LastRound = m_Loop;
            m_lLastStart = m_lStart;
            m_Loop.NextRound();
            m_lRoundFadeLeft = m_Declick.m_lRoundFade;
        }
        // Stops at the next change of way. If a round ends after 200 of 512 frames and its fade
        // takes 240, the stretches are 200, 240 and 72 frames long, unless another end falls
        // between.
        long n = std::min({ lFrames - lDone, m_Loop.End() - x, m_Loop.RoundEnd() - x });
        if (m_lRoundFadeLeft > 0)
            n = std::min(n, m_lRoundFadeLeft);
        const bool bGains = WriteGains(afGains, x, lEnd - m_lStart, n);
        const TWay way(m_Loop, x, n);
        for (size_t c = 0; c < lines.size(); ++c)
            way.Read(lines[c], m_lStart, ppOut[c] + lDone, n);
        if (m_lRoundFadeLeft > 0) {
            // After LeadOver() the outgoing way may count from another start, so x is converted to
            // that one.
            const TWay last(m_LastRound, x + m_lStart - m_lLastStart, n);
            // The old way's share falls evenly over all stretches of the fade: of 240 frames the
            // first has 239/240 and the last 0.
            const float fStep = 1.0f / float(m_Declick.m_lRoundFade), fShare = fStep * float(m_lRoundFadeLeft);
            for (size_t c = 0; c < lines.size(); ++c) {
                float* const pOut = ppOut[c] + lDone;
                last.Read(lines[c], m_lLastStart, afLast, n);
                for (long i = 0; i < n; ++i)
                    pOut[i] += (fShare - fStep * float(i + 1)) * (afLast[i] - pOut[i]);
            }
            m_lRoundFadeLeft -= n;
        }
        // The gains come after the mixing, so the outgoing way is heard at this slice's level too.
        if (bGains)
            for (size_t c = 0; c < lines.size(); ++c)
                Vec::Mul(ppOut[c] + lDone, afGains, ppOut[c] + lDone, Vec::TLen(n));
        lDone += n;
    }
}
}
