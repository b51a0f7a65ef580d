#pragma once
#include "midi/scriptedinstrument/editor/PitchRangesEditor.h"

inline namespace vxdsp {

class ComponentTableDelegate;
class ModifiersTableDelegate;
class VariablesTableDelegate;

// The notification that asks the host to put the editor's "view" into a window with a "title"
extern char const* const dspOpenGenericScriptedInstrumentEditorNotification;

// The whole instrument: presets, ranges, components, variables and modifiers
class GenericScriptedInstrumentViewController final : public KitViewController,
                                                      public KitWindowDelegate,
                                                      public CInstrumentEditorPart
{
public:
    GenericScriptedInstrumentViewController();
    ~GenericScriptedInstrumentViewController() override;

    void setShell(CShell* pShell);
    void setInstrument(GenericScriptedInstrument* pInstrument);
    void Forget(); // the shell is being deleted
    void reloadData();
    void resetUIOnLoad(std::string const& sPath); // shows everything again; the path of the preset, or ""
    void updateRealtimeValues();                  // on the main thread, soon
    void windowWillClose(KitWindow*) override;

    void loadPreset(KitControl*);
    void savePreset(KitControl*);
    void addComponent(KitControl*);
    void removeComponent(KitControl*);
    void addPitchRange(KitControl*);
    void removePitchRange(KitControl*);
    void addVariable(KitControl*);
    void removeVariable(KitControl*);
    void addModifierRow(KitControl*);
    void removeModifierRow(KitControl*);
    void duplicateSelectedModifier(KitControl*);
    void changePitchRemappingMode(KitControl*);
    void changePedalInversion(KitControl*);

    KitWeak<KitTextField> presetText;
    KitWeak<MultisliderView> pitchRangesView;
    KitWeak<PolyphonyModeRadioButtonView> polyphonyModeRadioButtons;
    KitWeak<KitTableView> ModifiersTableView, componentTableView, PitchRangeOffsetsTableView, variablesTableView;
    KitWeak<KitPopUpButton> PitchRemappingModePopUpButton;
    KitWeak<KitButton> pedalInversionCheckbox;

protected:
    void viewDidLoad() override;

private:
    void TellParts();
    void ReloadTables();

    KolxRef<PitchRangesMultisliderDelegate> pitchRangesDelegate;
    KolxRef<PitchRangeOffsetsTableDelegate> pitchRangeOffsetsTableDelegate;
    KolxRef<ComponentTableDelegate> componentTableDelegate;
    KolxRef<VariablesTableDelegate> variablesTableDelegate;
    KolxRef<ModifiersTableDelegate> modifiersTableDelegate;
};

// The editor in a window of its own, as the plug-in sees it
class GenericScriptedInstrumentEditorWrapper final : public KolxObject
{
public:
    ~GenericScriptedInstrumentEditorWrapper() override { closeEditor(); }
    void openEditor(); // or brings it to the front
    void closeEditor();
    // These do nothing before openEditor
    void setShell(CMidiGenericScriptedInstrumentShell* pShell);
    void setInstrument(GenericScriptedInstrument* pInstrument);
    void updateViewController();
    void updateViewControllerRealtimeValues();
    GenericScriptedInstrumentViewController* editorViewController() const { return m_pController.Get(); }

private:
    KolxRef<GenericScriptedInstrumentViewController> m_pController;
};
}
