#pragma once
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "framework/ProcData.h"

inline namespace vxdsp {

// An LFO that runs free or in time with the song, one value per control block. Its phase depends on the song, or on the
// frames since the last reset, but not on how the host cuts them into blocks.
class CMurmurLfo
{
public:
    CMurmurLfo(CProcData& controlBlock, long lPhaseMode) // see CPolyLfo
        : m_fFs(controlBlock.m_fFs), m_Lfo(controlBlock, false), m_Sync(m_fFs)
    {
        m_Lfo.SetOutput(0, &m_fValue);
        m_Lfo.SetPhaseMode(lPhaseMode);
    }

    void SetRate(float fRate); // Hertz; 0: the value stays 1; below 0 a note value, see CLfoSync
    void SetWave(long lWave);
    void Reset();
    void BeginBlock(long lPosition, long lFrames, long lNextControlBlock); // lNextControlBlock: frames until it begins
    float Next()
    {
        m_Lfo.Process();
        return m_fValue;
    }

private:
    const float m_fFs;
    CPolyLfo m_Lfo;
    CLfoSync m_Sync;
    float m_fRate = -1000.0f, m_fValue = 0.0f;
    long m_lWave = 0;
};
}
