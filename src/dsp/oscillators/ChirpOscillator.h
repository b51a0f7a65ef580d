#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <mutex>

// A test signal: a sine that sweeps through the whole band, over and over, with the same level everywhere
class CChirpOscillator : public CGen
{
public:
    explicit CChirpOscillator(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long, float* pBuffer) override { m_pOutput = pBuffer; }
    void Reset() override { m_lPosition = 0; }
    void Process() override;
    void SetOrder(long lOrder); // a sweep takes 2^lOrder frames, 2 to 16; silent before the first call
    void SetLevel(float fLevel) { m_fLevel = fLevel; }

private:
    static constexpr long kMaxOrder = 16;

    struct TSweep
    {
        CAlignedBuffer<float> m_vFrames{ size_t(1) << kMaxOrder };
        long m_lLength = 1 << kMaxOrder;
    };

    float* m_pOutput = nullptr;
    TShared<float> m_fLevel{ 1.0f };
    TShared<long> m_lPosition{ 0 };
    TSweep m_Playing;
    std::mutex m_Mutex; // guards the next two
    TSweep m_Next;
    bool m_bFresh = false;
    CAlignedBuffer<double> m_vReal, m_vImag; // SetOrder's
};
