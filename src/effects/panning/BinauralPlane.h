#pragma once
#include "effects/panning/SpatialPosition.h"

inline namespace vxdsp {

// Where sources can be: on a disk around the head, which may be raised and tilted, or on a sphere
struct TBinauralPlane
{
    bool m_bSphere = false;
    float m_fSize = 1.5f;   // metres from the middle to the edge
    float m_fOffset = 0.0f; // metres above the ears; offset and tilt only apply to the disk
    float m_fTilt = 0.0f;   // degrees
    float m_fTiltDirection = 0.0f;

    // fAngle: degrees from the front. fRadius: 0 to 1; on the sphere from straight above down to 20 degrees below the
    // ears.
    SpatialPosition::Polar At(float fAngle, float fRadius) const;
    bool operator==(TBinauralPlane const&) const = default;
};

// A source as seen from one ear. The responses were measured with all sources equally far from the middle of the head,
// so the direction is that of the point where the line from the ear through the source reaches this distance.
struct TEarView
{
    SpatialPosition::Polar m_Direction;
    float m_fGain = 1.0f;
    float m_fPath = 0.0f; // metres by which the way to the ear is longer than from that point
};
TEarView ViewFromEar(SpatialPosition::Polar const& source, bool bRight, float fMeasuredDistance);
}
