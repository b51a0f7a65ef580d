#pragma once
#include "dsp/filters/LinearPhaseCrossover.h"
#include "dsp/glide/Glide.h"

// Makes what lies below a frequency mono, in place. While it is on the sound is late.
class CMonoMaker
{
public:
    explicit CMonoMaker(CProcData& procData);

    static long DelayWhenOn(float fFs) { return CLinearPhaseCrossover::DelayAt(fFs, false); } // frames
    void Set(bool bOn, float fHz);
    void Reset();
    void Process(float* const (&apSides)[2], long lFrames); // the context's current block

private:
    CProcData& m_ProcData;
    CLinearPhaseCrossover m_Crossover;
    CGlide m_Split; // its share
    bool m_bOn = false;
    long m_lFilled = 0; // frames that the crossover has heard
    CAlignedBuffer<float> m_aaBands[2][2];
};
