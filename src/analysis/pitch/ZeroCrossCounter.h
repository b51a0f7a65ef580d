#pragma once
#include "dsp/filters/Biquad.h"
#include <cstddef>
#include <vector>

inline namespace vxdsp {

// A frequency from how often the sound crosses zero: quick, for clean periodic sounds. For callers outside the library.
class CZeroCrossCounter : public CGen
{
public:
    explicit CZeroCrossCounter(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex == 0 ? In(pBuffer) : m_pInput; }
    void Reset() override;
    void Process() override;
    void SetFrequencyEstimate(float fHz, float fQ); // passes only a band around it; 0: everything
    float Frequency() const;                        // Hz; 0 until there were three crossings

private:
    static constexpr size_t kMinCrossings = 3, kMaxCrossings = 1024;

    float* m_pInput;
    CBiquad m_Around;
    std::vector<float> m_vFiltered;
    bool m_bFilters = false;
    const float m_fRelease; // share of the distance to the peak that the envelope falls per sample
    float m_fEnvelope = 0.0f;
    bool m_bArmed = true;           // for an upward crossing
    std::vector<long> m_vCrossings; // positions, in a ring
    size_t m_uCrossings = 0;        // since the last reset
};
}
