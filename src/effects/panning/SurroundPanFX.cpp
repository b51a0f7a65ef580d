/*
 * Pans a mono or stereo source through a mixer, or rebalances channels that stay on their own
 * speaker through one gain each. Both take a whole position in SetPan and work out new gains from
 * it, while OnProcess applies them block by block. Reset lets the balancer's glides jump to their
 * targets and passes the reset on to the mixer of the panner.
 */
#include "effects/panning/SurroundPanFX.h"
#include "effects/panning/SpatialPanFX.h"

inline namespace vxdsp {

CSurroundPanFX::CSurroundPanFX(float fFs, long lInputs, long lOutputs, float const* pfAzimuths)
    : CSurroundPanner(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.0004f),
      m_Mixer(m_ProcData, lInputs, lOutputs, pfAzimuths)
{
    m_Mixer.SetPanAngle(180.0f);
    m_Mixer.SetCompensated(true);
    m_Mixer.SetLevelMode(CSurroundGain::kConstantPower);
}

void CSurroundPanFX::SetPan(TSurroundPan const& pan)
{
    for (long i = 0; i < m_lNumInputs; ++i) {
        // Two inputs sit half the spread to either side: azimuth 30 with spread 90 gives -15 and
        // 75 degrees, so -0.083 and 0.417 after the division. A single input ignores the spread.
        const float fSide = m_lNumInputs < 2 ? 0.0f : i ? 0.5f : -0.5f;
        m_Mixer.SetPan(i, (pan.m_fAzimuth + fSide * pan.m_fSpread) / 180.0f);
        m_Mixer.SetDiversity(i, 1.0f - pan.m_fRadius);
    }
    m_Mixer.SetLfeLevel(pan.m_fLFELevel);
    m_Mixer.SetCenterLevel(pan.m_fCenterLevel);
    m_Mixer.SetOutputActivityMask(pan.m_lActive);
    m_Mixer.SetSeparationActivity(pan.m_bSeparation);
    m_Mixer.SetSeparationXF(pan.m_fSeparationFront);
    m_Mixer.SetSeparationXR(pan.m_fSeparationRear);
    m_Mixer.SetSeparationY(pan.m_fSeparationDepth);
}

long CSurroundPanFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Mixer);
    return pInfo->m_lFrames;
}

CSurroundBalanceFX::CSurroundBalanceFX(float fFs, long lChannels, float const* pfAzimuths)
    : CSurroundPanner(fFs, lChannels, lChannels, nullptr, kMaxFrames),
      m_Gain(pfAzimuths, m_afGains.data(), lChannels, true, true)
{
    m_afGains.fill(1.0f);
    for (CGlide& glide : m_aGlides) {
        glide.SetLength(CGlide::Frames(10.0f, fFs));
        glide.Set(1.0f);
    }
}

void CSurroundBalanceFX::SetPan(TSurroundPan const& pan)
{
    m_Gain.SetAzimuth(pan.m_fAzimuth);
    m_Gain.SetRadius(pan.m_fRadius);
    m_Gain.SetLfeLevel(pan.m_fLFELevel);
    m_Gain.SetCenterLevel(pan.m_fCenterLevel);
    m_Gain.SetChannelActivity(pan.m_lActive);
    // Has to follow the setters, so that the gains belong to the whole new position and not to a
    // mix of old and new.
    m_Gain.CalcSurroundGain(0.0f, m_afGains.data());
    for (size_t c = 0; c < size_t(m_lNumOutputs); ++c)
        m_aGlides[c].Set(m_afGains[c]);
}

void CSurroundBalanceFX::Reset()
{
    for (CGlide& glide : m_aGlides)
        glide.Jump();
}

long CSurroundBalanceFX::OnProcess(TProcessInfo* pInfo)
{
    // Input c feeds output c, so both sides need the same layout, with at most kMaxChannels
    // channels.
    for (size_t c = 0; c < size_t(m_lNumOutputs); ++c)
        m_aGlides[c].Next(pInfo->m_lFrames).Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}
}
