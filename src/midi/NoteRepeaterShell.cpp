// Echoes of notes, whose pitch and velocity may change from one to the next
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/MusicalContext.h"
#include <climits>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum ERepeaterParam : int {
    kInputThrough = 1, kSync, kDelay, kRepeats, kTranspose, kVelocityRamp, kRangeMin, kRangeMax, kNumParams = 10
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index        kind                  name              short             unit  min  max   positions preset format
    { kInputThrough, EParamKind::OnOff,    "Input Through",  "Input Through",  "",   0,   0,    0,        1,   "%f", { .flags = C::kFlagSwitch } },
    { kSync,         EParamKind::OnOff,    "Sync",           "Sync",           "",   0,   0,    0,        0,   "%f", { .flags = C::kFlagSwitch } },
    { kTranspose,    EParamKind::Linear,   "Transpose",      "Transpose",      "",   -24, 24,   48,       0,   "%f", { .flags = C::kFlagSymmetric } },
    { kDelay,        EParamKind::PolySync, "Delay",          "Delay",          "ms", 5,   2000, 105,      250, "%.0f", { .flags = C::kFlagLed, .exponent = 4, .linearShare = 0.055f } },
    { kVelocityRamp, EParamKind::Linear,   "Velocity Ramp",  "Vel Ramp",       "%",  1,   200,  199,      100, "%f", { .flags = C::kFlagSymmetric } },
    { kRepeats,      EParamKind::Linear,   "Repeats",        "Repeats",        "",   0,   99,   99,       3 },
    { kRangeMin,     EParamKind::Linear,   "Note Range Min", "Note Range Min", "",   0,   127,  127,      0,   "%f", { .flags = C::kFlagUnrestricted } },
    { kRangeMax,     EParamKind::Linear,   "Note Range Max", "Note Range Max", "",   0,   127,  127,      127, "%f", { .flags = C::kFlagUnrestricted } },
};

namespace {
class CMidiNoteRepeaterShell final : public CMidiPlugInShell
{
public:
    CMidiNoteRepeaterShell() : CMidiPlugInShell("Note Repeater", "Note Rep", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(303), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "echoes of notes, at other pitches too";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDelay }; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        AddControllers(kParams);
        auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(kSync));
        pSync->RegisterPolySync(GetController(kDelay));
        NewDependency(std::move(pSync));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        m_Repeats.Reset();
        m_bEndEchoes = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

private:
    struct TNote : THeldNote // velocity 0: it isn't heard
    {
        long m_lNumber = 0; // of the played note, by which its echoes find their ends; 0: no echo follows
        long m_lStart = 0;  // when it was played
        long m_lLater = 0;  // added to the present delay of its end, which waits as long as its start did
    };

    bool IsInRange(int iNote) { return ::IsInRange(iNote, int(CtrlValue(kRangeMin)), int(CtrlValue(kRangeMax))); }
    double Delay(CMusicalContext const& context, double dBar);
    void TakeInput(TEvent event, CMidiEventQueue& out, long lPosition, double dUnits);
    bool MakeEcho(TEvent& event, TNote& echo);

    // Events that are still to be repeated. m_lTime: in the song's units on m_dClock, which also runs while the song
    // stands; m_lTag: the note's number; m_lLength: how often it has been repeated.
    CMidiEventQueue m_Repeats{ 256 };
    CHeldNotes<TNote> m_Played, m_Echoes; // m_Echoes: m_iKey is the note before, m_iSent the echo
    long m_lNotes = 0;
    long m_alSilenced[16] = {}; // by channel: the newest note whose echoes "All Sound Off" has ended
    double m_dClock = 0.0;      // at the block's start
    long m_lLast = 0;           // the newest time at which an echo was due
    double m_dBar = 1.0;        // of the last block, in whole notes
    bool m_bThrough = true, m_bPlaying = false;
    bool m_bEndEchoes = false; // those that sounded at a reset
};
} // namespace

double CMidiNoteRepeaterShell::Delay(CMusicalContext const& context, double dBar)
{
    constexpr double kWholeNote = 4.0 * kSongUnitsPerQuarter;
    const double dDelay = double(CtrlValue(kDelay));
    switch (static_cast<CCTRLPolySync*>(GetController(kDelay))->GetValueType(float(dDelay))) {
    case 2: return dDelay * kWholeNote;
    case 1: return dDelay * kWholeNote * dBar;
    default: return dDelay * 1e-3 * double(context.lTempo) / 60000.0 * kSongUnitsPerQuarter;
    }
}

void CMidiNoteRepeaterShell::TakeInput(TEvent event, CMidiEventQueue& out, long lPosition, double dUnits)
{
    const auto timeAt = [&](long l) { return long(m_dClock + dUnits * double(l - lPosition)); };
    const auto repeat = [this](TEvent event, long lTime, long lNumber) {
        event.m_lTime = lTime;
        event.m_lTag = lNumber;
        event.m_lLength = 0;
        m_Repeats.In(event, false);
    };
    // A frame early, so that rounding can't let it end an echo that begins at the same time
    const auto endEchoes = [&](TNote& note, TEvent const& end) {
        if (const long lNumber = std::exchange(note.m_lNumber, 0))
            repeat(end, std::max(timeAt(end.m_lTime - 1), note.m_lStart) + note.m_lLater, lNumber);
    };

    if (IsNoteOn(event)) {
        const bool bOurs = IsProcessing() && IsInRange(event.GetData1());
        const auto isSame = [&](TNote const& n) { return n.IsSameKey(event) && n.DifferenceFrom(event) < 2; };
        for (TNote& n : m_Played) // struck again before its end
            if (isSame(n))
                endEchoes(n, n.Event(event.m_lTime, n.m_iKey, 0));
        m_Played.ForgetLost(event);

        TNote note{ THeldNote(event, event.GetData1()), 0, timeAt(event.m_lTime) };
        if (bOurs && CtrlValue(kRepeats) > 0.0f)
            note.m_lNumber = ++m_lNotes;
        if (bOurs && !m_bThrough)
            note.m_uVelocity = 0;
        if (!m_Played.push_back(note))
            return;
        if (note.m_lNumber)
            repeat(event, note.m_lStart, note.m_lNumber);
        if (note.m_uVelocity == 0)
            return;
    } else if (TNote note; IsNoteOff(event) && m_Played.TakeEnded(event, note)) {
        endEchoes(note, event);    // also while it is bypassed: echoes may come when it no longer is
        if (note.m_uVelocity == 0) // its end would be that of an echo
            return;
    } else if (IsPanic(event)) {
        m_Played.LetGo(event, [&](TNote& n) { endEchoes(n, n.Event(event.m_lTime, n.m_iKey, 0)); });
        if (IsAllSoundOff(event)) {
            m_alSilenced[event.Channel()] = m_lNotes;
            m_Echoes.TakeAll([&](TNote const& n) { return (n.m_uStatus & 0x0F) == event.Channel(); },
                             [&](TNote const& n) {
                                 if (n.m_uVelocity > 0)
                                     out.In(n.Event(event.m_lTime, n.m_iSent, 0), false);
                             });
        }
    }
    out.In(event, false);
}

// Makes the next echo of an event; false when there is none. An end goes on to later echoes even if the present one no
// longer sounds.
bool CMidiNoteRepeaterShell::MakeEcho(TEvent& event, TNote& echo)
{
    if (IsNoteOn(event)) {
        if (!IsProcessing() || event.m_lLength >= long(CtrlValue(kRepeats)) ||
            event.m_lTag <= m_alSilenced[event.Channel()])
            return false;
        const int iNote = std::clamp(event.GetData1() + int(CtrlValue(kTranspose)), 0, 127),
                  iVelocity = std::clamp(event.GetData2() * int(CtrlValue(kVelocityRamp)) / 100, 1, 127);
        echo = { THeldNote(event, iNote), event.m_lTag };
        if (!m_Echoes.push_back(echo))
            return false;
        event.SetData1(iNote);
        event.value = event._M1toM2Data(iVelocity);
        return true;
    }
    if (!m_Echoes.Take([&](TNote const& n) { return n.m_lNumber == event.m_lTag; }, echo))
        return false;
    event.SetData1(echo.m_iSent);
    return true;
}

void CMidiNoteRepeaterShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const CMusicalContext context(lPosition, lFrames, GetSampleRate());
    const double dUnits = double(context.lTempo) / 60000.0 * kSongUnitsPerQuarter / double(GetSampleRate());
    const auto end = [&](THeldNote const& note) {
        if (note.m_uVelocity > 0)
            out.In(note.Event(lPosition, note.m_iSent, 0), false);
    };
    const auto all = [](auto&) { return true; };

    const bool bStopped = std::exchange(m_bPlaying, context.bPlaying) && !m_bPlaying;
    if (bStopped)
        m_Repeats.Reset();
    if (const bool bReset = std::exchange(m_bEndEchoes, false); bReset || bStopped) {
        m_Echoes.TakeAll(all, end);
        if (bReset)
            m_Played.NoteReset();
    }
    const auto silence = [&](TNote& note) {
        end(note);
        note.m_uVelocity = 0;
    };
    if (!IsProcessing())
        std::for_each(m_Echoes.begin(), m_Echoes.end(), silence);
    if (const bool bThrough = CtrlValue(kInputThrough) != 0.0f; std::exchange(m_bThrough, bThrough) && !bThrough)
        for (TNote& note : m_Played)
            if (IsInRange(note.m_iKey))
                silence(note);

    // A new metre has other bars: what was played before keeps its delay, or many echoes would come at once
    const double dBar = double(context.lNumerator) / double(context.lDenominator);
    if (const long lLater = long(Delay(context, m_dBar)) - long(Delay(context, dBar))) {
        m_Repeats.Move(lLater);
        for (auto* pNotes : { &m_Played, &m_Echoes })
            for (TNote& note : *pNotes)
                note.m_lLater += lLater;
    }
    m_dBar = dBar;

    // On the beat, echoes meet notes that end and others that begin, and each time was rounded in its own way. Within a
    // frame, ends come first, then echoes, and then played notes, which get the key's voice that way.
    const long lEnd = lPosition + lFrames, lDelay = std::max(long(Delay(context, dBar)), 1L);
    for (;;) {
        TEvent event;
        const bool bInput = in.Out(event, false) == CMidiEventQueue::kDone, bNote = bInput && IsNoteOn(event);
        const long lInput = bInput ? event.m_lTime : lEnd;
        long lEcho = LONG_MAX;
        if (m_Repeats.Look() != CMidiEventQueue::kNever)
            lEcho = lPosition + long(std::ceil((double(m_Repeats.Look() + lDelay) - m_dClock) / dUnits - 1e-3));
        if (lEcho >= std::min(lInput, lEnd) && !(bNote && lEcho <= std::min(lInput + 1, lEnd))) {
            if (!bInput)
                break;
            in.ClearEvent();
            TakeInput(event, out, lPosition, dUnits);
            continue;
        }

        TNote echo;
        m_Repeats.Out(event, true);
        const long lTime = event.m_lTime + lDelay;
        if (!MakeEcho(event, echo))
            continue;
        TEvent sent = event;
        sent.m_lTime = std::max(bNote ? std::min(lEcho, lInput) : lEcho, lPosition);
        sent.m_lTag = sent.m_lLength = 0;
        if (echo.m_uVelocity > 0)
            out.In(sent, false);
        m_lLast = std::max(lTime, m_lLast);
        event.m_lTime = m_lLast + echo.m_lLater;
        ++event.m_lLength;
        m_Repeats.In(event, false);
    }
    m_dClock += dUnits * double(lFrames);
}
}

CPlugInShell* NewInstanceCMidiNoteRepeaterShell() { return new CMidiNoteRepeaterShell; }
