#pragma once
#include "effects/panning/VBAP.h"

inline namespace vxdsp {

// Gains for a source anywhere between loudspeakers all around. In the middle every speaker plays, by its distance; on
// the sphere only those next to the source, or with bDistanceOnly still all. Speakers may be set on the audio thread.
class CSpatialPanning
{
public:
    void SetSpeakers(std::span<SpatialPosition::Cartesian const> speakers, bool bDistanceOnly);
    void GetGains(SpatialPosition::Cartesian const& source, float* pfGains) const; // one a speaker
    long NumSpeakers() const { return m_lSpeakers; }

private:
    void GetDistanceGains(SpatialPosition::Cartesian const& source, float* pfGains) const;

    std::array<SpatialPosition::Cartesian, VBAP::kMaxSpeakers> m_aSpeakers;
    long m_lSpeakers = 0;
    bool m_bDistanceOnly = false;
    VBAP m_VBAP;
};
}
