#pragma once
#include "dsp/blocks/delay/FracDelay.h"
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/filters/TwoPole.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "dsp/spectral/Oversampler.h"
#include "framework/BasicFX.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

// Moves all frequencies of a sound by the same number of Hertz, or multiplies it with a sine or another sound. An
// envelope follower and an LFO can modulate shift and mix. The result can be delayed, and fed back through a soft
// limiter. At 44.1 and 48 kHz it runs at twice the sample rate.
class CFrequencyShifter final : public CBasicFX
{
public:
    // kShiftApart shifts the right side the other way
    enum EMode : long { kRingSine, kRingSideChain, kShift, kShiftApart };
    enum EParam : long {
        kFrequency,                                     // -1 to 1
        kRange, kScale,                                 // Hz at a frequency of 1; scale 1: exponential
        kEnvToFrequency, kLfoToFrequency,               // -1 to 1, as the frequency
        kMode, kFeedback, kStereoWidth, kMix,           // an EMode; the others 0 to 1
        kEnvToMix, kLfoToMix,                           // -1 to 1
        kEnvOn, kEnvSensitivity, kEnvAttack, kEnvRelease, // dB, ms
        kLfoOn, kLfoHertz, kLfoBars, kLfoNotes, kLfoSymmetry, kLfoSmoothing, // kLfoNotes: part of a whole note
        kDelayMix, kDelayMs, kDelayBars, kDelayNotes,
        kLowCut, kHighCut                               // Hz, of the feedback in the shift modes
    };

    // lKeys: number of side-chain channels, which follow the inputs. Throws std::invalid_argument for layouts that it
    // can't serve.
    CFrequencyShifter(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    void Coefficients(long lParam, float fValue);                             // an EParam; others change nothing
    static float ShiftOfValue(float fValue, float fRange, bool bExponential); // Hz
    static float ValueOfShift(float fHertz, float fRange, bool bExponential);
    float GetEnvActivity() const; // the envelope's level, 0 when nothing plays; any thread
    long RegionGate() const;      // frames that it may ring on
    static long FactorFor(float fFs) { return long(fFs) == 44100 || long(fFs) == 48000 ? 2 : 1; }
    long GetProcessDelay() override { return m_Oversampler.GetLatency(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256;
    struct TPeriod // in time with the song, or free
    {
        bool m_bSynced = false;
        CTimeSync m_Sync;
    };
    struct TChannel
    {
        float m_fWet = 0.0f; // the last changed sample, which is fed back
        CTwoPole m_Band;     // filters the feedback
    };
    float Hertz(float fValue) const { return ShiftOfValue(fValue, m_fRange, m_bExponential); }
    void RunControls(const TProcessInfo& info);
    void SetDelays();
    void CalcBand();
    void Feed(float* pHigh, long lChannel, long i, float x, float w);
    void RingModulate(float* const* ppMain, float* const* ppKeys, long lFrames);
    void Shift(float* const* ppMain, long lFrames);

    const float m_fHighFs;
    COversampler m_Oversampler; // left, right and their keys
    CProcData m_ProcData;       // one control value a sample
    CEnvFollower m_Follower;
    CPolyLfo m_Lfo;
    TPeriod m_LfoPeriod, m_DelayPeriod;
    CFracDelay m_aDelay[2];
    CAlignedBuffer<float> m_vKeySum, m_vEnvelope, m_vLfo, m_vMix, m_vSilence, m_vLost;
    CAlignedBuffer<float> m_vStep;        // phase steps of the carrier, cycles
    CAlignedBuffer<float> m_avCarrier[2]; // at the high rate

    float m_fFrequency = 0.0f, m_fRange = 5000.0f, m_fFeedback = 0.0f, m_fStereoWidth = 0.25f, m_fMix = 0.0f;
    float m_fEnvToFrequency = 0.0f, m_fLfoToFrequency = 0.0f, m_fEnvToMix = 0.0f, m_fLfoToMix = 0.0f;
    float m_fLowCut = 20.0f, m_fHighCut = 5000.0f, m_fDelayMs = 0.0f, m_fDelayMix = 0.0f;
    bool m_bExponential = false, m_bEnvOn = false, m_bLfoOn = false;
    long m_lMode = kRingSine;

    double m_dPhase = 0.0; // of the carrier, cycles
    float m_fDelaySet = -1.0f;
    CGlide m_FrequencyGlide, m_EnvToFrequencyGlide, m_LfoToFrequencyGlide, m_EnvToMixGlide, m_LfoToMixGlide, m_MixGlide,
        m_FeedbackGlide, m_WidthGlide, m_DelayMixGlide, m_ModeGlide;
    TRamp m_Feedback, m_DelayMix, m_Width;
    TRamp m_NewMode;             // from 0 to 1 after a change of the mode
    TFloat4 m_avAllpass[6] = {}; // both networks of the left side, then of the right one
    TChannel m_aChannels[2];
    TShared<float> m_fActivity{ 0.0f };
    bool m_bStarts = true;
};
}
