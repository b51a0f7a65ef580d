/*
 * Finds notes in a row of pitch frames. Voiced stretches are searched with many overlapping pitch
 * bands, each of which yields candidates. These are scored, thinned out by place and then by
 * group, and the remaining notes are trimmed, extended and matched to transients before they are
 * converted to events. The order of the steps counts, as several of them need sorted notes or
 * scores. NoteFrames builds the frames from pitch events and onsets.
 */
#include "analysis/notes/NoteIdentifier.h"
#include <algorithm>
#include <cmath>
#include <mutex>
#include <set>

inline namespace vxdsp {

// From the frames to the notes that fit them best

static bool IsBefore(CNoteEvaluator const& a, CNoteEvaluator const& b)
{
    return a.Position() != b.Position() ? a.Position() < b.Position() : a.End() < b.End();
}

// Guards s_Choice, which all identifiers share. Both accessors copy the whole settings under the
// lock, so a reader can't get a mixture of two choices.
static std::mutex s_ChoiceMutex;
static CNoteIdentifier::TSettings s_Choice;

CNoteIdentifier::TSettings CNoteIdentifier::ChosenSettings()
{
    const std::lock_guard lock(s_ChoiceMutex);
    return s_Choice;
}

void CNoteIdentifier::ChooseSettings(TSettings const& settings)
{
    const std::lock_guard lock(s_ChoiceMutex);
    s_Choice = settings;
}

bool CNoteIdentifier::IsVoiced(TNoteFrame const& frame) const
{
    // The pitch must be finite because SearchSegment derives its range of bands from the lowest
    // and highest pitch.
    return frame.Certainty() > m_Settings.m_fConfidenceThreshold && std::isfinite(frame.m_fPitch);
}

void CNoteIdentifier::IdentifyNotes(CPliantPitchEvents& out) const
{
    TNoteEvaluators candidates;
    const std::vector<TStretch> vSegments = FindSegments(candidates);
    if (candidates.empty())
        return;
    // Must come before ChooseByPlace, which compares the scores.
    for (CNoteEvaluator& candidate : candidates)
        candidate.CalcScore();
    TNoteEvaluators notes = ChooseOfGroups(ChooseByPlace(candidates));
    OverlapCorrection(notes, false);
    // Runs after the first overlap pass, so that the line is fitted to the frames between the
    // corrected ends.
    for (CNoteEvaluator& note : notes)
        note.LinearRegression(m_Frames);

    DropGlides(notes);
    DropUnsure(notes);
    if (!notes.empty()) {
        // CloseGap gets neighbours in the list, which are neighbours in time only after sorting.
        std::stable_sort(notes.begin(), notes.end(), IsBefore);
        ExtendFirst(notes);
        ExtendLast(notes);
        for (size_t i = 0; i + 1 < notes.size(); ++i)
            CloseGap(notes[i], notes[i + 1]);
        FillUncovered(notes, vSegments);
    }
    std::stable_sort(notes.begin(), notes.end(), IsBefore);
    MatchNotesToTransients(notes);
    // Second pass, now with the slur check, as the starts and ends may have changed since the
    // first.
    OverlapCorrection(notes, true);
    for (CNoteEvaluator const& note : notes)
        out.push_back(note.Convert());
    // The new notes are appended, so events that were already in the list are sorted in with them.
    std::stable_sort(out.begin(), out.end(), CPliantPitchEventConcrete::ComparePosition);
}

// Searches all voiced stretches for candidates; answers the stretches that ended before the recording did
std::vector<CNoteIdentifier::TStretch> CNoteIdentifier::FindSegments(TNoteEvaluators& candidates) const
{
    std::vector<TStretch> vSegments;
    for (size_t i = 0; i < m_Frames.size(); ++i) {
        const size_t uStart = i;
        // Leaves i at the first unvoiced frame, which the outer loop then skips. No frame is
        // looked at by two stretches.
        while (i < m_Frames.size() && IsVoiced(m_Frames[i]))
            ++i;
        if (i == uStart)
            continue;
        SearchSegment(m_Frames.subspan(uStart, i - uStart), candidates);
        // The end is the position of the first unvoiced frame. A stretch that reaches the last
        // frame has no such end and isn't noted, though it has been searched.
        if (i < m_Frames.size())
            vSegments.push_back({ m_Frames[uStart].m_llPosition, m_Frames[i].m_llPosition });
    }
    return vSegments;
}

void CNoteIdentifier::SearchSegment(TNoteFrames segment, TNoteEvaluators& candidates) const
{
    static constexpr float kLeastStep = 0.01f;
    // The segment must not be empty, since both iterators are read below. FindSegments sees to
    // that.
    const auto [low, high] = std::minmax_element(segment.begin(), segment.end(),
                                                 [](auto const& a, auto const& b) { return a.m_fPitch < b.m_fPitch; });
    const float fLow = std::floor(low->m_fPitch), fStep = std::max(m_Settings.m_fSearchStep, kLeastStep);
    // The small addition keeps the last step if the division ends just below a whole number.
    // Pitches from 59.3 to 61.2 with a step of 0.5 give the range 59 to 62, thus 6 steps and 7
    // bands.
    const long lSteps = long((std::ceil(high->m_fPitch) - fLow) / fStep + 1e-3f);
    for (long l = 0; l <= lSteps; ++l)
        SearchBand(segment, fLow + float(l) * fStep, candidates);
}

// Makes a candidate wherever the pitch stays in a band, or leaves it only shortly and not by much
void CNoteIdentifier::SearchBand(TNoteFrames segment, float fPitch, TNoteEvaluators& candidates) const
{
    const float fLow = fPitch - 0.5f * m_Settings.m_fSearchInterval, fWidth = m_Settings.m_fSearchInterval;
    // The grace band has the same centre as the search band, but its own width.
    const float fGraceLow = fPitch - 0.5f * m_Settings.m_fGraceInterval;
    const long long llGrace = Frames(m_Settings.m_fGracePeriod);
    long long llInside = 0;
    bool bOpen = false;
    // A candidate grows in place at the end of the list. It is checked only when it is complete,
    // and taken off again if it fails.
    const auto Close = [&] {
        if (bOpen && !IsAcceptable(candidates.back()))
            candidates.pop_back();
        bOpen = false;
    };
    for (TNoteFrame const& frame : segment)
        if (frame.m_fPitch >= fLow && frame.m_fPitch < fLow + fWidth) {
            if (!bOpen)
                candidates.emplace_back(frame.m_llPosition, fLow, fWidth);
            bOpen = true;
            candidates.back().PushInside(frame);
            // Only frames inside the band renew the grace period. With a period of 100 and the
            // last inside frame at 1000, one outside at 1099 is still taken, but one at 1100
            // closes the candidate.
            llInside = frame.m_llPosition;
        } else if (bOpen && frame.m_fPitch >= fGraceLow && frame.m_fPitch < fGraceLow + m_Settings.m_fGraceInterval &&
                   frame.m_llPosition - llGrace < llInside)
            candidates.back().PushOutside(frame);
        else
            Close();
    // The segment may end while a candidate is open, which has to be checked too.
    Close();
}

bool CNoteIdentifier::IsAcceptable(CNoteEvaluator const& note) const
{
    return note.CheckInsidePitch() && note.CheckLength(Frames(m_Settings.m_fMinNoteLength)) &&
           note.CheckConfidence(m_Settings.m_fConfidenceThreshold);
}

// At each position where a candidate begins or ends, the best one that sounds there is chosen
TNoteEvaluators CNoteIdentifier::ChooseByPlace(TNoteEvaluators& candidates) const
{
    std::stable_sort(candidates.begin(), candidates.end(), IsBefore);
    // Sorted and without duplicates, so the loop below moves forward in time and visits each place
    // once.
    std::set<long long> places;
    for (CNoteEvaluator const& candidate : candidates) {
        places.insert(candidate.Position());
        places.insert(candidate.End());
    }
    TNoteEvaluators chosen;
    // Points into candidates, which must not grow or be sorted while this is in use.
    std::vector<CNoteEvaluator const*> vSounding;
    size_t uNext = 0;
    for (const long long llPlace : places) {
        for (; uNext < candidates.size() && candidates[uNext].Position() <= llPlace; ++uNext)
            vSounding.push_back(&candidates[uNext]);
        // Ends are exclusive: a note that ends here no longer competes with those that start here.
        std::erase_if(vSounding, [=](CNoteEvaluator const* p) { return p->End() <= llPlace; });
        CNoteEvaluator const* pBest = nullptr;
        // On equal scores the later one in sorting order wins.
        for (CNoteEvaluator const* p : vSounding)
            if (!pBest || p->Score() >= pBest->Score())
                pBest = p;
        // The same note often wins at several places in a row and is taken once. With A from 0 to
        // 100 scoring 0.9 and B from 50 to 150 scoring 0.8, A wins at 0 and 50, B at 100, and
        // nothing sounds at 150.
        if (pBest && pBest->IsValid() && (chosen.empty() || !pBest->IsSame(chosen.back())))
            chosen.push_back(*pBest);
    }
    return chosen;
}

// A note that lies to nine tenths within the first note of a group joins the group. Only the best one of each stays.
TNoteEvaluators CNoteIdentifier::ChooseOfGroups(TNoteEvaluators const& chosen) const
{
    static constexpr double kSameTime = 0.9;
    struct TGroup
    {
        long long m_llStart, m_llEnd;
        CNoteEvaluator const* m_pBest;
    };
    std::vector<TGroup> vGroups;
    // The groups point into this copy, so it has to live until the best notes have been copied
    // out.
    TNoteEvaluators sorted = chosen;
    std::stable_sort(sorted.begin(), sorted.end(), IsBefore);
    for (CNoteEvaluator const& note : sorted) {
        const auto Holds = [&](TGroup const& group) {
            // Negative if the two don't touch, so such a note can't join. The span of a group
            // stays that of its first note, even when another becomes the best.
            const long long llBoth = std::min(group.m_llEnd, note.End()) - std::max(group.m_llStart, note.Position());
            // For a group from 0 to 1000, a note from 50 to 1050 shares 950 of its 1000 and joins.
            // One from 200 to 1200 shares 800 and founds its own group.
            return double(llBoth) > kSameTime * double(note.Length());
        };
        // Searched from the back, so the newest group that fits takes the note.
        const auto group = std::find_if(vGroups.rbegin(), vGroups.rend(), Holds);
        if (group == vGroups.rend())
            vGroups.push_back({ note.Position(), note.End(), &note });
        else if (note.Weight() >= group->m_pBest->Weight())
            group->m_pBest = &note;
    }
    TNoteEvaluators best;
    for (TGroup const& group : vGroups)
        best.push_back(*group.m_pBest);
    return best;
}

// Cuts off notes that reach into the next one, and removes those that become too short
void CNoteIdentifier::OverlapCorrection(TNoteEvaluators& notes, bool bCheckSlurs) const
{
    std::stable_sort(notes.begin(), notes.end(), IsBefore);
    TNoteEvaluators kept;
    for (size_t i = 0; i < notes.size(); ++i) {
        CNoteEvaluator& note = notes[i];
        bool bTooShort = false;
        if (i + 1 < notes.size()) {
            CNoteEvaluator const& next = notes[i + 1];
            // Notes that just touch count as well: their end stays the same, but they get the slur
            // mark.
            if (note.End() >= next.Position()) {
                note.MoveEnd(next.Position());
                note.SetValueForKey(kKey_PN_HasSlur, 1LL);
                // Only notes that went through this branch can be dropped for their length.
                bTooShort = note.Length() < Frames(m_Settings.m_fMinNoteLength);
            }
            if (bCheckSlurs)
                CheckForSlur(note, next);
        }
        if (!bTooShort)
            kept.push_back(note);
    }
    notes = std::move(kept);
}

std::vector<TNoteFrame> NoteFrames(CPliantPitchEvents const& events, CTransients const& onsets)
{
    static constexpr float kWeak = 0.25f;
    std::vector<TNoteFrame> vFrames;
    // Pitch events alone make frames. A confidence or energy without a frame at its position is
    // ignored.
    for (CPliantPitchEvent const* p : events)
        if (p->IsKind(CPliantPitchEvent::eKindPitch))
            vFrames.push_back({ .m_llPosition = p->Position(), .m_fPitch = p->Value() });
    const auto IsEarlier = [](TNoteFrame const& a, TNoteFrame const& b) { return a.m_llPosition < b.m_llPosition; };
    std::stable_sort(vFrames.begin(), vFrames.end(), IsEarlier);
    // The other kinds have the same positions, as a rule in the same order
    size_t uConfidence = 0, uEnergy = 0;
    const auto Find = [&](long long llPosition, size_t& uHint) -> TNoteFrame* {
        // The hint is the frame behind the last hit, so events in order need no search. Otherwise
        // a binary search sets it anew, which needs the frames sorted.
        if (uHint >= vFrames.size() || vFrames[uHint].m_llPosition != llPosition)
            uHint = FrameAt(vFrames, llPosition);
        return uHint < vFrames.size() && vFrames[uHint].m_llPosition == llPosition ? &vFrames[uHint++] : nullptr;
    };
    for (CPliantPitchEvent const* p : events)
        if (p->IsKind(CPliantPitchEvent::eKindConfidence)) {
            if (TNoteFrame* const pFrame = Find(p->Position(), uConfidence))
                pFrame->m_fConfidence = p->Value();
        } else if (p->IsKind(CPliantPitchEvent::eKindEnergy)) {
            if (TNoteFrame* const pFrame = Find(p->Position(), uEnergy))
                pFrame->m_fEnergy = p->Value();
        }
    // Marks the last frame that begins before the onset. With frames at 0, 100 and 200, an onset
    // at 150 marks the one at 100, and an onset at 0 marks the first.
    for (CTransient const& onset : onsets)
        if (onset.m_fStrength >= kWeak && !vFrames.empty())
            vFrames[std::max<size_t>(FrameAt(vFrames, onset.m_llPosition), 1) - 1].m_bOnset = true;
    return vFrames;
}
}
