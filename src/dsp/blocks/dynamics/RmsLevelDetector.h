#pragma once
#include "dsp/blocks/dynamics/That2252CapCurrent.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// An analogue RMS level detector: the level as a voltage, 6 mV per dB, or in dB; quick to rise, 125 dB a second to
// fall. The output may be the input.
class CRmsLevelDetector : public CGen
{
public:
    explicit CRmsLevelDetector(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* pBuffer) override { m_pIn = In(pBuffer); }
    void SetOutput(float* pBuffer) override { m_pOut = Out(pBuffer); }
    void Reset() override { SetLevel(MinValue_dB()); }
    // Goes on as if the input had had this level for long
    void SetLevel(float fDb) { m_fCapacitor = Sensivity() * fDb - m_Current.GetEquilibrium(); }
    void Process() override;
    // Processes both in hardly more time than one. Neither may be the other's input.
    static void ProcessPair(CRmsLevelDetector& a, CRmsLevelDetector& b);

    void SetScaleTodB(bool bOn) { m_bDb = bOn; }
    static constexpr float Sensivity() { return 0.006f; }               // volts per dB
    float SensivityPerdB() const { return m_bDb ? 1.0f : Sensivity(); } // the output's
    static constexpr float MinValue_dB() { return -100.0f; }

private:
    void TakeLogarithms();
    void Finish();

    float *m_pIn = m_pNullBuf, *m_pOut = m_pDummyBuf;
    CThat2252CapCurrent m_Current;
    float m_fCapacitor = 0.0f; // volts
    TShared<bool> m_bDb{ false };
};
}
