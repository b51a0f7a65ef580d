#pragma once
#include "dsp/synthfilters/StateVarTV.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// A filter that processes a sound in place. m_apMod: modulation of cutoff and resonance; null: none.
struct TFilterJob
{
    CStateVarTV* m_pFilter;
    float* m_pSound;
    float* m_apMod[2];
};

// Runs up to four filters side by side, which takes hardly longer than one
class CFilterLanes
{
public:
    explicit CFilterLanes(CProcData const& procData);
    void Run(TFilterJob const* pJobs, long lJobs);
    static void RunAlone(TFilterJob const& job);

private:
    CProcData const& m_ProcData;
    CAlignedBuffer<float> m_Sound, m_aMod[2]; // four values for each frame, or for each control block
};
}
