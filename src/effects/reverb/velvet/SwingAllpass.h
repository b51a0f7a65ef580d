#pragma once
#include "effects/reverb/network/ReverbLine.h"

// An oscillator on its way through some frames
struct TSwing
{
    float m_fFrom = 0.0f, m_fStep = 0.0f; // -1 to 1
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
    // fRange: the widest swing in frames. pOut may be pIn.
    void Process(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain, const TPlanShare<float>& share,
                 const TSwing& swing, float fRange, const float* pIn, float* pOut, long lFrames);
    const CReverbLine<float>& Memory() const { return m_Line; }

private:
    template <class F> void Read(size_t uNow, long lDelay, const TSwing& swing, long lFrames, F&& hear) const;
    static float Range(long lDelay, float fRange) // it never comes closer than three frames
    {
        return std::min(float(std::max(lDelay - 3, 0L)), fRange);
    }

    CReverbLine<float> m_Line;
};
