#pragma once
#include "dsp/RandomSequence.h"
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// White noise; coloured by a first-order filter that follows an input, or held for several frames
class CNoiseGen : public CGen
{
public:
    explicit CNoiseGen(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;
    // 0: colour, one value per control block: -1 dark to 1 bright, 0 white; null turns the filter off
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Start() override { Reset(); }
    void Process() override;
    void Process(long lStride, long lCount, ICGen** ppGens) override;
    void ProcessNonOpt(long lStride, long lOffset);

    void SetLevel(float fLevel) { m_fLevel = fLevel; }
    float Level() const { return m_fLevel; }
    void SetDownSampling(int iFrames) { m_iHold = iFrames > 1 ? iFrames : 1; } // from 2 on without colour
    void Seed(long lSeed) { m_Random = { uint32_t(lSeed) }; }

private:
    float* m_pOutput;
    float* m_pColour = nullptr;
    TRandomSequence m_Random;
    float m_fFilter = 0.0f;
    TShared<float> m_fLevel{ 1.0f };
    TShared<int> m_iHold{ 1 };
    int m_iHeld = 0; // frames for which m_fHeld still sounds
    float m_fHeld = 0.0f;
};
}
