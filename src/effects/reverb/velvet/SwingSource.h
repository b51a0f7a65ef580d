#pragma once
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/reverb/velvet/SwingAllpass.h"

inline namespace vxdsp {

// Modulates the allpasses, by a slow oscillator or at random
class CSwingSource
{
public:
    static constexpr long kFrames = 64; // length of a TSwing
    enum EWave : long { kSine = 1, kRandom, kNoise };
    struct TSettings
    {
        long m_lWave = kRandom;
        float m_fAmount = 0.0f, m_fHz = 0.7f, m_fShape = 0.0f; // 0 to 1; Hz; 0 to 1
        bool operator==(const TSettings&) const = default;
    };

    explicit CSwingSource(float fFs);
    void Set(const TSettings& settings);
    void Reset();
    TSwing Next(); // for the next kFrames frames; within CSwingAllpass::kMaxSlope

private:
    CProcData m_ProcData;
    CPolyLfo m_Lfo;
    TSettings m_Settings;
    float m_fDepth = 0.0f, m_fValue = 0.0f, m_fPlace = 0.0f, m_fLongestStep;
};
}
