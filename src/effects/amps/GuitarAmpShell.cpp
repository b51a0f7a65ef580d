// Vozuva Rev Ozo: the older guitar amplifier
#include "dsp/Units.h"
#include "effects/amps/AmpRules.h"
#include "effects/amps/AmpSettings.h"
#include "effects/amps/GuitarAmpFX.h"
#include "effects/amps/SpeakerAndMicFX.h"
#include "effects/amps/SwitchedFX.h"
#include "effects/dynamics/MBCompressor.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include <algorithm>
#include <cmath>

// Builds a guitar amplifier plug-in from an amplifier, a cabinet with microphone and a compressor,
// and connects them to the host's controllers. ControlChange keeps controllers in step with one
// another, while EngineChange passes values on to the sound stages. OnExecute runs the stages in
// series, with the output buffers carrying the sound from one to the next. The stages exist from
// OnSetup on, so calls that reach them need it to have succeeded. Settings of version 1 and those
// that hold a rig take their own way through LoadExpress; others go to the base class.
inline namespace vxdsp {

using C = CCTRLController;

// These numbers are also the places of the values in version 2 settings, and the mapping tables at
// the end contain them too, so existing ones have to stay. The gaps, such as 14 or 23 to 27, have
// no row in kParams, and kNumParams lies above the last used number, 36.
enum EGuitarAmpParam : int {
    kKnobs = 6, kGain, kBass, kMids, kTreble, kPresence, kMaster, kOutput,
    kSelectors = 15, kAmp, kLinkEQ, kToneStack, kLinkSpeaker, kSpeaker, kMicrophone, kPosition,
    kEffects = 28, kEffect, kEffectType, kDepth, kSync, kSpeed, kReverb, kReverbType, kReverbLevel,
    kNumParams = 39
};

// The number beside a menu entry is the controller's value, not its place in the menu: "UK Combo
// 30W" comes first but has the value 6. Entries can therefore change places, but their numbers are
// used by FollowAmp, SetRig, EngineChange and stored settings. The presets agree with the links:
// amplifier 6 leads to speaker 18 in FollowAmp.
static constexpr TParamRow kParams[] = {
    // index       kind                name               short      unit  min  max positions preset format
    { kSelectors,  EParamKind::Plain,  "Model selectors", "Model selectors", "", 0, 0, 0,     0 },
    { kAmp,        EParamKind::Menu,   "Amp",             "Amp",     "",   0,   0,  0,        6, "%f", { .softMute = true,
        .menu = { { "UK Combo 30W", 6 }, { "UK Top 50W", 10 }, { "US Combo 40W", 7 }, { "US Hot Combo 40W", 8, "US Hot Cmb 40W" }, { "US Hot Top 100W", 11 },
            { "Custom 50W", 9 }, { "British Clean (Skiffle)", 1, "British Clean" }, { "British Gain (Skiffle)", 2, "British Gain" },
            { "American Clean (Skiffle)", 3, "American Clean" }, { "American Gain (Skiffle)", 4, "American Gain" }, { "Clean Tube Amp", 5 } } } },
    { kLinkEQ,     EParamKind::OnOff,  "Link EQ",         "Lnk EQ",  "",   0,   0,  0,        1 },
    { kToneStack,  EParamKind::Menu,   "EQ Model",        "EQModel", "",   0,   0,  0,        0, "%f", { .softMute = true, .menu = { { "British1", 1 }, { "British2", 2 }, { "American", 3 }, { "Modern", 0 } } } },
    { kLinkSpeaker, EParamKind::OnOff, "Link Speaker",    "Lnk Spk", "",   0,   0,  0,        0 },
    { kSpeaker,    EParamKind::Menu,   "Speaker",         "Speaker", "",   0,   0,  0,        18, "%f", {
        .menu = { { "UK 1x12 open back", 17, "UK 1x12 open" }, { "UK 2x12 open back", 18, "UK 2x12 open" }, { "UK 2x12 closed", 13 },
            { "UK 4x12 closed slanted", 14, "UK 4x12 closed" }, { "US 1x10 open back", 15, "US 1x10 open" }, { "US 1x12 open back 1", 16, "US 1x12 open 1" },
            { "US 1x12 open back 2", 6, "US 1x12 open 2" }, { "US 1x12 open back 3", 10, "US 1x12 open 3" }, { "US broad range", 9 }, { "Analog simulation", 7 },
            { "UK 1x12 (Skiffle)", 4, "UK 1x12 (SXd)" }, { "UK 4x12 (Skiffle)", 3, "UK 4x12 (SXd)" }, { "US 1x12 bass reflex (Skiffle)", 5, "US 1x12 r (SXd)" },
            { "US 1x12 open back (Skiffle)", 8, "US 1x12 o (SXd)" }, { "DI-Box", 11 } } } },
    { kMicrophone, EParamKind::Menu,   "Microphone type", "Mic type", "",  0,   0,  0,        0, "%f", { .menu = { { "condenser", 2 }, { "dynamic", 1 }, { "undefined", 0 } } } },
    { kPosition,   EParamKind::Menu,   "Microphone pos",  "Mic pos", "",   0,   0,  0,        0, "%f", { .menu = { { "centered", 1 }, { "off-center", 2 }, { "undefined", 0 } } } },
    { kKnobs,      EParamKind::Plain,  "Big fat knobs",   "Big fat knobs", "", 0, 0, 0,       0 },
    { kGain,       EParamKind::Linear, "Gain",            "Gain",    "",   0,   10, 100,      5 },
    { kBass,       EParamKind::Linear, "EQ Low",          "Low",     "",   0,   10, 100,      5 },
    { kMids,       EParamKind::Linear, "EQ Mid",          "Mid",     "",   0,   10, 100,      5 },
    { kTreble,     EParamKind::Linear, "EQ High",         "High",    "",   0,   10, 100,      5 },
    { kPresence,   EParamKind::Linear, "Presence",        "Prsnc",   "",   0,   10, 100,      5 },
    { kMaster,     EParamKind::Linear, "Master",          "Mstr",    "",   0,   10, 100,      5 },
    { kOutput,     EParamKind::Linear, "Output Gain",     "OutGain", "dB", -60, 15, 150,      0 },
    { kEffects,    EParamKind::Plain,  "Effects",         "Effects", "",   0,   0,  0,        0 },
    { kEffect,     EParamKind::OnOff,  "FX Enable",       "FX",      "",   0,   0,  0,        0 },
    { kEffectType, EParamKind::Menu,   "FX Mode",         "FX Mode", "",   0,   0,  0,        0, "%f", { .menu = { { "Tremolo" }, { "Vibrato" } } } },
    { kSync,       EParamKind::Sync,   "FX Sync Mode",    "FX Sync", "",   0,   0,  0,        0 },
    { kSpeed,      EParamKind::PolySync, "FX Speed",      "FX Speed", "Hz", 0.01f, 20, 102,   6, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.05f } },
    { kDepth,      EParamKind::Linear, "FX Depth",        "FX Depth", "",  0,   10, 100,      5 },
    { kReverb,     EParamKind::OnOff,  "Reverb Enable",   "Reverb",  "",   0,   0,  0,        0 },
    { kReverbType, EParamKind::Menu,   "Reverb Mode",     "Reverb Mode", "", 0, 0,  0,        2, "%f", { .menu = { { "Spring 2*2 F" }, { "Spring 2*2 H" }, { "Spring 3*2" } } } },
    { kReverbLevel, EParamKind::Linear, "Reverb Level",   "Rev Level", "", 0,   10, 100,      5 },
};

static constexpr uint32_t kExpress = SettingTag("TXPR");  // tag in settings of smaller hosts
// Both are values of the Speaker menu. FollowSpeaker treats them alike, but EngineChange turns
// just the DI box into cabinet 0.
static constexpr long kDIBox = 11, kAnalogSimulation = 7; // speakers without a microphone

class CGuitarAmpShell final : public CPlugInShell
{
public:
    CGuitarAmpShell() : CPlugInShell("Vozuva Rev Ozo", "VuvEzeViv", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(245), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "a few guitar amps and cabinets";
    }

    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    // The host may ask before OnSetup has made the amplifier; the answer is 0 until then.
    long GetProcessDelay() override { return m_pAmp ? m_pAmp->GetProcessDelay() : 0; }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override;
    // Unlike GetProcessDelay this has no null check, so it needs a successful OnSetup first.
    void OnReset() override
    {
        m_pAmp->Reset();
        m_pSpeaker->Reset();
        m_pDynamics->Reset();
    }
    void OnTickleMemory() override { m_pAmp->TickleMemory(); }

    short GetCurrentSettingsVersion() override { return 2; }
    // Version 1 is still accepted because LoadExpress can translate its parameter numbers.
    bool CheckSettingVersion(short sVersion) override { return sVersion == 1 || sVersion == 2; }
    // The added record matters to LoadExpress: a version 1 setting with fewer than 16 values is
    // taken for one that holds a rig, unless this record is there.
    CStoredSetting MakeSetting() override
    {
        CStoredSetting setting = PlainSetting();
        setting.AddRecord(kEditionFull);
        return setting;
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    // For callers outside the library. "Old": the parameter's number before version 2; "Para": its number in the whole
    // engine.
    long MapOld2NewFaderID(long lOld);
    long MapPara2Fader(long lParam); // -1: none
    long MapFader2Para(long lFader); // 1 also if there is none

private:
    // For values that the shell chooses itself. Stored values go in with kModeLoad in LoadExpress
    // instead.
    void Set(int iIndex, float fValue) { GetController(iIndex)->SetValue(fValue, C::kModeHostText); }
    void SetRig(long lRig);
    void FollowAmp();
    void FollowSpeaker();
    void LoadExpress(CStoredSetting const& setting);

    std::unique_ptr<CGuitarAmpFX> m_pAmp;
    std::unique_ptr<CSpeakerAndMicFX> m_pSpeaker;
    // Declared before m_pDynamics, which is built on it. Members are destroyed in reverse order,
    // so the compressor outlives its user.
    std::unique_ptr<CMBCompressor> m_pCompressor; // like a loudspeaker that gives way when it is driven hard
    std::unique_ptr<CSwitchedFX> m_pDynamics;
    // The last choices other than 0 ("undefined"). ControlChange writes them and FollowSpeaker
    // hands them on, so that a speaker without a microphone doesn't wipe out what was chosen
    // before.
    TShared<long> m_lLastMicrophone{ 1 }, m_lLastPosition{ 1 };
};

// Makes the stages first and the controllers after them, because EngineChange uses the stages
// without checking for null. The defaults come last, when every controller and the sync dependency
// are in place.
long CGuitarAmpShell::OnSetup()
{
    // One input with one output or two with two will do, but one input with two outputs is
    // refused, before anything is allocated.
    if (NumInputChannels() != NumOutputChannels() || NumOutputChannels() < 1)
        return kErrChannelCounts;
    // The later stages get the amplifier's block limit, since OnExecute hands the same number of
    // frames to all of them.
    constexpr long kFrames = CGuitarAmpFX::kMaxFrames;
    m_pAmp = std::make_unique<CGuitarAmpFX>(GetSampleRate(), NumInputChannels(), this);
    m_pSpeaker = std::make_unique<CSpeakerAndMicFX>(GetSampleRate(), NumInputChannels(), this, kFrames,
                                                    ECabinetGrid::OldGuitar, false);
    m_pCompressor = std::make_unique<CMBCompressor>(GetSampleRate(), NumInputChannels(), kFrames);
    m_pDynamics = std::make_unique<CSwitchedFX>(*m_pCompressor, GetSampleRate(), kFrames);
    // The bands are fixed here and no controller changes them. The choice of speaker just switches
    // the whole stage on or off, see kSpeaker in EngineChange.
    CMBCompressor::tParameter aBands[] = { { 2800, 0, 0, 0, -50, 1.01f, -21.5f, 1.933333f, -7.5f, 0.5f, 15, 2 },
                                           { 20, 0, 0, 0, -50, 1.01f, -13.5f, 1.355556f, 0, 0.5f, 12, 2 },
                                           { 20, 0, 0, 0, -50, 1.01f, -13.5f, 1.355556f, 0, 0.5f, 12, 0 },
                                           { 20, 0, 0, 0, -50, 1.01f, -13.5f, 1.355556f, 0, 0.5f, 12, 0 } };
    m_pCompressor->Coefficients(2.0f, 0.0f, -2.0f, aBands, 0.0f);

    AddControllers(kParams);
    // Without tempo from the host there is nothing to sync to, so the controller is hidden.
    // OnSetSettings also puts it back to 0 after loading.
    if (!m_bMusicalContextIsProvided)
        GetController(kSync)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    // Ties the speed controller to the sync mode. Both controllers must have been added by now,
    // and the dependency's ownership passes to the shell.
    auto pSync = std::make_unique<CDEPHandlePolySync>(this, kSync);
    pSync->RegisterPolySync(GetController(kSpeed));
    NewDependency(std::move(pSync));
    ResetAllControllersToDefaultValue();
    return 0;
}

// Moves the tone stack and the speaker along with the amplifier, each if its link is on. With a
// link off, the user's own choice stays.
void CGuitarAmpShell::FollowAmp()
{
    // The speaker for each amplifier, by the amplifier's number less one: amplifier 1 gets speaker
    // 4, amplifier 6 gets 18 and amplifier 11 gets 14. A new amplifier needs an entry here, or the
    // clamp below turns it into the last one.
    static constexpr long kSpeakers[] = { 4, 3, 8, 5, 11, 18, 16, 16, 13, 14, 14 };
    // The clamp protects both lookups below. Amps() is indexed in the same way, so its order has
    // to match the numbers in the Amp menu, and it must be at least as long as this table.
    const long lAmp = std::clamp(std::lround(CtrlValue(kAmp)), 1L, long(std::size(kSpeakers)));
    if (CtrlValue(kLinkEQ) != 0.0f)
        Set(kToneStack, float(CGuitarAmpFX::Amps()[lAmp - 1].m_lToneStack));
    if (CtrlValue(kLinkSpeaker) != 0.0f)
        Set(kSpeaker, float(kSpeakers[lAmp - 1]));
}

// Tells the microphone controllers whether the present speaker has a microphone at all, and passes
// the remembered choices along for them.
void CGuitarAmpShell::FollowSpeaker()
{
    const long lSpeaker = std::lround(CtrlValue(kSpeaker));
    const bool bHasMicrophone = lSpeaker != kDIBox && lSpeaker != kAnalogSimulation;
    OfferMicrophones(*this, kMicrophone, bHasMicrophone, float(m_lLastMicrophone));
    OfferMicrophones(*this, kPosition, bHasMicrophone, float(m_lLastPosition));
}

// Handles what one controller means for others; the sound stages get their values in EngineChange.
void CGuitarAmpShell::ControlChange(long lIndex)
{
    const long lValue = std::lround(CtrlValue(lIndex));
    if (lIndex == kAmp)
        FollowAmp();
    // The gate depends on the reverb being on, and its length on the sample rate; 0 takes it away.
    if (lIndex == kReverb)
        SetRegionGate(lValue ? CSpringNode::RegionGate(GetSampleRate()) : 0);
    // 0 is skipped here and for the position, or "undefined" would replace the choice to be
    // remembered.
    if (lIndex == kMicrophone && lValue != 0)
        m_lLastMicrophone = lValue;
    if (lIndex == kPosition && lValue != 0)
        m_lLastPosition = lValue;
    // This has to come after the two assignments above, so that FollowSpeaker passes on the newest
    // choice and not the one before it.
    if (lIndex == kSpeaker || lIndex == kMicrophone || lIndex == kPosition)
        FollowSpeaker();
}

// Translates a controller's number into the parameter of the stage that owns it. The values mostly
// pass unchanged; output gain, speaker and position are converted on the way.
void CGuitarAmpShell::EngineChange(long lIndex, float fValue)
{
    using A = CGuitarAmpFX;
    using S = CSpeakerAndMicFX;
    switch (lIndex) {
    case kGain: return m_pAmp->Coefficients(A::kGain, fValue);
    case kBass: return m_pAmp->Coefficients(A::kBass, fValue);
    case kMids: return m_pAmp->Coefficients(A::kMids, fValue);
    case kTreble: return m_pAmp->Coefficients(A::kTreble, fValue);
    case kPresence: return m_pAmp->Coefficients(A::kPresence, fValue);
    case kMaster: return m_pAmp->Coefficients(A::kMaster, fValue);
    // The output gain belongs to the shell and not to a stage. It is converted from dB, so the
    // preset of 0 dB leaves the level as it is.
    case kOutput: return SetOutputGain(GainFromDb(fValue));
    case kAmp: return m_pAmp->Coefficients(A::kModel, fValue);
    case kToneStack: return m_pAmp->Coefficients(A::kToneStack, fValue);
    case kSpeaker: {
        // The DI box has no cabinet of its own and is sent as 0. Other speakers send their menu
        // number.
        const long lSpeaker = long(fValue);
        m_pSpeaker->Coefficients(S::kCabinet, lSpeaker == kDIBox ? 0.0f : fValue);
        // These speakers run without the compressor: 3, 4, 5, 7, 8 and 11. The name is loose, as 3
        // is a 4x12. Speaker 18, the preset, isn't among them and so switches the compressor on.
        const bool bSmall = (lSpeaker >= 3 && lSpeaker <= 5) || lSpeaker == 7 || lSpeaker == 8 || lSpeaker == kDIBox;
        return m_pDynamics->Set(!bSmall);
    }
    case kMicrophone: return m_pSpeaker->Coefficients(S::kMicrophone, fValue);
    // The comparison becomes 1 for "off-center" and 0 for both "centered" and "undefined".
    case kPosition: return m_pSpeaker->Coefficients(S::kPositionX, fValue == 2.0f);
    case kEffect: return m_pAmp->Coefficients(A::kEffect, fValue);
    case kEffectType: return m_pAmp->Coefficients(A::kEffectType, fValue);
    case kDepth: return m_pAmp->Coefficients(A::kEffectDepth, fValue);
    // The amplifier gets the controller as well as the value. The cast holds as long as the kSpeed
    // row is of the kind PolySync.
    case kSpeed: return m_pAmp->SetSpeed(static_cast<CCTRLPolySync const&>(*GetController(kSpeed)), fValue);
    case kReverb: return m_pAmp->Coefficients(A::kReverb, fValue);
    case kReverbType: return m_pAmp->Coefficients(A::kReverbType, fValue);
    case kReverbLevel: return m_pAmp->Coefficients(A::kReverbLevel, fValue);
    // Headings, the two links and the sync mode end here, since they have no direct counterpart in
    // a stage.
    default: return;
    }
}

void CGuitarAmpShell::OnExecute(TProcessInfo* pInfo)
{
    m_pAmp->Process(pInfo);
    // The amplifier has written its result to the outputs, so the speaker gets them as both input
    // and output and works in place. With pInfo itself it would read the dry input again.
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_pSpeaker->Process(&info);
    m_pDynamics->Process(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs);
}

// Smaller hosts offered six rigs in one menu; lRig is the entry from 0 on
void CGuitarAmpShell::SetRig(long lRig)
{
    // In the order of the old menu. The numbers are values of the four menus, so entry 0 is
    // amplifier 1, tone stack 1, speaker 4 and microphone 2.
    static constexpr struct
    {
        long m_lAmp, m_lToneStack, m_lSpeaker, m_lMicrophone;
    } kRigs[] = { { 1, 1, 4, 2 }, { 2, 0, 3, 2 }, { 3, 3, 8, 2 }, { 4, 0, 5, 1 }, { 10, 2, 14, 1 }, { 8, 3, 14, 1 } };
    // LoadExpress passes -1 when there is no rig; the controllers then keep the values they have.
    if (lRig < 0 || lRig >= long(std::size(kRigs)))
        return;
    // The amplifier goes first, because FollowAmp may answer it with a tone stack and a speaker of
    // its own. Set afterwards, the rig's parts win. The speaker likewise precedes the microphone,
    // whose choices depend on it.
    Set(kAmp, float(kRigs[lRig].m_lAmp));
    Set(kToneStack, float(kRigs[lRig].m_lToneStack));
    Set(kSpeaker, float(kRigs[lRig].m_lSpeaker));
    Set(kMicrophone, float(kRigs[lRig].m_lMicrophone));
    Set(kPosition, 1.0f);
}

// Loads settings of version 1, whose parameters had other numbers, and those of smaller hosts, which hold a rig in
// place of its parts
void CGuitarAmpShell::LoadExpress(CStoredSetting const& setting)
{
    // The place of the rig's number among the stored values. As a parameter number, 14 has no
    // controller here, so the loop below passes over it.
    constexpr int kOldRig = 14;
    // In dB, added to the stored output gain, because these rigs have become louder since version 1
    static constexpr float kRigLevels[] = { -3.821712f, -5.610767f, -8.270992f, -2.965303f, 0.0f, 0.0f };
    const bool bFirst = setting.Header().version == 1;
    // The tag decides at once. Version 1 settings may lack it, so there a count below 16 without
    // the record of the full edition means a rig too.
    const bool bExpress =
        setting.HasRecord(kExpress) || (bFirst && setting.Count() < 16 && !setting.HasRecord(kEditionFull));
    const long lRig = bExpress ? std::lround(setting.Get(kOldRig, -1.0f)) : -1;
    // The order matters: defaults first, for whatever the setting doesn't hold, then the rig, then
    // the stored values. A later reset would undo the rig.
    ResetAllControllersToDefaultValue();
    SetRig(lRig);
    // Version 1 may hold more values than there are controllers now, because its numbers are
    // mapped first. Later versions use the numbers directly and stop at kNumParams.
    for (int i = 1; i < setting.Count() && (bFirst || i < kNumParams); ++i) {
        const int iNew = bFirst ? int(MapOld2NewFaderID(i)) : i;
        // Amplifier, tone stack, speaker, microphone and position come from SetRig, so their
        // stored values are skipped if there is a rig. The two links lie between them in number
        // but aren't part of it.
        const bool bOfRig = iNew >= kAmp && iNew <= kPosition && iNew != kLinkEQ && iNew != kLinkSpeaker;
        if (iNew < 0 || !GetController(iNew) || (bExpress && bOfRig))
            continue;
        // The range check guards the lookup below. For example, rig 2 with a stored output gain of
        // 3 dB loads as about -5.27 dB.
        const bool bLouder = iNew == kOutput && bFirst && lRig >= 0 && lRig < long(std::size(kRigLevels));
        GetController(iNew)->SetValue(setting.Get(i) + (bLouder ? kRigLevels[lRig] : 0.0f), C::kModeLoad);
    }
}

// Refuses an incompatible header before any controller changes, then picks the loader that suits
// the setting.
bool CGuitarAmpShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;
    if (setting.Header().version == 1 || setting.HasRecord(kExpress))
        LoadExpress(setting);
    else if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    // Must follow the loading, as the setting may have been stored in a host with tempo and would
    // switch sync on again.
    if (!m_bMusicalContextIsProvided)
        Set(kSync, 0.0f);
    return true;
}

// Old number 3 is found at index 1 and becomes 20, the speaker. -1 marks parameters that are gone.
// Numbers from 40 on lie beyond this plug-in's own controllers.
static constexpr int kNewNumbers[] = { // by old number, from 2 on
    16, 20, 21, 22, -1, 7,  8,  9,  10, 11, 12, 13, 14, 18, 40, 41, 42, 44, 45, 46, 48, 49,
    50, 51, 52, 53, -1, 55, 56, 57, 58, 59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 69, 70, 71,
    -1, 73, 74, 75, 76, 77, 78, 79, 80, 81, 82, -1, 84, 85, 86, 87, 88, 89, 90, 91, 92, 93
};
// By the number in the whole engine
static constexpr int kFaders[] = { 16, 7,  8,  9,  10, 11, 12, 20, 21, 22, 29,  30,  31,  32,  -1, -1, -1,
                                   -1, -1, -1, 13, 18, 40, 41, 42, 43, -1, 44,  46,  47,  -1,  48, 50, 95,
                                   96, 51, -1, 52, -1, 55, 56, 57, 58, 59, 60,  61,  62,  63,  64, 65, 66,
                                   67, 68, 69, 70, 71, 73, 74, 75, 76, 77, 78,  79,  80,  81,  82, 84, 85,
                                   86, 87, 88, 89, 90, 91, 92, 93, 98, 99, 100, 101, 102, 103, 53 };

// The table covers the old numbers 2 to 67; any other gives -1, just like a parameter that is
// gone.
long CGuitarAmpShell::MapOld2NewFaderID(long lOld)
{
    return lOld >= 2 && lOld < 2 + long(std::size(kNewNumbers)) ? kNewNumbers[lOld - 2] : -1;
}
// For example, 0 gives 16, the amplifier, and 7 gives 20, the speaker. Gaps in the table and
// numbers outside it both give -1.
long CGuitarAmpShell::MapPara2Fader(long lParam)
{
    return lParam >= 0 && lParam < long(std::size(kFaders)) ? kFaders[lParam] : -1;
}
// The reverse of MapPara2Fader, by searching its table: 20 is found at index 7. The test for
// negative numbers is needed because -1 does occur in the table as a gap and would otherwise be
// found at 14. Note that 1 is also the real answer for fader 7.
long CGuitarAmpShell::MapFader2Para(long lFader)
{
    int const* const p = std::find(std::begin(kFaders), std::end(kFaders), lFader);
    return lFader < 0 || p == std::end(kFaders) ? 1 : p - kFaders;
}
}

// The caller owns the new object. Its sound stages don't exist before OnSetup.
CPlugInShell* NewInstanceCGuitarAmpShell() { return new CGuitarAmpShell; }
