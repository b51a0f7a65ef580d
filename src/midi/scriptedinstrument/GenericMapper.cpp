/*
 * Computes what a modifier makes of an observed value, and keeps the modifier's parts consistent
 * while it is edited or copied. A function either does plain arithmetic on its input or finds a
 * position, usually from 0 to 1, by curve, table, lattice or chance, and spreads it over its
 * output range. A lattice is filled in a fixed order: Resize, AddRow for each row, then Finish,
 * before ValueAt can answer. Functions and observations point back to their mapper, so
 * RefersToItself has to follow a copy. A lattice function stands alone, and the editing methods
 * change the list of functions to keep it so.
 */
#include "midi/scriptedinstrument/GenericScriptedInstrument.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using M = GenericMapper;
using TFunction = M::GenericMappingFunction;

// Tables

void TableEnvelope::changeOrAddEntry(std::pair<double, float> entry, bool bChange)
{
    // A NaN among the x would break the ordering that both binary searches rely on.
    if (!std::isfinite(entry.first) || !std::isfinite(entry.second))
        return;
    // Finds the first point not left of the new one, so inserting there keeps the x ascending and
    // distinct.
    const auto it = std::lower_bound(entries.begin(), entries.end(), entry.first,
                                     [](auto const& point, double x) { return point.first < x; });
    if (it == entries.end() || it->first != entry.first)
        entries.insert(it, entry);
    else if (bChange)
        it->second = entry.second;
}

// Example: with points (0, 0) and (10, 1), x = 2.5 gives t = 0.25 and so 0.25; x = 12 gives 1, the
// level of the last point.
double TableEnvelope::ValueAt(double x) const
{
    if (entries.empty())
        return 0.0;
    const auto it = std::lower_bound(entries.begin(), entries.end(), x,
                                     [](auto const& point, double dX) { return point.first < dX; });
    // Also taken for NaN, as no point compares less than it. Past this line there is a point
    // before it, which it[-1] needs.
    if (it == entries.begin())
        return double(it->second);
    if (it == entries.end())
        return double(entries.back().second);
    auto const& before = it[-1];
    // The divisor can't be 0, because changeOrAddEntry never stores two points with the same x.
    const double t = (x - before.first) / (it->first - before.first);
    return double(before.second) + t * double(it->second - before.second);
}

void CLattice::Resize(int iInputs, size_t uRows)
{
    inputCount = iInputs;
    rows.clear();
    // The limit is only for memory reserved ahead; more rows than that can still be added.
    rows.reserve(std::min<size_t>(uRows, 1 << 16)); // the number comes from a file
    m_vAxes.clear();
}

void CLattice::AddRow(TRow row)
{
    const auto isFinite = [](double d) { return std::isfinite(d); };
    // Every call makes the lattice unfinished, even if the row is then refused, so ValueAt gives 0
    // until Finish has run again.
    m_vAxes.clear();
    if (row.inputs.size() == size_t(inputCount) && isFinite(row.output) &&
        std::all_of(row.inputs.begin(), row.inputs.end(), isFinite))
        rows.push_back(std::move(row));
}

bool CLattice::Finish()
{
    // Sorts by the first input, then the second and so on, the order in which ValueAt counts rows.
    // It must be stable, so that of equal points the one entered first comes first and survives
    // the next step.
    std::stable_sort(rows.begin(), rows.end(), [](TRow const& a, TRow const& b) { return a.inputs < b.inputs; });
    rows.erase(std::unique(rows.begin(), rows.end(), [](TRow const& a, TRow const& b) { return a.inputs == b.inputs; }),
               rows.end());
    m_vAxes.assign(size_t(inputCount), {});
    // A double, since the product of many axis lengths could wrap around in an integer and match
    // the number of rows by chance.
    double dPoints = 1.0;
    for (size_t d = 0; d < m_vAxes.size(); ++d) {
        std::vector<double>& v = m_vAxes[d];
        for (TRow const& row : rows)
            v.push_back(row.inputs[d]);
        std::sort(v.begin(), v.end());
        v.erase(std::unique(v.begin(), v.end()), v.end());
        dPoints *= double(v.size());
    }
    // The rows are distinct and use only values from the axes, so the numbers agree only if each
    // combination is there. Example: axes of 2 and 3 values need 6 rows; with 5 the lattice stays
    // unfinished.
    if (!rows.empty() && dPoints == double(rows.size()))
        return true;
    // Empty axes are the mark of an unfinished lattice; the rows stay, and more can be added
    // before another try.
    m_vAxes.clear();
    return false;
}

double CLattice::ValueAt(std::span<double const> inputs) const
{
    // Surplus inputs are ignored; too few give 0.
    if (m_vAxes.empty() || inputs.size() < m_vAxes.size())
        return 0.0;
    size_t uRow = 0;
    for (size_t d = 0; d < m_vAxes.size(); ++d) {
        std::vector<double> const& v = m_vAxes[d];
        size_t i = size_t(std::lower_bound(v.begin(), v.end(), inputs[d]) - v.begin());
        // Steps back to the lower neighbour when the input lies beyond the last value or nearer to
        // the one below. Example: between 0 and 10, 4 goes to 0, but 5 goes to 10. The test for
        // the end comes first, as v[i] doesn't exist there.
        i -= i == v.size() || (i > 0 && inputs[d] - v[i - 1] < v[i] - inputs[d]);
        // Counts like digits, the last input running fastest. Example: with axes of 2 and 3
        // values, the places 1 and 2 give row 1 * 3 + 2 = 5.
        uRow = uRow * v.size() + i;
    }
    return rows[uRow].output;
}

// Functions

static constexpr struct
{
    // The entries must stand in the order of MappingFunction, because the type is the index.
    char const* m_pName;
    unsigned m_uShown; // a bit for each parameter that means something
} kFunctions[M::kNumFunctions] = {
#define SHOWN(x) 1u << M::kParam##x
    { "Constant", SHOWN(Functions) | SHOWN(OutputLow) },
    { "Curve", SHOWN(CurveBend) | SHOWN(Inverse) | SHOWN(Functions) | SHOWN(InputLow) | SHOWN(InputHigh) |
                   SHOWN(OutputLow) | SHOWN(OutputHigh) },
    { "Random", SHOWN(Functions) | SHOWN(OutputLow) | SHOWN(OutputHigh) },
    { "User",
      SHOWN(Inverse) | SHOWN(Functions) | SHOWN(InputLow) | SHOWN(InputHigh) | SHOWN(OutputLow) | SHOWN(OutputHigh) },
    { "Import CSV",
      SHOWN(Inverse) | SHOWN(Functions) | SHOWN(InputLow) | SHOWN(InputHigh) | SHOWN(OutputLow) | SHOWN(OutputHigh) },
    { "Import Multi-Dimensional Gridded Lattice Dataset CSV",
      SHOWN(Inverse) | SHOWN(Functions) | SHOWN(OutputLow) | SHOWN(OutputHigh) },
    { "Add Value", SHOWN(Observation) },
    { "Subtract Value", SHOWN(Observation) },
    { "Multiply Value", SHOWN(Observation) },
    { "Thru", 0 },
#undef SHOWN
};

// Needs the exact name; an unknown one gives 0, which is kConstant.
int TFunction::getFunctionTypeForString(std::string const& sText)
{
    for (int i = 0; i < kNumFunctions; ++i)
        if (sText == kFunctions[i].m_pName)
            return i;
    return 0;
}
std::string TFunction::getStringForFunctionType(int iType)
{
    return kFunctions[std::clamp(iType, 0, kNumFunctions - 1)].m_pName;
}

int TFunction::Index() const
{
    // Compares addresses, so a copy of a function held elsewhere isn't found, even if it is equal.
    for (size_t i = 0; i < mapper->functions.size(); ++i)
        if (&mapper->functions[i] == this)
            return int(i);
    return 0;
}

bool TFunction::isParameterNotHidden(ModifierParam eParam) const
{
    if (eParam == kParamFunctionType)
        return true;
    if (eParam == kParamArrow)
        return Index() > 0;
    // The type is used as an index unchecked, so functionType must stay within the table.
    return kFunctions[functionType].m_uShown & 1u << eParam;
}

// Bends a straight line from 0 to 1 down, or up with a negative bend
static double Bend(double t, double dBend)
{
    // Near 0 the quotient would approach 0 / 0, so the line stays straight. The ends 0 and 1 stay
    // fixed. Example: t = 0.5 becomes about 0.27 with a bend of 2, and about 0.73 with -2.
    return std::abs(dBend) < 1e-3 ? t : std::expm1(dBend * t) / std::expm1(dBend);
}

double TFunction::computeMappingFunction(double dInput, std::span<double const> others) const
{
    // Without a value from the caller, the function's own constant is the operand.
    const double dOther = others.empty() ? observation.constantValue.value : others[0];
    double t = 0.0;
    switch (functionType) {
    // This type and the next four return at once, so neither inverse nor the scaling at the end
    // applies to them.
    case kConstant: return outputLow.value;
    case kAddValue: return dInput + dOther;
    case kSubtractValue: return dInput - dOther;
    case kMultiplyValue: return dInput * dOther;
    case kThru: return dInput;
    case kRandom: t = double(PlatformRandom32()) / 4294967295.0; break;
    case kImportLattice: {
        double adInputs[kMaxInputs] = { dInput };
        // The modifier's main input takes the first place, so at most kMaxInputs - 1 others fit
        // behind it.
        std::copy_n(others.begin(), std::min(others.size(), size_t(kMaxInputs - 1)), adInputs + 1);
        t = mapper->lattice.ValueAt(std::span<double const>(adInputs, std::min<size_t>(others.size() + 1, kMaxInputs)));
        break;
    }
    default: {
        // The input range may run backwards, and clamping needs its limits in order. Example: from
        // 127 to 0, an input of 127 gives t = 0 and an input of 0 gives t = 1.
        const double dLow = std::min(inputLow.value, inputHigh.value),
                     dHigh = std::max(inputLow.value, inputHigh.value);
        const double x = dInput > dLow ? std::min(dInput, dHigh) : dLow; // NaN too
        const double dRange = inputHigh.value - inputLow.value;
        // A table is read at the clamped input itself, not at a position from 0 to 1, so its x are
        // in units of the input. For a curve, equal limits would divide by 0.
        t = functionType != kCurve ? table.ValueAt(x)
            : dRange == 0.0        ? 0.0
                                   : Bend((x - inputLow.value) / dRange, double(curveBend));
    }
    }
    // Example: t = 0.25 with outputs from 0 to 127 gives 31.75, and 95.25 when inverse. A low
    // output above the high one works too, and falls.
    return outputLow.value + (inverse ? 1.0 - t : t) * (outputHigh.value - outputLow.value);
}

std::string TFunction::getStringRepresentation() const
{
    // In the order of kAddValue, kSubtractValue and kMultiplyValue, which must stay adjacent in
    // the enum.
    static constexpr char const* kSigns[] = { "+ ", "- ", "x " };
    switch (functionType) {
    case kConstant: return outputLow.getStringRepresentation();
    case kAddValue:
    case kSubtractValue:
    case kMultiplyValue: return kSigns[functionType - kAddValue] + observation.getStringRepresentation();
    default: return getStringForFunctionType(functionType);
    }
}

// Modifiers

M::Subsetting M::SubsettingForName(std::string const& sName) { return Subsetting(IndexOfName(subsettingNames, sName)); }

// The one function it starts with is a straight curve from 0 to 127 onto 0 to 127, and the mode is
// velocity: 64 comes out as 64.
M::GenericMapper(Instrument& owner) : booleanSentence(this), inputObservation(this), instrument(owner)
{
    functions.reserve(kMaxFunctions); // editors know them by their address
    functions.emplace_back(this);
    inputObservation.observationType = Observation::kInputVelocity; // at first nothing changes
}

// The import tree is copied in depth, as each modifier owns its own. The copied functions and
// observations still point to the other mapper until the body has run.
M::GenericMapper(GenericMapper const& other)
    : functions(other.functions), lattice(other.lattice), booleanSentence(other.booleanSentence),
      importTree(other.importTree ? std::make_unique<BooleanTreeNode>(*other.importTree) : nullptr),
      importCount(other.importCount), inputObservation(other.inputObservation),
      inputObservations(other.inputObservations), expanded(other.expanded), enabled(other.enabled),
      timeInMilliseconds(other.timeInMilliseconds), firstComponentToModify(other.firstComponentToModify),
      moreComponentsToModify(other.moreComponentsToModify), generates(other.generates), isOffset(other.isOffset),
      modifyMode(other.modifyMode), usesConditional(other.usesConditional), instrument(other.instrument)
{
    RefersToItself();
}

static void TellNode(M::BooleanTreeNode& node, M* pMapper)
{
    // Sets both observations in every kind of node, while ForEachObservation passes over those
    // that aren't in comparisons. So a node that later becomes a comparison has no pointer to
    // another mapper.
    node.leftObservation.mapper = node.rightObservation.mapper = pMapper;
    for (M::BooleanTreeNode* p : { node.firstChild.get(), node.secondChild.get() })
        if (p)
            TellNode(*p, pMapper);
}
void M::RefersToItself()
{
    // A copied vector needn't have the capacity of its source, so room for the maximum is reserved
    // again; otherwise adding an element could move the others.
    functions.reserve(kMaxFunctions);
    inputObservations.reserve(kMaxInputs);
    for (GenericMappingFunction& function : functions)
        function.mapper = this;
    ForEachObservation([this](Observation& o) { o.mapper = this; });
    TellNode(booleanSentence, this);
    if (importTree)
        TellNode(*importTree, this);
    observationTypeDidChange(); // older presets know fewer units
}

void M::setComponentToModify(int iComponent, int iSlot, bool bGenerate)
{
    // Generating overrides the other two arguments: the modifier gets a component number that is
    // free.
    if (bGenerate) {
        generates = true;
        firstComponentToModify = instrument.FreeComponentNumber();
    } else if (iSlot == 0) {
        // Choosing the present component again must leave generates as it is, rather than decide
        // it anew below.
        if (iComponent == firstComponentToModify)
            return;
        // A component that only plays when it is generated would be silent
        auto const* const p = instrument.FindComponent(iComponent);
        generates = p && p->componentTriggeredBy == p->kByGenerated && !instrument.IsGenerated(iComponent);
        firstComponentToModify = iComponent;
    } else if (iSlot > 0 && size_t(iSlot) <= moreComponentsToModify.size()) {
        // Slot 1 is the first of the further components. This only replaces entries; a slot beyond
        // the list is ignored.
        moreComponentsToModify[size_t(iSlot) - 1] = iComponent;
    }
}

bool M::Modifies(int iComponent) const
{
    return firstComponentToModify == iComponent ||
           std::find(moreComponentsToModify.begin(), moreComponentsToModify.end(), iComponent) !=
               moreComponentsToModify.end();
}

void M::setMappingFunction(int iType, int iFunction)
{
    // A lattice is accepted only as the first function. iFunction itself isn't checked against the
    // list, so callers must pass a valid index.
    if (iType < 0 || iType >= kNumFunctions || (iType == kImportLattice && iFunction != 0))
        return;
    functions[iFunction].functionType = iType;
    // A lattice takes all inputs at once and stands alone, so the functions after it go. Erasing
    // at the end leaves the first at its address.
    if (iType == kImportLattice)
        functions.erase(functions.begin() + 1, functions.end());
}

void M::AddFunction()
{
    // Staying within the reserved number also means that the vector never reallocates here.
    if (functions.size() >= size_t(kMaxFunctions))
        return;
    functions.emplace_back(this);
    if (functions.front().functionType == kImportLattice)
        functions.front().functionType = kCurve;
}

void M::AddInputObservation()
{
    // The main observation counts as an input but isn't in the list. Example: with 2 further ones
    // there are 3 inputs, and the lattice is resized to 2 + 2 = 4.
    if (inputObservations.size() + 1 < size_t(kMaxInputs))
        ResizeLattice(int(inputObservations.size()) + 2, 0);
}

void M::ResizeLattice(int iInputs, size_t uRows)
{
    if (iInputs < 1)
        return;
    const int n = std::min(iInputs, kMaxInputs);
    // A single input needs no lattice. The rows and the further observations are left as they are.
    if (n == 1) {
        if (functions.front().functionType == kImportLattice)
            functions.front().functionType = kCurve;
        return;
    }
    setMappingFunction(kImportLattice, 0);
    lattice.Resize(n, uRows);
    inputObservations.reserve(kMaxInputs);
    // Only adds: going from 4 inputs to 2 keeps 3 further observations, and the lattice ignores
    // the surplus values.
    while (inputObservations.size() + 1 < size_t(n))
        inputObservations.emplace_back(this);
}

std::vector<int> M::getFunctionTypesThisFunctionCanBe(int iFunction) const
{
    std::vector<int> v;
    // Leaves out the one choice that setMappingFunction would refuse for later functions.
    for (int i = 0; i < kNumFunctions; ++i)
        if (iFunction == 0 || i != kImportLattice)
            v.push_back(i);
    return v;
}

std::vector<std::string> M::getComponentsThisModifierCanBe() const
{
    std::vector<std::string> v;
    for (auto const& component : instrument.components)
        v.push_back(component.name);
    return v;
}

bool M::isParameterNotHidden(ModifierParam eParam) const
{
    const int iFirst = functions.front().functionType;
    // A constant or random first function doesn't use its input, so there is nothing to choose.
    if (eParam == kParamInput)
        return iFirst != kConstant && iFirst != kRandom;
    return eParam != kParamFunctionText || iFirst == kImportLattice; // it has no curve to show
}

int M::getMapperIndexInParent() const
{
    // Found by address, so a copy that the instrument doesn't hold gives -1.
    for (size_t i = 0; i < instrument.modifiers.size(); ++i)
        if (instrument.modifiers[i].get() == this)
            return int(i);
    return -1;
}

std::string M::getStringRepresentation(StringRepresentationPart ePart) const
{
    // Puts the separator before each text except while the result is still empty, so none leads or
    // trails.
    const auto list = [](auto const& v, char const* pBetween, auto const& text) {
        std::string s;
        for (auto const& x : v)
            s += (s.empty() ? "" : pBetween) + text(x);
        return s;
    };
    switch (ePart) {
    case kConditionText: return booleanSentence.getStringRepresentation();
    case kInputText:
        return inputObservation.getStringRepresentation() +
               list(inputObservations, "", [](Observation const& o) { return ", " + o.getStringRepresentation(); });
    // The separator is in the text itself, because the list would put none before its first entry,
    // which here follows the main observation.
    case kDomainText:
        // The domain is that of the first function and the range that of the last, the two ends of
        // the chain.
        return functions.front().inputLow.getStringRepresentation() + " - " +
               functions.front().inputHigh.getStringRepresentation();
    case kRangeText:
        return functions.back().outputLow.getStringRepresentation() + " - " +
               functions.back().outputHigh.getStringRepresentation();
    case kOutputText: {
        std::vector<int> vComponents(1, firstComponentToModify);
        vComponents.insert(vComponents.end(), moreComponentsToModify.begin(), moreComponentsToModify.end());
        return getModifyModeWithSubsetting() + " of " + list(vComponents, ", ", [this](int i) {
                   auto const* const p = instrument.FindComponent(i);
                   // A component number may outlive its component; a dash then stands for the
                   // name.
                   return p ? p->name : std::string("-");
               });
    }
    default: return list(functions, ", ", [](GenericMappingFunction const& f) { return f.getStringRepresentation(); });
    }
}
}
