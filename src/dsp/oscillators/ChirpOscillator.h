#pragma once
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/HandOver.h"
#include "platform/Preparation.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// A test signal: a sine that sweeps through the whole band, over and over, with the same level everywhere
class CChirpOscillator : public CGen
{
public:
    explicit CChirpOscillator(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long, float* pBuffer) override { m_pOutput = pBuffer; }
    void Reset() override;
    void Process() override;
    // A sweep takes 2^lOrder frames, 2 to 16. Silent before the first call, and while a new sweep is computed in the
    // background.
    void SetOrder(long lOrder);
    void SetLevel(float fLevel) { m_fLevel = fLevel; }

private:
    static constexpr long kMaxOrder = 16;

    struct TSweep
    {
        CAlignedBuffer<float> m_vFrames{ size_t(1) << kMaxOrder };
        long m_lOrder = 0;
    };
    void Make();

    float* m_pOutput = nullptr;
    TShared<float> m_fLevel{ 1.0f };
    TShared<long> m_lPosition{ 0 }, m_lOrder{ 0 };
    std::unique_ptr<TSweep> m_pPlaying{ std::make_unique<TSweep>() };
    CGlide m_Start; // fades the sweep in after it had to be waited for
    TExchange<TSweep> m_Made{ std::make_unique<TSweep>() };
    // Only used by Make, in the background
    std::unique_ptr<TSweep> m_pNext{ std::make_unique<TSweep>() };
    CAlignedBuffer<double> m_vReal, m_vImag;
    CPreparation m_Making{ [this] { Make(); } }; // last, so that it ends before the members that it uses are destroyed
};
}
