#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "platform/ObjectHandOver.h"
#include "platform/Worker.h"
#include "quasar/audio/effects/BlockGain.h"
#include "quasar/audio/effects/ConvolutionResponse.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/QuasarConvolver.h"
#include "quasar/audio/effects/SwitchedFilter.h"
#include <mutex>

namespace QuasarAudioLib2 {

// Convolves with a response that is made of any sound; behind it two filters. Responses are made outside the audio
// thread and handed over ready to be played.
class ConvolutionReverb final : public KAEffect
{
public:
    explicit ConvolutionReverb(float fSampleRate);
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;

    void rest() override;

    // Sound and curve are copied. Without a waveform, nothing is convolved
    void setWaveform(const float* pLeft, const float* pRight, int iFrames, float fRate) override;
    void setEnvelope(const Envelope* pEnvelope, bool) override;
    void updatePreRender() override { m_bEdited = true; } // a later block requests a new response
    bool render() override;                               // false: there is no waveform

private:
    using TConvolver = std::unique_ptr<QuasarConvolver>; // null: no waveform

    ResponseShape ReadShape() const;
    void RequestAfterEdits(int iFrames);
    void Request();
    void Make();
    void Convolve(float* pLeft, float* pRight, const SProcessParams& params);
    void Filter(int iFilter, const SProcessParams& params, float* pLeft, float* pRight);

    // The sound and the settings from which responses are made
    struct TRecipe
    {
        std::shared_ptr<const StereoSound> m_pSource;
        std::shared_ptr<const Envelope> m_pEnvelope;
        ResponseShape m_Shape;
        float m_fSampleRate;
    };
    std::mutex m_RecipeMutex; // the audio thread only tries it
    TRecipe m_Recipe;
    TShared<bool> m_bEdited{ false }, m_bWaveform{ false }, m_bRequested{ false };
    std::mutex m_MakeMutex; // Make runs on one thread at a time
    TObjectHandOver<TConvolver> m_Convolvers;

    // The audio thread's
    int m_iSinceRequest = 1 << 30; // frames
    int m_iFadeFrames = 0;         // of the fade to a new response that are done
    BlockGain m_Through;           // gain of the unprocessed sound, which is heard without a waveform
    CFadingDelay m_PredelayLeft, m_PredelayRight;
    SwitchedFilter m_aFilters[2];

    CWorker m_Worker; // last member: its thread ends before the others go
};

} // namespace QuasarAudioLib2
