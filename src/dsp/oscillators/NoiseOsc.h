#pragma once
#include "dsp/oscillators/Oscillator.h"

inline namespace vxdsp {

// Noise with a pitch: from a whistle to a broad rush. For callers outside the library.
class CNoiseOsc : public COscillator
{
public:
    explicit CNoiseOsc(CProcData& procData);

    void SetModulation(long lIndex, float* pBuffer) override; // 1: added to the wave shape
    void Start() override { m_fBand = m_fLow = 0.0f; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;
    virtual void SetWaveShape(float fShape) { m_fShape = fShape; } // -1 broad to 1 narrow

private:
    // A pseudo-random value from -1 to 1: adds up neighbouring words of a ring
    float Next()
    {
        const unsigned uNext = (m_uIndex + 1) & 7;
        m_aWords[m_uIndex] = uint16_t(m_aWords[m_uIndex] + m_aWords[uNext]);
        m_uIndex = uNext;
        return (float(int16_t(m_aWords[uNext])) + 0.5f) * 0x1p-15f;
    }

    float* m_pShapeMod = m_pNullBuf;
    TShared<float> m_fShape{ 0.0f };
    uint16_t m_aWords[8] = {};
    unsigned m_uIndex = 0;
    float m_fBand = 0.0f, m_fLow = 0.0f; // state of the filter
};
}
