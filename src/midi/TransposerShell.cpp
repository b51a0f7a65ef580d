// Moves notes, and keeps them in a scale
#include "midi/DEPScaleToKeyButtons.h"
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "params/CTRLMenu.h"

// Transposes notes and fits them to a scale, in either order. ProcessMidi gathers the parameters
// into a TChoice at the start of a block, has Choose set up the scale if it differs, and sends
// each note to the key that Move finds. m_Held remembers that key, so ends and key pressure reach
// the right note even after the choice has changed. With Retrigger on, a change marks the held
// notes as old, and once the block's events are through, StrikeAgain moves those still held to
// their new keys.
inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The twelve key buttons take the indexes from kFirstKey, 6 to 17, so kRetrigger has to start at
// 18 or later.
enum ETransposerParam : int {
    kTranspose = 1,
    kRoot = 3,
    kScaleType = 5,
    kFirstKey,
    kRetrigger = 18,
    kOrder,
    kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index     kind                name                    short        unit    min  max positions preset format
    { kTranspose, EParamKind::Linear, "Transpose",            "Transpose", "semi", -24, 24, 48,       0 },
    { kRetrigger, EParamKind::OnOff,  "Retrigger Held Notes", "Retrigger", "",     0,   0,  0,        0, "%f", { .flags = C::kFlagSwitch | C::kFlagUnrestricted | C::kFlagTakenOver } },
    { kOrder,     EParamKind::Menu,   "Processing Order",     "Order",     "",     0,   0,  0,        0, "%f",
        { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .menu = { { "Transpose > Scale" }, { "Scale > Transpose" } } } },
};
static constexpr char const* kKeys[] = { "C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B" };
// The menu's order. The numbers written as negative become dividers, each with a value of its own.
static constexpr int kScales[] = { kUserScale, -1, 3,  -2, 1, 8, 10, 12, 13, 17, -3,
                                   9,          11, 18, -4, 2, 6, 7,  14, 15, 16, 19 };

namespace {
class CMidiTransposerShell final : public CMidiPlugInShell
{
public:
    CMidiTransposerShell() : CMidiPlugInShell("Transposer", "Transp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(290), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "transposes notes, also into a scale";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTranspose }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override;
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        m_bEndHeld = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    // m_iSent may lie outside 0 to 127: such a note is held but silent, so IsNote has to be asked
    // before anything is sent for it.
    struct TNote : THeldNote
    {
        long m_lStart = 0;
        bool m_bOld = false; // it began before the new choice
    };
    // Everything that decides where a note goes. ProcessMidi compares it as a whole, so a new
    // setting that affects Move belongs in here, or changing it would have no effect.
    struct TChoice
    {
        int m_iTranspose = 0, m_iScale = kChromaticScale, m_iRoot = 0;
        unsigned m_uCustomKeys = 0;
        bool m_bScaleFirst = false;
        bool operator==(const TChoice&) const = default;
    };
    // Saved settings are searched for this tag, so another value would lose the user's scale in
    // them.
    static constexpr uint32_t kScaleTag = 0x43533332;

    void Choose(TChoice const& choice);
    void StrikeAgain(CMidiEventQueue& out, long lPosition);
    int Move(int iNote) const; // may leave 0 to 127
    static bool IsNote(int i) { return i >= 0 && i <= 127; }

    CDEPScaleToKeyButtons* m_pScaleRule = nullptr;
    // The audio thread's
    TChoice m_Choice;
    CScaleHeavy m_Scale;
    CHeldNotes<TNote> m_Held;
    CMidiEventQueue m_OldEnds{ 256 }; // ends of old notes, while others are struck again
    bool m_bEndHeld = false;          // those that sounded at a reset
};
} // namespace

long CMidiTransposerShell::OnSetup()
{
    AddControllers(kParams);
    AddController(kRoot, 0.0f, new CCTRLMenuNoteSelection("Note", nullptr, this));
    std::vector<std::pair<char const*, float>> vScales;
    for (int i : kScales)
        vScales.emplace_back(i < 0 ? "-" : CScaleHeavy::GetNameForScaleType(i), float(i));
    auto pScale = std::make_unique<CCTRLMenu>("Scale Type", "ScType", "", this, 0, vScales);
    // Dividers are only there to be seen, so their values are switched off.
    for (int i : kScales)
        if (i < 0)
            pScale->EnableValue(float(i), false, false, false);
    AddController(kScaleType, float(kChromaticScale), std::move(pScale));
    for (int k = 0; k < 12; ++k) {
        // Not saved, since the buttons follow from the scale; the user's own scale has its record
        // in MakeSetting.
        auto pKey = std::make_unique<CCTRLMenuOnOff>(kKeys[k], kKeys[k], this, C::kFlagNotSaved);
        pKey->SetFlag(C::kFlagSwitch);
        AddController(kFirstKey + k, 1.0f, std::move(pKey));
    }
    auto pRule = std::make_unique<CDEPScaleToKeyButtons>(this, kScaleType, kRoot, kFirstKey);
    m_pScaleRule = pRule.get();
    NewDependency(std::move(pRule));
    ResetAllControllersToDefaultValue();
    ResetControllerToDefaultValue(kScaleType); // lights the buttons
    return 0;
}

void CMidiTransposerShell::Choose(TChoice const& choice)
{
    m_Choice = choice;
    const CKeyEnh root = CNote(choice.m_iRoot, kSharps).KeyEnh();
    if (choice.m_iScale != kUserScale)
        return m_Scale.SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(root, choice.m_iScale);
    CMySet<int> keys;
    // Bit k stands for key k: 0x91 has bits 0, 4 and 7 and gives the set 0, 4, 7.
    for (int k = 0; k < 12; ++k)
        if (choice.m_uCustomKeys >> k & 1)
            keys.insert(k);
    m_Scale.SetFromRootKeyEnhAndCustomScaleKeyNrSet_ResetCustomScaleData(root, keys);
}

// The order matters. With a scale of C, E and G and a transposition of 2, key 61 becomes 60 and
// then 62 if the scale comes first, but 63 and then 64 otherwise. When transposing first, a note
// that leaves 0 to 127 is returned as it is, without asking the scale.
int CMidiTransposerShell::Move(int iNote) const
{
    const auto fit = [this](int i) {
        return int(m_Scale.NoteQuantizeToScaleNote(CNote(i, kSharps), CScaleHeavy::kNearest));
    };
    if (m_Choice.m_bScaleFirst)
        return fit(iNote) + m_Choice.m_iTranspose;
    const int i = iNote + m_Choice.m_iTranspose;
    return IsNote(i) ? fit(i) : i;
}

// Strikes notes again that outlast the block in which the choice has changed: chords often end just there, a little
// after its start. If a note of the next chord already has the new pitch, the old note ends for it.
void CMidiTransposerShell::StrikeAgain(CMidiEventQueue& out, long lPosition)
{
    // Finds a sounding note that began in this block at the given key. Old notes don't count, as
    // they are about to leave theirs.
    const auto findNew = [&](int iNote) {
        return std::find_if(m_Held.begin(), m_Held.end(), [=](TNote const& note) {
            return !note.m_bOld && IsNote(iNote) && note.m_iSent == iNote && note.m_lStart >= lPosition;
        });
    };
    // First the old notes whose new key is already taken by a new note. They sound on until that
    // note starts and aren't struck again. With m_iSent at -1, ProcessMidi drops their later
    // note-off, which would otherwise cut the new note short.
    for (TNote& note : m_Held)
        if (TNote const* const pNew = findNew(Move(note.m_iKey)); note.m_bOld && pNew != m_Held.end()) {
            if (IsNote(note.m_iSent))
                m_OldEnds.In(note.Event(pNew->m_lStart, note.m_iSent, 0), false);
            note.m_iSent = -1; // its end would be that of the new one
            note.m_bOld = false;
        }

    const auto send = [&](TNote const& note, int iVelocity) {
        if (IsNote(note.m_iSent))
            out.In(note.Event(lPosition, note.m_iSent, iVelocity), false);
    };
    // All old keys end before any new one starts. If 60 and 62 are held and the transposition goes
    // from 0 to 2, 60 moves to 62; ending the old 62 after that would silence it.
    for (TNote const& note : m_Held)
        if (note.m_bOld)
            send(note, 0);
    // Ends of old notes keep their own time unless their key is needed sooner: at the block's
    // start if an old note is about to be struck there, or at the start of a new note on that key.
    // This also empties the queue for the next block.
    for (TEvent event; m_OldEnds.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) // before a new note
        if (std::any_of(m_Held.begin(), m_Held.end(),
                        [&](TNote const& note) { return note.m_bOld && Move(note.m_iKey) == event.GetData1(); }))
            event.m_lTime = lPosition;
        else if (TNote const* const pNew = findNew(event.GetData1()); pNew != m_Held.end())
            event.m_lTime = std::min(event.m_lTime, pNew->m_lStart);
    // A note that was silent can start to sound here, and one that leaves 0 to 127 falls silent
    // but stays held.
    for (TNote& note : m_Held)
        if (std::exchange(note.m_bOld, false)) {
            note.m_iSent = Move(note.m_iKey);
            send(note, note.m_uVelocity);
        }
}

void CMidiTransposerShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long)
{
    const auto end = [&](THeldNote const& note) {
        if (IsNote(note.m_iSent))
            out.In(note.Event(lPosition, note.m_iSent, 0), false);
    };
    // Read once, so that all notes of a block get the same treatment. The user's keys count only
    // while that scale is chosen; otherwise the buttons would make a new choice without changing a
    // note.
    const TChoice choice = { int(CtrlValue(kTranspose)), int(CtrlValue(kScaleType)), int(CtrlValue(kRoot)),
                             CtrlValue(kScaleType) == float(kUserScale) ? m_pScaleRule->GetCustomKeys() : 0u,
                             CtrlValue(kOrder) != 0.0f };
    const bool bActive = IsProcessing();
    // While bypassed, nothing stays held and events pass unchanged. m_Choice stays too, so a
    // change made meanwhile is noticed in the first active block.
    if (std::exchange(m_bEndHeld, false) || !bActive)
        m_Held.TakeAll([](auto&) { return true; }, end);
    bool bStrikeAgain = false;
    if (bActive && choice != m_Choice) {
        Choose(choice);
        bStrikeAgain = CtrlValue(kRetrigger) != 0.0f;
        // Without Retrigger, held notes keep the key they were sent to, and the new choice applies
        // to later notes.
        for (TNote& note : m_Held)
            note.m_bOld = bStrikeAgain && !note.m_bBeforeReset;
    }

    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        bool bOld = false;
        if (bActive && IsNoteOn(event)) {
            m_Held.ForgetLost(event);
            // Uses the new choice already, since Choose ran before the loop.
            const int iSent = Move(event.GetData1());
            // Stored before the range is checked: key 120 transposed by 24 gives 144 and isn't
            // sent, but its end must be recognised, and a later choice may bring it back into
            // range.
            if (!m_Held.push_back({ THeldNote(event, iSent), event.m_lTime }) || !IsNote(iSent))
                continue;
            event.SetData1(iSent);
        } else if (bActive && IsNoteOff(event)) {
            // An end that belongs to no held note, such as one played during bypass, goes out at
            // its own key.
            if (TNote note; m_Held.TakeEnded(event, note)) {
                event.SetData1(note.m_iSent);
                bOld = note.m_bOld;
            }
            if (!IsNote(event.GetData1()))
                continue;
        } else if (bActive && IsKeyPressure(event)) {
            // Held notes decide where the pressure goes, as they may have been sent under an
            // earlier choice. Move serves only keys that aren't held.
            int iSent = Move(event.GetData1());
            m_Held.ForEachOf(event, [&](TNote const& note) { iSent = note.m_iSent; });
            if (!IsNote(iSent))
                continue;
            event.SetData1(iSent);
        } else if (IsPanic(event)) { // what it silences isn't struck again
            m_Held.LetGo(event, [](auto&) {});
        }
        // StrikeAgain decides when these ends are due, which it can't do before all the block's
        // notes are known. Notes are old only in a block that ends with StrikeAgain, so no end is
        // left waiting.
        if (bOld)
            m_OldEnds.In(event, false);
        else
            out.In(event, bStrikeAgain); // after the notes that are struck again
    }
    // Last, because only now is it known which old notes outlast the block and which new ones
    // began in it.
    if (bStrikeAgain)
        StrikeAgain(out, lPosition);
}

CStoredSetting CMidiTransposerShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    setting.AddRecord(kScaleTag);
    setting.AddInt32(m_pScaleRule->GetCNormalizedCustomScale());
    return setting;
}

// The user's scale first: the parameters then lay it over their root and light the buttons
bool CMidiTransposerShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    // Settings that don't fit are refused before anything has been changed.
    if (!CheckCompatibility(setting.Header()))
        return false;
    CChunkReader reader = setting.Records();
    // A missing record, or one that isn't exactly 4 bytes long, gives 0 and so replaces the scale
    // that was there before.
    m_pScaleRule->SetCNormalizedCustomScale(
        reader.FindChunk(kScaleTag) && reader.GetBytesLeft() == 4 ? reader.ReadInt32() : 0);
    LoadValues(setting);
    return true;
}
}

CPlugInShell* NewInstanceCMidiTransposerShell() { return new CMidiTransposerShell; }
