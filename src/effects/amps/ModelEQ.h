#pragma once
#include "dsp/filters/BiquadChain.h"
#include "effects/amps/ModelEQVoicing.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// The tone section of an amplifier: what its bass, middle and treble knobs do, for fourteen amplifiers. Some models
// split the sound into three paths and add them up again. One thread sets it and plays it.
class CModelEQ : public CGen
{
public:
    enum EParam : long {
        kModel, kLow, kLowMid, kLowMidFreq, kMid, kMidSwitch, kMidFreq, kMidQ, kHighMid, kHighMidFreq, kHigh, kNumParams
    };
    enum EModel : long {
        kJmp1, kVox, kJtm, kProReverb, kMBBass400, kSvt, kSvtPro, kU5, kTnk4, kEden, kGK200MB, kProReverb2, kChieftain,
        kB15, kNumModels
    };

    CModelEQ(CProcData& procData, long lChannels); // one or two

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override; // may be the input
    void Reset() override;
    void Process() override;

    // Levels from -1 to 1, frequencies and widths from 0 to 1. Nothing changes while the model doesn't exist.
    void SetParam(long lParam, float fValue, bool bCalc);
    void CalcVariEQCoeffs();
    void TickleMemory();

private:
    static constexpr int kBranches = TModelEQVoicing::kNumChains - 1;

    const long m_lChannels;
    CBiquadChain m_Serial, m_aBranches[kBranches];
    float* m_apOutputs[2];
    CAlignedBuffer<float> m_aaBuffers[2][kBranches];
    float m_aParams[kNumParams] = {};
    bool m_bChanged = true;
    TModelEQVoicing m_Voicing; // as applied to the chains
};
}
