/*
 * Ties the parameters of a convolution reverb to its engine and its response loader, and switches
 * between sampled and synthesized responses. OnSetup builds loader, engine and parameters and must
 * come first. A parameter change raises a counter and marks stale curves and scales; the engine's
 * and the response's settings are then built afresh from the current parameters. Work for the main
 * thread is left in flags that OnIdle or OnCatchUp takes, and OnIdle also fetches the loader's
 * news. The values of the mode that doesn't play wait in m_afWaiting until the modes change
 * places.
 */
#include "effects/reverb/convolution/ConvReverbShell.h"
#include "dsp/Units.h"
#include "dsp/filters/BiquadChainResponse.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "effects/reverb/convolution/ResponseRate.h"
#include "framework/LayoutList.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "params/ScaleControllers.h"
#include "params/SyncControllers.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/Notifications.h"
#include "platform/ProgressConcentrator.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using namespace ConvReverb;

using C = CCTRLController;

static constexpr int kNotAutomated = C::kFlagNotAutomated;
static constexpr char kProgressName[] = "SpaceJigsaw";

static constexpr tIOConfig kLayouts[] = {
    // mono and stereo into larger formats, and each format into itself
    Layout(3, kBusMono, kBusMono),    Layout(7, kBusMono, kBusStereo),    Layout(14, kBusMono, kBusQuad),
    Layout(26, kBusMono, kBus51),     Layout(32, kBusMono, kBus61),       Layout(38, kBusMono, kBus71),
    Layout(44, kBusMono, kBusSDDS),   Layout(50, kBusMono, kBus71Legacy), Layout(10, kBusStereo, kBusStereo),
    Layout(16, kBusStereo, kBusQuad), Layout(28, kBusStereo, kBus51),     Layout(34, kBusStereo, kBus61),
    Layout(40, kBusStereo, kBus71),   Layout(46, kBusStereo, kBusSDDS),   Layout(52, kBusStereo, kBus71Legacy),
    Layout(17, kBusQuad, kBusQuad),   Layout(29, kBus51, kBus51),         Layout(35, kBus61, kBus61),
    Layout(41, kBus71, kBus71),       Layout(47, kBusSDDS, kBusSDDS),     Layout(53, kBus71Legacy, kBus71Legacy),
    Layout(56, kBusMono, kBus512),    Layout(58, kBusStereo, kBus512),    Layout(59, kBus512, kBus512),
    Layout(62, kBusMono, kBus514),    Layout(64, kBusStereo, kBus514),    Layout(65, kBus514, kBus514),
    Layout(68, kBusMono, kBus712),    Layout(70, kBusStereo, kBus712),    Layout(71, kBus712, kBus712),
    Layout(74, kBusMono, kBus714),    Layout(76, kBusStereo, kBus714),    Layout(77, kBus714, kBus714),
    Layout(80, kBusMono, kBus716),    Layout(82, kBusStereo, kBus716),    Layout(83, kBus716, kBus716),
};

tIOConfig const* const* CConvReverbShell::GetIOConfigList() const { return kLayoutListOf<kLayouts>.data(); }

CConvReverbShell::CConvReverbShell() : CPlugInShell("Space Jigsaw", "Space J", nullptr, 0)
{
    SetPluginInfo(EPlugInID(231), kHasEditor, s_pReverbPath, nullptr);
    m_pWhat = "convolution reverb: real rooms, or made ones";
}

CConvReverbShell::~CConvReverbShell()
{
    // The bar is registered under this object's address, so it has to be released while that
    // address still stands for this object.
    if (m_bShowsProgress)
        CProgressBarConcentrator::Release(kProgressName, (unsigned long)this);
}

// Set-up

long CConvReverbShell::OnSetup()
{
    const TReverbSpeakers speakers = TReverbSpeakers::Of(*this);
    m_pFX.reset(); // it plays responses that the loader owns
    m_pLoader = std::make_unique<CResponseLoader>(speakers, GetSampleRate());
    m_pFX = std::make_unique<CConvReverb>(speakers, GetOutputBusFormat(0), GetSampleRate(), *m_pLoader);
    // Points into the engine's equaliser, so it is made anew together with the engine.
    m_pEQResponse = std::make_unique<CBiquadChainResponse>(&m_pFX->GetEQ(), 480, 20.0f, 20000.0f);
    AddControllers(kConvReverbParams);
    AddLayoutParams();
    AddFileMenu();
    SetFlags();
    for (int i : { kLoadFile, kCreate, kDecode })
        NewDependency(std::make_unique<CDEPAutoOff>(this, i, 0.0f, false));
    // Mode 0 is the sampled one, and only there does ResponseSettings use the offset.
    NewDependency(std::make_unique<CDEPDisableUnlessValueX>(this, kMode, kOffset, 0.0f));
    NewDependency(std::make_unique<CDEPHandlePolySync>(this, GetController(kPreDelaySync), GetController(kPreDelay)));
    SetWaitingValues();
    ResetAllControllersToDefaultValue();
    ShowMode();
    // After the reset, which may have put the quality back to the value that this replaces.
    SetQualityForRate();
    ShowScales();
    StandardFolder(1, 1, "Impulse Responses/Quillon", m_StandardFolder);
    // A folder, not a file: until one is chosen, OnCatchUp finds nothing that it could play.
    m_File = m_StandardFolder;
    return 0;
}

void CConvReverbShell::AddLayoutParams()
{
    // The test relies on the order of the format constants. Other formats get a fixed 0.5 in the
    // same place, because EngineSettings reads this parameter for every layout.
    if (const TAudioBusFormat e = GetOutputBusFormat(0); e >= kBus512 && e <= kBus916)
        AddController(
            kBalanceHeight, 0.5f,
            std::make_unique<CCTRLLinear>("Balance Bottom/Top", " Bal BT", "", 0.0f, 1.0f, 100, this, false, "%f", 0));
    else
        AddController(kBalanceHeight, 0.5f, std::make_unique<CCTRLFix>(0.5f, this));
}

// The last entry is the file that plays
void CConvReverbShell::AddFileMenu()
{
    using TEntries = std::vector<std::pair<char const*, float>>;
    auto pMenu = std::make_unique<CCTRLMenu>("Load IR", "LoadIR", "", 4, this, long(C::kFlagNotSaved), true);
    int i = 0;
    // The empty entry has the value 0, which is also the parameter's default, so the menu rests on
    // it and Act does nothing for it.
    for (auto const& [pName, fValue] : TEntries{ { "Load IR...", float(kLoad) },
                                                 { "Load IR & Init...", float(kLoadAndReset) },
                                                 { "Show in Seeker", float(kShowFile) },
                                                 { "", 0.0f } })
        pMenu->SetSelectionName(i++, pName, nullptr, nullptr, fValue, false);
    // Taken before the move, which gives the menu away.
    m_pFileMenu = pMenu.get();
    AddController(kLoadFile, 0.0f, std::move(pMenu));
}

// Hosts automate the levels, most of the equaliser and little else
void CConvReverbShell::SetFlags()
{
    for (int i = 1; i < kNumConvParams; ++i) {
        C* const p = GetController(i);
        // The range from kEQOn to kHighShelfFreq depends on the order of the parameter constants;
        // the other four lie outside it.
        const bool bEQ = i == kLowShelfGain || i == kLowShelfFreq || (i >= kEQOn && i <= kHighShelfFreq) ||
                         i == kLowShelfY || i == kHighShelfY;
        if (!p || i == kDry || i == kWet || bEQ)
            continue;
        if (i != kCrossfeed || NumOutputChannels() != 2)
            p->SetFlag(C::kFlagTakenOver);
        // Crossfeed, the filter's switch and the mode stay open to automation. That is why Act has
        // to expect a mode change on a thread other than the main one.
        if (i != kCrossfeed && i != kFilterOn && i != kMode)
            p->SetFlag(kNotAutomated);
    }
}

long CConvReverbShell::SetControlsForBusUsage() // only the reverb
{
    // Waiting value, playing value and preset are all silenced, so that neither a mode change nor
    // a reset brings the dry sound back. For the wet level only the preset changes.
    m_afWaiting[kDry] = -100.0f;
    SetParam(kDry, -100.0f);
    GetController(kDry)->SetPresetValue(-100.0f);
    GetController(kWet)->SetPresetValue(-10.0f);
    return 1;
}

// 44.1 or 48 kHz are enough for a response
void CConvReverbShell::SetQualityForRate()
{
    // At 88.2 kHz, with a full rate of 44.1 kHz, the divisor is 2: quality goes from 1 to 2 and
    // preserve-length from 0 to 1. Any other pair is taken as a choice and left alone, so a second
    // call changes nothing.
    const float fDivisor = GetSampleRate() / FullRate(GetSampleRate());
    if (fDivisor == 1.0f || CtrlValue(kQuality) != 1.0f || CtrlValue(kPreserveLength) != 0.0f)
        return;
    SetParam(kQuality, fDivisor);
    SetParam(kPreserveLength, 1.0f);
}

// Modes

bool CConvReverbShell::BelongsToMode(int i)
{
    // Tells which parameters have a value of their own in each mode. The mode switch must not be
    // among them, or swapping would overwrite the very choice that caused it.
    return i != 0 && (i < kMode || i > kEnvelopeView) && i < kNumConvParams - 1;
}

void CConvReverbShell::SetModePresets()
{
    // Presets follow m_eMode, so this must run after the mode is set and before anything is reset
    // to them.
    GetController(kDry)->SetPresetValue(m_bIsOnBus ? -100.0f : 0.0f);
    for (TModeValues const& v : kModeValues) {
        const float fPreset = IsSampled() ? v.m_fSampled : v.m_fSynthesized;
        if (v.m_iIndex == kPreDelay)
            static_cast<CCTRLPolySync*>(GetController(kPreDelay))->SetFreePreset(fPreset); // it may follow the tempo
        else
            GetController(v.m_iIndex)->SetPresetValue(fPreset);
    }
}

void CConvReverbShell::SetWaitingValues()
{
    for (int i = 1; i < kNumConvParams; ++i)
        if (C const* const p = GetController(i))
            m_afWaiting[i] = p->GetPresetValue();
    // The columns are crossed on purpose: while a sampled response plays, the values that wait are
    // those for synthesis, and the other way round.
    for (TModeValues const& v : kModeValues)
        m_afWaiting[v.m_iIndex] = IsSampled() ? v.m_fSynthesizedWaiting : v.m_fSampledWaiting;
}

// Swaps in the values that the other mode has kept. False: that mode plays already.
bool CConvReverbShell::SwapValues(bool bSampled)
{
    if (!IsSetUp() || bSampled == IsSampled())
        return false;
    Tell(kNewsValuesChange);
    {
        const CSettingOperation operation(this); // the engine gets all values at once
        // The mode changes before the values do, because the presets and the meaning of the length
        // depend on it.
        m_eMode = bSampled ? EResponseMode::Sampled : EResponseMode::Synthesized;
        SetModePresets();
        const float fPreDelay = CtrlValue(kPreDelay); // before its note values come or go
        // The sync switch goes first, so that the pre-delay that follows is set under the meaning
        // it was stored with.
        SetParam(kPreDelaySync, std::exchange(m_afWaiting[kPreDelaySync], CtrlValue(kPreDelaySync)), C::kModeHostText);
        SetParam(kPreDelay, std::exchange(m_afWaiting[kPreDelay], fPreDelay), C::kModeHostText);
        // The exchange puts the playing value away and returns the waiting one: if 100 plays and
        // 80 waits, then 80 plays and 100 waits. Swapping back restores both.
        for (int i = 1; i < kNumConvParams; ++i)
            if (BelongsToMode(i) && i != kPreDelay && i != kPreDelaySync && GetController(i))
                SetParam(i, std::exchange(m_afWaiting[i], CtrlValue(i)), C::kModeHostText);
        // The values that waited may still hold the quality for another sample rate or the plain
        // preset.
        SetQualityForRate();
    }
    Tell(kNewsModeChanged);
    return true;
}

// Shows the mode that plays, whichever was asked for
void CConvReverbShell::ShowMode()
{
    const float fMode = IsSampled() ? 0.0f : 1.0f;
    SetParam(kMode, fMode, C::kSnap | C::kFilter | C::kUpdate);
    GetController(kMode)->SetPresetValue(fMode); // no reset changes it
    SetControllerEnabled(kLoadFile, IsSampled());
    for (int i : { kCreate, kEndDensity, kInitDensity, kRampTime, kReflectionShape })
        SetControllerEnabled(i, !IsSampled());
    BroadcastParameterValueChange(kMode, nullptr, false);
    m_bScalesChanged = true;
    // Counted even if no parameter has moved: a new seed or file also needs a new response, and
    // OnIdle notices that by this counter.
    ++m_uChanges;
    ControllerChanged();
    UpdateDelay();
}

void CConvReverbShell::Synthesize()
{
    // The result doesn't matter: if synthesis plays already, a new seed still has to reach the
    // loader, which ShowMode sees to.
    SwapValues(false);
    ShowMode();
    Tell(kNewsMode);
}

// Resets

void CConvReverbShell::ResetParams(std::initializer_list<int> indices)
{
    // Expects that each controller exists. ResetFaders, which walks through a whole range, tests
    // that first.
    for (int i : indices)
        SetParam(i, GetController(i)->GetPresetValue(), C::kModeHostText);
}

void CConvReverbShell::ResetFaders()
{
    Tell(kNewsValuesChange);
    ResetParams({ kPreDelaySync }); // it decides what the pre-delay means
    // Parameters below kWet keep their values, except the sync switch above.
    for (int i = kWet; i < kNumConvParams; ++i)
        if (BelongsToMode(i) && GetController(i))
            ResetParams({ i });
    SetQualityForRate();
}

void CConvReverbShell::ResetEQ()
{
    // Before the first change, so that one undo brings back the equaliser as it was. The main
    // switch and those of the shelves and middle bands aren't reset.
    TriggerFullSettingUndoStep();
    ResetParams({ kLowShelfFreq,  kLowMidFreq, kHighMidFreq, kHighShelfFreq, kLowShelfGain, kLowMidGain, kHighMidGain,
                  kHighShelfGain, kLowMidQ,    kHighMidQ,    kLowShelfY,     kHighShelfY,   kLowCutOn,   kLowCutOrder,
                  kLowCutFreq,    kLowCutQ,    kHighCutOn,   kHighCutOrder,  kHighCutFreq,  kHighCutQ });
}

void CConvReverbShell::ResetEnvelope(long lEnvelope)
{
    // Both ends are included, and the parameters of an envelope must have consecutive numbers.
    const auto reset = [this](int iFirst, int iLast) {
        for (int i = iFirst; i <= iLast; ++i)
            ResetParams({ i });
    };
    Tell(kNewsValuesChange);
    // Act passes the menu's value less 2, so its values 2, 3 and 4 mean volume, filter and
    // density. Other numbers do nothing.
    switch (lEnvelope) {
    case 0: reset(kVolInit, kVolEnd); break;
    case 1: reset(kFilterInit, kFilterEnd); break;
    case 2: ResetParams({ kInitDensity, kEndDensity, kRampTime }); break;
    }
}

// What people see

float CConvReverbShell::ResponseSeconds() const
{
    // Length is a percentage of the file for sampled responses and seconds for synthesized ones. A
    // file of 4 s with size 50, offset -25 and length 80 gives 0.5 * 4 * 0.75 * 0.8 = 1.2 s; a
    // synthesized length of 3 with size 50 gives 1.5 s.
    const float fSize = 0.01f * CtrlValue(kSize), fLength = CtrlValue(kLength);
    return IsSampled() ? fSize * m_News.m_fSeconds * 0.01f * (100.0f + CtrlValue(kOffset)) * 0.01f * fLength
                       : fSize * fLength;
}

// Many times are shares of the response: people see seconds
void CConvReverbShell::ShowScales()
{
    const auto show = [this](int iIndex, float fFirst, float fLast) {
        C const* const p = GetController(iIndex);
        // Only the ends of the displayed scale move. The parameter's value stays, so listeners
        // must be told to print it again.
        p->m_pStringMapper->SetMinRepresentationValue(fFirst);
        p->m_pStringMapper->SetMaxRepresentationValue(fLast);
        BroadcastParameterValueChange(iIndex, nullptr, false);
    };
    const float fSize = 0.01f * CtrlValue(kSize), fSeconds = ResponseSeconds();
    const float fFile = fSize * m_News.m_fSeconds;
    float fShortest = 0.0f, fLongest = 0.0f;
    GetController(kLength)->MapFaderPosToValue(0, fShortest);
    GetController(kLength)->MapFaderPosToValue(GetController(kLength)->GetMaxPosition(), fLongest);
    // Seconds for one unit of length. A file of 4 s with size 100 and offset 0 gives 4 * 0.0001 *
    // 100 = 0.04 s for each percent, hence 4 s at 100.
    const float fUnit = IsSampled() ? fFile * 0.0001f * (100.0f + CtrlValue(kOffset)) : fSize;
    show(kLength, fUnit * fShortest, fUnit * fLongest);
    // Without a file the length is 0, and 1 keeps the scale from shrinking to nothing.
    show(kOffset, 0.0f, fFile > 0.0f ? fFile : 1.0f);
    show(kRampTime, 0.0f, fSeconds);
    for (auto const& [iAttack, iDecay] : { std::pair(kVolAttack, kVolDecay), { kFilterAttack, kFilterDecay } }) {
        // The decay's value counts from the start of the response but is shown from the end of the
        // attack. With an attack of 0.25, a response of 4 s and a lowest decay of 0, its scale
        // runs from -1 s to 3 s.
        const float fRest = std::max(1.0f - CtrlValue(iAttack), 0.0f);
        float fFirst = 0.0f;
        GetController(iDecay)->MapFaderPosToValue(0, fFirst);
        show(iAttack, 0.0f, fSeconds);
        show(iDecay, (fRest - (1.0f - fFirst)) * fSeconds, fRest * fSeconds);
    }
    // At a size of 200 the scale runs from 10 Hz to 10 kHz.
    for (int i : { kFilterInit, kFilterMax, kFilterEnd }) // a stretched response has lower frequencies
        show(i, 20.0f / fSize, 20000.0f / fSize);
    Tell(kNewsScales);
    TellProperty(kPropTimeAxis);
}

// The decay ends after the attack
void CConvReverbShell::Order(int iAttack, int iDecay)
{
    // The decay gives way, not the attack. The scales are redrawn in either case, since they
    // depend on the attack.
    if (CtrlValue(iDecay) < CtrlValue(iAttack))
        SetParam(iDecay, CtrlValue(iAttack));
    ShowScales();
}

long CConvReverbShell::GetProcessDelay()
{
    return m_pFX ? CConvReverb::DelayAt(GetSampleRate(), EngineSettings(), NumOutputChannels() == 2) : 0;
}

void CConvReverbShell::UpdateDelay()
{
    const long lDelay = GetProcessDelay();
    // Many parameters lead here without altering the delay, so the host hears only of a number
    // that differs from the last one.
    if (m_lDelay.Exchange(lDelay) == lDelay)
        return;
    AutomationCallback(-1, kHintLatency, -1, kSourceLibrary);
    SetProcessDelayChanged();
}

// Parameters

namespace {
// The parameters of each band
struct TEQBand
{
    // The last member is the filter's order for the two cuts and the gain for the other bands.
    int m_iOn, m_iFreq, m_iQ, m_iGainOrOrder;
};
} // namespace
// A row's position is also the engine's band number and the band's bit in m_uCurvesChanged, so the
// rows can't be reordered on their own.
static constexpr TEQBand kEQBands[] = {
    { kLowCutOn,    kLowCutFreq,    kLowCutQ,    kLowCutOrder },   { kLowShelfOn, kLowShelfFreq, kLowShelfQ, kLowShelfGain },
    { kLowMidOn,    kLowMidFreq,    kLowMidQ,    kLowMidGain },    { kHighMidOn,  kHighMidFreq,  kHighMidQ,  kHighMidGain },
    { kHighShelfOn, kHighShelfFreq, kHighShelfQ, kHighShelfGain }, { kHighCutOn,  kHighCutFreq,  kHighCutQ,  kHighCutOrder },
};

// The equaliser takes settings from any thread
void CConvReverbShell::SetEQBand(long lBand)
{
    TEQBand const& params = kEQBands[lBand];
    CBiquadChain& eq = m_pFX->GetEQ();
    const int iBand = int(lBand);
    const float fQ = CtrlValue(params.m_iQ), fGainOrOrder = CtrlValue(params.m_iGainOrOrder);
    // The cuts have no gain: their fourth parameter is an order and goes to the engine as a whole
    // number, together with Q.
    if (lBand == CConvReverb::kLowCut || lBand == CConvReverb::kHighCut) {
        eq.SetQ_VariButtN(-1, iBand, fQ, int(fGainOrOrder), 1, false);
    } else {
        eq.SetGaindB(-1, iBand, fGainOrOrder, false);
        eq.SetQ(-1, iBand, fQ, -3.0f, false);
    }
    eq.SetFrequency(-1, iBand, CtrlValue(params.m_iFreq), true);
    // A band needs both its own switch and the main one, which is why a change of kEQOn goes
    // through every band.
    eq.SetActive(-1, iBand, CtrlValue(kEQOn) > 0.0f && CtrlValue(params.m_iOn) > 0.0f, true);
    m_uCurvesChanged |= 1u << lBand;
}

void CConvReverbShell::ControlChange(long lIndex, EventSource eSource)
{
    // Changes made by the library itself or by a rule between parameters don't count as the
    // host's.
    if (eSource != kSourceLibrary && eSource != kSourceRule)
        m_bHostChanged = true;
    ++m_uChanges;
    for (long b = 0; b < long(std::size(kEQBands)); ++b)
        if (TEQBand const& band = kEQBands[b]; lIndex == kEQOn || lIndex == band.m_iOn || lIndex == band.m_iFreq ||
                                               lIndex == band.m_iQ || lIndex == band.m_iGainOrOrder)
            SetEQBand(b);
    // The bits above those of the bands belong to the envelopes: two for volume, then two for the
    // filter, the lower of each pair for the attack. With six bands these are 64 and 128, then 256
    // and 512.
    constexpr uint32_t kVolumeCurves = 1u << CConvReverb::kNumBands, kFilterCurves = kVolumeCurves << 2;
    // The attack's time moves the point where both halves meet, so it marks both. Parameters
    // before kVolDecay shape the attack, the rest the decay.
    if (lIndex >= kVolInit && lIndex <= kVolEnd)
        m_uCurvesChanged |= kVolumeCurves * (lIndex == kVolAttack ? 3u : lIndex < kVolDecay ? 1u : 2u);
    // As for the volume, but the filter's maximum is adjustable and shared by both halves, so it
    // marks both too.
    if (lIndex >= kFilterInit && lIndex <= kFilterEnd)
        m_uCurvesChanged |= kFilterCurves * (lIndex == kFilterAttack || lIndex == kFilterMax ? 3u
                                             : lIndex < kFilterMax                           ? 1u
                                                                                             : 2u);
    if (lIndex == kVolDecay || lIndex == kFilterAttack || lIndex == kFilterDecay || lIndex == kEndDensity)
        Tell(kNewsMode);
    switch (lIndex) {
    case kLength:
    case kSize:
    case kOffset:
    case kVolAttack:
    case kFilterAttack: m_bScalesChanged = true; break;
    case kQuality: Tell(kNewsQuality); [[fallthrough]];
    case kCompensate:
    case kCrossover:
    case kSpreadLow:
    case kSpreadHigh: UpdateDelay(); break;
    // Falls through, because the same pre-delay value now means another time and the tail changes
    // with it.
    case kPreDelaySync: AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary); [[fallthrough]];
    case kPreDelay: UpdateTail(); break;
    case kMode:
    case kLoadFile:
    case kCreate:
    case kDecode:
    case kResetMenu: Act(lIndex); break;
    }
    // Other threads stop here. The flag for the scales stays set, and OnIdle takes it.
    if (!IsMainThread() || !IsSetUp())
        return;
    if (m_bScalesChanged.Take())
        ShowScales();
    Tell(kNewsRendered, kKolxTrue);
}

// Buttons and menus that do something. Automation may only choose the mode, which OnCatchUp or OnIdle changes later.
void CConvReverbShell::Act(long lIndex)
{
    const long lValue = long(CtrlValue(lIndex));
    // Values set in bulk, as in SwapValues, mustn't set off the actions behind them.
    if (!IsSetUp() || SettingOperation() || !GetHost()) // without a host it is being taken down
        return;
    if (!IsMainThread()) {
        // Only the mode is remembered for later; the other buttons and menus have no effect from
        // here.
        m_bModeChanged = m_bModeChanged || lIndex == kMode;
        return;
    }
    switch (lIndex) {
    case kMode:
        if (lValue != 0)
            Synthesize();
        else if (m_eMode.Get() != EResponseMode::Sampled)
            PlayFile(kRestore);
        break;
    case kLoadFile:
        if (lValue == kShowFile && m_File.IsValid())
            ShowInScout(m_File);
        else if (lValue == kLoad || lValue == kLoadAndReset)
            PlayFile(EFileAction(lValue));
        break;
    case kCreate:
        if (lValue == 0)
            break;
        // Coming from a sampled response, the seed stays, so the response made last returns. The
        // next press then makes a new one.
        if (!IsSampled())
            ++m_iSeed; // another one
        Synthesize();
        break;
    case kDecode:
        if (lValue != 0 && !m_bMustSuppressDialogs)
            DecodeRecording();
        break;
    case kResetMenu:
        // 1 is the equaliser, higher values are the envelopes, and 0 is the menu at rest.
        if (lValue == 1)
            ResetEQ();
        else if (lValue > 1)
            ResetEnvelope(lValue - 2);
        SetParam(kResetMenu, 0.0f, C::kSnap | C::kFilter);
        break;
    }
}

// The engine

static float Gain(float fdB) { return fdB > -100.0f ? GainFromDb(fdB) : 0.0f; }

CConvReverb::TSettings CConvReverbShell::EngineSettings() const
{
    CConvReverb::TSettings s;
    // Gain turns -100 dB, the bottom of the range, into a true 0 instead of a very small factor.
    s.m_fDry = Gain(CtrlValue(kDry));
    s.m_fWet = Gain(CtrlValue(kWet));
    s.m_fCenter = Gain(CtrlValue(kCenterLevel));
    s.m_fFront = CtrlValue(kBalanceFront);
    s.m_fTop = CtrlValue(kBalanceHeight);
    s.m_fPreDelay = PreDelayMs();
    s.m_fCrossfeed = CtrlValue(kCrossfeed);
    s.m_fLFE = CtrlValue(kLFEToReverb);
    s.m_bLoudness = CtrlValue(kLoudness) != 0.0f;
    s.m_bCompensate = CtrlValue(kCompensate) != 0.0f;
    // At least 1, since the value is used as a divisor.
    s.m_lDivisor = std::max(long(CtrlValue(kQuality)), 1L);
    s.m_Spread.m_Image.m_fSpread = CtrlValue(kSpreadHigh);
    s.m_Spread.m_fCrossover = CtrlValue(kCrossover);
    s.m_Spread.m_Low.m_fSpread = IsSampled() ? CtrlValue(kSpreadLow) : 1.0f; // synthesis includes it
    return s;
}

// The parameters of a curve's inner points follow that of its time
TResponseSettings::TEnvelope CConvReverbShell::Envelope(int iInit, int iAttack, int iDecay, int iEnd) const
{
    // The four parameters right after a time belong to its curve: numbers 1 and 3 make the first
    // pair, 2 and 4 the second. Renumbering the parameters would mix up the curves.
    const auto curve = [this](int iTime) -> TResponseSettings::TEnvelope::TCurve {
        return { { CtrlValue(iTime + 1), CtrlValue(iTime + 3) }, { CtrlValue(iTime + 2), CtrlValue(iTime + 4) } };
    };
    // The peak is fixed at 1 and the ends are shares of it. ResponseSettings replaces that peak
    // for the filter.
    return { 0.01f * CtrlValue(iInit), 1.0f,         0.01f * CtrlValue(iEnd), CtrlValue(iAttack), CtrlValue(iDecay),
             curve(iAttack),           curve(iDecay) };
}

TResponseSettings CConvReverbShell::ResponseSettings() const
{
    TResponseSettings s;
    s.m_eMode = m_eMode;
    s.m_lDivisor = std::max(long(CtrlValue(kQuality)), 1L);
    s.m_fSize = 0.01f * CtrlValue(kSize);
    s.m_bReverse = CtrlValue(kReverse) != 0.0f;
    s.m_fDefinition = 0.01f * CtrlValue(kDefinition);
    s.m_bVolume = CtrlValue(kVolumeOn) != 0.0f;
    s.m_bExponential = CtrlValue(kDecayMode) != 0.0f;
    s.m_Volume = Envelope(kVolInit, kVolAttack, kVolDecay, kVolEnd);
    if (CtrlValue(kFilterOn) != 0.0f) {
        static constexpr long kModes[] = { CStateVarTV::kLowPass, CStateVarTV::kBandPlusLow, CStateVarTV::kBandPass,
                                           CStateVarTV::kHighPass };
        // The parameter counts from 1, the table from 0. Clamping keeps the index inside: 0
        // becomes 1, and 7 becomes 4.
        s.m_lFilter = kModes[std::clamp(long(CtrlValue(kFilterMode)), 1L, 4L) - 1];
        s.m_fResonance = CtrlValue(kFilterResonance);
        s.m_Filter = Envelope(kFilterInit, kFilterAttack, kFilterDecay, kFilterEnd);
        s.m_Filter.m_fMax = 0.01f * CtrlValue(kFilterMax);
    }
    // Each mode fills in only what it uses; the rest keeps its defaults.
    if (IsSampled()) {
        s.m_uFile = m_uFile;
        // The offset is zero or below, so the sign is turned: -25 becomes a share of 0.25. A
        // length of 80 becomes 0.8.
        s.m_fOffset = -0.01f * CtrlValue(kOffset);
        s.m_fPart = 0.01f * CtrlValue(kLength);
        return s;
    }
    s.m_fSeconds = CtrlValue(kLength);
    s.m_iSeed = m_iSeed;
    s.m_bReflections = CtrlValue(kDensityOn) != 0.0f;
    // Spacing is the reverse of density: a density of 100 gives 0, and one of 30 gives 70.
    s.m_fFirstSpacing = 100.0f - CtrlValue(kInitDensity);
    s.m_fLastSpacing = 100.0f - CtrlValue(kEndDensity);
    s.m_fReflectionShape = CtrlValue(kReflectionShape);
    s.m_fRampTime = CtrlValue(kRampTime);
    s.m_fCrossover = CtrlValue(kCrossover);
    s.m_fSpread = CtrlValue(kSpreadLow);
    return s;
}

void CConvReverbShell::UpdateResponse()
{
    // Read before the settings are built. A change that arrives meanwhile leaves the two counters
    // unequal, so the response is updated again.
    const uint32_t uChanges = m_uChanges;
    m_pLoader->Update([this] { return ResponseSettings(); });
    m_uLoadedChanges = uChanges; // only now, so that a host that waits for the response goes on waiting
}

void CConvReverbShell::ControllerChange(CCTRLController*)
{
    // Both sets are built whole, whichever controller has changed.
    m_pFX->Set(EngineSettings());
    UpdateResponse();
}

float CConvReverbShell::PreDelayMs() const
{
    const float fValue = CtrlValue(kPreDelay);
    // Type 0 is already in milliseconds. Other values are shares of a whole note: 0.25 with a
    // whole note of 2000 ms gives 500 ms.
    return static_cast<CCTRLPolySync const*>(GetController(kPreDelay))->GetValueType(fValue) == 0
               ? fValue
               : fValue * m_fWholeNote;
}

// The pre-delay in tenths of a second: hosts needn't hear of every step
long CConvReverbShell::GetRegionGate()
{
    // A pre-delay of 130 ms is rounded up to 0.2 s, which at 48 kHz adds 9600 samples to the
    // response's length. Before set-up the result is 0.
    return m_pFX ? m_pLoader->Length() + long(0.1f * std::ceil(PreDelayMs() / 100.0f) * m_fSampleRate) : 0;
}

void CConvReverbShell::OnExecute(TProcessInfo* pInfo)
{
    // The tempo may differ from block to block, so a synced pre-delay is worked out before the
    // block is processed. A tempo value of 120000 gives a whole note of 2000 ms.
    if (CtrlValue(kPreDelaySync) != 0.0f) {
        m_fWholeNote =
            240000000.0f / float(CMusicalContext(pInfo->m_lPosition, pInfo->m_lFrames, m_fSampleRate).lTempo);
        m_pFX->SetPreDelay(PreDelayMs());
        UpdateTail();
    }
    m_pFX->Process(pInfo);
}

float CConvReverbShell::GetPendingTaskProgress()
{
    // -1 stands for work of unknown length: a change that the loader hasn't got yet, or a response
    // that isn't ready.
    return m_pFX && (m_uLoadedChanges != m_uChanges || !m_pLoader->IsReady()) ? -1.0f
                                                                              : CPlugInShell::GetPendingTaskProgress();
}

// In a bounce, automation changes the mode on its beat, to a file that is there already, without dialogs or messages
void CConvReverbShell::OnCatchUp()
{
    if (m_bTouched || m_bEditorBusy || !m_bModeChanged) // without a change, idle calls leave the disk alone
        return;
    const bool bSampled = CtrlValue(kMode) == 0.0f;
    // The file is tested before the flag is taken. If there is none, the flag survives and OnIdle
    // can still act on it.
    if ((bSampled && !m_File.IsFile()) || !m_bModeChanged.Take())
        return;
    if (!bSampled)
        return Synthesize();
    // If the sampled mode plays already, its file isn't set again.
    if (SwapValues(true))
        m_uFile = m_pLoader->SetFile(m_File);
    ShowMode();
    Tell(kNewsMode);
}

void CConvReverbShell::OnIdle()
{
    constexpr double kStopped = 0.3; // s without a block
    // The flags stay set, so nothing is lost while someone holds a control or the editor is busy.
    if (m_bTouched || m_bEditorBusy)
        return;
    if (m_bModeChanged.Take())
        Act(kMode);
    if (m_bScalesChanged.Take())
        ShowScales();
    // As a rule the response is updated along with processing. When no blocks arrive, this is the
    // way a change reaches the loader.
    if (m_uLoadedChanges != m_uChanges && !SettingOperation() && m_pFX->SecondsSinceProcess() > kStopped)
        UpdateResponse(); // no block will do it
    m_pLoader->DeleteReturned();
    ShowProgress();
    TakeNews();
}

void CConvReverbShell::TakeNews()
{
    if (!m_pLoader->TakeNews(m_News))
        return;
    // The tail and the displayed seconds both depend on the length that the news has brought.
    UpdateTail();
    ShowScales();
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    m_bNewResponse = true;
    const bool bUnreadable = m_News.m_bFailed || m_News.m_bDamaged;
    // The host is told once for each unreadable file. A response that can be read clears m_Told,
    // so a later failure of the same file is reported again.
    const CFileRef told = std::exchange(m_Told, bUnreadable ? m_File : CFileRef());
    if (bUnreadable && !(m_Told == told) && GetHost()) // each turn of a knob reads the file again
        GetHost()->Notice(1);
    // From here on it is about offline rendering, where a sampled response that failed needs a
    // decision now.
    if (!m_News.m_bFailed || !IsOffline() || m_eMode.Get() != EResponseMode::Sampled)
        return;
    if (m_News.m_bTooLong) {
        LocalizableAlert(KolxAdopt(KolxStringCreate("Out of memory, not able to load IR (Space Jigsaw)")).Get(),
                         KolxAdopt(KolxStringCreate("No more memory could be allocated.")).Get(), kTextsOfHost);
        return;
    }
    // Nobody can choose another file while it renders
    if (!m_bMustSuppressDialogs)
        ShowAlert(AlertLevel::Caution, "Impulseresponse file is defective (Space Jigsaw)",
                  "Please load a different SJIR file", "OK", 10.0);
    // Given up before the mode changes, so that OnCatchUp no longer finds it as a file to play.
    // Synthesis then takes over for the rest of the render.
    m_File.Invalidate();
    Synthesize();
}

// Only without an editor, which would show the progress itself
void CConvReverbShell::ShowProgress()
{
    const float fProgress = m_pLoader->Progress();
    const bool bShow = fProgress > 0.0f && !IsOffline() && NumPlugInUsers() == 0;
    const auto uID = (unsigned long)this;
    // The text is made and the bar requested only when it first appears; later calls just move it.
    if (bShow && !m_bShowsProgress) {
        char aSeconds[32];
        PrintNumber(aSeconds, sizeof aSeconds, "%.2f s", CtrlValue(kLength));
        // Read once, so that both tests below see the same mode.
        const EResponseMode eMode = m_eMode;
        const std::string sText =
            eMode == EResponseMode::Synthesized
                ? std::string("Creating Synthetic Impulse Response: ") + aSeconds
                : (eMode == EResponseMode::Sampled ? "Opening" : "Missing") + (" Impulse Response: " + m_sFileName);
        CProgressBarConcentrator::Request(kProgressName, uID, sText.c_str(), nullptr);
    }
    if (bShow)
        CProgressBarConcentrator::Update(kProgressName, uID, fProgress);
    else if (m_bShowsProgress)
        CProgressBarConcentrator::Release(kProgressName, uID);
    // Runs once more after the release, so that the bar's end is handled too. m_bShowsProgress
    // must therefore keep its old value until after this.
    if (bShow || m_bShowsProgress)
        CProgressBarConcentrator::Process(uID);
    m_bShowsProgress = bShow;
}
}

// The caller owns the new object, which still needs its set-up before it can process.
CPlugInShell* NewInstanceCConvReverbShell() { return new CConvReverbShell; }
