/*
 * Runs effects at half the sample rate, and cuts blocks into shorter pieces. The wrapper's
 * OnProcess low-passes the input if a cutoff is set, halves its rate into m_Half, runs the effects
 * there and doubles the rate again. m_lWaiting carries an odd frame over to the next block, so
 * block lengths needn't be even. The splitter works on its own: SetSourceInfo loads a block into
 * m_Ring, then the caller alternates GetSplittedInfo and WriteBackToSourceInfo until the former
 * returns false.
 */
#include "dsp/HalfRateWrapperFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CHalfRateWrapperFX::CHalfRateWrapperFX(float fFs, CBasicFX* pFirst, CBasicFX* pSecond, float fCutoff, long lMaxFrames)
    : CBasicFX(fFs, pFirst->GetNumInputs(), pFirst->GetNumOutputs(), pFirst->GetHost(), lMaxFrames), m_pFirst(pFirst),
      m_pSecond(pSecond), m_Resampler(2, 11, 60.0f), m_vpNone(size_t(m_lNumInputs)),
      m_Input(m_lNumInputs, lMaxFrames + 1), m_Half(std::max(m_lNumInputs, m_lNumOutputs), lMaxFrames / 2 + 1),
      m_Output(m_lNumOutputs, lMaxFrames + 2)
{
    if (fCutoff <= 0.0f || m_lNumInputs < 1)
        return;
    // Two second-order sections in series make the fourth-order low-pass.
    m_pPreFilter = std::make_unique<CBiquadChainFX>(fFs, m_lNumInputs, lMaxFrames, 2, false);
    CBiquadChain& chain = *m_pPreFilter->GetChain();
    for (int iBand = 0; iBand < 2; ++iBand) {
        chain.SetActive(-1, iBand, true, false);
        chain.SetType(-1, iBand, eBQLowPass, false);
        chain.SetFrequency(-1, iBand, fCutoff, true);
    }
    chain.SetQ_VariButtN(-1, 1, 0.71f, 4, 1, true);
}

long CHalfRateWrapperFX::GetProcessDelay()
{
    // The 11 is the one given to m_Resampler and must change with it; 11 / 2 rounds down to 5,
    // which makes 11 frames in total. The effects count frames at half the rate, so theirs count
    // double: 100 frames in m_pFirst alone give 211.
    constexpr long kResampling = 2 * (11 / 2) + 1; // down, up, and the frame that may have to wait
    return 2 * (m_pFirst->GetProcessDelay() + (m_pSecond ? m_pSecond->GetProcessDelay() : 0)) + kResampling;
}

void CHalfRateWrapperFX::Reset()
{
    m_Resampler.Reset();
    m_lWaiting = 0;
    // With m_lWaiting at 0 the next block starts with the frame kept in m_Output, which therefore
    // has to be silent.
    std::fill(m_Output.m_vData.begin(), m_Output.m_vData.end(), 0.0f);
    if (m_pPreFilter)
        m_pPreFilter->Reset();
    m_pFirst->Reset();
    if (m_pSecond)
        m_pSecond->Reset();
}

long CHalfRateWrapperFX::OnProcess(TProcessInfo* pInfo)
{
    if (!pInfo)
        return 0;
    // With none waiting, 5 frames make 2 pairs and leave 1 waiting; the output is the frame kept
    // from before and 4 new ones. If 3 frames follow, they make 2 pairs with the waiting one, and
    // of the 4 new output frames 1 is kept.
    const long lFrames = pInfo->m_lFrames, lPairs = (lFrames + m_lWaiting) / 2, lReady = 1 - m_lWaiting;
    const auto AllThere = [](float** pp, long lCount) {
        return lCount > 0 && pp && std::find(pp, pp + lCount, nullptr) == pp + lCount;
    };
    const bool bInputs = AllThere(pInfo->m_ppInputs, m_lNumInputs),
               bOutputs = AllThere(pInfo->m_ppOutputs, (m_pSecond ? m_pSecond : m_pFirst)->GetNumOutputs());
    float** const ppHalf = m_Half.m_vpStart.data();

    if (bInputs) {
        float* apIn[CBufferUpDownSampler::kMaxChannels];
        const long lChannels = std::min(m_lNumInputs, long(CBufferUpDownSampler::kMaxChannels));
        // New frames go behind the waiting one, which passed m_pPreFilter in its own block and
        // isn't filtered again.
        for (long c = 0; c < lChannels; ++c)
            apIn[c] = m_Input.m_vpStart[c] + m_lWaiting;
        if (m_pPreFilter) {
            TProcessInfo filtered(pInfo->m_lPosition, lFrames, pInfo->m_ppInputs, apIn);
            m_pPreFilter->OnProcess(&filtered);
        } else {
            for (long c = 0; c < lChannels; ++c)
                std::copy_n(pInfo->m_ppInputs[c], lFrames, apIn[c]);
        }
        m_Resampler.DownSampleBuffers(int(lChannels), int(2 * lPairs), m_Input.m_vpStart.data(), ppHalf);
        for (long c = 0; c < lChannels; ++c)
            m_Input.m_vpStart[c][0] = m_Input.m_vpStart[c][2 * lPairs];
    }
    if (lPairs > 0) {
        // With inputs the effects work in place, so the second continues from the first one's
        // output. At position 5 with one frame waiting, the pairs start at 4, which is 2 at half
        // the rate.
        TProcessInfo half((pInfo->m_lPosition - m_lWaiting) >> 1, lPairs, bInputs ? ppHalf : m_vpNone.data(), ppHalf,
                          pInfo->m_pEventSink);
        m_pFirst->Process(&half);
        if (m_pSecond)
            m_pSecond->Process(&half);
    }
    if (bOutputs) {
        float* apOut[CBufferUpDownSampler::kMaxChannels];
        const long lChannels = std::min(m_lNumOutputs, long(CBufferUpDownSampler::kMaxChannels));
        for (long c = 0; c < lChannels; ++c)
            apOut[c] = m_Output.m_vpStart[c] + lReady;
        m_Resampler.UpSampleBuffers(int(lChannels), int(lPairs), ppHalf, apOut);
        for (long c = 0; c < lChannels; ++c) {
            float* const p = m_Output.m_vpStart[c];
            std::copy_n(p, lFrames, pInfo->m_ppOutputs[c]);
            // If no finished frame is left over, lReady is 0 in the next block and its first pair
            // overwrites this value.
            p[0] = p[lFrames];
        }
    }
    m_lWaiting = (lFrames + m_lWaiting) % 2;
    return lFrames;
}

CBufferSplitter::CBufferSplitter(unsigned long uInputs, unsigned long uOutputs, unsigned long uMaxFrames)
    : m_uInputs(unsigned(uInputs)), m_uOutputs(unsigned(uOutputs)), m_lMaxFrames(long(uMaxFrames)),
      m_vData((uInputs + uOutputs) * uMaxFrames), m_vpInputs(uInputs), m_vpOutputs(uOutputs),
      m_Ring(unsigned(uInputs), unsigned(2 * uMaxFrames))
{
    for (size_t c = 0; c < uInputs + uOutputs; ++c)
        (c < uInputs ? m_vpInputs[c] : m_vpOutputs[c - uInputs]) = m_vData.data() + c * uMaxFrames;
    m_Info.m_ppInputs = m_vpInputs.data();
    m_Info.m_ppOutputs = m_vpOutputs.data();
}

void CBufferSplitter::SetSourceInfo(TProcessInfo* pSource)
{
    m_pSource = pSource;
    m_lLeft = pSource->m_lFrames;
    m_lLast = 0;
    m_Info.m_lPosition = pSource->m_lPosition;
    m_Info.m_pEventSink = pSource->m_pEventSink;
    m_Ring.Sum(pSource->m_ppInputs, m_uInputs, unsigned(pSource->m_lFrames), 0);
}

// A source of 100 frames at position 1000, in pieces of up to 64, gives 64 frames at 1000, 36 at
// 1064, then false. uFrames is overwritten each time, so callers set it anew before each call.
bool CBufferSplitter::GetSplittedInfo(TProcessInfo** ppInfo, unsigned long& uFrames)
{
    const bool bMore = m_lLeft > 0;
    const long n = std::min({ long(uFrames), m_lLeft, m_lMaxFrames });
    m_lLeft -= n;
    m_Ring.Read(m_vpInputs.data(), m_uInputs, unsigned(n));
    // The position advances only here, because WriteBackToSourceInfo still needs that of the
    // current piece.
    m_Info.m_lPosition += m_lLast;
    m_Info.m_lFrames = m_lLast = n;
    *ppInfo = &m_Info;
    uFrames = (unsigned long)n;
    return bMore;
}

void CBufferSplitter::WriteBackToSourceInfo()
{
    const long lOffset = m_Info.m_lPosition - m_pSource->m_lPosition;
    for (unsigned c = 0; c < m_uOutputs; ++c)
        std::copy_n(m_vpOutputs[c], m_Info.m_lFrames, m_pSource->m_ppOutputs[c] + lOffset);
}

void CBufferSplitter::Reset()
{
    m_Ring.Clear();
    m_lLeft = m_lLast = 0;
}
}
