#pragma once
#include <cstddef>
#include <vector>

inline namespace vxdsp {

// Work on the pitch track of a sample: semitones by frame. Onsets are given in frames.

double computeOctaveProbability(double a, double b); // that a jump from a to b is an octave error; 0 to 1
// The share of steps above twice dHalfJump among the steps between pitches from dLow to dHigh; NaN without any
double computePropLargeJumps(int iStart, int iEnd, std::vector<float> const& vPitch, double dLow, double dHigh,
                             double dHalfJump);
// Whether a corrected track still agrees with what was measured, octaves aside
bool computeIsPitched(std::vector<float> const& vPitch, std::vector<float> const& vMeasured,
                      std::vector<float> const& vLevels, int iNote, double& dAgreement);
// Replaces the frames from iStart to iEnd by a curve between their neighbours (bLineOnly: a straight line), or by the
// pitch of one or both of them
void smoothF0Section(int iStart, int iEnd, std::vector<float>& vPitch, std::vector<float> const& vOnsets,
                     double dJitter, bool bLineOnly);

// Properties of a track, for cleaning its reliable stretches
struct TTrackCharacter
{
    std::vector<float> m_vOnsets;
    double m_dJitter = 0.0;             // 0 to 1
    double m_dLow = 0.0, m_dHigh = 0.0; // range of the pitches in steady stretches
    double m_dSteadyShare = 0.0;
    double m_dJump = 0.0; // least semitones from frame to frame that count as a jump
    double m_dHop = 0.0;  // seconds
};
// Corrects octave errors, then removes excursions, where the pitch moves away and comes back
void fixOctErrorsAndSmoothLongSection(int iStart, int iEnd, std::vector<float>& vPitch,
                                      std::vector<float> const& vUnreliable, TTrackCharacter const& track);

// The median of v[uFrom] to v[uTo - 1]: for an even number the mean of the middle two, for none 0
float MedianOf(std::vector<float> const& v, std::size_t uFrom, std::size_t uTo);
// Frames in the unit by which lengths are measured, 512 samples at 44.1 kHz. dHop: seconds from frame to frame.
inline float FramesPerUnit(double dHop) { return float(0.01160997711122036 / dHop); }
}
