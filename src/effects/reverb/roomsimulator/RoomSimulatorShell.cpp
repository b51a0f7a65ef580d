/*
 * Connects the room's sound engine with its parameters, meters and editor. OnSetup builds the
 * blocks of channels first, as the controls are made from them, then the chain, the meters and the
 * controls. Later, EngineChange collects values in m_aValues, and ControllerChange turns all of
 * them into one set of settings for the chain, which OnExecute runs between two meters.
 * ControlChange works on the side of the controls: it hides, disables and limits parameters that
 * don't fit the present mode.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorShell.h"
#include "effects/reverb/roomsimulator/RoomRules.h"
#include "effects/reverb/roomsimulator/RoomSimulatorChain.h"
#include "framework/MeterInfo.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using namespace Room;

using C = CCTRLController;

// OnSetup and GetSyncValueInfo both use the first two, so the meters and what the editor is told
// about them agree.
static constexpr double kMinPeak = -62.0, kMaxPeak = 12.0, kNoPeak = -72.0, kPeakFall = 11.8;
static constexpr float kEnhancedTime = 3.0f; // s, of the largest room

RoomSimulatorShell::RoomSimulatorShell()
    : CReverbBaseShell("Quantec Room Simulator", "QRS", "Quantec Room Simulator", 0)
{
    SetPluginInfo(EPlugInID(299), kHasEditor, s_pReverbPath, s_pUnderDevelopmentPath);
    m_pWhat = "dense, natural room reverb, also in surround";
}

// Defined here because the header only declares RoomSimulatorChain, and the unique_ptr needs the
// whole type to delete it.
RoomSimulatorShell::~RoomSimulatorShell() = default;

// The argument isn't used, and OnBegin passes null. Whatever changed, the settings are built anew
// from all values, and the tail is updated with them.
void RoomSimulatorShell::ControllerChange(CCTRLController*)
{
    const TRoomSettings settings = MakeRoomSettings(m_aValues, m_vInputs, m_vOutputs);
    m_pChain->Set(settings);
    SetRegionGate(Tail(settings));
}

// The longest time that sound can go on after the input has ended. A reverb time of 2 s at 48000
// Hz, with both factors at 1 and no delays, gives 1.15 * 2 * 48000 = 110400 frames for the QRS and
// 134400 for the other modes.
long RoomSimulatorShell::Tail(const TRoomSettings& settings) const
{
    const auto& loops = settings.m_Loops;
    // A frozen room doesn't fade, so its tail has no end.
    if (loops.m_bFreeze)
        return std::numeric_limits<long>::max();
    float fInput = 0.0f, fOutput = 0.0f; // ms
    for (const TRoomInput& in : settings.m_aInputs)
        fInput = std::max(fInput, in.m_fDelay);
    // The first reflection and the reverb run side by side, so only the later of them counts for
    // an output.
    for (const TRoomOutput& out : settings.m_aOutputs)
        fOutput = std::max({ fOutput, out.m_fDelay, out.m_fFirstDelay });
    // The band that rings longest decides. Factors below 1 don't shorten the tail, because the
    // middle still needs its full time.
    const float fTime = loops.m_bEnhance
                            ? kEnhancedTime
                            : loops.m_fReverbTime * std::max({ 1.0f, loops.m_fLowFactor, loops.m_fHighFactor });
    const float fLonger = settings.m_eMode == kRoomQRS ? 1.15f : 1.4f; // some rooms ring longer than their time
    return long((fLonger * fTime + 0.001f * (fInput + fOutput)) * m_fSampleRate);
}

void RoomSimulatorShell::OnExecute(TProcessInfo* pInfo)
{
    // Each meter gets one set of buffers as both its input and its output. The input meter runs
    // before the chain, so it sees the samples before the chain has touched any buffer.
    TProcessInfo inputs(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, pInfo->m_ppInputs),
        outputs(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_pInputMeter->Process(&inputs);
    m_pChain->Process(pInfo);
    m_pOutputMeter->Process(&outputs);
}

void RoomSimulatorShell::OnReset()
{
    SetParam(kFreeze, 0.0f);
    // OnBegin reads m_aValues at once, so the value is also cleared here and doesn't depend on
    // when SetParam reaches the engine.
    m_aValues[kFreeze] = 0.0f;
    OnBegin();
}

void RoomSimulatorShell::OnBegin() // the song may freeze the room with its first block
{
    // The chain gets its settings before it is reset, so it starts from the current values.
    ControllerChange(nullptr);
    m_pChain->Reset();
    m_pInputMeter->Reset();
    m_pOutputMeter->Reset();
}

void RoomSimulatorShell::OnTickleMemory() { m_pChain->TickleMemory(); }

void RoomSimulatorShell::ControlChange(long lIndex)
{
    switch (lIndex) {
    case kModel:
    case kMode:
        // Only a real change of mode ends the freeze. The new mode is stored by the same call, so
        // a repeated message changes nothing.
        if (const int iMode = Mode(); m_iMode.Exchange(iMode) != iMode)
            SetParam(kFreeze, 0.0f);
        ShowControllerForMode();
        ShowEnabled();
        LimitTimes();
        break;
    case kRoomSize: LimitTimes(); break;
    case kFreeze:
        // Adding to the room is possible only while it is frozen, so it ends with the freeze.
        if (CtrlValue(kFreeze) <= 0.0f && CtrlValue(kAdd) > 0.0f)
            SetParam(kAdd, 0.0f);
        // ShowEnabled locks kFreeze while the room is enhanced and kEnhance while it is frozen.
        // With both on in the QRS, neither could be switched off.
        if (CtrlValue(kEnhance) > 0.0f)
            SetParam(kEnhance, 0.0f);
        ShowEnabled();
        break;
    case kEnhance: ShowEnabled(); break;
    }
}

// A frozen room stays as it is, an enhanced one has no reverb time
void RoomSimulatorShell::ShowEnabled()
{
    // Enhancement counts only in the QRS, so a value left over from there doesn't lock the reverb
    // time in other modes.
    const bool bFrozen = CtrlValue(kFreeze) > 0.0f, bEnhanced = Mode() == kRoomQRS && CtrlValue(kEnhance) > 0.0f;
    for (int i : { kReverbTime, kLowFactor, kHighFactor, kFreeze })
        SetControllerEnabled(i, !bEnhanced);
    for (int i : { kEnhance, kRoomSize })
        SetControllerEnabled(i, !bFrozen);
    SetControllerEnabled(kAdd, bFrozen);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void RoomSimulatorShell::Show(int iIndex, bool bShow)
{
    SetControllerHidden(iIndex, !bShow);
    // A parameter that doesn't exist is passed over, and so is one whose position is still
    // negative.
    if (C* const p = GetController(iIndex); p && bShow && p->GetPosition() >= 0) // now its rules look at it again
        p->SetFaderPosition(p->GetPosition(), C::kAnnounce | C::kUpdate);
}

void RoomSimulatorShell::ShowControllerForMode()
{
    const ERoomMode eMode = Mode();
    for (int i : { kEnhance, kConverters, kDrive })
        Show(i, eMode == kRoomQRS);
    for (int i : { kMode, kLowCrossover, kHighCrossover, kDensity, kBassGain, kBassEdge, kSubsonic, kHighCut }) {
        SetControllerEnabled(i, eMode != kRoomQRS);
        SetControllerHidden(i, eMode == kRoomQRS);
    }
    for (size_t k = 0; k < m_vOutputs.size(); ++k) {
        SetControllerHidden(OutputParam(k, kOutCorrelation), eMode == kRoomQRS);
        // The eight patterns are four menus with two channels each, so menu 2 shows numbers 4 and
        // 5.
        for (int i = 0; i < 8; ++i)
            Show(OutputParam(k, kOutPatterns + i), i / 2 == MenuOf(eMode));
    }
    for (size_t k = 0; k < m_vInputs.size(); ++k)
        for (int i = 0; i < 4; ++i)
            Show(InputParam(k, kInRoomInput + i), i == MenuOf(eMode));
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Small rooms can't sound long, nor large ones short
void RoomSimulatorShell::LimitTimes()
{
    static constexpr struct
    {
        float m_fMin, m_fMax;
    } kTimes[] = {
        { 0.01f, 1.0f }, { 0.02f, 2.0f }, { 0.05f, 5.0f },  { 0.1f, 10.0f },
        { 0.2f, 20.0f }, { 0.5f, 50.0f }, { 1.0f, 100.0f },
    };
    const bool bQRS = Mode() == kRoomQRS;
    // Each step is a tenfold room size, rounded on a logarithmic scale: 1000 gives step 3 and 0.1
    // to 10 s, while 300 gives 2.48, so step 2 and 0.05 to 5 s. Sizes below 1 count as 1, which
    // keeps the logarithm from going negative.
    const auto& times = kTimes[std::clamp(std::lround(std::log10(std::max(CtrlValue(kRoomSize), 1.0f))), 0L, 6L)];
    // In the QRS the shortest time is never below 0.1 s, even in the smallest rooms.
    m_pTimeLimits->SetLimits(bQRS ? std::max(times.m_fMin, 0.1f) : times.m_fMin, times.m_fMax);
    m_pHighFactorLimits->SetLimits(0.1f, bQRS ? 2.5f : 10.0f);
    // Tells listeners to ask again, and GetParameterInfo then answers with the new limits.
    BroadcastParameterInfoChange(kReverbTime, nullptr, false);
}

long RoomSimulatorShell::SetControlsForBusUsage() // only the reverb
{
    SetParam(kDryLevel, kMute);
    // The default is muted as well, so going back to it doesn't bring the dry sound back.
    GetController(kDryLevel)->SetPresetValue(kMute);
    return 1;
}

void const* RoomSimulatorShell::GetParameterInfo(long lID)
{
    // The limits exist only once the controls have been made; before that the base class answers
    // alone.
    if (lID != kReverbTime || !m_pTimeLimits)
        return CReverbBaseShell::GetParameterInfo(lID);
    const VXPlugInUserDataCpp_ParameterInfo info(CReverbBaseShell::GetParameterInfo(lID));
    // Copies the base class's answer and replaces just the lowest and highest position with the
    // present limits.
    return VXPlugInUserDataCpp_ParameterInfo(
        info.GetName(), info.GetShortName(), info.GetPrefix(), info.GetDefaultPosition(), m_pTimeLimits->GetMin(),
        info.GetNeutralPosition(), m_pTimeLimits->GetMax(), info.GetMinValue(), info.GetMaxValue(),
        info.IsAutomatable(), info.IsTwoState(), info.IsMenu(), info.HasFlag4000());
}

void const* RoomSimulatorShell::GetSyncValueInfo(void const* pID)
{
    const VXSyncValueIDCpp id(pID);
    const long lChannel = id.GetChannel(), lIndex = id.GetIndex();
    // Index 0 is the input and 1 the output, each checked against its own number of channels.
    if (lChannel < 0 || lIndex < 0 || lIndex > 1 || lChannel >= (lIndex ? NumOutputChannels() : NumInputChannels()))
        return nullptr;
    return MeterInfo(lIndex ? "Output Peak" : "Input Peak", kMinPeak, kMaxPeak,
                     m_Meters.ID((lIndex ? kOutputMeters : 0) + unsigned(lChannel)));
}

void const* RoomSimulatorShell::GetPropertyInfo(void const* pID)
{
    return VXPropertyIDCpp(pID).GetMainID() == kBlockNames
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CReverbBaseShell::GetPropertyInfo(pID);
}

void const* RoomSimulatorShell::OnGetProperty(void const* pID)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kBlockNames)
        return CReverbBaseShell::OnGetProperty(pID);
    VXPlugInUserDataCpp_Array blocks;
    for (TRoomBlock const& block : m_vOutputs) {
        VXPlugInUserDataCpp_Array names;
        for (int iChannel : block.Channels())
            names.Append(KolxAdopt(KolxStringCreate(ChannelName(GetOutputBusFormat(0), iChannel))).Get());
        blocks.Append(names);
    }
    return blocks;
}

// The channels of the bus that a parameter of a block is for
static std::vector<int> ChannelsOf(TRoomBlock const& block, int iParam)
{
    // In a pair, the spread belongs to the second channel alone, and the patterns alternate:
    // kOutPatterns + 3 is for the second one. The test with >= relies on the patterns being the
    // last parameters of a block.
    if (block.IsPair() && iParam == kOutFirstSpread)
        return { block.m_iSecond };
    if (block.IsPair() && iParam >= kOutPatterns)
        return { (iParam - kOutPatterns) % 2 ? block.m_iSecond : block.m_iFirst };
    return block.Channels();
}

static void Append(VXPlugInUserDataCpp_Array& array, std::vector<int> const& vChannels)
{
    for (int iChannel : vChannels)
        array.Append(KolxAdopt(KolxNumberWithLong(iChannel)).Get());
}

void const* RoomSimulatorShell::GetValueForKey(void const* pKey)
{
    __KolxString const* const pText = KolxCast<__KolxString>(pKey);
    const bool bPairs = pText && pText->Text() == "OutputPairs", bMapping = pText && pText->Text() == "OutputMapping";
    if (!bPairs && !bMapping)
        return CReverbBaseShell::GetValueForKey(pKey);
    VXPlugInUserDataCpp_Dictionary answer;
    for (size_t k = 0; k < m_vOutputs.size(); ++k) {
        TRoomBlock const& block = m_vOutputs[k];
        // Single channels are left out of the answer; a pair is found under its first channel.
        if (bPairs && block.IsPair()) {
            VXPlugInUserDataCpp_Array pair;
            Append(pair, block.Channels());
            answer.SetValueForKey(pair, long(block.m_iFirst));
        }
        // Starts after the heading and skips parameters that this layout doesn't have.
        for (int i = kOutHeading + 1; bMapping && i < kNumOutputParams; ++i)
            if (C const* const p = GetController(OutputParam(k, i))) {
                VXPlugInUserDataCpp_Array mapping;
                mapping.Append(
                    KolxAdopt(KolxStringFormat("%-40.99s:%-40.99s", p->m_pPath ? p->m_pPath : "", p->m_pName)).Get());
                Append(mapping, ChannelsOf(block, i));
                answer.SetValueForKey(mapping, long(OutputParam(k, i)));
            }
    }
    return answer;
}

long RoomSimulatorShell::OnSetup()
{
    if (NumInputChannels() < 1 || NumOutputChannels() < 1)
        return kErrLayout;
    // Keep hands out pointers into this deque, whose texts don't move as it grows. Clearing it
    // ends those pointers, so it happens before the controls are made again.
    m_vTexts.clear();
    // An empty list stands for mono or stereo, and Convert relies on that.
    m_vInputs = NumInputChannels() > 2 ? MakeRoomBlocks(GetInputBusFormat(0)) : std::vector<TRoomBlock>();
    m_vOutputs = MakeRoomBlocks(GetOutputBusFormat(0));
    // ControllerChange uses the chain without a check, so it is made before the controls get their
    // values.
    m_pChain = std::make_unique<RoomSimulatorChain>(GetSampleRate(), NumInputChannels(), NumOutputChannels());

    const auto makeMeter = [&](long lChannels, unsigned uFirst, char const* pName) {
        auto pMeter = std::make_unique<CLevelMeterFX>(GetSampleRate(), lChannels, 512, false);
        pMeter->m_bRMSOn = pMeter->m_bPeakHoldOn = false;
        for (unsigned c = 0; c < unsigned(lChannels); ++c) {
            // Inputs count from 0 and outputs from kOutputMeters, so up to 16 input channels fit
            // before the two would overlap.
            m_Meters.Define(uFirst + c, pName, kMinPeak, kMaxPeak, kNoPeak, kSyncPeak, kPeakFall);
            pMeter->m_aPeak[c] = m_Meters.ID(uFirst + c);
        }
        return pMeter;
    };
    const UISyncManager::Session session(UISyncManager::SharedInstance(0));
    m_pInputMeter = makeMeter(NumInputChannels(), 0, "RoomSimulatorInputPeak");
    m_pOutputMeter = makeMeter(NumOutputChannels(), kOutputMeters, "RoomSimulatorOutputPeak");

    CreateMainControls();
    CreateMacroControls();
    CreateOutputCtrls();
    CreateInputCtrls();
    ResetAllControllersToDefaultValue();
    // The macros start last, when the parameters of all blocks exist and have their defaults.
    for (CDEPSurroundMacro* pMacro : m_apMacros)
        if (pMacro)
            pMacro->Start();
    return 0;
}
}

CPlugInShell* NewInstanceRoomSimulatorShell() { return new RoomSimulatorShell; }
