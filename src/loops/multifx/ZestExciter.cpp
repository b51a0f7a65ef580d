/*
 * Brightens sound by filtering out its highs, following their loudness with an envelope and adding
 * them back with a gain that grows with it. The highs go to buffers of their own, so input and
 * output may be the same buffer. The envelope and the mix reached carry over from block to block
 * until Reset.
 */
#include "loops/multifx/ZestExciter.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

CZestExciter::CZestExciter(CProcData& procData, long lChannels)
    : CGen(procData), m_lChannels(std::clamp(lChannels, 1L, 2L)),
      m_HighPass(procData, m_lChannels, 20.0f, 20000.0f, false, 0), m_vDrive(size_t(procData.m_lMaxFrames))
{
    for (long c = 0; c < m_lChannels; ++c) {
        m_avHighs[c].Allocate(size_t(procData.m_lMaxFrames));
        m_HighPass.SetOutput(c, m_avHighs[c].data());
    }
    m_HighPass.SetMode(CBQFilter::kHighPassWide);
    // On an exponential scale from 20 Hz to 20 kHz this is 20 * 1000^0.848, about 7000.
    m_HighPass.SetCutoff(0.848f); // 7 kHz
    m_HighPass.SetResonance(0.6f);
}

void CZestExciter::SetInput(long lChannel, float* pBuffer)
{
    m_apIn[lChannel & 1] = In(pBuffer);
    m_HighPass.SetInput(lChannel, pBuffer);
}

void CZestExciter::Reset()
{
    m_fEnvelope = 0.0f;
    m_HighPass.Reset();
    m_bStarts = true;
}

void CZestExciter::Process()
{
    if (!GetUsed())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    m_HighPass.Process();

    // Change per frame, the same at every sample rate, because presets were made for that sound
    constexpr float kRise = 1.0f / 441.0f, kFall = 1.0f / 4410.0f;
    // With one channel both point to the same highs, so the sum below counts them twice.
    float const *const pLeft = m_avHighs[0].data(), *const pRight = m_avHighs[m_lChannels - 1].data();
    float fEnvelope = m_fEnvelope;
    for (long i = 0; i < lFrames; ++i) {
        const float fFallen = fEnvelope - kFall, fLevel = 150.0f * std::abs(pLeft[i] + pRight[i]);
        fEnvelope = std::max(fFallen + std::clamp(fLevel - fFallen, 0.0f, kRise), 0.0f);
        // The drive stops at 3 from an envelope of 0.3 on, but the envelope may climb higher: from
        // 1, the drive stays at 3 for 0.7 * 4410 = 3087 frames after the highs end.
        m_vDrive[i] = std::min(10.0f * fEnvelope, 3.0f);
    }
    // std::max and std::clamp let a NaN through, so it would otherwise stay in the envelope until
    // Reset.
    m_fEnvelope = std::isfinite(fEnvelope) ? fEnvelope : 0.0f;

    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const int n = int(std::min(lBlock, lFrames - lFrom));
        const float fTo = m_pMixMod ? std::clamp(m_fMix + m_pMixMod[k], 0.0f, 1.0f) : m_fMix;
        const float fFrom = std::exchange(m_bStarts, false) ? fTo : m_fReached, fStep = (fTo - fFrom) / float(n);
        for (long c = 0; c < m_lChannels; ++c) {
            float const *const pIn = m_apIn[c] + lFrom, *const pHighs = m_avHighs[c].data() + lFrom,
                               *const pDrive = m_vDrive.data() + lFrom;
            float* const pOut = m_apOut[c] + lFrom;
            for (int i = 0; i < n; ++i) {
                // Input 0.5, highs 0.2 and drive 3 make 1.1, clipped to 0.999; a mix of 0.5 then
                // gives about 0.75.
                const float fExcited = std::clamp(pIn[i] + pDrive[i] * pHighs[i], -0.999f, 0.999f);
                pOut[i] = pIn[i] + (fFrom + fStep * float(i + 1)) * (fExcited - pIn[i]);
            }
        }
        m_fReached = fTo;
    }
}
}
