/*
 * Runs a delay for each channel and decides which rates and phases their oscillators get. The
 * setters spread values over the channels according to their position between left and right. For
 * each block, BeginBlock passes on the length and position and lines up linked channels with
 * channel 0, then Process renders one channel per call. BeginBlock has to come first, because all
 * channels read the block's length from the one m_ProcData.
 */
#include "effects/modulation/ModulationDelayBank.h"
#include <algorithm>

inline namespace vxdsp {

using namespace ModulationDelay;

// The azimuth of the left front speaker (fSide -1) or the right one (1); 30 degrees if the layout has none
static float FrontAngle(float const* pfAzimuths, long lChannels, float fSide)
{
    // Multiplying by fSide makes the wanted side positive, so one range serves both: for the left
    // side, -30 becomes 30 and matches, while 30 becomes -30 and does not. The first match wins.
    for (long c = 0; c < lChannels; ++c)
        if (const float f = fSide * pfAzimuths[c]; f > 25.0f && f < 50.0f)
            return pfAzimuths[c];
    return 30.0f * fSide;
}

CModulationDelayBank::CModulationDelayBank(float fFs, long lChannels, long lMaxFrames, float fMaxDelayMs, bool bFine,
                                           const CSurroundPhase& phase, float const* pfAzimuths)
    : m_ProcData(lMaxFrames, fFs, 1L), m_Phase(phase), m_vPhaseOffset(size_t(std::max(lChannels, 0L))),
      m_vLeftShare(m_vPhaseOffset.size())
{
    for (long c = 0; c < lChannels; ++c) {
        m_vChannels.push_back(std::make_unique<CModulationDelayChannel>(m_ProcData, fMaxDelayMs, bFine));
        if (pfAzimuths)
            m_vLeftShare[c] = LeftShareOfAngle(pfAzimuths[c], FrontAngle(pfAzimuths, lChannels, -1.0f),
                                               FrontAngle(pfAzimuths, lChannels, 1.0f));
    }
}

float CModulationDelayBank::LeftShare(size_t c) const
{
    // With one or two channels the index alone decides: channel 0 is left, channel 1 right. From
    // three on the shares from the constructor count; they stay 0 without azimuths.
    return m_vChannels.size() < 3 ? float(c == 0) : m_vLeftShare[c];
}

void CModulationDelayBank::SetParameter(TParaID eID, float fValue, long lChannel)
{
    ForChannels(lChannel, [=](CModulationDelayChannel& channel) { channel.SetParameter(eID, fValue); });
}

void CModulationDelayBank::SetRates(const TRates& rates, bool bLinked, long lPhaseMode)
{
    m_bLinked = bLinked;
    if (!bLinked)
        m_Phase.SetPhaseMode(CSurroundPhase::ePhaseNone);
    else if (lPhaseMode >= 0 && lPhaseMode < CSurroundPhase::ePhaseNone)
        m_Phase.SetPhaseMode(CSurroundPhase::TPhaseMode(lPhaseMode));
    TakePhaseOffsets();
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        const float fLeft = bLinked ? 1.0f : LeftShare(c);
        // A share of 0.25 with 2 Hz left and 4 Hz right gives 0.5 + 3 = 3.5 Hz.
        m_vChannels[c]->SetParameter(kLfo1Rate, fLeft * rates.m_fLfo1L + (1.0f - fLeft) * rates.m_fLfo1R);
        m_vChannels[c]->SetParameter(kLfo2Rate, fLeft * rates.m_fLfo2L + (1.0f - fLeft) * rates.m_fLfo2R);
    }
}

void CModulationDelayBank::SetPhaseSpread(float fDegrees, long lRandomSeed)
{
    m_fPhaseSpread = fDegrees;
    m_Phase.SetRandomSeed(lRandomSeed);
    m_Phase.SetPhaseSpreadDegree(fDegrees);
    TakePhaseOffsets();
}

void CModulationDelayBank::TakePhaseOffsets()
{
    for (size_t c = 0; c < m_vPhaseOffset.size(); ++c)
        m_vPhaseOffset[c] = 0.5f * m_Phase.GetChannelPhaseOffset(long(c));
}

void CModulationDelayBank::SetAllpassFrequencies(float fLeft, float fRight)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        m_vChannels[c]->SetParameter(kAllpassFreq, LeftShare(c) * fLeft + (1.0f - LeftShare(c)) * fRight);
}

void CModulationDelayBank::FollowFirstChannel(long lChannels)
{
    // Only the difference to channel 0 counts, since its own phase already contains its offset:
    // offsets of 0.1 and 0.35 put the follower 0.25 cycles ahead.
    if (m_bLinked)
        for (size_t c = 1; c < m_vChannels.size() && long(c) < lChannels; ++c)
            m_vChannels[c]->FollowLfos(*m_vChannels[0], m_vPhaseOffset[c] - m_vPhaseOffset[0]);
}

void CModulationDelayBank::Reset()
{
    for (auto& pChannel : m_vChannels)
        pChannel->Reset();
    if (m_bLinked && GetNumChannels() > 2) // in surround the first channel has an offset, too; the others follow it
        for (int i = 0; i < 2; ++i)
            m_vChannels[0]->SetPhaseOfLfo(i, m_vChannels[0]->PhaseOfLfo(i) + m_vPhaseOffset[0]);
}

void CModulationDelayBank::BeginBlock(const TProcessInfo& info)
{
    m_ProcData.BeginBlock(info.m_lFrames, info.m_lPosition);
    FollowFirstChannel(GetNumChannels());
}

void CModulationDelayBank::Process(float* pIn, float* pOut, long lChannel)
{
    CModulationDelayChannel& channel = *m_vChannels[lChannel];
    channel.SetInput(pIn);
    channel.SetOutput(pOut);
    channel.Process();
}
}
