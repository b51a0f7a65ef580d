/*
 * Turns speaker positions into phase offsets for a modulator, counted in half cycles. The
 * constructors collect angles and draw one random value a channel; the setters then change mode,
 * spread or seed and work out the offsets again, so a reader finds them up to date. Two free
 * functions pick a layout for a channel count and rate how far left an angle lies.
 */
#include "effects/modulation/SurroundPhase.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kRadians = float(M_PI / 180.0);

CSurroundPhase::CSurroundPhase(TAudioBusFormat eFormat)
{
    const int iChannels = NumChannelsForFormat(eFormat);
    float const* pfAngles = AngleForChannelTab(eFormat);
    m_vAzimuths.assign(pfAngles, pfAngles + iChannels);
    // The id list ends at a negative entry. For formats below this one m_vElevations stays empty,
    // which Depth takes as level speakers.
    if (eFormat >= kBus512)
        for (int const* p = ChannelIDsForFormat(eFormat); *p >= 0; ++p)
            m_vElevations.push_back(GetElevationAngleForChannel(eFormat, *p));
    m_vOffsets.resize(m_vAzimuths.size());
    DrawRandomValues();
    CalculatePhaseOffsets();
}

CSurroundPhase::CSurroundPhase(long lChannels, float const* pfAzimuths, float const* pfElevations)
    : m_vOffsets(size_t(std::max(lChannels, 0L)))
{
    if (lChannels > 2 && !pfAzimuths)
        throw std::invalid_argument("configuration issue");
    if (pfAzimuths)
        m_vAzimuths.assign(pfAzimuths, pfAzimuths + lChannels);
    if (pfElevations)
        m_vElevations.assign(pfElevations, pfElevations + lChannels);
    // The values are drawn ahead of their use, so a new spread or mode scales the same ones
    // instead of drawing others.
    DrawRandomValues();
    CalculatePhaseOffsets();
}

// The same seed gives the same phases in every session
void CSurroundPhase::DrawRandomValues()
{
    TRandomSequence random{ uint32_t(m_lSeed) };
    m_vRandom.resize(m_vOffsets.size());
    for (float& f : m_vRandom)
        f = random();
}

void CSurroundPhase::SetPhaseMode(TPhaseMode eMode)
{
    m_eMode = eMode;
    CalculatePhaseOffsets();
}

void CSurroundPhase::SetPhaseSpreadDegree(float fDegrees)
{
    m_fSpread = fDegrees;
    CalculatePhaseOffsets();
}

void CSurroundPhase::SetRandomSeed(long lSeed)
{
    if (lSeed == m_lSeed)
        return;
    m_lSeed = lSeed;
    DrawRandomValues();
    CalculatePhaseOffsets();
}

float CSurroundPhase::Depth(size_t c, bool bFrontRear) const
{
    // An azimuth above 360 marks a channel without a direction, which then gets no offset.
    if (m_vAzimuths[c] > 360.0f)
        return 0.0f;
    const float fAngle = kRadians * m_vAzimuths[c];
    const float f = bFrontRear ? std::cos(fAngle) : std::sin(fAngle);
    // Height pulls a speaker towards the middle: at azimuth 90 and elevation 60 the left-right
    // depth is 1 * 0.5.
    const float fLevel = c < m_vElevations.size() ? std::cos(kRadians * m_vElevations[c]) : 1.0f;
    return std::abs(f) < 1e-6f ? 0.0f : f * fLevel; // rounding makes the sine of 180 degrees differ from 0
}

void CSurroundPhase::CalculatePhaseOffsets()
{
    const size_t uChannels = m_vOffsets.size();
    const float fSpread = m_fSpread / 180.0f;
    // Two channels need no angles: the first stays at 0 and the second gets the whole spread, so
    // 90 degrees give 0.5.
    if (uChannels == 2)
        m_vOffsets[1] = m_eMode == ePhaseNone ? 0.0f : fSpread;
    if (uChannels < 3)
        return;
    switch (m_eMode) {
    case ePhaseCircular:
        // With a spread of 180 degrees the phase equals the azimuth: 90 degrees give 90 / 180 * 1
        // = 0.5 half cycles.
        for (size_t c = 0; c < uChannels; ++c)
            m_vOffsets[c] = m_vAzimuths[c] > 360.0f ? 0.0f : m_vAzimuths[c] / 180.0f * fSpread;
        break;
    case ePhaseRandom:
        for (size_t c = 0; c < uChannels; ++c)
            m_vOffsets[c] = m_vRandom[c] * fSpread;
        break;
    case ePhaseLeftRight:
    case ePhaseFrontRear: {
        const bool bFrontRear = m_eMode == ePhaseFrontRear;
        float fLowest = 0.0f, fHighest = 0.0f;
        for (size_t c = 0; c < uChannels; ++c) {
            fLowest = std::min(fLowest, Depth(c, bFrontRear));
            fHighest = std::max(fHighest, Depth(c, bFrontRear));
        }
        for (size_t c = 0; c < uChannels; ++c) {
            const float f = Depth(c, bFrontRear);
            // Each side is scaled by its own farthest speaker, which gets half the spread. With
            // azimuths of 0, ±30 and ±110 and a spread of 180 degrees, the one at 30 gets 0.5 *
            // 0.5 / 0.94 = 0.27. The divisor can't be 0, as f itself took part in the search. A
            // rounding leftover that is alone on its side would get the full half, hence the
            // threshold in Depth.
            m_vOffsets[c] = f == 0.0f ? 0.0f : 0.5f * fSpread * f / (f > 0.0f ? fHighest : -fLowest);
        }
        break;
    }
    case ePhaseNone: std::fill(m_vOffsets.begin(), m_vOffsets.end(), 0.0f); break;
    default: break;
    }
}

TAudioBusFormat FormatForChannelCount(long lChannels)
{
    // The index is the channel count.
    static constexpr TAudioBusFormat kFormats[] = {
        kBusNone, kBusMono, kBusStereo, kBusNone, kBusQuad, kBusNone, kBus51,   kBus61,  kBus71,
        kBusNone, kBus712,  kBusNone,   kBus714,  kBusNone, kBus716,  kBusNone, kBus916
    };
    return lChannels >= 0 && lChannels <= 16 ? kFormats[lChannels] : kBusNone;
}

// Expects fLeft below 0 and fRight above. Behind the front pair the share returns to 0.5 at the
// rear: with -30 and 30, an azimuth of -110 gives 1 - 0.5 * 80 / 150 = 0.73, and 110 gives 0.27.
float LeftShareOfAngle(float a, float fLeft, float fRight)
{
    if (a > 360.0f || a == 0.0f || std::abs(a) == 180.0f)
        return 0.5f;
    if (a < fLeft)
        return 1.0f - 0.5f * (fLeft - a) / (fLeft + 180.0f);
    if (a < 0.0f)
        return 0.5f + 0.5f * a / fLeft;
    return a > fRight ? 0.5f * (a - fRight) / (180.0f - fRight) : 0.5f - 0.5f * a / fRight;
}
}
