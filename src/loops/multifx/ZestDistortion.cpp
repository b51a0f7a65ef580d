/*
 * Distorts one or two channels with one of three engines: a wave shaper with nine curves, an
 * exciter or a downsampling filter. All three are wired to the same buffers, and SetMode chooses
 * and resets the one that runs. OnProcess fills the amount and its complement, which the engines
 * read through pointers, so those two buffers must keep their place.
 */
#include "loops/multifx/ZestDistortion.h"

inline namespace vxdsp {

// Indexed by EMode, so the order has to match its first nine entries.
static constexpr CWaveShaper::eWSType kCurves[] = { CWaveShaper::kZestBit2, CWaveShaper::kDiode, CWaveShaper::kLinCube,
                                                    CWaveShaper::kZestMech, CWaveShaper::kSine,  CWaveShaper::kSquared,
                                                    CWaveShaper::kZestTube, CWaveShaper::kTube,  CWaveShaper::kTanh };

CZestDistortion::CZestDistortion(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs), m_lChannels(lChannels),
      m_vAmount(size_t(procData.m_lNumControlBlocks)), m_vRest(m_vAmount.size()), m_Exciter(procData, lChannels),
      m_Shaper(procData), m_Downsampler(procData, lChannels, eType_Downsample, { .m_bOversample = true })
{
    for (long c = 0; c < lChannels; ++c)
        m_avDry[c].Allocate(size_t(procData.m_lMaxFrames));
    m_Exciter.SetModulation(0, m_vAmount.data());
    // The downsampler works the other way round: an amount of 0.25 reaches it as 0.75.
    m_Downsampler.SetModulation(0, m_vRest.data());
    SetMode(kBitCrusher);
}

void CZestDistortion::OnSetInput(long lChannel, float* pBuffer)
{
    m_apIn[lChannel & 1] = In(pBuffer);
    m_Exciter.SetInput(lChannel, pBuffer);
    m_Shaper.SetInput(lChannel, pBuffer);
    m_Downsampler.SetInput(lChannel, pBuffer);
}
void CZestDistortion::OnSetOutput(long lChannel, float* pBuffer)
{
    m_apOut[lChannel & 1] = Out(pBuffer);
    m_Exciter.SetOutput(lChannel, pBuffer);
    m_Shaper.SetOutput(lChannel, pBuffer);
    m_Downsampler.SetOutput(lChannel, pBuffer);
}

void CZestDistortion::SetMode(long lMode)
{
    if (lMode < 0 || lMode >= kNumModes)
        return;
    m_lMode = lMode;
    m_bStarts = true;
    // Both engines must return before kCurves is read, which has no entries for them.
    if (lMode == kDownsampler)
        return m_Downsampler.Reset();
    if (lMode == kExciter)
        return m_Exciter.Reset();
    m_Shaper.SetReferenceLevel(lMode == kDiode ? 0.6f : 0.05f);
    m_Shaper.SetType(kCurves[lMode]);
    // These three take the amount as their shape, the others as the gain before the curve
    m_bAlwaysWet = lMode == kBitCrusher || lMode == kGrit || lMode == kDirt;
    // The input that isn't in use gets null, or it would keep the buffer from the mode before.
    m_Shaper.SetModulation(0, m_bAlwaysWet ? nullptr : m_vAmount.data());
    m_Shaper.SetModulation(1, m_bAlwaysWet ? m_vAmount.data() : nullptr);
    m_Shaper.Reset();
}

void CZestDistortion::OnProcess(long, long, ICGen**)
{
    for (long k = 0; k < m_pProcData.m_lNumSubBlocks; ++k) {
        m_vAmount[k] = m_pAmount ? std::clamp(m_pAmount[k], 0.0f, 1.0f) : 0.0f;
        m_vRest[k] = 1.0f - m_vAmount[k];
    }
    switch (m_lMode) {
    case kDownsampler: return m_Downsampler.Process();
    case kExciter: return m_Exciter.Process();
    default: return Shape();
    }
}

// Where the amount is a gain, its lower half also fades the distorted sound in
void CZestDistortion::Shape()
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const auto wet = [this](long k) { return m_bAlwaysWet ? 1.0f : std::min(2.0f * m_vAmount[k], 1.0f); };
    // After a change of mode the share starts at its target instead of gliding from where the last
    // mode left it.
    if (std::exchange(m_bStarts, false))
        m_fWet = wet(0);
    bool bDry = m_fWet < 1.0f;
    for (long k = 0; k < m_pProcData.m_lNumSubBlocks && !bDry; ++k)
        bDry = wet(k) < 1.0f;
    // Here m_fWet is 1 and so is every target, so it needs no update.
    if (!bDry)
        return m_Shaper.Process();
    // Input and output may be the same buffer, as in CZestFX, so the dry sound is saved before the
    // shaper runs.
    for (long c = 0; c < m_lChannels; ++c)
        std::copy_n(m_apIn[c], lFrames, m_avDry[c].data());
    m_Shaper.Process();
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const int n = int(std::min(lBlock, lFrames - lFrom));
        // The line reaches wet(k) at the block's last frame. When the amount goes from 0.25 to
        // 0.5, the share goes from 0.5 to 1, by 1/32 a frame in a block of 16.
        const float fFrom = m_fWet, fStep = (wet(k) - fFrom) / float(n);
        for (long c = 0; c < m_lChannels; ++c) {
            float const* const pDry = m_avDry[c].data() + lFrom;
            float* const pOut = m_apOut[c] + lFrom;
            for (int i = 0; i < n; ++i)
                pOut[i] = pDry[i] + (fFrom + fStep * float(i + 1)) * (pOut[i] - pDry[i]);
        }
        m_fWet = wet(k);
    }
}
}
