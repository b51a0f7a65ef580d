// What editors ask for. Each command says what its two arguments point to; one that it doesn't need may be anything.
#include "midi/scriptedinstrument/MidiGenericScriptedInstrumentShell.h"
#include "platform/FileTools.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <sstream>

// Carries out what editors ask for: a command and two untyped pointers come in, and the
// instrument, its modifiers or the sustain setting change. Presets are handled first, as they lock
// only for short stretches themselves; the other commands take the script lock and go through
// Change, which hands them on by subject. What comes back is a set of flags that tells
// UpdateFromUI whether playing must start afresh and whether the controllers must be rebuilt or
// only show new values. Rebuilding happens under the lock, telling others about it after the lock
// is released.
inline namespace vxdsp {

using CShell = CMidiGenericScriptedInstrumentShell;
using M = GenericMapper;
using TComponent = Instrument::GSIComponentData;

// The cast checks nothing, so the argument must point to exactly the type that the command's
// comment names. A pointer to a float where a double is read would yield garbage.
template <class T> static T& As(void* p) { return *static_cast<T*>(p); }
static int IntAt(void* p) { return As<int32_t>(p); }
static std::string const& TextAt(void* p) { return As<std::string>(p); }
// Gives null for a row that isn't there, so callers can pass an editor's number unchecked. The
// size is converted to long, not the row to unsigned, so that -1 stays below 0. The pointer holds
// only until the vector grows or shrinks.
template <class T> static T* EntryAt(std::vector<T>& v, long l)
{
    return l >= 0 && l < long(v.size()) ? &v[l] : nullptr;
}

// Presets

std::string CShell::PresetText()
{
    {
        // The lock ends with this inner block, so building the text doesn't hold it.
        const CScriptLock lock(*this);
        m_pProcessor->CallParameterChanged(); // automation that no block has taken yet
    }
    std::ostringstream text;
    // The instrument goes first and the sustain setting after it in the same stream; LoadPreset
    // reads them back in this order.
    GetInstrument().savePreset(text);
    Engine().sustainModule.save(text);
    return text.str();
}

// Reads everything into local objects before it touches the instrument, so a text that can't be
// read leaves the present one playing as it was. Only a successful load marks the setting as
// changed.
bool CShell::LoadPreset(std::string const& sText)
{
    std::istringstream text(sText);
    TInstrumentContent content;
    const int iVersion = GetInstrument().readPreset(text, content);
    if (iVersion == GenericScriptedInstrument::kUnreadable) {
        SystemLog(1, "A scripted instrument's preset can't be read");
        return false;
    }
    // Starts as not inverted. A preset from before kWithSustain, or one where the sustain part
    // isn't found, therefore loads with this default and doesn't inherit the inversion of the
    // preset that it replaces.
    SustainModule sustain;
    if (iVersion >= GenericScriptedInstrument::kWithSustain)
        sustain.load(text);
    { // the lock is for the exchange alone: the old content is freed later
        const CScriptLock lock(*this);
        // The cast limits the exchange to the TInstrumentContent part; what the instrument has
        // beyond it stays. Afterwards the local object owns the old content.
        std::swap(static_cast<TInstrumentContent&>(GetInstrument()), content);
        Engine().sustainModule = sustain;
        // Has to follow the exchange: the variables that go back to their defaults are then the
        // new ones. Notes that still sound came from the old components, and the reset ends them
        // with the next block.
        Engine().resetState();
        CreateUserFacingControllersFromGSIVariables();
    }
    TellNewControllers();
    SetSettingDirty(true);
    return true;
}

bool CShell::UpdateFromUI(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    // These return before the lock below is taken. LoadPreset and PresetText lock for themselves,
    // and reading or writing a file may take long. They are also the commands whose failure is
    // reported; those that go through Change give true even if they were ignored.
    switch (eSetting) {    // files, while the audio thread goes on
    case LoadPresetFile: { // second: its path
        std::string sText;
        // If the file can't be read, LoadPreset isn't called and the instrument stays as it is.
        return ReadFileContent(TextAt(pSecond), sText) && LoadPreset(sText);
    }
    case LoadPresetText: return LoadPreset(TextAt(pSecond));
    case SavePresetFile: return ReplaceFileContent(TextAt(pSecond), PresetText());
    case SavePresetText: // second: an output string stream
        As<std::ostringstream>(pSecond) << PresetText();
        return true;
    default: break;
    }
    // Declared outside the block because the flags are needed again after the lock is released.
    unsigned uNews;
    {
        const CScriptLock lock(*this);
        // This must come before the change. Parameters are numbered by the variables that the user
        // sees: of three, numbered 0 to 2, removing the first turns 2 into 1, and a value still
        // waiting for 1 would then reach the wrong variable.
        m_pProcessor->CallParameterChanged(); // the parameters may get other numbers
        uNews = Change(eSetting, pFirst, pSecond);
        // Set when components or their types and triggers may have changed, so that nothing goes
        // on sounding or waiting on the strength of the old setup.
        if (uNews & kSetup)
            Engine().resetState();
        if (uNews & kControllers)
            CreateUserFacingControllersFromGSIVariables();
    }
    // New controllers take precedence over new values, so at most one of the two calls is made.
    if (uNews & kControllers)
        TellNewControllers();
    else if (uNews & kValues)
        UpdateUserFacingControllers();
    // That command only fills in a text for the caller. The others mark the setting as changed
    // even when they had no effect, for example because a row didn't exist.
    if (eSetting != ImportVariablesHeader)
        SetSettingDirty(true);
    return true;
}

// Expects the lock to be held. It returns the flags of what the caller must still do; a command
// that isn't listed does nothing.
unsigned CShell::Change(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    switch (eSetting) {
    case AddComponent:
    case RenameComponent:
    case ComponentType:
    case ComponentControlType:
    case ComponentTrackMovement:
    case ComponentTriggeredBy:
    case RemoveComponent:
    case ComponentEnable:
    case ComponentRuleFlag: return ChangeComponent(eSetting, pFirst, pSecond);

    case AddPitchRange:
    case RemovePitchRange:
    case PolyphonyMode:
    case PitchRangeBound:
    case RangePitchOffset:
    case RangeLabel:
    case PitchRemappingMode:
    case PedalInversion: return ChangeRange(eSetting, pFirst, pSecond);

    case AddModifier: { // second: int, the component that it changes
        auto& vModifiers = GetInstrument().modifiers;
        // A full list ignores the request silently. The limit matters to the processor, too: its
        // TGenerators has one bit for each modifier index below kMaxEntries.
        if (vModifiers.size() < Instrument::kMaxEntries) {
            vModifiers.push_back(std::make_unique<M>(GetInstrument()));
            vModifiers.back()->firstComponentToModify = IntAt(pSecond);
        }
        return kNothing;
    }
    case ComponentToModify: // first: TSlot; second: GenericMapper
        As<M>(pSecond).setComponentToModify(As<TSlot>(pFirst).m_iComponent, As<TSlot>(pFirst).m_iSlot, false);
        return kNothing;
    case AddComponentToModify: { // second: GenericMapper
        M& mapper = As<M>(pSecond);
        // Counts the first component as well, so a modifier has at most as many rows as there are
        // components when a row is added: with three components, two further rows can be added to
        // the first.
        if (mapper.moreComponentsToModify.size() + 1 < GetInstrument().components.size())
            mapper.moreComponentsToModify.push_back(0);
        return kNothing;
    }
    case RemoveComponentToModify: { // first: int, its row; second: GenericMapper. The first one stays.
        auto& v = As<M>(pSecond).moreComponentsToModify;
        // Row 0 is the first component, which is stored apart, so row 3 is index 2 here. Row 0
        // becomes -1, which EntryAt refuses.
        if (const long l = IntAt(pFirst) - 1L; EntryAt(v, l))
            v.erase(v.begin() + l);
        return kNothing;
    }
    case GenerateInputEvent: { // second: GenericMapper
        Instrument& instrument = GetInstrument();
        // Checked before the mapper is touched, so that a full instrument doesn't leave it
        // pointing at a component that was never added.
        if (instrument.components.size() >= Instrument::kMaxEntries)
            return kNothing;
        M& mapper = As<M>(pSecond);
        // Has to precede the next statement, which adds the component under the number that the
        // mapper holds after this call.
        mapper.setComponentToModify(0, 0, true);
        instrument.addGeneratedComponent(instrument.UniqueComponentName("GeneratedInputEvent"),
                                         mapper.firstComponentToModify);
        return kSetup;
    }

    case BooleanNodeType: // first: int; second: BooleanTreeNode
        As<M::BooleanTreeNode>(pSecond).changeNodeType(IntAt(pFirst));
        return kNothing;
    case BooleanComparator: // first: int; second: a node's comparator
        // Numbers beyond the last comparator become kNoComparison, negative ones become 0.
        As<int>(pSecond) = std::clamp(IntAt(pFirst), 0, int(M::BooleanTreeNode::kNoComparison));
        return kNothing;

    case ObservationType:
    case ObservationComponent:
    case ObservationAbsolute:
    case ObservationNot:
    case ObservationBeatUnit:
    case ObservationRange:
    case ObservationPercentChanceVariable:
    case ObservationSubsetting:
    case UnitDisplayOption:
    case UnitValue: return ChangeObservation(eSetting, pFirst, pSecond);

    case FunctionType:
    case FunctionInverse:
    case FunctionOutputLow:
    case FunctionOutputHigh:
    case FunctionInputLow:
    case FunctionInputHigh:
    case FunctionCurveBend:
    case FunctionTablePoint: // second: a pointer to the function
        // The argument points to a pointer, hence the star: one level more than for observations
        // and nodes, which are pointed to directly.
        return ChangeFunction(eSetting, *As<M::GenericMappingFunction*>(pSecond), pFirst);

    case VariableName:
    case VariableType:
    case VariableInitValue:
    case VariableTriggeredBy:
    case VariableUpdateMode:
    case VariableUserFacing:
    case AddVariable:
    case RemoveVariable: return ChangeVariable(eSetting, pFirst, pSecond);

    case RemoveModifier:
    case DuplicateModifier:
    case ModifierCondition:
    case ModifierEnabled:
    case ImportVariablesHeader:
    case ImportVariableValues:
    case ClearImportTree:
    case ModifierSubsetting:
    case BeginLatticeImport:
    case EndLatticeImport:
    case LatticeDataRow:
    case AddInputObservation:
    case RemoveInputObservation:
    case AddFunction:
    case RemoveFunction:
    case ModifyMode:
    case ModifierIsOffset:
    case AndTopLevel:
    case OrTopLevel:
    case ModifierExpanded: { // second: int, the modifier's index
        // The check here is what lets ChangeModifier use the mapper, and the index in the second
        // argument, without testing them again.
        auto* const pp = EntryAt(GetInstrument().modifiers, IntAt(pSecond));
        return pp ? ChangeModifier(eSetting, pp->get(), pFirst, pSecond) : unsigned(kNothing);
    }
    default: return kNothing;
    }
}

unsigned CShell::ChangeComponent(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    // The commands up to the end of the first switch find what they need by themselves; the later
    // ones share the search for a component by its number, which is not its row.
    Instrument& instrument = GetInstrument();
    switch (eSetting) {
    case AddComponent: instrument.AddComponent(); return kSetup;
    case RemoveComponent: { // second: int, its row
        TComponent const* const p = EntryAt(instrument.components, IntAt(pSecond));
        if (p)
            instrument.RemoveComponent(p->componentNumber);
        return p ? kSetup : kNothing;
    }
    case ComponentEnable: { // first: TComponentSwitch; second: float
        auto const& which = As<TComponentSwitch>(pFirst);
        // 0 is the mute switch and 1 the one for being enabled by default; any other number
        // changes nothing.
        if (which.m_iWhich == 0 || which.m_iWhich == 1) {
            RulesForAComponent& rules = instrument.articulationMatrix[which.m_iComponent];
            (which.m_iWhich ? rules.defaultEnabled : rules.muted) = As<float>(pSecond) != 0.0f;
        }
        return kNothing;
    }
    case ComponentRuleFlag: { // first: TRuleSwitch; second: TRuleKey
        auto const& which = As<TRuleSwitch>(pFirst);
        auto const& key = As<TRuleKey>(pSecond);
        auto& entries = instrument.articulationMatrix[key.m_iComponent].entries;
        // The limit holds for new keys only, so existing rules can still be changed when the table
        // is full. 1 sets plays and 2 sets silent. Switching a flag off keeps the entry, which
        // goes on counting towards the limit.
        if ((which.m_iWhich == 1 || which.m_iWhich == 2) &&
            (entries.count(key.m_sKey) || entries.size() < Instrument::kMaxEntries))
            (which.m_iWhich == 1 ? entries[key.m_sKey].plays : entries[key.m_sKey].silent) = which.m_bOn;
        return kNothing;
    }
    default: break;
    }
    TComponent* const p = instrument.FindComponent(IntAt(pFirst)); // first: int, its number
    if (!p)
        return eSetting == ComponentType || eSetting == ComponentTriggeredBy ? kSetup : kNothing;
    switch (eSetting) {
    case RenameComponent: p->name = TextAt(pSecond); return kNothing;
    case ComponentType: // second: text
        // The position of the name is cast to the enum, so the names must stand in the order of
        // the enum's values. The same goes for the triggers below.
        p->setComponentType(TComponent::GSIComponentTypes(IndexOfName(p->componentTypeNames, TextAt(pSecond))));
        return kSetup;
    case ComponentTriggeredBy: // second: text
        p->setComponentTriggeredBy(
            TComponent::GSIComponentTriggeredByTypes(IndexOfName(p->triggeredByNames, TextAt(pSecond))));
        return kSetup;
    case ComponentControlType: // second: int, 0 pitch bend, else a controller
        // Exactly one of the two flags is set afterwards. 0 and below choose the pitch bend, 64
        // chooses controller 64, and 200 is cut to 127. Controller 0 can't be chosen here, and
        // with the pitch bend the old ccNumber is kept.
        p->triggeredByPitchBend = IntAt(pSecond) <= 0;
        p->triggeredByCC = !p->triggeredByPitchBend;
        if (p->triggeredByCC)
            p->ccNumber = std::min(IntAt(pSecond), 127);
        return kNothing;
    default: // ComponentTrackMovement, second: bool
        p->tracksIncreasingMovement = As<bool>(pSecond);
        return kNothing;
    }
}

unsigned CShell::ChangeRange(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    // None of the commands here asks for a reset, so notes go on sounding while ranges and modes
    // change.
    InstrumentState& state = GetInstrument().state;
    switch (eSetting) {
    case AddPitchRange: state.AddRange(); return kNothing;
    case RemovePitchRange: // second: int, its index
        if (EntryAt(state.ranges, IntAt(pSecond)))
            state.ranges.erase(state.ranges.begin() + IntAt(pSecond));
        return kNothing;
    case PolyphonyMode: // second: int, the tag of its button
        // The tags run against the modes: 0 is kPolyphonic itself, 2 is kPolyphonic - 2. Other
        // tags are ignored, not clamped.
        if (IntAt(pSecond) >= 0 && IntAt(pSecond) <= 2)
            state.polyphonyMode = InstrumentState::kPolyphonic - IntAt(pSecond);
        return kNothing;
    case PitchRangeBound: // first: TRangeEdge; second: int
        if (MonophonicRange* const p = EntryAt(state.ranges, As<TRangeEdge>(pFirst).m_iRange)) {
            // Moving either edge drops the offset, so an editor that sets both must send the
            // bounds first and RangePitchOffset after them.
            p->pitchOffset = 0;
            (As<TRangeEdge>(pFirst).m_bLow ? p->lowPitch : p->highPitch) = std::clamp(IntAt(pSecond), 0, 127);
        }
        return kNothing;
    case RangePitchOffset: // first: int; second: int, the range
        if (MonophonicRange* const p = EntryAt(state.ranges, IntAt(pSecond)))
            p->pitchOffset = std::clamp(IntAt(pFirst), -127, 127);
        return kNothing;
    case RangeLabel: // first: text; second: int, the range
        if (MonophonicRange* const p = EntryAt(state.ranges, IntAt(pSecond)))
            p->label = TextAt(pFirst);
        return kNothing;
    case PitchRemappingMode: // second: int
        state.pitchRemappingMode = std::clamp(IntAt(pSecond), 0, int(InstrumentState::kObserveTranslated));
        return kNothing;
    default: // PedalInversion, second: bool
        // The inversion belongs to the processor and not to the instrument's state, which is why
        // presets save and load it separately.
        As<bool>(pSecond) ? Engine().sustainModule.initializeSustainOn()
                          : Engine().sustainModule.initializeSustainOff();
        return kNothing;
    }
}

unsigned CShell::ChangeModifier(GenericInstrumentSetting eSetting, M* pMapper, void* pFirst, void* pSecond)
{
    M& mapper = *pMapper;
    Instrument& instrument = GetInstrument();
    switch (eSetting) {
    case RemoveModifier:
        // For a modifier that generates a component, the flag is cleared first so that IsGenerated
        // tells whether another one still generates it. If none does, removing the component takes
        // its modifiers along, this one included, so the function must return without touching the
        // mapper or erasing at the old index. If a copy remains, only this modifier is erased
        // below.
        if (const int iGenerated = mapper.generates ? mapper.firstComponentToModify : 0; iGenerated) {
            mapper.generates = false;
            if (!instrument.IsGenerated(iGenerated)) { // then its component goes, too, with its modifiers
                instrument.RemoveComponent(iGenerated);
                return kSetup;
            }
        }
        // This destroys the mapper, so nothing may use it afterwards.
        instrument.modifiers.erase(instrument.modifiers.begin() + IntAt(pSecond));
        return kNothing;
    case DuplicateModifier:
        // Asked before the copy is added, since the new copy might count as one of the generating
        // copies. The flag can only stay or be cleared here; it is never set.
        instrument.copiesShareEvent = instrument.copiesShareEvent && instrument.HasGeneratingCopies();
        // The list holds pointers, so growing it doesn't move the mapper that is being copied.
        if (instrument.modifiers.size() < Instrument::kMaxEntries)
            instrument.modifiers.push_back(std::make_unique<M>(mapper));
        return kNothing;
    case ModifierCondition: // first: bool
        As<bool>(pFirst) ? mapper.useConditionalAndResetSentence() : mapper.dontUseConditional();
        return kNothing;
    case ModifierEnabled: mapper.enabled = As<bool>(pFirst); return kNothing;
    case ImportVariablesHeader: // first: the text that it becomes
        As<std::string>(pFirst) = mapper.booleanSentence.getImportVariablesHeader();
        return kNothing;
    // Both pointers in the TImport are followed unchecked; the outcome goes back to the caller
    // through m_pDone.
    case ImportVariableValues: // first: TImport
        *As<TImport>(pFirst).m_pDone = mapper.importVariableValuesAndAddToImportTree(*As<TImport>(pFirst).m_pValues);
        return kNothing;
    case ClearImportTree: mapper.ClearImportTree(); return kNothing;
    case ModifierSubsetting: // first: TSubsetting
        mapper.setSubsetting(M::Subsetting(As<TSubsetting>(pFirst).m_iSubsetting), As<TSubsetting>(pFirst).m_dValue);
        return kNothing;
    case BeginLatticeImport: // first: TLatticeSize
        // A negative number of rows is raised to 0 before the conversion, as size_t would turn -1
        // into an enormous size. An import sends this first, then its rows, then EndLatticeImport.
        mapper.ResizeLattice(As<TLatticeSize>(pFirst).m_iInputs, size_t(std::max(As<TLatticeSize>(pFirst).m_iRows, 0)));
        return kNothing;
    case LatticeDataRow: // first: CLattice::TRow
        // Rows are dropped unless the first function is of the lattice type, so that type must be
        // set before the import. Taking the front needs at least one function, which
        // RemoveFunction preserves.
        if (mapper.functions.front().functionType == M::kImportLattice)
            mapper.lattice.AddRow(As<CLattice::TRow>(pFirst));
        return kNothing;
    // The argument is an output here: it is overwritten with the result.
    case EndLatticeImport: As<bool>(pFirst) = mapper.lattice.Finish(); return kNothing; // first: whether it is a grid
    case AddInputObservation: mapper.AddInputObservation(); return kNothing;
    case RemoveInputObservation: // first: int, its row; the first one stays
        if (const long l = IntAt(pFirst) - 1L; EntryAt(mapper.inputObservations, l)) {
            mapper.inputObservations.erase(mapper.inputObservations.begin() + l);
            // The vector lacks the first observation, hence the 1: with three inputs it holds two,
            // and after removing one the lattice is sized for 2 inputs and no rows.
            mapper.ResizeLattice(int(mapper.inputObservations.size()) + 1, 0);
        }
        return kNothing;
    case AddFunction: mapper.AddFunction(); return kNothing;
    case RemoveFunction: // first: int, its index; one stays
        // Requires two functions before removing one, so the list never becomes empty here.
        if (mapper.functions.size() >= 2 && EntryAt(mapper.functions, IntAt(pFirst)))
            mapper.functions.erase(mapper.functions.begin() + IntAt(pFirst));
        return kNothing;
    case ModifyMode: mapper.setModifyMode(mapper.getModifyModeForString(TextAt(pFirst))); return kNothing;
    case ModifierIsOffset: mapper.changeIsOffset(As<bool>(pFirst)); return kNothing;
    case AndTopLevel: mapper.andTopLevel(); return kNothing;
    case OrTopLevel: mapper.orTopLevel(); return kNothing;
    default: // ModifierExpanded, first: bool
        mapper.expanded = As<bool>(pFirst);
        return kNothing;
    }
}

// The second argument is the observation, or the unit
unsigned CShell::ChangeObservation(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    // Both unit commands must be dealt with before the cast to Observation further down, because
    // their second argument is a Unit.
    if (eSetting == UnitDisplayOption) { // first: text
        M::Unit& unit = As<M::Unit>(pSecond);
        // Units of text keep the chosen option as it is; for others it is converted to a number.
        if (unit.kind == M::Unit::kText)
            unit.text = TextAt(pFirst);
        else
            unit.value = unit.getValueForDisplayOption(TextAt(pFirst));
        return kNothing;
    }
    if (eSetting == UnitValue) { // first: float
        As<M::Unit>(pSecond).value = double(As<float>(pFirst));
        return kNothing;
    }
    M::Observation& o = As<M::Observation>(pSecond);
    switch (eSetting) {
    case ObservationType: o.setObservationType(o.getObservationTypeForString(TextAt(pFirst))); break;
    case ObservationComponent: o.componentToObserve = IntAt(pFirst); break;
    case ObservationAbsolute: o.absoluteValue = As<bool>(pFirst); break;
    case ObservationNot: o.negate = As<bool>(pFirst); break;
    case ObservationRange: o.rangeIsGlobal = As<bool>(pFirst); break;
    case ObservationPercentChanceVariable: o.switchPercentChanceVariable(); break;
    case ObservationSubsetting: // first: TSubsetting
        o.setSubsetting(M::Subsetting(As<TSubsetting>(pFirst).m_iSubsetting), As<TSubsetting>(pFirst).m_dValue);
        break;
    default: o.setBeatUnit(IntAt(pFirst)); break; // ObservationBeatUnit, first: int
    }
    return kNothing;
}

unsigned CShell::ChangeFunction(GenericInstrumentSetting eSetting, M::GenericMappingFunction& function, void* pFirst)
{
    M& mapper = *function.mapper;
    // The mapper's setters find the function by its index, while the inversion and the bend are
    // set on the function directly.
    const int iFunction = function.Index();
    switch (eSetting) {
    case FunctionType: // first: text
        mapper.setMappingFunction(M::GenericMappingFunction::getFunctionTypeForString(TextAt(pFirst)), iFunction);
        break;
    case FunctionInverse: function.inverse = As<bool>(pFirst); break;
    case FunctionOutputLow: mapper.changeOutputRangeLow(As<double>(pFirst), iFunction); break;
    case FunctionOutputHigh: mapper.changeOutputRangeHigh(As<double>(pFirst), iFunction); break;
    case FunctionInputLow: mapper.changeInputRangeLow(As<double>(pFirst), iFunction); break;
    case FunctionInputHigh: mapper.changeInputRangeHigh(As<double>(pFirst), iFunction); break;
    // A float, whereas the ranges above are read as doubles; the editor must pass the matching
    // width.
    case FunctionCurveBend: function.curveBend = As<float>(pFirst); break;
    default: // FunctionTablePoint, first: TPoint
        // Points are accepted only for the two types that are checked here; for other functions
        // the request is ignored.
        if (function.functionType == M::kUser || function.functionType == M::kImportCSV)
            function.table.changeOrAddEntry({ As<TPoint>(pFirst).first, float(As<TPoint>(pFirst).second) }, true);
        break;
    }
    return kNothing;
}

unsigned CShell::ChangeVariable(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond)
{
    Instrument& instrument = GetInstrument();
    // Handled before the row is read, because this command doesn't need its second argument, which
    // may then point nowhere.
    if (eSetting == AddVariable) {
        instrument.AddVariable();
        return kControllers;
    }
    const int iRow = IntAt(pSecond); // second: int, its row
    // The pointer is into the vector, so RemoveVariable returns at once and doesn't use it again.
    GSIVariable* const p = EntryAt(instrument.variables, iRow);
    if (!p)
        return kNothing;
    switch (eSetting) {
    case RemoveVariable: instrument.RemoveVariable(size_t(iRow)); return kControllers;
    case VariableName: { // first: a text, which becomes the name that it gets
        std::string& sName = As<std::string>(pFirst);
        // The caller's text is overwritten with the name that was really given, which may differ
        // from the one asked for. Controllers are rebuilt only if the user sees this variable.
        sName = instrument.getUniqueVariableName(sName, iRow);
        instrument.RenameVariable(size_t(iRow), sName);
        return p->userFacing ? kControllers : kNothing;
    }
    case VariableType: p->type = IndexOfName(p->typeNames, TextAt(pFirst)); return kNothing;
    case VariableTriggeredBy: p->triggeredBy = IndexOfName(p->triggeredByNames, TextAt(pFirst)); return kNothing;
    case VariableUpdateMode: p->updateMode = IndexOfName(p->updateModeNames, TextAt(pFirst)); return kNothing;
    // The set of controllers stays the same, so showing the new value is enough.
    case VariableInitValue: p->SetValue(As<double>(pFirst)); return kValues;
    default: // VariableUserFacing, first: bool
        // Changes how many parameters there are and how they are numbered, so the controllers are
        // rebuilt.
        p->userFacing = As<bool>(pFirst);
        return kControllers;
    }
}
}
