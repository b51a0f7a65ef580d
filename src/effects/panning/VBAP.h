#pragma once
#include "effects/panning/SpeakerHull.h"

inline namespace vxdsp {

// Vector-base amplitude panning: a source plays on the three loudspeakers around it. Where the real ones leave a large
// gap, virtual ones fill it and pass their share on to the real ones. Nothing allocates, so speakers may be set on the
// audio thread.
class VBAP
{
public:
    static constexpr long kMaxSpeakers = 15;

    void SetSpeakers(std::span<SpatialPosition::Cartesian const> speakers); // at distance 1
    // One gain a speaker, their squares add up to 1. False, with nothing written: there are no gains, because two
    // speakers stand in one place, say, or the source has no direction.
    bool GetGains(SpatialPosition::Cartesian const& source, float* pfGains) const;

private:
    using Cartesian = SpatialPosition::Cartesian;

    static constexpr long kMaxVertices = THullFace::kMaxPoints;
    struct TVirtual
    {
        THullFace m_Face; // its corners are the speakers that take the share; without corners all do
        double m_dDivisor = 1.0;
    };
    struct TTriangle
    {
        std::array<int, 3> m_aiVertices;
        Cartesian m_aInverse[3]; // the dot product of a source with each is its share in that vertex
    };

    std::span<Cartesian const> Vertices() const { return { m_aVertices.data(), size_t(m_lVertices) }; }
    Cartesian const& At(int i) const { return m_aVertices[i]; }
    Cartesian Mean() const;
    bool StandApart() const;
    void AddVirtual(Cartesian const& point, THullFace const* pFace = nullptr, double dDivisor = 1.0);
    void FillPlane(THullFace const& plane);
    void FillLine();
    void FillFaces();
    void CloseAround();
    void MakeTriangles();
    void AddTriangle(int a, int b, int c);
    bool SetTriangle(TTriangle& triangle, int a, int b, int c) const;
    void TurnVirtualEdges();
    TTriangle const* FindTriangle(Cartesian const& direction, double* pShares) const;
    void PassOn(double const* pVirtual, double* pGains) const;

    std::array<Cartesian, kMaxVertices> m_aVertices; // the real speakers, then the virtual ones
    long m_lSpeakers = 0, m_lVertices = 0;
    std::array<TVirtual, kMaxVertices> m_aVirtual;
    std::array<TTriangle, 2 * kMaxVertices> m_aTriangles;
    long m_lTriangles = 0;
    bool m_bUsable = false, m_bOpposed = false; // m_bOpposed: two speakers with the listener between them
};
}
