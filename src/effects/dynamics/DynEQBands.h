#pragma once
#include "effects/dynamics/DynEQGain.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Many parallel bells of a dynamic equaliser, eight in a vector. Each listens to its band and changes the level of the
// same band, by adding the band to the signal with a moving gain. The bands are spread evenly in octaves. One call
// processes a control step or a part of it.
class CDynEQBands
{
public:
    static constexpr int kMaxBands = 64;
    static constexpr long kMaxStep = 32; // frames

    CDynEQBands(float fFs, long lStep, int iChannels);

    // Any thread
    struct TSettings
    {
        TShared<int> m_iBands{ 4 };
        TShared<float> m_fLowest{ 1000.0f }, m_fHighest{ 1000.0f }, m_fQ{ 1.0f };
        // In dB; m_fTilt: how much lower the threshold is for the highest band
        TShared<float> m_fThreshold{ -6.0f }, m_fTilt{ 0.0f };
        // dB of gain for each dB above the threshold; the largest gain in dB
        TShared<float> m_fRatio{ 1.0f }, m_fRange{ -12.0f };
        TShared<long> m_lAttack{ 1 }, m_lRelease{ 1 }; // frames
        TShared<bool> m_bMonitor{ false };             // the output is the sum of the detected bands
    };
    TSettings m_Settings;
    float GetFreq(int iBand) const;
    float GetGaindB(int iBand) const { return m_aGaindB[iBand]; }

    void Reset();
    void Detect(float const* const* ppKeys, long lFrames, bool bBegins); // call it first; bBegins: a new control step
    void Apply(float* const* ppSignals, long lFrames); // in place, on signals that are late by the attack

private:
    static constexpr int kLanes = 8, kGroups = kMaxBands / kLanes;

    // State-variable band passes, which stay stable however fast they move: states for both channels, and coefficients
    struct TFilter
    {
        TFloat8 m_a1[2], m_a2[2];
    };
    struct TCoeffs
    {
        TFloat8 m_v1, m_v2, m_v3, m_vScale;
    };

    void MoveBands();
    void FindGains(long lFrames, bool bBegins);
    template <class F> void Filter(TFilter* pFilters, float const* const* ppIn, long lFrames, F&& take);
    void SumUp(float* const* ppOut, long lFrames);

    const float m_fFs, m_fGlide;
    const long m_lStep;
    const int m_iChannels;
    int m_iGroups = 0; // with bands that are heard
    TCoeffs m_aCoeffs[kGroups];
    TFilter m_aHearing[kGroups], m_aPlaying[kGroups];
    TFloat8 m_aSums[2][kMaxStep];

    // By band; m_aOldGains: in dB, from before the last change of settings
    alignas(32) float m_aHz[kMaxBands], m_aPresence[kMaxBands], m_aPeaks[kMaxBands],
        m_aEnvelopes[kMaxBands], m_aHeld[kMaxBands], m_aOldGains[kMaxBands];
    alignas(32) float m_aGains[kMaxBands], m_aSteps[kMaxBands]; // gains - 1, linear; their change per sample
    TShared<float> m_aGaindB[kMaxBands];
    float m_fQ = 0.0f, m_fShare = 1.0f;
    TDynEQGain m_Curve;
    float m_fOldShare = 0.0f;       // share of m_aOldGains that is left
    CAlignedBuffer<float> m_Levels; // dB with the tilt; a row for each of the last steps
    long m_lRows, m_lRow = 0;
};
}
