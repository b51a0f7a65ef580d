/*
 * Offers the delay with four heads as a plug-in, with a time that is free in ms or a note of the
 * song. A table describes the parameters, and rules tie time, note, switch and length together.
 * Each change of a parameter hands the complete settings to the effect, and each block gives it
 * the tempo before the audio. The set of time parameters is named once and serves both the rules
 * and the calculation of the delay.
 */
#include "effects/delay/DelayBaseShell.h"
#include "effects/delay/DelayNotes.h"
#include "effects/delay/MultiHeadTapeDelay.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The number 10 is left free, so kLowCut is 11 and kNumParams 18, the highest number plus one.
enum EMultiHeadParam : int {
    kDry = 1, kEcho, kTime, kNote, kDeviation, kSync, kLength, kSwell, kFeedback, kLowCut = 11, kHighCut, kWear, kHead1,
    kHead2, kHead3, kHead4, kNumParams
};
} // namespace

// The deviation has no name and no range here, but the time rules need a parameter for it. The
// length isn't saved, because it follows from the note. Feedback goes one to one up to 110 and
// climbs more steeply from there: position 120 gives 130%, position 200 gives 600%.
static constexpr TParamRow kParams[] = {
    { kDry,       EParamKind::Linear, "Dry",           "Dry",       "%",  0,  100,   100,   50 },
    { kEcho,      EParamKind::Linear, "Echo",          "Echo",      "%",  0,  100,   100,   50 },
    { kTime,      EParamKind::Linear, "Delay Time",    "Delay",     "ms", 0,  5000,  50000, 200,  "%4.1f" },
    { kNote,      EParamKind::Menu,  "Note",          "Note",      "",   0,  0,     0,     4,    "%f", { .flags = kNoteMenu, .sharedMenu = kDelayNotes } },
    { kDeviation, EParamKind::Fix,   "",              "",          "",   0,  0,     0,     0 },
    { kSync,      EParamKind::Menu,  "Sync To Tempo", "Sync",      "",   0,  0,     0,     1,    "%f", { .menu = { { "Free", 0 }, { "Sync", 1 } } } },
    { kLength,    EParamKind::Points, "Sync Time",     "Sync Time", "",   0,  0,     0,     0.25, "#3.2f", { .flags = C::kFlagNotSaved, .points = kDelayLengths } },
    { kSwell,     EParamKind::Linear, "Swell",         "Swell",     "%",  0,  100,   200,   0 },
    { kFeedback,  EParamKind::Points, "Feedback",      "Feedb",     "%",  0,  0,     0,     60,   "%.0f", { .points = { { 0, 0 }, { 110, 110 }, { 120, 130 }, { 134, 200 }, { 186, 460 }, { 200, 600 } } } },
    { kLowCut,    EParamKind::Log,   "Low Cut",       "LoCut",     "Hz", 20, 20000, 119,   400,  "%f", { .digits = -2 } },
    { kHighCut,   EParamKind::Log,   "High Cut",      "HiCut",     "Hz", 20, 20000, 119,   4000, "%f", { .digits = -2 } },
    { kWear,      EParamKind::Linear, "Head Mode",     "Hd Mde",    "%",  0,  100,   100,   0 },
    { kHead1,     EParamKind::OnOff, "Head 1",        "Hd 1",      "",   0,  0,     0,     0 },
    { kHead2,     EParamKind::OnOff, "Head 2",        "Hd 2",      "",   0,  0,     0,     0 },
    { kHead3,     EParamKind::OnOff, "Head 3",        "Hd 3",      "",   0,  0,     0,     0 },
    { kHead4,     EParamKind::OnOff, "Head 4",        "Hd 4",      "",   0,  0,     0,     1 },
};

namespace {
class CMultiHeadTapeDelayShell final : public CDelayBaseShell
{
public:
    CMultiHeadTapeDelayShell() : CDelayBaseShell("The Reveru Delay", "TOD", EPlugInID(292), s_pUnderDevelopmentPath)
    {
        SetPluginInfo(EPlugInID(292), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "tape echo with four heads";
    }

    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kIsDelay; }

    // The effect comes first, because ControllerChange uses it without a check. The rules refer to
    // parameters by number, so they follow the table, and the defaults are set when the rules are
    // in place.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CMultiHeadTapeDelay>(GetSampleRate(), NumOutputChannels());
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCut, kHighCut, true, 0));
        AddTimeRules(kTimeParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Echoes can repeat through the heads' own feedback or through the swell. Neither goes below
    // 0, so the sum is above 0 as soon as one of them is.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kFeedback || lIndex == kSwell)
            SetRegionGate(CTapeDelay::RegionGate(GetSampleRate(), CtrlValue(kFeedback) + CtrlValue(kSwell) > 0.0f));
    }
    // Passes on everything, whichever parameter moved. Time and switch belong together: the effect
    // takes the time as ms when free, and as ms at one beat a minute when synced, where 1/4 is
    // 60000 and becomes 500 ms at 120.
    void ControllerChange(CCTRLController*) override
    {
        const auto isOn = [this](int i) { return CtrlValue(i) != 0.0f; };
        m_pFX->Set({ .m_fDry = CtrlValue(kDry),
                     .m_fEcho = CtrlValue(kEcho),
                     .m_fTime = DelayTime(kTimeParams),
                     .m_bSynced = isOn(kSync),
                     .m_fFeedback = CtrlValue(kFeedback),
                     .m_fSwell = CtrlValue(kSwell),
                     .m_fHighCut = CtrlValue(kHighCut),
                     .m_fLowCut = CtrlValue(kLowCut),
                     .m_fWear = CtrlValue(kWear),
                     .m_aHeads = { isOn(kHead1), isOn(kHead2), isOn(kHead3), isOn(kHead4) } });
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Comes first, so that synced heads run this block at the current tempo. The audio then
        // goes through Process, not OnProcess, which can't take more than 64 frames.
        m_pFX->SetTempo(m_fBPM);
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

private:
    // OnSetup and ControllerChange both use this set, so the rules and the delay can't end up with
    // different parameters. The two places with -1 name no parameter of this plug-in.
    static constexpr TTimeParams kTimeParams = { kSync, kNote, kDeviation, kTime, -1, -1, kLength };

    std::unique_ptr<CMultiHeadTapeDelay> m_pFX;
};
} // namespace
}

// The caller owns the new instance.
CPlugInShell* NewInstanceCMultiHeadTapeDelayShell() { return new CMultiHeadTapeDelayShell; }
