/*
 * Joins the Match EQ engine to the plug-in framework: it builds the parameters and their rules,
 * and carries changed values to the engine. ControlChange is the hub. Values with a place in
 * kRoutes go to the engine at once on the main thread, and by way of m_uWaiting and the worker
 * from other threads. Mouse gestures and spectrum actions arrive as parameter changes too, but are
 * carried out on the main thread alone. OnSetup has to come first, as it makes the engine, the
 * worker and the controllers that the rest uses. OnIdle follows up on file reading, the shared
 * clipboard and which actions are allowed.
 */
#include "effects/eq/match/MatchEQShell.h"
#include "effects/eq/match/DEPButtonOnSetsMenu.h"
#include "framework/LayoutList.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/Forever.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace MatchEQ;

using C = CCTRLController;
using M = CMatchEQFX;

static constexpr int kGesture = C::kFlagTakenOver | C::kFlagHidden | C::kFlagNotSaved;

// Two inputs and one output, all in the same format.
static constexpr tIOConfig Layout(long lID, TAudioBusFormat e) { return { lID, 2, { e, e }, 1, { e } }; }
static constexpr tIOConfig kLayouts[] = {
    Layout(5, kBusMono), Layout(12, kBusStereo), Layout(18, kBusQuad), Layout(24, kBusLCRS),     Layout(30, kBus51),
    Layout(36, kBus61),  Layout(42, kBus71),     Layout(48, kBusSDDS), Layout(54, kBus71Legacy), Layout(60, kBus512),
    Layout(66, kBus514), Layout(72, kBus712),    Layout(78, kBus714),  Layout(84, kBus716),
};

tIOConfig const* const* CMatchEQShell::GetIOConfigList() const { return kLayoutListOf<kLayouts>.data(); }

namespace {
// Where a parameter goes in the engine, and whether editors are told of changed curves at once
struct TRoute
{
    int m_iIndex;
    M::EParam m_eParam;
    // If set, ControlChange calls UpdateMatchEQPoints in the same call.
    bool m_bCurves;
};
} // namespace
// The place in this table is also the bit in m_uWaiting. The worker starts at the lowest bit, so
// values that wait together reach the engine in this order.
static constexpr TRoute kRoutes[] = {
    { kMatchAnalyzer,         M::kAnalyzer,        false }, { kMatchAnalyzerPosition, M::kAnalyzerBehind, false },
    { kMatchPhase,            M::kPhase,           false }, { kMatchMatch,            M::kMatch,          true },
    { kMatchAmount,           M::kAmount,          true },  { kMatchLink,             M::kLink,           false },
    { kMatchSmoothing,        M::kSmoothing,       false }, { kMatchUseModify,        M::kUseModification, true },
    { kMatchEase,             M::kFadeExtremes,    true },  { kMatchEaseInLow,        M::kEaseInLow,      true },
    { kMatchEaseInHigh,       M::kEaseInHigh,      true },  { kMatchEaseOutLow,       M::kEaseOutLow,     true },
    { kMatchEaseOutHigh,      M::kEaseOutHigh,     true },  { kMatchLFE,              M::kBypassLFE,      false },
    { kMatchLimitBoost,       M::kLimitBoost,      false }, { kMatchBoostMax,         M::kBoostMax,       false },
    { kMatchLimitCut,         M::kLimitCut,        false }, { kMatchCutMax,           M::kCutMax,         false },
    { kMatchAction,           M::kLearn,           false }, { kMatchChannel,          M::kSelectedChannel, true },
    { kMatchModify,           M::kModify,          false }, { kMatchModifyFreq,       M::kBellFreq,       true },
    { kMatchModifyGain,       M::kBellGain,        true },  { kMatchModifyQ,          M::kBellQ,          true },
};
// ControlChange shifts 1u by the place in the table, and m_uWaiting has 32 bits.
static_assert(std::size(kRoutes) <= 32);

// Shared by all Match EQs; lives as long as one of them
struct CMatchEQShell::TClipboard
{
    // Null until something has been copied.
    std::unique_ptr<M::CSpecData> m_pSpectrum;
    static std::shared_ptr<TClipboard> Share()
    {
        // Guards the look-up and the making together, so that two instances made at the same time
        // cannot end up with a clipboard each.
        static std::mutex s_Mutex;
        // Weak, so that this static does not itself keep the clipboard alive.
        static TForever<std::weak_ptr<TClipboard>> s_pShared;
        const std::lock_guard<std::mutex> lock(s_Mutex);
        std::shared_ptr<TClipboard> p = s_pShared->lock();
        // Either there was no clipboard yet, or its last owner is gone. The new one goes into p
        // first; a weak pointer alone would not hold it.
        if (!p)
            *s_pShared = p = std::make_shared<TClipboard>();
        return p;
    }
};

CMatchEQShell::CMatchEQShell() : CPlugInShell("Match EQ", "MatchEQ", nullptr, 0), m_pClipboard(TClipboard::Share())
{
    SetPluginInfo(EPlugInID(246), kHasEditor, s_pEQPath, nullptr);
    m_pWhat = "equalizer that copies the tone of a sound";
}

CMatchEQShell::~CMatchEQShell() = default;

// The engine exists from OnSetup on; before that the delay is 0. It depends on the phase mode,
// which is why ControlChange reports a new delay for kMatchPhase.
long CMatchEQShell::GetProcessDelay() { return m_pFX ? m_pFX->DelayOf(M::EPhase(long(CtrlValue(kMatchPhase)))) : 0; }

float CMatchEQShell::GetPendingTaskProgress()
{
    return m_pFX && m_pFX->IsReadingFile() ? -1.0f : CPlugInShell::GetPendingTaskProgress();
}

long CMatchEQShell::OnSetup()
{
    // The engine gets a single channel count, and menus and LFE flags go by the outputs, so inputs
    // and outputs have to agree.
    if (NumInputChannels() != NumOutputChannels())
        return kErrChannelCounts;
    StandardFolder(0, 3, "Plug-In Settings/Match EQ", m_SettingFile);
    // The same as log10 of Nyquist over 20 Hz: at 48 kHz, log10(1200), about 3.08 decades.
    m_fDecades = std::log10(GetSampleRate() / 40.0f);
    m_pFX = std::make_unique<CMatchEQFX>(GetSampleRate(), NumInputChannels(), this);
    m_pFX->UseSideChain();
    const TAudioBusFormat eFormat = GetOutputBusFormat(0);
    // Relies on the order of the format enum: those before kBus51 count as having no LFE, and get
    // no LFE parameter below.
    const bool bMayHaveLFE = eFormat >= kBus51;
    for (long c = 0; c < NumOutputChannels() && bMayHaveLFE; ++c) {
        // An angle beyond the full circle is how the host marks an LFE channel.
        m_abIsLFE[c] = GetHost()->GetChannelAngle(eFormat, c) > 360.0f;
        m_pFX->SetChannelIsLFE(c, m_abIsLFE[c]);
    }
    SetRegionGate(m_pFX->GetRegionGate());
    // The exchange takes all waiting bits at once; one that is set during the loop stays for the
    // next request. u &= u - 1 drops the lowest set bit, so 0b1010 passes on routes 1 and 3.
    // PassOn reads the value only then, so several quick changes of a parameter may end in one
    // call with the latest value.
    m_pWorker = std::make_unique<CWorker>("Match EQ", [this] {
        for (uint32_t u = m_uWaiting.exchange(0); u != 0; u &= u - 1)
            PassOn(std::countr_zero(u));
    });

    AddControllers(kMatchEQParams);
    // The frequencies are made one by one because their range depends on the sample rate.
    AddFrequency(kMatchModifyFreq, 1000, "Modify Frequency", "Modify Frq", kGesture, nullptr, nullptr);
    AddFrequency(kMatchEaseInLow, 20, "Ease-In Low", "Ease-In L", 0, "Min", nullptr);
    AddFrequency(kMatchEaseInHigh, 100, "Ease-In High", "Ease-In H", 0, nullptr, nullptr);
    AddFrequency(kMatchEaseOutLow, 10000, "Ease-Out Low", "Ease-Out L", 0, nullptr, nullptr);
    AddFrequency(kMatchEaseOutHigh, 20000, "Ease-Out High", "Ease-Out H", 0, nullptr, "Max");
    if (bMayHaveLFE)
        AddController(kMatchLFE, 0.0f,
                      std::make_unique<CCTRLMenuToggle>("LFE Handling", "LFE", this, "Process", "Bypass",
                                                        C::kFlagTakenOver | C::kFlagUnrestricted));
    // With one channel there are no others to hide, but the controller stays in its place.
    if (NumOutputChannels() < 2)
        GetController(kMatchHideOthers)->SetFlag(C::kFlagHidden | C::kFlagFixed);
    AddChannelMenu();
    // The rules look up controllers by index, so these have to be there already.
    AddRules();
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMatchEQShell::AddFrequency(int iIndex, float fPreset, char const* pName, char const* pShortName, int iFlags,
                                 char const* pMin, char const* pMax)
{
    // 320 steps for each decade, rounded down to whole steps so that the top does not pass
    // Nyquist. At 48 kHz that makes 985 steps and a top of about 23.94 kHz.
    const long lSteps = long(m_fDecades * 320.0f);
    const float fTop = 20.0f * std::pow(10.0f, float(lSteps) / 320.0f);
    auto pCtrl = std::make_unique<CCTRLLog>(pName, pShortName, "Hz", 20.0f, fTop, lSteps, this, false, "r#3.2f", 3);
    pCtrl->SetFlag(iFlags);
    // There is room for one special text. With pMin it belongs to the lowest position, otherwise
    // to the highest.
    pCtrl->m_pSpecialText = pMin ? pMin : pMax;
    pCtrl->MapFaderPosToValue(pMin ? 0 : lSteps, pCtrl->m_fSpecialValue);
    // At low sample rates the preset may lie above the range: at 32 kHz, 20000 Hz comes down to
    // about 15.9 kHz.
    AddController(iIndex, std::min(fPreset, fTop), std::move(pCtrl));
}

void CMatchEQShell::AddChannelMenu()
{
    // One entry for all channels, then one for each: 6 channels make 7 entries, while mono has
    // just the first.
    const long lChannels = NumOutputChannels(), lEntries = lChannels > 1 ? lChannels + 1 : 1;
    auto pMenu = std::make_unique<CCTRLMenu>("Select Channel", "Select Channel", "", lEntries, this,
                                             long(C::kFlagTakenOver | C::kFlagNotSaved), true);
    // The first entry has the value -1, and the others have the index of their channel.
    // DistanceFromCurve and the LFE case in ControlChange count on this.
    pMenu->SetSelectionName(0,
                            lChannels == 1   ? "Mono"
                            : lChannels == 2 ? "L&R"
                                             : "All",
                            nullptr, nullptr, -1.0f, false);
    for (long c = 0; c < lEntries - 1; ++c) {
        char const* pName = lChannels == 2 ? (c ? "R" : "L") : GetHost()->GetChannelName(GetOutputBusFormat(0), c);
        // If the host has no name, the channel's number from 1 on serves. The temporary string
        // lives until the call is over.
        pMenu->SetSelectionName(int(c) + 1, pName ? pName : std::to_string(c + 1).c_str(), nullptr, nullptr, float(c),
                                false);
    }
    AddController(kMatchChannel, -1.0f, std::move(pMenu));
    if (lChannels < 3)
        return;
    auto pAll = std::make_unique<CCTRLMenuOnOff>("Select All Channels", "Sel All", this);
    pAll->SetFlag(C::kFlagTakenOver | C::kFlagHidden);
    AddController(kMatchAllChannels, 0.0f, std::move(pAll));
}

void CMatchEQShell::AddRules()
{
    NewDependency(new CDEPTriggerUndoStepOnTouch(this, kMatchMouseButton));
    // The third pair links the other two, so that all four frequencies stay in ascending order.
    for (auto [iLow, iHigh] :
         { std::pair(kMatchEaseInLow, kMatchEaseInHigh), std::pair(kMatchEaseOutLow, kMatchEaseOutHigh),
           std::pair(kMatchEaseInHigh, kMatchEaseOutLow) })
        NewDependency(new CDEPDoubleSlider(this, iLow, iHigh, true, 0));
    for (auto [iSwitch, iTarget] :
         { std::pair(kMatchEase, kMatchEaseInLow), std::pair(kMatchEase, kMatchEaseInHigh),
           std::pair(kMatchEase, kMatchEaseOutLow), std::pair(kMatchEase, kMatchEaseOutHigh),
           std::pair(kMatchLimitBoost, kMatchBoostMax), std::pair(kMatchLimitCut, kMatchCutMax) })
        NewDependency(new CDEPDisableUnlessValueX(this, iSwitch, iTarget, 1.0f));
    // The two learn buttons show the action menu as radio buttons: 1 learns the reference, 2 the
    // current sound, 0 is neither.
    auto pLearn = std::make_unique<CDEPMenuToRadioButton>(this, GetController(kMatchAction), 0.0f);
    pLearn->RegisterButton(GetController(kMatchLearnReference), 1.0f);
    pLearn->RegisterButton(GetController(kMatchLearnCurrent), 2.0f);
    NewDependency(std::move(pLearn));

    // Which menu entry a button sets when it is turned on. Match thus ends learning and shows the
    // curve, and a learn button shows the spectrum that it learns.
    const struct { int m_iMenu; float m_fEntry; int m_iButton; } aChoices[] = {
        { kMatchAction,  0.0f,                  kMatchMatch },
        { kMatchView,    float(kViewCurrent),   kMatchLearnCurrent },
        { kMatchView,    float(kViewReference), kMatchLearnReference },
        { kMatchView,    float(kViewCurve),     kMatchMatch },
        { kMatchChannel, -1.0f,                 kMatchAllChannels },
    };
    for (auto const& choice : aChoices) {
        auto pRule = std::make_unique<CDEPButtonOnSetsMenu>(this, choice.m_iMenu, choice.m_fEntry);
        pRule->RegisterButton(choice.m_iButton, 1.0f);
        NewDependency(std::move(pRule));
    }
    // These act once and fall back to 0, ready to be used again. kMatchAllChannels exists only
    // from three channels on, hence the check.
    for (int i : { kMatchReferenceActions, kMatchCurrentActions, kMatchAllChannels })
        if (GetController(i))
            NewDependency(new CDEPAutoOff(this, i, 0.0f, false));
}

void CMatchEQShell::PassOn(long lRoute)
{
    TRoute const& route = kRoutes[lRoute];
    const float fValue = CtrlValue(route.m_iIndex);
    // The engine takes the largest cut with the opposite sign: 12 here becomes -12 there.
    m_pFX->Coefficients(route.m_eParam, route.m_eParam == M::kCutMax ? -fValue : fValue);
}

void CMatchEQShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    bool bCurves = false;
    // Parameters without a route, such as kMatchView, are not an error; they just have no value
    // for the engine.
    if (TRoute const* pRoute =
            std::find_if(std::begin(kRoutes), std::end(kRoutes), [=](TRoute const& r) { return r.m_iIndex == lIndex; });
        pRoute != std::end(kRoutes)) {
        const long lRoute = pRoute - kRoutes;
        bCurves = pRoute->m_bCurves;
        if (IsMainThread()) {
            PassOn(lRoute);
        } else { // filters take too long to make for the thread that plays
            // The bit has to be set before the request. The other way round, the worker could look
            // too early and leave the value waiting.
            m_uWaiting |= 1u << lRoute;
            m_pWorker->Request();
        }
    }
    switch (lIndex) {
    case kMatchAnalyzer:
    case kMatchView: TellProperty(kGridY); break;
    case kMatchHideOthers: bCurves = true; break;
    case kMatchAnalyzerTop:
        m_bTopChanged = true;
        TellProperty(kGridY);
        bCurves = true;
        break;
    case kMatchLink: m_bLinkChanged = true; break;
    case kMatchPhase: SetProcessDelayChanged(); break;
    case kMatchLFE:
        // With the LFE bypassed, its channel cannot be selected in the menu. At 0 all channels
        // can.
        for (long c = 0; c < NumOutputChannels(); ++c)
            static_cast<CCTRLMenu*>(GetController(kMatchChannel))
                ->EnableValue(float(c), fValue == 0.0f || !m_abIsLFE[c], true, false);
        break;
    case kMatchAction:
        m_bActionsChanged = true;
        SetSettingDirty(true); // what it learns is saved
        break;
    case kMatchModifyOffset:
        // An offset uses the parameters of the bell, with a Q of 0, which lies below the 0.3 where
        // the mouse stops.
        SetParam(kMatchModifyQ, 0.0f);
        SetParam(kMatchModifyGain, fValue);
        bCurves = true;
        break;
    case kMatchMouseButton:
    case kMatchMouseX:
    case kMatchMouseGain:
    case kMatchMouseQ:
    case kMatchMouseStart:
        // FollowMouse works on the shown curves and the mouse position, which belong to the main
        // thread and have no lock.
        if (IsMainThread())
            FollowMouse(lIndex, fValue);
        bCurves = true;
        break;
    case kMatchReferenceActions:
    case kMatchCurrentActions:
        // The actions open dialogs and use the shared clipboard, which has no lock of its own.
        if (IsMainThread())
            ActOnSpectrum(lIndex == kMatchCurrentActions ? M::kCurrent : M::kReference, long(fValue));
        break;
    }
    if (bCurves || lIndex == kMatchView || lIndex == kMatchLearnReference || lIndex == kMatchLearnCurrent)
        UpdateMatchEQPoints();
}

// Distance of a click from the nearest curve of the selected channel, beyond the curve's thickness
float CMatchEQShell::DistanceFromCurve(float fY) const
{
    const long lChannel = long(CtrlValue(kMatchChannel));
    float fNearest = INFINITY;
    // Clicks have 0 dB at 0.5, curves at 0, hence the shift. A click at 0.8 and a curve at 0.2, or
    // 12 dB, are 0.1 apart, less 0.02 for the thickness: 0.08. A single curve stands for all
    // channels, whichever is selected.
    for (size_t c = 0; c < m_vShownFilters.size(); ++c)
        if (m_vShownFilters.size() == 1 || lChannel < 0 || lChannel == long(c))
            fNearest = std::min(fNearest, std::abs(fY - 0.5f - m_vShownFilters[c][m_lMousePoint]) - 0.02f);
    // Slightly negative on the curve itself, and infinite if no curve was looked at; FollowMouse
    // clamps both.
    return fNearest;
}

// The editor moves hidden parameters: where the mouse is, and how far it has gone since the button went down
void CMatchEQShell::FollowMouse(long lIndex, float fValue)
{
    constexpr float kLowestQ = 0.3f, kHighestQ = 10.0f;
    const long lPoints = m_vShownFilters.empty() ? 0 : long(m_vShownFilters[0].size());
    C* const pQ = GetController(kMatchModifyQ);
    if (lIndex == kMatchMouseX) {
        // Even steps across the picture are even steps in decades. At 48 kHz the middle, 0.5, is
        // about 693 Hz.
        SetParam(kMatchModifyFreq, float(20.0 * std::pow(10.0, double(fValue) * double(m_fDecades))));
        // The right edge, 1, would be one past the last point. DistanceFromCurve uses this point,
        // so the position has to arrive before kMatchMouseStart.
        m_lMousePoint = std::clamp(long(fValue * float(lPoints)), 0L, std::max(lPoints - 1, 0L));
    } else if (lIndex == kMatchMouseButton) {
        // Nothing can be drawn while the amount is 0 or another view than the curve is shown.
        if (CtrlValue(kMatchAmount) == 0.0f || CtrlValue(kMatchView) != float(kViewCurve))
            return;
        if (fValue != 0.0f) {
            SetParam(kMatchModify, M::kModifyStart);
        } else if (CtrlValue(kMatchModify) == float(M::kModifyStart)) {
            // Reached only if a press has begun a modification, so a stray release does nothing.
            SetParam(kMatchModify, M::kModifyEnd);
            m_bModifyDone = true;
            // A click that left both gain and offset at 0 does not make the setting dirty.
            if (CtrlValue(kMatchModifyGain) != 0.0f || CtrlValue(kMatchModifyOffset) != 0.0f)
                SetSettingDirty(true);
        }
    } else if (lPoints < 1) { // no curve has been shown that could be clicked
        return;
    } else if (lIndex == kMatchMouseStart) {
        // On the curve the bell is narrow; the farther off, the wider
        const float fOff = std::clamp(DistanceFromCurve(fValue) / 0.35f, 0.0f, 1.0f);
        // The fourth power makes Q fall quickly near the curve: 10 on it, about 0.9 at a distance
        // of 0.175, and 0.3 from 0.35 on.
        SetParam(kMatchModifyQ, kLowestQ + (kHighestQ - kLowestQ) * std::pow(1.0f - fOff, 4.0f));
        // kMatchMouseQ counts from here.
        m_lQStart = pQ->GetPosition();
    } else if (lIndex == kMatchMouseGain) {
        // The full height is 60 dB but the factor is 30, so moving by 0.5 gives 15 dB, and from
        // 0.8 on the limit of 24 dB holds.
        SetParam(kMatchModifyGain, std::clamp(fValue * kRange * 0.5f, -24.0f, 24.0f));
    } else if (lIndex == kMatchMouseQ) {
        long lLowest = 0;
        pQ->MapValueToFaderPos(kLowestQ, lLowest);
        const long lHighest = pQ->GetMaxPosition(), lWay = long(fValue * float(lHighest - lLowest));
        // fValue is the whole way since the press, so it is added to the position at the start;
        // adding it to the present one would count earlier moves again. A value of 1 spans the
        // range from 0.3 to the top.
        pQ->SetFaderPosition(std::clamp(m_lQStart + lWay, lLowest, lHighest));
    }
}

void CMatchEQShell::ActOnSpectrum(long lSpectrum, long lAction)
{
    std::unique_ptr<M::CSpecData>& pClipboard = m_pClipboard->m_pSpectrum;
    // Clear and paste change the engine's data directly, so its coefficients and caches have to be
    // renewed afterwards.
    const auto spectrumChanged = [this] {
        m_pFX->UpdateCoeffAndCaches();
        SetSettingDirty(true);
    };
    switch (lAction) {
    case kSpectrumClear:
        m_pFX->ClearSpecData(lSpectrum);
        spectrumChanged();
        break;
    case kSpectrumCopy:
        // If there is no spectrum to copy, the clipboard keeps what it had.
        if (auto pSpectrum = m_pFX->GetSpecData(lSpectrum, false))
            pClipboard = std::move(pSpectrum);
        break;
    case kSpectrumPaste:
        if (pClipboard) {
            // The clipboard keeps its spectrum, so it can be pasted again, also in another
            // instance.
            m_pFX->SetSpecData(lSpectrum, *pClipboard);
            spectrumChanged();
        }
        break;
    case kSpectrumFromSetting:
        if (SpectrumFromSetting(lSpectrum)) {
            CtrlSetValue(kMatchView, float(lSpectrum + kViewReference));
            SetSettingDirty(true);
        }
        break;
    case kSpectrumFromSound:
        // Nothing is marked dirty yet, because the spectrum is not there until OnIdle learns that
        // the file has been read.
        if (!m_bMustSuppressDialogs &&
            GetHost()->OpenFileDialog(0x340A3, 0, "Load audio file", nullptr, this, &m_SoundFile))
            SpectrumFromSound(lSpectrum, m_SoundFile, false);
        break;
    }
}

void CMatchEQShell::OnIdle()
{
    // Another instance may have filled the clipboard without telling this one, so its state is
    // compared at each idle call.
    if (const bool bCanPaste = m_pClipboard->m_pSpectrum != nullptr; bCanPaste != m_bCanPaste) {
        m_bCanPaste = bCanPaste;
        m_bActionsChanged = true;
    }
    if (m_pFX->DoIdleTasks()) { // a file has been read
        TellProperty(kReferenceProgress);
        TellProperty(kCurrentProgress);
        SetSettingDirty(true);
    }
    // Comes before the check of m_bActionsChanged, so that the menus are free again in the same
    // call.
    if (m_bReadsFile && !m_pFX->IsReadingFile()) {
        m_bReadsFile = false;
        m_bActionsChanged = true;
        m_sFileName.clear();
    }
    // Other threads may set this flag in ControlChange; the menus are changed here instead.
    if (m_bActionsChanged.Take())
        AllowActions();
    if (m_pFX->TakeModificationCleared())
        BroadcastNotification(kNewsModificationCleared, nullptr, false);
}

// While a spectrum is learnt or read, nothing else may change it
void CMatchEQShell::AllowActions()
{
    const bool bFree = !m_bReadsFile, bAllowed = bFree && CtrlValue(kMatchAction) == 0.0f;
    // Only reading a file locks these buttons. During learning they stay usable, so that it can be
    // ended or switched.
    for (int i : { kMatchLearnCurrent, kMatchLearnReference, kMatchMatch })
        SetControllerEnabled(i, bFree);
    const auto Menu = [&](int i) { return static_cast<CCTRLMenu*>(GetController(i)); };
    // The entries that start learning; 0, which stops it, is left alone.
    for (float fEntry : { 1.0f, 2.0f })
        Menu(kMatchAction)->EnableValue(fEntry, bFree, true, false);
    for (int i : { kMatchCurrentActions, kMatchReferenceActions }) {
        // Counts on the actions being numbered without gaps from clear to sound file. Paste also
        // needs a filled clipboard.
        for (long l = kSpectrumClear; l <= kSpectrumFromSound; ++l)
            Menu(i)->EnableValue(float(l), bAllowed && (l != kSpectrumPaste || m_bCanPaste), false, false);
        BroadcastParameterMenuItemsChange(i, nullptr, true);
    }
}
}

CPlugInShell* NewInstanceCMatchEQShell() { return new CMatchEQShell; }
