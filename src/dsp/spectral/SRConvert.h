#pragma once
#include <cstdint>

inline namespace vxdsp {

// Resamples a stream by quadratic interpolation. The read position moves by dIncrement / dPeriod input frames per
// output frame: exact for whole numbers, such as two sample rates.
class CSRConvert
{
public:
    virtual ~CSRConvert() = default;
    void SetOrder(long) {} // quadratic is the only one

    // Fills pOut until lCapacity frames are written or the input ends, and answers how many there are. lPosition is the
    // position of the output in the caller's stream: when it goes on from the last call, so does the sound. Successive
    // input frames lie lStride floats apart, backwards when negative. Two inputs need two outputs or are mixed into
    // one.
    long Process(float* pOut, long lCapacity, double dPeriod, const float* pIn, long lFrames, double dIncrement,
                 long lPosition, long lStride, float* pOut2, const float* pIn2);

    long m_lConsumed = 0; // input frames read by the last call
    long m_lGlide = 0;    // the increment takes so many output frames to reach a new value; a call ends there

private:
    enum EMode { kMono, kStereo, kMix };
    template <EMode eMode>
    long Run(float* pOut, long lCapacity, double dPeriod, const float* pIn, long lFrames, double dIncrement,
             long lStride, float* pOut2, const float* pIn2);

    double m_aFirst[3] = {}, m_aSecond[3] = {}; // the latest input of each channel, oldest first
    double m_dPhase = 0.0;                      // between the last two, 0 to the period
    double m_dIncrement = 0.0;
    long m_lNext = -1; // output position at which the next call goes on
};
}
