#pragma once
#include "effects/panning/SpatialPosition.h"

// Where sources can be: on a disk around the head, which may be raised and tilted, or on a sphere
struct TBinauralPlane
{
    bool m_bSphere = false;
    float m_fSize = 1.5f;   // metres from the middle to the edge
    float m_fOffset = 0.0f; // metres above the ears; this and the tilt are the disk's alone
    float m_fTilt = 0.0f;   // degrees
    float m_fTiltDirection = 0.0f;

    // fAngle from the front, fRadius 0 to 1: on the sphere from above down to 20 degrees below the ears
    SpatialPosition::Polar At(float fAngle, float fRadius) const;
    bool operator==(TBinauralPlane const&) const = default;
};

// A source as one ear hears it: from the direction in which it sees it, in terms of responses that were measured with
// all sources equally far from the middle of the head
struct TEarView
{
    SpatialPosition::Polar m_Direction;
    float m_fGain = 1.0f;
    float m_fPath = 0.0f; // metres that the sound comes further than from the measured place
};
TEarView ViewFromEar(SpatialPosition::Polar const& source, bool bRight, float fMeasuredDistance);
