#pragma once
#include "dsp/filters/LinearPhaseCrossover.h"
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// Makes a stereo sound mono below a frequency, in place. While it is on, the sound is delayed.
class CMonoMaker
{
public:
    explicit CMonoMaker(CProcData& procData);

    static long DelayWhenOn(float fFs) { return CLinearPhaseCrossover::DelayAt(fFs, false); } // frames
    void Set(bool bOn, float fHz);
    void Reset();
    void Process(float* const (&apSides)[2], long lFrames); // the current block of its CProcData

private:
    CProcData& m_ProcData;
    CLinearPhaseCrossover m_Crossover;
    CGlide m_Split; // share of the sound with mono lows
    bool m_bOn = false;
    long m_lFilled = 0; // frames that the crossover has processed since it was switched on
    CAlignedBuffer<float> m_aaBands[2][2];
};
}
