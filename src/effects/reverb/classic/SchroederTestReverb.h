#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/network/ReverbLine.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// To try out how many combs and allpasses a reverb needs: four reflections, parallel combs that decay in a common time,
// and allpasses in series. No plug-in uses it. Setters belong to the audio thread, except those for the numbers of
// filters, which allocate.
class CSchroederTestReverb final : public CBasicFX
{
public:
    // Throws std::invalid_argument for more inputs than outputs, and for more than two outputs
    CSchroederTestReverb(float fFs, long lInputs, long lOutputs);

    void SetNumCombFilter(int iCount);    // up to 50
    void SetNumAllpassFilter(int iCount); // up to 50
    void Set1stCut(float fHz);            // before the combs, 24 dB an octave
    void Set1stCutActive(bool bOn);
    void SetRT60Main(float fSeconds);
    void SetCombDelayTime_ms(float fMs);     // of the first comb
    void SetParallelCombRatio(float fRatio); // the last comb is fRatio - 1 times as long as the first
    void SetLevels(float fDry, float fWet, float fEarly, float fLate);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 256, kMaxFilters = 50;
    struct TFilter
    {
        CReverbLine<float> m_aLines[2];
        long m_lDelay = 1;
        float m_fFeedback = 0.0f;
    };
    static void AddFilters(std::vector<TFilter>& vFilters, int iCount, float fMaxMs, float fFs);
    void LateReverb(float* pInOut, long lChannel, size_t uNow, long lFrames);

    CProcData m_ProcData;
    CBiquadChain m_Cut;
    CReverbLine<float> m_aInputs[2];
    std::vector<TFilter> m_vCombs, m_vAllpasses;
    size_t m_uNow = 0;
    TRandomSequence m_Random{ 1 };
    float m_fTime = 0.0f, m_fCombMs = 0.0f, m_fRatio = 0.0f;
    CGlide m_Dry, m_Wet, m_Early, m_Late;
    float m_aaEarly[2][kMaxFrames];
};
}
