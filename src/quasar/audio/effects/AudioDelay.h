#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/KnobArrival.h"
#include "quasar/audio/effects/SwitchedFilter.h"

namespace QuasarAudioLib2 {

// Echoes on both sides, whose times follow the song's tempo. The feedback may change sides; two filters work on all
// that enters the lines. A new time fades in.
class AudioDelay final : public KAEffect
{
public:
    static constexpr float kLongest = 12.0f; // seconds

    struct TFilter
    {
        bool m_bOn = false;
        TMMFilterSettings m_Settings;
        float m_fCutoff = 1.0f, m_fResonance = 0.0f;
    };
    struct TSettings
    {
        float m_aSeconds[2] = { 0.5f, 0.5f }; // left and right
        ParamRamp m_aFeedback[2] = {}, m_Mix = { 0.5f, 0.5f };
        ParamRamp m_Cross = {};           // 1: each echo changes sides
        ParamRamp m_Pan = { 0.5f, 0.5f }; // of the input
        bool m_bMono = false;             // the mean of both sides enters the delay
        TFilter m_aFilters[2];
    };

    explicit AudioDelay(float fSampleRate);
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, float* pLeft, float* pRight); // 64 frames
    void rest() override;

    // Seconds for a rate from 0 to 1. bSync: only times of the table; else also times between them
    static float convertParamToDelaySec(float fValue, bool bSync, float fTempo);

private:
    CFadingDelay m_aLines[2];
    SwitchedFilter m_aFilters[2];
    KnobArrival m_aKnobs[2];  // the lines' times
    float m_fMono = -1.0f;    // at the end of the last block; -1: there was none
    long m_lSilentFrames = 0; // silent frames that were the last to enter the lines
};

} // namespace QuasarAudioLib2
