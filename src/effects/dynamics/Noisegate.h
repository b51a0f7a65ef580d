/*
 * Adapts a gate effect to the gate interface: buffers, reset, processing and use go to the wrapped
 * node, settings and state queries to the effect inside it. The remaining calls have empty bodies,
 * and the latency is 0.
 */
#pragma once
#include "dsp/blocks/dynamics/NoisegateFX.h"
#include "effects/dynamics/AutoNoiseGate.h"
#include "framework/BasicFXtoCGen.h"

inline namespace vxdsp {

// The noise gate, CNoisegateFX, as a node
class Noisegate final : public INoisegate
{
public:
    Noisegate(CProcData& procData, long lKeys, long lChannels);

    void SetInput(long lIndex, float* pBuffer) override { m_Node.SetInput(lIndex, pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_Node.SetOutput(lIndex, pBuffer); }
    // Buffers have to be connected through the indexed forms, as these do nothing.
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void Reset() override { m_Node.Reset(); }
    void Process() override { m_Node.Process(); }
    void Process(long, long, ICGen**) override {}
    void SetUsed(bool bUsed) override { m_Node.SetUsed(bUsed); }
    long GetUsed() override { return m_Node.GetUsed(); }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    // Just state 1 counts as open.
    bool IsOpen() override { return m_Node.GetFX().GetEnvState() == 1; }
    // The effect's second argument is fixed at -3, so callers choose the threshold alone.
    void SetThreshold(float fDB) override { m_Node.GetFX().SetThreshold(fDB, -3.0f); }
    float GetThreshold() override;
    void SetReleaseTime(float fMilliseconds) override { m_Node.GetFX().SetReleaseTime(fMilliseconds); }
    void Coefficients(const TGateSettings& settings) override { m_Node.GetFX().Coefficients(settings); }

private:
    CBasicFXtoCGen<CNoisegateFX> m_Node;
};
}
