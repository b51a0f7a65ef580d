#pragma once
#include <string>
#include <vector>

inline namespace vxdsp {

// The beat slicer's patterns: a loop cut into slices, each of which tells which part of the recorded input it plays.
// Times are shares of the loop.
namespace Chopshop {
constexpr int kMaxSlices = 32;

struct Slice
{
    double m_dOutputTime = 0.0;     // where it starts; it ends with the start of the next one
    float m_fInputTimeStart = 0.0f; // where its sound begins in the recorded loop
    float m_fInputTimeSlope = 1.0f; // how fast it goes through it: 1 as recorded, negative backwards
    float m_fInputTimeCurve = 0.0f; // and along which CBend
    int m_iRepetitions = 1;         // how many times its first part is heard
    float m_fVolumeStart = 0.0f;    // the level at its loudest point in dB; -60 is silence
    float m_fVolumeSlope = 0.0f;    // how it rises towards that point, or falls from there
    float m_fVolumeCurve = 0.0f;
    bool m_bFadeIn = false, m_bFadeOut = false; // the sound doesn't go on from the slice before, or in the next one

    double Offset() const;                   // how far ahead in the loop it reads
    bool StartsAs(Slice const& other) const; // with the same repeats; it may go on otherwise
    bool operator==(Slice const&) const = default;
};

struct Pattern
{
    static constexpr char const* kNoCategory = "- Not Categorized -";

    std::string m_sName, m_sCategory = kNoCategory;
    std::vector<Slice> m_vSlices{ 1 }; // at least one, in order; the first starts at 0
    float m_fLoopLength = 4.0f;        // quarter notes
    float m_fClickReduction = 0.5f;
    std::string m_sUUID; // of the library's pattern that this one still is; empty, or not in the library: none
};

// Bends the way from 0 to 1. A positive curve rises fast and flattens; the negative one is its inverse.
class CBend
{
public:
    explicit CBend(float fCurve = 0.0f); // -1 to 1
    double operator()(double u) const { return u * (m_dK + 1.0) / (m_dK * u + 1.0); }
    bool IsStraight() const { return m_dK == 0.0; }
    double K() const { return m_dK; }

private:
    double m_dK;
};

// A slice's level from its start (0) to its end (1)
class CVolumeEnvelope
{
public:
    CVolumeEnvelope() = default;
    CVolumeEnvelope(Slice const& slice, double dLength);
    bool Moves() const { return m_fRise != 0.0f; }
    float Root(double u) const; // square root of half the gain, which editors draw
    float Gain(double u) const { return Moves() ? 2.0f * Root(u) * Root(u) : m_fGain; }

private:
    float m_fTop = 0.0f, m_fBase = 0.0f, m_fRise = 0.0f, m_fGain = 1.0f;
    CBend m_Bend;
};
}
}
