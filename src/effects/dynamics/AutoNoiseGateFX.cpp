/*
 * Runs a level meter and a gate over the same input block. The meter goes first, because its peak
 * sets the threshold while learning and its RMS picks the release time, both before the gate
 * processes the block.
 */
#include "effects/dynamics/AutoNoiseGateFX.h"
#include "effects/dynamics/Noisegate.h"
#include <stdexcept>

inline namespace vxdsp {

AutoNoiseGateFX::AutoNoiseGateFX(float fFs, long lInputs, long lOutputs, long lMaxFrames,
                                 std::unique_ptr<ILevelMeter> pMeter, std::unique_ptr<INoisegate> pGate)
    : m_ProcData(lMaxFrames, fFs, 1L), m_pMeter(std::move(pMeter)), m_pGate(std::move(pGate)), m_lChannels(lInputs)
{
    if (lInputs != lOutputs)
        throw std::invalid_argument("AutoNoiseGateFX: as many outputs as inputs are needed");
    if (!m_pMeter)
        m_pMeter = std::make_unique<CLevelMeter>(m_ProcData, lInputs, false);
    if (!m_pGate)
        m_pGate = std::make_unique<Noisegate>(m_ProcData, lInputs, lOutputs);
    m_pGate->Coefficients({ .m_fThreshold = -50.0f,
                            .m_fHysteresis = -5.0f,
                            .m_fReduction = -120.0f,
                            .m_fAttackMs = 3.0f,
                            .m_fHoldMs = 0.0f,
                            .m_fReleaseMs = 3.0f });
    m_pMeter->GetRMS(); // the first call starts the measurement
}

void AutoNoiseGateFX::Reset()
{
    m_pGate->Reset();
    m_pMeter->Reset();
    m_pMeter->GetRMS(); // starts the measurement again
}

void AutoNoiseGateFX::SetInputsAndOutputs(TProcessInfo const& info)
{
    m_ProcData.BeginBlock(info.m_lFrames, info.m_lPosition);
    for (long c = 0; c < m_lChannels; ++c) {
        m_pMeter->SetInput(c, info.m_ppInputs[c]);
        m_pGate->SetInput(c, info.m_ppInputs[c]);
        // Key inputs follow the main ones; the gate listens to the signal it cuts.
        m_pGate->SetInput(m_lChannels + c, info.m_ppInputs[c]);
        m_pGate->SetOutput(c, info.m_ppOutputs[c]);
    }
}

void AutoNoiseGateFX::SetDynamicReleaseTime()
{
    // Read once, so a change from another thread can't fall between the two comparisons.
    const ReleaseMode eMode = m_eReleaseMode;
    // In automatic mode with a threshold of -50 dB, an RMS of -43 gives 3 ms and one of -46 gives
    // 2000 ms.
    const bool bFast = eMode == kFast || (eMode == kAutomatic && m_pMeter->GetRMS() - m_pGate->GetThreshold() > 6.0f);
    m_pGate->SetReleaseTime(bFast ? 3.0f : 2000.0f);
}

void AutoNoiseGateFX::Process(TProcessInfo const& info)
{
    SetInputsAndOutputs(info);
    m_pMeter->Process();
    // Noise peaking at -60 dB puts the threshold at -47, and the last value stays when learning
    // stops.
    if (m_bLearns)
        SetThreshold(m_pMeter->GetAndResetPeak() + 13.0f);
    // Once the gate has closed, the release time chosen last is kept.
    if (m_pGate->IsOpen())
        SetDynamicReleaseTime();
    m_pGate->Process();
}
}
