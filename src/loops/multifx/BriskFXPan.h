#pragma once
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"

inline namespace vxdsp {

// Moves a stereo image from side to side, in place
class CBriskFXPan final : public CGen
{
public:
    CBriskFXPan(CProcData& procData, long lChannels) : CGen(procData)
    {
        for (CGlide& gain : m_aGains)
            gain.SetLength(procData.m_lControlBlockSize);
        if (lChannels < 2) // mono has no sides
            SetUsed(false);
    }

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel & 1] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    // lIndex 0: position, -1 (left) to 1 (right), per control block
    void SetModulation(long lIndex, float* pBuffer) override { m_pPlace = lIndex == 0 ? In(pBuffer) : m_pPlace; }
    void Reset() override { m_bStarts = true; }
    using CGen::Process;
    void Process() override; // the whole block

private:
    enum EGain { kLeftToLeft, kLeftToRight, kRightToLeft, kRightToRight, kNumGains };
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float const* m_pPlace = m_pNullBuf;
    CGlide m_aGains[kNumGains];
    bool m_bStarts = true;
};
}
