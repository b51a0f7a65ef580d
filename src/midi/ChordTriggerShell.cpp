// Plays a chord for each key, and learns it from the player
#include "midi/ChordMemory.h"
#include "midi/MidiEffectProperties.h"
#include "midi/MidiPlugInShell.h"
#include "params/LinkRules.h"
#include "platform/Convert.h"
#include "platform/HandOver.h"
#include "platform/MainLoop.h"
#include "platform/MusicTheory.h"

inline namespace vxdsp {

using C = CCTRLController;
using L = CChordLearner;

namespace {
// The order carries meaning: ControlChange takes everything up to kRangeHigh as mode or range, the
// range's two ends are neighbours so that their difference can index m_aRange, and m_uActions has
// one bit for each number, which therefore has to stay below 32.
enum EChordParam : int {
    kMulti = 1, kRangeLow, kRangeHigh, kTriggerKey, kLearn, kClear, kClearAll, kLearnRemote, kTranspose, kNumParams
};
} // namespace
static constexpr int kLowest = 21, kHighest = 108; // keys of a piano
static constexpr int kPresetLow = 36, kPresetHigh = 59;

static constexpr TParamRow kParams[] = {
    // index       kind                name               short            unit  min  max  positions preset format
    { kMulti,       EParamKind::Menu,   "Single/Multi",    "Single/Multi",  "",   0,   0,   0,        0,  "%f", { .menu = { { "Single" }, { "Multi" } } } },
    { kRangeLow,    EParamKind::Linear, "Range Low",       "Range Low",     "",   21,  108, 87,       kPresetLow },
    { kRangeHigh,   EParamKind::Linear, "Range High",      "Range High",    "",   21,  108, 87,       kPresetHigh },
    { kTranspose,   EParamKind::Linear, "Chord Transpose", "Transpose",     "",   -48, 48,  96,       0 },
    { kLearn,       EParamKind::OnOff,  "Learn",           "Learn",         "",   0,   0,   0,        0,  "%f", { .flags = C::kFlagSwitch | C::kFlagNotSaved } },
    { kClear,       EParamKind::OnOff,  "Clear",           "Clear",         "",   0,   0,   0,        0,  "%f", { .flags = C::kFlagSwitch | C::kFlagNotSaved | C::kFlagCommand } },
    { kClearAll,    EParamKind::Menu,   "Clear All",       "Clear All",     "",   0,   0,   0,        0,  "%f", { .flags = C::kFlagNotSaved | C::kFlagCommand, .menu = { { "" }, { "" } } } },
    { kTriggerKey,  EParamKind::Linear, "Trigger Key",     "Trigger Key",   "",   21,  108, 87,       60 },
    { kLearnRemote, EParamKind::Linear, "Learn Remote",    "Learn Remote",  "",   20,  108, 88,       20, "%f", { .flags = C::kFlagUnrestricted, .special = "Off", .specialValue = 20 } },
};

namespace {
// Two threads each have their own copy of the chords: m_Shown on the main thread, m_Memory on the
// audio thread. ChangeMemory sends edits one way through m_Changed, and Publish sends learnt
// chords back through m_Learned. Smaller messages travel in shared flags: ProcessMidi sets them
// and OnCatchUp acts on them, or UserIdle reports them to the editor. Clicks in the editor go from
// SetProperty through a ring to TakeClicks, which turns them into ordinary events.
class CMidiChordTriggerShell final : public CMidiPlugInShell
{
public:
    CMidiChordTriggerShell() : CMidiPlugInShell("Chord Trigger", "ChordTrig", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(308), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "plays a chord for each key";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTranspose }; }
    bool SupportsEditorViewControllers() override { return true; }
    bool ComesBackOtherwise(long lIndex) const override // while learning, they show the whole keyboard
    {
        return (lIndex == kRangeLow || lIndex == kRangeHigh) && CtrlValue(kLearn) != 0.0f;
    }
    long OnSetup() override
    {
        AddControllers(kParams);
        NewDependency(new CDEPDoubleSlider(this, kRangeLow, kRangeHigh, true, 2));
        for (int i : { kClear, kClearAll })
            NewDependency(new CDEPTriggerUndoStepOnTouch(this, i));
        NewDependency(new CDEPAutoOff(this, kClearAll, 0.0f, false));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnCatchUp() override;
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        // Only leaves a mark here; the next ProcessMidi passes it on to m_Triggers, which belong
        // to the audio thread.
        m_bWasReset = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void UserIdle() override;

private:
    using enum ChordTrigger::EProperty;
    // MakeSetting writes these tags and OnSetSettings looks for them, so stored settings become
    // unreadable in part if they change.
    static constexpr uint32_t kMemoryTag = 0, kRangeTag = 0x524E4745;
    // A key that sounds, and the notes that it has started
    struct TTrigger : THeldNote
    {
        // Kept as they were started, transposition included, so that the key's end stops exactly
        // these notes even if chord, mode or transposition has changed in the meantime.
        TNotes m_Notes;
        // Whether the key went through unchanged. It decides which of the two output counts its
        // notes are booked in, and has to be the same at start and end.
        bool m_bPassed = false;
        bool m_bSilenced = false; // by a panic: its own end may be lost
    };

    // The main thread
    void Act(long lIndex);
    void ShowRange();
    void FitRangeToMemory();
    void TakeLearned();
    template <class F> void ChangeMemory(F&& change);

    // The audio thread
    void Follow(CMidiEventQueue& out, long lPosition);
    void TakeClicks(CMidiEventQueue& in, long lPosition);
    void Play(CMidiEventQueue& out, TEvent event, int iNote, bool bPassed);
    bool Stop(CMidiEventQueue& out, TEvent event);
    void StopAll(CMidiEventQueue& out, long lPosition);
    void StopTried(CMidiEventQueue& out, long lTime);
    void Learn(CMidiEventQueue& out, TEvent const& event, L::ESource eSource);
    void NoteOn(CMidiEventQueue& out, TEvent const& event, L::ESource eSource);
    // The copy takes the version of the main thread's last change along, by which TakeLearned
    // judges it.
    void Publish() { m_Learned.Publish(m_Memory); }
    void Count(TShared<int>* pCounts, TEvent const& event, TShared<bool>& bChanged);

    // The first index is the mode, 1 for Multi, and the second the end, 0 for low. The parameters
    // show only the current mode's pair, and not even that while learning.
    TShared<int> m_aRange[2][2] = { { kPresetLow, kPresetHigh }, { kPresetLow, kPresetHigh } }; // of either mode
    TChordMemory m_Shown;                         // the main thread's, in a bounce under CHold
    THandOver<TChordMemory> m_Changed, m_Learned; // from the main thread to the audio thread, and back
    // One bit for each parameter number: kClear, which is 6, sets 64.
    TShared<uint32_t> m_uActions{ 0 };            // parameters that the main thread has yet to act on
    TShared<int> m_iLearntMode{ -1 };             // in which learning has just ended; -1: it hasn't
    TShared<bool> m_bClearDone{ false }, m_bRemote{ false };
    TShared<bool> m_bForgets{ false };  // the audio thread is to drop what has been learnt so far
    TShared<bool> m_bAbandons{ false }; // and to end the learning with that
    TShared<int> m_iLearnedKey{ -1 };

    // Clicks on their way to the audio thread: note and code
    TShared<uint16_t> m_auClicks[64];
    // Both run on without being wrapped; only the index into the ring is taken modulo 64. Their
    // difference is the number of waiting clicks, even across an overflow, because 64 divides the
    // range of 32 bits. The main thread advances the first, the audio thread the second.
    std::atomic<uint32_t> m_uClicked{ 0 }, m_uHandled{ 0 };

    // The counts say how many notes hold a key down at the moment, since several can overlap on
    // one.
    TShared<int> m_aInputKeys[128], m_aPassedKeys[128], m_aChordKeys[128], m_iState{ L::kOff };
    TShared<bool> m_bMemoryChanged{ false }, m_bInputChanged{ false }, m_bOutputChanged{ false },
        m_bStateChanged{ false };

    // The audio thread's
    TChordMemory m_Memory;
    // Keeps a reference to m_Memory, so what the learner saves is in the audio thread's copy at
    // once and still has to be published.
    L m_Learner{ m_Memory };
    CHeldNotes<TTrigger, 128> m_Triggers;
    CHeldNotes<THeldNote, 128> m_Lost; // keys of silenced chords, struck again since: their own ends may still come
    bool m_bMulti = false, m_bLearns = false, m_bWasReset = false;
    TNotes m_Tried;          // notes that sound as a preview of the learnt chord
    int m_iLearnChannel = 0; // of m_Tried
};
} // namespace

// Parameters that change the memory are left to the main thread; mode and range take effect with the next key
void CMidiChordTriggerShell::ControlChange(long lIndex)
{
    // The trigger key, the remote key and the transposition need no action here: they are read, or
    // dealt with in EngineChange.
    if (lIndex > kRangeHigh && lIndex != kLearn && lIndex != kClear && lIndex != kClearAll)
        return;
    const bool bCommand = lIndex == kClear || lIndex == kClearAll; // buttons that go off by themselves, perhaps at once
    // Without this, a button's return to 0 would count as another press.
    if (bCommand && CtrlValue(lIndex) == 0.0f)
        return;
    if (IsMainThread() || lIndex <= kRangeHigh)
        Act(lIndex);
    else
        m_uActions |= 1u << lIndex;
}

// If the user chooses another key, the chord that is being learnt moves there. Not while the parameter is still on its
// way to the learner's own key.
void CMidiChordTriggerShell::EngineChange(long lIndex, float fValue)
{
    // The states are ordered: anything below kCollects has no chord in progress that could move.
    if (lIndex != kTriggerKey || m_iLearnedKey >= 0 || m_Learner.m_eState < L::kCollects ||
        m_Learner.m_iKey == int(fValue))
        return;
    m_Learner.m_iKey = int(fValue);
    // From now on the key no longer follows the lowest note, as it does in kCollects.
    m_Learner.m_eState = L::kEdits;
}

void CMidiChordTriggerShell::ShowRange()
{
    const bool bLearns = CtrlValue(kLearn) != 0.0f;
    const TShared<int>(&aRange)[2] = m_aRange[CtrlValue(kMulti) != 0.0f];
    // Both ends are read before a parameter is set, because a change of the range parameters can
    // come back through Act and write to m_aRange.
    const int iLow = bLearns ? kLowest : aRange[0].Get(), iHigh = bLearns ? kHighest : aRange[1].Get();
    SetParam(kRangeLow, float(iLow));
    SetParam(kRangeHigh, float(iHigh));
    SetParam(kRangeLow, float(iLow)); // the other end may have been in its way
}

// Makes Multi's range reach from the lowest to the highest key that has a chord. Without any chord
// the range stays as it is.
void CMidiChordTriggerShell::FitRangeToMemory()
{
    int iLow = -1, iHigh = -1;
    for (int k = 0; k < 128; ++k)
        if (!m_Shown.m_aKeys[k].empty()) {
            iLow = iLow < 0 ? k : iLow;
            iHigh = k;
        }
    if (iLow < 0)
        return;
    // A single key gets a range of about an octave, upwards from low keys and downwards from high
    // ones: 60 gives 60 to 71, and 90 gives 78 to 90.
    if (iLow == iHigh)
        (iLow < 84 ? iHigh : iLow) += iLow < 84 ? 11 : -12;
    m_aRange[1][0] = iLow;
    m_aRange[1][1] = iHigh;
}

// The way for the main thread to edit the chords. It first takes in what has been learnt, so that
// the edit builds on it, and then raises the version before publishing. From then on, copies that
// the audio thread made from the older memory no longer match and are refused.
template <class F> void CMidiChordTriggerShell::ChangeMemory(F&& change)
{
    const CHold hold(this);
    TakeLearned();
    change(m_Shown);
    ++m_Shown.m_uVersion;
    m_Changed.Publish(m_Shown);
    m_bMemoryChanged = true;
    SetSettingDirty(true);
}

// Accepts learnt chords only if they grew out of the memory as it is now. If Clear All has raised
// the version from 4 to 5, a copy that still says 4 is ignored, and the deleted chords don't come
// back.
void CMidiChordTriggerShell::TakeLearned()
{
    if (m_Learned.HasNew())
        if (TChordMemory const& learned = m_Learned.Latest(); learned.m_uVersion == m_Shown.m_uVersion) {
            m_Shown = learned;
            SetSettingDirty(true);
        }
}

void CMidiChordTriggerShell::Act(long lIndex)
{
    const bool bMulti = CtrlValue(kMulti) != 0.0f, bLearns = CtrlValue(kLearn) != 0.0f;
    switch (lIndex) {
    case kMulti:
        // A change of mode ends learning and a Clear that still waits for its key, since both
        // refer to the old mode. ShowRange comes after that because it goes by Learn's value.
        for (int i : { kLearn, kClear })
            SetParam(i, 0.0f);
        ShowRange();
        m_bMemoryChanged = true;
        break;
    case kRangeLow:
    case kRangeHigh:
        // While learning, the parameters show the whole keyboard, which mustn't overwrite the
        // range that the user has chosen.
        if (!bLearns)
            m_aRange[bMulti][lIndex - kRangeLow] = int(CtrlValue(lIndex));
        break;
    case kLearn:
        if (bLearns)
            SetNeedPermanentProcess(true);
        ShowRange();
        break;
    case kClear:
        // The single chord can be cleared at once. In Multi the button stays on instead, until
        // ProcessMidi knows from the next key, or from the learner, whose chord is meant.
        if (!bMulti) {
            ChangeMemory([](TChordMemory& memory) { memory.m_Single.clear(); });
            m_bForgets = true;
            SetParam(kClear, 0.0f);
        }
        break;
    case kClearAll:
        // The single chord isn't touched. The current mode's range opens to the whole piano.
        ChangeMemory([](TChordMemory& memory) { memory.ClearKeys(); });
        m_aRange[bMulti][0] = kLowest;
        m_aRange[bMulti][1] = kHighest;
        ShowRange();
        break;
    }
}

void CMidiChordTriggerShell::OnCatchUp()
{
    // Handles the lowest bit and then removes it: 96 leads to Act(5), then, with 64 left, to
    // Act(6).
    for (uint32_t u = m_uActions.Exchange(0); u != 0; u &= u - 1)
        Act(std::countr_zero(u));
    if (const int i = m_iLearnedKey.Exchange(-1); i >= 0)
        SetParam(kTriggerKey, float(i));
    if (m_bRemote.Take())
        SetParam(kLearn, CtrlValue(kLearn) != 0.0f ? 0.0f : 1.0f);
    if (m_bClearDone.Take())
        SetParam(kClear, 0.0f);
    // Follow publishes the memory before it sets the mode. Taking them here in the opposite order
    // means that a mode of 1 comes with its chords, which FitRangeToMemory looks at.
    const int iMode = m_iLearntMode.Exchange(-1);
    TakeLearned();
    if (iMode >= 0) {
        // Learn has to be off before ShowRange, or the range would go on showing the whole
        // keyboard.
        SetParam(kLearn, 0.0f);
        if (iMode == 1)
            FitRangeToMemory();
        ShowRange();
    }
}

void CMidiChordTriggerShell::Count(TShared<int>* pCounts, TEvent const& event, TShared<bool>& bChanged)
{
    const int k = event.GetData1();
    if (k < kLowest || k > kHighest)
        return;
    // An end without a start leaves the count at 0, so that the next key isn't shown as released.
    pCounts[k] = std::max(pCounts[k] + (IsNoteOn(event) ? 1 : -1), 0);
    bChanged = true;
}

// Sends the event with another note number and books it. Starts and ends both come through here,
// which keeps the counts in step with what sounds.
void CMidiChordTriggerShell::Play(CMidiEventQueue& out, TEvent event, int iNote, bool bPassed)
{
    event.SetData1(iNote);
    out.In(event, false);
    Count(bPassed ? m_aPassedKeys : m_aChordKeys, event, m_bOutputChanged);
}

// Ends the preview on the channel on which Learn started it: for channel 2 the status is 0x82.
void CMidiChordTriggerShell::StopTried(CMidiEventQueue& out, long lTime)
{
    for (int i : m_Tried)
        Play(out, TEvent(lTime, uint8_t(0x80 | m_iLearnChannel), 0, 64), i, false);
    m_Tried.clear();
}

// Ends what the key has started and tells whether there was anything. A press from before a reset
// may never have got its own end, so the loop clears such ones on the way and stops after the
// first press that is newer.
bool CMidiChordTriggerShell::Stop(CMidiEventQueue& out, TEvent event)
{
    bool bFound = false; // every key that sounds is there
    for (TTrigger trigger; m_Triggers.TakeEnded(event, trigger, true);) {
        for (int i : trigger.m_Notes)
            Play(out, event, i, trigger.m_bPassed);
        bFound = true;
        if (!trigger.m_bBeforeReset)
            break;
    }
    return bFound;
}

void CMidiChordTriggerShell::StopAll(CMidiEventQueue& out, long lPosition)
{
    // The keys are also taken out of the input counts, because the learner swallows the ends that
    // come later.
    m_Triggers.TakeAll([](auto&) { return true; },
                       [&](TTrigger const& trigger) {
                           Count(m_aInputKeys, trigger.Event(lPosition, trigger.m_iKey, 0), m_bInputChanged);
                           for (int i : trigger.m_Notes)
                               Play(out, trigger.Event(lPosition, i, 0), i, trigger.m_bPassed);
                       });
}

// Takes over the memory and the learn mode that the main thread has set
void CMidiChordTriggerShell::Follow(CMidiEventQueue& out, long lPosition)
{
    // OnSetSettings raises m_bAbandons before it publishes its memory. Since the memory is taken
    // first here, new chords are never seen without the flag, and the old lesson can't be saved
    // into them.
    if (m_Changed.HasNew())
        m_Memory = m_Changed.Latest();
    if (m_bAbandons.Take()) { // what is being learnt belongs to the memory from before
        StopTried(out, lPosition);
        m_Learner.Abandon();
        // Messages about the abandoned chord would move the trigger key or end learning for the
        // wrong memory.
        m_iLearnedKey = m_iLearntMode = -1;
    }
    // Learning also ends when processing does, and what has been collected is then stored as if
    // Learn had been switched off.
    const bool bMulti = CtrlValue(kMulti) != 0.0f, bLearns = CtrlValue(kLearn) != 0.0f && IsProcessing();
    // Only a start or end of learning, or another mode during it, needs the work below.
    if (bLearns == m_bLearns && (bMulti == m_bMulti || !bLearns)) { // keys that sound know their notes
        m_bMulti = bMulti;
        return;
    }
    StopAll(out, lPosition);
    StopTried(out, lPosition);
    // Save, publish, then report the mode: OnCatchUp counts on this order. m_bMulti is still the
    // mode in which the chord was learnt, so it may only change afterwards. A learner that is off
    // already has finished by itself and has reported that in Learn.
    if (m_bLearns && m_Learner.m_eState != L::kOff) {
        m_Learner.Stop();
        Publish();
        m_iLearntMode = m_bMulti;
    }
    m_Learner.Forget();
    m_bMulti = bMulti;
    m_bLearns = bLearns;
    if (bLearns)
        m_Learner.Start(bMulti);
    m_iState = m_Learner.m_eState;
    m_bStateChanged = m_bMemoryChanged = true;
}

// Turns clicks into note events and adds them to the input, so that they take the same way as
// played keys. An entry holds the note in its upper byte, then the status and the keyboard: 0x3C92
// is note 60, 0x90 for a start, and 2 for kTriggerKeyboard.
void CMidiChordTriggerShell::TakeClicks(CMidiEventQueue& in, long lPosition)
{
    // Pairs with the release in SetProperty: entries below this count are completely written.
    const uint32_t uEnd = m_uClicked.load(std::memory_order_acquire);
    for (uint32_t u = m_uHandled; u != uEnd; ++u) {
        const int i = m_auClicks[u % std::size(m_auClicks)];
        TEvent event(lPosition, uint8_t(i & 0xF0), i >> 8, 80);
        event.m_lLength = i & 0x0F; // which keyboard
        in.In(event, false);
    }
    // Frees the entries for new clicks, hence only after all of them have been read.
    m_uHandled.store(uEnd, std::memory_order_release);
}

void CMidiChordTriggerShell::Learn(CMidiEventQueue& out, TEvent const& event, L::ESource eSource)
{
    // Handle may choose another key; the old one is kept to notice that.
    const int iKey = m_Learner.m_iKey;
    // The channel is fixed once the preview can sound, so that its ends reach the channel of its
    // starts.
    if (m_Learner.m_eState == L::kWaits) // nothing sounds yet
        m_iLearnChannel = event.Channel();
    bool bPlay;
    // The old preview ends before the new one begins, since the whole chord is played again
    // whenever a note joins or leaves it.
    if (m_Learner.Handle(event, eSource, bPlay))
        StopTried(out, event.m_lTime);
    if (bPlay) {
        const TEvent played(event.m_lTime, uint8_t(0x90 | m_iLearnChannel), 0, 80);
        for (int i : m_Learner.m_Notes)
            if (i > 0 && i < 128 && m_Tried.push_back(i))
                Play(out, played, i, false);
    }
    // OnCatchUp moves the Trigger Key parameter there. Until it has, EngineChange ignores that
    // parameter.
    if (m_Learner.m_iKey != iKey)
        m_iLearnedKey = m_Learner.m_iKey;
    // The learner switches itself off only after a single chord; with a chord for each key it goes
    // on waiting.
    if (m_Learner.m_eState == L::kOff)
        m_iLearntMode = m_bMulti;
    Publish();
    m_iState = m_Learner.m_eState;
    m_bStateChanged = m_bMemoryChanged = true;
}

void CMidiChordTriggerShell::NoteOn(CMidiEventQueue& out, TEvent const& event, L::ESource eSource)
{
    const auto isLost = [&](TTrigger const& t) { // it would take the end of this one
        return t.m_bSilenced && t.IsSameKey(event) && t.DifferenceFrom(event) < 2;
    };
    // These presses were silenced by a panic, so only the counts are corrected and no ends are
    // sent. Chords are remembered in m_Lost, because an end that arrives late would otherwise go
    // through as a stray note-off.
    m_Triggers.TakeAll(isLost, [this](TTrigger const& lost) {
        if (!lost.m_bPassed)
            m_Lost.push_back(lost);
        Count(m_aInputKeys, lost.Event(0, lost.m_iKey, 0), m_bInputChanged);
        for (int i : lost.m_Notes)
            Count(lost.m_bPassed ? m_aPassedKeys : m_aChordKeys, lost.Event(0, i, 0), m_bOutputChanged);
    });
    const int k = event.GetData1();
    TShared<int> const(&aRange)[2] = m_aRange[m_bMulti];
    // Starts out as a key that goes through unchanged; the branch for chords takes that back.
    TTrigger trigger{ THeldNote(event, k), {}, true };
    // With a range of 36 to 59, key 60 goes through as 60. So do clicks on the chord keyboard,
    // which stand for single notes.
    if (!IsProcessing() || eSource == L::kChordKeyboard || k < aRange[0] || k > aRange[1]) {
        trigger.m_Notes.push_back(k);
    } else { // a key that has no chord yet is silent: songs rely on it
        trigger.m_bPassed = false;
        const int iTranspose = int(CtrlValue(kTranspose));
        // Offsets 0, 4 and 7 on key 48, transposed by 12, give 60, 64 and 67. Notes that would
        // leave the MIDI range are dropped one by one, and the rest of the chord plays.
        for (int i : m_Memory.NotesOf(k, m_bMulti))
            if (i + iTranspose > 0 && i + iTranspose < 128)
                trigger.m_Notes.push_back(i + iTranspose);
    }
    // Plays only what could be remembered, as nothing would end the notes otherwise. A silent key
    // is remembered too, so that its end finds an entry and isn't passed on.
    if (m_Triggers.push_back(trigger))
        for (int i : trigger.m_Notes)
            Play(out, event, i, trigger.m_bPassed);
}

// First brings the audio thread's state up to date, then handles Clear for a chord that is being
// learnt, adds the clicks to the input and finally goes through the events. Follow has to precede
// the rest, which relies on the current mode, memory and learning state.
void CMidiChordTriggerShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long)
{
    // From here on the held presses count as older than the reset, which Stop goes by.
    if (std::exchange(m_bWasReset, false))
        m_Triggers.NoteReset();
    Follow(out, lPosition);
    // m_bClearDone stays set until the main thread has switched the button off. Until then no
    // second key loses its chord.
    const bool bClears = CtrlValue(kClear) != 0.0f && m_bMulti && !m_bClearDone && IsProcessing();
    const bool bForgets = m_bForgets.Take() || bClears;
    if (bForgets && m_bLearns) { // the chord that is being learnt; its key stays chosen
        if (m_Learner.m_eState >= L::kCollects) {
            StopTried(out, lPosition);
            m_Learner.Forget();
        }
        // In Single mode Act has already cleared the stored chord on the main thread, so dropping
        // the collected notes is enough. For a key's own chord, the stored one has to go here as
        // well.
        if (bClears && m_Learner.m_eState >= L::kCollects) {
            m_Memory.m_aKeys[m_Learner.m_iKey & 127].clear();
            Publish();
        }
        // Also when no key has been chosen yet: the button then goes off without having cleared
        // anything.
        m_bClearDone = m_bClearDone || bClears;
        m_bMemoryChanged = true;
    }
    TakeClicks(in, lPosition);
    const int iRemote = int(CtrlValue(kLearnRemote));
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        const bool bOn = IsNoteOn(event);
        const auto press = [&](TTrigger const& trigger) {
            // A chord's notes have other numbers than its key, so the pressure is repeated for
            // each of them. If the key isn't held, the event goes through unchanged further down.
            TEvent pressure = event;
            for (int i : trigger.m_Notes) {
                pressure.SetData1(i);
                out.In(pressure, false);
            }
        };
        if (IsKeyPressure(event) && m_Triggers.ForEachOf(event, press))
            continue;
        if (!bOn && !IsNoteOff(event)) {
            // A panic silences the receiver but doesn't release the keys. The presses stay listed,
            // only marked, in case their ends still come; NoteOn removes them if the key is struck
            // again first.
            for (TTrigger& trigger : m_Triggers)
                trigger.m_bSilenced |= IsPanic(event) && event.Channel() == (trigger.m_uStatus & 0x0F);
            out.In(event, false);
            continue;
        }
        const bool bClicked = event.m_lLength == L::kTriggerKeyboard || event.m_lLength == L::kChordKeyboard;
        const L::ESource eSource = bClicked ? L::ESource(event.m_lLength) : L::kPlayed;
        // The length only carried the keyboard's number from TakeClicks, and mustn't reach the
        // output.
        if (bClicked)
            event.m_lLength = 0;
        // The parameter's lowest value, 20, means Off and fails the comparison with kLowest. The
        // key itself isn't heard; OnCatchUp flips Learn.
        if (bOn && IsProcessing() && iRemote >= kLowest && event.GetData1() == iRemote) {
            m_bRemote = true;
            continue;
        }
        // The learner gets starts and ends alike, as it counts the held keys. Nothing of them
        // reaches the triggers.
        if (m_bLearns && m_Learner.m_eState != L::kOff) {
            Learn(out, event, eSource);
            continue;
        }
        if (eSource != L::kChordKeyboard)
            Count(m_aInputKeys, event, m_bInputChanged);
        if (bOn && bClears && !m_bClearDone) { // this key's chord
            // The key only points out its chord and makes no sound.
            m_Memory.m_aKeys[event.GetData1() & 127].clear();
            Publish();
            m_bClearDone = m_bMemoryChanged = true;
        } else if (bOn) {
            NoteOn(out, event, eSource);
        } else if (THeldNote lost; !Stop(out, event) && !m_Lost.TakeEnded(event, lost)) {
            // An end that belongs to no known press is passed on, in case the note began before
            // this plug-in saw it. Only those of silenced chords, found in m_Lost, are swallowed.
            Play(out, event, event.GetData1(), true);
        }
    }
}

CStoredSetting CMidiChordTriggerShell::MakeSetting()
{
    // Otherwise a chord that was learnt a moment ago would be missing from the setting.
    TakeLearned();
    CStoredSetting setting = PlainSetting();
    const bool bMulti = CtrlValue(kMulti) != 0.0f;
    // Replaces what PlainSetting has taken from the parameters, which during learning is the whole
    // keyboard.
    for (int i : { 0, 1 }) // whatever the parameters show
        setting.Set(kRangeLow + i, float(m_aRange[bMulti][i]));
    // Values go to the record that was added last, so each AddRecord has to stand directly before
    // its own data.
    setting.AddRecord(kMemoryTag);
    m_Shown.AddTo(setting);
    setting.AddRecord(kRangeTag); // the other mode's
    for (int i : m_aRange[!bMulti])
        setting.AddInt32(i);
    return setting;
}

// Sets the range last, when its mode is there, and reads both of its ends before either is set
bool CMidiChordTriggerShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    // Nothing has been changed up to here, so a setting that doesn't fit leaves everything as it
    // was.
    if (!CheckCompatibility(setting.Header()))
        return false;
    CChunkReader reader = setting.Records();
    m_bAbandons = true; // before the memory, which the audio thread takes first
    // News from the audio thread that refers to the chords from before must not change the
    // parameters that are about to be set.
    m_iLearnedKey = m_iLearntMode = -1;
    if (reader.FindChunk(kMemoryTag))
        ChangeMemory([&](TChordMemory& memory) { memory.Read(reader); });
    if (!CMidiPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    // Both are switched off before the ranges are written: while Learn is on, ShowRange would show
    // the whole keyboard instead.
    for (int i : { kLearn, kClear })
        SetParam(i, 0.0f);
    const bool bMulti = CtrlValue(kMulti) != 0.0f;
    // A short setting may lack the range; the one in m_aRange then stays.
    if (setting.Count() > kRangeHigh)
        for (int i : { 0, 1 })
            m_aRange[bMulti][i] = std::clamp(ToInt32(setting.Get(kRangeLow + i)), kLowest, kHighest);
    TShared<int>(&aOther)[2] = m_aRange[!bMulti];
    // Two 32-bit words, low end first, as MakeSetting writes them. Each is limited to the piano's
    // keys.
    if (reader.FindChunk(kRangeTag) && reader.GetBytesLeft() == 8) {
        for (TShared<int>& i : aOther)
            i = std::clamp(reader.ReadInt32(), kLowest, kHighest);
    } else { // older ones have only one range
        aOther[0] = kPresetLow;
        aOther[1] = kPresetHigh;
        // Here the other mode is Multi, whose range can be derived from the chords just read. If
        // there are none, the preset remains.
        if (!bMulti)
            FitRangeToMemory();
    }
    ShowRange();
    m_bOutputChanged = true;
    return true;
}

void const* CMidiChordTriggerShell::OnGetProperty(void const* pID)
{
    const auto pAnswer = KolxAdopt(__KolxDictionary::CreateMutable());
    // Takes over the value's reference, so callers pass a newly created object and don't release
    // it.
    const auto put = [&](long lKey, KolxObject const* pValue) {
        pAnswer->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), KolxRef<KolxObject const>::Adopt(pValue).Get());
    };
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kMemory: {
        const CHold hold(this);
        // Brings in what the audio thread has learnt, so that the editor names the latest chords.
        TakeLearned();
        const bool bMulti = CtrlValue(kMulti) != 0.0f;
        const auto name = [&](int iKey) {
            CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
            chord.SetRootKeyNr(iKey % 12);
            // NotesOf gives absolute notes; subtracting the key makes them intervals again,
            // counted from the root.
            for (int i : m_Shown.NotesOf(iKey, bMulti))
                chord.AddIntvl(i - iKey);
            put(iKey, KolxStringCreate(chord.Name(GetCurrentChordNamePrefs()).c_str()));
        };
        if (!bMulti)
            for (int i : m_Shown.m_Single)
                name(i);
        for (int k = 0; k < 128 && bMulti; ++k)
            if (!m_Shown.m_aKeys[k].empty())
                name(k);
        break;
    }
    case kInputKeys:
        for (int k = kLowest; k <= kHighest; ++k)
            put(k, KolxNumberWithLong(m_aInputKeys[k] > 0));
        break;
    case kOutputKeys:
        // Bit 0 stands for notes that went through and bit 1 for notes of chords; a key that
        // sounds as both gives 3.
        for (int k = kLowest; k <= kHighest; ++k)
            put(k, KolxNumberWithLong((m_aPassedKeys[k] > 0) | (m_aChordKeys[k] > 0) << 1));
        break;
    case kLearnState:
        // A single entry, whose key says whether Learn is on and whose value is the learner's
        // state.
        pAnswer->Set(CtrlValue(kLearn) != 0.0f ? kKolxTrue : kKolxFalse, KolxAdopt(KolxNumberWithLong(m_iState)).Get());
        break;
    default: return CMidiPlugInShell::OnGetProperty(pID);
    }
    return VXPlugInUserDataCpp_Dictionary(pAnswer.Get());
}

void const* CMidiChordTriggerShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    return lID >= kMemory && lID <= kShift ? VXPlugInUserDataCpp_PropertyInfo(true, true)
                                           : CMidiPlugInShell::GetPropertyInfo(pID);
}

void CMidiChordTriggerShell::SetProperty(void const* pID, void const* pValue)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    auto const* const pDictionary = KolxCast<__KolxDictionary>(pValue);
    if (lID < kMemory || lID > kShift)
        return CMidiPlugInShell::SetProperty(pID, pValue);
    if (!pDictionary)
        return;
    if (lID == kClicks) {
        // Clicks are worked off in ProcessMidi, which therefore has to keep running.
        SetNeedPermanentProcess(true);
        pDictionary->ForEach([this](void const* pKey, void const* pCode) {
            const long lNote = KolxCast<__KolxNumber>(pKey) ? LongFromKolxNumber(pKey) : -1,
                       lCode = KolxCast<__KolxNumber>(pCode) ? LongFromKolxNumber(pCode) : 0;
            const uint32_t u = m_uClicked;
            // Skips entries that aren't valid notes, and drops clicks while 64 are still waiting,
            // rather than overwrite one that hasn't been read.
            if (lNote < 0 || lNote > 127 || u - m_uHandled >= std::size(m_auClicks))
                return;
            m_auClicks[u % std::size(m_auClicks)] = uint16_t(lNote << 8 | (lCode & 0xFF));
            // Only now may the audio thread see the entry, after it has been written.
            m_uClicked.store(u + 1, std::memory_order_release);
        });
    } else if (lID == kShift && CtrlValue(kMulti) != 0.0f) {
        // An offset of 0 would change nothing but still raise the version, and with it discard
        // chords learnt in the meantime.
        if (const int i = NumberInDict(pDictionary, "rangeOffset", 0); i != 0)
            ChangeMemory([i](TChordMemory& memory) { memory.Shift(i); });
    }
}

void CMidiChordTriggerShell::UserIdle()
{
    const std::pair<TShared<bool>*, long> aNews[] = { { &m_bInputChanged, kInputKeys },
                                                      { &m_bOutputChanged, kOutputKeys },
                                                      { &m_bStateChanged, kLearnState },
                                                      { &m_bMemoryChanged, kMemory } };
    for (auto const& [pChanged, lProperty] : aNews)
        if (pChanged->Take())
            BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false);
}
}

CPlugInShell* NewInstanceCMidiChordTriggerShell() { return new CMidiChordTriggerShell; }
