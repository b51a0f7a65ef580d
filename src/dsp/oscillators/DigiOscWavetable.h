#pragma once
#include "dsp/oscillators/RovuDuviData.h"
#include "framework/RefCountRT.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Single-cycle waves, each at several levels: level 0 is the fundamental alone, the last one has all harmonics. Never
// changes once built.
class CDigiOscWavetable : public CRefCountRT
{
public:
    static constexpr int kMaxLevels = 20, kMaxHarmonics = 512;
    static const int m_lHarmonics[kMaxLevels]; // the most that each level holds

    // A cycle has 2^iOrder samples. iHarmonicLimit: harmonics of every wave; 0: as many as the longest spectrum has.
    // Shorter spectra are extended.
    CDigiOscWavetable(const CRovuDuviData* pData, int iOrder, int iHarmonicLimit);
    virtual void TickleMemory();

    // Continues a spectrum above its iKnown levels with its top half, which gets weaker each time; with fewer than 22
    // levels it only adds zeros
    static void ExtendSpectrum(float* pLevels, int iKnown, int iWanted);

    int NumWaves() const { return int(m_vWaves.size()); }
    int NumLevels() const { return m_iLevels; }
    int Order() const { return m_iOrder; }
    const float* Wave(int iWave, int iLevel) const { return m_vWaves[iWave].data() + (size_t(iLevel) << m_iOrder); }

private:
    int m_iOrder, m_iLevels = 1;
    std::vector<CAlignedBuffer<float>> m_vWaves;
};
}
