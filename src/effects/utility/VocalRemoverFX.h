#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include <array>

// Takes away what both sides of a stereo recording share, or leaves only that. Either by their difference and sum, or
// spectrum by spectrum in a band of frequencies, which takes a while.
class CVocalRemoverFX : public CBasicFX
{
public:
    static constexpr long kFrame = 4096, kHop = kFrame / 2; // the centre cut is late by a frame

    explicit CVocalRemoverFX(float fFs);

    void SetCenterCut(bool bOn);
    void SetOutput(bool bCenter) { m_Center.Set(bCenter); }
    void SetBand(float fMinHz, float fMaxHz);
    long GetProcessDelay() override { return m_bCenterCut ? kFrame : 0; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    using TBuffer = std::array<float, kFrame>;
    struct TSpectrum
    {
        std::array<float, kHop> m_aReal, m_aImag;
    };

    void CancelPhase(float* const* ppIn, float* const* ppOut, long lFrames);
    void CutCenter(float* const* ppIn, float* const* ppOut, long lFrames);
    void NextFrame();
    void FindCenter();

    CGlide m_Center{ 0 }; // the share of the centre in the output, the rest is what is left at the sides
    bool m_bCenterCut = false;
    long m_lFirstBin = 0, m_lEndBin = 0;

    CLibFFT m_FFT{ 12 };
    TBuffer m_aWindow;
    std::array<TBuffer, 2> m_aInput; // the last frame
    std::array<std::array<float, kHop>, 2> m_aNew;
    TBuffer m_aOverlap; // the centre: what is complete, and what the next frame adds to
    long m_lPos = 0;    // in the hop at hand
    std::array<TSpectrum, 2> m_aSpectra;
};
