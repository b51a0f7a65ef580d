#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/spectral/ConvolverCell.h"
#include "dsp/spectral/UpDownSampler.h"
#include "effects/reverb/convolution/Response.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"

inline namespace vxdsp {

// Plays one response, from all inputs to all outputs, at the sample rate or a fraction of it. It is built completely on
// another thread and then belongs to the audio thread.
class CConvolverBank
{
public:
    static constexpr long kMaxFrames = 512; // in a block

    // response: at the rate fFs / lDivisor. Throws std::bad_alloc.
    CConvolverBank(TResponse const& response, TReverbSpeakers const& speakers, float fFs, long lDivisor);
    static long LatencyAt(long lDivisor);

    // lStep: a block's length, so that many convolvers don't finish their partitions together; 0: all start alike
    void Reset(long lStep);
    void Process(float* const* ppIn, float* const* ppOut, long lFrames);
    void TickleMemory();

    float m_fLoudness = 1.0f; // the gain at which it is as loud as others

private:
    struct TCell // the convolution of one source
    {
        long m_lSource;
        std::unique_ptr<CConvolverCell> m_pConvolver;
        std::unique_ptr<CDownSampler> m_pDown;
        CAlignedBuffer<float> m_Input; // at the lower rate
    };
    struct TBus // a speaker, or a component of a sound field
    {
        std::unique_ptr<CUpSampler> m_pUp;
        CAlignedBuffer<float> m_Inner, m_Outer;
    };
    struct TFeed // a piece of a response
    {
        TResponsePath const* m_pPath;
        long m_lStart, m_lEnd;
    };

    void AddCell(long lSource, std::vector<TFeed> const& vFeeds);
    void SumInputs(float* const* ppIn, long lFrames);
    void Convolve(TCell& cell, float* pIn);

    long m_lInputs, m_lDivisor, m_lSumDelay;
    float m_fSumGain;
    CProcData m_OuterData, m_InnerData;
    std::vector<TCell> m_vCells;
    std::vector<TBus> m_vBuses;
    std::vector<TResponse::TDecoder> m_vDecoders; // by output, when the buses are components
    CAlignedBuffer<float> m_Sum;
    CDelayLine m_SumDelay;
};
}
