// How steps move the parameters of their drum, and the sequencer's part of settings
#include "instruments/drumlin/DS1Backplane.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

using R = tDS1VoiceOffsets;
static constexpr long kHeader = 16, kEntry = 40; // bytes in a setting
// An entry is 4 bytes of parameter, 4 of flags and 32 of values. Writing and reading advance field
// by field, so these sums have to match the structures.
static_assert(sizeof(tDS1SeqOffset) == kEntry && sizeof(R) == kHeader + R::kMax * kEntry);

// The clamp gives an existing slot in any case: with an empty list it is entry 0, which the count
// doesn't cover.
tDS1SeqOffset& CDS1Backplane::SelectedOffset()
{
    R& offsets = CurrentOffsets();
    return offsets.m_aEntries[std::clamp(long(offsets.m_iSelected), 0L, R::kMax - 1)];
}

// Selects the entry of a parameter and adds it if need be. The result is -1 for parameter 0, 1 if
// the entry was there already, 2 if the list is full and 0 after adding; -1 and 2 leave the
// selection alone.
int CDS1Backplane::RegisterDS1SeqOffsetIndex(int iParam)
{
    if (iParam == 0)
        return -1;
    R& offsets = CurrentOffsets();
    const long lCount = offsets.m_iCount;
    for (long k = 0; k < lCount; ++k)
        if (offsets.m_aEntries[k].m_iParam == iParam) {
            offsets.m_iSelected = int32_t(k);
            return 1;
        }
    if (lCount >= R::kMax)
        return 2;
    offsets.m_aEntries[lCount] = tDS1SeqOffset();
    offsets.m_aEntries[lCount].m_iParam = iParam;
    offsets.m_iSelected = int32_t(lCount);
    offsets.m_iCount = int32_t(lCount + 1);
    return 0;
}

// With four entries and number 2 selected, entry 3 moves to place 2, the count becomes 3, slot 3
// is cleared and the selection goes to 1. If entry 0 is removed, the selection stays at 0.
void CDS1Backplane::UnregisterDS1SeqOffsetIndex()
{
    R& offsets = CurrentOffsets();
    const long lCount = offsets.m_iCount, lSelected = offsets.m_iSelected;
    if (lSelected < 0 || lSelected >= lCount)
        return;
    for (long k = lSelected; k + 1 < lCount; ++k)
        offsets.m_aEntries[k] = offsets.m_aEntries[k + 1];
    offsets.m_iCount = int32_t(lCount - 1);
    offsets.m_aEntries[lCount - 1] = tDS1SeqOffset();
    offsets.m_iSelected = int32_t(std::max(lSelected - 1, 0L));
}

void CDS1Backplane::SetDS1SeqOffsetState(int iFlags)
{
    if (iFlags >= 0)
        SelectedOffset().m_uFlags = uint32_t(iFlags);
}

bool CDS1Backplane::DS1SeqOffsetHasMultiMuteSolo(int iMask)
{
    R const& offsets = CurrentOffsets();
    for (long k = 0; k < offsets.m_iCount; ++k)
        if (k != offsets.m_iSelected && offsets.m_aEntries[k].m_uFlags & uint32_t(iMask))
            return true;
    return false;
}

std::vector<int> CDS1Backplane::GetDS1SeqOffsetIndexList()
{
    R const& offsets = CurrentOffsets();
    std::vector<int> v;
    for (long k = 0; k < offsets.m_iCount; ++k)
        if (const int i = offsets.m_aEntries[k].m_iParam; i >= 1000 && i < 1000 + kVoiceWords)
            v.push_back(i);
    return v;
}

// Settings have the number of records as a float, then each record with its header and the entries that it uses

template <class F> static void ForRecords(CDS1Seq const& seq, F&& f)
{
    // Measuring and writing both go through this loop, which skips empty records, so the size and
    // the data agree.
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        for (long r = 0; r < CDS1Seq::kRows; ++r)
            if (seq.GetOffsets(p, r).m_iCount > 0)
                f(p, r, seq.GetOffsets(p, r));
}

long CDS1Backplane::DS1SeqOffsetsParamSize() const
{
    // Two records with one and three entries take 56 + 136 bytes, and 4 more for their number:
    // 196. Without entries the result is 0, not 4.
    long lBytes = 0;
    ForRecords(m_Seq, [&](long, long, R const& offsets) { lBytes += kHeader + kEntry * offsets.m_iCount; });
    return lBytes > 0 ? lBytes + long(sizeof(float)) : 0;
}

void CDS1Backplane::CreateDataFromDS1SeqOffsets(float* pData) const
{
    // The number of records is known only after the loop, so pTo starts one float further on and
    // the count is stored last. pData needs the room that DS1SeqOffsetsParamSize gives.
    float fCount = 0.0f;
    auto* pTo = reinterpret_cast<unsigned char*>(pData + 1);
    const auto write = [&pTo](auto value) {
        std::memcpy(pTo, &value, sizeof value);
        pTo += sizeof value;
    };
    ForRecords(m_Seq, [&](long p, long r, R const& offsets) {
        fCount += 1.0f;
        // The row goes before the pattern, unlike the arguments; SetAllDS1SeqOffsetParams reads
        // them in this order.
        write(int32_t(r));
        write(int32_t(p));
        write(offsets.m_iCount.Get());
        write(offsets.m_iSelected.Get());
        for (long k = 0; k < offsets.m_iCount; ++k) {
            write(offsets.m_aEntries[k].m_iParam.Get());
            write(offsets.m_aEntries[k].m_uFlags.Get());
            for (auto const& iValue : offsets.m_aEntries[k].m_aiValues)
                write(iValue.Get());
        }
    });
    *pData = fCount;
}

// The data may be damaged: reading ends at the first record that doesn't fit
void CDS1Backplane::SetAllDS1SeqOffsetParams(void const* pData, long lBytes)
{
    auto const* pFrom = static_cast<unsigned char const*>(pData);
    auto const* const pEnd = pFrom + lBytes;
    // The argument only sets the type to read. The end isn't checked in here, so the room is
    // tested before the calls.
    const auto read = [&pFrom](auto value) {
        std::memcpy(&value, pFrom, sizeof value);
        pFrom += sizeof value;
        return value;
    };
    if (lBytes < long(sizeof(float)))
        return;
    for (float fLeft = read(0.0f); fLeft >= 1.0f && pEnd - pFrom >= kHeader; fLeft -= 1.0f) {
        const int32_t iRow = read(0), iPattern = read(0), iCount = read(0), iSelected = read(0);
        // These tests come before the first change, so a bad record leaves its target alone while
        // the records before it stay applied. A count up to kMax keeps the loop inside m_aEntries.
        if (iRow < 0 || iRow >= CDS1Seq::kRows || iPattern < 0 || iPattern >= CDS1Seq::kPatterns || iCount < 0 ||
            iCount > R::kMax || pEnd - pFrom < iCount * kEntry)
            return;
        R& offsets = m_Seq.GetOffsets(iPattern, iRow);
        offsets.m_iVoice = iRow;
        offsets.m_iPattern = iPattern;
        for (long k = 0; k < iCount; ++k) {
            tDS1SeqOffset& entry = offsets.m_aEntries[k];
            entry.m_iParam = read(0);
            entry.m_uFlags = read(0u);
            for (auto& iValue : entry.m_aiValues)
                iValue = std::clamp<int8_t>(read(int8_t(0)), -100, 100);
        }
        for (long k = iCount; k < R::kMax; ++k)
            offsets.m_aEntries[k] = tDS1SeqOffset();
        offsets.m_iSelected = std::clamp(iSelected, 0, std::max(iCount - 1, 0));
        offsets.m_iCount = iCount;
    }
}

void CDS1Backplane::UpdateDS1SeqParamsFromSteps(float* pfSteps, long lPattern, long lRow) const
{
    for (long s = 0; s < CDS1Seq::kSteps; ++s)
        pfSteps[s] = m_Seq.GetParamFromStep(lPattern, lRow, s);
}

void CDS1Backplane::UpdateDS1SeqStepsFromParams(float const* pfSteps, long lPattern, long lRow, bool bSecondKit)
{
    // Negative values, NaN and those from 65536 on leave the step as it was; fractions are cut
    // off.
    for (long s = 0; s < CDS1Seq::kSteps; ++s)
        if (pfSteps[s] >= 0.0f && pfSteps[s] < 65536.0f)
            m_Seq.UpdateStepFromParam(lPattern, lRow, s, int(pfSteps[s]), bSecondKit);
}

std::vector<int32_t> CDS1Backplane::GetAllDS1SeqMidiEvents() const
{
    uint32_t uMuted = 0;
    for (long d = 0; d < kDrums; ++d)
        uMuted |= uint32_t(!IsAudible(d)) << d;
    return m_Seq.GetAllEvents(uMuted, GetGlobal(kSeqEditMode) != 0.0f);
}
}
