#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/modulation/SingleModDelay.h"

inline namespace vxdsp {

// One channel of CModulationDelay: the mix of two oscillators moves its delay
class CModulationDelayChannel final : public CGen
{
public:
    // procData: with one control value a sample. Throws std::invalid_argument if its blocks have no frames. bFine: see
    // CSingleModDelay; it also sets the oscillators to phase mode 2.
    CModulationDelayChannel(CProcData& procData, float fMaxDelayMs, bool bFine);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* pBuffer) override { m_Line.SetInput(0, pBuffer); }
    void SetOutput(float* pBuffer) override { m_Line.SetOutput(0, pBuffer); }
    void Reset() override;
    void Process() override;

    void SetParameter(ModulationDelay::TParaID eID, float fValue); // those that need all channels change nothing
    void SetBaseDelay(long lSamples);                              // exactly, 1 or more; kDelaySamples begins at 3
    void SetRateModulation(float* pBuffer);                        // Hertz, a value a sample; null: none

    // Of oscillator 0 or 1; phases from 0 to 1
    float PhaseOfLfo(int iLfo) const;
    void SetPhaseOfLfo(int iLfo, float fPhase);
    void SetLfoSyncPoint(int iLfo, long lOffset); // lOffset: the frame of the next block that has the sync phase
    void SetLfoSyncPhase(int iLfo, float fPhase, long lMode); // lMode: see CPolyLfo::SetPhaseMode; 3 keeps the mode
    void PlaceLfo(int iLfo, float fCycles);                   // the next block begins fCycles after the sync phase
    long GetLfoGraphData(int iLfo, float* pPoints, long lCount);
    bool GetLfoGraphDirty(int iLfo) const { return IsLfo(iLfo) && m_aLfo[iLfo].IsGraphDirty(); }
    // Takes phase and sync phase of another channel and adds an offset to both
    void FollowLfos(const CModulationDelayChannel& leader, float fOffset);

private:
    static bool IsLfo(int iLfo) { return iLfo == 0 || iLfo == 1; }
    void CalcWidth();

    CPolyLfo m_aLfo[2];
    CSingleModDelay m_Line;
    CAlignedBuffer<float> m_avLfo[2];
    CGlide m_LfoMixGlide;
    float m_fLfoMix = 0.0f; // share of the second oscillator
    float m_fRate = 0.0f, m_fWidth = 0.0f;
    float m_aSyncPhase[2] = {};
    bool m_bConstantMod = false, m_bStarts = true;
};
}
