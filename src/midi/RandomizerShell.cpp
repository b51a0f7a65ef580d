// Lets a controller, or a property of notes, deviate at random
#include "dsp/RandomSequence.h"
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "midi/Neutral.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include <cmath>
#include <random>

// Adds random deviations to one kind of MIDI event, chosen by a parameter, and passes the others
// on. In each block ProcessMidi first settles what a new type, seed or reset demands. Then it
// shows every event to Matches, which finds the value to vary, to IsChosen, which applies
// probability and range, and to Randomize, which writes the new value. Notes that got another key
// stay in m_Held, so that their ends and key pressure follow them. A new seed or type and a reset
// raise flags, which the next block takes up.
inline namespace vxdsp {

using S = CCTRLMIDICtrlSelect;

namespace {
// Indexes 0 and 8 have no row in kParams. kNumParams is one past the highest index, not the number
// of rows.
enum ERandomizerParam : int {
    kEventType = 1, kSeed, kRangeLow, kRangeHigh, kAmount, kWeight, kOffset, kProbability = 9, kNumParams
};
} // namespace

// A group added here needs its case in Matches too, since the default there knows only
// controllers, by their number.
static constexpr long kEvents = S::kPlayedGroups | S::kGroupPedals | S::kGroupVelocity | S::kGroupPitchBend |
                                S::kGroupPolyAftertouch | S::kGroupNoteNumber | S::kGroupReleaseVelocity |
                                S::kGroupTuning;

static constexpr TParamRow kParams[] = {
    // index       kind                  name                short            unit  min   max  positions preset format
    { kEventType,   EParamKind::MIDICtrl, "Event Type",       "Event Type",    "",   0,    0,   0,        -1,  "%f", { .flags = CCTRLController::kFlagTakenOver, .midiSet = kEvents, .volumeAndPan = true } },
    { kRangeLow,    EParamKind::Linear,   "Input Range Low",  "Range Low",     "",   0,    127, 127,      0 },
    { kRangeHigh,   EParamKind::Linear,   "Input Range High", "Range High",    "",   0,    127, 127,      127 },
    { kAmount,      EParamKind::Linear,   "Random Amount",    "Amount",        "",   0,    127, 127,      0 },
    { kWeight,      EParamKind::Linear,   "Weight",           "Weight",        "%",  -100, 100, 200,      0 },
    { kOffset,      EParamKind::Linear,   "Output Offset",    "Output Offset", "",   -127, 127, 254,      0 },
    { kSeed,        EParamKind::Linear,   "Seed",             "Seed",          "",   0,    50,  50,       0,   "%f", { .flags = CCTRLController::kFlagUnrestricted, .special = "Random" } },
    { kProbability, EParamKind::Linear,   "Probability",      "Probability",   "%",  0,    100, 100,      100, "%f", { .flags = CCTRLController::kFlagUnrestricted } },
};

namespace {
// Normally distributed numbers around 0, with a standard deviation of 0.44
class CDeviation
{
public:
    void Seed(uint32_t u)
    {
        m_Sequence.m_uState = u;
        // A number left over from the old seed would come first, and equal seeds would no longer
        // give equal series.
        m_bHasSecond = false;
    }
    // Marsaglia's polar method: a random point in the unit circle gives two independent numbers,
    // so every other call just returns the one that was put aside. With the factor 0.44, nearly 98
    // % of the results lie between -1 and 1.
    float operator()()
    {
        if (std::exchange(m_bHasSecond, !m_bHasSecond))
            return float(0.44 * double(m_fSecond));
        float u, w, s;
        // Points outside the circle would spoil the distribution, and s == 0 would bring a
        // logarithm of 0 and a division by 0.
        do {
            u = m_Sequence();
            w = m_Sequence();
            s = u * u + w * w;
        } while (s >= 1.0f || s == 0.0f);
        // For u = 0.6 and w = 0, s is 0.36 and f about 2.38, which returns about 0.63 and puts 0
        // aside.
        const float f = std::sqrt(-2.0f * std::log(s) / s);
        m_fSecond = w * f;
        return float(0.44 * double(u * f));
    }

private:
    TRandomSequence m_Sequence;
    float m_fSecond = 0.0f;
    bool m_bHasSecond = false;
};

class CMidiRandomizerShell final : public CMidiPlugInShell
{
public:
    CMidiRandomizerShell() : CMidiPlugInShell("Randomizer", "Random", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(304), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "random pitches, velocities and controllers";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kAmount }; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        AddControllers(kParams);
        auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
        // NewDependency takes the object over, so the plain pointer, which owns nothing, has to be
        // fetched before the move.
        m_pLearn = pLearn.get();
        m_pLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(kEventType)));
        NewDependency(std::move(pLearn));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Seeds and the tuning table belong to the audio thread, so this only leaves it a flag.
    // Amount, weight, offset, range and probability need none, as they are read anew for the
    // events they apply to.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kSeed)
            m_bNewSeed = true;
        else if (lIndex == kEventType) // the sequences go on
            m_bNewTuning = true;
    }
    void OnIdle() override
    {
        CMidiPlugInShell::OnIdle();
        m_pLearn->HandleIdle();
    }
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        // With a seed other than 0, the same series starts again after each reset.
        m_bNewSeed = m_bEndHeld = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

private:
    void Seed();
    void MakeTuning();
    // Seed 0 draws from m_Dice at each call, so the deviations, the chances and the tuning each
    // get a draw of their own. minstd_rand never yields 0.
    uint32_t ChooseSeed()
    {
        const uint32_t u = uint32_t(CtrlValue(kSeed));
        return u ? u : uint32_t(m_Dice());
    }
    bool Matches(TEvent& event, int& iValue) const;
    bool IsChosen(int iValue);
    void Randomize(TEvent& event, int iValue);

    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    TShared<bool> m_bNewSeed{ true }, m_bNewTuning{ false };
    // The audio thread's
    std::minstd_rand m_Dice{ std::random_device()() }; // for seeds that nobody chose
    CDeviation m_Deviation;
    TRandomSequence m_Chance;
    // One deviation per key: a key is detuned alike each time, until the table is made anew.
    float m_afTuning[128] = {};
    // Matches and Randomize go by this and not by the parameter, so the type can't change within a
    // block.
    int m_iType = S::kOff;   // in use
    CHeldNotes<> m_Held;     // notes that became others
    bool m_bEndHeld = false; // a reset may have lost their ends
};
} // namespace

void CMidiRandomizerShell::Seed()
{
    m_Deviation.Seed(ChooseSeed());
    m_Chance.m_uState = ChooseSeed();
    MakeTuning();
}

void CMidiRandomizerShell::MakeTuning()
{
    // A generator of its own, so that a new table doesn't move m_Deviation on in its series.
    CDeviation tuning;
    tuning.Seed(ChooseSeed());
    for (float& f : m_afTuning)
        f = tuning();
}

// If release velocities are randomised, also turns a note-on with velocity 0 into a note-off with velocity 64
bool CMidiRandomizerShell::Matches(TEvent& event, int& iValue) const
{
    // Right for velocity, key pressure, controllers and bend; the cases with their value in the
    // first data byte replace it. Of a bend these are the upper 7 bits, so the input range counts
    // in steps of 128: the middle, 8192, is 64.
    iValue = event.GetData2();
    switch (m_iType) {
    case S::kNoteNumber:
    case S::kTuning: iValue = event.GetData1(); [[fallthrough]];
    case S::kVelocity: return IsNoteOn(event);
    case S::kReleaseVelocity:
        if (IsNoteOff(event) && (event.status & 0xF0) == 0x90) {
            // Done before IsChosen, so it also changes ends that are then left alone.
            event.SetMidi1Message(uint8_t(0x80 | event.Channel()), event.GetData1(), 64, event.articulation);
            iValue = 64;
        }
        return IsNoteOff(event);
    case S::kAftertouch: iValue = event.GetData1(); return event.Kind() == 0xD0;
    case S::kPolyAftertouch: return event.Kind() == 0xA0;
    case S::kPitchBend: return event.Kind() == 0xE0;
    default: return m_iType >= 0 && event.Kind() == 0xB0 && event.GetData1() == m_iType;
    }
}

bool CMidiRandomizerShell::IsChosen(int iValue)
{
    const float fProbability = 0.01f * CtrlValue(kProbability);
    // At 100 % nothing is drawn from m_Chance. Below, a number is drawn even if the range then
    // excludes the event. At 25 %, numbers from -0.25 to 0.25 pass.
    return (fProbability >= 1.0f || std::abs(m_Chance()) <= fProbability) &&
           IsInRange(iValue, int(CtrlValue(kRangeLow)), int(CtrlValue(kRangeHigh)));
}

void CMidiRandomizerShell::Randomize(TEvent& event, int iValue)
{
    const float fDeviation = m_Deviation(), fAmount = CtrlValue(kAmount), fWeight = CtrlValue(kWeight),
                fOffset = CtrlValue(kOffset);
    if (m_iType == S::kTuning) {
        // Amount 64, a table entry of 0.44 and weight 50 add 22 + 25 = 47 to the event's own
        // detune. The clamp keeps the sum within int8_t.
        const float f = float(event.m_iDetune) + 100.0f * (fAmount / 128.0f) * m_afTuning[iValue & 127] +
                        fAmount / 128.0f * fWeight + 100.0f * fOffset / 128.0f;
        event.m_iDetune = int8_t(std::clamp(f, -100.0f, 100.0f));
        return;
    }
    if (m_iType == S::kPitchBend) {
        // The 14 bits of a bend, with amount and offset in steps of 128. From 8192, amount 10,
        // deviation 0.5 and offset 1 lead to 8192 + 640 + 128 = 8960.
        const int iBend = event.GetData1() | event.GetData2() << 7;
        const float f = float(iBend) + 128.0f * fAmount * fDeviation + 128.0f * fAmount * fWeight / 100.0f;
        const int iNew = int(std::clamp(std::round(f) + 128.0f * fOffset, 0.0f, 16383.0f));
        event.index = iNew & 127;
        event.value = VXMidiEvent::BendToData(iNew);
        return;
    }
    // The share is limited to the full amount before the offset is added. Value 100, amount 20,
    // deviation 0.44 and weight 50 give a share of 0.94, so 19 is added; offset 10 makes it 129,
    // which is sent as 127.
    const double dShare = std::clamp(double(fDeviation) + double(fWeight) / 100.0, -1.0, 1.0);
    const int i = int(std::round(dShare * double(fAmount))) + iValue + int(fOffset);
    if (m_iType == S::kNoteNumber) {
        const int iNote = std::clamp(i, 0, 127);
        // The note is stored while the event still has the played key, by which its end will be
        // found. If there is no room, it keeps that key, and so does its end.
        if (m_Held.push_back(THeldNote(event, iNote)))
            event.SetData1(iNote);
    } else if (m_iType == S::kAftertouch) {
        event.SetData1(std::clamp(i, 0, 127));
    } else {
        // A note-on with velocity 0 would be a note-off, so notes stay at 1 or above.
        const bool bNote = m_iType == S::kVelocity || m_iType == S::kReleaseVelocity;
        event.value = event._M1toM2Data(std::clamp(i, bNote ? 1 : 0, 127));
    }
}

void CMidiRandomizerShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long)
{
    // Bypass counts as a change to kOff, so it also ends changed notes and sets the controller
    // back.
    const int iType = IsProcessing() ? int(CtrlValue(kEventType)) : int(S::kOff);
    if (std::exchange(m_bEndHeld, false) || iType != m_iType)
        m_Held.TakeAll([](auto&) { return true; },
                       [&](THeldNote const& note) { out.In(note.Event(lPosition, note.m_iSent, 0), false); });
    if (iType != m_iType) { // the controller that was moved goes back to neutral
        if (TEvent neutral; MakeNeutral(m_iType, lPosition, neutral))
            out.In(neutral, false);
        m_iType = iType;
    }
    // Taken even if a new seed comes too: Seed makes the table itself, and a flag left standing
    // would have it made again in the next block.
    const bool bNewTuning = m_bNewTuning.Take();
    if (m_bNewSeed.Take())
        Seed();
    else if (bNewTuning)
        MakeTuning();
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) {
        if (iType == S::kLearnMIDI)
            m_pLearn->HandleMidiEvent(event);
        if (IsNoteOn(event))
            m_Held.ForgetLost(event);
        else if (IsPanic(event))
            m_Held.LetGo(event, [](auto&) {});
        // The search needs the played key, which the callback overwrites in event, hence the copy.
        if (const TEvent pressure = event; IsKeyPressure(event))
            m_Held.ForEachOf(pressure, [&](THeldNote const& note) { event.SetData1(note.m_iSent); });
        if (int iValue; Matches(event, iValue) && IsChosen(iValue))
            Randomize(event, iValue);
        // m_Held fills only while note numbers are randomised and is emptied when the type
        // changes, so with other types the end keeps its key.
        if (IsNoteOff(event))
            if (THeldNote note; m_Held.TakeEnded(event, note))
                event.SetData1(note.m_iSent);
    }
}
}

CPlugInShell* NewInstanceCMidiRandomizerShell() { return new CMidiRandomizerShell; }
