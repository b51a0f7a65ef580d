#pragma once
#include "analysis/stretch/WarpMarkers.h"

inline namespace vxdsp {

struct TLoopFile;

// Where a player begins. Places are frames of the file.
struct TPlaybackStart
{
    double m_dEntry = 0.0;    // in a slice; the player's time counts from there
    double m_dPosition = 0.0; // the first frame that is heard, not before the entry
    long m_lLead = 0;         // if not 0: begins so many frames of the output earlier,
    double m_dLeadEnd = 0.0;  // with the unstretched sound that leads up to this place
};

// One player's map from its own time to the file: every slice is stretched by the same factor, so that each one falls
// where its beat does
class CPlaybackWarpMarkerProvider2 final : public WarpMarkerProvider
{
public:
    // dSpeed, and dUnstretched for the lead: file frames for each frame of the output. bSlices: for an engine that
    // plays slices.
    void Reset(TLoopFile const& file, TPlaybackStart const& start, double dSpeed, double dUnstretched, bool bSlices);
    double Speed() const { return m_dSpeed; }
    int64_t Start() const { return m_Start.m_lLead ? kEntry - m_Start.m_lLead : PositionOf(m_Start.m_dPosition); }
    int64_t PositionOf(double dSource) const; // in the player's time
    double SliceStart(double dSource) const;  // of the slice that plays there, or the entry into it
    double SliceLength(double dSource) const; // of the whole slice, in frames of the output
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;

private:
    static constexpr int64_t kEntry = 1 << 16; // engines look back from where they begin

    TLoopFile const* m_pFile = nullptr;
    TPlaybackStart m_Start;
    double m_dSpeed = 1.0, m_dUnstretched = 1.0;
    bool m_bSlices = false;
};
}
