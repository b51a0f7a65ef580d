// What follows from changed parameters, but for the sequencer's
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DrumSounds.h"
#include "params/CTRLMenu.h"
#include <algorithm>

// Turns a changed parameter into its effects on the engine, the editor and other parameters.
// ControlChange does the urgent part on the calling thread. The rest goes through Follow, at once
// where CanFollow allows it, otherwise later by way of the bits that FollowLater sets. Follow
// reads the value afresh and sorts by index range into drum, global, mirror and sequencer
// parameters. Parameters set quietly along the way don't come back through here, so their handlers
// pass them on with RememberControlChange where needed.
inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;

// Compared for equality, so linking is off while another modifier key is held as well.
static constexpr unsigned long kLinkFaders = 16; // a modifier key of the keyboard
static constexpr long kOneAlone = 4;
// Entries of "Action": 0 copies, 1 pastes the drum, 2 pastes the steps of all patterns, 3 to 26
// paste into patterns 0 to 23, 27 swaps, and from 28 on come the start drums.
static constexpr long kFirstPasteAction = 3, kSwapAction = 27, kFirstPresetAction = 28;
enum ESampleItem : long { kShowsName, kLoad, kUnload, kShowFile, kClearMissing, kFirstBuiltIn };

// Keys and the sequencer change some parameters by themselves, which are shown later. So a value from the song is
// applied even if the parameter seems to have it already.
void CDS1Shell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    const long d = lIndex - B::kMute;
    bool bAnyway = lIndex == kSeqPlay;
    // The engine's own mute state decides, not the parameter. If a key has muted a drum while its
    // parameter still shows 0, a 0 from the song differs from the engine's state and is applied in
    // full.
    if (m_pEngine && d >= 0 && d < kDrums)
        bAnyway = (Drums().GetMixerState(d) & B::kMuted) != (lPosition > 0 ? B::kMuted : 0);
    CPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, bAnyway ? C::kModeHostText : C::kModeHost, eSource);
}

// Does at once what a hit may need that comes with the change; the rest follows in Follow
void CDS1Shell::ControlChange(long lIndex, EventSource eSource)
{
    // In bulk changes the caller informs the engine itself; before the engine exists there is
    // nothing to inform.
    if (IsBulk() || !m_pEngine)
        return;
    const auto drum = [lIndex](long lFirst) {
        return lIndex >= lFirst && lIndex < lFirst + kDrums ? lIndex - lFirst : -1;
    };
    const float f = CtrlValue(lIndex);
    if (lIndex >= CDS1VoiceFaders::kFirst && lIndex < kMirror)
        return DrumChange(lIndex, f);
    if (const long d = drum(B::kPanning); d >= 0)
        return PanChange(d, f, eSource);
    if (lIndex == kSeqPlay) {
        // Play needs the sequencer, so it is switched on before the wish is stored for the engine.
        if (f != 0.0f && !IsOn(B::kSequencer))
            Set(B::kSequencer, 1.0f);
        m_lPlayWanted = long(f);
        return ControllerChanged();
    }
    if (const long d = drum(B::kMute); d >= 0)
        Drums().m_News.m_uMutes &= ~(1u << d); // this replaces what keys did before
    // Must not wait for Follow: a hit in the same block would otherwise still be muted.
    if (const long d = drum(B::kSolo); d >= 0 && f != 0.0f)
        Unmute(d);
    // The entry stays chosen until DoSampleAction has run, which sets the menu back.
    if (lIndex == kLoadSample && (f == float(kLoad) || f == float(kShowFile)) && !IsMainThread()) {
        m_bSampleWindow = true;
        return;
    }
    CanFollow() ? Follow(lIndex) : FollowLater(lIndex);
}

void CDS1Shell::FollowLater(long lIndex)
{
    // One bit for each parameter: index 130 is bit 2 of word 2. Only the index is kept, so several
    // changes before the next catch-up become one, with the latest value. The bit is set before
    // the flag, so whoever sees the flag also finds the bit.
    m_auWaiting[lIndex / 64].fetch_or(uint64_t(1) << (lIndex & 63), std::memory_order_release);
    m_bWaiting.Exchange(true);
}

void CDS1Shell::Follow(long lIndex)
{
    const float f = CtrlValue(lIndex);
    if (lIndex >= CDS1VoiceFaders::kFirst && lIndex < kMirror)
        ShowDrumChange(lIndex, f);
    else if (lIndex < B::kEndGlobal)
        GlobalChange(lIndex, f);
    else if (lIndex < kMirror + 355)
        MirrorChange(lIndex - kMirror, f);
    else
        SequencerChange(lIndex, f);
}

// Whether a drum's parameter chooses the source of a modulation. DrumChange switches the editor's
// LFO or envelope only for places in this list.
static bool IsModSource(long lPlace)
{
    static constexpr long kPlaces[] = { Place::kLevel1 + Place::kFrom,
                                        Place::kPitch1 + Place::kFrom,
                                        Place::kAsym1 + Place::kFrom,
                                        Place::kLevel2 + Place::kFrom,
                                        Place::kPitch2 + Place::kFrom,
                                        Place::kSat2 + Place::kFrom,
                                        Place::kLevel3 + Place::kFrom,
                                        Place::kDirt + Place::kFrom,
                                        Place::kNoiseCut + Place::kFrom,
                                        Place::kLevelR + Place::kFrom,
                                        Place::kCutoff + Place::kFrom,
                                        Place::kReso + Place::kFrom,
                                        Place::kAmpFrom,
                                        Place::kPanFrom };
    return std::find(std::begin(kPlaces), std::end(kPlaces), lPlace) != std::end(kPlaces);
}

void CDS1Shell::DrumChange(long lIndex, float f)
{
    // Each drum has 400 indices: kFirst + 805 is place 5 of drum 2.
    const long d = (lIndex - CDS1VoiceFaders::kFirst) / 400, k = (lIndex - CDS1VoiceFaders::kFirst) % 400, l = long(f);
    if (k == kBuiltInSound)
        return; // the menu chooses samples
    Drums().SetDS1VoiceParam(d, CDS1Voice::kFirstParam + k, f);
    m_Faders.HandleLegacyDependency(lIndex);
    if (k == Place::kTriggerMode && d == B::kKeyDrum)
        m_pEngine->SetMiniSynthKybdMode(l != 0);
    // Sources 1 and 2 are LFOs and select 0 and 1; 3 to 6 are envelopes and select 0 to 3. The LFO
    // selection is itself a drum parameter and comes back through here, but it isn't a modulation
    // source, so that ends there.
    if (IsModSource(k) && l >= 1 && l <= 6) { // the editor shows the LFO or envelope that modulates it
        if (l >= 3)
            Set(kEnvSelect, float(l - 3));
        else
            Set(DrumParam(d, Place::kLfoSelect), float(l - 1));
    }
    if (d == m_lDrum && (HasPlugInUser() || IsOn(B::kSeqEditMode)))
        CanFollow() ? ShowDrumChange(lIndex, f) : FollowLater(lIndex);
}

void CDS1Shell::ShowDrumChange(long lIndex, float f)
{
    // Checked again, because another drum may have been selected while the change waited.
    if ((lIndex - CDS1VoiceFaders::kFirst) / 400 != m_lDrum)
        return;
    GraphUpdateFromIndex(CDS1Voice::kFirstParam + (lIndex - CDS1VoiceFaders::kFirst) % 400, long(f));
    if (IsOn(B::kSeqEditMode))
        SetDS1SeqStepOffsetFaders(m_lStep, true);
}

// A decay that is dragged takes a longer sustain along; see CDEPSustainLimit
void CDS1Shell::MirrorChange(long lPlace, float f)
{
    // With a sustain of 0.5, a decay moved to 0.3 pulls the sustain down to 0.3. A sustain that is
    // equal or shorter stays.
    for (int iEnv = 1; iEnv <= 4; ++iEnv)
        if (const long lSustain = kMirror + Place::Env(iEnv, Place::kSustain);
            lPlace == Place::Env(iEnv, Place::kDecay) && f < CtrlValue(lSustain))
            Set(lSustain, f, C::kModeRule);
}

void CDS1Shell::GlobalChange(long lIndex, float f)
{
    const auto drum = [lIndex](long lFirst) {
        return lIndex >= lFirst && lIndex < lFirst + kDrums ? lIndex - lFirst : -1;
    };
    const long l = long(f);
    if (const long d = drum(B::kLevel); d >= 0)
        return LevelChange(d, f);
    if (const long d = drum(B::kMute); d >= 0)
        return MuteOrSolo(d, false, l != 0);
    if (const long d = drum(B::kSolo); d >= 0)
        return MuteOrSolo(d, true, l != 0);
    // The quiet setting doesn't call this method again for the other drums, so the loop can't
    // start itself anew.
    if (drum(B::kOutput) >= 0 && m_uModifiers == kLinkFaders)
        for (long d = 0; d < kDrums; ++d) {
            Set(B::kOutput + d, f, kQuietly);
            RememberControlChange(B::kOutput + d);
        }
    if (lIndex >= B::kSeqLength && lIndex < B::kGroupLevel)
        return PatternParamChange(lIndex, f);
    switch (lIndex) {
    case B::kMaxActiveVoices:
        // 0 isn't kept as a limit; it is replaced by the number of slots.
        if (l == 0)
            Set(lIndex, float(B::kSlots));
        break;
    case B::kVoiceSelect: SetDS1Voice(l); break;
    case kAction: DoAction(l); break;
    case kSetting2:
        // m_bDialogOpen keeps a second dialog from opening over the first. Only if the dialog
        // succeeds does the second kit become selectable and shown.
        if (l != 0 && !m_bDialogOpen && !m_bMustSuppressDialogs && Setting2Dialog()) {
            static_cast<CCTRLMenu*>(GetController(kKit2Show))->EnableValue(1.0f, true, true, false);
            Set(kKit2Show, 1.0f, kQuietly);
        }
        break;
    case kLoadSample: DoSampleAction(l); break;
    default: SequencerChange(lIndex, f);
    }
}

// Linked faders keep their distances
void CDS1Shell::LevelChange(long lDrum, float f)
{
    // The new level is stored even if faders aren't linked, so that a later linked move is
    // measured from the right place. From 0.5 to 0.6 the move is 0.1, and a linked drum at 0.3
    // goes to 0.4.
    const float fMove = f - std::exchange(m_afLevels[lDrum], f);
    if (m_uModifiers != kLinkFaders || fMove == 0.0f)
        return;
    for (long d = 0; d < kDrums; ++d)
        if (d != lDrum) {
            Set(B::kLevel + d, CtrlValue(B::kLevel + d) + fMove, kQuietly);
            // Read back instead of computed, so the next move starts from what the parameter
            // really holds.
            m_afLevels[d] = CtrlValue(B::kLevel + d);
            RememberControlChange(B::kLevel + d);
        }
}

// If the user moves the pan of the shown drum, the targets of its modulation keep their distance to it. Automation
// moves the pan alone.
void CDS1Shell::PanChange(long lDrum, float f, EventSource eSource)
{
    // Off the main thread only the engine gets the pan, since the code below changes what the
    // editor shows.
    const bool bWithModulation = lDrum == m_lDrum && IsMainThread() && eSource != kSourceAutomation;
    float fMod, fVia;
    Drums().AssignPan(lDrum, f, fMod, fVia, bWithModulation);
    if (!bWithModulation)
        return;
    // AssignPan has filled in the distances: with a pan of 0.2 and a distance of 0.3, the target
    // goes to 0.5. The pan itself becomes the preset value of both targets, in the mirror and in
    // the drum.
    for (const auto& [lPlace, fTo] : { std::pair(long(Place::kPanTo), f + fMod), { Place::kPanViaTo, f + fVia } }) {
        for (const long lIndex : { kMirror + lPlace, DrumParam(lDrum, lPlace) })
            GetController(int(lIndex))->SetPresetValue(f);
        Set(kMirror + lPlace, fTo, kWithRules);
    }
}

// Ends the mute of a drum, so that its solo is heard
void CDS1Shell::Unmute(long lDrum)
{
    if (!IsOn(B::kMute + lDrum) && !(Drums().GetMixerState(lDrum) & B::kMuted)) // keys mute, too
        return;
    Set(B::kMute + lDrum, 0.0f, kQuietly);
    // Drops a mute by key that hasn't been shown yet, which would otherwise switch the parameter
    // on again.
    Drums().m_News.m_uMutes &= ~(1u << lDrum);
    m_uUnmuted |= 1u << lDrum;
    RememberControlChange(B::kMute + lDrum);
}

void CDS1Shell::MuteOrSolo(long lDrum, bool bSolo, bool bOn)
{
    const long lFirst = bSolo ? B::kSolo : B::kMute;
    // Read before the modifier is reset, since it counts for one click only.
    const bool bAlone = m_lLinked == kOneAlone;
    if (bAlone)
        Set(kGlobalModifier2, 0.0f);
    if (bAlone) {
        for (long d = 0; d < kDrums; ++d)
            if (d != lDrum) {
                Set(lFirst + d, 0.0f, kQuietly);
                RememberControlChange(lFirst + d);
            }
    }
    // True for a solo that goes on and for a mute that goes off: in both cases the drum is the one
    // the user wants to hear, so it is selected.
    if (bOn == bSolo && IsOn(kSelectsPlayed) && lDrum != m_lDrum)
        Set(B::kVoiceSelect, float(lDrum));
}

// Menus of commands

void CDS1Shell::DoAction(long lItem)
{
    if (lItem == kRestingAction)
        return;
    // Asked once, before any action can change the clipboard.
    const bool bWithMixer = CanPasteMixer();
    if (lItem == 0)
        CopyDS1Voice(m_lCopySource, m_bShowsSecondKit);
    else if (lItem == 1)
        PasteDS1Voice(m_lDrum, kNoPattern, bWithMixer);
    else if (lItem < kFirstPasteAction)
        PasteDS1Seq(m_lDrum, kAllPatterns);
    else if (lItem < kSwapAction)
        PasteDS1Seq(m_lDrum, lItem - kFirstPasteAction);
    else if (lItem == kSwapAction)
        SwapDS1Voice(m_lDrum, kAllPatterns, bWithMixer);
    else {
        SetPresetVoice(m_lDrum, lItem - kFirstPresetAction, false);
        SetVoiceName(m_lDrum, GetStartDrumName(lItem - kFirstPresetAction));
        ShowStepOffsets();
        GetDS1GraphData();
        DS1SampleMenu();
        TellHostOfAll();
    }
    // Back to the resting entry, so that the same command can be chosen again. Being quiet, it
    // doesn't run DoAction.
    Set(kAction, float(kRestingAction), kQuietly);
}

void CDS1Shell::DoSampleAction(long lItem)
{
    // Keys may show another drum while a dialog is open, so the drum is fixed here and all steps
    // act on the same one.
    const long lDrum = m_lDrum;
    if (lItem >= kFirstBuiltIn) {
        // Built-in sounds follow the five commands, so entry 5 is sample 0 and entry 7 is sample
        // 2.
        RegisterNewSampleROM(lItem - kFirstBuiltIn, lDrum, false);
        ResetSamplerFaders(lDrum);
    } else if (lItem == kLoad) {
        DS1SampleFileDialog();
    } else if (lItem == kUnload) {
        UnRegister(lDrum, false);
        ResetSamplerFaders(lDrum);
        SetSettingDirty(true);
    } else if (lItem == kShowFile) {
        if (std::vector<CFileRef> vFiles = m_pFiles->Drum(lDrum).Files(); !vFiles.empty())
            ShowInScout(vFiles[0]);
    } else if (lItem == kClearMissing) {
        for (long d = 0; d < kDrums; ++d) {
            CDrumFiles::TDrum& drum = m_pFiles->Drum(d);
            // Must be found out before ForgetMissing, after which nothing is missing any more. A
            // drum that still has some of its samples keeps its sampler settings.
            const bool bLost = drum.HasMissing() && drum.m_vSamples.empty();
            drum.ForgetMissing();
            if (bLost && CtrlValue(DrumParam(d, Place::kType2)) == 1.0f) // its sampler had nothing else to play
                ResetSamplerFaders(d);
        }
        SetSettingDirty(true);
    }
    // The files may have changed, so the menu is brought up to date before it goes back to its
    // first entry, which only shows the name.
    if (lItem != kShowsName)
        DS1SampleMenu();
    Set(kLoadSample, 0.0f, kQuietly);
}
}
