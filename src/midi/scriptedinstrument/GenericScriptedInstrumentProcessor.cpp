/*
 * Turns incoming MIDI events into what the instrument's components play. HandleMIDI passes an
 * event to the path for note starts, note ends or controllers, which updates the held keys or
 * controllers and describes the situation in a TMoment. PlayComponents picks the components that
 * answer it, and Play lets the modifiers change the values before anything is sent. Sounding notes
 * wait in m_vNotes with their end prepared, until the key goes up, their time runs out in PassTime
 * or another note takes their voice. Remember runs after the components have played, so that
 * modifiers compare with the note before. ProcessMIDI notices controllers that have come to rest.
 */
#include "midi/scriptedinstrument/GenericScriptedInstrumentProcessor.h"
#include "platform/MidiControllers.h"
#include "platform/MusicalContext.h"
#include "platform/Random.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <sstream>

inline namespace vxdsp {

using M = GenericMapper;
using C = CMidiProcessorGenericScriptedInstrument;

// The first is the length of a one-shot that no modifier gave a length. The second limits delays
// and lengths, and also stands for "long ago" in ValueOf.
static constexpr double kOneShot = 100.0, kLongest = 60000.0; // milliseconds
static constexpr double kRest = 0.15;                         // seconds after which a controller stands still
static constexpr int kPortamentoTime = 5;

// Modifiers may come up with any number, also with NaN
static double Within(double d, double dLow, double dHigh) { return d > dLow ? std::min(d, dHigh) : dLow; }
static uint8_t Byte(double d, double dLow, double dHigh) { return uint8_t(std::lround(Within(d, dLow, dHigh))); }

void SustainModule::save(std::ostringstream& text) const { text << "sustain " << int(inverted) << '\n'; }
bool SustainModule::load(std::istringstream& text)
{
    std::string sName, sValue;
    // Anything but the name and a plain 0 or 1 is refused, and inverted then keeps its value. The
    // words read are gone from the stream all the same.
    if (!(text >> sName >> sValue) || sName != "sustain" || (sValue != "0" && sValue != "1"))
        return false;
    inverted = sValue == "1";
    return true;
}

C::CMidiProcessorGenericScriptedInstrument()
{
    // SendNote makes room before there are more than kMaxNotes notes, and m_vWereActive holds at
    // most one entry for each note. So neither vector has to allocate while playing.
    m_vNotes.reserve(kMaxNotes);
    m_vWereActive.reserve(kMaxNotes);
    Reset();
}

void C::Reset()
{
    // The notes are forgotten without sending their ends, unlike in resetState, which asks for the
    // ends.
    m_vNotes.clear();
    m_Presses.clear();
    // Filling by bytes works because an entry is a single byte: kUp, or the slot of the range in
    // which the key went down.
    std::memset(m_aauHeld, kUp, sizeof m_aauHeld);
    std::fill(std::begin(m_aiHeld), std::end(m_aiHeld), 0);
    m_iHeld = 0;
    // Bend and wheels stay where they are, as they do in the instrument that follows: nobody sends them again
    for (TController& controller : m_aControllers)
        controller.m_bMoving = false;
    for (int i : { kCCVolume, kCCPan, kCCExpression, kCCSustain })
        m_aControllers[i] = TController();
    m_aControllers[kCCVolume].m_iValue = 100;
    m_iMoving = 0;
    resetState();
    // Has to come after resetState, which sets the flag. There are no notes left to end.
    m_bEndAll = false;
}

void C::resetState()
{
    std::fill(std::begin(m_aHistory), std::end(m_aHistory), THistory());
    m_vWereActive.clear();
    // Nothing is sent here: the next HandleMIDI or ProcessMIDI ends the notes. Held keys and
    // controllers stay as they are, because the keys may still be down.
    m_bEndAll = true;
    for (GSIVariable& v : instrument.variables) {
        if (v.currentValue != v.initValue)
            v.changed = true;
        v.currentValue = v.heldValue = v.initValue;
        v.previousValue = v.initValue;
    }
}

// Parameters

GSIVariable* C::UserFacingVariable(long lParameter)
{
    // Parameters number only the user-facing variables: if the first and third of three are
    // user-facing, parameter 1 is the third. So a parameter's number changes when variables before
    // it are removed or their flag changes.
    for (GSIVariable& v : instrument.variables)
        if (v.userFacing && lParameter-- == 0)
            return &v;
    return nullptr;
}

unsigned long C::GetNumParameters()
{
    return (unsigned long)std::count_if(instrument.variables.begin(), instrument.variables.end(),
                                        [](GSIVariable const& v) { return v.userFacing; });
}

std::unique_ptr<TMidiProcessorParameterInfo> C::CreateParameterInfo(long lParameter)
{
    auto pInfo = CMidiProcessor::CreateParameterInfo(lParameter);
    if (GSIVariable const* const p = UserFacingVariable(lParameter)) {
        pInfo->m_sName = p->name;
        pInfo->m_uFlags = TMidiProcessorParameterInfo::kAutomatable;
        pInfo->m_fDefault = float(p->initValue);
        pInfo->m_iSteps = 1000;
    }
    return pInfo;
}

void C::ParameterChanged(long lParameter, float fValue)
{
    // Sets the default too, so the next note brings the variable back to the parameter's value and
    // not to an older one. The changed flag stays untouched, since it reports changes by the
    // engine.
    if (GSIVariable* const p = UserFacingVariable(lParameter))
        p->SetValue(double(fValue));
}

int C::GetArticulationIDLimit()
{
    // The limit is one past the highest number, and numbers count up to 255 because Play sends
    // articulations as a byte. Components 1 and 3 give 4, a component 300 gives 256, and none
    // gives 1.
    int iMost = 0;
    for (TComponent const& component : instrument.components)
        iMost = std::max(iMost, std::min(component.componentNumber, 255));
    return iMost + 1;
}
int C::GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize)
{
    const std::string sName = instrument.getComponentNameForNumber(iID, instrument.components);
    // copy answers how many characters it wrote, which is where the terminator goes: "Strings" in
    // a buffer of 4 becomes "Str". The full length, 7, is returned even so, and also without a
    // buffer.
    if (pBuffer && uSize)
        pBuffer[sName.copy(pBuffer, uSize - 1)] = 0;
    return int(sName.size());
}

// What comes in

template <class F> void C::EndNotes(F const& which)
{
    // The predicate sends the end of each note it removes. The end gets the same delay as the
    // start had, so that it can't overtake a delayed start. The condition may still change the
    // note's end before it is sent, as PlayNoteOff does.
    std::erase_if(m_vNotes, [&](TNote& note) {
        if (!which(note))
            return false;
        Send(note.m_Off, note.m_dDelay);
        return true;
    });
}

C::TMoment C::MomentOf(CMidiProcessorEvent const& event) const
{
    // An event that is no note has no pitch, so modifiers see the last note's pitch, range and
    // velocity with it.
    THistory const& last = m_aHistory[0];
    TMoment moment{ event, last.m_iPitch, last.m_iTranslated, last.m_iRange, last.m_iVelocity };
    if (event.Kind() == 0x90 || event.Kind() == 0x80) {
        moment.m_iPitch = event.m_uData1 & 127;
        moment.m_iRange = instrument.state.RangeOf(moment.m_iPitch);
        // The sum may leave 0 to 127, as 120 with an offset of 12 does. It is kept like that for
        // the modifiers, and limited only where a note is sent.
        moment.m_iTranslated =
            moment.m_iPitch + (moment.m_iRange < 0 ? 0 : instrument.state.ranges[moment.m_iRange].pitchOffset);
    }
    return moment;
}

void C::PassTime(long lFrames)
{
    std::erase_if(m_vNotes, [&](TNote& note) {
        if (note.m_lLeft == TNote::kUntilKeyIsUp)
            return false;
        const bool bEnds = note.m_lLeft <= lFrames;
        // The end falls inside the frames that pass now, so it is sent with its distance from
        // their start: 480 frames left at 48000 Hz are 10 ms. The count leaves out the delay of
        // the note's start, which is therefore added.
        if (bEnds)
            Send(note.m_Off, note.m_dDelay + 1000.0 * double(note.m_lLeft) / double(m_fSampleRate));
        note.m_lLeft -= lFrames;
        return bEnds;
    });
}

void C::HandleMIDI(CMidiProcessorEvent const& event)
{
    // Set before anything else, because overlaps, histories and movements are all measured from
    // it.
    m_lTime = event.m_lTime;
    // Pending ends go out before the event is handled; later they would also end the note that the
    // event starts.
    if (std::exchange(m_bEndAll, false))
        EndNotes([](TNote const&) { return true; });
    // An event with m_pOriginal set becomes kind 0 and goes straight to Send, past the components.
    switch (event.m_pOriginal ? 0 : event.Kind()) {
    case 0x90: return PlayNoteOn(event);
    case 0x80: return PlayNoteOff(event);
    case 0xB0: return PlayController(event, event.m_uData1 & 127);
    case 0xE0: return PlayController(event, kBend);
    default: return Send(event);
    }
}

// Ends the notes whose voice a new note takes. Notes that began with a key's end ring on.
void C::TakeVoice(CMidiProcessorEvent const& on, int iRange)
{
    InstrumentState const& state = instrument.state;
    // With one voice per range, a note outside all ranges takes no voice and ends nothing.
    const bool bPerRange = state.polyphonyMode == InstrumentState::kMonophonicPerRange && iRange >= 0;
    if (!bPerRange && state.polyphonyMode != InstrumentState::kMonophonic)
        return;
    EndNotes([&](TNote const& note) {
        return note.m_bVoice && (!bPerRange || state.RangeOf(note.m_Press.m_uPitch) == iRange);
    });
    // Older presses of this key remember when they lost their voice, and TakePress uses that to
    // tell a late end from a lost one. The first such time is kept. The new press isn't in the
    // list yet, so it isn't marked.
    for (TPress& press : m_Presses)
        if (press.IsSameKey(on) && press.m_lReplaced == TPress::kNever)
            press.m_lReplaced = m_lTime;
}

// Two notes of one key overlap for a short time only: an end that hasn't come by then may be lost
bool C::MayOverlapSince(long lTime) const
{
    constexpr double kOverlap = 0.05; // seconds
    // At 48000 Hz this is 2400 frames. The distance counts in both directions, since the time may
    // jump back.
    return lTime != TPress::kNever && std::abs(double(m_lTime - lTime)) <= kOverlap * double(m_fSampleRate);
}

// The same key may have been pressed again: each end belongs to the oldest press. But where one has taken the other's
// voice, the older one's end is expected only for as long as notes overlap.
C::TPress C::TakePress(CMidiProcessorEvent const& off)
{
    TPress press, none;
    // A key with one voice goes down at frame 0 and again at 48000, at 48000 Hz. An end at 49000
    // belongs to the first press. An end at 60000 comes 12000 frames after the first was replaced,
    // so that one is dropped and the second answered.
    while (m_Presses.Take([&](TPress const& p) { return p.IsSameKey(off); }, press))
        if (press.m_lReplaced == TPress::kNever || MayOverlapSince(press.m_lReplaced))
            return press;
    return none;
}

void C::PlayNoteOn(CMidiProcessorEvent const& event)
{
    // Comes first, so that components see the restored values, and previousValue holds what the
    // variables had before this note.
    RestoreVariables(0);
    TMoment moment = MomentOf(event);
    // Slot 0 counts the held keys that lie outside all ranges, and range i has slot i + 1. In
    // m_aHistory, slot 0 is the history of all notes instead.
    const size_t uRange = size_t(moment.m_iRange + 1);
    moment.m_bOn = true;
    moment.m_iVelocity = event.m_uData2;
    // Read before the new key is counted, or each note would interrupt itself.
    moment.m_bInterrupts = m_iHeld > 0;
    moment.m_bInterruptsInRange = m_aiHeld[uRange] > 0;
    uint8_t& uHeld = m_aauHeld[(event.m_uChannel - 1) & 15][moment.m_iPitch];
    TPress press(event, ++m_uPresses);
    // A key that is already down is counted once, however often it starts again. PlayNoteOff needs
    // the time of the repeat to see whether an end belongs to the press before.
    if (uHeld != kUp) {
        press.m_lAgain = m_lTime;
    } else {
        // Keeps the slot that was counted, so that the key's end lowers the same counter even if
        // the ranges have been edited meanwhile.
        uHeld = uint8_t(uRange);
        ++m_iHeld;
        ++m_aiHeld[uRange];
    }
    // Has to happen before the components play, or their new notes would be ended as well.
    TakeVoice(event, moment.m_iRange);
    // Once the oldest press is dropped, no key's end can find its notes any more, so they end now.
    if (m_Presses.full()) {
        EndNotes([&](TNote const& note) { return note.m_Press.m_uNumber == m_Presses.begin()->m_uNumber; });
        m_Presses.erase(m_Presses.begin());
    }
    m_Presses.push_back(press);
    // No component takes the note, so it is played as it came, under component number 0. With
    // kObserveTranslated the range's offset doesn't move it.
    if (!PlayComponents(moment)) {
        CMidiProcessorEvent on = event;
        if (instrument.state.pitchRemappingMode == InstrumentState::kPlayTranslated)
            on.m_uData1 = Byte(double(moment.m_iTranslated), 0.0, 127.0);
        SendNote(on, moment, 0, 0.0, 0.0);
    }
    Remember(moment);
}

void C::PlayNoteOff(CMidiProcessorEvent const& event)
{
    // Taken out of the list before the check below, so that the press that ends doesn't count as
    // still held.
    const TPress press = TakePress(event);
    const bool bPressed = press.m_uNumber > 0;
    // The key counts as down while another port holds it, or when it was pressed again so recently
    // that this end belongs to the earlier press. An older press that is left over doesn't keep it
    // down.
    const bool bStillHeld = std::any_of(m_Presses.begin(), m_Presses.end(), [&](TPress const& p) {
        return p.m_uChannel == event.m_uChannel && p.m_uPitch == event.m_uData1 &&
               (p.m_uPort != event.m_uPort || MayOverlapSince(p.m_lAgain));
    });
    uint8_t& uHeld = m_aauHeld[(event.m_uChannel - 1) & 15][event.m_uData1 & 127];
    const bool bHeld = uHeld != kUp;
    if (bHeld && !bStillHeld) {
        --m_iHeld;
        --m_aiHeld[uHeld];
        uHeld = kUp;
    }
    RestoreVariables(1);
    TMoment moment = MomentOf(event);
    moment.m_bOff = true;
    if (bPressed) { // its end has the values of its start
        moment.m_iVelocity = press.m_uVelocity;
        moment.m_Event.m_uArticulation = press.m_uArticulation;
    }
    // Plays before the key's notes end, so that conditions still find their components active.
    PlayComponents(moment);
    if (bPressed)
        EndNotes([&](TNote& note) {
            // Notes with a length of their own don't end with the key: PassTime ends them.
            const bool bEnds = note.m_Press.m_uNumber == press.m_uNumber && note.m_lLeft == TNote::kUntilKeyIsUp;
            if (bEnds)
                note.m_Off.m_uData2 = event.m_uData2;
            return bEnds;
        });
    else // it began before this instrument played
        Send(event);
    Remember(moment);
}

void C::PlayController(CMidiProcessorEvent event, int iController)
{
    // Turns the pedal around on the copy of the event, so the stored value and what is sent agree:
    // 0 becomes 127, and 127 becomes 0.
    if (iController == kCCSustain && sustainModule.inverted)
        event.m_uData2 = uint8_t(127 - (event.m_uData2 & 127));
    TController& controller = m_aControllers[iController];
    const int iValue = event.Value();
    TMoment moment = MomentOf(event);
    moment.m_iController = iController;
    // A repeated value is no movement and doesn't put off the moment at which the controller
    // counts as still.
    if (iValue != controller.m_iValue) {
        const int iDirection = iValue > controller.m_iValue ? 1 : -1;
        // A turn starts a new movement: going from 60 to 70 and then to 65 starts two, one up and
        // one down. The old state is needed here and in the next line, so the controller is
        // overwritten only afterwards.
        moment.m_bMovementStarts = !controller.m_bMoving || iDirection != controller.m_iDirection;
        m_iMoving += !controller.m_bMoving;
        controller = { event, iValue, iDirection, true, m_lTime };
    }
    // The event itself is sent only if no component takes it. Otherwise the components' output
    // replaces it.
    if (!PlayComponents(moment))
        Send(event);
}

void C::ProcessMIDI(long lPosition, long lFrames)
{
    // Ends pending notes also in a block in which no event comes.
    if (std::exchange(m_bEndAll, false))
        EndNotes([](TNote const&) { return true; });
    // Delays of events that are sent count from the last event of the block
    const long lNow = m_lTime >= lPosition && m_lTime < lPosition + lFrames ? m_lTime : lPosition;
    for (int i = 0; i <= kBend && m_iMoving > 0; ++i) {
        TController& controller = m_aControllers[i];
        // The controller counts as still 0.15 seconds after its last change, which is 7200 frames
        // at 48000 Hz. If that lies beyond this block, a later block deals with it.
        const long lStop = controller.m_lTime + long(kRest * double(m_fSampleRate));
        // A time later than now: the host went back
        if (!controller.m_bMoving || (lStop >= lPosition + lFrames && controller.m_lTime <= lNow))
            continue;
        controller.m_bMoving = false;
        --m_iMoving;
        TMoment moment = MomentOf(controller.m_Event);
        moment.m_Event.m_lTime = lNow;
        moment.m_iController = i;
        moment.m_bMovementStops = true;
        // The stop may lie between the last event and the end of the block: with the stop at frame
        // 8200 and the last event at 8000, the delay is 200 frames, about 4.2 ms at 48000 Hz. A
        // stop that has already passed gets no delay.
        m_dLater = 1000.0 * double(std::max(lStop - lNow, 0L)) / double(m_fSampleRate);
        PlayComponents(moment);
    }
    // SendNote and Play add this delay to whatever they send, so it must be 0 again before the
    // next event.
    m_dLater = 0.0;
}

void C::Remember(TMoment const& moment)
{
    // Writes the history of all notes and that of the note's range. For a note outside all ranges
    // both are slot 0.
    for (size_t i : { size_t(0), size_t(moment.m_iRange + 1) }) {
        THistory& history = m_aHistory[i];
        // A key's end renews only this time. The pitch, the velocity and the time of the last
        // start stay those of the last note that began.
        history.m_lTime = m_lTime;
        if (moment.m_bOn)
            history = { moment.m_iPitch, moment.m_iTranslated,   moment.m_Event.m_uData2,
                        moment.m_iRange, moment.m_Event.m_dBeat, m_lTime,
                        m_lTime };
    }
    if (!moment.m_bOn)
        return;
    m_vWereActive.clear();
    // Keeps which components this note started, for conditions that ask about them at the next
    // note. m_uPresses is still the number of the newest press.
    for (TNote const& note : m_vNotes)
        if (note.m_Press.m_uNumber == m_uPresses)
            m_vWereActive.push_back(note.m_iComponent);
}

// Variables

void C::RestoreVariables(int iTrigger)
{
    for (GSIVariable& v : instrument.variables) {
        // Taken for every variable, also for those that this trigger doesn't restore. Trigger 0 is
        // a note's start and 1 its end, in the order of triggeredByNames.
        v.previousValue = v.currentValue;
        const double d = v.updateMode == 0 ? v.initValue : v.heldValue;
        if (v.triggeredBy == iTrigger && d != v.currentValue) {
            v.currentValue = v.heldValue = d;
            v.changed = true;
        }
    }
}

void C::SetVariable(size_t uVariable, double dValue)
{
    // A modifier's result may be infinite or no number. The variable then keeps its value, so such
    // results don't spread to later observations.
    if (uVariable >= instrument.variables.size() || !std::isfinite(dValue))
        return;
    GSIVariable& v = instrument.variables[uVariable];
    v.currentValue = v.heldValue = dValue;
    v.changed = true;
}

// Components

// Controllers go from 0 to 127 with 64 in the middle, bends from -8192 to 8191
static double BendForController(int i) { return double(i - 64) * (i > 64 ? 8191.0 / 63.0 : 8192.0 / 64.0); }
// Each half has its own scale, because the middle isn't halfway: -8192 gives 0, -4096 gives 32, 0
// gives 64 and 8191 gives 127. This is the reverse of BendForController.
static double ControllerForBend(int i) { return 64.0 + double(i) * (i > 0 ? 63.0 / 8191.0 : 64.0 / 8192.0); }

// Answers whether a component takes the event, so that the caller doesn't send it as well. A
// silenced component takes it too: muting it doesn't bring back the plain note.
bool C::PlayComponents(TMoment& moment)
{
    bool bTaken = false;
    // The number of comparisons that may be made starts anew with each event, and Holds lowers it.
    // That bounds the work for one event, however many modifiers there are.
    m_lToAsk = kMostAsked;
    const int iArticulation = moment.m_Event.m_uArticulation, iKind = moment.m_Event.Kind();
    for (TComponent const& component : instrument.components) {
        moment.m_bGenerated = component.componentTriggeredBy == TComponent::kByGenerated;
        if (moment.m_bGenerated) {
            PlayGenerated(component, moment);
        } else {
            // A component answers its own number without any rule. Rules can let it answer further
            // articulations or silence it, but they can't take away its own number.
            bool bPlays = component.componentNumber == iArticulation, bSilent = false;
            if (auto const* const pRules = instrument.FindRules(component.componentNumber)) {
                // to_chars writes no terminator, so the text is passed on with its length:
                // articulation 3 is looked up as "3". The map compares string views, and no string
                // has to be built.
                char ac[8];
                char const* const pEnd = std::to_chars(ac, std::end(ac), iArticulation).ptr;
                const auto it = pRules->entries.find(std::string_view(ac, size_t(pEnd - ac)));
                const bool bRule = it != pRules->entries.end();
                bPlays = bPlays || pRules->defaultEnabled || (bRule && it->second.plays);
                bSilent = pRules->muted || (bRule && it->second.silent);
            }
            if (!bPlays)
                continue;
            const int iTrigger = component.componentTriggeredBy;
            // Only ordinary triggers take an event. A portamento component doesn't, so the plain
            // note still sounds beside it if no other component takes it. For a key's end the
            // answer means nothing, and PlayNoteOff ignores it.
            bTaken = bTaken || (iKind == 0x90 ? iTrigger <= TComponent::kByNoteOn &&
                                                    component.componentType <= TComponent::kNoteOnOneShot
                                : iKind == 0xB0 ? iTrigger == TComponent::kByCC
                                                : iTrigger == TComponent::kByPitchBend);
            if (!bSilent && Triggers(component, moment))
                Play(component, moment);
        }
    }
    return bTaken;
}

// Each modifier generates an event of its own, unless copiesShareEvent is set. Most conditions also hold for a key's
// end, but that generates an event only where a condition asks for it.
void C::PlayGenerated(TComponent const& component, TMoment const& moment)
{
    if (!moment.m_bOn && !moment.m_bOff)
        return;
    // The conditions of all modifiers are checked before the first event is played. Playing sets
    // variables and adds notes, which would otherwise change the outcome for the modifiers further
    // down.
    TGenerators all, one;
    for (size_t i = 0; i < instrument.modifiers.size() && MayAsk(); ++i) {
        M const& modifier = *instrument.modifiers[i];
        all[i] =
            modifier.Generates(component.componentNumber) && Applies(modifier, moment) &&
            (moment.m_bOn || (modifier.usesConditional && modifier.Condition().Observes(M::Observation::kIsNoteOff)));
    }
    if (instrument.copiesShareEvent && all.any())
        return Play(component, moment, all);
    for (size_t i = 0; i < instrument.modifiers.size(); ++i)
        if (all[i])
            Play(component, moment, one.reset().set(i));
}

bool C::Triggers(TComponent const& component, TMoment const& moment) const
{
    const int iController = component.triggeredByCC ? component.ccNumber : kBend;
    const auto moves = [&](bool b) {
        // The direction is read from the controller's state, which PlayController has updated by
        // now. At a stop it is the direction of the last change.
        return b && moment.m_iController == iController &&
               (m_aControllers[iController].m_iDirection > 0) == component.tracksIncreasingMovement;
    };
    switch (component.componentTriggeredBy) {
    case TComponent::kByNoteEvent:
        return component.componentType == TComponent::kNoteOffOneShot ? moment.m_bOff : moment.m_bOn;
    case TComponent::kByNoteOn: return moment.m_bOn;
    case TComponent::kByNoteOff: return moment.m_bOff;
    case TComponent::kByPortamento: // from a note that is still held
        return moment.m_bOn &&
               (instrument.state.polyphonyMode == InstrumentState::kMonophonicPerRange ? moment.m_bInterruptsInRange
                                                                                       : moment.m_bInterrupts);
    case TComponent::kByCC:
        return moment.m_iController >= 0 && moment.m_iController < kBend && !moment.m_bMovementStops;
    case TComponent::kByPitchBend: return moment.m_iController == kBend && !moment.m_bMovementStops;
    case TComponent::kByMovementStart: return moves(moment.m_bMovementStarts);
    // Only kByMovementStop gets here, as PlayComponents handles generated components apart.
    default: return moves(moment.m_bMovementStops);
    }
}

void C::Play(TComponent const& component, TMoment const& moment, TGenerators const& generators)
{
    CMidiProcessorEvent event = moment.m_Event;
    const bool bPlayTranslated = instrument.state.pitchRemappingMode == InstrumentState::kPlayTranslated;
    const bool bController = moment.m_iController >= 0, bBend = component.componentType == TComponent::kPitchBend;
    const double dInput = !bController                    ? double(moment.m_iVelocity)
                          : moment.m_iController == kBend ? ControllerForBend(event.Value())
                                                          : double(event.Value());
    // One value for each thing a modifier can change. Modifiers work on it in the order of their
    // list, so a later one adds to or replaces what an earlier one left.
    double ad[M::kNumModes];
    // A note-on with velocity 0 would mean a note's end, so a controller at 0 starts from 1.
    ad[M::kVelocity] = bController ? std::max(dInput, 1.0) : dInput;
    ad[M::kPitch] = double(bPlayTranslated ? moment.m_iTranslated : moment.m_iPitch);
    ad[M::kArticulation] = double(component.componentNumber);
    ad[M::kChannel] = double(event.m_uChannel);
    ad[M::kDelay] = ad[M::kLength] = 0.0;
    ad[M::kPlays] = 1.0;
    ad[M::kDetune] = double(event.m_fDetune);
    // A component that turns notes or bends into controllers sends its own ccNumber, while an
    // incoming controller keeps its number.
    ad[M::kControllerNumber] =
        double(bController && moment.m_iController != kBend ? moment.m_iController : component.ccNumber);
    // A bend starts from the middle when a note triggers it, keeps the exact value of an incoming
    // bend, and is scaled from a controller. A controller value starts from the velocity or from
    // the 0 to 127 scale.
    ad[M::kControllerValue] = !bBend                          ? dInput
                              : !bController                  ? 0.0
                              : moment.m_iController == kBend ? double(event.Value())
                                                              : BendForController(event.Value());

    for (size_t i = 0; i < instrument.modifiers.size(); ++i) {
        // Once the comparisons are used up the component sends nothing, rather than something only
        // half modified.
        if (!MayAsk())
            return;
        M const& modifier = *instrument.modifiers[i];
        // The conditions of modifiers that generate have been checked already
        const bool bGenerates = moment.m_bGenerated && modifier.Generates(component.componentNumber);
        if (!modifier.Modifies(component.componentNumber) || !(bGenerates ? generators[i] : Applies(modifier, moment)))
            continue;
        double dResult = ResultOf(modifier, moment);
        const size_t uVariable = size_t(modifier.modifyMode - M::kFirstVariable);
        if (modifier.modifyMode >= M::kFirstVariable) {
            // Variables change at once, so modifiers further down the list already observe the new
            // value. The change stays even if the component doesn't play in the end.
            if (uVariable < instrument.variables.size())
                SetVariable(uVariable,
                            dResult + (modifier.isOffset ? instrument.variables[uVariable].currentValue.Get() : 0.0));
        } else if (modifier.modifyMode < M::kNumModes) {
            // Converts quarters to milliseconds: with 2 quarters per second, a length of 1.5
            // becomes 750. It has to happen before an offset is added, because the stored times
            // are in milliseconds.
            if (M::IsTime(modifier.modifyMode) && !modifier.timeInMilliseconds)
                dResult *= 1000.0 / QuartersPerSecond();
            double& d = ad[modifier.modifyMode];
            d = modifier.isOffset ? d + dResult : dResult;
        }
    }
    // Written as a negation so that a value that is no number also keeps the component from
    // playing.
    if (!(ad[M::kPlays] > 0.0))
        return;

    const double dDelay = Within(ad[M::kDelay], 0.0, kLongest), dLength = Within(ad[M::kLength], 0.0, kLongest);
    event.m_uChannel = Byte(ad[M::kChannel], 1.0, 16.0);
    event.m_uArticulation = Byte(ad[M::kArticulation], 0.0, 255.0);
    event.m_fDetune = float(Within(ad[M::kDetune], -100.0, 100.0));
    if (component.componentType <= TComponent::kNoteOffOneShot) {
        event.m_uStatus = 0x90;
        event.m_uData1 = Byte(ad[M::kPitch], 0.0, 127.0);
        event.m_uData2 = Byte(ad[M::kVelocity], 1.0, 127.0);
        // Only a plain note that a key's start triggers may wait for the key to go up. At a key's
        // end there is nothing left to wait for, so the note gets a length, if need be the
        // one-shot's.
        const bool bUntilKeyIsUp = component.componentType == TComponent::kNoteOn && moment.m_bOn;
        SendNote(event, moment, component.componentNumber, dDelay, dLength > 0.0 || bUntilKeyIsUp ? dLength : kOneShot);
        return;
    }
    event.m_uStatus = bBend ? 0xE0 : 0xB0;
    event.m_uData1 = Byte(ad[M::kControllerNumber], 0.0, 127.0);
    event.SetValue(std::lround(Within(ad[M::kControllerValue], bBend ? -8192.0 : 0.0, bBend ? 8191.0 : 127.0)));
    Send(event, dDelay + m_dLater);
}

void C::SendNote(CMidiProcessorEvent on, TMoment const& moment, int iComponent, double dDelay, double dLength)
{
    // The end is prepared from the final start, so it matches in pitch and channel even if the
    // instrument changes while the note sounds. 64 is its velocity unless the key's end brings
    // one.
    CMidiProcessorEvent off = on;
    off.m_uStatus = 0x80;
    off.m_uData2 = 64;
    Send(on, dDelay + m_dLater);
    constexpr double kHair = 0.01; // of a frame: times are rounded
    // The cast cuts off the fraction. With the hair added, a product of 440.9999 still gives 441
    // frames and not 440.
    const auto frames = [=, this](double dMs) { return long(0.001 * dMs * double(m_fSampleRate) + kHair); };
    // A length of 0 stands for a note that lasts until its key is up. The wait before a late start
    // is part of the count, but dDelay isn't, since PassTime adds that itself.
    const long lLeft = dLength > 0.0 ? frames(m_dLater) + frames(dLength) : TNote::kUntilKeyIsUp;
    // Makes room by ending all notes of the oldest press. The number is copied into the condition,
    // because erasing moves the notes about.
    if (m_vNotes.size() == kMaxNotes)
        EndNotes([uOldest = m_vNotes.front().m_Press.m_uNumber](TNote const& note) {
            return note.m_Press.m_uNumber == uOldest;
        });
    // Notes that a key's start triggers have a voice which others can take; those from a key's end
    // don't, so TakeVoice leaves them.
    m_vNotes.push_back({ TPress(moment.m_Event, m_uPresses), iComponent, dDelay, off, moment.m_bOn, lLeft });
}

// Modifiers

bool C::IsActive(int iComponent) const
{
    return std::any_of(m_vNotes.begin(), m_vNotes.end(),
                       [=](TNote const& note) { return note.m_iComponent == iComponent; });
}

double C::QuartersPerSecond() const
{
    // The tempo counts thousandths of a quarter per minute: 120000 gives 2 quarters per second.
    // Without a musical context the same 2 is assumed.
    return GetMusicalContext() ? double(GetMusicalContext()->lTempo) / 60000.0 : 2.0;
}

double C::BeatInBar(double dBeat, int iBeatUnit) const
{
    CMusicalContext const* const p = GetMusicalContext();
    if (!p)
        return 1.0;
    // In 6/8 a beat is half a quarter and the bar 3 quarters long.
    const double dBeatLength = 4.0 / double(p->lDenominator), dBar = dBeatLength * double(p->lNumerator); // quarters
    // Events come at whole frames: one that is a hair before the bar belongs to it
    constexpr double kTicks = 960.0; // a quarter
    const double dFromBar =
        std::round(((dBeat - 1.0) * dBeatLength - double(p->lBarStart) / kSongUnitsPerQuarter) * kTicks) / kTicks;
    // Rounding down finds the right bar also for positions before lBarStart: in 3/4, -1 becomes 2
    // quarters. The unit then doubles the count with each step: half a quarter into the bar is 1.5
    // with unit 1 and 2.0 with unit 2. The first beat is 1.
    return 1.0 + std::ldexp(dFromBar - std::floor(dFromBar / dBar) * dBar, iBeatUnit - 1);
}

double C::Observe(TObservation const& o, TMoment const& moment) const
{
    double d = ValueOf(o, moment);
    if (o.absoluteValue && o.isParameterEnabled(TObservation::kParamAbsolute))
        d = std::abs(d);
    // Negation makes a truth value of any number: 5 becomes 0, while 0 and -2 become 1. The
    // absolute value is taken before, so -2 then becomes 0.
    return o.negate ? double(!(d > 0.0)) : d;
}

double C::ValueOf(TObservation const& o, TMoment const& moment) const
{
    using O = TObservation;
    if (o.observationType >= M::kFirstVariable) {
        const size_t u = size_t(o.observationType - M::kFirstVariable);
        if (u >= instrument.variables.size())
            return 0.0;
        // newValue chooses between the value now and the one before the last start or end of a
        // note.
        return o.newValue ? instrument.variables[u].currentValue.Get() : instrument.variables[u].previousValue;
    }
    // Still the note before this one, because Remember hasn't run yet. Outside all ranges, the
    // history of the range is that of all notes.
    THistory const& before = m_aHistory[o.rangeIsGlobal ? 0 : moment.m_iRange + 1];
    const int iPitch = o.untranslated ? moment.m_iPitch : moment.m_iTranslated;
    const int iPitchBefore = o.untranslated ? before.m_iPitch : before.m_iTranslated;
    const bool bInterrupts = o.rangeIsGlobal ? moment.m_bInterrupts : moment.m_bInterruptsInRange;
    const auto since = [&](long lTime) { // what never was, or was before a jump back, counts as long ago
        const double dSeconds = lTime > m_lTime        ? 0.001 * kLongest
                                : m_fSampleRate > 0.0f ? double(m_lTime - lTime) / double(m_fSampleRate)
                                                       : 0.0;
        return o.timeInMilliseconds ? 1000.0 * dSeconds : std::ldexp(dSeconds * QuartersPerSecond(), o.beatUnit - 1);
    };
    // As a chance, a variable goes from 0 to 1, as its parameter does, and a constant from 0 to 100
    GSIVariable const* const pVariable =
        o.constantValue.kind == M::Unit::kText ? instrument.FindVariable(o.constantValue.text) : nullptr;
    // A text that names no variable falls back on the constant's number.
    const double dConstant = pVariable ? pVariable->currentValue.Get() : o.constantValue.value;
    // Used as an index for pitches, ranges and controllers below, so it has to stay within 0 to
    // 127.
    const int iConstant = int(Within(dConstant, 0.0, 127.0));
    const auto random = [] { return double(PlatformRandom32()) / 4294967296.0; };
    switch (o.observationType) {
    case O::kCoinFlip: return random() < 0.5;
    // A constant of 25 becomes 0.25, while a variable at 0.25 is used as it is.
    case O::kPercentChance: return random() < (pVariable ? dConstant : 0.01 * dConstant);
    case O::kInputPitch: return iPitch;
    // With a controller, the second data byte is no velocity, so the last note's is used. At a
    // key's end this is the velocity of the release, whereas Play starts from that of the press.
    case O::kInputVelocity: return moment.m_iController >= 0 ? before.m_iVelocity : moment.m_Event.m_uData2;
    case O::kInputArticulation: return moment.m_Event.m_uArticulation;
    case O::kInputChannel: return moment.m_Event.m_uChannel;
    case O::kBeatPosition: return BeatInBar(moment.m_Event.m_dBeat, o.beatUnit);
    case O::kTimePosition: return m_fSampleRate > 0.0f ? double(m_lTime) / double(m_fSampleRate) : 0.0;
    case O::kComponentIsActive: return IsActive(o.componentToObserve);
    // Ranges count from 1 here, and 0 means that the note lies in none.
    case O::kRange: return moment.m_iRange + 1;
    case O::kOnFromSilence: return moment.m_bOn && !bInterrupts;
    case O::kOnFromInterruption: return moment.m_bOn && bInterrupts;
    case O::kIsNoteOff: return moment.m_bOff;
    case O::kPreviousPitch: return iPitchBefore;
    case O::kPitchDifference: return iPitch - iPitchBefore;
    case O::kPreviousVelocity: return before.m_iVelocity;
    case O::kVelocityDifference: return moment.m_Event.m_uData2 - before.m_iVelocity;
    case O::kPreviousBeatPosition: return BeatInBar(before.m_dBeat, o.beatUnit);
    case O::kTimeDifference: return since(before.m_lTime);
    case O::kTimeSinceNoteOn: return since(before.m_lOnTime);
    case O::kComponentWasActive:
        return std::find(m_vWereActive.begin(), m_vWereActive.end(), o.componentToObserve) != m_vWereActive.end();
    case O::kPreviousRange: return m_aHistory[0].m_iRange + 1;
    case O::kRangeDifference: return moment.m_iRange - m_aHistory[0].m_iRange;
    case O::kVolume: return m_aControllers[kCCVolume].m_iValue;
    case O::kNumActiveRanges:
        // Skips slot 0, whose keys belong to no range.
        return double(std::count_if(m_aiHeld + 1, std::end(m_aiHeld), [](int i) { return i > 0; }));
    case O::kPitchIsActive:
        return std::any_of(std::begin(m_aauHeld), std::end(m_aauHeld),
                           [=](auto const& auHeld) { return auHeld[iConstant] != kUp; });
    case O::kRangeIsActive: return iConstant > 0 && m_aiHeld[iConstant] > 0;
    case O::kCCValue: return m_aControllers[iConstant].m_iValue;
    // Gives 0 for a note, whose controller is -1, and also for the bend, which has the index
    // kBend.
    case O::kCCNumber: return std::max(moment.m_iController, 0) % kBend;
    case O::kPitchBend: return m_aControllers[kBend].m_iValue;
    case O::kPortamentoLength: return m_aControllers[kPortamentoTime].m_iValue;
    case O::kGeneratedIsInterrupting: return moment.m_bGenerated && moment.m_bInterrupts;
    case O::kRandomNumber: return random();
    default: return dConstant;
    }
}

bool C::Holds(M::BooleanTreeNode const& node, TMoment const& moment)
{
    using N = M::BooleanTreeNode;
    // A missing child counts as false, so a kNot without a child holds. The right side isn't asked
    // once the left side has decided, and then uses up no comparison.
    const auto holds = [&](std::unique_ptr<N> const& p) { return p && Holds(*p, moment); };
    switch (node.nodeType) {
    case N::kAnd: return holds(node.firstChild) && holds(node.secondChild);
    case N::kOr: return holds(node.firstChild) || holds(node.secondChild);
    case N::kNot: return !holds(node.firstChild);
    default: break;
    }
    --m_lToAsk;
    // Typed values are doubles and those of parameters floats: as floats, 0.3 equals 0.3
    const float fLeft = float(Observe(node.leftObservation, moment));
    // Without a comparator, or for an observation that is true or false by nature, the right side
    // is ignored and anything above 0 holds.
    if (node.comparator == N::kNoComparison || TObservation::isBooleanObservation(node.leftObservation.observationType))
        return fLeft > 0.0f;
    const float fRight = float(Observe(node.rightObservation, moment));
    switch (node.comparator) {
    case N::kGreater: return fLeft > fRight;
    case N::kGreaterEqual: return fLeft >= fRight;
    case N::kEqual: return fLeft == fRight;
    case N::kNotEqual: return fLeft != fRight;
    case N::kLess: return fLeft < fRight;
    default: return fLeft <= fRight;
    }
}

bool C::Applies(M const& modifier, TMoment const& moment)
{
    // The order matters: a disabled modifier asks nothing, so it doesn't use up comparisons. One
    // without conditions applies whenever it is enabled.
    return modifier.enabled && (!modifier.usesConditional || Holds(modifier.Condition(), moment));
}

double C::ResultOf(M const& modifier, TMoment const& moment) const
{
    double d = Observe(modifier.inputObservation, moment);
    // The functions form a chain in which each gets the result of the one before. Without
    // functions, the input observation itself is the result.
    for (M::GenericMappingFunction const& function : modifier.functions) {
        double adOthers[M::kMaxInputs];
        size_t uOthers = 0;
        if (function.functionType == M::kImportLattice)
            for (TObservation const& o : modifier.inputObservations)
                adOthers[uOthers++] = Observe(o, moment);
        else if (function.isParameterNotHidden(M::kParamObservation))
            adOthers[uOthers++] = Observe(function.observation, moment);
        // The span covers only the values filled in for this function, and is empty for one that
        // needs no further observation.
        d = function.computeMappingFunction(d, std::span<double const>(adOthers, uOthers));
    }
    return d;
}
}
