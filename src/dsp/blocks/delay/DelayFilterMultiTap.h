#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <memory>

inline namespace vxdsp {

// A delay for one or two channels with up to 100 taps each. The taps are added to what the outputs hold. A tap's new
// delay or gain fades in over one block. For callers outside the library.
class CDelayFilterMultiTap : public CGen
{
public:
    CDelayFilterMultiTap(CProcData& procData, float fMaxDelayMs, long lChannels, long lTaps);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override; // the next block takes its delays without a fade
    void Process() override;
    virtual void TickleMemory();

    // A channel below 0: both
    void SetDelayTimeOfTap_ms(float fMilliseconds, long lTap, long lChannel);
    void SetDelayTimeOfTap(long lSamples, long lTap, long lChannel); // at least 1
    void SetTapGainOfTap(float fGain, long lTap, long lChannel);
    void SetNumTaps(long lTaps, long lChannel);

private:
    static constexpr long kMaxChannels = 2, kMaxTaps = 100;

    struct TTap
    {
        TShared<long> m_lTarget{ 1 };
        TShared<float> m_fGain{ 0.0f };
        long m_lDelay = 1;
        float m_fPlayedGain = 0.0f;
    };
    struct TChannel
    {
        std::unique_ptr<CDelayLine> m_pLine;
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
        TShared<long> m_lTaps{ 0 };
        TTap m_aTaps[kMaxTaps];
    };
    template <class F> void ForEachTap(long lTap, long lChannel, F&& f);

    TChannel m_aChannels[kMaxChannels];
    long m_lChannels, m_lMaxDelay = 1;
    bool m_bProcessed = false; // since the last reset
};
}
