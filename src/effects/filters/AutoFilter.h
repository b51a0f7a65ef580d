#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/distortion/WaveShaper.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// A resonant filter that an envelope and an LFO move, between two waveshapers, for one or two channels. The sound or a
// side chain triggers the envelope. Settings belong to the audio thread.
class CAutoFilter final : public CBasicFX
{
public:
    enum EMode : int { kLP6, kLP12, kLP18, kLP24, kHP, kBP, kLP, kPeak, kNotch, kNoFilter };
    // Curves of the distortions
    enum EDistortion : int { kClassic, kSoft5, kSoft9, kSoft13, kTube, kTanh, kScream, kNumDistortions };

    enum EWaveform : int { kSawUp, kSawDown, kTriangle, kPulse, kRandom };

    struct TSettings // percent, unless something else is said
    {
        float m_fPreDistortion = 0, m_fPostDistortion = 0; // 0 to 400
        float m_fCutoff = 50, m_fResonance = 0;            // m_fResonance 0 to 200
        float m_fFatness = 0;                              // restores bass that the ladder's resonance takes away
        int m_iMode = kLP24;
        float m_fOutput = 0; // dB, to 20
        float m_fLfoHz = 1;  // 0.0001 to 10000
        float m_fLfoScale = 100;
        float m_fLfoRateByEnvelope = 0;
        float m_fStereoPhase = 0; // degrees
        int m_iWaveform = kTriangle;
        float m_fPulseWidth = 50;
        float m_fLfoDepth = 0;
        bool m_bRetrigger = false; // the envelope restarts the LFO
        float m_fLfoFadeMs = 0;    // fade-in after each trigger; below 0: fade-out
        float m_fThreshold = -20;  // dB
        float m_fAttackMs = 0, m_fDecayMs = 50, m_fSustain = 50, m_fReleaseMs = 50;
        float m_fEnvelopeDepth = 50;   // -100 to 100
        float m_fEnvelopeDynamic = 50; // how much the envelope depends on the level
        bool m_bRegionGate = true;     // reports how long it rings on
        bool m_bSynced = false;
        int m_iNoteValue = 0;     // -1 to -34, see CLfoSync; others are 32 bars
        float m_fSyncPhase = 180; // degrees: the LFO's phase at the song's bars
        float m_fDry = 0;
        float m_fStereoSpread = 0; // -1 to 1, added to the first cutoff and taken off the second
        bool m_bLinked = false;    // both envelopes follow the mean of the two channels
    };

    // One input may feed two outputs. Throws std::invalid_argument for layouts that aren't possible.
    CAutoFilter(float fFs, long lInputs, long lSideChains, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    // Answers a status of dsp/RangeCheck.h. bKeepLfoSmoothing: the LFO's edges stay as smooth as they were.
    long Coefficients(const TSettings& settings, bool bKeepLfoSmoothing = false);
    void SetDistortions(int iPre, int iPost);                    // an EDistortion each; a change is abrupt
    long RegionGate() const { return m_lRegionGate; }            // frames that it rings on
    float GetLfo() const { return 0.5f * (m_fLfoShown + 1.0f); } // 0 to 1, at the last block's end; 1 above 11 Hz
    float GetEnvelope() const { return m_fEnvelopeShown; }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up
    static constexpr long kSteps = 1024;    // cutoffs from 20 Hz to 20 kHz
    static constexpr float kTop = 0.9f;     // level at which the attack ends
    enum EStage { kRelease, kAttack, kDecay };

    // Coefficients for a cutoff. Ladder: pole, input, and how much of the resonance above the normal range counts;
    // state-variable filter: frequency.
    struct alignas(16) TTuning
    {
        float m_fPole, m_fInput, m_fExtra, m_fFrequency;
    };
    struct TChannel
    {
        // Filters
        float m_aStage[4] = {}, m_fLast = 0.0f, m_fBand = 0.0f, m_fLow = 0.0f;
        // Envelope and LFO
        float m_fFollower = 0.0f, m_fEnvelope = 0.0f, m_fSlow = 0.0f, m_fFade = 0.0f, m_fLfo = 0.0f, m_fCutoff = 0.0f,
              m_fRandom = 0.0f;
        double m_dPhase = 0.0; // -1 to 1; the steps of slow LFOs are too small for a float
        uint32_t m_uSeed = 1;
        EStage m_eStage = kRelease;
    };
    struct TFilterRamps
    {
        TRamp m_Resonance, m_Fatness;
    };

    float Weight(float fMilliseconds) const;
    static float NextRandom(TChannel& c);
    void Move(TChannel& c, long lChannel, const float* pKey, long lFrames, TRamp const& lfoDepth,
              TRamp const& envelopeDepth);
    void FollowSong(long lFrames);
    void FollowFirstChannel();
    template <int kChannels, class F> void Filter(long lFrames, F&& sample);
    template <int kChannels> void RunFilter(TFilterRamps const& ramps, long lFrames);
    TTuning TuningAt(float fPosition) const;
    float CutoffOf(long lChannel) const; // in steps, see kSteps

    CProcData m_ProcData;
    std::vector<TTuning> m_vTunings;
    CLfoSync m_Sync;
    CWaveShaper m_Pre, m_Post;
    CAlignedBuffer<float> m_aKey[2], m_aDry[2], m_aWet[2], m_aPosition[2];
    TChannel m_aChannels[2];
    int m_iOversampling;

    TSettings m_Settings; // some values are converted for the processing loops
    int m_aCurves[2] = {};
    CGlide m_Dry, m_Output, m_Resonance, m_Fatness, m_LfoDepth, m_EnvelopeDepth;
    float m_fPhaseOffset = 0.0f, m_fLfoStep = 0.0f, m_fLfoWeight = 1.0f; // phases go from -1 to 1
    float m_fThreshold = 1.0f, m_fAttack = 1.0f, m_fDecay = 1.0f, m_fReleaseWeight = 1.0f, m_fFollowerRelease;
    float m_fFadeStart = 0.0f, m_fFadeTarget = 1.0f, m_fFadeWeight = 1.0f, m_fCutoffWeight;
    long m_lRegionGate = 0;
    bool m_bJustReset = true;
    float m_fLfoShown = 0.0f, m_fEnvelopeShown = 0.0f;
};
}
