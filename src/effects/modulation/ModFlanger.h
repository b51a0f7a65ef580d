#pragma once
#include "dsp/blocks/delay/SweptDelay.h"
#include "dsp/blocks/mixing/GenXFade.h"
#include <vector>

inline namespace vxdsp {

// A small stereo flanger as a node for chains of effects. All settings go from 0 to 1. All but the stereo spread can
// be modulated, with one value per control block that is added to them.
class CModFlanger final : public CGenXFade
{
public:
    enum EInput : long { kDelay, kDepth, kFrequency, kFeedback, kMix, kNumInputs };

    CModFlanger(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetDelay(float f) { m_aValue[kDelay] = f; }         // to 30 ms
    void SetDepth(float f) { m_aValue[kDepth] = f; }         // to 5 ms
    void SetFrequency(float f) { m_aValue[kFrequency] = f; } // to 2 Hz in the lower half, to 20 Hz in the upper one
    void SetFeedback(float f) { m_aValue[kFeedback] = f; }
    void SetMix(float f) { m_aValue[kMix] = f; }
    void SetStereoSpread(float f) { m_fStereoSpread = f; } // quarters of a cycle between the channels
    using CGenXFade::SetModulation;
    void SetModulation(long lIndex, float* pBuffer) override
    {
        if (lIndex >= 0 && lIndex < kNumInputs)
            m_apModulation[lIndex] = pBuffer;
    }

    void OnSetInput(long lIndex, float* pBuffer) override;
    void OnSetOutput(long lIndex, float* pBuffer) override;
    void OnReset() override;
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    struct TChannel
    {
        explicit TChannel(const CProcData& procData)
            : m_Line(long(0.036f * procData.m_fFs), procData.m_lMaxFrames), m_vIn(size_t(procData.m_lMaxFrames)),
              m_vShift(m_vIn.size()), m_vWet(m_vIn.size())
        {}
        CSweptDelay m_Line;
        CAlignedBuffer<float> m_vIn, m_vShift, m_vWet;
        float *m_pInput = m_pNullBuf, *m_pOutput = nullptr;
    };
    float Value(EInput e, long lAt) const; // with the value at index lAt of its modulation
    void Sweep(long lStride, long lOffset);

    std::vector<TChannel> m_vChannels; // at most two
    CAlignedBuffer<float> m_vMix;
    float m_aValue[kNumInputs] = {};
    float* m_apModulation[kNumInputs] = {};
    float m_fStereoSpread = 1.0f;
    double m_dPhase = 0.0;                                 // cycles; goes on through resets
    float m_fDelay = 0.0f, m_fDepth = 0.0f, m_fMix = 0.0f; // smoothed; samples, and 0 to 1
    CGlide m_FeedbackGlide;
    bool m_bStarts = true;
};
}
