#pragma once
#include "dsp/blocks/dynamics/CompressorBase.h"
#include "dsp/glide/FilterGlide.h"
#include "dsp/glide/Glide.h"
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"
#include "platform/HandOver.h"
#include "platform/SyncValues.h"
#include <array>
#include <memory>
#include <vector>

inline namespace vxdsp {

// The compressor. Every channel has one of nine circuit models, a side chain with a filter, a second harmonic, a dry
// share and meters; linked channels share one gain. Side-chain inputs follow the main ones. Everything may be set on
// any thread.
class CCompressor : public CBasicFX
{
public:
    enum eCompType : int { eLP, eClassA1, eClassA0, eClassA2, eSSL, eFET, eOpto, eDownward, eDBX, eNumTypes };
    // Parameters besides those of the circuit models (CCompressorBase)
    enum : long {
        kBypass = 1, kFilterState = 14, kFilterType, kFilterFrequency, kFilterQ, kFilterGainDb, kStaticDistortion =
        20, kDynamicDistortion, kOutputGainDb = 26, kMixPercent
    };
    enum EFilterState : long { kFilterOff, kFilterOn, kFilterListen };
    enum ELinkMode : signed char { kLinkMaximum = 1, kLinkMean = 2 };
    static constexpr long kMaxChannels = 32;

    // Throws std::logic_error for a block size of 0 or too many channels. bFixedKnee: the "Classic VCA" ignores the
    // knee.
    CCompressor(float fFs, long lSideChains, long lChannels, CBasicFXHost* pHost, long lMaxFrames, bool bFixedKnee);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // In the first two, channel -1 stands for all. Once a type was set for all channels, further parameters reach only
    // models of that type.
    void SetType(long lChannel, eCompType eType);
    long Coefficients(long lChannel, long lIndex, float fValue);
    void CoefficientsForAll(long lChannel, long lIndex, float fValue); // straight to one channel's models
    eCompType GetType(long lChannel) const { return eCompType(m_vChannels[lChannel].m_iType.Get()); }

    // Linked channels get one gain. Changes without bCompile wait for the next CompileLinkage.
    void SetLink(long a, long b, bool bCompile) { SetLinkTable(a, b, 1, bCompile); }
    void ClearLink(long a, long b, bool bCompile) { SetLinkTable(a, b, 0, bCompile); }
    void SetLinkTable(long a, long b, signed char cValue, bool bCompile);
    void ClearAllLinks();
    void SetLinkMode(long lChannel, signed char cMode);
    void CompileLinkage() { CalcThresholds(); }
    void CalcThresholds();

    // Meters since the last call, in dB; the limiter's action is a factor, 1: none
    float GetGainReduction(long lChannel) { return Model(lChannel).GetGainReduction_dB(true); }
    float GetLimiterAction(long lChannel) { return Model(lChannel).GetLimiterAction(true); }
    float GetInputLevel(long lChannel) { return m_vChannels[lChannel].m_Input.Take(); }
    float GetOutputLevel(long lChannel) { return m_vChannels[lChannel].m_Output.Take(); }
    // How much a channel determines its group's gain, 0 to 1. With the number of channels as lChannel the measurement
    // starts again.
    float GetSCAction(long lChannel);
    void ResetDisplays();
    void GainRedCurve(long lChannel, float* pGains, float* pLevels, long lCount)
    {
        Model(lChannel).GainRedCurve(pGains, pLevels, lCount);
    }
    CCompressorBase& Model(long lChannel) { return *m_vChannels[lChannel].m_apModels[GetType(lChannel)]; }

    // IDs of live values for editors, defined by the owner; 0: none. The gain reduction goes to m_Reduction as a
    // positive number, or else to m_ReductionDb as a gain in dB.
    struct TMeters
    {
        UISyncManager::TID m_aInput[2] = {}, m_aOutput[2] = {}, m_Limiter = 0, m_Reduction = 0, m_ReductionDb = 0,
                           m_aGraph[2] = {}, m_SideChain = 0;
    };
    TMeters m_Meters;
    bool m_bMetersShown = true; // levels and live values, which cost time; false while no editor is open
    bool m_bExternalSideChainOff = false;

private:
    struct TPeak
    {
        TShared<float> m_fPeak{ 0.0f };
        void Add(float f)
        {
            if (f > m_fPeak)
                m_fPeak = f;
        }
        float Take(); // dB
    };
    struct TChannel
    {
        std::array<std::unique_ptr<CCompressorBase>, eNumTypes> m_apModels;
        std::unique_ptr<CBiquadChain> m_pFilter;
        CFilterGlide m_FilterGlide; // reset while the filter is off
        CAlignedBuffer<float> m_Detector, m_Main, m_Gains;
        TShared<int> m_iType{ eLP };
        TShared<long> m_lFilterState{ kFilterOff };
        TShared<bool> m_bBypass{ false };
        TShared<float> m_fStaticDistortion{ 0.0f }, m_fDynamicDistortion{ 0.0f }, m_fMix{ 1.0f }, m_fOutputGain{ 1.0f };
        TShared<float> m_fThresholdDb{ 0.0f }, m_fKeyPeak{ 0.0f }; // the peak relative to the threshold
        // Parameters for models that aren't in use yet; NaN: never set
        std::array<TShared<float>, kMixPercent> m_afParams;
        TPeak m_Input, m_Output, m_Key;
        // Only for the audio thread
        int m_iRunningType = eLP;
        CGlide m_Wet{ 0, 1.0f }, m_Dry, m_Bypassed, m_Listening; // shares in the output
        // Of a leader: how the last block's key was made, from the number of filters and the link mode; -1: no block
        // yet
        long m_lHeard = -1;
        bool Listens() const { return m_lFilterState == kFilterListen || m_Listening.Value() > 0.0f; }
        bool Filters() const { return m_lFilterState != kFilterOff || m_Listening.Value() > 0.0f; }
        long m_lLeader = -1;       // in the last block; -1: there was none
        float m_fHeardGain = 1.0f; // at the end of the last block
        struct
        {
            float m_fGain = 1.0f, m_fMadeUp = 0.0f, m_fPoint = 1.0f;
        } m_AutoGain; // of a leader's model in the last block; m_fMadeUp 0: unknown
    };
    // For each channel: the leader of its group, the mode in which it combines a group that it leads, and 1 / threshold
    // of the channel and of the group
    struct TLinks
    {
        std::array<signed char, kMaxChannels> m_acLeader, m_acMode;
        std::array<float, kMaxChannels> m_afThreshold, m_afGroup;
    };

    template <class F> void ForChannels(long lChannel, F&& change);
    void Wake(eCompType eType);
    TLinks MakeLinks() const;
    void LeaveGroups(TLinks const& links);
    void TakeOverGains(TLinks const& links);
    void FollowAutoGain(TLinks const& links, long lLeader);
    float const* KeySource(TProcessInfo* pInfo, long lChannel) const;
    void Detect(TProcessInfo* pInfo, TLinks const& links, long lLeader);
    float const* FilterKey(TChannel& channel, float const* pSource);
    void Apply(TProcessInfo* pInfo, long lLeader, long lChannel);
    void Post(long lPosition);
    static float TodB(float f);

    CProcData m_ProcData;
    long m_lNumSideChains;
    std::vector<TChannel> m_vChannels;
    std::vector<TShared<signed char>> m_vLinkTable, m_vLinkModes;
    TShared<int> m_iGlobalType{ -1 };
    std::atomic<unsigned> m_uAwake{ 1u << eLP }; // types that were ever chosen: only their models follow the parameters
    THandOver<TLinks> m_Links;
    CAlignedBuffer<float> m_Dry, m_Work;
};
}
