#pragma once
#include <cmath>

inline namespace vxdsp {

// Places seen from the listener. Loudspeakers stand at distance 1.
namespace SpatialPosition {
struct Cartesian
{
    double x = 0.0, y = 1.0, z = 0.0; // to the right, to the front, up
    double Length() const { return std::sqrt(x * x + y * y + z * z); }
};
inline Cartesian operator+(Cartesian const& a, Cartesian const& b) { return { a.x + b.x, a.y + b.y, a.z + b.z }; }
inline Cartesian operator-(Cartesian const& a, Cartesian const& b) { return { a.x - b.x, a.y - b.y, a.z - b.z }; }
inline Cartesian operator*(double s, Cartesian const& a) { return { s * a.x, s * a.y, s * a.z }; }
inline double Dot(Cartesian const& a, Cartesian const& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Cartesian Cross(Cartesian const& a, Cartesian const& b)
{
    return { a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x };
}
// Six times the volume of the tetrahedron that three points form with the listener
inline double Volume(Cartesian const& a, Cartesian const& b, Cartesian const& c) { return Dot(a, Cross(b, c)); }

struct Polar
{
    float m_fAzimuth = 0.0f, m_fElevation = 0.0f; // degrees: to the right, up
    float m_fDistance = 1.0f;

    Cartesian ToCartesian() const
    {
        const double a = m_fAzimuth * M_PI / 180.0, e = m_fElevation * M_PI / 180.0, r = m_fDistance;
        return { r * std::cos(e) * std::sin(a), r * std::cos(e) * std::cos(a), r * std::sin(e) };
    }
};
}
}
