/*
 * Connects the parameters of a multi-effect with its engine, its host and its editor. OnSetup
 * builds the engine, the parameters and the rules between them, in that order. Changed knobs reach
 * the engine either directly through EngineChange or, where a value depends on several parameters,
 * through ControllerChange, while ControlChange updates names, tail and visible steps and carries
 * out the pattern menus. OnExecute runs the engine and posts levels, steps and envelopes for the
 * screen. Both the sound and the screen take the envelope from ShapeOf, so that they agree.
 */
#include "loops/multifx/BriskFXShell.h"
#include "dsp/RingFrames.h"
#include "dsp/Units.h"
#include "loops/multifx/DEPMenuItemState.h"
#include "loops/multifx/DEPNormalize.h"
#include "loops/multifx/FilterKnobs.h"
#include "params/LinkRules.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"
#include <cmath>
#include <limits>

inline namespace vxdsp {

using namespace Brisk;

CBriskFXShell::CBriskFXShell()
    : CZestBriskFXBaseShell("Brisk FX", "Brisk FX", nullptr, CBriskFX::kModuleNames, kPropOrder)
{
    // The flag kNotOffered is added only where the simplified set of plug-ins is wanted; the
    // editor is there in both cases.
    SetPluginInfo(EPlugInID(289), m_bSimplifyPlugInsForSXdeskoOS ? kHasEditor | kNotOffered : kHasEditor,
                  s_pMultiEffectsPath, nullptr);
    m_pWhat = "filter, gate and more, in rhythmic steps";
}
// Members are destroyed before the base class is, so rules left to the base class would outlive
// the texts they write into.
CBriskFXShell::~CBriskFXShell() { ClearDependencies(); } // the rules write into texts in m_aLanes

tIOConfig const* const* CBriskFXShell::GetIOConfigList() const { return s_aptMonoToStereo; }

long CBriskFXShell::OnSetup()
{
    constexpr long kMaxFrames = 512;
    // Comes first because EngineChange and ControllerChange use m_pFX without asking whether it
    // exists, and the parameters set below may lead there.
    m_pFX = std::make_unique<CBriskFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), kMaxFrames);
    DefineSyncValues();
    constexpr char const* kFolder = "Plug-In Settings/Brisk FX";
    if (!AmIBeingTested())
        m_Library.Open(kFolder, "BriskFXSequences", kFolder);
    AddModuleParams(*this);
    AddLaneParams(*this);
    AddPadParams(*this);
    AddPatternParams();
    // Has to follow the calls that add parameters, since the rules look up controllers by index.
    AddRules();
    ResetAllControllersToDefaultValue();
    for (int iLane = 0; iLane < kLanes; ++iLane) {
        SetParam(Of(iLane, kDepth), 1.0f); // although its default is 0
        // Gives each lane a pattern from the start, so that MakeSetting has a UUID to store even
        // if no pattern was ever chosen. It comes after the defaults, because it keeps the steps
        // as they are then.
        KeepSteps(iLane);
    }
    return 0;
}

void CBriskFXShell::AddRules()
{
    auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(kDelaySync));
    pSync->RegisterPolySync(GetController(kDelayLeft));
    pSync->RegisterPolySync(GetController(kDelayRight));
    NewDependency(std::move(pSync));
    // These menus work as buttons, each with the value it rests at. The three from kFile on belong
    // to one step modulator each, while kEdit and kBrowse serve the lane on show.
    for (const auto& [iMenu, fResting] : { std::pair{ int(kEdit), 0.0f },
                                           { kBrowse, 2.0f },
                                           { kFile, 8.0f },
                                           { kFile + 1, 8.0f },
                                           { kFile + 2, 8.0f } }) {
        NewDependency(std::make_unique<CDEPAutoOff>(this, long(iMenu), fResting, false));
        NewDependency(std::make_unique<CDEPTriggerUndoStepOnTouch>(this, iMenu));
    }

    // A reference to the member, not a copy. All rules below that concern targets get the same
    // seven menus, so a new target menu only has to be added here.
    std::vector<long> const& vMenus =
        m_vTargetMenus = { Of(0, kTarget), Of(1, kTarget), Of(2, kTarget), kXTarget1, kYTarget1, kXTarget2, kYTarget2 };
    NewDependency(std::make_unique<CDEPFilterParameterName>(this, kFilterType, kFilterOn, kFilterCutoff,
                                                            kFilterResonance, -1, vMenus));
    // Ties the entries of one switch to that switch in all target menus at once. A parameter that
    // becomes a possible target belongs in the list of its effect's switch.
    const auto offer = [&](int iSwitch, std::vector<long> vItems) {
        NewDependency(std::make_unique<CDEPMenuItemState>(this, iSwitch, vMenus, std::move(vItems)));
    };
    offer(kDelayOn, { kDelayCutoff, kDelayFeedback, kDelayMix });
    offer(kFilterOn, { kFilterCutoff, kFilterResonance, kFilterMix });
    offer(kModFXOn, { kModFXDelay, kModFXRate, kModFXDepth, kModFXFeedback, kModFXMix });
    offer(kReverbOn, { kReverbMix });
    offer(kDistortionOn, { kExciter, kDirt });
    for (int i = 0; i < kLanes; ++i) {
        offer(Of(i, kLaneOn),
              { Of(i, kDepth), Of(i, kSwing), Of(i, kRate), Of(i, kAttack), Of(i, kHold), Of(i, kRelease) });
        // Works on the knobs themselves; ShapeOf still cuts the values for the engine, since
        // automation may bring in sums above 1.
        NewDependency(
            std::make_unique<CDEPNormalize>(this, std::vector<long>{ Of(i, kAttack), Of(i, kHold), Of(i, kRelease) }));
    }
}

// Knobs

void CBriskFXShell::EngineChange(long lIndex, float fValue)
{
    // The plain knob value would overwrite the derived one: a rate without the pad's share, or an
    // envelope longer than its step.
    for (int i = 0; i < kLanes; ++i)
        for (int iParam : { kRate, kAttack, kHold, kRelease }) // ControllerChange sends these, which depend on others
            if (lIndex == Of(i, iParam))
                return;
    m_pFX->Coefficients(lIndex, fValue);
}

void CBriskFXShell::ControllerChange(CCTRLController*)
{
    // Sends the derived values of all lanes whichever controller changed, because moving the pad
    // can change a rate whose own knob stands still.
    for (int i = 0; i < kLanes; ++i) {
        m_pFX->Coefficients(Of(i, kRate), RateOf(i));
        for (const auto& [iParam, fValue] : ShapeOf(i))
            m_pFX->Coefficients(iParam, fValue);
    }
}

// Automation may ask for more than a step has room for: hold, then release get what is left
std::array<std::pair<int, float>, 3> CBriskFXShell::ShapeOf(int iLane) const
{
    std::array<std::pair<int, float>, 3> shape{
        { { Of(iLane, kAttack), 0.0f }, { Of(iLane, kHold), 0.0f }, { Of(iLane, kRelease), 0.0f } }
    };
    float fRoom = 1.0f;
    // Takes the parts in order from a room of 1. Attack 0.5, hold 0.25 and release 0.5 become 0.5,
    // 0.25 and 0.25; with attack at 1 nothing is left for the others. The order of the array thus
    // decides which part gives way.
    for (auto& [iParam, fValue] : shape) {
        fValue = std::min(CtrlValue(iParam), fRoom);
        fRoom -= fValue;
    }
    return shape;
}

// A rate that the pad modulates moves along its menu
float CBriskFXShell::RateOf(int iLane) const
{
    C const* const pRate = GetController(Of(iLane, kRate));
    long lSteps = 0;
    // Up to four routes can move the same rate, and their steps add up. The sum is cut to a whole
    // number after each route: with a highest position of 10, depth 0.5 and pad 0.5, the first
    // route gives 2.5, thus 2, and a second one like it 4.5, thus 4.
    for (const auto& [iTarget, iDepth, iOn, iPosition] : { std::array{ kXTarget1, kXDepth1, kXOn, kX },
                                                           { kXTarget2, kXDepth2, kXOn, kX },
                                                           { kYTarget1, kYDepth1, kYOn, kY },
                                                           { kYTarget2, kYDepth2, kYOn, kY } })
        if (CtrlValue(iTarget) == float(Of(iLane, kRate)) && CtrlValue(iOn) > 0.0f)
            lSteps = long(CtrlValue(iDepth) * CtrlValue(iPosition) * float(pRate->GetMaxPosition()) + float(lSteps));
    float fRate = 0.0f;
    // A negative position counts as 0 before the steps are added, and the sum stays within the
    // menu, so a strong modulation stops at its first or last entry.
    pRate->MapFaderPosToValue(std::clamp(std::max(pRate->GetPosition(), 0L) + lSteps, 0L, pRate->GetMaxPosition()),
                              fRate);
    return fRate;
}

void CBriskFXShell::NameAxes()
{
    NameAxis(0, kX, kXTarget1, kXTarget2, kNone);
    NameAxis(1, kY, kYTarget1, kYTarget2, kNone);
}

// Tells the host the tail's length. Echoes may never end, and the mids of some rooms last twice the set time.
void CBriskFXShell::ShowTail()
{
    const float fFs = GetSampleRate();
    long lTail = 0;
    if (CtrlValue(kReverbOn) != 0.0f) { // rounded up to 0.1 s, so that hosts aren't told of every step of the knob
        // A decay time of 1.23 s doubles to 2.46 s and is told as 2.5 s.
        const float fSeconds = 2.0f * CSchroederReverb::DecayTime(CtrlValue(kReverbTime));
        lTail = long(0.1f * std::ceil(10.0f * fSeconds) * fFs);
    }
    // The tails are added, not compared, because one module can go on feeding the next while its
    // own sound dies away.
    if (CtrlValue(kFilterOn) != 0.0f)
        lTail += FilterTail(long(CtrlValue(kFilterType)), CtrlValue(kFilterResonance), fFs);
    if (CtrlValue(kModFXOn) != 0.0f)
        lTail += RingFrames(35.0f, CtrlValue(kModFXFeedback), fFs);
    // The delay outweighs any sum: while it is on, the tail is the largest number there is.
    SetRegionGate(CtrlValue(kDelayOn) != 0.0f ? std::numeric_limits<long>::max() : lTail);
}

void CBriskFXShell::ControlChange(long lIndex)
{
    // These parameters are finished here and never reach the lanes or menus below. One that needs
    // both treatments can't simply be added to this list.
    switch (lIndex) {
    case kXTarget1:
    case kXTarget2:
    case kYTarget1:
    case kYTarget2: return NameAxes();
    case kDelayOn:
    case kReverbOn:
    case kReverbTime:
    case kFilterOn:
    case kFilterType:
    case kFilterResonance:
    case kModFXOn:
    case kModFXFeedback: return ShowTail();
    default: break;
    }
    for (int i = 0; i < kLanes; ++i) {
        if (lIndex == Of(i, kNumSteps))
            return ShowSteps(i);
        // Called for each parameter that gets here; PostShape itself drops those that aren't part
        // of this lane's envelope.
        PostShape(i, lIndex);
    }

    // Menus of patterns only act when the editor uses them: a loaded setting already has the steps themselves
    if (lIndex < kEdit || SettingOperation() || !IsMainThread())
        return;
    // Relies on the numbering: everything from kEdit on is a menu of patterns, those from kFile on
    // are file menus, and what remains counts from kPattern. An ordinary parameter numbered above
    // kEdit would be taken for one of them.
    const int iValue = int(CtrlValue(lIndex)), iShown = int(CtrlValue(kShownLane));
    if (lIndex == kEdit)
        EditPattern(iShown, iValue);
    else if (lIndex == kBrowse)
        BrowsePatterns(iShown, iValue);
    else if (lIndex >= kFile)
        DoFileAction(int(lIndex) - kFile, iValue);
    else
        ChoosePattern(int(lIndex) - kPattern);
}

// The host sees no more steps than are played
void CBriskFXShell::ShowSteps(int iLane)
{
    const int iSteps = int(CtrlValue(Of(iLane, kNumSteps)));
    bool bNews = false;
    for (int iFirst : { kStepValue, kStepTie, kStepLength, kStepRest }) {
        // Ties, lengths and rests are always taken over
        const int iFlags = C::kFlagHidden | C::kFlagNotSaved | (iFirst == kStepValue ? int(C::kFlagTakenOver) : 0);
        for (int i = 0; i < kMaxSteps; ++i) {
            C* const p = GetController(Of(iLane, iFirst + i));
            // The flag call stands to the left of the || on purpose. The other way round, the
            // first change would end the evaluation and the remaining steps would keep their old
            // flags. With 8 steps, entries 0 to 7 are shown and those from 8 on hidden.
            bNews = (i < iSteps ? p->ClrFlag(iFlags) : p->SetFlag(iFlags)) || bNews;
        }
    }
    // One message for all steps, and none if no flag changed.
    if (bNews)
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Sound

void CBriskFXShell::OnExecute(TProcessInfo* pInfo)
{
    // While a setting is being loaded, the engine goes on with the order it has; the first block
    // afterwards picks up the new one.
    if (!SettingOperation())
        m_pFX->SetDSPOrder(GetModuleOrder());
    m_pFX->Process(pInfo);
    // A hundred values a second are enough for a screen
    m_lSincePost += pInfo->m_lFrames;
    // Checked once a block, so the distance is rounded up to whole blocks: at 48000 Hz 480 frames
    // are due, and blocks of 256 post after 512.
    if (float(m_lSincePost) >= 0.01f * m_fSampleRate) {
        m_lSincePost = 0;
        PostSyncValues(pInfo->m_lPosition + pInfo->m_lFrames);
    }
}

void CBriskFXShell::OnTickleMemory() { m_pFX->TickleMemory(); }

// What editors show while it plays

namespace {
// The first value of each group; the other channels and step modulators follow
enum ESyncValues : unsigned {
    // The groups lie 0x10 apart, and a channel or lane is added to the first value, so a group has
    // room for 16 before it runs into the next.
    kSyncInput = 0x00, kSyncOutput = 0x10, kSyncSteps = 0x20, kSyncCurrentStep = 0x30, kSyncAttack = 0x40,
    kSyncHold = 0x50, kSyncRelease = 0x60
};
} // namespace
// The place in this table is the group index that GetSyncValueInfo gets from an ID, so the order
// matters to it. Code elsewhere also takes everything up to kSyncOutput for a level in dB.
static constexpr struct
{
    ESyncValues m_eFirst;
    int m_iParam; // attack, hold or release of the step modulator; 0: none of them
    // The first name goes out with GetSyncValueInfo; the second is the stem that DefineSyncValues
    // completes.
    char const *m_pName, *m_pDefinedName;
} kSyncGroups[] = {
    { kSyncInput, 0, "Input", "BriskFXInput" },
    { kSyncOutput, 0, "Output", "BriskFXOutput" },
    { kSyncSteps, 0, "Seq", "BriskFXSEQ" },
    { kSyncCurrentStep, 0, "CurrentStep", "BriskFXCurStep" },
    { kSyncAttack, kAttack, "EnvelopeAttack", "BriskFXAttack" },
    { kSyncHold, kHold, "EnvelopeHold", "BriskFXHold" },
    { kSyncRelease, kRelease, "EnvelopeRelease", "BriskFXRelease" },
};
static constexpr double kQuietest = -100.0, kLoudest = 12.0; // dB

void CBriskFXShell::DefineSyncValues()
{
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    const UISyncManager::Session session(pManager);
    for (auto const& group : kSyncGroups) {
        // Levels get a side appended, as in BriskFXInputLeft, lanes a number from 1 on, as in
        // BriskFXSEQ1. The current step exists once and keeps the bare name.
        const std::string sName = group.m_pDefinedName;
        if (group.m_eFirst <= kSyncOutput) {
            const double dDecay = group.m_eFirst == kSyncInput ? 100.0 : 150.0;
            for (unsigned c = 0; c < 2; ++c)
                m_SyncValues.Define(group.m_eFirst + c, (sName + (c ? "Right" : "Left")).c_str(), kQuietest, kLoudest,
                                    kQuietest, kSyncPeak, dDecay);
        } else if (group.m_eFirst == kSyncCurrentStep) {
            m_SyncValues.Define(group.m_eFirst, sName.c_str(), 0.0, 1.0, 0.0, kSyncLatest);
        } else {
            for (unsigned i = 0; i < kLanes; ++i) {
                m_SyncValues.Define(group.m_eFirst + i, (sName + std::to_string(i + 1)).c_str(), 0.0, 1.0, 0.0,
                                    kSyncLatest);
                // While the host doesn't process, editors go on showing the last envelope
                pManager->SetReturnLastKnownValueForParameterWithID(m_SyncValues.ID(group.m_eFirst + i),
                                                                    group.m_iParam != 0);
            }
        }
    }
}

// Posts the envelope at once, because editors draw it also while the host doesn't process
void CBriskFXShell::PostShape(int iLane, long lIndex)
{
    if (lIndex != Of(iLane, kAttack) && lIndex != Of(iLane, kHold) && lIndex != Of(iLane, kRelease))
        return;
    // Posts all three parts even if one knob moved, since a longer attack can shorten hold and
    // release.
    for (const auto& [iParam, fValue] : ShapeOf(iLane))
        for (auto const& group : kSyncGroups)
            if (group.m_iParam && iParam == Of(iLane, group.m_iParam))
                m_SyncValues.Post(group.m_eFirst + unsigned(iLane), double(fValue), 0);
}

void CBriskFXShell::PostSyncValues(long lPosition)
{
    for (unsigned c = 0; c < 2; ++c) {
        // With a single output channel, the right value repeats the left: min(1, 0) is 0.
        const long lChannel = std::min(long(c), NumOutputChannels() - 1);
        for (const auto& [eFirst, bOutput] : { std::pair{ kSyncInput, false }, { kSyncOutput, true } })
            m_SyncValues.Post(eFirst + c, double(DbFromGain(m_pFX->GetPeak(bOutput, lChannel))), lPosition);
    }
    // Only after both sides of input and output are read, so that each post shows the highest
    // level since the one before.
    m_pFX->ResetPeaks();
    m_SyncValues.Post(kSyncCurrentStep, double(m_pFX->GetStep()), lPosition);
    for (int i = 0; i < kLanes; ++i) {
        m_SyncValues.Post(kSyncSteps + unsigned(i), double(m_pFX->GetModulation(i)), lPosition);
        // Here the envelope comes from the engine, whereas PostShape takes it from the parameters.
        for (auto const& group : kSyncGroups)
            if (group.m_iParam)
                m_SyncValues.Post(group.m_eFirst + unsigned(i), double(m_pFX->GetValue(Of(i, group.m_iParam))),
                                  lPosition);
    }
}

void const* CBriskFXShell::GetSyncValueInfo(void const* pID)
{
    const VXSyncValueIDCpp id(pID);
    const long lGroup = id.GetIndex(), lChannel = id.GetChannel();
    // The index comes from outside, so it is checked before it reaches the table.
    if (lGroup < 0 || lGroup >= long(std::size(kSyncGroups)))
        return nullptr;
    auto const& group = kSyncGroups[lGroup];
    const bool bLevel = group.m_eFirst <= kSyncOutput, bOne = group.m_eFirst == kSyncCurrentStep;
    // The current step has no channels, so whatever channel the ID names is ignored there. Levels
    // accept 0 and 1, the other groups one number for each lane.
    if (!bOne && (lChannel < 0 || lChannel >= (bLevel ? 2 : kLanes)))
        return nullptr;
    // Ranges and IDs must match what DefineSyncValues registered: group 4 with channel 2 gives
    // 0x42, the attack of the third lane. The adopted name lives until the end of this statement,
    // long enough for the call.
    return VXPlugInUserDataCpp_SyncValueInfo(KolxAdopt(KolxStringCreate(group.m_pName)).Get(), bLevel ? kQuietest : 0.0,
                                             bLevel ? kLoudest : 1.0,
                                             m_SyncValues.ID(group.m_eFirst + (bOne ? 0u : unsigned(lChannel))));
}
}

// The new instance has no engine yet; OnSetup has to run before it is reset or processes sound.
CPlugInShell* NewInstanceCBriskFXShell() { return new CBriskFXShell; }
