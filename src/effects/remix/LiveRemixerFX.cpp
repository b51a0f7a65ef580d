#include "effects/remix/LiveRemixerFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// Notes that are repeated or reversed may have begun a whole note ago
static long HistoryFrames(float fFs) { return long((CLiveRemixerLFObank::kLongestNote + 0.5) * double(fFs)); }

TRemixStage::TRemixStage(float fFs, TAudioBusFormat eFormat)
    : m_fFs(fFs), m_eFormat(eFormat), m_lChannels(NumChannelsForFormat(eFormat)), m_ProcData(kMaxFrames, fFs, 0.001f),
      m_Song(fFs), m_vIn(size_t(m_lChannels), CAlignedBuffer<float>(size_t(kMaxFrames))), m_vOut(m_vIn),
      m_Before(m_lChannels, HistoryFrames(fFs)), m_Behind(m_lChannels, HistoryFrames(fFs))
{
    for (size_t c = 0; c < m_vIn.size(); ++c) {
        m_vpIn.push_back(m_vIn[c].data());
        m_vpOut.push_back(m_vOut[c].data());
    }
}

bool TRemixStage::IsHeard(std::vector<float*> const& vpSound) const
{
    return std::any_of(vpSound.begin(), vpSound.end(),
                       [this](float const* p) { return Vec::MaxMagnitude(p, Vec::TLen(Frames())) > 1e-3f; });
}

void CLiveRemixerFX::Activate(bool bOn)
{
    m_bOn = bOn;
    m_bLeaves = !bOn || (m_bIn && m_bRemembers && m_bLeaves);
}

bool CLiveRemixerFX::HasLeft()
{
    if (m_bLeaves && m_Share.Target() == 0.0f && !m_Share.Moves())
        m_bIn = false;
    return !m_bIn;
}

bool CLiveRemixerFX::ComesIn(bool bAtOnce, long& lFrames)
{
    if (m_bOn && m_bIn && m_bLeaves) // it comes back after it has left
        lFrames = std::min(lFrames, m_Share.Target() == 0.0f ? m_Share.FramesLeft() : OutFrames());
    if (!m_bOn || m_bIn)
        return false;
    if (const long lWaits = FXWaits(lFrames); lWaits > 0) {
        lFrames = std::min(lFrames, lWaits);
        return false;
    }
    m_bIn = true;
    m_bLeaves = m_bBeginsAnew = m_bSounds = m_bIsHeard = false;
    m_bOfSong = m_Stage.m_bSongSounds;
    m_Share.JumpTo(bAtOnce ? 1.0f : 0.0f);
    FXStart();
    return true;
}

void CLiveRemixerFX::BeginWithSong()
{
    if (!m_bIn || (m_bSounds && !m_bOfSong))
        return;
    m_bIn = m_bIsHeard; // if it is heard, it fades out
    m_bLeaves = m_bBeginsAnew = true;
}

// The sound after the effects also holds this effect's own output: so the memory keeps what it has recorded itself
void CLiveRemixerFX::Remember(CSoundMemory& memory, long lFrom) const
{
    memory.Begin(m_Stage.Now(), *m_Stage.m_pHeard, lFrom, m_Stage.m_pHeard == &m_Stage.m_Behind);
}
long CLiveRemixerFX::KnowsFrom(CSoundMemory const& memory) const
{
    const long lKnown = std::max(m_Stage.m_pHeard->KnowsFrom(), m_Stage.m_Song.Start());
    return m_Stage.m_pHeard == &m_Stage.m_Behind ? std::max(lKnown, memory.MissedUntil()) : lKnown;
}

void CLiveRemixerFX::Process(float* const* ppSound)
{
    m_Share.SetLength(m_bLeaves ? OutFrames() : m_lIn);
    const TRamp share = m_Share.To(m_bLeaves ? 0.0f : 1.0f, m_Stage.Frames());
    // The input fades too, unless the effect remembers: so no echo begins or ends with a click
    const TRamp input = m_bRemembers ? TRamp{ 1.0f, 0.0f, 1.0f, 0 } : share;
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        input.Scale(ppSound[c], m_Stage.In(c), m_Stage.Frames());
    FXProcess();
    const bool bSounds = m_Stage.IsHeard(m_Stage.m_vpOut);
    m_bSounds = m_bSounds || bSounds;
    m_bIsHeard = bSounds || m_Stage.IsHeard(m_Stage.m_vpIn);
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        share.Mix(ppSound[c], m_Stage.Out(c), ppSound[c], m_Stage.Frames());
}
}
