/*
 * Keeps a row of control values for each parameter and adds modulation to the rows. Set gives a
 * row its goal and Render writes the glide towards it, skipping rows that are still valid;
 * modulation is added after that, since Render overwrites what it renders. EndAt and GoOn split
 * the step at a block's end between two blocks. CModulationPad turns two axes into amounts for
 * their targets, and a CModulationAim fades each in and out of its row.
 */
#include "loops/multifx/ModulationRows.h"
#include "framework/ControlSteps.h"
#include "platform/MusicalContext.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cstdlib>
#include <utility>

inline namespace vxdsp {

static constexpr float kGlideMs = 20.0f, kLeaveMs = 10.0f;

CModulationRows::TRow::TRow(CProcData& procData, long lParam)
    : m_lParam(lParam), m_Source(procData, 0), m_vValues(size_t(procData.m_lNumControlBlocks))
{
    // The source writes straight into m_vValues, so the vector must keep its size and buffer.
    m_Source.SetOutput(0, m_vValues.data());
    m_Source.SetTime(kGlideMs);
}

CModulationRows::CModulationRows(CProcData& procData, std::span<long const> params) : m_ProcData(procData)
{
    for (long lParam : params)
        m_vRows.push_back(std::make_unique<TRow>(procData, lParam));
}

// Gradual parameters go part of the way, others straight to m_fTo. An overwritten value makes the
// row invalid, so the next Render writes it again.
void CModulationRows::TRow::GoTo(float& fValue, float fShare)
{
    const float f = m_bGradual ? m_fFrom + fShare * (m_fTo - m_fFrom) : m_fTo;
    if (f != fValue) {
        fValue = f;
        m_lValid = 0;
    }
}

long CModulationRows::RowOf(long lParam) const
{
    // Row 0 stands for no row, so the search begins at 1 and 0 means not found.
    for (size_t i = 1; i < m_vRows.size(); ++i)
        if (m_vRows[i]->m_lParam == lParam)
            return long(i);
    return 0;
}

void CModulationRows::Set(long lRow, float fValue)
{
    TRow& row = *m_vRows[lRow];
    row.m_Source.SetValue(fValue, row.m_bAtOnce);
    row.m_bMoves = true;
}

void CModulationRows::Reset()
{
    for (auto& pRow : m_vRows) {
        pRow->m_Source.Reset();
        pRow->m_bMoves = pRow->m_bStarts = true;
    }
}

void CModulationRows::Render()
{
    const long lCount = m_ProcData.m_lNumSubBlocks;
    for (auto& pRow : m_vRows)
        if (pRow->m_bMoves || pRow->m_lValid < lCount) {
            // A row that has just arrived still holds its glide, so it stays at 0 and is rendered
            // once more, now constant. Only then is it skipped, until it is set or changed, or a
            // block has more sub-blocks.
            pRow->m_lValid = pRow->m_bMoves ? 0 : lCount; // in the block where it arrives it still moves
            pRow->m_Source.Process();
            pRow->m_bMoves = !pRow->m_Source.Rests();
        }
}

void CModulationRows::EndAt(float fShare)
{
    // Needs at least one sub-block: with none, the index would wrap around.
    const auto uLast = size_t(m_ProcData.m_lNumSubBlocks) - 1;
    for (auto& pRow : m_vRows) {
        float& fValue = pRow->m_vValues[uLast];
        // With a single sub-block the step begins at the previous call's m_fTo, so this must be
        // read before m_fTo is replaced. Right after Reset there is no earlier value, and the step
        // starts and ends at the same one.
        const float fBefore = uLast > 0 ? pRow->m_vValues[uLast - 1] : pRow->m_fTo;
        pRow->m_fFrom = std::exchange(pRow->m_bStarts, false) && uLast == 0 ? fValue : fBefore;
        pRow->m_fTo = fValue;
        // If the last two values are 0.2 and 0.6, a share of 0.5 leaves 0.4 at the end.
        if (fShare < 1.0f)
            pRow->GoTo(fValue, fShare);
    }
}

// Works on the step that the last EndAt recorded, and replaces the first value only.
void CModulationRows::GoOn(float fShare)
{
    for (auto& pRow : m_vRows)
        pRow->GoTo(pRow->m_vValues[0], fShare);
}

void CModulationRows::Add(long lRow, float const* pValues)
{
    float* const pRow = Change(lRow);
    Vec::Add(pRow, pValues, pRow, Vec::TLen(m_ProcData.m_lNumSubBlocks));
}

bool CWholeControlBlocks::SongGoesOn(const TProcessInfo& info)
{
    constexpr long kNear = long(kSongUnitsPerQuarter / 50.0); // a new tempo shifts the position by less
    const CMusicalContext song(info.m_lPosition, info.m_lFrames, m_Rows.m_ProcData.m_fFs);
    const long lStep = song.lBlockStart - std::exchange(m_lSongEnd, song.lBlockEnd),
               lCycle = song.bCycling ? song.lCycleEnd - song.lCycleStart : 0;
    const bool bPlayed = std::exchange(m_bPlays, song.bPlaying);
    // A jump back to the cycle's start counts as going on: the step is then minus the cycle's
    // length, and adding the length gives about 0. A stopped song goes on too, but the first block
    // after a start does not.
    return !song.bPlaying || (bPlayed && std::min(std::abs(lStep), std::abs(lStep + lCycle)) < kNear);
}

void CModulationAim::Add(CModulationRows& rows, float const* pValues)
{
    // The row changes only at a share of 0. From row 3 to row 5, the goal is 0 until row 3 has
    // faded out; a later call takes row 5 and fades it in.
    if (m_fShare == 0.0f)
        m_lRow = m_lWanted;
    const float fGoal = m_bOn && m_lRow == m_lWanted && m_lRow != 0 ? 1.0f : 0.0f;
    if (m_fShare == fGoal) {
        if (fGoal != 0.0f)
            rows.Add(m_lRow, pValues);
        return;
    }
    const TControlSteps steps(rows.m_ProcData);
    // The share's largest change in a control block: 0.1 for 48 frames at 48 kHz, so a full fade
    // takes ten blocks.
    const float fStep = 1000.0f * float(rows.m_ProcData.m_lControlBlockSize) / (kLeaveMs * rows.m_ProcData.m_fFs);
    float* const pRow = rows.Change(m_lRow);
    for (long k = 0; k < steps.m_lCount; ++k) {
        const float fMost = fStep * steps.Share(k);
        m_fShare += std::clamp(fGoal - m_fShare, -fMost, fMost);
        pRow[k] += m_fShare * pValues[k];
    }
}

CModulationPad::TTarget::TTarget(CProcData& procData)
    : m_Amount(procData, 0), m_vValues(size_t(procData.m_lNumControlBlocks))
{
    m_Amount.SetOutput(0, m_vValues.data());
    m_Amount.SetTime(kGlideMs);
}

CModulationPad::CModulationPad(CProcData& procData, long lBipolarRow)
    : m_lBipolarRow(lBipolarRow), m_aaTargets{ { { TTarget(procData), TTarget(procData) },
                                                 { TTarget(procData), TTarget(procData) } } }
{}

void CModulationPad::Move(int iAxis)
{
    const float fPosition = m_afPosition[iAxis];
    for (TTarget& target : m_aaTargets[iAxis]) {
        // For the bipolar row the axis's middle is 0: position 0.25 becomes -0.5, and a depth of
        // 0.4 makes that -0.2.
        target.m_Amount.SetValue(
            target.m_fDepth * (target.m_lRow == m_lBipolarRow ? 2.0f * fPosition - 1.0f : fPosition), false);
        target.m_bMoves = true;
    }
}

void CModulationPad::SetOn(int iAxis, bool bOn)
{
    for (TTarget& target : m_aaTargets[iAxis])
        target.m_Aim.SetOn(bOn);
}
void CModulationPad::SetPosition(int iAxis, float fPosition)
{
    m_afPosition[iAxis] = fPosition;
    Move(iAxis);
}
void CModulationPad::SetTarget(int iAxis, int iTarget, long lRow)
{
    TTarget& target = m_aaTargets[iAxis][iTarget];
    // The row must be set before Move, which chooses the position's range by it.
    target.m_lRow = lRow;
    target.m_Aim.SetRow(lRow);
    Move(iAxis);
}
void CModulationPad::SetDepth(int iAxis, int iTarget, float fDepth)
{
    m_aaTargets[iAxis][iTarget].m_fDepth = fDepth;
    Move(iAxis);
}

bool CModulationPad::AimsAt(long lRow) const
{
    for (auto const& aTargets : m_aaTargets)
        for (TTarget const& target : aTargets)
            if (target.m_Aim.GetRow() == lRow)
                return true;
    return false;
}

void CModulationPad::Add(CModulationRows& rows)
{
    for (auto& aTargets : m_aaTargets)
        for (TTarget& target : aTargets)
            if (!target.m_bMoves && target.m_Amount.GetValue(false) == 0.0f) {
                target.m_Aim.Reset(); // it moves nothing at present
            } else if (target.m_Aim.IsHeard()) {
                if (target.m_bMoves && rows.IsAtOnce(target.m_lRow))
                    target.m_Amount.Reset(); // jumps
                // The amount is processed before the aim adds it, since it fills m_vValues.
                target.m_Amount.Process();
                target.m_bMoves = !target.m_Amount.Rests();
                target.m_Aim.Add(rows, target.m_vValues.data());
            } else if (std::exchange(target.m_bMoves, false)) {
                target.m_Amount.Reset(); // nobody hears how it gets there
            }
}

void CModulationPad::Reset()
{
    for (auto& aTargets : m_aaTargets)
        for (TTarget& target : aTargets) {
            target.m_Aim.Reset();
            target.m_Amount.Reset();
            // Keeps the next Add from taking the target as resting at 0 before its amount has been
            // processed or reset.
            target.m_bMoves = true;
        }
}
}
