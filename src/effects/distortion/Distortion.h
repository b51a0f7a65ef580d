#pragma once
#include "dsp/filters/OnePole.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Drives the sound into a curve, softens it with a low-pass and mixes it with the dry sound. Every setting glides.
class CDistortion : public CBasicFX
{
public:
    enum ECurve : int { kHard, kSoft };

    CDistortion(float fFs, long lChannels, ECurve eCurve = kHard);

    // fDrive: dB (-20 to 100); fTone: Hz (20 to 20000); fOutput: dB (-100 to 40); fCompensation, for the loudness that
    // the drive adds: 0 none, 1 classic, 2 enhanced. Values out of range are clamped and reported.
    long Coefficients(float fDrive, float fTone, float fOutput, float fCompensation);
    void SetWet(float fShare) { m_Wet.Set(fShare); } // 0: passes the sound through; starts at 1

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    const ECurve m_eCurve;
    CGlide m_Drive, m_Tone, m_Output, m_Wet; // gain, weight of the filter, gain, share
    std::vector<COnePole> m_vFilters;        // by channel
    float m_aWet[kMaxFrames];
};

// The same with the soft curve
class COverdrive final : public CDistortion
{
public:
    COverdrive(float fFs, long lChannels) : CDistortion(fFs, lChannels, kSoft) {}
};
}
