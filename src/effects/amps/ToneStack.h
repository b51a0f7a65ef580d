#pragma once
#include "framework/Gen.h"

inline namespace vxdsp {

// The passive network of three knobs that most amplifiers have: three capacitors, three potentiometers and two
// resistors, solved as a circuit. Changes glide. One thread sets it and plays it. For callers outside the library.
class CToneStack final : public CGen
{
public:
    // 0 to 1, kCircuit: 0 to 2. kBright counts in circuit 1 only.
    enum EParam : long { kBass, kMiddle, kTreble, kBright = 4, kCircuit, kNumParams };

    CToneStack(CProcData& procData, long lChannels); // at most 8

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override; // may be the input
    void Reset() override;
    void Process() override;

    void SetParameter(long lParam, float fValue, bool bCalc);
    void CalcCoeff();

private:
    static constexpr long kMaxChannels = 8;
    struct TCoeffs // numerator, and the poles of three sections in series
    {
        double m_a[7] = {};
    };
    struct TChannel
    {
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
        double m_aPast[3] = {}, m_aStates[3] = {};
    };
    TCoeffs Design() const;

    const long m_lChannels, m_lGlide;
    TChannel m_aChannels[kMaxChannels];
    float m_aParams[kNumParams] = { 0.5f, 0.5f, 0.5f, 0.0f, 0.0f, 1.0f };
    TCoeffs m_Target, m_From;
    long m_lLeft = 0; // frames left of the glide from m_From to m_Target
};
}
