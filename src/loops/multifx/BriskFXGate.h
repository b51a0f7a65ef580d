#pragma once
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"

inline namespace vxdsp {

// Opens and closes with the steps of up to three step modulators, in place for one or two channels
class CBriskFXGate final : public CGen
{
public:
    enum EMode : long { kClosesWithLow, kOpensWithHigh }; // low steps close an open gate; high steps open a closed one
    static constexpr long kLanes = 3;

    CBriskFXGate(CProcData& procData, long lChannels)
        : CGen(procData), m_lChannels(lChannels), m_Gain(procData.m_lControlBlockSize, 1.0f)
    {}

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel & 1] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    // Buffers with one value per control block. lIndex 0 to 2: the lanes' steps, 0 to 1; 3 to 5: the lanes' depths, -1
    // to 1; negative ones invert the steps. A lane without steps leaves the gate alone.
    void SetModulation(long lIndex, float* pBuffer) override;
    void SetGateMode(long lMode, long lLane);
    void Reset() override { m_bStarts = true; }
    using CGen::Process;
    void Process() override; // the whole block

private:
    struct TLane
    {
        float const *m_pSteps = nullptr, *m_pDepth = m_pNullBuf;
        long m_lMode = kClosesWithLow;
    };
    float GainAt(long lBlock) const;

    const long m_lChannels;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    TLane m_aLanes[kLanes];
    CGlide m_Gain;
    bool m_bStarts = true;
    // When a lane joins, leaves or changes its mode, the gain fades over from m_fOldGain, whose share goes from 1 to 0
    float m_fOldGain = 1.0f, m_fOldShare = 0.0f;
};
}
