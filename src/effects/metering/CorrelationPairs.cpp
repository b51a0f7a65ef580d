/*
 * Works out from the host's speaker angles which channels of a layout are worth comparing. The
 * constructor collects the pairs group by group, and Add names each one and finds its number in
 * the editor's picture. The order of the groups matters: m_lSymmetric is the count after the first
 * group, and when the list is full, later pairs are dropped.
 */
#include "effects/metering/CorrelationPairs.h"
#include "effects/metering/CorrelationMeterFX.h"
#include "platform/Host.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

inline namespace vxdsp {

// Channel IDs of the pairs in the editor's picture, by TCorrelationPair::m_uKind from 1 on
static constexpr uint64_t kKinds[][2] = {
    { 0, 1 }, { 0, 4 }, { 1, 5 }, { 4, 5 },  { 0, 7 }, { 1, 7 },  { 1, 6 }, { 0, 6 }, { 4, 6 }, { 5, 6 },
    { 7, 9 }, { 7, 10 }, { 0, 9 }, { 1, 10 }, { 0, 2 }, { 1, 3 }, { 2, 4 }, { 3, 5 }, { 2, 3 },
};

void TCorrelationPairs::Add(CHost* pHost, TAudioBusFormat eLayout, long lFirst, long lSecond)
{
    if (m_lCount == kMaxPairs)
        return;
    TCorrelationPair& pair = m_aPairs[m_lCount++];
    pair.m_llFirst = lFirst;
    pair.m_llSecond = lSecond;
    // The sum is no channel, so it has neither a name nor an ID to look up; such a pair keeps an
    // empty name and kind 0.
    if (lFirst < 0)
        return;
    char const *const pFirst = pHost->GetChannelName(eLayout, lFirst), *const pSecond =
                                                                           pHost->GetChannelName(eLayout, lSecond);
    // Cuts the text to 9 characters and the terminator, so "Left-Right" becomes "Left-Righ".
    std::snprintf(pair.m_acName, 10, "%s-%s", pFirst ? pFirst : "", pSecond ? pSecond : "");
    const uint64_t uFirst = m_auChannelIDs[lFirst], uSecond = m_auChannelIDs[lSecond];
    for (size_t k = 0; k < std::size(kKinds); ++k) {
        // Channel IDs 4 and 0 match the second entry, { 0, 4 }, the other way round: kind 2,
        // swapped.
        const bool bSame = kKinds[k][0] == uFirst && kKinds[k][1] == uSecond;
        if (bSame || (kKinds[k][0] == uSecond && kKinds[k][1] == uFirst)) {
            pair.m_uKind = k + 1;
            pair.m_bSwapped = !bSame;
            return;
        }
    }
}

TCorrelationPairs::TCorrelationPairs(CHost& host, TAudioBusFormat eLayout)
{
    const long lChannels = std::min<long>(NumChannelsForFormat(eLayout), kMaxChannels);
    if (lChannels < 2)
        return;
    // Stereo needs no angles; the host is not asked and m_auChannelIDs stays 0.
    if (lChannels == 2) {
        m_aPairs[0] = { 0, 1, 1, false, "L-R" };
        m_lCount = m_lSymmetric = 1;
        m_lFeatured = 0;
        return;
    }

    std::vector<float> vAngles;
    std::vector<long> vSpeakers; // all channels with an angle, not the LFE
    long lCentre = -1;
    for (long c = 0; c < lChannels; ++c) {
        vAngles.push_back(host.GetChannelAngle(eLayout, c));
        m_auChannelIDs[c] = uint32_t(host.GetChannelID(eLayout, c));
        // An angle above 360 marks a channel without a direction.
        if (vAngles.back() > 360.0f)
            m_lLFE = c;
        else
            vSpeakers.push_back(c);
        if (vAngles.back() == 0.0f)
            lCentre = c;
    }
    const auto angle = [&](long c) { return vAngles[c]; };
    const auto add = [&](long a, long b) { Add(&host, eLayout, a, b); };

    // Angles must mirror exactly, such as -30 and 30; starting j after i keeps a pair from coming
    // twice.
    for (size_t i = 0; i < vSpeakers.size(); ++i)
        for (size_t j = i + 1; j < vSpeakers.size(); ++j)
            if (angle(vSpeakers[i]) == -angle(vSpeakers[j]))
                add(vSpeakers[i], vSpeakers[j]);
    m_lSymmetric = m_lCount;

    // Clockwise from neighbour to neighbour
    std::vector<long> vRing = vSpeakers;
    // Degrees clockwise from the first speaker: if that is at -30, one at 30 is 60 away and one at
    // -110 is 280.
    const auto distance = [&](long c) {
        const float f = angle(c) - angle(vSpeakers[0]);
        return f < 0.0f ? f + 360.0f : f;
    };
    std::stable_sort(vRing.begin(), vRing.end(), [&](long a, long b) { return distance(a) < distance(b); });
    // The modulo closes the ring from the last speaker to the first. Mirrored neighbours are left
    // out because the first group already has them.
    for (size_t i = 0; vRing.size() > 1 && i < vRing.size(); ++i)
        if (const long a = vRing[i], b = vRing[(i + 1) % vRing.size()]; angle(a) != -angle(b))
            add(a, b);

    // The count is tested before m_lFeatured is set, so that it cannot point at a pair that Add
    // would refuse.
    if (m_lLFE >= 0 && m_lCount < kMaxPairs) {
        m_lFeatured = m_lCount;
        add(CCorrelationMeterFX::kSum, m_lLFE);
    }
    if (lCentre < 0)
        return;
    // With speakers at -45, -22, 0, 22 and 45 these become -22 and 22. The loop below then pairs
    // the ones at -45 and 45 with the centre; the ring has already paired the inner ones.
    float fLeft = -50.0f, fRight = 50.0f; // its neighbours
    for (long c : vSpeakers) {
        if (angle(c) < 0.0f)
            fLeft = std::max(fLeft, angle(c));
        if (angle(c) > 0.0f)
            fRight = std::min(fRight, angle(c));
    }
    for (long c : vSpeakers)
        if ((angle(c) > -50.0f && angle(c) < fLeft) || (angle(c) > fRight && angle(c) < 50.0f))
            add(c, lCentre);
}
}
