/*
 * Describes the reverb's parameters in one constant table, handed out as kVelvetParams, and keeps
 * a damping ratio and its gain in dB in step. A row gives a parameter's kind, range, positions,
 * preset and text format. Menus and note lists are separate tables that stand before kParams
 * because its rows refer to them. The early/late mix gets a string mapper of its own, which shows
 * one value as two numbers. CDEPDampingRatio watches two controllers: a change of either arrives
 * in UpdateRequest and sets the other, while MouseRequest reports touches of the gain as touches
 * of the ratio.
 */
#include "effects/reverb/velvet/VelvetParams.h"
#include "effects/reverb/PreDelayNotes.h"
#include "effects/reverb/velvet/RoomTypes.h"
#include "framework/PlugInShell.h"
#include "params/NumberText.h"
#include "params/StringMappers.h"
#include <array>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

using namespace Velvet;

using C = CCTRLController;

// In whole notes; from 1 on in bars
static constexpr tSyncEntryData kDecaySyncs[] = {
    { 0.125f,      "1/8" },
    { 1.0f / 6.0f, "1/4t" },
    { 0.1875f,     "1/8d" },
    { 0.25f,       "1/4" },
    { 1.0f / 3.0f, "1/2t" },
    { 0.375f,      "1/4d" },
    { 0.5f,        "1/2" },
    { 0.75f,       "1/2d" },
    { 1,           "1 Bar" },
    { 1.5f,        "1.5 Bars" },
    { 2,           "2 Bars" },
    { 3,           "3 Bars" },
    { 4,           "4 Bars" },
    { 5,           "5 Bars" },
    { 6,           "6 Bars" },
    { 8,           "8 Bars" },
    { 10,          "10 Bars" },
    { 12,          "12 Bars" },
    { 16,          "16 Bars" },
    { 20,          "20 Bars" },
    { 24,          "24 Bars" },
    { 28,          "28 Bars" },
    { 32,          "32 Bars" },
};

namespace {
// Shows the shares of the early and the late sound
class CBothShares final : public CCTRLFaderposStringMapperImpl
{
public:
    using CCTRLFaderposStringMapperImpl::CCTRLFaderposStringMapperImpl;
    // Reads back what MapFaderPosToString writes, so the separator must be the same in both. "70 |
    // 30" and "30" both give a late share of 30; the number before the bar is ignored, even if the
    // two don't add up to 100.
    bool MapStringToFaderPos(char const* pText, long& lPosition) override // the late share alone is enough
    {
        char const* const pBar = std::strchr(pText, '|');
        float fLate;
        // The order of the two calls matters: fLate has no value until ParseNumber succeeds, and
        // text without a number leaves lPosition as it was.
        return ParseNumber(pBar ? pBar + 1 : pText, fLate) && m_pController->MapValueToFaderPos(fLate, lPosition);
    }
    // The parameter holds the late share alone, and the early one is what remains to 100: a value
    // of 30 becomes "70 | 30". The row has 100 positions from 0 to 100, so the shares are whole
    // numbers and the cast to int loses no digits that a user could set.
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        // The start value counts if the controller leaves fLate untouched: the text is then "100 |
        // 0" and not a random number.
        float fLate = 0.0f;
        m_pController->MapFaderPosToValue(lPosition, fLate);
        // snprintf cuts the text to uSize, so a short buffer gets a shortened but terminated text.
        std::snprintf(pBuffer, uSize, "%d | %d", int(100.0f - fLate), int(fLate));
        return true;
    }
};
} // namespace
// Named by the .finish of the kBalance row. The controller owns the mapper, and the mapper keeps a
// pointer back to the controller, so the two must stay together. The new mapper replaces the one
// held before, and with it the row's "%f" plays no part in the text.
static void ShowBothShares(C& controller) { controller.m_pStringMapper = std::make_unique<CBothShares>(&controller); }

// The menu has the order of kRoomTypes, so moving a room there moves it here too. This array is
// filled at start-up, because kRoomTypes is only declared in its header. Its names must therefore
// be constants that are ready before that. kParams is a constant expression and can't read these
// entries; its row just refers to the array, which has to be static for this.
static const std::array kRooms = [] {
    std::array<TParamEntry, kNumVelvetRooms> a;
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = { kRoomTypes[i].m_pName };
    return a;
}();
// Made from the same table as the notes of the kPreDelay row, so entry i of the menu is note i of
// that parameter, and a note added to kPreDelaySyncs turns up in both. Unlike the rooms, these
// entries carry a value besides the name.
static constexpr std::array kPreDelayNotes = [] {
    std::array<TParamEntry, std::size(kPreDelaySyncs)> a;
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = { kPreDelaySyncs[i].name, kPreDelaySyncs[i].value };
    return a;
}();

// In the output EQ the gains and Qs carry this flag; the frequencies, orders and switches don't.
static constexpr int kOnCurve = C::kFlagPlayed; // handles on the editor's curves
// For the rows at the end of the table that serve the display, from kView on. The gains among them
// repeat in dB what other parameters hold, so they are kept out of the saved settings.
static constexpr int kDisplay = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden;

// Blocks of rows count up from one index, which must have that many free numbers after it. Damping
// has 4 bands of 3 rows (frequency, ratio, Q): the high peak's ratio is 3 * 2 + 1 = 7. The EQ has
// 6 bands of 4 rows (switch, frequency, gain or order, Q): the high peak's gain is 4 * 3 + 2 = 14.
// kDampingGain, kDampingLevel and kEQLevel have one row per band, in the same order. Both
// equalizers use names such as "Low Shelf Freq", and the prefix tells the damping's apart.
static constexpr TParamRow kParams[] = {
    // index             kind                  name                       short             unit  min    max    positions preset  format
    { kDry,              EParamKind::Linear,   "Dry",                     "Dry",            "%",  0,     100,   100, 100 },
    { kWet,              EParamKind::Linear,   "Wet",                     "Wet",            "%",  0,     100,   100, 70 },
    { kRoom,             EParamKind::Menu,     "Room Type",               "RoomType",       "",   0,     0,     0,   0,      "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kRooms } },
    { kPreDelay,         EParamKind::PolySync, "Predelay",                "Predelay",       "ms", 0,     999,   999, 8,      "#3.0f", { .digits = 3, .exponent = 1, .linearShare = 1, .notes = std::size(kPreDelaySyncs), .noteTable = kPreDelaySyncs } },
    { kPreDelaySync,     EParamKind::OnOff,    "Predelay Sync",           "PredelaySync",   "",   0,     0,     0,   0 },
    { kDecay,            EParamKind::PolySync, "Decay Time",              "Decay Time",     "s",  0.25f, 100,   200, 1,      "%f", { .digits = 2, .exponent = 8, .linearShare = 0.02f, .notes = std::size(kDecaySyncs), .noteTable = kDecaySyncs } },
    { kDecaySync,        EParamKind::OnOff,    "DecayTime Sync",          "DecaySync",      "",   0,     0,     0,   0 },
    { kAttack,           EParamKind::Linear,   "Attack",                  "Attack",         "%",  0,     100,   100, 0 },
    { kSize,             EParamKind::Linear,   "Size",                    "Size",           "%",  0,     100,   100, 50 },
    { kDensity,          EParamKind::Linear,   "Density",                 "Density",        "%",  0,     100,   100, 60 },
    { kDistance,         EParamKind::Linear,   "Distance",                "Distance",       "%",  0,     100,   100, 50 },
    { kBalance,          EParamKind::Linear,   "Early/Late Mix",          "Early/Late Mix", "",   0,     100,   100, 50,     "%f", { .finish = ShowBothShares } },
    { kWidth,            EParamKind::Linear,   "Width",                   "Width",          "%",  0,     150,   150, 100 },
    { kMonoMaker,        EParamKind::OnOff,    "Mono Maker",              "MonoMaker",      "",   0,     0,     0,   0 },
    { kMonoFreq,         EParamKind::Log,      "Mono Maker Freq",         "MonoMakerFreq",  "Hz", 20,    5000,  100, 20,     "%f", { .digits = -2 } },
    { kFreeze,           EParamKind::OnOff,    "Freeze",                  "Freeze",         "",   0,     0,     0,   0,      "%f", { .flags = C::kFlagNotSaved } },
    { kQuality,          EParamKind::Menu,     "Quality",                 "Quality",        "",   0,     0,     0,   1,      "%f", { .menu = { { "Low" }, { "High" }, { "Ultra" } } } },
    { kModDepth,         EParamKind::Linear,   "Modulation Depth",        "Mod Depth",      "%",  0,     100,   100, 25,     "%f", { .special = "off" } },
    { kModSpeed,         EParamKind::Log,      "Modulation Speed",        "Mod Speed",      "Hz", 0.1f,  10,    227, 0.7f,   "#4.2f", { .digits = 2 } },
    { kModSource,        EParamKind::Menu,     "Modulation Source",       "Mod Src",        "",   0,     0,     0,   2,      "%f", { .menu = { { "Sine", 1 }, { "Random", 2 }, { "Noise", 3 } } } },
    { kModSmoothing,     EParamKind::Linear,   "Modulation Smoothing",    "Mod Smooth",     "%",  0,     100,   100, 0 },
    { kDampingLabel,     EParamKind::Plain,    "Damping EQ",              "Damping EQ",     "",   0,     0,     0,   0 },
    { kDamping,          EParamKind::Log,      "Low Shelf Freq",          "LSFreq",         "Hz", 20,    20000, 479, 300,    "r#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 1,      EParamKind::Linear,   "Low Shelf Ratio",         "LSRatio",        "x",  0.1f,  2,     190, 1,      "%f", { .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 2,      EParamKind::Log,      "Low Shelf Q",             "LS Q",           "",   0.1f,  2,     52,  1,      "#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 3,      EParamKind::Log,      "Low Peak Freq",           "LPFreq",         "Hz", 20,    20000, 479, 500,    "r#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 4,      EParamKind::Linear,   "Low Peak Ratio",          "LPRatio",        "x",  0.1f,  2,     190, 1,      "%f", { .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 5,      EParamKind::Log,      "Low Peak Q",              "LP Q",           "",   0.1f,  100,   127, 0.7f,   "#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 6,      EParamKind::Log,      "High Peak Freq",          "HPFreq",         "Hz", 20,    20000, 479, 2000,   "r#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 7,      EParamKind::Linear,   "High Peak Ratio",         "HPRatio",        "x",  0.1f,  2,     190, 1,      "%f", { .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 8,      EParamKind::Log,      "High Peak Q",             "HP Q",           "",   0.1f,  100,   127, 0.7f,   "#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 9,      EParamKind::Log,      "High Shelf Freq",         "HSFreq",         "Hz", 20,    20000, 479, 4000,   "r#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 10,     EParamKind::Linear,   "High Shelf Ratio",        "HSRatio",        "x",  0.1f,  2,     190, 1,      "%f", { .prefix = "Damping", .shortPrefix = "Damp" } },
    { kDamping + 11,     EParamKind::Log,      "High Shelf Q",            "HS Q",           "",   0.1f,  2,     52,  1,      "#3.2f", { .digits = 2, .prefix = "Damping", .shortPrefix = "Damp" } },
    { kEQLabel,          EParamKind::Plain,    "Output EQ",               "Output EQ",      "",   0,     0,     0,   0 },
    { kEQOn,             EParamKind::OnOff,    "EQ On/Off",               "EQ On/Off",      "",   0,     0,     0,   0 },
    { kEQ,               EParamKind::OnOff,    "Low Cut On/Off",          "LC On/Off",      "",   0,     0,     0,   0 },
    { kEQ + 1,           EParamKind::Log,      "Low Cut Freq",            "LCFreq",         "Hz", 20,    20000, 479, 20,     "r#3.2f", { .digits = 2 } },
    { kEQ + 2,           EParamKind::Menu,     "Low Cut Order",           "LCOrder",        "",   0,     0,     0,   2,      "%f", { .menu = { { "6dB/Oct", 1 }, { "12dB/Oct", 2 } } } },
    { kEQ + 3,           EParamKind::Log,      "Low Cut Q",               "LCQ",            "",   0.1f,  100,   127, 0.707f, "#3.2f", { .digits = 2, .flags = kOnCurve } },
    { kEQ + 4,           EParamKind::OnOff,    "Low Shelf On/Off",        "LS On/Off",      "",   0,     0,     0,   1 },
    { kEQ + 5,           EParamKind::Log,      "Low Shelf Freq",          "LSFreq",         "Hz", 20,    20000, 479, 200,    "r#3.2f", { .digits = 2 } },
    { kEQ + 6,           EParamKind::Linear,   "Low Shelf Gain",          "LSGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 7,           EParamKind::Log,      "Low Shelf Q",             "LSQ",            "",   0.1f,  2,     52,  1,      "#3.2f", { .digits = 2, .flags = kOnCurve } },
    { kEQ + 8,           EParamKind::OnOff,    "Low Peak On/Off",         "LP On/Off",      "",   0,     0,     0,   1 },
    { kEQ + 9,           EParamKind::Log,      "Low Peak Freq",           "LPFreq",         "Hz", 20,    20000, 479, 500,    "r#3.2f", { .digits = 2 } },
    { kEQ + 10,          EParamKind::Linear,   "Low Peak Gain",           "LPGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 11,          EParamKind::Log,      "Low Peak Q",              "LP Q",           "",   0.1f,  100,   127, 0.6f,   "#3.2f", { .digits = 2, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 12,          EParamKind::OnOff,    "High Peak On/Off",        "HP On/Off",      "",   0,     0,     0,   1 },
    { kEQ + 13,          EParamKind::Log,      "High Peak Freq",          "HPFreq",         "Hz", 20,    20000, 479, 2000,   "r#3.2f", { .digits = 2 } },
    { kEQ + 14,          EParamKind::Linear,   "High Peak Gain",          "HPGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 15,          EParamKind::Log,      "High Peak Q",             "HP Q",           "",   0.1f,  100,   127, 0.6f,   "#3.2f", { .digits = 2, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 16,          EParamKind::OnOff,    "High Shelf On/Off",       "HS On/Off",      "",   0,     0,     0,   1 },
    { kEQ + 17,          EParamKind::Log,      "High Shelf Freq",         "HSFreq",         "Hz", 20,    20000, 479, 5000,   "r#3.2f", { .digits = 2 } },
    { kEQ + 18,          EParamKind::Linear,   "High Shelf Gain",         "HSGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kOnCurve | C::kFlagSymmetric } },
    { kEQ + 19,          EParamKind::Log,      "High Shelf Q",            "HSQ",            "",   0.1f,  2,     52,  1,      "#3.2f", { .digits = 2, .flags = kOnCurve } },
    { kEQ + 20,          EParamKind::OnOff,    "High Cut On/Off",         "HC On/Off",      "",   0,     0,     0,   0 },
    { kEQ + 21,          EParamKind::Log,      "High Cut Freq",           "HCFreq",         "Hz", 20,    20000, 479, 12000,  "r#3.2f", { .digits = 2 } },
    { kEQ + 22,          EParamKind::Menu,     "High Cut Order",          "HCOrder",        "",   0,     0,     0,   2,      "%f", { .menu = { { "6dB/Oct", 1 }, { "12dB/Oct", 2 } } } },
    { kEQ + 23,          EParamKind::Log,      "High Cut Q",              "HCQ",            "",   0.1f,  100,   127, 0.707f, "#3.2f", { .digits = 2, .flags = kOnCurve } },
    { kOtherLabel,       EParamKind::Plain,    "Other",                   "Other",          "",   0,     0,     0,   0 },
    { kVisualizer,       EParamKind::OnOff,    "Visualizer",              "Visualizer",     "",   0,     0,     0,   1,      "%f", { .flags = C::kFlagNotSaved | C::kFlagTakenOver, .restriction = C::kPlayersSetup } },
    { kView,             EParamKind::Menu,     "View Select",             "View",           "",   0,     0,     0,   0,      "%f", { .flags = kDisplay, .menu = { { "Main" }, { "Details" } } } },
    { kPreDelayNote,     EParamKind::Menu,     "Predelay",                "Predelay",       "",   0,     0,     0,   0,      "%f", { .flags = kDisplay, .sharedMenu = kPreDelayNotes } },
    { kDampingGain,      EParamKind::Linear,   "Damping Low Shelf Disp",  "LSGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingGain + 1,  EParamKind::Linear,   "Damping Low Peak Disp",   "LPGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingGain + 2,  EParamKind::Linear,   "Damping High Peak Disp",  "HPGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingGain + 3,  EParamKind::Linear,   "Damping High Shelf Disp", "HSGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingLevel,     EParamKind::Linear,   "Damping Low Shelf Disp",  "LSGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingLevel + 1, EParamKind::Linear,   "Damping Low Peak Disp",   "LPGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingLevel + 2, EParamKind::Linear,   "Damping High Peak Disp",  "HPGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kDampingLevel + 3, EParamKind::Linear,   "Damping High Shelf Disp", "HSGain",         "dB", -24,   6,     100, 0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel,          EParamKind::Linear,   "Low Cut Gain Disp",       "LCGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel + 1,      EParamKind::Linear,   "Low Shelf Gain Disp",     "LSGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel + 2,      EParamKind::Linear,   "Low Peak Gain Disp",      "LPGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel + 3,      EParamKind::Linear,   "High Peak Gain Disp",     "HPGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel + 4,      EParamKind::Linear,   "High Shelf Gain Disp",    "HSGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kEQLevel + 5,      EParamKind::Linear,   "High Cut Gain Disp",      "HCGain",         "dB", -24,   24,    96,  0,      "%.1f", { .plus = true, .flags = kDisplay } },
};
// The span takes its length from the array, so a new row needs no change here. It can be read
// before start-up code has run, but the room names can't, as kRooms is filled only then.
const std::span<TParamRow const> kVelvetParams = kParams;

// Links one band's ratio with its gain, so each band needs an object of its own. The ratio's index
// is kept besides the watched controller because MouseRequest has to name the parameter by number.
CDEPDampingRatio::CDEPDampingRatio(CPlugInShell* pShell, long lRatio, long lGain)
    : CDEPDependency(Need(pShell)), m_lRatio(lRatio)
{
    // Both controllers are looked up before the first is watched.
    C *const pRatio = Need(lRatio), *const pGain = Need(lGain);
    // Each of the two leads and is led, since a change can start at either side.
    Watch(pRatio, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
    // Only the gain asks for mouse events as well, the one case that MouseRequest acts on.
    Watch(pGain, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed);
}

void CDEPDampingRatio::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    C *const pRatio = Watched(kRatio), *const pGain = Watched(kGain);
    // Without both controllers there is nothing to keep in step, so the request is dropped.
    if (!pRatio || !pGain)
        return;
    if (IsWatched(kRatio, lIndex)) {
        const float f = pRatio->GetValue();
        // A ratio of 0.55 gives 24 * -0.45 / 0.9 = -12 dB, and 1.5 gives 6 * 0.5 = 3 dB.
        pGain->SetValue(f <= 1.0f ? 24.0f * (f - 1.0f) / 0.9f : 6.0f * (f - 1.0f), lMode, this, lIndex, eSource);
    } else if (IsWatched(kGain, lIndex) && !C::IsLoading(lMode)) { // settings also hold the ratio, which is finer
        // The exact inverse of the lines above: -12 dB leads back to 0.55 and 3 dB to 1.5. While
        // loading this is skipped, because the gain's positions are 0.3 dB apart. Above 0 dB that
        // is 0.05 in the ratio, five of its own steps of 0.01, so a loaded ratio could be moved
        // off its value.
        const float f = pGain->GetValue();
        pRatio->SetValue(f <= 0.0f ? 1.0f + 0.9f * f / 24.0f : 1.0f + f / 6.0f, lMode, this, lIndex, eSource);
    }
}

// Dragging the gain really changes the ratio, through UpdateRequest. The start and end of the
// touch are therefore reported for the ratio, so that the changes in between belong to one gesture
// on that parameter.
bool CDEPDampingRatio::MouseRequest(long lIndex, bool bDown)
{
    if (IsWatched(kGain, lIndex))
        m_pShell->AutomationCallback(m_lRatio, bDown ? kHintTouchBegins : kHintTouchEnds, -1, kSourceLibrary);
    // The answer is the same whether or not the touch was on the gain.
    return true;
}
}
