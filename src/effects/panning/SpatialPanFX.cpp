/*
 * Mixes the inputs to loudspeakers with gains that follow the pan position. SetActive gives the
 * playing speakers to m_Panning and notes their channels, GetGains turns an azimuth into one gain
 * per output channel, and SetPan passes these to the mixer that OnProcess runs. With equal input
 * and output formats each channel only changes its level.
 */
#include "effects/panning/SpatialPanFX.h"

inline namespace vxdsp {

CSpatialPanFX::CSpatialPanFX(TAudioBusFormat eInput, TAudioBusFormat eOutput, float fFs)
    : CSurroundPanner(fFs, NumChannelsForFormat(eInput), NumChannelsForFormat(eOutput), nullptr, kMaxFrames),
      m_eOutput(eOutput), m_bBalancer(eInput == eOutput), m_ProcData(kMaxFrames, fFs, 1L),
      m_Mixer(m_ProcData, unsigned(m_lNumInputs), unsigned(m_lNumOutputs), 10.0f, false)
{
    // SetPan calls SetActive only for a changed mask, and here it compares m_Pan with itself, so
    // the speakers have to be set first.
    SetActive(m_Pan.m_lActive);
    SetPan(m_Pan);
}

void CSpatialPanFX::SetActive(long lMask)
{
    std::array<SpatialPosition::Cartesian, kMaxChannels> aSpeakers;
    size_t uSpeakers = 0;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const int iSpeaker = ChannelIDsForFormat(m_eOutput)[c];
        if (iSpeaker == kSpeakerLFE || !(lMask >> c & 1))
            continue;
        // Closes the gaps: if channel 3 is the LFE and all others play, speaker 3 is channel 4.
        m_alChannels[uSpeakers] = c;
        aSpeakers[uSpeakers++] = SpatialPosition::Polar{ GetAngleForChannel(m_eOutput, iSpeaker),
                                                         GetElevationAngleForChannel(m_eOutput, iSpeaker) }
                                     .ToCartesian();
    }
    m_Panning.SetSpeakers({ aSpeakers.data(), uSpeakers }, m_bBalancer);
}

void CSpatialPanFX::GetGains(float fAzimuth, float* pfGains) const
{
    float aGains[kMaxChannels];
    m_Panning.GetGains(SpatialPosition::Polar{ fAzimuth, m_Pan.m_fElevation, m_Pan.m_fRadius }.ToCartesian(), aGains);
    // Channels whose speakers don't play stay at zero.
    std::fill_n(pfGains, kMaxChannels, 0.0f);
    for (long i = 0; i < m_Panning.NumSpeakers(); ++i)
        pfGains[m_alChannels[i]] = aGains[i];
    for (long c = 0; c < m_lNumOutputs; ++c)
        if (const int iSpeaker = ChannelIDsForFormat(m_eOutput)[c]; iSpeaker == kSpeakerLFE)
            pfGains[c] = m_Pan.m_fLFELevel;
        else if (iSpeaker == kSpeakerC)
            pfGains[c] *= m_Pan.m_fCenterLevel;
}

void CSpatialPanFX::SetPan(TSurroundPan const& pan)
{
    if (pan.m_lActive != m_Pan.m_lActive)
        SetActive(pan.m_lActive);
    // Has to precede GetGains, which reads elevation, radius and levels from m_Pan.
    m_Pan = pan;
    float aGains[kMaxChannels];
    if (m_bBalancer) {
        GetGains(pan.m_fAzimuth, aGains);
        // The squares of the panning gains add up to 1, so 5 speakers have 0.447 each in the
        // middle, times 2.236. The LFE is not among them and stays unscaled.
        const float fScale = std::sqrt(float(m_Panning.NumSpeakers())); // makes all gains 1 in the middle
        for (unsigned c = 0; c < unsigned(m_lNumOutputs); ++c)
            m_Mixer.SetLevelForInOut(aGains[c] * (ChannelIDsForFormat(m_eOutput)[c] == kSpeakerLFE ? 1.0f : fScale), c,
                                     c, 0.0f);
        return;
    }
    for (unsigned i = 0; i < unsigned(m_lNumInputs); ++i) {
        // For a stereo input, azimuth 10 and spread 90 put the channels at -35 and 55 degrees.
        GetGains(pan.m_fAzimuth + (i ? 0.5f : -0.5f) * pan.m_fSpread, aGains);
        for (unsigned o = 0; o < unsigned(m_lNumOutputs); ++o)
            m_Mixer.SetLevelForInOut(aGains[o], i, o, 0.0f);
    }
}

long CSpatialPanFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Mixer);
    return pInfo->m_lFrames;
}
}
