/*
 * Builds the synthesizer's engine and parameters, ties them together by rules, and passes changes,
 * MIDI and idle time on to them. Set-up has a fixed order: the engine first, then the parameters,
 * then the rules that refer to both, then the defaults. ControlChange gets a changed parameter and
 * either carries out an action or hands the value to m_pSynth. A bend range that comes in on the
 * audio thread waits in a shared variable until FollowBendRange sets the parameter. The clipboards
 * belong to all instances and go with the last one.
 */
#include "instruments/monolith/shell/MonolithShell.h"
#include "instruments/monolith/shell/MonolithRules.h"
#include "params/CTRLMenu.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/DEPValueString.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/Host.h"
#include "synth/SurroundLayouts.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

static constexpr long kQuietly = C::kSnap | C::kFilter;
static constexpr float kBodyTail = 0.2f; // seconds

std::atomic<int32_t> CMonolithShell::m_i32Instances{ 0 };

CMonolithShell::CMonolithShell() : CPlugInShell("Monolith", "Monolt", "Monolith (Modeling Synth)", 0)
{
    ++m_i32Instances;
    SetPluginInfo(EPlugInID(222), kInstrument | kHasEditor | kFlag17, s_pSynthesizerPath, s_pSynthesizerLegacyPath);
    m_pWhat = "physical modeling synth: strings and more";
}

CMonolithShell::~CMonolithShell()
{
    ClearDependencies(); // rules access the parameters through this class
    if (--m_i32Instances == 0)
        DeallocateStaticData();
}

tIOConfig const* const* CMonolithShell::GetIOConfigList() const { return kLayoutListOf<kSurroundSynthLayouts>.data(); }

long CMonolithShell::GetSpecialControl(TSpecialControl e) const
{
    return e == kControlMidiMonoMode ? long(kMonoMode) : e == kControlMonoModeBendRange ? long(kMonoBendRange) : -1L;
}

// ---- Set-up

long CMonolithShell::OnSetup()
{
    // CreateSynthCore and AddParameters both read this flag, the one for the speaker angles, the
    // other to show or hide the surround parameters, so it has to be set before them.
    m_bMultiChannelOut = GetOutputBusFormat(0) != kBusStereo;
    CreateSynthCore();
    m_vViaMenus.clear();
    AddParameters();
    AddSyncDependencies();
    AddViewDependencies();
    AddMidiCtrlDependencies();
    ResetToDefaultValue();
    return 0;
}

void CMonolithShell::CreateSynthCore()
{
    const long lOutputs = GetNumChannelsOnOutputBus(0);
    std::vector<float> vAngles;
    // The loop ends at once for a stereo output, which leaves vAngles empty and passes the engine
    // a null pointer instead of angles.
    for (long c = 0; c < lOutputs && m_bMultiChannelOut; ++c)
        vAngles.push_back(GetHost()->GetChannelAngle(GetOutputBusFormat(0), c));
    m_pSynth = std::make_unique<CMonolith>(GetSampleRate(), GetNumChannelsOnInputBus(1), lOutputs, this,
                                           vAngles.empty() ? nullptr : vAngles.data());
}

void CMonolithShell::AddSyncDependencies()
{
    struct TSync
    {
        long m_lSwitch;
        std::initializer_list<int> m_Times;
    };
    static constexpr TSync kSyncs[] = { { kVibratoSyncMode, { kVibratoRate } },
                                        { kEnv1TimeMode, { kEnv1Time1, kEnv1Time2, kEnv1Time3, kEnv1Time4 } },
                                        { kEnv2TimeMode, { kEnv2Time1, kEnv2Time2, kEnv2Time3, kEnv2Time4 } },
                                        { kLfo1SyncMode, { kLfo1Rate } },
                                        { kLfo2SyncMode, { kLfo2Rate } },
                                        { kMorphEnvTimeMode, { kMorphEnvTime1, kMorphEnvTime2, kMorphEnvTime3, kMorphEnvTime4, kMorphEnvTime5, kMorphEnvTime6, kMorphEnvTime7, kMorphEnvTime8 } },
                                        { kDelayTimeMode, { kDelayBaseTime } } };
    for (TSync const& sync : kSyncs) {
        // One rule serves a switch and all its times, so kEnv1TimeMode governs four segments and
        // kDelayTimeMode a single time.
        auto pRule = std::make_unique<CDEPHandlePolySync>(this, sync.m_lSwitch);
        for (int i : sync.m_Times)
            pRule->RegisterPolySync(GetController(i));
        NewDependency(std::move(pRule));
    }
}

void CMonolithShell::AddViewDependencies()
{
    NewDependency(std::make_unique<CDEPShowCurrentMorph>(this, kMorphShown, kMorphRunMode, kPointClicked));
    NewDependency(std::make_unique<CDEPSelectMorphPoint>(this, *m_pSynth, kMorphX, kMorphY));
    NewDependency(std::make_unique<CDEPMorphEnvRunMode>(this, kMorphRunMode, kMorphByPad, kMorphByEnv, kMorphPadMode));
    for (int iEnv : { 0, 1 })
        NewDependency(std::make_unique<CDEPEnvCompare>(this, kEnv1DataMode + Monolith::kEnvStep * iEnv,
                                                       kCompare1 + iEnv, m_aacCompareTexts[iEnv],
                                                       sizeof m_aacCompareTexts[iEnv]));
    NewDependency(std::make_unique<CDEPHideStringParameterScalingSelectively>(this));
}

void CMonolithShell::AddMidiCtrlDependencies()
{
    NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kMonoMode, kMonoBendRange, -1.0f));
    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kAmpAttackHard, kAmpAttackSoft, true, 0));
    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kDelayLowDamp, kDelayHighDamp, true, 0));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    // Taken before the move below: the rule itself stays where it is on the heap, so the pointer
    // holds until the list of rules gives it up.
    m_pMIDICtrlLearn = pLearn.get();
    for (int i = kFirstAssignment; i <= kLastAssignment; ++i) {
        pLearn->RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(GetController(i)));
        // AssignControllers puts these back when assignments are to come from the setting; they
        // start as the presets.
        m_afSavedCtrlAssign[i - kFirstAssignment] = GetController(i)->GetPresetValue();
    }
    NewDependency(std::move(pLearn));

    auto pNames = std::make_unique<CDEPValueString>(this);
    pNames->RegisterStringServer(GetController(kCtrlAAssign), "Ctrl A", " (", ")", m_aacControllerNames[0],
                                 sizeof m_aacControllerNames[0]);
    pNames->RegisterStringServer(GetController(kCtrlBAssign), "Ctrl B", " (", ")", m_aacControllerNames[1],
                                 sizeof m_aacControllerNames[1]);
    for (int i : m_vViaMenus)
        pNames->RegisterStringUser(GetController(i));
    NewDependency(std::move(pNames));
    for (long l : { kMorphEnvAction, kEnv1Action, kEnv2Action, kDelayAction })
        NewDependency(std::make_unique<CDEPAutoOff>(this, l, 0.0f, false));
}

void CMonolithShell::ResetToDefaultValue()
{
    for (long l = GetNumSavedControllers(); l < kNumParams; ++l) // not saved: they follow other parameters
        ResetToDefault(l, kQuietly);
    for (long l = 1; l < GetNumSavedControllers(); ++l)
        ResetToDefault(l, C::kModeReset);
    // The same numbers as the presets of these rows in kString; whoever changes one pair has to
    // change the other.
    SetParam(kResolutionLow, 180.0f);
    SetParam(kResolutionHigh, 18.0f);
}

// ---- Parameters

void CMonolithShell::ResetToDefault(long lIndex, long lMode)
{
    if (C* const p = GetController(int(lIndex)))
        SetParam(lIndex, p->GetPresetValue(), lMode);
}
void CMonolithShell::EnableEntry(long lMenu, float fValue, bool bEnable)
{
    static_cast<CCTRLMenu*>(GetController(int(lMenu)))->EnableValue(fValue, bEnable, true, false);
}

// Tells the host how long notes sound after their end, until they are down to -80 dB
void CMonolithShell::TellTail()
{
    // The release in ms counts three times over: the preset 2500 gives 7.5 s, and 7.7 s with the
    // body's tail.
    double dSeconds = 0.003 * double(CtrlValue(kAmpRelease)) + double(kBodyTail);
    if (CtrlValue(kDelayOn) != 0.0f) {
        auto const& time = static_cast<CCTRLPolySync const&>(*GetController(kDelayBaseTime));
        // dNote: seconds of a whole note, and of a bar in 4/4
        const double f = double(time.GetValue()), dNote = 240.0 / std::max(double(m_fBPM), 20.0);
        const long lType = time.GetValueType(time.GetValue());
        // Type 0 is in ms, type 1 is divided by the bar's value, others are shares of a whole
        // note. At 120 BPM dNote is 2 s, so 0.125 makes 0.25 s between echoes.
        const double dEcho = lType == 0 ? 0.001 * f : lType == 1 ? dNote * f / double(time.GetBarValue()) : dNote * f;
        // The sign doesn't matter for loudness, so -50 % feedback and 20 % crossfeed keep 0.7 of
        // an echo, the sum being the most that both can hand on.
        const double dKept = 0.01 * double(std::abs(CtrlValue(kDelayFeedback)) + std::abs(CtrlValue(kDelayCrossfeed)));
        // Has to precede the division: at 1 the logarithm is zero, and above 1 it changes sign and
        // the count would turn negative.
        if (dKept > 0.99)
            return SetRegionGate(std::numeric_limits<long>::max());                 // endless, or nearly so
        // With dKept 0.5 this is 9.21 / 0.69, about 13.3 echoes, so a delay of 0.25 s adds roughly
        // 3.6 s.
        const double dMore = dKept > 1e-4 ? std::log(1e-4) / std::log(dKept) : 0.0; // echoes after the first
        dSeconds += dEcho * (1.0 + dMore);
    }
    SetRegionGate(long(dSeconds * double(GetSampleRate())));
}

void CMonolithShell::ControlChange(long lIndex)
{
    const float f = CtrlValue(lIndex);
    switch (lIndex) {
    case kAssignments: return AssignControllers(f > 0.0f);
    case kPointAction: return DoPointAction(long(f));
    case kMorphEnvAction:
    case kEnv1Action:
    // The subtraction needs kMorphEnvAction, kEnv1Action and kEnv2Action to be neighbours in the
    // enum, in the order of kEnvelopes.
    case kEnv2Action: return DoEnvelopeAction(kEnvelopes[lIndex - kMorphEnvAction], long(f));
    case kDelayAction: return DoDelayAction(long(f));
    case kAmpRelease:
    case kDelayOn:
    case kDelayBaseTime:
    case kDelayFeedback:
    case kDelayCrossfeed: TellTail(); break;
    case kStiffness: m_bNewString = true; break;
    case kMorphByPad:
    case kMorphByEnv: m_bNewMorphView = true; break;
    default: break;
    }
    // Menus that trigger an action have returned above, so the engine gets the other parameters,
    // including those that also update the tail or an editor flag.
    m_pSynth->ControlChange(lIndex, f);
}

// bFromSetting: each setting brings its own MIDI controller assignments; else they stay while sounds are loaded
void CMonolithShell::AssignControllers(bool bFromSetting)
{
    for (int i = kFirstAssignment; i <= kLastAssignment; ++i) {
        GetController(i)->m_uRestrictionMask = bFromSetting ? C::kPartOfSound : C::kPlayersControllers;
        if (bFromSetting)
            SetParam(i, m_afSavedCtrlAssign[i - kFirstAssignment]);
        else
            ResetToDefault(i, C::kModeHost);
    }
}

// ---- Notes

long CMonolithShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    // Before a set-up neither the engine nor the learn rule exists, and -1 is returned.
    if (!m_pSynth || !m_pMIDICtrlLearn)
        return -1;
    CheckAndHandleRPN(pEvent, int(CtrlValue(kMonoMode)));
    m_pSynth->MidiEvent(pEvent, false);
    return m_pMIDICtrlLearn->HandleMidiEvent(*pEvent);
}

// Audio thread. The sound takes the new range at once, the parameters with the next idle call.
void CMonolithShell::SetPBRangeFromRPN(int iRange, bool bOtherChannel)
{
    const int iIndex = bOtherChannel ? kMonoBendRange : kBendUp;
    C const* const p = GetController(iIndex);
    if (!p || p->CheckFlag(C::kFlagFixed))
        return;
    // The limit is the highest position, which works as a range because both parameters count
    // whole semitones from 0.
    iRange = std::clamp(iRange, 0, int(p->GetMaxPosition()));
    (bOtherChannel ? m_iNewMonoBendRange : m_iNewBendRange) = iRange;
    m_pSynth->Coefficients(iIndex, float(iRange));
    if (!bOtherChannel)
        m_pSynth->Coefficients(kBendDown, -1.0f);
}

void CMonolithShell::FollowBendRange()
{
    // Exchange takes the range and leaves -1 in one step, so a range that arrives in the meantime
    // is kept for the next call. Range 0 is valid, hence the test for >= 0.
    if (const int i = m_iNewBendRange.Exchange(-1); i >= 0) {
        SetParam(kBendDown, -1.0f); // linked
        SetParam(kBendUp, float(i));
    }
    if (const int i = m_iNewMonoBendRange.Exchange(-1); i >= 0)
        SetParam(kMonoBendRange, float(i));
}

void CMonolithShell::OnCatchUp()
{
    FollowBendRange();
    m_pSynth->CheckAndRefreshEnv1();
    m_pSynth->CheckAndRefreshEnv2();
    m_pSynth->CheckAndRefreshMorphEnv();
}

void CMonolithShell::OnIdle()
{
    TellTail(); // synchronised echoes follow the tempo

    // Nothing has been copied while s_pClipboards is null; the empty local object then makes all
    // three tests below come out false.
    const TClipboards none, &copied = s_pClipboards ? *s_pClipboards : none;
    const bool abCanPaste[] = { !copied.m_MorphEnv.m_vValues.empty(), !copied.m_FreeEnv.m_vValues.empty(),
                                !copied.m_vDelay.empty() };
    static constexpr std::initializer_list<long> kMenus[] = { { kMorphEnvAction },
                                                              { kEnv1Action, kEnv2Action },
                                                              { kDelayAction } };
    // The menus are touched just when the answer has changed since the last idle call. A copy made
    // in another instance shows up here too, as the clipboards are shared.
    for (size_t i = 0; i < 3; ++i)
        if (std::exchange(m_abCanPaste[i], abCanPaste[i]) != abCanPaste[i])
            for (long lMenu : kMenus[i])
                EnableEntry(lMenu, float(Monolith::kPaste), abCanPaste[i]);
    m_pMIDICtrlLearn->HandleIdle();
}
}

CPlugInShell* NewInstanceCMonolithShell() { return new CMonolithShell; }
