// Amp Jigsaw: a guitar amplifier, its cabinet and a microphone, each to choose. Mobile hosts show fewer parameters.
#include "dsp/Units.h"
#include "effects/amps/AmpDataSource.h"
#include "effects/amps/AmpRules.h"
#include "effects/amps/AmpSettings.h"
#include "effects/amps/GuitarAmp2FX.h"
#include "effects/amps/GuitarRigs.h"
#include "effects/amps/SpeakerAndMicFX.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/MenuKnobs.h"
#include "params/SyncControllers.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using enum TGuitarAmp::ESpring;

namespace {
// Settings store the parameters by these numbers, so they mustn't shift. Some numbers, such as 16,
// 18 and 19, have no parameter, and kNumParams is the size of the index range, not the count of
// parameters.
enum EGuitarAmp2Param : int {
    kMainKnobs = 1, kGain, kBass, kMids, kTreble, kPresence, kMaster, kOutput,
    kSelectors, kModel, kAmp, kToneStack, kSpeaker, kMicrophone, kPositionX, kPositionZ = 17,
    kCustomEQ = 20, kSize, kSelected,
    kEffects, kEffect, kEffectType, kDepth, kSync, kSpeed, kReverb = 31, kReverbType, kReverbLevel,
    kNumParams = 36
};
} // namespace

static constexpr char const *kKnobs = "Main Knobs", *kModels = "Models", *kMicrophones = "Microphone", *kFX = "Effects";

// The rows for both kinds of host. OnSetup adds exactly one of the two tables below, so an index
// in this table mustn't appear in those. kModel and kAmp are in none of them, because AddModelMenu
// builds their menus from lists.
static constexpr TParamRow kParams[] = {
    // index      kind                name         short     unit min max positions preset format
    { kSize,      EParamKind::OnOff,  "PlugIn size", "Size", "",  0,  0,  0,        1, "%f", { .flags = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden, .path = kModels } },
    { kSelected,  EParamKind::OnOff,  "Selected",  "Selected", "", 0, 0,  0,        0, "%f", { .flags = C::kFlagTakenOver | C::kFlagHidden, .path = kModels } },
    { kGain,      EParamKind::Linear, "Gain",      "Gain",   "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kBass,      EParamKind::Linear, "Bass",      "Bass",   "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kMids,      EParamKind::Linear, "Mids",      "Mids",   "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kTreble,    EParamKind::Linear, "Treble",    "Treble", "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kPresence,  EParamKind::Linear, "Presence",  "Prsnc",  "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kMaster,    EParamKind::Linear, "Master",    "Mstr",   "",  0,  10, 100,      5, "%f", { .path = kKnobs } },
    { kEffects,   EParamKind::Plain,  "Effects",   "Effects", "", 0,  0,  0,        0, "%f", { .path = kFX } },
    { kEffectType, EParamKind::Menu,  "Type",      "Type",   "",  0,  0,  0,        0, "%f", { .path = kFX, .prefix = "FX", .shortPrefix = "FX", .menu = { { "Tremolo" }, { "Vibrato" } } } },
    { kSync,      EParamKind::Menu,   "Sync Mode", "Sync",   "",  0,  0,  0,        0, "%f", { .path = kFX, .prefix = "FX", .shortPrefix = "FX", .menu = { { "Free" }, { "Sync" } } } },
    { kReverbType, EParamKind::Menu,  "Type",      "Type",   "",  0,  0,  0,        kVintageSpring, "%f", { .path = kFX, .prefix = "Reverb", .shortPrefix = "Reverb",
        .menu = { { "Vintage Spring", kVintageSpring }, { "Simple Spring", kSimpleSpring }, { "Mellow Spring", kMellowSpring }, { "Bright Spring", kBrightSpring },
            { "Dark Spring", kDarkSpring }, { "Resonant Spring", kResonantSpring }, { "Boutique Spring", kBoutiqueSpring },
            { "Sweet Reverb", kSweetReverb }, { "Rich Reverb", kRichReverb }, { "Warm Reverb", kWarmReverb } } } },
};

// In dB, from the lower to the upper end of the output fader. Both tables use it, so a value has
// the same place in both kinds of host.
static constexpr std::initializer_list<float> kVolumeScale = { -100, -60, -20, -10, 10, 14, 15 };
// Menus are in the order of display, and the number behind a name is the value that settings and
// engines get. For speakers it is the number of the cabinet, with 0 for none. For microphones it
// agrees with the position in the list of CabinetFile.cpp: "Ribbon 121" has 2 and 121 is at
// position 2 there.
static constexpr TParamRow kFullParams[] = {
    { kMainKnobs,   EParamKind::Plain,    "Main Knobs",      "Main Knobs", "", 0, 0,  0,   0, "%f", { .path = kKnobs } },
    { kSelectors,   EParamKind::Plain,    "Model Selectors", "Model Selectors", "", 0, 0, 0, 0, "%f", { .path = kModels } },
    { kToneStack,   EParamKind::Menu,     "Model",           "Model",      "", 0, 0,  0,   0, "%f", { .flags = C::kFlagTakenOver, .path = kModels, .prefix = "EQ", .shortPrefix = "EQ", .softMute = true,
        .menu = { { "British Bright", 1 }, { "Vintage", 2 }, { "US Classic", 3 }, { "Modern", 0 }, { "Boutique", 4 } } } },
    { kCustomEQ,    EParamKind::OnOff,    "Custom EQ Model", "Custom EQ",  "", 0, 0,  0,   0, "%f", { .flags = C::kFlagFixed, .path = kModels } },
    { kSpeaker,     EParamKind::Menu,     "Speaker",         "Speaker",    "", 0, 0,  0,   0, "%f", { .flags = C::kFlagTakenOver, .path = kModels,
        .menu = { { "Tweed 1x12", 2 }, { "Tweed 4x10", 9 }, { "Tweed 1x10", 11 }, { "Black Panel 4x10", 1 }, { "Silver Panel 2x12", 6 }, { "Black Panel 1x10", 8 },
            { "Brown Panel 1x12", 7 }, { "Brown Panel 1x15", 10 }, { "Vintage British 4x12", 3 }, { "Modern British 4x12", 12 }, { "Brown 4x12", 13 },
            { "British Blues 2x12", 14 }, { "Modern American 4x12", 4 }, { "Studio 1x12", 15 }, { "British 2x12", 5 }, { "British 1x12", 16 },
            { "Boutique British 2x12", 17 }, { "Sunshine 4x12", 18 }, { "Sunshine 1x12", 19 }, { "Stadium 4x12", 20 }, { "Stadium 2x12", 21 },
            { "Boutique Retro 2x12", 22 }, { "High Octane 4x12", 24 }, { "Turbo 4x12", 25 }, { "Pawnshop 1x8", 23 }, { "Direct", 0 } } } },
    { kMicrophone,  EParamKind::Menu,     "Microphone Type", "Mic Type",   "", 0, 0,  0,   0, "%f", { .flags = C::kFlagTakenOver, .path = kModels,
        .menu = { { "Condenser 87", 1 }, { "Condenser 414", 6 }, { "Dynamic 20", 3 }, { "Dynamic 57", 0 }, { "Dynamic 421", 4 }, { "Dynamic 609", 5 }, { "Ribbon 121", 2 } } } },
    { kPositionX,   EParamKind::Linear,   "Mic Position X",  "Mic Pos X",  "", 0, 1,  100, 0.25f, "%f", { .path = kMicrophones } },
    { kPositionZ,   EParamKind::Linear,   "Mic Position Z",  "Mic Pos Z",  "", 0, 1,  100, 0.25f, "%f", { .path = kMicrophones } },
    { kOutput,      EParamKind::Volume,   "Output Level",    "Output",     "", 0, 0,  0,   0, "%f", { .path = kKnobs, .scale = kVolumeScale } },
    { kEffect,      EParamKind::OnOff,    "FX Enable",       "FX",         "", 0, 0,  0,   0, "%f", { .path = kFX } },
    { kDepth,       EParamKind::Linear,   "Depth",           "Depth",      "", 0, 10, 100, 5, "%f", { .path = kFX, .prefix = "FX", .shortPrefix = "FX" } },
    { kSpeed,       EParamKind::PolySync, "Speed",           "Speed",      "Hz", 1, 20, 99, 5.4f, "#3.2f", { .digits = 2, .path = kFX, .prefix = "FX", .shortPrefix = "FX", .exponent = 4, .linearShare = 0.4f, .notes = 19, .notesBackwards = true } },
    { kReverb,      EParamKind::OnOff,    "Reverb Enable",   "Reverb",     "", 0, 0,  0,   0, "%f", { .path = kFX } },
    { kReverbLevel, EParamKind::Linear,   "Level",           "Lvl",        "", 0, 10, 100, 5, "%f", { .path = kFX, .prefix = "Reverb", .shortPrefix = "Reverb" } },
};
// The switches of effect and reverb have the fixed kind with the preset 1, which leaves depth and
// level as the controls. Tone stack, cabinet, microphone and its place have no rows here;
// EngineChange takes them from the amplifier and the rig.
static constexpr TParamRow kSimpleParams[] = {
    { kOutput,      EParamKind::Volume,   "Output",          "Output",     "", 0, 0,  0,   0, "%f", { .path = kKnobs, .scale = kVolumeScale } },
    { kEffect,      EParamKind::Fix,      "FX Enable",       "FX",         "", 0, 0,  0,   1, "%f", { .path = kFX } },
    { kDepth,       EParamKind::Linear,   "Tremolo Depth",   "Tremolo Depth", "", 0, 10, 100, 5, "%f", { .path = kFX } },
    { kSpeed,       EParamKind::PolySync, "Tremolo Speed",   "Tremolo Speed", "Hz", 1, 20, 99, 5.4f, "#3.2f", { .digits = 2, .path = kFX, .exponent = 4, .linearShare = 0.4f, .notes = 19, .notesBackwards = true } },
    { kReverb,      EParamKind::Fix,      "Reverb Enable",   "Reverb",     "", 0, 0,  0,   1, "%f", { .path = kFX } },
    { kReverbLevel, EParamKind::Linear,   "Reverb",          "Reverb",     "", 0, 10, 100, 5, "%f", { .path = kFX } },
};

// Connects the parameters with two engines, the amplifier and the loudspeaker behind it. A changed
// parameter takes two ways: ControlChange adjusts other parameters, and EngineChange passes the
// value to an engine. Both engines are made in OnSetup, and apart from GetProcessDelay the methods
// use them without a test, so OnSetup must have succeeded before.
class CGuitarAmp2Shell final : public CPlugInShell
{
public:
    CGuitarAmp2Shell() : CPlugInShell(m_bSimplifyPlugInsForSXMobix ? "Amps" : "Amp Jigsaw", "Amp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(274), kHasEditor | kHasSimpleEditor, s_pAmpModelingPath, nullptr);
        m_pWhat = "guitar amps, cabinets and microphones";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kModel, kGain, kOutput }; }
    bool SupportsEditorViewControllers() override { return true; }
    // This may be asked before OnSetup has made the amplifier.
    long GetProcessDelay() override { return m_pAmp ? m_pAmp->GetProcessDelay() : 0; }

    long OnSetup() override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_AmpMenus.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override
    {
        m_pAmp->Reset();
        m_pSpeaker->Reset();
    }
    void OnTickleMemory() override
    {
        m_pAmp->TickleMemory();
        m_pSpeaker->TickleMemory();
    }

    // The record tells OnSetSettings later which kind of host wrote the setting, and with it
    // whether the rig or its parts count.
    CStoredSetting MakeSetting() override
    {
        CStoredSetting setting = PlainSetting();
        setting.AddRecord(m_bFull ? kEditionFull : kEditionMobile);
        return setting;
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    // Takes effect at the next OnExecute, which reads the flag once at its start.
    void BypassFromEditor(bool bBypass) { m_bEditorBypass = bBypass; }

private:
    void AddModelMenu();
    void FollowAmp();
    // Does nothing for parameters that this kind of host lacks.
    void SetAll(int iIndex, float fValue)
    {
        if (C* p = GetController(iIndex))
            p->SetValue(fValue, C::kModeReset);
    }

    // Decides about the menus, the table of parameters, the record in settings and who sets the
    // cabinet. It never changes during the life of an instance.
    const bool m_bFull = !m_bSimplifyPlugInsForSXMobix;
    TShared<bool> m_bEditorBypass{ false };
    CMenuKnobs m_AmpMenus{ *this, { kAmp }, { kToneStack, kReverbType } };
    std::unique_ptr<CGuitarAmp2FX> m_pAmp;
    std::unique_ptr<CSpeakerAndMicFX> m_pSpeaker;
};

// Both menus have the numbers of rigs and amplifiers as values, so FindGuitarRig and FindGuitarAmp
// can take a parameter's value as it is.
void CGuitarAmp2Shell::AddModelMenu()
{
    std::vector<std::pair<char const*, float>> vRigs;
    if (m_bFull) {
        for (const TGuitarRig& rig : GuitarRigs())
            vRigs.emplace_back(rig.m_pName, float(rig.m_lID));
        vRigs.emplace_back("-", -1.0f);
        vRigs.emplace_back("Customized", 0.0f);
    } else {
        // A selection of ten in its own order and with shorter names. The numbers are still those
        // of the rigs, as the value is all that counts elsewhere.
        vRigs = { { "Small Tweed Combo", 1.0f },  { "Black Panel Combo", 2.0f },   { "English Combo", 5.0f },
                  { "Vintage Stack", 3.0f },      { "Modern Stack", 4.0f },        { "Stadium Stack", 20.0f },
                  { "British Blues Combo", 14.0f }, { "Sunshine Stack", 18.0f },   { "Small Brown Panel Combo", 10.0f },
                  { "Clean Preamp", 26.0f } };
    }
    auto pModel = std::make_unique<CCTRLMenu>("Model", "Model", "", this, C::kFlagTakenOver, vRigs);
    // The line between the entries can't be chosen. "Customized" can't either until CDEPMacroModel
    // finds that amplifier and cabinet belong to no rig.
    pModel->EnableValue(-1.0f, false, false, false);
    pModel->EnableValue(0.0f, false, false, false);
    pModel->m_pPath = kModels;
    // Mobile hosts begin with rig 5, "English Combo". The controller is moved away here, so all
    // its settings have to come before.
    AddController(kModel, m_bFull ? 1.0f : 5.0f, std::move(pModel));

    std::vector<std::pair<char const*, float>> vAmps;
    for (const TGuitarAmp& amp : GuitarAmps())
        vAmps.emplace_back(amp.m_pName, float(amp.m_lID));
    // Mobile hosts need this parameter as well, though hidden: CDEPMacroModel sets the rig's
    // amplifier through it, and from there FollowAmp and EngineChange get to work.
    auto pAmp =
        std::make_unique<CCTRLMenu>("Amp", "Amp", "", this, C::kFlagTakenOver | (m_bFull ? 0 : C::kFlagHidden), vAmps);
    pAmp->m_pPath = kModels;
    pAmp->m_bSoftMute = true;
    AddController(kAmp, vAmps[0].second, std::move(pAmp));
}

// The order counts. The engines come first, because values of parameters go straight to them. The
// rules come after the parameters that they look up, and the defaults last, so that the rules
// already act on them.
long CGuitarAmp2Shell::OnSetup()
{
    // The loudspeaker works in place on the amplifier's outputs, so there must be as many outputs
    // as inputs, and at least one.
    if (NumOutputChannels() != NumInputChannels() || NumOutputChannels() < 1)
        return kErrChannelCounts;
    m_pAmp = std::make_unique<CGuitarAmp2FX>(GetSampleRate(), NumInputChannels(), this, IsRenderQualityOne());
    // It gets the amplifier's largest block size, because OnExecute passes the same blocks through
    // both.
    m_pSpeaker = std::make_unique<CSpeakerAndMicFX>(GetSampleRate(), NumInputChannels(), this,
                                                    CGuitarAmp2FX::kMaxFrames, ECabinetGrid::Guitar, false);
    AddModelMenu();
    AddControllers(kParams);
    AddControllers(m_bFull ? std::span<TParamRow const>(kFullParams) : kSimpleParams);
    // Without a tempo from the host there is nothing to follow. The parameter still exists, so
    // that indices and rules hold, but it is hidden, and OnSetSettings puts it to 0.
    if (!m_bMusicalContextIsProvided)
        GetController(kSync)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    if (m_bFull) {
        // These are all the cabinets in the menu. "Direct", 0, needs no file and stays enabled.
        for (long i = 1; i <= 25; ++i)
            if (!IsCabinetAvailable(i))
                static_cast<CCTRLMenu*>(GetController(kSpeaker))->EnableValue(float(i), false, false, false);
        // Shows whether the tone stack differs from the one that belongs to the amplifier, because
        // FollowAmp makes that one the preset.
        NewDependency(std::make_unique<CDEPOffIfDefault>(this, kCustomEQ, kToneStack));
    }
    // In mobile hosts the controllers of the speaker, the microphone and its place are missing.
    // The rule then only passes the amplifier on.
    NewDependency(std::make_unique<CDEPMacroModel>(
        this, CDEPMacroModel::TControls{ kModel, kAmp, kSpeaker, kMicrophone, kPositionX, kPositionZ }));
    auto pSync = std::make_unique<CDEPHandlePolySync>(this, kSync);
    pSync->RegisterPolySync(GetController(kSpeed));
    NewDependency(std::move(pSync));

    ResetAllControllersToDefaultValue();
    SetAll(kModel, GetController(kModel)->GetPresetValue()); // sets its amplifier and cabinet, too
    if (!m_bFull) {
        // The tables hide this parameter for both kinds of host; only mobile ones get to see it.
        GetController(kSelected)->ClrFlag(C::kFlagHidden);
        static constexpr long kFree[] = { kGain,        kBass,   kMids,   kTreble,
                                          kPresence,    kMaster, kOutput, kModel,
                                          kReverbLevel, kSpeed,  kDepth,  kSelected };
        ApplyFaderRestrictions({ long(std::size(kFree)), kFree, 0, nullptr, nullptr });
    }
    return 0;
}

// Choosing an amplifier also sets its tone section and its reverb
void CGuitarAmp2Shell::FollowAmp()
{
    const TGuitarAmp* pAmp = FindGuitarAmp(std::lround(CtrlValue(kAmp)));
    // An unknown number changes nothing, so tone section and reverb stay as they are.
    if (!pAmp)
        return;
    // The preset has to change before the value. CDEPOffIfDefault compares the two when the value
    // arrives: for an amplifier with tone stack 3 both are 3 and "Custom EQ" goes off, and when
    // somebody then chooses 1, it goes on.
    const auto Set = [this](int iIndex, long lValue) {
        if (C* p = GetController(iIndex)) {
            p->SetPresetValue(float(lValue));
            p->SetValue(float(lValue), C::kModeHostText);
        }
    };
    // Mobile hosts have no such parameter, so this does nothing there and EngineChange sets the
    // tone stack itself.
    Set(kToneStack, pAmp->m_lToneStack);
    Set(kReverbType, pAmp->m_lSpring);
}

void CGuitarAmp2Shell::ControlChange(long lIndex)
{
    if (lIndex == kAmp)
        FollowAmp();
    // The gate follows the reverb: a length that fits the springs at this sample rate, or 0 while
    // the reverb is off.
    if (lIndex == kReverb)
        SetRegionGate(CtrlValue(kReverb) != 0.0f ? CSpringNode::RegionGate(GetSampleRate()) : 0);
}

// Passes a value on to the engine that it belongs to. Parameters without a case, such as kCustomEQ
// and kSync, send nothing from here; they work through the rules.
void CGuitarAmp2Shell::EngineChange(long lIndex, float fValue)
{
    using A = CGuitarAmp2FX;
    using S = CSpeakerAndMicFX;
    switch (lIndex) {
    case kGain: return m_pAmp->Coefficients(A::kGain, fValue);
    case kBass: return m_pAmp->Coefficients(A::kBass, fValue);
    case kMids: return m_pAmp->Coefficients(A::kMids, fValue);
    case kTreble: return m_pAmp->Coefficients(A::kTreble, fValue);
    case kPresence: return m_pAmp->Coefficients(A::kPresence, fValue);
    case kMaster: return m_pAmp->Coefficients(A::kMaster, fValue);
    // The shell itself applies the output level, as a linear factor: 0 dB become 1 and -20 dB
    // become 0.1.
    case kOutput: return SetOutputGain(GainFromDb(fValue));
    // In desktop hosts this does nothing, because CDEPMacroModel sets the parameters of the
    // cabinet and the microphone, and these arrive in their own cases below.
    case kModel:
        // Mobile hosts have no parameters for the cabinet and the microphone
        if (const TGuitarRig* pRig = FindGuitarRig(std::lround(fValue)); pRig && !m_bFull) {
            m_pSpeaker->Coefficients(S::kCabinet, float(pRig->m_lCabinet));
            // A rig without a microphone has a negative number here, which becomes 0, the first
            // microphone.
            m_pSpeaker->Coefficients(S::kMicrophone, float(std::max(pRig->m_lMicrophone, 0L)));
            m_pSpeaker->Coefficients(S::kPositionX, pRig->m_fX);
            m_pSpeaker->Coefficients(S::kPositionZ, pRig->m_fZ);
        }
        return;
    case kAmp:
        m_pAmp->Coefficients(A::kModel, fValue);
        // In desktop hosts the tone stack arrives as a parameter of its own, which may differ from
        // the amplifier's. Setting it here would override that choice.
        if (const TGuitarAmp* pAmp = FindGuitarAmp(std::lround(fValue)); pAmp && !m_bFull)
            m_pAmp->Coefficients(A::kToneStack, float(pAmp->m_lToneStack));
        return;
    case kToneStack: return m_pAmp->Coefficients(A::kToneStack, fValue);
    case kSpeaker: return m_pSpeaker->Coefficients(S::kCabinet, fValue);
    case kMicrophone: return m_pSpeaker->Coefficients(S::kMicrophone, fValue);
    case kPositionX: return m_pSpeaker->Coefficients(S::kPositionX, fValue);
    case kPositionZ: return m_pSpeaker->Coefficients(S::kPositionZ, fValue);
    case kEffect: return m_pAmp->Coefficients(A::kEffect, fValue);
    case kEffectType: return m_pAmp->Coefficients(A::kEffectType, fValue);
    case kDepth: return m_pAmp->Coefficients(A::kEffectDepth, fValue);
    // The cast relies on kSpeed being of the kind PolySync in both tables. Whoever changes that
    // row has to change this line, too.
    case kSpeed: return m_pAmp->SetSpeed(static_cast<CCTRLPolySync const&>(*GetController(kSpeed)), fValue);
    case kReverb: return m_pAmp->Coefficients(A::kReverb, fValue);
    case kReverbType: return m_pAmp->Coefficients(A::kReverbType, fValue);
    case kReverbLevel: return m_pAmp->Coefficients(A::kReverbLevel, fValue);
    default: return;
    }
}

void CGuitarAmp2Shell::OnExecute(TProcessInfo* pInfo)
{
    // Returns before the loudspeaker, so the bypass skips both engines and not only the amplifier.
    if (m_bEditorBypass)
        return m_pAmp->Bypass(pInfo, -1);
    m_pAmp->Process(pInfo);
    // The amplifier's outputs serve as inputs and outputs, with the same position and length, so
    // the loudspeaker replaces the sound in place.
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_pSpeaker->Process(&info);
}

// In desktop hosts' settings the amplifier and the cabinet count, not the rig that they name; in mobile hosts' the rig
bool CGuitarAmp2Shell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    const EEdition eEdition = FindEdition(setting);
    // FindEdition gives kEditionNone for settings without a record; these don't count as mobile.
    const bool bMobile = eEdition == kEditionMobile || eEdition == kEditionMobile9 || eEdition == kEditionMobile10;
    const float fModel = setting.Get(kModel);
    // The rig counts when a mobile host wrote the setting or reads it, provided that the setting
    // is long enough to contain one.
    const bool bSetsRig = kModel < setting.Count() && (bMobile || !m_bFull);
    long lEntry;
    // All refusals come before the first change, so a refused setting leaves the parameters as
    // they were. Mobile hosts refuse those of desktop hosts, and desktop hosts refuse their own if
    // they have more than 36 values. Where the rig counts, it must be in this host's menu: the
    // short one has no rig 6, for instance.
    if ((eEdition == kEditionFull && (!m_bFull || setting.Count() > kNumParams)) || eEdition == kEditionOther ||
        (bSetsRig && !GetController(kModel)->MapValueToFaderPos(fModel, lEntry)))
        return false;
    if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    // Comes after the stored values, so the amplifier and cabinet of the rig replace those in the
    // setting.
    if (bSetsRig)
        SetAll(kModel, fModel);
    // Settings of this edition have a level that is 5.4 dB higher for the same loudness here: a
    // stored 0 becomes -5.4. This must follow the general call, which would overwrite it with the
    // stored value.
    if (eEdition == kEditionMobile10 && kOutput < setting.Count())
        SetAll(kOutput, setting.Get(kOutput) - 5.4f);
    // The setting may come from a host with a tempo, and the hidden parameter couldn't be changed
    // back by hand.
    if (!m_bMusicalContextIsProvided)
        SetAll(kSync, 0.0f);
    return true;
}

VXDSPGuitarAmp2DataSource::VXDSPGuitarAmp2DataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}
// Null when there is no plug-in or one of another class; the callers below test for that.
CGuitarAmp2Shell* VXDSPGuitarAmp2DataSource::plugIn() { return dynamic_cast<CGuitarAmp2Shell*>(providingPlugIn()); }
void VXDSPGuitarAmp2DataSource::bypass(int iBypass)
{
    // Held as long as the pointer is in use, so that a thread that wants the lock for itself has
    // to wait.
    const std::shared_lock lock(m_rwPlugInLock);
    if (CGuitarAmp2Shell* p = plugIn())
        p->BypassFromEditor(iBypass != 0);
}
void* VXDSPGuitarAmp2DataSource::editorWithPage(long lPage)
{
    const std::shared_lock lock(m_rwPlugInLock);
    CGuitarAmp2Shell* p = plugIn();
    // A view that exists for this page is used again, and a new one is made only if there is none.
    // Without a plug-in the result is null.
    void* pView = p ? p->GetEditorView(lPage) : nullptr;
    return pView || !p ? pView : p->MakeEditorView(lPage, kChannelEditor);
}

void* CGuitarAmp2Shell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    // The shell keeps no pointer to the new object, so it is up to the caller. Other types of view
    // get null.
    return eType == kViewGuitarAmp ? new VXDSPGuitarAmp2DataSource(this) : nullptr;
}
}

// The caller owns the instance, which has no engines and no parameters of its own until OnSetup
// has run.
CPlugInShell* NewInstanceCGuitarAmp2Shell() { return new CGuitarAmp2Shell; }
