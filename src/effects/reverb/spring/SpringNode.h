#pragma once
#include "dsp/glide/Glide.h"
#include "effects/reverb/spring/SpringConvolver.h"
#include "framework/Gen.h"

inline namespace vxdsp {

// One spring for all channels, 1 to 8: their sum goes through it and comes back into every channel beside the dry
// sound. The outputs may be the inputs' buffers. The base of the spring reverbs; levels and responses change without
// clicks.
class CSpringNode : public CGen
{
public:
    CSpringNode(CProcData& procData, long lChannels);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

    virtual void SelectIR(long lSlot); // the old response fades out, the new one starts from silence
    virtual void SetDry(float fLevel) { m_fDry = fLevel; }
    virtual void SetWet(float fLevel) { m_fWet = fLevel; }         // at 0 the spring goes on ringing
    void SetOn(bool bOn) { m_bOn = bOn; }                          // off, it fades out and rests
    static long RegionGate(float fFs) { return long(3.0f * fFs); } // until the longest spring is at rest

protected:
    void MakeConvolver(long lSlots, long lMaxLength);
    virtual float* Buffer() { return m_pConvolver->Buffer(); } // for the sum of the inputs, and then the reverb
    virtual void Reverberate() { m_pConvolver->Process(); }
    virtual void ResetReverb();

    std::unique_ptr<CSpringConvolver> m_pConvolver;

private:
    static constexpr long kMaxChannels = 8;

    const long m_lChannels;
    float *m_apIn[kMaxChannels], *m_apOut[kMaxChannels];
    float m_fDry = 1.0f, m_fWet = 0.5f;
    CGlide m_Dry, m_Wet, m_In;
    long m_lSlots = 0, m_lWanted = 0, m_lSlot = 0;
    bool m_bOn = true, m_bRests = false;
};
}
