/*
 * Joins the electric piano engine to the host as two plug-ins, a full one and a reduced one, over
 * a shared base class. Rows in tables describe the parameters; OnSetup builds the engine, turns
 * rows into controllers and resets these to their defaults. EngineChange scales a changed value
 * and writes it to the engine, or collects a group of related values and hands them over in one
 * call. It relies on the engine and the controllers it reads being there, so both shells make the
 * engine first, and the reduced one adds fixed controllers for what it does not offer.
 */
#include "instruments/epiano/EPiano.h"
#include "dsp/Units.h"
#include "instruments/epiano/EPianoParams.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/Preferences.h"

inline namespace vxdsp {

using namespace EPianoParam;

using C = CCTRLController;

// clang-format off

// Value of a bar in kNotes; smaller values are notes
static constexpr float kBar = 10.0f;
// Note lengths are fractions of a whole note, so 3/16 is a dotted eighth; bar lengths are the
// number of bars times kBar, so 15 is 1.5 bars. SetTremolo passes positions in this table to the
// engine, so inserting or moving an entry changes what those numbers mean.
static constexpr tSyncEntryData kNotes[] = {
    { 1.0f / 96, "1/64t" }, { 1.0f / 64, "1/64" },  { 1.0f / 48, "1/32t" }, { 3.0f / 128, "1/64d" }, { 1.0f / 32, "1/32" }, { 1.0f / 24, "1/16t" },
    { 3.0f / 64, "1/32d" }, { 1.0f / 16, "1/16" },  { 1.0f / 12, "1/8t" },  { 3.0f / 32, "1/16d" },  { 1.0f / 8, "1/8" },   { 1.0f / 6, "1/4t" },
    { 3.0f / 16, "1/8d" },  { 1.0f / 4, "1/4" },    { 1.0f / 3, "1/2t" },   { 3.0f / 8, "1/4d" },    { 1.0f / 2, "1/2" },   { 3.0f / 4, "1/2d" },
    { 1, "1" },             { 1.5f, "1d" },         { 10, "1 Bar" },        { 15, "1.5 Bars" },      { 20, "2 Bars" },      { 30, "3 Bars" },
    { 40, "4 Bars" },       { 50, "5 Bars" },       { 60, "6 Bars" },       { 80, "8 Bars" },        { 100, "10 Bars" },    { 120, "12 Bars" },
    { 160, "16 Bars" },     { 200, "20 Bars" },     { 240, "24 Bars" },     { 280, "28 Bars" },      { 320, "32 Bars" },
};
// Goes into the rows as the table's length and bounds the search in SetTremolo; it follows the
// table by itself.
static constexpr long kNumNotes = long(std::size(kNotes));

// The number beside each name is what SetModel receives, so entries can be sorted by name without
// changing a model's number. The last entry must stay last, because CMarlinShell::OnSetup hides it
// by shortening the menu by one.
static constexpr TParamEntry kModelMenu[] = {
    { "Attack Piano", 11 }, { "Deluxe Classic", 15 }, { "Deluxe Modern", 18 }, { "Electra Piano", 9 }, { "Suitcase Mark I", 0 },
    { "Suitcase Mark I Bright", 13 }, { "Suitcase Mark II", 12 }, { "Suitcase Mark IV", 5 }, { "Stage Mark I", 1 }, { "Stage Mark II", 2 },
    { "Stage Mark II Bright", 3 }, { "Stage Mark II Hard", 4 }, { "Metal Piano", 10 }, { "Wurlitzer 200A", 6 }, { "Wurlitzer 240V", 14 },
    { "Wurlitzer Classic", 17 }, { "Wurlitzer Funk", 8 }, { "Wurlitzer Modern", 16 }, { "Wurlitzer Soft", 7 }, { "The Bellwether", 19 },
};

// The first column ties a row to its parameter, not its place: kDriveMode is number 39 but stands
// among the first rows. Positions divide the range, so Volume with 80 positions over 40 dB moves
// by 0.5 dB, and Voices needs 87 to hit each whole number from 1 to 88. kModel has no row here
// because each shell brings its own model menu. CDfPianoShell also picks rows from this table, so
// a change to Decay, Bell Volume, Voices or Volume affects both plug-ins.
static constexpr TParamRow kParams[] = {
    // index          kind                   name                short      unit  min   max    positions preset format
    { kDecay,           EParamKind::Log,       "Decay",            "Decay",   "%",  10,   1000,  100,      100,   "%f", { .digits = -2 } },
    { kRelease,         EParamKind::Log,       "Release",          "Rel",     "%",  10,   1000,  100,      100,   "%f", { .digits = -2 } },
    { kBell,            EParamKind::TwoLinear, "Bell Volume",      "BellVol", "",   0,    10,    100,      1,     "%f", { .special = "Off", .breakValue = 1, .breakPosition = 50 } },
    { kDamper,          EParamKind::TwoLinear, "Damper Volume",    "DmpVol",  "",   0,    10,    100,      1,     "%f", { .special = "Off", .breakValue = 1, .breakPosition = 50 } },
    { kLowerStretch,    EParamKind::Linear,    "Lower stretch",    "LowStr",  "",   0,    2,     100,      0 },
    { kUpperStretch,    EParamKind::Linear,    "Upper stretch",    "UppStr",  "",   0,    2,     100,      0 },
    { kStereo,          EParamKind::Linear,    "Stereo",           "Stereo",  "",   0,    100,   100,      100,   "%f", { .special = "mono" } },
    { kVoices,          EParamKind::Linear,    "Voices",           "Voices",  "",   1,    88,    87,       20 },
    { kTune,            EParamKind::Linear,    "Tune",             "Tune",    "",   -50,  50,    100,      0,     "%f", { .flags = C::kFlagSymmetric } },
    { kWarmth,          EParamKind::Linear,    "Warmth",           "Warmth",  "",   0,    1,     100,      0.5f },
    { kTreble,          EParamKind::Linear,    "Treble",           "Treble",  "dB", -18,  18,    72,       0 },
    { kBass,            EParamKind::Linear,    "Bass",             "Bass",    "dB", -18,  18,    72,       0 },
    { kDriveGain,       EParamKind::Linear,    "Gain",             "Gain",    "",   0,    30,    90,       0,     "%f", { .prefix = "Drive", .special = "Off" } },
    { kDriveTone,       EParamKind::Log,       "Tone",             "Tone",    "Hz", 100,  10000, 100,      10000, "%f", { .digits = -2, .prefix = "Drive" } },
    { kDriveMode,       EParamKind::Menu,      "Mode",             "Mode",    "",   0,    0,     0,        0,     "%f", { .menu = { { "Overdrive", 0 }, { "Tube", 2 } } } },
    { kPhaserRate,      EParamKind::PolySync,  "Rate",             "Rate",    "Hz", 0,    5,     100,      0,     "#4.2f", { .prefix = "Phaser", .special = "Off", .exponent = 1, .notes = kNumNotes, .noteTable = kNotes, .barValue = kBar, .notesBackwards = true } },
    { kPhaserColor,     EParamKind::Linear,    "Color",            "Color",   "%",  0,    100,   100,      0,     "%f", { .prefix = "Phaser" } },
    { kPhaserStereo,    EParamKind::Linear,    "Stereo",           "Stereo",  "°",  0,    180,   18,       0,     "%f", { .prefix = "Phaser" } },
    { kTremoloRate,     EParamKind::PolySync,  "Rate",             "Rate",    "Hz", 0,    8,     120,      1.8f,  "#4.2f", { .prefix = "Tremolo", .exponent = 1, .notes = kNumNotes, .noteTable = kNotes, .barValue = kBar, .notesBackwards = true } },
    { kTremoloDepth,    EParamKind::Linear,    "Depth",            "Depth",   "%",  0,    100,   100,      0,     "%f", { .prefix = "Tremolo", .special = "Off" } },
    { kTremoloStereo,   EParamKind::Linear,    "Stereo",           "Phase",   "°",  0,    180,   18,       180,   "%f", { .prefix = "Tremolo" } },
    { kChorusIntensity, EParamKind::Linear,    "Intensity",        "Int",     "%",  0,    100,   100,      0,     "%f", { .prefix = "Chorus", .special = "Off" } },
    { kVolume,          EParamKind::Linear,    "Volume",           "Volume",  "dB", -20,  20,    80,       0 },
    { kBendDown,        EParamKind::Linear,    "Bend Range Down",  "BndDwn",  "",   0,    12,    12,       2,     "%f", { .special = "Off" } },
    { kBendUp,          EParamKind::Linear,    "Bend Range Up",    "BendUp",  "",   0,    12,    12,       7,     "%f", { .special = "Off" } },
    { kChorusRate,      EParamKind::Log,       "Rate",             "Rate",    "Hz", 0.1f, 10,    100,      0.7f,  "%f", { .digits = -2, .prefix = "Chorus" } },
    { kSoftDelay,       EParamKind::Linear,    "Delay Pianissimo", "Del pp",  "ms", 0,    100,   100,      0,     "%f", { .flags = C::kFlagUnrestricted } },
    { kHardDelay,       EParamKind::Linear,    "Delay Fortissimo", "Del ff",  "ms", 0,    20,    80,       0,     "%f", { .flags = C::kFlagUnrestricted } },
    { kMidiMode,        EParamKind::Menu,      "MIDI Mode",        "MIDI",    "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagUnrestricted, .restriction = C::kPlayersControllers, .menu = { { "Off", 2 }, { "Mod Wheel to Tremolo", 0 }, { "Full Remote", 1 } } } },
    { kBassBoost,       EParamKind::Linear,    "Bass Boost",       "B Bst",   "%",  0,    100,   100,      100 },
    { kEQ,              EParamKind::OnOff,     "EQ",               "EQ",      "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagSwitch } },
    { kDrive,           EParamKind::OnOff,     "Drive",            "Drive",   "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagSwitch, .prefix = "Drive" } },
    { kPhaser,          EParamKind::OnOff,     "Phaser",           "Phaser",  "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagSwitch, .prefix = "Phaser" } },
    { kTremolo,         EParamKind::OnOff,     "Tremolo",          "Tremolo", "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagSwitch, .prefix = "Tremolo" } },
    { kChorus,          EParamKind::OnOff,     "Chorus",           "Chorus",  "",   0,    0,     0,        1,     "%f", { .flags = C::kFlagSwitch, .prefix = "Chorus" } },
    { kPhaserSync,      EParamKind::OnOff,     "Sync",             "PhSync",  "",   0,    0,     0,        0,     "%f", { .flags = C::kFlagSwitch, .prefix = "Phaser" } },
    { kTremoloSync,     EParamKind::OnOff,     "Sync",             "TrSync",  "",   0,    0,     0,        0,     "%f", { .flags = C::kFlagSwitch, .prefix = "Tremolo" } },
    { kFix,             EParamKind::Fix,       "Fix",              "Fix",     "--", 0,    0,     0,        0 },
    { kView,            EParamKind::Menu,      "View",             "View",    "",   0,    0,     0,        0,     "%f", { .flags = C::kFlagPlaceholder | C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Effects" }, { "Details" } } } },
    { kPage,            EParamKind::Linear,    "Page",             "Page",    "",   0,    20,    20,       0,     "%f", { .flags = C::kFlagsInternal, .restriction = C::kPlayersSetup } },
};
// clang-format on

namespace {
// Base of both electric pianos, which share the engine and the parameters' numbers
class CEPianoShellBase : public CPlugInShell
{
public:
    using CPlugInShell::CPlugInShell;

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kOwnTimeGrid; } // because MIDI controllers turn parameters
    // Until Make has run there is no engine to ask, and -1 is returned instead of a count.
    long GetNumUsedVoices() override { return m_pPiano ? m_pPiano->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pPiano ? m_pPiano->GetMaxNumVoicesInUse(bReset) : -1; }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pPiano.get(); }
    // Has no test for a missing engine, unlike the voice counts and MidiEvent, so processing may
    // start only after OnSetup. The same holds for OnReset.
    void OnExecute(TProcessInfo* pInfo) override { m_pPiano->Process(pInfo); }
    void OnReset() override { m_pPiano->Reset(); }
    // Returns -1 if an event comes in before the engine exists.
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        return m_pPiano ? m_pPiano->MidiEvent(pEvent, false) : -1;
    }
    // Takes the value in the units of the parameter table, such as percent or milliseconds; the
    // conversion to the engine's units is done inside.
    void EngineChange(long lIndex, float fValue) override;

protected:
    // Must come first in OnSetup: EngineChange dereferences m_pPiano, so no controller may report
    // a value before this. The engine is built for the sample rate of this moment and gets a
    // pointer back to the shell.
    void Make() { m_pPiano = std::make_unique<CEPiano>(GetSampleRate(), this); }
    // Owned by the shell and empty until Make.
    std::unique_ptr<CEPiano> m_pPiano;

private:
    void SetPhaser();
    void SetTremolo();
};
} // namespace

// Sends all phaser settings at once, read afresh from the controllers, so it does not matter which
// of them changed.
void CEPianoShellBase::SetPhaser()
{
    // The second member is the sync flag and the two zeros are the note and bar lengths; all three
    // stay like this when sync is off, and the rate then counts in Hz.
    CEPiano::TPhaser phaser = {
        CtrlValue(kPhaser) != 0.0f, false, CtrlValue(kPhaserRate), 0.0f, 0.0f, CtrlValue(kPhaserColor),
        CtrlValue(kPhaserStereo)
    };
    // With sync on, the rate controller holds a value from kNotes. Below kBar it is a note length
    // and is used as it is, so 0.25 sets m_fNotes to 0.25; from kBar on it is divided, so 15 sets
    // m_fBars to 1.5. The other of the two stays 0.
    if (CtrlValue(kPhaserSync) != 0.0f) {
        phaser.m_bSynced = true;
        (phaser.m_fRate < kBar ? phaser.m_fNotes : phaser.m_fBars) =
            phaser.m_fRate < kBar ? phaser.m_fRate : phaser.m_fRate / kBar;
    }
    m_pPiano->SetPhaser(phaser);
}

// Sends depth, rate and stereo phase together. The sign of the rate tells the engine which kind it
// is: positive for Hz, negative for a note value.
void CEPianoShellBase::SetTremolo()
{
    // With sync on, the value is looked up in kNotes and replaced by its position, counted from 1
    // and negated: 1/4 is at index 13 and becomes -14. Counting from 1 keeps the first entry apart
    // from a rate of 0. The tolerance of 0.0001 absorbs rounding and is far below the smallest gap
    // in the table, about 0.0026. A value that matches no entry goes on unchanged.
    float fRate = CtrlValue(kTremoloRate);
    if (CtrlValue(kTremoloSync) != 0.0f)
        for (int i = 0; i < int(kNumNotes); ++i)
            if (std::abs(kNotes[i].value - fRate) < 1e-4f)
                fRate = -float(i + 1); // number of the note value
    // The switch has no argument of its own: off is sent as depth 0, while rate and phase are
    // still passed on.
    m_pPiano->SetTremolo(CtrlValue(kTremolo) != 0.0f ? CtrlValue(kTremoloDepth) : 0.0f, fRate,
                         CtrlValue(kTremoloStereo));
}

// Some cases use f directly. Those that need several parameters ignore it and read everything with
// CtrlValue, which requires that the controller already holds the new value and that all
// controllers of the group exist.
void CEPianoShellBase::EngineChange(long lIndex, float f)
{
    // Fetched before the switch, so the engine must exist for any index, even one without a case.
    CEPianoBackplane& keys = m_pPiano->Keys();
    switch (lIndex) {
    // Falls through on purpose, so that the equalizer settings are sent again after each change of
    // model.
    case kModel: m_pPiano->SetModel(int(f)); [[fallthrough]];
    case kTreble:
    case kBass:
    // The switch is passed as a flag along with both gains, so the gains reach the engine even
    // while the equalizer is off.
    case kEQ: m_pPiano->SetEqualizer(CtrlValue(kEQ) != 0.0f, CtrlValue(kBass), CtrlValue(kTreble)); break;
    // Percent becomes a factor: the preset of 100 gives 1, and the range of 10 to 1000 gives 0.1
    // to 10.
    case kDecay: keys.m_Voicing.m_fDecay = 0.01f * f; break;
    case kRelease: keys.m_Voicing.m_fRelease = 0.01f * f; break;
    // Bell and damper volume are factors already, with 1 as the preset, and need no scaling.
    case kBell: keys.m_Voicing.m_fBell = f; break;
    case kDamper: keys.m_Voicing.m_fDamper = f; break;
    // Milliseconds become seconds, so the largest soft delay of 100 ms arrives as 0.1.
    case kSoftDelay: keys.m_Voicing.m_fSoftDelay = 0.001f * f; break;
    case kHardDelay: keys.m_Voicing.m_fHardDelay = 0.001f * f; break;
    case kLowerStretch: m_pPiano->m_fStretchBelow = f; break;
    case kUpperStretch: m_pPiano->m_fStretchAbove = f; break;
    case kStereo: keys.m_fSpread = 0.01f * f; break;
    case kVoices: m_pPiano->m_lPolyphony = long(f); break;
    // The range of -50 to 50 becomes -0.5 to 0.5.
    case kTune: m_pPiano->m_fTune = 0.01f * f; break;
    case kWarmth: keys.m_fWarmth = f; break;
    case kDriveGain:
    case kDriveTone:
    case kDrive:
    case kDriveMode:
        // The menu value is cast straight to EDrive, so the numbers in the kDriveMode menu, 0 and
        // 2, must match that enum. Switching the drive off is sent as gain 0.
        m_pPiano->SetDrive(CEPiano::EDrive(long(CtrlValue(kDriveMode))),
                           CtrlValue(kDrive) != 0.0f ? CtrlValue(kDriveGain) : 0.0f, CtrlValue(kDriveTone));
        break;
    case kPhaserRate:
    case kPhaserColor:
    case kPhaserStereo:
    case kPhaser:
    case kPhaserSync: SetPhaser(); break;
    case kTremoloRate:
    case kTremoloDepth:
    case kTremoloStereo:
    case kTremolo:
    case kTremoloSync: SetTremolo(); break;
    case kChorusIntensity:
    case kChorusRate:
    case kChorus:
        // As with drive and tremolo, off means an intensity of 0; the stored intensity stays in
        // its controller and returns when the switch goes on.
        m_pPiano->SetChorus(CtrlValue(kChorus) != 0.0f ? CtrlValue(kChorusIntensity) : 0.0f, CtrlValue(kChorusRate));
        break;
    // Volume is applied by the shell's output gain and not by the engine.
    case kVolume: SetOutputGain(GainFromDb(f)); break;
    case kBendDown: m_pPiano->m_fBendDown = f; break;
    case kBendUp: m_pPiano->m_fBendUp = f; break;
    // Handed over in percent, unlike most other percentages here, which are scaled to factors
    // first.
    case kBassBoost: m_pPiano->SetBassBoost(f); break;
    }
}

namespace {
// The full plug-in: it offers the whole parameter table, note sync for phaser and tremolo, and a
// bend range that MIDI can set.
class CMarlinShell final : public CEPianoShellBase
{
public:
    CMarlinShell() : CEPianoShellBase("Heirloom Electric Piano", "E-Piano", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(213), kHasEditor | kInstrument, s_pVintageInstPath, "");
        m_pWhat = "electric pianos with tines or reeds";
    }
    std::vector<int> GetMostImportantParameterIDs() override { return { kBass, kVolume }; }
    // A fifth of a second in samples, 9600 at 48 kHz; leaving bypass takes 0.
    long OnSetBypass() override { return long(0.2f * GetSampleRate()); }
    long OnClrBypass() override { return 0; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs = { kPhaserSync, kTremoloSync }; }
    short GetCurrentSettingsVersion() override { return 2; }
    // Version 1 must stay accepted so that older settings still load, although new ones are saved
    // as 2.
    bool CheckSettingVersion(short sVersion) override { return sVersion == 1 || sVersion == 2; }
    using CPlugInShell::CheckCompatibility;
    // Settings in the first format carry a different magic2. It is exchanged in a copy, so the
    // base class check accepts them and the caller's header stays as it was. The using line above
    // keeps the base's other overloads visible, which this override would otherwise hide.
    bool CheckCompatibility(tSetHeader const& header) override
    {
        tSetHeader current = header;
        if (header.magic2 == 0x53414D50) // 'SAMP', in the first settings
            current.magic2 = 0x50505354;
        return CPlugInShell::CheckCompatibility(current);
    }

    long OnSetup() override
    {
        Make();
        bool bExists = false;
        // The last model is offered only if the preference exists and is true. Otherwise the
        // negation yields 1 and the menu gets 19 of its 20 entries.
        const size_t uModels = std::size(kModelMenu) - !(PrefsGetBool("ZivizUvovo", bExists) && bExists);
        const TParamRow aModel[] = { { kModel,
                                       EParamKind::Menu,
                                       "Model",
                                       "Model",
                                       "",
                                       0,
                                       0,
                                       0,
                                       0,
                                       "%f",
                                       { .flags = C::kFlagTakenOver, .softMute = true, .sharedMenu = { kModelMenu, uModels } } } };
        AddControllers(aModel);
        AddControllers(kParams);
        // Links each sync switch to its rate controller. This has to follow AddControllers, since
        // GetController must find the rate, and RegisterPolySync must come before the move, which
        // leaves pSync empty.
        for (auto [iSwitch, iRate] : { std::pair(kPhaserSync, kPhaserRate), std::pair(kTremoloSync, kTremoloRate) }) {
            auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(iSwitch));
            pSync->RegisterPolySync(GetController(iRate));
            NewDependency(std::move(pSync));
        }
        // Comes last, when all controllers and the sync links are in place.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // A bend range message is evaluated first, then the same event goes on to the engine like
        // any other.
        if (m_pPiano)
            CheckAndHandleRPN(pEvent, -1);
        return CEPianoShellBase::MidiEvent(pEvent);
    }
    // MIDI has a single range for both directions, so a range of 12 sets Bend Down and Bend Up to
    // 12, replacing their different presets of 2 and 7.
    void SetPBRangeFromRPN(int iRange, bool) override
    {
        for (int i : { kBendDown, kBendUp })
            GetController(i)->SetValue(float(iRange));
    }
};
} // namespace

namespace {
// The electric piano of small hosts: few parameters, all others are fixed
class CDfPianoShell final : public CEPianoShellBase
{
public:
    // Has the same plug-in ID, 213, as the full version; the last base class argument is 20 here
    // and 0 there.
    CDfPianoShell() : CEPianoShellBase("Electric Piano", "EPiano", nullptr, 20)
    {
        SetPluginInfo(EPlugInID(213), kInstrument | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "simple electric piano";
    }
    // Adds the adjustable parameters first and then fills the gaps from kFixed, so the code in the
    // base class finds every controller it reads. No sync links are needed, as both sync switches
    // are fixed at 0.
    long OnSetup() override
    {
        Make();
        // clang-format off
        const TParamRow aParams[] = {
            { kModel, EParamKind::Menu, "Model", "Model", "", 0, 0, 0, 0, "%f", { .softMute = true, .menu = { { "Tines", 0 }, { "Reeds", 6 } } } },
            { kTremoloDepth, EParamKind::Linear, "Tremolo", "Tremolo", "%", 0, 100, 100, 0, "%f", { .flags = C::kFlagUnrestricted, .special = "Off" } },
            { kChorusIntensity, EParamKind::Linear, "Chorus", "Chorus", "%", 0, 100, 100, 0, "%f", { .flags = C::kFlagUnrestricted, .special = "Off" } },
        };
        AddControllers(aParams);
        // Takes four rows unchanged from the shared table, each passed on as a list of length one.
        for (TParamRow const& row : kParams)
            if (row.m_iIndex == kDecay || row.m_iIndex == kBell || row.m_iIndex == kVoices || row.m_iIndex == kVolume)
                AddControllers({ &row, 1 });
        // Without this menu, the entry in kFixed below sets MIDI Mode to 2, which is Off.
        if (!m_bSimplifyPlugInsForSXMobix) {
            const TParamRow aMidi[] = { { kMidiMode, EParamKind::Menu, "MIDI Mode", "MIDI", "", 0, 0, 0, 0, "%f",
                                          { .menu = { { "ModWheel to Tremolo", 0 }, { "Off", 2 } } } } };
            AddControllers(aMidi);
        }
        // Used only for parameters that have no controller yet. Tremolo and Chorus must be on
        // here, or their adjustable amounts would be sent as 0. Some values differ from the
        // presets in kParams: Bend Up is 2 instead of 7, and the chorus rate 0.76 instead of 0.7.
        // A parameter newly read in EngineChange needs an entry here or a row above.
        static constexpr std::pair<int, float> kFixed[] = {
            { kRelease, 100 }, { kDamper, 1 }, { kLowerStretch, 0 }, { kUpperStretch, 0 }, { kStereo, 100 }, { kTune, 0 }, { kWarmth, 0.5f },
            { kTreble, 0 }, { kBass, 0 }, { kDriveGain, 0 }, { kDriveTone, 10000 }, { kDriveMode, 0 }, { kPhaserRate, 0 }, { kPhaserColor, 0 },
            { kPhaserStereo, 0 }, { kTremoloRate, 1.8f }, { kTremoloStereo, 180 }, { kView, 0 }, { kBendDown, 2 }, { kBendUp, 2 },
            { kChorusRate, 0.76f }, { kSoftDelay, 0 }, { kHardDelay, 0 }, { kEQ, 1 }, { kDrive, 0 }, { kPhaser, 0 }, { kTremolo, 1 },
            { kChorus, 1 }, { kBassBoost, 100 }, { kPhaserSync, 0 }, { kTremoloSync, 0 }, { kMidiMode, 2 },
        };
        // clang-format on
        for (auto [iIndex, fValue] : kFixed)
            if (!GetController(iIndex)) {
                // The fixed value goes in as the preset, so the reset below applies it like any
                // other default.
                const TParamRow aRow[] = { { iIndex, EParamKind::Fix, "Fix", "Fix", "--", 0, 0, 0, fValue } };
                AddControllers(aRow);
            }
        ResetAllControllersToDefaultValue();
        return 0;
    }
};
} // namespace
}

// The caller receives ownership of the new shell, here and in the function below.
CPlugInShell* NewInstanceCMarlinShell() { return new CMarlinShell; }
CPlugInShell* NewInstanceCMarlinShell_20() { return new CDfPianoShell; }
