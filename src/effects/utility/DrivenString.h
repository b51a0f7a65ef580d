#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/synthfilters/StateVarTV.h"

// A stiff string with losses between two fixed ends. A sound shakes it at its left end, and it is heard in two places.
// The row of its elements is computed anew with every sample, from where they were in the two samples before.
class CDrivenString : public COscillator
{
public:
    CDrivenString(CProcData& procData, long lMaxElements);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_ForceFilter.SetInput(0, pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_apOutputs[lIndex] = pBuffer; } // 0 and 1
    enum EModulation : long { kPitch, kStiffness, kHighLoss, kLoss, kPlaceA, kPlaceB, kNumModulations };
    void SetModulation(long lIndex, float* pBuffer) override; // a value per control block, all but the pitch 0 to 1
    void Reset() override;
    void Process() override;

    void SetNumElements(long lElements) { m_lElements = lElements; }
    void SetNote(float fNote); // as many elements as it can have, at most those that were set

private:
    // What a sample's elements take from the sample before, at distances 0 to 2, and from the one before that
    struct TStencil
    {
        float a0, a1, a2, p0, p1;
    };
    void FindStencil(double dFrequency, double dStiffness, double dHighLoss, double dLoss);

    static constexpr long kEdge = 2; // points before the first element: the fixed end and one behind it

    float* m_apOutputs[2] = { m_pDummyBuf, m_pDummyBuf };
    float* m_apMod[kNumModulations];
    CAlignedBuffer<float> m_aStates[3]; // the latest, and those before it
    CAlignedBuffer<float> m_Force;
    CStateVarTV m_ForceFilter;
    const long m_lMaxElements;
    long m_lElements, m_lActive = 1;
    float m_fNote = 60.0f, m_fForce = 0.0f;
    TStencil m_Stencil{};
    float m_aLast[4] = { -1.0f, -1.0f, -1.0f, -1.0f }; // that the stencil was made for
    float m_aPlaces[2] = {};                           // in elements
    bool m_bFirst = true;
};
