/*
 * Limits a stereo signal in place, with one gain for both channels. Process hands each block to
 * the kernel, which measures the incoming peak but applies the gain to samples from 20 frames
 * earlier, so that the gain is already falling when the peak plays. Gain and envelope stay in the
 * kernel between blocks, while the class keeps the ring position.
 */
#include "effects/dynamics/HSXLimiter.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void ZUDOrarivo_CLimiter_HSX_Process(THSXLimiterKernel* p)
{
    // Offsets and mask are in bytes, 4 to a sample: the mask 124 becomes 31.
    const uint32_t uMask = p->m_uRingMask >> 2;
    uint32_t uWrite = p->m_uWriteOffset >> 2, uRead = p->m_uReadOffset >> 2;
    float fGain = p->m_fGain, fEnvelope = p->m_fEnvelope;
    for (uint32_t i = 0; i < p->m_uFrames; ++i) {
        // Both inputs are read before an output is written, as Process passes the same buffers for
        // both.
        const float fLeft = p->m_apIn[0][i], fRight = p->m_apIn[1][i],
                    fPeak = std::max(std::abs(fLeft), std::abs(fRight));
        fEnvelope = fPeak > fEnvelope ? fPeak : p->m_fKeepEnvelope * fEnvelope + (1.0f - p->m_fKeepEnvelope) * fPeak;
        const float fTarget = 1.0f / std::max(fEnvelope, p->m_fEnvelopeFloor);
        fGain = fGain > fTarget ? p->m_fAttack * fTarget + p->m_fKeepAttack * fGain
                                : p->m_fRelease * fTarget + p->m_fKeepRelease * fGain;
        p->m_apRing[0][uWrite] = fLeft + p->m_fOffset;
        p->m_apRing[1][uWrite] = fRight + p->m_fOffset;
        for (int c = 0; c < 2; ++c)
            p->m_apOut[c][i] = std::clamp(p->m_apRing[c][uRead] * fGain, p->m_fClipLow, p->m_fClipHigh);
        uWrite = (uWrite + 1) & uMask;
        uRead = (uRead + 1) & uMask;
    }
    p->m_fGain = std::max(p->m_fStateFloor, fGain); // in this order std::max turns NaN into the floor
    p->m_fEnvelope = fEnvelope < 1e30f ? std::max(p->m_fStateFloor, fEnvelope) : p->m_fStateFloor;
}

CHSXLimiter::CHSXLimiter()
    : m_Kernel{ -1.0f,
                s_f32Max,
                1.0f,
                1e-10f,
                s_f32D0A,
                1.0f - s_f32D0A,
                s_f32D0R,
                1.0f - s_f32D0R,
                1.0f - s_f32D0RMS,
                0.01f,
                1.0f,
                1.0f,
                {},
                { m_aaRing[0], m_aaRing[1] },
                {},
                s_u32DelayMask,
                0,
                0,
                0 }
{
    PrefsSynchronize();
    bool bExists = false;
    // The call must stand on the left, because it sets bExists. Without the preference the limiter
    // works.
    m_bBypass = PrefsGetBool("CbPrefs_MasterLimiterBypass", bExists) && bExists;
}

void CHSXLimiter::Process(float* pLeft, float* pRight, unsigned long uFrames)
{
    if (m_bBypass)
        return;
    if (m_bNeedsReset) {
        std::fill_n(&m_aaRing[0][0], 2 * s_iDelaySize, 0.0f);
        m_Kernel.m_fGain = m_Kernel.m_fEnvelope = 1.0f;
        m_bNeedsReset = false;
    }
    m_Kernel.m_apIn[0] = m_Kernel.m_apOut[0] = pLeft;
    m_Kernel.m_apIn[1] = m_Kernel.m_apOut[1] = pRight;
    // Writing runs 20 samples ahead of reading: at position 20 the write offset is 160 & 124 = 32,
    // which is sample 8.
    m_Kernel.m_uWriteOffset = (m_uPosition * 4 + uint32_t(kDelay) * 4) & s_u32DelayMask;
    m_Kernel.m_uReadOffset = m_uPosition * 4;
    m_Kernel.m_uFrames = uint32_t(uFrames);
    // The kernel doesn't return its offsets, so the position moves on here.
    m_uPosition = (m_uPosition + uint32_t(uFrames)) & (s_iDelaySize - 1);
    ZUDOrarivo_CLimiter_HSX_Process(&m_Kernel);
}
}
