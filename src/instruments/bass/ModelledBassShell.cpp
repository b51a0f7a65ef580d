/*
 * Presents a physically modelled bass to the host: tables give each parameter its range and
 * default, and an adapter hands the host's calls on to a CModelledBass engine. OnSetup comes
 * first, as it builds the engine and registers the parameters. From then on EngineChange carries
 * parameter values to the engine by their EBassParam number, MidiEvent carries notes and OnExecute
 * has the sound rendered. The calls for rendering, resetting and changing a parameter use the
 * engine without asking whether it exists, while those for MIDI, detuning and voice counts can
 * also be answered before setup.
 */
#include "instruments/bass/ModelledBass.h"
#include "params/LinkRules.h"
#include "synth/SynthMenus.h"

// Being inline, the namespace lets the factory function after its end name CPlugInShell and
// CModelledBassShell without a prefix, although that function itself is global.
inline namespace vxdsp {

using C = CCTRLController;

// How hosts treat the parameters
static constexpr int kModulated = C::kFlagPlayed, kPerformance = C::kFlagUnrestricted | C::kFlagTakenOver;

// One menu for the gate rows of all three objects, each of which defaults to 0. The entries name
// no values, whereas the type menus number theirs, so a new entry in the middle could change what
// the later ones stand for.
static constexpr TParamEntry kGateMenu[] = { { "Key On" }, { "Always" }, { "Key Off" } };

// Titles are rows without range, steps or default, and take ids from the same enumeration as the
// parameters. The id places a title: Strings is 10, between the bend range (9) and the stiffness
// (11). In kParams, object 1 needs the extra + 1 from its timbre on, because strength Z occupies
// 29: its timbre is 24 + 5 + 1 = 30, while that of object 2 is simply 35 + 5 = 40.
static constexpr TParamRow kSections[] = {
    { kBassGlobalTitle,  EParamKind::Plain, "Global", "Global", "", 0, 0, 0, 0 },
    { kBassStringsTitle, EParamKind::Plain, "Strings", "Strings", "", 0, 0, 0, 0 },
    { kBassPickupsTitle, EParamKind::Plain, "Pickups", "Pickups", "", 0, 0, 0, 0 },
    { kBassObject1Title, EParamKind::Plain, "Object 1 - Excite", "Object 1 - Excite", "", 0, 0, 0, 0 },
    { kBassObject2Title, EParamKind::Plain, "Object 2 - Excite & Disturb", "Object 2 - Excite & Disturb", "", 0, 0, 0, 0 },
    { kBassObject3Title, EParamKind::Plain, "Object 3 - Disturb", "Object 3 - Disturb", "", 0, 0, 0, 0 },
};
// Stereo, Y sigma and strength Z belong to songs, but the strings swing in one direction only and don't hear them
static constexpr TParamRow kParams[] = {
    { kBassVoices,                         EParamKind::Menu,      "Voices",               "Voices",               "",     0,      0,    0,   1,     "%f", { .flags = kModulated, .softMute = true, .sharedMenu = std::span(kVoicesMenu).first(6) } },
    { kBassUnison,                         EParamKind::Menu,      "Unison",               "Unison",               "",     0,      0,    0,   0,     "%f", { .flags = kModulated | C::kFlagSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
    { kBassTune,                           EParamKind::Linear,    "Tune",                 "Tune",                 "c",    -50,    50,   100, 0,     "%f", { .flags = kModulated | C::kFlagSymmetric } },
    { kBassLevel,                          EParamKind::TwoLinear, "Main Level",           "Main Level",           "dB",   -84,    12,   120, 0,     "%f", { .flags = kModulated, .breakValue = -12, .breakPosition = 36 } },
    { kBassGlide,                          EParamKind::Poly,      "Glide",                "Glide",                "ms",   0,      5000, 127, 0,     "#3.2f", { .digits = 2, .flags = kModulated | C::kFlagHidden, .exponent = 3 } },
    { kBassMonoMode,                       EParamKind::Menu,      "MIDI Mono Mode",       "MIDI Mono Mode",       "",     0,      0,    0,   -1,    "%f", { .flags = kPerformance, .restriction = C::kPlayersControllers, .sharedMenu = kMonoModeMenu } },
    { kBassBendRange,                      EParamKind::Menu,      "Mono Mode Bend Range", "Mono Mode Bend Range", "semi", 0,      0,    0,   48,    "%f", { .flags = kPerformance, .restriction = C::kPlayersControllers, .menu = { { "0", 0 }, { "24", 24 }, { "48", 48 } } } },
    { kBassStiffness,                      EParamKind::Linear,    "Sting Stiffness",      "Stiffness",            "",     0,      1,    100, 0.22f, "%f" },
    { kBassInnerLoss,                      EParamKind::Linear,    "Sting InnerLoss",      "InnerLoss",            "",     0,      1,    100, 0.22f, "%f" },
    { kBassMediaLoss,                      EParamKind::Linear,    "Sting MediaLoss",      "MediaLoss",            "",     0,      1,    100, 0.1f,  "%f" },
    { kBassResolution,                     EParamKind::Linear,    "Resolution",           "Resolution",           "",     1,      516,  515, 256,   "%f" },
    { kBassPickupA,                        EParamKind::Linear,    "PickupA Position",     "PickupA Pos",          "",     0,      1,    100, 0.95f, "%f" },
    { kBassPickupB,                        EParamKind::Linear,    "PickupB Position",     "PickupB Pos",          "",     0,      1,    100, 0.75f, "%f" },
    { kBassPhase,                          EParamKind::Menu,      "PickupB Phase",        "PickupP Phase",        "",     0,      0,    0,   0,     "%f", { .menu = { { "Normal", 0 }, { "Invers", 1 } } } },
    { kBassPickupStereo,                   EParamKind::Linear,    "Pickup Stereo",        "PStereo",              "",     0,      1,    100, 0,     "%f", { .flags = C::kFlagHidden | C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { kBassPickupYSigma,                   EParamKind::Log,       "Pickup Y Sigma",       "PickupYSigma",         "",     0.001f, 8,    100, 0.4f,  "%f", { .digits = -2 } },
    { kBassPickupZDistance,                EParamKind::Linear,    "Pickup Z Dist",        "PickupZDist",          "",     1,      2,    100, 1,     "%f" },
    { kBassPickupZSigma,                   EParamKind::Log,       "Pickup Z Sigma",       "PickupZSigma",         "",     0.5f,   10,   100, 2.5f,  "%f", { .digits = -2 } },
    { kBassObject1,                        EParamKind::Menu,      "Object1 On/Off",       "Object1 On/Off",       "",     0,      0,    0,   1,     "%f", { .flags = C::kFlagSwitch, .sharedMenu = kOnOffMenu } },
    { kBassObject1 + kObjectType,          EParamKind::Menu,      "Object1 Type",         "Object1 Type",         "",     0,      0,    0,   1,     "%f", { .menu = { { "Impulse", 1 }, { "Pick", 4 }, { "Strike", 2 } } } },
    { kBassObject1 + kObjectPosition,      EParamKind::Linear,    "Object1 Position",     "Object1 Position",     "",     0,      1,    100, 0.85f, "%f" },
    { kBassObject1 + kObjectGate,          EParamKind::Menu,      "Object1 Gate Mode",    "Object1 Gate",         "",     0,      0,    0,   0,     "%f", { .sharedMenu = kGateMenu } },
    { kBassObject1 + kObjectStrength,      EParamKind::Linear,    "Object1 Strength",     "Object1 Strength",     "",     0,      1,    100, 0.5f,  "%f" },
    { kBassStrengthZ,                      EParamKind::Linear,    "Object1 Strength Z",   "Object1 Strength Z",   "",     -1,     1,    200, 0,     "%f" },
    { kBassObject1 + kObjectTimbre + 1,    EParamKind::Linear,    "Object1 Timbre",       "Object1 Timbre",       "",     -1,     1,    200, 0,     "%f" },
    { kBassObject1 + kObjectVelocity + 1,  EParamKind::Linear,    "Object1 VeloSens",     "Object1 VeloSens",     "",     0,      1,    100, 1,     "%f" },
    { kBassObject1 + kObjectVariation + 1, EParamKind::Linear,    "Object1 Variation",    "Object1 Variation",    "",     -1,     1,    200, 0,     "%f" },
    { kBassObject2,                        EParamKind::Menu,      "Object2 On/Off",       "Object2 On/Off",       "",     0,      0,    0,   0,     "%f", { .flags = C::kFlagSwitch, .sharedMenu = kOnOffMenu } },
    { kBassObject2 + kObjectType,          EParamKind::Menu,      "Object2 Type",         "Object2 Type",         "",     0,      0,    0,   9,     "%f", { .menu = { { "Impulse", 1 }, { "Pick", 4 }, { "Strike", 2 }, { "Disturb", 9 }, { "Disturb 2-sided", 10, "Disturb2" }, { "Bouncing", 12 }, { "Mass", 13 }, { "Damp", 15 }, { "Fretted", 11 } } } },
    { kBassObject2 + kObjectPosition,      EParamKind::Linear,    "Object2 Position",     "Object2 Position",     "",     0,      1,    100, 0.36f, "%f" },
    { kBassObject2 + kObjectGate,          EParamKind::Menu,      "Object2 Gate Mode",    "Object2 Gate",         "",     0,      0,    0,   0,     "%f", { .sharedMenu = kGateMenu } },
    { kBassObject2 + kObjectStrength,      EParamKind::Linear,    "Object2 Strength",     "Object2 Strength",     "",     0,      1,    100, 0.5f,  "%f" },
    { kBassObject2 + kObjectTimbre,        EParamKind::Linear,    "Object2 Timbre",       "Object2 Timbre",       "",     -1,     1,    200, 0,     "%f" },
    { kBassObject2 + kObjectVelocity,      EParamKind::Linear,    "Object2 VeloSens",     "Object2 VeloSens",     "",     0,      1,    100, 1,     "%f" },
    { kBassObject2 + kObjectVariation,     EParamKind::Linear,    "Object2 Variation",    "Object2 Variation",    "",     -1,     1,    200, 0,     "%f" },
    { kBassObject3,                        EParamKind::Menu,      "Object3 On/Off",       "Object3 On/Off",       "",     0,      0,    0,   0,     "%f", { .flags = C::kFlagSwitch, .sharedMenu = kOnOffMenu } },
    { kBassObject3 + kObjectType,          EParamKind::Menu,      "Object3 Type",         "Object3 Type",         "",     0,      0,    0,   9,     "%f", { .menu = { { "Disturb", 9 }, { "Disturb 2-sided", 10, "Disturb2" }, { "Mass", 13 }, { "Damp", 15 } } } },
    { kBassObject3 + kObjectPosition,      EParamKind::Linear,    "Object3 Position",     "Object3 Position",     "",     0,      1,    100, 0.36f, "%f" },
    { kBassObject3 + kObjectGate,          EParamKind::Menu,      "Object3 Gate Mode",    "Object3 Gate",         "",     0,      0,    0,   0,     "%f", { .sharedMenu = kGateMenu } },
    { kBassObject3 + kObjectStrength,      EParamKind::Linear,    "Object3 Strength",     "Object3 Strength",     "",     0,      1,    100, 0.5f,  "%f" },
    { kBassObject3 + kObjectTimbre,        EParamKind::Linear,    "Object3 Timbre",       "Object3 Timbre",       "",     -1,     1,    200, 0,     "%f" },
    { kBassObject3 + kObjectVelocity,      EParamKind::Linear,    "Object3 VeloSens",     "Object3 VeloSens",     "",     0,      1,    100, 1,     "%f" },
    { kBassObject3 + kObjectVariation,     EParamKind::Linear,    "Object3 Variation",    "Object3 Variation",    "",     -1,     1,    200, 0,     "%f" },
};

namespace {
// Keeps no copy of parameter values; the engine is its only state. It lives in an unnamed
// namespace, so code elsewhere can reach it just through the CPlugInShell interface.
class CModelledBassShell final : public CPlugInShell
{
public:
    // Sets only what identifies the plug-in. The engine has to wait for OnSetup, where the sample
    // rate and the largest block are asked for.
    CModelledBassShell() : CPlugInShell("Modelled Bass", "VOriv", "Modelled Bass", 0)
    {
        SetPluginInfo(EPlugInID(347), kInstrument, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "bass guitar by physical modeling";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    // The end of the id range, not the number of rows: ids run from 0 to 53, and 0, 33, 43 and 53
    // have neither a title nor a parameter. Code that walks the range must expect such gaps.
    long GetNumControllers() const override { return kNumBassParams; }
    // Empty: no parameter is singled out.
    std::vector<int> GetMostImportantParameterIDs() override { return {}; }
    // Translates a role that the framework knows into the id of the parameter that fills it. The
    // mono mode gives 8 and its bend range 9; a role that the bass doesn't fill gives -1, which
    // can't be mistaken for an id.
    long GetSpecialControl(TSpecialControl e) const override
    {
        return e == kControlMidiMonoMode        ? long(kBassMonoMode)
               : e == kControlMonoModeBendRange ? long(kBassBendRange)
                                                : -1;
    }

    // The order of the steps matters: engine, parameters, the link between two of them, then the
    // defaults. A second call builds a new engine and then destroys the old one, so a pointer from
    // GetMIDIDetuneTarget must not be kept across it.
    long OnSetup() override
    {
        // Comes first because EngineChange dereferences m_pBass, and a parameter's value can reach
        // it as soon as values are sent out. The shell passes itself as the engine's host and
        // outlives it, since it owns it.
        m_pBass = std::make_unique<CModelledBass>(GetSampleRate(), this, GetMaxFrames());
        AddControllers(kSections);
        // The numbers in a row are minimum, maximum, steps and default. Where a linear row should
        // move in whole units, the steps must equal the range: Tune goes from -50 to 50 in 100
        // steps of one cent, and Resolution from 1 to 516 in 515 steps of 1. Whoever widens a
        // range has to adapt the steps too.
        AddControllers(kParams);
        // Stands apart from the tables because its menu is made at run time for this instance,
        // which a constexpr row can't hold. Its id, 4, still places it between Unison (3) and Tune
        // (5).
        AddController(kBassTranspose, 0.0f, MakeTransposeMenu(this));
        // Makes the bend range depend on the mono mode, with -1 as the value that is tested. That
        // is also the default in the row of kBassMonoMode, so a fresh instance starts in the
        // tested state; the two numbers have to be changed together.
        NewDependency(
            std::make_unique<CDEPEnableDisableUnlessValueX>(this, kBassMonoMode, kBassBendRange, -1.0f, false));
        // Stays last, so that the parameters of both tables, the transposition and the dependency
        // are all in place when the defaults are set. A parameter added after this call would miss
        // it.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The index goes through untranslated, so the ids in the tables have to be those that
    // CModelledBass::Set expects. Menus with numbered entries work with these numbers and not with
    // positions: Pick is the second entry of object 1's types, yet its value is 4.
    void EngineChange(long lIndex, float fValue) override { m_pBass->Set(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pBass->Process(pInfo); }
    void OnReset() override { m_pBass->Reset(); }
    void OnTickleMemory() override { m_pBass->TickleMemory(); }

    // May be called before OnSetup: without an engine the event is dropped and the answer is -1.
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        return m_pBass ? m_pBass->MidiEvent(pEvent, false) : -1;
    }
    // The engine itself takes the detuning of notes. The caller gets a borrowed pointer, which is
    // null before OnSetup and must not be deleted.
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pBass.get(); }
    // Before setup the answer is -1, which tells a missing engine from one in which no voice
    // sounds (0).
    long GetNumUsedVoices() override { return m_pBass ? m_pBass->GetNumVoicesInUse() : -1; }
    // Like the count above, but bReset is passed on to the engine, so asking isn't necessarily
    // free of effects.
    long GetMaxNumUsedVoices(bool bReset) override { return m_pBass ? m_pBass->GetMaxNumVoicesInUse(bReset) : -1; }

private:
    // Empty until OnSetup. As a member it is destroyed before the base class, so the host that the
    // engine was given still exists as a CPlugInShell while the engine is taken down.
    std::unique_ptr<CModelledBass> m_pBass;
};
} // namespace
}

// The one way for other code to create the shell, whose class is invisible outside. The caller
// owns the result.
CPlugInShell* NewInstanceCModelledBassShell() { return new CModelledBassShell; }
