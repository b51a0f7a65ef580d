/*
 * Plays a block through two paths, an amplifier chain and a direct box, and mixes them into the
 * outputs. The mix decides which path is processed: at 0 or 1 one of them rests, and it is reset
 * when it comes back. The chain works in place in the output buffers, while the direct sound has
 * buffers of its own and goes through delay lines, so that it can be made as late as the
 * amplifier.
 */
#include "effects/amps/bass/BassAmp2Rig.h"

inline namespace vxdsp {

// Members are built in the order of the header, so each device must be declared before the switch
// that takes it. m_aDirect has two buffers, so lChannels mustn't exceed 2.
CBassAmp2Rig::CBassAmp2Rig(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight)
    : CBasicFX(fFs, lChannels, lChannels, pHost, kMaxFrames), m_Amp(fFs, lChannels, pHost, kMaxFrames),
      m_EQ(fFs, lChannels, pHost, kMaxFrames), m_Compressor(fFs, 0, lChannels, pHost, kMaxFrames, false),
      m_Power(fFs, lChannels, pHost, kMaxFrames),
      m_Speaker(fFs, lChannels, pHost, kMaxFrames, ECabinetGrid::Bass, bLight),
      m_Direct(fFs, lChannels, pHost, kMaxFrames), m_Pedal(fFs, lChannels, kMaxFrames, false),
      m_SwitchedPedal(m_Pedal, fFs, kMaxFrames), m_SwitchedEQ(m_EQ, fFs, kMaxFrames),
      m_SwitchedCompressor(m_Compressor, fFs, kMaxFrames), m_SwitchedPower(m_Power, fFs, kMaxFrames),
      m_vDelays(size_t(lChannels), CFadingDelay(256, CGlide::Frames(20.0f, fFs))),
      m_In(CGlide::Frames(20.0f, fFs), 1.0f), m_Preamp(CGlide::Frames(20.0f, fFs), 1.0f),
      m_Mix(CGlide::Frames(20.0f, fFs), 0.5f)
{
    for (long c = 0; c < lChannels; ++c)
        m_aDirect[c].Allocate(kMaxFrames);
}

void CBassAmp2Rig::SetTrims(float fIn, float fPreamp)
{
    m_In.Set(fIn);
    m_Preamp.Set(fPreamp);
}

void CBassAmp2Rig::SetPedal(long lAmp)
{
    // 3 and 4 are the two channels of kClassicAmp. For other amplifiers only the switch changes,
    // and the coefficients stay as they were.
    const bool bOn = lAmp == 3 || lAmp == 4;
    if (bOn)
        m_Pedal.Coefficients(-8.75f, 1000.0f, lAmp == 3 ? -2.0f : -4.5f, 1.0f);
    m_SwitchedPedal.Set(bOn);
}

void CBassAmp2Rig::SetSwitches(bool bEQ, bool bCompressor, bool bPower)
{
    m_SwitchedEQ.Set(bEQ);
    m_SwitchedCompressor.Set(bCompressor);
    m_SwitchedPower.Set(bPower);
}

void CBassAmp2Rig::SetDirectDelay(long lFrames)
{
    for (CFadingDelay& delay : m_vDelays)
        delay.SetDelay(lFrames);
}

// The caller passes the switches, so it can ask about a setup that the devices haven't received
// yet.
long CBassAmp2Rig::AmpLatency(bool bPedal, bool bPower)
{
    return m_Amp.GetProcessDelay() + (bPedal ? m_Pedal.GetProcessDelay() : 0) +
           (bPower ? m_Power.GetProcessDelay() : 0);
}

void CBassAmp2Rig::ResetAmp()
{
    m_Amp.Reset();
    for (CSwitchedFX* p : { &m_SwitchedPedal, &m_SwitchedEQ, &m_SwitchedCompressor, &m_SwitchedPower })
        p->Reset();
    m_Speaker.Reset();
    m_In.Jump();
    m_Preamp.Jump();
}

// Fades in, because filters that start in the middle of a tone click
void CBassAmp2Rig::BeginAmp()
{
    ResetAmp();
    // Has to follow ResetAmp, which makes m_In jump to its target and would undo the start from 0.
    m_In.JumpTo(0.0f);
}

void CBassAmp2Rig::Reset()
{
    ResetAmp();
    m_Direct.Reset();
    for (CFadingDelay& delay : m_vDelays)
        delay.Reset();
    m_Mix.Jump();
    // No path counts as resting now, so the next block starts without BeginAmp and its fade.
    m_bAmpRests = m_bDirectRests = false;
}

void CBassAmp2Rig::TickleMemory()
{
    m_Amp.TickleMemory();
    m_Speaker.TickleMemory();
}

void CBassAmp2Rig::RunAmp(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    float** const ppSound = pInfo->m_ppOutputs;
    const auto Scale = [=, this](CGlide& glide, float* const* ppIn) {
        // One ramp serves all channels, because Next moves the glide on and must be called once
        // per block.
        const TRamp gain = glide.Next(lFrames);
        for (long c = 0; c < m_lNumOutputs; ++c)
            gain.Scale(ppIn[c], ppSound[c], lFrames);
    };
    TProcessInfo inPlace(m_lPosition, lFrames, ppSound, ppSound);
    Scale(m_In, pInfo->m_ppInputs);
    m_Amp.Process(&inPlace);
    m_SwitchedPedal.Process(m_lPosition, lFrames, ppSound);
    Scale(m_Preamp, ppSound);
    if (!m_bEQBehind)
        m_SwitchedEQ.Process(m_lPosition, lFrames, ppSound);
    m_SwitchedCompressor.Process(m_lPosition, lFrames, ppSound);
    if (m_bEQBehind)
        m_SwitchedEQ.Process(m_lPosition, lFrames, ppSound);
    m_SwitchedPower.Process(m_lPosition, lFrames, ppSound);
    m_Speaker.Process(&inPlace);
}

long CBassAmp2Rig::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp mix = m_Mix.Next(lFrames);
    const bool bAmp = !mix.Is(1.0f), bDirect = !mix.Is(0.0f);
    float* apDirect[2] = { m_aDirect[0].data(), m_aDirect[1].data() };
    if (bDirect) {
        if (m_bDirectRests)
            m_Direct.Reset();
        TProcessInfo direct(m_lPosition, lFrames, pInfo->m_ppInputs, apDirect);
        m_Direct.Process(&direct);
    }
    // While the direct sound isn't heard, its delay lines take the input instead, so that they never hold old sound
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_vDelays[c].Write(bDirect ? apDirect[c] : pInfo->m_ppInputs[c], lFrames);
        m_vDelays[c].ReadWritten(apDirect[c], lFrames);
    }
    // Has to follow the direct path, because RunAmp overwrites the outputs, which would destroy
    // the input if both were the same memory.
    if (bAmp) {
        if (m_bAmpRests)
            BeginAmp();
        RunAmp(pInfo);
    }
    for (long c = 0; c < m_lNumOutputs; ++c)
        mix.Mix(pInfo->m_ppOutputs[c], apDirect[c], pInfo->m_ppOutputs[c], lFrames);
    m_bAmpRests = !bAmp;
    m_bDirectRests = !bDirect;
    return lFrames;
}
}
