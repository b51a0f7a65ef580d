/*
 * Runs one engine per channel behind the interface of a single filter model, with a drive stage
 * around them. In a block, PrepareDrive lays out the drive's course, Drive writes the shaped input
 * to a buffer of its own, the engines run, and TakeDriveBack corrects the level of their outputs.
 * Engines must be added in channel order before outputs or modulations are connected, as those
 * calls are passed on to the engines present.
 */
#include "dsp/synthfilters/MMFilterTypeWrapperBase.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// The course of the drive has one entry more than there are control blocks, for the end of the
// last one. Lanes that no channel uses keep the zeros they get here.
CMMFilterTypeWrapperBase::CMMFilterTypeWrapperBase(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax,
                                                   bool bLinearCutoff)
    : CMMFilterType(procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, 0), m_vIn(size_t(lChannels)),
      m_vOut(size_t(lChannels)), m_vDriven(size_t(lChannels * procData.m_lMaxFrames)),
      m_vDrive(size_t(procData.m_lNumControlBlocks + 1))
{
    if (!IsGrouped())
        return;
    m_vInterleavedIn.resize(size_t(4 * procData.m_lMaxFrames));
    m_vInterleavedOut.resize(m_vInterleavedIn.size());
    for (TModulation& modulation : m_aModulations)
        modulation.m_vLanes.resize(size_t(4 * procData.m_lNumControlBlocks));
}

void CMMFilterTypeWrapperBase::AddEngine(std::unique_ptr<CGen> pEngine)
{
    // Engines of a group all get the start of the same buffers, where channel c sits at 4 * i + c.
    // They keep these raw pointers, so the buffers must not be resized afterwards.
    if (IsGrouped()) {
        pEngine->SetInput(0, m_vInterleavedIn.data());
        pEngine->SetOutput(0, m_vInterleavedOut.data());
    }
    m_vEngines.push_back(std::move(pEngine));
}

void CMMFilterTypeWrapperBase::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lNumChannels)
        m_vIn[lChannel] = pBuffer;
}

void CMMFilterTypeWrapperBase::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lNumChannels)
        return;
    m_vOut[lChannel] = pBuffer;
    if (!IsGrouped())
        m_vEngines[lChannel]->SetOutput(0, pBuffer);
}

void CMMFilterTypeWrapperBase::SetModulation(long lIndex, float* pBuffer)
{
    CMMFilterType::SetModulation(lIndex, pBuffer);
    // Subclasses are asked before lIndex is checked, so their answer must cope with any number.
    const long lEngineIndex = GetSpecificModulationMode(lIndex);
    if (lIndex < 0 || lIndex > 1 || lEngineIndex < 0)
        return; // the drive's modulation is read in PrepareDrive
    TModulation& modulation = m_aModulations[lIndex];
    modulation.m_pSource = pBuffer;
    // Grouped engines read four equal values per control block from the lanes, which Process fills
    // from the source; single engines read the source itself.
    for (auto& pEngine : m_vEngines)
        pEngine->SetModulation(lEngineIndex, pBuffer && IsGrouped() ? modulation.m_vLanes.data() : pBuffer);
}

void CMMFilterTypeWrapperBase::Reset()
{
    m_bDriveJumps = true;
    for (auto& pEngine : m_vEngines)
        pEngine->Reset();
}

void CMMFilterTypeWrapperBase::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    for (auto& pEngine : m_vEngines)
        pEngine->Process(lStride, lOffset, ppNodes);
}

// The drive glides from control block to control block, also when it is switched on or off
bool CMMFilterTypeWrapperBase::PrepareDrive(long lFrames)
{
    const float* pMod = m_pfMod[2];
    const bool bOn = m_fDrive != 0.0f || pMod;
    TDrive& start = m_vDrive[0];
    const auto gain = [&](long k) {
        // Drive 0 gives a gain of 0.5 and drive 1 gives 4.5.
        return 0.5f + 4.0f * (pMod ? std::clamp(m_fDrive + pMod[k], 0.0f, 1.0f) : m_fDrive);
    };
    // After a reset the first block starts at its target, so nothing glides in from the state
    // before.
    if (std::exchange(m_bDriveJumps, false))
        start = { gain(0), bOn ? 1.0f : 0.0f };
    if (!bOn && start.m_fShare == 0.0f)
        return false;
    // When the drive comes on, the gain starts at its target and only the share glides from 0 to
    // 1. When it goes off, the gain is held while the share falls to 0.
    if (start.m_fShare == 0.0f)
        start.m_fGain = gain(0);
    for (long k = 0; k * m_pProcData.m_lControlBlockSize < lFrames; ++k)
        m_vDrive[k + 1] = bOn ? TDrive{ gain(k), 1.0f } : TDrive{ start.m_fGain, 0.0f };
    return true;
}

// Writes the shaped input of each channel
void CMMFilterTypeWrapperBase::Drive(long lFrames)
{
    const long lBlock = m_pProcData.m_lControlBlockSize;
    for (long c = 0; c < m_lNumChannels; ++c) {
        const float* pIn = m_vIn[c];
        float* pOut = m_vDriven.data() + c * m_pProcData.m_lMaxFrames;
        for (long lStart = 0; pIn && lStart < lFrames; lStart += lBlock) {
            const long n = std::min(lBlock, lFrames - lStart);
            const TDrive from = m_vDrive[lStart / lBlock], to = m_vDrive[lStart / lBlock + 1];
            const float fGainStep = (to.m_fGain - from.m_fGain) / float(n),
                        fShareStep = (to.m_fShare - from.m_fShare) / float(n);
            // Counting from 1 to n makes the last sample land exactly on the values at which the
            // next control block begins.
            for (long i = 1; i <= n; ++i) {
                const float x = pIn[lStart + i - 1],
                            u = std::clamp(x * (from.m_fGain + float(i) * fGainStep), -1.0f, 1.0f);
                // The curve reaches 1 with slope 0 at u = 1, so it joins the clamp without a
                // corner. With x = 0.5 and a gain of 4.5, u is clamped from 2.25 to 1 and the full
                // share gives 1.
                pOut[lStart + i - 1] = x + (from.m_fShare + float(i) * fShareStep) * (u * (1.5f - 0.5f * u * u) - x);
            }
        }
    }
}

void CMMFilterTypeWrapperBase::TakeDriveBack(long lFrames)
{
    const long lBlock = m_pProcData.m_lControlBlockSize;
    for (float* pOut : m_vOut)
        for (long lStart = 0; pOut && lStart < lFrames; lStart += lBlock) {
            const long n = std::min(lBlock, lFrames - lStart);
            const float fFrom = m_vDrive[lStart / lBlock].Level(),
                        fStep = (m_vDrive[lStart / lBlock + 1].Level() - fFrom) / float(n);
            // At a gain of 0.5 and full share the level is 2, which undoes the halving; gains from
            // 1 upwards are left alone.
            for (long i = 1; i <= n; ++i)
                pOut[lStart + i - 1] *= fFrom + float(i) * fStep;
        }
    // Rounds up to the last entry written, so that the next block goes on from there: 100 frames
    // in control blocks of 32 end at entry 4. This must follow the loop, which still needs the old
    // entry 0.
    m_vDrive[0] = m_vDrive[(lFrames + lBlock - 1) / lBlock];
}

void CMMFilterTypeWrapperBase::Process()
{
    const long lFrames = m_pProcData.m_lFrames, lChannels = m_lNumChannels;
    const bool bDrive = PrepareDrive(lFrames);
    if (bDrive)
        Drive(lFrames);
    const auto Input = [&](long c) {
        float* pIn = m_vIn[c];
        return bDrive && pIn ? m_vDriven.data() + c * m_pProcData.m_lMaxFrames : pIn;
    };

    if (IsGrouped()) {
        for (long c = 0; c < lChannels; ++c)
            if (const float* pIn = Input(c))
                for (long i = 0; i < lFrames; ++i)
                    m_vInterleavedIn[4 * i + c] = pIn[i];
        for (TModulation& modulation : m_aModulations)
            for (long k = 0; modulation.m_pSource && k < m_pProcData.m_lNumSubBlocks; ++k)
                std::fill_n(modulation.m_vLanes.begin() + 4 * k, 4, modulation.m_pSource[k]);
        ICGen* apEngines[4];
        // A group has four places, so the last engine fills the spare ones: two channels give
        // engines 0, 1, 1, 1.
        for (long j = 0; j < 4; ++j)
            apEngines[j] = m_vEngines[std::min(j, lChannels - 1)].get();
        apEngines[0]->Process(4, lChannels, apEngines);
        for (long c = 0; c < lChannels; ++c)
            if (float* pOut = m_vOut[c])
                for (long i = 0; i < lFrames; ++i)
                    pOut[i] = m_vInterleavedOut[4 * i + c];
    } else {
        for (long c = 0; c < lChannels; ++c) {
            // Set anew in each block, because the input changes between the caller's buffer and
            // the driven copy.
            m_vEngines[c]->SetInput(0, Input(c));
            m_vEngines[c]->Process();
        }
    }
    if (bDrive)
        TakeDriveBack(lFrames);
}
}
