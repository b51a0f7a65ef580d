#include "effects/remix/slicer/ChopshopShell.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Chopshop;

static constexpr TAutoCallbackHint kHintStatesChanged{ 12 };
namespace {
enum EPlayheads : unsigned { kPlayhead = 0, kInputPlayhead = 16 };
} // namespace

ChopshopShell::ChopshopShell() : CPlugInShell("Chopshop", "Chopshp", "Chopshop", 0)
{
    SetPluginInfo(EPlugInID(301), kHasEditor, s_pMultiEffectsPath, nullptr);
    m_pWhat = "beat slicer: cuts and rearranges in time";
}
ChopshopShell::~ChopshopShell() { ClearDependencies(); } // they write into m_aDeleteText

long ChopshopShell::OnSetup()
{
    m_pFX = std::make_unique<ChopshopFX>(GetSampleRate(), NumOutputChannels());
    m_vTurns.reserve(CSongTurns::kMost);
    constexpr char const* kFolder = "Plug-In Settings/Chopshop";
    m_Library.Open(kFolder, "Patterns", kFolder);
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
    const CHold hold(this);
    FollowSong(m_uWaiting);
    m_uWaiting = m_ToEngine.Count();
    ShowPasteAction(); // another instance may have copied something
}

void ChopshopShell::OnCatchUp()
{
    if (m_iAction >= 0) // all else the engine does by itself
        FollowSong(m_ToEngine.Count());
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
    default: break;
    }
}

void ChopshopShell::ControllerChange(CCTRLController*)
{
    m_vTurns.clear();
    m_ToEngine.Take(m_vTurns);
    if (m_vTurns.empty())
        return;
    m_pFX->BeginTurns();
    bool bTurned = false; // many hosts send all values with each block
    for (auto const& [uCount, iPattern, lIndex, fValue] : m_vTurns) {
        Pattern& pattern = m_pFX->Turn(iPattern);
        const bool bNew =
            lIndex == kLibrary ? TakeFromLibrary(pattern, size_t(fValue)) : TurnValue(pattern, lIndex, fValue);
        if (lIndex != kNumSlices)
            m_FromEngine.Add(iPattern, lIndex, fValue);
        else if (bNew)
            TellSlices(iPattern, pattern);
        bTurned = bTurned || bNew;
    }
    if (bTurned)
        m_pFX->HasTurned(); // last: a thread that knows of the turns finds them
}

// On the audio thread: takes all of a library pattern that is heard
bool ChopshopShell::TakeFromLibrary(Pattern& pattern, size_t uEntry)
{
    std::vector<Pattern> const& vLibrary = *m_LibraryForEngine.TakeNew();
    if (uEntry >= vLibrary.size())
        return false;
    pattern.m_vSlices = vLibrary[uEntry].m_vSlices; // there is room for all
    pattern.m_fLoopLength = vLibrary[uEntry].m_fLoopLength;
    pattern.m_fClickReduction = vLibrary[uEntry].m_fClickReduction;
    return true;
}

// Tells the main thread the number of slices and all their values: it may miss that there were more or fewer in between
void ChopshopShell::TellSlices(int iPattern, Pattern& pattern)
{
    const SliceHandler slices(pattern.m_vSlices);
    m_FromEngine.Add(iPattern, kNumSlices, float(slices.NumSlices()));
    for (int g = 0; g < SliceHandler::NumParams; ++g)
        for (int i = 0; i < slices.NumSlices(); ++i)
            if (g != SliceHandler::OutputTime && g != SliceHandler::InputTimeStart) // they are spread evenly
                m_FromEngine.Add(iPattern, ControlOf(g, i), float(slices.Value(SliceHandler::Param(g), i)));
}

// Sets one of a pattern's own values. False: nothing has changed. Any thread that owns the pattern; if this has room
// for all slices, nothing here allocates.
bool ChopshopShell::TurnValue(Pattern& pattern, long lIndex, float fValue) const
{
    if (lIndex == kDeclick)
        return std::exchange(pattern.m_fClickReduction, fValue) != fValue;
    if (lIndex == kLength)
        return std::exchange(pattern.m_fLoopLength, fValue) != fValue;
    SliceHandler slices(pattern.m_vSlices);
    if (lIndex == kNumSlices) {
        const int iSlices = int(std::ceil(fValue));
        if (iSlices == slices.NumSlices()) // the same number: slices stay where they are
            return false;
        slices.SetNumSlices(iSlices);
        return true;
    }
    const auto value = [&] { return slices.Value(ParamOf(lIndex), SliceOf(lIndex)); };
    const double dBefore = value();
    slices.SetValue(ParamOf(lIndex), SliceOf(lIndex), Meant(pattern, lIndex, fValue));
    return value() != dBefore;
}

// The value that a fader's position means. Faders are coarser than patterns: the position that shows a slice's value
// means exactly this value, and an input time at the position of the output time means exactly that one. An output time
// keeps its distance from the others, whichever pattern the faders show.
double ChopshopShell::Meant(Pattern& pattern, long lIndex, float fValue) const
{
    C const* const p = GetController(int(lIndex));
    const SliceHandler slices(pattern.m_vSlices);
    const SliceHandler::Param eParam = ParamOf(lIndex);
    const int i = SliceOf(lIndex);
    const auto position = [p](double dValue) {
        long l = 0;
        p->MapValueToFaderPos(float(dValue), l);
        return l;
    };
    long lPosition = position(double(fValue));
    const auto shows = [&](SliceHandler::Param e) { return position(slices.Value(e, i)) == lPosition; };
    if (eParam == SliceHandler::OutputTime && i > 0 && !shows(eParam)) {
        const auto neighbour = [&](int n) { return position(n < slices.NumSlices() ? slices.Value(eParam, n) : 1.0); };
        lPosition = std::min(std::max(lPosition, neighbour(i - 1) + kLeastApart), neighbour(i + 1) - kLeastApart);
        p->MapFaderPosToValue(lPosition, fValue);
    }
    if (shows(eParam))
        return slices.Value(eParam, i);
    if (eParam == SliceHandler::InputTimeStart && shows(SliceHandler::OutputTime))
        return slices.Value(SliceHandler::OutputTime, i);
    return double(fValue);
}

// On any thread. The parameters may still show another pattern than the song has chosen.
void ChopshopShell::TurnBySong(long lIndex, float fValue)
{
    const int iSlot = int(CtrlValue(kSlot));
    if (iSlot == 0) // pattern 0 is off, and can't be changed
        return;
    m_ToEngine.Add(iSlot, lIndex, fValue);
    ControllerChanged();
}

// Automation also counts for parameters that are hidden, fixed or unchanged in the pattern on show
void ChopshopShell::CtrlSetFaderPosition(long l, long lPosition, EventSource eSource)
{
    CPlugInShell::CtrlSetFaderPosition(l, lPosition, eSource);
    if (IsMainThread() || !IsOwnParam(l))
        return;
    C const* const p = GetController(int(l));
    if (float f; p && p->MapFaderPosToValue(std::clamp(lPosition, 0L, p->GetMaxPosition()), f))
        TurnBySong(l, f);
}

void ChopshopShell::ForgetTurns(int iPattern)
{
    m_ToEngine.Forget(iPattern);
    m_FromEngine.Forget(iPattern);
}

// Called on other threads
void ChopshopShell::ControlChangeBySong(long lIndex, float fValue)
{
    if (IsOwnParam(lIndex)) {
        TurnBySong(lIndex, fValue);
    } else if (lIndex == kSlot) {
        m_bChosen = true;
        ShowLibraryEntry(m_aiEntries[size_t(fValue)]); // the song may go on from there
    } else if (lIndex == kLibrary) {
        if (const long lEntry = GetController(kLibrary)->GetPosition(); lEntry > 0) // or the pattern stays as it is
            ChooseBySong(int(lEntry));
    } else if (lIndex == kPrevious || lIndex == kNext) {
        Command(lIndex, int(fValue));
    } else if (lIndex == kAction) {
        ActBySong(int(fValue));
    }
}

// The patterns belong to the main thread. Songs may switch between them and turn the selected one, which the engine
// does by itself; ours follow.
void ChopshopShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    if (SettingOperation()) {
        m_bTurned = true;
        return;
    }
    if (!IsMainThread())
        return ControlChangeBySong(lIndex, fValue);
    const CHold hold(this);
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
        m_FromEngine.Forget(m_iSlot, lIndex); // the new value replaces theirs
        m_ToEngine.Forget(m_iSlot, lIndex);
        if (m_pFX->Turns() != m_uKnownTurns) // the engine plays its own pattern until ours has its turns
            TurnBySong(lIndex, fValue);
        TurnPattern(lIndex, fValue);
    }
    if (GetController(int(lIndex))->IsMouseDown())
        ForgetLibraryPattern();
}

// Takes over what other threads have done, and turns up to uWaiting that still wait for the engine: the host sends no
// blocks.
void ChopshopShell::FollowSong(uint32_t uWaiting)
{
    const uint32_t uTurns = m_pFX->Turns();
    const bool bTurned = TakeTurns(uWaiting), bLeft = TakeParameters();
    if (bLeft || bTurned || uTurns != m_uKnownTurns) {
        m_uKnownTurns = uTurns;
        PatternChanged();
    }
    if (const int iAction = m_iAction.Exchange(-1); iAction >= 0) {
        const int iSlot = m_iSlot;
        SelectSlot(iAction / kActions);
        DoAction(iAction % kActions);
        SelectSlot(iSlot);
    }
}

// Takes the song's turns into our patterns. False: there were none.
bool ChopshopShell::TakeTurns(uint32_t uWaiting)
{
    std::vector<CSongTurns::TTurn> vTurns;
    m_FromEngine.Take(vTurns);
    const size_t uFromEngine = vTurns.size();
    m_ToEngine.TakeUntil(uWaiting, vTurns);
    const int iSlot = int(CtrlValue(kSlot));
    bool bLibrary = false, bAll = m_bChosen.Take();
    for (auto const& turn : vTurns) {
        bLibrary = bLibrary || turn.m_lIndex == kLibrary;
        bAll = bAll || bLibrary || turn.m_iPattern != m_iSlot || turn.m_lIndex == kNumSlices;
    }
    if (bLibrary)
        TriggerFullSettingUndoStep();
    for (size_t i = 0; i < vTurns.size(); ++i) {
        auto const& [uCount, iPattern, lIndex, fValue] = vTurns[i];
        if (!bAll)
            TurnPattern(lIndex, fValue);
        else if (lIndex == kLibrary)
            StorePattern(iPattern, m_vLibrary[std::min(size_t(fValue), m_vLibrary.size() - 1)]);
        else if (lIndex == kNumSlices && i < uFromEngine) // there may have been other numbers in between
            SliceHandler(m_aPatterns[iPattern].m_vSlices).SetNumSlices(int(fValue));
        else
            TurnValue(m_aPatterns[iPattern], lIndex, fValue);
    }
    if (iSlot != m_iSlot)
        SelectSlot(iSlot);
    else if (bAll)
        ShowPattern();
    if (bLibrary) {
        ShowNames();
        ShowDeleteAction();
    }
    return !vTurns.empty();
}

// Takes parameters that were changed apart from the pattern, for example at random, into it. False: there were none.
bool ChopshopShell::TakeParameters()
{
    if (!m_bTurned.Take())
        return false;
    // Parameters show the pattern. Those that don't have been changed.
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
    return true;
}

void ChopshopShell::TurnPattern(long lIndex, float fValue)
{
    Pattern& pattern = ActivePattern();
    if (m_iSlot == 0) // pattern 0 is off, and can't be changed
        return ShowPattern();
    TurnValue(pattern, lIndex, fValue);
    if (lIndex == kDeclick || lIndex == kLength)
        Show(lIndex, double(fValue));
    if (lIndex == kLength)
        ShowLength();
    else if (lIndex == kNumSlices)
        ShowSlices();
    else if (IsOfSlice(lIndex) && SliceOf(lIndex) < Slices().NumSlices())
        Show(lIndex, Slices().Value(ParamOf(lIndex), SliceOf(lIndex)));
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

// What people see

bool ChopshopShell::Shows(long lIndex, double dValue) const
{
    C const* const p = GetController(int(lIndex));
    long lPosition;
    return p->MapValueToFaderPos(float(dValue), lPosition) && lPosition == p->GetPosition();
}

void ChopshopShell::Show(long lIndex, double dValue)
{
    constexpr long kAsItIs = C::kUpdate | C::kReport | C::kPresetFallback; // a pattern's values fit each other
    GetController(int(lIndex))->SetValue(float(dValue), kAsItIs);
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
                    p->SetFaderPosition(p->GetMaxPosition(), 0);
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
}

CPlugInShell* NewInstanceChopshopShell() { return new ChopshopShell; }
