#pragma once
#include "platform/AlignedBuffer.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/KnobArrival.h"

namespace QuasarAudioLib2 {

// Flanger and chorus: a sine sweeps a short delay with feedback, on the right in the opposite direction. A new delay or
// depth fades in.
class Flanger final : public KAEffect
{
public:
    struct TSettings
    {
        float m_fDelay = 0.01f, m_fDepth = 0.0f; // seconds; the sweep only lengthens the delay
        float m_fRate = 0.0f;                    // Hz
        ParamRamp m_Feedback = {}, m_Mix = { 0.5f, 0.5f };
        ParamRamp m_Stereo = { 1.0f, 1.0f }; // 0: the wet signal is mono
    };

    explicit Flanger(float fSampleRate) { reset(fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, int iFrames, float* pLeft, float* pRight);

private:
    struct TTaps
    {
        float m_fDelay = -1.0f, m_fDepth = 0.0f; // frames; -1: not set yet
        bool operator==(const TTaps&) const = default;
    };
    template <bool bFades> float Run(const TSettings& settings, int iFrames, float* pLeft, float* pRight);

    CAlignedBuffer<float> m_Left, m_Right; // rings
    TTaps m_Taps, m_OldTaps;
    KnobArrival m_Knobs; // of the taps
    unsigned m_uMask = 0, m_uWrite = 0;
    float m_fPhase = 0.0f;                  // of the sweep, in 2048ths
    int m_iFadeFrames = 0, m_iFadeLeft = 0; // 0 left: only m_Taps are heard
    int m_iSilentFrames = 0;
};

} // namespace QuasarAudioLib2
