/*
 * Builds the delay's parameters from constant tables and converts between times, grid positions
 * and their bar:beat:step texts. AddParameters adds the common rows first, then runs AddTap for
 * each of the 26 taps and once more for the shown tap, and last adjusts what depends on the
 * channel counts. A tap's rows that don't suit the channels are hidden rather than left out, so
 * each tap has the same slots in every layout. TGrid does the arithmetic of a swung grid in
 * milliseconds, and GridOf fills it from the grid and swing parameters. CGridPosition reads the
 * grid parameter and the shared meter anew for each text it converts.
 */
#include "effects/delay/MultiTapParams.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/Forever.h"
#include <array>
#include <cmath>
#include <cstdio>
#include <string>

inline namespace vxdsp {

using C = CCTRLController;

namespace MultiTap {

static constexpr int kOff = C::kFlagHidden | C::kFlagTakenOver, kView = kOff | C::kFlagNotSaved;
static constexpr int kCentred = C::kFlagCentred; // hosts draw it from the middle

static constexpr TParamEntry kTap[] = { { "tap" }, { "tap" } }, kLast[] = { { "last" }, { "last" } };
static constexpr TParamEntry kAdd[] = { { "-" }, { "Add" } }, kDelete[] = { { "-" }, { "Delete" } };
static constexpr TParamEntry kMutes[] = { { "Active" }, { "Muted" } }, kSlopes[] = { { "6dB" }, { "12dB" } };
static constexpr TParamEntry kShownParams[] = { { "Level" }, { "Pan" }, { "Cutoff" }, { "Resonance" }, { "Pitch" } };
// DoAction switches on the position in this list, so entries, separators included, can't be moved,
// inserted or dropped without changing its enum: doubling is 5, deleting is 8, and the empty text
// at 9 means no command.
static constexpr TParamEntry kActions[] = {
    { "Copy sound parameters", 0, "Copy" }, { "Paste sound parameters", 1, "Paste" }, { "-" },
    { "Reset sound parameters to default values" }, { "-" }, { "2 x delay time" }, { "1/2 x delay time" }, { "-" },
    { "Delete tap(s)" }, { "" }
};

// Menus without texts: all taps and "none", and a menu that CDEPTapOrdering fills with the taps in use
static constexpr auto kAnyTap = [] {
    std::array<TParamEntry, kTaps + 1> a{};
    // For a tap, value and position are equal, but the last entry has position 26 and value -1.
    // Code that reads the position must compare with kTaps, code that reads the value with 0.
    for (long t = 0; t <= kTaps; ++t)
        a[t] = { nullptr, t < kTaps ? float(t) : -1.0f };
    return a;
}();
// There is room for all taps at once. Until the entries are filled they have the value -1, which
// is also the default of the menus that use them.
static constexpr auto kUsedTaps = [] {
    std::array<TParamEntry, kTaps> a{};
    a.fill({ "", -1.0f });
    return a;
}();
// The value is the length of a step as a part of a whole note: 1/16 has 8 * 2 steps, so 0.0625,
// the default of kGrid. The order must stay that of kGridSteps, because the position of kGrid
// serves as an index there.
static constexpr auto kGridMenu = [] {
    std::array<TParamEntry, std::size(kGridSteps)> a{};
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = { kGridSteps[i].m_pName, 1.0f / float(kGridSteps[i].m_iA * kGridSteps[i].m_iB) };
    return a;
}();

// The numbers are the lowest value, the highest, the steps between them and the default: swing
// goes from 33 to 99 in 66 steps of 1 %. The masks of taps reach to 67108864, which is 2 to the
// power of 26, so one bit for each of the 26 taps fits below it.
static constexpr TParamRow kParams[] = {
    { kTapRecord,        EParamKind::Menu,   "Tap Record",              "TapRec",                 "",   0,   0,        0,        0,      "%f", { .sharedMenu = kTap } },
    { kLastTap,          EParamKind::Menu,   "Last Tap",                "LastTap",                "",   0,   0,        0,        0,      "%f", { .sharedMenu = kLast } },
    { kSync,             EParamKind::OnOff,  "Sync to Tempo",           "Sync",                   "",   0,   0,        0,        1,      "%f", { .flags = C::kFlagTakenOver } },
    { kGrid,             EParamKind::Menu,   "Grid",                    "Grid",                   "",   0,   0,        0,        0.0625, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kGridMenu } },
    { kSwing,            EParamKind::Linear, "Swing",                   "Swing",                  "%",  33,  99,       66,       50 },
    { kFeedbackOn,       EParamKind::OnOff,  "Feedback Enable",         "FB Enable",              "",   0,   0,        0,        0 },
    { kFeedbackTap,      EParamKind::Menu,   "Tap",                     "Tap",                    "",   0,   0,        0,        -1,     "%f", { .prefix = "Feedback", .shortPrefix = "FB", .sharedMenu = kUsedTaps } },
    { kFeedback,         EParamKind::Volume, "Feedback Amount",         "Feedback",               "dB", 0,   0,        0,        -6,     "%f", { .scale = { -100, -62, -40, -20, -6, 6, 6 } } },
    { kDry,              EParamKind::Volume, "Dry",                     "Dry",                    "dB", 0,   0,        0,        0,      "%f", { .scale = { -100, -64, -40, -20, -10, 0, 0 } } },
    { kWet,              EParamKind::Volume, "Wet",                     "Wet",                    "dB", 0,   0,        0,        0,      "%f", { .scale = { -100, -64, -40, -20, -10, 0, 0 } } },
    { kParamShown,       EParamKind::Menu,   "Tap Param",               "Param",                  "",   0,   0,        0,        0,      "%f", { .flags = kView, .sharedMenu = kShownParams } },
    { kDisplayedTap,     EParamKind::Menu,   "Displayed Tap",           "Displayed Tap",          "",   0,   0,        0,        -1,     "%f", { .flags = kOff, .sharedMenu = kAnyTap } },
    { kAutoZoom,         EParamKind::OnOff,  "AutoZoom",                "AutoZoom",               "",   0,   0,        0,        1,      "%f", { .flags = kView } },
    { kDisplayLeft,      EParamKind::Linear, "Graphical Display left",  "Graphical Display left", "",   0,   10000,    10000,    1,      "%5.2f", { .flags = kView } },
    { kZoom,             EParamKind::Linear, "Graphical Zoom",          "Graphical Zoom",         "",   1,   10,       9000,     1,      "%5.2f", { .flags = kView } },
    { kLegacyLevels,     EParamKind::OnOff,  "Legacy Surr. Level Mode", "Legacy Surround Mode",   "",   0,   0,        0,        0,      "%f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kAddTap,           EParamKind::Menu,   "Add Tap",                 "Add",                    "",   0,   0,        0,        0,      "%f", { .sharedMenu = kAdd } },
    { kDeleteTap,        EParamKind::Menu,   "Delete Tap",              "Delete",                 "",   0,   0,        0,        0,      "%f", { .sharedMenu = kDelete } },
    { kTapByName,        EParamKind::Menu,   "Tap by Name",             "TapName",                "",   0,   0,        0,        -1,     "%f", { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .sharedMenu = kUsedTaps } },
    { kTapByTime,        EParamKind::Menu,   "Tap by Time",             "TapTime",                "",   0,   0,        0,        -1,     "%f", { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .sharedMenu = kUsedTaps } },
    { kTapData,          EParamKind::Plain,  "tap data",                "tap data",               "",   0,   0,        0,        0 },
    { kSelectedTaps,     EParamKind::Linear, "SelectedTaps",            "SelectedTaps",           "",   0,   67108864, 67108864, 0,      "%.0f", { .flags = kView } },
    { kTapsToCopy,       EParamKind::Linear, "Taps To Copy",            "Taps To Copy",           "",   0,   67108864, 67108864, 0,      "%.0f", { .flags = kView } },
    { kTapsToPaste,      EParamKind::Linear, "Taps To Paste",           "Taps To Paste",          "",   0,   67108864, 67108864, 0,      "%.0f", { .flags = kView } },
    { kAction,           EParamKind::Menu,   "CopyPasteAction",         "CpPst",                  "",   0,   0,        0,        9,      "%f", { .flags = kView, .sharedMenu = kActions } },
    { kActionTap,        EParamKind::Menu,   "CopyPasteWhich",          "CpSelect",               "",   0,   0,        0,        -1,     "%f", { .flags = kView, .sharedMenu = kAnyTap } },
    { kCoarsePitch,      EParamKind::Linear, "Coarse Pitch",            "CrsPitch",               "s",  -12, 12,       24,       0,      "%.0f", { .plus = true, .flags = kView } },
    { kFinePitch,        EParamKind::Linear, "Fine Pitch",              "FinePitch",              "c",  -50, 50,       100,      0,      "%.0f", { .plus = true, .flags = kView } },
    { kMeterNumerator,   EParamKind::Linear, "MetrumHi",                "MetrumHi",               "",   0,   99,       99,       4,      "%f", { .flags = kView } },
    { kMeterDenominator, EParamKind::Linear, "MetrumLo",                "MetrumLo",               "",   0,   99,       99,       4,      "%f", { .flags = kView } },
};

// One of these for every tap, with its letter behind the names
static constexpr TParamRow kTapParams[] = {
    { kUse,       EParamKind::OnOff,  "Tap Use",              "Tap Use",       "",     0,      0,     0,     0 },
    { kTime,      EParamKind::Linear, "Tap Time",             "Tap Time",      "ms",   5,      10000, 99950, 1000,   "#5.1f" },
    { kLevel,     EParamKind::Volume, "Tap Level",            "Tap Level",     "dB",   0,      0,     0,     0,      "%f", { .scale = { -100, -62, -40, -20, -6, 6, 6 } } },
    { kMute,      EParamKind::Menu,   "Tap Mute",             "Tap Mute",      "",     0,      0,     0,     0,      "%f", { .sharedMenu = kMutes } },
    { kPan,       EParamKind::Linear, "Pan Amount",           "Pan Amount",    "%",    -100,   100,   200,   0,      "%.0f", { .plus = true, .flags = kCentred, .special = "center" } },
    { kSpread,    EParamKind::Linear, "Pan Stereo Spread",    "Pan Spread",    "%",    -100,   100,   200,   100,    "%.0f", { .plus = true } },
    { kAngle,     EParamKind::Linear, "Pan Stereo Spread",    "Pan Spread",    "°",    -180,   180,   360,   90,     "%.0f", { .plus = true } },
    { kFlip,      EParamKind::OnOff,  "Pan Flip Left/Right",  "Pan Flip",      "",     0,      0,     0,     0 },
    { kHighPass,  EParamKind::Log,    "Filter HighPass Freq", "HP Freq",       "Hz",   19.711, 20000, 480,   19.711, "r#3.2f", { .digits = 2, .special = "0Hz", .specialValue = 19.711f } },
    { kLowPass,   EParamKind::Log,    "Filter LowPass Freq",  "LP Freq",       "Hz",   20,     20290, 480,   20290,  "r#3.2f", { .digits = 2, .special = "22000Hz", .specialValue = 20290 } },
    { kFilterOn,  EParamKind::OnOff,  "Filter Enable",        "Filter Enable", "",     0,      0,     0,     0 },
    { kResonance, EParamKind::Linear, "Filter Resonance",     "Flt Reso",      "%",    0,      100,   100,   5,      "%.0f" },
    { kSlope,     EParamKind::Menu,   "Filter Slope",         "Flt Slp",       "",     0,      0,     0,     0,      "%f", { .sharedMenu = kSlopes } },
    { kTranspose, EParamKind::Linear, "Pitch Transpose",      "Pitch Trsp",    "semi", -12.5,  12.5,  2500,  0,      "%4.2f" },
    { kPitchOn,   EParamKind::OnOff,  "Pitch Enable",         "Pitch Enable",  "",     0,      0,     0,     0 },
};
// The place, first for one or two inputs, then for surround inputs
static constexpr TParamRow kPlaces[][2] = {
    { { kDirection, EParamKind::Linear, "Pan Angle",     "Pan Angle",     "°", -180, 180, 360, 0, "%.0f", { .plus = true, .flags = kCentred, .special = "center" } },
      { kRadius, EParamKind::Linear, "Pan Radius (Diversity)", "Pan Rad (Divers)", "%", 0, 100, 100, 70, "%.0f", { .plus = true, .flags = C::kFlagHidden } } },
    { { kDirection, EParamKind::Linear, "Pan Direction", "Pan Direction", "°", -180, 180, 360, 0, "%.0f", { .plus = true, .flags = kCentred, .special = "center" } },
      { kRadius, EParamKind::Linear, "Pan Radius (Amount)",    "Pan Rad (Amount)", "%", 0, 100, 100, 0,  "%.0f", { .plus = true, .flags = C::kFlagHidden } } },
};
// Stands apart from kParams because it is added only for one or two inputs with more than two
// outputs. Other layouts don't have this parameter.
static constexpr TParamRow kDiversityParam = { kDiversity, EParamKind::Linear, "Diversity", "Divers", "%", 0, 100, 100,
                                               30 };

// The texts of all taps, made once: names, then short names
static char const* TapText(char const* pFamily, long lTap)
{
    // The shown tap has the number 26 and so gets empty names.
    if (!pFamily || lTap >= kTaps)
        return "";
    struct TTexts
    {
        // TapText hands out pointers into these strings, so the list must not change after the
        // constructor: when a vector grows, its strings move, and pointers to the characters of
        // short ones would dangle.
        std::vector<std::pair<std::string, std::array<std::string, kTaps>>> m_v;
        void Add(char const* p)
        {
            m_v.push_back({ p, {} });
            for (long t = 0; t < kTaps; ++t)
                m_v.back().second[t] = std::string(p) + ' ' + char('A' + t);
        }
        // Names in kTapParams and kPlaces are picked up here by themselves. A family used
        // elsewhere must be added by hand like the first two, or TapText answers with an empty
        // text.
        TTexts()
        {
            Add("Tap");
            Add("Tap Grid Position");
            for (TParamRow const& row : kTapParams)
                for (char const* p : { row.m_pName, row.m_pShortName })
                    Add(p);
            for (auto const& aRows : kPlaces)
                for (TParamRow const& row : aRows)
                    for (char const* p : { row.m_pName, row.m_pShortName })
                        Add(p);
        }
    };
    static const TForever<TTexts> texts;
    for (auto const& [sFamily, aNames] : texts->m_v)
        if (sFamily == pFamily)
            return aNames[lTap].c_str();
    return "";
}
char const* TapName(long lTap) { return TapText("Tap", lTap); }

// Even positions lie a whole number of pairs from the start, odd ones a swing later. With a pair
// of 1000 ms and a swing of 660, position 2 is at 1000, 3 at 1660 and 4 at 2000.
float TGrid::Uncapped(long lPosition) const
{
    return m_fPair * float(lPosition / 2) + (lPosition % 2 ? m_fSwing : 0.0f);
}
float TGrid::TimeOf(long lPosition) const { return std::min(Uncapped(lPosition), kLongest); }

// Compares the even position at or before the time, the odd one after it and the next even one.
// With a pair of 250 ms and a swing of 125, a time of 300 has the candidates 2, 3 and 4 at 250,
// 375 and 500, and 2 wins. The times are uncapped, because capped ones would make all positions
// past the end look equally near.
long TGrid::Nearest(float fTime) const
{
    const long lPair = 2 * long(fTime / m_fPair);
    // In the first pair the search starts at 1, and the loop skips 0, which would be no delay at
    // all. In the grid above, 30 ms therefore gives 1, though 0 is nearer.
    long lNearest = std::max(lPair, 1L);
    for (long l = lPair; l <= lPair + 2; ++l) // a tie goes to the even one
        if (const float d = std::abs(Uncapped(l) - fTime), dNow = std::abs(Uncapped(lNearest) - fTime);
            l > 0 && (d < dNow || (d == dNow && l % 2 == 0)))
            lNearest = l;
    return lNearest;
}

TGrid GridOf(CPlugInShell const& shell, float fBPM)
{
    // 240000 / BPM is a whole note in ms, 2000 at 120 BPM, and a pair of 1/16 steps is 2 * 0.0625
    // of it, so 250. A tempo of 0 or less counts as 120, which avoids a division by zero.
    const float fPair = 2.0f * shell.GetController(kGrid)->GetValue() * 240000.0f / (fBPM > 0.0f ? fBPM : 120.0f);
    return { fPair, 0.01f * fPair * shell.GetController(kSwing)->GetValue() };
}

// The range equals the number of steps, so value and position are the same number. The meter is
// kept by reference: a change shows in the next text, but the meter must outlive this controller.
CGridPosition::CGridPosition(char const* pName, CPlugInShell* pShell, TMeter const& meter)
    : CCTRLLinear(pName, pName, "", 0.0f, 5329.0f, 5329, pShell, false, "%f", 0), m_pShell(pShell), m_Meter(meter)
{}

long CGridPosition::Steps() const
{
    TGridStep const& step =
        kGridSteps[std::clamp(m_pShell->GetController(kGrid)->GetPosition(), 0L, long(std::size(kGridSteps)) - 1)];
    return step.m_iA * step.m_iB;
}

// Calculates in steps times the meter's denominator
bool CGridPosition::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    if (lPosition < 0 || lPosition > GetMaxPosition()) {
        std::snprintf(pBuffer, uSize, "%s", "");
        return false;
    }
    // In this unit a beat is Steps() long and a step is as long as the denominator, so the numbers
    // stay whole even where a beat isn't a whole number of steps. Position 21 on 1/16 in 4/4 gives
    // l = 84 with a bar of 64 and a beat of 16, hence 2:2:2. Position 0 is 1:1:1.
    const long lBeat = Steps(), lBar = m_Meter.m_lNumerator * lBeat, l = m_Meter.m_lDenominator * lPosition;
    std::snprintf(pBuffer, uSize, "%ld:%ld:%ld", l / lBar + 1, l % lBar / lBeat + 1,
                  l % lBar % lBeat / m_Meter.m_lDenominator + 1);
    return true;
}

bool CGridPosition::MapStringToFaderPos(char const* pText, long& lPosition)
{
    int iBar = 0, iBeat = 1, iStep = 1;
    // One number is enough: 3 means 3:1:1. A text that doesn't begin with a number fails and
    // leaves lPosition as it was.
    if (std::sscanf(pText, "%d:%d:%d", &iBar, &iBeat, &iStep) < 1)
        return false;
    const long lDenominator = m_Meter.m_lDenominator, lBeat = Steps();
    const long l = (iBar - 1L) * m_Meter.m_lNumerator * lBeat + (iBeat - 1L) * lBeat + (iStep - 1L) * lDenominator;
    // Rounds up to the next step. On 1/16 in 4/4, 2:2:2 gives l = 84 and (84 + 3) / 4 = 21 again.
    // On 1/4 in 6/8, 1:2:1 gives 4, which is half a step, and becomes position 1. A bar of 0 comes
    // out negative and is clamped to 0.
    lPosition = std::clamp((l + lDenominator - 1) / lDenominator, 0L, GetMaxPosition());
    return true;
}

static void AddTap(CPlugInShell& shell, TMeter const& meter, long lTap, long lInputs, long lOutputs)
{
    const auto add = [&](TParamRow row, bool bVisible) {
        row.m_iIndex += Index(lTap, 0);
        row.m_pName = TapText(row.m_pName, lTap);
        row.m_pShortName = TapText(row.m_pShortName, lTap);
        row.m_More.path = TapName(lTap);
        // Flags are only added to those of the table, so kRadius, which is hidden there, stays
        // hidden even if bVisible is true.
        row.m_More.flags |= bVisible ? 0 : kOff;
        shell.AddControllers({ &row, 1 });
    };
    const bool bSurround = lOutputs > 2;
    for (TParamRow const& row : kTapParams) {
        const int i = row.m_iIndex;
        // kSpread and kAngle share their names, but at most one of them is visible: the first with
        // two outputs, the second with more, and both need two inputs.
        add(row, i == kUse      ? false
                 : i == kPan    ? lOutputs == 2
                 : i == kSpread ? lOutputs == 2 && lInputs == 2
                 : i == kAngle  ? bSurround && lInputs == 2
                 : i == kFlip   ? lOutputs != 1
                                : true);
    }
    for (TParamRow const& row : kPlaces[lInputs > 2])
        add(row, bSurround);
    auto pGrid = std::make_unique<CGridPosition>(TapText("Tap Grid Position", lTap), &shell, meter);
    pGrid->m_pPath = TapName(lTap);
    pGrid->SetFlag(kOff);
    shell.AddController(Index(lTap, kGridPosition), 8.0f, std::move(pGrid));
}

// The channel counts are read once, so they must be settled before the call. The controllers have
// to be added before the lines at the end can change their flags and menu entries.
void AddParameters(CPlugInShell& shell, TMeter const& meter)
{
    const long lInputs = shell.NumInputChannels(), lOutputs = shell.NumOutputChannels();
    shell.AddControllers(kParams);
    for (long t = 0; t <= kShown; ++t)
        AddTap(shell, meter, t, lInputs, lOutputs);
    if (lInputs <= 2 && lOutputs > 2)
        shell.AddControllers({ &kDiversityParam, 1 });
    if (lOutputs <= 2)
        shell.GetController(kLegacyLevels)->SetFlag(C::kFlagHidden);
    // Entry 1 is the pan, and with one output no tap has a visible pan parameter.
    if (lOutputs == 1)
        static_cast<CCTRLMenu*>(shell.GetController(kParamShown))->EnableSelection(1, false, false);
    // Entry 1 is the paste command, which has nothing to paste before the first copy.
    static_cast<CCTRLMenu*>(shell.GetController(kAction))->EnableSelection(1, false, false);
}

} // namespace MultiTap
}
