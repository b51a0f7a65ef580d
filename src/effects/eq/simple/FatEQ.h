#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/FirstOrderPass.h"
#include "dsp/glide/Glide.h"
#include <memory>

inline namespace vxdsp {

// Five bands and a master level. The outer bands can be shelves or cuts, the second and the fourth peaks or shelves;
// the third is a peak. Bands fade when they are switched.
class CFatEQ final : public CBasicFX
{
public:
    static constexpr int kBands = 5;
    struct TBand
    {
        bool m_bOn = true, m_bOther = false;   // m_bOther: the other shape: a cut, or a shelf in place of a peak
        float m_fHz = 1000.0f, m_fGain = 0.0f; // dB
        float m_fQ = 0.7f;                     // or slope, or the order of a cut
    };
    struct TSettings
    {
        TBand m_aBands[kBands];
        float m_fLevel = 0.0f; // dB
    };

    CFatEQ(float fFs, long lChannels);

    void Set(const TSettings& settings);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    // After Set and Reset: the response in dB at lCount frequencies
    void GetResponse(const float* pfHz, float* pfOut, long lCount);

private:
    static constexpr long kMaxFrames = 512;
    static constexpr int kOuter[2] = { 0, kBands - 1 };
    // A cut and its share of the sound
    struct TCut
    {
        std::unique_ptr<CFirstOrderPass> m_pPass;
        CGlide m_Share;
        bool m_bOn = false, m_bRests = true;
    };
    void RunCut(TCut& cut, TProcessInfo* pInfo);

    CProcData m_ProcData;
    CBiquadChain m_Chain; // the five bands, then the two shelves that can replace peaks
    TCut m_aCuts[2];      // low, high
    CGlide m_Level;
    std::vector<CAlignedBuffer<float>> m_vWet;
    std::vector<float*> m_vpWet;
};
}
