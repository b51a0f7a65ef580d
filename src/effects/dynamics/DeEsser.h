#pragma once
#include "dsp/glide/FilterGlide.h"
#include "dsp/blocks/dynamics/RmsLevelDetector.h"
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

// Turns sibilance down. It measures a filtered copy of the signal, absolutely or relative to the whole signal. The dB
// above the threshold are taken off either the sibilant band or the whole signal. Mono, or stereo with one gain.
class CDeEsser final : public CBasicFX
{
public:
    enum eFilterMode : unsigned { kShelving, kBandStop };
    enum EMeter : unsigned { kReduction = 0, kLevel = 16 };
    struct TSettings
    {
        float m_fMaxReduction = 0.0f, m_fThreshold = 0.0f; // dB; m_fMaxReduction is at most 0
        float m_fFrequency = 1000.0f;
        float m_fFilterSolo = 0.0f; // above 0: the output is what the detector hears
        bool m_bWide = false;       // the whole signal is reduced
        eFilterMode m_eMode = kShelving;
        bool m_bAbsolute = false;
    };

    CDeEsser(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    // On the audio thread. kOutOfRange when a value was out of range and was clamped
    long Coefficients(const TSettings& settings, float fFs);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    CSyncValues const* m_pSyncValues = nullptr; // for the meters; null: none

private:
    bool Glides() const;
    void FindGains(long lFrames, float fGlide);

    const long m_lChannels;
    CProcData m_ProcData;
    CBiquadChain m_Split; // each channel without its sibilance
    CBiquadChain m_Filter;
    CRmsLevelDetector m_FullBand, m_Band;
    // m_BandLevel also holds the gains afterwards
    CAlignedBuffer<float> m_aRest[2], m_SideChain, m_Filtered, m_BandLevel, m_FullLevel;
    float m_fMaxReduction = 0.0f, m_fThreshold = 0.0f;             // dB
    float m_fPlayedMaxReduction = 0.0f, m_fPlayedThreshold = 0.0f; // present values, which glide to those above
    CFilterGlide m_Frequency;
    int m_iMode = -1; // the eFilterMode that the filters have
    bool m_bWide = false, m_bSolo = false, m_bAbsolute = false, m_bStarts = true, m_bReduces = false;
    float m_fShownReduction = 0.0f, m_fShownLevel = -100.0f; // of the last block, dB
};
}
