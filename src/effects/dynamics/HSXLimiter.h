#pragma once
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// Values and state of the exported kernel. The layout is fixed.
struct THSXLimiterKernel
{
    float m_fClipLow, m_fClipHigh, m_fEnvelopeFloor, m_fOffset;
    float m_fAttack, m_fKeepAttack, m_fRelease, m_fKeepRelease;
    float m_fKeepEnvelope, m_fStateFloor;
    float m_fGain, m_fEnvelope;
    float const* m_apIn[2];
    float* m_apRing[2];
    float* m_apOut[2];
    uint32_t m_uRingMask, m_uWriteOffset, m_uReadOffset; // bytes
    uint32_t m_uFrames;
};
static_assert(sizeof(THSXLimiterKernel) == 112 && offsetof(THSXLimiterKernel, m_apIn) == 48 &&
              offsetof(THSXLimiterKernel, m_uRingMask) == 96);

extern "C" void ZUDOrarivo_CLimiter_HSX_Process(THSXLimiterKernel* pKernel);

// Small stereo limiter with everything fixed: 20 samples of look-ahead, ceiling at full scale
class CHSXLimiter
{
public:
    CHSXLimiter();
    long GetDelay() const { return m_bBypass ? 0 : kDelay; } // frames
    void Reset() { m_bNeedsReset = true; }
    void Process(float* pLeft, float* pRight, unsigned long uFrames); // in place

private:
    static constexpr long kDelay = 20;
    static constexpr int s_iDelaySize = 32, s_u32DelayMask = 124;
    // Weights: the attack does 90 % of a jump in 10 frames; at 44.1 kHz the release takes 500 ms, the envelope 160 ms
    static constexpr float s_f32D0A = 0.205466f, s_f32D0R = 0.000104f, s_f32D0RMS = 0.000326f,
                           s_f32Max = 32767.0f / 32768.0f;

    float m_aaRing[2][s_iDelaySize] = {};
    THSXLimiterKernel m_Kernel;
    uint32_t m_uPosition = 0;
    bool m_bNeedsReset = true;
    bool m_bBypass; // from the user's preferences
};
}
