/*
 * Computes the corrections for each pitch frame and hands them to renderers. Recalculate first
 * sets the pitch offsets of the notes, then bends the glides between slurred notes to fit them,
 * and fades level and formants. It stores the results in the rendered frames and in the pitch
 * events, which share their index with the recorded frames. The readers at the end look up
 * rendered frames by position and give neutral values if they can't get the lock at once.
 */
#include "analysis/notes/NoteManipulator.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// From the edits of notes to a pitch offset, a gain and a formant shift for every frame, and on to renderers

namespace {
struct TPoint
{
    double m_dPosition;
    float m_fValue;
};
} // namespace

// A smooth curve through the points, flat at each of them, and constant before the first and behind the last one
static float CurveAt(std::initializer_list<TPoint> points, double dPosition)
{
    // Needs at least one point, in ascending order of position.
    TPoint const* p = points.begin();
    if (dPosition <= p->m_dPosition)
        return p->m_fValue;
    // Passes over points at the same position, so the distance divided by below is above zero.
    while (p + 1 < points.end() && p[1].m_dPosition <= dPosition)
        ++p;
    if (p + 1 == points.end())
        return p->m_fValue;
    const double u = (dPosition - p->m_dPosition) / (p[1].m_dPosition - p->m_dPosition);
    // The weight has no slope at 0 and 1, which makes the curve flat at the points. A quarter of
    // the way gives 0.156, the middle 0.5.
    return p->m_fValue + float(u * u * (3.0 - 2.0 * u)) * (p[1].m_fValue - p->m_fValue);
}

CPliantPitchEvent const* CPliantManipulatorConcrete::Previous(size_t uNote) const
{
    // The slur mark belongs to the earlier of two notes, so here the neighbour is asked, and in
    // Next the note itself.
    return uNote > 0 && NoteHasSlur(m_vNotes[uNote - 1]) ? m_vNotes[uNote - 1] : nullptr;
}

CPliantPitchEvent const* CPliantManipulatorConcrete::Next(size_t uNote) const
{
    return uNote + 1 < m_vNotes.size() && NoteHasSlur(m_vNotes[uNote]) ? m_vNotes[uNote + 1] : nullptr;
}

void CPliantManipulatorConcrete::Recalculate()
{
    TCorrections corrections(m_vFrames.size());
    const auto ForEachPitched = [&](auto&& correct) {
        // Only the presence of the key counts. The number read isn't used.
        for (size_t u = 0; u < m_vNotes.size(); ++u)
            if (long long llNonTonal; !m_vNotes[u]->Int64ValueForKey(kKey_PN_NonTonal, llNonTonal))
                correct(u);
    };
    // All notes need their offsets before the first glide is bent, because a glide reads the
    // offset of the frame behind it, which belongs to the next note.
    ForEachPitched([&](size_t u) { CorrectPitch(u, corrections); });
    ForEachPitched([&](size_t u) {
        if (Next(u))
            CorrectGlide(*m_vNotes[u], corrections);
        CorrectLevel(u, corrections);
    });
    // Moves forward together with the frames, which takes both in ascending order. Ends are
    // exclusive.
    auto note = m_vNotes.begin();
    for (size_t u = 0; u < corrections.size(); ++u) {
        while (note != m_vNotes.end() && (*note)->End() <= m_vFrames[u].m_llPosition)
            ++note;
        const bool bNote = note != m_vNotes.end() && (*note)->Position() <= m_vFrames[u].m_llPosition;
        // kNoNote sets frames between notes apart from notes with a transposition of 0, which
        // TransposeAtRange relies on.
        m_vRendered[u].m_fTranspose = bNote ? ValueOf(**note, kKey_PN_Transpose) : kNoNote;
        TCorrection const& c = corrections[u];
        m_vRendered[u].m_fOffset = c.m_fOffset;
        m_vRendered[u].m_fGain = c.m_fGain;
        m_vRendered[u].m_fFormant = c.m_fFormant;
        auto& event = static_cast<CPliantPitchEventConcrete&>(*m_vPitch[u]);
        event.SetOffset(c.m_fOffset);
        event.m_fGain = c.m_fGain;
        event.m_fFormantShift = c.m_fFormant;
    }
}

static long long PlaceOf(CPliantPitchEvent const& note, std::string_view sKey)
{
    long long ll = 0;
    note.Int64ValueForKey(sKey, ll);
    return ll;
}

// Offsets between the glide into the note and the one out of it
void CPliantManipulatorConcrete::CorrectPitch(size_t uNote, TCorrections& corrections) const
{
    CPliantPitchEvent const &note = *m_vNotes[uNote], *const pPrevious = Previous(uNote);
    // The earlier note holds both ends of a glide. This note begins where the glide from its
    // predecessor stops, and ends where its own starts.
    const long long llFrom = pPrevious ? PlaceOf(*pPrevious, kKey_PN_SlurStop) : note.Position();
    // Glides that meet or cross leave an empty range instead of a negative one.
    const long long llTo = std::max(Next(uNote) ? PlaceOf(note, kKey_PN_SlurStart) : note.End(), llFrom);
    const float fTranspose = ValueOf(note, kKey_PN_Transpose), fVibrato = ValueOf(note, kKey_PN_Vibrato);
    const float fFront = ValueOf(note, kKey_PN_DriftFront), fBack = ValueOf(note, kKey_PN_DriftBack);
    const double dFrom = double(llFrom), dTo = double(llTo), dMiddle = 0.5 * (dFrom + dTo);
    for (size_t u = FrameAt(m_vFrames, llFrom); u < FrameAt(m_vFrames, llTo); ++u) {
        // The drift fades from the front value to nothing in the middle, and from there to the
        // back value.
        const float fDrift =
            CurveAt({ { dFrom, fFront }, { dMiddle, 0.0f }, { dTo, fBack } }, double(m_vFrames[u].m_llPosition));
        // The vibrato scales the distance from the note's pitch. With a note at 60, a frame at
        // 60.2, a transposition of 2 and a vibrato of -1, the offset is 1.8 and the frame lands on
        // 62, without its deviation.
        corrections[u].m_fOffset = fDrift + fTranspose + fVibrato * (m_vFrames[u].m_fPitch - note.Value());
    }
}

// Maps a recorded glide to two new ends. If it becomes larger, pitches beyond its ends keep their distance from them.
static float MapGlide(float fPitch, float fFirst, float fLast, float fNewFirst, float fNewLast)
{
    // The two recorded ends must differ. CorrectGlide calls this only then.
    const float fScale = (fNewLast - fNewFirst) / (fLast - fFirst);
    const bool bWithin = fPitch >= std::min(fFirst, fLast) && fPitch < std::max(fFirst, fLast);
    // A glide that doesn't grow can be scaled as a whole, as this can't enlarge what lies beyond
    // its ends.
    if (std::abs(fScale) <= 1.0f || bWithin)
        return fNewFirst + fScale * (fPitch - fFirst);
    // If the new glide runs the other way, the distances beyond the ends are mirrored too.
    const float fSign = fScale > 0.0f ? 1.0f : -1.0f;
    const bool bBeforeFirst = (fPitch < fFirst) == (fFirst < fLast);
    // When 60 to 62 becomes 60 to 66, the scale is 3. A recorded 59.5 stays at 59.5 instead of
    // falling to 58.5, and 62.3 becomes 66.3.
    return bBeforeFirst ? fNewFirst + fSign * (fPitch - fFirst) : fNewLast + fSign * (fPitch - fLast);
}

void CPliantManipulatorConcrete::CorrectGlide(CPliantPitchEvent const& note, TCorrections& corrections) const
{
    const size_t uFrom = FrameAt(m_vFrames, PlaceOf(note, kKey_PN_SlurStart));
    const size_t uTo = FrameAt(m_vFrames, PlaceOf(note, kKey_PN_SlurStop));
    if (uTo <= uFrom)
        return;
    if (uTo == uFrom + 1) { // too short to bend: takes the offset of the neighbour that is nearer in pitch
        const size_t uBefore = uFrom - (uFrom > 0), uBehind = std::min(uTo, corrections.size() - 1);
        const auto distance = [&](size_t u) { return std::abs(m_vFrames[u].m_fPitch - m_vFrames[uFrom].m_fPitch); };
        // Without a frame before it, the glide has to take the one behind. That one counts only if
        // it exists, that is, if the limit above didn't change the index.
        const bool bBehind = uFrom == 0 || (uTo == uBehind && distance(uBehind) < distance(uBefore));
        corrections[uFrom].m_fOffset = corrections[bBehind ? uBehind : uBefore].m_fOffset;
        return;
    }
    const float fFirst = m_vFrames[uFrom].m_fPitch, fLast = m_vFrames[uTo - 1].m_fPitch;
    // The ends take the offsets of the frames just outside the glide, so the curve joins both
    // notes. From 60 to 62 with offsets 0 and 2, the new ends are 60 and 64, and a frame at 61
    // gets the offset 1.
    const float fNewFirst = fFirst + corrections[uFrom - (uFrom > 0)].m_fOffset;
    const float fNewLast = fLast + corrections[std::min(uTo, corrections.size() - 1)].m_fOffset;
    for (size_t u = uFrom; u < uTo; ++u) {
        const float fPitch = m_vFrames[u].m_fPitch;
        // Used if both recorded ends have the same pitch, where MapGlide would divide by zero.
        // There are at least two frames here, so this divisor is at least 1.
        const float fLine = fNewFirst + (fNewLast - fNewFirst) * float(u - uFrom) / float(uTo - uFrom - 1);
        corrections[u].m_fOffset =
            (fFirst == fLast ? fLine : MapGlide(fPitch, fFirst, fLast, fNewFirst, fNewLast)) - fPitch;
    }
}

long long CPliantManipulatorConcrete::AttackOf(CPliantPitchEvent const& note) const
{
    static constexpr float kAttack = 0.01f; // seconds
    // The limit of a third keeps the fades at both ends from crossing, so the points in
    // CorrectLevel stay in order. At 48000 Hz a note of 900 samples gets 300.
    return std::min((long long)(kAttack * m_fFs), note.Length() / 3);
}

// Level and formants of the note, faded at its ends
void CPliantManipulatorConcrete::CorrectLevel(size_t uNote, TCorrections& corrections) const
{
    CPliantPitchEvent const &note = *m_vNotes[uNote], *const pPrevious = Previous(uNote), *const pNext = Next(uNote);
    const long long llAttack = AttackOf(note);
    // Across a gap to a slurred note, the fade lasts until that note's own attack is over: the gap
    // plus its attack, counted from the end of this one.
    const long long llOut =
        pNext && pNext->Position() > note.End() ? pNext->Position() - note.End() + AttackOf(*pNext) : llAttack;
    // Without a slurred neighbour the gain fades to 1, whereas the formant shift just keeps the
    // note's own value.
    const auto GainOf = [](CPliantPitchEvent const* p) { return p ? GainFromDb(ValueOf(*p, kKey_PN_Volume)) : 1.0f; };
    const auto FormantOf = [&](CPliantPitchEvent const* p) { return ValueOf(p ? *p : note, kKey_PN_FormantShift); };
    const auto CurveOf = [&](float fBefore, float fHere, float fBehind, double dPosition) {
        return CurveAt({ { double(note.Position() - llAttack), fBefore },
                         { double(note.Position() + llAttack), fHere },
                         { double(note.End() - llAttack), fHere },
                         { double(note.End() + llOut), fBehind } },
                       dPosition);
    };
    // Reaches beyond the note on both sides. Where two notes share frames, the later one
    // overwrites them, as Recalculate takes the notes in order.
    for (size_t u = FrameAt(m_vFrames, note.Position() - llAttack); u < FrameAt(m_vFrames, note.End() + llOut); ++u) {
        const double dPosition = double(m_vFrames[u].m_llPosition);
        corrections[u].m_fGain = CurveOf(GainOf(pPrevious), GainOf(&note), GainOf(pNext), dPosition);
        corrections[u].m_fFormant = CurveOf(FormantOf(pPrevious), FormantOf(&note), FormantOf(pNext), dPosition);
    }
}

// ---- For renderers

bool CPliantManipulator::FillOffsetBuffer(float* pOffsets, float* pGains, float* pFormants, int iFrames, double,
                                          double) const
{
    // Neutral values, so the buffers can be used even when the answer is false.
    std::fill_n(pOffsets, iFrames, 0.0f);
    std::fill_n(pGains, iFrames, 1.0f);
    std::fill_n(pFormants, iFrames, 0.0f);
    return false;
}

bool CPliantManipulatorConcrete::FillOffsetBuffer(float* pOffsets, float* pGains, float* pFormants, int iFrames,
                                                  double dSource, double dStep) const
{
    // Doesn't wait for the lock: a renderer gets neutral values for this block instead of a delay.
    const std::shared_lock lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock() || m_vRendered.empty() || dSource < double(m_vRendered.front().m_llPosition))
        return CPliantManipulator::FillOffsetBuffer(pOffsets, pGains, pFormants, iFrames, dSource, dStep);
    const auto IsBehind = [](double d, TRendered const& frame) { return d < double(frame.m_llPosition); };
    // One step back is possible because the first frame doesn't begin behind dSource, as checked
    // above.
    auto frame = std::upper_bound(m_vRendered.begin(), m_vRendered.end(), dSource, IsBehind) - 1;
    for (int i = 0; i < iFrames; ++i) {
        const double dPosition = dSource + dStep * double(i);
        // Only moves forward, so it suits steps that aren't negative. Behind the last frame its
        // values hold on.
        while (frame + 1 != m_vRendered.end() && double(frame[1].m_llPosition) <= dPosition)
            ++frame;
        pOffsets[i] = frame->m_fOffset;
        pGains[i] = frame->m_fGain;
        pFormants[i] = frame->m_fFormant;
    }
    return true;
}

float CPliantManipulatorConcrete::OffsetAtPosWithValidity(double dPosition, long long& llFrom, long long& llTo) const
{
    const std::shared_lock lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock())
        return 0.0f;
    const auto IsBehind = [](double d, TRendered const& frame) { return d < double(frame.m_llPosition); };
    const auto next = std::upper_bound(m_vRendered.begin(), m_vRendered.end(), dPosition, IsBehind);
    // Before the first frame and from the last one on there is no range to give, so both limits
    // are left as they were.
    if (next == m_vRendered.begin() || next == m_vRendered.end())
        return 0.0f;
    // The offset holds from llFrom up to, but not including, llTo.
    llFrom = next[-1].m_llPosition;
    llTo = next->m_llPosition;
    return next[-1].m_fOffset;
}

float CPliantManipulatorConcrete::TransposeAtRange(long long llPosition, long long llLength) const
{
    const std::shared_lock lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock())
        return 0.0f;
    auto frame = std::lower_bound(m_vRendered.begin(), m_vRendered.end(), llPosition,
                                  [](TRendered const& f, long long ll) { return f.m_llPosition < ll; });
    // No frame begins within the range. With frames at 0 and 512, a range from 600 to 700 is
    // answered by the one at 512.
    const bool bNone = frame == m_vRendered.end() || frame->m_llPosition >= llPosition + llLength;
    if (bNone && frame != m_vRendered.begin())
        --frame; // the frame before lasts until the next one
    // The first frame that belongs to a note decides. The result 0 can mean no note as well as no
    // transposition.
    for (; frame != m_vRendered.end() && frame->m_llPosition < llPosition + llLength; ++frame)
        if (const float f = frame->m_fTranspose; f != kNoNote)
            return f;
    return 0.0f;
}
}
