#include "loops/LoopBaseFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>
#include <utility>

inline namespace vxdsp {

TShared<int32_t> g_playerAndLooperRefCountToAllowCommands{ 0 };
std::atomic<int64_t> g_playerAndLooperTimeToAllowCommands{ kCommandsAnyTime };
TShared<bool> g_playerAndLooperSomeoneSeekedThePlayhead{ false };
TShared<double> g_lastTimeTransportStarted{ -1e9 };

static long AtLeastOne(long lChannels)
{
    if (lChannels < 1)
        throw std::invalid_argument("configuration issue");
    return lChannels;
}

CLoopBaseFX::CLoopBaseFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost)
    : CBasicFX(fFs, AtLeastOne(lChannels), lChannels, pHost, lMaxFrames), CLoopTimeHelpers(fFs), m_lChannels(lChannels),
      m_bLive(bLive), m_lMostFrames(lMaxFrames)
{}

void CLoopBaseFX::PlayCommand()
{
    m_bPlayRetained = true;
    SendCommand(kPlayCommand);
}

void CLoopBaseFX::DeferredPlayCommand()
{
    m_bPlayRetained = true;
    SendCommand(kDeferredPlayCommand);
}

void CLoopBaseFX::SetLength(long lBeats)
{
    m_bClearToZero = m_lLength == 0;
    m_lLength = lBeats;
}

// The first engine that finds the group's action finished stores the position of its block. All engines take their
// commands with the next block, because some may have played this one already. But if this block holds a point to start
// at, engines that haven't played it yet take them at once, and only the others are late. A host whose position stands
// still doesn't keep the engines waiting.
bool CLoopBaseFX::MayTakeCommands(bool bPoint)
{
    const int64_t llBefore = std::exchange(m_llBlockBefore, m_lBlockStart);
    m_lLate = 0;
    if (g_playerAndLooperRefCountToAllowCommands > 0)
        return false;
    if (m_lGroup == 0) // nobody to wait for
        return true;
    int64_t llTime = kCommandsFromNextBlock;
    if (g_playerAndLooperTimeToAllowCommands.compare_exchange_strong(llTime, m_lBlockStart))
        llTime = m_lBlockStart;
    const bool bSameBlock = llTime != kCommandsAnyTime && llTime == m_lBlockStart;
    const bool bMay = !bSameBlock || m_bHeldBack || bPoint;
    m_bHeldBack = bSameBlock;
    if (!bSameBlock && llTime == llBefore && m_lBlockStart - llTime <= m_lMostFrames)
        m_lLate = std::max(long(m_lBlockStart - llTime), 0L);
    return bMay;
}

long CLoopBaseFX::FramesMissed(double dQuarters, double dOrigin) const
{
    if (m_lLate == 0 || !m_bHostPlaying)
        return 0;
    const long l = dQuarters > 0.0 ? FramesSinceLastPoint(dQuarters, dOrigin) : m_lBlockStart - m_lSongStart;
    return l >= 0 && l <= m_lLate ? l : 0; // the song may have been moved back since
}

void CLoopBaseFX::StartWithCountIn()
{
    if (!m_bCountIn)
        return;
    m_bCountingIn = true;
    m_dLeftToCount = 4.0 / double(m_lHostDenominator) * (double(m_lHostNumerator) - 0.5);
}

void CLoopBaseFX::StartClick()
{
    m_bClickStart = !m_bMetronome; // the metronome clicks already
    m_bClickStop = false;          // a click that ended in this block
}

// Answers the frame of this block on which a count-in ends, or -1. A group counts through the next whole bar after
// "Play", or after the song's start if that comes later. So all members begin on the same bar line, whatever each did
// before.
long CLoopBaseFX::FrameAfterCountIn(long lFrames)
{
    constexpr double kRounded = 0.001; // quarters
    const bool bGroup = m_lGroup != 0;
    const double dBeat = 4.0 / double(m_lHostDenominator), dBar = dBeat * double(m_lHostNumerator);
    if (std::exchange(m_bCountInArmed, false) || (bGroup && m_bHostPlaying && !m_bHostWasPlaying)) {
        // The members may have waited for a different number of blocks since the group's action: all count from the
        // same moment on
        const int64_t llFrom = std::max<int64_t>(g_playerAndLooperTimeToAllowCommands, m_lSongStart);
        const double dSince = double(m_lBlockStart - llFrom) / m_dSamplesPerBeat,
                     dWaited = dSince > 0.0 && dSince < 0.5 * dBeat ? dSince : 0.0;
        const bool bBarBegins = bGroup && m_dBlockBeat - dWaited - m_dBarBeat < kRounded;
        m_bCountingIn = true;
        m_dLeftToCount = m_dBarBeat + (bBarBegins ? dBar : 2.0 * dBar) - 0.5 * dBeat - m_dBlockBeat;
        StartClick();
    }
    if (!m_bHostPlaying)
        return -1;
    const double dBefore = m_dLeftToCount;
    m_dLeftToCount -= m_dBlockEndBeat - m_dBlockBeat;
    if (dBefore >= 0.0 && m_dLeftToCount > -0.5 * dBeat)
        return -1;
    m_bClickStop = true;
    const bool bNoBar = m_dLeftToCount < -dBar - dBeat; // a short cycle may hold no bar line: then a beat will do
    const long lFrame = FrameOfNextPoint(bNoBar ? dBeat : dBar, lFrames, m_dBarBeat);
    m_bCountingIn = lFrame < 0;
    return lFrame;
}

void CLoopBaseFX::AntiClickPlaybackFadeIn() { m_lFadeInLeft = m_lFadeInLength = std::max(Milliseconds(5.0), 1L); }

void CLoopBaseFX::RenderAntiClickStartingFadeIn(float* const* ppBuffers, long lFrames, long lOffset)
{
    const long lLeft = m_lFadeInLeft, n = std::min(lLeft, lFrames - lOffset);
    if (n < 1)
        return;
    const float fStep = 1.0f / float(m_lFadeInLength), fStart = float(m_lFadeInLength - lLeft) * fStep;
    for (long c = 0; c < m_lChannels; ++c)
        for (long i = 0; i < n; ++i)
            ppBuffers[c][lOffset + i] *= ShortFade(fStart + fStep * float(i));
    m_lFadeInLeft = lLeft - n;
}

void CLoopBaseFX::RenderSilence(float* const* ppBuffers, long lFrames) const
{
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Clear(ppBuffers[c], Vec::TLen(lFrames));
}

void CLoopBaseFX::ResetFadeOut()
{
    ResetCountIn();
    m_lFadeOutLength = m_lFadeOutLeft = 0;
}
}
