/*
 * Reduces the connected inputs to their highest absolute sample in each frame, scales and clips
 * it, and feeds it to a level follower whose envelope is written once per control block. Process
 * works on copies of the settings and of the follower, and stores the follower at the end so that
 * it goes on in the next block.
 */
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/Units.h"
#include <algorithm>
#include <limits>

inline namespace vxdsp {

CEnvFollower::CEnvFollower(CProcData& procData) : CGen(procData), m_fMaximum(std::numeric_limits<float>::max())
{
    std::fill_n(m_apIn, kMaxInputs, m_pNullBuf);
    CEnvFollower::Reset();
}

void CEnvFollower::Reset()
{
    m_Follower = {};
    m_fBlockMax = 0.0f;
    m_fPeakRelease = SmoothingWeight(20.0f, m_pProcData.m_fFs);
}

void CEnvFollower::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= kMaxInputs)
        return;
    m_apIn[lIndex] = In(pBuffer);
    // Counts down to the last connected input; gaps below it are read as the null buffer. With
    // inputs 0 and 3 set the count is 4.
    for (m_lInputs = kMaxInputs; m_lInputs > 0 && m_apIn[m_lInputs - 1] == m_pNullBuf;)
        --m_lInputs;
}

void CEnvFollower::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = pBuffer;
}

void CEnvFollower::SetAttack(float fMilliseconds) { m_fAttack = SmoothingWeight(fMilliseconds, m_pProcData.m_fFs); }
void CEnvFollower::SetRelease(float fMilliseconds) { m_fRelease = SmoothingWeight(fMilliseconds, m_pProcData.m_fFs); }

void CEnvFollower::Process()
{
    if (!GetUsed() || !m_pOutput)
        return;
    constexpr long kChunk = 256;
    const float fAttack = m_fAttack, fRelease = m_fRelease, fPeakRelease = m_fPeakRelease;
    const float fGain = m_fInputGain, fMaximum = m_fMaximum;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    TLevelFollower follower = m_Follower;
    float fBlockMax = 0.0f;
    float* pOut = m_pOutput;
    const auto write = [&] {
        *pOut++ = follower.m_fEnvelope;
        // Sees only the written values, not a higher envelope between them.
        fBlockMax = std::max(fBlockMax, follower.m_fEnvelope);
    };
    long lLeft = lBlock; // frames left of the control block
    for (long lPos = 0; lPos < lFrames; lPos += kChunk) {
        const long lCount = std::min(kChunk, lFrames - lPos);
        // The zeros let the envelope fall when nothing is connected.
        alignas(64) float aLevel[kChunk] = {};
        for (long c = 0; c < m_lInputs; ++c)
            for (long i = 0; i < lCount; ++i) {
                const float f = std::abs(m_apIn[c][lPos + i]);
                // A huge sample would stay for minutes, NaN for ever
                aLevel[i] = f > aLevel[i] && f < 1e15f ? f : aLevel[i];
            }
        for (long i = 0; i < lCount; ++i) {
            const float f = fGain * aLevel[i];
            follower.Follow(f > fMaximum ? fMaximum : f, fAttack, fRelease, fPeakRelease);
            if (--lLeft == 0) {
                write();
                lLeft = lBlock;
            }
        }
    }
    // An incomplete control block gets a value too: 100 frames in blocks of 32 give three in the
    // loop and a fourth here for the last 4 frames.
    if (lLeft < lBlock)
        write();
    m_Follower = follower;
    m_fBlockMax = fBlockMax;
}
}
