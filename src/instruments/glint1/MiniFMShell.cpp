/*
 * Wraps the FM synth as a plug-in: tables describe its parameters, and the shell class turns their
 * values into settings for the engine. OnSetup builds the engine first, then the parameters and
 * the rules between them, and ends by setting the defaults. From then on a parameter change goes
 * through ControllerChange, which collects the values into one TMiniFMSettings and hands it to
 * CMiniFM::Set. MIDI takes another path: an event passes the bend range handling and the MIDI
 * learning before it reaches the engine. Parameter ids tie all this together, as the code relies
 * on their order, distances and gaps.
 */
#include "instruments/glint1/MiniFM.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "platform/Random.h"
#include "synth/SynthMenus.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

namespace {
// The numbers are more than names. OnSetSettings compares them with the count of stored values, so
// renumbering would break the reading of saved settings. Randomize walks over a range of them, and
// ControllerChange finds an envelope's parameters by their distance from its attack. Numbers
// without a name, such as 8, 15 and 17, have no parameter here, which is why a loop over ids must
// expect a null controller. A new parameter at the end goes before kNumParams.
enum EGlint1Param : int {
    kGlobalTitle = 1, kVoices, kUnison, kTranspose, kTune, kMainLevel, kVelocity, kGlide = 9, kCarrierTitle,
    kCarrierHarmonic, kCarrierFine, kIntensity, kDetune, kFixed = 16, kModulatorTitle = 18, kModHarmonic, kModFine,
    kWave, kSubTitle = 24, kSub, kModEnvTitle = 29, kModAttack, kModDecay = 32, kModSustain, kModRelease, kEnvToFM,
    kEnvToPitch, kVolEnvTitle = 40, kVolAttack, kVolDecay = 43, kVolSustain, kVolRelease, kLfoTitle = 48, kRate,
    kLfoAmount = 54, kRandomTitle = 56, kRandomAmount = 58, kRandomize, kControllersTitle = 62, kCtrlFM,
    kCtrlFMAmount, kCtrlVibrato, kCtrlVibratoAmount, kMonoMode, kChannelBendRange, kBendRange, kNumParams
};
} // namespace

// What a host may do with the parameters
static constexpr int kModulated = C::kFlagPlayed, kModulatedSymmetric = C::kFlagPlayed | C::kFlagSymmetric,
                     kPerformance = C::kFlagUnrestricted | C::kFlagTakenOver;
// Runs as the finish step of both rows in kControls, because this flag is set on the controller
// object itself.
static void Announce(C& c) { c.m_bLoadSetsPreset = true; }

// Headings, which hold no value. Their ids still lie among those of the parameters, so loops over
// ids meet them too.
static constexpr TParamRow kSections[] = {
    { kGlobalTitle,      EParamKind::Plain, "Global", "Global", "", 0, 0, 0, 0 },
    { kCarrierTitle,     EParamKind::Plain, "FM Carrier", "FM Carrier", "", 0, 0, 0, 0 },
    { kModulatorTitle,   EParamKind::Plain, "FM Modulator", "FM Modulator", "", 0, 0, 0, 0 },
    { kSubTitle,         EParamKind::Plain, "Sub Oscillator", "Sub Oscillator", "", 0, 0, 0, 0 },
    { kModEnvTitle,      EParamKind::Plain, "Modulation Envelope", "Modulation Envelope", "", 0, 0, 0, 0 },
    { kVolEnvTitle,      EParamKind::Plain, "Volume Envelope", "Volume Envelope", "", 0, 0, 0, 0 },
    { kLfoTitle,         EParamKind::Plain, "LFO", "LFO", "", 0, 0, 0, 0 },
    { kRandomTitle,      EParamKind::Plain, "Randomize", "Randomize", "", 0, 0, 0, 0 },
    { kControllersTitle, EParamKind::Plain, "MIDI Controller Assignments", "MIDI Controller Assignments", "", 0, 0, 0, 0 },
};
// A row gives id, kind, name, short name, unit, minimum, maximum, steps, default and display
// format, then options. Steps set the resolution: Tune has 100 for -50 to 50, so one step is 1
// cent. Main Level has two slopes that meet at -12 dB on position 36: below, 72 dB over 36 steps
// make 2 dB a step; above, 24 dB over the other 48 make 0.5 dB. Voices and Unison are marked
// softMute, which ControllerChange takes up again when it restarts notes.
static constexpr TParamRow kParams[] = {
    { kVoices,            EParamKind::Menu,      "Voices",                         "Voices",           "",     0,     0,     0,    8, "%f", { .flags = kModulated, .softMute = true, .sharedMenu = kVoicesMenu } },
    { kGlide,             EParamKind::Poly,      "Glide",                          "Glide",            "ms",   0,     5000,  127,  0, "#3.2f", { .digits = 2, .flags = kModulated, .exponent = 3 } },
    { kUnison,            EParamKind::Menu,      "Unison",                         "Unison",           "",     0,     0,     0,    0, "%f", { .flags = kModulated | C::kFlagSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
    { kTune,              EParamKind::Linear,    "Tune",                           "Tune",             "c",    -50,   50,    100,  0, "%f", { .flags = kModulatedSymmetric } },
    { kMainLevel,         EParamKind::TwoLinear, "Main Level",                     "Main Level",       "dB",   -84,   12,    84,   0, "%f", { .flags = kModulated, .breakValue = -12, .breakPosition = 36 } },
    { kVelocity,          EParamKind::Linear,    "Velocity Sensivity",             "Velo Sens",        "",     0,     1,     100,  0, "%f", { .flags = kModulated } },
    { kFixed,             EParamKind::Menu,      "Fixed Freq",                     "Fix",              "",     0,     0,     0,    0, "%f", { .flags = C::kFlagSwitch, .prefix = "Carrier", .shortPrefix = "C", .sharedMenu = kOnOffMenu } },
    { kCarrierHarmonic,   EParamKind::Linear,    "Harmonic",                       "Harm",             "",     0,     36,    36,   1, "%f", { .flags = kModulated, .prefix = "Carrier", .shortPrefix = "C" } },
    { kCarrierFine,       EParamKind::Linear,    "Fine",                           "Fine",             "",     -0.5f, 0.5f,  200,  0, "%f", { .flags = kModulated, .prefix = "Carrier", .shortPrefix = "C" } },
    { kIntensity,         EParamKind::Linear,    "FM Intensity",                   "FM Int",           "",     0,     1,     1000, 0, "%.3f", { .flags = kModulated, .prefix = "Carrier", .shortPrefix = "C" } },
    { kDetune,            EParamKind::Linear,    "Stereo Detune",                  "Detune",           "c",    0,     50,    50,   0, "%f", { .flags = kModulated, .prefix = "Carrier", .shortPrefix = "C" } },
    { kModHarmonic,       EParamKind::Linear,    "Harmonic",                       "Harm",             "",     1,     36,    35,   1, "%f", { .flags = kModulated, .prefix = "Modulator", .shortPrefix = "M" } },
    { kModFine,           EParamKind::Linear,    "Fine",                           "Fine",             "",     -0.5f, 0.5f,  200,  0, "%f", { .flags = kModulated, .prefix = "Modulator", .shortPrefix = "M" } },
    { kWave,              EParamKind::Linear,    "Wave",                           "Wave",             "",     0,     9,     90,   0, "%f", { .flags = kModulated, .prefix = "Modulator", .shortPrefix = "M" } },
    { kSub,               EParamKind::Linear,    "Sub Osc Level",                  "S Level",          "",     0,     1,     100,  0, "%f", { .flags = kModulated } },
    { kModAttack,         EParamKind::Poly,      "Attack",                         "Atk",              "ms",   0,     10000, 127,  10, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Mod Env", .shortPrefix = "Mod", .exponent = 4, .linearShare = 0.000125f } },
    { kModDecay,          EParamKind::Poly,      "Decay",                          "Dcy",              "ms",   0,     10000, 127,  500, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Mod Env", .shortPrefix = "Mod", .exponent = 4, .linearShare = 0.000125f } },
    { kModSustain,        EParamKind::Poly,      "Sustain",                        "Sus",              "",     0,     1,     127,  0.5f, "%f", { .digits = 3, .flags = kModulated, .prefix = "Mod Env", .shortPrefix = "Mod", .exponent = 2 } },
    { kModRelease,        EParamKind::Poly,      "Release",                        "Rel",              "ms",   0,     10000, 127,  500, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Mod Env", .shortPrefix = "Mod", .exponent = 4, .linearShare = 0.000125f } },
    { kEnvToFM,           EParamKind::Linear,    "Mod Env FM Amount",              "Env to FM",        "",     -1,    1,     200,  0, "%f", { .flags = kModulated } },
    { kEnvToPitch,        EParamKind::Linear,    "Mod Env Modulator Pitch Amount", "Env to Mod Pitch", "",     -1,    1,     200,  0, "%f", { .flags = kModulated } },
    { kVolAttack,         EParamKind::Poly,      "Attack",                         "Atk",              "ms",   0,     10000, 127,  10, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Vol Env", .shortPrefix = "Vol", .exponent = 4, .linearShare = 0.000125f } },
    { kVolDecay,          EParamKind::Poly,      "Decay",                          "Dcy",              "ms",   0,     10000, 127,  500, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Vol Env", .shortPrefix = "Vol", .exponent = 4, .linearShare = 0.000125f } },
    { kVolSustain,        EParamKind::Poly,      "Sustain",                        "Sus",              "",     0,     1,     127,  0.5f, "%f", { .digits = 3, .flags = kModulated, .prefix = "Vol Env", .shortPrefix = "Vol", .exponent = 2 } },
    { kVolRelease,        EParamKind::Poly,      "Release",                        "Rel",              "ms",   0,     10000, 127,  500, "#3.2f", { .digits = 2, .flags = kModulated, .prefix = "Vol Env", .shortPrefix = "Vol", .exponent = 4, .linearShare = 0.000125f } },
    { kRate,              EParamKind::Log,       "Rate",                           "Rte",              "Hz",   0.01f, 100,   127,  6, "#4.3f", { .digits = -2, .flags = kModulated, .prefix = "LFO", .shortPrefix = "LFO" } },
    { kLfoAmount,         EParamKind::Linear,    "Amount Vib/FM",                  "Vib/FM",           "",     -1,    1,     200,  0, "%f", { .flags = kModulated, .prefix = "LFO", .shortPrefix = "LFO" } },
    { kRandomize,         EParamKind::Menu,      "Randomize Trigger",              "RndTrg",           "",     0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Off" }, { "Randomize" } } } },
    { kRandomAmount,      EParamKind::Linear,    "Randomize Intensity",            "Randomize",        "%",    1,     100,   99,   10, "%f" },
    { kCtrlFMAmount,      EParamKind::Linear,    "Ctrl FM Amount",                 "Ctrl FM Amt",      "",     0,     1,     100,  0.2f, "%f", { .flags = kPerformance } },
    { kCtrlVibratoAmount, EParamKind::Linear,    "Ctrl Vibrato Amount",            "Ctrl Vib Amt",     "",     0,     1,     100,  0.2f, "%f", { .flags = kPerformance } },
    { kBendRange,         EParamKind::Linear,    "Main Pitch Bend Range",          "PB Range",         "semi", 0,     24,    24,   2, "%f", { .flags = kPerformance } },
};
// Choices of a MIDI controller rather than amounts. The defaults equal those in TMiniFMSettings:
// 130, which stands for pressure, and 1, the modulation wheel.
static constexpr TParamRow kControls[] = {
    { kCtrlFM,      EParamKind::MIDICtrl, "Ctrl FM",      "Ctrl FM",  "", 0, 0, 0, 130, "%f", { .flags = kPerformance, .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true, .finish = Announce } },
    { kCtrlVibrato, EParamKind::MIDICtrl, "Ctrl Vibrato", "Ctrl Vib", "", 0, 0, 0, 1,   "%f", { .flags = kPerformance, .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true, .finish = Announce } },
};

namespace {
// Owns the engine and translates between it and the host. The engine doesn't exist until OnSetup
// has run, so methods that may be called earlier test m_pSynth, while the others rely on that
// order.
class CMiniFMShell final : public CPlugInShell
{
public:
    CMiniFMShell() : CPlugInShell("Glint1", nullptr, "Glint1 (FM Synth)", 0)
    {
        SetPluginInfo(EPlugInID(219), kInstrument | kHasEditor, s_pSynthesizerPath, s_pSynthesizerLegacyPath);
        m_pWhat = "small FM synth: bells, basses, clangs";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    // The highest id plus one, not the number of parameters that exist: the gaps between the ids
    // count as well.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kIntensity, kEnvToFM }; }
    bool SupportsEditorViewControllers() override { return true; }
    // Notes begin on a grid of control blocks, which starts anew with each block of the host
    unsigned GetPeculiarities() const override { return kOwnTimeGrid; }
    // Tells the host which parameters stand for MIDI mono mode and its bend range; -1 means that
    // there is none for the control asked for.
    long GetSpecialControl(TSpecialControl e) const override
    {
        return e == kControlMidiMonoMode ? kMonoMode : e == kControlMonoModeBendRange ? kChannelBendRange : -1;
    }

    long OnSetup() override
    {
        // Has to come before the parameters get values, because ControllerChange uses m_pSynth
        // without a test.
        m_pSynth = std::make_unique<CMiniFM>(GetSampleRate(), this, GetMaxFrames());
        AddControllers(kSections);
        AddControllers(kParams);
        AddControllers(kControls);
        // Added apart from the tables since its menu is made at run time and needs the plug-in.
        AddController(kTranspose, 0.0f, MakeTransposeMenu(this));
        // In hosts that can't switch MIDI mono mode it is always on
        const bool bSwitchable = m_bSupportsSwitchableMIDIMonoMode;
        // A fixed parameter can't be changed here: SetPBRangeFromRPN leaves it alone, and so does
        // Randomize.
        const int iFlags = C::kFlagTakenOver | (bSwitchable ? C::kFlagUnrestricted : C::kFlagFixed);
        // Built locally, as flags and default depend on the host. A mono mode of -1 means off, and
        // values from 0 on give the base channel. So a host that can switch starts with it off,
        // and another is held at channel 0.
        const TParamRow aMonoMode[] = {
            { kMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0, bSwitchable ? -1.0f : 0.0f, "%f",
              { .flags = iFlags, .restriction = C::kPlayersControllers, .sharedMenu = kMonoModeMenu } },
            { kChannelBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48, "%f",
              { .flags = iFlags, .shortPrefix = "Mono Mode", .restriction = C::kPlayersControllers } },
        };
        AddControllers(aMonoMode);
        // The bend range of the single channels matters only while mono mode is on, so it is
        // disabled at -1.
        NewDependency(
            std::make_unique<CDEPEnableDisableUnlessValueX>(this, kMonoMode, kChannelBendRange, -1.0f, false));
        // Puts the trigger back to 0 after use, so that it can be set off again.
        NewDependency(std::make_unique<CDEPAutoOff>(this, long(kRandomize), 0.0f, false));
        // The plain pointer is taken before ownership moves to the dependencies. Moving the
        // unique_ptr leaves the object where it is, so m_pLearn stays valid.
        auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
        m_pLearn = pLearn.get();
        // Both controllers must have been added by now. The cast is unchecked and holds because
        // their rows are of the kind MIDICtrl; an id of another kind must not be listed here.
        for (int i : { kCtrlFM, kCtrlVibrato })
            pLearn->RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(GetController(i)));
        NewDependency(std::move(pLearn));
        // Comes last, so that the parameters and the rules between them are complete when the
        // defaults arrive.
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Only a value above 0 sets it off, so the return to 0 doesn't randomize a second time.
        // The amount is in percent, and 10 becomes 0.1.
        if (lIndex == kRandomize && CtrlValue(kRandomize) > 0.0f)
            Randomize(0.01f * CtrlValue(kRandomAmount));
        else if (lIndex == kVolRelease)
            SetRegionGate(long(0.004f * CtrlValue(kVolRelease) * GetSampleRate())); // to -80 dB
    }
    // Gathers the whole set of values whichever parameter has changed, so the engine never sees a
    // partial update and needn't know the ids.
    void ControllerChange(CCTRLController*) override
    {
        const auto envelope = [this](int iFirst) -> TMiniFMSettings::TEnvelope { // the others follow from iFirst + 2 on
            // The id after the attack is skipped: for the modulation envelope this reads 30, 32,
            // 33 and 34, for the volume envelope 41, 43, 44 and 45. Both groups must keep these
            // distances.
            return { CtrlValue(iFirst), CtrlValue(iFirst + 2), CtrlValue(iFirst + 3), CtrlValue(iFirst + 4) };
        };
        const auto ratio = [this](int iHarmonic, int iFine) {
            // Harmonic 1 and fine 0.5 give 1.5 times the note's frequency. The carrier's harmonic
            // can be 0, and with a negative fine the sum would be below zero; the tiny minimum
            // keeps the ratio positive.
            return std::max(CtrlValue(iHarmonic) + CtrlValue(iFine), 1e-10f);
        };
        // Designated initializers must follow the order in which TMiniFMSettings declares its
        // fields. A field left out here silently keeps its default from the struct, so a new
        // setting needs a line of its own.
        m_pSynth->Set({ .m_lVoices = long(CtrlValue(kVoices)),
                        .m_bUnison = CtrlValue(kUnison) > 0.0f,
                        .m_fGlide = CtrlValue(kGlide),
                        .m_fTranspose = CtrlValue(kTranspose),
                        .m_fTune = CtrlValue(kTune),
                        .m_fLevel = CtrlValue(kMainLevel),
                        .m_fVelocity = CtrlValue(kVelocity),
                        .m_bFixedPitch = CtrlValue(kFixed) != 0.0f,
                        .m_fCarrier = ratio(kCarrierHarmonic, kCarrierFine),
                        .m_fModulator = ratio(kModHarmonic, kModFine),
                        .m_fDetune = CtrlValue(kDetune),
                        .m_fIntensity = CtrlValue(kIntensity),
                        .m_fWave = CtrlValue(kWave),
                        .m_fSub = CtrlValue(kSub),
                        .m_Mod = envelope(kModAttack),
                        .m_Amp = envelope(kVolAttack),
                        .m_fEnvToFM = CtrlValue(kEnvToFM),
                        .m_fEnvToPitch = CtrlValue(kEnvToPitch),
                        .m_fLfoRate = CtrlValue(kRate),
                        .m_fLfoAmount = CtrlValue(kLfoAmount),
                        .m_lFMControl = long(CtrlValue(kCtrlFM)),
                        .m_lVibratoControl = long(CtrlValue(kCtrlVibrato)),
                        .m_fFMControl = CtrlValue(kCtrlFMAmount),
                        .m_fVibratoControl = CtrlValue(kCtrlVibratoAmount),
                        .m_lBaseChannel = long(CtrlValue(kMonoMode)),
                        .m_fChannelBendRange = CtrlValue(kChannelBendRange),
                        .m_fBendRange = CtrlValue(kBendRange) });
        // Follows Set, so that the restarted notes already play with the new settings.
        if (IsSoftMuted()) // notes that began during the fade have lost their attack
            m_pSynth->RestartNewNotes();
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    void OnIdle() override { m_pLearn->HandleIdle(); }

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // Before OnSetup there is neither an engine nor a learning object; this test covers both.
        // The bend range is dealt with first, so that a change of it is in place before the engine
        // gets the event.
        if (!m_pSynth)
            return -1;
        CheckAndHandleRPN(pEvent, int(CtrlValue(kMonoMode)));
        m_pLearn->HandleMidiEvent(*pEvent);
        return m_pSynth->MidiEvent(pEvent, false);
    }
    void SetPBRangeFromRPN(int iRange, bool bOtherChannel) override
    {
        // The range of the other channels and the main one are separate parameters. Going through
        // the parameter, instead of telling the engine directly, keeps the shown value and the
        // sound in step.
        C* const p = GetController(bOtherChannel ? kChannelBendRange : kBendRange);
        if (!p->CheckFlag(C::kFlagFixed))
            p->SetValue(float(iRange));
    }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    // -1 says that no count is known yet, unlike 0 for an engine at rest.
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }

    using CPlugInShell::OnSetSettings;
    // Older settings lack the amount of the FM controller: it was always 1
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The general loading goes first, as the correction below would otherwise be overwritten
        // by it.
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        // A count of 64 covers the ids 0 to 63, so the amount with id 64 is absent and would be
        // left without its stored meaning; from 65 on it is in the set and is kept. When loading
        // as default or as a sound, the correction is skipped.
        if (!(lFlags & (kLoadAsDefault | kLoadSound)) && ReadSetHeader(pBlob).count <= kCtrlFMAmount)
            GetController(kCtrlFMAmount)->SetValue(1.0f, C::kModeLoad);
        return true;
    }

private:
    void Randomize(float fAmount) // changes the sound, but not voices, tuning and level
    {
        // Runs from 8 to 55, from glide to the LFO amount. The limits are ids, so a parameter
        // placed between them is randomized too.
        for (int i = kVelocity + 1; i < kRandomTitle; ++i) {
            C* const p = GetController(i);
            if (!p || p->CheckFlag(C::kFlagFixed))
                continue;
            // A negative position counts as 0, which keeps the steps below within the range.
            const long lMax = p->GetMaxPosition(), lNow = std::max(p->GetPosition(), 0L);
            // The random factor lies between -0.5 and 0.5, so the amount is the width of the whole
            // range of moves. With an amount of 0.1 and 100 positions, a parameter moves by up to
            // 5 either way.
            float fMove = fAmount * float(lMax) * (float(PlatformRandom32()) * 0x1p-32f - 0.5f);
            // At an end, half of the moves would point outwards and be lost in the clamp, so
            // parameters would tend to stick there. Turning the sign makes them all count.
            if (lNow == 0 || lNow == lMax) // only inwards
                fMove = lNow == 0 ? std::abs(fMove) : -std::abs(fMove);
            // Rounds to whole positions, so a move of less than half a step changes nothing. From
            // position 98 of 100, a move of 5 ends at 100.
            p->SetFaderPosition(std::clamp(lNow + std::lround(fMove), 0L, lMax), C::kModeRule);
        }
    }

    // Empty until OnSetup.
    std::unique_ptr<CMiniFM> m_pSynth;
    CDEPMIDICtrlLearn* m_pLearn = nullptr; // belongs to the dependencies
};
} // namespace
}

// The shell keeps no reference to the new object here; it passes to the caller.
CPlugInShell* NewInstanceCMiniFMShell() { return new CMiniFMShell; }
