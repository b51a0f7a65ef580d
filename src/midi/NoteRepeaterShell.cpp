// Echoes of notes, each one higher or softer than the one before
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/MusicalContext.h"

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
    bool IsInRange(int iNote) { return ::IsInRange(iNote, int(CtrlValue(kRangeMin)), int(CtrlValue(kRangeMax))); }
    double Delay(CMusicalContext const& context);
    void TakeInput(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, double dUnits);
    bool MakeEcho(TEvent& event, bool& bSounds);

    // Events that are still to be repeated; their time is that of the song, which goes on while it stands, and their
    // length how often they have been
    CMidiEventQueue m_Repeats{ 256 };
    CHeldNotes<> m_Played, m_Echoes; // echoes: as which note they went, from which one; velocity 0: a bypass ended it
    double m_dClock = 0.0;           // at the block's start
    long m_lLast = 0;                // the newest time in the queue
    bool m_bThrough = true, m_bPlaying = false;
    bool m_bEndEchoes = false; // those that sounded at a reset
};
} // namespace

double CMidiNoteRepeaterShell::Delay(CMusicalContext const& context)
{
    constexpr double kWholeNote = 4.0 * kSongUnitsPerQuarter;
    const double dDelay = double(CtrlValue(kDelay));
    switch (static_cast<CCTRLPolySync*>(GetController(kDelay))->GetValueType(float(dDelay))) {
    case 2: return dDelay * kWholeNote;
    case 1: return dDelay * kWholeNote * double(context.lNumerator) / double(context.lDenominator);
    default: return dDelay * 1e-3 * double(context.lTempo) / 60000.0 * kSongUnitsPerQuarter;
    }
}

void CMidiNoteRepeaterShell::TakeInput(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, double dUnits)
{
    const bool bActive = IsProcessing(), bRepeats = CtrlValue(kRepeats) > 0.0f;
    const auto repeat = [&](TEvent event) {
        event.m_lTime = long(m_dClock + dUnits * double(event.m_lTime - lPosition));
        event.m_lLength = 0;
        m_Repeats.In(event, false);
    };
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        if (IsNoteOn(event)) {
            const bool bOurs = bActive && IsInRange(event.GetData1());
            if (!bOurs || m_bThrough) {
                if (!m_Played.push_back(THeldNote(event, event.GetData1())))
                    continue;
                out.In(event, false);
            }
            if (bOurs && bRepeats)
                repeat(event);
            continue;
        }
        if (IsNoteOff(event)) {
            THeldNote note;
            m_Played.TakeEnded(event, note);
            repeat(event); // also while it is bypassed: echoes may come when it no longer is
        }
        out.In(event, false);
    }
}

// Makes the next echo of an event; false when there is none. An end goes on to later echoes also from one that no
// longer sounds.
bool CMidiNoteRepeaterShell::MakeEcho(TEvent& event, bool& bSounds)
{
    bSounds = true;
    if (IsNoteOn(event)) {
        if (!IsProcessing() || event.m_lLength >= long(CtrlValue(kRepeats)))
            return false;
        const int iNote = std::clamp(event.GetData1() + int(CtrlValue(kTranspose)), 0, 127),
                  iVelocity = std::clamp(event.GetData2() * int(CtrlValue(kVelocityRamp)) / 100, 1, 127);
        if (!m_Echoes.push_back(THeldNote(event, iNote)))
            return false;
        event.SetData1(iNote);
        event.value = event._M1toM2Data(iVelocity);
        return true;
    }
    THeldNote echo;
    if (!m_Echoes.TakeEnded(event, echo))
        return false;
    event.SetData1(echo.m_iSent);
    bSounds = echo.m_uVelocity > 0;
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
    if (std::exchange(m_bEndEchoes, false) || bStopped)
        m_Echoes.TakeAll(all, end);
    if (!IsProcessing())
        for (THeldNote& echo : m_Echoes) {
            end(echo);
            echo.m_uVelocity = 0;
        }
    if (const bool bThrough = CtrlValue(kInputThrough) != 0.0f; std::exchange(m_bThrough, bThrough) && !bThrough)
        m_Played.TakeAll([this](auto const& n) { return IsInRange(n.m_iKey); }, end);

    TakeInput(in, out, lPosition, dUnits);
    const double dEnd = m_dClock + dUnits * double(lFrames);
    const long lDelay = std::max(long(Delay(context)), 1L);
    while (m_Repeats.Look() != CMidiEventQueue::kNever && double(m_Repeats.Look() + lDelay) < dEnd) {
        TEvent event;
        bool bSounds;
        m_Repeats.Out(event, true);
        const long lTime = event.m_lTime + lDelay;
        if (!MakeEcho(event, bSounds))
            continue;
        TEvent sent = event;
        sent.m_lTime = lPosition + std::max(long((double(lTime) - m_dClock) / dUnits), 0L);
        sent.m_lLength = 0;
        if (bSounds)
            out.In(sent, false);
        event.m_lTime = m_lLast = std::max(lTime, m_lLast);
        ++event.m_lLength;
        m_Repeats.In(event, false);
    }
    m_dClock = dEnd;
}

CPlugInShell* NewInstanceCMidiNoteRepeaterShell() { return new CMidiNoteRepeaterShell; }
