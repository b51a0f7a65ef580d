/*
 * Edits a list of note candidates in place, measured against the pitch frames in m_Frames: glides
 * and unsure notes go, edges move to where the pitch stops fitting, and voiced stretches without a
 * note get a plain one. The confidence threshold in m_Settings decides in nearly all of these
 * steps whether a frame counts as voiced. Dropping glides, extending the first and last note and
 * filling stretches rely on notes in order of time. AddPlainNote appends at the end, so its
 * callers answer for the order. MatchNotesToTransients looks at m_Onsets instead of the frames.
 */
#include "analysis/notes/NoteIdentifier.h"
#include "dsp/Units.h"
#include <algorithm>
#include <array>
#include <cmath>

inline namespace vxdsp {

// Refines the notes that were chosen: some are removed, the others extended until they meet

static constexpr float kNearPitch = 7.0f; // semitones that frames of a note may differ from its pitch

// ---- Notes that only glide

std::vector<CNoteIdentifier::TStretch> CNoteIdentifier::FindVoicedRanges() const
{
    // A stretch runs from its first voiced frame to the first unvoiced one after it, or to the
    // last frame if the voice lasts that long. With frames at 0, 100, 200 and 300, of which 100
    // and 200 are voiced, it is 100 to 300.
    std::vector<TStretch> vRanges;
    bool bVoiced = false;
    for (size_t i = 0; i < m_Frames.size(); ++i) {
        const bool bWas = bVoiced;
        bVoiced = m_Frames[i].Certainty() >= m_Settings.m_fConfidenceThreshold;
        if (bVoiced && !bWas)
            vRanges.push_back({ i == 0 ? 0 : m_Frames[i].m_llPosition, 0 });
        // bWas lets the first unvoiced frame in as well, which sets the final end. Either
        // condition implies that a stretch was pushed, so back() exists.
        if (bVoiced || bWas)
            vRanges.back().m_llEnd = m_Frames[i].m_llPosition;
    }
    return vRanges;
}

// Notes and stretches must both be in rising order, because u only moves forward. Notes that begin
// outside the voiced stretches, or right at the end of one, join no group and are lost. Grouping
// by stretch keeps a note from taking over time across a silence.
void CNoteIdentifier::DropGlides(TNoteEvaluators& notes) const
{
    TNoteEvaluators kept;
    size_t u = 0;
    for (TStretch const& range : FindVoicedRanges()) {
        while (u < notes.size() && notes[u].Position() < range.m_llStart)
            ++u;
        TNoteEvaluators group;
        for (; u < notes.size() && notes[u].Position() < range.m_llEnd; ++u)
            group.push_back(notes[u]);
        DropGlidesOfGroup(group);
        kept.insert(kept.end(), group.begin(), group.end());
    }
    notes = std::move(kept);
}

// Removes notes that glide; the note before takes over their time. If all glide, the loudest stays.
void CNoteIdentifier::DropGlidesOfGroup(TNoteEvaluators& group) const
{
    static constexpr float kSteep = 6.615f, kStraight = 0.1f; // semitones a second; semitones
    const auto IsGlide = [&](CNoteEvaluator const& note) {
        // The slope is per sample; times the rate it is per second.
        const float fSlope = std::abs(note.Slope()) * m_fFs;
        // Twice the steep slope is enough by itself; between the two limits the pitch must also
        // follow a straight line. At 8 semitones a second an error of 0.05 makes a glide and one
        // of 0.3 doesn't; at 14 the error no longer matters.
        return fSlope >= 2.0f * kSteep || (fSlope >= kSteep && note.Error() < kStraight);
    };
    // A note that is alone in its stretch stays, however steep it is.
    if (group.size() < 2)
        return;
    TNoteEvaluators kept;
    // Glides ahead of the first kept note have no note before them, so their time goes to none.
    for (CNoteEvaluator const& note : group)
        if (!IsGlide(note))
            kept.push_back(note);
        else if (!kept.empty()) {
            kept.back().SetValueForKey(kKey_PN_HasSlur, 0LL);
            kept.back().MoveEnd(note.End());
        }
    if (kept.empty())
        kept.push_back(*std::max_element(group.begin(), group.end(),
                                         [](auto const& a, auto const& b) { return a.Energy() < b.Energy(); }));
    group = std::move(kept);
}

// ---- Unsure notes

// The limit for unsure notes: below the mean confidence; the least one if there are fewer than eight notes
static float SplitValue(TNoteEvaluators const& notes, TSpread const& spread)
{
    // At least eight notes get past the check below, so there are two bins or more and the
    // division by uBins holds. The range check keeps equal confidences from dividing by zero.
    const size_t uBins = std::min<size_t>(notes.size() / 4, 10);
    const float fRange = spread.m_fMost - spread.m_fLeast;
    if (notes.size() < 8 || !(fRange > 0.0f))
        return spread.m_fLeast;
    size_t uSum = uBins - 1; // the largest one counts in the last bin
    for (CNoteEvaluator const& note : notes)
        if (const auto uBin = size_t(float(uBins) * (note.Confidence() - spread.m_fLeast) / fRange); uBin < uBins)
            uSum += uBin;
    // The mean bin number becomes a confidence again. Bin numbers are rounded down, which puts the
    // limit below the mean. Eight notes from 0.2 to 1.0 make two bins; with four notes in each the
    // sum is 4, and the limit is 0.2 + 4/8 * 0.8/2 = 0.4.
    return spread.m_fLeast + float(uSum) / float(notes.size()) * fRange / float(uBins);
}

void CNoteIdentifier::DropUnsure(TNoteEvaluators& notes) const
{
    const TSpread confidence(notes, [](auto const& note) { return note.Confidence(); });
    const TSpread energy(notes, [](auto const& note) { return note.Energy(); });
    const TSpread pitch(notes, [](auto const& note) { return note.Centre(); });
    // With confidences from 0.90 to 0.98 all notes are sure, as 0.9 * 0.98 = 0.882 lies below
    // 0.90. The limit is then the least confidence, and since only notes strictly below it can go,
    // none does.
    const bool bAllSure = confidence.m_fMost > 0.95f && 0.9f * confidence.m_fMost < confidence.m_fLeast;
    const float fLeast = bAllSure ? confidence.m_fLeast : SplitValue(notes, confidence);
    std::erase_if(notes, [&](CNoteEvaluator const& note) {
        // An unsure note is spared if it is neither unusually quiet nor unusually high, each
        // judged by one deviation from the mean of all notes.
        const bool bLoudAndLow =
            note.Energy() > energy.m_fMean - energy.m_fDeviation && note.Centre() < pitch.m_fMean + pitch.m_fDeviation;
        return note.Confidence() < fLeast && !bLoudAndLow;
    });
}

// ---- Edges

// Adds a note without a search: its pitch is the mean of the frames, weighted by their level
void CNoteIdentifier::AddPlainNote(TNoteEvaluators& notes, long long llStart, long long llEnd) const
{
    // The levels are in dB, so they are turned into gains before they serve as weights; loud
    // frames then settle the pitch.
    float fSum = 0.0f, fWeights = 0.0f;
    const TNoteFrames frames = FramesOf(m_Frames, llStart, llEnd);
    for (TNoteFrame const& frame : frames) {
        const float fWeight = GainFromDb(frame.m_fEnergy);
        fSum += fWeight * frame.m_fPitch;
        fWeights += fWeight;
    }
    // No frames means no weight: no note is added, and the division below is avoided.
    if (!(fWeights > 0.0f))
        return;
    CNoteEvaluator note(fSum / fWeights, int(frames.size()), llStart, llEnd);
    note.LinearRegression(m_Frames);
    notes.push_back(note);
}

static bool GoesOn(TNoteFrame const& frame, float fPitch, float fThreshold)
{
    // The lower pitch limit is included, the upper one isn't: around 60, a frame at 53 goes on and
    // one at 67 doesn't.
    return frame.Certainty() > fThreshold && frame.m_fPitch >= fPitch - kNearPitch &&
           frame.m_fPitch < fPitch + kNearPitch;
}

void CNoteIdentifier::ExtendFirst(TNoteEvaluators& notes) const
{
    static constexpr float kFarthest = 0.25f; // seconds
    const long long llStart = notes.front().Position();
    size_t u = FrameAt(m_Frames, llStart);
    if (u == m_Frames.size())
        return;
    // Compares with the note's own pitch rather than with the neighbouring frame, so a slow drift
    // can't carry the edge away without limit.
    while (u > 0 && GoesOn(m_Frames[u], notes.front().Value(), m_Settings.m_fConfidenceThreshold))
        --u;
    if (u == 0)
        return;
    // u stopped at the frame that no longer fits, so the border is the frame after it.
    const long long llBorder = u + 1 < m_Frames.size() ? m_Frames[u + 1].m_llPosition : llStart;
    if (llStart - llBorder <= Frames(kFarthest))
        notes.front().MoveStart(llBorder);
    else {
        AddPlainNote(notes, llBorder, llStart);
        // The new note was appended but comes first in time, so it is rotated to the front.
        std::rotate(notes.begin(), notes.end() - 1, notes.end());
    }
}

void CNoteIdentifier::ExtendLast(TNoteEvaluators& notes) const
{
    static constexpr float kFarthest = 0.25f; // seconds
    const long long llEnd = notes.back().End();
    size_t u = FrameAt(m_Frames, llEnd);
    while (u < m_Frames.size() && GoesOn(m_Frames[u], notes.back().Value(), m_Settings.m_fConfidenceThreshold))
        ++u;
    // Without a frame that ends the walk the note keeps its end; the check for 0 also protects the
    // index u - 1 below.
    if (u == 0 || u == m_Frames.size())
        return;
    const long long llBorder = m_Frames[u - 1].m_llPosition;
    if (llBorder - llEnd <= Frames(kFarthest))
        notes.back().MoveEnd(llBorder);
    else
        AddPlainNote(notes, llEnd, llBorder);
}

void CNoteIdentifier::CloseGap(CNoteEvaluator& first, CNoteEvaluator& second) const
{
    static constexpr float kGap = 0.005f; // seconds
    if (second.Position() - first.End() <= Frames(kGap))
        return;
    // A frame in the gap may belong to either note, so the range spans both pitches: notes at 60
    // and 64 allow 53 up to, but not including, 71.
    const float fLow = std::min(first.Value(), second.Value()) - kNearPitch;
    const float fHigh = std::max(first.Value(), second.Value()) + kNearPitch;
    const TNoteFrames gap = FramesOf(m_Frames, first.End(), second.Position());
    const auto IsBroken = [&](TNoteFrame const& frame) {
        return frame.Certainty() <= m_Settings.m_fConfidenceThreshold || frame.m_fPitch < fLow ||
               frame.m_fPitch >= fHigh;
    };
    const auto broken = std::find_if(gap.begin(), gap.end(), IsBroken);
    if (gap.empty())
        return;
    if (broken == gap.end()) { // the notes meet at the least sure frame
        const auto least = std::min_element(
            gap.begin(), gap.end(), [](auto const& a, auto const& b) { return a.m_fConfidence < b.m_fConfidence; });
        first.MoveEnd(least->m_llPosition);
        second.MoveStart(least->m_llPosition);
        return;
    }
    const auto last = std::find_if(gap.rbegin(), gap.rend(), IsBroken);
    // Taken from the last two frames, so there must be two or more, evenly spaced.
    const long long llHop = m_Frames.back().m_llPosition - m_Frames[m_Frames.size() - 2].m_llPosition;
    // Each note stops one hop short of the broken part. With frames every 100 and broken ones at
    // 1200 and 1300, the first ends at 1100 and the second starts at 1400.
    first.MoveEnd(broken->m_llPosition - llHop);
    second.MoveStart(last->m_llPosition + llHop);
}

// Whether a stretch is breath, whose pitch wanders, or the reverb of the last note: neither is another note
bool CNoteIdentifier::IsTail(TStretch const& segment, CNoteEvaluator const& last) const
{
    static constexpr float kSteady = 1.0f, kSamePitch = 0.5f, kQuieter = 12.0f; // semitones; dB
    const auto Means = [&](long long llStart, long long llEnd) {
        double dPitch = 0.0, dSquares = 0.0, dEnergy = 0.0;
        const TNoteFrames frames = FramesOf(m_Frames, llStart, llEnd);
        for (TNoteFrame const& frame : frames) {
            dPitch += double(frame.m_fPitch);
            dSquares += double(frame.m_fPitch) * double(frame.m_fPitch);
            dEnergy += double(frame.m_fEnergy);
        }
        // A stretch without frames yields zeros instead of a division by zero.
        const double n = std::max(double(frames.size()), 1.0);
        return std::array{ dPitch / n, std::sqrt(std::max(dSquares / n - dPitch / n * dPitch / n, 0.0)), dEnergy / n };
    };
    const auto [dPitch, dSpread, dEnergy] = Means(segment.m_llStart, segment.m_llEnd);
    const double dLastEnergy = Means(last.Position(), last.End())[2];
    // After a note at pitch 60 and -20 dB, a steady stretch at 60.3 and -35 dB is a tail; at -30
    // dB it isn't, being just 10 dB quieter.
    return dSpread > double(kSteady) ||
           (std::abs(dPitch - double(last.Value())) < double(kSamePitch) && dEnergy < dLastEnergy - double(kQuieter));
}

// Adds notes in longer voiced stretches in which none was found or kept
void CNoteIdentifier::FillUncovered(TNoteEvaluators& notes, std::vector<TStretch> const& segments) const
{
    // A copy, because AddPlainNote appends to notes while the loop still compares with the notes
    // found before. It must not be empty: stretches behind the last note are compared with
    // found.back().
    const TNoteEvaluators found = notes;
    const long long llLeast = Frames(0.5f * m_Settings.m_fGracePeriod);
    size_t u = 0;
    for (TStretch const& segment : segments) {
        while (u < found.size() && found[u].End() <= segment.m_llStart)
            ++u;
        // Past the loop above, found[u] ends after the stretch begins, so the two overlap if it
        // also starts before the stretch ends.
        const bool bCovered = u < found.size() ? found[u].Position() < segment.m_llEnd : IsTail(segment, found.back());
        if (segment.m_llEnd - segment.m_llStart >= llLeast && !bCovered)
            AddPlainNote(notes, segment.m_llStart, segment.m_llEnd);
    }
}

void CNoteIdentifier::MatchNotesToTransients(TNoteEvaluators& notes) const
{
    static constexpr float kNear = 0.02f; // seconds
    struct TPlace
    {
        long long m_llPosition;
        CNoteEvaluator* m_pNote; // null for a transient
    };
    // The pointers stay valid because notes neither grows nor shrinks here.
    std::vector<TPlace> vPlaces;
    for (CTransient const& onset : m_Onsets)
        vPlaces.push_back({ onset.m_llPosition, nullptr });
    for (CNoteEvaluator& note : notes)
        vPlaces.push_back({ note.Position(), &note });
    // Transients were pushed first, so at equal positions the stable sort leaves them ahead of the
    // notes.
    std::stable_sort(vPlaces.begin(), vPlaces.end(),
                     [](TPlace const& a, TPlace const& b) { return a.m_llPosition < b.m_llPosition; });
    for (size_t i = 0; i + 1 < vPlaces.size(); ++i) {
        TPlace const &a = vPlaces[i], &b = vPlaces[i + 1];
        // Only a transient and a note side by side make a pair. Distances use the positions from
        // before any move.
        if (!a.m_pNote == !b.m_pNote || b.m_llPosition - a.m_llPosition > Frames(kNear))
            continue;
        if (a.m_pNote)
            a.m_pNote->MoveStart(b.m_llPosition);
        else
            b.m_pNote->MoveStart(a.m_llPosition);
    }
}
}
