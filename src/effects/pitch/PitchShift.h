#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/glide/Glide.h"
#include "effects/pitch/PeriodDetector.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Shifts the pitch with two taps that move along a delay line. When one has moved far enough, the other takes over,
// whole periods of the sound away, so that the waves fit. Belongs to the audio thread.
class CPitchShift : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fMix = 100.0f;      // %
        float m_fSemitones = 0.0f;  // -24.5 to 24.5
        float m_fGrain = 10.0f;     // ms that a tap moves, roughly; 4.5 to 200
        float m_fCrossfade = 50.0f; // % of the grain; with m_bEachPeriod, of the period
        bool m_bEachPeriod = false; // a tap moves a single period, instead of as many as fit into the grain
        bool m_bInvert = false;     // all channels but the first are shifted the other way
        float m_fReserve = 12.5f;   // semitones of shift upwards for which the delay leaves room
    };

    CPitchShift(float fFs, long lChannels, float fLongestGrain = 200.0f); // ms

    long Set(const TSettings& settings); // 0, or kOutOfRange when something had to be clamped
    // The mean latency, because the taps move all the time
    static long Latency(const TSettings& settings, float fFs);
    void SetDryBuffers(float* const* ppDry) { m_ppDry = ppDry; } // one per channel; null: the inputs
    long RegionGate() const { return long(0.5f * m_fFs); }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 512;
    static constexpr long kStep = 16; // frames between changes of the ratio while it glides

    struct TTap
    {
        double m_dDelay = 0.0, m_dStart = 0.0; // frames behind the newest sample, now and when it took over
    };
    struct TChannel
    {
        explicit TChannel(long lLength) : m_Line(lLength) {}
        void TakeOver(double dDelay); // by the tap that is not heard
        CInterpolatedDelayLine m_Line;
        TTap m_aTaps[2];
        int m_iActive = 0;
        float m_fFade = 0.0f; // 0: the first tap is heard, 1: the second
    };

    void StartAfresh();
    void ProcessPiece(const TProcessInfo& info, long lPiece, long lFrames);
    double SpeedFor(size_t uChannel) const; // frames that the taps gain in a frame
    void FindPeriod();
    // Where a shift up begins while no period is known: hits behind a silence are as late as held tones, on average
    double FirstUp() const { return m_dNearestUp + 1.35 * m_dGrain; }
    double NextDelay(double dFrom, double dSpeed) const;
    void ReadTap(TChannel& channel, TTap& tap, double dSpeed, long lFrom, float* pOut, long lFrames) const;
    void Render(TChannel& channel, double dSpeed, long lFrom, float* pOut, long lFrames) const;

    TSettings m_Settings;
    double m_dLongest; // frames of delay
    // Frames: how far the taps move; least delay with which one takes over when shifting up
    double m_dGrain = 0.0, m_dNearestUp = 0.0;
    double m_dFade = 0.0; // share of the grain or period, as m_fCrossfade
    CPeriodDetector m_Detector;
    std::vector<TChannel> m_vChannels;
    CAlignedBuffer<float> m_Wet;
    float* const* m_ppDry = nullptr;
    CGlide m_Mix;
    double m_dRatio = 1.0, m_dRatioTo = 1.0;
    long m_lStepLeft = 0; // frames until the ratio may change
    long m_lWrite = 0;
    bool m_bFresh = true; // nothing was played since the reset
    // Frames: since the last wave began; of the whole waves that fit into the current grain; by which the taps jump (0:
    // unknown)
    long m_lSinceStart = 0, m_lRun = 0;
    double m_dPeriod = 0.0;
};
}
