/*
 * Runs a bass amplifier's devices one after another over each block. The preamp reads the faded-in
 * input, and from its output on everything works in place in the output buffers: compressor, tone
 * section, gliding master level and cabinet. An owner that has exchanged a device while muted
 * calls Begin, so that the sound returns from a cleared state.
 */
#include "effects/amps/bass/BassAmpFX.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

CBassAmpFX::CBassAmpFX(float fFs, long lChannels, CBasicFXHost* pHost)
    : CBasicFX(fFs, lChannels, lChannels, pHost, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.0008f),
      m_Preamp(m_ProcData, lChannels), m_Compressor(m_ProcData, lChannels), m_EQ(m_ProcData, lChannels),
      m_Speaker(fFs, lChannels, pHost, kMaxFrames, ECabinetGrid::OldBass, false),
      m_Master(CGlide::Frames(20.0f, fFs), 1.0f), m_Start(fFs)
{
    m_Compressor.Setup();
}

void CBassAmpFX::SetMaster(float fKnob)
{
    // Knob 5 gives 0 dB, a gain of 1, which is also what m_Master starts with. Knob 0 still lets
    // -60 dB through.
    static constexpr float kKnob[] = { 0.0f, 2.5f, 5.0f, 7.5f, 10.0f }, kdB[] = { -60.0f, -10.0f, 0.0f, 4.0f, 12.0f };
    m_Master.Set(GainFromDb(CInterpolator::GetInterpolatedValue(kKnob, kdB, 5, fKnob)));
}

void CBassAmpFX::Reset()
{
    m_Preamp.Reset();
    m_Compressor.Reset();
    m_EQ.Reset();
    m_Speaker.Reset();
    m_Master.Jump();
    m_Start.Skip();
}

void CBassAmpFX::Begin()
{
    // Has to come first: Reset skips the very fade that m_Start.Begin starts.
    Reset();
    m_Start.Begin();
}

long CBassAmpFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    float* const* const ppInputs = m_Start.Inputs(*pInfo, m_lNumInputs);
    for (long c = 0; c < m_lNumOutputs; ++c)
        m_Preamp.SetInput(c, ppInputs[c]);
    for (CGen* p : { static_cast<CGen*>(&m_Preamp), static_cast<CGen*>(&m_Compressor), static_cast<CGen*>(&m_EQ) }) {
        for (long c = 0; c < m_lNumOutputs; ++c) {
            p->SetOutput(c, pInfo->m_ppOutputs[c]);
            if (p != &m_Preamp)
                p->SetInput(c, pInfo->m_ppOutputs[c]);
        }
        p->Process();
    }
    const TRamp master = m_Master.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        master.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    TProcessInfo inPlace(m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_Speaker.Process(&inPlace);
    return pInfo->m_lFrames;
}
}
