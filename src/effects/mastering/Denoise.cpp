/*
 * Turns down the parts of the spectrum that stay below a threshold set for each frequency bin.
 * Coefficients turns the settings into thresholds, a floor and fall rates. OnProcess collects
 * input in hops of half a frame, and DoFrame then transforms the last whole frame, scales its bins
 * by the gains from FindGains and adds the windowed result to the output. All channels share one
 * fill position, so they have to advance together.
 */
#include "effects/mastering/Denoise.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <stdexcept>

inline namespace vxdsp {

CDenoise::CDenoise(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, 0), m_vChannels(size_t(lChannels))
{
    if (lChannels < 1 || lChannels > 2)
        throw std::invalid_argument("configuration issue");
    // The transforms' scaling, and 1 dB that the output has always had more
    const float fScale = GainFromDb(1.0f) / float(2 * kFrame);
    // This Hann window is applied only to the output. Its halves add up to a constant, w[i] + w[i
    // + 512] = fScale, so overlapping frames with equal gains join evenly.
    for (long i = 0; i < kFrame; ++i)
        m_aWindow[i] = fScale * float(0.5 - 0.5 * std::cos(2.0 * M_PI * (double(i) + 0.5) / kFrame));
}

long CDenoise::Coefficients(const TSettings& settings)
{
    CRangeCheck clamp;
    const float fLevel = float(kFrame) * GainFromDb(clamp(settings.m_fThreshold, -100.0f, 0.0f));
    const float fSlope = clamp(settings.m_fSlope, -1.0f, 1.0f);
    for (long b = 0; b < kBins; ++b) {
        // Slope 0 gives every bin fLevel, and slope 1 makes it grow in proportion to 2b + 1. It is
        // squared because FindGains compares powers.
        const float f = fLevel * ExactExp2(fSlope * ExactLog2(20000.0f * float(2 * b + 1) / m_fFs));
        m_aThresholds[b] = f * f;
    }
    m_fFloor = GainFromDb(clamp(settings.m_fReduction, -100.0f, 0.0f));
    // Frames overlap by half, so this takes half the time that is shown: songs rely on it
    m_fTimeWeight = SmoothingWeight(clamp(settings.m_fTimeSmoothing, 0.0f, 1000.0f), m_fFs / float(kFrame));
    // At 48 kHz, 468.75 Hz span 10 bins, so the gain falls by 0.1 per bin; 0 Hz gives 1, which
    // ends the spread at the next bin.
    m_fFallPerBin = 1.0f / std::max(clamp(settings.m_fFreqSmoothing, 0.0f, 1000.0f) * float(kFrame) / m_fFs, 1.0f);
    m_fTransition = clamp(settings.m_fTransition, 0.0f, 1000.0f);
    return clamp.Status();
}

void CDenoise::Reset()
{
    std::fill(m_vChannels.begin(), m_vChannels.end(), TChannel());
    m_lFilled = 0;
}

// Finds gains that are 1 where the spectrum is above the threshold, and fall off to both sides of such bins
void CDenoise::FindGains(const DSPSplitComplex& spectrum, float* pGains) const
{
    for (long b = 0; b < kBins; ++b) {
        const float fIm = b > 0 ? spectrum.im[b] : 0.0f; // im[0] holds the Nyquist bin
        const float fPower = 0.25f * (spectrum.re[b] * spectrum.re[b] + fIm * fIm);
        const float f = 1.0f + m_fTransition * (fPower / m_aThresholds[b] - 1.0f);
        pGains[b] = std::min(std::max(m_fFloor, f), 1.0f);
    }
    float fLeast = m_fFloor;
    // Only a gain of exactly 1 starts a slope: with a fall of 0.1, its neighbours get at least
    // 0.9, 0.8 and so on down to the floor. What the upward pass leaves in fLeast is no higher
    // than the last gain, so the downward pass needs no new start.
    const auto spread = [&](float& fGain) {
        fGain = std::max(fGain, fLeast);
        fLeast = std::max((fGain == 1.0f ? 1.0f : fLeast) - m_fFallPerBin, m_fFloor);
    };
    for (long b = 0; b < kBins; ++b)
        spread(pGains[b]);
    for (long b = kBins; b-- > 0;)
        spread(pGains[b]);
}

void CDenoise::DoFrame(TChannel& channel)
{
    float aRe[kBins], aIm[kBins], aGains[kBins];
    const DSPSplitComplex spectrum = { aRe, aIm };
    for (long i = 0; i < kBins; ++i) {
        aRe[i] = channel.m_aIn[2 * i];
        aIm[i] = channel.m_aIn[2 * i + 1];
    }
    m_FFT.FwdFFT_R_IP(&spectrum);
    FindGains(spectrum, aGains);
    const float fTop = aIm[0];         // the Nyquist bin, which gets its neighbour's gain
    for (long b = 0; b < kBins; ++b) { // up at once, down slowly
        float& fGain = channel.m_aGains[b];
        fGain = aGains[b] > fGain ? aGains[b] : fGain + m_fTimeWeight * (aGains[b] - fGain);
        aRe[b] *= fGain;
        aIm[b] *= fGain;
    }
    aIm[0] = fTop * channel.m_aGains[kBins - 1];
    m_FFT.InvFFT_R_IP(&spectrum);

    // The first half becomes the rest of the previous frame plus the rising half of this one,
    // which completes it for playing.
    std::copy_n(channel.m_aOut + kHop, kHop, channel.m_aOut);
    std::fill_n(channel.m_aOut + kHop, kHop, 0.0f);
    for (long i = 0; i < kBins; ++i) {
        channel.m_aOut[2 * i] += m_aWindow[2 * i] * aRe[i];
        channel.m_aOut[2 * i + 1] += m_aWindow[2 * i + 1] * aIm[i];
    }
    std::copy_n(channel.m_aIn + kHop, kHop, channel.m_aIn);
}

// Input from one hop is played two hops later, which makes the delay kFrame. With 400 frames
// filled, a block of 300 is split into 112, which complete a hop, and 188.
long CDenoise::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n = 0; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min(kHop - m_lFilled, pInfo->m_lFrames - lDone);
        for (long c = 0; c < m_lNumOutputs; ++c) {
            TChannel& channel = m_vChannels[c];
            std::copy_n(pInfo->m_ppInputs[c] + lDone, n, channel.m_aIn + kHop + m_lFilled);
            std::copy_n(channel.m_aOut + m_lFilled, n, pInfo->m_ppOutputs[c] + lDone);
            if (m_lFilled + n == kHop)
                DoFrame(channel);
        }
        m_lFilled = (m_lFilled + n) % kHop;
    }
    return pInfo->m_lFrames;
}
}
