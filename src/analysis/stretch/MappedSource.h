#pragma once
#include "analysis/stretch/WarpMarkers.h"

class CAudioDataProvider;

// Reads the source as a time map plays it, for engines that need frames or grains around a position. Where the map
// continues elsewhere in the source, as at the end of a loop, so does the sound that is read, with a short fade. Apart
// from that, a frame contains nothing that isn't played.
class CMappedSource
{
public:
    void SetSource(CAudioDataProvider* pSource) { m_pSource = pSource; }
    CAudioDataProvider* Source() const { return m_pSource; }
    void SetMap(WarpMarkerProvider* pMap) { m_pMap = pMap; }
    void Reset();

    // The range at a position of the output; positions only grow until the next reset. If it is void, Read goes on with
    // the range before.
    tMarkerRange Enter(double dPosition);
    // Reads around the range entered last. Answers a transient that the source reports, or -1.
    int64_t Read(float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames) const;
    // Converts positions of that range: Unrolled counts as if the source had been played in one go
    int64_t Unrolled(int64_t iStart) const { return iStart + m_iShift; }
    int64_t Rolled(int64_t iUnrolled) const { return iUnrolled - m_iShift; }

private:
    static constexpr unsigned kMaxChannels = 128;

    int64_t ReadPiece(float** ppTo, unsigned uChannels, unsigned uAt, int64_t iStart, unsigned uFrames) const;
    int64_t FadeLength() const;
    void FadeAtJump(float** ppTo, unsigned uChannels, unsigned uFrames, int64_t iJump, tMarkerRange const& before,
                    tMarkerRange const& range) const;

    CAudioDataProvider* m_pSource = nullptr;
    WarpMarkerProvider* m_pMap = nullptr;
    tMarkerRange m_Range, m_Before; // m_Before ends where m_Range begins; void: there is none
    int64_t m_iShift = 0;
};
