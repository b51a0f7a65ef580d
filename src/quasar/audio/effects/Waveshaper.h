#pragma once
#include "platform/ObjectHandOver.h"
#include "quasar/audio/effects/BlockGain.h"
#include "quasar/audio/effects/DCBlocker.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/RolloffFilter.h"
#include <mutex>

namespace QuasarAudioLib2 {

// Bends the signal along a drawn curve, at four times the sample rate. New curves fade in. Until the first one comes,
// the sound passes as it is.
class Waveshaper final : public KAEffect
{
public:
    struct TSettings
    {
        float m_fPreGain = 1.0f, m_fPostGain = 1.0f;
        int m_iPreKind = RolloffFilter::kThrough, m_iPostKind = RolloffFilter::kThrough;
        float m_fPreFrequency = 1000.0f, m_fPostFrequency = 1000.0f; // Hz
        ParamRamp m_Mix = { 1.0f, 1.0f };
    };

    explicit Waveshaper(float fSampleRate) { reset(fSampleRate); }
    void reset(float fSampleRate) override;
    void rest() override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, float* pLeft, float* pRight); // 64 frames

    // A setting of the preset says whether the curve is bipolar, see SetCurve
    void setEnvelope(const Envelope* pEnvelope, bool bAtOnce) override;
    // bBipolar: the curve is for inputs from -1 to 1, and moved so that silence stays silent. Else it is for inputs
    // from 0 to 1, and negative ones mirror it.
    void SetCurve(const Envelope& envelope, bool bBipolar, bool bAtOnce);

private:
    struct TCurve
    {
        static constexpr int kEntries = 1024;
        float m_a[kEntries + 3]; // outputs for inputs from -1 to 1; four are read at a time
        bool m_bAtOnce;          // the change takes a block, else 0.1 s
    };
    static void Shape(const TCurve& curve, const float* pIn, float* pOut);

    std::mutex m_PublishMutex;
    TObjectHandOver<TCurve> m_Curves;

    // The audio thread's
    bool m_bFresh = true;
    float m_fFade = 0.0f, m_fFadeStep = 0.0f; // to a new curve
    float m_fWet = 0.0f, m_fWetStep = 0.0f;   // fades in if the first curve comes late
    float m_aLast[2];                         // last sample of the last block, left and right
    BlockGain m_PreGain, m_PostGain;
    RolloffFilter m_PreFilter, m_PostFilter;
    DCBlocker m_DCBlocker;
};

} // namespace QuasarAudioLib2
