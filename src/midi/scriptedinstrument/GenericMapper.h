#pragma once
#include <map>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

inline namespace vxdsp {

class Instrument;

// Points of a drawn or imported curve, in the order of their x
class TableEnvelope
{
public:
    void changeOrAddEntry(std::pair<double, float> entry, bool bChange); // bChange: a point at the same x moves
    double ValueAt(double x) const; // straight between the points, level beyond them, 0 without any

    std::vector<std::pair<double, float>> entries;
};

// Outputs for all points of a grid in several dimensions
class CLattice
{
public:
    struct TRow
    {
        std::vector<double> inputs;
        double output;
    };
    void Resize(int iInputs, size_t uRows); // empties it
    void AddRow(TRow row);
    bool Finish(); // sorts the rows; of several at one point the first stays; false: points of the grid are missing
    bool IsFinished() const { return !m_vAxes.empty(); }
    double ValueAt(std::span<double const> inputs) const; // of the nearest point; 0 unless it is finished

    int inputCount = 0;
    std::vector<TRow> rows;

private:
    std::vector<std::vector<double>> m_vAxes; // the values that each input takes
};

// A modifier: observes what is played, passes it through its functions, and changes components or a variable with the
// result. It may have a condition, and it may generate notes. Operations that change it need the script lock.
class GenericMapper
{
public:
    enum MappingFunction : int {
        kConstant, kCurve, kRandom, kUser, kImportCSV, kImportLattice, kAddValue, kSubtractValue, kMultiplyValue, kThru,
        kNumFunctions
    };
    enum StringRepresentationPart : int {
        kConditionText,
        kInputText,
        kDomainText,
        kRangeText,
        kOutputText,
        kFunctionText
    };
    enum ModifierParam : int {
        kParamCurveBend = 0, kParamInverse = 1, kParamComponents = 3, kParamFunctionType = 4, kParamFunctions = 5,
        kParamModifyMode = 6, kParamIsOffset = 7, kParamCondition = 8, kParamInputLow = 9, kParamInputHigh = 10,
        kParamOutputLow = 11, kParamOutputHigh = 12, kParamInput = 13, kParamFunctionText = 14, kParamArrow = 15,
        kParamObservation = 16
    };
    enum Subsetting : int {
        kMilliseconds, kBeats, kUntranslated, kTranslated, kNewValue, kOldValue, kNumSubsettings
    };
    static constexpr char const* subsettingNames[kNumSubsettings] = { "ms",         "beats",     "untranslated",
                                                                      "translated", "new value", "old value" };
    static Subsetting SubsettingForName(std::string const& sName); // the first one for an unknown name

    // What the result changes. Presets store the numbers.
    enum ModifyMode : int {
        kVelocity,
        kPitch,
        kArticulation,
        kChannel,
        kDelay,
        kLength,
        kPlays,
        kDetune,
        kControllerNumber,
        kControllerValue,
        kNumModes,
        kFirstVariable = 1000 // and observations of variables count from here too
    };

    // A value and how editors show it
    struct Unit
    {
        enum EKind : int { kWhole, kDecimal, kNote, kTruth, kText = 9 };
        std::vector<std::string> getDisplayStringOptions() const; // of notes and truth values
        std::string getDisplayOptionForValue(double dValue) const;
        double getValueForDisplayOption(std::string const& sOption) const;
        std::string getStringRepresentation() const;

        int kind = kWhole;
        double value = 0.0;
        std::string text{}; // instead of a value: the name of a variable
    };

    struct Observation
    {
        enum ObservationParam : int {
            kParamType = 0, kParamAbsolute = 1, kParamRange = 2, kParamConstant = 3, kParamComponent = 4,
            kParamBeatUnit = 6, kParamVariable = 7
        };
        enum Type : int {
            kConstantValue, kCoinFlip, kPercentChance, kInputPitch, kInputVelocity, kInputArticulation, kInputChannel,
            kBeatPosition, kTimePosition, kComponentIsActive, kRange, kOnFromSilence, kOnFromInterruption, kIsNoteOff,
            kPreviousPitch, kPitchDifference, kPreviousVelocity, kVelocityDifference, kPreviousBeatPosition,
            kTimeDifference, kComponentWasActive, kPreviousRange, kRangeDifference, kVolume, kNumActiveRanges,
            kPitchIsActive, kRangeIsActive, kCCValue, kCCNumber, kPitchBend, kPortamentoLength,
            kGeneratedIsInterrupting, kRandomNumber, kVariable, kTimeSinceNoteOn, kNumTypes
        };

        explicit Observation(GenericMapper* pMapper = nullptr) : mapper(pMapper) {}
        void setObservationType(int iType);
        void setSubsetting(Subsetting eSubsetting, double dValue);
        void setBeatUnit(int iUnit);
        // Takes the next variable instead of the constant. After the last one comes the constant, for kVariable the
        // first variable.
        void switchPercentChanceVariable();

        // With or without the subsetting that menus add
        int getObservationTypeForString(std::string const& sText) const;
        std::string getStringForObservationType(int iType) const;
        std::string getStringWithSubsetting() const; // of its own type
        std::vector<int> getObservationTypesThisObservationCanBe() const;
        std::vector<std::string> getSubsettings(int iType) const;
        std::string getStringRepresentation() const;
        static bool isBooleanObservation(int iType);
        bool isInputObservationInParent() const;
        bool isParameterEnabled(ObservationParam eParam) const;
        std::string VariableName() const; // whose value it needs, or ""

        bool absoluteValue = false, rangeIsGlobal = false;
        Unit constantValue;
        int componentToObserve = 0;
        bool negate = false;
        GenericMapper* mapper;
        bool enabled = true, timeInMilliseconds = true, untranslated = true, newValue = true;
        int observationType = kConstantValue;
        static constexpr int kLastBeatUnit = 4;
        int beatUnit = 1; // 0 half notes, 1 quarters, 2 eighths ...

    private:
        void FitRange(); // of the modifier's input, if this observes it
    };

    struct GenericMappingFunction
    {
        explicit GenericMappingFunction(GenericMapper* pMapper) : observation(pMapper), mapper(pMapper)
        {
            observation.constantValue.kind = Unit::kDecimal; // factors may be small
        }
        // Others: the further inputs of a lattice; else the value to add, subtract or multiply with
        double computeMappingFunction(double dInput, std::span<double const> others) const;
        static int getFunctionTypeForString(std::string const& sText);
        static std::string getStringForFunctionType(int iType);
        std::string getStringRepresentation() const;
        bool isParameterNotHidden(ModifierParam eParam) const;
        int Index() const; // 0 when it isn't one of its mapper's

        float curveBend = 0.0f;
        bool inverse = false;
        TableEnvelope table; // y from 0 to 1
        Observation observation;
        int functionType = kCurve;
        GenericMapper* mapper;
        Unit inputLow, inputHigh{ 0, 127.0 }, outputLow, outputHigh{ 0, 127.0 };
    };

    struct BooleanTreeNode
    {
        enum NodeType : int { kAnd, kOr, kNot, kComparison };
        enum Comparator : int { kGreater, kGreaterEqual, kEqual, kNotEqual, kLess, kLessEqual, kNoComparison };

        explicit BooleanTreeNode(GenericMapper* pMapper) : rightObservation(pMapper), leftObservation(pMapper) {}
        BooleanTreeNode(BooleanTreeNode const& other);
        BooleanTreeNode(BooleanTreeNode&&) = default;
        BooleanTreeNode& operator=(BooleanTreeNode&&) = default;
        void changeNodeType(int iType); // a comparison that becomes something else goes on as its first child
        std::string getImportVariablesHeader() const; // the variables' names, with commas
        std::string getStringRepresentation() const;
        bool Observes(int iType) const;
        int Depth() const;
        template <class F> void ForEachObservation(F const& f)
        {
            if (nodeType == kComparison) {
                f(leftObservation);
                f(rightObservation);
            }
            for (BooleanTreeNode* p : { firstChild.get(), secondChild.get() })
                if (p)
                    p->ForEachObservation(f);
        }

        int comparator = kGreater;
        Observation rightObservation, leftObservation;
        std::unique_ptr<BooleanTreeNode> secondChild, firstChild;
        int nodeType = kComparison;
    };

    static constexpr int kMaxFunctions = 8, kMaxInputs = 8, kMaxDepth = 64, kMaxImports = 4096;

    explicit GenericMapper(Instrument& instrument);
    GenericMapper(GenericMapper const& other); // its parts refer to the copy, not to other
    GenericMapper& operator=(GenericMapper const&) = delete;

    void setComponentToModify(int iComponent, int iSlot, bool bGenerate);
    void setMappingFunction(int iType, int iFunction);
    void changeInputRangeLow(double d, int iFunction) { functions[iFunction].inputLow.value = d; }
    void changeInputRangeHigh(double d, int iFunction) { functions[iFunction].inputHigh.value = d; }
    void changeOutputRangeLow(double d, int iFunction) { functions[iFunction].outputLow.value = d; }
    void changeOutputRangeHigh(double d, int iFunction) { functions[iFunction].outputHigh.value = d; }
    void changeIsOffset(bool b) { isOffset = b; }
    void useConditionalAndResetSentence();
    void dontUseConditional() { usesConditional = false; }
    void andTopLevel() { WrapSentence(BooleanTreeNode::kAnd); }
    void orTopLevel() { WrapSentence(BooleanTreeNode::kOr); }
    void setModifyMode(int iMode);
    void setSubsetting(Subsetting eSubsetting, double dValue);
    void observationTypeDidChange();
    void AddFunction();                            // up to their maximum; a lattice becomes a curve
    void AddInputObservation();                    // up to their maximum; an empty lattice replaces the functions
    void ResizeLattice(int iInputs, size_t uRows); // and adds the observations that it lacks
    // Another case of the condition, with these values in place of the variables; false when one is missing
    bool importVariableValuesAndAddToImportTree(std::map<std::string, double> const& values);
    void ClearImportTree();

    std::string getStringRepresentation(StringRepresentationPart ePart) const;
    bool isParameterEnabled(ModifierParam) const { return true; }
    bool isParameterNotHidden(ModifierParam eParam) const;
    std::vector<std::string> getComponentsThisModifierCanBe() const;
    std::vector<std::string> getComponentsMoreComponentsToModifyCanBe() const
    {
        return getComponentsThisModifierCanBe();
    }
    std::vector<int> getFunctionTypesThisFunctionCanBe(int iFunction) const;
    std::vector<int> getModifyModesThisMapperCanBe() const;
    std::string getModifyModeStringForMode(int iMode) const;
    std::string getModifyModeWithSubsetting() const;            // as menus show the present mode
    int getModifyModeForString(std::string const& sText) const; // with or without the subsetting that menus add
    std::vector<std::string> getSubsettings(int iMode) const;
    int getMapperIndexInParent() const;              // -1: the instrument doesn't have it
    static bool IsTime(int iMode);                   // in milliseconds or beats
    static bool IsBuiltIn(std::string const& sName); // an observation or a mode has the name: menus find them by it
    bool Modifies(int iComponent) const;
    bool Generates(int iComponent) const { return generates && firstComponentToModify == iComponent; }
    BooleanTreeNode const& Condition() const { return importTree ? *importTree : booleanSentence; }
    template <class F> void ForEachObservation(F const& f)
    {
        f(inputObservation);
        for (Observation& o : inputObservations)
            f(o);
        for (GenericMappingFunction& function : functions)
            f(function.observation);
        booleanSentence.ForEachObservation(f);
        if (importTree)
            importTree->ForEachObservation(f);
    }
    void RefersToItself(); // after its parts were copied or read

    std::vector<GenericMappingFunction> functions; // at least one
    CLattice lattice;
    BooleanTreeNode booleanSentence;
    std::unique_ptr<BooleanTreeNode> importTree; // the condition, if there is one, instead of booleanSentence
    int importCount = 0;
    Observation inputObservation;
    std::vector<Observation> inputObservations; // further ones, for the lattice
    bool expanded = false, enabled = true, timeInMilliseconds = true;
    int firstComponentToModify = 0;
    std::vector<int> moreComponentsToModify;
    bool generates = false, isOffset = false;
    int modifyMode = kVelocity;
    bool usesConditional = false;
    Instrument& instrument;

private:
    void WrapSentence(int iType);
    void FitInputRange();  // to what is observed
    void FitOutputRange(); // to what is changed
};
}
