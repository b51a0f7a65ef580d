#pragma once
#include "effects/amps/ChainStage.h"
#include "effects/distortion/WaveShaper.h"

inline namespace vxdsp {

// The preamp of a bass amplifier, one of nine: an equaliser, a distortion and another equaliser. What the switches do
// differs from model to model. One thread sets it and plays it.
class CPreAmp : public CGen
{
public:
    // Gain and tweak go from 0 to 1; the tone has seven positions; the others are switches
    enum EParam : long { kModel, kGain, kTone, kBright, kHFDamp, kExtraLow, kExtraHigh, kTweak, kNumParams };
    enum EModel : long {
        kPlain, kBass400Ch1, kBass400Ch2, kSvtCh1, kSvtCh2, kSvtIIPro, kU5, kEden, kGK200MB, kNumModels
    };

    CPreAmp(CProcData& procData, long lChannels); // one or two

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override; // may be the input
    void Reset() override;
    void Process() override;
    long GetLatency() override { return m_Shaper.GetLatency(); }

    void SetParam(long lParam, float fValue, bool bCalc); // nothing changes while the model doesn't exist
    void CalcCoeffs();

private:
    static constexpr int kStages = 8;
    struct TVoicing
    {
        TChainStage m_aPre[kStages], m_aPost[kStages];
        int m_iGainStage = 0; // stage of m_aPre that takes the gain
        bool m_bTube = true;
    };
    bool Voice(TVoicing& voicing) const;

    const long m_lChannels;
    CBiquadChain m_Pre, m_Post;
    CWaveShaper m_Shaper;
    TVoicing m_Voicing; // as applied to the chains
    float m_aParams[kNumParams] = {};
    bool m_bChanged = true;
};
}
