/*
 * Builds and drives the table cell that edits one mapping function. reloadData copies the function
 * into the controls; the actions send each change to the shell with Tell and then refresh what
 * depends on it, so the model is read here but changed through messages. Two function types are
 * imports: they ask for a CSV file and turn its lines into a run of messages whose order matters.
 * The table delegate at the end binds a cell to a function before the cell reloads.
 */
#include "midi/scriptedinstrument/editor/ModifierFunctions.h"
#include "midi/scriptedinstrument/editor/ModifierRows.h"
#include "platform/FileTools.h"
#include "platform/Notifications.h"
#include "platform/kit/FilePanel.h"
#include <charconv>
#include <cmath>
#include <sstream>

inline namespace vxdsp {

using M = GenericMapper;
using CShell = CMidiGenericScriptedInstrumentShell;
using CFunctionVC = ModifierFunctionsViewController;

static constexpr char kLayout[] = "GenericScriptedInstrumentFunctionView";

// Fills the controller's weak view pointers, which reloadData then uses without testing them. The
// cast is unchecked, so kLayout must be used with ModifierFunctionsViewController alone.
static void LayOut(KitViewController& viewController, KitView& view)
{
    auto& c = static_cast<CFunctionVC&>(viewController);
    // The height has to match what tableView_heightOfRow returns, 100.
    view.SetFrame({ 0.0, 0.0, 480.0, 100.0 });
    c.functionType = AddView<KitPopUpButton>(view, KitRect{ 0.0, 76.0, 150.0, 24.0 });
    c.functionType->action = On(&c, &CFunctionVC::functionTypeChanged);
    c.curveBendValue = AddView<KitSlider>(view, KitRect{ 160.0, 76.0, 100.0, 24.0 });
    c.curveBendValue->minValue = -10.0f;
    c.curveBendValue->maxValue = 10.0f;
    c.curveBendValue->action = On(&c, &CFunctionVC::curveBendChanged);
    c.inverseFunctionCheckbox =
        AddView<KitButton>(view, KitButton::kCheckbox, "Inverse", KitRect{ 270.0, 76.0, 80.0, 24.0 });
    c.inverseFunctionCheckbox->action = On(&c, &CFunctionVC::inverseFunctionChanged);
    c.inverseFunctionCheckbox->bezelColor = InstrumentColors::kEditor;
    // These four are empty places; ShowUnit puts a unit editor into each on the first reload.
    c.inputLow = AddView<KitView>(view, KitRect{ 90.0, 0.0, 80.0, 22.0 });
    c.inputHigh = AddView<KitView>(view, KitRect{ 300.0, 0.0, 80.0, 22.0 });
    c.outputLow = AddView<KitView>(view, KitRect{ 0.0, 22.0, 80.0, 22.0 });
    c.outputHigh = AddView<KitView>(view, KitRect{ 0.0, 50.0, 80.0, 22.0 });
    c.functionView = AddView<ModifierFunctionCurveView>(view, KitRect{ 90.0, 24.0, 290.0, 50.0 });
    // Covers part of the same area as the curve. Which of them shows is decided in reloadData, by
    // kParamObservation and kParamFunctions.
    c.functionObservationView = AddView<KitView>(view, KitRect{ 0.0, 40.0, 420.0, 24.0 });
    c.arrowForMultipleFunction = AddView<KitImageView>(view, KitRect{ 390.0, 76.0, 24.0, 24.0 });
}
// The layout is registered as a side effect of initializing this static. Nothing reads the flag
// itself.
[[maybe_unused]] static const bool s_bLaidOut = KitRegisterLayout(kLayout, LayOut);

// Makes the unit editor once and afterwards only points it at another unit, because a cell may be
// shown again for another function. The editor keeps the address of the unit, so the function must
// outlive that binding.
void CFunctionVC::ShowUnit(KolxRef<UnitValueViewController>& pController, KitView* pPlace, M::Unit& unit)
{
    if (!pController) {
        pController = KitNew<UnitValueViewController>("GenericScriptedInstrumentUnitValue");
        pPlace->AddSubview(pController->View());
    }
    pController->Join(*this);
    pController->unitValue = &unit;
    pController->reloadData();
}

// Needs mappingFunction to be set and the layout to be in place. It can be called again at any
// time, as the child controllers are made only if they don't exist yet.
void CFunctionVC::reloadData()
{
    M::GenericMappingFunction& f = *mappingFunction;
    functionView->Join(*this);
    functionView->theFunction = mappingFunction;
    functionView->SetNeedsDisplay();
    // The list is rebuilt on each reload because the types on offer depend on the function's index
    // in its mapper.
    functionType->RemoveAllItems();
    for (int iType : f.mapper->getFunctionTypesThisFunctionCanBe(f.Index()))
        functionType->AddItem(f.getStringForFunctionType(iType));
    functionType->SelectItemWithTitle(f.getStringForFunctionType(f.functionType));
    ShowUnit(unitValueViewControllerIH, inputHigh, f.inputHigh);
    ShowUnit(unitValueViewControllerOH, outputHigh, f.outputHigh);
    ShowUnit(unitValueViewControllerIL, inputLow, f.inputLow);
    ShowUnit(unitValueViewControllerOL, outputLow, f.outputLow);
    if (!functionObservationVC) {
        functionObservationVC = KitNew<ObservationViewController>("GenericScriptedInstrumentObservation3");
        functionObservationView->AddSubview(functionObservationVC->View());
    }
    functionObservationVC->Show(f.observation, *this);
    curveBendValue->SetFloatValue(f.curveBend);
    inverseFunctionCheckbox->SetState(f.inverse);
    const std::pair<KitView*, M::ModifierParam> aViews[] = {
        { curveBendValue, M::kParamCurveBend },     { inverseFunctionCheckbox, M::kParamInverse },
        { functionType, M::kParamFunctionType },    { functionView, M::kParamFunctions },
        { inputLow, M::kParamInputLow },            { inputHigh, M::kParamInputHigh },
        { outputLow, M::kParamOutputLow },          { outputHigh, M::kParamOutputHigh },
        { arrowForMultipleFunction, M::kParamArrow }, { functionObservationView, M::kParamObservation },
    };
    // Hides every view whose parameter the current function doesn't use, so a change of type needs
    // a reload to bring up the right controls.
    for (auto const& [pView, eParam] : aViews)
        pView->hidden = !f.isParameterNotHidden(eParam);
}

// A cancelled import leaves the function as it was
void CFunctionVC::functionTypeChanged(KitControl*)
{
    // The title is the key: it is turned into a type to spot the two imports, while for other
    // types the title itself is sent.
    const std::string sType = functionType->TitleOfSelectedItem();
    const int iType = M::GenericMappingFunction::getFunctionTypeForString(sType);
    if (iType == M::kImportLattice)
        loadNDimensionalCSV();
    else if (iType == M::kImportCSV)
        load2DCSV();
    else
        Tell(CShell::FunctionType, sType, &mappingFunction);
    // Needed after a cancelled import too: the pop-up already shows the import's title, and the
    // reload selects the function's real type again.
    reloadData();
    // The whole row follows, since its mapper decides which of the other controls show. There may
    // be no enclosing row, hence the test.
    if (auto* const pRow = Enclosing<InstrumentModifierRowView>(View()))
        pRow->reloadData();
}

void CFunctionVC::curveBendChanged(KitControl*)
{
    // The slider already shows the new value, so redrawing the curve is enough and the cell isn't
    // reloaded during a change.
    Tell(CShell::FunctionCurveBend, curveBendValue->FloatValue(), &mappingFunction);
    functionView->SetNeedsDisplay();
}
void CFunctionVC::inverseFunctionChanged(KitControl*)
{
    Tell(CShell::FunctionInverse, inverseFunctionCheckbox->State() != 0, &mappingFunction);
    functionView->SetNeedsDisplay();
}

// Files

double NumberInField(std::string const& sField)
{
    // std::from_chars accepts neither leading blanks nor a plus sign. A field with nothing else
    // gives npos, which min turns into the field's size, so the range is empty and the result 0.
    const size_t uStart = std::min(sField.find_first_not_of(" \t+"), sField.size());
    double d = 0.0;
    // Takes a point as the decimal separator whatever the locale, and ignores what follows the
    // number: " +1.5 dB" gives 1.5. Without a number, or with one out of range, d stays 0.
    std::from_chars(sField.data() + uStart, sField.data() + sField.size(), d);
    // The texts "inf" and "nan" parse successfully, so they are turned into 0 here.
    return std::isfinite(d) ? d : 0.0;
}

std::optional<std::vector<std::vector<std::string>>> ReadCSVFile(std::string const& sMessage, bool* pCancelled)
{
    KitOpenPanel panel;
    panel.message = sMessage;
    panel.allowedTypes = { "csv" };
    const bool bChosen = panel.RunModal();
    // Set before the file is read, so the caller can tell a cancelled panel from a file that
    // failed.
    if (pCancelled)
        *pCancelled = !bChosen;
    std::string sText;
    // The last condition: the text isn't UTF-8
    if (!bChosen || !ReadFileContent(panel.Path(), sText) || !KolxAdopt(KolxStringCreate(sText)))
        return std::nullopt;
    std::vector<std::vector<std::string>> vLines;
    std::istringstream text(sText);
    for (std::string sLine; std::getline(text, sLine);) {
        // std::getline leaves the carriage return of a CRLF line ending, which would otherwise end
        // up in the last field.
        if (!sLine.empty() && sLine.back() == '\r')
            sLine.pop_back();
        if (sLine.empty())
            continue;
        // "a,b," becomes "a,b,," and gives three fields, the last one empty; without the extra
        // comma std::getline would give two. Quotes have no special meaning, so a comma inside
        // them still splits.
        std::istringstream line(sLine + ","); // so that the last field counts, though it may be empty
        std::vector<std::string>& vFields = vLines.emplace_back();
        for (std::string sField; std::getline(line, sField, ',');)
            vFields.push_back(sField);
    }
    return vLines;
}

void CFunctionVC::load2DCSV()
{
    bool bCancelled;
    const auto vLines = ReadCSVFile("Choose a CSV file of (x,y) points to import with the first two rows being "
                                    "[xMin,yMin] [xMax, yMax].",
                                    &bCancelled);
    if (bCancelled)
        return;
    Tell(CShell::FunctionType, M::GenericMappingFunction::getStringForFunctionType(M::kImportCSV), &mappingFunction);
    if (!vLines)
        return;
    // First index: the line, low or high. Second index: the column, x for the input and y for the
    // output.
    static constexpr CShell::GenericInstrumentSetting kBounds[2][2] = {
        { CShell::FunctionInputLow, CShell::FunctionOutputLow },
        { CShell::FunctionInputHigh, CShell::FunctionOutputHigh }
    };
    float afBounds[2] = {}; // of y
    for (size_t i = 0; i < vLines->size(); ++i) {
        std::vector<std::string> const& vFields = (*vLines)[i];
        // A skipped line still counts in i, so the lines after it keep their roles.
        if (vFields.size() < 2)
            continue;
        const double x = NumberInField(vFields[0]), y = NumberInField(vFields[1]);
        if (i < 2) {
            Tell(kBounds[i][0], x, &mappingFunction);
            Tell(kBounds[i][1], y, &mappingFunction);
            afBounds[i] = float(y);
        } else {
            // Points carry y as a share of the output range: with bounds -1 and 1, y = 0.5 gives
            // (0.5 + 1) / 2 = 0.75. x stays in its own units. Equal bounds give 0 instead of a
            // division by zero, and shares outside 0 to 1 aren't clamped.
            const float fRange = afBounds[1] - afBounds[0];
            const float fShare = fRange == 0.0f ? 0.0f : (float(y) - afBounds[0]) / fRange;
            Tell(CShell::FunctionTablePoint, CShell::TPoint(x, double(fShare)), &mappingFunction);
        }
    }
}

void CFunctionVC::loadNDimensionalCSV()
{
    // The lattice messages address the mapper by this index, not the function, so without one the
    // user isn't even asked for a file.
    const int iMapper = mappingFunction->mapper->getMapperIndexInParent();
    if (iMapper < 0)
        return;
    const auto vLines =
        ReadCSVFile("Choose a CSV file of data points with a header row (output value should be normalized)");
    if (!vLines || vLines->empty())
        return;
    const auto fail = [](char const* pText) { ShowAlert(AlertLevel::Caution, "", pText, "OK", 0.0); };
    // The last column is the output, so a header "a,b,c" means two inputs. The subtraction can't
    // wrap, because a line that isn't empty has at least one field.
    const int iInputs = int(std::min<size_t>(vLines->front().size() - 1, M::kMaxInputs));
    if (iInputs < 2)
        return fail("Error: Input dimension size is < 2 for multidimensional function");
    CLattice lattice;
    lattice.Resize(iInputs, vLines->size() - 1);
    for (size_t i = 1; i < vLines->size(); ++i) {
        std::vector<std::string> const& vFields = (*vLines)[i];
        // The output is the line's own last field. Inputs that a short line lacks stay 0.
        CLattice::TRow row{ std::vector<double>(size_t(iInputs)), NumberInField(vFields.back()) };
        for (size_t k = 0; k + 1 < vFields.size() && k < row.inputs.size(); ++k)
            row.inputs[k] = NumberInField(vFields[k]);
        lattice.AddRow(std::move(row));
    }
    // Checked before the first message, so data that doesn't form a grid leaves the instrument
    // untouched.
    if (!lattice.Finish())
        return fail("Error: Data is not a gridded lattice.");
    bool bDone;
    // The size goes first, then one message for each row, then the end. The count comes from the
    // lattice after Finish, so it agrees with the loop below.
    Tell(CShell::BeginLatticeImport, CShell::TLatticeSize{ iInputs, int(lattice.rows.size()) }, iMapper);
    for (CLattice::TRow const& row : lattice.rows)
        Tell(CShell::LatticeDataRow, row, iMapper);
    Tell(CShell::EndLatticeImport, &bDone, iMapper);
}

KolxRef<KitView> ModifierFunctionsTableDelegate::tableView_viewForTableColumn_row(KitTableView* pTable,
                                                                                  KitTableColumn const*, long lRow)
{
    const auto pCell = MakeCell<CFunctionVC>(pTable, "ModifierFunctionCellView", kLayout);
    pCell->controller->Join(*this);
    // Points at the element inside the mapper's list, so cells must be bound again after functions
    // are added or removed; the row's reloadData sees to that.
    pCell->controller->mappingFunction = &genericMapper->functions[lRow];
    pCell->controller->reloadData();
    return pCell;
}
}
