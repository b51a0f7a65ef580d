// The organ with few parameters: one manual, a cabinet
#include "instruments/organ/OrganShell.h"
#include "params/CTRLMIDICtrlSelect.h"

inline namespace vxdsp {

using namespace organ;

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

static constexpr int kSwitch = C::kFlagSwitch;
// The ninth field is the default value, as in the fixed rows that OnSetup builds. For a menu it is
// the place of an entry, counted from 0: the upper preset's 11 is B, and 12 would be Morph. That
// menu has 13 entries, as many as kPresets, while the lower manual's ends at B with 12. Entries
// can't be reordered or inserted without giving the numbers a new meaning; ControlChange relies in
// this way on the order 2nd, Off, 3rd in the last row.
static constexpr TParamRow kSimpleRows[] = {
    { kUpperCancel,       EParamKind::Menu,     "UM Cancel",           "UM Ccl", "",   0,    0,    0,    0,     "%f", { .menu = { { "--" }, { "Cancel" } } } },
    { kUpperPreset,       EParamKind::Menu,     "UM Preset",           "UM Pst", "",   0,    0,    0,    11,    "%f", { .menu = { { "None" }, { "C#" }, { "D" }, { "D#" }, { "E" }, { "F" }, { "F#" }, { "G" }, { "G#" }, { "A" }, { "A#" }, { "B" }, { "Morph" } } } },
    { kLowerCancel,       EParamKind::Menu,     "LM Cancel",           "LM Ccl", "",   0,    0,    0,    0,     "%f", { .menu = { { "--" }, { "Cancel" } } } },
    { kLowerPreset,       EParamKind::Menu,     "LM Preset",           "LM Pst", "",   0,    0,    0,    11,    "%f", { .menu = { { "None" }, { "C♯|D♭" }, { "D" }, { "D♯|E♭" }, { "E" }, { "F" }, { "F♯|G♭" }, { "G" }, { "G♯|A♭" }, { "A" }, { "A♯|B♭" }, { "B" } } } },
    { kMorphController,   EParamKind::MIDICtrl, "Morph #CC",           "Mph#CC", "",   0,    0,    0,    1,     "%f", { .flags = C::kFlagPlayedChoice, .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups | S::kGroupPedals, .volumeAndPan = true, .finish = [](CCTRLController& c) { c.m_bLoadSetsPreset = true; } } },
    { kSaveMorphTo,       EParamKind::Menu,     "Save Morph To",       "SvMrph", "",   0,    0,    0,    0,     "%f", { .menu = { { "--" }, { "C#" }, { "D" }, { "D#" }, { "E" }, { "F" }, { "F#" }, { "G" }, { "G#" }, { "A" }, { "A#" }, { "B" } } } },
    { kMorph,             EParamKind::Linear,   "Drawbars",            "Drwbrs", "",   0,    1,    2047, 0,     "%3.3f" },
    { kUpperDrawbars,     EParamKind::Linear,   "16'",                 "UM 16'", "",   8,    0,    8,    8 },
    { kUpperDrawbars + 1, EParamKind::Linear,   "5⅓'",                 "UM 513", "",   8,    0,    8,    8 },
    { kUpperDrawbars + 2, EParamKind::Linear,   "8'",                  "UM 8'",  "",   8,    0,    8,    8 },
    { kUpperDrawbars + 3, EParamKind::Linear,   "4'",                  "UM 4'",  "",   8,    0,    8,    0 },
    { kUpperDrawbars + 4, EParamKind::Linear,   "2⅔'",                 "UM 223", "",   8,    0,    8,    0 },
    { kUpperDrawbars + 5, EParamKind::Linear,   "2'",                  "UM 2'",  "",   8,    0,    8,    0 },
    { kUpperDrawbars + 6, EParamKind::Linear,   "1⅗'",                 "UM 135", "",   8,    0,    8,    0 },
    { kUpperDrawbars + 7, EParamKind::Linear,   "1⅓'",                 "UM 113", "",   8,    0,    8,    0 },
    { kUpperDrawbars + 8, EParamKind::Linear,   "1'",                  "UM 1'",  "",   8,    0,    8,    0 },
    { kVibratoUpper,      EParamKind::OnOff,    "Chorus",              "Chorus", "",   0,    0,    0,    0 },
    { kPercussionOn,      EParamKind::OnOff,    "Percussion",          "Perc",   "",   0,    0,    0,    1 },
    { kPercHarmonic,      EParamKind::Menu,     "Perc. Harmonic",      "PerHar", "",   0,    0,    0,    0,     "%f", { .menu = { { "2nd" }, { "3rd" } } } },
    { kPercTime,          EParamKind::Linear,   "Percussion Time",     "PrcTim", "ms", 0,    1000, 100,  200,   "%f", { .special = "Paradise", .specialValue = 1000 } },
    { kPercLevel,         EParamKind::Poly,     "Perc Volume",         "PrcVol", "",   0,    5,    100,  2,     "%f", { .digits = 3, .exponent = 2 } },
    { kEQLevel,           EParamKind::Linear,   "Pre-Distortion Gain", "PreGn",  "dB", -18,  18,   36,   0,     "%f", { .plus = true } },
    { kDistDrive,         EParamKind::Linear,   "Distortion",          "Dist",   "",   0,    1,    100,  0 },
    { kDistTone,          EParamKind::Linear,   "Distortion Tone",     "D Tone", "dB", -10,  10,   80,   1.75f },
    { kRotorSpeed,        EParamKind::Menu,     "Rotary Speaker",      "RotSpk", "",   0,    0,    0,    0,     "%f", { .flags = C::kFlagPlayedChoice, .menu = { { "Slow" }, { "Brake" }, { "Fast" } } } },
    { kClickOn,           EParamKind::Linear,   "Click",               "Clck",   "",   0,    10,   100,  3 },
    { kExpression,        EParamKind::Linear,   "Expression",          "Expr",   "",   0,    1,    2047, 1,     "%.6f" },
    { kVolume,            EParamKind::Linear,   "Volume",              "Volume", "dB", -100, 20,   120,  0,     "%f", { .plus = true } },
    { kPercussionLevel,   EParamKind::Linear,   "Percussion Level",    "PrcLev", "%",  -100, 100,  200,  0,     "%3.0f", { .plus = true } },
    { kDrawbarAffects,    EParamKind::Menu,     "Drawbar affects",     "DBmode", "",   0,    0,    0,    0,     "%f", { .flags = kSwitch, .menu = { { "current Presetkey" }, { "only B & Bb Key" } } } },
    { kSimplePercussion,  EParamKind::Menu,     "Percussion",          "Perc",   "",   0,    0,    0,    0,     "%f", { .menu = { { "2nd" }, { "Off" }, { "3rd" } } } },
};
// The parameters that get a value here but no name, unit or range. The lower manual's nine
// drawbars and both pedal ones stand at 0, and kMaxWheels is 91, which is all the wheels there
// are. An index may stand either here or in kSimpleRows, since OnSetup adds a controller for each
// entry of both. To make one of these adjustable, move it there, with its value as the default.
static constexpr struct
{
    long m_lParam;
    // Ends up as the default of its row, which the reset in OnSetup then puts into force.
    float m_fValue;
} kFixed[] = { { kMorphRange, 10 },
               { kMorphMode, 0 },
               { kLowerDrawbars, 0 },
               { kLowerDrawbars + 1, 0 },
               { kLowerDrawbars + 2, 0 },
               { kLowerDrawbars + 3, 0 },
               { kLowerDrawbars + 4, 0 },
               { kLowerDrawbars + 5, 0 },
               { kLowerDrawbars + 6, 0 },
               { kLowerDrawbars + 7, 0 },
               { kLowerDrawbars + 8, 0 },
               { kPedal16, 0 },
               { kPedal8, 0 },
               { kBassFilter, 150 },
               { kVibratoLower, 0 },
               { kVibratoMode, 6 },
               { kChorusInt, 0 },
               { kVibratoRate, 6.86f },
               { kUpperSustain, 5 },
               { kLowerSustain, 5 },
               { kPedalSustain, 10 },
               { kSustainMode, 1 },
               { kPercussionMode, 0 },
               { kUpperLevel, 0 },
               { kPercVelocity, 0 },
               { kEQLow, 0 },
               { kEQMid, 0 },
               { kEQHigh, 0 },
               { kWahMode, -1 },
               { kWahRange, 1 },
               { kBite, 0 },
               { kWahController, 2 },
               { kWahPedalAngle, 0.5f },
               { kDistType, 0 },
               { kFXChain, 0 },
               { kEffectBypass, 0 },
               { kReverb, 0 },
               { kReverbMode, 3 },
               { kCabinet, 1 },
               { kSpeedControl, 4 },
               { kRotorFastRate, 6.2f },
               { kAccDecScale, 1 },
               { kHornDeflector, 0 },
               { kMicDistance, 0.52f },
               { kMicAngle, 90 },
               { kMotorControl, 0 },
               { kDrawbarLeak, 1 },
               { kLeakage, 0.2f },
               { kCrosstalk, 0.044f },
               { kTonalBalance, 0.5f },
               { kFilterAge, 0 },
               { kUpperStretch, 0 },
               { kLowerStretch, 0 },
               { kWarmth, 0 },
               { kShape, 0 },
               { kRandomFM, 0.2f },
               { kClickOff, 0.2f },
               { kClickMin, 2 },
               { kClickMax, 8 },
               { kClickColor, 1800 },
               { kPedalClick, 0 },
               { kUpperChannel, 1 },
               { kTune, 0 },
               { kMaxWheels, 91 },
               { kLowerVolume, 0 },
               { kPedalVolume, 0 },
               { kPitchbendUp, 0 },
               { kPitchbendDown, 0 },
               { kExtendedBass, 0 },
               { kMIDIMode, 3 },
               { kKeyboardMode, 2 },
               { kLearnPedalSplit, 0 },
               { kLearnUpperSplit, 0 },
               { kPedalSplit, 36 },
               { kUpperSplit, 60 },
               { kTransposeUpper, 0 },
               { kTransposeLower, 0 },
               { kTransposePedal, 1 },
               { kMidiToPresetKeys, 1 },
               { kViewSelect, 0 },
               { kRotorOn, 1 },
               { kDryLevel, 0 },
               { kBrake, 0 },
               { kHornBrakePos, 0 },
               { kDrumBrakePos, 0 },
               { kReverbPosition, 0 },
               { kVeloToClick, 0 },
               { kUltraBass, 0 },
               { kPercussionPolyphonic, 0 },
               { kMicPosition, 0 },
               { kBalance, 50 },
               { kMasterFX, 1 },
               { kEqualizerOn, 1 },
               { kDistortionOn, 1 },
               { kReverbOn, 1 },
               { kWahOn, 0 },
               { kSubViewSelect, 0 } };

namespace {
// Dresses the common organ shell with two tables: kSimpleRows for parameters with a name and a
// range, kFixed for those that are held at one value. What it adds to the base class is this
// choice, the hiding of most of the named rows, and a percussion menu that drives three other
// parameters.
class CSimpleOrganShell final : public COrganShellBase
{
public:
    CSimpleOrganShell() : COrganShellBase("Tonewheel Organ", "Organ", nullptr, 25)
    {
        SetPluginInfo(EPlugInID(216), kInstrument | kLegacy | kFlag17, s_pLegacyPath, nullptr);
        m_pWhat = "simple tonewheel organ";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    // The order counts: a controller can be hidden only after its row has been added, and the
    // reset comes last so that it reaches the named and the fixed parameters alike.
    long OnSetup() override
    {
        MakeOrgan(m_bSimplifyPlugInsForSXMobix, true);
        AddControllers(kSimpleRows);
        // Each value travels as a row of its own, in an array of one, with empty names and zeros
        // for the range. Whoever asks for kCabinet, say, thus finds a controller with the value 1,
        // just as for a parameter of the first table.
        for (const auto& fixed : kFixed)
            AddControllers(
                std::array{ TParamRow{ int(fixed.m_lParam), EParamKind::Fix, "", "", "", 0, 0, 0, fixed.m_fValue } });
        // Seven of the 31 rows stay in view; the others, with the drawbars and kSimplePercussion
        // among them, exist and have values but carry the hidden flag. A new row is hidden as well
        // unless its index joins this condition.
        for (const TParamRow& row : kSimpleRows)
            if (const long i = row.m_iIndex; i != kMorph && i != kPercTime && i != kDistDrive && i != kRotorSpeed &&
                                             i != kClickOn && i != kVolume && i != kPercussionLevel)
                GetController(int(i))->SetFlag(C::kFlagHidden);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // While SettingOperation() is true the menu leaves its three targets alone, so that values
        // set for them in the same operation are not overwritten.
        if (lIndex == kSimplePercussion && !SettingOperation()) {
            const float f = CtrlValue(lIndex);
            SetParam(kPercLevel, 2.0f);
            // Menu value 0 (2nd) gives harmonic 0 and percussion on; 1 (Off) gives harmonic 1 and
            // percussion off; 2 (3rd) gives harmonic 1 and percussion on. The level goes back to
            // 2, its default in the table, with each choice.
            SetParam(kPercHarmonic, f >= 1.0f);
            SetParam(kPercussionOn, f != 1.0f);
        }
        // The base class hears of every change, the menu's own included, and by then the three
        // parameters have been set.
        COrganShellBase::ControlChange(lIndex);
    }
};
} // namespace
}

// Stands outside the namespace, so that it can be declared without it, and is the way to a class
// that is otherwise local to this file. The new object belongs to the caller.
CPlugInShell* NewInstanceCOrganShell_25() { return new CSimpleOrganShell; }
