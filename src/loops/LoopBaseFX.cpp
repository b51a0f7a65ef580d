#include "loops/LoopBaseFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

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
      m_bLive(bLive)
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

// The first engine that sees the group done names the block, and all of them begin with the next one. A host whose
// position stands still doesn't keep them waiting.
bool CLoopBaseFX::MayTakeCommands()
{
    if (g_playerAndLooperRefCountToAllowCommands > 0)
        return false;
    if (m_lGroup == 0) // nobody to wait for
        return true;
    int64_t llTime = kCommandsFromNextBlock;
    if (g_playerAndLooperTimeToAllowCommands.compare_exchange_strong(llTime, m_lBlockStart))
        llTime = m_lBlockStart;
    const bool bSameBlock = llTime != kCommandsAnyTime && llTime == m_lBlockStart;
    const bool bMay = !bSameBlock || m_bHeldBack;
    m_bHeldBack = bSameBlock;
    return bMay;
}

void CLoopBaseFX::StartWithCountIn()
{
    if (!m_bCountIn)
        return;
    m_bCountingIn = true;
    m_bCountInFinished = false;
    const double dBeat = 4.0 / double(m_lHostDenominator);
    m_dCountInTarget = m_dBlockBeat + dBeat * (double(m_lHostNumerator) - 0.5);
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
