/*
 * Gives the tape delay its controls and keeps older settings and automation usable. OnSetup makes
 * the engine and builds the controllers from kParams; after that, ControllerChange hands the
 * engine a full set of values, and OnExecute gives it the tempo before a block. Settings with
 * fewer than 25 values are in older units: CheckCompatibility lists the old ranges, OnSetSettings
 * converts a setting, and OnConvertLegacyAutomation plays through recorded changes to make events
 * for the present controllers. Both conversions use NewFeedback, so that they agree.
 */
#include "effects/delay/DelayBaseShell.h"
#include "effects/delay/DelayNotes.h"
#include "effects/delay/TapeDelay.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Stored settings and automation refer to these numbers, so they must not be renumbered. The three
// old ones have no row in kParams and serve the conversions. A setting with fewer than kOldCount
// values ends at kTime, 23, or before it.
enum ETapeDelayParam : int {
    kOldMix = 1, kOldCoarse, kOldFine, kFeedback, kHighCut, kLowCut, kSync, kNote, kDeviation, kSmoothing, kFlutterRate,
    kFlutter, kLfoRate, kLfo, kFreeze, kTempo, kDry = 20, kWet, kClip, kTime, kSpread, kHeadMode, kNumSaved,
    kHalveTime = 52, kDoubleTime, kLength, kNumParams
};
} // namespace

// The points of the feedback are pairs of position and percent: a step is 1 % up to position 110,
// 2 up to 120, 5 up to 186 and then 10, up to the 600 that the straight law allows. The delay time
// ends just below the 5 seconds of the tape.
static constexpr TParamRow kParams[] = {
    { kFeedback,    EParamKind::Points,    "Feedback",          "Feedb",          "%",   0,    0,      0,     60,   "%.0f", { .points = { { 0, 0 }, { 110, 110 }, { 120, 130 }, { 134, 200 }, { 186, 460 }, { 200, 600 } } } },
    { kHighCut,     EParamKind::Log,       "High Cut",          "HiCut",          "Hz",  20,   20000,  119,   4000, "%f", { .digits = -2 } },
    { kLowCut,      EParamKind::Log,       "Low Cut",           "LoCut",          "Hz",  20,   20000,  119,   400,  "%f", { .digits = -2 } },
    { kSync,        EParamKind::Menu,      "Tempo Sync",        "Sync",           "",    0,    0,      0,     1,    "%f", { .menu = { { "Free", 0 }, { "Sync", 1 } } } },
    { kNote,        EParamKind::Menu,      "Note",              "Note",           "",    0,    0,      0,     4,    "%f", { .flags = kNoteMenu, .sharedMenu = kDelayNotes } },
    { kDeviation,   EParamKind::Linear,    "Deviation",         "Deviation",      "%",   -34,  50,     252,   0,    "%.2f", { .plus = true } },
    { kSmoothing,   EParamKind::Linear,    "Smoothing",         "Smooth",         "ms",  0,    1000,   100,   40 },
    { kFlutterRate, EParamKind::Linear,    "Flutter Rate",      "Flutter",        "Hz",  0,    10,     100,   0 },
    { kFlutter,     EParamKind::Linear,    "Flutter Intensity", "FltInt.",        "%",   0,    100,    100,   0 },
    { kLfoRate,     EParamKind::TwoLinear, "LFO Rate",          "Rate",           "Hz",  0,    10,     100,   0.2,  "%f", { .breakValue = 1, .breakPosition = 50 } },
    { kLfo,         EParamKind::Linear,    "LFO Intensity",     "Intensity",      "%",   0,    100,    100,   0 },
    { kFreeze,      EParamKind::OnOff,     "Freeze",            "Freeze",         "",    0,    0,      0,     0 },
    { kTempo,       EParamKind::TwoLinear, "Delay Tempo",       "Tempo",          "bpm", 50,   999,    2749,  120,  "%5.1f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .breakValue = 250, .breakPosition = 2000 } },
    { kDry,         EParamKind::Linear,    "Dry",               "Dry",            "%",   0,    100,    100,   50 },
    { kWet,         EParamKind::Linear,    "Wet",               "Wet",            "%",   0,    100,    100,   50 },
    { kClip,        EParamKind::Linear,    "Clip Threshold",    "Clip Threshold", "dB",  -20,  20,     200,   0,    "%.1f", { .plus = true } },
    { kTime,        EParamKind::Linear,    "Delay Time",        "Delay",          "ms",  0,    4999.9, 49990, 200,  "%4.1f" },
    { kSpread,      EParamKind::Linear,    "Stereo Spread",     "Spread",         "",    -100, 100,    200,   0 },
    { kHeadMode,    EParamKind::Menu,      "Tape Head Mode",    "Head Mode",      "",    0,    0,      0,     0,    "%f", { .menu = { { "Clean", 0 }, { "Diffuse", 1 } } } },
    { kHalveTime,   EParamKind::Menu,      "Halve Time",        "Halve Time",     "",    0,    0,      0,     0,    "%f", { .flags = kTimeButton, .sharedMenu = kHalve } },
    { kDoubleTime,  EParamKind::Menu,      "Double Time",       "Double Time",    "",    0,    0,      0,     0,    "%f", { .flags = kTimeButton, .sharedMenu = kDouble } },
    { kLength,      EParamKind::Points,    "Sync Time",         "Sync Time",      "",    0,    0,      0,     0.25, "#3.2f", { .flags = C::kFlagNotSaved, .points = kDelayLengths } },
};

namespace {
class CTapeDelayShell final : public CDelayBaseShell
{
public:
    CTapeDelayShell() : CDelayBaseShell("Tape Delay", "Tape Dly", EPlugInID(147), s_pDelayPath)
    {
        m_pWhat = "warm tape echo that flutters";
    }

    // One more than the highest id, not a count of controllers: 55, while kParams has 22 rows.
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kNumSaved; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kFeedback, kDry, kWet }; }
    unsigned GetPeculiarities() const override { return kIsDelay; }
    long SetControlsForBusUsage() override // only the echoes
    {
        SetParam(kDry, 0.0f);
        return 1;
    }

    long OnSetup() override
    {
        // The engine comes first, because ControllerChange uses m_pFX without a check, and the
        // defaults below give the controllers new values.
        m_pFX = std::make_unique<CTapeDelay>(GetSampleRate(), NumOutputChannels(), GetMaxFrames(),
                                             CTapeDelay::EFeedbackLaw::Straight);
        AddControllers(kParams);
        if (NumOutputChannels() < 2)
            GetController(kSpread)->SetFlag(C::kFlagHidden | C::kFlagTakenOver | C::kFlagDisabled);
        AddTimeRules(kTimeParams);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCut, kHighCut, true, 0));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // With feedback or freeze the sound may go round forever, so the limit is lifted; with neither
    // it is 5 seconds after the input, 240000 frames at 48 kHz. Neither value goes below 0, so the
    // sum shows whether one is on.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kFeedback || lIndex == kFreeze)
            SetRegionGate(CTapeDelay::RegionGate(GetSampleRate(), CtrlValue(kFeedback) + CtrlValue(kFreeze) > 0.0f));
    }
    // Fields of TSettings without a controller keep their defaults: the flutter eases into its
    // turns, the speed of the head has no limit, and a new time is reached by gliding.
    void ControllerChange(CCTRLController*) override
    {
        m_pFX->Set({ .m_fDry = CtrlValue(kDry),
                     .m_fWet = CtrlValue(kWet),
                     .m_fTime = DelayTime(kTimeParams),
                     .m_bSynced = CtrlValue(kSync) != 0.0f,
                     .m_fFeedback = CtrlValue(kFeedback),
                     .m_fHighCut = CtrlValue(kHighCut),
                     .m_fLowCut = CtrlValue(kLowCut),
                     .m_fSmoothing = CtrlValue(kSmoothing),
                     .m_fFlutterRate = CtrlValue(kFlutterRate),
                     .m_fFlutter = CtrlValue(kFlutter),
                     .m_fLfoRate = CtrlValue(kLfoRate),
                     .m_fLfo = CtrlValue(kLfo),
                     .m_bFreeze = CtrlValue(kFreeze) != 0.0f,
                     .m_bDiffuse = CtrlValue(kHeadMode) != 0.0f,
                     .m_fClip = CtrlValue(kClip),
                     .m_fSpread = NumOutputChannels() > 1 ? CtrlValue(kSpread) : 0.0f });
        // After loading, the head jumps with a cross-fade, as a glide to an unrelated time would
        // be heard as a sweep in pitch.
        if (TakeLoaded())
            m_pFX->Jump();
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->SetTempo(m_fBPM);
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

    // Older settings: the feedback was cubed, the deviation a groove around 50 %, the free time the sum of two
    // parameters
    static constexpr long kOldCount = 25;
    // The old gain was the cube of the soft law. The straight law divides by 150, so this
    // multiplies by 150 to keep the gain: 63 becomes 150 %, a gain of 1, and 99 becomes 582 %, a
    // gain of 3.88.
    static float NewFeedback(float f) { return f * f * f * 0.000004f * 1.5f * 100.0f; }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override // Echo has other parameters
    {
        return CPlugInShell::CheckCompatibility(header) && header.subType != kEchoSubID;
    }
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        if (!CheckCompatibility(header))
            return false;
        // The numbers beside the ids are the last positions of the old scales and have to match
        // those in OnConvertLegacyAutomation, such as 126 for the groove. True stands at the three
        // parameters that bAlways names there.
        if (pConversions && header.count < kOldCount)
            pConversions->insert(pConversions->end(), { { kDeviation, 126, true },
                                                        { kNote, 4 },
                                                        { kFeedback, 99, true },
                                                        { kOldMix, 100 },
                                                        { kOldCoarse, 498 },
                                                        { kOldFine, 99 },
                                                        { kTempo, 2749, true },
                                                        { kSync, 1 } });
        return true;
    }

    using CDelayBaseShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        CStoredSetting setting(pBlob, lSize);
        const long lCount = setting.Count();
        if (lCount >= kOldCount)
            return CDelayBaseShell::OnSetSettings(pBlob, lSize, lFlags);
        setting.Set(kFeedback, NewFeedback(setting.Get(kFeedback)));
        // Groove 33 to 75 becomes deviation -34 to 50, with 50 as the new 0. This has to be done
        // before the base class loads the values.
        setting.Set(kDeviation, 2.0f * setting.Get(kDeviation) - 100.0f);
        if (!CDelayBaseShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
            return false;
        // With at most 23 values a setting ends before kTime, so the time is the sum of its old
        // parts, 350 + 4.5 = 354.5 ms for example. With 24 it has a time of its own, which stays.
        if (setting.Get(kSync, 0.0f) == 0.0f && lCount > kOldFine && lCount <= kTime)
            GetController(kTime)->SetValue(setting.Get(kOldCoarse) + setting.Get(kOldFine), C::kModeLoad);
        UpdateTimesAfterLoad();
        return true;
    }
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override;

private:
    static constexpr TTimeParams kTimeParams = { kSync, kNote, kDeviation, kTime, kHalveTime, kDoubleTime, kLength };

    std::unique_ptr<CTapeDelay> m_pFX;
};
} // namespace

// In old settings the free time was the sum of a coarse and a fine one, or came from groove, note and a tempo of its
// own
bool CTapeDelayShell::OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn,
                                                std::vector<TConvertAutoEvent>& vOut, void const* pBlob, long lSize)
{
    if (!IsOldSetting(pBlob, lSize, kOldCount))
        return false;
    // These serve as the old scales, to turn positions into values. Coarse has steps of 10 ms,
    // fine 0.1 ms, groove a third of a percent, so that position 51 is 50 %. Tempo has steps of
    // 0.1 up to position 2000 and of 1 after it: 700 is 120 bpm.
    const CCTRLLinear coarse("Delay coarse", "Del c", "ms", 10, 4990, 498, this, false, "%4.0f", 0),
        fine("Delay fine", "Del f", "ms", 0, 9.9f, 99, this, false, "%3.1f", 0),
        groove("Groove", "Groove", "%", 33, 75, 126, this, false, "%f", 0);
    const CCTRL2Linear tempo("Delay Tempo", "Tempo", "bpm", 50, 250, 999, 2000, 2749, this, false, "%5.1f", 0);
    static constexpr long kOldNotes[] = { 14, 11, 8, 5, 2 }; // 1/1 to 1/16
    const auto valueOf = [](C const& scale, long lPosition) {
        float f = 0.0f;
        scale.MapFaderPosToValue(std::clamp(lPosition, 0L, scale.GetMaxPosition()), f);
        return f;
    };

    const CStoredSetting setting = CStoredSetting::FromOutside(*this, pBlob, lSize);
    const auto stored = [&](int i) { return setting.Get(i, 0.0f); };
    // The state of the old parameters at the current event: the stored values at first, then
    // changed event by event. So vIn has to be in order of time.
    float fCoarse = stored(kOldCoarse), fFine = stored(kOldFine), fTempo = stored(kTempo), fNote = stored(kNote),
          fGroove = stored(kDeviation), fNoteBefore = -1.0f;
    bool bSynced = stored(kSync) != 0.0f;
    for (const TConvertAutoEvent& in : vIn) {
        const long i = in.index, p = in.position;
        // These get a new scale or become a time, so they are converted even with flags at 1,
        // where other events are left out.
        const bool bAlways = i == kFeedback || (!bSynced && (i == kDeviation || i == kTempo));
        if (p < 0 || (in.flags == 1 && !bAlways))
            continue;
        const auto add = [&](long lIndex, long lPosition, bool bConverted = false) {
            TConvertAutoEvent event = in;
            event.index = lIndex;
            event.position = lPosition;
            if (bConverted)
                event.flags = 0;
            vOut.push_back(event);
        };
        const auto addValue = [&](int iParam, float fValue, bool bConverted) {
            long lPosition = 0;
            // A stored note or tempo of 0, also one that is missing, leads to a division by zero
            // above; such an event is dropped, like a value that the controller refuses.
            if (std::isfinite(fValue) && GetController(iParam)->MapValueToFaderPos(fValue, lPosition))
                add(iParam, lPosition, bConverted);
        };
        // Gives ms: groove 50, tempo 120 and a note value of 4 make 240000 / 480 = 500, one beat.
        const auto addFreeTime = [&] {
            if (fNoteBefore > 0.0f && in.time >= 0) // the time up to here, so that it steps
                addValue(kTime, fGroove * 4800.0f / (fNoteBefore * fTempo), true);
            fNoteBefore = -1.0f;
            addValue(kTime, fGroove * 4800.0f / (fTempo * fNote), true);
        };
        switch (i) {
        case kOldMix:
            // Mix 30 becomes wet 30 and dry 70; both scales have 100 steps of 1 %.
            add(kWet, p);
            add(kDry, 100 - p);
            break;
        case kOldCoarse:
        case kOldFine:
            (i == kOldCoarse ? fCoarse : fFine) = valueOf(i == kOldCoarse ? coarse : fine, p);
            // An event brings one part, and the new time needs both, so the other is remembered.
            addValue(kTime, fCoarse + fFine, false);
            break;
        case kFeedback: addValue(kFeedback, NewFeedback(float(p)), true); break;
        case kSync:
            bSynced = p != 0;
            add(kSync, p);
            break;
        case kNote: {
            const long lPosition = kOldNotes[std::min(p, 4L)];
            if (bSynced)
                add(kNote, lPosition);
            else
                fNoteBefore = fNote;
            // Has to come after the old value was put aside for the step. The note is followed
            // while synced too, since a later free time is made from it.
            fNote = valueOf(*GetController(kNote), lPosition);
            if (!bSynced)
                addFreeTime();
            break;
        }
        case kDeviation:
            fGroove = valueOf(groove, p);
            // An old step is 1/3 % of groove, thus 2/3 % of deviation, which is two new steps: 51
            // becomes 102, a deviation of 0.
            if (bSynced)
                add(kDeviation, std::min(2 * p, GetController(kDeviation)->GetMaxPosition()));
            else
                addFreeTime();
            break;
        case kTempo:
            // While synced the tempo makes no event and is just remembered for free times to come.
            fTempo = valueOf(tempo, p);
            if (!bSynced)
                addFreeTime();
            break;
        }
    }
    return true;
}
}

// The class is in an unnamed namespace, so other files get an instance through this function, and
// the caller owns it.
CPlugInShell* NewInstanceCTapeDelayShell() { return new CTapeDelayShell; }
