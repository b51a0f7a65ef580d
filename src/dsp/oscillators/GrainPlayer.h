#pragma once
#include "dsp/blocks/GrainCutter.h"
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/oscillators/Oscillator.h"
#include <vector>

inline namespace vxdsp {

// Plays the grains of a cutter, one for every cycle of its own pitch, and so changes pitch and formants independently.
// Where the input had no pitch, grains come at the analyser's rate.
class CGrainPlayer : public COscillator
{
public:
    CGrainPlayer(CProcData& procData, CGrainCutter& cutter, bool bOwnPitch); // false: the owner fills the step buffer

    using COscillator::Process;
    void SetOutput(long lChannel, float* pBuffer) override;
    // One value per control block: 0 pitch, 1 formant ratio, added to m_fRatio, 2 time shift in samples (below 0: plays
    // the input of so long ago), 3 voicing (0: no pitch), 4 gain
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Start() override {}
    // Adds one grain to the output. iFrame: frame of the call; iShift: time shift; fFraction: end of the cycle, -1 to 0
    // frames from iFrame; fRatio: added to m_fRatio.
    void PutGrain(int iFrame, int iShift, float fFraction, float fRatio, float fGain);
    int GetGrainLatency() const { return m_iLatency; }

    float m_fRatio = 0.0f;       // formant ratio; if its sum with the modulation is 0: as recorded
    bool m_bKeepUnvoiced = true; // unvoiced grains keep their formants

private:
    struct TBlock
    {
        float m_fStep, m_fVoicing;
    };
    // Time of the call's first frame, in frames
    double Time() const { return double(m_pProcData.m_lTotalFrames - uint64_t(m_pProcData.m_lFrames)); }
    void Resample(long lLength, long lOut, float fRatio);

    CGrainCutter& m_Cutter;
    std::vector<float*> m_vpOutputs;
    std::vector<CDelayLine> m_vRings; // where grains are added up; each call takes its frames out
    CAlignedBuffer<float> m_Grain, m_Resampled;
    float *m_pRatioMod = m_pNullBuf, *m_pShift = m_pNullBuf, *m_pVoicing = m_pNullBuf, *m_pGain = m_pOnesBuf;
    std::vector<TBlock> m_vHistory; // pitch and voicing by control block, for time shifts
    size_t m_uHistory = 0;
    float m_fCycle = 0.0f;
    bool m_bWasUnvoiced = false;
    int m_iLatency;
};
}
