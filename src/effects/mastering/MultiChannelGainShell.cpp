// Gain, polarity and mute for every channel of a surround bus
#include "dsp/Units.h"
#include "effects/mastering/MultiChannelGain.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/metering/MeterShell.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include "platform/Host.h"
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Channel c has its controllers at 4 * c plus these numbers: 2, 3 and 4 for the first channel, 6,
// 7 and 8 for the second. The step of 4 leaves a free index between channels, and changing it
// means changing OnSetup, ControllerChange and the controller count together.
enum EMultiGainParam : int { kMaster = 1, kPhase, kGain, kMute }; // the last three again for every channel

// Sends each block through the channel gains, then the meters, then the master gain. OnSetup
// builds the effects, meters and controllers for the current number of channels, ControllerChange
// passes the values on, and TimedIdle looks after the meters when the audio stops.
class CMultiChannelGainShell : public CMeterShell
{
public:
    CMultiChannelGainShell() : CMultiChannelGainShell("Multichannel Gain", "Gain")
    {
        SetPluginInfo(EPlugInID(265), kHasEditor, s_pUtilityPath, nullptr);
        m_pWhat = "level, phase invert and mute of each channel";
    }
    // TimedIdle uses the meters, so the idle calls have to end before the members are destroyed.
    ~CMultiChannelGainShell() override { UnregisterFromTimedIdle(); }
    tIOConfig const* const* GetIOConfigList() const override
    {
        // The null pointer at the end marks the end of the list.
        static constexpr tIOConfig const* kLayouts[] = { &kThroughLCRS, &kThroughQuad, &kThrough51,       &kThrough61,
                                                         &kThrough71,   &kThroughSDDS, &kThrough71Legacy, &kThrough512,
                                                         &kThrough514,  &kThrough712,  &kThrough714,      nullptr };
        return kLayouts;
    }
    bool ReservedC() override { return false; }
    bool ReservedE() override { return true; }
    // The highest index in use is 4 times the number of channels, the mute of the last one. With 6
    // channels that is 24, and the count of 26 covers it.
    long GetNumControllers() const override { return 2 + 4 * NumInputChannels(); }

    long OnSetup() override
    {
        const long lChannels = NumInputChannels();
        m_pFX = std::make_unique<CMultiChannelGainFX>(GetSampleRate(), lChannels);
        m_pMeter = std::make_unique<CLevelMeterFX>(GetSampleRate(), lChannels, 512, false);
        m_pMeter->m_bRMSOn = false;
        m_Master = CGlide(CGlide::Frames(50.0f, GetSampleRate()), 1.0f);
        DefineMeters(lChannels);
        m_vNames.clear();
        AddGain(kMaster, "Master Gain", "Master");
        for (int c = 0; c < int(lChannels); ++c) {
            char const* const pChannel = GetHost()->GetChannelName(GetInputBusFormat(0), c);
            const auto name = [&](char const* pWhat) {
                // Each string has its own allocation, so the pointer from c_str stays valid while
                // the vector grows. Plain strings in the vector would move, and short ones keep
                // their characters inside the object.
                m_vNames.push_back(std::make_unique<std::string>(pWhat + std::string(pChannel ? pChannel : "")));
                return m_vNames.back()->c_str();
            };
            AddController(4 * c + kPhase, 0.0f,
                          std::make_unique<CCTRLMenuToggle>(name("Phase "), nullptr, this, "Normal", "Invert"));
            AddGain(4 * c + kGain, name("Gain "), nullptr);
            AddController(4 * c + kMute, 0.0f, std::make_unique<CCTRLMenuOnOff>(name("Mute "), nullptr, this));
        }
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }

    void ControllerChange(C*) override
    {
        // Whichever controller changed, all values are passed on again. The levels turn from dB
        // into factors, so 0 dB gives 1, and the toggles count as on above 0.
        m_Master.Set(GainFromDb(CtrlValue(kMaster)));
        for (int c = 0; c < int(NumInputChannels()); ++c) {
            m_pFX->SetInvert(c, CtrlValue(4 * c + kPhase) > 0.0f);
            m_pFX->SetGain(c, GainFromDb(CtrlValue(4 * c + kGain)));
            m_pFX->SetMute(c, CtrlValue(4 * c + kMute) > 0.0f);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // The outputs serve as inputs here, so the meters show the levels after gain, polarity and
        // mute of each channel.
        TProcessInfo heard(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_pMeter->Process(&heard);
        // The jump waits for the first block after a reset, so that it also takes in a master
        // level that was set in between. Later changes glide.
        if (std::exchange(m_bFresh, false))
            m_Master.Jump();
        const TRamp master = m_Master.Next(pInfo->m_lFrames); // behind the meters
        // At a steady 0 dB the factor is 1 and the outputs can stay as they are.
        if (!master.Is(1.0f))
            for (long c = 0; c < NumOutputChannels(); ++c)
                if (float* const p = pInfo->m_ppOutputs[c])
                    master.Scale(p, p, pInfo->m_lFrames);
    }
    void OnReset() override
    {
        m_pFX->Reset();
        m_pMeter->Reset();
        m_bFresh = true;
    }

    // The meters fall back when no more blocks come
    void TimedIdle() override
    {
        // The audio counts as stopped when the last block is older than two blocks of the largest
        // size, for example about 43 ms with 1024 frames at 48000 Hz. Clearing m_bRuns ends the
        // resets once the last block is half a second old, as only a newer one sets it again.
        if (!m_pMeter->ResetDirty() && m_bRuns &&
            m_pMeter->SecondsSinceProcess() * GetSampleRate() > 2.0 * double(GetMaxFrames())) {
            m_pMeter->ResetNoProcess();
            m_pMeter->ResetDirty();
            m_bRuns = false;
        } else
            m_bRuns = m_bRuns || m_pMeter->SecondsSinceProcess() < 0.5;
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        const VXSyncValueIDCpp id(pID);
        const long lIndex = id.GetIndex(), lChannel = id.GetChannel();
        // Index 0 is the peak and 1 the held peak, numbered as in DefineMeters: the held peak of
        // channel 2 has the number 18. Another index, or a channel that doesn't exist, gives null.
        return lIndex < 0 || lIndex > 1 || lChannel < 0 || lChannel >= NumInputChannels()
                   ? nullptr
                   : MeterInfo(lIndex ? "PeakHold" : "Peak", -96.0, 24.0,
                               m_Meters.ID(unsigned(16 * lIndex + lChannel)));
    }

protected:
    // Lets a derived class bring its own names and plug-in info, without the calls in the public
    // constructor.
    CMultiChannelGainShell(char const* pName, char const* pShortName) : CMeterShell(pName, pShortName, nullptr, 0) {}

private:
    void AddGain(int iIndex, char const* pName, char const* pShortName)
    {
        // The 1200 positions over 120 dB make steps of 0.1 dB, which fits the one decimal in the
        // format.
        auto p = std::make_unique<CCTRLLinear>(pName, pShortName, "dB", -96.0f, 24.0f, 1200, this, true, "%.1f", 0);
        p->SetNeutralValue(0.0f);
        AddController(iIndex, 0.0f, std::move(p));
    }
    void DefineMeters(long lChannels)
    {
        UISyncManager* const pManager = UISyncManager::SharedInstance(0);
        const UISyncManager::Session session(pManager);
        for (unsigned c = 0; c < unsigned(lChannels); ++c) {
            // Peaks are numbered from 0 and held peaks from 16, so there is room for 16 channels
            // before the two ranges would overlap. GetSyncValueInfo relies on the same 16.
            m_Meters.Define(c, "PeakRMSMeterPeak", -96.0, 24.0, -96.0, kSyncPeak, 75.0);
            m_Meters.Define(16 + c, "PeakRMSMeterPeakHold", -96.0, 24.0, -96.0, kSyncPeak, 75.0);
            pManager->SetHoldTimeForParameterWithID(m_Meters.ID(16 + c), 3.0);
            m_pMeter->m_aPeak[c] = m_Meters.ID(c);
            m_pMeter->m_aPeakHold[c] = m_Meters.ID(16 + c);
        }
    }

    std::unique_ptr<CMultiChannelGainFX> m_pFX;
    std::unique_ptr<CLevelMeterFX> m_pMeter;
    CGlide m_Master;
    bool m_bFresh = true; // nothing was played since the reset
    std::vector<std::unique_ptr<std::string>> m_vNames;
    CSyncValues m_Meters{ this };
    bool m_bRuns = false;
};

// The same plug-in, also for stereo. It is meant to become a mixer that works automatically.
class CAutoMixerShell final : public CMultiChannelGainShell
{
public:
    CAutoMixerShell() : CMultiChannelGainShell("Automatic Mixer", "AMix")
    {
        // Passes 0 where the surround version passes kHasEditor.
        SetPluginInfo(EPlugInID(337), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "level and mute of each channel, also stereo";
    }
    ~CAutoMixerShell() override { UnregisterFromTimedIdle(); }
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig const* kLayouts[] = { &kThroughStereo, &kThroughLCRS, &kThroughQuad,     &kThrough51,
                                                         &kThrough61,     &kThroughSDDS, &kThrough71Legacy, nullptr };
        return kLayouts;
    }
    bool SupportsEditorViewControllers() override { return false; }
    // No meter is offered for display, although the inherited OnExecute still feeds them.
    void const* GetSyncValueInfo(void const*) override { return nullptr; }
};
} // namespace
}

CPlugInShell* NewInstanceCAutoMixerShell() { return new CAutoMixerShell; }
CPlugInShell* NewInstanceCMultiChannelGainShell() { return new CMultiChannelGainShell; }
