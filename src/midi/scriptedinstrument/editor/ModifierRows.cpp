/*
 * Shows the modifiers of an instrument as table rows in two forms: a short summary, or a tall row
 * with editors for the condition, inputs, functions and destination. The modifier's expanded flag
 * picks the form, so opening or closing sends that flag to the shell and reloads the table. A tall
 * row shares its mapper with four delegates that feed its inner tables. Actions identify the
 * modifier mostly by the row's current position, send a message, and then read the model again to
 * show the result.
 */
#include "midi/scriptedinstrument/editor/ModifierRows.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include "platform/Notifications.h"

inline namespace vxdsp {

using M = GenericMapper;
using CShell = CMidiGenericScriptedInstrumentShell;
using CSummaryVC = ModifierSummaryViewController;
using CRow = InstrumentModifierRowView;

// The top line of controls in a tall row starts at 430 and is 22 high, so it reaches 452; the
// expanded height has to stay above that.
static constexpr double kExpandedHeight = 457.0, kSummaryHeight = 60.0, kRowWidth = 890.0;
static constexpr char kSummaryLayout[] = "GenericScriptedInstrumentModifierSummary";

double ModifiersTableDelegate::tableView_heightOfRow(KitTableView*, long lRow)
{
    // The test for a missing instrument comes first, as the list can't be read without one. The
    // choice must agree with the one in the method below, or a row gets the wrong height.
    return !instrument || instrument->modifiers[lRow]->expanded ? kExpandedHeight : kSummaryHeight;
}

KolxRef<KitView> ModifiersTableDelegate::tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const*,
                                                                          long lRow)
{
    // Unlike the height, a view needs the instrument to be set and lRow to be a valid index into
    // its modifiers.
    M& mapper = *instrument->modifiers[lRow];
    if (mapper.expanded) {
        // The identifier must be registered for InstrumentModifierRowView, because the cast below
        // isn't checked.
        const KolxRef<KitView> pView = pTable->makeViewWithIdentifier("InstrumentModifierRowView", nullptr);
        static_cast<CRow*>(pView.Get())->Show(mapper, *this);
        return pView;
    }
    const auto pCell = MakeCell<CSummaryVC>(pTable, "ModifierSummaryCellView", kSummaryLayout);
    pCell->controller->Join(*this);
    // Bound before reloadData, which dereferences it.
    pCell->controller->genericMapper = &mapper;
    pCell->controller->reloadData();
    return pCell;
}

// Summaries

static void LayOutSummary(KitViewController& viewController, KitView& view)
{
    // An unchecked cast: kSummaryLayout may be used with ModifierSummaryViewController alone.
    auto& c = static_cast<CSummaryVC&>(viewController);
    view.SetFrame({ 0.0, 0.0, kRowWidth, kSummaryHeight });
    c.expandButton = AddView<KitButton>(view, KitButton::kPush, "Edit", KitRect{ 0.0, 20.0, 50.0, 22.0 });
    c.expandButton->action = On(&c, &CSummaryVC::expandWasPushed);
    c.conditionalIFLabel = AddLabel(view, { 55.0, 20.0, 20.0, 22.0 }, "IF");
    c.conditionalIFLabel->textColor = InstrumentColors::kPaleWhite;
    c.conditionalText = AddLabel(view, { 75.0, 5.0, 200.0, 50.0 });
    c.inputText = AddLabel(view, { 280.0, 20.0, 150.0, 22.0 });
    c.inputArrow = AddView<KitImageView>(view, KitRect{ 435.0, 20.0, 20.0, 20.0 });
    // Has the same place in the row as functionSummaryText below; reloadData shows or hides each
    // by its own parameter.
    c.functionSummaryView = AddView<ModifierFunctionSummaryView>(view, KitRect{ 460.0, 5.0, 150.0, 50.0 });
    c.functionSummaryText = AddLabel(view, { 460.0, 20.0, 150.0, 22.0 });
    c.outputArrow = AddView<KitImageView>(view, KitRect{ 615.0, 20.0, 20.0, 20.0 });
    c.outputText = AddLabel(view, { 640.0, 20.0, 240.0, 22.0 });
    c.domainText = AddLabel(view, { 460.0, 0.0, 75.0, 10.0 });
    c.rangeText = AddLabel(view, { 535.0, 0.0, 75.0, 10.0 });
    c.domainText->hidden = c.rangeText->hidden = true;
    for (KitTextField* p :
         { c.outputText.Get(), c.inputText.Get(), c.conditionalText.Get(), c.functionSummaryText.Get() })
        p->backgroundColor = InstrumentColors::kCell;
}
[[maybe_unused]] static const bool s_bLaidOut = KitRegisterLayout(kSummaryLayout, LayOutSummary);

void CSummaryVC::reloadData()
{
    M const& m = *genericMapper;
    const std::pair<KitTextField*, M::StringRepresentationPart> aTexts[] = {
        { outputText, M::kOutputText }, { inputText, M::kInputText }, { conditionalText, M::kConditionText },
        { domainText, M::kDomainText }, { rangeText, M::kRangeText }, { functionSummaryText, M::kFunctionText },
    };
    // Texts are set even for labels that are hidden afterwards. The colour tells whether the
    // modifier is enabled: amber if it is, grey if not.
    for (auto const& [pText, ePart] : aTexts) {
        pText->SetStringValue(m.getStringRepresentation(ePart));
        pText->textColor = m.enabled ? InstrumentColors::kAmber : InstrumentColors::kLightGrey;
    }
    conditionalText->hidden = conditionalIFLabel->hidden = !m.usesConditional;
    inputText->hidden = inputArrow->hidden = !m.isParameterNotHidden(M::kParamInput);
    functionSummaryView->hidden = !m.isParameterNotHidden(M::kParamFunctions);
    functionSummaryText->hidden = !m.isParameterNotHidden(M::kParamFunctionText);
    // The arrow leads from the function to the output, so it goes only when both forms of the
    // function are hidden.
    outputArrow->hidden = functionSummaryView->hidden && functionSummaryText->hidden;
    functionSummaryView->Join(*this);
    functionSummaryView->mapper = genericMapper;
    functionSummaryView->SetNeedsDisplay();
}

void CSummaryVC::expandWasPushed(KitControl*)
{
    // The table lists the instrument's modifiers in order, so the row number is also the
    // modifier's index. It is negative when the view has no row.
    const int iModifier = RowOf(View());
    if (iModifier < 0)
        return;
    // The flag must change before the reload, since the reload asks the delegate for heights and
    // views, and both depend on it.
    Tell(CShell::ModifierExpanded, true, iModifier);
    Enclosing<KitTableView>(View())->reloadData();
}

// Whole rows

CRow::InstrumentModifierRowView()
    : KitTableCellView(KitRect{ 0.0, 0.0, kRowWidth, kExpandedHeight }),
      booleanSentenceOutlineDelegate(KitNew<BooleanSentenceOutlineDelegate>()),
      inputObservationTableViewDelegate(KitNew<InputObservationTableDelegate>()),
      functionsTableViewDelegate(KitNew<ModifierFunctionsTableDelegate>()),
      componentsToModifyTableViewDelegate(KitNew<ComponentsToModifyTableDelegate>())
{
    const auto button = [this](KitButton::EKind eKind, char const* pTitle, double x, double y, double dWidth,
                               void (CRow::*pAction)(KitControl*)) {
        auto* const p = AddView<KitButton>(*this, eKind, pTitle, KitRect{ x, y, dWidth, 22.0 });
        p->action = On(this, pAction);
        return p;
    };
    const auto push = [&](char const* pTitle, double x, double y, void (CRow::*pAction)(KitControl*)) {
        return button(KitButton::kPush, pTitle, x, y, 60.0, pAction);
    };
    // Each table gets a single column of its full width, without a name or title.
    const auto setUp = [](KitTableView* pTable) {
        pTable->AddColumn({ "", "", pTable->Frame().width });
        pTable->backgroundColor = InstrumentColors::kEditor;
        return pTable;
    };
    collapseButton = push("Close", 0.0, 430.0, &CRow::collapseButtonPressed);
    isEnabledButton = button(KitButton::kCheckbox, "On", 70.0, 430.0, 40.0, &CRow::isEnabledChanged);
    ifButton = button(KitButton::kCheckbox, "IF", 120.0, 430.0, 40.0, &CRow::ifButtonChanged);
    // This button and the next aren't kept in fields, because reloadData has nothing to update in
    // them.
    push("and", 170.0, 430.0, &CRow::andTopLevel);
    push("or", 235.0, 430.0, &CRow::orTopLevel);
    importVariablesButton =
        button(KitButton::kPush, "Import Variables...", 300.0, 430.0, 140.0, &CRow::importVariablesClicked);
    booleanSentenceOutlineView = AddView<KitOutlineView>(*this, KitRect{ 0.0, 230.0, 440.0, 195.0 });
    setUp(booleanSentenceOutlineView);
    // The outline mixes three kinds of cells, so each is registered under its own identifier.
    // These names must match the ones its delegate asks for.
    RegisterCell<BooleanNodeViewController>(booleanSentenceOutlineView, "BooleanNodeCellView");
    RegisterCell<BooleanComparatorViewController>(booleanSentenceOutlineView, "BooleanComparatorCellView");
    RegisterCell<ObservationViewController>(booleanSentenceOutlineView, "ObservationCellView");

    inputObservationTableView = setUp(AddView<KitTableView>(*this, KitRect{ 0.0, 30.0, 440.0, 195.0 }));
    RegisterCell<ObservationViewController>(inputObservationTableView, "InputObservationCellView");
    push("Add", 0.0, 4.0, &CRow::addInputObservationClicked);
    push("Remove", 65.0, 4.0, &CRow::removeInputObservationClicked);

    functionsTableView = setUp(AddView<KitTableView>(*this, KitRect{ 450.0, 180.0, 440.0, 245.0 }));
    // ModifierFunctionsTableDelegate asks for its cells by this same identifier.
    RegisterCell<ModifierFunctionsViewController>(functionsTableView, "ModifierFunctionCellView");
    push("Add", 450.0, 430.0, &CRow::addFunctionClicked);
    push("Remove", 515.0, 430.0, &CRow::removeFunctionClicked);

    modifyModeMODIFYLabel = AddLabel(*this, { 450.0, 150.0, 60.0, 22.0 }, "MODIFY");
    modificationPopUpButton = AddView<KitPopUpButton>(*this, KitRect{ 515.0, 150.0, 160.0, 22.0 });
    modificationPopUpButton->action = On(this, &CRow::changedModificationDestination);
    isOffsetCheckbox = button(KitButton::kCheckbox, "Offset", 680.0, 150.0, 80.0, &CRow::isOffsetClicked);
    componentToModifyFORLabel = AddLabel(*this, { 450.0, 120.0, 80.0, 22.0 }, "FOR");
    componentToModifyTableView = setUp(AddView<KitTableView>(*this, KitRect{ 535.0, 30.0, 350.0, 112.0 }));
    addComponentToModifyButton = push("Add", 535.0, 4.0, &CRow::addComponentToModify);
    removeComponentToModifyButton = push("Remove", 600.0, 4.0, &CRow::removeComponentToModify);
    for (KitButton* p : { ifButton.Get(), isEnabledButton.Get(), isOffsetCheckbox.Get() })
        p->bezelColor = InstrumentColors::kEditor;
    // The tables get plain pointers to delegates that this row owns, which is why the destructor
    // has to clear them again.
    booleanSentenceOutlineView->outlineDelegate = booleanSentenceOutlineDelegate.Get();
    inputObservationTableView->delegate = inputObservationTableViewDelegate.Get();
    functionsTableView->delegate = functionsTableViewDelegate.Get();
    componentToModifyTableView->delegate = componentsToModifyTableViewDelegate.Get();
}

// Others may still hold one of the tables
CRow::~InstrumentModifierRowView()
{
    // The view pointers are weak, so a view that is already gone reads as null.
    if (booleanSentenceOutlineView)
        booleanSentenceOutlineView->outlineDelegate = nullptr;
    for (KitTableView* p :
         { inputObservationTableView.Get(), functionsTableView.Get(), componentToModifyTableView.Get() })
        if (p)
            p->delegate = nullptr;
}

// Binds the row to a mapper, and may be called again with another one when the row is reused. The
// mapper isn't owned and must outlive the binding.
void CRow::Show(M& mapper, CInstrumentEditorPart const& from)
{
    Join(from);
    genericMapper = &mapper;
    const auto tell = [&](auto const& pDelegate) {
        pDelegate->Join(from);
        pDelegate->genericMapper = &mapper;
    };
    // All four delegates must know the mapper before reloadData, because reloading the tables
    // makes them query their delegates.
    tell(booleanSentenceOutlineDelegate);
    tell(inputObservationTableViewDelegate);
    tell(functionsTableViewDelegate);
    tell(componentsToModifyTableViewDelegate);
    reloadData();
}

void CRow::reloadData()
{
    // A row that Show hasn't reached yet has no mapper, and there is nothing to display.
    if (!genericMapper)
        return;
    M const& m = *genericMapper;
    const auto hide = [&m](KitView* pView, M::ModifierParam eParam) {
        pView->hidden = !m.isParameterNotHidden(eParam);
    };
    isEnabledButton->SetState(m.enabled);
    ifButton->SetState(m.usesConditional);
    ifButton->enabled = m.isParameterEnabled(M::kParamCondition);
    // Reloads the inner lists as well, so their cells point at the mapper's current entries and
    // not at ones that were removed or moved.
    ReloadOutline(booleanSentenceOutlineView);
    for (KitTableView* p :
         { inputObservationTableView.Get(), componentToModifyTableView.Get(), functionsTableView.Get() })
        p->reloadData();
    hide(inputObservationTableView, M::kParamInput);
    for (KitView* p : std::initializer_list<KitView*>{ componentToModifyTableView, addComponentToModifyButton,
                                                       removeComponentToModifyButton, componentToModifyFORLabel })
        hide(p, M::kParamComponents);
    hide(functionsTableView, M::kParamFunctions);

    modificationPopUpButton->RemoveAllItems();
    // The first entry is the current mode together with its subsetting. The modes it can change to
    // follow, each with its subsettings as submenu items that call submenuItemClicked.
    modificationPopUpButton->AddItem(m.getModifyModeWithSubsetting());
    for (int iMode : m.getModifyModesThisMapperCanBe())
        AddItem(modificationPopUpButton.Get(), m.getModifyModeStringForMode(iMode), m.getSubsettings(iMode), this,
                &CRow::submenuItemClicked);
    // Two separate questions: a mode can be visible and yet not open to change.
    modificationPopUpButton->enabled = m.isParameterEnabled(M::kParamModifyMode);
    hide(modificationPopUpButton, M::kParamModifyMode);
    isOffsetCheckbox->SetState(m.isOffset);
    hide(isOffsetCheckbox, M::kParamIsOffset);
    // A generating modifier has nothing to modify, so the label changes its word and "MODIFY"
    // disappears.
    componentToModifyFORLabel->SetStringValue(m.generates ? "GENERATE" : "FOR");
    modifyModeMODIFYLabel->hidden = m.generates;
}

template <class T> void CRow::TellRow(CSetting eSetting, T first)
{
    // The index is looked up for each message and not stored, as it shifts when rows above are
    // added or removed. Outside a table the message is dropped without notice, so callers that
    // need an answer must allow for none.
    if (const int iModifier = RowOf(this); iModifier >= 0)
        Tell(eSetting, first, iModifier);
}

void CRow::collapseButtonPressed(KitControl*)
{
    // The flag goes first; the reload then puts a summary in this row's place, so nothing may
    // follow it here.
    TellRow(CShell::ModifierExpanded, false);
    if (KitTableView* const pTable = Enclosing<KitTableView>(Superview()))
        pTable->reloadData();
}

void CRow::ifButtonChanged(KitControl* p)
{
    TellRow(CShell::ModifierCondition, p->IntValue() != 0);
    // The box already shows its new state, so only the outline of the condition is reloaded.
    ReloadOutline(booleanSentenceOutlineView);
}
void CRow::andTopLevel(KitControl*)
{
    // Changes the top of the condition tree, and the full reload then shows what the mapper made
    // of it, including the IF box.
    TellRow(CShell::AndTopLevel, nullptr);
    reloadData();
}
void CRow::orTopLevel(KitControl*)
{
    TellRow(CShell::OrTopLevel, nullptr);
    reloadData();
}

void CRow::changedModificationDestination(KitControl* p)
{
    // The mode is sent by its title, the same text that getModifyModeStringForMode gave the menu.
    TellRow(CShell::ModifyMode, p->StringValue());
    reloadData();
}
void CRow::submenuItemClicked(KitMenuItem* pItem)
{
    // The parent item names the mode, the clicked one its subsetting. Both are read before
    // anything is sent, because reloadData rebuilds the menu that pItem belongs to.
    const std::string sMode = pItem->ParentItem()->title;
    const int iSubsetting = M::SubsettingForName(pItem->title);
    // The unit comes first: if it were set after the mode, it would replace a constant that the mode has kept
    TellRow(CShell::ModifierSubsetting, CShell::TSubsetting{ iSubsetting, 1.0 });
    TellRow(CShell::ModifyMode, sMode);
    reloadData();
}

// Lists

template <class V> void CRow::AddEntry(CSetting eSetting, V const& vList)
{
    // vList is the mapper's own list, not a copy, so its size after the message tells whether the
    // shell added anything. If 3 entries are still 3, the request was refused and the row stays as
    // it is. This relies on the message being handled before TellRow returns.
    const size_t uBefore = vList.size();
    TellRow(eSetting, nullptr);
    if (vList.size() != uBefore)
        reloadData();
}
template <class V> void CRow::RemoveEntry(CSetting eSetting, V const& vList, KitTableView* pTable)
{
    // Negative when no row is selected.
    const int iRow = int(pTable->selectedRow());
    const size_t uBefore = vList.size();
    if (iRow < 0)
        return;
    TellRow(eSetting, iRow);
    // The table may lose its row only once the model has lost the entry; otherwise the two would
    // no longer have the same number of rows.
    if (vList.size() == uBefore)
        return;
    pTable->RemoveRow(iRow);
    reloadData();
}

void CRow::addInputObservationClicked(KitControl*)
{
    // Dereferences the mapper to reach the list, so Show must have come before any click. The
    // other add and remove actions need it too.
    AddEntry(CShell::AddInputObservation, genericMapper->inputObservations);
}
void CRow::removeInputObservationClicked(KitControl*)
{
    RemoveEntry(CShell::RemoveInputObservation, genericMapper->inputObservations, inputObservationTableView);
}
void CRow::addFunctionClicked(KitControl*) { AddEntry(CShell::AddFunction, genericMapper->functions); }
void CRow::removeFunctionClicked(KitControl*)
{
    RemoveEntry(CShell::RemoveFunction, genericMapper->functions, functionsTableView);
}
void CRow::addComponentToModify(KitControl*)
{
    // Addresses the mapper itself and not a row number, so it doesn't depend on the row's place in
    // the table.
    Tell(CShell::AddComponentToModify, nullptr, genericMapper);
    reloadData();
}
void CRow::removeComponentToModify(KitControl*)
{
    const int iRow = int(componentToModifyTableView->selectedRow());
    // Also covers the case of no selection, where the row is negative.
    if (iRow < 1) // the first one stays
        return;
    Tell(CShell::RemoveComponentToModify, iRow, genericMapper);
    componentToModifyTableView->RemoveRow(iRow);
    reloadData();
}

// Variables: each line of a file is a case of the condition

void CRow::importVariablesClicked(KitControl*)
{
    const auto fail = [](char const* pText) { ShowAlert(AlertLevel::Caution, "", pText, "OK", 0.0); };
    std::string sHeader;
    // The shell writes the names into sHeader while the message is handled. If this row has no
    // index, nothing is sent and the text stays empty, which ends in the same alert.
    TellRow(CShell::ImportVariablesHeader, &sHeader);
    if (sHeader.empty())
        return fail("No variables in boolean sentence");
    const auto vLines = ReadCSVFile("Choose a CSV file, where the first row should be: " + sHeader + " (in any order)");
    if (!vLines || vLines->empty())
        return;
    // Cleared only once a file has been read, so cancelling keeps the old condition.
    TellRow(CShell::ClearImportTree, nullptr);
    std::vector<std::string> vNames;
    for (std::string const& sField : vLines->front()) {
        // Trims blanks on both sides: for " a b " uStart is 1 and uEnd is 3, so substr(1, 3) gives
        // "a b". Blanks inside a name stay.
        const size_t uStart = sField.find_first_not_of(" \t"), uEnd = sField.find_last_not_of(" \t");
        if (uStart != std::string::npos)
            vNames.push_back(sField.substr(uStart, uEnd + 1 - uStart));
    }
    for (size_t i = 1; i < vLines->size(); ++i) {
        std::vector<std::string> const& vFields = (*vLines)[i];
        std::map<std::string, double> values; // of two columns with the same name, the first counts
        // Stops at the shorter of the two: surplus fields are ignored, and a variable whose field
        // is missing isn't in the map at all, rather than being 0.
        for (size_t k = 0; k < std::min(vNames.size(), vFields.size()); ++k)
            values.emplace(vNames[k], NumberInField(vFields[k]));
        // Starts as false so that a message that is dropped or not answered counts as a failure.
        bool bDone = false;
        // Passes the addresses of two locals that end with this pass, so the receiver must not
        // keep them.
        TellRow(CShell::ImportVariableValues, CShell::TImport{ &values, &bDone });
        // Stops at the first line that fails. The lines before it have already been sent and
        // aren't taken back.
        if (!bDone)
            return fail("Some variable imports failed");
    }
}
}
