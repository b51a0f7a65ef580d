/*
 * Does the arithmetic of a single slice: its offset, the bending of its way and its volume
 * envelope.
 */
#include "effects/remix/slicer/Slice.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace Chopshop {

// Input times are floats: a third isn't exact
double Slice::Offset() const
{
    const double d = double(m_fInputTimeStart) - m_dOutputTime;
    return std::abs(d) < 1e-6 ? 0.0 : d;
}

bool Slice::StartsAs(Slice const& other) const
{
    return m_dOutputTime == other.m_dOutputTime && m_fInputTimeStart == other.m_fInputTimeStart &&
           m_iRepetitions == other.m_iRepetitions;
}

CBend::CBend(float fCurve)
{
    // A curve of 0.5 gives k = 0.5 * 10 = 5, which bends 0.5 to 0.5 * 6 / 3.5 = 0.857; -0.5 gives
    // -5/6, which takes 0.857 back to 0.5.
    const double c = std::clamp(double(fCurve), -1.0, 1.0), k = std::abs(c) * std::pow(100.0, std::abs(c));
    m_dK = c < 0.0 ? -k / (k + 1.0) : k;
}

CVolumeEnvelope::CVolumeEnvelope(Slice const& slice, double dLength)
    : m_fRise(slice.m_fVolumeSlope * float(dLength)),
      m_fGain(slice.m_fVolumeStart > -60.0f ? GainFromDb(slice.m_fVolumeStart) : 0.0f), m_Bend(slice.m_fVolumeCurve)
{
    m_fTop = std::sqrt(0.5f * m_fGain);
    // A positive rise starts below the top and reaches it by the end; with a negative one the base
    // is the top itself.
    m_fBase = std::clamp(m_fTop - m_fRise, 0.0f, m_fTop);
}

float CVolumeEnvelope::Root(double u) const { return std::clamp(m_fBase + m_fRise * float(m_Bend(u)), 0.0f, m_fTop); }
}
}
