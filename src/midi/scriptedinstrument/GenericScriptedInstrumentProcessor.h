#pragma once
#include "midi/scriptedinstrument/GenericScriptedInstrument.h"
#include "midi/HeldNotes.h"
#include "midi/scripts/MidiProcessor.h"
#include <bitset>
#include <climits>
#include <sstream>

inline namespace vxdsp {

// Whether the sustain pedal is inverted
class SustainModule
{
public:
    void initializeSustainOn() { inverted = true; }
    void initializeSustainOff() { inverted = false; }
    void save(std::ostringstream& text) const;
    bool load(std::istringstream& text); // false: it isn't there, and nothing changes

    bool inverted = false;
};

// Plays a scripted instrument. An event plays the component that its articulation addresses, and those that are enabled
// by default, each changed by its modifiers; notes and controllers that no component takes pass through. Nothing here
// allocates while it plays.
class CMidiProcessorGenericScriptedInstrument final : public CMidiProcessor
{
public:
    CMidiProcessorGenericScriptedInstrument();
    unsigned long GetNumParameters() override; // one for each variable that the user sees
    std::unique_ptr<TMidiProcessorParameterInfo> CreateParameterInfo(long lParameter) override;
    void ParameterChanged(long lParameter, float fValue) override;
    bool NeedsMusicalContext() override { return true; }
    int GetArticulationIDLimit() override;
    int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize) override; // the name of the component
    void Reset() override;
    void PassTime(long lFrames) override;
    void HandleMIDI(CMidiProcessorEvent const& event) override;
    void ProcessMIDI(long lPosition, long lFrames) override;

    void resetState(); // notes that sound end with the next block, and variables go back to their defaults
    GSIVariable* UserFacingVariable(long lParameter); // null: none

    GenericScriptedInstrument instrument;
    SustainModule sustainModule;

private:
    using TComponent = Instrument::GSIComponentData;
    using TObservation = GenericMapper::Observation;
    static constexpr size_t kMaxNotes = 1024;
    static constexpr int kBend = 128; // the pitch bend's place, after the controllers

    // What is being played, as modifiers observe it
    struct TMoment
    {
        CMidiProcessorEvent m_Event;
        int m_iPitch, m_iTranslated; // of notes; other events have the last note's
        int m_iRange;                // -1: none
        int m_iVelocity;             // a note's end has that of its start
        bool m_bOn = false, m_bOff = false;
        bool m_bInterrupts = false, m_bInterruptsInRange = false; // a note starts while keys are down, even its own
        int m_iController = -1;
        bool m_bMovementStarts = false, m_bMovementStops = false; // of the controller
        bool m_bGenerated = false;
    };
    struct THistory // of the notes before
    {
        static constexpr long kNever = LONG_MAX;
        int m_iPitch = 60, m_iTranslated = 60, m_iVelocity = 64, m_iRange = -1;
        double m_dBeat = 1.0;
        long m_lTime = kNever, m_lOnTime = kNever; // of the last start or end of a note, and of the last start
    };
    struct TPress // of a key
    {
        TPress() = default;
        TPress(CMidiProcessorEvent const& on, uint64_t uNumber)
            : m_uNumber(uNumber), m_uPort(on.m_uPort), m_uChannel(on.m_uChannel), m_uPitch(on.m_uData1),
              m_uVelocity(on.m_uData2), m_uArticulation(on.m_uArticulation)
        {}
        bool IsSameKey(CMidiProcessorEvent const& event) const
        {
            return m_uPort == event.m_uPort && m_uChannel == event.m_uChannel && m_uPitch == event.m_uData1;
        }
        uint64_t m_uNumber = 0; // presses count from 1
        uint8_t m_uPort = 0, m_uChannel = 0, m_uPitch = 0, m_uVelocity = 0, m_uArticulation = 0;
        // When the same key was struck again and took its voice: its own end is no longer heard, and may be lost
        static constexpr long kNever = LONG_MAX;
        long m_lReplaced = kNever;
        long m_lAgain = kNever; // when it began, if the key was down already
    };
    struct TNote // that was sent and waits for its end
    {
        TPress m_Press; // that began it
        int m_iComponent;
        double m_dDelay; // milliseconds, for both ends
        CMidiProcessorEvent m_Off;
        bool m_bVoice; // it began with a key's start, not with its end or a controller
        long m_lLeft;  // frames
        static constexpr long kUntilKeyIsUp = LONG_MAX;
    };
    struct TController
    {
        CMidiProcessorEvent m_Event; // that moved it last
        int m_iValue = 0, m_iDirection = 0;
        bool m_bMoving = false;
        long m_lTime = 0;
    };

    TMoment MomentOf(CMidiProcessorEvent const& event) const;
    void TakeVoice(CMidiProcessorEvent const& on, int iRange);
    bool MayOverlapSince(long lTime) const;
    TPress TakePress(CMidiProcessorEvent const& off);
    void PlayNoteOn(CMidiProcessorEvent const& event);
    void PlayNoteOff(CMidiProcessorEvent const& event);
    void PlayController(CMidiProcessorEvent event, int iController);
    void RestoreVariables(int iTrigger);
    void Remember(TMoment const& moment);
    bool PlayComponents(TMoment& moment); // false: none takes the event
    bool Triggers(TComponent const& component, TMoment const& moment) const;
    using TGenerators = std::bitset<Instrument::kMaxEntries>; // modifiers that generate the notes, by index
    void PlayGenerated(TComponent const& component, TMoment const& moment);
    void Play(TComponent const& component, TMoment const& moment, TGenerators const& generators = {});
    void SendNote(CMidiProcessorEvent on, TMoment const& moment, int iComponent, double dDelay, double dLength);
    template <class F> void EndNotes(F const& which);
    void SetVariable(size_t uVariable, double dValue);

    double ValueOf(TObservation const& observation, TMoment const& moment) const;
    double Observe(TObservation const& observation, TMoment const& moment) const;
    bool Holds(GenericMapper::BooleanTreeNode const& node, TMoment const& moment);
    bool Applies(GenericMapper const& modifier, TMoment const& moment);
    double ResultOf(GenericMapper const& modifier, TMoment const& moment) const;
    bool IsActive(int iComponent) const;
    bool MayAsk() { return m_lToAsk-- > 0; } // another modifier
    double QuartersPerSecond() const;
    double BeatInBar(double dBeat, int iBeatUnit) const;

    std::vector<TNote> m_vNotes;
    std::vector<int> m_vWereActive;                       // components that the previous note has started
    THistory m_aHistory[1 + InstrumentState::kMaxRanges]; // the first one is of all notes, the others of the ranges
    uint8_t m_aauHeld[16][128];                           // keys that are down: 1 + their range, or kUp
    static constexpr uint8_t kUp = 0xFF;
    int m_iHeld = 0, m_aiHeld[1 + InstrumentState::kMaxRanges]; // how many, in all and by range
    CHeldNotes<TPress, 256> m_Presses;                          // that wait for their end
    TController m_aControllers[kBend + 1];
    int m_iMoving = 0;
    uint64_t m_uPresses = 0;
    // Each component that an event plays asks all modifiers, and where modifiers generate it, each of its notes asks
    // them again: up to 1e9 times in all, which would stop the audio thread for seconds. So an event may ask 2e6 times,
    // the comparisons of conditions included. That is enough for all components to ask all modifiers.
    static constexpr long kMostAsked = 2 * long(Instrument::kMaxEntries * Instrument::kMaxEntries);
    long m_lToAsk = 0;     // how often the present event may still ask
    long m_lTime = 0;      // of the last event
    double m_dLater = 0.0; // milliseconds by which everything that is played now is late
    bool m_bEndAll = false;
};
}
