#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/BoundedList.h"
#include <vector>

inline namespace vxdsp {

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
    CRealTimeWarpMarkerProvider() { m_Tempi.push_back({}); }
    // Positions start at 0 again, without transients; the last stretch factor stays. lLength has no effect.
    void Reset(long lLength);
    void SetOriginalTransientPosition(long lPosition);
    // From lPosition on, without a jump there. Once there are transients, it has to be what plays now.
    void SetStretchFactorAtPosition(double dFactor, long lPosition);
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;

private:
    static constexpr size_t kMaxRanges = 5;
    static constexpr double kOpen = 1e9; // frames of the source: the length of a range whose end is not known yet

    struct TTempo // a part of the output with one factor
    {
        double m_dOriginal = 0.0; // its start
        int64_t m_iWarp = 0;
        double m_dFactor = 1.0;
    };
    tMarkerRange Part(TTempo const& tempo) const;
    void Append(int64_t iOriginalLength, bool bTransients);

    TBoundedList<tMarkerRange, kMaxRanges + 1> m_Ranges; // once there is a transient
    double m_dStretchFactor = 1.0;
    int64_t m_iLastTransient = -1;
    TBoundedList<TTempo, 256> m_Tempi; // in order; their places are used until there is a transient
};

// A fixed map: each part between two transients is stretched by one factor. Behind the last one, the source plays as it
// is. Answers the number of the range.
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
    static constexpr int64_t kLastLength = 100000; // of the ranges behind the last transient

    std::vector<tMarkerRange> m_vRanges;
    double m_dFactor = 1.0;
};
}
