#pragma once
#include "dsp/blocks/SumBuffer.h"
#include "dsp/filters/BiquadChainFX.h"
#include "dsp/spectral/BufferUpDownSampler.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

// Runs one or two block effects at half the sample rate, which halves their cost. They are not owned.
class CHalfRateWrapperFX : public CBasicFX
{
public:
    // fCutoff: a fourth-order low pass before the rate is halved; 0: none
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
    std::vector<float*> m_vpNone; // inputs of effects that have none in this block
    // Two frames make one: of an odd count the last one waits for the next block, and so does one of the results
    TBuffers m_Input, m_Half, m_Output;
    long m_lWaiting = 0;
};

// Hands a call out in pieces of the length that is asked for, in a record of its own, and puts the results back
class CBufferSplitter
{
public:
    // uMaxFrames: of a piece; the source may have twice that
    CBufferSplitter(unsigned long uInputs, unsigned long uOutputs, unsigned long uMaxFrames);
    void SetSourceInfo(TProcessInfo* pSource);
    bool GetSplittedInfo(TProcessInfo** ppInfo, unsigned long& uFrames); // false with 0 frames: all is done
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
