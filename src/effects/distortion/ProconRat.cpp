/*
 * Distorts in stages: filters shape the amplifier's gain, oversampled diodes clip, and a low-pass
 * sets the tone before level and mix. With the diodes alone, a plain drive gain replaces the
 * amplifier and the tone filter is left out. Coefficients and SetMix store what OnProcess then
 * glides to. The stages work in the output buffers, so KeepDry has to save the input first.
 */
#include "effects/distortion/ProconRat.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <cmath>

inline namespace vxdsp {

// The feedback network: two legs to ground, and a capacitor
static constexpr float kLowLeg = 560.0f, kBothLegs = 43.36079f, kFarad = 1e-10f;

CProconRat::CProconRat(float fFs, long lChannels, long lMaxFrames, bool bDelaysDry)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_bDelaysDry(bDelaysDry),
      m_ProcData(lMaxFrames, fFs, 1L), m_Amplifier(int(lChannels), 3, m_ProcData, true, false),
      m_Tone(int(lChannels), 1, m_ProcData, true, false), m_Oversampling(m_ProcData, lChannels, 4, 7),
      m_Diodes(m_ProcData, 501, 5e-14f, 0.039f, 1000.0f), m_vDry(size_t(lChannels)), m_vPast(size_t(lChannels))
{
    m_Amplifier.SetType(-1, 0, eBQHighShelf1, false);
    m_Amplifier.SetFrequency(-1, 0, 60.0f, false);
    m_Amplifier.SetType(-1, 1, eBQHighShelf1, false);
    m_Amplifier.SetFrequency(-1, 1, 1540.0f, false);
    m_Amplifier.SetType(-1, 2, eBQLowPass1, false);
    for (int i = 0; i < 3; ++i)
        m_Amplifier.SetGlideTime(-1, i, 20.0f);
    m_Tone.SetGlideTime(-1, 0, 20.0f);
    for (long c = 0; c < lChannels; ++c) {
        // Room for the latency and a whole block, as KeepDry puts one behind the other. The
        // latency comes from m_Oversampling, which the initializers have already built.
        m_vDry[c].Allocate(size_t(lMaxFrames + GetProcessDelay()));
        m_vPast[c].Allocate(size_t(GetProcessDelay()));
    }
    for (CGlide& gain : m_aGains)
        gain.SetLength(CGlide::Frames(50.0f, fFs));
    Coefficients(0.0f, 20000.0f, 0.0f, 0.0f);
}

long CProconRat::Coefficients(float fDrive, float fTone, float fOutput, float fDiodesOnly)
{
    CRangeCheck clamp;
    m_fDrive = GainFromDb(clamp(fDrive, -20.0f, 100.0f));
    m_fOutput = GainFromDb(clamp(fOutput, -100.0f, 40.0f));
    m_bDiodesOnly = clamp(fDiodesOnly, 0.0f, 1.0f) > 0.0f;
    m_Tone.SetFrequency(-1, 0, clamp(fTone, 20.0f, 20000.0f), true);
    // The amplifier can't go below a gain of 1. A lower drive survives in m_fDrive, for the diodes
    // alone.
    DesignAmplifier(std::max(m_fDrive, 1.0f));
    return clamp.Status();
}

// The legs let the gain rise in two steps, and the capacitor takes it back at high frequencies
void CProconRat::DesignAmplifier(float fGain)
{
    // A gain of 10 gives about 390 ohms, so the first shelf lifts by 4.6 dB and the second by the
    // remaining 15.4 dB of the 20.
    const float fOhm = kBothLegs * (fGain - 1.0f), fLow = DbFromGain(1.0f + fOhm / kLowLeg);
    m_Amplifier.SetGaindB(-1, 0, fLow, true);
    m_Amplifier.SetGaindB(-1, 1, DbFromGain(fGain) - fLow, true);
    // The higher the gain, the lower this cutoff: about 11.6 kHz at 70 dB. At a gain of 1 the
    // resistance is zero, so it counts as at least 1 ohm to avoid a division by zero, and the
    // second limit keeps the result below half the sample rate.
    m_Amplifier.SetFrequency(-1, 2, std::min(1.0f / (6.2831853f * std::max(fOhm, 1.0f) * kFarad), 0.49f * m_fFs), true);
}

void CProconRat::Reset()
{
    m_Amplifier.Reset();
    m_Tone.Reset();
    m_Oversampling.Reset();
    for (CAlignedBuffer<float>& v : m_vPast)
        v.Clear();
    // The same products as in OnProcess; otherwise the first block after a reset would start with
    // a glide.
    m_aGains[kWet].JumpTo(m_fMix * m_fOutput);
    m_aGains[kDry].JumpTo(1.0f - m_fMix);
    m_aGains[kDrive].JumpTo(m_fDrive);
    m_aGains[kOutput].JumpTo(m_fOutput);
}

// Copies the dry sound, since the outputs may be the inputs. m_vDry begins with the last frames before the block, as
// many as the latency; the block's own frames follow.
void CProconRat::KeepDry(const TProcessInfo& info)
{
    for (long c = 0; c < m_lNumInputs; ++c) {
        CAlignedBuffer<float>&v = m_vDry[c], &vPast = m_vPast[c];
        std::copy(vPast.begin(), vPast.end(), v.begin());
        std::copy_n(info.m_ppInputs[c], info.m_lFrames, v.begin() + vPast.size());
        // Also right for blocks shorter than the latency: with a latency of 10 and 4 frames, six
        // older frames stay and the four new ones follow.
        std::copy_n(v.begin() + info.m_lFrames, vPast.size(), vPast.begin());
    }
}

long CProconRat::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // All four glides advance in every block, even those the current mode doesn't use, so a change
    // of mode finds them up to date.
    const TRamp wet = m_aGains[kWet].To(m_fMix * m_fOutput, lFrames), dry = m_aGains[kDry].To(1.0f - m_fMix, lFrames),
                drive = m_aGains[kDrive].To(m_fDrive, lFrames), output = m_aGains[kOutput].To(m_fOutput, lFrames);
    // A delayed dry sound is kept even while it is silent. Without that, turning the mix down
    // would bring up stale frames from m_vPast.
    if (m_bDelaysDry || !dry.Is(0.0f))
        KeepDry(*pInfo);
    m_ProcData.BeginBlock(lFrames, m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Amplifier.SetInput(c, pInfo->m_ppInputs[c]);
        m_Amplifier.SetOutput(c, pInfo->m_ppOutputs[c]);
        m_Tone.SetInput(c, pInfo->m_ppOutputs[c]);
        m_Tone.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    if (!m_bDiodesOnly)
        m_Amplifier.Process();
    for (long c = 0; c < m_lNumInputs; ++c) {
        float* const pOut = pInfo->m_ppOutputs[c];
        if (m_bDiodesOnly)
            drive.Scale(pInfo->m_ppInputs[c], pOut, lFrames);
        m_Oversampling.Process(c, pOut, [this](float* p, long n) { m_Diodes.ProcessBuffers(int(n), p, p); });
        if (m_bDiodesOnly) // the level counts a second time in "wet": songs rely on it
            output.Scale(pOut, pOut, lFrames);
    }
    if (!m_bDiodesOnly)
        m_Tone.Process();
    for (long c = 0; c < m_lNumInputs; ++c) {
        wet.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
        // From the start of m_vDry the sound is late by the latency; behind the past frames it is
        // the current block, undelayed.
        if (!dry.Is(0.0f))
            dry.Add(m_vDry[c].data() + (m_bDelaysDry ? 0 : m_vPast[c].size()), pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
}
