/*
 * Answers questions about a time map made of ranges, and watches the ranges as they go by. The
 * provider's PlayedAt and RestLength both go through RangeAt, and so through the subclass's
 * FillRangesForPosition. The checker remembers the last range handed to it, reports when another
 * one begins, and shortens a range that starts before the source does.
 */
#include "analysis/stretch/WarpMarkers.h"
#include "analysis/notes/NoteManipulator.h"
#include "platform/Collections.h"
#include "platform/Convert.h"
#include "platform/Forever.h"
#include <cstdio>

inline namespace vxdsp {

tMarkerRange tMarkerRange::CutBefore(int64_t iWarp) const
{
    tMarkerRange range = *this;
    // Both ends stay, since OriginalEnd() and WarpEnd() read the uncut range. Source 0 to 200 on
    // output 100 to 200, cut at 150, leaves source 100 to 200 on 150 to 200.
    if (iWarp > iWarpPos && iWarp < WarpEnd()) {
        range.iOriginalPos = std::llround(OriginalPosForWarpPos(double(iWarp)));
        range.iOriginalLength = OriginalEnd() - range.iOriginalPos;
        range.iWarpPos = iWarp;
        range.iWarpLength = WarpEnd() - iWarp;
    }
    return range;
}

double tMarkerRange::TimeModFactor() const
{
    const float fSemitones = pManipulator ? pManipulator->TransposeAtRange(iOriginalPos, iOriginalLength) : 0.0f;
    return fSemitones == 0.0f ? 1.0 : std::exp2(double(fSemitones) / 12.0);
}

CPliantManipulator const& tMarkerRange::ConcretePlianty() const
{
    static const TForever<CPliantManipulator> s_NoEdits;
    return pManipulator ? *pManipulator : *s_NoEdits;
}

tMarkerRange tDblMarkerRange::Whole() const
{
    const int64_t iWarp = ToInt64(dWarpPos);
    // The length is the difference of the truncated ends: position 10.6 with length 10.6 becomes
    // 10 with 11, and ends at 21, where a range from 21.2 begins.
    return { .iOriginalPos = ToInt64(dOriginalPos),
             .iOriginalLength = ToInt64(dOriginalLength),
             .iWarpPos = iWarp,
             .iWarpLength = tMarkerRange::Add(ToInt64(dWarpPos + dWarpLength), -iWarp), // so that ranges still meet
             .bStartAtTransient = bStartAtTransient,
             .bEndAtTransient = bEndAtTransient };
}

tMarkerRange WarpMarkerProvider::PlayedAt(double dPosition, bool bReverse)
{
    static constexpr int64_t kRounding = 2;
    const int64_t iPosition = ToInt64(dPosition);
    const tMarkerRange range = RangeAt(dPosition, bReverse);
    if (range.CheckLocation(iPosition) == 0)
        return range;
    const tMarkerRange before = RangeAt(dPosition - double(kRounding), bReverse);
    const tMarkerRange next = RangeAt(dPosition + double(kRounding), bReverse);
    // If one range ends at 1000 and the next starts at 1002, position 1001 asks at 999 and 1003
    // and finds both. The gap then plays two source frames at original speed.
    const int64_t iEnd = before.WarpEnd(), iGap = tMarkerRange::Add(next.iWarpPos, -iEnd);
    if (before.IsVoid() || iGap < 1 || iGap > kRounding)
        return {};
    const tMarkerRange gap = { before.OriginalEnd() - iGap, iGap, iEnd, iGap, false, false, before.pManipulator };
    return gap.CheckLocation(iPosition) == 0 ? gap : tMarkerRange{};
}

unsigned WarpMarkerProvider::RestLength(double dPosition, bool bReverse)
{
    // Halves the stretch until its last frame is silent. With a long range 20 frames ahead, 63 and
    // 31 fall into it and 15 does not: the answer is 16.
    unsigned n = 64;
    while (n > 1 && !PlayedAt(dPosition + double(n - 1), bReverse).IsVoid())
        n /= 2;
    return n;
}

bool CWarpMarkerChecker::SetAndCheckNewMarker(tMarkerRange& range, bool bCorrect, bool* pSameWarp)
{
    const bool bNew = !range.SamePositions(m_Current);
    if (bNew) {
        m_bPhaseLock = false;
        if (m_bDebugOutput)
            Print(range);
        if (pSameWarp && range.iWarpPos == m_Current.iWarpPos && range.iWarpLength == m_Current.iWarpLength &&
            range.iWarpLength == range.iOriginalLength)
            *pSameWarp = true;
        // Stored before the correction below, so that the same range passed in again is not new.
        // Print needs the older one still in m_Current.
        m_Previous = m_Current;
        m_Current = range;
    }
    if (bCorrect && range.iOriginalPos < 0) {
        const double dFactor =
            range.iOriginalLength > 0 ? double(range.iWarpLength) / double(range.iOriginalLength) : 1.0;
        // The end stays and the start moves to source frame 0 at the same speed: source -100 with
        // length 300 on output 0 to 600 becomes 0 with length 200 on 200 to 600. Each end must be
        // read before its fields change.
        const int64_t iWarpEnd = range.WarpEnd();
        range.iOriginalLength = range.OriginalEnd();
        range.iOriginalPos = 0;
        range.iWarpLength = ToInt64(dFactor * double(range.iOriginalLength));
        range.iWarpPos = tMarkerRange::Add(iWarpEnd, -range.iWarpLength);
    }
    return bNew;
}

bool CWarpMarkerChecker::SetPhaseLock()
{
    const bool bFirst = !m_bPhaseLock;
    m_bPhaseLock = true;
    return bFirst;
}

void CWarpMarkerChecker::SetExtraText(char const* pText) { utf8_strlcpy(m_acText, pText, sizeof m_acText); }

void CWarpMarkerChecker::Print(tMarkerRange const& r) const
{
    const struct
    {
        char const* m_pWhat;
        int64_t m_iGap;
    } aGaps[] = { { "OriginalPos", tMarkerRange::Add(m_Current.OriginalEnd(), -r.iOriginalPos) },
                  { "WarpPos", tMarkerRange::Add(m_Current.WarpEnd(), -r.iWarpPos) } };
    for (const auto& gap : aGaps)
        if (gap.m_iGap)
            std::fprintf(stderr, "%s #############\nInconsistency for %s! Diff = %lld\n", m_acText, gap.m_pWhat,
                         (long long)gap.m_iGap);
    std::fprintf(stderr,
                 "%s\nOriginal: Start = %lld, End = %lld,  Length = %lld\n"
                 "Warp:     Start = %lld, End = %lld\nFactor: %f  %s:%s\n",
                 m_acText, (long long)r.iOriginalPos, (long long)r.OriginalEnd(), (long long)r.iOriginalLength,
                 (long long)r.iWarpPos, (long long)r.WarpEnd(), 1.0 / r.StretchFactor(),
                 r.bStartAtTransient ? "<" : "-", r.bEndAtTransient ? ">" : "-");
}
}
