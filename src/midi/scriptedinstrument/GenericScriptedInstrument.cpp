/*
 * Edits the lists an instrument consists of: ranges, components, variables and the modifiers that
 * refer to them. A component is referred to by its componentNumber, which doesn't depend on its
 * place in the list. A variable is referred to by its row, as kFirstVariable plus the row, or by
 * its name in an observation's constant. So removing or renaming an entry also has to walk through
 * the modifiers and their observations. New ranges, components and variables get their names
 * through MakeUnique.
 */
#include "midi/scriptedinstrument/GenericScriptedInstrument.h"
#include "params/StringMappers.h"
#include "platform/Forever.h"
#include <algorithm>
#include <set>

inline namespace vxdsp {

std::vector<std::string> const& Instrument::NoteNames()
{
    // Built at the first call and shared by all instruments. A name without a space stays whole,
    // since find then answers npos and substr takes everything.
    static const TForever s_vNames = [] {
        CCTRLNoteNumberFormatter formatter(false);
        std::vector<std::string> v(128);
        for (size_t i = 0; i < v.size(); ++i) {
            char ac[32];
            formatter.MakeValueString(ac, sizeof ac, float(i));
            v[i] = std::string(ac).substr(0, std::string(ac).find(' ')); // without its number
        }
        return v;
    }();
    return *s_vNames;
}

// Appends "_1" until the name is free: with "Range" and "Range_1" taken, the answer is
// "Range_1_1". It ends because each try is longer and only finitely many names are taken.
template <class F> static std::string MakeUnique(std::string s, F const& isTaken)
{
    while (isTaken(s))
        s += "_1";
    return s;
}

std::string InstrumentState::getUniqueNewLabel(std::string sLabel, int iRange) const
{
    return MakeUnique(std::move(sLabel), [&](std::string const& s) {
        for (size_t i = 0; i < ranges.size(); ++i)
            if (int(i) != iRange && ranges[i].label == s)
                return true;
        return false;
    });
}

bool InstrumentState::AddRange()
{
    // A new range covers 126 to 127, so a range that reaches 126 would overlap it. Hence a second
    // call in a row fails until the range added first has been moved down.
    if (ranges.size() >= kMaxRanges ||
        std::any_of(ranges.begin(), ranges.end(), [](auto const& range) { return range.highPitch >= 126; }))
        return false;
    const std::string sLabel = getUniqueNewLabel("Range");
    ranges.emplace_back().label = sLabel;
    return true;
}

int InstrumentState::RangeOf(int iPitch) const
{
    // Both limits belong to the range. Where ranges overlap, the first in the list wins.
    for (size_t i = 0; i < ranges.size(); ++i)
        if (iPitch >= ranges[i].lowPitch && iPitch <= ranges[i].highPitch)
            return int(i);
    return -1;
}

static std::vector<std::string> Names(char const* const* ppNames, int iCount) { return { ppNames, ppNames + iCount }; }
std::vector<std::string> TInstrumentContent::GSIComponentData::getComponentTypesThisCanBe() const
{
    return Names(componentTypeNames, kNumTypes);
}
std::vector<std::string> TInstrumentContent::GSIComponentData::componentOfTypeCanBeTriggeredByThese(
    GSIComponentTypes) const
{
    return Names(triggeredByNames, kNumTriggers);
}

// Components

Instrument::GSIComponentData* Instrument::FindComponent(int iNumber)
{
    // The pointer goes into the vector, so adding or removing components makes it invalid.
    const auto it = std::find_if(components.begin(), components.end(),
                                 [=](GSIComponentData const& c) { return c.componentNumber == iNumber; });
    return it == components.end() ? nullptr : &*it;
}

std::string Instrument::UniqueComponentName(std::string sName, int iNumber) const
{
    return MakeUnique(std::move(sName), [&](std::string const& s) {
        return std::any_of(components.begin(), components.end(),
                           [&](GSIComponentData const& c) { return c.componentNumber != iNumber && c.name == s; });
    });
}

int Instrument::FreeComponentNumber() const
{
    // Answers the lowest free number: with 1, 2 and 4 in use it is 3. Numbers start at 1, so 0 can
    // stand for no component, as in UniqueComponentName. The number of a removed component is
    // given out again.
    int i = 1;
    while (FindComponent(i))
        ++i;
    return i;
}

void Instrument::AddComponent()
{
    if (components.size() >= kMaxEntries)
        return;
    GSIComponentData component;
    component.componentNumber = FreeComponentNumber();
    component.name = UniqueComponentName("NewComponent" + std::to_string(component.componentNumber));
    components.push_back(std::move(component));
}

void Instrument::addGeneratedComponent(std::string const& sName, int iNumber)
{
    // Name and number are taken as they are, so the caller has to pass a number that is free:
    // FindComponent stops at the first match.
    GSIComponentData component;
    component.componentNumber = iNumber;
    component.name = sName;
    component.componentTriggeredBy = GSIComponentData::kByGenerated;
    components.push_back(std::move(component));
}

void Instrument::RemoveComponent(int iNumber)
{
    // Whatever is kept by this number has to go too, since FreeComponentNumber may give it to a
    // new component, which would inherit the old rules and modifiers. Modifiers that have it only
    // among their further components stay and just lose that entry.
    std::erase_if(components, [=](GSIComponentData const& c) { return c.componentNumber == iNumber; });
    articulationMatrix.erase(iNumber);
    std::erase_if(modifiers, [=](auto const& p) { return p->firstComponentToModify == iNumber; });
    for (auto const& pModifier : modifiers)
        std::erase(pModifier->moreComponentsToModify, iNumber);
    ForEachObservation([=](GenericMapper::Observation& o) {
        if (o.componentToObserve == iNumber)
            o.componentToObserve = 0;
    });
}

RulesForAComponent const* Instrument::FindRules(int iComponent) const
{
    const auto it = articulationMatrix.find(iComponent);
    return it == articulationMatrix.end() ? nullptr : &it->second;
}

bool Instrument::IsGenerated(int iComponent) const
{
    return std::any_of(modifiers.begin(), modifiers.end(), [=](auto const& p) { return p->Generates(iComponent); });
}

bool TInstrumentContent::HasGeneratingCopies() const
{
    std::set<int> generated;
    return std::any_of(modifiers.begin(), modifiers.end(), [&](auto const& p) {
        // The insertion fails when an earlier generating modifier already entered the same first
        // component.
        return p->generates && !generated.insert(p->firstComponentToModify).second;
    });
}

std::string GenericScriptedInstrument::getComponentNameForNumber(int iNumber,
                                                                 std::vector<GSIComponentData> const& v) const
{
    const auto it = std::find_if(v.begin(), v.end(), [=](auto const& c) { return c.componentNumber == iNumber; });
    return it == v.end() ? "" : it->name;
}
int GenericScriptedInstrument::getComponentNumberForName(std::string const& sName,
                                                         std::vector<GSIComponentData> const& v) const
{
    const auto it = std::find_if(v.begin(), v.end(), [&](auto const& c) { return c.name == sName; });
    return it == v.end() ? 0 : it->componentNumber;
}

// Variables

GSIVariable const* Instrument::FindVariable(std::string const& sName) const
{
    const auto it = std::find_if(variables.begin(), variables.end(), [&](auto const& v) { return v.name == sName; });
    return it == variables.end() ? nullptr : &*it;
}

std::string Instrument::getUniqueVariableName(std::string sName, long lRow) const
{
    return MakeUnique(std::move(sName), [&](std::string const& s) {
        GSIVariable const* const p = FindVariable(s);
        // A variable's row is its distance from the start of the vector. The row lRow may keep its
        // name, and -1 matches no row. Built-in names are refused only where no variable has the
        // name already.
        return p ? p - variables.data() != lRow : GenericMapper::IsBuiltIn(s);
    });
}

void Instrument::AddVariable()
{
    if (variables.size() >= kMaxEntries)
        return;
    GSIVariable variable;
    variable.name = getUniqueVariableName("Variable1");
    variables.push_back(std::move(variable));
}

void Instrument::RenameVariable(size_t uRow, std::string const& sName)
{
    using Unit = GenericMapper::Unit;
    // Constants name a variable by text and have to follow the new name. References by number stay
    // right, because the row doesn't change.
    const std::string sOld = std::exchange(variables[uRow].name, sName);
    ForEachObservation([&](GenericMapper::Observation& o) {
        if (o.constantValue.kind == Unit::kText && o.constantValue.text == sOld)
            o.constantValue.text = sName;
    });
}

// References by number to later variables are kept. Modifiers that changed this variable are switched off.
void Instrument::RemoveVariable(size_t uRow)
{
    const std::string sName = variables[uRow].name;
    const int iNumber = GenericMapper::kFirstVariable + int(uRow);
    variables.erase(variables.begin() + long(uRow));
    ForEachObservation([&](GenericMapper::Observation& o) {
        if (o.constantValue.kind == GenericMapper::Unit::kText && o.constantValue.text == sName)
            o.switchPercentChanceVariable();
        if (o.observationType == iNumber)
            o.setObservationType(GenericMapper::Observation::kConstantValue);
        // Subtracts 1 where the comparison is true: after row 1 is removed, kFirstVariable + 3
        // becomes kFirstVariable + 2. Built-in types lie below kFirstVariable and don't move. The
        // removed variable's own number must have been replaced before this.
        o.observationType -= o.observationType > iNumber;
    });
    for (auto const& pModifier : modifiers) {
        if (pModifier->modifyMode == iNumber) {
            pModifier->setModifyMode(GenericMapper::kVelocity);
            pModifier->enabled = false;
        }
        pModifier->modifyMode -= pModifier->modifyMode > iNumber;
    }
}
}
