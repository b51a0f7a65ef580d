#pragma once
#include "framework/BasicFX.h"
#include "platform/Lanes.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// An overdrive stage: high-pass, oversampled clipper with a low-pass across it, clean share, low-pass and high shelf.
// Parameters glide.
class CTS9Distortion : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fDriveDb = 0.0f, m_fToneHz = 20.0f;    // of the clipper; of the high-pass in front of it
        float m_fSymmetry = 0.0f, m_fMix = 100.0f;     // %: -100 to 100; 0 to 100
        float m_fClipFilterHz = 20000.0f;              // the low-pass across the clipper
        float m_fLowPassHz = 20000.0f;                 // the low-pass behind the clipper
        float m_fShelfDb = 0.0f, m_fShelfHz = 3100.0f; // high shelf
        float m_fInputDb = 0.0f, m_fOutputDb = 0.0f;
    };

    CTS9Distortion(float fFs, long lChannels, long lMaxFrames, bool bLowOversampling);

    // Must be called before the first block. Values out of range are clamped and reported.
    long Coefficients(const TSettings& settings, float fFs);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    enum : size_t {
        kInput, kOffset, kPositive, kNegative, kHighPass, kClipFilter, kLowPass, kShelf1, kShelf2,
        kClean, kClipped, kAlias0, kAlias1, kAlias2, kNumCoeffs
    };
    using TCoeffs = std::array<float, kNumCoeffs>;
    enum : size_t { kLow, kClip, kLowPassed, kShelved, kAliased1, kAliased2, kOldHigh, kNumStates };
    struct TChannel
    {
        bool m_bReset = true;
        std::array<float, kNumStates> m_State{};
        TCoeffs m_Coeffs{};
    };
    // One channel or up to four, as float or TFloat4
    template <class V>
    void Run(TChannel* pChannels, long lChannels, float* const* ppIn, float* const* ppOut, long lFrames);
    template <bool bGlides, class V>
    void Run(std::array<V, kNumCoeffs>& coeffs, std::array<V, kNumStates>& state, long lChannels, float* const* ppIn,
             float* const* ppOut, long lFrames) const;

    const int m_iOversampling;
    std::vector<TChannel> m_vChannels;
    TCoeffs m_Coeffs{};
};

// A lighter one without oversampling: only the clipper's drive and a high shelf can be set
class CTS9Simple : public CBasicFX
{
public:
    CTS9Simple(float fFs, long lChannels, long lMaxFrames);

    long Coefficients(float fDrivedB, float fTonedB, float fFs); // see CTS9Distortion::Coefficients
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    struct TState
    {
        float m_fLow = 0.0f, m_fClip = 0.0f, m_fLowPass = 0.0f, m_fShelf = 0.0f, m_fShelf1 = 0.0f, m_fShelf2 = 0.0f;
    };
    std::vector<TState> m_vChannels;
    float m_fOffset = 1.0f, m_fHighPass = 0.0f, m_fClipFilter = 0.0f, m_fLowPass = 0.0f, m_fShelf1 = 0.0f,
          m_fShelf2 = 0.0f;
};
}
