#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// Takes away what both sides of a stereo recording share, or leaves only that: either by their difference and sum, or
// bin by bin in the spectrum of a band of frequencies (centre cut), which causes a delay
class CVocalRemoverFX : public CBasicFX
{
public:
    explicit CVocalRemoverFX(float fFs);

    void SetCenterCut(bool bOn);
    void SetOutput(bool bCenter) { m_Center.Set(bCenter); }
    void SetBand(float fMinHz, float fMaxHz);
    long CenterCutDelay() const { return 2 * m_lHop; }
    long GetProcessDelay() override { return m_bCenterCut ? CenterCutDelay() : 0; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    using TBuffer = CAlignedBuffer<float>;
    struct TChannel
    {
        TBuffer m_Input, m_New; // the last frame, and half of the next
        TBuffer m_Spectrum;     // real parts, then imaginary ones
    };

    void CancelPhase(float* const* ppIn, float* const* ppOut, long lFrames);
    void CutCenter(float* const* ppIn, float* const* ppOut, long lFrames);
    DSPSplitComplex Split(TChannel& channel) const
    {
        return { channel.m_Spectrum.data(), channel.m_Spectrum.data() + m_lHop };
    }
    void NextFrame();
    void FindCenter();

    CGlide m_Center{ 0 }; // share of the centre in the output; the rest is the sides without it
    CGlide m_In;
    bool m_bCenterCut = false, m_bPlays = false;
    long m_lFirstBin = 0, m_lEndBin = 0;

    const unsigned m_uOrder; // of the transforms, which are longer at high sample rates
    const long m_lHop;       // half a frame
    CLibFFT m_FFT{ m_uOrder };
    TBuffer m_Window;
    TChannel m_aChannels[2];
    TBuffer m_Overlap; // the centre: a hop that is complete, and one that the next frame adds to
    long m_lPos = 0;   // in the current hop
};
}
