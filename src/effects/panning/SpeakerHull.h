#pragma once
#include "effects/panning/SpatialPosition.h"
#include <algorithm>
#include <array>
#include <span>

inline namespace vxdsp {

// One face of the convex hull of the loudspeakers
struct THullFace
{
    static constexpr long kMaxPoints = 32;
    std::array<int, kMaxPoints> m_aiCorners; // counter-clockwise, seen from outside
    long m_lCorners = 0;
    SpatialPosition::Cartesian m_Normal; // outward, of length 1
    SpatialPosition::Cartesian m_Center; // mean of its corners

    std::span<int const> Corners() const { return { m_aiCorners.data(), size_t(m_lCorners) }; }
};

// Finds the face in the plane of three points; false unless all other points lie on one side of that plane. Every face
// is found once, by the first three of its corners.
inline bool FindHullFace(std::span<SpatialPosition::Cartesian const> points, int i, int j, int k, THullFace& face)
{
    using namespace SpatialPosition;
    static constexpr double kFlat = 1e-4;
    Cartesian normal = Cross(points[j] - points[i], points[k] - points[i]);
    const double dLength = normal.Length();
    if (dLength < 1e-9)
        return false;
    normal = (1.0 / dLength) * normal;
    const double dPlane = Dot(normal, points[i]);
    bool bAbove = false, bBelow = false;
    face.m_lCorners = 0;
    for (int n = 0; n < int(points.size()); ++n) {
        const double d = n == i || n == j || n == k ? 0.0 : Dot(normal, points[n]) - dPlane;
        bAbove |= d > kFlat;
        bBelow |= d < -kFlat;
        if (bAbove && bBelow)
            return false;
        if (std::abs(d) > kFlat)
            continue;
        if (n < k && n != i && n != j)
            return false;
        face.m_aiCorners[face.m_lCorners++] = n;
    }
    face.m_Normal = bAbove ? -1.0 * normal : normal;
    face.m_Center = { 0.0, 0.0, 0.0 };
    for (int n : face.Corners())
        face.m_Center = face.m_Center + (1.0 / double(face.m_lCorners)) * points[n];

    const Cartesian right = points[i] - face.m_Center, up = Cross(face.m_Normal, right);
    struct TCorner
    {
        double m_dAngle;
        int m_iPoint;
    };
    std::array<TCorner, THullFace::kMaxPoints> aCorners; // computed once, because rounding may differ the next time
    const auto pEnd = std::transform(face.Corners().begin(), face.Corners().end(), aCorners.begin(), [&](int n) {
        const Cartesian p = points[n] - face.m_Center;
        return TCorner{ std::atan2(Dot(p, up), Dot(p, right)), n };
    });
    std::sort(aCorners.begin(), pEnd, [](TCorner const& a, TCorner const& b) { return a.m_dAngle < b.m_dAngle; });
    std::transform(aCorners.begin(), pEnd, face.m_aiCorners.begin(), [](TCorner const& c) { return c.m_iPoint; });
    return true;
}

// Calls visit(face) for every face; a single one, with all points, when they lie in one plane. At most kMaxPoints.
template <class F> void ForEachHullFace(std::span<SpatialPosition::Cartesian const> points, F&& visit)
{
    THullFace face;
    const int n = int(points.size());
    for (int i = 0; i < n; ++i)
        for (int j = i + 1; j < n; ++j)
            for (int k = j + 1; k < n; ++k)
                if (FindHullFace(points, i, j, k, face))
                    visit(face);
}
}
