#pragma once
#include "dsp/filters/Biquad.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/Oversampler.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// An octave above: the low-passed sound rectified, so that every period becomes two. For callers outside the library.
class COctavia : public CGen
{
public:
    COctavia(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_vChannels[lChannel]->m_pInput = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_vChannels[lChannel]->m_pOutput = pBuffer; }
    void Reset() override;
    void Process() override;
    long GetLatency() override { return m_Oversampler.GetLatency(); }

    void SetVolume(float fVolume, bool bAtOnce); // 0: silent, which it is at first; anything else: full level

private:
    static constexpr long kPiece = 512;

    struct TChannel
    {
        explicit TChannel(CProcData& context);
        float *m_pInput = m_pNullBuf, *m_pOutput = nullptr;
        CAlignedBuffer<float> m_Sound{ kPiece };
        CBiquad m_LowPass, m_HighPass;
    };

    CProcData m_Context;
    COversampler m_Oversampler;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    CGlide m_On;
};
}
