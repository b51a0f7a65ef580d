#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "framework/BasicFX.h"
#include "framework/Source.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Gives a sound the formants of a vowel: up to four band passes side by side. Every setting glides.
class CFormantFilterFX final : public CBasicFX
{
public:
    static constexpr int kNumVowels = 9, kNumFormants = 4;

    CFormantFilterFX(float fFs, long lChannels, long lMaxFrames);

    void SetMode(float fVowel); // 0 to 8, in the order u, o, ae, a, oe, y, ee, e, i
    void SetFreqDev(float f);   // 1 / 3 moves all formants by a decade
    void SetReso(float f);      // the bands' gain at their centres
    void SetNumFilt(long lCount);
    void SetMix(float fPercent) { m_Mix.Set(0.01f * fPercent); }
    void UpdateFilters();

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    // A formant moves in steps of a control block
    struct TFormant
    {
        explicit TFormant(CProcData& procData);
        CSource m_Cutoff, m_Level;
        CAlignedBuffer<float> m_vCutoff, m_vLevel;
        std::vector<std::unique_ptr<CStateVarTV>> m_vFilters; // by channel
        bool m_bRests = true;
    };

    CProcData m_ProcData;
    std::vector<std::unique_ptr<TFormant>> m_vFormants;
    CSource m_Resonance;
    CAlignedBuffer<float> m_vResonance, m_vDry, m_vBand;
    CGlide m_Mix;
    int m_iVowel = 0;
    float m_fOffset = 0.0f;
    long m_lCount = 2;
};
}
