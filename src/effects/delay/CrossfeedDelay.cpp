/*
 * Runs a bank of delays that feed each other, in three steps per block. Begin takes over new times
 * and a pending reset, then mixes the whole block's inputs into the delays' input rows. ProcessTo
 * walks the block in pieces: each reads and filters the echoes, adds them as feedback to the input
 * rows and writes those rows to the lines. End pans the echoes and the dry inputs onto the
 * outputs. Times, feedback and wet level are only stored by their setters and picked up by Begin
 * or the next piece.
 */
#include "effects/delay/CrossfeedDelay.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kFadeMs = 20.0f;

CCrossfeedDelay::CCrossfeedDelay(CProcData& procData, long lLongest, long lDelays, const float* pfDelayAngles,
                                 long lInputs, const float* pfInputAngles, long lOutputs, const float* pfOutputAngles)
    : CGen(procData), m_lInputs(lInputs),
      m_vDelays(size_t(lDelays), TDelay(lLongest, CGlide::Frames(kFadeMs, procData.m_fFs))),
      m_vFeedback(size_t(lDelays * lDelays)), m_Wet(CGlide::Frames(kFadeMs, procData.m_fFs)),
      m_vRows(size_t(2 * lDelays * procData.m_lMaxFrames)), m_InMixer(procData, lInputs, lDelays, pfDelayAngles),
      m_OutMixer(procData, lDelays + lInputs, lOutputs, pfOutputAngles),
      m_FilterData(CFadingDelay::kMaxFrames, procData.m_fFs, CFadingDelay::kMaxFrames),
      m_Filters(int(lDelays), 2, m_FilterData, true, false)
{
    if (pfDelayAngles)
        m_vDelayAngles.assign(pfDelayAngles, pfDelayAngles + lDelays);
    // Input angles are kept only beside delay angles, because SetInputBalance reads the delays'
    // angles whenever the inputs have some.
    if (pfDelayAngles && pfInputAngles)
        m_vInputAngles.assign(pfInputAngles, pfInputAngles + lInputs);
    for (TFeedback& feedback : m_vFeedback)
        feedback.m_Glide.SetLength(CGlide::Frames(kFadeMs, procData.m_fFs));
    for (int i : { kLowPass, kHighPass })
        m_Filters.SetGlideTime(-1, i, kFadeMs);
    m_Filters.SetType(-1, kLowPass, eBQLowPass1, true);
    m_Filters.SetType(-1, kHighPass, eBQHighPass1, true);

    if (!m_vInputAngles.empty())
        m_InMixer.SetPanAngle(180.0f);
    m_OutMixer.SetPanAngle(180.0f);
    // The input mixer fills the second half of the rows, the output mixer reads the first half.
    // The output mixer's inputs from lDelays on are the dry ones.
    for (long d = 0; d < lDelays; ++d) {
        m_InMixer.SetOutput(d, Mixed(size_t(d)));
        m_OutMixer.SetInput(d, Delayed(size_t(d)));
    }
    for (long i = 0; i < lInputs; ++i) {
        const float fSide = i == 0 ? -1.0f : 1.0f;
        if (m_vInputAngles.empty()) {
            // Where only the delays have angles, a quarter of the side puts the dry inputs at 45
            // degrees, on the scale of angles divided by 180.
            m_OutMixer.SetPan(lDelays + i, m_vDelayAngles.empty() ? fSide : 0.25f * fSide);
        } else if (const float fAngle = m_vInputAngles[i]; fAngle > 360.0f) {
            m_InMixer.SetRouteToLfeOnly(i, true);
            m_OutMixer.SetRouteToLfeOnly(lDelays + i, true);
        } else {
            m_OutMixer.SetPan(lDelays + i, fAngle / 180.0f);
        }
    }
    // These calls set the pans still open: the inputs' on the delays and the delays' on the
    // outputs.
    SetInputBalance(0.0f);
    SetStereoBase(1.0f);
}

void CCrossfeedDelay::SetInput(long lInput, float* pBuffer)
{
    m_InMixer.SetInput(lInput, pBuffer);
    // A negative index must not reach the output mixer: with 2 delays, -1 would become input 1 and
    // replace the second delay's row.
    if (lInput >= 0)
        m_OutMixer.SetInput(long(m_vDelays.size()) + lInput, pBuffer);
}
void CCrossfeedDelay::SetOutput(long lOutput, float* pBuffer) { m_OutMixer.SetOutput(lOutput, pBuffer); }

void CCrossfeedDelay::SetDry(float fLevel)
{
    for (long i = 0; i < m_lInputs; ++i)
        m_OutMixer.SetLevel(long(m_vDelays.size()) + i, fLevel);
}

// Towards 1 the inputs move to the right delay, towards -1 to the left one. In stereo, the input that is already there
// keeps its place.
void CCrossfeedDelay::SetInputBalance(float fBalance)
{
    const float fAway = std::abs(fBalance);
    for (long i = 0; i < m_lInputs; ++i) {
        if (m_vInputAngles.empty()) {
            const float fSide = i == 0 ? -1.0f : 1.0f;
            // For the left input a balance of 0.5 gives -1 * (1 - 1) = 0, the middle, and a
            // balance of 1 gives 1, fully right. The right input stays at 1 in both cases.
            m_InMixer.SetPan(i, fSide * fBalance < 0.0f ? fSide * (1.0f - 2.0f * fAway) : fSide);
        } else if (const float fAngle = m_vInputAngles[i]; fAngle <= 360.0f) {
            // Delay 0 counts as left and delay 1 as right. At a balance of 0.5, an input at -110
            // degrees and a right delay at 30 meet at -40, a pan of -0.22.
            const float fTo = m_vDelayAngles[fBalance >= 0.0f ? 1 : 0];
            m_InMixer.SetPan(i, (fAway * fTo + (1.0f - fAway) * fAngle) / 180.0f);
        }
    }
}

void CCrossfeedDelay::SetStereoBase(float fWidth)
{
    for (size_t d = 0; d < m_vDelays.size(); ++d)
        m_OutMixer.SetPan(long(d), fWidth * (!m_vDelayAngles.empty() ? m_vDelayAngles[d] / 180.0f : d ? 1.0f : -1.0f));
}

void CCrossfeedDelay::SetTempoData(float fMsA, float fMsB)
{
    // The lengths are worked out in Begin, once for however many time setters ran before it.
    m_fTempoA = fMsA;
    m_fTempoB = fMsB;
    m_bTimesChanged = true;
}

void CCrossfeedDelay::SetDelayTimeBase(float fTime, long lUnit)
{
    for (size_t d = 0; d < m_vDelays.size(); ++d)
        SetDelayChannelTimeBase(long(d), fTime, lUnit);
}

void CCrossfeedDelay::SetDelayChannelTimeBase(long lDelay, float fTime, long lUnit)
{
    if (lDelay < 0 || size_t(lDelay) >= m_vDelays.size() || lUnit < kMilliseconds || lUnit > kTempoB)
        return;
    m_vDelays[lDelay].m_fTime = fTime;
    m_vDelays[lDelay].m_lUnit = lUnit;
    m_bTimesChanged = true;
}

void CCrossfeedDelay::SetDelayTimeScale(long lDelay, float fScale)
{
    if (lDelay < 0 || size_t(lDelay) >= m_vDelays.size())
        return;
    m_vDelays[lDelay].m_fScale = fScale;
    m_bTimesChanged = true;
}

void CCrossfeedDelay::SetFeedback(long lFrom, long lTo, float fGain)
{
    const auto lDelays = long(m_vDelays.size());
    // The gain is a target to which the next piece glides. With 4 delays, the path from delay 2 to
    // delay 1 has index 2 * 4 + 1 = 9.
    if (lFrom >= 0 && lFrom < lDelays && lTo >= 0 && lTo < lDelays)
        m_vFeedback[lFrom * lDelays + lTo].m_fGain = fGain;
}

void CCrossfeedDelay::SetFilter(EFilter eFilter, float fHz)
{
    // An unchanged frequency must not restart the countdown below. The initial -1 lets a first
    // call with 0 through, so that it switches the filter off.
    if (fHz == m_aFilterHz[eFilter])
        return;
    m_aFilterHz[eFilter] = fHz;
    // About 960 frames at 48 kHz, the same time as the filters' own glide.
    m_lFiltersMove = long(0.001f * kFadeMs * m_pProcData.m_fFs);
    m_Filters.SetActive(-1, eFilter, fHz > 0.0f, true);
    if (fHz > 0.0f)
        m_Filters.SetFrequency(-1, eFilter, fHz, true);
}

void CCrossfeedDelay::UseLegacySurroundLevelMode(bool bLegacy)
{
    for (CMixer* pMixer : { &m_InMixer, &m_OutMixer })
        pMixer->SetLevelMode(CSurroundGain::TLevelMode(bLegacy ? 0 : 2));
}

// Delays last at least a millisecond, because the loop runs in pieces no longer than the shortest delay
void CCrossfeedDelay::CalcDelays()
{
    const float fFramesPerMs = 0.001f * m_pProcData.m_fFs;
    for (TDelay& delay : m_vDelays) {
        const float fUnit = delay.m_lUnit == kTempoA ? m_fTempoA : delay.m_lUnit == kTempoB ? m_fTempoB : 1.0f;
        // A time of 0.25 in a tempo unit of 2000 ms gives 500 ms, or 24000 frames at 48 kHz.
        delay.m_Line.SetDelay(long(fFramesPerMs * std::max(delay.m_fTime * fUnit * delay.m_fScale, 1.0f)));
    }
    m_bTimesChanged = false;
}

void CCrossfeedDelay::StartAfresh()
{
    m_bReset = false;
    for (TDelay& delay : m_vDelays)
        delay.m_Line.Reset();
    // The lines are silent now, so the gains can jump to their targets without a click.
    for (TFeedback& feedback : m_vFeedback)
        feedback.m_Glide.JumpTo(feedback.m_fGain);
    m_Wet.JumpTo(m_fWet);
    m_Filters.Reset();
    m_InMixer.Reset();
    m_OutMixer.Reset();
}

void CCrossfeedDelay::Process()
{
    if (!GetUsed())
        return;
    Begin();
    ProcessTo(m_pProcData.m_lFrames);
    End();
}

void CCrossfeedDelay::Begin()
{
    // New times come before the reset, so that the emptied lines start at them instead of
    // cross-fading to them.
    if (m_bTimesChanged)
        CalcDelays();
    if (m_bReset)
        StartAfresh();
    // The input rows have to hold the whole block's inputs before the pieces add feedback to them.
    m_InMixer.Process();
    m_lDone = 0;
}

void CCrossfeedDelay::ProcessTo(long lFrame)
{
    for (long n; m_lDone < lFrame; m_lDone += n) {
        // A piece must not need echoes of sound that it has yet to write. If 256 frames are left
        // and the smallest Ahead stays at 100, the pieces have 100, 100 and 56 frames.
        n = std::min(lFrame - m_lDone, CFadingDelay::kMaxFrames);
        for (const TDelay& delay : m_vDelays)
            n = std::min(n, delay.m_Line.Ahead());
        if (m_lFiltersMove > 0)
            n = std::min(n, m_lFiltersMove);
        // The count stops at 0, which means that the filters no longer limit the pieces.
        m_lFiltersMove -= std::min(n, m_lFiltersMove);
        ProcessPiece(m_lDone, n);
    }
}

void CCrossfeedDelay::ProcessPiece(long lFrom, long lFrames)
{
    const size_t uDelays = m_vDelays.size();
    m_FilterData.BeginBlock(lFrames);
    for (size_t d = 0; d < uDelays; ++d) {
        // The filters work in place, and their buffers are set anew because each piece starts
        // further on in the row.
        float* const pDelayed = Delayed(d) + lFrom;
        m_vDelays[d].m_Line.ReadAhead(pDelayed, lFrames);
        m_Filters.SetInput(long(d), pDelayed);
        m_Filters.SetOutput(long(d), pDelayed);
    }
    m_Filters.Process();
    for (size_t uFrom = 0; uFrom < uDelays; ++uFrom)
        for (size_t uTo = 0; uTo < uDelays; ++uTo) {
            // The glide advances even at a gain of 0; only the adding is skipped then.
            TFeedback& feedback = m_vFeedback[uFrom * uDelays + uTo];
            if (const TRamp gain = feedback.m_Glide.To(feedback.m_fGain, lFrames); !gain.Is(0.0f))
                gain.Add(Delayed(uFrom) + lFrom, Mixed(uTo) + lFrom, lFrames);
        }
    // The wet level is applied in place after the feedback was taken, so it changes what is heard
    // but not how long the echoes go on.
    const TRamp wet = m_Wet.To(m_fWet, lFrames);
    for (size_t d = 0; d < uDelays; ++d) {
        float *const pMixed = Mixed(d) + lFrom, *const pDelayed = Delayed(d) + lFrom;
        // The gains of several paths can add up and the result comes round again, so each sample
        // passes BoundedSample before it enters a line.
        for (long i = 0; i < lFrames; ++i)
            pMixed[i] = BoundedSample(pMixed[i]);
        m_vDelays[d].m_Line.Write(pMixed, lFrames);
        wet.Scale(pDelayed, pDelayed, lFrames);
    }
}
}
