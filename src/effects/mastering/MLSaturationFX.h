#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/filters/MinimalPhaseCrossover.h"
#include "dsp/filters/SingleBandBiquadChain.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/AnalyzerBand.h"
#include "effects/mastering/ModelEngine.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"
#include <array>

inline namespace vxdsp {

// Saturation by one of ten models, with cuts before or behind it. The range below a split can bypass the model, and so
// can a share of the dry sound. Both stay aligned with the model's output in time and phase.
class CMLSaturationFX final : public CBasicFX
{
public:
    // Entries of the menus of models and of their styles. The magnetic model's styles are stored the other way round,
    // and kSqueeze has styles without names: 0 presses softly, 1 hard.
    enum EType : int { kRetroTube, kModernTube, kMagnetic, kSqueeze, kAnalogPreamp };
    enum EStyle : int { kClean, kColorful, kMagneticColorful = 0, kMagneticClean };
    enum EFilter : int { kLowCut, kHighCut };
    struct TFilter
    {
        bool m_bOn = false, m_bPost = false;
        int m_iOrder = 4; // of SingleBandBiquadChain
        float m_fHz = 1000.0f, m_fQ = 0.707f;
    };

    CMLSaturationFX(float fFs, long lChannels);

    // For idle calls (CPlugInShell::OnCatchUp). iType: EType, iStyle: EStyle
    void ChooseModel(int iType, int iStyle);
    void Idle() { m_Engine.Idle(); }

    // For the audio thread
    void SetType(int iType, int iStyle); // sets the tone filter and the drive's range that belong to a model
    void SetDrive(float fShare);
    void SetFilter(EFilter eFilter, TFilter const& filter);
    void SetSplit(bool bOn, float fHz);
    void SetLevels(float fInput, float fOutput, float fMix) // gains, and the share of the processed sound
    {
        m_fInput = fInput;
        m_fOutput = fOutput;
        m_fMix = fMix;
    }

    long GetProcessDelay() override { return m_Engine.GetLatency(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    static constexpr int kMeters = 3;
    std::array<UISyncManager::TID, kMeters> m_aMeters{}; // peaks of the low, mid and high band; set by the owner

private:
    static constexpr long kMaxFrames = 512;

    struct TChannel
    {
        TChannel(CProcData& procData, long lLatency) : m_Guard(procData), m_Dry(lLatency, 1), m_LowDelay(lLatency, 1) {}
        CBoundGuard m_Guard;
        CFadingDelay m_Dry, m_LowDelay;
        float m_aWork[kMaxFrames], m_aLow[kMaxFrames], m_aModel[kMaxFrames];
    };
    void RunFilters(bool bPost);

    CProcData m_ProcData;
    CModelEngine m_Engine;
    CMinimalPhaseCrossoverFilter m_Crossover;
    std::unique_ptr<CSingleBandBiquadChain> m_apFilters[2][2]; // by EFilter, before and behind the model
    CBiquadChain m_PreampTone;
    std::array<std::unique_ptr<CAnalyzerBand>, kMeters> m_apAnalyzers;
    std::vector<std::unique_ptr<TChannel>> m_vpChannels;
    std::vector<float*> m_vpIn, m_vpLow;
    CGlide m_Input, m_Output, m_Mix, m_Split;
    float m_fInput = 1.0f, m_fOutput = 1.0f, m_fMix = 1.0f, m_fSplit = 0.0f;
    int m_iType = 0;
    float m_fDrive = 0.0f;
};
}
