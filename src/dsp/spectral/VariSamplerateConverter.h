#pragma once
#include "dsp/blocks/SumBuffer.h"
#include "framework/ProcData.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Runs a processor at a lower rate inside the host's blocks: first ConvertForward, which tells how many internal
// samples the block has, then the processor on just these, then ConvertBackward.
class VariSamplerateConverter
{
public:
    VariSamplerateConverter(CProcData& procData, int iInputs, int iOutputs, int iSizeFactor);

    // fInternalFs: at most the host's rate. A change glides for iRampFrames; 0: for as many as the last one.
    void SetSamplerate(float fInternalFs, int iRampFrames);
    void Reset();
    int ConvertForward(float** ppIn, float** ppOut, int iChannels, int iFrames);
    void ConvertBackward(float** ppIn, float** ppOut, int iChannels, int iFrames);

private:
    struct TClock // counts internal samples
    {
        float fPhase = 0.0f, fRatio = 1.0f;
        int iRamp = 0; // frames until the target ratio
    };
    void Advance(TClock& clock) const;

    CProcData& m_ProcData;
    TShared<float> m_fRequested{ 1.0f }; // internal rate / host rate
    TShared<int> m_iRampFrames{ 1000 };
    float m_fTarget = 1.0f, m_fDelta = 0.0f;
    int m_iRampLength = 1000;
    TClock m_Clock;

    const float* m_pRising; // band-limited edges
    const float* m_pFalling;
    CSumBuffer m_Sums;
    std::vector<float> m_vPulses; // one per output channel, and the unscaled one
    std::vector<float*> m_vpPulses;
    std::vector<float> m_vHistories; // the last eight samples of each input, and one place for the next
    int m_iInputs, m_iOutputs;
};

// gcd of two zeros: 2147483647
int gcd(int a, int b);
long lcm(int a, int b);
}
