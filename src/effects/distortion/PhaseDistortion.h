#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/Glide.h"
#include "dsp/synthfilters/StateVarFilter.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// A short delay whose time follows the sound itself, through a resonant low-pass: low and loud sounds bend the phase of
// everything else
class CPhaseDistortion final : public CBasicFX
{
public:
    // %, %, %, Hz, %, 1: hear the low-passed sound, 1: the right channel's delay moves the other way
    enum eParameter : int { kMix, kDelay, kIntensity, kCutoff, kResonance, kMonitor, kPhaseReverse };

    CPhaseDistortion(float fFs, long lChannels, long lMaxFrames);
    long Coefficients(float fValue, eParameter eWhich); // values out of range are clamped and reported
    long RegionGate() const { return LongestDelay(m_fFs); }
    static long LongestDelay(float fFs);
    static float MeanDelay(float fPercent, float fFs) { return 0.005f * fPercent * float(LongestDelay(fFs)); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    struct TChannel
    {
        std::unique_ptr<CStateVarFilter> m_pLowPass;
        CHistoryBuffer m_Line;
        CGlide m_Modulation;
    };
    float Modulation(size_t uChannel) const;

    CProcData m_ProcData;
    std::vector<TChannel> m_vChannels;
    float m_fDamping = 1.4f;
    bool m_bReverse = false;
    CGlide m_Mix, m_Delay, m_DryDelay, m_Intensity, m_Monitor; // frames for both delays, else shares
    CGlide m_Cutoff;                                           // octaves above 1 Hz
    CAlignedBuffer<float> m_LowPassed;
};
}
