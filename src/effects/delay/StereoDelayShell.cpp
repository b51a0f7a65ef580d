/*
 * Presents the stereo delay as a plug-in: a table describes the parameters, rules tie them
 * together, and the shell hands their values to the engine. OnSetup builds the engine, then the
 * controllers, then the rules that refer to them. From then on ControllerChange passes on the
 * whole set of values, and OnExecute passes the tempo ahead of the audio. The rest brings in
 * settings and automation with fewer than 24 values, which have one pair of filters for both sides
 * and other scales for time, note and deviation.
 */
#include "effects/EffectProperties.h"
#include "effects/delay/DelayBaseShell.h"
#include "effects/delay/DelayNotes.h"
#include "effects/delay/StereoDelay.h"
#include "effects/delay/StereoDelayRules.h"
#include "params/LinkRules.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include "platform/Collections.h"
#include <cstring>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// These numbers identify the values in stored settings and in automation, so an entry that moves
// would make existing songs set the wrong parameter.
enum EStereoDelayParam : int {
    kMixL = 1,
    kMixR,
    kTimeL,
    kTimeR,
    kFeedbackL,
    kFeedbackR,
    kCrossfeedLR,
    kCrossfeedRL,
    // This and the next have no row in kParams and so no controller. They keep their numbers for
    // LoadLegacySetting and the conversion of automation, which pass their values on to the four
    // cuts below.
    kOldHighCut,
    kOldLowCut,
    kSync,
    kNoteL,
    kDeviationL,
    kNoteR,
    kDeviationR,
    kInputL,
    kInputR,
    kPhaseL,
    kPhaseR,
    kPhaseLR,
    kPhaseRL,
    kTempoFreeze,
    kHighCutL,
    kLowCutL,
    kHighCutR,
    kLowCutR,
    kLink,
    // Comes to 28. What is numbered below it belongs to a saved setting, so a new saved parameter
    // has to go in right before it.
    kNumSaved,
    // From here on nothing is saved: buttons, the sync times, the link toggle and the routing
    // menu, which act on saved parameters or can be worked out from them.
    kHalveL = 52,
    kDoubleL,
    kHalveR,
    kDoubleR,
    kLengthL,
    kLengthR,
    kLinkToggle,
    kRouting,
    kNumParams
};
} // namespace

// The order is that of CStereoDelay::ERouting, since ControllerChange hands the value on as the
// routing. The presets in the rules use the same numbers for their inputs.
static constexpr TParamEntry kInputs[] = { { "Off" }, { "Left" }, { "Right" }, { "L + R" }, { "L - R" } };
// The values are factors: ControllerChange multiplies the amount by them, so 40 % with Inv reaches
// the engine as -40 %.
static constexpr TParamEntry kPhases[] = { { "Normal", 1 }, { "Inv", -1 } };
// Numbers from 1 on count the rows of kPresets in the rules, so both tables have to change
// together. The dash only divides the list, and OnSetup disables it.
static constexpr TParamEntry kRoutings[] = {
    { "Customized", 0 }, { "-", -1 }, { "Straight", 1 }, { "Crossfeed", 2 }, { "90/10", 3 }, { "10/90", 4 }, { "Ping Pong L", 5 },
    { "Ping Pong R", 6 }, { "Pan L to R", 7 }, { "Pan R to L", 8 }, { "Rotate L", 9 }, { "Rotate R", 10 }
};

// The points of the delay times pair a fader position with ms, finer for short times: from 5 to
// 250 ms a step is 1 ms, then 2, 5 and at last 10 ms up to 2000. Both times have the same points,
// which the conversion of old automation relies on. The deviation covers 84 % in 252 steps, a
// third of a percent each.
static constexpr TParamRow kParams[] = {
    { kMixL,        EParamKind::Linear, "Left Mix",             "L Mix",         "%",  0,   100,   100, 30 },
    { kMixR,        EParamKind::Linear, "Right Mix",            "R Mix",         "%",  0,   100,   100, 30 },
    { kTimeL,       EParamKind::Points, "Left Delay Time",      "L Delay",       "ms", 0,   0,     0,   500,  "#3.2f", { .points = { { 0, 5 }, { 245, 250 }, { 370, 500 }, { 470, 1000 }, { 570, 2000 } } } },
    { kTimeR,       EParamKind::Points, "Right Delay Time",     "R Delay",       "ms", 0,   0,     0,   500,  "#3.2f", { .points = { { 0, 5 }, { 245, 250 }, { 370, 500 }, { 470, 1000 }, { 570, 2000 } } } },
    { kFeedbackL,   EParamKind::Linear, "Left Feedback",        "Left FB",       "%",  0,   100,   100, 40 },
    { kFeedbackR,   EParamKind::Linear, "Right Feedback",       "Right FB",      "%",  0,   100,   100, 40 },
    { kCrossfeedLR, EParamKind::Linear, "Crossfeed L->R",       "L->R",          "%",  0,   100,   100, 10 },
    { kCrossfeedRL, EParamKind::Linear, "Crossfeed R->L",       "R->L",          "%",  0,   100,   100, 10 },
    { kSync,        EParamKind::OnOff,  "Beat Sync",            "Sync",          "",   0,   0,     0,   1 },
    { kNoteL,       EParamKind::Menu,   "Left Note",            "L Note",        "",   0,   0,     0,   4,    "%f", { .flags = kNoteMenu, .sharedMenu = kShortDelayNotes } },
    { kDeviationL,  EParamKind::Linear, "Deviation",            "Deviation",     "%",  -34, 50,    252, 0,    "%.2f", { .plus = true, .prefix = "Left", .shortPrefix = "L" } },
    { kNoteR,       EParamKind::Menu,   "Right Note",           "R Note",        "",   0,   0,     0,   4,    "%f", { .flags = kNoteMenu, .sharedMenu = kShortDelayNotes } },
    { kDeviationR,  EParamKind::Linear, "Deviation",            "Deviation",     "%",  -34, 50,    252, 0,    "%.2f", { .plus = true, .prefix = "Right", .shortPrefix = "R" } },
    { kInputL,      EParamKind::Menu,   "Input",                "Input",         "",   0,   0,     0,   1,    "%f", { .prefix = "Left", .shortPrefix = "L", .sharedMenu = kInputs } },
    { kInputR,      EParamKind::Menu,   "Input",                "Input",         "",   0,   0,     0,   2,    "%f", { .prefix = "Right", .shortPrefix = "R", .sharedMenu = kInputs } },
    { kPhaseL,      EParamKind::Menu,   "Feedback Phase",       "FB Phase",      "",   0,   0,     0,   1,    "%f", { .prefix = "Left", .shortPrefix = "L", .sharedMenu = kPhases } },
    { kPhaseR,      EParamKind::Menu,   "Feedback Phase",       "FB Phase",      "",   0,   0,     0,   1,    "%f", { .prefix = "Right", .shortPrefix = "R", .sharedMenu = kPhases } },
    { kPhaseLR,     EParamKind::Menu,   "Crossfeed L->R Phase", "FB L->R Phase", "",   0,   0,     0,   1,    "%f", { .sharedMenu = kPhases } },
    { kPhaseRL,     EParamKind::Menu,   "Crossfeed R->L Phase", "FB R->L Phase", "",   0,   0,     0,   1,    "%f", { .sharedMenu = kPhases } },
    { kTempoFreeze, EParamKind::OnOff,  "Tempo Freeze",         "Freeze",        "",   0,   0,     0,   0,    "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } },
    { kHighCutL,    EParamKind::Log,    "High Cut",             "HiCut",         "Hz", 20,  20000, 119, 5000, "%f", { .digits = -2, .prefix = "Left", .shortPrefix = "L" } },
    { kLowCutL,     EParamKind::Log,    "Low Cut",              "LoCut",         "Hz", 20,  20000, 119, 500,  "%f", { .digits = -2, .prefix = "Left", .shortPrefix = "L" } },
    { kHighCutR,    EParamKind::Log,    "High Cut",             "HiCut",         "Hz", 20,  20000, 119, 5000, "%f", { .digits = -2, .prefix = "Right", .shortPrefix = "R" } },
    { kLowCutR,     EParamKind::Log,    "Low Cut",              "LoCut",         "Hz", 20,  20000, 119, 500,  "%f", { .digits = -2, .prefix = "Right", .shortPrefix = "R" } },
    { kLink,        EParamKind::OnOff,  "Stereo Link",          "Link",          "",   0,   0,     0,   0,    "%f", { .flags = C::kFlagTakenOver } },
    { kHalveL,      EParamKind::Menu,   "Halve Time",           "Halve Time",    "",   0,   0,     0,   0,    "%f", { .flags = kTimeButton, .prefix = "Left", .shortPrefix = "L", .sharedMenu = kHalve } },
    { kDoubleL,     EParamKind::Menu,   "Double Time",          "Double Time",   "",   0,   0,     0,   0,    "%f", { .flags = kTimeButton, .prefix = "Left", .shortPrefix = "L", .sharedMenu = kDouble } },
    { kHalveR,      EParamKind::Menu,   "Halve Time",           "Halve Time",    "",   0,   0,     0,   0,    "%f", { .flags = kTimeButton, .prefix = "Right", .shortPrefix = "R", .sharedMenu = kHalve } },
    { kDoubleR,     EParamKind::Menu,   "Double Time",          "Double Time",   "",   0,   0,     0,   0,    "%f", { .flags = kTimeButton, .prefix = "Right", .shortPrefix = "R", .sharedMenu = kDouble } },
    { kLengthL,     EParamKind::Points, "Sync Time",            "Sync Time",     "",   0,   0,     0,   0.25, "#3.2f", { .flags = C::kFlagNotSaved, .prefix = "Left", .shortPrefix = "L", .points = kShortDelayLengths } },
    { kLengthR,     EParamKind::Points, "Sync Time",            "Sync Time",     "",   0,   0,     0,   0.25, "#3.2f", { .flags = C::kFlagNotSaved, .prefix = "Right", .shortPrefix = "R", .points = kShortDelayLengths } },
    { kLinkToggle,  EParamKind::OnOff,  "Link Toggle",          "Toggle",        "",   0,   0,     0,   0,    "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kRouting,     EParamKind::Menu,   "Routing Preset",       "Routing",       "",   0,   0,     0,   0,    "%f", { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .sharedMenu = kRoutings } },
};

namespace {
// Once OnSetup has run, m_pFX is there for good; ControllerChange, OnExecute and OnReset use it
// without a check, so none of them may be called earlier.
class CStereoDelayShell final : public CDelayBaseShell
{
public:
    CStereoDelayShell() : CDelayBaseShell("Stereo Delay", "St-Delay", EPlugInID(148), s_pDelayPath)
    {
        m_pWhat = "echoes left and right, also ping-pong";
    }

    // The highest index plus one, 60, and not the number of rows: the unused numbers from 28 to 51
    // count as well.
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kNumSaved; }
    tIOConfig const* const* GetIOConfigList() const override
    {
        return m_bSimplifyPlugInsForSXMobix ? s_aptIntoStereo : s_aptMonoToStereo;
    }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTimeL, kFeedbackL, kTimeR, kFeedbackR }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.push_back(kSync); }
    unsigned GetPeculiarities() const override { return kIsDelay; }
    long SetControlsForBusUsage() override // only the echoes
    {
        SetParam(kMixL, 100.0f);
        SetParam(kMixR, 100.0f);
        return 1;
    }

    long OnSetup() override
    {
        // Comes first, because a controller that gets its value may lead to ControllerChange,
        // which needs the engine. The constructor throws for channel counts other than 1-1, 1-2
        // and 2-2.
        m_pFX = std::make_unique<CStereoDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        // Without a tempo from the host there is nothing to follow, so Sync disappears and its
        // default turns from on to off. This has to happen before the defaults are applied below.
        // OnSetSettings does the same for a setting that brings Sync along switched on.
        if (!m_bMusicalContextIsProvided) {
            GetController(kSync)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
            GetController(kSync)->SetPresetValue(0.0f);
        }
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCutL, kHighCutL, true, 0));
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCutR, kHighCutR, true, 0));
        AddTimeRules(kLeft);
        AddTimeRules(kRight);
        auto pLink = std::make_unique<CDEPStereoLink>(this, kLink, kLinkToggle);
        // The left side comes first in each pair, as the rule keeps the distance as right minus
        // left. For the crossfeeds, left means the one that leaves the left delay. Inputs and
        // phases are missing on purpose of the link: they stay independent, so that a ping-pong
        // routing survives it.
        for (const auto& [iLeft, iRight] : { std::pair{ kMixL, kMixR },
                                             { kFeedbackL, kFeedbackR },
                                             { kCrossfeedLR, kCrossfeedRL },
                                             { kHighCutL, kHighCutR },
                                             { kLowCutL, kLowCutR },
                                             { kTimeL, kTimeR },
                                             { kNoteL, kNoteR },
                                             { kDeviationL, kDeviationR } })
            pLink->RegisterCtrlPair(iLeft, iRight);
        NewDependency(std::move(pLink));
        static_cast<CCTRLMenu*>(GetController(kRouting))->EnableValue(-1.0f, false, true, false);
        // The order has to be that of the enum in CDEPRoutingPreset: menu, inputs, four amounts,
        // four phases. Amounts and phases both run left, left to right, right to left, right,
        // which differs from the order of the parameter numbers.
        NewDependency(std::make_unique<CDEPRoutingPreset>(
            this, std::array<long, CDEPRoutingPreset::kNumParams>{ kRouting, kInputL, kInputR, kFeedbackL, kCrossfeedLR,
                                                                   kCrossfeedRL, kFeedbackR, kPhaseL, kPhaseLR,
                                                                   kPhaseRL, kPhaseR }));
        // Waits until the controllers, the changed default of Sync and the rules are all in place.
        ResetAllControllersToDefaultValue();
        SetRegionGate(std::numeric_limits<long>::max()); // feedback may be endless
        return 0;
    }

    // Whichever parameter has changed, both sides are put together again. The time of one side
    // alone depends on several parameters, and Sync concerns both.
    void ControllerChange(CCTRLController*) override
    {
        const auto side = [this](int iMix, const TTimeParams& time, int iFeedback, int iPhase, int iCrossfeed,
                                 int iCrossPhase, int iHighCut, int iLowCut, int iInput) {
            // Filled by position, so the order has to follow the members of TSide. The phases give
            // the amounts their signs.
            return CStereoDelay::TSide{ CtrlValue(iMix),
                                        DelayTime(time),
                                        CtrlValue(iFeedback) * CtrlValue(iPhase),
                                        CtrlValue(iCrossfeed) * CtrlValue(iCrossPhase),
                                        CtrlValue(iHighCut),
                                        CtrlValue(iLowCut),
                                        long(CtrlValue(iInput)) };
        };
        // Each side gets the crossfeed that leaves it: L->R belongs to the left. The result isn't
        // needed, since a feedback of 100 % is an ordinary setting that the engine brings down to
        // 99.
        m_pFX->Coefficients(
            side(kMixL, kLeft, kFeedbackL, kPhaseL, kCrossfeedLR, kPhaseLR, kHighCutL, kLowCutL, kInputL),
            side(kMixR, kRight, kFeedbackR, kPhaseR, kCrossfeedRL, kPhaseRL, kHighCutR, kLowCutR, kInputR),
            CtrlValue(kSync) != 0.0f);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Has to come before Process, where synced times are divided by the tempo. A tempo of 0 or
        // less counts as 120.
        m_pFX->SetTempo(m_fBPM);
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

    // Older settings: one pair of filters, and the deviation as a groove around 50 %
    static constexpr long kOldCount = 24;
    using CPlugInShell::CheckCompatibility;
    // Overriding this form would hide the inherited one with a single argument, which is called
    // first; the using declaration above keeps it within reach.
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        if (!CheckCompatibility(header))
            return false;
        // Lists the parameters whose automation needs converting, each with its highest old
        // position: 124 for the times and 3 for the notes, the same limits to which
        // OnConvertLegacyAutomation clamps. Parameters whose scale is unchanged don't appear.
        if (pConversions && header.count < kOldCount)
            pConversions->insert(pConversions->end(), { { kDeviationL, 126 },
                                                        { kDeviationR, 126 },
                                                        { kNoteL, 3 },
                                                        { kNoteR, 3 },
                                                        { kTimeL, 124 },
                                                        { kTimeR, 124 },
                                                        { kOldLowCut, 119 },
                                                        { kOldHighCut, 119 } });
        return true;
    }

    using CDelayBaseShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The count tells the two kinds apart: with 24 values a setting reaches number 23,
        // kHighCutL, and so has filters for each side.
        const bool bLoaded = ReadSetHeader(pBlob).count < kOldCount
                                 ? LoadLegacySetting(pBlob, lSize, lFlags)
                                 : CDelayBaseShell::OnSetSettings(pBlob, lSize, lFlags);
        if (!bLoaded)
            return false;
        UpdateTimesAfterLoad();
        // A setting made with a tempo may have Sync on. Here it would be hidden and taken over, so
        // nobody could switch it off again.
        if (!m_bMusicalContextIsProvided && CtrlValue(kSync) == 1.0f)
            SetParam(kSync, 0.0f);
        return true;
    }

    // Works on fader positions, where LoadLegacySetting works on values, because automation stores
    // positions. For a setting with 24 values or more it returns false and leaves vOut alone.
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override
    {
        if (!IsOldSetting(pBlob, lSize, kOldCount))
            return false;
        // Rebuilds the old scale to turn a position into ms: 49 steps of 10 ms from 10 to 500,
        // then 75 steps of 20 ms up to 2000. Position 74 is 500 + 25 * 20 = 1000 ms, which is
        // position 470 on the new scale.
        const CCTRL2Linear oldTime("Old Delay Time", "Old Time", "ms", 10, 500, 2000, 49, 124, this, false, "%f", 0);
        // Indexed by the old position, with the place of the same note in the present menu as the
        // result.
        static constexpr long kOldNotes[] = { 11, 8, 5, 2 }; // 1/2 to 1/16
        // The event is a copy, so add only replaces number and position and whatever else it
        // carries goes along unchanged.
        for (TConvertAutoEvent event : vIn) {
            const auto add = [&](long lIndex, long lPosition) {
                event.index = lIndex;
                event.position = lPosition;
                vOut.push_back(event);
            };
            // Kept apart because add overwrites both in the event, and the filter branch still
            // needs them for its second call.
            const long i = event.index, p = event.position;
            if (event.flags & 1)
                continue;
            if (i == kTimeL || i == kTimeR) {
                float fTime = 0.0f;
                long lPosition = 0;
                oldTime.MapFaderPosToValue(std::clamp(p, 0L, 124L), fTime);
                // The left controller serves both sides, as their scales are equal.
                GetController(kTimeL)->MapValueToFaderPos(fTime, lPosition);
                add(i, std::max(lPosition, 0L));
            } else if (i == kNoteL || i == kNoteR) {
                add(i, kOldNotes[std::clamp(p, 0L, 3L)]);
            } else if (i == kDeviationL || i == kDeviationR) {
                // The value doubles, as in LoadLegacySetting, while a step stays a third of a
                // percent, so one old step makes two new ones: 126 becomes 252, the top.
                add(i, std::min(2 * p, GetController(kDeviationL)->GetMaxPosition()));
            } else if (i == kOldHighCut || i == kOldLowCut) {
                // One old event becomes two, so that both sides follow the curve of the former
                // common filter. The position stays, since both scales end at 119.
                add(i == kOldHighCut ? kHighCutL : kLowCutL, p);
                add(i == kOldHighCut ? kHighCutR : kLowCutR, p);
            }
        }
        return true;
    }

private:
    using enum StereoDelay::ENews;
    // Both sides share kSync; the other six belong to one side each.
    static constexpr TTimeParams kLeft = { kSync, kNoteL, kDeviationL, kTimeL, kHalveL, kDoubleL, kLengthL },
                                 kRight = { kSync, kNoteR, kDeviationR, kTimeR, kHalveR, kDoubleR, kLengthR };

    void TempoShown() override
    {
        BroadcastNotification(kNewsTempo, KolxAdopt(KolxNumberWithFloat(m_fBPM)).Get(), false);
    }

    bool LoadLegacySetting(void const* pBlob, long lSize, long lFlags)
    {
        CStoredSetting setting(pBlob, lSize);
        // Has to happen before the setting is loaded, as the old value may lie outside the new
        // range. The old middle of 50 becomes 0, 75 becomes 50 and 33 becomes -34, the ends of the
        // present range.
        for (int i : { kDeviationL, kDeviationR })
            setting.Set(i, 2.0f * setting.Get(i) - 100.0f);
        if (!CDelayBaseShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
            return false;
        // Follows the loading, which would otherwise overwrite the cuts. Left and right both get
        // the one old value. A setting too short to contain it leaves them alone.
        for (const auto& [iNew, iOld] : { std::pair{ kHighCutL, kOldHighCut },
                                          { kHighCutR, kOldHighCut },
                                          { kLowCutL, kOldLowCut },
                                          { kLowCutR, kOldLowCut } })
            if (iOld < setting.Count())
                GetController(iNew)->SetValue(setting.Get(iOld), C::kModeLoad);
        return true;
    }

    std::unique_ptr<CStereoDelay> m_pFX;
};
} // namespace
}

// The caller gets the only pointer to the new shell. It has no engine until OnSetup has run.
CPlugInShell* NewInstanceCStereoDelayShell() { return new CStereoDelayShell; }
