#pragma once
#include "dsp/blocks/TrueTapeProc.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/dynamics/Compressor.h"
#include "effects/dynamics/TableCompressor.h"

inline namespace vxdsp {

// A clipping stage in front of a compressor, as in tape paths
class CClipComp : public CTapeCompressor
{
public:
    CClipComp(CProcData& procData, long lChannels, long lMaxFrames, bool bLowOversampling);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_vInputs[lChannel] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_vOutputs[lChannel] = Out(pBuffer); }
    void Reset() override;
    void Process() override;

    void SetGain(float fGain) override; // 0 to 100
    // The values of CTS9Distortion::TSettings, but the shelf's frequency before its gain
    void SetClipCoefs(float fDrive, float fTone, float fSymmetry, float fMix, float fFilter, float fLowPass,
                      float fShelfHz, float fShelfGain) override;
    // fType: a CCompressor::eCompType. fPosition: of the ratio's control, 0 to 1. The others are parameters of
    // CCompressorBase.
    void SetCompCoefs(float fType, float fThreshold, float fRatio, float fPosition, float fAttack, float fRelease,
                      float fReleaseFactor, float fMakeUp, float fKnee, float fDetector, float fAutoGainPoint,
                      float fClipMode) override;
    void SetCompCoef(long lIndex, float fValue) override; // one value of SetCompCoefs, counted from 0

private:
    std::vector<float*> m_vInputs, m_vOutputs;
    CTS9Distortion m_Clip;
    CCompressor m_Compressor;
};

// The compressor of bass amps: one studio compressor that hears the sum of its channels, at most two
class CBAComp : public CGen
{
public:
    // kMode 0: off, 1 to 3: variants of the circuit
    enum : long { kMode, kRatioPosition, kThresholdDb, kNumParams = 5 };

    CBAComp(CProcData& procData, long lChannels) : CGen(procData), m_lChannels(std::min(lChannels, 2L)) {}

    void Setup(); // call it before anything else
    void SetParam(long lIndex, float fValue, bool bApply);
    void CalcCoeffs();

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel & 1] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    void Reset() override { m_pModel->Reset(); }
    void Process() override;

private:
    const long m_lChannels;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float m_afParams[kNumParams] = {};
    bool m_abChanged[kNumParams] = { true };
    TShared<bool> m_bBypass{ true };
    CAlignedBuffer<float> m_Sum, m_Gains;
    std::unique_ptr<CCompressorClassA> m_pModel;
};
}
