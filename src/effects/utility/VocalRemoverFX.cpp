/*
 * Separates what two stereo channels share from what they do not, in one of two ways. The simple
 * way takes difference and sum, sample by sample and without delay. The other collects hops of
 * input, transforms overlapping frames, estimates the shared part per bin, and subtracts it from
 * the delayed input or plays it alone. Both ways use the same glide between sides and centre, and
 * a switch between them clears the buffers.
 */
#include "effects/utility/VocalRemoverFX.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Order 12 means frames of 4096 and hops of 2048; above 64 kHz the frame is 8192, above 128 kHz
// 16384. This keeps the width of a bin in Hz similar.
CVocalRemoverFX::CVocalRemoverFX(float fFs)
    : CBasicFX(fFs, 2, 2, nullptr, 0), m_Center(CGlide::Frames(20.0f, fFs)), m_In(CGlide::Frames(20.0f, fFs), 1.0f),
      m_uOrder(12u + (fFs > 64e3f) + (fFs > 128e3f)), m_lHop(1L << m_uOrder >> 1), m_Window(size_t(2 * m_lHop)),
      m_Overlap(size_t(2 * m_lHop))
{
    for (TChannel& channel : m_aChannels) {
        channel.m_Input.Allocate(size_t(2 * m_lHop));
        channel.m_New.Allocate(size_t(m_lHop));
        channel.m_Spectrum.Allocate(size_t(2 * m_lHop));
    }
    // The overlapping windows add up to one. The transforms scale by twice their length.
    for (long i = 0; i < 2 * m_lHop; ++i)
        m_Window[i] = float((0.5 - 0.5 * std::cos(M_PI * double(i) / double(m_lHop))) / double(4 * m_lHop));
    SetBand(150.0f, 2500.0f);
    Reset();
}

void CVocalRemoverFX::SetBand(float fMinHz, float fMaxHz)
{
    // Bins per Hz. At 44.1 kHz, 150 to 2500 Hz becomes bins 13 to 231, with 232 as the end. The
    // lower limit of 1 leaves out bin 0, where the packed real transform keeps two unrelated
    // values. A maximum below the minimum gives an empty band, and so no centre.
    const float fBins = float(2 * m_lHop) / m_fFs;
    m_lFirstBin = std::clamp(long(fMinHz * fBins), 1L, m_lHop);
    m_lEndBin = std::clamp(long(fMaxHz * fBins), m_lFirstBin, m_lHop);
}

void CVocalRemoverFX::SetCenterCut(bool bOn)
{
    if (bOn == m_bCenterCut)
        return;
    m_bCenterCut = bOn;
    // Reset clears this flag and sets the input gain to 1, so the flag is saved before, and the
    // fade is set up after.
    const bool bPlays = m_bPlays;
    Reset();
    if (bPlays) // the sound fades in, as it would begin with an edge in the empty frames
        m_In.JumpTo(0.0f);
}

void CVocalRemoverFX::Reset()
{
    m_Center.Jump();
    m_In.JumpTo(1.0f);
    m_bPlays = false;
    for (TChannel& channel : m_aChannels) {
        channel.m_Input.Clear();
        channel.m_New.Clear();
    }
    m_Overlap.Clear();
    m_lPos = 0;
}

long CVocalRemoverFX::OnProcess(TProcessInfo* pInfo)
{
    m_bPlays = true;
    if (m_bCenterCut)
        CutCenter(pInfo->m_ppInputs, pInfo->m_ppOutputs, pInfo->m_lFrames);
    else
        CancelPhase(pInfo->m_ppInputs, pInfo->m_ppOutputs, pInfo->m_lFrames);
    return pInfo->m_lFrames;
}

void CVocalRemoverFX::CancelPhase(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const TRamp center = m_Center.Next(lFrames);
    for (long i = 0; i < lFrames; ++i) {
        // The factor keeps the power: left and right both 1 give a side of 0 and a mid of 1.414.
        // Both are computed before the outputs are written, so in-place processing works.
        const float fSide = float(M_SQRT1_2) * (ppIn[0][i] - ppIn[1][i]),
                    fMid = float(M_SQRT1_2) * (ppIn[0][i] + ppIn[1][i]);
        ppOut[0][i] = ppOut[1][i] = fSide + center.At(i) * (fMid - fSide);
    }
}

void CVocalRemoverFX::CutCenter(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const TRamp center = m_Center.Next(lFrames), in = m_In.To(1.0f, lFrames);
    for (long i = 0; i < lFrames; ++i) {
        const auto uPos = size_t(m_lPos);
        const float fCenter = m_Overlap[uPos];
        for (size_t c = 0; c < 2; ++c) {
            m_aChannels[c].m_New[uPos] = in.At(i) * ppIn[c][i];
            // m_Input holds the older half of the frame here, which is the stretch of time that
            // the finished half of m_Overlap covers. New input reaches this place after two hops,
            // hence the delay of a whole frame.
            const float fSide = m_aChannels[c].m_Input[uPos] - fCenter;
            ppOut[c][i] = fSide + center.At(i) * (fCenter - fSide);
        }
        if (++m_lPos == m_lHop)
            NextFrame();
    }
}

void CVocalRemoverFX::NextFrame()
{
    m_lPos = 0;
    for (TChannel& channel : m_aChannels) {
        float* const pFrame = channel.m_Input.data();
        std::copy_n(pFrame + m_lHop, m_lHop, pFrame);
        std::copy_n(channel.m_New.data(), m_lHop, pFrame + m_lHop);
        const DSPSplitComplex spectrum = Split(channel);
        // Even samples go to the real parts and odd ones to the imaginary parts, as the in-place
        // real transform expects. The loop after the inverse transform unpacks them in the same
        // order.
        for (long i = 0; i < m_lHop; ++i) {
            spectrum.re[i] = pFrame[2 * i];
            spectrum.im[i] = pFrame[2 * i + 1];
        }
        m_FFT.FwdFFT_R_IP(&spectrum);
    }
    FindCenter();
    const DSPSplitComplex center = Split(m_aChannels[0]);
    m_FFT.InvFFT_R_IP(&center);
    float *const pOut = m_Overlap.data(), *const pWindow = m_Window.data();
    // The half that was waiting for this frame moves to the front and is completed below; the new
    // rear half starts from zero.
    std::copy_n(pOut + m_lHop, m_lHop, pOut);
    std::fill_n(pOut + m_lHop, m_lHop, 0.0f);
    for (long i = 0; i < m_lHop; ++i) {
        pOut[2 * i] += pWindow[2 * i] * center.re[i];
        pOut[2 * i + 1] += pWindow[2 * i + 1] * center.im[i];
    }
}

// Finds the centre in each bin: the sound without which both sides have nothing in common. It replaces the left
// spectrum.
void CVocalRemoverFX::FindCenter()
{
    const DSPSplitComplex left = Split(m_aChannels[0]), right = Split(m_aChannels[1]);
    for (float* p : { left.re, left.im }) {
        std::fill(p, p + m_lFirstBin, 0.0f);
        std::fill(p + m_lEndBin, p + m_lHop, 0.0f);
    }
    for (long k = m_lFirstBin; k < m_lEndBin; ++k) {
        const double lr = left.re[k], li = left.im[k], rr = right.re[k], ri = right.im[k];
        // d is what left and right have in common, a and b scale each side by it. The small
        // constants avoid a division by zero in silent bins.
        const double d = lr * rr + li * ri, a = d / (lr * lr + li * li + 1e-7), b = d / (rr * rr + ri * ri + 1e-7);
        const double cr = a * lr + b * rr, ci = a * li + b * ri, p = cr * cr + ci * ci;
        const double q = -(cr * (lr + rr) + ci * (li + ri));
        const double dRoot = std::sqrt(std::max(q * q - 4.0 * p * d, 0.0)); // below 0 only by rounding
        // The smaller solution s of (L - sC)(R - sC) = 0, taken as a dot product. For L = 1 and R
        // = 0.5, C is 1.5 and s is 1/3: the centre is 0.5, which leaves 0.5 on the left and 0 on
        // the right. Where C vanishes, as with opposite phases, there is no centre.
        const double dShare = p > 1e-8 ? (-q - dRoot) / (2.0 * p) : 0.0;
        left.re[k] = float(dShare * cr);
        left.im[k] = float(dShare * ci);
    }
}
}
