/*
 * Splits interleaved sound into one buffer per channel, runs a high-pass over them in place,
 * interleaves them again and then applies the gain. GWRecordingDSP cuts longer sounds into pieces
 * that fit these buffers; the filter isn't reset between them, so the pieces join up.
 */
#include "analysis/services/RecordingFilter.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

VXDSPMusicRecDSP::VXDSPMusicRecDSP(float fFs, int iFlags)
    : m_bWithoutRumble((iFlags & kWithoutRumble) != 0), m_ProcData(kMaxFrames, fFs, 16.0f / 44100.0f),
      m_Filter(2, 1, m_ProcData, false, false)
{
    m_Filter.SetType(-1, 0, eBQHighPass, false);
    // The limit of 0.45 times the sample rate keeps the cutoff below half of it; it only matters
    // for rates below about 67 Hz.
    m_Filter.SetFrequency(-1, 0, std::min(0.45f * fFs, 30.0f), true);
    for (long c = 0; c < 2; ++c) {
        m_Filter.SetInput(c, m_aChannels[c]);
        m_Filter.SetOutput(c, m_aChannels[c]);
    }
}

void VXDSPMusicRecDSP::Process(float* pSound, int iFrames, int iChannels)
{
    const unsigned long uFrames = (unsigned long)std::clamp(iFrames, 0, kMaxFrames);
    if (m_bWithoutRumble && (iChannels == 1 || iChannels == 2)) {
        for (int c = 0; c < iChannels; ++c)
            Vec::Copy(pSound + c, iChannels, m_aChannels[c], 1, uFrames);
        m_Filter.SetNumChannels(iChannels);
        m_ProcData.BeginBlock(long(uFrames));
        m_Filter.Process();
        for (int c = 0; c < iChannels; ++c)
            Vec::Copy(m_aChannels[c], 1, pSound + c, iChannels, uFrames);
    }
    if (m_fGainDb != 0.0f)
        Vec::Scale(pSound, GainFromDb(m_fGainDb), pSound, uFrames * (unsigned long)std::max(iChannels, 0));
}

void VXDSPMusicRecDSP::GWRecordingDSP(float* pSound, int iFrames, int iChannels)
{
    // 2500 stereo frames become pieces of 1024, 1024 and 452; pSound moves on by 2048 floats each
    // time.
    for (; iFrames > 0; iFrames -= kMaxFrames, pSound += long(kMaxFrames) * iChannels)
        Process(pSound, std::min(iFrames, kMaxFrames), iChannels);
}

void VXDSPMusicRecDSP::Reset() { m_Filter.Reset(); }
void VXDSPMusicRecDSP::SetGaindB(float fDB) { m_fGainDb = fDB; }
float VXDSPMusicRecDSP::GaindB() const { return m_fGainDb; }
VXDSPMusicRecDSP::~VXDSPMusicRecDSP() = default;
}
