#pragma once
#include "dsp/blocks/GrainCutter.h"
#include "dsp/oscillators/Oscillator.h"
#include <vector>

// Plays the grains that a cutter has cut, one for every cycle of its own pitch, and so changes pitch and formants
// apart. Where the input had no pitch, grains come at the analyser's rate.
class CGrainPlayer : public COscillator
{
public:
    CGrainPlayer(CProcData& procData, CGrainCutter& cutter, bool bOwnPitch); // false: the owner fills the step buffer

    using COscillator::Process;
    void SetOutput(long lChannel, float* pBuffer) override;
    // A value per control block: 0 pitch, 1 formant ratio added to m_fRatio, 2 time shift in samples (below 0: what was
    // there so long ago), 3 voicing (0: no pitch), 4 gain
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Start() override {}
    // Frame of the call, time shift, how far before it the cycle ended, formant ratio on top of m_fRatio, gain
    void PutGrain(int iFrame, int iShift, float fFraction, float fRatio, float fGain);
    int GetGrainLatency() const { return m_iLatency; }

    float m_fRatio = 0.0f;       // the sum of both 0: as recorded
    bool m_bKeepUnvoiced = true; // their formants stay

private:
    struct TBlock
    {
        float m_fStep, m_fVoicing;
    };
    // When the call's first frame plays
    double Time() const { return double(m_pProcData.m_lTotalFrames - uint64_t(m_pProcData.m_lFrames)); }
    void Resample(long lLength, long lOut, float fRatio);

    CGrainCutter& m_Cutter;
    std::vector<float*> m_vpOutputs;
    std::vector<CAlignedBuffer<float>> m_vRings; // where grains overlap; read one call at a time
    size_t m_uMask;
    CAlignedBuffer<float> m_Grain, m_Resampled;
    float *m_pRatioMod = m_pNullBuf, *m_pShift = m_pNullBuf, *m_pVoicing = m_pNullBuf, *m_pGain = m_pOnesBuf;
    std::vector<TBlock> m_vHistory; // of pitch and voicing, for delayed playing
    size_t m_uHistory = 0;
    float m_fCycle = 0.0f;
    bool m_bWasUnvoiced = false;
    int m_iLatency;
};
