/*
 * Runs a chain of bands either at the sample rate or at twice that rate, between an up- and a
 * down-sampler. Settings go to both chains, but a block passes through just one, which OnProcess
 * picks once at its start; a change of rate resets both. Each rate has its own CProcData, whose
 * BeginBlock must come before the chain runs, because the chain takes its frame count from there.
 */
#include "dsp/filters/BiquadChainDualRateFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CBiquadChainDualRateFX::TDoubleRate::TDoubleRate(float fFs, long lChannels, long lMaxFrames, long lBands,
                                                 bool bPerChannel)
    : m_ProcData(2 * lMaxFrames, 2.0f * fFs, 0.0004f),
      m_Chain(int(lChannels), int(lBands), m_ProcData, true, bPerChannel), m_Sampler(0, 59, 60.0f),
      m_vBuffer(size_t(2 * lMaxFrames * lChannels))
{
    // One allocation is cut into a part for each channel: with at most 512 frames, channel 2
    // starts at 2 * 512 * 2 = 2048.
    for (long c = 0; c < lChannels; ++c)
        m_vpBuffers.push_back(m_vBuffer.data() + 2 * lMaxFrames * c);
}

CBiquadChainDualRateFX::CBiquadChainDualRateFX(float fFs, long lChannels, long lMaxFrames, long lBands,
                                               bool bDoubleRate, bool bPerChannel)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, std::min(lMaxFrames, kMaxFrames)),
      m_ProcData(m_lMaxFrames, fFs, 0.0004f), m_Chain(int(lChannels), int(lBands), m_ProcData, true, bPerChannel),
      m_pDouble(bDoubleRate ? std::make_unique<TDoubleRate>(fFs, lChannels, m_lMaxFrames, lBands, bPerChannel)
                            : nullptr),
      m_vBypass(size_t(lChannels))
{}

void CBiquadChainDualRateFX::Reset()
{
    Both([](CBiquadChain& chain) { chain.Reset(); });
    if (m_pDouble)
        m_pDouble->m_Sampler.Reset();
}

long CBiquadChainDualRateFX::OnProcess(TProcessInfo* pInfo)
{
    const bool bDouble = m_bDoubleRate;
    if (bDouble != m_bRunsDouble) // the chain that takes over still holds what it played last
        Reset();
    m_bRunsDouble = bDouble;

    CBiquadChain& chain = bDouble ? m_pDouble->m_Chain : m_Chain;
    const int iChannels = int(m_lNumInputs), iFrames = int(pInfo->m_lFrames);
    float** ppIn = pInfo->m_ppInputs;
    float** ppOut = pInfo->m_ppOutputs;
    if (bDouble) {
        // The chain works in place on the up-sampled buffers.
        ppIn = ppOut = m_pDouble->m_vpBuffers.data();
        m_pDouble->m_Sampler.UpSampleBuffersWithoutFiltering(iChannels, iFrames, pInfo->m_ppInputs, ppIn);
        m_pDouble->m_ProcData.BeginBlock(2 * iFrames, m_lPosition);
    } else {
        m_ProcData.BeginBlock(iFrames, m_lPosition);
    }
    for (long c = 0; c < iChannels; ++c) {
        if (bDouble && !pInfo->m_ppInputs[c]) // otherwise it would filter its own last block again
            Vec::Clear(ppIn[c], 2ul * (unsigned long)iFrames);
        chain.SetInput(c, ppIn[c]);
        // The chain does not get the buffer of a bypassed channel as its output, so at the double
        // rate that buffer still holds the up-sampled input and goes through the down-sampler with
        // the others, with the same delay.
        chain.SetOutput(c, m_vBypass[c] ? nullptr : ppOut[c]);
    }
    chain.Process();
    // At the normal rate the chain has not written the output of a bypassed channel, so the input
    // is copied there, or m_pNullBuf if there is none.
    if (bDouble)
        m_pDouble->m_Sampler.DownSampleBuffers(iChannels, 2 * iFrames, ppIn, pInfo->m_ppOutputs);
    else
        for (long c = 0; c < iChannels; ++c)
            if (m_vBypass[c] && ppOut[c])
                Vec::Copy(ppIn[c] ? ppIn[c] : CGen::m_pNullBuf, ppOut[c], (unsigned long)iFrames);
    return 0;
}

long CBiquadChainDualRateFX::FillResponseLUT(long lCount, float* pfFreqs, double* pdLUT)
{
    // For 480 points the first table takes 1920 values and the second starts right behind it, at
    // the 4 * lCount that FrequencyResponse skips for the double rate.
    const long lFilled = m_Chain.FillResponseLUT(lCount, pfFreqs, pdLUT);
    return lFilled + (m_pDouble ? m_pDouble->m_Chain.FillResponseLUT(lCount, pfFreqs, pdLUT + lFilled) : 0);
}

long CBiquadChainDualRateFX::FrequencyResponse(float* pIn, float* pOut, double* pdLUT, long lCount)
{
    return ShowsDoubleRate() ? m_pDouble->m_Chain.FrequencyResponse(pIn, pOut, pdLUT + 4 * lCount, lCount)
                             : m_Chain.FrequencyResponse(pIn, pOut, pdLUT, lCount);
}

long CBiquadChainDualRateFX::FrequencyResponse(int iChannel, int iBand, float* pIn, float* pOut, double* pdLUT,
                                               long lCount)
{
    return ShowsDoubleRate()
               ? m_pDouble->m_Chain.FrequencyResponse(iChannel, iBand, pIn, pOut, pdLUT + 4 * lCount, lCount)
               : m_Chain.FrequencyResponse(iChannel, iBand, pIn, pOut, pdLUT, lCount);
}
}
