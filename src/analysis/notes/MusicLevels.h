#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// Levels of the last ten seconds, in frames of half a second, and long-term levels since their last reset. In dB.
class CMusicLevels
{
public:
    static constexpr int kFrames = 20;
    struct TFrame
    {
        static constexpr float kNone = -9999.0f;
        float m_fRMS = kNone, m_fPeak = kNone;
        float m_fHarmonicity = 0.0f; // the sum of what AddHarmonicity added during the frame
        bool IsValid() const { return m_fRMS > kNone; }
    };

    explicit CMusicLevels(float fFs);
    bool Process(float const* pIn, long lFrames); // true when a frame has been completed
    void AddHarmonicity(float f) { m_fHarmonicity += f; }

    TFrame const& operator[](int i) const { return m_aFrames[std::size_t(i)]; } // the last one is the newest
    TFrame const& Back(int i) const { return m_aFrames[std::size_t(kFrames - 1 - i)]; }
    float MeanRMS() const; // of the last two seconds
    long FrameLength() const { return m_lFrameLength; }

    // Samples 40 dB below the mean don't count
    float LongTermRMS() const;
    float LongTermPeak() const { return m_fLongTermPeak; }
    void ResetLongTermRMS() { m_dSum = 0.0, m_llCount = 0; }
    void ResetLongTermPeak() { m_fLongTermPeak = -200.0f; }

private:
    static constexpr long kGroup = 16; // samples that share a peak
    void FinishFrame();
    void Gather(float const* pIn, long lFrames);

    const long m_lFrameLength;
    std::array<TFrame, kFrames> m_aFrames;
    float m_fGroupPeak = 0.0f, m_fPeak = 0.0f, m_fSum = 0.0f, m_fHarmonicity = 0.0f;
    long m_lDone = 0;
    double m_dSum = 0.0;
    int64_t m_llCount = 0;
    float m_fLongTermPeak = -200.0f;
};
}
