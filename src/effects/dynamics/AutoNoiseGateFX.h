#pragma once
#include "effects/dynamics/AutoNoiseGate.h"
#include "dsp/spectral/LevelMeter.h"
#include "platform/Shared.h"
#include <memory>

inline namespace vxdsp {

// Uses its own input as the key. In automatic release mode a sound that is well above the threshold is cut off fast
// when it stops, and one near the threshold fades out.
class AutoNoiseGateFX final : public FX::AutoNoiseGate
{
public:
    // Throws std::invalid_argument unless there are as many inputs as outputs. pMeter or pGate null: it makes its own.
    AutoNoiseGateFX(float fFs, long lInputs, long lOutputs, long lMaxFrames, std::unique_ptr<ILevelMeter> pMeter,
                    std::unique_ptr<INoisegate> pGate);
    AutoNoiseGateFX(float fFs, long lInputs, long lOutputs, long lMaxFrames)
        : AutoNoiseGateFX(fFs, lInputs, lOutputs, lMaxFrames, nullptr, nullptr)
    {}

    void Process(TProcessInfo const& info) override;
    void Reset() override;
    void SetThreshold(float fDB) override { m_pGate->SetThreshold(fDB); }
    float GetThreshold() override { return m_pGate->GetThreshold(); }
    void StartLearnMode() override { m_bLearns = true; }
    void StopLearnMode() override { m_bLearns = false; }
    void SetReleaseMode(ReleaseMode eMode) override { m_eReleaseMode = eMode; }

private:
    void SetInputsAndOutputs(TProcessInfo const& info);
    void SetDynamicReleaseTime();

    CProcData m_ProcData;
    std::unique_ptr<ILevelMeter> m_pMeter;
    std::unique_ptr<INoisegate> m_pGate;
    TShared<bool> m_bLearns{ false };
    TShared<ReleaseMode> m_eReleaseMode{ kAutomatic };
    long m_lChannels;
};
}
