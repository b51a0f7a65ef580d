// A test bench for developers: the voice shifter with its inner settings. Four have no effect: "Periods", "Offset",
// "Smooth" and "Grain Sync point".
#include "effects/pitch/ScaleMenu.h"
#include "effects/pitch/VoiceShifter.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/Shared.h"
#include <array>
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Settings store these numbers
enum EAutoShiftParam : int {
    // The note switches take twelve numbers from kNotes on, 5 to 16, so kRoot can begin no lower
    // than 17. Note i, counted in semitones from C, is kNotes + i.
    kGlide = 2, kStrength, kTune, kNotes, kRoot = 17, kScale, kPeriods = 20, kOffset = 22, kMaxFrequency, kOverlap = 25,
    kShift = 27, kFormant, kMode, kSmooth, kAlarm = 32, kWindowing, kFreeze, kSyncPoint, kNumParams = 62
};
} // namespace

// EngineChange tests the position in these menus, so their order has a meaning: mode 0 is
// "Correct", and either sine turns windowing on.
static constexpr TParamEntry kModes[] = { { "Correct" }, { "Shift" } }, kAlarms[] = { { "Disabled" }, { "Enabled" } },
                             kWindows[] = { { "Off" }, { "Sine" }, { "Sine#" } },
                             kSyncPoints[] = { { "Start" },   { "Center" }, { "Stop" }, { "-Start" },
                                               { "-Center" }, { "-Stop" },  { "Off" } };

static constexpr TParamRow kParams[] = {
    // index         kind                  name                short       unit       min     max   positions preset format
    { kGlide,        EParamKind::Poly,     "Glide",            "Glide",    "ms",      0,      1000, 120,      0,     "%f", { .exponent = 3 } },
    { kStrength,     EParamKind::Linear,   "Qtz. Strength",    "Qtz.Str.", "%",       0,      100,  100,      100,   "%f" },
    { kTune,         EParamKind::Linear,   "Tune",             "Tune",     "",        425,    455,  120,      440,   "%f" },
    { kRoot,         EParamKind::RootNote, "Root Note",        "Root",     "",        0,      0,    0,        0,     "%f" },
    { kPeriods,      EParamKind::Linear,   "Periods",          "Period",   "",        1,      20,   19,       1,     "%f" },
    { kOffset,       EParamKind::Linear,   "Offset",           "Offset",   "Samples", -20000, 0,    800,      -2000, "%f" },
    { kMaxFrequency, EParamKind::Log,      "max. Freq",        "MaxFrq",   "Hz",      400,    4000, 100,      1000,  "%f", { .digits = -2 } },
    { kOverlap,      EParamKind::Log,      "Overlap",          "Overlap",  "",        1,      16,   4,        8,     "%f", { .digits = -2 } },
    { kShift,        EParamKind::Log,      "Shift",            "Shift",    "",        0.25f,  4,    48,       1,     "%f", { .digits = -3 } },
    { kFormant,      EParamKind::Log,      "Formant",          "Formant",  "",        0.25f,  4,    192,      1,     "%f", { .digits = -3 } },
    { kMode,         EParamKind::Menu,     "Mode",             "Mode",     "",        0,      0,    0,        0,     "%f", { .sharedMenu = kModes } },
    { kSmooth,       EParamKind::Log,      "Smooth",           "Smooth",   "Hz",      2,      40,   100,      40,    "%f", { .digits = -2 } },
    { kAlarm,        EParamKind::Menu,     "Alarm",            "Alarm",    "",        0,      0,    0,        0,     "%f", { .sharedMenu = kAlarms } },
    { kWindowing,    EParamKind::Menu,     "Windowing",        "Window",   "",        0,      0,    0,        1,     "%f", { .sharedMenu = kWindows } },
    { kFreeze,       EParamKind::OnOff,    "Freeze",           "Freeze",   "",        0,      0,    0,        0,     "%f" },
    { kSyncPoint,    EParamKind::Menu,     "Grain Sync point", "sync",     "",        0,      0,    0,        1,     "%f", { .sharedMenu = kSyncPoints } },
};
// Long and short name of each switch, in semitone steps from C; the index is added to kNotes.
static constexpr char const* kNoteNames[][2] = {
    { "Quantize C", "Qtz C" },     { "Quantize Cis", "Qtz Cis" }, { "Quantize D", "Qtz D" },   { "Quantize Dis", "Qtz Dis" },
    { "Quantize E", "Qtz E" },     { "Quantize F", "Qtz F" },     { "Quantize Fis", "Qtz Fis" }, { "Quantize G", "Qtz G" },
    { "Quantize Gis", "Qtz Gis" }, { "Quantize A", "Qtz A" },     { "Quantize Ais", "Qtz Ais" }, { "Quantize B", "Qtz B" },
};
// By value; the notes are those of the pitch correction's menu
static constexpr char const* kScaleNames[] = {
    "user", "chromatic", "maj scale", "min scale", "maj chord", "6", "6/9", "7", "7sus4", "7/b5", "7/b9", "7/9", "7/#9",
    "7/#11", "7/b13", "7/13", "mj7", "mj7/9", "mj7/#11", "add9", "m", "m6", "m7", "m7/b5", "m7/9", "m7/11", "m/mj7",
    "m/mj7/9", "m add9", "dim", "dim 7", "aug", "aug 7", "aug j7", "sus2", "sus4", "drone", "single",
};

namespace {
// A changed setting is handled in two places. EngineChange passes it to the shifter; ControlChange
// keeps notes, scale and root in agreement by setting the others. The shifter itself is told of
// notes only: scale and root reach it through the twelve switches.
class CAutoShiftShell final : public CPlugInShell
{
public:
    CAutoShiftShell() : CPlugInShell("Devurir Iruvi Vivodaz", "ZUR", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(212), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "pitch correction or pitch shifter for voices";
    }
    long GetNumControllers() const override { return kNumParams; }
    // OnSetup creates m_pFX, and until then the delay is 0.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }

    long OnSetup() override
    {
        // Holds ControlChange back until all controllers exist and have their presets, because its
        // handlers read and set notes, scale and root together.
        m_bSettingUp = true;
        // Must exist before the controllers, since EngineChange uses it without a test.
        m_pFX = std::make_unique<CVoiceShifter>(GetSampleRate(), NumInputChannels(), 0, NumOutputChannels(), this,
                                                GetMaxFrames(), CAKF_Analyzer::kAutocorrelation);
        m_pFX->Coefficients(CVoiceShifter::kKeepUnvoiced, 1.0f); // consonants stay as they are
        AddControllers(kParams);
        // All are on, as in m_afUserNotes, which fits the preset scale 0, "user".
        for (int i = 0; i < 12; ++i)
            AddController(
                kNotes + i, 1.0f,
                std::make_unique<CCTRLMenuToggle>(kNoteNames[i][0], kNoteNames[i][1], this, " OFF  ", " ON  "));
        auto pScales = std::make_unique<CCTRLMenu>("Scale/Chord Type", "Scale/Chord", "", long(std::size(kScaleNames)),
                                                   this, 0L, false);
        // The value of an entry is its index, and SwitchNotes hands that number to NotesOfScale.
        // The order of kScaleNames must therefore not change.
        for (int i = 0; i < int(std::size(kScaleNames)); ++i)
            pScales->SetSelectionName(i, kScaleNames[i], nullptr, nullptr, float(i), false);
        AddController(kScale, 0.0f, std::move(pScales));
        ResetAllControllersToDefaultValue();
        m_bSettingUp = false;
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The handlers set parameters themselves, and those changes must not start handlers again.
        // Otherwise choosing a major scale would switch notes, a switched note would set the scale
        // to "user", and the choice would be lost.
        if (m_bSettingUp || s_pFollows == this || SettingOperation()) // notes and scale of a setting agree already
            return;
        // The previous value is put back at the end, so that an instance whose change led to this
        // one keeps its own guard.
        CAutoShiftShell const* const pOuter = std::exchange(s_pFollows, this);
        if (lIndex >= kNotes && lIndex < kNotes + 12)
            OnNoteSwitched();
        else if (lIndex == kRoot)
            OnRootChosen();
        else if (lIndex == kScale)
            OnScaleChosen();
        s_pFollows = pOuter;
    }

    void EngineChange(long lIndex, float fValue) override
    {
        CAKF_Analyzer& analyzer = m_pFX->GetAnalyzer();
        const bool bCorrects = CtrlValue(kMode) == 0.0f;
        if (lIndex >= kNotes && lIndex < kNotes + 12)
            return analyzer.SetQuantizeNote(lIndex - kNotes, fValue == 1.0f);
        switch (lIndex) {
        case kGlide: analyzer.SetGlide(fValue); break;
        case kStrength: analyzer.SetQuantizeStrength(0.01f * fValue); break;
        case kTune: analyzer.CreateQuantizeTable(fValue, nullptr); break;
        case kMaxFrequency: analyzer.SetMaxFrequency(fValue); break;
        case kOverlap: analyzer.SetOverlap(int(fValue)); break;
        // From a ratio to semitones: 2 becomes 12, 0.5 becomes -12.
        case kFormant: m_pFX->Coefficients(CVoiceShifter::kFormant, 12.0f * std::log2(fValue)); break;
        case kMode:
        case kShift:
            // Mode and shift are sent together, since the mode decides whether the shift counts.
            // Correcting needs a pitch of 0 semitones; back in "Shift", the ratio is read from its
            // controller again, so that 1.5 returns as about 7.02 semitones.
            m_pFX->Coefficients(CVoiceShifter::kPitchMode, bCorrects ? float(CVoiceShifter::kQuantize) : 0.0f);
            m_pFX->Coefficients(CVoiceShifter::kPitch, bCorrects ? 0.0f : 12.0f * std::log2(CtrlValue(kShift)));
            break;
        case kAlarm: m_pFX->GetCutter().m_bOutputOff = fValue == 1.0f; break;
        case kWindowing: m_pFX->GetCutter().m_bWindow = fValue > 0.0f; break;
        case kFreeze: m_pFX->GetCutter().m_bCuttingOff = fValue == 1.0f; break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // The user's own notes and the chromatic scale have no root, all others have one
    void OfferRoots(bool bRoots)
    {
        auto& menu = static_cast<CCTRLMenu&>(*GetController(kRoot));
        // Entry 0 stands for no root and entries 1 to 12 for the notes; just one of the two groups
        // is on offer at a time.
        menu.EnableSelection(0, !bRoots, true);
        for (int i = 1; i <= 12; ++i)
            menu.EnableSelection(i, bRoots, true);
    }

    void OnNoteSwitched()
    {
        // Copies all twelve, not just the one switched: after a change to one note of a scale, the
        // user's own set is that scale with the change.
        for (int i = 0; i < 12; ++i)
            m_afUserNotes[i] = CtrlValue(kNotes + i);
        SetParam(kScale, kUserNotes);
        ForgetRoot();
    }
    void OnRootChosen()
    {
        // A root needs a scale that has one, so "user" and "chromatic" give way to the major
        // scale, and the notes follow below.
        if (CtrlValue(kRoot) > 0.0f) {
            OfferRoots(true);
            if (CtrlValue(kScale) <= float(kAllNotes))
                SetParam(kScale, kMajorNotes);
        }
        SwitchNotes();
    }
    void OnScaleChosen()
    {
        const float fScale = CtrlValue(kScale);
        // The user's own notes come back here; SwitchNotes below leaves them alone for this scale.
        if (fScale == float(kUserNotes))
            for (int i = 0; i < 12; ++i)
                SetParam(kNotes + i, m_afUserNotes[i]);
        if (fScale <= float(kAllNotes))
            ForgetRoot();
        else if (CtrlValue(kRoot) == 0.0f) {
            // The roots are offered before one of them is selected.
            OfferRoots(true);
            SetParam(kRoot, m_fRememberedRoot);
        }
        SwitchNotes();
    }
    void ForgetRoot()
    {
        // Without this return, a call with no root set would overwrite m_fRememberedRoot with 0,
        // and the next scale would get no root.
        if (CtrlValue(kRoot) == 0.0f)
            return;
        m_fRememberedRoot = CtrlValue(kRoot);
        OfferRoots(false);
        SetParam(kRoot, 0.0f);
    }
    void SwitchNotes()
    {
        const int iScale = int(CtrlValue(kScale));
        if (iScale == kUserNotes)
            return;
        // The root menu counts from 1 and the notes from 0: entry 3 becomes 2. Entry 0, no root,
        // becomes 0 as well, so that the argument is never negative.
        const CMySet<int> notes = NotesOfScale(iScale, std::max(int(CtrlValue(kRoot)) - 1, 0));
        for (int i = 0; i < 12; ++i)
            SetParam(kNotes + i, notes.contains(i));
    }

    std::unique_ptr<CVoiceShifter> m_pFX;
    // What the switches return to when "user" is chosen again.
    std::array<TShared<float>, 12> m_afUserNotes{ 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1 };
    // Starts at 1 and never becomes 0, so that the first scale chosen has a root too.
    TShared<float> m_fRememberedRoot{ 1.0f };
    TShared<bool> m_bSettingUp{ true };
    // The instance whose parameters this thread adjusts to each other: changes that it makes cause no others
    static inline thread_local CAutoShiftShell const* s_pFollows = nullptr;
};
} // namespace
}

CPlugInShell* NewInstanceCAutoShiftShell() { return new CAutoShiftShell; }
