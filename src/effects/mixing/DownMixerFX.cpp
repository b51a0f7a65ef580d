/*
 * Computes a fixed gain from every input to every output out of the speakers' angles, and
 * multiplies it by levels that can change while it runs. The constructor sorts the outputs into
 * places with FindPlaces and only then lets Route fill one row of m_aafGains per input, weighted
 * by WeightOf. SetLevel just notes a new level; the next OnProcess passes the products to the
 * mixer through SetGains before it mixes.
 */
#include "effects/mixing/DownMixerFX.h"
#include "dsp/Units.h"
#include <cmath>

inline namespace vxdsp {

static bool IsLFE(float fAngle) { return std::abs(fAngle) > 360.0f; }
// Gives 1 for the same direction, 0.866 at 60° apart and 0 at 180°; the sign of the difference
// does not matter.
static float HalfCos(float fDegrees) { return std::cos(fDegrees * float(M_PI / 360.0)); } // of half the angle

CDownMixerFX::CDownMixerFX(float fFs, TSpeakers const& from, TSpeakers const& to)
    : CBasicFX(fFs, NumChannelsForFormat(from.m_eFormat), NumChannelsForFormat(to.m_eFormat), nullptr, kMaxFrames),
      m_From(from), m_To(to), m_ProcData(kMaxFrames, fFs, 1L),
      m_Mixer(m_ProcData, unsigned(m_lNumInputs), unsigned(m_lNumOutputs), 20.0f, false)
{
    m_aLevels.fill(1.0f);
    FindPlaces();
    for (long c = 0; c < m_lNumInputs; ++c)
        Route(c);
}

// The sign is dropped, so a left and right pair shares one group: ±30 is kLR, ±90 still kLmRm,
// ±110 kLsRs. kMain is never returned, as it applies to every channel.
CDownMixerFX::EGroup CDownMixerFX::GroupAt(float fAngle)
{
    const float f = std::abs(fAngle);
    return IsLFE(f)      ? kLFE
           : f == 0.0f   ? kCenter
           : f == 180.0f ? kSurround
           : f < 30.0f   ? kLcRc
           : f < 60.0f   ? kLR
           : f <= 90.0f  ? kLmRm
                         : kLsRs;
}

void CDownMixerFX::FindPlaces()
{
    m_aiPlaces.fill(-1);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const float fAngle = m_To.m_aAngles[c], f = std::abs(fAngle);
        const int iRight = fAngle > 0.0f;
        const int iPlace = IsLFE(f)      ? kPlaceLFE
                           : f == 0.0f   ? kPlaceCenter
                           : f == 180.0f ? kPlaceRearCenter
                           : f < 90.0f   ? kPlaceFront + iRight
                                         : kPlaceRear + iRight;
        m_aiPlaces[iPlace] = int(c);
        m_afPlaceAngles[iPlace] = fAngle;
    }
}

// The gain of a channel, from its distance to the speakers that take it. Songs rely on these: in stereo the centre is
// 6 dB down on each side instead of 3, and a rear centre can hardly be heard.
float CDownMixerFX::WeightOf(float fAngle) const
{
    const float f = std::abs(fAngle);
    const size_t uRight = fAngle > 0.0f;
    const float fFront = HalfCos(fAngle - m_afPlaceAngles[kPlaceFront + uRight]),
                fRear = HalfCos(fAngle - m_afPlaceAngles[kPlaceRear + uRight]);
    const bool bCenter = m_aiPlaces[kPlaceCenter] >= 0, bRear = m_aiPlaces[kPlaceRear] >= 0;
    if (f == 0.0f)
        return bCenter ? 1.0f : 0.5f * HalfCos(m_afPlaceAngles[kPlaceFront]);
    if (m_To.m_eFormat == kBusLCRS)
        return f == 180.0f ? 1.0f : f < 30.0f ? 0.5f * fFront : f < 60.0f ? fFront : 0.5f * HalfCos(180.0f - f);
    // Measured to the right-hand speaker, whose positive angle gives the true distance. Stereo at
    // ±30 gets 0.5 * cos 75° = 0.13 per side, rears at ±110 get 0.41.
    if (f == 180.0f)
        return 0.5f * HalfCos(180.0f - m_afPlaceAngles[bRear ? kPlaceRear + 1 : kPlaceFront + 1]);
    // Between 60° and 90° Route feeds front and rear, hence the half.
    return !bRear || f < 60.0f ? fFront : f < 90.0f ? 0.5f * fFront : fRear;
}

void CDownMixerFX::Route(long lChannel)
{
    const float fAngle = m_From.m_aAngles[lChannel], f = std::abs(fAngle);
    auto& aGains = m_aafGains[lChannel];
    const auto Send = [&](int iPlace, float fGain) {
        if (m_aiPlaces[iPlace] >= 0)
            aGains[m_aiPlaces[size_t(iPlace)]] = fGain;
    };
    if (IsLFE(f)) {
        if (m_aiPlaces[kPlaceLFE] >= 0)
            Send(kPlaceLFE, 1.0f);
        else // the LFE stays in the mix: songs rely on it
            std::fill_n(aGains.begin(), m_lNumOutputs, 1.0f / float(m_lNumOutputs));
        return;
    }
    const bool bCenter = m_aiPlaces[kPlaceCenter] >= 0, bRear = m_aiPlaces[kPlaceRear] >= 0,
               bRearCenter = m_aiPlaces[kPlaceRearCenter] >= 0;
    const float fWeight = WeightOf(fAngle);
    if (f < 30.0f)
        Send(kPlaceCenter, fWeight);
    for (int iRight = 0; iRight < 2; ++iRight) {
        const bool bThisSide = f == 0.0f || f == 180.0f || (fAngle > 0.0f) == bool(iRight);
        // The fronts take what lies ahead of 90°, and the rest too if nothing stands behind; a
        // centre channel stays out of them if it has a speaker of its own.
        if (bThisSide && (f < 90.0f || !(bRear || bRearCenter)) && !(bCenter && f == 0.0f))
            Send(kPlaceFront + iRight, fWeight);
        if (bThisSide && f >= 60.0f && !(bRearCenter && f == 180.0f))
            Send(kPlaceRear + iRight, fWeight);
    }
    // Beside rear speakers the rear centre gets only a share: from 150° with rears at ±110, 0.5 *
    // cos 15° * cos 20° = 0.45. Without them it gets the full weight from 60° on.
    if (bRear ? f >= 90.0f : f >= 60.0f)
        Send(kPlaceRearCenter, bRear ? 0.5f * HalfCos(180.0f - f) * fWeight : fWeight);
}

void CDownMixerFX::SetLevel(EGroup eGroup, float fDB)
{
    m_aLevels[eGroup] = GainFromDb(fDB);
    m_bChanged = true;
}

void CDownMixerFX::SetGains()
{
    for (size_t i = 0; i < size_t(m_lNumInputs); ++i) {
        const float fLevel = m_aLevels[kMain] * m_aLevels[GroupAt(m_From.m_aAngles[i])];
        for (size_t o = 0; o < size_t(m_lNumOutputs); ++o)
            m_Mixer.SetLevelForInOut(fLevel * m_aafGains[i][o], unsigned(i), unsigned(o), 0.0f);
    }
}

long CDownMixerFX::OnProcess(TProcessInfo* pInfo)
{
    // True from the start, so the first block sets the gains even if no level was touched.
    if (m_bChanged)
        SetGains();
    m_bChanged = false;
    Node_Processing(pInfo, m_ProcData, m_Mixer);
    return pInfo->m_lFrames;
}
}
