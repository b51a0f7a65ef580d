#pragma once
#include "midi/scriptedinstrument/GenericScriptedInstrumentProcessor.h"
#include "midi/scripts/MidiScriptsBaseShell.h"

inline namespace vxdsp {

class GenericScriptedInstrumentEditorWrapper;
class GenericScriptedInstrumentViewController;

// An instrument that is described by components, variables, ranges and modifiers instead of a program. Its preset is a
// text; variables may be parameters. Editors read the instrument, and change it through UpdateFromUI alone.
class CMidiGenericScriptedInstrumentShell final : public CMidiScriptsBaseShell
{
public:
    // Commands of editors. InstrumentCommands.cpp says for each what the two arguments of UpdateFromUI point to.
    enum GenericInstrumentSetting : int32_t {
        LoadPresetFile, LoadPresetText, SavePresetFile, SavePresetText, AddComponent, RenameComponent, ComponentType,
        ComponentControlType, ComponentTrackMovement, ComponentTriggeredBy, RemoveComponent, AddPitchRange,
        RemovePitchRange, PolyphonyMode, PitchRangeBound, ComponentEnable, ComponentRuleFlag, AddModifier,
        RemoveModifier, DuplicateModifier, ModifierCondition, ModifierEnabled, ImportVariablesHeader,
        ImportVariableValues, ClearImportTree, BooleanNodeType, BooleanComparator, ObservationType, UnitDisplayOption,
        UnitValue, ObservationComponent, ObservationAbsolute, ObservationNot, ObservationBeatUnit, ObservationRange,
        ObservationPercentChanceVariable, ObservationSubsetting, ModifierSubsetting, FunctionType, BeginLatticeImport,
        EndLatticeImport, FunctionInverse, FunctionOutputLow, FunctionOutputHigh, FunctionInputLow, FunctionInputHigh,
        FunctionCurveBend, FunctionTablePoint, LatticeDataRow, AddInputObservation, RemoveInputObservation,
        AddFunction, RemoveFunction, ComponentToModify, AddComponentToModify, RemoveComponentToModify,
        GenerateInputEvent, ModifyMode, ModifierIsOffset, AndTopLevel, OrTopLevel, RangePitchOffset, RangeLabel,
        PitchRemappingMode, PedalInversion, ModifierExpanded, VariableName, VariableType, VariableInitValue,
        VariableTriggeredBy, VariableUpdateMode, VariableUserFacing, AddVariable, RemoveVariable
    };
    // Structures that arguments point to
    struct TComponentSwitch
    {
        int32_t m_iWhich, m_iComponent; // m_iWhich 0: mute, 1: enabled by default
    };
    struct TRuleSwitch
    {
        int32_t m_iWhich; // 1 plays, 2 is silent
        bool m_bOn;
    };
    struct TRuleKey
    {
        int32_t m_iComponent;
        std::string m_sKey;
    };
    struct TRangeEdge
    {
        int32_t m_iRange;
        bool m_bLow;
    };
    struct TSubsetting
    {
        int32_t m_iSubsetting;
        double m_dValue;
    };
    struct TImport
    {
        std::map<std::string, double> const* m_pValues;
        bool* m_pDone;
    };
    struct TSlot
    {
        int32_t m_iSlot, m_iComponent;
    };
    struct TLatticeSize
    {
        int32_t m_iInputs, m_iRows;
    };
    using TPoint = std::pair<double, double>;

    CMidiGenericScriptedInstrumentShell();
    ~CMidiGenericScriptedInstrumentShell() override;

    long GetNumControllers() const override { return kFirstScriptController + kMostParameters; }
    long GetNumEditors() const override { return IsMainUIEnabled(); }
    long GetProcessDelay() override;
    int GetArticulationIDLimit() const override { return m_pProcessor->GetArticulationIDLimit(); }
    int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize) const override
    {
        return m_pProcessor->GetArticulationLabel(iID, pBuffer, uSize);
    }
    bool SupportsEditorViewControllers() override { return true; }
    bool UseExtendedControlSelection() const override { return true; }
    void SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* pInterface) override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void CallProcessorProcessMidi(long lPosition, long lFrames) override;
    void ExtParsVisibilityChange(bool bVisible) override;
    void SetSettingDirty(bool bDirty) override;
    void OnIdle() override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel) override;
    bool CloseEditor(long lIndex) override;

    // The main thread. False: a preset could not be read or written, and nothing has changed.
    bool UpdateFromUI(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    void OpenPresetInEditor(std::string const& sPreset); // the editor in a window of its own; loads nothing
    static bool IsMainUIEnabled();
    void ReloadEditors(GenericScriptedInstrumentViewController const* pBut); // that one has made a change
    GenericScriptedInstrument& GetInstrument() { return Engine().instrument; }
    bool IsPedalInverted() { return Engine().sustainModule.inverted; }

private:
    enum EParam : int { kGlobalHeading = 1, kScriptHeading = 19 };
    static constexpr long kMostParameters = 1000;
    // What has to follow a change, in bits
    enum ENews : unsigned { kNothing = 0, kSetup = 1, kValues = 2, kControllers = 4 };

    CMidiProcessorGenericScriptedInstrument& Engine()
    {
        return static_cast<CMidiProcessorGenericScriptedInstrument&>(*m_pProcessor);
    }
    unsigned Change(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    unsigned ChangeComponent(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    unsigned ChangeRange(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    unsigned ChangeModifier(GenericInstrumentSetting eSetting, GenericMapper* pMapper, void* pFirst, void* pSecond);
    unsigned ChangeObservation(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    unsigned ChangeFunction(GenericInstrumentSetting eSetting, GenericMapper::GenericMappingFunction& function,
                            void* pFirst);
    unsigned ChangeVariable(GenericInstrumentSetting eSetting, void* pFirst, void* pSecond);
    std::string PresetText();
    bool LoadPreset(std::string const& sText);

    void CreateUserFacingControllersFromGSIVariables(); // under the script lock
    void UpdateUserFacingControllers();
    void TellNewControllers();
    void WriteValue(long lIndex, double dValue);
    void EnsureSubViewsHaveShellReferences();

    KolxRef<GenericScriptedInstrumentEditorWrapper> m_pEditorWrapper;
    KolxRef<GenericScriptedInstrumentViewController> m_pMainEditorViewController;
    bool m_bEditorWrapperReady = false;
    std::vector<char> m_vRetainedSettings; // a record in settings that is only kept
    struct TWriting
    {
        long m_lIndex = 0, m_lPosition = 0; // 0: none
    } m_Writing;                            // the main thread's: the parameter that the shell itself turns
};
}
