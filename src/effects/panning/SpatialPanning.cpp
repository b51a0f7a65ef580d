/*
 * Blends gains by distance with gains by direction. GetGains fills in the distance gains first, so
 * they remain as the result when m_VBAP is not wanted or returns false. SetSpeakers has to come
 * before, as it provides the speakers for both.
 */
#include "effects/panning/SpatialPanning.h"

inline namespace vxdsp {

void CSpatialPanning::SetSpeakers(std::span<SpatialPosition::Cartesian const> speakers, bool bDistanceOnly)
{
    m_lSpeakers = long(std::min(speakers.size(), m_aSpeakers.size()));
    std::copy_n(speakers.begin(), m_lSpeakers, m_aSpeakers.begin());
    m_bDistanceOnly = bDistanceOnly;
    if (!bDistanceOnly)
        m_VBAP.SetSpeakers(speakers);
}

void CSpatialPanning::GetDistanceGains(SpatialPosition::Cartesian const& source, float* pfGains) const
{
    const SpatialPosition::Cartesian inside = 0.6075 * source; // a source never reaches a speaker
    double dPower = 0.0;
    for (long i = 0; i < m_lSpeakers; ++i) {
        // Half the distance gives 16 times the gain, before the loop below brings the sum of
        // squares to 1.
        const double d = (m_aSpeakers[i] - inside).Length() + 0.0001, dGain = 1.0 / (d * d * d * d);
        pfGains[i] = float(dGain);
        dPower += dGain * dGain;
    }
    for (long i = 0; i < m_lSpeakers; ++i)
        pfGains[i] = float(pfGains[i] / std::sqrt(dPower));
}

void CSpatialPanning::GetGains(SpatialPosition::Cartesian const& source, float* pfGains) const
{
    GetDistanceGains(source, pfGains);
    float aOnSphere[VBAP::kMaxSpeakers];
    if (m_bDistanceOnly || !m_VBAP.GetGains(source, aOnSphere))
        return;
    // At radius 0.5 both sets count half; from 1 on only the direction counts.
    const float fShare = float(std::min(source.Length(), 1.0));
    for (long i = 0; i < m_lSpeakers; ++i)
        pfGains[i] += fShare * (aOnSphere[i] - pfGains[i]);
}
}
