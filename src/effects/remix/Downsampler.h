#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/oscillators/BlitOsc.h"
#include "effects/remix/LiveRemixerFX.h"
#include "framework/Source.h"

inline namespace vxdsp {

// Samples the sound as often as a tone swings, and holds each sample until the next one. In its extreme mode every
// other sample is inverted, and the bass stays.
class CLiveRemixerFX_Downsampler final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Downsampler(TRemixStage& stage);

    void SetFrequency(float fNote) { m_Note.SetValue(fNote, false); } // 69 is 440 Hz
    void SetRingModMode(bool bOn);

private:
    void FXStart() override;
    void FXProcess() override;
    void PlanHold();
    void Hold(size_t c);

    static constexpr float kLongestHold = 255.0f / 44100.0f; // seconds
    const long m_lHistory;
    CSource m_Note;
    CBlitOsc m_Impulses;
    CBiquadChain m_BassFilter;
    CGlide m_Bass;
    float m_fHold = 0.0f; // frames, at the end of the last block; 0: no block yet
    CAlignedBuffer<float> m_vNote, m_vImpulses, m_vHold;
    std::vector<CAlignedBuffer<float>> m_vBass;
    std::vector<CAlignedBuffer<double>> m_vSums; // of all samples up to each frame
};
}
