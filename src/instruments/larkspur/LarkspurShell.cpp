/*
 * Joins the synthesizer engine to the host: builds the controllers and the rules between them,
 * turns their values into settings, and passes on audio and MIDI. ControlChange reacts to a single
 * controller, mostly by adjusting others or the display, while ControllerChange has Sound gather
 * the settings and hands the engine a complete set. OnExecute renders and posts the LFO lights.
 * Saving tables and announcing new graphs wait for OnIdle and UserIdle, which find the work in
 * flags and pointers. OnSetup has to come first, as it creates the engine that ControllerChange
 * and OnExecute use without a test.
 */
#include "instruments/larkspur/LarkspurShell.h"
#include "framework/MeterInfo.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/DEPValueString.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/Preferences.h"
#include "platform/Progress.h"
#include "synth/SynthMenus.h"
#include <algorithm>
#include <cmath>
#include <tuple>

inline namespace vxdsp {

using namespace Larkspur;

using C = CCTRLController;
using S = TLarkspurSettings;

// Both bits together, for controllers that should leave the host's view as well as the editor.
// ShowOscillator uses the hidden bit by itself for those that were never the host's to automate.
static constexpr int kHiddenFromHost = C::kFlagHidden | C::kFlagTakenOver;
static constexpr float kEffectTail = 0.5f; // seconds: the flanger's feedback

CLarkspurShell::CLarkspurShell() : CPlugInShell("Larkspur", "Larkspr", "Larkspur", 0)
{
    SetPluginInfo(EPlugInID(279), kInstrument | kHasEditor, s_pSynthesizerPath, s_pSynthesizerLegacyPath);
    m_pWhat = "synth: analog, sync, FM and wavetables";
}

tIOConfig const* const* CLarkspurShell::GetIOConfigList() const { return s_aptStereoOut; }

CLarkspurShell::~CLarkspurShell()
{
    // Cancel comes before Wait, so that closing the plug-in needn't last as long as a search that
    // is still running. The tasks must have ended before the members they may use go away.
    if (m_pFinder)
        m_pFinder->Cancel();
    m_Tasks.Wait();
    VXReleaseProgressIndicator(m_uProgress);
    m_pSynth.reset(); // its voices hold tables
    // The current table joins the retired ones, so that one call frees them together.
    if (m_pTable)
        m_vOldTables.push_back(m_pTable);
    DeleteOldTables();
}

// Set-up

long CLarkspurShell::OnSetup()
{
    m_pSynth = std::make_unique<CLarkspur>(GetSampleRate(), this, GetMaxFrames());
    m_DefaultTable.emplace(MakeDefaultTable);
    {
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        // OnExecute posts to 16 times the number of the LFO and GetSyncValueInfo asks for the same
        // two numbers, so 0 and 16 must agree in the three places.
        m_Meters.Define(0, "eLarkspurUIParamLFO", 0.0, 1.0, 0.0, kSyncMean);
        m_Meters.Define(16, "eLarkspurUIParamVibrato", 0.0, 1.0, 0.0, kSyncMean);
    }
    AddControllers(LarkspurParams());
    // These are positions in the menu, not values of ELarkspurFilter, where 0, 9 and 10 are real
    // filters.
    for (int i : { 0, 9, 10, 15, 16, 21, 22 }) // headings and lines
        static_cast<CCTRLMenu*>(GetController(kFilterType))->EnableSelection(i, false, false);
    AddTargetMenus();
    AddTableMenus();
    // In hosts that can't switch MIDI mono mode it is always on
    const int iMonoFlags =
        C::kFlagTakenOver | (m_bSupportsSwitchableMIDIMonoMode ? C::kFlagUnrestricted : C::kFlagFixed);
    // clang-format off
    const TParamRow aMonoMode[] = {
        { kMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0,
          m_bSupportsSwitchableMIDIMonoMode ? -1.0f : 0.0f, "%f", { .flags = iMonoFlags, .sharedMenu = kMonoModeMenu } },
        { kChannelBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48,
          "%f", { .flags = iMonoFlags } },
    };
    // clang-format on
    AddControllers(aMonoMode);
    // Changes of these five take effect while the output is faded out. RememberControlChange does
    // the same for some menus, depending on what is playing.
    for (int i : { kPolyphony, kUnison, kOscType, kFilterOn, kFXOn })
        GetController(i)->m_bSoftMute = true;
    // The rules look controllers up by number, so the tables, the target menus and the mono mode
    // pair must have been added by now.
    AddRules();

    struct TGroup
    {
        int m_iFirst;
        char const* m_pPath;
    };
    // clang-format off
    static constexpr TGroup kGroups[] = {
        { 1, "Global" },    { 101, "Controller Modulation" }, { 201, "Oscillator" },    { 203, "Vibrato" },
        { 204, "Glide/Autobend" }, { 209, "Oscillator" },     { 401, "Filter" },        { 501, "Effect" },
        { 601, "LFO" },     { 651, "Vibrato" },               { 701, "Filter Envelope" }, { 801, "Amp Envelope" },
        { 2000, "Wavetable" },
    };
    // clang-format on
    for (int i = 1; i < kNumParams; ++i)
        if (C* const p = GetController(i))
            p->m_pPath = std::find_if(std::rbegin(kGroups), std::rend(kGroups), [=](TGroup const& g) {
                             // Searching from the back finds the last group that begins at or
                             // before i: 206 skips 209 and takes 204, Glide/Autobend, while 203 by
                             // itself is Vibrato. The rows must therefore ascend, and the first
                             // must begin at 1, or the search could end without a row to read
                             // from.
                             return g.m_iFirst <= i;
                         })->m_pPath;
    for (int i = kAnalogWave1; i <= kTableTarget; ++i) // songs may set them before the type that has them
        GetController(i)->SetFlag(C::kFlagAccessible);
    GetController(kAutobend)->SetFlag(C::kFlagAccessible);
    ShowAutobend();
    ShowOscillator();
    ResetAllControllersToDefaultValue();
    return 0;
}

void CLarkspurShell::AddTargetMenus()
{
    struct TMenu
    {
        int m_iIndex;
        char const *m_pName, *m_pShortName;
        float m_fPreset;
    };
    for (TMenu const& menu : { TMenu{ kVelocityTo, "Velocity To", "Vel To", 0.0f },
                               { kWheelTo, "Mod Wheel To", "Mod Whl To", 2.0f },
                               { kPressureTo, "Aftertouch To", "Touch To", 1.0f },
                               { kControlXTo, "Ctrl X To", "Ctrl X To", 2.0f } }) {
        // Without the variation entry the menu is one shorter. The count given to the constructor
        // has to match the calls of add below.
        const bool bVariation = !m_bSimplifyPlugInsForSXMobix;
        auto p = std::make_unique<CCTRLMenu>(menu.m_pName, menu.m_pShortName, "", bVariation ? 5 : 4, this,
                                             C::kFlagTakenOver, false);
        int i = 0;
        const auto add = [&](char const* pName, char const* pShortName, S::ETarget eTarget) {
            // An entry's value is its ETarget, not its position, because Sound casts the value
            // back. LFO Rate is thus 1 whether it comes fourth or, without the variation entry,
            // third, and stored sounds keep their meaning.
            p->SetSelectionName(i++, pName, pShortName, nullptr, float(eTarget), false);
        };
        add("Filter Cutoff", nullptr, S::kToCutoff);
        add(m_aShapeName, "Wave Shape", S::kToShape);
        if (bVariation)
            add(m_aVariationName, menu.m_iIndex == kControlXTo ? "Wave Vari" : "Wave Variation", S::kToVariation);
        add("LFO Rate", nullptr, S::kToLfoRate);
        add("Vibrato Rate", nullptr, S::kToVibratoRate);
        AddController(menu.m_iIndex, menu.m_fPreset, std::move(p));
    }
}

void CLarkspurShell::AddRules()
{
    // The value -1 means that mono mode is off, and then the bend range of the note channels has
    // no use.
    NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kMonoMode, kChannelBendRange, -1.0f));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    // The plain pointer is taken before the rule is moved away, since MidiEvent and OnIdle go on
    // calling it. NewDependency receives the ownership.
    m_pLearn = pLearn.get();
    pLearn->RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(GetController(kControlX)));
    NewDependency(std::move(pLearn));
    for (auto [iServer, pBase, pText] : { std::tuple(kShapeNames, "Wave Shape", m_aShapeName),
                                          std::tuple(kVariationNames, "Wave Variation", m_aVariationName) }) {
        // ShowOscillator sets the two server controllers to the oscillator type. Their rule gets
        // the base text, the brackets and the buffer that AddTargetMenus used as the name of an
        // entry, so that the menus can name what the shape is for the present oscillator. The size
        // of m_aShapeName is passed for both buffers, so m_aVariationName must not be smaller.
        auto pNames = std::make_unique<CDEPValueString>(this);
        pNames->RegisterStringServer(GetController(iServer), pBase, " (", ")", pText, sizeof m_aShapeName);
        for (int i : { kVelocityTo, kWheelTo, kPressureTo, kControlXTo })
            pNames->RegisterStringUser(GetController(i));
        NewDependency(std::move(pNames));
    }
    // With a wave other than the pulse the width has no effect, so its controller is disabled.
    for (int iWave : { kAnalogWave1, kAnalogWave2, kSyncWave1, kSyncWave2 }) // iWave + 1 is the pulse width
        NewDependency(std::make_unique<CDEPDisableUnlessValueX>(this, iWave, iWave + 1, float(CBlitOsc::kPulse)));
    for (auto [iSwitch, iRate] : { std::pair(kFXSync, kFXRate), { kLfoSync, kLfoRate }, { kVibSync, kVibRate } }) {
        auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(iSwitch));
        pSync->RegisterPolySync(GetController(iRate));
        NewDependency(std::move(pSync));
    }
}

// What people see

void CLarkspurShell::ShowOscillator()
{
    struct TRow
    {
        int m_iIndex;
        unsigned m_uTypes;         // oscillators that have it, as bits
        bool m_bAutomated = false; // only while it is shown
    };
    // These turn the numbers of EOscillator into bits, so that one row can belong to several
    // types.
    constexpr unsigned kAnalog = 1 << S::kAnalog, kSync = 1 << S::kSync, kTable = 1 << S::kTable, kFM = 1 << S::kFM;
    // clang-format off
    static constexpr TRow kRows[] = {
        { kAnalogWave1, kAnalog }, { kAnalogWidth1, kAnalog }, { kAnalogWave2, kAnalog }, { kAnalogWidth2, kAnalog },
        { kSemitone, kAnalog | kTable, true }, { kDetune, kAnalog | kTable, true }, { kTableShape1, kTable, true },
        { kTableShape2, kTable, true }, { kTableTarget, kTable }, { kSyncWave1, kSync }, { kSyncWidth1, kSync },
        { kSyncWave2, kSync }, { kSyncWidth2, kSync }, { kSyncAmount, kSync, true }, { kFMIntensity, kFM, true },
        { kFMHarmonic, kFM, true }, { kFMInharmonic, kFM, true }, { kFMShape, kFM, true }, { kFMTarget, kFM },
        { 2000, kTable },
        { kWavetables, kTable }, { kTableAction, kTable }, { kAnalysis, kTable }, { kReversed, kTable },
    };
    // clang-format on
    bool bExists = false;
    // Being static, this is read once, by the first call in the process; a later change of the
    // preference has no effect until the next start.
    static const bool s_bTimbre = PrefsGetBool("VavudevavSync", bExists) && bExists;
    const int iType = int(CtrlValue(kOscType));
    if (s_bTimbre && iType == S::kSync)
        GetController(kSyncTimbre)->ClrFlag(C::kFlagHidden);
    else
        GetController(kSyncTimbre)->SetFlag(kHiddenFromHost);
    SetParam(kShapeNames, float(iType));
    SetParam(kVariationNames, float(iType));
    for (TRow const& row : kRows) {
        C* const p = GetController(row.m_iIndex);
        if (!p)
            continue;
        // In the simplified variant these two stay hidden even with the wavetable oscillator.
        const bool bDeadHere =
            m_bSimplifyPlugInsForSXMobix && (row.m_iIndex == kTableAction || row.m_iIndex == kAnalysis);
        // The shift binds tighter than the mask. For the wavetable oscillator, type 2, the bit is
        // 4: kSemitone has 1 + 4 and is shown, kSyncAmount has 2 and is hidden.
        if (row.m_uTypes & 1u << iType && !bDeadHere)
            p->ClrFlag(row.m_bAutomated ? kHiddenFromHost : C::kFlagHidden);
        else
            p->SetFlag(row.m_bAutomated ? kHiddenFromHost : C::kFlagHidden);
    }
}

void CLarkspurShell::ShowAutobend()
{
    if (CtrlValue(kGlideType) == 0.0f)
        GetController(kAutobend)->SetFlag(kHiddenFromHost);
    else
        GetController(kAutobend)->ClrFlag(kHiddenFromHost);
}

// Controller 74 opens and closes the low-passes, unless it has a task of its own
void CLarkspurShell::KeepFilterFromBrightness()
{
    static constexpr int kOthers[] = { kHP12Creamy, kBP6Creamy, kBR6Creamy, kPeakCreamy, kBP6Gritty, kHP12Gritty,
                                       kBP12Edgy,   kHP24Edgy,  kBP6Sharp,  kHP6Sharp,   kFilterLine };
    const int iFilter = int(CtrlValue(kFilterType));
    // Sound reads the result. It is worked out again when the filter type or controller X changes,
    // which also replaces a value that SetValueForKey has set.
    m_bBrightness = CtrlValue(kControlX) != 74.0f &&
                    std::find(std::begin(kOthers), std::end(kOthers), iFilter) == std::end(kOthers);
}

void CLarkspurShell::SetValueForKey(void const* pKey, void const* pValue)
{
    CPlugInShell::SetValueForKey(pKey, pValue);
    // A key that isn't a string gives null here and is left to the base class, as are other names
    // and values that aren't Boolean.
    auto const* const pName = KolxCast<__KolxString>(pKey);
    if (!pName || pName->Text() != "NoCC74Hardwire" || KolxTypeOf(pValue) != KolxType::Boolean)
        return;
    m_bBrightness = !KolxBoolIsTrue(pValue);
    // Sets off an update, because m_bBrightness is no controller and its change would otherwise
    // not reach the voices.
    ControllerChanged();
}

// These menus, too, change while the output is faded out, but only if what they choose is heard
void CLarkspurShell::RememberControlChange(long lIndex)
{
    CPlugInShell::RememberControlChange(lIndex);
    const auto isHeard = [=, this] {
        switch (lIndex) {
        case kAnalogWave1:
        case kAnalogWave2: return CtrlValue(kOscType) == float(S::kAnalog);
        case kSyncWave1:
        case kSyncWave2: return CtrlValue(kOscType) == float(S::kSync);
        case kFilterType: return CtrlValue(kFilterOn) != 0.0f;
        case kFXType: return CtrlValue(kFXOn) != 0.0f;
        default: return false;
        }
    };
    // A fade costs a short gap, so it is spared where nothing could click: a new kAnalogWave1
    // while the FM oscillator plays passes without one.
    if (isHeard())
        SetMute();
}

void CLarkspurShell::ControlChange(long lIndex)
{
    const float f = CtrlValue(lIndex);
    switch (lIndex) {
    case kOscType:
        ShowOscillator();
        // The wavetable oscillator needs something to read even if no table has been selected yet.
        if (!m_pTable)
            PlayDefaultTable();
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        // Just a flag; UserIdle takes it back with Exchange and tells the editor to fetch the
        // graph.
        m_abGraphChanged[0] = m_abGraphChanged[1] = true;
        break;
    case kGlideOn:
    case kGlideType:
        ShowAutobend();
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        break;
    case kFXType:
        // Chorus and flanger each remember their own intensity and rate. A change of type brings
        // back the pair stored for the new one, and the two cases below store what is set later.
        // Their index arithmetic needs kFXRate right after kFXIntensity.
        for (int k : { 0, 1 })
            SetParam(kFXIntensity + k, m_aafEffects[f != 0.0f][k]);
        break;
    case kFXIntensity:
    case kFXRate: m_aafEffects[CtrlValue(kFXType) != 0.0f][lIndex - kFXIntensity] = f; break;
    case kFilterType:
    case kControlX: KeepFilterFromBrightness(); break;
    // An attack of 0.3 ms sets the start phase to -2, one of 10 ms to -1. This replaces whatever
    // kStartPhase held, so a sound that wants another phase must set it after the attack.
    case kAmpAttack: SetParam(kStartPhase, f <= 0.5f ? -2.0f : -1.0f, C::kSnap | C::kChange); break; // a hard start
    // The release is in ms, so 0.004 makes four times its length in seconds. With 100 ms at 48 kHz
    // this is (0.4 + 0.5) * 48000 = 43200 frames. The tail is added even if no effect is on, which
    // merely keeps the region open a little longer.
    case kAmpRelease: SetRegionGate(long((0.004f * f + kEffectTail) * GetSampleRate())); break;      // to -80 dB
    case kLfoWave: m_abGraphChanged[0] = true; break;
    case kVibWave: m_abGraphChanged[1] = true; break;
    case kWavetables: SelectTable(f); break;
    case kTableAction:
        // With another oscillator the action would change tables that nobody hears, so it is
        // ignored.
        if (CtrlValue(kOscType) == float(S::kTable))
            DoTableAction(int(f));
        break;
    case kAnalysis: // again, for the same file
        // Needs a table that came from a file which still exists, and the custom table must be the
        // selected one; otherwise nothing happens. While a search is running a message appears
        // instead of a second search.
        if (m_bFromFile && m_SoundFile.Exists() && SelectedTables() == kCustomTable) {
            if (m_iWork == kIdle)
                StartFinding(m_SoundFile, false);
            else
                ShowMessage(kBusy);
        }
        break;
    case kActiveTab: m_abGraphChanged[f != 0.0f] = true; break;
    default: break;
    }
}

// The sound

static long LfoWave(float fMenuValue)
{
    // The menu value is shifted by one: -1 gives the falling ramp, 0 the triangle, 1 the rising
    // ramp, 3 and 4 the bipolar and the unipolar square. Values outside are held at the nearest
    // end.
    static constexpr CPolyLfo::EWave kWaves[] = { CPolyLfo::kFallingRamp,   CPolyLfo::kTriangle,
                                                  CPolyLfo::kRisingRamp,    CPolyLfo::kTriangle,
                                                  CPolyLfo::kBipolarSquare, CPolyLfo::kUnipolarSquare };
    return kWaves[std::clamp(int(fMenuValue) + 1, 0, 5)];
}

TLarkspurSettings CLarkspurShell::Sound()
{
    const auto route = [this](int iTarget) { // iTarget + 1 is its amount
        // The target becomes an index in the voices, so a stored value out of range is brought
        // back to 0 to 4.
        return S::TRoute{ std::clamp(int(Value(iTarget)), 0, S::kNumTargets - 1), Value(iTarget + 1) };
    };
    const auto envelope = [this](int iFirst) {
        return S::TEnvelope{ Value(iFirst), Value(iFirst + 1), Value(iFirst + 2), Value(iFirst + 3),
                             Value(iFirst + 4) };
    };
    const auto lfo = [this](int iWave, int iSync, int iRate, int iVia, int iAmount) {
        const float fRate = CtrlValue(iRate); // the sync switch changes it, too
        auto const* const pRate = static_cast<CCTRLPolySync const*>(GetController(iRate));
        // Type 1 is a period in bars, found by dividing by the value of one bar; type 2 is a
        // period in notes, taken as it is. Type 0 leaves both at 0, and the LFO runs freely at
        // m_fRate in Hz.
        const long lType = pRate->GetValueType(fRate);
        return S::TLfo{ .m_lWave = LfoWave(Value(iWave)),
                        .m_fRate = fRate,
                        .m_fBars = lType == 1 ? fRate / pRate->GetBarValue() : 0.0f,
                        .m_fNotes = lType == 2 ? fRate : 0.0f,
                        .m_bSynced = lType != 0,
                        .m_bRestarts = Value(iSync) == 1.0f,
                        .m_iVia = int(Value(iVia)),
                        .m_fViaAmount = Value(iAmount) };
    };
    static constexpr int kGlides[] = { S::kGlideOsc1, S::kGlideOsc2, S::kGlideOsc1 | S::kGlideOsc2,
                                       S::kGlideOsc1 | S::kGlideOsc2 | S::kGlideOpposed,
                                       S::kGlideOsc1 | S::kGlideOsc2 | S::kGlideFilter };
    // Number in the voices for each ELarkspurFilter
    static constexpr int8_t kFilters[] = { 0,  1,  2,  3,  5,  6,  7,  8,  4,  9,  10, 11, -1, -1, -1,
                                           -1, -1, -1, -1, -1, -1, -1, -1, -1, 12, 13, 14, 15, 16, 17 };
    if (const int i = int(Value(kFilterType)); i < kFirstNoFilter && kFilters[std::clamp(i, 0, 29)] >= 0)
        m_iFilter = kFilters[i]; // headings and lines of the menu leave it as it was

    const int iType = std::clamp(int(Value(kOscType)), 0, 3);
    struct TShapes // where each type has its values
    {
        int m_iShape1, m_iShape2, m_iSpecial;
        float m_fScale, m_fSpecialScale;
    };
    // The rows stand in the order of EOscillator. Percent become fractions, so a pulse width of 50
    // is passed as 0.5, and a sync amount of 0.5 becomes 24 of the 48 semitones. Analog and table
    // have no special value; their scale of 0 cancels it.
    static constexpr TShapes kShapes[] = { { kAnalogWidth1, kAnalogWidth2, 0, 0.01f, 0.0f },
                                           { kSyncWidth1, kSyncWidth2, kSyncAmount, 0.01f, 48.0f },
                                           { kTableShape1, kTableShape2, 0, 1.0f, 0.0f },
                                           { kFMIntensity, kFMHarmonic, kFMInharmonic, 1.0f, 1.0f } };
    const TShapes& shapes = kShapes[iType];
    const bool bSync = iType == S::kSync;
    // Both are recoded below. A unison of 1 is passed on as 2. The sign of fShapeMod chooses the
    // source: -0.3 gives the LFO 0.3 and the envelope 0, while 0.4 gives the envelope 0.4 and the
    // LFO 0.
    const float fUnison = Value(kUnison), fShapeMod = Value(kShapeMod);
    // The named members must keep the order of their declaration in TLarkspurSettings, or this
    // doesn't compile. A member left out would silently take its default.
    return {
        .m_lVoices = long(Value(kPolyphony)),
        .m_lUnison = fUnison == 1.0f ? 2 : long(fUnison),
        .m_fTranspose = Value(kTranspose),
        .m_fTune = 0.01f * Value(kTune),
        .m_fLevel = Value(kVolume),
        .m_fBendRange = Value(kBendRange),
        .m_fChannelBendRange = Value(kChannelBendRange),
        .m_lBaseChannel = long(Value(kMonoMode)),
        .m_fDetune = Value(kVoiceDetune),
        .m_fSpread = Value(kSpread),
        .m_fVintage = Value(kVintage),
        .m_aRoutes = { route(kVelocityTo), route(kWheelTo), route(kPressureTo), route(kControlXTo) },
        .m_lControlX = long(Value(kControlX)),
        .m_iOscillator = iType,
        .m_fStartPhase = Value(kStartPhase),
        .m_iWave1 = int(Value(bSync ? kSyncWave1 : kAnalogWave1)),
        .m_iWave2 = int(Value(bSync ? kSyncWave2 : kAnalogWave2)),
        .m_fShape1 = shapes.m_fScale * Value(shapes.m_iShape1),
        .m_fShape2 = shapes.m_fScale * Value(shapes.m_iShape2),
        .m_fSpecial = shapes.m_fSpecialScale * Value(shapes.m_iSpecial),
        .m_fFMShape = Value(kFMShape),
        .m_fSemitone = Value(kSemitone),
        .m_fCents = Value(kDetune),
        .m_fTimbre = Value(kSyncTimbre),
        .m_fShapeByLfo = std::max(-fShapeMod, 0.0f),
        .m_fShapeByEnv = std::max(fShapeMod, 0.0f),
        .m_fShapeTarget = Value(iType == S::kFM ? kFMTarget : kTableTarget),
        .m_fMix = Value(kOscMix),
        .m_fSine = Value(kSine),
        .m_bReversed = Value(kReversed) == 1.0f,
        .m_iGlide = Value(kGlideOn) != 0.0f ? kGlides[std::clamp(int(Value(kGlideMode)), 0, 4)] : 0,
        .m_bAutobend = Value(kGlideType) != 0.0f,
        .m_fGlideTime = Value(kGlideTime),
        .m_fAutobend = Value(kAutobend),
        .m_iFilter = Value(kFilterOn) != 0.0f ? m_iFilter : -1,
        .m_fCutoff = Value(kCutoff),
        .m_fResonance = Value(kResonance),
        .m_fKeyFollow = Value(kKeyFollow),
        .m_fCutoffByLfo = Value(kCutoffByLfo),
        .m_fCutoffByEnv = Value(kCutoffByEnv),
        .m_fFilterFM = Value(kFilterFM),
        .m_bBrightness = m_bBrightness,
        .m_Lfo = lfo(kLfoWave, kLfoSync, kLfoRate, kLfoVia, kLfoViaAmount),
        .m_Vibrato = lfo(kVibWave, kVibSync, kVibRate, kVibVia, kVibViaAmount),
        .m_fVibratoDepth = Value(kVibratoDepth),
        .m_FilterEnv = envelope(kFilterAttack),
        .m_AmpEnv = envelope(kAmpAttack),
    };
}

// Which controller changed doesn't matter here: the engine gets the complete sound, so one call
// can cover several changes.
void CLarkspurShell::ControllerChange(CCTRLController*)
{
    if (m_bLoaded.Take())
        m_pSynth->BeginSound();
    // This comes before RestartNewNotes, so that restarted notes begin with the new sound.
    m_pSynth->Set(Sound(), { .m_bOn = Value(kFXOn) != 0.0f,
                             .m_iType = Value(kFXType) != 0.0f,
                             .m_fIntensity = Value(kFXIntensity),
                             .m_fRate = Value(kFXRate) });
    if (IsSoftMuted()) // notes that began during the fade have lost their attack
        m_pSynth->RestartNewNotes();
}

void CLarkspurShell::OnExecute(TProcessInfo* pInfo)
{
    const long lEnd = pInfo->m_lPosition + pInfo->m_lFrames;
    // Comes before Process, so that the voices find the table in the same block.
    PrepareDefaultTable();
    m_pSynth->Process(pInfo);
    // No editor is open to show the lights, so the meters are left alone.
    if (NumPlugInUsers() == 0)
        return;
    for (long l : { 0L, 1L }) { // if an LFO is too fast for a light, that stays on
        // From 25 Hz on the light would only flicker. Below that the LFO's -1 to 1 becomes 0 to 1:
        // -1 is dark, 0 is 0.5. The value is stamped with the end of the block, as that is the
        // state the engine is in after rendering.
        const bool bSlow = m_pSynth->GetLfoRate(l) < 25.0f;
        m_Meters.Post(unsigned(16 * l), bSlow ? 0.5 * double(m_pSynth->GetLfoValue(l)) + 0.5 : 1.0, lEnd);
    }
}

// Notes

long CLarkspurShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    // Events may arrive before OnSetup has made the engine.
    if (!m_pSynth)
        return -1;
    CheckAndHandleRPN(pEvent, int(CtrlValue(kMonoMode)));
    // The learning rule watches the event but doesn't consume it; the engine gets it as well.
    m_pLearn->HandleMidiEvent(*pEvent);
    return m_pSynth->MidiEvent(pEvent, false);
}

void CLarkspurShell::SetPBRangeFromRPN(int iRange, bool bOtherChannel)
{
    const int iIndex = bOtherChannel ? kChannelBendRange : kBendRange;
    // Where the host can't switch mono mode, the bend range of the note channels is fixed, and a
    // message from a keyboard must not move it.
    if (!GetController(iIndex)->CheckFlag(C::kFlagFixed))
        SetParam(iIndex, float(iRange));
}

// The editor

void CLarkspurShell::OnIdle()
{
    m_pLearn->HandleIdle();
    WatchFinding();
    DeleteOldTables();
    if (m_pToSave && !m_sNewName.empty()) {
        // Saving waits until both the table and its name are there. Both are emptied before the
        // library is called, so an idle call during its alert can't save a second time. After a
        // failure the menu stays as it was, and a new attempt needs both again.
        const TTable pTable = std::exchange(m_pToSave, {});
        if (const std::string sName = std::exchange(m_sNewName, {}); m_Library.ChangeOrAlert(this, sName, pTable.Get()))
            RefreshTableMenu(sName.c_str());
    }
}

void CLarkspurShell::UserIdle()
{
    for (long l : { 0L, 1L })
        if (m_abGraphChanged[l].Exchange(false))
            BroadcastPropertyChange(MakePropertyID(kLfoGraph + l), nullptr, false);
}

void const* CLarkspurShell::OnGetProperty(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID != kLfoGraph && lID != kVibratoGraph)
        return CPlugInShell::OnGetProperty(pID);
    constexpr long kPoints = 193;
    const float fWave = CtrlValue(lID == kLfoGraph ? kLfoWave : kVibWave);
    CProcData procData(512, GetSampleRate(), 0.0004f);
    // A separate LFO draws the curve, so the ones that sound are not disturbed.
    CPolyLfo lfo(procData, false);
    lfo.SetWave(LfoWave(fWave));
    float afPoints[kPoints];
    lfo.GetGraphData(afPoints, kPoints, 1.0f, 8.0f, 0.0f);
    // The rising ramp falls back to -1 at its last point. The falling ramp and the bipolar square
    // start from -1, the unipolar square from 0, which draws the jump as an upright line. The
    // triangle, value 0, has no jump and keeps its points.
    if (fWave == 1.0f) // ramps and rectangles begin or end with their jump
        afPoints[kPoints - 1] = -1.0f;
    else if (fWave != 0.0f)
        afPoints[0] = fWave == 4.0f ? 0.0f : -1.0f;
    return VXPlugInUserDataCpp_Data(afPoints, sizeof afPoints);
}

void const* CLarkspurShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    return lID == kLfoGraph || lID == kVibratoGraph ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                    : CPlugInShell::GetPropertyInfo(pID);
}

void const* CLarkspurShell::GetSyncValueInfo(void const* pID)
{
    switch (VXSyncValueIDCpp(pID).GetIndex()) {
    case 0: return MeterInfo("LFO", 0.0, 1.0, m_Meters.ID(0));
    case 1: return MeterInfo("Vibrato", 0.0, 1.0, m_Meters.ID(16));
    default: return nullptr;
    }
}
}

CPlugInShell* NewInstanceCLarkspurShell() { return new CLarkspurShell; }
