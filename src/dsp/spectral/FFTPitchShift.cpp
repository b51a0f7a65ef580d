/*
 * Cuts the channels into half-overlapping Hann windows, transforms each window to a spectrum and
 * back, and adds the results up again. Core feeds input and plays output in step, and calls
 * TransformFrame after every 512 samples. The frame and spectrum buffers are shared by the
 * channels, which is possible because a frame is finished within one call.
 */
#include "dsp/spectral/FFTPitchShift.h"
#include "dsp/spectral/SplitComplex.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CFFTPitchShift::CFFTPitchShift(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames), m_vChannels(size_t(std::max(lOutputs, 0L)))
{
    if (lInputs != lOutputs)
        throw std::invalid_argument("configuration issue");
    Vec::Hann(m_aWindow, kSize, true);
    // Divides by the factor of both transforms together
    Vec::Scale(m_aWindow, 1.0f / float(2 * kSize), m_aWindow, kSize);
    Reset();
}

void CFFTPitchShift::Reset()
{
    for (TChannel& channel : m_vChannels) {
        channel.lFill = 0;
        Vec::Clear(channel.aIn, kSize);
        Vec::Clear(channel.aOut, kSize);
    }
}

long CFFTPitchShift::OnProcess(TProcessInfo* pInfo)
{
    for (long c = 0; c < m_lNumOutputs; ++c)
        Core(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
    return pInfo->m_lFrames;
}

void CFFTPitchShift::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    TChannel& channel = m_vChannels[lChannel];
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(kHop - channel.lFill, lFrames - lDone);
        // New input fills the second half of aIn, while the finished first half of aOut is played.
        // Reading first lets pIn and pOut be the same buffer.
        Vec::Copy(pIn + lDone, channel.aIn + kHop + channel.lFill, Vec::TLen(n));
        Vec::Copy(channel.aOut + channel.lFill, pOut + lDone, Vec::TLen(n));
        channel.lFill += n;
        if (channel.lFill == kHop) {
            TransformFrame(channel);
            channel.lFill = 0;
        }
    }
}

void CFFTPitchShift::TransformFrame(TChannel& channel)
{
    const DSPSplitComplex spectrum{ m_aSpectrum, m_aSpectrum + kHop };
    Vec::Mul(channel.aIn, m_aWindow, m_aFrame, kSize);
    CopySamplesToData(m_aFrame, &spectrum, kSize);
    m_FFT.FwdFFT_R_IP(&spectrum);
    m_FFT.InvFFT_R_IP(&spectrum);
    CopyDataToSamples(&spectrum, m_aFrame, kSize);
    Vec::Copy(channel.aIn + kHop, channel.aIn, kHop);
    // The first half of this frame completes the second half of the previous one. The rest waits
    // for the next frame, so this sum must be made before aOut's second half is overwritten.
    Vec::Add(channel.aOut + kHop, m_aFrame, channel.aOut, kHop);
    Vec::Copy(m_aFrame + kHop, channel.aOut + kHop, kHop);
}
}
