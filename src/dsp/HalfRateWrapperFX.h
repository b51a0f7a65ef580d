#pragma once
#include "dsp/blocks/SumBuffer.h"
#include "dsp/filters/BiquadChainFX.h"
#include "dsp/spectral/BufferUpDownSampler.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Runs one or two block effects at half the sample rate, which halves their cost. The effects stay the caller's.
class CHalfRateWrapperFX : public CBasicFX
{
public:
    // fCutoff: Hz, of a fourth-order low-pass before the rate is halved; 0: none. pSecond: null for none.
    CHalfRateWrapperFX(float fFs, CBasicFX* pFirst, CBasicFX* pSecond, float fCutoff, long lMaxFrames);

    long GetProcessDelay() override;
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    struct TBuffers
    {
        TBuffers(long lChannels, long lFrames) : m_vData(size_t(lChannels * lFrames)), m_vpStart(size_t(lChannels))
        {
            for (size_t c = 0; c < m_vpStart.size(); ++c)
                m_vpStart[c] = m_vData.data() + c * size_t(lFrames);
        }
        CAlignedBuffer<float> m_vData;
        std::vector<float*> m_vpStart;
    };

    CBasicFX *m_pFirst, *m_pSecond;
    CBufferUpDownSampler m_Resampler;
    std::unique_ptr<CBiquadChainFX> m_pPreFilter;
    std::vector<float*> m_vpNone; // null pointers: the effects' inputs when the block has none
    // Two frames make one at half the rate. Between blocks either an input frame waits for its second one (m_lWaiting
    // is 1), or a finished output frame waits for the next block.
    TBuffers m_Input, m_Half, m_Output;
    long m_lWaiting = 0;
};

// Cuts a block into shorter ones. GetSplittedInfo gives out each piece in a TProcessInfo of its own; after it is
// processed, WriteBackToSourceInfo copies its output into the source's.
class CBufferSplitter
{
public:
    // uMaxFrames: longest piece; the source may have twice as many
    CBufferSplitter(unsigned long uInputs, unsigned long uOutputs, unsigned long uMaxFrames);
    void SetSourceInfo(TProcessInfo* pSource);
    // uFrames: the length asked for, then the piece's own. False, with 0 frames: nothing is left.
    bool GetSplittedInfo(TProcessInfo** ppInfo, unsigned long& uFrames);
    void WriteBackToSourceInfo();
    void Reset();

private:
    unsigned m_uInputs, m_uOutputs;
    long m_lMaxFrames;
    std::vector<float> m_vData;
    std::vector<float*> m_vpInputs, m_vpOutputs;
    TProcessInfo m_Info;
    TProcessInfo* m_pSource = nullptr;
    CSumBuffer m_Ring;
    long m_lLeft = 0, m_lLast = 0;
};
}
