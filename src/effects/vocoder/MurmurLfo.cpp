/*
 * Turns a rate into a free or a song-locked LFO, depending on its sign. Locked, BeginBlock must
 * run before the control blocks of each host block, as it sets their step and phase.
 */
#include "effects/vocoder/MurmurLfo.h"
#include <cmath>

inline namespace vxdsp {

void CMurmurLfo::SetRate(float fRate)
{
    if (fRate == m_fRate)
        return;
    m_fRate = fRate;
    if (fRate < 0.0f)
        m_Sync.SetLfoRate(int(-fRate), 0.5f);
    else
        m_Lfo.SetRate(fRate);
}

void CMurmurLfo::SetWave(long lWave)
{
    if (lWave != m_lWave)
        m_Lfo.SetWave(m_lWave = lWave);
}

void CMurmurLfo::Reset()
{
    m_Lfo.Reset();
    m_Sync = CLfoSync(m_fFs); // without a song the cycle begins anew
    if (m_fRate < 0.0f)
        m_Sync.SetLfoRate(int(-m_fRate), 0.5f);
    else
        m_Lfo.SetRate(m_fRate);
}

void CMurmurLfo::BeginBlock(long lPosition, long lFrames, long lNextControlBlock)
{
    if (m_fRate >= 0.0f)
        return;
    m_Sync.GetSyncPosition(lPosition, lFrames);
    const double dStep = double(m_Sync.m_fPhaseIncrement); // cycles a frame
    m_Lfo.SetStep(float(dStep));
    if (lNextControlBlock < lFrames) {
        // Counted back to the cycle's start and wrapped to 0..1: step 0.001, next block 32 and
        // distance 132 give -0.1, thus 0.9.
        const double dPhase = dStep * (double(lNextControlBlock) - m_Sync.GetSyncDistance());
        m_Lfo.FollowPhase(float(dPhase - std::floor(dPhase)));
    }
}
}
