#pragma once
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/strings/FDString.h"
#include "effects/dynamics/Limiter.h"

inline namespace vxdsp {

// A string with its exciters and pickups, as an oscillator: up to two of each. For callers outside the library.
class CFDOsc : public CFDString
{
public:
    // Two pickups may have an output each; otherwise there is one for both
    CFDOsc(CProcData& procData, long lExciters, long lPickups, bool bSeparate);

    using CFDString::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0 pitch, 1 stiffness, 2 and 3 the exciters' positions
    void Reset() override;
    // Key and velocity are swapped compared to CFDString::SetStart: never call it through the base class
    long SetStart(float fKey, float fVelocity, float fRetriggerScale, float fStiffnessOffset) override;
    void Start() override;
    void Stop() override;
    using CFDString::Process;
    void Process() override;

    // 1 impulse, 2 hammer, 3 falling hammer, 4 pick, 5 bow, 6 broad bow, 7 blown end, 8 noise, 9 obstacle, 10 obstacles
    // on both sides, 11 bouncing ball, 12 mass, 13 barrier; others: none
    void SetExciteType(long lExciter, long lType);
    void SetExciteUsed(long l, bool bOn) { m_vExciters[l].SetUsed(bOn); }
    void SetExciteGateMode(long l, long lMode) { m_vExciters[l].SetGateMode(lMode); }
    void SetExciteWidth(long l, float f) { m_vExciters[l].SetWidth(f); }
    void SetExcitePos(long l, float f) { m_vExciters[l].SetRelPosition(f); }
    void SetExciteVeloSens(long l, float f) { m_vExciters[l].SetVeloSens(f); }
    void SetExciteStrength(long l, float f) { m_vExciters[l].SetStrength(f); }
    void SetExciteTimbre(long l, float f) { m_vExciters[l].SetTimbre(f); }
    void SetExciteTweak1(long l, float f) { m_vExciters[l].SetTweak1(f); }
    void SetExciteTweak2(long l, float f) { m_vExciters[l].SetTweak2(f); }
    void SetPickupPos(long l, float f) { m_vPickups[l].SetRelPosition(f); }
    void SetPickupLevel(long l, float f); // of a common output
    void SetPickupPan(long l, float f);

    // 0 soft to 1 stiff. Inner loss is largest at 0.5, or 0 after SetMaterialLossless(true).
    void SetMaterial(float f);
    float MaterialFunc(float f) const { return m_bLossless ? 0.0f : 1.0f - 4.0f * (f - 0.5f) * (f - 0.5f); }
    void SetMaterialLossless(bool bOn) { m_bLossless = bOn; } // from the next SetMaterial on
    void SetLimiterUsed(bool bOn) { m_bLimits = bOn; }

private:
    void OrderExciters();

    std::vector<CFDExcite> m_vExciters;
    std::vector<CFDPickup> m_vPickups;
    std::vector<CBoundGuard> m_vGuards;
    std::unique_ptr<CMixer> m_pMixer; // for a common output
    CAlignedBuffer<float> m_Second;   // the second pickup's signal for m_pMixer
    CLimiter m_Limiter;
    bool m_bLimits = false, m_bLossless = false;
};
}
