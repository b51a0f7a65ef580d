#pragma once
#include "analysis/pitch/PitchTrackerBase.h"

inline namespace vxdsp {

// Follows the pitch of one channel sample by sample, without frames: the distance between the steepest rises of the
// low-passed sound. Output 0 has a value for every sample, in cycles per sample.
class CPitchTracker : public CPitchTrackerBase
{
public:
    explicit CPitchTracker(CProcData& procData) : CPitchTrackerBase(procData, 1) { Setup(); }
    void Setup(); // for the sample rate

    using CPitchTrackerBase::Process;
    using CPitchTrackerBase::SetInput;
    using CPitchTrackerBase::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex == 0 ? In(pBuffer) : m_pInput; }
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? Out(pBuffer) : m_pOutput; }
    void OnReset() override;
    void Process() override;
    void SetQuantizeStrength(float fShare)
    {
        m_bQuantizes = fShare != 0.0f;
        CPitchTrackerBase::SetQuantizeStrength(fShare);
    }
    void SetGlide(float fMilliseconds); // the glide is 16 times faster than asked at 48 kHz; songs rely on it

private:
    void LowPass();
    void TakePeak(long lPosition, float fNow);

    float *m_pInput = m_pNullBuf, *m_pOutput = m_pDummyBuf; // the output buffer also holds the low-passed sound
    double const* m_pFeedback = nullptr;
    double m_adIn[6] = {}, m_adOut[6] = {}; // the newest first
    float m_fFiltered = 0.0f, m_fEnvelope = 1.0f, m_afBefore[2] = {}, m_fOffset = 0.0f;
    float m_fPitch = 0.0f, m_fGlided = 0.0f, m_fWeight = 1.0f, m_fRelease = 0.0f;
    long m_lLastPeak = 0;
    bool m_bAbove = false, m_bQuantizes = false;
};
}
