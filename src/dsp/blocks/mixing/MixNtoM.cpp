/*
 * Holds a matrix of levels and mixes inputs through it. A setter leaves its value in m_fPending,
 * where NaN means nothing new; the next block takes it in Update and starts the delay and the ramp
 * from the level reached. Process first tries MixResting, which needs every connected level in
 * range to be still, and otherwise lets each node run its own glide into the sum. Outputs that are
 * also inputs may need a detour through m_Work.
 */
#include "dsp/blocks/mixing/MixNtoM.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

bool CMixNtoM::CNodeLevel::GetLevel(float& fLevel) const
{
    const float fPending = m_fPending;
    fLevel = std::isnan(fPending) ? m_fTarget.Get() : fPending;
    return !std::isnan(fPending) || m_iDelayLeft + m_iRampLeft > 0;
}

// A pending 0 doesn't make a sounding level inactive: the target and the current level count until
// the fade has ended.
bool CMixNtoM::CNodeLevel::Active() const
{
    const float fPending = m_fPending;
    return (!std::isnan(fPending) && fPending != 0.0f) || m_fTarget != 0.0f || m_fCurrent != 0.0f;
}

void CMixNtoM::CNodeLevel::Update()
{
    if (std::isnan(m_fPending.Get()))
        return;
    // The exchange takes the newest value and marks the place empty in one step, so a level set
    // since the test above is used and not wiped out.
    m_fTarget = m_fPending.Exchange(kNone);
    m_iRampLeft = m_iRampFrames.Get();
    m_iDelayLeft = m_iStartDelay.Get();
}

bool CMixNtoM::CNodeLevel::Rests(float& fLevel)
{
    Update();
    if (m_iDelayLeft + m_iRampLeft > 0)
        return false;
    // Needed when delay and ramp are both 0 frames: no ramp has then moved m_fCurrent to the new
    // target.
    m_fCurrent = fLevel = m_fTarget;
    return true;
}

void CMixNtoM::CNodeLevel::Reset()
{
    Update();
    m_fCurrent = m_fTarget.Get();
    m_iRampLeft = 0;
    m_iDelayLeft = 0;
}

// Cuts the frames into stretches of one level, hold(from, count, level), and at most one ramp, ramp(from, count, level,
// step)
template <class FHold, class FRamp> void CMixNtoM::CNodeLevel::Run(long lFrames, FHold&& hold, FRamp&& ramp)
{
    // Example from 0 to 1 with a delay of 100 frames, a ramp of 300 and blocks of 256: the first
    // block holds 0 for 100 frames and ramps for 156, up to 0.52. The second ramps the remaining
    // 144 and holds 1 for 112.
    Update();
    const float fTarget = m_fTarget;
    long lPos = std::min<long>(m_iDelayLeft, lFrames);
    if (lPos > 0) {
        m_iDelayLeft = int(m_iDelayLeft - lPos);
        hold(0L, lPos, m_fCurrent.Get());
        if (lPos == lFrames)
            return;
    }
    if (const long lLeft = m_iRampLeft; lLeft > 0) {
        const float fCurrent = m_fCurrent, fStep = (fTarget - fCurrent) / float(lLeft);
        const long lRamp = std::min(lLeft, lFrames - lPos);
        ramp(lPos, lRamp, fCurrent, fStep);
        lPos += lRamp;
        m_iRampLeft = int(lLeft - lRamp);
        // The end is set to the target itself, not to the rounded sum: Active compares with
        // exactly 0, so a tiny remainder would keep a faded level active.
        m_fCurrent = lRamp < lLeft ? fCurrent + float(lRamp) * fStep : fTarget;
    } else {
        m_fCurrent = fTarget;
    }
    if (lPos < lFrames)
        hold(lPos, lFrames - lPos, fTarget);
}

void CMixNtoM::CNodeLevel::CreateRamp(const float* pIn, float* pSum, unsigned uFrames)
{
    Run(
        long(uFrames),
        [=](long lFrom, long lCount, float fLevel) {
            // Adding silence changes nothing, so it is skipped. The overload below must scale by 0
            // as well, because its buffer has to become silent.
            if (fLevel != 0.0f)
                Vec::ScaleAdd(pIn + lFrom, fLevel, pSum + lFrom, pSum + lFrom, Vec::TLen(lCount));
        },
        [=](long lFrom, long lCount, float fLevel, float fStep) {
            Vec::RampMulAdd(pIn + lFrom, fLevel, fStep, pSum + lFrom, Vec::TLen(lCount));
        });
}

void CMixNtoM::CNodeLevel::CreateRamp(float* pBuffer, unsigned uFrames)
{
    Run(
        long(uFrames),
        [=](long lFrom, long lCount, float fLevel) {
            Vec::Scale(pBuffer + lFrom, fLevel, pBuffer + lFrom, Vec::TLen(lCount));
        },
        [=](long lFrom, long lCount, float fLevel, float fStep) {
            Vec::RampMul(pBuffer + lFrom, fLevel, fStep, pBuffer + lFrom, Vec::TLen(lCount));
        });
}

// Rounds down: 1 ms at 44100 Hz is 44 frames. Zero and negative times give 0.
static int Frames(const CProcData& procData, float fMs) { return fMs > 0.0f ? int(fMs * 0.001f * procData.m_fFs) : 0; }

CMixNtoM::CMixNtoM(CProcData& procData, unsigned uInputs, unsigned uOutputs, float fRampMs, bool bAdd)
    : CGen(procData), m_vInputs(uInputs), m_vOutputs(uOutputs), m_bAdd(bAdd), m_uLastInput(uInputs - 1),
      m_uLastOutput(uOutputs - 1)
{
    // With a count of 0 the last index has already wrapped around in the initialisers; the throw
    // keeps such an object from existing.
    if (!uInputs || !uOutputs)
        throw std::invalid_argument("CMixNtoM: input / output issue");
    if (procData.m_lMaxFrames < 1)
        throw std::invalid_argument("CMixNtoM: buffer size must be > 0");
    m_vLevels.assign(size_t(uInputs) * uOutputs, CNodeLevel(Frames(procData, fRampMs)));
    m_vGains.resize(m_vLevels.size());
    // MixResting adds at most one entry per input, so it never allocates while audio runs.
    m_vHeard.reserve(uInputs);
    m_Work.Allocate(size_t(uOutputs) * size_t(procData.m_lMaxFrames));
}

void CMixNtoM::SetLevelForInOut(float fLevel, unsigned uInput, unsigned uOutput, float fDelayMs)
{
    CNodeLevel& node = Node(uInput, uOutput);
    // The delay goes first: the level is what Update waits for, and a block that takes it reads
    // the delay at that moment.
    node.SetStartDelay(Frames(m_pProcData, fDelayMs));
    node.SetLevel(fLevel);
}

bool CMixNtoM::IsFading() const
{
    float fLevel;
    return std::any_of(m_vLevels.begin(), m_vLevels.end(),
                       [&](const CNodeLevel& node) { return node.GetLevel(fLevel); });
}

bool CMixNtoM::IsActive() const
{
    return std::any_of(m_vLevels.begin(), m_vLevels.end(), [](const CNodeLevel& node) { return node.Active(); });
}

void CMixNtoM::SetAllLevels(float fLevel)
{
    // Start delays stay as the last SetLevelForInOut left them.
    for (CNodeLevel& node : m_vLevels)
        node.SetLevel(fLevel);
}

void CMixNtoM::SetAllLevelsToTargetLevel()
{
    // Noted before the loop, so that a Reset arriving during it is carried out by the next block
    // instead of being lost.
    m_uResetsDone = m_uResets;
    for (CNodeLevel& node : m_vLevels)
        node.Reset();
}

void CMixNtoM::SetRampTime_ms(float fMs)
{
    // At least one frame, even for 0 ms. A glide already under way keeps its length, as only
    // Update reads this value.
    for (CNodeLevel& node : m_vLevels)
        node.SetRampFrames(std::max(1, Frames(m_pProcData, fMs)));
}

void CMixNtoM::SetProcessInputsRange(unsigned uFirst, unsigned uLast)
{
    // Both ends are included. A first index above the last is pulled down to it: (5, 2) mixes
    // input 2 alone.
    m_uFirstInput = std::min(uFirst, uLast);
    m_uLastInput = std::min(uLast, NumInputs() - 1);
}

void CMixNtoM::SetProcessOutputsRange(unsigned uFirst, unsigned uLast)
{
    m_uFirstOutput = std::min(uFirst, uLast);
    m_uLastOutput = std::min(uLast, NumOutputs() - 1);
}

// Mixes into two outputs at a time; false when a level moves
bool CMixNtoM::MixResting()
{
    const auto lFrames = long(m_pProcData.m_lFrames);
    const size_t uRow = m_vOutputs.size();
    for (size_t i = m_uFirstInput; i <= m_uLastInput; ++i)
        for (size_t o = m_uFirstOutput; o <= m_uLastOutput; ++o) {
            // The 0 stays for a missing input or output, so a null input never gets into m_vHeard.
            float& fGain = m_vGains[i * uRow + o] = 0.0f;
            if (m_vInputs[i] && m_vOutputs[o] && !m_vLevels[i * uRow + o].Rests(fGain))
                return false;
        }
    for (size_t o = m_uFirstOutput; o <= m_uLastOutput; o += 2) {
        const size_t uCount = o < m_uLastOutput ? 2 : 1;
        float* apOut[2] = {};
        // A missing output in a pair is written to the dummy buffer, so that its neighbour can
        // still be mixed in the same pass.
        for (size_t k = 0; k < uCount; ++k)
            apOut[k] = m_vOutputs[o + k] ? m_vOutputs[o + k] : m_pDummyBuf;
        m_vHeard.clear();
        for (size_t i = m_uFirstInput; i <= m_uLastInput; ++i)
            if (const float* pGains = &m_vGains[i * uRow + o]; pGains[0] != 0.0f || pGains[uCount - 1] != 0.0f)
                m_vHeard.push_back({ m_vInputs[i], pGains });
        // Neighbouring outputs have their gains one float apart, hence a row distance of 1. The
        // whole buffer is one still block, which needs one gain per row.
        MixFrames(m_vHeard, 1, { apOut, uCount }, { 0, 1, lFrames, lFrames }, m_bAdd ? 1.0f : 0.0f, true);
    }
    return true;
}

void CMixNtoM::Process()
{
    // The counters start at 1 and 0, so the first block begins at the levels set before it,
    // without a ramp.
    if (m_uResets != m_uResetsDone)
        SetAllLevelsToTargetLevel();
    if (m_bRewired) {
        m_bRewired = false;
        m_bInPlace = std::any_of(m_vInputs.begin(), m_vInputs.end(), [this](float* p) {
            return p && std::find(m_vOutputs.begin(), m_vOutputs.end(), p) != m_vOutputs.end();
        });
    }
    const auto uFrames = unsigned(m_pProcData.m_lFrames);
    if (!uFrames)
        return;
    // In place, two outputs are the limit: MixFrames reads a tile's inputs before it writes, but a
    // second pair would find inputs already overwritten by the first. When MixResting returns
    // false it has written no audio, so the loops below can start afresh.
    if ((!m_bInPlace || m_uLastOutput < m_uFirstOutput + 2) && MixResting())
        return;
    const auto work = [this](unsigned o) { return m_Work.data() + size_t(o) * size_t(m_pProcData.m_lMaxFrames); };
    for (unsigned o = m_uFirstOutput; o <= m_uLastOutput; ++o) {
        if (!m_vOutputs[o])
            continue;
        float* pSum = m_bInPlace ? work(o) : m_vOutputs[o];
        if (!m_bAdd)
            Vec::Clear(pSum, uFrames);
        else if (m_bInPlace)
            Vec::Copy(m_vOutputs[o], pSum, uFrames);
        // A level whose input or output is null isn't run, so its glide waits until both are
        // connected.
        for (unsigned i = m_uFirstInput; i <= m_uLastInput; ++i)
            if (m_vInputs[i])
                Node(i, o).CreateRamp(m_vInputs[i], pSum, uFrames);
    }
    if (m_bInPlace) // only now: the outputs may be inputs
        for (unsigned o = m_uFirstOutput; o <= m_uLastOutput; ++o)
            if (m_vOutputs[o])
                Vec::Copy(work(o), m_vOutputs[o], uFrames);
}
}
