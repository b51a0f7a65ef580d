#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "effects/dynamics/Compressor.h"
#include <cmath>

inline namespace vxdsp {

// The compressor of the step-sequenced multi-effect: one amount, one release and a choice of circuits. Both controls
// can be modulated, one value per control block.
class CZestCompressor : public CGenXFade
{
public:
    // Entries of the mode's menu. The first two are a drive into a soft limiter, with and without a smoothed level; the
    // circuits begin with kJuniper.
    enum EMode : long {
        kClassic, kClip, kJuniper, kStudioVCA, kDivuviDID, kClassicVCA, kVintageVCA, kVintageFET, kVintageOpto
    };

    // 1 or 2 channels
    CZestCompressor(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetComp(float fAmount) { m_fAmount = fAmount; }     // 0 to 1
    void SetRelease(float fUnit) { m_fReleaseUnit = fUnit; } // 0 to 1
    void SetMode(long lMode);                                // EMode
    static float ConvertReleaseUnitToMs(float fUnit) { return 5.0f * std::pow(10.0f, 3.0f * fUnit); }
    void SetModulation(long lIndex, float* pBuffer) override; // 0 amount, 2 release

    void OnSetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel & 1] = In(pBuffer); }
    void OnSetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    void OnReset() override;
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    struct TValues
    {
        float m_fAmount = 0.0f, m_fRelease = 0.0f;
    };
    void Tell(TValues const& values); // passes on the values that differ from m_Old
    void Compress(TValues const& values, long lFrom, long lFrames);
    void Limit(TValues const& values, long lFrom, long lFrames, long lStride, bool bSmoothed);

    const long m_lChannels;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float *m_pAmountMod = nullptr, *m_pReleaseMod = nullptr;
    TShared<float> m_fAmount{ 0.0f }, m_fReleaseUnit{ 0.0f };
    TShared<long> m_lMode{ 0 };
    TShared<bool> m_bFirst{ true };
    TValues m_Old;
    float m_fGain = 1.0f, m_fRecovery = 0.0f, m_fEnvelope = 0.0f, m_fDrive = 1.0f;
    CCompressor m_Compressor;
};
}
