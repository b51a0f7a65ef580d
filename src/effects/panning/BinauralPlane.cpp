/*
 * Turns a point on the disk or sphere into a direction, and a source into what one ear gets from
 * it. Both calculate in Cartesian metres around the middle of the head and return degrees through
 * ToPolar.
 */
#include "effects/panning/BinauralPlane.h"
#include <algorithm>

inline namespace vxdsp {

using namespace SpatialPosition;

static constexpr double kEar = 0.1; // metres from the middle of the head

static Polar ToPolar(Cartesian const& p)
{
    return { float(std::atan2(p.x, p.y) * 180.0 / M_PI), float(std::atan2(p.z, std::hypot(p.x, p.y)) * 180.0 / M_PI),
             float(p.Length()) };
}

Polar TBinauralPlane::At(float fAngle, float fRadius) const
{
    if (m_bSphere)
        return { fAngle, 90.0f - 110.0f * fRadius, m_fSize };
    Cartesian p = Polar{ fAngle, 0.0f, m_fSize * fRadius }.ToCartesian();
    if (m_fTilt != 0.0f) { // around a horizontal axis
        const double dTilt = m_fTilt * M_PI / 180.0, dDirection = m_fTiltDirection * M_PI / 180.0;
        // The edge that lies in m_fTiltDirection goes up: with direction 0, a tilt of 30 degrees
        // and a size of 1.5 m, the front edge rises to 0.75 m.
        const Cartesian axis = { std::cos(dDirection), -std::sin(dDirection), 0.0 };
        p = std::cos(dTilt) * p + std::sin(dTilt) * Cross(axis, p) + (1.0 - std::cos(dTilt)) * Dot(axis, p) * axis;
    }
    p.z += m_fOffset;
    Polar place = ToPolar(p);
    // Above, below or in the middle of the head x and y are 0 and give no azimuth, so the
    // requested one stays.
    if (fRadius == 0.0f)
        place.m_fAzimuth = fAngle;
    return place;
}

TEarView ViewFromEar(Polar const& source, bool bRight, float fMeasuredDistance)
{
    const Cartesian ear = { bRight ? kEar : -kEar, 0.0, 0.0 };
    Cartesian way = source.ToCartesian() - ear;
    if (way.Length() < 0.001) // the source is in the ear
        way = 0.01 * ear;
    // Prolongs or shortens the way until it ends on the sphere of the measured sources
    const double a = Dot(way, way), b = Dot(ear, way), c = kEar * kEar - fMeasuredDistance * fMeasuredDistance;
    // The larger root of |ear + s * way| = fMeasuredDistance. For the right ear, a source 1.1 m to
    // the right and 2 m measured, way is 1 m long and s is 1.9: a gain of 1.9 and a path of -0.9
    // m.
    const double dScale = (std::sqrt(std::max(b * b - a * c, 0.0)) - b) / a;
    TEarView view;
    view.m_Direction = ToPolar(ear + dScale * way);
    view.m_fGain = float(std::min(dScale, 10.0));
    view.m_fPath = float((1.0 - dScale) * way.Length());
    return view;
}
}
