/*
 * Connects a stereo correlation meter to the host and its editors. Readings leave on two main
 * routes: OnProcess posts them to sync values that DefineMeters has set up, and UserIdle announces
 * a property that OnGetProperty answers with the current numbers. TimedIdle also shows the
 * correlation in its parameter. In the other direction, the Reaction menu sets the meter's times
 * through EngineChange, and a notification restarts the held extremes.
 */
#include "effects/EffectProperties.h"
#include "effects/metering/CorrelationMeterFX.h"
#include "effects/metering/MeterShell.h"
#include "params/MenuOf.h"

inline namespace vxdsp {

namespace {
enum ECorrelationParam : int { kCorrelation = 1, kReaction, kNumParams };
} // namespace

// The order is that of the menu, and EngineChange uses the parameter's value as index, so moving
// an entry changes what a value selects. The preset 1, Medium, has the same times that the meter
// sets in its constructor.
static constexpr struct
{
    char const* m_pName;
    float m_fDecay, m_fHoldDecay, m_fHold; // in milliseconds
} kReactions[] = { { "Slow", 1500, 1500, 3000 }, { "Medium", 400, 800, 600 }, { "Fast", 300, 400, 400 } };

static constexpr TParamRow kParams[] = {
    // index        kind                name           short          unit min max positions preset format
    { kCorrelation, EParamKind::Linear, "Correlation", "Correlation", "",  -1, 1,  200, 0, "%f", { .plus = true, .flags = CCTRLController::kFlagFixed | CCTRLController::kFlagTakenOver | CCTRLController::kFlagReadout | CCTRLController::kFlagNotSaved } },
    { kReaction,    EParamKind::Menu,   "Reaction",    "Reaction",    "",  0,  0,  0,   1, "%f", { .flags = CCTRLController::kFlagUnrestricted, .sharedMenu = kMenuOf<kReactions> } },
};

namespace {
class CCorrelationMeterShell final : public CMeterShell
{
public:
    CCorrelationMeterShell() : CMeterShell("Correlation Meter", "Correlation", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(241), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "shows phase trouble between left and right";
    }
    // Has to happen in this class: m_pFX is destroyed right after this body, and TimedIdle uses it
    // without a check.
    ~CCorrelationMeterShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig const* kLayouts[] = { &kThroughStereo, nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kReaction }; }
    // The base decides whether there are editors at all; if so, the two indices are those that
    // GetEditorName knows.
    long GetNumEditors() const override { return CMeterShell::GetNumEditors() ? 2 : 0; }
    char const* GetEditorName(long lIndex) override
    {
        return lIndex == 0 ? "Horizontal" : lIndex == 1 ? "Vertical" : nullptr;
    }

    long OnSetup() override
    {
        // The effect's constructor throws for a single pair on anything but two channels, so other
        // layouts are turned down first.
        if (NumInputChannels() != 2 || NumOutputChannels() != 2)
            return kErrLayout;
        m_pFX = std::make_unique<CCorrelationMeterFX>(GetSampleRate(), 2, 512, 1);
        // Needs the effect, because it writes the meter IDs into it. The timer is registered last,
        // when everything TimedIdle uses is in place.
        DefineMeters();
        m_pFX->ForAll([](CCorrelationMeter& meter) { meter.SetHoldEnabled(true); });
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }

    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex != kReaction)
            return;
        // Rounds to the nearest entry and keeps the index inside the table: 1.0 selects Medium,
        // and a value of 5 would select Fast.
        const auto& reaction = kReactions[std::clamp(int(fValue + 0.5f), 0, 2)];
        m_pFX->ForAll([&](CCorrelationMeter& meter) {
            meter.SetRMSDecay(reaction.m_fDecay);
            meter.SetHoldDecay(reaction.m_fHoldDecay);
            meter.SetHoldTime(reaction.m_fHold);
        });
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void TimedIdle() override { Show(kCorrelation, double(m_pFX->Pair(0).GetCorrelation())); }
    void UserIdle() override
    {
        // m_pFX is null until OnSetup creates it.
        if (!m_pFX || !HasPlugInUser())
            return;
        if (!m_pFX->GetDirty() && m_pFX->SecondsSinceProcess() > 3.0) { // the host has stopped: fall back, once
            // ResetNoProcess leaves the correlation at 0, so the next call ends here and the
            // fall-back is not repeated.
            if (m_pFX->Pair(0).GetCorrelation() == 0.0f)
                return;
            m_pFX->ResetNoProcess();
            // No block will mark the readings as new, so this does it and lets the broadcast below
            // go out.
            m_pFX->SetDirty();
        }
        // Testing and clearing are one exchange: a block that ends just afterwards sets the flag
        // again and is announced by the next call.
        if (m_pFX->ResetDirty())
            BroadcastPropertyChange(MakePropertyID(kReadings), nullptr, false);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kReadings)
            return CMeterShell::OnGetProperty(pID);
        CCorrelationMeter const& meter = m_pFX->Pair(0);
        // The order is part of the contract with the reader of the property and matches the
        // indices in GetSyncValueInfo.
        const float af[] = { meter.GetCorrelation(), meter.GetCorrHoldMin(), meter.GetCorrHoldMax(),
                             meter.GetCorrLongTimeMin() };
        return VXPlugInUserDataCpp_Data(af, sizeof af);
    }
    void Notify(long lCode, void const* pData) override
    {
        if (lCode == kResetHold && m_pFX)
            m_pFX->ResetHold();
        else
            CMeterShell::Notify(lCode, pData);
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        static constexpr char const* kNames[] = { "Correlation", "HoldMin", "HoldMax", "MarginMin" };
        const VXSyncValueIDCpp id(pID);
        const long i = id.GetIndex();
        // Index i stands for the meter defined at 16 * i, so kNames must keep the order of aValues
        // in DefineMeters: 2 is HoldMax at 32. Only channel 0 exists, as the readings belong to
        // the pair.
        return i < 0 || i > 3 || id.GetChannel() != 0 ? nullptr
                                                      : MeterInfo(kNames[i], -1.0, 1.0, m_Meters.ID(unsigned(16 * i)));
    }

private:
    using enum Correlation::EProperty;
    using enum Correlation::ECommand;

    void DefineMeters()
    {
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        CCorrelationMeterFX::TIDs& ids = m_pFX->IDs(0);
        struct TValue
        {
            char const* m_pName;
            UIPostProcessAlg m_eAlg;
            UISyncManager::TID* m_pID;
        };
        // Each reading is condensed to suit its meaning: the mean for the running correlation, the
        // minimum or maximum for the extremes, so that a short dip is not averaged away.
        const TValue aValues[] = { { "CorrelationMeterCorrelation CM", kSyncMean, &ids.m_Correlation },
                                   { "CorrelationMeterHoldMin CM", kSyncMinimum, &ids.m_HoldMin },
                                   { "CorrelationMeterHoldMax CM", kSyncMaximum, &ids.m_HoldMax },
                                   { "CorrelationMeterMarginMin CM", kSyncMinimum, &ids.m_LongTimeMin } };
        for (unsigned i = 0; i < 4; ++i) {
            m_Meters.Define(16 * i, aValues[i].m_pName, -1.0, 1.0, 0.0, aValues[i].m_eAlg);
            // Storing the ID in the effect is what turns posting on, since OnProcess skips IDs of
            // 0. The balance readings get no ID here and stay unposted.
            KeepLast(*aValues[i].m_pID = m_Meters.ID(16 * i));
        }
    }

    std::unique_ptr<CCorrelationMeterFX> m_pFX;
    CSyncValues m_Meters{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCCorrelationMeterShell() { return new CCorrelationMeterShell; }
