// What modifiers observe, and conditions made of it
#include "midi/scriptedinstrument/GenericScriptedInstrument.h"
#include "params/NumberText.h"
#include <algorithm>
#include <cmath>
#include <tuple>

// Turns observations, conditions and modify modes into text and back, and keeps the ranges and
// units around them in step. Two tables, indexed by type and by mode, supply names, units and
// expected ranges; numbers from kFirstVariable up stand for the instrument's variables by
// position. A change of an observation's type flows from the observation to its mapper, which
// refits function ranges and the units of constants. A condition is a tree whose leaves compare
// two observations. Importing values copies that tree with its variables replaced by constants and
// joins the copies by "or" in a second tree.
inline namespace vxdsp {

using M = GenericMapper;
using Observation = M::Observation;
using Unit = M::Unit;

// Units

static std::string NumberText(double d, int iDecimals)
{
    // The largest double has 309 digits before the point; with a sign, the point and two decimals
    // that is 313 characters, so 400 leaves room.
    char ac[400];
    PrintNumber(ac, sizeof ac, "%.*f", iDecimals, d);
    return ac;
}

// Just notes and truth values have a list of options. For other kinds it is empty, which the two
// conversions below have to cope with.
std::vector<std::string> Unit::getDisplayStringOptions() const
{
    if (kind == kNote)
        return Instrument::NoteNames();
    return kind == kTruth ? std::vector<std::string>{ "False", "True" } : std::vector<std::string>();
}
// The value is cut down to an index and held within the list: for a truth value, 0.5 gives "False"
// and 7 gives "True". Negative values and NaN fail the test against 0 and give the first option.
std::string Unit::getDisplayOptionForValue(double dValue) const
{
    const std::vector<std::string> vOptions = getDisplayStringOptions();
    const long lLast = long(vOptions.size()) - 1;
    return lLast < 0 ? "" : vOptions[size_t(dValue > 0.0 ? std::min(dValue, double(lLast)) : 0.0)];
}
// An unknown option gives 0, which can't be told apart from the first option.
double Unit::getValueForDisplayOption(std::string const& sOption) const
{
    const std::vector<std::string> vOptions = getDisplayStringOptions();
    const auto it = std::find(vOptions.begin(), vOptions.end(), sOption);
    return it == vOptions.end() ? 0.0 : double(it - vOptions.begin());
}
std::string Unit::getStringRepresentation() const
{
    switch (kind) {
    case kText: return text;
    // Adding 0.0 matters for values such as -0.4: trunc makes -0.0 of it, and the sum is +0.0.
    case kWhole: return NumberText(std::trunc(value) + 0.0, 0); // never "-0"
    case kDecimal: return NumberText(value, 2);
    default: return getDisplayOptionForValue(value);
    }
}

// Observations

namespace {
// These bits drive both what an editor may offer (isParameterEnabled) and how an observation is
// written as text. kTime goes together with kBeat in the table, and timeInMilliseconds then
// decides between the two.
enum EObservationFlags : unsigned {
    kBool = 1,      // true or false
    kOther = 2,     // has a constant: a chance, a note ...
    kComponent = 4, // observes one
    kHistory = 8,   // of the same range, or of all notes
    kBeat = 16,     // counts in beats
    kTime = 32,     // or in milliseconds
    kSigned = 64,   // has an absolute value
    kTranslatable = 128,   // with or without the range's offset
    kNamed = 256    // can take a variable
};
} // namespace
// The index is the observation type, so rows must stay in the order of the type numbers. A row too
// few would still compile, but would leave a null name from which getStringForObservationType
// builds a string. Names are also searched by text, where the first match wins, so they have to
// differ.
static constexpr struct
{
    char const* m_pName;
    unsigned m_uFlags;
    int m_iUnit;
    double m_dLow, m_dHigh; // the expected range
} kTypes[Observation::kNumTypes] = {
    { "constant", kOther, Unit::kWhole, 0.0, 127.0 },
    { "random coin flip", kBool, Unit::kTruth, 0.0, 1.0 },
    { "% chance", kBool | kOther | kNamed, Unit::kTruth, 0.0, 1.0 },
    { "input pitch", kTranslatable, Unit::kNote, 0.0, 127.0 },
    { "input velocity", 0, Unit::kWhole, 0.0, 127.0 },
    { "input articulation ID", 0, Unit::kWhole, 0.0, 127.0 },
    { "input channel", 0, Unit::kWhole, 1.0, 16.0 },
    { "beat position", kBeat, Unit::kDecimal, 1.0, 5.0 },
    { "absolute time position", 0, Unit::kDecimal, 0.0, 60.0 },
    { "component is active", kBool | kComponent, Unit::kTruth, 0.0, 1.0 },
    { "monophonic range", 0, Unit::kWhole, 0.0, 10.0 },
    { "is note on from silence", kBool | kHistory, Unit::kTruth, 0.0, 1.0 },
    { "is note on from interruption", kBool | kHistory, Unit::kTruth, 0.0, 1.0 },
    { "is note off", kBool, Unit::kTruth, 0.0, 1.0 },
    { "previous pitch", kTranslatable | kHistory, Unit::kNote, 0.0, 127.0 },
    { "pitch difference", kTranslatable | kHistory | kSigned, Unit::kWhole, -24.0, 24.0 },
    { "previous velocity", kHistory, Unit::kWhole, 0.0, 127.0 },
    { "velocity difference", kHistory | kSigned, Unit::kWhole, -127.0, 127.0 },
    { "previous beat position", kHistory | kBeat, Unit::kDecimal, 1.0, 5.0 },
    { "time difference", kHistory | kBeat | kTime, Unit::kDecimal, 0.0, 1000.0 },
    { "component was previously active", kBool | kComponent, Unit::kTruth, 0.0, 1.0 },
    { "previous monophonic range", 0, Unit::kWhole, 0.0, 10.0 },
    { "monophonic range difference", kSigned, Unit::kWhole, -10.0, 10.0 },
    { "volume", 0, Unit::kWhole, 0.0, 127.0 },
    { "number of active monophonic ranges", 0, Unit::kWhole, 0.0, 10.0 },
    { "pitch is active", kBool | kOther, Unit::kTruth, 0.0, 1.0 },
    { "monophonic range is active", kBool | kOther, Unit::kTruth, 0.0, 1.0 },
    { "cc value", kOther, Unit::kWhole, 0.0, 127.0 },
    { "cc number", 0, Unit::kWhole, 0.0, 127.0 },
    { "pitch bend value", 0, Unit::kWhole, -8192.0, 8191.0 },
    { "portamento length", 0, Unit::kWhole, 0.0, 127.0 },
    { "generated note is interrupting", kBool, Unit::kTruth, 0.0, 1.0 },
    { "random number [0-1]", 0, Unit::kDecimal, 0.0, 1.0 },
    { "variable", kOther | kNamed, Unit::kDecimal, 0.0, 1.0 },
    { "Time Diff Note On", kHistory | kBeat | kTime, Unit::kDecimal, 0.0, 1000.0 },
};
// Used for both sides of a mapping: HighestOf scales it by the beat unit, FitOutputRange takes it
// as it is for delays and lengths in beats.
static constexpr double kBeatsExpected = 4.0; // quarters
// Accepts every number: negative ones get the first row, those past the table get the kVariable
// row, a decimal from 0 to 1.
static auto const& RowOf(int iType)
{
    return kTypes[iType < 0 ? 0 : iType < Observation::kNumTypes ? iType : int(Observation::kVariable)];
}
// A type that is itself a variable has no flags, although RowOf would lend it those of kVariable.
// Otherwise it would be given a constant and a second variable name.
static unsigned FlagsOf(int iType) { return iType >= M::kFirstVariable ? 0 : RowOf(iType).m_uFlags; }

bool Observation::isBooleanObservation(int iType) { return FlagsOf(iType) & kBool; }

// Compares addresses, not contents, so a copy of an input observation doesn't count, nor does an
// observation in a condition or a function.
bool Observation::isInputObservationInParent() const
{
    return mapper && (this == &mapper->inputObservation ||
                      std::any_of(mapper->inputObservations.begin(), mapper->inputObservations.end(),
                                  [this](Observation const& o) { return &o == this; }));
}

bool Observation::isParameterEnabled(ObservationParam eParam) const
{
    const unsigned uFlags = FlagsOf(observationType);
    switch (eParam) {
    case kParamAbsolute: return uFlags & kSigned;
    case kParamRange: return uFlags & kHistory;
    case kParamConstant: return uFlags & kOther;
    case kParamComponent: return uFlags & kComponent;
    // A time difference can count in beats or in milliseconds, and its beat unit means something
    // just in the first case. A beat position has no kTime and keeps its unit whatever
    // timeInMilliseconds says.
    case kParamBeatUnit: return uFlags & kBeat && !(uFlags & kTime && timeInMilliseconds);
    case kParamVariable: return uFlags & kNamed;
    default: return true;
    }
}

// Null without a mapper, for built-in numbers and for positions past the end of the list. Below
// kFirstVariable the subtraction wraps to a huge index, which the comparison of i keeps out. The
// pointer goes into the vector and mustn't be kept across changes to the variables.
static GSIVariable const* VariableOfNumber(M const* pMapper, int i) // an observation's type or a modify mode
{
    const size_t u = size_t(i - M::kFirstVariable);
    return pMapper && i >= M::kFirstVariable && u < pMapper->instrument.variables.size()
               ? &pMapper->instrument.variables[u]
               : nullptr;
}

std::string Observation::getStringForObservationType(int iType) const
{
    if (iType < M::kFirstVariable)
        return RowOf(iType).m_pName;
    GSIVariable const* const p = VariableOfNumber(mapper, iType);
    return p ? p->name : "";
}

// Built-in types come before variables. The search by text follows this order, so a built-in type
// wins over a variable of the same name.
std::vector<int> Observation::getObservationTypesThisObservationCanBe() const
{
    std::vector<int> v(kNumTypes);
    for (int i = 0; i < kNumTypes; ++i)
        v[size_t(i)] = i;
    for (size_t i = 0; mapper && i < mapper->instrument.variables.size(); ++i)
        v.push_back(M::kFirstVariable + int(i));
    return v;
}

// What a menu adds in brackets may be part of a variable's name as well
template <class F> static int FindWithSubsetting(std::string const& sText, F const& find)
{
    // The whole text is tried first, and the part before the last " (" if that fails. "Delay (ms)"
    // is thus found as "Delay", while a variable called "Gain (ms)" is found under its full name.
    // Text that matches nothing ends as 0, the first type or mode.
    const int i = find(sText);
    const size_t uBracket = sText.rfind(" (");
    return i >= 0 || uBracket == std::string::npos ? std::max(i, 0) : std::max(find(sText.substr(0, uBracket)), 0);
}
int Observation::getObservationTypeForString(std::string const& sText) const
{
    return FindWithSubsetting(sText, [this](std::string const& s) {
        for (int i : getObservationTypesThisObservationCanBe())
            if (getStringForObservationType(i) == s)
                return i;
        return -1;
    });
}

// Names come in pairs that lie side by side in subsettingNames, and the first of a pair stands for
// the flag being true. getStringWithSubsetting relies on this order.
std::vector<std::string> Observation::getSubsettings(int iType) const
{
    const auto pair = [](M::Subsetting e) {
        return std::vector<std::string>{ M::subsettingNames[e], M::subsettingNames[e + 1] };
    };
    if (iType >= M::kFirstVariable)
        return pair(M::kNewValue);
    const unsigned uFlags = FlagsOf(iType);
    return uFlags & kTime           ? pair(M::kMilliseconds)
           : uFlags & kTranslatable ? pair(M::kUntranslated)
                                    : std::vector<std::string>();
}

std::string Observation::getStringWithSubsetting() const
{
    const std::vector<std::string> vSettings = getSubsettings(observationType);
    std::string s = getStringForObservationType(observationType);
    if (vSettings.empty())
        return s;
    const bool bFirst = observationType >= M::kFirstVariable ? newValue
                        : FlagsOf(observationType) & kTime   ? timeInMilliseconds
                                                             : untranslated;
    return s + " (" + vSettings[bFirst ? 0 : 1] + ")";
}

// A variable can be named in two ways: by the type number itself, or by a text constant under "%
// chance" and "variable". Imports go through here and so find both.
std::string Observation::VariableName() const
{
    if (GSIVariable const* const p = VariableOfNumber(mapper, observationType))
        return p->name;
    return FlagsOf(observationType) & kNamed && constantValue.kind == Unit::kText ? constantValue.text : "";
}

// The new type has to be stored first, because the steps after it read it. The old constant is
// dropped: a chance starts at 50, a pitch at note 60, and kVariable takes the first variable if
// there is one.
void Observation::setObservationType(int iType)
{
    if (iType == observationType)
        return;
    observationType = iType;
    constantValue = {};
    if (iType == kPercentChance)
        constantValue.value = 50.0;
    else if (iType == kPitchIsActive)
        constantValue = { Unit::kNote, 60.0 };
    else if (iType == kVariable)
        switchPercentChanceVariable();
    FitRange();
    if (mapper)
        mapper->observationTypeDidChange();
}

// An input range belongs to the mapper's main input observation alone. For other observations, and
// without a mapper, nothing happens.
void Observation::FitRange()
{
    if (mapper && this == &mapper->inputObservation)
        mapper->FitInputRange();
}

// The range is refitted just if the clamped unit differs and is in use, so that setting the same
// unit again doesn't overwrite an input range.
void Observation::setBeatUnit(int iUnit)
{
    const int iBefore = std::exchange(beatUnit, std::clamp(iUnit, 0, kLastBeatUnit));
    if (beatUnit != iBefore && isParameterEnabled(kParamBeatUnit))
        FitRange();
}

void Observation::setSubsetting(M::Subsetting eSubsetting, double dValue)
{
    bool& bSetting = eSubsetting <= M::kBeats        ? timeInMilliseconds
                     : eSubsetting <= M::kTranslated ? untranslated
                                                     : newValue;
    // Even numbers are the first of a pair, and switching one of a pair off switches the other on.
    // kBeats with 1 makes timeInMilliseconds false, kBeats with 0 makes it true. The enumeration
    // has to keep its pairs starting at even numbers.
    const bool bFirst = (int(eSubsetting) % 2 == 0) == (dValue != 0.0);
    if (std::exchange(bSetting, bFirst) != bFirst && FlagsOf(observationType) & kTime)
        FitRange();
}

// Steps through the choices. With variables A and B, a chance goes from 50 to A, B and back to 50,
// whereas kVariable goes from B straight to A.
void Observation::switchPercentChanceVariable()
{
    if (!(FlagsOf(observationType) & kNamed))
        return;
    auto const* const pVariables = mapper ? &mapper->instrument.variables : nullptr;
    size_t uNext = 0;
    // A name that is no longer in the list yields the size plus one, which counts as past the end
    // like the step after the last variable.
    if (pVariables && constantValue.kind == Unit::kText)
        uNext = size_t(std::find_if(pVariables->begin(), pVariables->end(),
                                    [this](GSIVariable const& v) { return v.name == constantValue.text; }) -
                       pVariables->begin()) +
                1;
    // kVariable has no plain number to fall back on while variables exist, so it wraps. With no
    // variables at all it becomes the number 0.
    if (pVariables && observationType == kVariable && uNext >= pVariables->size())
        uNext = 0;
    if (pVariables && uNext < pVariables->size())
        constantValue = { Unit::kText, 0.0, (*pVariables)[uNext].name };
    else
        constantValue = { Unit::kWhole, observationType == kPercentChance ? 50.0 : 0.0 };
}

std::string Observation::getStringRepresentation() const
{
    const unsigned uFlags = FlagsOf(observationType);
    std::string s = getStringWithSubsetting();
    if (observationType == kConstantValue)
        s = constantValue.getStringRepresentation();
    else if (observationType == kVariable && constantValue.kind == Unit::kText)
        s = constantValue.text;
    else if (uFlags & kOther)
        s.append(" ").append(constantValue.getStringRepresentation());
    if (uFlags & kComponent && mapper)
        if (auto const* const p = mapper->instrument.FindComponent(componentToObserve))
            s += " " + p->name;
    // The order of these two steps puts "not" outside "absolute", as in "not absolute pitch
    // difference".
    if (absoluteValue && uFlags & kSigned)
        s = std::string("absolute ") + s;
    return negate ? std::string("not ") + s : s;
}

// The expected range of an observation, for the constant that it is compared with, or for a function's input
static Unit LowestOf(Observation const& o)
{
    return { RowOf(o.observationType).m_iUnit, RowOf(o.observationType).m_dLow };
}
// The length doubles with each beat unit: for a beat position, unit 1 gives 1 + 4 = 5, as in its
// row, and unit 2 gives 1 + 8 = 9. Time differences in milliseconds keep the 1000 of their row.
static Unit HighestOf(Observation const& o)
{
    auto const& row = RowOf(o.observationType);
    return { row.m_iUnit, o.isParameterEnabled(Observation::kParamBeatUnit)
                              ? row.m_dLow + std::ldexp(kBeatsExpected, o.beatUnit - 1)
                              : row.m_dHigh };
}

// Overwrites both ends of the first function's input, including values set by hand. The list of
// functions mustn't be empty.
void M::FitInputRange()
{
    functions.front().inputLow = LowestOf(inputObservation);
    functions.front().inputHigh = HighestOf(inputObservation);
}

// Gives a constant the unit of the side it is compared with, so that 60 beside a pitch reads as a
// note name; its value stays. If both sides are constants, the right one follows the left. A left
// side that is true or false needs no right side, which is disabled.
static void FitComparisons(M::BooleanTreeNode& node)
{
    if (node.nodeType == M::BooleanTreeNode::kComparison) {
        Observation &left = node.leftObservation, &right = node.rightObservation;
        right.enabled = !Observation::isBooleanObservation(left.observationType);
        if (right.observationType == Observation::kConstantValue)
            right.constantValue.kind = LowestOf(left).kind;
        else if (left.observationType == Observation::kConstantValue)
            left.constantValue.kind = LowestOf(right).kind;
    }
    for (M::BooleanTreeNode* p : { node.firstChild.get(), node.secondChild.get() })
        if (p)
            FitComparisons(*p);
}

// Walks the whole condition whichever observation has changed, since either side may decide the
// unit of the other. Constants that feed functions are set to decimals.
void M::observationTypeDidChange()
{
    FitComparisons(booleanSentence);
    for (GenericMappingFunction& function : functions)
        if (function.observation.observationType == Observation::kConstantValue)
            function.observation.constantValue.kind = Unit::kDecimal;
}

// Conditions

M::BooleanTreeNode::BooleanTreeNode(BooleanTreeNode const& other)
    : comparator(other.comparator), rightObservation(other.rightObservation), leftObservation(other.leftObservation),
      secondChild(other.secondChild ? std::make_unique<BooleanTreeNode>(*other.secondChild) : nullptr),
      firstChild(other.firstChild ? std::make_unique<BooleanTreeNode>(*other.firstChild) : nullptr),
      nodeType(other.nodeType)
{}

// A single comparison has depth 1.
int M::BooleanTreeNode::Depth() const
{
    return 1 + std::max(firstChild ? firstChild->Depth() : 0, secondChild ? secondChild->Depth() : 0);
}

// Turning a comparison into another node adds a level, so it is refused once the whole sentence,
// not just this branch, has reached kMaxDepth. Other changes reuse or drop children and are
// allowed at that depth.
void M::BooleanTreeNode::changeNodeType(int iType)
{
    GenericMapper* const pMapper = leftObservation.mapper;
    if (iType == nodeType || iType < kAnd || iType > kComparison ||
        (nodeType == kComparison && pMapper && pMapper->booleanSentence.Depth() >= kMaxDepth))
        return;
    if (iType == kComparison) {
        // Goes down the first children until a comparison is left: "(a and b) or c" becomes a, and
        // the rest is lost. The child is moved out before the node is overwritten, as it would
        // otherwise be destroyed while being read.
        while (const auto pFirst = std::move(firstChild))
            *this = std::move(*pFirst);
        secondChild.reset();
    } else {
        if (!firstChild) {
            // The comparison moves down as a copy before this node's own observations are cleared,
            // so what the user had stays as the first operand.
            firstChild = std::make_unique<BooleanTreeNode>(*this);
            leftObservation = rightObservation = Observation(pMapper);
            comparator = kGreater;
        }
        if (iType == kNot)
            secondChild.reset();
        else if (!secondChild)
            secondChild = std::make_unique<BooleanTreeNode>(pMapper);
    }
    nodeType = iType;
}

// Lists each variable once, in the order of the visit. The cast is needed because
// ForEachObservation isn't const; the function passed in just reads.
std::string M::BooleanTreeNode::getImportVariablesHeader() const
{
    std::vector<std::string> vNames;
    const_cast<BooleanTreeNode*>(this)->ForEachObservation([&](Observation const& o) {
        const std::string sName = o.VariableName();
        if (!sName.empty() && std::find(vNames.begin(), vNames.end(), sName) == vNames.end())
            vNames.push_back(sName);
    });
    std::string s;
    for (std::string const& sName : vNames)
        s += (s.empty() ? "" : ",") + sName;
    return s;
}

std::string M::BooleanTreeNode::getStringRepresentation() const
{
    // Indexed by the comparator's number, so the order must match the enumeration. kNoComparison
    // and numbers outside the range are caught before the lookup and show the left side alone.
    static constexpr char const* kComparators[] = { " > ", " >= ", " = ", " not= ", " < ", " <= " };
    const auto text = [](std::unique_ptr<BooleanTreeNode> const& p) { return p ? p->getStringRepresentation() : ""; };
    if (nodeType == kNot)
        return std::string("not (") + text(firstChild) + ")";
    if (nodeType != kComparison)
        return std::string("(") + text(firstChild) + (nodeType == kAnd ? ") and (" : ") or (") + text(secondChild) +
               ")";
    const std::string sLeft = leftObservation.getStringRepresentation();
    if (comparator < 0 || comparator >= kNoComparison ||
        Observation::isBooleanObservation(leftObservation.observationType))
        return sLeft;
    return sLeft + kComparators[comparator] + rightObservation.getStringRepresentation();
}

// Skips observations that are stored but have no effect: the right side when nothing is compared
// or the left is true or false, and a second child below "not".
bool M::BooleanTreeNode::Observes(int iType) const
{
    if (nodeType != kComparison)
        return (firstChild && firstChild->Observes(iType)) ||
               (nodeType != kNot && secondChild && secondChild->Observes(iType));
    const bool bCompares =
        comparator != kNoComparison && !Observation::isBooleanObservation(leftObservation.observationType);
    return leftObservation.observationType == iType || (bCompares && rightObservation.observationType == iType);
}

// Puts a case below the others so that the tree stays flat
static void AddCase(M::BooleanTreeNode& node, int iCases, M::BooleanTreeNode newCase)
{
    // iFull is the largest power of two up to iCases. If cases remain, they lie in the second
    // child, and the new one goes there; otherwise the whole node becomes the first half of a new
    // "or". Cases 1 to 4 grow as 1, (1 2), ((1 2) 3), ((1 2) (3 4)), so depth grows with the
    // logarithm. The count decides where to stop, as a case may have children of its own.
    int iFull = 1;
    while (iFull * 2 <= iCases)
        iFull *= 2;
    if (iFull < iCases && node.secondChild)
        return AddCase(*node.secondChild, iCases - iFull, std::move(newCase));
    M::BooleanTreeNode both(node.leftObservation.mapper);
    both.nodeType = M::BooleanTreeNode::kOr;
    both.firstChild = std::make_unique<M::BooleanTreeNode>(std::move(node));
    both.secondChild = std::make_unique<M::BooleanTreeNode>(std::move(newCase));
    node = std::move(both);
}

// Works on a copy, so the sentence keeps its variables. It is all or nothing: if one name has no
// value, the copy is dropped and false is returned. Names that the sentence doesn't use are
// ignored.
bool M::importVariableValuesAndAddToImportTree(std::map<std::string, double> const& values)
{
    if (importCount >= kMaxImports)
        return false;
    BooleanTreeNode newCase(booleanSentence);
    bool bAll = true;
    newCase.ForEachObservation([&](Observation& o) {
        const std::string sName = o.VariableName();
        if (sName.empty())
            return;
        const auto it = values.find(sName);
        bAll = bAll && it != values.end();
        if (it == values.end())
            return;
        const bool bChance = o.observationType == Observation::kPercentChance; // variables count from 0 to 1 there
        // A value of 0.25 becomes a chance of 25, and the type stays, since the chance must still
        // be drawn.
        o.constantValue = { Unit::kDecimal, bChance ? 100.0 * it->second : it->second };
        // The type is set directly because setObservationType would reset the constant that was
        // just stored.
        if (!bChance)
            o.observationType = Observation::kConstantValue;
    });
    if (!bAll)
        return false;
    if (importTree)
        AddCase(*importTree, importCount, std::move(newCase));
    else
        importTree = std::make_unique<BooleanTreeNode>(std::move(newCase));
    // Counted after AddCase, which needs the number of cases already in the tree.
    ++importCount;
    return true;
}

// Tree and count must be cleared together, because AddCase works out the shape of the tree from
// the count.
void M::ClearImportTree()
{
    importTree.reset();
    importCount = 0;
}

// Imported cases are copies of the old sentence, so they go with it.
void M::useConditionalAndResetSentence()
{
    usesConditional = true;
    booleanSentence = BooleanTreeNode(this);
    ClearImportTree();
}

// The old sentence becomes the first operand beside a fresh comparison. At kMaxDepth the call does
// nothing and gives no sign of it.
void M::WrapSentence(int iType)
{
    if (booleanSentence.Depth() >= kMaxDepth)
        return;
    BooleanTreeNode both(this);
    both.nodeType = iType;
    both.firstChild = std::make_unique<BooleanTreeNode>(std::move(booleanSentence));
    both.secondChild = std::make_unique<BooleanTreeNode>(this);
    booleanSentence = std::move(both);
}

// Modify modes: they share the texts of subsettings

static constexpr struct
{
    // Indexed by mode like the table of types, so the order of rows matters here too.
    char const* m_pName;
    int m_iUnit;
    double m_dLow, m_dHigh;
} kModes[M::kNumModes] = {
    { "Velocity", Unit::kWhole, 0.0, 127.0 },
    { "Pitch", Unit::kNote, 0.0, 127.0 },
    { "Articulation ID", Unit::kWhole, 0.0, 127.0 },
    { "Channel", Unit::kWhole, 1.0, 16.0 },
    { "Delay", Unit::kDecimal, 0.0, 1000.0 },
    { "Length", Unit::kDecimal, 0.0, 1000.0 },
    { "Plays", Unit::kTruth, 0.0, 1.0 },
    { "Detune", Unit::kWhole, -100.0, 100.0 },
    { "CC Number", Unit::kWhole, 0.0, 127.0 },
    { "CC Value", Unit::kWhole, 0.0, 127.0 },
};

bool M::IsTime(int iMode) { return iMode == kDelay || iMode == kLength; }
// Tells whether a name belongs to a type or a mode, with case taken into account. A variable with
// such a name would be hidden in searches by text, which try built-in names first.
bool M::IsBuiltIn(std::string const& sName)
{
    const auto hasName = [&](auto const& row) { return sName == row.m_pName; };
    return std::any_of(std::begin(kTypes), std::end(kTypes), hasName) ||
           std::any_of(std::begin(kModes), std::end(kModes), hasName);
}

std::string M::getModifyModeStringForMode(int iMode) const
{
    if (iMode < kFirstVariable)
        return kModes[std::clamp(iMode, 0, kNumModes - 1)].m_pName;
    GSIVariable const* const p = VariableOfNumber(this, iMode);
    return p ? p->name : "";
}
std::string M::getModifyModeWithSubsetting() const
{
    return getModifyModeStringForMode(modifyMode) + (!IsTime(modifyMode)  ? ""
                                                     : timeInMilliseconds ? " (ms)"
                                                                          : " (beats)");
}
std::vector<int> M::getModifyModesThisMapperCanBe() const
{
    std::vector<int> v(kNumModes);
    for (int i = 0; i < kNumModes; ++i)
        v[size_t(i)] = i;
    for (size_t i = 0; i < instrument.variables.size(); ++i)
        v.push_back(kFirstVariable + int(i));
    return v;
}
int M::getModifyModeForString(std::string const& sText) const
{
    return FindWithSubsetting(sText, [this](std::string const& s) {
        for (int i : getModifyModesThisMapperCanBe())
            if (getModifyModeStringForMode(i) == s)
                return i;
        return -1;
    });
}
std::vector<std::string> M::getSubsettings(int iMode) const
{
    return IsTime(iMode) ? std::vector<std::string>{ subsettingNames[kMilliseconds], subsettingNames[kBeats] }
                         : std::vector<std::string>();
}

// Replaces both ends of the last function's output, so a caller that wants to keep them has to
// save them first. Delays and lengths end at 1000 in milliseconds and at 4 in beats.
void M::FitOutputRange()
{
    GenericMappingFunction& last = functions.back();
    if (modifyMode >= kNumModes) { // a variable
        last.outputLow = { Unit::kDecimal, 0.0 };
        last.outputHigh = { Unit::kDecimal, 1.0 };
        return;
    }
    auto const& row = kModes[modifyMode];
    last.outputLow = { row.m_iUnit, row.m_dLow };
    last.outputHigh = { row.m_iUnit, IsTime(modifyMode) && !timeInMilliseconds ? kBeatsExpected : row.m_dHigh };
}
void M::setModifyMode(int iMode)
{
    if (iMode == modifyMode)
        return;
    GenericMappingFunction& last = functions.back();
    const auto range = [&] { return std::pair(last.outputLow.value, last.outputHigh.value); };
    const auto before = range(), ofNewFunction = std::pair(0.0, 127.0);
    // Fitted to the old mode first, to see whether the range differs from that mode's default.
    // This must happen before modifyMode changes. A range of 0 to 127 also counts as untouched, as
    // a new function has it.
    FitOutputRange();
    const bool bOwn = before != range() && before != ofNewFunction; // set by the user, or read from a file
    modifyMode = iMode;
    FitOutputRange();
    // A constant is kept in every mode, a range only in modes that it fits
    const auto [dLow, dHigh] = std::minmax(before.first, before.second);
    // Velocity 20 to 100 survives a change to Pitch, but not to Channel, which gets 1 to 16.
    // Sorting the ends first lets a falling range such as 100 to 20 pass the same test. Just the
    // values are put back, so the unit is that of the new mode.
    const bool bFits = dLow >= last.outputLow.value && dHigh <= last.outputHigh.value;
    if (bOwn && (bFits || last.functionType == kConstant))
        std::tie(last.outputLow.value, last.outputHigh.value) = before;
}
// Handles the time pair and ignores the other subsettings. A real change refits the output of a
// delay or length without keeping a range set by hand, unlike setModifyMode.
void M::setSubsetting(Subsetting eSubsetting, double dValue)
{
    const bool bMilliseconds = (eSubsetting == kMilliseconds) == (dValue != 0.0);
    if (eSubsetting > kBeats || bMilliseconds == timeInMilliseconds)
        return;
    timeInMilliseconds = bMilliseconds;
    if (IsTime(modifyMode))
        FitOutputRange();
}
}
