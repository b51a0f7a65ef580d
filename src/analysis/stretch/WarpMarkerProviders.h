#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/BoundedList.h"
#include <vector>

// The output is the source
class WarpMarkerProvider_Dummy : public WarpMarkerProvider
{
public:
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;
};

// A map that is built while it is used, from transients as they come and the current factor. All on one thread.
class CRealTimeWarpMarkerProvider : public WarpMarkerProvider
{
public:
    void Reset(long lLength); // forgets the transients; the stretch factor stays
    void SetOriginalTransientPosition(long lPosition);
    void SetStretchFactorAtPosition(double dFactor, long lPosition); // the map has no jump at lPosition
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;

private:
    static constexpr size_t kMaxRanges = 5;

    TBoundedList<tMarkerRange, kMaxRanges + 1> m_Ranges;
    double m_dStretchFactor = 1.0;
    int64_t m_iLastTransient = -1;
    double m_dOriginalAnchor = 0.0, m_dWarpAnchor = 0.0; // where the factor was set; used until there is a transient
};

// A fixed map: each part between two transients is stretched by one factor. Answers the number of the range.
class CQuillonLoopHQWarpMarkerProvider : public WarpMarkerProvider
{
public:
    CQuillonLoopHQWarpMarkerProvider() = default;
    CQuillonLoopHQWarpMarkerProvider(std::vector<long> const& vTransients, double dFactor)
    {
        SetTransientsAndFactor(vTransients, dFactor);
    }
    void SetTransientsAndFactor(std::vector<long> const& vTransients, double dFactor); // at least two transients
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;
    double Factor() const { return m_dFactor; }

private:
    std::vector<tMarkerRange> m_vRanges;
    double m_dFactor = 1.0;
};
