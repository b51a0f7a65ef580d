/*
 * Takes the input above 40 Hz, derives a stronger low end from it and mixes the result with the
 * untouched input. The high-passed sound in m_aLow feeds one of two paths, which both end in
 * m_aBass: a resonant boost that is limited or clipped, or a low-pass, shaper and high-pass that
 * leave overtones. The filters and the shaper are wired to these buffers in the constructor, so
 * OnProcess merely runs them in the right order. The modulation buffers hold one value per control
 * block, and so the final mix goes block by block.
 */
#include "effects/distortion/BassEnhancer.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr float kLowest = 30.0f, kHighest = 150.0f; // Hz

CBassEnhancer::CBassEnhancer(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs), m_lChannels(lChannels),
      m_Subsonic(procData, lChannels, 20.0f, 20000.0f, false, 0),
      m_Boost(procData, lChannels, kLowest, kHighest, true, 0),
      m_Bass(procData, lChannels, kLowest, kHighest, false, 0),
      m_ShapedHighPass(procData, lChannels, kLowest, kHighest, false, 0), m_Shaper(procData),
      m_ScaleMod(size_t(procData.m_lNumControlBlocks)), m_ShapeMod(size_t(procData.m_lNumControlBlocks)),
      m_fAttack(1.0f / (0.0075f * procData.m_fFs)), m_fRelease(1.0f / (0.05f * procData.m_fFs)),
      m_fReturn(1.0f / (7.5f * procData.m_fFs))
{
    m_Subsonic.SetMode(CBQFilter::kHighPassWide);
    // The range of 20 to 20000 Hz is logarithmic: 20 * 1000^0.10034 gives 40.
    m_Subsonic.SetCutoff(0.10034331f); // 40 Hz
    m_Subsonic.SetResonance(1.1f);
    m_Boost.SetMode(CBQFilter::kPeakingLegacy);
    m_Boost.SetResonance(1.5f);
    m_ShapedHighPass.SetMode(CBQFilter::kHighPass);
    m_Bass.SetMode(CBQFilter::kLowPass);
    m_Shaper.SetType(CWaveShaper::k13thSoftClip);
    m_Shaper.SetWetScale(0.5f);
    m_Shaper.EnableLevelComp(false);
    // The buffer arrays have two entries, so lChannels must not exceed 2. m_Boost and m_Bass both
    // read m_aLow and write m_aBass, of which one runs per block; the shaper and the last
    // high-pass then work in place.
    for (long c = 0; c < lChannels; ++c) {
        m_aLow[c].Allocate(size_t(procData.m_lMaxFrames));
        m_aBass[c].Allocate(size_t(procData.m_lMaxFrames));
        m_Subsonic.SetOutput(c, m_aLow[c].data());
        m_Boost.SetInput(c, m_aLow[c].data());
        m_Boost.SetOutput(c, m_aBass[c].data());
        m_Bass.SetInput(c, m_aLow[c].data());
        m_Bass.SetOutput(c, m_aBass[c].data());
        m_Shaper.SetInput(c, m_aBass[c].data());
        m_Shaper.SetOutput(c, m_aBass[c].data());
        m_ShapedHighPass.SetInput(c, m_aBass[c].data());
        m_ShapedHighPass.SetOutput(c, m_aBass[c].data());
    }
}

void CBassEnhancer::SetTune(float f)
{
    // The low-pass and the high-pass share one cutoff, so what the shaper adds is kept from where
    // its source ends. m_Subsonic stays at 40 Hz.
    for (CBQFilter* p : { &m_Boost, &m_Bass, &m_ShapedHighPass })
        p->SetCutoff(f);
}

void CBassEnhancer::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0) {
        m_pAmountMod = pBuffer; // also modulates the shaper
        m_Shaper.SetModulation(0, pBuffer ? m_ScaleMod.data() : nullptr);
        m_Shaper.SetModulation(1, pBuffer ? m_ShapeMod.data() : nullptr);
    } else if (lIndex == 1) {
        for (CBQFilter* p : { &m_Boost, &m_Bass, &m_ShapedHighPass })
            p->SetModulation(0, pBuffer);
    }
}

void CBassEnhancer::OnSetInput(long lChannel, float* pBuffer)
{
    // The final mix reads this pointer directly and so needs a real buffer even without an input.
    m_apIn[lChannel] = pBuffer ? pBuffer : m_pNullBuf;
    m_Subsonic.SetInput(lChannel, pBuffer);
}
void CBassEnhancer::OnSetOutput(long lChannel, float* pBuffer) { m_apOut[lChannel] = pBuffer ? pBuffer : m_pDummyBuf; }

void CBassEnhancer::OnReset()
{
    for (CBQFilter* p : { &m_Subsonic, &m_Boost, &m_Bass, &m_ShapedHighPass })
        p->Reset();
    m_Shaper.Reset();
    m_fPeak = m_fGainStep = 0.0f;
    m_fGain = 1.0f;
}

void CBassEnhancer::Limit(long lFrames)
{
    for (long i = 0; i < lFrames; ++i) {
        // One peak for all channels gives them the same gain, which keeps the stereo image in
        // place.
        float fPeak = 0.0f;
        for (long c = 0; c < m_lChannels; ++c)
            fPeak = std::max(fPeak, std::abs(m_aBass[c][i]));
        m_fPeak = std::max(m_fPeak - m_fRelease, 0.0f);
        // The follower first falls by one step, then rises by at most m_fAttack. At 48 kHz that is
        // 1/360 per frame, so a rise from 0 to 1 takes 7.5 ms, a fall 50 ms.
        m_fPeak += std::clamp(fPeak - m_fPeak, 0.0f, m_fAttack);
        // The gain never exceeds 1, so this holds only for peaks above 1 and the division is well
        // defined. A peak of 2 gives a gain of 0.5 and a step of 0.5 * m_fReturn: from any depth
        // the way back takes 7.5 s.
        if (m_fPeak * m_fGain > 1.0f) {
            m_fGain = 1.0f / m_fPeak;
            m_fGainStep = (1.0f - m_fGain) * m_fReturn;
        }
        for (long c = 0; c < m_lChannels; ++c)
            m_aBass[c][i] *= m_fGain;
        m_fGain = std::min(m_fGain + m_fGainStep, 1.0f);
    }
}

void CBassEnhancer::OnProcess(long lStride, long lOffset, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames, lBlocks = m_pProcData.m_lNumSubBlocks,
               lBlock = m_pProcData.m_lControlBlockSize;
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    m_Subsonic.Process();
    if (m_lMode == kHarmonics) {
        // Must be filled before the shaper runs, which reads both buffers. Without modulation the
        // loop ends at once.
        for (long k = 0; m_pAmountMod && k < lBlocks; ++k) {
            m_ScaleMod[k] = 0.2f * m_pAmountMod[k];
            m_ShapeMod[k] = -0.1f * m_pAmountMod[k];
        }
        m_Bass.Process();
        m_Shaper.Process();
        m_ShapedHighPass.Process();
        for (long c = 0; c < m_lChannels; ++c) // the bass itself stays
            Vec::Add(m_aBass[c].data(), m_aLow[c].data(), m_aBass[c].data(), Vec::TLen(lFrames));
    } else {
        m_Boost.Process();
        if (m_lMode == kLimited)
            Limit(lFrames);
        else
            for (long c = 0; c < m_lChannels; ++c)
                Vec::Clip(m_aBass[c].data(), -1.0f, 1.0f, m_aBass[c].data(), Vec::TLen(lFrames));
    }
    for (long k = 0, i = 0; k < lBlocks; ++k, i += lBlock) {
        // The last block may be shorter: 100 frames in blocks of 64 give 64 and then 36.
        const long n = std::min(lBlock, lFrames - i);
        // The sum is clamped because modulation may push it out of range: 0.8 + 0.5 becomes 1.
        const float fAmount = m_pAmountMod ? std::clamp(m_fAmount + m_pAmountMod[k], 0.0f, 1.0f) : m_fAmount;
        const TRamp amount = m_Amount.To(fAmount, n);
        for (long c = 0; c < m_lChannels; ++c)
            amount.Mix(m_apIn[c] + lOffset + i, m_aBass[c].data() + i, m_apOut[c] + lOffset + i, n);
    }
}
}
