#pragma once
#include <cmath>
#include <cstdint>
#include <limits>

inline namespace vxdsp {

class CPliantManipulator;

// A part of the time map that plays at one speed: where it lies in the source, and where in the output. Positions in
// frames.
struct tMarkerRange
{
    static constexpr int64_t kEndless = std::numeric_limits<int64_t>::max();

    int64_t iOriginalPos = 0, iOriginalLength = 0; // in the source
    int64_t iWarpPos = 0, iWarpLength = 0;         // in the output
    bool bStartAtTransient = true, bEndAtTransient = true;
    CPliantManipulator* pManipulator = nullptr; // the note edits in it, or none

    bool IsVoid() const { return iOriginalLength <= 0 || iWarpLength <= 0; }
    int64_t OriginalEnd() const { return Add(iOriginalPos, iOriginalLength); }
    int64_t WarpEnd() const { return Add(iWarpPos, iWarpLength); }
    int CheckLocation(int64_t iWarp) const { return iWarp < iWarpPos ? -1 : iWarp < WarpEnd() ? 0 : 1; }
    // Source frames for each frame of the output
    double StretchFactor() const { return iWarpLength ? double(iOriginalLength) / double(iWarpLength) : 1.0; }
    double OriginalPosForWarpPos(double d) const
    {
        return double(iOriginalPos) + (d - double(iWarpPos)) * StretchFactor();
    }
    double WarpPosForOriginalPos(double d) const
    {
        return (d - double(iOriginalPos)) / StretchFactor() + double(iWarpPos);
    }
    // True: there both play the same place. Maps round, and engines hide such a small step.
    bool SamePlace(tMarkerRange const& r, double dWarp) const
    {
        return std::abs(OriginalPosForWarpPos(dWarp) - r.OriginalPosForWarpPos(dWarp)) < 50.0;
    }
    // What is left of it from iWarp on, if it begins before
    tMarkerRange CutBefore(int64_t iWarp) const;
    double TimeModFactor() const;                      // the ratio by which note edits transpose the range
    CPliantManipulator const& ConcretePlianty() const; // one that changes nothing where there are no edits

    static int64_t Add(int64_t a, int64_t b) // saturates, for endless ranges
    {
        int64_t iSum;
        return __builtin_add_overflow(a, b, &iSum) ? (a > 0 ? kEndless : -kEndless) : iSum;
    }
    bool SamePositions(tMarkerRange const& r) const
    {
        return iOriginalPos == r.iOriginalPos && iOriginalLength == r.iOriginalLength && iWarpPos == r.iWarpPos &&
               iWarpLength == r.iWarpLength;
    }
};
using CElasticMarker = tMarkerRange;

// The same with fractions of frames
struct tDblMarkerRange
{
    double dOriginalPos = 0.0, dOriginalLength = 0.0, dWarpPos = 0.0, dWarpLength = 0.0;
    bool bStartAtTransient = true, bEndAtTransient = true;

    tMarkerRange Whole() const; // towards 0
};

// The map. Positions go on growing when a region repeats: its repetitions are ranges of their own. Where ranges
// overlap, answer the earlier one up to its end: then what is left of the next one plays.
class WarpMarkerProvider
{
public:
    virtual ~WarpMarkerProvider() = default;
    // Fills in the range at a position of the output; it may write some fields only, or none: pass an empty one. With
    // bReverse some play the source backwards. The answer has no meaning, unless a subclass says so.
    virtual long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) = 0;
    virtual int wrappedPosition(int iPosition) { return iPosition; }

    tMarkerRange RangeAt(double dPosition, bool bReverse = false)
    {
        tMarkerRange range;
        FillRangesForPosition(&range, dPosition, bReverse);
        return range;
    }
    // The range that plays there, or a void one in a rest, where RangeAt may answer the next range. A gap of one or two
    // frames is no rest, but comes from hosts that round starts and lengths: the last frames before it play again.
    tMarkerRange PlayedAt(double dPosition, bool bReverse = false);
    // In a rest: how many frames to leave silent before asking again, at most 64
    unsigned RestLength(double dPosition, bool bReverse = false);
};

// Detects new ranges, and corrects those that begin before the source
class CWarpMarkerChecker
{
public:
    void Reset() { m_Current = { .iOriginalPos = 0 }; }
    bool IsVoid() const { return m_Current.SamePositions({}); }
    // True: another range than the last one. pSameWarp: set if it has the same place in the output and is unstretched.
    bool SetAndCheckNewMarker(tMarkerRange& range, bool bCorrect, bool* pSameWarp = nullptr);
    tMarkerRange const& PreviousMarker() const { return m_Previous; }
    bool SetPhaseLock(); // true once for each range

    // For developers: prints each new range, and gaps between them, to standard error
    void EnableDebugOutput(bool bOn) { m_bDebugOutput = bOn; }
    void SetExtraText(char const* pText);
    char const* ExtraText() const { return m_acText; }

private:
    void Print(tMarkerRange const& range) const;

    char m_acText[32] = "WarpMarkerCheck: ";
    bool m_bDebugOutput = false, m_bPhaseLock = false;
    tMarkerRange m_Current, m_Previous;
};
}
