/*
 * Wraps CLimiter as an effect for blocks of up to lMaxFrames and adds a level meter for each
 * output. Parameters go in through Coefficients; OnProcess runs the limiter and, while meters are
 * active, takes the levels for m_pSyncValues. Reading a level starts a new measurement, so a
 * second reader sees just what came after the first.
 */
#pragma once
#include "dsp/spectral/LevelMeter.h"
#include "effects/dynamics/Limiter.h"
#include "effects/dynamics/LimiterMeters.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The limiter for whole blocks of a plug-in, with meters
class CLimiterFX : public CBasicFX
{
public:
    using eCoeffIndex = CLimiter::eCoeffIndex;

    CLimiterFX(float fFs, long lChannels, long lMaxFrames, bool bAllowTruePeak, bool bMobile);

    long GetProcessDelay() override;
    long DelayWith(float fLookaheadMs, bool bTruePeak, long lMode) const // any thread
    {
        // On mobile with two channels the arguments have no influence; the inner stereo limiter
        // states its own delay.
        return m_bMobile && m_lNumInputs == 2 ? m_Limiter.GetMobixDelay()
                                              : m_Limiter.DelayWith(fLookaheadMs, bTruePeak, lMode);
    }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    long Coefficients(eCoeffIndex eIndex, float fValue); // see CLimiter
    float GetInputLevel_dB(int iChannel) { return HasChannel(iChannel) ? m_Limiter.GetInputLevel_dB(iChannel) : 0.0f; }
    float GetOutputLevel_dB(int iChannel)
    {
        return HasChannel(iChannel) ? m_vMeters[iChannel]->GetAndResetPeak() : 0.0f;
    }
    // A lowest gain of 0.5 in the block gives about -6 dB; displays turn the sign round.
    float GetGRPeakdB() const { return FastLinToDB(m_Limiter.GetBlockMinGain()); }
    float GetGRLimitdB() const { return m_Limiter.GetReductionFloor(); }
    long RegionGate() const { return m_Limiter.RegionGate(); }
    void SetMetersActive(bool bActive) { m_bMetersActive = bActive; }

    CSyncValues const* m_pSyncValues = nullptr; // for TLimiterMeters, once they are defined

private:
    bool HasChannel(int i) const { return i >= 0 && i < m_lNumInputs; }
    void Post(long lEnd);

    // Has to stand before m_Limiter, which takes a reference to it while being constructed.
    CProcData m_ProcData;
    CLimiter m_Limiter;
    std::vector<std::unique_ptr<CLevelMeter>> m_vMeters; // of the outputs
    TShared<bool> m_bMetersActive{ false };
    bool m_bMetered = false; // in the last block
    const bool m_bMobile;
};
}
