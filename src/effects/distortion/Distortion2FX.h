#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/Glide.h"
#include "effects/analog/tube/TubePowerAmp.h"
#include "effects/distortion/VariDistortion.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Five distortions for one or two channels: the three types of CVariDistortion, and two tube amplifiers. With an
// amplifier, the dry sound is as late as the wet one.
class CDistortion2FX final : public CBasicFX
{
public:
    enum EType : long { kGrowl, kBity, kNasty, kTubesSoft, kTubesHard = 5 };

    CDistortion2FX(float fFs, long lChannels, long lMaxFrames); // throws std::logic_error without frames

    void SetType(long lType); // an EType; only while muted
    void SetPreGain(float fDB);
    void SetDrive(float fDrive); // 0 to 1
    void SetTone(float fDB);
    void SetLevels(float fWet, float fDry); // gains
    long TubeLatency() const { return m_lTubeLatency; }
    long GetProcessDelay() override { return m_pTubes ? m_lTubeLatency : 0; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kChannels = 2;

    void SetTubeDrive();

    CProcData m_ProcData;
    CVariDistortion m_aNodes[kChannels];
    CTubePowerAmp m_Hard, m_Soft;
    CTubePowerAmp* m_pTubes = nullptr; // the one that plays; null: the nodes do
    long m_lTubeLatency;
    float m_fPreGain = 0.0f, m_fDrive = 0.0f;
    CGlide m_Wet, m_Dry;
    CHistoryBuffer m_aDry[kChannels];
    CAlignedBuffer<float> m_aWet[kChannels];
};
}
