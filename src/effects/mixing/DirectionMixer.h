#pragma once
#include "dsp/blocks/mixing/MixWithDirection.h"
#include "dsp/filters/LinearPhaseCrossover.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Turns a stereo image and makes it narrower or wider. If wished the lows get an image of their own: then a
// linear-phase crossover splits the sound, which delays it. Switching the crossover cross-fades.
class CDirectionMixer : public CBasicFX
{
public:
    struct TImage
    {
        float m_fDirection = 0.0f; // degrees to the left
        float m_fSpread = 1.0f;    // 0 mono, 1 as it is, 2 widest
        bool operator==(const TImage&) const = default;
    };
    struct TSettings
    {
        bool m_bMidSide = false;   // the input is middle and side
        TImage m_Image{};          // of the whole sound, or of the range above the crossover
        float m_fCrossover = 0.0f; // Hz; 0: no split
        TImage m_Low{};
    };

    // bSkipNeutral: there is no split while both images stay as they are
    CDirectionMixer(float fFs, long lInputs, bool bSkipNeutral = false);

    long Coefficients(TSettings const& settings); // directions and spreads out of range are clamped and reported
    long GetProcessDelay() override { return m_bSplitWanted ? m_Crossover.GetDelay() : 0; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    void SetPath(bool bSplit);
    void ProcessSplit(float* const* ppIn, float* const* ppOut);

    CProcData m_ProcData;
    CMixWithDirection m_Main, m_Low;
    CMixNtoM m_Paths; // to the outputs, and to the crossover
    CLinearPhaseCrossover m_Crossover;
    const bool m_bSkipNeutral;
    bool m_bSplitWanted = false, m_bSplitRuns = false;
    long m_lTail = 0; // frames until the crossover has rung out
    float m_aDirect[2][kMaxFrames], m_aSplit[2][kMaxFrames], m_aLow[2][kMaxFrames], m_aHigh[2][kMaxFrames];
};
}
