/*
 * Connects the host with the synthesizer engine, for the large instrument and the small ones
 * alike. OnSetup builds the engine, then the parameters, the rules on them and the first sound, in
 * that order. From then on a moved parameter reaches ControlChange, which runs menu commands or
 * passes the value to the engine, and tells listeners when envelope texts or the length of the
 * tail may have changed. The copied envelope and matrix are shared by the instances, and OnIdle
 * brings their state into the menus.
 */
#include "instruments/vela2/shell/Vela2Shell.h"
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2Rules.h"
#include "instruments/vela2/shell/Vela2Variants.h"
#include "params/CTRLMenu.h"
#include "params/DEPMIDICtrlLearn.h"
#include "synth/SurroundLayouts.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;
using namespace Vela2Param;

std::atomic<int32_t> CVela2Shell::m_i32Instances{ 0 };

CVela2Shell::CVela2Shell(long lSubID)
    : CPlugInShell(Vela2VariantOf(lSubID).m_pName, Vela2VariantOf(lSubID).m_pShortName,
                   lSubID == 0 ? "Vela2 (Synthesizer 2)" : nullptr, lSubID)
{
    ++m_i32Instances;
    if (lSubID == 0)
        SetPluginInfo(EPlugInID(214), kInstrument | kHasEditor | kFlag17, s_pSynthesizerPath, s_pSynthesizerLegacyPath);
    else
        SetPluginInfo(EPlugInID(214), kInstrument | kLegacy | kFlag17, s_pLegacyPath, nullptr);
    m_pWhat = Vela2VariantOf(lSubID).m_pWhat;
}

CVela2Shell::~CVela2Shell()
{
    ClearDependencies(); // rules access the parameters through this class
    // The decrement and its result are one atomic step, so of several instances that end at once
    // just one sees 0.
    if (--m_i32Instances == 0)
        DeallocateStaticData();
}

void CVela2Shell::DeallocateStaticData() { m_bStaticVecEnvClipboardOK = false; }

tIOConfig const* const* CVela2Shell::GetIOConfigList() const
{
    return m_lPlugInSubID != 0 ? s_aptStereoOut : kLayoutListOf<kSurroundSynthLayouts>.data();
}

long CVela2Shell::GetNumControllers() const { return kNumParams; }
std::vector<int> CVela2Shell::GetMostImportantParameterIDs() { return { kFilterBlend, kCutoff1, kCutoff2 }; }
long CVela2Shell::GetSpecialControl(TSpecialControl e) const
{
    return e == kControlMidiMonoMode ? long(kMidiMonoMode) : e == kControlMonoModeBendRange ? kMonoModeBendRange : -1L;
}

// Set-up

long CVela2Shell::OnSetup()
{
    const TAudioBusFormat eFormat = GetOutputBusFormat(0);
    m_bSurround = eFormat != kBusMono && eFormat != kBusStereo;
    m_pSynth = std::make_unique<CVela2>(GetSampleRate(), GetNumInputBusses() > 1 ? GetNumChannelsOnInputBus(1) : 0L,
                                        GetNumChannelsOnOutputBus(0), this, eFormat, 512L, CVela2Backplane::kVoices);
    // SetUpMonoMode works on controllers that AddParameters has made. The start sound comes after
    // the rules, so that they act on its values.
    AddParameters();
    SetUpMonoMode();
    AddRules();
    if (GetPlugInSubID() == 0)
        SetSections();
    for (long l :
         { long(kDetune), kDetune + kPerOsc, kDetune + 2 * kPerOsc, long(kVoices), long(kUnison), long(kKeyboardMode) })
        GetController(int(l))->SetFaderPosition(0, C::kSnap | C::kFilter);
    ResetAllVela2ControllersToDefaultValue();
    SetStartSound();
    return 0;
}

// In hosts that can't switch MIDI mono mode it is always on
void CVela2Shell::SetUpMonoMode()
{
    for (int i : { kMidiMonoMode, kMonoModeBendRange })
        if (m_bSupportsSwitchableMIDIMonoMode)
            GetController(i)->m_pPath = "Global";
        else
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagFixed);
    GetController(kMidiMonoMode)->SetPresetValue(m_bSupportsSwitchableMIDIMonoMode ? -1.0f : 0.0f);
}

void CVela2Shell::SetStartSound()
{
    TVela2Variant const& variant = Vela2VariantOf(GetPlugInSubID());
    const auto valueOf = [&](long l) { return variant.Value(l, GetController(int(l))->GetPresetValue()); };
    SetParam(kVolume, variant.m_fVolume);
    SetParam(kVoices, variant.m_fVoices);
    if (GetPlugInSubID() == 0) {
        // OnSetup has just reset the parameters to their presets, so only values that differ from
        // these need setting.
        for (long l = kTune; l <= kCtrlF; ++l)
            if (const float f = valueOf(l); f != GetController(int(l))->GetPresetValue())
                SetParam(l, f);
        return;
    }

    // People can move volume, voices and the seven controls. The parameters that these move stay free, all others are
    // fixed.
    std::vector<long> vAllowed = { kVolume, kVoices };
    std::vector<bool> vMoves(kNumParams);
    for (TMacroPara const& para : m_tMacroPara)
        if (GetEasyControlActive(GetPlugInSubID(), para.m_iIndex)) {
            vAllowed.push_back(para.m_iIndex);
            for (TMacroPara::TTarget const& target : para.m_aTargets)
                vMoves[target.m_iParam] = true;
        }
    std::vector<EFaderRestrictions::TValue> vFixed;
    for (long l = kTune; l <= kCtrlF; ++l)
        if (l != kVolume && !vMoves[l])
            vFixed.push_back({ uint32_t(l), valueOf(l) });
    ApplyFaderRestrictions({ long(vAllowed.size()), vAllowed.data(), long(vFixed.size()), nullptr, vFixed.data() });
    for (long l : vAllowed)
        if (l >= kFirstEasy) // sets what the control moves again: the values above may have changed it
            ResetToDefault(l, C::kModeHostText);
    if (m_bSupportsSwitchableMIDIMonoMode) {
        GetController(kMidiMonoMode)->ClrFlag(C::kFlagHidden | C::kFlagFixed);
        GetController(kMidiMonoMode)->SetFlag(C::kFlagUnrestricted);
    }
}

bool CVela2Shell::GetEasyControlActive(long lSubID, long lIndex)
{
    // The easy controls lie in blocks of seven, in the order of the sub-identifiers. Control
    // kFirstEasy + 9 is in block 9 / 7 = 1 and belongs to 68, as 68 - 67 = 1.
    constexpr long kFirstSubID = 67, kEach = 7;
    return lSubID != 0 && (lIndex == kVolume || (lIndex >= kFirstEasy && lIndex <= kLastEasy &&
                                                 (lIndex - kFirstEasy) / kEach == lSubID - kFirstSubID));
}

// Parameters

void CVela2Shell::ResetToDefault(long lIndex, long lMode)
{
    if (C const* const p = GetController(int(lIndex)))
        SetParam(lIndex, p->GetPresetValue(), lMode);
}
void CVela2Shell::EnableEntry(long lMenu, float fValue, bool bEnable)
{
    // The cast isn't checked, so lMenu must be the index of a CCTRLMenu.
    if (auto* const pMenu = static_cast<CCTRLMenu*>(GetController(int(lMenu))))
        pMenu->EnableValue(fValue, bEnable, true, false);
}

// Songs change the menus of a route one after another. An entry that doesn't fit the other menus yet is kept, and does
// nothing until they follow. A target that this layout doesn't have gives way to the entry before it.
void CVela2Shell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    // Counts from the target of the first route, with kPerRoute places for each route. Only
    // automation of the places from kTarget to kVia is treated here; the rest goes to the base
    // class.
    const long lPlace = lIndex - kTarget;
    if (eSource != kSourceAutomation || lPlace < 0 || lPlace >= kRoutes * kPerRoute ||
        lPlace % kPerRoute > kVia - kTarget)
        return CPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
    const auto isMissing = [&](long l) {
        float fTarget = 0.0f;
        GetController(int(lIndex))->MapFaderPosToValue(l, fTarget);
        return fTarget < 0.0f || CVela2Router::TargetLevel(int(fTarget), m_bSurround) == 0;
    };
    lPosition = std::min(lPosition, CtrlGetRange(lIndex));
    // Only a target is searched for, downwards. Position 0 is taken without a test, so the search
    // ends there at the latest.
    while (lPlace % kPerRoute == 0 && lPosition > 0 && isMissing(lPosition))
        --lPosition;
    // Without kSnap, so that an entry that doesn't fit yet can stay where the song has put it.
    CPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, C::kModeHost & ~C::kSnap, eSource);
}

void CVela2Shell::ControlChange(long lIndex)
{
    const float f = CtrlValue(lIndex);
    switch (lIndex) {
    case kEnv1Mode: // its one time is a decay or a release
        // Both macros have kEnv1Decay as a client, and one of them must be inactive, or both would
        // move it. At 0 it follows the decay macro, otherwise the release macro.
        if (m_pMacroDecay && m_pMacroRelease) {
            m_pMacroDecay->ActivateClientControl(kEnv1Decay, f == 0.0f);
            m_pMacroRelease->ActivateClientControl(kEnv1Decay, f != 0.0f);
        }
        break;
    case kMatrixMenu:
        switch (long(f + 0.5f)) {
        case kClearMatrix: ModMatrixClear(); break;
        case kCopyMatrix: ModMatrixClipboardCopy(); break;
        case kPasteMatrix: ModMatrixClipboardPaste(); break;
        default: break;
        }
        return;
    case kVectorMenu:
        DoVectorAction(long(f));
        ControllerChanged();
        Tell(kNumPoints);
        return;
    // The menu doesn't offer to delete point 0, nor to insert a point once kEndSeg has reached the
    // last one, kPoints - 1.
    case kSelectPoint: EnableEntry(kVectorMenu, kDeletePoint, long(f) != 0); break;
    case kEndSeg: EnableEntry(kVectorMenu, kInsertPoint, long(f) < CVela2Controls::kPoints - 1); break;
    case kModType:
    case kModIntensity:
    case kRelease + kPerEnv: TellTail(); break;
    default:
        // These ranges cover what TellTail reads from the routes. Bypass and invert switches
        // alternate, hence two places for each route. A new input of TellTail needs a case here
        // too, or the tail goes out of date.
        if ((lIndex >= kTarget && lIndex < kTarget + kRoutes * kPerRoute) ||
            (lIndex >= kRouteBypass && lIndex < kRouteBypass + 2 * kRoutes))
            TellTail();
        break;
    }
    m_pSynth->ControlChange(lIndex, f);
    ControllerChanged(); // also for the envelope's points, which aren't parameters

    // Cases that break go on to Tell(kPointTimes); parameters without a case leave by the default.
    switch (lIndex) {
    case kEndSeg: Tell(kNumPoints); break;
    // CCTRLLoopSmooth takes its text from the envelope, so the text can change although the
    // control itself hasn't moved.
    case kLoopMode: BroadcastParameterValueChange(kLoopSmooth, nullptr, false); break;
    case kTime:
    case kRelTime:
    case kLoopSmooth:
    case kLoopRate:
    case kSustainSeg:
    case kLoopSeg:
    case kFixTimeScale: break;
    default: return;
    }
    Tell(kPointTimes);
}

// The longest release, with routes that make it longer, and the effects behind it
void CVela2Shell::TellTail()
{
    constexpr float kToSilence = 0.0031f; // seconds: it falls by 60 dB in three times its milliseconds, and ends there
    float fSeconds = kToSilence * CtrlValue(kRelease + kPerEnv);
    for (CVela2Router::ENoteValue e : { CVela2Router::kEnv3Release, CVela2Router::kEnv3Time }) {
        float fMod = 0.0f;
        // The highest contributions of the routes are added as if they peaked together, so that
        // the tail is rather too long than cut off.
        for (long r = 0; r < kRoutes; ++r)
            if (const long l = r * kPerRoute; CVela2Router::IsNoteValue(int(CtrlValue(kTarget + l)), e))
                fMod += CVela2Router::Highest({ .m_iSource = int(CtrlValue(kSource + l)),
                                                .m_iVia = int(CtrlValue(kVia + l)),
                                                .m_iTarget = int(CtrlValue(kTarget + l)),
                                                .m_bOn = CtrlValue(kRouteBypass + 2 * r) == 0.0f,
                                                .m_bInverted = CtrlValue(kViaInvert + 2 * r) != 0.0f },
                                              CtrlValue(kAmount + l), CtrlValue(kAmountVia + l));
        // No modulation gives the factor 1, a sum of 1 gives (4 / 3)^8, about ten times the
        // length. The factors of the two note values multiply.
        fSeconds *= std::pow((fMod + 3.0f) / 3.0f, 8.0f);
    }
    fSeconds += CVela2FX::PhaserRing(long(CtrlValue(kModType)), CtrlValue(kModIntensity));
    // The gate is in frames: a release of 1000 ms alone gives 3.1 seconds, at 48000 Hz about
    // 148800 frames, and the tail of the effects comes on top.
    SetRegionGate(long(fSeconds * GetSampleRate()) + m_pSynth->GetFXTail());
}

void CVela2Shell::SetValueForKey(void const* pKey, void const* pValue)
{
    CPlugInShell::SetValueForKey(pKey, pValue);
    auto const* const pName = KolxCast<__KolxString>(pKey);
    // CDEPSelectionAndModeBasedSwitch reports through this method. Before OnSetup has made the
    // engine there is nothing to switch.
    if (!m_pSynth || !pName || KolxTypeOf(pValue) != KolxType::Boolean)
        return;
    // True under these keys turns the modulation off, hence the negation.
    if (pName->Text() == kFilter1Key)
        m_pSynth->EnableFilter1CC74Modulation(!KolxBoolIsTrue(pValue));
    else if (pName->Text() == kFilter2Key)
        m_pSynth->EnableFilter2CC74Modulation(!KolxBoolIsTrue(pValue));
}

// Notes

long CVela2Shell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    // The engine is made in OnSetup, so events before that are refused.
    if (!IsSetUp())
        return -1;
    CheckAndHandleRPN(pEvent, int(CtrlValue(kMidiMonoMode)));
    m_pSynth->MidiEvent(pEvent, false);
    return m_pLearn->HandleMidiEvent(*pEvent);
}

void CVela2Shell::SetPBRangeFromRPN(int iRange, bool bOtherChannel)
{
    if (bOtherChannel) {
        // SetUpMonoMode fixes this parameter in hosts that can't switch the mode; a received range
        // is then dropped.
        if (C const* const p = GetController(kMonoModeBendRange); p && !p->CheckFlag(C::kFlagFixed))
            SetParam(kMonoModeBendRange, float(iRange));
        return;
    }
    SetParam(kBendDown, -1.0f);
    SetParam(kBendUp, float(iRange));
}

void CVela2Shell::OnTickleMemory() { m_pSynth->TickleMemory(); }

void CVela2Shell::OnIdle()
{
    if (GetPlugInSubID() == 0) {
        // The flags are shared, so another instance may have copied something since. The members
        // hold what this instance's menus show, and a menu is touched only when that differs.
        const bool bEnvelope = m_bStaticVecEnvClipboardOK, bMatrix = m_bStaticModMatrixClipboardOK;
        if (std::exchange(m_bCanPasteEnvelope, bEnvelope) != bEnvelope)
            EnableEntry(kVectorMenu, kPasteEnvelope, bEnvelope);
        if (std::exchange(m_bCanPasteMatrix, bMatrix) != bMatrix)
            EnableEntry(kMatrixMenu, kPasteMatrix, bMatrix);
    }
    m_pLearn->HandleIdle();
}
}

// One function without arguments for each sub-identifier. The caller owns the new object. A
// further small instrument would also need its block of seven controls, as GetEasyControlActive
// counts them.
CPlugInShell* NewInstanceCVela2Shell() { return new CVela2Shell(0); }
CPlugInShell* NewInstanceCVela2Shell_67() { return new CVela2Shell(67); }
CPlugInShell* NewInstanceCVela2Shell_68() { return new CVela2Shell(68); }
CPlugInShell* NewInstanceCVela2Shell_69() { return new CVela2Shell(69); }
CPlugInShell* NewInstanceCVela2Shell_70() { return new CVela2Shell(70); }
CPlugInShell* NewInstanceCVela2Shell_71() { return new CVela2Shell(71); }
CPlugInShell* NewInstanceCVela2Shell_72() { return new CVela2Shell(72); }
CPlugInShell* NewInstanceCVela2Shell_73() { return new CVela2Shell(73); }
CPlugInShell* NewInstanceCVela2Shell_74() { return new CVela2Shell(74); }
