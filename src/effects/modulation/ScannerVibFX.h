#pragma once
#include "effects/modulation/ScannerVibrato.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The scanner for one or two channels, each with a rotor of its own
class CScannerVibFX final : public CBasicFX
{
public:
    // Throws std::invalid_argument for more than two outputs, or fewer than inputs
    CScannerVibFX(float fFs, long lInputs, long lOutputs, long lMaxFrames);

    void SetMode(eVibratoMode eMode);
    void SetChorusInt(float f);
    void SetRates(float fLeft, float fRight); // Hertz; the right one counts while its rotor runs free
    void SetRate(float fHz) { SetRates(fHz, fHz); }
    void SetStereoPhase(float fCycles) { m_fStereoPhase = fCycles; } // of the right rotor; below 0 it runs free
    CScannerVibrato& GetScanner(long lChannel) { return m_aScanners[lChannel]; }
    void SetLfoSyncPoint(long lFrame) { m_aScanners[0].SetLfoSyncPoint(lFrame); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    CScannerVibrato m_aScanners[2];
    float m_fStereoPhase = 0.0f;
};
}
