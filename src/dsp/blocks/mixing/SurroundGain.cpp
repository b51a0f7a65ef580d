/*
 * Computes one gain per loudspeaker channel for a source given by azimuth and radius. Changing the
 * active channels rebuilds m_pSpeakers, the sorted list that the gain laws walk; the other setters
 * store their values and mark the result stale. CalcSurroundGain then clears the array, runs one
 * of two laws, applies the centre and LFE levels, and mixes mirrored pairs if separation is on.
 * Since it checks m_bStale alone, passing a different level or array does not cause a new
 * calculation.
 */
#include "dsp/blocks/mixing/SurroundGain.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kRadians = float(M_PI / 180.0);

CSurroundGain::CSurroundGain(float const* pfAzimuths, float* pfGains, long lChannels, bool bLinearLaw, bool bUnityScale)
    : m_lChannels(lChannels), m_pAzimuths(new float[lChannels]), m_pSpeakers(new TSpeaker[lChannels]),
      m_pActive(new bool[lChannels]), m_pfDefaultGains(pfGains), m_bLinearLaw(bLinearLaw), m_bUnityScale(bUnityScale)
{
    for (long c = 0; c < lChannels; ++c) {
        m_pAzimuths[c] = pfAzimuths[c];
        // Truncated to whole degrees, so azimuths such as 0.5 and -0.9 also count as the centre.
        // If several match, the last one wins.
        if (long(pfAzimuths[c]) >= 361)
            m_lLfe = c;
        else if (long(pfAzimuths[c]) == 0)
            m_lCenter = c;
    }
    SetChannelActivity(-1L);
    // The speaker list is ready, but CalcSurroundGain answers false until a setter is called.
    m_bStale = false;
}

CSurroundGain::~CSurroundGain() = default;

bool CSurroundGain::SetChannelActivity(long lMask)
{
    long k = 0;
    for (long c = 0; c < m_lChannels; ++c) {
        m_pActive[c] = lMask >> (c % 32) & 1;
        if (m_pActive[c] && c != m_lLfe) {
            const float f = m_pAzimuths[c];
            m_pSpeakers[k++] = { c, f, std::sin(f * kRadians), std::cos(f * kRadians), -1 };
        }
    }
    m_lSpeakers = k;
    // By azimuth, in place: this may run on the audio thread
    for (long i = 1; i < k; ++i)
        for (long j = i; j > 0 && m_pSpeakers[j].m_fAzimuth < m_pSpeakers[j - 1].m_fAzimuth; --j)
            std::swap(m_pSpeakers[j], m_pSpeakers[j - 1]);
    // Each speaker on the left finds the one on the right that mirrors it, to the degree
    for (long i = 0; i < k; ++i) {
        // Only the left speaker of a pair stores the index, so Separate does not mix the pair a
        // second time from the right. The index refers to the sorted list, so this must follow the
        // sort.
        const long lAngle = long(m_pSpeakers[i].m_fAzimuth);
        if (lAngle >= -179 && lAngle <= -1)
            for (long j = i + 1; j < k; ++j)
                if (long(m_pSpeakers[j].m_fAzimuth) == -lAngle)
                    m_pSpeakers[i].m_lMirror = j;
    }
    m_bStale = true;
    return true;
}

bool CSurroundGain::SetChannelActivity(long lChannel, bool bOn)
{
    long lMask = 0;
    for (long c = 0; c < m_lChannels; ++c)
        lMask |= long(c == lChannel ? bOn : m_pActive[c]) << (c % 32);
    return SetChannelActivity(lMask);
}

bool CSurroundGain::SetCenterActivity(bool bOn) { return m_lCenter >= 0 && SetChannelActivity(m_lCenter, bOn); }

void CSurroundGain::SetSeparation(bool bActive, float fFront, float fRear, float fDepth)
{
    m_bSeparation = bActive;
    m_fFront = fFront;
    m_fRear = fRear;
    m_fDepth = fDepth;
    m_bStale = true;
}

float CSurroundGain::ViewAngle(float a, float b)
{
    const float f = a - b;
    // Example: 350 - 0 gives 350 - 360 * floor(530 / 360) = -10.
    const float fWrapped = f - 360.0f * std::floor((f + 180.0f) / 360.0f);
    return fWrapped < 180.0f ? fWrapped : -180.0f; // rounding can leave 180 itself
}

// How far the source has gone from a speaker towards the next one on its side: 0 at the speaker, 1 at the next or
// beyond
float CSurroundGain::DistanceFactor(float fSource, long lSpeaker) const
{
    // Speakers at one azimuth (high and low) share their neighbours: the nearest at other azimuths
    const float fOwn = m_pSpeakers[lSpeaker].m_fAzimuth;
    long l = lSpeaker, r = lSpeaker;
    // The count ends the search after one full round, which happens when all speakers share the
    // azimuth.
    for (long i = 0; i < m_lSpeakers && m_pSpeakers[l].m_fAzimuth == fOwn; ++i)
        l = l ? l - 1 : m_lSpeakers - 1;
    for (long i = 0; i < m_lSpeakers && m_pSpeakers[r].m_fAzimuth == fOwn; ++i)
        r = r + 1 < m_lSpeakers ? r + 1 : 0;
    const float fLeft = m_pSpeakers[l].m_fAzimuth, fRight = m_pSpeakers[r].m_fAzimuth;
    if (fLeft == fOwn)
        return 0.0f;                     // it is alone
    const auto fromLeft = [=](float f) { // degrees to the right of the left neighbour, above 0 up to 360
        const float fTurn = std::fmod(f - fLeft, 360.0f);
        return fTurn > 0.0f ? fTurn : fTurn + 360.0f;
    };
    // Example: speakers at -30, 0 and 30, source at 15, asked for the middle one. Counted from
    // -30, the speaker lies at 30, the source at 45 and the end at 60, so the factor is (45 - 30)
    // / (60 - 30) = 0.5.
    const float fPos = fromLeft(fSource), fSpeaker = fromLeft(fOwn), fEnd = fromLeft(fRight);
    if (fPos <= fSpeaker)
        return (fSpeaker - fPos) / fSpeaker;
    if (fPos <= fEnd)
        return (fPos - fSpeaker) / (fEnd - fSpeaker);
    return 1.0f;
}

void CSurroundGain::CalcLinear(float fLevel, float* pfGains)
{
    for (long i = 0; i < m_lSpeakers; ++i) {
        const float fAway = std::abs(ViewAngle(m_fAzimuth, m_pSpeakers[i].m_fAzimuth)) / 180.0f;
        pfGains[m_pSpeakers[i].m_lChannel] = std::sqrt(1.0f + m_fRadius) * fLevel * (1.0f - m_fRadius * fAway);
    }
}

void CSurroundGain::CalcByDistance(float fLevel, float* pfGains)
{
    const float x = m_fRadius * std::sin(m_fAzimuth * kRadians);
    const float y = m_fRadius * std::cos(m_fAzimuth * kRadians) * (m_bSeparation ? m_fDepth : 1.0f);
    const float fDirection = std::atan2(x, y) / kRadians, fRadius = std::hypot(x, y);
    float fPower = 0.0f;
    for (long i = 0; i < m_lSpeakers; ++i) {
        const TSpeaker& s = m_pSpeakers[i];
        const float fDistance = std::hypot(x - s.m_fSin, y - s.m_fCos);
        // With the source in the middle, each speaker is at distance 1 and gets exp2(0.5) * 0.7071
        // = 1. A speaker with the source right on it gets exp2(1) * 0.7071 = 1.41, before the
        // scaling below.
        const float fGain =
            (1.0f - fRadius * DistanceFactor(fDirection, i)) * std::exp2(1.0f - 0.5f * fDistance) * 0.70710677f;
        pfGains[s.m_lChannel] = fGain;
        fPower += fGain * fGain;
    }
    // The test avoids dividing by 0 when no speaker has any gain. Centre level and separation are
    // applied later, so they can move the sum of squares away from the value set here.
    if (fPower > 0.0f && m_eLevelMode != kFree)
        fLevel *= std::sqrt((m_eLevelMode == kPowerOfSpeakers ? float(m_lSpeakers) : 1.0f) / fPower);
    for (long i = 0; i < m_lSpeakers; ++i)
        pfGains[m_pSpeakers[i].m_lChannel] *= fLevel;
}

void CSurroundGain::Separate(float* pfGains) const
{
    for (long i = 0; i < m_lSpeakers; ++i) {
        const TSpeaker& s = m_pSpeakers[i];
        if (s.m_lMirror < 0)
            continue;
        float& fOwn = pfGains[s.m_lChannel];
        float& fOther = pfGains[m_pSpeakers[s.m_lMirror].m_lChannel];
        // Goes from fRear at cosine -1 to fFront at cosine 1. A result of 0.5 keeps 0.75 and
        // crosses 0.25, so gains 1 and 0 become 0.75 and 0.25; their sum stays the same.
        const float fApart = m_fRear + (m_fFront - m_fRear) * 0.5f * (1.0f + s.m_fCos);
        const float fKeep = 0.5f * (1.0f + fApart), fCross = 1.0f - fKeep, f = fOwn;
        fOwn = fKeep * f + fCross * fOther;
        fOther = fKeep * fOther + fCross * f;
    }
}

bool CSurroundGain::CalcSurroundGain(float fLevel, float* pfGains)
{
    if (!m_bStale)
        return false;
    pfGains = pfGains ? pfGains : m_pfDefaultGains;
    fLevel = (fLevel != 0.0f ? fLevel : m_fDefaultLevel) * (m_bUnityScale ? 1.0f : 0.70710677f);
    std::fill_n(pfGains, m_lChannels, 0.0f);
    if (m_bLinearLaw)
        CalcLinear(fLevel, pfGains);
    else
        CalcByDistance(fLevel, pfGains);
    if (m_lCenter >= 0)
        pfGains[m_lCenter] *= m_fCenterLevel;
    // Written after the law, which skips the LFE, and regardless of its activity bit.
    if (m_lLfe >= 0)
        pfGains[m_lLfe] = fLevel * m_fLfeLevel;
    if (m_bSeparation && !m_bLinearLaw)
        Separate(pfGains);
    m_bStale = false;
    return true;
}
}
