/*
 * Describes the beat slicer's effect, snap, view and slice parameters in tables and registers them
 * with the shell. AddSliceParams first hands over the plain rows, then turns one pattern row per
 * slice value into a heading and kMaxSlices parameters, with the indices that ControlOf computes.
 * The dependencies come last, after the parameters that they name by index. They keep the output
 * beats of neighbouring slices apart and let the preset of a slice's input beat follow its output
 * beat.
 */
#include "effects/remix/slicer/ChopshopParams.h"
#include "effects/remix/slicer/ChopshopShell.h"
#include "params/LinkRules.h"
#include "params/StringMappers.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace Chopshop {

// The display runs from -iMax to iMax, so the row's own range has to be symmetrical about zero.
// Speed goes from -8 to 8 and uses 800, so a value of 1 reads as 100 %.
template <int iMax> static void ShowAsPercentage(C& ctrl)
{
    ctrl.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&ctrl, float(-iMax), float(iMax));
    ctrl.SetUnit("%");
}
static void ShowFrom0To100(C& ctrl) { ctrl.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&ctrl); }
// Quarter notes of the loop, counted from 1. ChopshopShell::ShowLength sets the upper end.
static void ShowAsBeat(C& ctrl) { ctrl.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&ctrl, 1.0f, 1.0f); }

// The values are the denominators of the labels. "Off" is 1 here, while the snap menus with
// entries of their own use 0 for it.
static constexpr TParamEntry kBeatParts[] = { { "Off", 1 },   { "1/4", 4 },   { "1/6", 6 },  { "1/8", 8 },
                                              { "1/12", 12 }, { "1/16", 16 }, { "1/32", 32 } };
// Hidden, but without kFlagNotSaved: these choices still come back with a setting, as their
// indices lie below kNumSavedParams.
static constexpr int kSnapFlags = C::kFlagTakenOver | C::kFlagHidden;

// The numbers after the unit are minimum, maximum, steps and default. Menu rows leave the first
// three at 0, and their default is a value, not a position: the 4.0f of "Length" means "4 Beats",
// the sixth entry.
static const TParamRow kParams[] = {
    { kFXHeading,   EParamKind::Plain,  "FX", nullptr, nullptr, 0, 0, 0, 0 },
    { kLength,      EParamKind::Menu,   "Length", "Length", "", 0, 0, 0, 4.0f, "%f",
      { .flags = C::kFlagTakenOver,
        .menu = { { "1/4 Beat", 0.25f }, { "1/2 Beat", 0.5f }, { "1 Beat", 1 }, { "2 Beats", 2 }, { "3 Beats", 3 },
                  { "4 Beats", 4 }, { "5 Beats", 5 }, { "6 Beats", 6 }, { "7 Beats", 7 }, { "8 Beats", 8 },
                  { "12 Beats", 12 }, { "16 Beats", 16 } } } },
    { kDeclick,     EParamKind::Linear, "Slice De-click", "De-click", "%", 0.0f, 1.0f, 100, 0.5f, "%.0f",
      { .flags = C::kFlagTakenOver, .finish = ShowFrom0To100 } },
    { kBypassBelow, EParamKind::Log,    "Bypass Below", "BypBel", "Hz", 19.9375f, 10000.0f, 400, -1.0f, "r#3.2f",
      { .digits = 2, .special = "Off", .specialValue = 19.9375f } },
    { kMix,         EParamKind::Linear, "Mix", "Mix", "%", 0.0f, 1.0f, 100, 1.0f, "%.0f", { .finish = ShowFrom0To100 } },
    // For editors
    { kSnapOutput,      EParamKind::Menu, "Snap Output Beat", "SnapOut", "", 0, 0, 0, 16, "%f",
      { .flags = kSnapFlags, .sharedMenu = kBeatParts } },
    { kSnapInput,       EParamKind::Menu, "Snap Input Beat", "SnapIn", "", 0, 0, 0, 8, "%f",
      { .flags = kSnapFlags, .sharedMenu = kBeatParts } },
    { kSnapSpeed,       EParamKind::Menu, "Snap Speed", "SnapSpeed", "", 0, 0, 0, 1, "%f",
      { .flags = kSnapFlags, .menu = { { "Off", 0 }, { "Time", 1 }, { "Pitch", 2 } } } },
    { kSnapFilter,      EParamKind::Menu, "Snap Filter Freq", "SnapFilFrq", "", 0, 0, 0, 1, "%f",
      { .flags = kSnapFlags, .sharedMenu = kBeatParts } },
    { kSnapFilterSlope, EParamKind::Menu, "Snap Filter Slope", "SnapFilSlp", "", 0, 0, 0, 3, "%f",
      { .flags = kSnapFlags, .menu = { { "Off", 0 }, { "SetA", 3 }, { "SetB", 2 } } } },
    { kSnapPan,         EParamKind::Menu, "Snap Pan", "SnapPan", "", 0, 0, 0, 8, "%f",
      { .flags = kSnapFlags, .sharedMenu = kBeatParts } },
    { kSnapPanSlope,    EParamKind::Menu, "Snap Pan Slope", "SnapPanSlp", "", 0, 0, 0, 4, "%f",
      { .flags = kSnapFlags, .menu = { { "Off", 0 }, { "SetA", 4 }, { "SetB", 2 } } } },
    { kView,            EParamKind::Menu, "View Select", "View", "", 0, 0, 0, 0, "%f",
      { .flags = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagPlaceholder,
        .menu = { { "Time", 0 }, { "Repeat", 1 }, { "Volume", 2 } } } },
    { kSlicesHeading,   EParamKind::Plain,  "Slices", nullptr, nullptr, 0, 0, 0, 0 },
    { kNumSlices,       EParamKind::Linear, "Number of Slices", "NumSlices", "", 1, kMaxSlices, kMaxSlices - 1, 1, "%f",
      { .flags = C::kFlagTakenOver } },
};

struct TGroup
{
    char const* m_pHeading;
    TParamRow m_Row; // of one slice; its name stands before the slice's number
};
// AddSliceParams takes the place in this array as the number of the Param, so a row in another
// place would get the indices of another value. The steps set the resolution: Speed has 19200 over
// a range of 16, which makes 1200 for each 100 %.
static const TGroup kGroups[SliceHandler::NumParams] = { // in the order of Param
    { "Slice Input Beat",  { 0, EParamKind::Linear, "Input Beat", nullptr, "", 0, 1, 1024, 0, "%.2f", { .finish = ShowAsBeat } } },
    { "Slice Speed",       { 0, EParamKind::Linear, "Speed", nullptr, "", -8, 8, 19200, 1, "%.2f", { .finish = ShowAsPercentage<800> } } },
    { "Input Time Curve",  { 0, EParamKind::Linear, "Input Time Curve", nullptr, "", -1, 1, 200, 0, "%.0f", { .finish = ShowAsPercentage<100> } } },
    { "Slice Output Beat", { 0, EParamKind::Linear, "Output Beat", nullptr, "", 0, 1, 1024, 0, "%.2f", { .finish = ShowAsBeat } } },
    { "Repeats",           { 0, EParamKind::Linear, "Repeats", nullptr, "", 1, 8, 7, 1, "%f" } },
    { "Volume",            { 0, EParamKind::Volume, "Volume", nullptr, "dB", 0, 0, 0, 0, "%f",
                             { .scale = { -60.0f, -59.0f, -59.0f, -36.0f, -18.0f, -6.0f, 6.0f } } } },
    { "Volume Slope",      { 0, EParamKind::Linear, "Volume Slope", nullptr, "", -8, 8, 3200, 0, "%.1f", { .finish = ShowAsPercentage<800> } } },
    { "Volume Curve",      { 0, EParamKind::Linear, "Volume Curve", nullptr, "", -1, 1, 200, 0, "%.0f", { .finish = ShowAsPercentage<100> } } },
};
// Rows hold bare pointers to their texts. Literals last as long as the program, which texts put
// together in the loop would not.
static constexpr char const* kNumbers[kMaxSlices] = {
    "1",  "2",  "3",  "4",  "5",  "6",  "7",  "8",  "9",  "10", "11", "12", "13", "14", "15", "16",
    "17", "18", "19", "20", "21", "22", "23", "24", "25", "26", "27", "28", "29", "30", "31", "32"
};

// The preset of a slice's input time is its output time: with it, the slice is played as it was recorded
class CDEPSetDefaultValueOnChange : public CDEPDependency
{
public:
    CDEPSetDefaultValueOnChange(CPlugInShell* pShell, long lSource, long lTarget) : CDEPDependency(Need(pShell))
    {
        // The order of the Watch calls gives the numbers used in UpdateRequest: 0 is the source, 1
        // the target.
        Watch(Need(lSource), C::kUpdateRules, 0);
        Watch(Need(lTarget), 0, C::kFlagLed);
    }
    void UpdateRequest(long lIndex, long, long, EventSource) override
    {
        // Reacts to the source alone, and moves the target's preset but not its value, so an input
        // time that was set by hand stays.
        if (IsWatched(0, lIndex) && Watched(1))
            Watched(1)->SetPresetValue(Watched(0)->GetValue());
    }
};

void AddSliceParams(ChopshopShell& shell)
{
    shell.AddControllers(kParams);
    for (int g = 0; g < SliceHandler::NumParams; ++g) {
        // The heading takes the index just before its group's first slice. With 32 slices a group
        // spans 33 indices: the first heading is 10003 and its slices 10004 to 10035, the next
        // heading is 10036.
        shell.AddController(ControlOf(g, 0) - 1, 0.0f, std::make_unique<C>(kGroups[g].m_pHeading, &shell));
        for (int i = 0; i < kMaxSlices; ++i) {
            TParamRow row = kGroups[g].m_Row;
            row.m_iIndex = ControlOf(g, i);
            // The group's name has to move to the prefixes before the next line puts the slice's
            // number in its place.
            row.m_More.prefix = row.m_More.shortPrefix = row.m_pName;
            row.m_pName = row.m_pShortName = kNumbers[i];
            row.m_More.flags = C::kFlagTakenOver;
            shell.AddControllers({ &row, 1 });
        }
    }
    // The first slice keeps its default of 0, so the loop's start belongs to a slice.
    shell.GetController(ControlOf(SliceHandler::OutputTime, 0))->SetFlag(C::kFlagFixed);
    for (int i = 0; i < kMaxSlices; ++i) {
        const int iOutput = ControlOf(SliceHandler::OutputTime, i);
        // The last slice has no neighbour to keep away from. The distance leaves room for all: 32
        // slices need 31 gaps of 32 positions, 992 of the 1024 that "Output Beat" has.
        if (i + 1 < kMaxSlices)
            shell.NewDependency(std::make_unique<CDEPDoubleSlider>(&shell, iOutput, iOutput + 1, false, kLeastApart));
        shell.NewDependency(
            std::make_unique<CDEPSetDefaultValueOnChange>(&shell, iOutput, ControlOf(SliceHandler::InputTimeStart, i)));
    }
}
}
}
