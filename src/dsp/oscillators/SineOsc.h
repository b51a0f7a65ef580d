#pragma once
#include "dsp/oscillators/Oscillator.h"

inline namespace vxdsp {

// Input and state of the four-lane kernel. A lane's sine is a triangle between -0.5 and 0.5, bent by a polynomial.
struct TSineOscLanes
{
    float m_aCoeffs[4] = { 3.1415927f, -5.132742f, 2.2654839f, 0.5f }; // not read: the kernel has its own
    float m_aTriangle[4];
    float m_aDirection[4]; // 1 rising, -1 falling
    const float* m_pSteps; // four per control block
    float* m_pOutput;      // four per frame
    int32_t m_iFrames;
    int32_t m_iControlBlockSize;
};
extern "C" void ZUDOrarivo_CSineOsc_Process(TSineOscLanes* pLanes);

class CSineOsc : public COscillator
{
public:
    explicit CSineOsc(CProcData& procData) : COscillator(procData) { SetBase(1.0f); }
    static void DeallocateStaticData() {} // the table is part of the library

    void SetWaveform(long lWaveform); // 0 table, 1 interpolated table, 2 polynomial (the default)

    void Process() override { Process(1, 0); }
    virtual void Process(long lStride, long lOffset);
    void Process(long lStride, long lCount, ICGen** ppOscs) override;
    void Start() override;
    void OnSetPhase(float fPhase) override;

    static const float* const m_pSine; // one cycle in 1024 values

private:
    void ProcessInTurn(long lStride, long lCount, ICGen** ppOscs);

    uint32_t m_uPhase = 1u << 30; // 0 at the sine's lowest point; 2^32 is a cycle
    TShared<long> m_lWaveform{ 2 };
};
}
