#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/modulation/ScannerVibratoDynIR.h"
#include <memory>

inline namespace vxdsp {

// The scanner vibrato and chorus of a tonewheel organ: a rotating pick-up runs along a delay line, back and forth. By
// default the line is a delay; with the circuit's responses it can be the circuit itself.
class CScannerVibrato final : public CGen
{
public:
    CScannerVibrato(CProcData& procData, bool bWithImpulseResponses);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lInput, float* pBuffer) override; // 0 or 1
    void SetOutput(long lOutput, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    void SetMode(eVibratoMode eMode); // also sets the next two
    void SetVibratoInt(float f) { m_fVibratoIntensity = f > 0.0f ? f < 2.0f ? f : 2.0f : 0.0f; }
    void SetFilterInt(float f) { m_fFilterIntensity = f > 0.0f ? f : 0.0f; }
    void SetChorusInt(float f);   // -1 to 1: less or more of the moving sound in the chorus modes
    void SetScannerMode(float f); // above 0: the circuit, if there is one
    void SetRate(float fHz) { m_fStep = fHz / m_pProcData.m_fFs; }
    float GetPhase() const { return float(m_dPhase); } // 0 to 1; at 0 the delay is at its shortest
    void SetPhase(float fPhase);
    // lFrame: frame of the next block that has phase 0
    void SetLfoSyncPoint(long lFrame) { SetPhase(-m_fStep * float(lFrame)); }
    void SetBypass(long lInput, float fShare); // 1: the input bypasses the effect
    void TickleMemory();

private:
    struct TBuffers
    {
        explicit TBuffers(size_t u)
            : m_vPhase(u), m_vSweep(u), m_vIn(u), m_vAround(u), m_vMoved(u), m_vSoft(u), m_vCircuit(u)
        {}
        CAlignedBuffer<float> m_vPhase, m_vSweep, m_vIn, m_vAround, m_vMoved, m_vSoft, m_vCircuit;
    };
    float Mix() const;
    void Sweep(long lFrames);
    void Split(long lFrames);
    void MoveByDelay(long lFrames);
    void ClearDelay();

    TBuffers m_Buffers;
    CInterpolatedDelayLine m_Line;
    CBiquadChain m_Treble, m_Softening;
    std::unique_ptr<CScannerVibratoDynIR> m_pCircuit;
    float* m_apInput[2] = { m_pNullBuf, m_pNullBuf };
    float* m_pOutput;

    float m_fMix = 0.0f, m_fChorusIntensity = 0.0f, m_fVibratoIntensity = 0.0f, m_fFilterIntensity = 0.0f;
    float m_fBend5 = 0.0f, m_fBend9 = 0.0f; // shape of the sweep: how long it stays at the ends of the line
    float m_aBypass[2] = {};
    bool m_bCircuit = false;

    float m_fStep;          // cycles a frame
    double m_dPhase = 0.25; // cycles
    long m_lWrite = 0;
    long m_lRinging = 0;                    // frames for which it may still sound while all input bypasses it
    float m_fSweep = 0.0f, m_fDelay = 0.0f; // last position, 0 to 1, and delay, samples
    CGlide m_MixGlide, m_FilterGlide, m_aBypassGlide[2], m_CircuitGlide;
    bool m_bStarts = true, m_bRests = false; // m_bRests: nothing of it is heard
};
}
