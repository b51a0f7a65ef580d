/*
 * Repairs a pitch track in place and measures how well it behaves.
 * fixOctErrorsAndSmoothLongSection runs the octave pass before the excursion pass, so the second
 * takes its pitch range from corrected frames. Both find a doubtful section and hand it to
 * smoothF0Section, which rewrites it from the frames just outside it. The passes share the pitch
 * vector, so a repaired section becomes the neighbour by which the next one is judged. Pitches and
 * unreliability are indexed by the same frame number.
 */
#include "analysis/pitch/PitchTrackTools.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static double OctaveProbability(double dDistance)
{
    static constexpr double kOctave = 12.0;
    if (!(dDistance > 10.0))
        return 0.0;
    const double dOff = std::abs(std::remainder(dDistance, kOctave));
    const double dOffTritone = std::abs(std::remainder(dDistance + 6.0, kOctave));
    return std::max({ 0.0, (2.0 - dOff) * 0.5, (2.0 - dOffTritone) * 0.25 });
}

double computeOctaveProbability(double a, double b) { return OctaveProbability(std::abs(b - a)); }

// iEnd is exclusive. A step counts when both its frames lie strictly inside the range, so jumps
// from or to a frame outside it don't raise the share. With dHalfJump 1, the pitches 60, 60.5 and
// 63 make two steps, one of them large: 0.5.
double computePropLargeJumps(int iStart, int iEnd, std::vector<float> const& vPitch, double dLow, double dHigh,
                             double dHalfJump)
{
    const auto IsInside = [=](float f) { return double(f) > dLow && double(f) < dHigh; };
    int iSteps = 0, iLarge = 0;
    for (int i = iStart + 1; i < iEnd; ++i)
        if (IsInside(vPitch[i]) && IsInside(vPitch[i - 1])) {
            ++iSteps;
            iLarge += std::abs(double(vPitch[i]) - double(vPitch[i - 1])) > 2.0 * dHalfJump;
        }
    return iSteps > 0 ? double(iLarge) / double(iSteps) : std::nan("");
}

bool computeIsPitched(std::vector<float> const& vPitch, std::vector<float> const& vMeasured,
                      std::vector<float> const& vLevels, int iNote, double& dAgreement)
{
    static constexpr float kSilent = -65.0f;
    int iAll = 0, iAgree = 0;
    for (size_t u = 0; u < vMeasured.size(); ++u)
        if (vLevels[u] > kSilent && vPitch[u] > 0.0f) {
            const float d = std::abs(vPitch[u] - vMeasured[u]);
            ++iAll;
            iAgree += d < 1.0f || std::abs(d - 12.0f) < 0.5f || std::abs(d - 24.0f) < 0.5f;
        }
    dAgreement = iAll > 0 ? double(iAgree) / double(iAll) : 0.0;
    return dAgreement >= 0.7 || (dAgreement >= 0.55 && iNote >= 37); // low notes have to be surer
}

float MedianOf(std::vector<float> const& v, size_t uFrom, size_t uTo)
{
    uTo = std::min(uTo, v.size());
    if (uFrom >= uTo)
        return 0.0f;
    // Sorting a copy leaves the caller's frames in order.
    std::vector<float> sorted(v.begin() + long(uFrom), v.begin() + long(uTo));
    std::sort(sorted.begin(), sorted.end());
    // Four values take indices 1 and 2, five take index 2 twice.
    return 0.5f * (sorted[(sorted.size() - 1) / 2] + sorted[sorted.size() / 2]);
}

// ---- Bridging a section

// A line between the neighbours of the frames from iStart to iEnd
static void DrawLine(int iStart, int iEnd, std::vector<float>& v)
{
    // n frames have n + 1 steps between their neighbours: frames 5 to 7 between 60 and 64 get a
    // step of 1 and become 61, 62 and 63. Both neighbours must exist.
    const float fStep = (v[iEnd + 1] - v[iStart - 1]) / float(iEnd - iStart + 2);
    double d = v[iStart - 1];
    for (int i = iStart; i <= iEnd; ++i)
        v[i] = float(d += double(fStep));
}

// The same, but at both ends it continues the movement of the neighbours
static void DrawCurve(int iStart, int iEnd, std::vector<float>& v)
{
    // Two frames on either side are read for their slopes and four inside are written, so a
    // shorter section, or one too near the track's edge, gets the straight line.
    if (iEnd - iStart < 3 || iStart < 2 || size_t(iEnd + 2) >= v.size())
        return DrawLine(iStart, iEnd, v);
    float* const a = v.data() + iStart;
    float* const b = v.data() + iEnd;
    const float fSlope = (b[1] - a[-1]) / float(iEnd - iStart + 2);
    const float fLeft = a[-1] - a[-2], fRight = b[1] - b[2];
    a[0] = a[-1] + fLeft;
    a[1] = a[0] + fLeft + fSlope;
    b[0] = b[1] + fRight;
    // This end is built backwards, so the overall slope is subtracted here and added at the left.
    b[-1] = b[0] + fRight - fSlope;
    // Four frames are complete by now; from five on, the line joins the ends just written.
    if (iEnd - iStart > 3)
        DrawLine(iStart + 2, iEnd - 2, v);
}

void smoothF0Section(int iStart, int iEnd, std::vector<float>& vPitch, std::vector<float> const& vOnsets,
                     double dJitter, bool bLineOnly)
{
    const int iLast = int(vPitch.size()) - 1;
    const auto Fill = [&](int iFrom, int iTo, int iSource) {
        const float f = vPitch[iSource];
        for (int i = std::max(iFrom, 0); i <= iTo; ++i)
            vPitch[i] = f;
    };
    // A section without a usable neighbour on either side has no pitch to take over, so the track
    // stays as it is.
    if (iEnd < 0 || iEnd < iStart || (iStart < 2 && iEnd >= iLast))
        return;
    // A single frame before the section isn't trusted as a neighbour: if iStart is 1, frame 0 is
    // overwritten too.
    if (iStart < 2)
        return Fill(0, iEnd, iEnd + 1);
    if (iEnd >= iLast)
        return Fill(iStart, iLast, iStart - 1);

    float fOnset = -1e6f;
    for (const float f : vOnsets)
        if (std::abs(f - float(iEnd)) < std::abs(fOnset - float(iEnd)))
            fOnset = f;
    // The onset nearest to the end counts if it is within half the section's length of it: for
    // frames 20 to 30, one from 25 to 35.
    const bool bOnset = std::abs(fOnset - float(iEnd)) <= 0.5f * float(iEnd - iStart);
    const float fBefore = vPitch[iStart - 1], fBehind = vPitch[iEnd + 1];
    // In a restless track, or between neighbours less than half a semitone apart, the pitch
    // glides. Otherwise it must stay a step, as between two notes.
    if (dJitter > (bOnset ? 0.25 : 0.2) || std::abs(fBefore - fBehind) < 0.5f)
        return bLineOnly ? DrawLine(iStart, iEnd, vPitch) : DrawCurve(iStart, iEnd, vPitch);

    // Both neighbours' pitches fill the section and change at the onset. Without one, a single neighbour fills it: the
    // one before, unless the section looks more like an octave error of the one behind.
    int iSplit = int(std::lround(fOnset));
    if (!bOnset) {
        // The middle frame still has its old pitch here. With 60 before, 65 behind and 53 in the
        // middle, the distance behind is an octave (1) and the one before is 7 semitones (0), so
        // the pitch behind fills the section.
        const double dMiddle = vPitch[(iStart + iEnd) / 2];
        const bool bBehind = OctaveProbability(std::abs(double(fBehind) - dMiddle)) >
                             0.1 + OctaveProbability(std::abs(double(fBefore) - dMiddle));
        iSplit = bBehind ? iStart - 1 : iEnd;
    }
    // At iStart - 1 the first fill is empty, at iEnd the second.
    iSplit = std::clamp(iSplit, iStart - 1, iEnd);
    Fill(iStart, iSplit, iStart - 1);
    Fill(iSplit + 1, iEnd, iEnd + 1);
}

// ---- Cleaning a reliable stretch

namespace {
// Walks over a stretch and smooths segments that look like octave errors
class COctaveFixer
{
public:
    COctaveFixer(int iStart, int iEnd, std::vector<float>& vPitch, std::vector<float> const& vUnreliable,
                 TTrackCharacter const& track)
        : m_iStart(iStart), m_iEnd(iEnd), m_vPitch(vPitch), m_vUnreliable(vUnreliable), m_Track(track),
          m_dLong(0.4 / track.m_dHop)
    {}

    // Cuts the track into segments of nearly level pitch and lets Judge decide on each one when
    // the next begins. Returns the number of smoothed segments, by which the caller decides on a
    // second run.
    int Run(bool bLookForSteady)
    {
        static constexpr float kBoundary = 1.15f;
        const auto uFirst = size_t(100.0f * FramesPerUnit(m_Track.m_dHop));
        // If the stretch begins 6 or more semitones from the median of the track's first 1.16 s,
        // it may start inside an error. The state is then set as if an octave jump had just
        // happened, so that the first jump can count as the way back.
        const bool bOdd = m_iStart >= 2 && std::abs(At(m_iStart + 1) - MedianOf(m_vPitch, 0, uFirst)) >= 6.0f;
        m_dPrior = bOdd ? 0.5 : 0.0;
        m_iLastJump = bOdd ? 12 : 0;
        m_iSegment = 0;
        int iCorrections = 0;
        float fReference = At(0);
        for (int i = m_iStart + 1; i <= m_iEnd; ++i) {
            const bool bLast = size_t(i + 1) == m_vPitch.size();
            const float fHere = At(i), fNext = bLast ? fHere : At(i + 1);
            const bool bAway = std::abs(fHere - fReference) > kBoundary,
                       bStays = std::abs(fNext - fReference) > kBoundary;
            // A new segment needs two frames in a row away from the reference, so a lone outlier
            // doesn't start one. The reference is the segment's first frame: slow drift beyond
            // 1.15 semitones ends it too.
            if (!bLast && !(bAway && bStays))
                continue;
            // Judge needs the start of the old segment, so m_iSegment moves on afterwards.
            iCorrections += Judge(i, bLast, bLookForSteady);
            m_iSegment = i;
            fReference = fHere;
        }
        return iCorrections;
    }

private:
    float At(int i) const { return m_vPitch[i]; }
    bool IsInRange(int i) const { return At(i) >= m_Track.m_dLow && At(i) <= m_Track.m_dHigh; }

    // Smooths the segment that ends before frame i if it seems to be an octave error. True: smoothed.
    bool Judge(int i, bool bLast, bool bLookForSteady)
    {
        const double dJump = std::abs(double(At(i)) - double(At(i - 1))), dOctave = OctaveProbability(dJump);
        // An error has a jump in and a jump out. Either one may supply the octave likeness, as
        // long as the other is large.
        const double dScore = std::max(dJump > 6.0 ? m_dPrior : 0.0, m_iLastJump > 10 ? dOctave : 0.0);
        const int iLength = i - m_iSegment;
        const bool bSteadyCounts = bLookForSteady || (m_iSegment == 0 && double(iLength) < 3.9 * m_dLong);
        // Shortness falls from 1 to 0 at 0.4 s; a longer segment can still be judged if it is
        // steady, with a weight of 0.08.
        const double dShort = std::max(1.0 - double(iLength) / m_dLong, bSteadyCounts && IsSteady(i) ? 0.08 : 0.0);
        const double dDoubt = std::max(OnsetFactor(iLength), Unreliability(i));
        const bool bInRange = (m_iSegment < 1 || IsInRange(m_iSegment - 1)) && IsInRange(i);
        // With a score of 1 and half of 0.4 s, a doubt of 0.2 gives 0.04 * 0.5 = 0.02 and the
        // segment is smoothed; a doubt of 0.05 gives 0.00125 and it stays.
        if (!(dScore > 0.05 && dScore * dDoubt * dDoubt * dShort > 0.003 && bInRange)) {
            m_dPrior = dOctave;
            // Truncated, so the test for more than 10 passes from 11 semitones on.
            m_iLastJump = int(dJump);
            return false;
        }
        smoothF0Section(m_iSegment, i - 1, m_vPitch, m_Track.m_vOnsets, m_Track.m_dJitter, true);
        if (bLast)
            m_vPitch[i] = At(i - 1);
        // If one smoothed frame still leaves a large jump, the suspicion carries over to the next
        // segment.
        const bool bStillOff = iLength == 1 && std::abs(At(i) - At(i - 1)) > 10.0f;
        m_dPrior = bStillOff ? m_dPrior * dOctave : 0.0;
        m_iLastJump = bStillOff ? 12 : 0;
        return true;
    }
    double Unreliability(int i) const
    {
        double dSum = 0.0;
        for (int k = m_iSegment; k <= i; ++k)
            dSum += double(m_vUnreliable[k]);
        return std::min(1.0, dSum / double(i - m_iSegment + 1));
    }
    // An onset at the segment's start makes an error less likely
    double OnsetFactor(int iLength) const
    {
        double dNearest = 1e8;
        for (const float f : m_Track.m_vOnsets)
            dNearest = std::min(dNearest, std::abs(double(f) - double(m_iSegment)));
        // An onset 2 frames from the start of a 20-frame segment gives 0.2; without onsets the
        // factor is 1.
        return std::min(1.0, dNearest / (0.5 * double(iLength)));
    }
    bool IsSteady(int i) const
    {
        static constexpr double kSteady = 0.3;
        const int n = i - m_iSegment;
        double dSum = 0.0, dSquares = 0.0;
        for (int k = m_iSegment; k < i; ++k) {
            dSum += double(At(k));
            dSquares += double(At(k)) * double(At(k));
        }
        return n > 1 && (dSquares - dSum * dSum / n) / (n - 1) < kSteady * kSteady;
    }

    int m_iStart, m_iEnd;
    std::vector<float>& m_vPitch;
    std::vector<float> const& m_vUnreliable;
    TTrackCharacter const& m_Track;
    double m_dLong;        // frames in 0.4 s
    double m_dPrior = 0.0; // how likely the jump before was an error
    int m_iLastJump = 0;   // semitones
    int m_iSegment = 0;    // first frame of the current segment
};
} // namespace

// Removes excursions: frames that leave the stretch's pitch, or jump where the measurement is unsure, until the pitch
// is back
static void SmoothExcursions(int iStart, int iEnd, std::vector<float>& v, std::vector<float> const& vUnreliable,
                             TTrackCharacter const& track)
{
    static constexpr float kSure = 0.17f, kUnsure = 0.23f;
    // The note to return to is read from this copy, so earlier repairs in this pass don't shift
    // it.
    const std::vector<float> before = v;
    std::vector<float> sorted(v.begin() + iStart, v.begin() + iEnd);
    if (sorted.empty())
        return;
    std::sort(sorted.begin(), sorted.end());
    const auto Quantile = [&](double d) {
        return sorted[std::min(size_t(std::lround(d * double(sorted.size()))), sorted.size() - 1)];
    };
    const float fHigh = Quantile(0.85), fLow = Quantile(0.15);
    const auto Step = [&](int i) { return std::abs(double(v[i]) - double(v[i - 1])); };
    const double dJump = track.m_dJump;

    // The first frame after the excursion, searched from frame i back to the anchor
    const auto FindBorder = [&](int i, int iAnchor) {
        for (int k = i - 1; k >= iAnchor; --k)
            if (k == iStart || Step(k + 1) > dJump)
                return Step(k + 1) > Step(k + 2) ? k + 1 : k;
        return i;
    };
    int iAnchor = -1, iNote = 0;
    // dLastStep reads two frames back, hence at least 2.
    for (int i = std::max({ int(3.0f * FramesPerUnit(track.m_dHop)), iStart, 2 }); i <= iEnd; ++i) {
        const double f = v[i], dStep = Step(i), dLastStep = Step(i - 1);
        const float fUnsure = vUnreliable[i];
        if (iAnchor < 0) {
            const bool bKnownJump = dStep <= 23.0 && track.m_dJitter <= 0.25 && dLastStep <= dJump;
            const bool bHard = f > track.m_dHigh || f < track.m_dLow || dStep * fUnsure * track.m_dJitter > 0.6 ||
                               (fUnsure > kUnsure && dStep > dJump && !bKnownJump);
            const bool bSoft =
                dStep > dJump && std::max(fUnsure, vUnreliable[i - 1]) > kSure && (f < fLow || f > fHigh);
            if (bHard || bSoft) {
                // If a hard case jumps more than the step before, that smaller step is taken as
                // part of the departure, and the anchor goes one frame further back.
                iAnchor = bHard && dStep > dLastStep ? i - 2 : i - 1;
                iNote = int(before[iAnchor]);
            }
        } else if (i < iEnd - 1 && f > track.m_dLow && f < track.m_dHigh) {
            const double dAway = f - double(iNote);
            const bool bSure = fUnsure < kSure, bNotHigh = f < fHigh;
            // Within 18 semitones below and 11 above the note counts as back; a sure frame that
            // isn't high may be up to 49 away. The next two steps must be calm as well.
            const bool bBack = (bSure && std::abs(dAway) < 49.0 && bNotHigh) || (dAway > -18.0 && dAway < 11.0);
            if (!bBack || Step(i + 1) >= dJump || Step(i + 2) >= dJump || !(bSure || bNotHigh))
                continue;
            smoothF0Section(iAnchor + 1, FindBorder(i, iAnchor) - 1, v, track.m_vOnsets, track.m_dJitter, false);
            iAnchor = -1;
        }
    }
    // The pitch hasn't come back by the end of the stretch, so the anchor's pitch is held.
    if (iAnchor >= 1)
        std::fill(v.begin() + iAnchor, v.begin() + iEnd + 1, float(v[iAnchor]));
}

void fixOctErrorsAndSmoothLongSection(int iStart, int iEnd, std::vector<float>& vPitch,
                                      std::vector<float> const& vUnreliable, TTrackCharacter const& track)
{
    iEnd = std::min(iEnd, int(vPitch.size()) - 1);
    if (iStart >= iEnd)
        return;
    if (track.m_dSteadyShare > 0.1) {
        COctaveFixer fixer(iStart, iEnd, vPitch, vUnreliable, track);
        // A second run follows only if the first changed something, and more than 10 corrections
        // let long steady segments be judged in it too.
        if (const int iCorrections = fixer.Run(false); iCorrections > 0)
            fixer.Run(iCorrections > 10);
    }
    SmoothExcursions(iStart, iEnd, vPitch, vUnreliable, track);
}
}
