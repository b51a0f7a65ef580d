/*
 * Wraps the compressor core as a plug-in with controls, meters and a curve for editors. Changed
 * controls reach the audio engine through EngineChange and Tell, which translates control values
 * into the core's parameters. Audio passes the input gain first and then the core, which also gets
 * the key channels. A second core, fed by the same Tell, computes the drawn curve on the main
 * thread, so drawing does not touch the engine that plays. OnSetup has to run first, because the
 * other methods use the engines and buffers that it makes.
 */
#include "dsp/Units.h"
#include "effects/EffectProperties.h"
#include "effects/dynamics/Compressor.h"
#include "framework/MeterInfo.h"
#include "framework/SideChainTexts.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "effects/mixing/Volume.h"
#include "framework/TimedIdle.h"
#include "params/NumberText.h"
#include "params/StringMapping.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

using C = CCTRLController;
using Param = CCompressorBase;

namespace {
// The IDs start at 1, so kNumParams is 31 for 30 controls, and loops over the controls start at 1
// as well.
enum ECompressorParam : int {
    kThreshold = 1, kRatio, kAttack, kRelease, kMakeUp, kKnee, kDetector, kAutoGain, kDistortion, kCircuitType,
    kLinkMode, kLimiterThreshold, kLimiterOn, kAutoRelease, kFilterLabel, kFilterState, kFilterMode, kFilterFrequency,
    kFilterQ, kFilterGain, kStaticDist, kDynamicDist, kLimiterActivity, kOutputLabel, kMix, kGainReduction,
    kInputGain, kOutputGain, kDisplaySelect, kViewSelect, kNumParams
};
} // namespace

// For the editor's views, which stay when just a sound is loaded. A setting that is loaded as the default sets their
// preset values, too.
static void SetViewState(C& controller) { controller.m_bLoadSetsPreset = true; }

// The numbers after the unit are minimum, maximum, steps and default: the threshold goes from -50
// to 0 in 100 steps of 0.5 dB. A two-part scale has a finer first part: the attack spends 40 of
// its 100 positions on 0 to 20 ms, 0.5 ms each, and the other 60 on the rest, 3 ms each. Numbers
// given with menu items are the values of the control, not places in the menu. Tell casts those of
// the circuit type to eCompType, so they have to match that enum.
static constexpr TParamRow kParams[] = {
    { kThreshold,        EParamKind::Linear,    "Threshold", "Thresh", "dB", -50, 0, 100, -20, "%f", { .plus = true } },
    { kRatio,            EParamKind::Log,       "Ratio", "Ratio", ":1", 1, 30, 85, 2, "%f", { .digits = -2 } },
    { kAttack,           EParamKind::TwoLinear, "Attack", "Att", "ms", 0, 200, 100, 0, "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kRelease,          EParamKind::Log,       "Release", "Rel", "ms", 5, 5000, 119, 1000, "%f", { .digits = -2 } },
    { kMakeUp,           EParamKind::TwoLinear, "Make Up", "MakeUp", "dB", -20, 50, 110, 0, "%f", { .breakValue = 20, .breakPosition = 80 } },
    { kKnee,             EParamKind::Linear,    "Knee", "SK", "", 0, 1, 10, 1 },
    { kDetector,         EParamKind::Menu,      "Peak/RMS", "Pk/RMS", "", 0, 0, 0, 0, "%f", { .menu = { { "Peak" }, { "RMS" } } } },
    { kAutoGain,         EParamKind::Menu,      "Auto Gain", "AutoG", "", 0, 0, 0, 1, "%f",
        { .menu = { { "Off" }, { "0\u00a0dB" }, { "-12\u00a0dB" } } } },
    { kDistortion,       EParamKind::Menu,      "Distortion", "Distort", "", 0, 0, 0, 0, "%f",
        { .menu = { { "Off" }, { "Soft" }, { "Hard" }, { "Clip" } } } },
    { kCircuitType,      EParamKind::Menu,      "Circuit Type", "Type", "", 0, 0, 0, 0, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Juniper Digital", 0 }, { "Studio VCA", 1 }, { "Divuvi DID", 2 },
           { "Classic VCA", 8 }, { "Vintage VCA", 4 }, { "Vintage FET", 5 }, { "Vintage Opto", 6 } } } },
    { kLinkMode,         EParamKind::Menu,      "Side Chain Detection", "Det Mode", "", 0, 0, 0, 0, "%f", { .menu = { { "Max" }, { "Sum" } } } },
    { kLimiterThreshold, EParamKind::Linear,    "Threshold", "Thresh", "dB", -10, 0, 100, 0, "%f", { .prefix = "Limiter" } },
    { kLimiterOn,        EParamKind::OnOff,     "On", "On", "", 0, 0, 0, 0, "%f", { .prefix = "Limiter" } },
    { kAutoRelease,      EParamKind::OnOff,     "Auto Release", "AutRel", "", 0, 0, 0, 0 },
    { kFilterLabel,      EParamKind::Plain,     "Side Chain Filter", "", "", 0, 0, 0, 0 },
    { kFilterState,      EParamKind::Menu,      "State", "State", "", 0, 0, 0, 0, "%f",
        { .path = "Side Chain Filter", .menu = { { "Off", 0 }, { "Listen", 2 }, { "On", 1 } } } },
    { kFilterMode,       EParamKind::Menu,      "Mode", "SC FM", "", 0, 0, 0, 0, "%f",
        { .path = "Side Chain Filter", .menu = { { "LP", 0 }, { "BP", 1 }, { "HP", 2 }, { "Par EQ", 4 }, { "Hi Shelf", 6 } } } },
    { kFilterFrequency,  EParamKind::Log,       "Frequency", "SC Frq", "Hz", 16.352, 19912, 123, 7000, "#5.3f",
        { .digits = 5, .path = "Side Chain Filter" } },
    { kFilterQ,          EParamKind::Log,       "Q", "SC Q", "", 0.5, 5, 20, 1, "%f", { .digits = -2, .path = "Side Chain Filter" } },
    { kFilterGain,       EParamKind::Linear,    "Gain", "FiltGn", "dB", -24, 24, 96, 0, "%f", { .path = "Side Chain Filter" } },
    { kStaticDist,       EParamKind::OnOff,     "Static Dist", "SD", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } },
    { kDynamicDist,      EParamKind::OnOff,     "Dynamic Dist", "DD", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } },
    { kLimiterActivity,  EParamKind::Linear,    "Activity", "Act", "", 1, 3, 2, 1, "%f", { .flags = C::kFlagsInternal | C::kFlagFixed | C::kFlagNotSaved, .prefix = "Limiter" } },
    { kOutputLabel,      EParamKind::Plain,     "Output Mix", "", "", 0, 0, 0, 0 },
    { kMix,              EParamKind::Linear,    "Mix", "Mix", "%", 0, 100, 200, 100 },
    { kGainReduction,    EParamKind::Linear,    "Gain Reduction", "Gain Reduction", "dB", 0, 50, 100, 0, "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagPlayed | C::kFlagNeutralIsMax | C::kFlagNotSaved } },
    { kInputGain,        EParamKind::Linear,    "Input Gain", "InGain", "dB", -30, 30, 120, 0, "%f", { .plus = true } },
    { kOutputGain,       EParamKind::Linear,    "Output Gain", "OutGn", "dB", -30, 30, 120, 0, "%f", { .plus = true } },
    { kDisplaySelect,    EParamKind::Menu,      "Display Select", "DisSel", "", 0, 0, 0, 0, "%f",
        { .flags = C::kFlagTakenOver, .restriction = C::kPlayersSetup, .menu = { { "Meter" }, { "Graph" } }, .finish = SetViewState } },
    { kViewSelect,       EParamKind::Menu,      "View Select", "VwSel", "", 0, 0, 0, 0, "%f",
        { .flags = C::kFlagTakenOver, .restriction = C::kPlayersSetup, .menu = { { "Output" }, { "Sidechain" } }, .finish = SetViewState } },
};

namespace {
// Shows 2 as "2.0:1"
class CompressionRatioFormatter final : public CCTRLValueStringFormatter
{
public:
    // The unit is empty because MakeValueString already puts ":1" behind the number; otherwise it
    // would show twice.
    bool UnitString(char* pBuffer, unsigned long uSize) override
    {
        utf8_strlcpy(pBuffer, "", uSize);
        return true;
    }
    char const* UnitString() override { return ""; }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue) override
    {
        PrintNumber(pBuffer, uSize, "%2.1f:1", double(fValue));
    }
};

class CCompressorShell final : public CPlugInShell, public CTimedIdleClient
{
public:
    CCompressorShell() : CPlugInShell("Compressor", "Comp", nullptr, 0)
    {
        // The static outlives each instance, so the character pointers handed to SetPluginInfo
        // stay valid after the constructor.
        static const TForever<TSideChainTexts> texts("Compressor");
        SetPluginInfo(EPlugInID(154), kHasEditor, s_pDynamicPath, nullptr, texts->m_sMenu.c_str(),
                      texts->m_sItem.c_str());
        m_pWhat = "evens out loud and soft, gently or with punch";
    }
    // Ends the idle calls before the members go, as TimedIdle uses m_pFX without a check.
    ~CCompressorShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kThreshold, kRatio, kAttack, kRelease }; }
    long GetSpecialControl(TSpecialControl eWhich) const override { return eWhich == 10 ? long(kGainReduction) : -1; }
    bool SupportsEditorViewControllers() override { return true; }
    // At 100 % mix the dry signal is left out, so a bus does not add a second copy of a sound that
    // is already in the mix.
    long SetControlsForBusUsage() override
    {
        GetController(kMix)->SetValue(100.0f);
        return 1;
    }

    long OnSetup() override
    {
        const long lMain = NumInputChannels(), lKeys = GetNumChannelsOnInputBus(1), lOut = NumOutputChannels();
        // This engine was built for the former sample rate; the next curve request makes a new
        // one.
        m_pShown.reset();
        // Both engines exist before any control is set or idle calls begin, because EngineChange
        // and TimedIdle use them unchecked.
        m_pInput = std::make_unique<CVolume>(GetSampleRate(), lMain, lOut, GetMaxFrames());
        m_pFX = std::make_unique<CCompressor>(GetSampleRate(), lKeys, lOut, this, GetMaxFrames(), true);
        // Sized here so that OnExecute has to fill in pointers only and allocates nothing. The one
        // extra entry stays null.
        m_vBuffers.assign(size_t(lMain + lKeys + 1), nullptr);
        if (lOut == 2)
            m_pFX->SetLink(0, 1, true);
        // Needs m_pFX, since the meter IDs are stored in it.
        DefineMeters();
        const bool bSimple = m_bSimplifyPlugInsForSXMobix;
        AddControllers(kParams);
        GetController(kRatio)->m_pFormatter = std::make_unique<CompressionRatioFormatter>();
        // The simple variant has a make-up of -20 to 20 dB in 80 steps of 0.5 dB that starts at
        // -4. The exchange comes after AddControllers, which creates the control to be replaced,
        // and before the reset to defaults, so that the reset already meets the new control.
        if (bSimple) {
            static constexpr TParamRow kMakeUpRow[] = { { kMakeUp, EParamKind::Linear, "Make Up", "MakeUp", "dB", -20,
                                                          20, 80, -4 } };
            ReplaceControllerAtID(kMakeUp, -4.0f, MakeController(kMakeUpRow[0], this));
        }
        if (!m_bSidechainsAreSupported)
            GetController(kLinkMode)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        if (bSimple)
            Simplify();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The filter gain matters for the menu values 4 (Par EQ) and 6 (Hi Shelf); the other modes
        // have no gain to set. Comparing floats for equality works because menu values are small
        // whole numbers.
        if (lIndex == kFilterMode) {
            const float f = CtrlValue(kFilterMode);
            SetControllerEnabled(kFilterGain, f == 4.0f || f == 6.0f);
        } else if (lIndex == kCircuitType) {
            EnableForType(int(CtrlValue(kCircuitType)));
        } else {
            return;
        }
        // Reached for the two menus above only, since they change which controls are enabled; the
        // other controls have returned already.
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }

    void EngineChange(long lIndex, float fValue) override
    {
        // The input gain sits in front of the core and is a parameter of m_pInput; Tell ignores
        // its ID.
        if (lIndex == kInputGain)
            m_pInput->Coefficients(fValue);
        else
            Tell(*m_pFX, lIndex, fValue);
    }

    // The core works in place behind the input gain
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pInput->Process(pInfo);
        // Main channels are read from the outputs, where the input gain has just written them; key
        // channels come straight from the inputs, where they follow the main ones. For stereo with
        // a mono key the list is output 0, output 1, input 2.
        const long lMain = NumInputChannels(), lKeys = GetNumChannelsOnInputBus(1);
        for (long c = 0; c < lMain + lKeys; ++c)
            m_vBuffers[c] = c < lMain ? pInfo->m_ppOutputs[c] : pInfo->m_ppInputs[c];
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, m_vBuffers.data(), pInfo->m_ppOutputs);
        // Asked in each block, so that opening or closing an editor takes effect with the next
        // one.
        m_pFX->m_bMetersShown = NumPlugInUsers() != 0;
        m_pFX->Process(&info);
    }
    void OnReset() override
    {
        m_pInput->Reset();
        m_pFX->Reset();
    }

    void TimedIdle() override
    {
        // The core reports a reduction as negative dB, the control shows it as positive.
        const float fReduction = -m_pFX->GetGainReduction(0);
        // Without this the readout would hold its last value after playback stops; after half a
        // second without a block it returns to 0.
        const bool bPlays = m_pFX->SecondsSinceProcess() < 0.5;
        // One position is 0.5 dB, so a reduction of 0.1 dB would land on position 0 and look like
        // none. The lower bound of 1 keeps any reduction above 0.01 dB visible.
        C* pShown = GetController(kGainReduction);
        long lPosition = 0;
        if (!bPlays || fReduction <= 0.01f)
            pShown->SetValue(0.0f);
        else if (pShown->MapValueToFaderPos(fReduction, lPosition))
            pShown->SetFaderPosition(std::max(lPosition, 1L));
    }

    // An editor asks for the curve between two levels and gets it at its next idle call
    void SetProperty(void const* pID, void const* pValue) override
    {
        // Data shorter than a TCurve is ignored; of longer data just the head is copied. The
        // request is only stored here, so a second one that arrives before the next idle call
        // replaces the first.
        const VXPlugInUserDataCpp_Data data(pValue);
        if (VXPropertyIDCpp(pID).GetMainID() == kCurve && data.GetBytes() && data.GetLength() >= sizeof(TCurve))
            std::memcpy(&m_Curve, data.GetBytes(), sizeof m_Curve);
    }
    void UserIdle() override
    {
        // A count below 2 means that no request is open; the end of this method sets it to 0. A
        // curve also needs two points for its two ends.
        if (m_Curve.m_lPoints < 2)
            return;
        // The limited count is written back because the reply starts with this struct, and the
        // receiver has to know how many values follow.
        const auto uPoints = size_t(std::min(m_Curve.m_lPoints, kMaxPoints));
        m_Curve.m_lPoints = long(uPoints);
        std::vector<float> vLevels(uPoints), vGains(uPoints);
        // The ramp is even in dB, so the points lie evenly on a dB axis; the core wants plain
        // amplitudes, hence the conversion after it.
        Vec::RampTo(m_Curve.m_fFrom, m_Curve.m_fTo, vLevels.data(), uPoints);
        for (float& f : vLevels)
            f = GainFromDb(f);
        if (!m_pShown) // m_pFX belongs to the audio thread
            m_pShown = std::make_unique<CCompressor>(GetSampleRate(), 1, 1, nullptr, 1, true);
        // Sends all settings for each request, so this engine needs no updates in between. The
        // input gain has no effect here, as Tell skips it: the curve's levels are those behind the
        // input gain.
        for (int i = 1; i < kNumParams; ++i)
            if (GetController(i))
                Tell(*m_pShown, i, CtrlValue(i));
        m_pShown->GainRedCurve(0, vGains.data(), vLevels.data(), long(uPoints));
        // The layout is the TCurve, then one float in dB for each point, then one float of 0 that
        // is left from the vector's initial zeros. With 100 points, 404 bytes follow the struct.
        std::vector<char> vReply(sizeof m_Curve + (uPoints + 1) * sizeof(float)); // ends with 0
        std::memcpy(vReply.data(), &m_Curve, sizeof m_Curve);
        // Copied bytewise, since a char buffer gives no promise of alignment for floats.
        for (size_t i = 0; i < uPoints; ++i) {
            const float fDB = DbFromGain(vGains[i]);
            std::memcpy(vReply.data() + sizeof m_Curve + i * sizeof fDB, &fDB, sizeof fDB);
        }
        BroadcastPropertyChange(MakePropertyID(kCurve),
                                VXPlugInUserDataCpp_Data(vReply.data(), unsigned(vReply.size())), false);
        // Marks the request as answered; otherwise each idle call would compute and send the curve
        // again.
        m_Curve.m_lPoints = 0;
    }

    void const* GetSyncValueInfo(void const* pID) override
    {
        const VXSyncValueIDCpp id(pID);
        const long lChannel = id.GetChannel(), lIndex = id.GetIndex();
        // These three have one meter for each input channel, at most two; the others have a single
        // one. On a mono track, channel 1 of the input meter therefore gives null.
        const bool bPerChannel = lIndex == 0 || lIndex == 1 || lIndex == 4;
        if (lChannel < 0 || lChannel >= (bPerChannel ? std::min(NumInputChannels(), 2L) : 1L))
            return nullptr;
        const auto uChannel = unsigned(lChannel);
        switch (lIndex) {
        case 0: return MeterInfo("Input", -60.0, 3.0, m_Meters.ID(kMeterInput + uChannel), "dB");
        case 1: return MeterInfo("Output", -60.0, 3.0, m_Meters.ID(kMeterOutput + uChannel), "dB");
        case 2: return MeterInfo("LimiterActivity", 0.0, 1.0, m_Meters.ID(kMeterLimiter));
        case 3: return MeterInfo("Reduction", 0.0, 50.0, m_Meters.ID(kMeterReduction), "dB", "GR");
        case 4: return MeterInfo("InputGraph", -100.0, 3.0, m_Meters.ID(kMeterGraph + uChannel));
        case 5: return MeterInfo("CompressorSideChainLevel", -40.0, 0.0, m_Meters.ID(kMeterSideChain), "dB");
        default: return nullptr;
        }
    }

private:
    // Limits the memory that a request can claim: 65536 floats are 256 KB for each of the buffers
    // in UserIdle.
    static constexpr long kMaxPoints = 65536;
    using enum Compressor::EProperty;
    using TCurve = Compressor::TCurve;
    // The bases lie 0x10 apart, so that a channel number can be added without reaching the next
    // meter: the right output is 0x11.
    enum EMeter : unsigned {
        kMeterInput = 0, kMeterOutput = 0x10, kMeterLimiter = 0x20, kMeterReduction = 0x30, kMeterGraph = 0x40,
        kMeterSideChain = 0x50
    };

    // Shared by the playing engine and the one for the curve, so both understand a control in the
    // same way. IDs without a case, such as labels, readouts and view menus, mean nothing to the
    // core and are dropped.
    void Tell(CCompressor& fx, long lIndex, float f)
    {
        const auto set = [&fx](long lParam, float fValue) { fx.Coefficients(-1, lParam, fValue); };
        switch (lIndex) {
        case kThreshold: set(Param::kThresholdDb, f); break;
        case kRatio: {
            C const* pRatio = GetController(kRatio);
            // The position is derived from f and not from where the control stands. One step is
            // about 4 %, so near the low end neighbours such as 1.00 and 1.04 both show as 1.0:1.
            // The core gets the position as a fraction: 17 of 85 is 0.2.
            long lPosition = pRatio->GetPosition();
            // Several positions show the same ratio: the one that loading it gives
            pRatio->MapValueToFaderPos(f, lPosition);
            set(Param::kRatioPosition, float(lPosition) / float(pRatio->GetMaxPosition()));
            set(Param::kRatio, f);
            break;
        }
        case kAttack: set(Param::kAttackMs, f); break;
        case kRelease: set(Param::kReleaseMs, f); break;
        case kMakeUp: set(Param::kMakeUpDb, f); break;
        case kKnee: set(Param::kKnee, f); break;
        case kDetector: set(Param::kDetector, f); break;
        // The core takes a level in dB here. Off is sent as 1, which neither of the real choices,
        // 0 and -12, can be mistaken for.
        case kAutoGain: set(Param::kAutoGainPointDb, f == 0.0f ? 1.0f : f == 1.0f ? 0.0f : -12.0f); break;
        case kDistortion: set(Param::kClipMode, f); break;
        case kCircuitType: fx.SetType(0, CCompressor::eCompType(int(f))); break;
        case kLinkMode: fx.SetLinkMode(-1, f == 0.0f ? CCompressor::kLinkMaximum : CCompressor::kLinkMean); break;
        case kLimiterThreshold: set(Param::kLimiterThresholdDb, f); break;
        case kLimiterOn: set(Param::kLimiterOn, f); break;
        // Auto release halves the factor, and switching it off restores 1.
        case kAutoRelease: set(Param::kReleaseFactor, f > 0.0f ? 0.5f : 1.0f); break;
        case kFilterState: set(CCompressor::kFilterState, f); break;
        case kFilterMode: set(CCompressor::kFilterType, f); break;
        case kFilterFrequency: set(CCompressor::kFilterFrequency, f); break;
        case kFilterQ: set(CCompressor::kFilterQ, f); break;
        case kFilterGain: set(CCompressor::kFilterGainDb, f); break;
        case kStaticDist: set(CCompressor::kStaticDistortion, f); break;
        case kDynamicDist: set(CCompressor::kDynamicDistortion, f); break;
        case kMix: set(CCompressor::kMixPercent, f); break;
        case kOutputGain: set(CCompressor::kOutputGainDb, f); break;
        default: break;
        }
    }

    void DefineMeters()
    {
        // Held until the method returns, so that all the definitions and ID lookups below fall
        // into one session.
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        DefineLevels(m_Meters, kMeterInput, "CompressorInput", 3.0);
        DefineLevels(m_Meters, kMeterOutput, "CompressorOutput", 3.0);
        m_Meters.Define(kMeterLimiter, "CompressorLimiterActivity", 0.0, 1.0, 0.0, kSyncMaximum);
        m_Meters.Define(kMeterReduction, "CompressorGainReduction", 0.0, 50.0, 0.0, kSyncMaximum);
        m_Meters.Define(kMeterGraph, "CompressorInputGraphLeft", -100.0, 3.0, -100.0, kSyncMaximum);
        m_Meters.Define(kMeterGraph + 1, "CompressorInputGraphRight", -100.0, 3.0, -100.0, kSyncMaximum);
        m_Meters.Define(kMeterSideChain, "CompressorSideChainLevel", -40.0, 0.0, -50.0, kSyncMaximum);
        // Filled in by position, so the order has to follow the struct's members; the fifth one
        // gets 0, no meter.
        m_pFX->m_Meters = { { m_Meters.ID(kMeterInput), m_Meters.ID(kMeterInput + 1) },
                            { m_Meters.ID(kMeterOutput), m_Meters.ID(kMeterOutput + 1) },
                            m_Meters.ID(kMeterLimiter),
                            m_Meters.ID(kMeterReduction),
                            0,
                            { m_Meters.ID(kMeterGraph), m_Meters.ID(kMeterGraph + 1) },
                            m_Meters.ID(kMeterSideChain) };
    }

    // Each circuit has its own controls
    void EnableForType(int iType)
    {
        // The classic VCA takes its times from its detector, so attack, release and auto release
        // are off for it; the choice of detector is for the digital type alone. The knee test is a
        // range, which makes it depend on the order of eCompType from eSSL to eOpto.
        const bool bDigital = iType == CCompressor::eLP, bTimes = iType != CCompressor::eDBX;
        const bool bKnee = bDigital || (iType >= CCompressor::eSSL && iType <= CCompressor::eOpto);
        const std::pair<int, bool> aControls[] = { { kKnee, bKnee },
                                                   { kAttack, bTimes },
                                                   { kRelease, bTimes },
                                                   { kAutoRelease, bTimes },
                                                   { kDetector, bDigital } };
        for (auto const& [iIndex, bOn] : aControls) {
            SetControllerEnabled(iIndex, bOn);
            // On these two hosts controls that do nothing are hidden as well, and come back when a
            // circuit that uses them is chosen.
            if (m_bSimplifyPlugInsForSXMobix || m_bSimplifyPlugInsForSXdeskoOS)
                SetControllerHidden(iIndex, !bOn);
        }
    }

    void Simplify()
    {
        // These replace the table's presets of 0 ms and Peak by 2 ms and RMS.
        GetController(kAttack)->SetPresetValue(2.0f);
        GetController(kDetector)->SetPresetValue(1.0f);
        // Circuit type, output label, gain reduction and the two view menus are not in this list,
        // and a new parameter is not either until it is added. Static, so that the pointer passed
        // on stays valid after the call.
        static constexpr long kFree[] = {
            kThreshold, kRatio, kAttack, kRelease, kMakeUp, kKnee, kDetector,
            kAutoGain, kDistortion, kLinkMode, kLimiterThreshold, kLimiterOn, kAutoRelease,
            kFilterLabel, kFilterState, kFilterMode, kFilterFrequency, kFilterQ, kFilterGain,
            kStaticDist, kDynamicDist, kLimiterActivity, kMix, kInputGain, kOutputGain
        };
        ApplyFaderRestrictions({ long(std::size(kFree)), kFree, 0, nullptr, nullptr });
        m_fSameSettingTolerance = 0.05f;
    }

    std::unique_ptr<CVolume> m_pInput;
    std::unique_ptr<CCompressor> m_pFX;
    std::unique_ptr<CCompressor> m_pShown; // computes the curve that editors draw; only for the main thread
    std::vector<float*> m_vBuffers;        // main inputs, then side chains
    CSyncValues m_Meters{ this };
    // The latest request from an editor; its head is sent back with the reply.
    TCurve m_Curve;
};
} // namespace
}

// The caller owns the new instance.
CPlugInShell* NewInstanceCCompressorShell() { return new CCompressorShell; }
