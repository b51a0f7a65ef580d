#pragma once
#include "effects/reverb/network/ReverbLine.h"
#include <cmath>

inline namespace vxdsp {

// The course of a modulation through some frames: a straight line
struct TSwing
{
    float m_fFrom = 0.0f, m_fStep = 0.0f; // -1 to 1; per frame
    bool Rests() const { return m_fFrom == 0.0f && m_fStep == 0.0f; }
    TSwing From(long i) const { return { m_fFrom + m_fStep * float(i), m_fStep }; }
    TSwing Times(float f) const { return { m_fFrom * f, m_fStep * f }; }
};

// An allpass whose delay swings to both sides
class CSwingAllpass
{
public:
    static constexpr long kMaxFrames = CReverbLine<float>::kMaxFrames;
    static constexpr float kMaxSlope = 0.25f;  // frames that the delay may change in a frame
    static constexpr float kRangeMs = 2.2676f; // the widest swing

    void Allocate(long lMaxDelay, float fFs, size_t uShift)
    {
        m_Line.Allocate(lMaxDelay + long(0.001f * kRangeMs * fFs) + kMaxFrames, uShift);
    }
    void Begin(size_t uNow) { m_Line.Begin(uNow); }
    // Where the allpass reads during some frames. Reverbs compute this for all their allpasses before the first of them
    // runs: otherwise the processor would wait for each of these numbers.
    struct TAim
    {
        TSwing m_Swing;
        float m_fRange;   // the widest swing in frames
        long m_lFarthest; // delay of the oldest of four samples to interpolate, in frames
        float m_fPlace;   // of the first frame: 0 to 1, between the middle two of them
        float m_fStep;    // towards older samples, per frame
        bool m_bStays;    // the place stays between the middle two
    };
    static TAim Aim(long lDelay, const TSwing& swing, float fRange, long lFrames)
    {
        const TSwing now = swing.Times(Range(lDelay, fRange));
        const float fBefore = std::floor(-now.m_fFrom), fPlace = -now.m_fFrom - fBefore,
                    fLast = fPlace - now.m_fStep * float(int(lFrames));
        return { swing, fRange, lDelay + 1 - long(fBefore), fPlace, now.m_fStep, fLast >= 0.0f && fLast <= 1.0f };
    }
    // pOut may be pIn
    void Process(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain, const TPlanShare<float>& share,
                 const TAim& aim, const float* pIn, float* pOut, long lFrames);
    const CReverbLine<float>& Memory() const { return m_Line; }

private:
    static long StepAt(long lDelay, const TSwing& swing, long lFrames);
    void RunAny(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain, const TPlanShare<float>& share,
                const TSwing& swing, float fRange, const float* pIn, float* pOut, long lFrames);
    void Read(size_t uNow, long lDelay, const TSwing& swing, float* pOut, long lFrames) const;
    static float Range(long lDelay, float fRange) // so limited that the delay never falls below three frames
    {
        return std::min(float(std::max(lDelay - 3, 0L)), fRange);
    }

    CReverbLine<float> m_Line;
};
}
