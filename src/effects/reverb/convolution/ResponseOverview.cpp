/*
 * Gathers the highest and lowest samples of a response into rows of points that editors can draw.
 * Clear must come before the drawings of a new response, because Draw only widens what is there.
 * The mutex lets one thread draw while another reads.
 */
#include "effects/reverb/convolution/ResponseOverview.h"
#include "effects/reverb/convolution/Response.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CResponseOverview::Clear()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    std::fill(m_vRows.begin(), m_vRows.end(), 0.0f);
    m_fPeak = 0.0f;
}

void CResponseOverview::Draw(TResponse const& response, TResponseSettings const& s, EStage eStage)
{
    const long lLength = response.Length();
    std::vector<float const*> vpWhole; // not those that end at the split
    for (TResponsePath const& path : response.m_vPaths)
        if (long(path.m_vSamples.size()) == lLength)
            vpWhole.push_back(path.m_vSamples.data());
    if (vpWhole.empty())
        return;
    const bool bStereo = vpWhole.size() > 1;
    // A single path serves as both, since bStereo is then index 0.
    float const *const pFirst = vpWhole[0], *const pSecond = vpWhole[bStereo];
    // The picture is as wide as the whole response: what the decay cuts off stays empty, on the left when it is
    // reversed
    const float fWidth = s.m_Volume.m_fDecay * float(kPoints), fPointsPerFrame = fWidth / float(lLength);
    const float fStart = eStage == kShaped && s.m_bReverse ? float(kPoints) - fWidth : 0.0f;

    const std::lock_guard<std::mutex> lock(m_Mutex);
    // Each stage has two rows, top and then bottom.
    float *const pTop = m_vRows.data() + 2 * long(eStage) * kPoints, *const pBottom = pTop + kPoints;
    for (long i = 0; i < lLength; ++i) {
        // With 4000 frames and a decay of 0.5, four frames share a point and fill 1000 of them,
        // from point 1000 on if reversed. The limit catches rounding at the end.
        const long k = std::min(long(fStart + fPointsPerFrame * float(i)), kPoints - 1);
        pTop[k] = std::max(pTop[k], bStereo ? std::abs(pFirst[i]) : pFirst[i]);
        pBottom[k] = std::min(pBottom[k], bStereo ? -std::abs(pSecond[i]) : pSecond[i]);
    }
    // Both stages share one peak, so their heights can be compared.
    for (long k = 0; k < kPoints; ++k)
        m_fPeak = std::max({ m_fPeak, pTop[k], -pBottom[k] });
}

std::vector<float> CResponseOverview::Read() const
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    std::vector<float> vRows = m_vRows;
    // A peak of 0.8 scales by 0.625. Silence has no peak to divide by.
    for (float& f : vRows)
        f *= m_fPeak > 0.0f ? 0.5f / m_fPeak : 0.5f;
    return vRows;
}
}
