/*
 * Plays one voice from a moving head in the source, and corrects the head by whole pitch periods
 * under a linear crossfade. getData cuts each block into steps: StepLength fixes the size,
 * EnterRange sets the head where a new range needs it, FollowPlace compares it with the time map
 * and may start a fade, and Play reads and mixes. Head, fade and range last from block to block; a
 * new start clears fade and range, so that the head is placed anew. Without pitch data Render
 * gives silence, since FollowPlace and PlayTone need it.
 */
#include "analysis/stretch/EAMonophonic.h"
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/SourceReading.h"
#include "params/CTRLMenu.h"
#include "platform/Collections.h"
#include "platform/Convert.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kTailSeconds = 0.005, kShortestNoise = 0.002, kUnknown = 0.01;

CEAMonophonic::CEAMonophonic(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEATransposed(eType, iChannels, iMaxFrames), m_vpFade(m_uChannels), m_vpOut(m_uChannels)
{
    for (unsigned c = 0; c < m_uChannels; ++c) {
        m_vFade.emplace_back(kStep);
        m_vpFade[c] = m_vFade[c].data();
    }
    bool bExists = false;
    if (PrefsGetBool("EA_MonophonicMode", bExists) && bExists)
        NewController(std::make_unique<CCTRLMenu>("Mode", "Mode", "", this, 0L,
                                                  std::vector<char const*>{ "normal", "Oscillator", "Osc & Unv" }),
                      0, 0.0f);
    SubClassConstructionFinished();
}

void CEAMonophonic::SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long)
{
    m_pPitch = pData ? static_cast<tEAPliantData*>(pData)->pPitchChunk.get() : nullptr;
}

void CEAMonophonic::OnControlChange(long lIndex)
{
    if (lIndex == 0)
        m_iMode = int(propertyFloatValueWithCtrlIdx(0));
}

int CEAMonophonic::Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs)
{
    if (m_pPitch)
        return CEATransposed::Render(dPosition, bStarts, uFrames, ppOutputs);
    SilenceChannels(ppOutputs, m_uChannels, uFrames);
    return 0;
}

unsigned CEAMonophonic::TailLength(tMarkerRange const& range) const
{
    const int64_t iLength = std::min(range.iOriginalLength, range.iWarpLength);
    return range.bEndAtTransient ? unsigned(std::min<int64_t>(int64_t(m_dFs * kTailSeconds), iLength)) : 0;
}

void CEAMonophonic::getData(double dPosition, unsigned uFrames, float** ppTo)
{
    if (StartsAt(ToInt64(dPosition))) {
        m_Range = {};
        m_uFadeLeft = 0;
    }
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        const int64_t iPosition = Played();
        tMarkerRange range = m_Source.LookAt(double(iPosition));
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppTo[c] + uDone;
        // The size is fixed before FollowPlace may begin a fade, so a fade can be shorter than the
        // step; Play mixes only the frames that the fade still has.
        n = StepLength(range, iPosition, uFrames - uDone);
        if (!range.IsVoid()) {
            m_WarpMarkerChecker.SetAndCheckNewMarker(range, true);
            EnterRange(range, iPosition);
            FollowPlace(range, iPosition);
        }
        if (m_iMode != kNormal)
            PlayTone(range, iPosition, m_vpOut.data(), n);
        else
            Play(m_vpOut.data(), n);
        Advance(n);
    }
}

// Frames until something may change: always at the same positions, whatever the blocks
unsigned CEAMonophonic::StepLength(tMarkerRange const& range, int64_t iPosition, unsigned uFrames) const
{
    // Steps end at multiples of 64: from position 100 there are 28 frames to 128. FollowPlace
    // relies on it, as it looks for a new move only at such positions.
    int64_t n = std::min<int64_t>(uFrames, kStep - (iPosition & (kStep - 1)));
    if (m_uFadeLeft)
        n = std::min<int64_t>(n, m_uFadeLeft);
    if (range.IsVoid())
        return unsigned(n);
    // A step also ends where the tail begins, so that FollowPlace meets iToEnd == iTail there, and
    // at the end of the range. At least 1 keeps getData moving.
    const int64_t iToTail = range.WarpEnd() - TailLength(range) - iPosition;
    return unsigned(std::min(n, iToTail > 0 ? iToTail : std::max<int64_t>(range.WarpEnd() - iPosition, 1)));
}

void CEAMonophonic::EnterRange(tMarkerRange const& range, int64_t iPosition)
{
    if (range.SamePositions(m_Range))
        return;
    const bool bFirst = m_Range.IsVoid();
    const bool bGoesOn = range.iOriginalPos == m_Range.iOriginalPos &&
                         range.iOriginalLength == m_Range.iOriginalLength && iPosition < m_Range.WarpEnd();
    m_Range = range;
    if (bFirst || (range.bStartAtTransient && !bGoesOn)) { // if it goes on, only its pitch is new
        m_iHead = m_Source.ToCut(ToInt64(range.OriginalPosForWarpPos(double(iPosition))));
        m_uFadeLeft = 0;
    }
}

void CEAMonophonic::FollowPlace(tMarkerRange const& range, int64_t iPosition)
{
    const int64_t iToEnd = range.WarpEnd() - iPosition, iTail = TailLength(range);
    if (iTail && iToEnd <= iTail) { // from here on the source plays unstretched up to the transient
        const int64_t iStraight = m_Source.ToCut(range.OriginalEnd() - iToEnd);
        // The start of the tail cuts off a running fade; later on, a fade is left to finish.
        // Lasting iToEnd frames, the new one is over just when the transient comes.
        if (m_iHead != iStraight && (!m_uFadeLeft || iToEnd == iTail))
            StartFade(iStraight, unsigned(iToEnd));
        return;
    }
    if (m_uFadeLeft || iPosition % kStep != 0)
        return;
    const int64_t iPlace = ToInt64(range.OriginalPosForWarpPos(double(iPosition)));
    double dPeriod = double(m_pPitch->PeriodForFrame(unsigned(std::clamp<int64_t>(iPlace, 0, UINT32_MAX))));
    // A negative period marks noise, and is doubled until it lasts 2 ms: -50 at 48000 Hz becomes
    // 100, the first doubling over 96.
    if (dPeriod < 0.0)
        for (dPeriod = std::max(-dPeriod, 1.0); dPeriod < kShortestNoise * m_dFs;)
            dPeriod *= 2.0;
    if (!(dPeriod >= 2.0))
        dPeriod = kUnknown * m_dFs;
    // Positive when the head is ahead and has to go back. Truncation leaves it alone until it is a
    // full period off: 250 frames ahead at a period of 100 gives 2, a move back by 200.
    double dPeriods = std::trunc(double(m_iHead - m_Source.ToCut(iPlace)) / dPeriod);
    if (iTail) { // the transient must not be reached before its time
        const int64_t iToTransient = m_Source.ToCut(range.OriginalEnd()) - m_iHead;
        // Close to the tail, enough periods are repeated to last until the transient: with 450
        // frames to play, 300 left in the source and a period of 100, ceil(1.5) = 2 makes 500
        // available.
        if (iToTransient < iToEnd && double(iToTransient - iTail) <= dPeriod + double(kStep))
            dPeriods = std::ceil(double(iToEnd - iToTransient) / dPeriod);
    }
    const bool bShort = !iTail && double(range.iWarpLength) < 2.0 * dPeriod; // the fade then ends in a later range
    if (dPeriods == 0.0 || (double(iToEnd - iTail) < dPeriod && !bShort))
        return;
    // The fraction is carried on, so that rounding does not add up: two moves of 100.4 go 100 and
    // then 101 frames, and leave -0.2.
    const double dMove = dPeriods * dPeriod + m_dRounded;
    m_dRounded = dMove - std::round(dMove);
    StartFade(m_iHead - std::llround(dMove), unsigned(std::ceil(dPeriod)));
}

void CEAMonophonic::StartFade(int64_t iTo, unsigned uFrames)
{
    m_iOldHead = m_iHead;
    m_iHead = iTo;
    m_uFade = m_uFadeLeft = uFrames;
}

void CEAMonophonic::Play(float** ppTo, unsigned uFrames)
{
    Read(ppTo, m_Source.ToSource(m_iHead), uFrames);
    m_iHead += uFrames;
    if (!m_uFadeLeft)
        return;
    const unsigned n = std::min(uFrames, m_uFadeLeft);
    Read(m_vpFade.data(), m_Source.ToSource(m_iOldHead), n);
    m_iOldHead += n;
    // The old head's share falls in a line towards 0 and the new one has the rest; with 36 of 100
    // frames left it starts at 0.36.
    const float fStep = 1.0f / float(m_uFade), fFrom = float(m_uFadeLeft) * fStep;
    for (unsigned c = 0; c < m_uChannels; ++c)
        for (int i = 0; i < int(n); ++i)
            ppTo[c][i] += (fFrom - float(i) * fStep) * (m_vpFade[c][i] - ppTo[c][i]);
    m_uFadeLeft -= n;
}

void CEAMonophonic::PlayTone(tMarkerRange const& range, int64_t iPosition, float** ppTo, unsigned uFrames)
{
    const int64_t iPlace = ToInt64(range.OriginalPosForWarpPos(double(iPosition)));
    const float fPeriod = m_pPitch->PeriodForFrame(unsigned(std::clamp<int64_t>(iPlace, 0, UINT32_MAX)));
    // A period of 0 stops the phase, so the tone holds its value. In the last mode a negative
    // period shows as a shift by -0.25.
    const double dStep = fPeriod != 0.0f ? 1.0 / double(std::abs(fPeriod)) : 0.0;
    const float fShift = fPeriod < 0.0f && m_iMode == kToneAndVoicing ? -0.25f : 0.0f;
    for (unsigned i = 0; i < uFrames; ++i) {
        m_dTonePhase += dStep;
        m_dTonePhase -= std::floor(m_dTonePhase);
        for (unsigned c = 0; c < m_uChannels; ++c)
            ppTo[c][i] = float(std::sin(2.0 * M_PI * m_dTonePhase)) + fShift;
    }
}
}
