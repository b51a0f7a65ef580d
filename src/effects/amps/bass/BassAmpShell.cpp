// Bass Amp: the older bass amplifier. Some parameters belong to a second preamp that was never built in; settings hold
// them.
#include "dsp/Units.h"
#include "effects/amps/AmpRules.h"
#include "effects/amps/AmpSettings.h"
#include "effects/amps/bass/BassAmpFX.h"
#include "framework/PlugInShell.h"
#include "params/MenuOf.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// The numbers have gaps, and each row of kParams names its own, so the table's order doesn't
// matter here. kNumParams is one past the highest number, 131, and not the count of rows. A new
// name put in without a value of its own would shift those after it, up to the next explicit
// number.
enum EBassAmpParam : int {
    kMacroTitle = 1, kModel, kPreampTitle, kPreamp, kGain, kTone, kBright, kHFDamp, kExtraLow, kExtraHigh,
    kTweak = 12, kPreampBTitle = 18, kPreampB, kGainB, kToneB, kBrightB, kHFDampB, kExtraLowB, kExtraHighB,
    kTweakB = 27, kPreampMixTitle = 33, kBalance = 36, kCompTitle, kCompLink, kCompOn, kCompModel, kRatio,
    kThreshold, kEQTitle = 63, kEQLink, kEQOn, kEQModel, kBass, kLowMid = 73, kLowMidFreq, kMid = 77, kMidFreq,
    kMidSwitch, kHighMid = 81, kHighMidFreq, kTreble = 88, kPowerAmpTitle = 99, kMaster = 102,
    kSpeakerTitle = 108, kSpeakerLink, kSpeaker, kMicrophone, kOutputTitle = 126, kMicLevel, kPreampBLevel = 129,
    kOutput, kNumParams
};
} // namespace

// The values that each model sets the other parameters to
static constexpr signed char kKeep = -1;
// The numbers are menu values and not positions in a menu. "American Basic" has preamp 3, "SVT
// Ch1", tone section 0, "SVT Vintage", speaker 1 and microphone 1, "dynamic". kKeep leaves a
// parameter as the player has it; -1 is free for this because none of these parameters has a
// negative value. FollowModel uses the value of kModel as the row.
static constexpr struct
{
    char const* m_pName;
    signed char m_cPreamp, m_cTone, m_cBright, m_cHFDamp, m_cLow, m_cHigh, m_cEQ, m_cSpeaker, m_cMicrophone;
} kModels[] = {
    { "American Basic", 3, kKeep, 0, kKeep, 0, 0, 0, 1, 1 },
    { "American Deep", 3, kKeep, 0, kKeep, 1, 0, 0, 1, 1 },
    { "American Scoop", 3, kKeep, 0, kKeep, 1, 1, 0, 1, 1 },
    { "American Bright", 3, kKeep, 1, kKeep, 1, 1, 0, 1, 1 },
    { "New American Basic", 1, kKeep, 0, kKeep, 1, kKeep, 2, 3, 1 },
    { "New American Bright", 1, kKeep, 1, kKeep, 1, kKeep, 2, 3, 1 },
    { "Top Class DI Warm", 6, 1, kKeep, 0, kKeep, kKeep, 3, 6, 0 },
    { "Top Class DI Deep", 6, 2, kKeep, 0, kKeep, kKeep, 3, 6, 0 },
    { "Top Class DI Mid", 6, 4, kKeep, 0, kKeep, kKeep, 3, 6, 0 },
};

// The second number is the parameter's value, and the order is only that of the menu: "U5" comes
// second but is 6. EngineChange hands the value to CPreAmp as its model without a conversion, so
// these have to be the preamp's own numbers. kModels uses them too.
static constexpr TParamEntry kPreamps[] = { { "Plain", 0 },      { "U5", 6 },         { "Bass400 Ch1", 1 },
                                            { "Bass400 Ch2", 2 }, { "SVT Ch1", 3 },   { "SVT Ch2", 4 },
                                            { "SVT II PRO", 5 }, { "Eden", 7 },       { "GK 200MB", 8 } };

// Ranges are in the units that EngineChange receives: most knobs run from 0 to 10 and are scaled
// there, levels are in dB. The softMute rows are those that switch or exchange a device, namely
// the preamp, the compressor and the tone section. They need the muted output and the restart in
// ControllerChange; a row for another such switch needs the mark as well.
static constexpr TParamRow kParams[] = {
    // index, kind, name, short, unit, min, max, positions, preset
    { kMacroTitle,     EParamKind::Plain,  "Macro Model",              "Macro Model",              "",   0,   0,  0,   0 },
    { kModel,          EParamKind::Menu,   "Model",                    "Model",                    "",   0,   0,  0,   0,   "%f", { .flags = CCTRLController::kFlagTakenOver, .sharedMenu = kMenuOf<kModels> } },
    { kPreampTitle,    EParamKind::Plain,  "PreAmp A",                 "PreAmp A",                 "",   0,   0,  0,   0 },
    { kPreamp,         EParamKind::Menu,   "PreAmpA Model",            "PreA Mdl",                 "",   0,   0,  0,   5,   "%f", { .softMute = true, .sharedMenu = kPreamps } },
    { kGain,           EParamKind::Linear, "Pre Gain",                 "Gain",                     "",   0,   10, 100, 5 },
    { kTone,           EParamKind::Linear, "PreAmpA Tone Select",      "PreA Tone",                "",   0,   6,  6,   0 },
    { kBright,         EParamKind::OnOff,  "PreAmpA Bright",           "PreA Bright",              "",   0,   0,  0,   0 },
    { kHFDamp,         EParamKind::OnOff,  "PreAmpA HF Damp",          "PreA HF Damp",             "",   0,   0,  0,   0 },
    { kExtraLow,       EParamKind::OnOff,  "PreAmpA Xtra Low",         "PreA Low",                 "",   0,   0,  0,   0 },
    { kExtraHigh,      EParamKind::OnOff,  "PreAmpA Xtra Hi",          "PreA Hi",                  "",   0,   0,  0,   0 },
    { kTweak,          EParamKind::Linear, "PreAmpA Tweak",            "PreA Tweak",               "",   0,   10, 100, 0 },
    { kPreampBTitle,   EParamKind::Plain,  "PreAmp B",                 "PreAmp B",                 "",   0,   0,  0,   0 },
    { kPreampB,        EParamKind::Menu,   "PreAmpB Model",            "PreB Mdl",                 "",   0,   0,  0,   6,   "%f", { .sharedMenu = kPreamps } },
    { kGainB,          EParamKind::Linear, "Pre Gain",                 "Gain",                     "",   0,   10, 100, 5 },
    { kToneB,          EParamKind::Linear, "PreAmpB Tone Select",      "PreB Tone",                "",   0,   6,  6,   0 },
    { kBrightB,        EParamKind::OnOff,  "PreAmpB Bright",           "PreB Bright",              "",   0,   0,  0,   0 },
    { kHFDampB,        EParamKind::OnOff,  "PreAmpB HF Damp",          "PreB HF Damp",             "",   0,   0,  0,   0 },
    { kExtraLowB,      EParamKind::OnOff,  "PreAmpB Xtra Low",         "PreB Low",                 "",   0,   0,  0,   0 },
    { kExtraHighB,     EParamKind::OnOff,  "PreAmpB Xtra Hi",          "PreB Hi",                  "",   0,   0,  0,   0 },
    { kTweakB,         EParamKind::Linear, "PreAmpB Tweak",            "PreB Tweak",               "",   0,   10, 100, 0 },
    { kPreampMixTitle, EParamKind::Plain,  "PreAmp Mix",               "PreAmp Mix",               "",   0,   0,  0,   0 },
    { kBalance,        EParamKind::Linear, "PreAmp A/B Balance",       "A/B Bal",                  "",   0,   10, 100, 0 },
    { kCompTitle,      EParamKind::Plain,  "Compressor",               "Compressor",               "",   0,   0,  0,   0 },
    { kCompLink,       EParamKind::OnOff,  "Link PreAmpA > Comp",      "Comp Link",                "",   0,   0,  0,   0 },
    { kCompOn,         EParamKind::OnOff,  "Compressor Off/On",        "Comp Off/On",              "",   0,   0,  0,   1,   "%f", { .softMute = true } },
    { kCompModel,      EParamKind::Menu,   "Compressor Model",         "Comp Model",               "",   0,   0,  0,   0,   "%f", { .softMute = true, .menu = { { "Plain", 0 }, { "GK 200MB", 1 }, { "Urei1178", 3 }, { "FR Red3", 2 } } } },
    { kRatio,          EParamKind::Linear, "Ratio",                    "Ratio",                    "",   0,   10, 100, 0 },
    { kThreshold,      EParamKind::Linear, "Threshold",                "Threshold",                "dB", -80, 80, 160, -50 },
    { kEQTitle,        EParamKind::Plain,  "Equalizer",                "Equalizer",                "",   0,   0,  0,   0 },
    { kEQLink,         EParamKind::OnOff,  "Link PreAmpA > EQ",        "EQ Link",                  "",   0,   0,  0,   0 },
    { kEQOn,           EParamKind::OnOff,  "EQ Off/On",                "EQ Off/On",                "",   0,   0,  0,   1,   "%f", { .softMute = true } },
    { kEQModel,        EParamKind::Menu,   "EQ Model",                 "EQ Model",                 "",   0,   0,  0,   1,   "%f", { .softMute = true, .menu = { { "Bass400", 2 }, { "SVT Vintage", 0 }, { "SVT II PRO", 1 }, { "Eden", 4 }, { "GK 200MB", 5 }, { "Solid State", 3 } } } },
    { kBass,           EParamKind::Linear, "Bass",                     "Bass",                     "",   0,   10, 100, 5 },
    { kLowMid,         EParamKind::Linear, "Low Mid",                  "Low Mid",                  "",   0,   10, 100, 5 },
    { kLowMidFreq,     EParamKind::Linear, "Low Mid Freq",             "Low Mid Freq",             "",   0,   10, 100, 5 },
    { kMid,            EParamKind::Linear, "Mid",                      "Mid",                      "",   0,   10, 100, 5 },
    { kMidFreq,        EParamKind::Linear, "Mid Freq",                 "Mid Freq",                 "",   0,   10, 100, 5 },
    { kMidSwitch,      EParamKind::Menu,   "Mid Freq",                 "Mid Freq",                 "",   0,   0,  0,   2,   "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "1 (200Hz)", 0 }, { "2 (400Hz)", 1 }, { "3 (800Hz)", 2 }, { "4 (1600Hz)", 3 }, { "5 (3000Hz)", 4 } } } },
    { kHighMid,        EParamKind::Linear, "High Mid",                 "High Mid",                 "",   0,   10, 100, 5 },
    { kHighMidFreq,    EParamKind::Linear, "High Mid Freq",            "High Mid Freq",            "",   0,   10, 100, 5 },
    { kTreble,         EParamKind::Linear, "Treble",                   "Treble",                   "",   0,   10, 100, 5 },
    { kPowerAmpTitle,  EParamKind::Plain,  "Power Amp",                "Power Amp",                "",   0,   0,  0,   0 },
    { kMaster,         EParamKind::Linear, "Master",                   "Master",                   "",   0,   10, 100, 5 },
    { kSpeakerTitle,   EParamKind::Plain,  "Speakers and Microphones", "Speakers and Microphones", "",   0,   0,  0,   0 },
    { kSpeakerLink,    EParamKind::OnOff,  "Link PreAmpA > Speaker",   "Speaker Link",             "",   0,   0,  0,   0 },
    { kSpeaker,        EParamKind::Menu,   "Speaker",                  "Speaker",                  "",   0,   0,  0,   1,   "%f", { .menu = { { "American 8x10 - Ampeg", 1 }, { "American 8x10 b - Ampeg", 2 }, { "American 3way - Mesa Boogie", 3 }, { "American 3+1way - Mesa Boogie", 4 }, { "American 3+1way b - Mesa Boogie", 5 }, { "Direct Out", 6 } } } },
    { kMicrophone,     EParamKind::Menu,   "Microphone type",          "Mic type",                 "",   0,   0,  0,   0,   "%f", { .menu = { { "condenser", 2 }, { "dynamic", 1 }, { "undefined", 0 } } } },
    { kOutputTitle,    EParamKind::Plain,  "Output Mix",               "Output Mix",               "",   0,   0,  0,   0 },
    { kMicLevel,       EParamKind::Linear, "Mic Level",                "MicLvl",                   "dB", -60, 10, 140, 0,   "%f", { .special = "Off", .specialValue = -60 } },
    { kPreampBLevel,   EParamKind::Linear, "PreAmp B Direct",          "PreBLvl",                  "dB", -60, 10, 140, -60, "%f", { .special = "Off", .specialValue = -60 } },
    { kOutput,         EParamKind::Linear, "Output Level",             "OutLvl",                   "dB", -60, 15, 150, 0 },
};

// Has to agree with "Direct Out" in the kSpeaker menu and with the speaker of the "Top Class DI"
// rows in kModels.
static constexpr long kDirectOut = 6;

namespace {
// Connects the parameters to one CBassAmpFX. ControlChange handles what one parameter does to
// others, such as a model that sets a whole group. EngineChange converts a value and passes it to
// the device concerned, and ControllerChange restarts the sound if a device was exchanged. Audio
// goes straight through OnExecute to m_pFX, apart from the output level, which the base class
// applies.
class CBassAmpShell final : public CPlugInShell
{
public:
    CBassAmpShell() : CPlugInShell("Bass Amp", "BassAmp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(257), kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "a few bass amps and preamps";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Can be asked before OnSetup has made the devices; the delay is 0 until then.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    // Begin clears all devices and fades the input in, so it runs only after a change that
    // EngineChange has noted in m_bNewDevice. A turn of a plain knob such as the gain must not
    // interrupt the sound.
    void ControllerChange(CCTRLController*) override
    {
        if (m_bNewDevice) // the output is muted now
            m_pFX->Begin();
        m_bNewDevice = false;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    CStoredSetting MakeSetting() override
    {
        CStoredSetting setting = PlainSetting();
        setting.AddRecord(kEditionMobile);
        return setting;
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // A setting with this record is refused before the base class sees it, so the call returns
        // false and changes no parameter.
        return !CStoredSetting(pBlob, lSize).HasRecord(SettingTag("TZ7x")) &&
               CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
    }

private:
    // Takes the value in the parameter's own units, so -60 for a level in dB and a menu value for
    // a menu.
    void Set(int iIndex, float fValue) { GetController(iIndex)->SetValue(fValue, CCTRLController::kModeHostText); }
    void FollowModel();

    // Null until OnSetup succeeds. OnExecute, OnReset and EngineChange use it unchecked, so none
    // of them may run earlier.
    std::unique_ptr<CBassAmpFX> m_pFX;
    // Never 0, "undefined": it starts with 1, "dynamic", and ControlChange stores only other
    // values than 0.
    TShared<float> m_fLastMicrophone{ 1.0f };
    bool m_bNewDevice = false; // used by the audio thread only
};
} // namespace

long CBassAmpShell::OnSetup()
{
    // CBassAmpFX takes a single channel count for its inputs and outputs, so both have to be
    // equal. On failure m_pFX stays null and there are no parameters.
    if (NumInputChannels() != NumOutputChannels() || NumOutputChannels() < 1)
        return kErrChannelCounts;
    // Made before the parameters get their values, since EngineChange passes those on to the
    // devices.
    m_pFX = std::make_unique<CBassAmpFX>(GetSampleRate(), NumOutputChannels(), this);
    AddControllers(kParams);
    GetController(kMidSwitch)->ClrFlag(CCTRLController::kFlagMenu); // hosts show a fader
    ResetAllControllersToDefaultValue();
    // FollowModel writes none of these, so the player's gain, tone knobs and output level outlast
    // a change of the model.
    static constexpr long kFree[] = { kModel, kGain, kBass, kMid, kMidSwitch, kTreble, kOutput };
    ApplyFaderRestrictions({ long(std::size(kFree)), kFree, 0, nullptr, nullptr });
    return 0;
}

// Writes the chosen row of kModels into the other parameters, as if they had been set one by one.
// The devices aren't touched here; they get their values through EngineChange.
void CBassAmpShell::FollowModel()
{
    // A value outside the table selects the nearest row: with nine models, 12 becomes 8.
    const auto& model = kModels[std::clamp(long(CtrlValue(kModel)), 0L, long(std::size(kModels)) - 1)];
    // Every model starts from the same state: compressor off, tone section on, master at 5, which
    // is 0 dB. The -60 is the "Off" position of that level.
    const std::pair<int, float> aCommon[] = { { kBalance, 0.0f }, { kCompOn, 0.0f },   { kEQOn, 1.0f },
                                              { kMaster, 5.0f },  { kMicLevel, 0.0f }, { kPreampBLevel, -60.0f } };
    const std::pair<int, signed char> aOwn[] = {
        { kPreamp, model.m_cPreamp }, { kTone, model.m_cTone },       { kBright, model.m_cBright },
        { kHFDamp, model.m_cHFDamp }, { kExtraLow, model.m_cLow },    { kExtraHigh, model.m_cHigh },
        { kEQModel, model.m_cEQ },    { kSpeaker, model.m_cSpeaker }, { kMicrophone, model.m_cMicrophone }
    };
    for (auto [iIndex, fValue] : aCommon)
        Set(iIndex, fValue);
    // For "Top Class DI Mid" this sets preamp 6, tone 4, damping 0, tone section 3, speaker 6 and
    // microphone 0, and leaves the bright, extra low and extra high switches alone.
    for (auto [iIndex, cValue] : aOwn)
        if (cValue != kKeep)
            Set(iIndex, cValue);
}

void CBassAmpShell::ControlChange(long lIndex)
{
    if (lIndex == kModel)
        FollowModel();
    // Stored before the call below, so that OfferMicrophones gets the microphone just chosen and
    // not the one before it. With 2, "condenser", chosen, a change to "Direct Out" and back passes
    // 2 both times, even if the parameter has been 0 in between.
    if (lIndex == kMicrophone && CtrlValue(kMicrophone) != 0.0f)
        m_fLastMicrophone = CtrlValue(kMicrophone);
    if (lIndex == kSpeaker || lIndex == kMicrophone)
        OfferMicrophones(*this, kMicrophone, CtrlValue(kSpeaker) != float(kDirectOut), m_fLastMicrophone);
}

// Translates a parameter's value into the terms of the device behind it. Parameters without a case
// have no direct effect on the sound; kModel, for one, works through the parameters that
// FollowModel sets.
void CBassAmpShell::EngineChange(long lIndex, float fValue)
{
    using E = CModelEQ;
    using P = CPreAmp;
    using S = CSpeakerAndMicFX;
    // Indexed by menu value, so each table needs an entry for every value its menu in kParams
    // offers: 0 to 3 for the compressor, 0 to 5 for the tone section. The compressor's modes 2 and
    // 3 are swapped against the menu: "Urei1178" is 3 there and mode 2 here.
    static constexpr float kCompressors[] = { 0, 1, 3, 2 },
                           kEQs[] = { E::kSvt, E::kSvtPro, E::kMBBass400, E::kU5, E::kEden, E::kGK200MB };
    const auto preamp = [this](long lParam, float f) { m_pFX->m_Preamp.SetParam(lParam, f, true); };
    const auto eq = [this](long lParam, float f) { m_pFX->m_EQ.SetParam(lParam, f, true); };
    // Two scales for knobs from 0 to 10. fLevel runs from -1 to 1 with the middle at 0, for boost
    // and cut: 7.5 gives 0.5. fShare runs from 0 to 1: 7.5 gives 0.75. For other parameters
    // neither is used.
    const float fLevel = 0.2f * fValue - 1.0f, fShare = 0.1f * fValue;
    // Collected with |= because several parameters can change before ControllerChange runs. If a
    // new preamp is followed by a new gain, the gain must not erase the note that a restart is
    // due.
    m_bNewDevice |= GetController(int(lIndex))->m_bSoftMute;
    switch (lIndex) {
    case kPreamp: return preamp(P::kModel, fValue);
    case kGain: return preamp(P::kGain, fShare);
    case kTone: return preamp(P::kTone, fValue);
    case kBright: return preamp(P::kBright, fValue);
    case kHFDamp: return preamp(P::kHFDamp, fValue);
    case kExtraLow: return preamp(P::kExtraLow, fValue);
    case kExtraHigh: return preamp(P::kExtraHigh, fValue);
    case kTweak: return preamp(P::kTweak, fShare);
    case kCompOn: return m_pFX->m_Compressor.SetUsed(fValue != 0.0f);
    case kCompModel: return m_pFX->m_Compressor.SetParam(CBAComp::kMode, kCompressors[long(fValue)], true);
    case kRatio: return m_pFX->m_Compressor.SetParam(CBAComp::kRatioPosition, fShare, true);
    case kThreshold: return m_pFX->m_Compressor.SetParam(CBAComp::kThresholdDb, fValue, true);
    case kEQOn: return m_pFX->m_EQ.SetUsed(fValue != 0.0f);
    case kEQModel: return eq(E::kModel, kEQs[long(fValue)]);
    case kBass: return eq(E::kLow, fLevel);
    case kLowMid: return eq(E::kLowMid, fLevel);
    case kLowMidFreq: return eq(E::kLowMidFreq, fShare);
    case kMid: return eq(E::kMid, fLevel);
    case kMidFreq: return eq(E::kMidFreq, fShare);
    case kMidSwitch: return eq(E::kMidSwitch, fValue);
    case kHighMid: return eq(E::kHighMid, fLevel);
    case kHighMidFreq: return eq(E::kHighMidFreq, fShare);
    case kTreble: return eq(E::kHigh, fLevel);
    // Gets the knob unscaled, since SetMaster has its own curve in dB.
    case kMaster: return m_pFX->SetMaster(fValue);
    // The menu's 6 for "Direct Out" is cabinet 0 for the device. The other speakers have the same
    // number in both, so 3 stays 3.
    case kSpeaker: return m_pFX->m_Speaker.Coefficients(S::kCabinet, fValue == float(kDirectOut) ? 0.0f : fValue);
    case kMicrophone: return m_pFX->m_Speaker.Coefficients(S::kMicrophone, fValue);
    case kOutput: return SetOutputGain(GainFromDb(fValue));
    default: return;
    }
}
}

// Nothing here keeps the pointer, so the caller owns the new object. OnSetup has to succeed before
// it can process audio.
CPlugInShell* NewInstanceCBassAmpShell() { return new CBassAmpShell; }
