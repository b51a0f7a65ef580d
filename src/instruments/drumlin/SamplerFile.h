#pragma once
#include "instruments/drumlin/DrumSamples.h"

inline namespace vxdsp {

class CHost;

// A zone of an instrument that the host's sampler reads
struct TSamplerZone
{
    // Velocities, gain and the sound's file; with bWithAudio the sound itself, and the instrument's file
    TSampleShareData m_Sample;
    int m_iLowKey, m_iHighKey, m_iRootKey;
    bool m_bFixedPitch;
    float TuneAt(int iKey) const { return m_bFixedPitch ? 0.0f : float(iKey - m_iRootKey); }
};

// False when the host can't read the file. Zones without a sample are left out, and with bWithAudio those that can't be
// read.
bool ReadSamplerFile(CHost* pHost, CFileRef const& file, std::vector<TSamplerZone>& vZones, bool bWithAudio,
                     size_t uMostZones);
}
