/*
 * Computes the gains with which loudspeakers make a sound seem to come from a given direction.
 * SetSpeakers takes directions, adds virtual points where they leave gaps, and cuts the hull
 * around all points into triangles seen from the listener. GetGains then looks for the triangle
 * around a source, reads three shares from its stored inverse and lets real speakers take over
 * what falls to virtual ones. Real speakers come first in the vertex array, so an index below
 * m_lSpeakers means a real one throughout. Gains refer to the speakers set last.
 */
#include "effects/panning/VBAP.h"

inline namespace vxdsp {

using namespace SpatialPosition;

static constexpr double kFlat = 0.01; // points so near to a plane count as in it
// Smaller shares, more than 100 dB down, are dropped. FillFaces also uses it as the least distance
// between a face and the listener.
static constexpr double kAudible = 1e-5;

static Cartesian Unit(Cartesian const& p) { return (1.0 / p.Length()) * p; }

// Where the line from a point inside the sphere leaves it
static Cartesian OnSphere(Cartesian const& from, Cartesian const& direction)
{
    // Solves |from + t * direction| = 1 for the positive t; direction must have length 1. From 0.5
    // along the direction itself, b is 0.5, the root 1 and t 0.5, which ends at 1. The maximum
    // keeps rounding from making the root's argument negative.
    const double b = Dot(from, direction);
    return from + (std::sqrt(std::max(b * b + 1.0 - Dot(from, from), 0.0)) - b) * direction;
}

void VBAP::SetSpeakers(std::span<Cartesian const> speakers)
{
    m_lSpeakers = m_lVertices = long(std::min(speakers.size(), size_t(kMaxSpeakers)));
    std::copy_n(speakers.begin(), m_lSpeakers, m_aVertices.begin());
    m_lTriangles = 0;
    m_bUsable = m_lSpeakers > 0 && StandApart();
    // Opposite speakers have no usable cross product, which FillLine needs for its normal.
    // GetGains treats them without triangles.
    m_bOpposed = m_lSpeakers == 2 && Dot(At(0), At(1)) < -0.99999;
    if (!m_bUsable || m_lSpeakers < 2 || m_bOpposed)
        return;
    if (m_lSpeakers == 2)
        FillLine();
    else
        FillFaces();
    MakeTriangles();
}

bool VBAP::StandApart() const
{
    // The limit is a cosine, equal to about 0.08 degrees. Speakers nearer than that would give
    // triangles with almost no volume.
    for (int i = 0; i < m_lSpeakers; ++i)
        for (int j = 0; j < i; ++j)
            if (Dot(At(i), At(j)) > 0.999999)
                return false;
    return true;
}

Cartesian VBAP::Mean() const
{
    Cartesian sum{ 0.0, 0.0, 0.0 };
    for (Cartesian const& p : Vertices())
        sum = sum + p;
    return (1.0 / double(m_lVertices)) * sum;
}

void VBAP::AddVirtual(Cartesian const& point, THullFace const* pFace, double dDivisor)
{
    const auto isThere = [&](Cartesian const& p) { return (p - point).Length() < 1e-6; };
    if (m_lVertices == kMaxVertices || std::any_of(Vertices().begin(), Vertices().end(), isThere))
        return;
    // Virtual points use the same index in both arrays. The face is emptied first because the
    // entry may still hold one from earlier speakers, and a face without corners means that all
    // speakers share.
    TVirtual& v = m_aVirtual[m_lVertices];
    v.m_Face.m_lCorners = 0;
    if (pFace)
        v.m_Face = *pFace;
    v.m_dDivisor = dDivisor;
    m_aVertices[m_lVertices++] = point;
}

// Two speakers: adds virtual ones on the opposite side, one above and one below the plane of speakers and listener
void VBAP::FillLine()
{
    // Speakers 30 degrees left and right have their mean 0.866 in front, so both points go 0.866
    // behind and 0.5 above and below. The listener is then enclosed.
    const Cartesian behind = -1.0 * Mean(), normal = Unit(Cross(At(0), At(1)));
    AddVirtual(OnSphere(behind, -1.0 * normal));
    AddVirtual(OnSphere(behind, normal));
}

// All speakers in one plane: adds a virtual one on either side
void VBAP::FillPlane(THullFace const& plane)
{
    if (std::abs(Dot(plane.m_Normal, plane.m_Center)) > kFlat) { // above or below the listener
        const Cartesian center = Unit(plane.m_Center);
        AddVirtual(-1.0 * center);
        AddVirtual(center);
        return;
    }
    // Averages the triangles of a fan from the first corner, weighted by area. d is twice the
    // area, which cancels out in the division by dArea. For a square around the listener the
    // centroid is 0, so the virtual speakers stand straight above and below.
    Cartesian centroid{ 0.0, 0.0, 0.0 }; // of the area between them
    double dArea = 0.0;
    Cartesian const& first = At(plane.m_aiCorners[0]);
    for (size_t i = 2; i < size_t(plane.m_lCorners); ++i) {
        Cartesian const &a = At(plane.m_aiCorners[i - 1]), &b = At(plane.m_aiCorners[i]);
        const double d = Cross(a - first, b - first).Length();
        centroid = centroid + (d / 3.0) * (first + a + b);
        dArea += d;
    }
    const Cartesian behind = (-1.0 / dArea) * centroid;
    AddVirtual(OnSphere(behind, -1.0 * plane.m_Normal));
    AddVirtual(OnSphere(behind, plane.m_Normal));
}

// Faces between more than three speakers get a virtual one in their middle
void VBAP::FillFaces()
{
    // Keeps its length while AddVirtual appends points, so the walk below sees real speakers only.
    const std::span<Cartesian const> real = Vertices();
    bool bAround = true, bPlane = false;
    ForEachHullFace(real, [&](THullFace const& face) {
        const double dDistance = Dot(face.m_Normal, face.m_Center);
        if (face.m_lCorners == m_lSpeakers && !bPlane) {
            bPlane = true;
            FillPlane(face);
        } else if (face.m_lCorners > 3) {
            // A negative distance means that the listener lies beyond the face. The centre then
            // points away from the outer side, and the sign turns it round.
            if (std::abs(dDistance) > kAudible)
                AddVirtual((dDistance < 0.0 ? -1.0 : 1.0) * Unit(face.m_Center), &face, face.m_Center.Length());
            else
                AddVirtual(OnSphere(face.m_Center, face.m_Normal), &face);
        } else if (dDistance <= 0.0) {
            bAround = false;
        }
    });
    if (!bPlane && !bAround)
        CloseAround();
}

// If all speakers stand on one side of the listener: adds a virtual one on the other side
void VBAP::CloseAround()
{
    const Cartesian mean = Mean(), opposite = -1.0 * Unit(mean);
    // Without other virtual points the one opposite goes to all speakers. Otherwise it is tied to
    // the nearest triangle; a larger face already got a point in FillFaces.
    if (m_lVertices == m_lSpeakers)
        return AddVirtual(opposite);
    THullFace nearest;
    double dNearest = 1e9;
    ForEachHullFace({ m_aVertices.data(), size_t(m_lSpeakers) }, [&](THullFace const& face) {
        if (const double d = (face.m_Center - opposite).Length(); d < dNearest) {
            dNearest = d;
            nearest = face;
        }
    });
    if (nearest.m_lCorners != 3)
        return;
    const Cartesian inner = OnSphere(nearest.m_Center, -1.0 * nearest.m_Normal),
                    outer = OnSphere(nearest.m_Center, nearest.m_Normal);
    AddVirtual((outer - mean).Length() > (inner - mean).Length() ? outer : inner, &nearest);
}

void VBAP::MakeTriangles()
{
    ForEachHullFace(Vertices(), [this](THullFace const& face) {
        // A fan: corners 0, 1, 2, 3 become the triangles 0, 1, 2 and 0, 2, 3.
        for (size_t i = 2; i < size_t(face.m_lCorners); ++i)
            AddTriangle(face.m_aiCorners[0], face.m_aiCorners[i - 1], face.m_aiCorners[i]);
    });
    TurnVirtualEdges();
}

void VBAP::AddTriangle(int a, int b, int c)
{
    if (m_lTriangles < long(m_aTriangles.size()) && SetTriangle(m_aTriangles[m_lTriangles], a, b, c))
        ++m_lTriangles;
}

// False: the listener isn't on the triangle's inner side
bool VBAP::SetTriangle(TTriangle& triangle, int a, int b, int c) const
{
    // The three cross products over the volume are the rows of the inverse of the matrix of
    // corners. The first gives 1 with corner a and 0 with b and c, so a source exactly at a gets
    // the shares 1, 0, 0.
    const double dVolume = Volume(At(a), At(b), At(c));
    if (dVolume < 1e-7)
        return false;
    triangle = { { a, b, c },
                 { (1.0 / dVolume) * Cross(At(b), At(c)), (1.0 / dVolume) * Cross(At(c), At(a)),
                   (1.0 / dVolume) * Cross(At(a), At(b)) } };
    return true;
}

// Where two triangles with one real speaker each share an edge between virtual ones, the edge is turned to run between
// the real ones, if possible
void VBAP::TurnVirtualEdges()
{
    struct TEdge
    {
        int m_iReal, m_iVirtual1, m_iVirtual2; // in the triangle's order
    };
    const auto find = [this](TTriangle const& t, TEdge& edge) {
        const auto isReal = [this](int i) { return i < m_lSpeakers; };
        const auto p = std::find_if(t.m_aiVertices.begin(), t.m_aiVertices.end(), isReal);
        if (std::count_if(t.m_aiVertices.begin(), t.m_aiVertices.end(), isReal) != 1)
            return false;
        const auto i = size_t(p - t.m_aiVertices.begin());
        edge = { *p, t.m_aiVertices[(i + 1) % 3], t.m_aiVertices[(i + 2) % 3] };
        return true;
    };
    TEdge edge, other;
    for (long i = 0; i < m_lTriangles; ++i)
        for (long j = i + 1; j < m_lTriangles && find(m_aTriangles[i], edge); ++j) {
            // Neighbours run along their common edge in opposite directions, hence the crossed
            // comparison.
            if (!find(m_aTriangles[j], other) || other.m_iVirtual1 != edge.m_iVirtual2 ||
                other.m_iVirtual2 != edge.m_iVirtual1)
                continue;
            TTriangle first, second;
            if (SetTriangle(first, edge.m_iReal, edge.m_iVirtual1, other.m_iReal) &&
                SetTriangle(second, other.m_iReal, edge.m_iVirtual2, edge.m_iReal)) {
                // Written only when both new triangles are valid. Triangle i now has two real
                // corners, so find fails in the loop condition and the search goes on with the
                // next i.
                m_aTriangles[i] = first;
                m_aTriangles[j] = second;
            }
        }
}

VBAP::TTriangle const* VBAP::FindTriangle(Cartesian const& direction, double* pShares) const
{
    // The small negative start lets a source on an edge match in spite of rounding. Among several
    // candidates the one with the greatest least share wins.
    double dBest = -1e-3;
    TTriangle const* pBest = nullptr;
    for (long i = 0; i < m_lTriangles; ++i) {
        TTriangle const& t = m_aTriangles[i];
        const double a[3] = { Dot(t.m_aInverse[0], direction), Dot(t.m_aInverse[1], direction),
                              Dot(t.m_aInverse[2], direction) };
        const double dLeast = std::min({ a[0], a[1], a[2] });
        if (dLeast <= dBest)
            continue;
        dBest = dLeast;
        pBest = &t;
        std::copy_n(a, 3, pShares);
    }
    return pBest;
}

bool VBAP::GetGains(Cartesian const& source, float* pfGains) const
{
    const double dDistance = source.Length();
    if (!m_bUsable || !(dDistance > 0.0))
        return false;
    const Cartesian direction = (1.0 / dDistance) * source;
    double aGains[kMaxVertices] = {}, aShares[3];
    if (m_lSpeakers == 1) {
        aGains[0] = 1.0;
    } else if (m_bOpposed) {
        // Beside the two speakers the cosine is 0 and both get 0.707; at one of them they get 1
        // and 0.
        for (int i = 0; i < 2; ++i)
            aGains[i] = std::sqrt(std::max(0.5 * (1.0 + Dot(direction, At(i))), 0.0));
    } else {
        TTriangle const* const pTriangle = FindTriangle(direction, aShares);
        if (!pTriangle)
            return false;
        const double dPower = std::sqrt(aShares[0] * aShares[0] + aShares[1] * aShares[1] + aShares[2] * aShares[2]);
        for (size_t i = 0; i < 3; ++i)
            if (const double d = aShares[i] / dPower; d >= kAudible)
                aGains[pTriangle->m_aiVertices[i]] = d;
        PassOn(aGains + m_lSpeakers, aGains);
    }
    double dPower = 0.0;
    for (long i = 0; i < m_lSpeakers; ++i)
        dPower += aGains[i] * aGains[i];
    if (!(dPower > 0.0))
        return false;
    for (long i = 0; i < m_lSpeakers; ++i)
        pfGains[i] = float(aGains[i] / std::sqrt(dPower));
    return true;
}

// Virtual speakers of a face give their share to its corners. The others add the same gain to all speakers, so much
// that the power becomes 1.
void VBAP::PassOn(double const* pVirtual, double* pGains) const
{
    bool bToAll = false;
    for (long v = m_lSpeakers; v < m_lVertices; ++v) {
        const double dShare = pVirtual[v - m_lSpeakers];
        if (dShare == 0.0)
            continue;
        TVirtual const& virtualSpeaker = m_aVirtual[v];
        // With four corners and a divisor of 0.8, each corner receives 0.3125 of the share. The
        // divisor makes up for a face centre that lies nearer than the sphere.
        for (int i : virtualSpeaker.m_Face.Corners())
            pGains[i] += dShare / double(virtualSpeaker.m_Face.m_lCorners) / virtualSpeaker.m_dDivisor;
        bToAll |= virtualSpeaker.m_Face.m_lCorners == 0;
    }
    if (!bToAll)
        return;
    double dSum = 0.0, dPower = 0.0;
    for (long i = 0; i < m_lSpeakers; ++i) {
        dSum += pGains[i];
        dPower += pGains[i] * pGains[i];
    }
    // The positive solution of n * x * x + 2 * dSum * x + dPower = 1. With four speakers and
    // nothing but a virtual share, x is sqrt(4) / 4 = 0.5, and four squares of 0.25 add up to 1.
    const double n = double(m_lSpeakers), dMore = (std::sqrt(dSum * dSum + n * (1.0 - dPower)) - dSum) / n;
    for (long i = 0; i < m_lSpeakers; ++i)
        pGains[i] += dMore;
}
}
