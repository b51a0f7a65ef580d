#pragma once
#include "framework/ProcessInfo.h"
#include "framework/Source.h"
#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <vector>

inline namespace vxdsp {

// A row of values for every parameter that can be modulated, one value per control block. A row glides to a newly set
// value, 90 % of the way in 20 ms, and modulators add to it. For the audio thread only.
class CModulationRows
{
public:
    // Row i belongs to params[i], but row 0 stands for no parameter
    CModulationRows(CProcData& procData, std::span<long const> params);

    long RowOf(long lParam) const; // 0: it has none
    float* Row(long lRow) { return m_vRows[lRow]->m_vValues.data(); }
    float LastValue(long lRow) { return Row(lRow)[m_ProcData.m_lNumSubBlocks - 1]; } // of the block at hand
    void Set(long lRow, float fValue);
    // For readers that smooth each new value themselves: they get it whole. Others get a value in between where the end
    // of a host's block cuts a control block.
    void KeepSteps(long lRow) { m_vRows[lRow]->m_bGradual = false; }
    // For readers that look at a value only now and then, as steps do at their start: a new value is there at once
    void SetAtOnce(long lRow) { m_vRows[lRow]->m_bAtOnce = true; }
    bool IsAtOnce(long lRow) const { return m_vRows[lRow]->m_bAtOnce; }
    void Reset();  // every row jumps to what was set
    void Render(); // once a block, before anything is added
    // For CWholeControlBlocks. fShare: how much of the last control block is played at the end of the block at hand
    // (EndAt), or of the next one, which continues that control block (GoOn).
    void EndAt(float fShare);
    void GoOn(float fShare);
    void Add(long lRow, float const* pValues);
    float* Change(long lRow) // to write into
    {
        m_vRows[lRow]->m_lValid = 0;
        return Row(lRow);
    }

    CProcData& m_ProcData;

private:
    struct TRow
    {
        TRow(CProcData& procData, long lParam);
        long m_lParam;
        CSource m_Source;
        CAlignedBuffer<float> m_vValues;
        void GoTo(float& fValue, float fShare);
        bool m_bMoves = true, m_bStarts = true, m_bGradual = true, m_bAtOnce = false;
        long m_lValid = 0;                  // number of values at the start that still equal the set one
        float m_fFrom = 0.0f, m_fTo = 0.0f; // at both ends of the last control block
    };
    std::vector<std::unique_ptr<TRow>> m_vRows;
};

// Modulates in whole control blocks, wherever the host's blocks end: the rest of the last control block is played in
// the next block. So the lengths of the host's blocks change nothing.
class CWholeControlBlocks
{
public:
    explicit CWholeControlBlocks(CModulationRows& rows) : m_Rows(rows) {}
    void Reset() { m_lAhead = 0; }
    // Calls modulate(lFrom, lFrames) while the CProcData covers the control blocks that begin in these frames of the
    // host's block, and play(lFrom, lFrames, bGoesOn) while it covers just the frames. bGoesOn: they are the rest of a
    // control block that began in an earlier block.
    template <class FModulate, class FPlay> void Run(const TProcessInfo& info, FModulate&& modulate, FPlay&& play)
    {
        CProcData& data = m_Rows.m_ProcData;
        if (!SongGoesOn(info)) // after a jump, a step may begin here, and with it a control block
            m_lAhead = 0;
        const long lBlock = data.m_lControlBlockSize, lGoesOn = std::min<long>(m_lAhead, info.m_lFrames),
                   lNew = info.m_lFrames - lGoesOn, lPosition = info.m_lPosition + lGoesOn;
        const auto share = [&] { return 1.0f - float(m_lAhead) / float(lBlock); };
        if (lGoesOn > 0) {
            m_lAhead -= lGoesOn;
            m_Rows.GoOn(share());
            data.BeginBlock(lGoesOn, info.m_lPosition);
            play(0L, lGoesOn, true);
        }
        if (lNew > 0) {
            m_lAhead = (lBlock - lNew % lBlock) % lBlock;
            data.BeginBlock(lNew + m_lAhead, lPosition);
            modulate(lGoesOn, lNew);
            m_Rows.EndAt(share());
            data.BeginBlock(lNew, lPosition);
            play(lGoesOn, lNew, false);
        }
    }

private:
    bool SongGoesOn(const TProcessInfo& info); // also true while the song stands still

    CModulationRows& m_Rows;
    long m_lAhead = 0; // frames of the last control block that are still to be played
    bool m_bPlays = false;
    long m_lSongEnd = 0; // the song's position after the last block, in CMusicalContext's units
};

// A modulator's target. When the modulator is switched off or gets another target, it fades out of the old one within
// 10 ms, because a jump would click.
class CModulationAim
{
public:
    void SetOn(bool bOn) { m_bOn = bOn; }
    void SetRow(long lRow) { m_lWanted = lRow; }
    long GetRow() const { return m_bOn ? m_lWanted : 0; } // 0: none
    bool IsHeard() const { return m_fShare > 0.0f || GetRow() != 0; }
    void Add(CModulationRows& rows, float const* pValues);
    void Reset()
    {
        m_lRow = m_lWanted;
        m_fShare = GetRow() ? 1.0f : 0.0f;
    }

private:
    bool m_bOn = false;
    long m_lWanted = 0, m_lRow = 0;
    float m_fShare = 0.0f;
};

// A pad with two axes that move two targets each
class CModulationPad
{
public:
    // An axis modulates lBipolarRow from minus to plus the depth, all other rows from 0 to the depth
    explicit CModulationPad(CProcData& procData, long lBipolarRow = -1);

    // Axis 0 is X, 1 is Y
    void SetOn(int iAxis, bool bOn);
    void SetPosition(int iAxis, float fPosition); // 0 to 1
    void SetTarget(int iAxis, int iTarget, long lRow);
    void SetDepth(int iAxis, int iTarget, float fDepth); // -1 to 1
    bool AimsAt(long lRow) const;
    void Add(CModulationRows& rows);
    void Reset();

private:
    struct TTarget
    {
        explicit TTarget(CProcData& procData);
        CModulationAim m_Aim;
        float m_fDepth = 0.0f;
        long m_lRow = 0;
        CSource m_Amount;
        CAlignedBuffer<float> m_vValues;
        bool m_bMoves = true;
    };
    void Move(int iAxis);

    long m_lBipolarRow;
    float m_afPosition[2] = {};
    std::array<std::array<TTarget, 2>, 2> m_aaTargets;
};
}
