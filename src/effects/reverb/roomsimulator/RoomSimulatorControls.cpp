// The parameters of the room simulator: those of the whole, the surround macros, and a block for each output and input
#include "effects/reverb/roomsimulator/RoomRules.h"
#include "effects/reverb/roomsimulator/RoomSimulatorPatterns.h"
#include "effects/reverb/roomsimulator/RoomSimulatorShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "params/StringMappers.h"
#include "platform/Host.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Room;

using C = CCTRLController;

// kEditorOnly is for states of the editor, such as the page shown: they are hidden and not saved.
static constexpr int kTaken = C::kFlagTakenOver, kEditorOnly = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden;

static void ShowSeconds(C& c) { c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("s", 1.0f, 3); }
static void ShowHertz(C& c) { c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("Hz", 1.0f, 3); }
static void ShowNumbers(C& c) { c.ClrFlag(C::kFlagMenu); } // hosts read values, not names

// The position in this table is free, but the index is not, as it identifies the parameter.
// Presets are values in the row's own unit, not positions: 2.5 is a time in seconds, and 3 selects
// Complex because that menu entry carries the value 3. Menus leave min and max at 0, since their
// entries define the range. kLayoutID has no row because its value depends on the bus formats of
// the instance.
static constexpr TParamRow kParams[] = {
    // index         kind                 name                    short              unit   min     max  positions preset format
    { kDryLevel,     EParamKind::Volume, "Dry Level",            "DryLvl",          "dB",  kMute,  0,   0,   0,     "%f", { .scale = { kMute, -30, -30, 0, 0, 0, 0 } } },
    { kReverbLevel,  EParamKind::Volume, "Reverb Level",         "Rev Level",       "dB",  kMute,  0,   0,   -5,    "%f", { .scale = { kMute, -30, -30, 0, 0, 0, 0 } } },
    { kReverbDelay,  EParamKind::Linear, "Reverb Delay",         "RevDel",          "ms",  1,      200, 199, 1,     "%f", { .flags = kTaken } },
    { kReverbTime,   EParamKind::Renard, "Reverb Time",          "Rev Time",        "sec", 0.01f,  100, 0,   2.5f,  "%0.2f", { .series = CCTRLRenard::R20, .finish = ShowSeconds } },
    { kLowFactor,    EParamKind::Renard, "Reverb Low x",         "Low x",           "x",   0.1f,   10,  0,   1,     "%f", { .special = "LIN", .specialValue = 1, .series = CCTRLRenard::R5 } },
    { kHighFactor,   EParamKind::Renard, "Reverb High x",        "High x",          "x",   0.1f,   10,  0,   1,     "%f", { .special = "LIN", .specialValue = 1, .series = CCTRLRenard::R5 } },
    { kRoomSize,     EParamKind::Menu,   "Room Size",            "RoomSize",        "m³",  0,      0,   0,   10000, "%f",
        { .flags = kTaken, .softMute = true, .menu = { { "1", 1 }, { "10", 10 }, { "10^2", 1e2f }, { "10^3", 1e3f }, { "10^4", 1e4f }, { "10^5", 1e5f }, { "10^6", 1e6f } },
          .finish = ShowNumbers } },
    { kDensity,      EParamKind::Menu,   "Reverb Density",       "Density",         "%",   0,      0,   0,   100,   "%f",
        { .menu = { { "0", 0 }, { "10", 10 }, { "16", 16 }, { "25", 25 }, { "40", 40 }, { "63", 63 }, { "100", 100 }, { "125", 125 }, { "160", 160 }, { "200", 200 } },
          .finish = ShowNumbers } },
    { kFreeze,       EParamKind::OnOff,  "Freeze",               "Freeze",          "",    0,      0,   0,   0 },
    { kClear,        EParamKind::OnOff,  "Clear",                "Clear",           "",    0,      0,   0,   0 },
    { kAdd,          EParamKind::OnOff,  "Add",                  "Add",             "",    0,      0,   0,   0 },
    { kFirstDelay,   EParamKind::Linear, "1st Reflection Delay", "1st Refl. Delay", "ms",  1,      200, 199, 1,     "%f", { .flags = kTaken } },
    { kFirstLevel,   EParamKind::Volume, "1st Reflection Level", "1st Refl. Level", "dB",  kMute,  0,   0,   kMute, "%f", { .scale = { kMute, -30, -30, 0, 0, 0, 0 } } },
    { kFirstSpread,  EParamKind::Linear, "1st Reflection Spread", "1st Refl. Spread", "ms", -50,   50,  100, 0,     "%f", { .flags = kTaken } },
    { kInternalFs,   EParamKind::Fix,    "Fix",                  "Fix",             "--",  0,      0,   0,   20000 },
    { kLowCrossover, EParamKind::Renard, "Low Crossover",        "LoXover",         "Hz",  25,     1000, 0,  100,   "%f", { .series = CCTRLRenard::R5, .finish = ShowHertz } },
    { kHighCrossover, EParamKind::Renard, "High Crossover",      "HiXover",         "kHz", 1,      16,  0,   5,     "%f", { .series = CCTRLRenard::R5 } },
    { kModel,        EParamKind::Menu,   "Model",                "Model",           "",    0,      0,   0,   0,     "%f",
        { .flags = kTaken, .softMute = true, .menu = { { "Quantec QRS" }, { "Quantec YardStick" } } } },
    { kMode,         EParamKind::Menu,   "Mode",                 "Mode",            "",    0,      0,   0,   3,     "%f",
        { .flags = kTaken, .softMute = true, .menu = { { "Simple", 1 }, { "Medium", 2 }, { "Complex", 3 } } } },
    { kEnhance,      EParamKind::OnOff,  "Enhance",              "Enhance",         "",    0,      0,   0,   0,     "%f", { .flags = kTaken, .softMute = true } },
    { kBassGain,     EParamKind::Linear, "Bass Gain",            "Bass Gain",       "dB",  -20,    20,  20,  0,     "%f", { .plus = true } },
    { kBassEdge,     EParamKind::Renard, "Bass Crossover",       "BassXover",       "Hz",  10,     1000, 0,  100,   "%f", { .series = CCTRLRenard::R5, .finish = ShowHertz } },
    { kSubsonic,     EParamKind::OnOff,  "Subsonic",             "Subsonic",        "",    0,      0,   0,   0,     "%f", { .flags = kTaken } },
    { kHighCut,      EParamKind::Renard, "Reverb High Cut",      "Rev HiCut",       "kHz", 2.5f,   20,  0,   20,    "%f", { .special = "None", .specialValue = 20, .series = CCTRLRenard::R10 } },
    { kPage,         EParamKind::Menu,   "Page Select",          "Page",            "",    0,      0,   0,   0,     "%f",
        { .flags = kEditorOnly, .menu = { { "Primary" }, { "Secondary" }, { "Extended" } } } },
    { kConverters,   EParamKind::OnOff,  "AD/DA Converters",     "AD/DA",           "",    0,      0,   0,   0,     "%f", { .flags = kTaken } },
    { kDrive,        EParamKind::Linear, "AD/DA Drive",          "Drive",           "dB",  0,      30,  60,  6,     "%f", { .plus = true } },
    { kShowMatrix,   EParamKind::OnOff,  "Matrix disclosure",    "MtxDis",          "",    0,      0,   0,   0,     "%f", { .flags = kEditorOnly } },
    { kVariRate,     EParamKind::Fix,    "Fix",                  "Fix",             "--",  0,      0,   0,   0 },
};

// Only for surround outputs; the last one only for layouts with heights
static constexpr TParamRow kMacroParams[] = {
    { kMacros,           EParamKind::Plain,  "Spatial Balance",      nullptr,        "", 0,  0, 0,   0 },
    { kMacroFirstDelay,  EParamKind::Linear, "1st Reflection Delay", "M.1stReflDly", "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroDelay,       EParamKind::Linear, "Reverb Delay",         "M.RevDly",     "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroHighCut,     EParamKind::Linear, "Reverb High Cut",      "M.RevHiCut",   "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroDryLevel,    EParamKind::Linear, "Dry Level",            "M.DryLvl",     "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroFirstLevel,  EParamKind::Linear, "1st Reflection Level", "M.1stReflLvl", "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroLevel,       EParamKind::Linear, "Reverb Level",         "M.RevLvl",     "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
    { kMacroLevelHeights, EParamKind::Linear, "Reverb Level B/T",    "M.RevLvl BT",  "", -1, 1, 200, 0, "%f", { .path = "Spatial Balance" } },
};

// Parameters of an output block, as far as they make sense there
static constexpr TParamRow kOutputParams[] = {
    { kOutDryLevel,      EParamKind::Volume, "Dry Level Offset",       "Dry Lev Offset",   "dB", kMute,  10,   0,   0, "%2.0f", { .scale = { kMute, -30, -30, 10, 10, 10, 10 } } },
    { kOutFirstLevel,    EParamKind::Volume, "1st Refl. Level Offset", "1st Lev Offset",   "dB", kMute,  10,   0,   0, "%2.0f", { .scale = { kMute, -30, -30, 10, 10, 10, 10 } } },
    { kOutFirstInverted, EParamKind::OnOff,  "1st Phase Reverse",      "1st Φ",            "",   0,      0,    0,   0 },
    { kOutFirstDelay,    EParamKind::Linear, "1st Refl. Delay Offset", "1st Delay Offset", "ms", 0,      250,  250, 0 },
    { kOutFirstSpread,   EParamKind::Linear, "1st Reflection Spread",  "1st Refl. Spread", "ms", -50,    50,   100, 0, "%f", { .flags = kTaken } },
    { kOutLevel,         EParamKind::Volume, "Reverb Level Offset",    "Rev Lev Offset",   "dB", kMute,  10,   0,   0, "%2.0f", { .scale = { kMute, -30, -30, 10, 10, 10, 10 } } },
    { kOutDelay,         EParamKind::Linear, "Reverb Delay Offset",    "Rev Del Offset",   "ms", 0,      250,  250, 0 },
    { kOutHighCut,       EParamKind::Renard, "Reverb High Cut x",      "Rev HiCut x",      "x",  0.125f, 8,    0,   1, "%f", { .series = CCTRLRenard::R10 } },
    { kOutCorrelation,   EParamKind::Linear, "Reverb Correlation",     "Rev Corr",         "",   -0.5f,  0.5f, 4,   0, "%f", { .plus = true } },
};

// The indices count from the start of a block: the level of the second input block is 342 + 13 + 1
// = 356. A block has 13 numbers, and those from kInRoomInput on hold the four room input menus, so
// a new row needs a number behind them.
static constexpr TParamRow kInputParams[] = {
    { kInLevel,          EParamKind::Volume, "Pre Level",              "PreLvl",           "dB", kMute,  0,   0,   0, "%f", { .scale = { kMute, -30, -30, 0, 0, 0, 0 } } },
    { kInDelay,          EParamKind::Linear, "Pre Delay",              "PreDel",           "ms", 1,      250, 249, 1 },
    { kInHighCut,        EParamKind::Renard, "Pre Cut",                "PreCut",           "kHz", 2.5f,  20,  0,  20, "%f", { .special = "None", .specialValue = 20, .series = CCTRLRenard::R10 } },
};

// Relies on the order of the bus formats: what lies between these two counts as having heights. A
// format added to that range takes part in the macro for heights.
static constexpr bool HasHeights(TAudioBusFormat eFormat) { return eFormat >= kBus512 && eFormat <= kBus916; }
// A range of speaker IDs as well, used to choose the direction in which the height macro moves a
// speaker.
static constexpr bool IsHigh(int iSpeaker) { return iSpeaker >= kSpeakerLt && iSpeaker <= kSpeakerRts; }

void RoomSimulatorShell::CreateMainControls()
{
    // Fixed, so that the layout is present among the parameter values without being adjustable.
    const auto fLayout = float(LayoutID());
    AddController(kLayoutID, fLayout, std::make_unique<CCTRLFix>(fLayout, this));
    AddControllers(kParams);
    // Conditions name a parameter and a position at which the listed controls are switched off: no
    // drive while the converters are at 0.
    NewDependency(std::make_unique<CDEPControlEnableState>(
        this, std::vector<CDEPControlEnableState::TCondition>{ { kConverters, 0 } }, std::vector<long>{ kDrive }));
    const auto limit = [this](int iParam) {
        auto pLimits = std::make_unique<CDEPLimits>(this, iParam);
        // The pointer is taken before ownership goes to the shell. It is kept because SetLimits is
        // called later, when the permitted range changes. The parameters must exist by then, so
        // this follows AddControllers.
        CDEPLimits* const p = pLimits.get();
        NewDependency(std::move(pLimits));
        return p;
    };
    // Until SetLimits is called, both rules allow the whole range of their parameter.
    m_pTimeLimits = limit(kReverbTime);
    m_pHighFactorLimits = limit(kHighFactor);
}

void RoomSimulatorShell::CreateMacroControls()
{
    // Mono and stereo have no macros, and their pointers stay null. CreateOutputCtrls therefore
    // uses them only with more than two outputs, and it needs this method to have run before.
    m_apMacros = {};
    if (NumOutputChannels() < 3)
        return;
    const bool bHeights = HasHeights(GetOutputBusFormat(0));
    // The bool counts as 0 or 1: all eight rows with heights, seven without, which drops the last.
    AddControllers(std::span(kMacroParams).first(std::size(kMacroParams) - !bHeights));
    // With heights there are two level macros, so the first is renamed to tell its direction, rear
    // to front, from bottom to top.
    if (bHeights) {
        GetController(kMacroLevel)->m_pName = "Reverb Level R/F";
        GetController(kMacroLevel)->m_pShortName = "M.RevLvl RF";
    }
    for (int i = 0; i < kNumMacros; ++i) {
        // The macro indices must run in the same order as the parameters from kMacroFirstDelay on;
        // otherwise a macro would listen to the wrong one.
        std::vector<long> vMasters = { kMacroFirstDelay + i };
        // The reverb level adds up two masters, so whatever is added to this macro needs two
        // curves.
        if (i == kLevelMacro && bHeights)
            vMasters.push_back(kMacroLevelHeights);
        auto pMacro = std::make_unique<CDEPSurroundMacro>(this, vMasters);
        m_apMacros[i] = pMacro.get();
        NewDependency(std::move(pMacro));
    }
}

std::string RoomSimulatorShell::ChannelName(TAudioBusFormat eFormat, int iChannel) const
{
    char const* const pName = GetHost()->GetChannelName(eFormat, iChannel);
    // A channel the host has no name for is numbered from 1.
    return pName ? pName : std::to_string(iChannel + 1);
}

void RoomSimulatorShell::AddHeading(int iIndex, std::string sName, TAudioBusFormat eFormat, TRoomBlock const& block)
{
    // Mono needs no channel name: its heading is just "Output" or "Input". Otherwise the names of
    // the block's channels follow, such as "Output L R" for a stereo pair.
    for (int iChannel : block.Channels())
        if (NumChannelsForFormat(eFormat) > 1)
            sName += ' ' + ChannelName(eFormat, iChannel);
    // The name is put together here, so Keep has to hold it beyond this call. SetPath later passes
    // the same name on to the parameters of the block.
    AddController(iIndex, 0.0f, std::make_unique<CCTRLController>(Keep(std::move(sName)), this));
}

// Gives the parameters after a heading its name as their path
void RoomSimulatorShell::SetPath(int iHeading, int iCount)
{
    // Blocks have gaps, as not all parameters exist in each layout. Only what exists already gets
    // the path, so this must come after the last parameter of the block was added.
    for (int i = iHeading + 1; i < iHeading + iCount; ++i)
        if (C* const p = GetController(i))
            p->m_pPath = GetController(iHeading)->m_pName;
}

// The macros' curves depend on the speaker's angle, and those for heights on its layer
void RoomSimulatorShell::AddToMacros(size_t uBlock)
{
    // All curves are 0 in the middle, so a macro at its centre leaves each output at its own
    // setting. They reach further down than up: -0.75 of the range against 0.15. kFalling is
    // kRising read backwards and must be declared after it.
    const CDEPSurroundMacro::TCurve kRising = { -0.75f,  -0.3491f, -0.1987f, -0.1107f, -0.0484f, 0.0f,
                                                0.0395f, 0.0729f,  0.1018f,  0.1272f,  0.15f },
                                    kFalling(kRising.rbegin(), kRising.rend()),
                                    kCentre = { -0.75f, -0.75f, 0.0f, 0.0f, 0.15f }, kSides = { -0.75f, 0.0f, -0.75f },
                                    kNothing = { 0.0f, 0.0f };
    const TAudioBusFormat eFormat = GetOutputBusFormat(0);
    float const* const pAngles = AngleForChannelTab(eFormat);
    const int iChannel = m_vOutputs[uBlock].m_iFirst;
    // Left and right lie at opposite angles, and the whole pair has one set of parameters, so only
    // the distance from the front counts.
    const float fAngle = std::abs(pAngles[iChannel]);
    // The largest angle of the layout scales the curves below, so that they span any layout from
    // front to rear. The LFE has no direction and must not take part.
    float fFurthest = 0.0f;
    for (long c = 0; c < NumOutputChannels(); ++c)
        if (!IsLFEChannel(pAngles[c]))
            fFurthest = std::max(fFurthest, pAngles[c]);

    // An LFE keeps these curves of zeros. It is still added to each macro, which keeps the number
    // of moved parameters in step with the number of blocks; Recall compares that number.
    CDEPSurroundMacro::TCurve delays = kNothing, highCut = kNothing, levels = kNothing, heights = kNothing;
    if (!IsLFEChannel(fAngle)) {
        // fFront goes from 1 at the front to -1 at the furthest speaker, and fShare from 1 to 0.
        // With the furthest at 110 degrees, a speaker at 30 gets fFront 0.65 and fShare 0.83, thus
        // delays of { 0.17, 0, 0.83 }, while the one at 110 gets { 1, 0, 0 }. Either end of the
        // macro can only add delay.
        const float fFront = std::cos(float(M_PI) * fAngle / fFurthest), fShare = 0.5f * fFront + 0.5f;
        delays = { 1.0f - fShare, 0.0f, fShare };
        // The front gets { 1, 0, -1 } and the furthest speaker { -1, 0, 1 }: as one end opens up,
        // the other gets darker.
        highCut = { fFront, 0.0f, -fFront };
        // The order of the tests matters: 80 degrees is a side and must be caught before the test
        // for less than 90. So 0 takes kCentre, 30 kRising, 80 kSides and 110 kFalling. The sides
        // lose level towards both ends of the macro.
        levels = fAngle <= 15.0f                       ? kCentre
                 : fAngle >= 75.0f && fAngle <= 105.0f ? kSides
                 : fAngle < 90.0f                      ? kRising
                                                       : kFalling;
        // Moving towards the top raises the upper speakers and lowers all the others.
        heights = IsHigh(ChannelIDsForFormat(eFormat)[iChannel]) ? kRising : kFalling;
    }
    // The parameters must exist already, so CreateOutputCtrls adds the block's rows first.
    m_apMacros[kFirstDelayMacro]->AddController(OutputParam(uBlock, kOutFirstDelay), { delays });
    m_apMacros[kDelayMacro]->AddController(OutputParam(uBlock, kOutDelay), { delays });
    m_apMacros[kHighCutMacro]->AddController(OutputParam(uBlock, kOutHighCut), { highCut });
    m_apMacros[kDryLevelMacro]->AddController(OutputParam(uBlock, kOutDryLevel), { levels });
    m_apMacros[kFirstLevelMacro]->AddController(OutputParam(uBlock, kOutFirstLevel), { levels });
    // Without heights this macro has a single master, and the second curve is never read.
    m_apMacros[kLevelMacro]->AddController(OutputParam(uBlock, kOutLevel), { levels, heights });
}

// A pair hears two neighbouring inputs, straight or with their sides swapped. A speaker in the middle may hear both
// sides of a stereo input.
void RoomSimulatorShell::AddSourceMenu(size_t uBlock, int iParam, char const* pName, char const* pShortName)
{
    const TRoomBlock& block = m_vOutputs[uBlock];
    const TAudioBusFormat eFormat = GetInputBusFormat(0);
    const int iInputs = int(NumInputChannels());
    // The extra entry exists only for a stereo input and a single output that has a direction.
    const bool bMayHearBoth =
        iInputs == 2 && !block.IsPair() && !IsLFEChannel(AngleForChannelTab(GetOutputBusFormat(0))[block.m_iFirst]);
    // With as many inputs as outputs, each output starts with the input of the same number. In
    // other cases it starts with the first input, so surround pairs fed by stereo all begin with
    // its two sides.
    float fOwn = float(iInputs == NumOutputChannels() ? block.m_iFirst : 0);
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", iInputs + bMayHearBoth, this, kTaken, true);
    if (block.IsPair()) {
        for (int i = 0; i < iInputs; ++i) {
            // The value is the input for the first output, and i ^ 1 is the one for its partner: 0
            // is straight, 1 is swapped. With five inputs, the last has no neighbour, so its entry
            // is switched off. The entry remains, so that position and value stay the same number.
            if ((i | 1) < iInputs)
                pMenu->SetSelectionName(i, (ChannelName(eFormat, i) + " " + ChannelName(eFormat, i ^ 1)).c_str(),
                                        nullptr, nullptr, float(i), false);
            else
                pMenu->EnableSelection(i, false, false);
        }
    } else {
        // The entries are listed by block, but their value is the channel number. Position and
        // value can differ, so the value is what identifies the input.
        int i = 0;
        for (const TRoomBlock& input : MakeRoomBlocks(eFormat))
            for (int iChannel : input.Channels())
                pMenu->SetSelectionName(i++, ChannelName(eFormat, iChannel).c_str(), nullptr, nullptr, float(iChannel),
                                        false);
        if (bMayHearBoth) {
            // Hearing both sides is also what such an output starts with. The entry comes behind
            // those of the single inputs.
            fOwn = float(TRoomOutput::kAllInputs);
            pMenu->SetSelectionName(i, (ChannelName(eFormat, 0) + " " + ChannelName(eFormat, 1)).c_str(), nullptr,
                                    nullptr, fOwn, false);
        }
    }
    AddController(OutputParam(uBlock, iParam), fOwn, std::move(pMenu));
}

void RoomSimulatorShell::AddPatternMenus(size_t uBlock)
{
    const TRoomBlock& block = m_vOutputs[uBlock];
    for (ERoomMode eMode : { kRoomQRS, kRoomSimple, kRoomMedium, kRoomComplex }) {
        std::vector<CDEPControlEnableState::TCondition> vOff;
        for (int iChannel : block.Channels()) {
            // Each mode has two numbers, the second for the partner. In the second block, the
            // partner's pattern in medium mode is 118 + 28 + 13 + 2 * 1 + 1 = 162.
            const int iParam = OutputParam(uBlock, kOutPatterns + 2 * MenuOf(eMode) + (iChannel != block.m_iFirst));
            // The QRS has no choice of patterns in mono and stereo: the channels get 6 and 7. They
            // add no condition below, so no rule is made for this mode.
            if (eMode == kRoomQRS && NumOutputChannels() < 3) {
                const float fPattern = 6.0f + float(iChannel);
                AddController(iParam, fPattern, std::make_unique<CCTRLFix>(fPattern, this));
                continue;
            }
            const auto patterns = DiscorValues(NumInputChannels(), eMode);
            // The last value of the list is the one for no reverb, shown as "off" below. The list
            // must therefore never be empty.
            const int iLast = int(patterns.size()) - 1;
            const std::string sChannel = ChannelName(GetOutputBusFormat(0), iChannel);
            auto pMenu = std::make_unique<CCTRLMenu>(Keep(sChannel + " Correlation Pattern"),
                                                     Keep(sChannel + " Pattern"), "", iLast + 1, this, kTaken, true);
            for (int i = 0; i <= iLast; ++i)
                pMenu->SetSelectionName(i, i == iLast ? "off" : std::to_string(patterns[i]).c_str(), nullptr, nullptr,
                                        float(patterns[i]), false);
            // As in ShowNumbers: the pattern numbers are to reach the host as values.
            pMenu->ClrFlag(C::kFlagMenu);
            // Channels beyond the patterns begin without a room, such as the LFE of 7.1: songs rely on it
            AddController(iParam, float(patterns[std::min(iChannel, iLast)]), std::move(pMenu));
            // The condition takes the position of "off", not its pattern value.
            vOff.push_back({ iParam, iLast });
        }
        // The rule lists the same four parameters for each block, even though CreateOutputCtrls
        // leaves out some: the correlation of a single output, for instance, or the level and
        // delay in stereo.
        if (!vOff.empty())
            NewDependency(std::make_unique<CDEPControlEnableState>(
                this, vOff,
                std::vector<long>{ OutputParam(uBlock, kOutLevel), OutputParam(uBlock, kOutDelay),
                                   OutputParam(uBlock, kOutHighCut), OutputParam(uBlock, kOutCorrelation) }));
    }
}

void RoomSimulatorShell::CreateOutputCtrls()
{
    const bool bSurround = NumOutputChannels() > 2;
    for (size_t k = 0; k < m_vOutputs.size(); ++k) {
        const TRoomBlock& block = m_vOutputs[k];
        const int iFirst = OutputParam(k, 0);
        AddHeading(iFirst, "Output", GetOutputBusFormat(0), block);
        for (TParamRow const& row : kOutputParams) {
            // In surround a pair gets all nine rows, and a single output seven, without spread and
            // correlation. A stereo pair gets only phase and correlation, and mono only the phase,
            // as the main parameters already set the rest.
            const bool bForPairs = row.m_iIndex == kOutFirstSpread || row.m_iIndex == kOutCorrelation,
                       bForAll = row.m_iIndex == kOutFirstInverted || row.m_iIndex == kOutCorrelation;
            if ((bSurround || bForAll) && (block.IsPair() || !bForPairs))
                AddControllers({ &row, 1 }, iFirst);
        }
        // The high cut is a factor, so its neutral value is 1, where that of the offsets is 0. It
        // is fixed at that in mono and stereo.
        if (bSurround)
            AddToMacros(k);
        else
            AddController(iFirst + kOutHighCut, 1.0f, std::make_unique<CCTRLFix>(1.0f, this));
        // In surround each pair has its own rule on the shared delay and spread, and its own
        // offset gives way. In stereo the last two parameters don't exist, so the shared delay and
        // spread push each other.
        if (block.IsPair())
            NewDependency(std::make_unique<CDEPDelaySpreadLimit>(this, kFirstDelay, kFirstSpread,
                                                                 iFirst + kOutFirstDelay, iFirst + kOutFirstSpread));
        // A single input leaves nothing to choose.
        if (NumInputChannels() > 1) {
            AddSourceMenu(k, kOutDrySource, "Dry Source", "Dry Src");
            AddSourceMenu(k, kOutFirstSource, "1st Reflection Source", "1st Src");
        }
        AddPatternMenus(k);
        // Last, because the source and pattern menus need the path too. Mono and stereo keep their
        // few output parameters without one.
        if (bSurround)
            SetPath(iFirst, kNumOutputParams);
    }
}

// Pairs feed two neighbouring inputs of the room, and "none" nothing
void RoomSimulatorShell::AddRoomInputMenu(size_t uBlock, ERoomMode eMode)
{
    const TRoomBlock& block = m_vInputs[uBlock];
    const int iRoomInputs = eMode == kRoomComplex ? 8 : eMode == kRoomMedium ? 4 : 2;
    // A pair chooses among pairs of room inputs, so it has half as many entries: one in the QRS
    // and in simple mode, two in medium and four in complex.
    const int iEntries = block.IsPair() ? iRoomInputs / 2 : iRoomInputs;
    // The menu in medium mode of the second input block has the number 342 + 13 + 4 + 1 = 360.
    const int iParam = InputParam(uBlock, kInRoomInput + MenuOf(eMode));
    auto pMenu = std::make_unique<CCTRLMenu>("Room Input", "Input", "", iEntries + 1, this, kTaken, true);
    for (int i = 0; i < iEntries; ++i) {
        const std::string sName =
            block.IsPair() ? std::to_string(2 * i + 1) + " - " + std::to_string(2 * i + 2) : std::to_string(i + 1);
        pMenu->SetSelectionName(i, sName.c_str(), nullptr, nullptr, float(i), false);
    }
    // 8 means "none" in each mode, one more than the highest room input index in the largest mode,
    // so it can't be taken for an entry.
    pMenu->SetSelectionName(iEntries, "none", nullptr, nullptr, 8.0f, false);
    // Inputs are spread over the room and start again when it has no more: the pair of channels 4
    // and 5 gives 5 / 2 = 2, which is "5 - 6" in complex mode, but 2 % 2 = 0 and thus "1 - 2" in
    // medium.
    AddController(iParam, float((block.IsPair() ? block.m_iLast / 2 : block.m_iLast) % iEntries), std::move(pMenu));
    // iEntries is the position of "none"; its value of 8 would be wrong here. Without a room
    // input, level, delay and high cut have nothing to act on.
    NewDependency(std::make_unique<CDEPControlEnableState>(
        this, std::vector<CDEPControlEnableState::TCondition>{ { iParam, iEntries } },
        std::vector<long>{ InputParam(uBlock, kInLevel), InputParam(uBlock, kInDelay),
                           InputParam(uBlock, kInHighCut) }));
}

void RoomSimulatorShell::CreateInputCtrls()
{
    for (size_t k = 0; k < m_vInputs.size(); ++k) {
        const int iFirst = InputParam(k, 0);
        AddHeading(iFirst, "Input", GetInputBusFormat(0), m_vInputs[k]);
        AddControllers(kInputParams, iFirst);
        // The order here doesn't affect the parameter numbers, which come from MenuOf.
        for (ERoomMode eMode : { kRoomSimple, kRoomQRS, kRoomMedium, kRoomComplex })
            AddRoomInputMenu(k, eMode);
        // Follows the menus, so that they get the path as well. Inputs have it in all layouts,
        // mono and stereo included.
        SetPath(iFirst, kNumInputParams);
    }
}
}
