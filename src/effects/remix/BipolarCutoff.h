#pragma once
#include "framework/Source.h"

inline namespace vxdsp {

// One control for a low-pass and a high-pass, with their resonance: below 0 the low-pass closes, above 0 the high-pass
class CBipolarCutoff
{
public:
    explicit CBipolarCutoff(CProcData& procData);

    void Set(float f);
    void SetResonance(float f) { m_Resonance.SetValue(f, false); }
    void Reset(); // jumps to the newest values
    void Process();

    // One value per control block
    float* Low() { return m_vLow.data(); }
    float* High() { return m_vHigh.data(); }
    float* Resonance() { return m_vResonance.data(); }

private:
    CSource m_Low, m_High, m_Resonance;
    CAlignedBuffer<float> m_vLow, m_vHigh, m_vResonance;
};
}
