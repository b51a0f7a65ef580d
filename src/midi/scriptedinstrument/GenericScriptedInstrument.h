#pragma once
#include "midi/scriptedinstrument/GenericMapper.h"
#include "platform/Shared.h"
#include <functional>
#include <sstream>

inline namespace vxdsp {

// A value that modifiers observe and change. Notes bring it back to its default, unless it holds its value.
struct GSIVariable
{
    static constexpr char const* typeNames[] = { "Number", "Boolean" };
    static constexpr char const* triggeredByNames[] = { "Note On", "Note Off" };
    static constexpr char const* updateModeNames[] = { "Reset to Default Value", "Hold Value" };
    enum EType : int { kNumber, kBoolean };

    void SetValue(double d) { initValue = currentValue = heldValue = d; }

    std::string name;
    int type = kNumber;
    bool userFacing = false; // a parameter of the plug-in
    int triggeredBy = 0, updateMode = 0;
    // Changed under the script lock; the main thread also reads them without it
    TShared<double> initValue, currentValue, heldValue;
    double previousValue = 0.0;     // before the last start or end of a note
    TShared<bool> changed{ false }; // by the engine, since this flag was last taken
};

// A range of notes, which share one voice with kMonophonicPerRange
struct MonophonicRange
{
    int lowPitch = 126, highPitch = 127;
    int pitchOffset = 0; // semitones
    std::string label;
};

struct InstrumentState
{
    enum EPolyphony : int { kMonophonicPerRange, kMonophonic, kPolyphonic };
    // What a range's offset moves: notes, or only what modifiers see
    enum ERemapping : int { kPlayTranslated, kObserveTranslated };

    static constexpr size_t kMaxRanges = 128;

    // Answers a label that no other range has; the range iRange may keep its own
    std::string getUniqueNewLabel(std::string sLabel, int iRange = -1) const;
    bool AddRange();               // false while the highest notes are taken
    int RangeOf(int iPitch) const; // -1: none

    int polyphonyMode = kPolyphonic;
    std::vector<MonophonicRange> ranges;
    int pitchRemappingMode = kPlayTranslated;
};

// When a component plays. An event addresses a component by its articulation, which is the component's number.
struct RulesForAComponent
{
    struct RuleEntry
    {
        bool plays = false, silent = false;
    };
    std::map<std::string, RuleEntry, std::less<>> entries; // by articulation, as a number's text
    bool defaultEnabled = false, muted = false;
};

// What a preset holds
struct TInstrumentContent
{
    // A layer of the sound
    struct GSIComponentData
    {
        enum GSIComponentTypes : int { kNoteOn, kNoteOnOneShot, kNoteOffOneShot, kCC, kPitchBend, kNumTypes };
        enum GSIComponentTriggeredByTypes : int {
            kByNoteEvent, kByNoteOn, kByNoteOff, kByPortamento, kByCC, kByPitchBend, kByMovementStart, kByMovementStop,
            kByGenerated, kNumTriggers
        };
        static constexpr char const* componentTypeNames[kNumTypes] = { "Note On", "Note On One-Shot",
                                                                       "Note Off One-Shot", "CC", "Pitch Bend" };
        static constexpr char const* triggeredByNames[kNumTriggers] = {
            "Note Event", "Note On",    "Note Off",
            "Portamento", "CC",         "Pitch Bend",
            "Control Started Moving",   "Control Stopped Moving", "Generated"
        };
        void setComponentType(GSIComponentTypes e) { componentType = e; }
        void setComponentTriggeredBy(GSIComponentTriggeredByTypes e) { componentTriggeredBy = e; }
        std::vector<std::string> getComponentTypesThisCanBe() const;
        std::vector<std::string> componentOfTypeCanBeTriggeredByThese(GSIComponentTypes) const;

        std::string name;
        int componentNumber = 0; // its identity, and the articulation that it plays
        bool tracksIncreasingMovement = true, triggeredByCC = false, triggeredByPitchBend = false;
        int ccNumber = 1;
        GSIComponentTriggeredByTypes componentTriggeredBy = kByNoteEvent;
        GSIComponentTypes componentType = kNoteOn;
    };

    std::map<int, RulesForAComponent> articulationMatrix; // by component
    InstrumentState state;
    std::vector<std::unique_ptr<GenericMapper>> modifiers;
    std::vector<GSIComponentData> components;
    std::vector<GSIVariable> variables;
    // Modifiers that generate the same component make one note together. Older presets need that, because they may set
    // its pitch in one modifier and its velocity in the other.
    bool copiesShareEvent = false;

    bool HasGeneratingCopies() const; // several modifiers generate the same component
};

class Instrument : public TInstrumentContent
{
public:
    static constexpr size_t kMaxEntries = 1000; // components, modifiers, variables

    Instrument() = default;
    Instrument(const Instrument&) = delete;
    static std::vector<std::string> const& NoteNames(); // of all 128

    std::string getUniqueVariableName(std::string sName, long lRow = -1) const; // the row may keep its own
    std::string UniqueComponentName(std::string sName, int iNumber = 0) const;  // so may the component
    int FreeComponentNumber() const;
    void AddComponent();
    void addGeneratedComponent(std::string const& sName, int iNumber);
    void RemoveComponent(int iNumber); // and the modifiers whose first component it is
    void AddVariable();
    void RemoveVariable(size_t uRow);
    void RenameVariable(size_t uRow, std::string const& sName);
    GSIComponentData* FindComponent(int iNumber);
    GSIComponentData const* FindComponent(int iNumber) const
    {
        return const_cast<Instrument*>(this)->FindComponent(iNumber);
    }
    RulesForAComponent const* FindRules(int iComponent) const;       // null: it has the defaults
    bool IsGenerated(int iComponent) const;                          // a modifier plays it
    GSIVariable const* FindVariable(std::string const& sName) const; // null: none

    std::vector<std::string> const& noteNames = NoteNames();

private:
    template <class F> void ForEachObservation(F const& f)
    {
        for (auto const& pModifier : modifiers)
            pModifier->ForEachObservation(f);
    }
};

class GenericScriptedInstrument final : public Instrument
{
public:
    // kCopiesApart is for presets in which modifiers that generate the same component make notes of their own
    // (copiesShareEvent is false). Others keep the version before, so that older versions can read them.
    enum SaveVersions : int { kUnreadable, kWithoutSustain, kWithSustain, kCopiesApart };

    // "" and 0 when there is none
    std::string getComponentNameForNumber(int iNumber, std::vector<GSIComponentData> const& vComponents) const;
    int getComponentNumberForName(std::string const& sName, std::vector<GSIComponentData> const& vComponents) const;

    void savePreset(std::ostringstream& text) const;
    // Reads into new content, whose modifiers refer to this instrument; the instrument itself doesn't change. Answers
    // the version, or kUnreadable.
    int readPreset(std::istringstream& text, TInstrumentContent& content);
};

// The position of a text in a list of names; the first one's when it isn't there
template <size_t N> int IndexOfName(char const* const (&apNames)[N], std::string const& sName)
{
    for (size_t i = 0; i < N; ++i)
        if (sName == apNames[i])
            return int(i);
    return 0;
}
}
