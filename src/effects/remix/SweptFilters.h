#pragma once
#include "dsp/synthfilters/StateVarTV.h"
#include "platform/AlignedBuffer.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// A state-variable filter for every channel, computed four at a time. All follow the same cutoff and resonance, each
// channel a little higher than the one before.
class CSweptFilters
{
public:
    // lMode and lQMode: of CStateVarTV
    CSweptFilters(CProcData& procData, long lChannels, long lMode, long lQMode, float fQ = 1.0f);

    void Reset();
    // One value per control block. pResonance null: as fQ sets it. The outputs may be the inputs.
    void Process(float* const* ppIn, float* const* ppOut, float const* pCutoff, float const* pResonance);

private:
    static constexpr long kLanes = 4;

    CProcData& m_ProcData;
    std::vector<CStateVarTV> m_vFilters;
    CAlignedBuffer<float> m_vSound, m_vCutoff, m_vResonance; // four values side by side
};
}
