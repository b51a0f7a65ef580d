#pragma once
#include <cstddef>
#include <vector>

// Work on the pitch track of a sample: semitones by frame. Onsets are given in frames.

double computeOctaveProbability(double a, double b); // of a jump being an octave error; 0 to 1
// The share of steps above twice dHalfJump, of those between dLow and dHigh; not a number without any
double computePropLargeJumps(int iStart, int iEnd, std::vector<float> const& vPitch, double dLow, double dHigh,
                             double dHalfJump);
// Whether a corrected track still agrees with what was measured, octaves aside
bool computeIsPitched(std::vector<float> const& vPitch, std::vector<float> const& vMeasured,
                      std::vector<float> const& vLevels, int iNote, double& dAgreement);
// Replaces the frames from iStart to iEnd by a line between their neighbours, or by one or both of these
void smoothF0Section(int iStart, int iEnd, std::vector<float>& vPitch, std::vector<float> const& vOnsets,
                     double dJitter, bool bLineOnly);

// What is known of a track when a reliable stretch of it is cleaned
struct TTrackCharacter
{
    std::vector<float> m_vOnsets;
    double m_dJitter = 0.0;             // 0 to 1
    double m_dLow = 0.0, m_dHigh = 0.0; // where most of it lies
    double m_dSteadyShare = 0.0;
    double m_dJump = 0.0; // semitones from frame to frame that count as one
    double m_dHop = 0.0;  // seconds
};
// Puts octave errors right, then whatever leaves the stretch's pitch and comes back
void fixOctErrorsAndSmoothLongSection(int iStart, int iEnd, std::vector<float>& vPitch,
                                      std::vector<float> const& vUnreliable, TTrackCharacter const& track);

// Of the values from iFrom to before iTo; the mean of the middle two
float MedianOf(std::vector<float> const& v, std::size_t uFrom, std::size_t uTo);
// Frames in 512 samples at 44.1 kHz, by which lengths are measured
inline float FramesPerPeriod(double dHop) { return float(0.01160997711122036 / dHop); }
