/*
 * Connects the multi-tap delay engine to the host and its parameters. OnSetup builds the engine,
 * the parameters and the rules between them, and has to run first because the other methods use
 * what it creates. A changed parameter takes two paths: ControlChange runs buttons and keeps the
 * region gate current, while EngineChange marks the taps concerned in a bit mask, which
 * ControllerChange empties into engine calls. Changes of grid and tempo are only flagged when they
 * arrive, and OnCatchUp works them off later.
 */
#include "effects/delay/MultiTapDelayShell.h"
#include "effects/pitch/DEPPitchCoarseFine.h"
#include "framework/LayoutList.h"
#include "params/LinkRules.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include <bit>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;
using namespace MultiTap;

// Mono into stereo, both into every flat surround layout, and each layout into itself
static constexpr auto kLayouts = [] {
    // Three fixed entries, then three for each flat format. The numbers step by six with the
    // format, so they stay distinct within the loop: format 0 fills a[3] to a[5] with 14, 16 and
    // 17, format 1 fills a[6] to a[8] with 20, 22 and 23.
    std::array<tIOConfig, 3 + 3 * kNumFlatFormats> a{};
    a[0] = kThroughMono;
    a[1] = Layout(7, kBusMono, kBusStereo);
    a[2] = kThroughStereo;
    for (long i = 0; i < kNumFlatFormats; ++i) {
        const TAudioBusFormat eFormat = kSurroundFormats[i];
        a[3 + 3 * i] = Layout(14 + 6 * i, kBusMono, eFormat);
        a[4 + 3 * i] = Layout(16 + 6 * i, kBusStereo, eFormat);
        a[5 + 3 * i] = Layout(17 + 6 * i, eFormat, eFormat);
    }
    return a;
}();
tIOConfig const* const* CMultiTapDelayShell::GetIOConfigList() const { return kLayoutListOf<kLayouts>.data(); }

CMultiTapDelayShell::CMultiTapDelayShell()
    : CPlugInShell("Delay Jigsaw", "Delay J", nullptr, 0), m_dRecordStart(MainLoop::Now())
{
    SetPluginInfo(EPlugInID(248), kHasEditor, s_pDelayPath, nullptr);
    m_pWhat = "up to 26 echoes, each with filter and pitch";
}

void CMultiTapDelayShell::Set(int iIndex, float fValue, long lMode)
{
    // A control may be missing in some layouts; the call then does nothing.
    if (C* const p = GetController(iIndex))
        p->SetValue(fValue, lMode);
}
void CMultiTapDelayShell::SetPosition(int iIndex, long lPosition, long lMode)
{
    if (C* const p = GetController(iIndex))
        p->SetFaderPosition(lPosition, lMode);
}
void CMultiTapDelayShell::SetToDefault(int iIndex, long lMode)
{
    if (C* const p = GetController(iIndex))
        p->SetValue(p->GetPresetValue(), lMode);
}

long CMultiTapDelayShell::SetControlsForBusUsage()
{
    Set(kDry, -100.0f, C::kModeHost);
    Set(kWet, 0.0f, C::kModeHost);
    return 1;
}

long CMultiTapDelayShell::OnSetup()
{
    // Stays empty with one or two outputs, so that the engine gets the null pointer it expects
    // there.
    std::vector<float> vAngles;
    for (long c = 0; IsSurround() && c < NumOutputChannels(); ++c)
        vAngles.push_back(GetHost()->GetChannelAngle(GetOutputBusFormat(0), c));
    m_pFX = std::make_unique<CMultiTapDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(),
                                             vAngles.empty() ? nullptr : vAngles.data());
    AddParameters(*this, m_Meter);
    // The preset value has to change before the reset further down, so that sync starts switched
    // off where no tempo is known.
    if (!m_bMusicalContextIsProvided) {
        GetController(kSync)->SetPresetValue(0.0f);
        for (int i : { kSync, kGrid, kSwing })
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    }

    NewDependency(std::make_unique<CDEPTapButtons>(
        this, [this](long lButton, bool bSong) { RecordButton(lButton == kLastTap, bSong); }));
    for (int i : { kTapRecord, kLastTap, kAddTap, kDeleteTap })
        NewDependency(std::make_unique<CDEPAutoOff>(this, i, 0.0f, true));
    if (NumInputChannels() > 2)
        for (long t = 0; t < kTaps; ++t)
            NewDependency(std::make_unique<CDEPEnableUponEdit>(this, Index(t, kRadius), 0, 33,
                                                               std::initializer_list<int>{ Index(t, kDirection) }));
    NewDependency(m_pQuantize = new CDEPTapQuantize(this, m_fBPM));
    NewDependency(m_pOrdering = new CDEPTapOrdering(this));
    NewDependency(std::make_unique<CDEPLinkByValue>(this, kDisplayedTap, kTapByName, false, false));
    NewDependency(std::make_unique<CDEPLinkByValue>(this, kDisplayedTap, kTapByTime, false, false));
    // Slots of the shown tap get a rule if their control exists and isn't hidden. In surround the
    // radius gets one even when hidden; the slot after the radius never does.
    for (int i = 0; i < kTapSlots; ++i)
        if (C const* const p = GetController(Index(kShown, i));
            p && i != kRadius + 1 && (!p->CheckFlag(C::kFlagHidden) || (i == kRadius && IsSurround())))
            NewDependency(std::make_unique<CDEPTapVoiceSelect>(this, i));
    NewDependency(std::make_unique<CDEPPitchCoarseFine>(this, Index(kShown, kTranspose), kCoarsePitch, kFinePitch));
    for (long t = 0; t < kTaps; ++t) {
        NewDependency(std::make_unique<CDEPEnableUponEdit>(this, Index(t, kPitchOn), 0, 1,
                                                           std::initializer_list<int>{ Index(t, kTranspose) }));
        NewDependency(
            std::make_unique<CDEPEnableUponEdit>(this, Index(t, kFilterOn), 0, 1,
                                                 std::initializer_list<int>{ Index(t, kHighPass), Index(t, kLowPass),
                                                                             Index(t, kResonance), Index(t, kSlope) }));
    }
    if (GetController(kDiversity))
        NewDependency(std::make_unique<CDEPSurroundPanRadius>(this, Index(kShown, kRadius), kDiversity));

    // One echo: after a half note, or after a second where hosts tell no tempo
    ResetAllControllersToDefaultValue();
    // Has to follow the reset, which would put the switch back to its default.
    Set(Index(0, kUse), 1.0f, C::kModeLoad);
    // Set after the parameters above, so that edits flagged by their changes don't count. Only the
    // places of the current kind of output start as valid.
    m_Pans = { false, false, !IsSurround(), IsSurround() };
    Set(kAutoZoom, 0.0f);
    // The zoom falls as the first echo's time grows: 1000 ms give 10000 / 2375, about 4.2, and 500
    // ms give about 8.4.
    Set(kZoom, 10000.0f / (1.25f * 1.9f * CtrlValue(Index(0, kTime))));
    return 0;
}

void CMultiTapDelayShell::ControlChange(long lIndex)
{
    // Parameters of the 26 taps end in this block; other indices, even of a tap number from 26 up,
    // go on to the switch.
    if (IsOfTap(lIndex) && TapOf(lIndex) < kTaps) {
        const int i = ParamOf(lIndex);
        if (i == kUse || i == kTime)
            UpdateRegionGate();
        if (i == kPan || i == kSpread || i == kDirection || i == kAngle || i == kRadius || i == kFlip)
            (IsSurround() ? m_Pans.m_bSurroundEdited : m_Pans.m_bStereoEdited) = true;
        return;
    }
    // Buttons act on values above zero only, so their return to zero starts nothing.
    const bool bPressed = CtrlValue(lIndex) > 0.0f;
    switch (lIndex) {
    case kAddTap:
        if (bPressed)
            AddTapBehindLast();
        break;
    case kDeleteTap:
        if (bPressed)
            DeleteDisplayedTap();
        break;
    // The paste mask starts the copy, so the mask of sources has to be set before it. If either is
    // zero, nothing is copied.
    case kTapsToPaste:
        if (Position(kTapsToCopy) > 0 && Position(kTapsToPaste) > 0)
            CopyBetweenTaps(CollectTaps(Position(kTapsToCopy)), CollectTaps(Position(kTapsToPaste)));
        break;
    // Values set while the plug-in is still being set up must not start an action.
    case kAction:
        if (IsSetUp())
            DoAction();
        break;
    case kGrid:
    case kSwing: m_bNewGrid.Exchange(true); break;
    // Any change of the switch, on or off, also ends a suspension of the feedback.
    case kFeedbackOn:
        m_bFeedbackSuspended = false;
        UpdateRegionGate();
        break;
    }
}

// Feedback may be endless; without it the last echo ends the sound
void CMultiTapDelayShell::UpdateRegionGate()
{
    // Muted taps count too, since only kUse is asked. With taps at 500 and 1200 ms and 48000 Hz,
    // the gate is 57600 frames; with no tap in use it is 0.
    float fLast = 0.0f;
    for (long t = 0; t < kTaps; ++t)
        if (CtrlValue(Index(t, kUse)) > 0.0f)
            fLast = std::max(fLast, CtrlValue(Index(t, kTime)));
    SetRegionGate(CtrlValue(kFeedbackOn) > 0.0f ? std::numeric_limits<long>::max()
                                                : long(fLast * GetSampleRate() * 0.001f + 0.5f));
}

void CMultiTapDelayShell::OnIdle()
{
    // The time is measured by the clock that the recording was begun with, the song's or the other
    // one.
    if (m_iRecorded >= 0 && SinceStart(m_bSongRecords) > kLongestRecording)
        EndRecording(false, true);
}

void CMultiTapDelayShell::OnCatchUp()
{
    const bool bNewTempo = m_bNewTempo.Take();
    // Take stands on the left so that it runs even after a new tempo. The other way round, ||
    // would skip it and leave the grid's flag for another pass.
    if (m_bNewGrid.Take() || bNewTempo) {
        m_bStepsChanged = true;
        // Editors hear of it before SetTempo below changes the parameters, so they can show the
        // new values together.
        if (m_pQuantize->IsSynced())
            Tell(kManyChange, 1);
    }
    if (bNewTempo)
        m_pQuantize->SetTempo(m_fBPM);
}

void CMultiTapDelayShell::EngineChange(long lIndex, float)
{
    // One bit per tap, so several edits of a tap lead to one SetTap. Sync, grid and swing can move
    // every tap's time, so they set the low 26 bits: ~0u >> 6.
    if (IsOfTap(lIndex) && TapOf(lIndex) < kTaps)
        m_uChangedTaps |= 1u << TapOf(lIndex);
    else if (lIndex == kSync || lIndex == kGrid || lIndex == kSwing)
        m_uChangedTaps = ~0u >> (32 - kTaps);
}

CMultiTapDelay::TTap CMultiTapDelayShell::ReadTap(long lTap) const
{
    const auto value = [&](int i) { return CtrlValue(Index(lTap, i)); };
    const auto isOn = [&](int i) { return value(i) > 0.0f; };
    // A muted tap is still handed over with its settings, merely not on. In sync the time is
    // worked out from the grid position and the current tempo, so it needn't wait for kTime to be
    // updated.
    return { .m_bOn = isOn(kUse) && !isOn(kMute),
             .m_fTime = CtrlValue(kSync) > 0.0f
                            ? GridOf(*this, m_fBPM).TimeOf(GetController(Index(lTap, kGridPosition))->GetPosition())
                            : value(kTime),
             .m_fLevel = value(kLevel),
             .m_fPan = value(kPan),
             .m_fSpread = value(kSpread),
             .m_fDirection = value(kDirection),
             .m_fAngle = value(kAngle),
             .m_fRadius = value(kRadius),
             .m_bFlip = isOn(kFlip),
             .m_bFilter = isOn(kFilterOn),
             .m_bSteep = isOn(kSlope),
             .m_fHighPass = value(kHighPass),
             .m_fLowPass = value(kLowPass),
             .m_fResonance = value(kResonance),
             .m_bPitch = isOn(kPitchOn),
             .m_fSemitones = value(kTranspose) };
}

void CMultiTapDelayShell::ControllerChange(CCTRLController*)
{
    // Goes from the lowest set bit upwards and clears it after each turn: mask 10010 in binary
    // handles tap 1, then tap 4, and ends at zero.
    for (; m_uChangedTaps != 0; m_uChangedTaps &= m_uChangedTaps - 1) {
        const long t = std::countr_zero(m_uChangedTaps);
        CtrlValue(Index(t, kUse)) > 0.0f ? m_pFX->SetTap(t, ReadTap(t)) : m_pFX->SwitchOff(t);
    }
    // Levels have no changed mark and are sent on each call. The feedback tap is a float
    // parameter, hence the rounding; -1 stands for feedback switched off.
    m_pFX->SetLevels({ .m_fDry = CtrlValue(kDry),
                       .m_fWet = CtrlValue(kWet),
                       .m_fFeedback = CtrlValue(kFeedback),
                       .m_lFeedbackTap = CtrlValue(kFeedbackOn) > 0.0f ? std::lround(CtrlValue(kFeedbackTap)) : -1,
                       .m_bLegacyLevels = CtrlValue(kLegacyLevels) != 0.0f });
}

// A new tempo is heard at once; the parameters follow in OnCatchUp
void CMultiTapDelayShell::OnExecute(TProcessInfo* pInfo)
{
    const CMusicalContext context(pInfo->m_lPosition, pInfo->m_lFrames, m_fSampleRate);
    m_Meter.m_lNumerator = context.lNumerator;
    m_Meter.m_lDenominator = context.lDenominator;
    // m_fPlayedBPM starts at 0, so the first block with a real tempo passes here as well. The
    // times are set before Process, so this block already uses them.
    if (const float fBPM = m_fBPM; fBPM != m_fPlayedBPM) {
        m_fPlayedBPM = fBPM;
        if (CtrlValue(kSync) > 0.0f)
            for (long t = 0; t < kTaps; ++t)
                m_pFX->SetTime(t, ReadTap(t).m_fTime);
    }
    m_pFX->Process(pInfo);
    // Counts seconds of processed sound, not real time: 480 frames at 48000 Hz add 0.01.
    m_dPlayed = m_dPlayed + double(pInfo->m_lFrames) / double(m_fSampleRate);
}
}

CPlugInShell* NewInstanceCMultiTapDelayShell() { return new CMultiTapDelayShell; }
