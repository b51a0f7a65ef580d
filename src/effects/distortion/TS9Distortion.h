#pragma once
#include "framework/BasicFX.h"
#include <array>
#include <vector>

// An overdrive stage: high-pass, oversampled clipper with a low-pass across it, clean share, low-pass and high shelf.
// Parameters glide.
class CTS9Distortion : public CBasicFX
{
public:
    CTS9Distortion(float fFs, long lChannels, long lMaxFrames, bool bLowOversampling);

    // Must be called before the first block. Values out of range are clamped and reported.
    long Coefficients(float fClipDrivedB, float fClipToneHz, float fClipSymmetryPercent, float fMixPercent,
                      float fClipFilterHz, float fLowPassHz, float fHighShelfGaindB, float fHighShelfHz,
                      float fInputGaindB, float fOutputGaindB, float fFs);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    enum : size_t {
        kInput, kOffset, kPositive, kNegative, kHighPass1, kHighPass2, kClipFilter, kLowPass, kShelf1, kShelf2,
        kClean, kClipped, kAlias0, kAlias1, kAlias2, kNumCoeffs
    };
    using TCoeffs = std::array<float, kNumCoeffs>;
    struct TState
    {
        float m_fHighPass = 0.0f, m_fClip = 0.0f, m_fLowPass = 0.0f, m_fShelf = 0.0f, m_fAlias1 = 0.0f,
              m_fAlias2 = 0.0f, m_fOldHigh = 0.0f;
    };
    struct TChannel
    {
        bool m_bReset = true;
        TState m_State;
        TCoeffs m_Coeffs{};
    };
    template <bool bGlides>
    void Run(TChannel& channel, TCoeffs const& targets, float const* pIn, float* pOut, long lFrames) const;

    const int m_iOversampling;
    std::vector<TChannel> m_vChannels;
    TCoeffs m_Coeffs{};
};

// A lighter one without oversampling: only the clipper's drive and a high shelf can be set
class CTS9Simple : public CBasicFX
{
public:
    CTS9Simple(float fFs, long lChannels, long lMaxFrames);

    long Coefficients(float fDrivedB, float fTonedB, float fFs); // as those of CTS9Distortion
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    struct TState
    {
        float m_fHighPass = 0.0f, m_fClip = 0.0f, m_fLowPass = 0.0f, m_fShelf = 0.0f, m_fShelf1 = 0.0f,
              m_fShelf2 = 0.0f;
    };
    std::vector<TState> m_vChannels;
    float m_fOffset = 1.0f, m_fHighPass = 0.0f, m_fClipFilter = 0.0f, m_fLowPass = 0.0f, m_fShelf1 = 0.0f,
          m_fShelf2 = 0.0f;
};
