#pragma once
#include "effects/reverb/network/ReflectionPatterns.h"

inline namespace vxdsp {

// The reverb's settings. Only their values count, not the order in which they are set.
struct TReverbSettings
{
    int m_iRoomType = 0;
    double m_dDecayTime = 2.0;                                                  // s
    double m_dSize = 0.3, m_dWidth = 0.8, m_dDiffusion = 0.8, m_dDensity = 0.5; // 0 to 1, like attack and spread
    double m_dAttack = 0.0, m_dSpread = 0.0;
    double m_dPreDelay = 0.0;                           // ms
    double m_dEchoIntensity = 0.0, m_dEchoSize = 300.0; // 0 to 1; ms
    // Decay times of three bands, as shares of the whole one
    double m_dLowMidHz = 1200.0, m_dMidHighHz = 3000.0;
    double m_dLowRatio = 1.0, m_dMidRatio = 1.0, m_dHighRatio = 0.8;
    // Modulation: m_dAutoMod is the automatic depth, 0: none. With m_bManualMod the last three values set it.
    double m_dAutoMod = 0.0;
    bool m_bManualMod = false;
    double m_dModAmount = 0.0, m_dModHz = 0.01, m_dModSpread = 0.0;
    double m_dSeed = 34.0; // of the random lengths
};

// Gains of the three bands for each time round a loop: that of the middle band, and how much less the others have
struct TLoopGains
{
    double m_dMid = 0.0, m_dLessLow = 0.0, m_dLessHigh = 0.0;
};

// The network's lengths in frames and its gains, for one setting and rate; it holds no sound. In arrays of pairs the
// left and the right side take turns.
struct TReverbPlan
{
    static constexpr long kMaxCombs = 2 * 36, kMaxAllpasses = 2 * 10;

    struct TComb
    {
        long m_lLength, m_lOffset; // of the loop; delay of its input
        double m_dInput;           // gain
        TLoopGains m_Loop;
    };
    long m_lCombs = 0;
    TComb m_aCombs[kMaxCombs];
    double m_dLowPole = 0.0, m_dHighPole = 0.0; // of the crossovers in the combs

    long m_lAllpasses = 0;
    long m_aAllpass[kMaxAllpasses];

    // A short modulated delay. Its output goes through the other side's loop and comes back in there.
    struct TSwing
    {
        long m_lLoop;
        TLoopGains m_Gains;
        double m_dDepth; // frames to either side
        double m_dHz;
    };
    TSwing m_aChorus[2], m_aEcho[2];
    bool m_bChorus = false;
    double m_dEchoLowPole = 0.0; // its high pole is that of the combs

    struct TTap
    {
        long m_lDelay;
        double m_dToLeft, m_dToRight;
    };
    long m_lTaps = 0, m_lPreDelay = 0;
    TTap m_aTaps[2 * kMaxReflections]; // of the left and the right input
    double m_dDirect = 0.0;
    long m_lDiffusers = 0; // 0 to 3 pairs
    long m_aDiffuser[6];

    double m_dSame = 0.0, m_dCross = 0.0; // from the echo into the combs of the same and of the other side
    double m_dEarlyGain = 0.0, m_dLateGain = 0.0;
};

TReverbPlan DesignReverb(const TReverbSettings& settings, double dRate);
}
