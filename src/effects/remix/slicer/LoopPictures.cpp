/*
 * Keeps mono pictures of the input and the output by their place in the loop, and copies them out
 * for an editor. Look() publishes a large enough buffer and sets m_bLooks on the main thread;
 * Begin() then picks that buffer up on the audio thread. Draw() needs IsDrawing() to be true, as
 * it writes through m_pDrawn without a check.
 */
#include "effects/remix/slicer/LoopPictures.h"
#include <algorithm>

inline namespace vxdsp {

std::vector<float> const& CLoopPictures::Look(EPicture ePicture)
{
    const size_t uLoop = size_t(m_lLoop);
    TPicture* pPicture = m_pPicture;
    if (!pPicture || pPicture->m_uFrames < uLoop) {
        // The audio thread may still draw in the old one: it stays
        m_vpPictures.push_back(
            std::make_unique<TPicture>(std::max(uLoop, pPicture ? 2 * pPicture->m_uFrames : size_t(1) << 16)));
        pPicture = m_vpPictures.back().get();
        m_pPicture.store(pPicture, std::memory_order_release);
    }
    m_bLooks = true;
    std::vector<float>& vShown = m_avShown[ePicture];
    vShown.resize(uLoop);
    for (size_t i = 0; i < uLoop; ++i)
        vShown[i] = pPicture->At(ePicture, i);
    return vShown;
}

void CLoopPictures::Clear()
{
    if (TPicture* const p = m_pPicture)
        for (TShared<float>& f : p->m_vSound)
            f = 0.0f;
}

void CLoopPictures::Begin(long lLoopFrames)
{
    m_lLoop = lLoopFrames;
    TPicture* const p = m_bLooks ? m_pPicture.load(std::memory_order_acquire) : nullptr;
    // A loop that has outgrown the picture isn't drawn until Look() has made a larger one.
    m_pDrawn = p && p->m_uFrames >= size_t(lLoopFrames) ? p : nullptr;
}

void CLoopPictures::Draw(EPicture ePicture, double dPhase, float const* const* ppSound, long lChannels, long lFrames)
{
    const size_t uLoop = size_t(m_lLoop);
    // Rounds to the nearest frame. The modulo brings a phase just below 1 back to the start:
    // 0.9999 of 1000 frames gives 1000, then 0.
    size_t u = size_t(dPhase * double(uLoop) + 0.5) % uLoop;
    const float fShare = 1.0f / float(lChannels);
    for (long i = 0; i < lFrames; ++i) {
        float f = 0.0f;
        for (long c = 0; c < lChannels; ++c)
            f += ppSound[c][i];
        m_pDrawn->At(ePicture, u) = fShare * f;
        u = u + 1 < uLoop ? u + 1 : 0;
    }
}
}
