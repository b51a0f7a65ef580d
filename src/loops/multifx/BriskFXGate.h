#pragma once
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"

// Opens and closes with the steps of up to three step modulators, in place for one or two channels
class CBriskFXGate final : public CGen
{
public:
    enum EMode : long { kClosesWithLow, kOpensWithHigh }; // steps hold an open gate down, or lift a closed one
    static constexpr long kLanes = 3;

    CBriskFXGate(CProcData& procData, long lChannels)
        : CGen(procData), m_lChannels(lChannels), m_Gain(procData.m_lControlBlockSize, 1.0f)
    {}

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel & 1] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    // One value per control block: 0 to 2 the steps from 0 to 1, 3 to 5 their depths from -1 to 1; below 0 they are
    // turned round. Without steps a lane leaves the gate alone.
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
    // A lane that joins or leaves takes over slowly: from this gain, which still has that share
    float m_fOldGain = 1.0f, m_fOldShare = 0.0f;
};
