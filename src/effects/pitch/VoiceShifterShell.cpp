/*
 * Wraps the voice shifter as a plug-in in two variants: an effect on its main input, and an
 * instrument that has no main input and transforms its side chain. The parameter table uses the
 * engine's own indices, so EngineChange can hand values to Coefficients unchanged. OnSetup has to
 * come first, as processing, resets and value changes use the engine without a check. The robot
 * switch also decides how the pitch menu is labelled and which parameters are enabled. UserIdle
 * polls the last note and reports changes.
 */
#include "effects/EffectProperties.h"
#include "effects/pitch/VoiceShifter.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/Forever.h"
#include <array>

inline namespace vxdsp {

using C = CCTRLController;
using FX = CVoiceShifter;

// Two octaves down to two octaves up, as steps or as notes
static std::string StepName(int i)
{
    // Entry 24 is no shift: entry 0 gives -24, 24 gives 0 and 31 gives +7.
    const std::string sSteps = std::to_string(i - 24);
    return i > 24 ? '+' + sSteps : sSteps;
}
static std::string NoteName(int i)
{
    static constexpr char const* kNames[] = { "C ", "C#", "D ", "D#", "E ", "F ", "F#", "G ", "G#", "A ", "A#", "B " };
    // Entry 0 is an A, so 9 is added to make the octave number change at C. Entry 24 gives 33: 33
    // % 12 is 9, the A, and 33 / 12 is 2, hence A 2.
    return kNames[(i + 9) % 12] + std::to_string((i + 9) / 12);
}
template <std::string (*Name)(int)> static void NameEntries(C& controller)
{
    // Built once for each way of naming and then kept, so the pointers given to the menu stay
    // valid however often ControlChange swaps the names.
    static const TForever s_asNames = [] {
        std::array<std::string, 49> as;
        for (size_t i = 0; i < as.size(); ++i)
            as[i] = Name(int(i));
        return as;
    }();
    // The cast isn't checked, so the controller passed in has to be a menu.
    auto& menu = static_cast<CCTRLMenu&>(controller);
    menu.ClrFlag(C::kFlagMenu);
    for (int i = 0; i < 49; ++i)
        menu.SetSelectionName(i, (*s_asNames)[i].c_str(), nullptr, nullptr, float(i - 24), i == 48);
}

// The pitch and base menus share these values. The names stay empty here and come from
// NameEntries, which has to keep the same order and values.
static constexpr auto kSteps = [] {
    std::array<TParamEntry, 49> a{};
    for (int i = 0; i < 49; ++i)
        a[i] = { "", float(i - 24) };
    return a;
}();

static constexpr int kFree = C::kFlagUnrestricted;
static constexpr TParamRow kParams[] = {
    // index             kind                name              short      unit  min   max   positions preset
    { FX::kPitch,        EParamKind::Menu,   "Pitch",          "Pitch",   "",   0,    0,    0,   0, "%f", { .sharedMenu = kSteps, .finish = NameEntries<StepName> } },
    { FX::kFormant,      EParamKind::Linear, "Formant",        "Formant", "",   -24,  24,   48,  0, "%f", { .plus = true } },
    { FX::kMix,          EParamKind::Linear, "Mix",            "Mix",     "%",  0,    100,  100, 100 },
    { FX::kPitchMode,    EParamKind::OnOff,  "Robotize",       "Robot",   "",   0,    0,    0,   0 },
    { FX::kBasePitch,    EParamKind::Menu,   "Pitch Base",     "PitBase", "",   0,    0,    0,   0, "%f", { .sharedMenu = kSteps, .finish = NameEntries<NoteName> } },
    { FX::kTracking,     EParamKind::Linear, "Pitch Tracking", "PitTrck", "%",  -100, 200,  300, 0, "%.0f" },
    { FX::kGlide,        EParamKind::Poly,   "Glide",          "Glide",   "ms", 0,    1000, 100, 0, "%f", { .digits = 3, .flags = kFree, .exponent = 2 } },
    { FX::kGrainSize,    EParamKind::Linear, "Grain Size",     "GS",      "ms", 0,    20,   20,  0, "%f", { .flags = kFree, .special = "Auto" } },
    { FX::kFinePitch,    EParamKind::Linear, "Fine Pitch",     "FnPtch",  "ct", -100, 100,  200, 0, "%f", { .flags = kFree } },
    { FX::kKeepUnvoiced, EParamKind::Menu,   "Formants",       "Fmts",    "",   0,    0,    0,   0, "%f",
        { .flags = kFree, .menu = { { "Process Always" }, { "Keep Unvoiced Formants" } } } },
};

namespace {
// As an instrument it transforms its side chain
class CVoiceShifterShell final : public CPlugInShell
{
public:
    explicit CVoiceShifterShell(long lVariant)
        : CPlugInShell("Vezov Ududarerire", "VidozUro", nullptr, 0), m_bInstrument(lVariant == 1)
    {
        SetPluginInfo(EPlugInID(249), m_bInstrument ? kHasEditor | kInstrument : long(kHasEditor),
                      m_bInstrument ? s_pUnderDevelopmentPath : s_pPitchPath, nullptr);
        m_pWhat = m_bInstrument ? "voice changer for the side chain" : "voice changer: pitch and character";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        // The first bus, the main input, is absent, so OnSetup gets the channels to work on from
        // bus 1, as keys.
        static constexpr tIOConfig kMono{ 4, 2, { kBusNone, kBusMono }, 1, { kBusMono } },
            kStereo{ 11, 2, { kBusNone, kBusStereo }, 1, { kBusStereo } };
        static constexpr tIOConfig const* kInstrumentLayouts[] = { &kMono, &kStereo, nullptr };
        return m_bInstrument ? kInstrumentLayouts : CPlugInShell::GetIOConfigList();
    }
    // One more than the highest index, kFinePitch with 10; index 0 has no row in the table.
    long GetNumControllers() const override { return 11; }
    std::vector<int> GetMostImportantParameterIDs() override { return { 3, 4 }; }
    bool SupportsEditorViewControllers() override { return true; }
    // The instrument's notes turn knobs
    unsigned GetPeculiarities() const override { return m_bInstrument ? unsigned(kOwnTimeGrid) : 0u; }
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }

    long OnSetup() override
    {
        const long lKeys = m_bInstrument ? GetNumChannelsOnInputBus(1) : 0;
        m_pFX = std::make_unique<FX>(GetSampleRate(), GetNumChannelsOnInputBus(0), lKeys, NumOutputChannels(), this,
                                     GetMaxFrames(), CAKF_Analyzer::kAutocorrelation);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix) {
            static constexpr long kAllowed[] = { FX::kPitch, FX::kFormant };
            ApplyFaderRestrictions({ std::size(kAllowed), kAllowed, 0, nullptr, nullptr });
        }
        return 0;
    }

    // Only a robot's pitch is a note, and only a robot can bend the melody. A song that switches it off may want it
    // back, so its values stay.
    using CPlugInShell::ControlChange;
    void ControlChange(long lIndex, EventSource eSource) override
    {
        if (lIndex != FX::kPitchMode)
            return;
        const bool bRobot = CtrlValue(FX::kPitchMode) > 0.0f;
        (bRobot ? NameEntries<NoteName> : NameEntries<StepName>)(*GetController(FX::kPitch));
        // A parameter is set to 0 before it is disabled, because the test lets only enabled ones
        // through. Switching off a robot that is already off therefore changes no value.
        for (long l : { FX::kTracking, FX::kBasePitch }) {
            if (!bRobot && ControllerEnabled(l) && eSource != kSourceAutomation)
                CtrlSetValue(l, 0.0f);
            SetControllerEnabled(l, bRobot);
        }
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Played notes turn the pitch knob: A 2 is 0
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // Other events, note-offs included, leave the knobs alone, so a pitch stays after its key
        // is released. Note 57 gives 0, 60 gives 3 and 45 gives -12; the menu's -24 to 24 are
        // notes 33 to 81.
        if (pEvent->Kind() == 0x90 && IsSetUp()) {
            CtrlSetValue(FX::kPitch, float(pEvent->GetData1() - 57));
            CtrlSetValue(FX::kFinePitch, float(pEvent->m_iDetune));
        }
        return 0;
    }

    void UserIdle() override
    {
        if (!m_pFX)
            return;
        const TPitchNote note = m_pFX->LastNote();
        // Ten times the distance from note 9 of octave 0: octave 2 with note 9 gives 10 * (24 + 9
        // - 9) = 240. A negative octave stands for no note.
        const int iShown = note.m_iOctave < 0 ? kNoNote : 10 * (12 * note.m_iOctave + note.m_iNote - 9);
        // Stores the new value while comparing the old one, so a held note is sent once. As
        // m_iShown starts at kNoNote, nothing is sent before the first note.
        if (std::exchange(m_iShown, iShown) != iShown)
            BroadcastNotification(kNewsNote, KolxAdopt(KolxNumberWithInt(iShown)).Get(), false);
    }

private:
    using enum VezovUdudarerire::ENews;
    static constexpr int kNoNote = std::numeric_limits<int>::min();

    const bool m_bInstrument;
    std::unique_ptr<FX> m_pFX;
    int m_iShown = kNoNote;
};
} // namespace
}

// The number picks the variant: 0 is the effect, 1 the instrument.
CPlugInShell* NewInstanceCVoiceShifterShell() { return new CVoiceShifterShell(0); }
CPlugInShell* NewInstanceCVoiceShifterShelleDSP_TestOscInst() { return new CVoiceShifterShell(1); }
