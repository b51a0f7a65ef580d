/*
 * Presents the CLiveRemixer engine as a plug-in: it creates the controllers and note menus,
 * decides which of them hosts see and carries values to the engine. Values go through EngineChange
 * to Coefficients, and the transport's news comes back through OnCatchUp, which moves kTransport.
 * Choices between mappings go through ControlChange to Choose at once, while TellChoice runs
 * directly on the main thread or else later from OnIdle. The set-up's order matters, because later
 * steps use the engine and the controllers that earlier ones made.
 */
#include "effects/remix/LiveRemixerShell.h"
#include "framework/LayoutList.h"
#include "params/CTRLMenu.h"
#include "params/NumberText.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <string>

inline namespace vxdsp {

using namespace Tumble;

static constexpr int kUnseen = CCTRLController::kFlagHidden | CCTRLController::kFlagNotInUse;

// Parameters that choose between the surface's mappings, or move the ends of their ranges
static constexpr long kChoices[] = { kOrbitMode,  kEffectL,   kEffectR,   kReverseL,  kReverseR,
                                     kScratchL,   kScratchR,  kTapeStopL, kTapeStopR, kRepeaterGrid,
                                     kWobbleGrid, kDelayGrid, kGaterGrid };

tIOConfig const* const* CLiveRemixerShell::GetIOConfigList() const { return kThroughLayouts; }

CLiveRemixerShell::CLiveRemixerShell() : CPlugInShell("Tumble FX", nullptr, "Tumble FX", 0)
{
    SetPluginInfo(EPlugInID(314), m_bSimplifyPlugInsForSXdeskoOS ? kNotOffered : kHasEditor, s_pMultiEffectsPath,
                  nullptr);
    m_pWhat = "DJ effects to play live: scratch, stop, gate";
}
CLiveRemixerShell::~CLiveRemixerShell() { ClearDependencies(); } // they use m_apPadRows

long CLiveRemixerShell::OnSetup()
{
    // EngineChange uses m_pRemixer without a test, so the engine has to exist before a controller
    // gets a value.
    m_pRemixer = std::make_unique<CLiveRemixer>(GetSampleRate(), GetOutputBusFormat(0));
    AddControllers(kRemixParams);
    AddNoteMenus();
    ResetAllControllersToDefaultValue();
    HideParams();
    MapSurface();
    // ControlChange ignores choices while m_apPadRows is empty, so the presets of the note ends
    // are applied here.
    for (int i = kReverseL; i <= kTapeStopR; ++i)
        Choose(i);
    SetRegionGate(std::numeric_limits<long>::max()); // held sound repeats for as long as it is held
    ShowEngine();
    return 0;
}

void CLiveRemixerShell::OnTickleMemory() { m_pRemixer->TickleMemory(); }

// Menus of notes, written as "8" for eighths, "8T" for triplets, "8." for dotted ones. Their values say how many go
// into a whole note.
static std::unique_ptr<CCTRLMenu> MakeNoteMenu(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate,
                                               std::vector<std::string> const& vNotes)
{
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", long(vNotes.size()), pDelegate, 0, true);
    for (size_t i = 0; i < vNotes.size(); ++i) {
        std::string const& sNote = vNotes[i];
        float fNotes;
        ParseNumber(sNote.c_str(), fNotes);
        // A triplet lasts two thirds of its note, so half as many again fit into a whole one: "8T"
        // gives 12. A dotted note lasts one and a half times as long: "8." gives about 5.33.
        const float fFactor = sNote.back() == 'T' ? 1.5f : sNote.back() == '.' ? 2.0f / 3.0f : 1.0f;
        // Notes longer than a whole one are named the other way round: "0.5" becomes "2/1".
        const std::string sName = fNotes < 1.0f ? std::to_string(std::lround(1.0f / fNotes)) + "/1" : "1/" + sNote;
        pMenu->SetSelectionName(int(i), sName.c_str(), nullptr, nullptr, fFactor * fNotes, false);
    }
    pMenu->ClrFlag(CCTRLController::kFlagMenu);
    return pMenu;
}

void CLiveRemixerShell::AddNoteMenus()
{
    using TNotes = std::vector<std::string>;
    const bool bMobile = m_bSimplifyPlugInsForSXMobix;
    const TNotes vAll = { "1", "2", "2T", "4", "4T", "8", "8T", "16", "16T", "32" };
    TNotes vRepeat = vAll, vDelay;
    vRepeat.insert(vRepeat.end(), { "32T", "64" });
    // Makes 24 entries from "1." to "128T". Their values don't rise steadily: "1T" is 1.5, but the
    // "2." after it about 1.33.
    for (int i = 1; i <= 128; i *= 2)
        for (char const* pKind : { ".", "", "T" })
            vDelay.push_back(std::to_string(i) + pKind);

    // fPreset is a note value, not a position in the menu: 8.0 stands for eighths.
    const auto add = [&](int iIndex, char const* pName, char const* pShortName, float fPreset, TNotes const& vNotes) {
        AddController(iIndex, fPreset, MakeNoteMenu(pName, pShortName, this, vNotes));
    };
    add(kTapeDelayRate, "Tape Delay Rate", "Rate", 8.0f, vDelay);
    add(kRepeatRate, "Repeat Rate", "RpRate", 4.0f, bMobile ? TNotes{ "1", "2", "4", "8", "16", "32", "64" } : vRepeat);
    add(kTapeStopRate, "Tape Stop Rate", "TSRate", 2.0f,
        bMobile ? TNotes{ "0.5", "1", "2", "4", "8", "16", "32" } : vAll);
    add(kReverseRate, "Reverse Rate", "RvRate", 4.0f, bMobile ? TNotes{ "1", "2", "4", "8", "16", "32" } : vAll);
    const TNotes vScratch = bMobile ? TNotes{ "4", "8", "16" } : vAll;
    add(kScratcherRate, "Scratcher Rate", "ScRate", 8.0f, vScratch);

    // The ends of the horizontal faders
    static constexpr struct
    {
        int m_iIndex;
        char const *m_pName, *m_pShortName;
        int m_iOf, m_iEntry;
    } kEnds[] = {
        { kReverseL, "Reverse Note Value L", "Rev NV L", kReverseRate, 1 },
        { kReverseR, "Reverse Note Value R", "Rev NV R", kReverseRate, 3 },
        { kScratchL, "Scratch Note Value L", "Scr NV L", kScratcherRate, 3 },
        { kScratchR, "Scratch Note Value R", "Scr NV R", kScratcherRate, 5 },
        { kTapeStopL, "Tape Stop Note Value L", "TpS NV L", kTapeStopRate, 0 },
        { kTapeStopR, "Tape Stop Note Value R", "TpS NV R", kTapeStopRate, 3 },
    };
    // Looks the presets up in the rate menus, so these must have been added before.
    for (auto const& end : kEnds) {
        float fPreset = 0.0f;
        C const* const pOf = GetController(end.m_iOf);
        // m_iEntry is meant for the long menus, where entry 5 is "8". The limit keeps it inside a
        // short one: the mobile scratcher menu ends at position 2, which is "16".
        pOf->MapFaderPosToValue(std::min(long(end.m_iEntry), pOf->GetMaxPosition()), fPreset);
        // The end gets the scratcher's notes whatever menu its preset came from. On mobile, entry
        // 1 of kReverseRate is 2, which that menu lacks, so it is raised to 4.
        if (bMobile) // vScratch begins with 1/4 there
            fPreset = std::max(fPreset, 4.0f);
        add(end.m_iIndex, end.m_pName, end.m_pShortName, fPreset, vScratch);
    }
}

// Hosts show the effects as the surface plays them, simple mobile ones the engine's parameters
void CLiveRemixerShell::HideParams()
{
    const auto hide = [this](int iFrom, int iTo) {
        // Numbers without a controller are skipped, so a range may have gaps.
        for (int i = iFrom; i <= iTo; ++i)
            if (C* const p = GetController(i); p && i != kOrbitMode && (i < kReverseL || i > kGaterGrid))
                p->SetFlag(kUnseen); // choices between mappings are always offered
    };
    if (m_bSimplifyPlugInsForSXdeskoOS)
        return hide(1, kTransport);
    if (m_bSimplifyPlugInsForSXMobix)
        return hide(kReset, kTransport);
    // Stands after the two simple cases, so these hide their parameters under test as well;
    // elsewhere a test sees everything.
    if (AmIBeingTested())
        return;
    hide(1, kScratcherRate);
    hide(kPadLX, kPadLZ);
    hide(kPadRX, kHorizontal3Z);
}

// The song's transport is seen on the audio thread, but its switch moves others and tells the host
void CLiveRemixerShell::OnCatchUp()
{
    // Taking the news also clears it, so one start moves the switch once.
    if (const CLiveRemixer::ETransportNews eNews = m_pRemixer->TakeTransportNews(); eNews != CLiveRemixer::kNoNews)
        GetController(kTransport)->SetValue(eNews == CLiveRemixer::kStarted ? 1.0f : 0.0f);
}

void CLiveRemixerShell::OnIdle()
{
    // All bits are taken in one exchange, so a choice made meanwhile waits for the next call. Each
    // round clears the lowest bit: 5, binary 101, tells kChoices[0] and then kChoices[2].
    for (unsigned u = m_uChosen.Exchange(0); u; u &= u - 1)
        TellChoice(kChoices[std::countr_zero(u)]);
}

void CLiveRemixerShell::EngineChange(long lIndex, float fValue)
{
    // Up to kFilterDrive both sides use the same numbers, apart from the offset of 1. The beat
    // ratio has a number of its own in the engine and is translated; other controllers don't reach
    // it from here.
    if (lIndex <= kFilterDrive)
        m_pRemixer->Coefficients(lIndex - 1, fValue);
    else if (lIndex == kBeatRatio)
        m_pRemixer->Coefficients(kEngineBeatRatio - 1, fValue);
}

void CLiveRemixerShell::ControlChange(long lIndex)
{
    // The position also serves as the bit number in m_uChosen, so kChoices can't grow beyond the
    // bits of an unsigned. A controller that isn't listed gives the array's size.
    const long lChoice = std::find(std::begin(kChoices), std::end(kChoices), lIndex) - kChoices;
    if (lChoice == std::ssize(kChoices) || !m_apPadRows[0]) // the set-up is under way
        return;
    // The mapping changes on whichever thread this is. Repeated changes of one choice before
    // OnIdle share a bit and are told once.
    Choose(lIndex);
    if (IsMainThread())
        TellChoice(lIndex);
    else
        m_uChosen |= 1u << lChoice;
}
}

CPlugInShell* NewInstanceCLiveRemixerShell() { return new CLiveRemixerShell; }
