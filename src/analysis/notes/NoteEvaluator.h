#pragma once
#include "analysis/notes/PitchEvent.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

inline namespace vxdsp {

// One frame of the analysis of a single voice
struct TNoteFrame
{
    static constexpr float kOnset = -10.0f; // confidence where a new note begins: no note goes on across it

    long long m_llPosition = 0; // samples
    float m_fPitch = 0.0f;      // semitones; 0: none
    float m_fConfidence = 0.0f; // 0 to 1; -1: the pitch model found no pitch
    float m_fEnergy = 0.0f;     // dB
    bool m_bOnset = false;

    float Certainty() const { return m_bOnset ? kOnset : m_fConfidence; }
};
using TNoteFrames = std::span<TNoteFrame const>;          // in order of position
size_t FrameAt(TNoteFrames frames, long long llPosition); // the first frame at or behind it; frames.size(): none
TNoteFrames FramesOf(TNoteFrames frames, long long llFrom, long long llTo);

// A candidate for a note, with sums over its frames. Its value is their mean pitch, weighted by their power.
class CNoteEvaluator final : public CPliantPitchEventConcrete
{
public:
    CNoteEvaluator(long long llPosition, float fBandLow, float fBandWidth)
        : CPliantPitchEventConcrete(llPosition), m_fBandLow(fBandLow), m_fBandWidth(fBandWidth)
    {}
    // A note whose pitch is known already
    CNoteEvaluator(float fPitch, int iFrames, long long llStart, long long llEnd);

    // Frames inside the band, and frames outside it that the note bridges: these count when the pitch comes back
    void PushInside(TNoteFrame const& frame);
    void PushOutside(TNoteFrame const& frame);

    float Value() const override { return m_fInsidePitch / m_fInsideWeight; }
    bool CheckInsidePitch() const; // true: the mean pitch lies in the middle half of the band
    bool CheckLength(long long llLeast) const;
    bool CheckConfidence(float fLeast) const { return Confidence() >= fLeast; }
    bool IsValid() const { return m_fBandLow != 0.0f && m_fBandWidth != 0.0f; }
    bool IsSame(CNoteEvaluator const& other) const;
    float Confidence() const { return m_fInsideConfidence / float(m_iInside); }
    float Energy() const { return m_fLoudEnergy / float(m_iLoud); }
    float Centre() const { return m_fBandLow + 0.5f * m_fBandWidth; }
    void CalcScore();
    float Score() const { return m_fScore; }
    float Weight() const { return m_fScore * float(Length()); }
    void MoveStart(long long llStart); // keeps the end
    void MoveEnd(long long llEnd);

    // Fits a line to its pitches
    void LinearRegression(TNoteFrames frames);
    float Slope() const { return m_fSlope; } // semitones per sample
    float Error() const { return m_fError; } // root mean square around the line, in semitones

    CPliantPitchEvent* Convert() const; // a plain note

private:
    float m_fBandLow, m_fBandWidth, m_fScore = 0.0f;
    float m_fMaxEnergy = -1e6f, m_fLoudEnergy = 0.0f;
    float m_fInsidePitch = 0.0f, m_fInsideWeight = 0.0f, m_fInsideConfidence = 0.0f; // sums
    float m_fOutsidePitch = 0.0f, m_fOutsideWeight = 0.0f, m_fPendingPitch = 0.0f, m_fPendingWeight = 0.0f;
    int m_iLoud = 0, m_iInside = 0, m_iOutside = 0, m_iPending = 0;
    float m_fSlope = 0.0f, m_fError = 0.0f;
};
using TNoteEvaluators = std::vector<CNoteEvaluator>;

// Mean, deviation and range of a quantity over notes
struct TSpread
{
    template <class F> TSpread(TNoteEvaluators const& notes, F&& quantity)
    {
        double dSum = 0.0, dSquares = 0.0;
        for (CNoteEvaluator const& note : notes) {
            const double d = quantity(note);
            dSum += d;
            dSquares += d * d;
            m_fLeast = std::min(m_fLeast, float(d));
            m_fMost = std::max(m_fMost, float(d));
        }
        const double dCount = double(std::max<size_t>(notes.size(), 1));
        m_fMean = float(dSum / dCount);
        m_fDeviation = float(std::sqrt(std::max(0.0, dSquares / dCount - dSum * dSum / dCount / dCount)));
    }
    float m_fMean = 0.0f, m_fDeviation = 0.0f;
    float m_fLeast = std::numeric_limits<float>::max(), m_fMost = std::numeric_limits<float>::lowest();
};
}
