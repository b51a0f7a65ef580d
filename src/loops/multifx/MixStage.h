#pragma once
#include "framework/ProcData.h"

// The end of a multi-effect: what came in mixed with what became of it, and the output's gain
class CMixStage
{
public:
    explicit CMixStage(const CProcData& procData, float fFullLevel = 1.0f) // the output's level at the end of its scale
        : m_ProcData(procData), m_fFullLevel(fFullLevel)
    {}
    void Reset() { m_bStarts = true; }
    // One value per control block of the mix, 0 to 1, and of the output's scale. Output 0 may be the buffer of an
    // input, and output 1 that of input 1.
    void Process(float const* pMix, float const* pOutput, float const* const* ppDry, float const* const* ppWet,
                 float* const* ppOut, long lChannels);

private:
    const CProcData& m_ProcData;
    float m_fFullLevel, m_fMix = 0.0f, m_fGain = 1.0f; // reached
    float m_fScale = -1.0f, m_fScaleGain = 0.0f;       // the last value of the scale, and its gain
    bool m_bStarts = true;
};
