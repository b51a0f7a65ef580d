#include "effects/remix/slicer/ChopshopShell.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

using namespace Chopshop;

static constexpr TAutoCallbackHint kHintStatesChanged{ 12 };
namespace {
enum EPlayheads : unsigned { kPlayhead = 0, kInputPlayhead = 16 };
} // namespace

ChopshopShell::ChopshopShell() : CPlugInShell("Chopshop", "Chopshp", "Chopshop", 0)
{
    SetPluginInfo(EPlugInID(301), kHasEditor, s_pMultiEffectsPath, nullptr);
}
ChopshopShell::~ChopshopShell() { ClearDependencies(); } // they write into texts of ours

long ChopshopShell::OnSetup()
{
    m_pFX = std::make_unique<ChopshopFX>(GetSampleRate(), NumOutputChannels());
    OpenLibraries();
    AddSliceParams(*this);
    AddPatternParams();
    ResetAllControllersToDefaultValue();
    m_bTurned = false;
    m_Playheads.Define(kPlayhead, "ChopshopPlayhead", 0.0, 1.0, 1.0, kSyncLatest);
    m_Playheads.Define(kInputPlayhead, "ChopshopInputPlayhead", 0.0, 1.0, 1.0, kSyncLatest);
    ShowPattern();
    ShowLibraryChoice();
    ShowPasteAction();
    PatternChanged();
    return 0;
}

void ChopshopShell::OnExecute(TProcessInfo* pInfo)
{
    m_pFX->Process(pInfo);
    SetRegionGate(m_pFX->RegionGate()); // the loop is as long as the song's tempo makes it
    const long lEnd = pInfo->m_lPosition + pInfo->m_lFrames;
    m_Playheads.Post(kPlayhead, m_pFX->LoopPhase(), lEnd);
    m_Playheads.Post(kInputPlayhead, m_pFX->ReadPhase(), lEnd);
}

long ChopshopShell::OnSetBypass()
{
    if (m_pFX)
        m_pFX->SetBypassed(true);
    return -1;
}
long ChopshopShell::OnClrBypass()
{
    if (m_pFX)
        m_pFX->SetBypassed(false);
    return -1;
}

void ChopshopShell::OnTickleMemory() { m_pFX->TickleMemory(); }

void ChopshopShell::OnIdle()
{
    CatchUp();
    ShowPasteAction(); // another instance may have copied something
    m_pFX->Update();
}

void const* ChopshopShell::GetSyncValueInfo(void const* pID)
{
    const long i = VXSyncValueIDCpp(pID).GetIndex();
    if (i != 0 && i != 1)
        return nullptr;
    return VXPlugInUserDataCpp_SyncValueInfo(KolxAdopt(KolxStringCreate(i ? "Input Playhead" : "Playhead")).Get(), 0.0,
                                             1.0, m_Playheads.ID(i ? kInputPlayhead : kPlayhead));
}

// Knobs

void ChopshopShell::EngineChange(long lIndex, float fValue)
{
    switch (lIndex) {
    case kPatternHeading: m_pFX->TakePatterns(); break; // stands for all patterns, see PatternChanged
    case kSlot: m_pFX->SelectPattern(int(fValue)); break;
    case kMix: m_pFX->SetMix(fValue); break;
    case kBypassBelow: m_pFX->SetXOverFrequency(fValue); break;
    default:
        if (m_SongTurns.TakeForEngine(lIndex)) {
            m_SongTurns.FromEngine({ m_pFX->Turns() + 1, m_pFX->SelectedPattern(), lIndex, fValue });
            if (Pattern* const p = m_pFX->Turn())
                TurnValue(*p, lIndex, fValue);
        }
    }
}

// Into the patterns they were for. False when the selected one shows them already.
bool ChopshopShell::TakeSongTurns()
{
    const std::vector<CSongTurns::TTurn> vTurns = m_SongTurns.TakeFromEngine();
    const bool bOthers =
        std::any_of(vTurns.begin(), vTurns.end(), [&](auto const& turn) { return turn.m_iPattern != m_iSlot; });
    for (auto const& [uCount, iPattern, lIndex, fValue] : vTurns) {
        if (!bOthers) {
            TurnPattern(lIndex, fValue);
            continue;
        }
        Pattern& pattern = m_aPatterns[iPattern];
        TurnValue(pattern, lIndex, IsOfSlice(lIndex) ? Meant(pattern, lIndex, fValue) : fValue);
    }
    return bOthers;
}

// One of a pattern's own values. Any thread that owns the pattern; nothing here allocates.
void ChopshopShell::TurnValue(Pattern& pattern, long lIndex, double dValue)
{
    SliceHandler slices(pattern.m_vSlices);
    if (lIndex == kDeclick)
        pattern.m_fClickReduction = float(dValue);
    else if (lIndex == kLength)
        pattern.m_fLoopLength = float(dValue);
    else if (lIndex == kNumSlices)
        slices.SetNumSlices(int(std::ceil(dValue)));
    else
        slices.SetValue(ParamOf(lIndex), SliceOf(lIndex), dValue);
}

// The patterns belong to the main thread. Songs may switch between them and turn the selected one, which the engine
// does by itself; ours follow.
void ChopshopShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    if (SettingOperation() || !IsMainThread()) {
        if (!SettingOperation() && IsOwnParam(lIndex))
            m_SongTurns.ToEngine(lIndex);
        m_bTurned = true;
        if (!SettingOperation() && lIndex >= kAction && lIndex <= kNext)
            m_iCommand = 100 * int(lIndex) + (lIndex == kLibrary ? 0 : int(fValue));
        return;
    }
    switch (lIndex) {
    case kSlot: return SelectSlot(int(fValue));
    case kAction:
    case kLibrary:
    case kPrevious:
    case kNext: return Command(lIndex, int(fValue));
    case kMix:
    case kBypassBelow: break;
    default:
        if (!IsOwnParam(lIndex))
            return;
        m_SongTurns.Forget(m_iSlot, lIndex); // this is newer
        TurnPattern(lIndex, fValue);
    }
    if (GetController(int(lIndex))->IsMouseDown())
        ForgetLibraryPattern();
}

void ChopshopShell::CatchUp()
{
    const uint32_t uTurns = m_pFX->Turns();
    const bool bOthers = uTurns != m_uKnownTurns && TakeSongTurns();
    if (const int iSlot = int(CtrlValue(kSlot)); iSlot != m_iSlot || bOthers) {
        // What the engine hasn't heard of yet is for the new pattern
        std::vector<std::pair<long, float>> vNew;
        for (size_t u = 0; u < kNumOwnParams; ++u)
            if (const long l = IndexOfOwnParam(u); m_SongTurns.IsOnWayToEngine(l))
                vNew.emplace_back(l, CtrlValue(l));
        if (iSlot != m_iSlot)
            SelectSlot(iSlot);
        else
            ShowPattern();
        for (auto const& [lIndex, fValue] : vNew)
            TurnPattern(lIndex, fValue);
    }
    if (m_bTurned.Take() || uTurns != m_uKnownTurns) {
        // Parameters show the pattern. One that doesn't has been turned.
        Pattern const& pattern = ActivePattern();
        const auto take = [&](long lIndex, double dValue) {
            if (!Shows(lIndex, dValue))
                TurnPattern(lIndex, CtrlValue(lIndex));
        };
        take(kDeclick, double(pattern.m_fClickReduction));
        take(kLength, double(pattern.m_fLoopLength));
        take(kNumSlices, double(pattern.m_vSlices.size()));
        for (int g = 0; g < SliceHandler::NumParams; ++g)
            for (int i = 0; i < Slices().NumSlices(); ++i)
                take(ControlOf(g, i), Slices().Value(SliceHandler::Param(g), i));
        m_uKnownTurns = uTurns;
        PatternChanged();
    }
    if (const int iCommand = m_iCommand.Exchange(-1); iCommand >= 0)
        Command(iCommand / 100, iCommand % 100);
}

// The position that shows where a slice is heard means exactly that
double ChopshopShell::Meant(Pattern& pattern, long lIndex, float fValue) const
{
    const double dOutput = SliceHandler(pattern.m_vSlices).Value(SliceHandler::OutputTime, SliceOf(lIndex));
    C const* const p = GetController(int(lIndex));
    long lOutput, lPosition;
    return ParamOf(lIndex) == SliceHandler::InputTimeStart && p->MapValueToFaderPos(float(dOutput), lOutput) &&
                   p->MapValueToFaderPos(fValue, lPosition) && lOutput == lPosition
               ? dOutput
               : double(fValue);
}

void ChopshopShell::TurnPattern(long lIndex, float fValue)
{
    Pattern& pattern = ActivePattern();
    if (m_iSlot == 0) // stays as it is
        return ShowPattern();
    if (lIndex == kDeclick || lIndex == kLength || lIndex == kNumSlices) {
        TurnValue(pattern, lIndex, fValue);
        if (lIndex == kLength)
            ShowLength();
        if (lIndex == kNumSlices)
            ShowSlices();
    } else {
        const SliceHandler::Param eParam = ParamOf(lIndex);
        const int iSlice = SliceOf(lIndex);
        Slices().SetValue(eParam, iSlice, Meant(pattern, lIndex, fValue));
        if (iSlice < Slices().NumSlices())
            Show(lIndex, Slices().Value(eParam, iSlice));
    }
    PatternChanged();
}

void ChopshopShell::SelectSlot(int iSlot)
{
    if (iSlot < 0 || iSlot >= kNumPatterns || iSlot == m_iSlot)
        return;
    m_iSlot = iSlot;
    ShowPattern();
    ShowLibraryChoice();
}

// The engine takes the patterns together with the knobs that were turned until then
void ChopshopShell::PatternChanged()
{
    m_pFX->SetPatterns(m_aPatterns, m_uKnownTurns);
    RememberControlChange(kPatternHeading);
    TellGraphs();
}

void ChopshopShell::ForgetLibraryPattern()
{
    if (ActivePattern().m_sUUID.empty())
        return;
    ActivePattern().m_sUUID.clear();
    ShowLibraryChoice();
}

// What people see. Automation switches patterns too, so nothing here allocates.

bool ChopshopShell::Shows(long lIndex, double dValue) const
{
    C const* const p = GetController(int(lIndex));
    long lPosition;
    return p->MapValueToFaderPos(float(dValue), lPosition) && lPosition == p->GetPosition();
}

void ChopshopShell::Show(long lIndex, double dValue)
{
    constexpr long kQuietly = ~long(C::kChange | C::kAnnounce);
    GetController(int(lIndex))->SetValue(float(dValue), kQuietly, nullptr, -1, kSourceLibrary);
}

void ChopshopShell::ShowPattern()
{
    Pattern const& pattern = ActivePattern();
    Show(kLength, double(pattern.m_fLoopLength));
    Show(kDeclick, double(pattern.m_fClickReduction));
    ShowLength();
    ShowSlices();
    BroadcastNotification(kPatternShown, nullptr, false);
    TellGraphs();
}

void ChopshopShell::ShowSlices()
{
    constexpr int kBeyond = C::kFlagHidden | C::kFlagNotSaved;
    const SliceHandler slices = Slices();
    const auto fix = [&](C* p) { m_iSlot == 0 ? p->SetFlag(C::kFlagFixed) : p->ClrFlag(C::kFlagFixed); };
    for (int i : { int(kNumSlices), int(kLength), int(kDeclick) })
        fix(GetController(i));
    Show(kNumSlices, double(slices.NumSlices()));
    for (int g = 0; g < SliceHandler::NumParams; ++g)
        for (int i = 0; i < kMaxSlices; ++i) {
            const bool bOutput = g == SliceHandler::OutputTime;
            const int iIndex = ControlOf(g, i);
            C* const p = GetController(iIndex);
            if (!bOutput || i > 0) // the first slice starts with the loop
                fix(p);
            if (i >= slices.NumSlices()) {
                p->SetFlag(kBeyond);
                if (bOutput) // out of the way of the others
                    p->SetFaderPosition(p->GetMaxPosition(), C::kPresetFallback, nullptr, -1, kSourceLibrary, false);
                continue;
            }
            p->ClrFlag(kBeyond);
            const double dValue = slices.Value(SliceHandler::Param(g), i);
            Show(iIndex, dValue);
            if (bOutput)
                p->SetPresetValue(float(dValue));
        }
    AutomationCallback(-1, kHintStatesChanged, -1, kSourceLibrary);
}

void ChopshopShell::ShowLength()
{
    for (int g : { int(SliceHandler::OutputTime), int(SliceHandler::InputTimeStart) }) {
        for (int i = 0; i < kMaxSlices; ++i) {
            GetController(ControlOf(g, i))
                ->m_pStringMapper->SetMaxRepresentationValue(ActivePattern().m_fLoopLength + 1.0f);
            BroadcastParameterValueChange(ControlOf(g, i), nullptr, false);
        }
        AutomationCallback(-1, kHintStatesChanged, -1, kSourceLibrary);
    }
}

CPlugInShell* NewInstanceChopshopShell() { return new ChopshopShell; }
