// What the editor's menus do to patterns
#include "instruments/drumlin/DS1Seq.h"
#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

inline namespace vxdsp {

static constexpr char kLine[] = "-----------------------";
char const* const CDS1Seq::TrigMenuStr[kTrigItems] = {
    "Copy", "Paste", "Clear", kLine, "Add Every Downbeat", "Add Every Upbeat", kLine, "Alter Existing Randomly",
    "Reverse Existing", kLine, "Shift Left 1 Step", "Shift Left 1/2 Beat", "Shift Left 1 Beat", kLine,
    "Shift Right 1 Step", "Shift Right 1/2 Beat", "Shift Right 1 Beat", kLine, "Create & Replace Randomly",
    "Create & Replace Few ", "Create & Replace Some ", "Create & Replace Many "
};
namespace {
enum ETrigItem : long {
    kCopy,
    kPaste,
    kClear,
    kAddDownbeats = 4,
    kAddUpbeats,
    kAlterRandomly = 7,
    kReverse,
    kLeftStep = 10,
    kLeftHalfBeat,
    kLeftBeat,
    kRightStep = 14,
    kRightHalfBeat,
    kRightBeat,
    kReplaceRandomly = 18,
    kReplaceFew,
    kReplaceSome,
    kReplaceMany
};
enum EVelGateItem : long { kAlterVelocities, kAlterGates, kRandomizeVelocities, kRandomizeGates, kResetVelGate = 5 };
enum EPatternItem : long { kCopyPattern, kPastePattern, kClearPattern };
enum EOffsetItem : long { kAlterOffsets, kRandomizeOffsets, kResetOffsets };
} // namespace
char const* const CDS1Seq::VelGateMenuStr[kVelGateItems] = { "Alter Vel",      "Alter Gate",     "Randomize Vel",
                                                             "Randomize Gate", "--------------", "Reset" };
char const* const CDS1Seq::OffsetMenuStr[kOffsetItems] = { "Alter", "Randomize", "---------", "Delete" };
char const* const CDS1Seq::PatternMenuStr[kPatternItems] = { "Copy", "Paste", "Clear" };

// The clipboard of rows

struct CDS1Seq::TRowClipboard
{
    bool m_bFilled = false;
    TRow m_Row;
    uint8_t m_uFlags = 0;
    tDS1VoiceOffsets m_Offsets;
};
static std::mutex s_ClipboardMutex;

static CDS1Seq::TRowClipboard s_aPlaces[CDS1Seq::kPatterns];
static TShared<long> s_lCopied{ -1 }; // the pattern whose row was copied last; -1: rows of all patterns

CDS1Seq::TRowClipboard CDS1Seq::TakeRow(long p, long lRow, bool bSecond) const
{
    TRowClipboard row{ true, GetRow(p, lRow, bSecond), uint8_t(GetRowFlags(p, lRow, bSecond)), {} };
    if (!bSecond)
        row.m_Offsets = GetOffsets(p, lRow);
    return row;
}

void CDS1Seq::PutRow(TRowClipboard const& from, long p, long lRow)
{
    if (!from.m_bFilled)
        return;
    SetRow(p, lRow, from.m_Row);
    m_aSets[0].m_aaFlags[p][lRow] = from.m_uFlags;
    GetOffsets(p, lRow) = from.m_Offsets;
}

template <class F> static void ForPatterns(long p, F&& f)
{
    const std::lock_guard<std::mutex> lock(s_ClipboardMutex);
    for (long i = p == CDS1Seq::kAll ? 0 : p, lEnd = p == CDS1Seq::kAll ? CDS1Seq::kPatterns : p + 1; i < lEnd; ++i)
        f(i, s_aPlaces[i]);
}

void CDS1Seq::CopySequenceToClipboard(long p, long lRow, bool bSecond)
{
    lRow = lRow < 0 ? m_lRow.Get() : lRow;
    p = p < 0 ? m_lSelected.Get() : p;
    s_lCopied = p == kAll ? -1 : p;
    ForPatterns(p, [&](long i, auto& place) { place = TakeRow(i, lRow, bSecond); });
}

void CDS1Seq::PasteSequenceFromClipboard(long p, long lRow)
{
    lRow = lRow < 0 ? m_lRow.Get() : lRow;
    const long lSelected = m_lSelected, lCopied = s_lCopied;
    if (p < 0)
        p = lCopied >= 0 ? lCopied : lSelected;
    ForPatterns(p, [&](long i, auto& place) { PutRow(place, p == kAll ? i : lSelected, lRow); });
}

void CDS1Seq::SwapSequenceWithClipboard(long p, long lRow)
{
    if (p < 0)
        return CopySequenceToClipboard(kAll, lRow, false);
    ForPatterns(p, [&](long i, auto& place) {
        if (!place.m_bFilled)
            return;
        const TRowClipboard before = TakeRow(i, lRow, false);
        PutRow(place, i, lRow);
        place = before;
    });
}

void CDS1Seq::CopyPatternToClipboard()
{
    if (!m_pClipboard)
        m_pClipboard = std::make_unique<TPatternClipboard>();
    const long p = m_lSelected;
    m_pClipboard->m_Pattern = m_aPatterns[p];
    for (long s = 0; s < kSteps; ++s)
        m_pClipboard->m_abAccents[s] = GetAccent(p, s);
    for (long r = 0; r < kRows; ++r) {
        m_pClipboard->m_aRows[r] = GetRow(p, r);
        m_pClipboard->m_auFlags[r] = uint8_t(GetRowFlags(p, r));
        m_pClipboard->m_aOffsets[r] = GetOffsets(p, r);
    }
}

void CDS1Seq::PastePatternFromClipboard()
{
    if (!m_pClipboard)
        return;
    const long p = m_lSelected;
    m_aPatterns[p] = m_pClipboard->m_Pattern;
    for (long s = 0; s < kSteps; ++s)
        SetAccent(p, s, m_pClipboard->m_abAccents[s]);
    for (long r = 0; r < kRows; ++r) {
        SetRow(p, r, m_pClipboard->m_aRows[r]);
        m_aSets[0].m_aaFlags[p][r] = m_pClipboard->m_auFlags[r];
        GetOffsets(p, r) = m_pClipboard->m_aOffsets[r];
    }
}

// Rows

CDS1Seq::TRow CDS1Seq::GetRow(long p, long lRow, bool bSecond) const
{
    TRow row;
    for (long s = 0; s < kSteps; ++s)
        row[s] = GetStep(p, lRow, s, bSecond);
    return row;
}
void CDS1Seq::SetRow(long p, long lRow, TRow const& row)
{
    for (long s = 0; s < kSteps; ++s)
        SetStep(p, lRow, s, row[s]);
}

long CDS1Seq::NextTrigger(TRow const& row, long lStep, long lLength)
{
    do
        ++lStep;
    while (lStep < lLength && !row[lStep].m_uTrigger);
    return std::min(lStep, lLength);
}

// Shortens gates, so that no note reaches into the next one
void CDS1Seq::CutGates(TRow& row, long lLength)
{
    for (long s = 0; s < lLength; ++s)
        row[s].m_uGate = uint8_t(std::min(long(row[s].m_uGate), 4 * (NextTrigger(row, s, lLength) - s)));
}

void CDS1Seq::AddTriggers(long lFirst, long lInterval)
{
    TRow row = GetCurrent();
    for (long s = lFirst; s < Length(); s += lInterval)
        row[s].m_uTrigger = 1;
    SetCurrent(row);
}

static long FirstUpbeat(long lStepsPerNote) { return lStepsPerNote == 12 ? 2 : lStepsPerNote / 8; }

float const* CDS1Seq::SelectMenuAction(EMenu eMenu, long lItem, long lRow)
{
    const long lNotes = StepsPerNote(m_lSelected), lBefore = m_lRow;
    if (eMenu == kVelGateActions)
        switch (lItem) {
        case kAlterVelocities: return RandomizeStepData(0.1f, kVelocities, true);
        case kAlterGates: return RandomizeStepData(0.2f, kGates, true);
        case kRandomizeVelocities: return RandomizeStepData(1.0f, kVelocities, false);
        case kRandomizeGates: return RandomizeStepData(1.0f, kGates, false);
        case kResetVelGate: ResetVelGate(); break;
        }
    if (eMenu == kPatternActions)
        switch (lItem) {
        case kCopyPattern: CopyPatternToClipboard(); break;
        case kPastePattern: PastePatternFromClipboard(); break;
        case kClearPattern: ClearPattern(); break;
        }
    if (eMenu != kTriggerActions)
        return nullptr;
    m_lRow = lRow >= 0 ? lRow : lBefore;
    switch (lItem) {
    case kCopy: CopySequenceToClipboard(-1, -1, false); break;
    case kPaste: PasteSequenceFromClipboard(-1, -1); break;
    case kClear: ClearSequence(-1); break;
    case kAddDownbeats: AddTriggers(0, lNotes / 4); break;
    case kAddUpbeats: AddTriggers(FirstUpbeat(lNotes), lNotes / 4); break;
    case kAlterRandomly: RandomizeStepData(2.0f, kTriggers, true); break;
    case kReverse: ReverseStepData(); break;
    case kLeftStep: Rotate(1, false); break;
    case kLeftHalfBeat: Rotate(3, false); break;
    case kLeftBeat: Rotate(2, false); break;
    case kRightStep: Rotate(1, true); break;
    case kRightHalfBeat: Rotate(3, true); break;
    case kRightBeat: Rotate(2, true); break;
    case kReplaceRandomly: RandomizeStepData(float(Length()) / float(2 * kSteps), kTriggers, false); break;
    case kReplaceFew: FillStepData(1.0f, false); break;
    case kReplaceSome: FillStepData(2.0f, false); break;
    case kReplaceMany: FillStepData(4.0f, false); break;
    }
    m_lRow = lBefore;
    return nullptr;
}

bool CDS1Seq::SelectOffsetMenuAction(tDS1SeqOffset& offset, long lItem)
{
    if (lItem == kAlterOffsets)
        RandomizeOffsets(offset, 0.1f, true);
    else if (lItem == kRandomizeOffsets)
        RandomizeOffsets(offset, 1.0f, false);
    if (lItem != kResetOffsets)
        return false;
    bool bEmpty = true;
    for (auto& iValue : offset.m_aiValues)
        bEmpty = iValue.Exchange(0) == 0 && bEmpty;
    return bEmpty;
}

void CDS1Seq::Rotate(long lAmount, bool bRight)
{
    const long lLength = Length(), n = lAmount <= 1 ? lAmount : StepsPerNote(m_lSelected) >> lAmount;
    if (n < 1 || n >= lLength)
        return;
    const long lFirst = bRight ? lLength - n : n; // becomes step 0
    TRow row = GetCurrent();
    std::rotate(row.begin(), row.begin() + lFirst, row.begin() + lLength);
    row[lLength - 1].m_uGate = std::min<uint8_t>(row[lLength - 1].m_uGate, 4);
    SetCurrent(row);
    for (tDS1SeqOffset& entry : GetOffsets(m_lSelected, m_lRow).m_aEntries)
        std::rotate(entry.m_aiValues, entry.m_aiValues + lFirst, entry.m_aiValues + lLength);
}

void CDS1Seq::FillStepData(float fDensity, bool bUpbeat)
{
    const long lNotes = StepsPerNote(m_lSelected), d = long(fDensity), lFirst = bUpbeat ? FirstUpbeat(lNotes) : 0;
    if (d < 1)
        return AddTriggers(lFirst, lNotes / 4);
    TRow row = GetCurrent();
    for (long s = 0; s < Length(); ++s)
        row[s].m_uTrigger = 0;
    SetCurrent(row);
    AddTriggers(lFirst, std::max((lNotes & ~3L) >> d, 2L));
    RandomizeStepData(fDensity, kTriggers, true);
}

// At least a quarter of the triggers go one or two steps to a side, as far as there is room
void CDS1Seq::MoveTriggers(TRow& row, long lLength)
{
    const long lSet = GetNumStepsSet(true), lMoves = std::min(std::max(lSet / 4, 1L), lLength - lSet - 1);
    for (long lMoved = 0; lMoved < lMoves;) {
        for (long s = 0; s < lLength; ++s) {
            if (!row[s].m_uTrigger || m_Random() <= 0.0f)
                continue;
            const long lWay = m_Random() > 0.0f ? 2 : 1;
            const long lTo = std::clamp(m_Random() > 0.0f ? s + lWay : s - lWay, 0L, lLength - 1);
            if (row[lTo].m_uTrigger)
                continue;
            row[lTo] = std::exchange(row[s], tDS1SeqStep());
            s = std::max(s, lTo); // a trigger moves once a pass
            ++lMoved;
        }
    }
    CutGates(row, lLength);
}

float const* CDS1Seq::RandomizeStepData(float fAmount, ERandom eWhat, bool bAlter)
{
    const long lLength = Length();
    TRow row = GetCurrent();
    if (eWhat == kTriggers && !bAlter) {
        for (long s = 0; s < lLength; ++s)
            row[s] = { uint8_t(m_Random() > fAmount) };
        SetCurrent(row);
        return m_afResult;
    }
    if (GetNumStepsSet(true) == 0)
        return nullptr;
    if (eWhat == kTriggers)
        MoveTriggers(row, lLength);
    for (long s = 0; s < lLength && eWhat != kTriggers; ++s) {
        tDS1SeqStep& step = row[s];
        const long lMaxGate = 4 * (NextTrigger(row, s, lLength) - s);
        if (!step.m_uTrigger)
            continue;
        if (eWhat == kVelocities && !bAlter) {
            step.m_uVelocity = uint8_t(long(0.5f * fAmount * (1.0f + m_Random()) * 126.0f) + 1);
        } else if (eWhat == kVelocities) { // without room for the change, goes half the way to the other side
            const long lChange = long(fAmount * m_Random() * 126.0f), lNew = step.m_uVelocity + lChange;
            const long lOther = step.m_uVelocity - long(std::floor(0.5f * float(lChange)));
            step.m_uVelocity = uint8_t(std::clamp(lNew >= 1 && lNew <= 127 ? lNew : lOther, 1L, 127L));
        } else if (!bAlter) {
            const float fHalf = 0.5f * float(lMaxGate);
            step.m_uGate = uint8_t(std::min(long(fHalf + fHalf * m_Random()) + 1, lMaxGate));
        } else {
            const float fRange = fAmount * float(lMaxGate);
            const long d = long(fRange * m_Random()), lChange = d >= 0 && d <= 3 ? 1 : d >> 2;
            const bool bUp = fRange * m_Random() >= 0.5f * fRange;
            step.m_uGate = uint8_t(std::clamp(step.m_uGate + (bUp ? lChange : -lChange), 1L, lMaxGate));
        }
    }
    SetCurrent(row);
    for (long s = 0; s < lLength; ++s)
        m_afResult[s] = float(eWhat == kGates ? row[s].m_uGate : row[s].m_uVelocity);
    return m_afResult;
}

void CDS1Seq::RandomizeOffsets(tDS1SeqOffset& offset, float fAmount, bool bAlter)
{
    const TRow row = GetCurrent();
    for (long s = 0; s < Length(); ++s)
        if (row[s].m_uTrigger) {
            const long l = long(fAmount * m_Random() * 100.0f) + (bAlter ? offset.m_aiValues[s].Get() : 0);
            offset.m_aiValues[s] = int8_t(std::clamp(l, -100L, 100L));
        }
}

void CDS1Seq::ReverseStepData()
{
    const long lLength = Length();
    if (lLength < 2)
        return;
    TRow row = GetCurrent();
    std::reverse(row.begin(), row.begin() + lLength);
    CutGates(row, lLength);
    SetCurrent(row);
    for (tDS1SeqOffset& entry : GetOffsets(m_lSelected, m_lRow).m_aEntries)
        std::reverse(entry.m_aiValues, entry.m_aiValues + lLength);
}

void CDS1Seq::ResetVelGate()
{
    TRow row = GetCurrent();
    for (long s = 0; s < Length(); ++s)
        row[s] = { row[s].m_uTrigger };
    SetCurrent(row);
}

void CDS1Seq::ClearSequence(long lRow)
{
    lRow = lRow < 0 ? m_lRow.Get() : lRow;
    SetRow(m_lSelected, lRow, TRow());
    GetOffsets(m_lSelected, lRow) = tDS1VoiceOffsets();
}

void CDS1Seq::ClearPattern()
{
    for (long r = 0; r < kRows; ++r)
        ClearSequence(r);
    for (long s = 0; s < kSteps; ++s)
        SetAccent(m_lSelected, s, false);
}

long CDS1Seq::SetStepTrig(long& lStep, bool bTrigger)
{
    TRow row = GetCurrent();
    const long lSet = lStep;
    if (lSet < 0 || lSet >= kSteps)
        return 0;
    row[lSet].m_uTrigger = bTrigger;
    do
        --lStep;
    while (lStep >= 0 && !row[lStep].m_uTrigger);
    const long lMost = 4 * (lSet - lStep);
    const bool bCut = lStep >= 0 && row[lStep].m_uGate > lMost;
    if (bCut)
        row[lStep].m_uGate = uint8_t(lMost);
    SetCurrent(row);
    return bCut ? lMost : 0;
}

// What rows hold

static long CountTriggers(CDS1Seq::TRow const& row, long lLength)
{
    return std::count_if(row.begin(), row.begin() + lLength, [](tDS1SeqStep step) { return step.m_uTrigger != 0; });
}

long CDS1Seq::GetNumStepsSet(bool bWithinLength) const
{
    return CountTriggers(GetCurrent(), bWithinLength ? Length() : kSteps);
}
long CDS1Seq::GetMaxGate(long lStep) const { return 4 * (NextTrigger(GetCurrent(), lStep, Length()) - lStep); }
long CDS1Seq::GetSeqFlag(long p, long lRow, bool bSecond) const
{
    return !bSecond && GetOffsets(p, lRow).m_iCount > 0 ? 2 : CountTriggers(GetRow(p, lRow, bSecond), kSteps) > 0;
}
uint64_t CDS1Seq::GetAllPatternSeqFlags(long lRow, bool bSecond) const
{
    uint64_t u = 0;
    for (long p = 0; p < kPatterns; ++p)
        u |= uint64_t(CountTriggers(GetRow(p, lRow, bSecond), kSteps) > 0) << p;
    return u;
}

bool CDS1Seq::GetSeqOffsetsSet() const
{
    tDS1VoiceOffsets const& offsets = GetOffsets(m_lSelected, m_lRow);
    const long k = offsets.m_iSelected;
    return offsets.m_iCount > 0 && k >= 0 && k < tDS1VoiceOffsets::kMax &&
           std::any_of(std::begin(offsets.m_aEntries[k].m_aiValues), std::end(offsets.m_aEntries[k].m_aiValues),
                       [](auto const& iValue) { return iValue != 0; });
}
}
