#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "effects/dynamics/Limiter.h"

inline namespace vxdsp {

// The last module of Zest FX: clips, or limits with look-ahead
class CZestFXLimiter final : public CGenXFade
{
public:
    enum EMode : long { kOff, kHardClipping, kSoftLimiting };

    // For the fades see CGenXFade
    CZestFXLimiter(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetMode(long lMode) // while it is faded out
    {
        m_lMode = lMode;
        SetUsed(lMode != kOff);
    }
    long GetLookAhead() const { return m_Limiter.GetDelay(); } // frames by which soft limiting delays
    long GetDelay() const { return m_lMode == kSoftLimiting ? GetLookAhead() : 0; }

    void OnSetInput(long lChannel, float* pBuffer) override { m_Limiter.SetInput(lChannel, pBuffer); }
    void OnSetOutput(long lChannel, float* pBuffer) override
    {
        m_apOut[lChannel] = Out(pBuffer);
        m_Limiter.SetOutput(lChannel, pBuffer);
    }
    void OnReset() override { m_Limiter.Reset(); }
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override; // the whole block, in place

private:
    const long m_lChannels;
    float* m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    CLimiter m_Limiter;
    long m_lMode = kHardClipping;
};
}
