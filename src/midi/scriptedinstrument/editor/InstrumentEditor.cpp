/*
 * Builds the instrument editor, connects its tables and views to their delegates and carries the
 * buttons' actions to the shell. The layout creates the views, viewDidLoad attaches the delegates,
 * and TellParts copies the current instrument, shell and controller into them whenever one of
 * these changes. An action goes to the shell through Tell, and the tables then follow what the
 * instrument holds. The wrapper at the end owns the controller: it creates it on opening and, on
 * closing, lets it forget the instrument before the window goes.
 */
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include "midi/scriptedinstrument/editor/ComponentsEditor.h"
#include "midi/scriptedinstrument/editor/ModifierRows.h"
#include "midi/scriptedinstrument/editor/VariablesEditor.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include "platform/kit/FilePanel.h"
#include "platform/kit/HostWindow.h"

inline namespace vxdsp {

using VC = GenericScriptedInstrumentViewController;
using CShell = CMidiGenericScriptedInstrumentShell;

char const* const dspOpenGenericScriptedInstrumentEditorNotification =
    "openGenericScriptedInstrumentEditorNotification";

static void LayOut(KitViewController& viewController, KitView& view)
{
    auto& c = static_cast<VC&>(viewController);
    view.SetFrame({ 0.0, 0.0, 1000.0, 1000.0 });
    // On keeps only a weak pointer to the controller, so a button that outlives it does nothing.
    const auto button = [&](double x, double y, char const* pTitle, void (VC::*pAction)(KitControl*)) {
        AddView<KitButton>(view, KitButton::kPush, pTitle, KitRect{ x, y, 80.0, 22.0 })->action = On(&c, pAction);
    };
    const auto table = [&](KitRect const& frame, std::vector<KitTableColumn> const& vColumns) {
        auto* const pTable = AddView<KitTableView>(view, frame);
        for (KitTableColumn const& column : vColumns)
            pTable->AddColumn(column);
        return pTable;
    };
    button(10.0, 970.0, "Load...", &VC::loadPreset);
    button(100.0, 970.0, "Save...", &VC::savePreset);
    c.presetText = AddLabel(view, { 190.0, 970.0, 500.0, 22.0 });
    // The items follow the values of pitchRemappingMode: ReloadTables selects by the mode and
    // changePitchRemappingMode sends the index.
    auto* const pRemapping = AddView<KitPopUpButton>(view, KitRect{ 700.0, 970.0, 140.0, 22.0 });
    for (char const* pTitle : { "Play Translated Pitches", "Translate for Modifiers Only" })
        pRemapping->AddItem(pTitle);
    pRemapping->action = On(&c, &VC::changePitchRemappingMode);
    c.PitchRemappingModePopUpButton = pRemapping;
    auto* const pPedal =
        AddView<KitButton>(view, KitButton::kCheckbox, "Invert Sustain Pedal", KitRect{ 850.0, 970.0, 140.0, 22.0 });
    pPedal->action = On(&c, &VC::changePedalInversion);
    c.pedalInversionCheckbox = pPedal;

    c.pitchRangesView = AddView<MultisliderView>(view, KitRect{ 10.0, 880.0, 630.0, 80.0 });
    c.polyphonyModeRadioButtons = AddView<PolyphonyModeRadioButtonView>(view, KitRect{ 650.0, 880.0, 340.0, 80.0 });
    c.PitchRangeOffsetsTableView =
        table({ 10.0, 760.0, 630.0, 110.0 },
              { { "rangeInfo", "Range", 150.0 }, { "rangeLabel", "Label", 150.0 }, { "rangeOffset", "Offset", 80.0 } });
    button(650.0, 848.0, "Add Range", &VC::addPitchRange);
    button(740.0, 848.0, "Remove", &VC::removePitchRange);

    // ComponentTableDelegate compares these titles, not the identifiers, to choose a cell. If
    // "Mute" were renamed here alone, that column would be filled with trigger cells.
    c.componentTableView = table({ 10.0, 590.0, 890.0, 160.0 }, { { "layer", "Layer", 200.0 },
                                                                  { "articulation", "Enable by ArtID", 100.0 },
                                                                  { "mute", "Mute", 60.0 },
                                                                  { "default", "Default Enabled", 100.0 },
                                                                  { "trigger", "Triggered by", 430.0 } });
    button(910.0, 728.0, "Add", &VC::addComponent);
    button(910.0, 700.0, "Remove", &VC::removeComponent);
    // MakeCell asks for this identifier and casts the result without a check, so the controller
    // type must be the same in both places.
    RegisterCell<ComponentTriggeredByViewController>(c.componentTableView, "ComponentTriggeredByCellView");

    c.variablesTableView = table({ 10.0, 480.0, 890.0, 100.0 }, { { "name", "Name", 200.0 },
                                                                  { "type", "Type", 100.0 },
                                                                  { "init", "Default", 100.0 },
                                                                  { "triggeredby", "Triggered by", 100.0 },
                                                                  { "updatemode", "Update", 160.0 },
                                                                  { "currentvalue", "Value", 100.0 },
                                                                  { "userfacing", "Parameter", 80.0 } });
    button(910.0, 558.0, "Add", &VC::addVariable);
    button(910.0, 530.0, "Remove", &VC::removeVariable);

    c.ModifiersTableView = table({ 10.0, 10.0, 890.0, 460.0 }, { { "modifier", "Modifier", 890.0 } });
    button(910.0, 448.0, "Add", &VC::addModifierRow);
    button(910.0, 420.0, "Remove", &VC::removeModifierRow);
    button(910.0, 392.0, "Duplicate", &VC::duplicateSelectedModifier);
    RegisterCell<ModifierSummaryViewController>(c.ModifiersTableView, "ModifierSummaryCellView");
    c.ModifiersTableView->RegisterTemplate("InstrumentModifierRowView", [](KolxObject*) -> KolxRef<KitView> {
        return KitNew<InstrumentModifierRowView>();
    });
}
[[maybe_unused]] static const bool s_bLaidOut = KitRegisterLayout("GenericScriptedInstrumentViewController", LayOut);

void CInstrumentEditorPart::ReloadModifiers() const
{
    // Before the view is loaded there is no table, and nothing needs reloading.
    if (genericScriptedInstVC && genericScriptedInstVC->ModifiersTableView)
        genericScriptedInstVC->ModifiersTableView->reloadData();
}

void CInstrumentEditorPart::ReloadOtherEditors() const
{
    // Tell calls this only after it has checked shell, so shell isn't null here.
    if (genericScriptedInstVC)
        shell->ReloadEditors(genericScriptedInstVC);
}

VC::GenericScriptedInstrumentViewController()
    : KitViewController("GenericScriptedInstrumentViewController"),
      pitchRangesDelegate(KitNew<PitchRangesMultisliderDelegate>()),
      pitchRangeOffsetsTableDelegate(KitNew<PitchRangeOffsetsTableDelegate>()),
      componentTableDelegate(KitNew<ComponentTableDelegate>()),
      variablesTableDelegate(KitNew<VariablesTableDelegate>()), modifiersTableDelegate(KitNew<ModifiersTableDelegate>())
{
    // The controller is a part itself, and Join copies this pointer from it to the others. It is
    // weak, so the parts don't keep the controller alive.
    genericScriptedInstVC = this;
}

// Others may still hold the view
VC::~GenericScriptedInstrumentViewController()
{
    // Asked first, because View() is for a loaded view here and the table pointers are still empty
    // without one.
    if (!IsViewLoaded())
        return;
    // The window may have another delegate by now, which must stay.
    if (KitWindow* const pWindow = View()->Window(); pWindow && pWindow->delegate == this)
        pWindow->delegate = nullptr;
    for (KitTableView* p : { ModifiersTableView.Get(), componentTableView.Get(), PitchRangeOffsetsTableView.Get(),
                             variablesTableView.Get() })
        if (p) {
            // The delegate goes first, so the reload finds none and the table doesn't ask an
            // object that is about to go.
            p->delegate = nullptr;
            p->reloadData();
        }
    if (pitchRangesView) {
        pitchRangesView->dataSource = nullptr;
        pitchRangesView->delegate = nullptr;
    }
}

void VC::TellParts()
{
    // The radio buttons are a view and don't exist until the layout has run, hence the null check
    // and the second call from viewDidLoad.
    for (CInstrumentEditorPart* p : std::initializer_list<CInstrumentEditorPart*>{
             pitchRangesDelegate.Get(), pitchRangeOffsetsTableDelegate.Get(), componentTableDelegate.Get(),
             variablesTableDelegate.Get(), modifiersTableDelegate.Get(), polyphonyModeRadioButtons.Get() })
        if (p)
            p->Join(*this);
}

void VC::ReloadTables()
{
    // The controls used below are created with the view; setInstrument may be called earlier.
    if (!IsViewLoaded())
        return;
    for (KitTableView* p : { componentTableView.Get(), ModifiersTableView.Get(), PitchRangeOffsetsTableView.Get(),
                             variablesTableView.Get() })
        p->reloadData();
    polyphonyModeRadioButtons->reloadData();
    // Shell and instrument are set by separate calls, so either can be missing while the other is
    // there.
    if (shell)
        pedalInversionCheckbox->SetState(shell->IsPedalInverted());
    if (instrument)
        PitchRemappingModePopUpButton->SelectItemAtIndex(instrument->state.pitchRemappingMode);
}

void VC::reloadData()
{
    if (!IsViewLoaded())
        return;
    // This is what sets it apart from ReloadTables, which leaves the ranges of the slider alone.
    pitchRangesView->removeAllRanges();
    ReloadTables();
}

void VC::setShell(CShell* pShell)
{
    // Nothing is reloaded here. If the shell is set before the instrument, the reload in
    // setInstrument shows the pedal's state too.
    shell = pShell;
    TellParts();
}
void VC::setInstrument(GenericScriptedInstrument* pInstrument)
{
    instrument = pInstrument;
    TellParts();
    ReloadTables();
}
void VC::Forget()
{
    // Cleared first, so that the single TellParts in setInstrument takes both pointers from the
    // parts and the reload then runs without an instrument.
    shell = nullptr;
    setInstrument(nullptr);
}

void VC::viewDidLoad()
{
    pitchRangesView->dataSource = pitchRangesDelegate.Get();
    pitchRangesView->delegate = pitchRangesDelegate.Get();
    pitchRangesView->maximum = 127;
    pitchRangesView->minimum = 1;
    ModifiersTableView->delegate = modifiersTableDelegate.Get();
    componentTableView->delegate = componentTableDelegate.Get();
    PitchRangeOffsetsTableView->delegate = pitchRangeOffsetsTableDelegate.Get();
    variablesTableView->delegate = variablesTableDelegate.Get();
    variablesTableView->allowsColumnSelection = variablesTableView->allowsTypeSelect = false;
    ModifiersTableView->backgroundColor = componentTableView->backgroundColor = InstrumentColors::kEditor;
    // Has to come before ReloadTables: the delegates read their own copies of the pointers, and
    // the radio buttons have received none until now.
    TellParts();
    ReloadTables();
}

void VC::resetUIOnLoad(std::string const& sPath)
{
    // Called for its effect: it loads the view, and presetText is set only by the layout.
    View();
    presetText->SetStringValue(sPath);
    reloadData();
}

void VC::updateRealtimeValues()
{
    // The views are touched on the main queue. The controller may be gone when the block runs, so
    // it holds a weak pointer and checks it.
    MainQueue::Async([pWeak = KitWeak<VC>(this)] {
        if (pWeak && pWeak->IsViewLoaded() && pWeak->variablesTableView)
            pWeak->variablesTableDelegate->ShowCurrentValues(pWeak->variablesTableView);
    });
}

void VC::windowWillClose(KitWindow*)
{
    // closeEditor has cleared shell by the time it closes the window, so that path doesn't ask the
    // shell to close the editor again.
    if (shell)
        shell->CloseEditor(0);
}

// Presets

static void ShowProblem(char const* pText) { ShowAlert(AlertLevel::Caution, "", pText, "OK", 0.0); }

void VC::loadPreset(KitControl*)
{
    KitOpenPanel panel;
    panel.message = "Choose preset";
    panel.allowedTypes = { "ari" };
    if (!panel.RunModal())
        return;
    const std::string sPath = panel.Path();
    // The shell gets the address of a std::string that lives only for this call. The path is shown
    // only if the shell accepted it.
    if (Tell(CShell::LoadPresetFile, nullptr, sPath))
        resetUIOnLoad(sPath);
    else
        ShowProblem("The preset can't be read. The instrument is as it was.");
}

void VC::savePreset(KitControl*)
{
    KitSavePanel panel;
    panel.title = "Save preset";
    panel.allowedTypes = { "ari" };
    panel.hidesExtension = true;
    panel.proposedName = "preset";
    // Cancelling the panel ends the condition before Tell, so it brings no message.
    if (panel.RunModal() && !Tell(CShell::SavePresetFile, nullptr, panel.Path()))
        ShowProblem("The preset can't be written.");
}

// Entries

void VC::addComponent(KitControl*)
{
    // Tell also fails without a shell, and then the table must not change.
    if (!Tell(CShell::AddComponent))
        return;
    // The new component is the last one: with five components after the call, row 4 is inserted.
    componentTableView->InsertRow(long(instrument->components.size()) - 1);
    ReloadModifiers();
}
void VC::removeComponent(KitControl*)
{
    const int iRow = int(componentTableView->selectedRow());
    // The shell gets the row, that is the index in components, and not the component's number. The
    // table's row goes only after success, which keeps rows and components in step.
    if (iRow < 0 || !Tell(CShell::RemoveComponent, nullptr, iRow))
        return;
    componentTableView->RemoveRow(iRow);
    ReloadModifiers();
}

void VC::addPitchRange(KitControl*)
{
    if (!instrument)
        return;
    // The number of ranges, not the result of Tell, decides whether a range was added, so any call
    // that leaves it unchanged brings the message.
    const size_t uBefore = instrument->state.ranges.size();
    Tell(CShell::AddPitchRange);
    if (instrument->state.ranges.size() != uBefore)
        pitchRangesView->SetNeedsDisplay();
    else
        ShowProblem("Please free up pitches 126-127 to add a range");
    PitchRangeOffsetsTableView->reloadData();
}
void VC::removePitchRange(KitControl*)
{
    // -1 means that no range is selected. The index is read before removeSelectedRange, which may
    // change the selection.
    const int iRange = pitchRangesView->selectedIndex;
    if (iRange != -1)
        Tell(CShell::RemovePitchRange, nullptr, iRange);
    pitchRangesView->removeSelectedRange();
    PitchRangeOffsetsTableView->reloadData();
}

void VC::addVariable(KitControl*)
{
    if (!Tell(CShell::AddVariable))
        return;
    // As with components, the new entry is expected at the end.
    variablesTableView->InsertRow(long(instrument->variables.size()) - 1);
    ReloadModifiers();
}
void VC::removeVariable(KitControl*)
{
    const int iRow = int(variablesTableView->selectedRow());
    if (iRow < 0 || !Tell(CShell::RemoveVariable, nullptr, iRow))
        return;
    // The modifiers are reloaded after this because they show the names of variables.
    variablesTableView->RemoveRow(iRow);
    ReloadModifiers();
}

void VC::addModifierRow(KitControl*)
{
    // A modifier starts with a component to modify, here the first one, so without components none
    // is added. This time the component's number is sent, not its index.
    if (instrument && !instrument->components.empty() &&
        Tell(CShell::AddModifier, nullptr, instrument->components[0].componentNumber))
        ModifiersTableView->InsertRow(long(instrument->modifiers.size()) - 1);
}
void VC::removeModifierRow(KitControl*)
{
    const int iRow = int(ModifiersTableView->selectedRow());
    if (iRow < 0 || !Tell(CShell::RemoveModifier, nullptr, iRow))
        return;
    ModifiersTableView->RemoveRow(iRow);
    ModifiersTableView->reloadData(); // other modifiers may have gone with its component
    componentTableView->reloadData();
}
void VC::duplicateSelectedModifier(KitControl*)
{
    const int iRow = int(ModifiersTableView->selectedRow());
    // The copy becomes the last modifier, so its row is inserted at the end and not below the
    // selected one.
    if (iRow >= 0 && Tell(CShell::DuplicateModifier, nullptr, iRow))
        ModifiersTableView->InsertRow(long(instrument->modifiers.size()) - 1);
}

void VC::changePitchRemappingMode(KitControl*)
{
    // The index is the mode itself; see the order of the titles in LayOut.
    Tell(CShell::PitchRemappingMode, nullptr, int(PitchRemappingModePopUpButton->IndexOfSelectedItem()));
}
void VC::changePedalInversion(KitControl*)
{
    // The argument must stay a bool, since the shell is given its address and not its type.
    Tell(CShell::PedalInversion, nullptr, pedalInversionCheckbox->State() != 0);
}

// The window

using CWrapper = GenericScriptedInstrumentEditorWrapper;

void CWrapper::openEditor()
{
    // The controller is kept when the editor is opened again. setShell and setInstrument do
    // nothing before it exists, so they have to follow the first openEditor.
    if (!m_pController)
        m_pController = KitNew<VC>();
    KitShowInHostWindow(dspOpenGenericScriptedInstrumentEditorNotification, "Duruvidi Vorizizuzu Zadazidudi",
                        m_pController->View(), m_pController.Get());
}
void CWrapper::closeEditor()
{
    if (!m_pController)
        return;
    // Forget comes first, so the parts have let go of the instrument and shell before the window
    // closes. The reference is dropped last, as the view is still needed for closing.
    m_pController->Forget();
    KitCloseHostWindow(m_pController->View());
    m_pController = nullptr;
}
void CWrapper::setShell(CShell* pShell)
{
    if (m_pController)
        m_pController->setShell(pShell);
}
void CWrapper::setInstrument(GenericScriptedInstrument* pInstrument)
{
    if (m_pController)
        m_pController->setInstrument(pInstrument);
}
void CWrapper::updateViewController()
{
    // Loads the view if necessary and rebuilds all of it, the slider's ranges included.
    if (m_pController)
        m_pController->resetUIOnLoad("");
}
void CWrapper::updateViewControllerRealtimeValues()
{
    // Only the current values of the variables are refreshed, and that happens later on the main
    // queue.
    if (m_pController)
        m_pController->updateRealtimeValues();
}
}
