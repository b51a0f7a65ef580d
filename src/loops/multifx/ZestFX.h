#pragma once
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/distortion/BassEnhancer.h"
#include "effects/dynamics/ZestCompressor.h"
#include "effects/modulation/ModFlanger.h"
#include "effects/modulation/SongRate.h"
#include "framework/BasicFX.h"
#include "loops/multifx/MixStage.h"
#include "loops/multifx/ModulationRows.h"
#include "loops/multifx/ModuleChain.h"
#include "loops/multifx/ZestDistortion.h"
#include "loops/multifx/ZestFXBPFilter.h"
#include "loops/multifx/ZestFXLimiter.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

// Nine modules in any order between an input gain and a limiter; two LFOs, an envelope follower and an XY pad modulate
// their knobs. For the audio thread only.
class CZestFX final : public CBasicFX
{
public:
    // Live values that the editor shows: levels in dB, and the modulators' outputs
    enum EShown : unsigned {
        kShownInput = 0, kShownOutput = 16, kShownLfo1 = 32, kShownLfo2, kShownEnvelope = 48
    };

    // Mono, stereo, or mono to stereo; throws std::invalid_argument for anything else. lKeys: channels of a side chain
    // for the envelope follower, 0: none.
    CZestFX(float fFs, long lInputs, long lKeys, long lOutputs, long lMaxFrames, CSyncValues const* pShown);

    void Coefficients(long lParam, float fValue); // lParam: EZestParam; for the LFOs' rates see SetLfoRate
    template <class T> void SetLfoRate(int iLfo, T const& rate, float fValue) // rate: the parameter; fValue: its value
    {
        TLfo& lfo = m_aLfos[iLfo];
        lfo.m_Song.Set(rate, fValue);
        if (!lfo.m_Song.IsOn())
            lfo.SetRate(fValue);
    }
    void SetOrder(CModuleOrder order) { m_Chain.SetOrder(order); }

    long GetLookAhead() const { return m_Limiter.GetLookAhead(); } // the delay with soft limiting
    long GetProcessDelay() override { return m_Limiter.GetDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    struct TLfo
    {
        TLfo(CProcData& procData);
        void SetRate(float fHertz);
        CPolyLfo m_Lfo;
        CSongRate m_Song;
        CModulationAim m_Aim;
        CAlignedBuffer<float> m_vValues;
        float m_fRate = -1.0f, m_fLast = 0.0f; // m_fLast: of the values
    };
    void Apply(long lParam, float fValue); // a change that waited until its module was faded out
    void UpdateUsed();
    bool IsAimedAt(long lRow) const;
    void Modulate(const TProcessInfo& info, long lFrom, long lFrames);
    void RunLfo(int iLfo);
    void RunEnvelope(const TProcessInfo& info, long lFrom, long lFrames);
    void Follow(const TProcessInfo& info, long lFrom, long lFrames, float* pOut);
    void Play(const TProcessInfo& info, long lFrom, long lFrames);
    void TakePeaks(float const* const* ppSound, long lFrames, float* pPeaks) const;
    void Show(const TProcessInfo& info);

    CSyncValues const* m_pShown;
    CProcData m_ProcData;
    std::array<CAlignedBuffer<float>, 2> m_avSound, m_avReject, m_avWork;
    float *m_apSound[2] = {}, *m_apWork[2] = {};

    // Knobs and their modulators
    CModulationRows m_Rows;
    CWholeControlBlocks m_Blocks{ m_Rows };
    CModulationPad m_Pad;
    TLfo m_aLfos[2];
    CProcData m_FollowerData; // the follower's own: it hears only frames that are there, not whole control blocks
    CEnvFollower m_Follower;
    CModulationAim m_EnvelopeAim;
    CAlignedBuffer<float> m_vEnvelope;
    float m_fAttack = -1.0f, m_fRelease = -1.0f; // last set in the follower
    // At the end of the last block: the level, and the level times the depth
    float m_fFollowed = 0.0f, m_fEnvelope = 0.0f;
    bool m_bFollows = false;

    CZestFXBPFilter m_BandPass;
    CZestDistortion m_Distortion1, m_Distortion2, m_Distortion3;
    CMMFilter m_Filter;
    CModFlanger m_ModFX;
    CBassEnhancer m_Bass;
    CZestCompressor m_Compressor;
    CBandRejectMix m_BandReject;
    CModuleChain m_Chain;
    CMixStage m_Mix;
    CZestFXLimiter m_Limiter;

    CGlide m_InputGain;
    float m_aafPeaks[2][2] = {}; // of inputs and outputs since they were shown
    long m_lSinceShown = 0;
    bool m_bDistortionOn = false, m_bFilterOn = false, m_bUsedChanged = true;
    float m_afDrive[3] = {}, m_fCutoff = 0.0f;
    long m_lFilterType = 0;
};
}
