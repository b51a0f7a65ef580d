#pragma once
#include "framework/ProcData.h"

inline namespace vxdsp {

// The last stage of a multi-effect: dry and wet mix, and the output's gain
class CMixStage
{
public:
    explicit CMixStage(const CProcData& procData, float fFullLevel = 1.0f) // pOutput 1: a gain of fFullLevel^2.737
        : m_ProcData(procData), m_fFullLevel(fFullLevel)
    {}
    void Reset() { m_bStarts = true; }
    // pMix, 0 to 1, and pOutput, 0 to 1 on the output's scale, have one value per control block. Output 0 may use the
    // buffer of any input, output 1 only that of input 1.
    void Process(float const* pMix, float const* pOutput, float const* const* ppDry, float const* const* ppWet,
                 float* const* ppOut, long lChannels);

private:
    const CProcData& m_ProcData;
    float m_fFullLevel, m_fMix = 0.0f, m_fGain = 1.0f; // m_fMix, m_fGain: reached so far
    float m_fScale = -1.0f, m_fScaleGain = 0.0f;       // the last value of the scale, and its gain
    bool m_bStarts = true;
};
}
