/*
 * Wraps the semitone effect as a plug-in. A table describes the parameters, OnSetup builds the
 * effect and its controllers, and each change of a controller sends a whole new set of settings to
 * the effect. Before that, the time slice and the window are kept consistent with each other.
 */
#include "analysis/pitch/VoiceToMidi.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Counting starts at 1, so kNumParams is 7 and the number of controllers includes index 0, which
// has no row in the table.
enum EVoiceToMidiParam : int { kTimeSlice = 1, kWindow, kThreshold, kTuning, kNoOctaves, kNoNeighbours, kNumParams };
} // namespace

static constexpr int kFree = CCTRLController::kFlagUnrestricted, kSwitch = kFree | CCTRLController::kFlagSwitch;
static constexpr TParamEntry kOnOff[] = { { "Off" }, { "On" } };

// The defaults 60, 20, 10 and 440 equal those of CVoiceToMidiFX::TSettings; change both together.
static constexpr TParamRow kParams[] = {
    { kTimeSlice,    EParamKind::Linear, "TimeSlice",            "TimeSl",  "ms", 20,  100,  8,   60,  "%f", { .flags = kFree } },
    { kWindow,       EParamKind::Linear, "WindowTime",           "WTime",   "ms", 0,   100,  10,  20,  "%f", { .flags = kFree } },
    { kThreshold,    EParamKind::Linear, "Threshold",            "Thresh",  "",   0,   1000, 100, 10,  "%f", { .flags = kFree } },
    { kTuning,       EParamKind::Linear, "Tuning",               "Tuning",  "Hz", 400, 480,  80,  440, "%f", { .flags = kFree } },
    { kNoOctaves,    EParamKind::Menu,   "Octave Killer",        "OctKill", "",   0,   0,    0,   0,   "%f", { .flags = kSwitch, .sharedMenu = kOnOff } },
    { kNoNeighbours, EParamKind::Menu,   "Weak Neighbor Killer", "WNKill",  "",   0,   0,    0,   0,   "%f", { .flags = kSwitch, .sharedMenu = kOnOff } },
};

namespace {
class CVoiceToMidiShell final : public CPlugInShell
{
public:
    CVoiceToMidiShell() : CPlugInShell("D 2 I", "D2I", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(260), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "shows which notes a voice sings";
    }

    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        // Has to exist before the controllers get their values, since ControllerChange uses m_pFX
        // without a test.
        m_pFX = std::make_unique<CVoiceToMidiFX>(GetSampleRate(), NumInputChannels(), this);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override // the window is never longer than the slice
    {
        // The control that was moved wins and the other one follows: with a slice of 60, a window
        // of 80 lifts the slice to 80; with a window of 50, a slice of 30 shortens the window to
        // 30. Afterwards both are equal, so the test fails if this is called again.
        CCTRLController* const pOther = GetController(lIndex == kTimeSlice ? kWindow : kTimeSlice);
        if ((lIndex == kTimeSlice || lIndex == kWindow) && CtrlValue(kWindow) > CtrlValue(kTimeSlice))
            pOther->SetValue(CtrlValue(lIndex), CCTRLController::kModeHostText);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Which controller changed doesn't matter here: Set compares with its old settings and
        // passes only the differences to the bank.
        m_pFX->Set({ .m_fTimeSlice = CtrlValue(kTimeSlice),
                     .m_fWindow = CtrlValue(kWindow),
                     .m_fThreshold = CtrlValue(kThreshold),
                     .m_fTuning = CtrlValue(kTuning),
                     .m_bNoOctaves = CtrlValue(kNoOctaves) != 0.0f,
                     .m_bNoNeighbours = CtrlValue(kNoNeighbours) != 0.0f });
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CVoiceToMidiFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCVoiceToMidiShell() { return new CVoiceToMidiShell; }
