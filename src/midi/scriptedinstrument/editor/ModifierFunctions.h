/*
 * Declares the editor cell for one mapping function, the table delegate that hands out such cells,
 * and the CSV helpers that other importers share. The delegate points a cell's controller at an
 * element of its mapper's functions and then reloads it; the controller in turn points its unit
 * and observation editors at parts of that function.
 */
#pragma once
#include "midi/scriptedinstrument/editor/FunctionViews.h"
#include "midi/scriptedinstrument/editor/ObservationEditor.h"
#include <optional>

inline namespace vxdsp {

// Asks for a CSV file, and returns its fields, line by line, without empty lines. std::nullopt: the user cancelled, as
// the flag then tells, or the file can't be read as text.
std::optional<std::vector<std::vector<std::string>>> ReadCSVFile(std::string const& sMessage,
                                                                 bool* pCancelled = nullptr);
double NumberInField(std::string const& sField); // the number at its start, or 0

class ModifierFunctionsViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void reloadData();
    void functionTypeChanged(KitControl*);
    void curveBendChanged(KitControl*);
    void inverseFunctionChanged(KitControl*);

    // Not owned. Must be set before reloadData, which uses it untested.
    GenericMapper::GenericMappingFunction* mappingFunction = nullptr;
    KitWeak<KitPopUpButton> functionType;
    KitWeak<KitSlider> curveBendValue;
    KitWeak<KitButton> inverseFunctionCheckbox;
    KitWeak<KitView> inputLow, inputHigh, outputLow, outputHigh, functionObservationView;
    KitWeak<ModifierFunctionCurveView> functionView;
    KitWeak<KitImageView> arrowForMultipleFunction;
    // Made on the first reload and kept by these references, while the views above are held
    // weakly.
    KolxRef<UnitValueViewController> unitValueViewControllerIL, unitValueViewControllerIH, unitValueViewControllerOL,
        unitValueViewControllerOH;
    KolxRef<ObservationViewController> functionObservationVC;

private:
    void load2DCSV();
    void loadNDimensionalCSV();
    void ShowUnit(KolxRef<UnitValueViewController>& pController, KitView* pPlace, GenericMapper::Unit& unit);
};

class ModifierFunctionsTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    // Without a mapper the table is empty, so no cell is requested and the cell method needs no
    // test of its own.
    long numberOfRowsInTableView(KitTableView*) override
    {
        return genericMapper ? long(genericMapper->functions.size()) : 0;
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const*, long lRow) override;
    double tableView_heightOfRow(KitTableView*, long) override { return 100.0; }

    // Not owned; set by the enclosing row before its tables reload.
    GenericMapper* genericMapper = nullptr;
};
}
