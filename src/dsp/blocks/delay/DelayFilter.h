#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// A delay, comb or allpass for up to 8 channels. With x the input and D the delay,
//     y = delayed gain * memory[D ago] + feed-forward * x        memory = x + feedback * y
// where the plain delay has neither feedback nor feed-forward. A new delay is cross-faded over one block, and so is the
// plain delay's gain; the read position or the allpass coefficient can be modulated sample by sample.
// For callers outside the library.
class CDelayFilter : public CGen
{
public:
    enum FilterMode : int { kDelay, kComb, kAllpass };
    // Modulate the read position, interpolated linearly or by three or four points, or the allpass coefficient
    enum ModulationMode : int { kNone, kReadLinear, kReadQuadratic, kReadHermite, kCoefficient };

    CDelayFilter(CProcData& procData, float fMaxDelayMs, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void SetModulation(long lChannel, float* pBuffer) override; // one value per sample, -1 to 1
    void Reset() override;                                      // the next block takes its delays without a fade
    void Process() override;

    // Below 0: all channels. The shortest delay is 1 sample.
    virtual void SetDelayTime_ms(float fMilliseconds, long lChannel);
    virtual void SetDelayTime(long lSamples, long lChannel);
    // A further tap: the memory of the last block's lCount frames, delayed by the channel's delay less lOffset
    virtual void GetDelayTap(long lOffset, long lChannel, float* pOut, long lCount);
    virtual void TickleMemory();
    void SetFilterMode(FilterMode eMode); // resets, and sets some of the gains: set yours afterwards
    void SetModulationMode(ModulationMode eMode) { m_eModulationMode = eMode; }
    // Depth 1 moves the read position by up to 2.3 ms, less where the delay is short
    void SetModulationParameters(long lChannel, float fDepth, bool bInvert);

    TShared<float> m_fFeedback{ 0.0f }, m_fFeedForward{ 0.0f }, m_fDelayedGain{ 1.0f };

private:
    static constexpr long kMaxChannels = 8, kChunk = 256;

    struct TChannel
    {
        std::unique_ptr<CInterpolatedDelayLine> m_pLine;
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr, *m_pMod = m_pNullBuf;
        TShared<long> m_lTarget{ 1 };
        TShared<float> m_fDepth{ 0.0f };
        long m_lDelay = 1;
        float m_fPlayedGain = 1.0f; // gain at the end of the last block; only the plain delay fades it
    };
    // Values of one channel that hold for a whole block
    struct TBlock
    {
        long m_lFrames, m_lOld, m_lNew;
        float m_fOldRange, m_fNewRange;
        bool m_bMoving;
    };

    void ProcessChannel(TChannel& c);
    void ReadChunk(TChannel& c, const TBlock& block, long lWrite, long lFrom, long lCount, float* pOut);
    void ProcessShort(TChannel& c, const TBlock& block);
    float ModulationRange(long lDelay) const;

    std::vector<TChannel> m_vChannels;
    long m_lMaxDelay;
    TShared<int> m_eMode{ kDelay }, m_eModulationMode{ kNone };
    bool m_bProcessed = false; // since the last reset
};
}
