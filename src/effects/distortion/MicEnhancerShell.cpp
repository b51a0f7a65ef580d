// Speech Enhancer: takes noise away, corrects a microphone and compresses a voice
#include "dsp/filters/BiquadChainFX.h"
#include "dsp/glide/Glide.h"
#include "effects/dynamics/MBCompressor.h"
#include "effects/mastering/Denoise.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// The numbers have gaps at 2, 3 and 6 to 8. kNumParams is therefore 11 for five controllers, one
// more than the highest index.
enum EMicEnhancerParam : int {
    kDenoise = 1, kMicCorrection = 4, kMicModel, kVoiceEnhance = 9, kEnhanceMode, kNumParams
};
} // namespace

static constexpr float kAutoSelect = -2.0f, kGeneric = -1.0f; // microphones; songs store the numbers

// The Denoise value is the denoiser's threshold as it stands. Mic Model has no case in
// EngineChange, so choosing one doesn't alter the sound. The values of Enhance Mode are row
// numbers in kVoices, so menu and table must keep the same order.
static constexpr TParamRow kParams[] = {
    // index          kind                name              short         unit  min  max  positions preset format
    { kDenoise,       EParamKind::Linear, "Denoise",        "Denoise",    "dB", -60, -20, 40,  -40,      "%.0f", { .plus = true } },
    { kMicCorrection, EParamKind::OnOff,  "Mic Correction", "MicCorrect", "",   0,   0,   0,   0 },
    { kMicModel,      EParamKind::Menu,   "Mic Model",      "Mic Model",  "",   0,   0,   0,   kGeneric, "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "- auto select -", kAutoSelect }, { "Generic", kGeneric, "Generic" } } } },
    { kVoiceEnhance,  EParamKind::OnOff,  "Voice Enhance",  "Enhance",    "",   0,   0,   0,   0,        "%f", { .softMute = true } },
    { kEnhanceMode,   EParamKind::Menu,   "Enhance Mode",   "Enhance",    "",   0,   0,   0,   0,        "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = {
        { "Female Solo", 0, "Female Solo" }, { "Female Voice Over", 1, "Female Voice Over" }, { "Male Solo", 2, "Male Solo" }, { "Male Voice Over", 3, "Male Voice Over" } } } },
};

namespace {
// A filter of the correction for the generic microphone
struct TMicCorrection
{
    // False keeps the filter off even while the correction is on; its values are set all the same.
    bool m_bActive;
    EBiquadType m_eType;
    float m_fHz, m_fQ, m_fGaindB;
};
} // namespace
// A row's place is the filter's number in the chain. Six of the eight take part; the peaks at 200
// and 1200 Hz stay off.
static constexpr TMicCorrection kCorrection[] = {
    { true,  eBQHighPass,   30.0f,    0.7f, 0.0f },
    { true,  eBQLowShelf2,  68.0f,    1.1f, 4.0f },
    { false, eBQPeak,       200.0f,   1.0f, 0.0f },
    { true,  eBQPeak,       490.0f,   1.0f, -2.0f },
    { false, eBQPeak,       1200.0f,  0.7f, 8.0f },
    { true,  eBQPeak,       4150.0f,  1.8f, -5.0f },
    { true,  eBQHighShelf2, 8200.0f,  0.7f, 2.0f },
    { true,  eBQLowPass,    15600.0f, 0.7f, 0.0f },
};
// Sizes the chain and bounds the loops over it, so a new row needs no other change.
static constexpr int kBands = int(std::size(kCorrection));

namespace {
// For each enhance mode: the output gain in dB, and the bands from the highest on
struct TVoicePreset
{
    float m_fGain;
    struct
    {
        // Copied by SetVoice field by field. The crossovers fall from band to band, and SetVoice
        // adds a fourth band below them.
        float m_fCrossover, m_fFloor, m_fExpThreshold, m_fExpRatio, m_fCompThreshold, m_fCompRatio, m_fMakeUp;
    } m_aBands[3];
};
} // namespace
// Indexed by the enhance mode: 0 is Female Solo with -3.2 dB, 3 is Male Voice Over with -2.8 dB.
static constexpr TVoicePreset kVoices[] = {
    { -3.2f, { { 1600, -50, -50, 1.01f, -13, 2.11f, 0 },     { 64,  -42, -50, 1.01f, -15, 2.11f,  0 },  { 60,  -50, -50, 1.01f, -5, 2.11f, 0 } } },
    { -8.0f, { { 1600, -50, -50, 3.05f, -25, 1.76f, -1.5f }, { 90,  -42, -50, 2.57f, -15, 9.75f,  0 },  { 60,  -30, -21, 1.61f, -5, 11.1f, 0 } } },
    { -2.0f, { { 1600, -50, -50, 10.1f, -10, 1.67f, 0 },     { 120, -42, -50, 2.57f, -10, 1.67f,  -1 }, { 100, -30, -50, 1.61f, -5, 1.67f, 0 } } },
    { -2.8f, { { 1600, -50, -50, 10.1f, -10, 9.08f, -1 },    { 120, -42, -50, 2.57f, -10, 15.15f, -4 }, { 100, -30, -41, 1.61f, -5, 7.05f, 0 } } },
};
// Used for both the compressor's setting and the reported delay, which have to agree. At 48000 Hz
// it is 9.6 frames before rounding.
static constexpr float kLookahead = 0.2f; // ms

namespace {
// Sends the sound through denoiser, microphone correction, compressor and a final level. Denoiser
// and correction get every block, while the compressor runs only with Voice Enhance on. OnSetup
// makes all three before any controller exists, because the other methods use them unchecked.
class CMicEnhancerShell final : public CPlugInShell
{
public:
    CMicEnhancerShell() : CPlugInShell("Speech Enhancer", "Speech En", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(264), kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "cleans up speech: noise, tone and level";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Settings bring "auto select" back as the microphone that it has chosen
    bool ComesBackOtherwise(long lIndex) const override { return lIndex == kMicModel; }
    // The denoiser's frame counts even when nothing else is on, since each block passes through
    // it. The lookahead counts only while OnExecute runs the compressor.
    long GetProcessDelay() override
    {
        return CDenoise::kFrame +
               (CtrlValue(kVoiceEnhance) > 0.0f ? CMBCompressor::LookaheadFrames(kLookahead, m_fSampleRate) : 0);
    }

    long OnSetup() override
    {
        const long lChannels = NumInputChannels();
        m_pDenoise = std::make_unique<CDenoise>(GetSampleRate(), lChannels);
        m_pCorrection = std::make_unique<CBiquadChainFX>(GetSampleRate(), lChannels, 512, kBands, false);
        m_pCompressor = std::make_unique<CMBCompressor>(GetSampleRate(), lChannels, GetMaxFrames());
        // The level rests at 1 and leaves it only when Voice Enhance is set, which drops it to 0
        // for a fade.
        m_Level = CGlide(CGlide::Frames(10.0f, GetSampleRate()), 1.0f);
        CBiquadChain& chain = *m_pCorrection->GetChain();
        // Sets up every filter, including those that stay off; the Mic Correction switch later
        // only turns them on and off. The last argument is true just for the gain, when type,
        // frequency, Q and gain are all in place.
        for (int b = 0; b < kBands; ++b) {
            chain.SetType(-1, b, kCorrection[b].m_eType, false);
            chain.SetFrequency(-1, b, kCorrection[b].m_fHz, false);
            chain.SetQ(-1, b, kCorrection[b].m_fQ, -3.0f, false);
            chain.SetGaindB(-1, b, kCorrection[b].m_fGaindB, true);
        }
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The other controllers don't enter GetProcessDelay.
        if (lIndex == kVoiceEnhance)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kDenoise:
            // Only the threshold comes from the controller. The other settings are fixed but have
            // to be sent along each time, because they form one parameter set.
            m_pDenoise->Coefficients({ .m_fThreshold = fValue,
                                       .m_fReduction = -9.0f,
                                       .m_fSlope = -0.9f,
                                       .m_fFreqSmoothing = 500.0f,
                                       .m_fTimeSmoothing = 450.0f,
                                       .m_fTransition = 0.52f });
            break;
        case kMicCorrection:
            // Goes through all filters for on and off alike: off clears every one, on takes only
            // the rows marked active.
            for (int b = 0; b < kBands; ++b)
                m_pCorrection->GetChain()->SetActive(-1, b, fValue != 0.0f && kCorrection[b].m_bActive, false);
            break;
        // Switching off passes here too. The path gets longer or shorter by the lookahead, and
        // starting again from silence hides that jump in both directions.
        case kVoiceEnhance:
            m_bEnhances = fValue > 0.0f;
            m_pCompressor->Reset(); // it still holds old sound
            m_Level.JumpTo(0.0f);   // and fades in after this
            break;
        case kEnhanceMode: SetVoice(long(fValue)); break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Has to be first: it alone reads the inputs, and what it writes to the outputs is what
        // the later stages work on.
        m_pDenoise->Process(pInfo);
        // Inputs and outputs are the same buffers here, so correction and compressor replace the
        // sound in place.
        TProcessInfo inPlace(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_pCorrection->Process(&inPlace);
        if (m_bEnhances)
            m_pCompressor->Process(&inPlace);
        // Fetched once per block and used for all channels, so that they fade together. A call for
        // each channel would move the glide on several times.
        const TRamp level = m_Level.Next(pInfo->m_lFrames);
        for (long c = 0; c < NumOutputChannels(); ++c)
            level.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    }
    // The compressor is cleared even while it is switched off, and a fade still under way ends at
    // once.
    void OnReset() override
    {
        m_pDenoise->Reset();
        m_pCorrection->Reset();
        m_pCompressor->Reset();
        m_Level.Jump();
    }

    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The base class has to apply the settings first, because the microphone is read from the
        // controller afterwards. Loading as default selects the generic one whatever was stored;
        // otherwise only auto select is replaced, so -2 becomes -1.
        const bool bApplied = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
        // There is only one microphone to select
        if (bApplied && (lFlags & kLoadAsDefault || CtrlValue(kMicModel) == kAutoSelect))
            GetController(kMicModel)->SetValue(kGeneric);
        // Settings that were refused leave the microphone alone, and the caller learns of it.
        return bApplied;
    }

private:
    // Hands a voice to the compressor as a whole: three bands from the table and one that is the
    // same for all voices. lVoice is used as the index directly, so it must be 0 to 3.
    void SetVoice(long lVoice)
    {
        const auto& voice = kVoices[lVoice];
        CMBCompressor::tParameter aBands[4];
        for (int b = 0; b < 3; ++b) {
            const auto& band = voice.m_aBands[b];
            // The table supplies seven of the twelve values. The others are the same for these
            // three bands in every voice.
            aBands[b] = { band.m_fCrossover,
                          200,
                          200,
                          band.m_fFloor,
                          band.m_fExpThreshold,
                          band.m_fExpRatio,
                          band.m_fCompThreshold,
                          band.m_fCompRatio,
                          band.m_fMakeUp,
                          2,
                          98,
                          2 };
        }
        // The lowest band. Its floor, thresholds, ratios and make-up equal those of the third band
        // of voice 0, but its crossover is 20.
        aBands[3] = { 20, 200, 200, -50, -50, 1.01f, -5, 2.11f, 0, 2, 98, 0 };
        m_pCompressor->Coefficients(3.0f, kLookahead, voice.m_fGain, aBands, 0.0f);
    }

    std::unique_ptr<CDenoise> m_pDenoise;
    std::unique_ptr<CBiquadChainFX> m_pCorrection;
    std::unique_ptr<CMBCompressor> m_pCompressor;
    // Voice Enhance as OnExecute sees it. It is set together with the compressor's reset, so old
    // sound isn't played when the compressor comes back.
    bool m_bEnhances = false;
    CGlide m_Level;
};
} // namespace
}

CPlugInShell* NewInstanceCMicEnhancerShell() { return new CMicEnhancerShell; }
