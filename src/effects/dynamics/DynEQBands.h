#pragma once
#include "effects/dynamics/DynEQGain.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Shared.h"

// Many bells of a dynamic equaliser side by side, eight in a vector. Each listens to its band and changes the level of
// the same band: the signal gets the bands with gains that move. They spread evenly in octaves. One call does one
// control step, or a part of it.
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
        TShared<float> m_fThreshold{ -6.0f }, m_fTilt{ 0.0f }; // dB; how much lower it is for the highest band
        TShared<float> m_fRatio{ 1.0f }, m_fRange{ -12.0f };   // dB of gain for each dB above the threshold; the most
        TShared<long> m_lAttack{ 1 }, m_lRelease{ 1 };         // frames
        TShared<bool> m_bMonitor{ false };                     // the output is what all bands hear
    };
    TSettings m_Settings;
    float GetFreq(int iBand) const;
    float GetGaindB(int iBand) const { return m_aGaindB[iBand]; }

    void Reset();
    void Detect(float const* const* ppKeys, long lFrames, bool bBegins); // then
    void Apply(float* const* ppSignals, long lFrames);                   // in place; the signal is late by the attack

private:
    static constexpr int kLanes = 8, kGroups = kMaxBands / kLanes;

    // State-variable band passes, which bear any movement: coefficients and the states of both channels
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

    // By band
    alignas(32) float m_aHz[kMaxBands], m_aPresence[kMaxBands], m_aPeaks[kMaxBands],
        m_aEnvelopes[kMaxBands], m_aHeld[kMaxBands], m_aOldGains[kMaxBands]; // the last: dB of the last setting
    alignas(32) float m_aGains[kMaxBands], m_aSteps[kMaxBands];              // linear, minus 1; the change a sample
    TShared<float> m_aGaindB[kMaxBands];
    float m_fQ = 0.0f, m_fShare = 1.0f;
    TDynEQGain m_Curve;
    float m_fOldShare = 0.0f;       // what is left of the last setting's gains
    CAlignedBuffer<float> m_Levels; // dB, tilted, in the last steps, a row for each
    long m_lRows, m_lRow = 0;
};
