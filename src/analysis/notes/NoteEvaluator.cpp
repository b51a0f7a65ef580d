/*
 * Gathers the frames of one possible note and judges them. PushInside and PushOutside collect
 * weighted sums while the pitch is followed, the checks decide whether the note is usable, and
 * CalcScore rates it. LinearRegression later fits a line to its surest frames, and Convert makes a
 * plain note event of the result. FrameAt and FramesOf turn positions into frame ranges.
 */
#include "analysis/notes/NoteEvaluator.h"
#include "dsp/FastMath.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

size_t FrameAt(TNoteFrames frames, long long llPosition)
{
    // Gives the first frame at or behind the position, or the number of frames if there is none.
    // The frames must be sorted.
    return size_t(std::lower_bound(frames.begin(), frames.end(), llPosition,
                                   [](TNoteFrame const& f, long long ll) { return f.m_llPosition < ll; }) -
                  frames.begin());
}

TNoteFrames FramesOf(TNoteFrames frames, long long llFrom, long long llTo)
{
    const size_t uFrom = FrameAt(frames, llFrom);
    // Limits given in the wrong order yield an empty range.
    return frames.subspan(uFrom, std::max(FrameAt(frames, llTo), uFrom) - uFrom);
}

// The frame's energy is in dB
static float PowerOf(TNoteFrame const& frame) { return ExactExp2(0.33219281f * frame.m_fEnergy); }

// For a note made without searching: the sums are set as if iFrames frames of weight 1 had this
// pitch. LinearRegression adds the confidence later.
CNoteEvaluator::CNoteEvaluator(float fPitch, int iFrames, long long llStart, long long llEnd)
    : CPliantPitchEventConcrete(llStart, llEnd - llStart), m_fBandLow(fPitch), m_fBandWidth(0.0f), m_fScore(1.0f),
      m_fInsidePitch(fPitch * float(iFrames)), m_fInsideWeight(float(iFrames)), m_iLoud(iFrames), m_iInside(iFrames)
{}

void CNoteEvaluator::PushInside(TNoteFrame const& frame)
{
    static constexpr float kLoud = 20.0f; // dB below the loudest
    MoveEnd(frame.m_llPosition);
    m_fMaxEnergy = std::max(m_fMaxEnergy, frame.m_fEnergy);
    // Compared with the loudest frame so far. Frames that were counted stay counted when a louder
    // one follows.
    if (frame.m_fEnergy > m_fMaxEnergy - kLoud) {
        m_fLoudEnergy += frame.m_fEnergy;
        ++m_iLoud;
    }
    // Frames outside the band count only once the pitch has come back. Those after the last inside
    // frame stay pending and affect neither the length nor the score.
    m_fOutsidePitch += std::exchange(m_fPendingPitch, 0.0f);
    m_fOutsideWeight += std::exchange(m_fPendingWeight, 0.0f);
    m_iOutside += std::exchange(m_iPending, 0);
    // Louder frames determine the pitch: 10 dB more give ten times the weight.
    const float fWeight = PowerOf(frame);
    m_fInsidePitch += fWeight * frame.m_fPitch;
    m_fInsideWeight += fWeight;
    m_fInsideConfidence += frame.m_fConfidence;
    ++m_iInside;
}

void CNoteEvaluator::PushOutside(TNoteFrame const& frame)
{
    m_fMaxEnergy = 20.0f; // from here on only frames above 0 dB count as loud
    const float fWeight = PowerOf(frame);
    m_fPendingPitch += fWeight * frame.m_fPitch;
    m_fPendingWeight += fWeight;
    ++m_iPending;
}

bool CNoteEvaluator::CheckInsidePitch() const
{
    // The pitch has to lie in the middle half of the band: between 59.75 and 60.25 for one from
    // 59.5 to 60.5.
    const float fLow = m_fBandLow + 0.25f * m_fBandWidth;
    return Value() >= fLow && Value() < fLow + 0.5f * m_fBandWidth;
}

bool CNoteEvaluator::CheckLength(long long llLeast) const
{
    // A note that never left its band may be shorter. If 100 is required, 76 is enough for it, but
    // 75 isn't.
    return Length() >= llLeast || (m_iOutside == 0 && double(Length()) > 0.75 * double(llLeast));
}

bool CNoteEvaluator::IsSame(CNoteEvaluator const& other) const
{
    return Position() == other.Position() && Length() == other.Length() && m_fBandLow == other.m_fBandLow &&
           m_iInside == other.m_iInside && m_iOutside == other.m_iOutside && m_fInsidePitch == other.m_fInsidePitch;
}

// The score is 1 for a pitch in the middle of the band, and a half for one that lies half a semitone beside it
void CNoteEvaluator::CalcScore()
{
    const float fInside = Value() - Centre();
    // Without outside frames their weight is zero and must not be divided by. If the inside pitch
    // is central and the outside one lies 1 beside it, the score is 0.2.
    const float fOutside = m_iOutside ? m_fOutsidePitch / m_fOutsideWeight - Centre() : 0.0f;
    m_fScore = 1.0f / (1.0f + 4.0f * (fInside * fInside + fOutside * fOutside));
}

void CNoteEvaluator::MoveStart(long long llStart)
{
    // Read before the start moves, so that the end can be put back. A start behind the end leaves
    // a length of 0.
    const long long llEnd = End();
    SetPosition(llStart);
    MoveEnd(llEnd);
}

void CNoteEvaluator::MoveEnd(long long llEnd) { SetDuration(std::max(llEnd - Position(), 0LL)); }

void CNoteEvaluator::LinearRegression(TNoteFrames frames)
{
    const TNoteFrames mine = FramesOf(frames, Position(), End());
    // No confidence has been gathered from frames, so the sum and the count are taken from the
    // recorded ones within the note.
    if (m_fInsideConfidence == 0.0f && !mine.empty()) {
        m_iInside = int(mine.size());
        for (TNoteFrame const& frame : mine)
            m_fInsideConfidence += frame.m_fConfidence;
    }
    // Frames less sure than the note as a whole are left out of the fit.
    const auto ForEachSure = [&](auto&& take) {
        for (TNoteFrame const& frame : mine)
            if (frame.m_fConfidence >= Confidence())
                take(double(frame.m_llPosition - Position()), double(frame.m_fPitch));
    };
    double n = 0.0, dX = 0.0, dY = 0.0, dXX = 0.0, dXY = 0.0;
    ForEachSure([&](double x, double y) {
        n += 1.0;
        dX += x;
        dY += y;
        dXX += x * x;
        dXY += x * y;
    });
    // A line needs two points. With fewer, slope and error keep their values.
    if (n < 2.0)
        return;
    // Least squares, with positions counted from the note's start. Pitch 60 at 0 and 61 at 100
    // give a slope of 0.01 per sample and a start of 60.
    const double dSlope = (dXY - dX * dY / n) / (dXX - dX * dX / n), dStart = (dY - dSlope * dX) / n;
    double dSquares = 0.0;
    ForEachSure([&](double x, double y) { dSquares += (y - dStart - dSlope * x) * (y - dStart - dSlope * x); });
    m_fSlope = float(dSlope);
    m_fError = float(std::sqrt(dSquares / n));
}

CPliantPitchEvent* CNoteEvaluator::Convert() const
{
    // Copies just the base part, so the event carries none of the sums. What is worth keeping is
    // added as values below.
    auto pNote = std::make_unique<CPliantPitchEventConcrete>(static_cast<CPliantPitchEventConcrete const&>(*this));
    pNote->SetPosition(std::max(Position(), 0LL));
    // Uses the position already limited to 0, so a note from -100 to 300 becomes one from 0 to
    // 300.
    pNote->SetDuration(std::max(End(), 0LL) - pNote->Position());
    pNote->SetValue(Value());
    pNote->SetKind(CPliantPitchEvent::eKindNote);
    pNote->SetValueForKey(kKey_PN_Score, m_fScore);
    pNote->SetValueForKey(kKey_PN_Confidence, Confidence());
    pNote->SetValueForKey(kKey_PN_Energy, Energy());
    // The caller takes over ownership.
    return pNote.release();
}
}
