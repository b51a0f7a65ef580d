#include "loops/PlaybackPlayerController.h"
#include "loops/LoopFile.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kShortestCycle = 0.02; // seconds
static constexpr double kSpeedHold = 0.05;     // seconds between two changes of a tempo that glides
static constexpr double kMaxLag = 0.0005;      // seconds

CPlaybackPlayerController::CPlaybackPlayerController(float fFs, long lChannels, bool bAllModes)
    : m_dFs(double(fFs)), m_lChannels(lChannels), m_lShort(CGlide::Frames(1.0f, fFs)),
      m_lFade(CGlide::Frames(5.0f, fFs)), m_aPlayers{ { fFs, lChannels, bAllModes }, { fFs, lChannels, bAllModes } },
      m_vpTail(size_t(lChannels)), m_Output(1, 1.0f)
{
    for (float*& p : m_vpTail)
        p = m_vTail.emplace_back(size_t(m_lFade)).data();
}

void CPlaybackPlayerController::SetFile(TLoopFile const* pFile)
{
    Stop();
    m_pFile = pFile;
    m_Cycle = {};
    m_dPosition = 0.0;
}

void CPlaybackPlayerController::SetStyle(TPlaybackStyle const& style)
{
    m_Style = style;
    for (CPlaybackPlayer& player : m_aPlayers)
        if (player.IsActive()) // the file of a player that rests may be gone
            player.SetTranspose(style.m_dTranspose);
    if (m_bPlaying)
        FollowSpeed();
}

// If the present player can't follow a change of speed or pitch, the other one goes on at the same place. It counts
// from the start of the slice that plays, so that both play the same part of the slice.
void CPlaybackPlayerController::FollowSpeed()
{
    if (double(m_lSinceSwitch) < kSpeedHold * m_dFs ||
        (!Current().WaitsForPitch(m_dPosition) && Current().Speed() == m_Style.m_dSpeed &&
         std::abs(Current().Lag(m_dPosition)) <= kMaxLag * m_dFs))
        return;
    SwitchTo({ std::min(Current().SliceStart(m_dPosition), m_dPosition), m_dPosition }, m_lFade);
}

void CPlaybackPlayerController::SetCycle(TPlaybackCycle const& cycle) { m_Cycle = cycle; }

double CPlaybackPlayerController::End() const
{
    if (!m_Cycle.m_bOn)
        return double(m_pFile->m_vSlices.back());
    if (!(m_Cycle.m_dEnd > m_Cycle.m_dStart))
        return m_pFile->m_dLoopEnd;
    const double dShortest = kShortestCycle * m_dFs * m_Style.m_dSpeed;
    return std::max(std::min(m_Cycle.m_dEnd, m_pFile->m_dLoopEnd), m_Cycle.m_dStart + dShortest);
}

// Frames of the fade-in: short for a hit, which keeps its attack; none at a quiet start of the file
long CPlaybackPlayerController::AttackAt(double dPosition) const
{
    return dPosition < 1.0 && m_pFile->m_bQuietStart ? 0 : m_pFile->IsHit(dPosition) ? m_lShort : m_lFade;
}

void CPlaybackPlayerController::Start(double dPosition, double dSince)
{
    if (!m_pFile)
        return;
    m_dPosition = std::clamp(dPosition, 0.0, double(m_pFile->m_vSlices.back()));
    m_bPlaying = true;
    CancelJump();
    SwitchTo({ std::max(m_dPosition - dSince, 0.0), m_dPosition }, AttackAt(m_dPosition));
}

void CPlaybackPlayerController::Stop()
{
    m_bPlaying = false;
    CancelJump();
    for (CPlaybackPlayer& player : m_aPlayers)
        player.Stop(m_lFade);
}

void CPlaybackPlayerController::Reset()
{
    Stop();
    for (CPlaybackPlayer& player : m_aPlayers)
        player.Reset();
    m_lTailLeft = 0;
}

void CPlaybackPlayerController::JumpAt(double dFrom, double dTo, TPlaybackCycle const& cycle)
{
    m_dJumpFrom = dFrom;
    m_dJumpTo = dTo;
    m_NextCycle = cycle;
}

void CPlaybackPlayerController::EndFade()
{
    m_Output.JumpTo(IsActive() ? m_Output.Value() : 1.0f);
    FadeTo(1.0f, 0.0);
}

void CPlaybackPlayerController::FadeTo(float fGain, double dSeconds)
{
    m_Output.SetLength(std::max(std::lround(dSeconds * m_dFs), m_lFade));
    m_fOutput = fGain;
}

void CPlaybackPlayerController::KeepTail(CPlaybackPlayer& player)
{
    if (!player.IsActive())
        return;
    for (float* p : m_vpTail) {
        std::copy(p + m_lFade - m_lTailLeft, p + m_lFade, p);
        std::fill(p + m_lTailLeft, p + m_lFade, 0.0f);
    }
    for (long lDone = 0; lDone < m_lFade; lDone += CPlaybackPlayer::kMaxFrames)
        player.Add(m_vpTail.data(), lDone, std::min(m_lFade - lDone, CPlaybackPlayer::kMaxFrames));
    m_lTailLeft = m_lFade;
}

void CPlaybackPlayerController::SwitchTo(TPlaybackStart const& start, long lFadeIn, long lDelay)
{
    Current().Stop(m_lFade);
    m_iCurrent ^= 1;
    KeepTail(Current());
    Current().Start(*m_pFile, m_Style, start, lFadeIn, lDelay);
    m_lSinceSwitch = 0;
}

// Called a fade's length before the end or the jump, and starts the other player a fade's length before the target: the
// sound that leads up to the target fades in, or, at the start of a seamless loop, the loop's end. If there isn't
// enough sound before the target, there is silence.
void CPlaybackPlayerController::Jump()
{
    const double dFrom = std::min(m_dJumpFrom, End()), dTo = m_dJumpFrom <= End() + 1.0 ? m_dJumpTo
                                                             : m_Cycle.m_bOn            ? m_Cycle.m_dStart
                                                                                        : -1.0;
    if (dTo < 0.0)
        return Stop();
    if (m_dJumpFrom <= End() + 1.0)
        m_Cycle = m_NextCycle;
    CancelJump();
    const double dBefore = std::max(dFrom - m_dPosition, 0.0);
    const long lLead = std::lround(dBefore / m_Style.m_dSpeed);
    m_dPosition = dTo - dBefore;
    const bool bLoops = m_pFile->m_bSeamless && dTo == 0.0 && std::abs(dFrom - m_pFile->m_dLoopEnd) < 1.0;
    if (bLoops || dTo >= double(lLead) * m_pFile->m_dFs / m_dFs)
        SwitchTo({ dTo, dTo, lLead, bLoops ? m_pFile->m_dLoopEnd : dTo }, m_lFade);
    else
        SwitchTo({ dTo, dTo }, AttackAt(dTo), lLead);
}

void CPlaybackPlayerController::Render(float* const* ppOut, long lAt, long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, CPlaybackPlayer::kMaxFrames);
        bool bJumps = false;
        if (m_bPlaying) {
            const double dLeft = (std::min(End(), m_dJumpFrom) - m_dPosition) / m_Style.m_dSpeed - double(m_lFade);
            bJumps = dLeft < double(n) - 0.5;
            if (bJumps)
                n = std::max(std::lround(dLeft), 0L);
        }
        for (CPlaybackPlayer& player : m_aPlayers)
            player.Add(ppOut, lAt + lDone, n);
        const long lTail = std::min(m_lTailLeft, n);
        for (size_t c = 0; c < m_vpTail.size(); ++c)
            Vec::Add(ppOut[c] + lAt + lDone, m_vpTail[c] + m_lFade - m_lTailLeft, ppOut[c] + lAt + lDone,
                     Vec::TLen(lTail));
        m_lTailLeft -= lTail;
        m_lSinceSwitch += n;
        if (m_bPlaying)
            m_dPosition += double(n) * m_Style.m_dSpeed;
        if (bJumps)
            Jump();
    }
    const TRamp ramp = m_Output.To(m_fOutput, lFrames);
    for (long c = 0; c < m_lChannels; ++c)
        for (int i = 0; i < 2; ++i) // by the square, as recorders of the same group fade
            ramp.Scale(ppOut[c] + lAt, ppOut[c] + lAt, lFrames);
}
}
