// DummyDelay: for development. Every part of the tape and reverse delays has its own parameters.
#include "dsp/blocks/Reverser.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/delay/DelayExtFB.h"
#include "effects/dynamics/ClipCompressor.h"
#include "effects/pedalboard/PedalStages.h"
#include "platform/VectorDSP.h"

// Runs a delay whose surroundings can be rewired: a reverser in front, tape stages, and a clipper
// with compressor either behind the delay or inside its feedback loop. TParts holds the stages,
// which share one CProcData, and SubclassExecute runs them in place on the output buffers.
// PedalChange passes sound settings straight to the stages; the delay's own settings go through
// SetDelay, and the three routing switches also go through Rewire. Rewire stores the switches as
// flags that SubclassExecute follows, plugs the matching stage into the feedback loop and resets
// everything. SubclassSetup has to create the parts before any of this can happen.
inline namespace vxdsp {

namespace {
// The order is part of the logic: PedalChange tests ranges such as kClipDrive to kClipShelfFreq
// and kReverse to kInFeedback, and works out compressor coefficient numbers from the distance to
// kCompType. Inserting or moving an entry changes what those tests catch.
enum EDummyDelayParam : int {
    kDelay = 3, kFeedback, kMix, kReverse, kTape, kInFeedback,
    kClipDrive, kClipTone, kClipSymmetry, kClipMix, kClipFilter, kClipLowPass, kClipShelfGain, kClipShelfFreq,
    kCompType, kCompThreshold, kCompRatio, kCompAttack, kCompRelease, kCompAutoRelease, kCompMakeUp, kCompSoftKnee,
    kCompDetector, kCompAutoGain, kCompDistortion,
    kLoCut, kHiCut, kSmooth, kRandomRate, kRandomIntensity, kLfoRate, kLfoIntensity
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index                         kind                  name                        short             unit  min  max positions preset
    { CStompBoxBaseShell::kState,    EParamKind::Menu,     "Global: Pedal State",        "State",           "",   0,    0,     0,   1,     "%f", { .menu = { { "Bypassed" }, { "Active" } } } },
    { kDelay,                        EParamKind::PolySync, "Global: Delay",              "Delay",           "ms", 20,   1500,  127, 220,   "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.2f, .notes = 21 } },
    { kFeedback,                     EParamKind::Linear,   "Global: Feedback",           "Feedback",        "%",  0,    100,   100, 50,    "%f", { .plus = true } },
    { kMix,                          EParamKind::Linear,   "Global: Mix",                "Mix",             "%",  0,    100,   100, 50,    "%f", { .plus = true } },
    { kReverse,                      EParamKind::Menu,     "Global: Reverse State",      "State",           "",   0,    0,     0,   0,     "%f", { .softMute = true, .menu = { { "Off" }, { "On" } } } },
    { kTape,                         EParamKind::Menu,     "Global: Tape State",         "State",           "",   0,    0,     0,   0,     "%f", { .softMute = true, .menu = { { "Off" }, { "On" } } } },
    { kInFeedback,                   EParamKind::Menu,     "Global: ClipCompInFB State", "State",           "",   0,    0,     0,   0,     "%f", { .softMute = true, .menu = { { "Off" }, { "On" } } } },
    { kClipDrive,                    EParamKind::Linear,   "Clip: Drive",                "Drive",           "dB", 0,    50,    50,  0,     "%f", { .plus = true } },
    { kClipTone,                     EParamKind::Log,      "Clip: Tone",                 "Tone",            "Hz", 20,   20000, 255, 450,   "%f", { .plus = true, .digits = -2 } },
    { kClipSymmetry,                 EParamKind::Linear,   "Clip: Symmetry",             "Symmetry",        "%",  -100, 100,   200, 0,     "%f", { .plus = true } },
    { kClipMix,                      EParamKind::Linear,   "Clip: Mix",                  "Mix",             "%",  0,    100,   100, 50,    "%f", { .plus = true } },
    { kClipFilter,                   EParamKind::Log,      "Clip: Clip Filter",          "Clip Filter",     "Hz", 20,   20000, 255, 5000,  "%f", { .plus = true, .digits = -2 } },
    { kClipLowPass,                  EParamKind::Log,      "Clip: LP Filter",            "LP Filter",       "Hz", 20,   20000, 255, 5000,  "%f", { .plus = true, .digits = -2 } },
    { kClipShelfGain,                EParamKind::Linear,   "Clip: Shelf Gain",           "Shelf Gain",      "dB", -30,  3,     33,  0,     "%f", { .plus = true } },
    { kClipShelfFreq,                EParamKind::Log,      "Clip: Shelf Freq",           "Shelf Freq",      "Hz", 20,   20000, 255, 5000,  "%f", { .plus = true, .digits = -2 } },
    { kCompType,                     EParamKind::Menu,     "Comp: Type",                 "Type",            "",   0,    0,     0,   0,     "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "Juniper" }, { "ClassA_R" }, { "ClassA_U" }, { "VCA" }, { "FET" }, { "Opto" } } } },
    { kCompThreshold,                EParamKind::Linear,   "Comp: Threshold",            "Threshold",       "dB", -50,  0,     100, -20,   "%f", { .plus = true } },
    { kCompRatio,                    EParamKind::Log,      "Comp: Ratio",                "Ratio",           ":1", 1,    30,    85,  2,     "%f", { .plus = true, .digits = -2 } },
    { kCompAttack,                   EParamKind::Linear,   "Comp: Attack",               "Attack",          "ms", 0,    200,   200, 20,    "%f", { .plus = true } },
    { kCompRelease,                  EParamKind::Log,      "Comp: Release",              "Release",         "ms", 5,    5000,  119, 100,   "%f", { .plus = true, .digits = -2 } },
    { kCompAutoRelease,              EParamKind::Menu,     "Comp: AutoRelease State",    "State",           "",   0,    0,     0,   0,     "%f", { .menu = { { "Off" }, { "On" } } } },
    { kCompMakeUp,                   EParamKind::Linear,   "Comp: MakeUp Gain",          "Gain",            "dB", -20,  50,    70,  0,     "%f", { .plus = true } },
    { kCompSoftKnee,                 EParamKind::Linear,   "Comp: Soft Knee",            "Soft Knee",       "",   0,    1,     100, 0 },
    { kCompDetector,                 EParamKind::Menu,     "Comp: Rms/Peak",             "State",           "",   0,    0,     0,   0,     "%f", { .menu = { { "Rms" }, { "Peak" } } } },
    { kCompAutoGain,                 EParamKind::Menu,     "Comp: AutoGain Type",        "Type",            "",   0,    0,     0,   1,     "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "Off", 1 }, { "0dB", -0.0f }, { "-12dB", -12 } } } },
    { kCompDistortion,               EParamKind::Menu,     "Comp: Distortion Type",      "Type",            "",   0,    0,     0,   0,     "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "Off" }, { "Soft" }, { "Hard" }, { "Clip" } } } },
    { kLoCut,                        EParamKind::Log,      "Tape: Lo Cut",               "LoCut",           "Hz", 20,   20000, 255, 40,    "%f", { .plus = true, .digits = -2 } },
    { kHiCut,                        EParamKind::Log,      "Tape: Hi Cut",               "HiCut",           "Hz", 20,   20000, 255, 16000, "%f", { .plus = true, .digits = -2 } },
    { kSmooth,                       EParamKind::Linear,   "Tape: Smooth",               "Smooth",          "ms", 0,    1000,  255, 310,   "%f", { .plus = true } },
    { kRandomRate,                   EParamKind::Linear,   "Tape: Random Rate",          "RandomRate",      "Hz", 0,    25,    255, 0,     "%f", { .plus = true } },
    { kRandomIntensity,              EParamKind::Linear,   "Tape: Random Intensity",     "RandomIntensity", "%",  0,    100,   100, 0,     "%f", { .plus = true } },
    { kLfoRate,                      EParamKind::Linear,   "Tape: Lfo Rate",             "LfoRate",         "Hz", 0,    25,    255, 0,     "%f", { .plus = true } },
    { kLfoIntensity,                 EParamKind::Linear,   "Tape: Lfo Intensity",        "LfoIntensity",    "%",  0,    100,   100, 0,     "%f", { .plus = true } },
};

namespace {
class CStompBoxDummyDelay final : public CStompBoxBaseShell
{
public:
    // The argument is ignored: the shell gets false whatever the caller passes.
    explicit CStompBoxDummyDelay(bool) : CStompBoxBaseShell(eSBBaseTypeDummyDelay, false) {}

    long SubclassSetup() override
    {
        // SubclassExecute indexes the inputs with the number of output channels, so the two counts
        // have to agree.
        NeedEqualChannels(GetNameText());
        // Comes before the controllers because PedalChange uses m_pParts without checking it.
        m_pParts = std::make_unique<TParts>(GetMaxFrames(), GetSampleRate(), NumOutputChannels(), IsRenderQualityOne());
        AddControllers(kParams);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        TParts& parts = *m_pParts;
        if (lIndex == kMix) {
            // The wet share grows with the square of the knob, and the scale then makes the
            // squares of both gains add up to 1. Mix 50 gives shares of 0.25 and 0.75, and after
            // scaling about 0.32 wet and 0.95 dry. The shares add up to 1, so the root is never
            // zero.
            const float fWet = 0.0001f * fValue * fValue, fDry = 1.0f - fWet,
                        fScale = 1.0f / std::sqrt(fWet * fWet + fDry * fDry);
            SetDryScale(fScale * fDry);
            SetWetScale(fScale * fWet);
        } else if (lIndex >= kClipDrive && lIndex <= kClipShelfFreq)
            parts.ForSound([&](auto& stage) {
                // The clipper takes its eight values together, so one changed knob sends them all.
                // The shelf's frequency goes before its gain here, the reverse of their order in
                // the enum.
                stage.SetClipCoefs(CtrlValue(kClipDrive), CtrlValue(kClipTone), CtrlValue(kClipSymmetry),
                                   CtrlValue(kClipMix), CtrlValue(kClipFilter), CtrlValue(kClipLowPass),
                                   CtrlValue(kClipShelfFreq), CtrlValue(kClipShelfGain));
            });
        else if (lIndex >= kCompType && lIndex <= kCompDistortion) {
            // Behind the ratio the compressor also takes the position of the ratio's control
            const long lCoef = lIndex - kCompType + (lIndex > kCompRatio);
            // Numbers run 0 for the type, 1 for the threshold and 2 for the ratio; 3 is the
            // ratio's position, so the attack is 4 and the distortion type 11.
            parts.ForSound([&](auto& stage) {
                stage.SetCompCoef(lCoef, fValue);
                // The position is logarithmic over the ratio's range of 1 to 30: a ratio of 1
                // gives 0, 2 gives about 0.2 and 30 gives 1.
                if (lIndex == kCompRatio)
                    stage.SetCompCoef(lCoef + 1, std::log(fValue) / std::log(30.0f));
            });
        } else if (lIndex == kLoCut || lIndex == kHiCut) {
            // Both cuts go in one call, so either knob sends the pair. Both tape stages get them,
            // whichever is in use.
            for (CTrueTapeProc& tape : parts.m_aTape)
                tape.SetBandpass(CtrlValue(kLoCut), CtrlValue(kHiCut));
        } else if (lIndex == kRandomRate)
            parts.m_Random.SetRate(fValue);
        else if (lIndex == kLfoRate)
            parts.m_Lfo.SetRate(fValue);
        else {
            // Takes the delay time, feedback, smoothing and modulation depths as well as the three
            // switches. Only the switches go on to Rewire, because it resets all stages, which a
            // turn of a knob must not do.
            SetDelay();
            if (lIndex >= kReverse && lIndex <= kInFeedback)
                Rewire();
        }
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        TParts& parts = *m_pParts;
        // The shared block data has to be set before any stage runs. The two oscillators come next
        // because they fill the modulation buffers that the delay reads further down.
        parts.m_Data.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        parts.m_Random.Process();
        parts.m_Lfo.Process();
        // From here on the stages work in place on the outputs, so the input is copied there
        // first, unless the host already passes the same buffer for both.
        for (long c = 0; c < NumOutputChannels(); ++c)
            if (pInfo->m_ppInputs[c] != pInfo->m_ppOutputs[c])
                Vec::Copy(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], Vec::TLen(pInfo->m_lFrames));
        const auto Run = [&](CGen& stage) {
            for (long c = 0; c < NumOutputChannels(); ++c) {
                stage.SetInput(c, pInfo->m_ppOutputs[c]);
                stage.SetOutput(c, pInfo->m_ppOutputs[c]);
            }
            stage.Process();
        };
        // The element [1] stages belong to the reversed sound. With tape on, it goes through the
        // second tape; without tape, it gets the second clipper only if the first one sits in the
        // feedback loop.
        if (m_bReverse) {
            Run(parts.m_Reverser);
            if (m_bTape)
                Run(parts.m_aTape[1]);
            else if (m_bInFeedback)
                Run(parts.m_aClip[1]);
        }
        // An element [0] stage has one place at a time: in this chain, or inside the delay where
        // Rewire put it. Running it here as well would process it twice per block with the same
        // state.
        if (m_bTape && !m_bInFeedback)
            Run(parts.m_aTape[0]);
        Run(parts.m_Delay);
        if (!m_bInFeedback)
            Run(parts.m_aClip[0]);
    }
    // Resets the stages that are not in the current route too, so that one switched in later does
    // not bring along old sound.
    void OnReset() override
    {
        TParts& parts = *m_pParts;
        for (CGen* p : { static_cast<CGen*>(&parts.m_Reverser), static_cast<CGen*>(&parts.m_Delay),
                         static_cast<CGen*>(&parts.m_Random), static_cast<CGen*>(&parts.m_Lfo) })
            p->Reset();
        parts.ForSound([](auto& stage) { stage.Reset(); });
    }

private:
    // Holds all stages and their shared data, built in one go. The constructor wires the
    // modulation buffers to the delay for good; only the feedback module changes later.
    struct TParts
    {
        TParts(long lMaxFrames, float fFs, long lChannels, bool bLow)
            : m_Data(lMaxFrames, fFs, 0.0004f), m_Random(m_Data, false), m_Lfo(m_Data, false),
              m_Reverser(m_Data, lChannels, 1500.0f),
              m_Delay(m_Data, lChannels), m_aClip{ { m_Data, lChannels, 512, bLow }, { m_Data, lChannels, 512, bLow } },
              m_aTape{ { m_Data, lChannels, std::make_unique<CClipComp>(m_Data, lChannels, 512, bLow) },
                       { m_Data, lChannels, std::make_unique<CClipComp>(m_Data, lChannels, 512, bLow) } },
              m_vRandom(size_t(m_Data.m_lNumControlBlocks)), m_vLfo(size_t(m_Data.m_lNumControlBlocks))
        {
            m_Random.SetWave(CPolyLfo::kSampleAndHold);
            m_Random.SetOutput(0, m_vRandom.data());
            m_Lfo.SetWave(CPolyLfo::kSine);
            m_Lfo.SetOutput(0, m_vLfo.data());
            // The reverser gives out only reversed sound; the straight sound is mixed in through
            // SetDryScale.
            m_Reverser.SetDry(-1, 0.0f);
            m_Reverser.SetWet(-1, 100.0f);
            for (long c = 0; c < lChannels; ++c) {
                m_Delay.SetModulation(c, m_vRandom.data());
                m_Delay.SetLFO(c, m_vLfo.data());
            }
            CGen* pStage = m_aClip;
            m_Delay.SetExtFBModule(1, &pStage); // allocates now what later changes need
            // Back to an empty loop, which matches m_bInFeedback being false at the start.
            m_Delay.SetExtFBModule(0, nullptr);
            m_Delay.Start();
        }
        // Applies a change to both clippers and both tapes, so that switching the route does not
        // change the sound settings. The callback takes auto& because the two types differ and
        // merely offer the same calls.
        template <class F> void ForSound(F&& change)
        {
            for (int i = 0; i < 2; ++i) {
                change(m_aClip[i]);
                change(m_aTape[i]);
            }
        }

        // Has to stay the first member: the stages are constructed with it, and the buffers below
        // take their size from it.
        CProcData m_Data;
        CPolyLfo m_Random, m_Lfo;
        CReverser m_Reverser;
        CDelayExtFB m_Delay;
        CClipComp m_aClip[2];
        CTrueTapeProc m_aTape[2];
        // One value per control block, written by the oscillators and read by the delay through
        // the pointers set in the constructor.
        CAlignedBuffer<float> m_vRandom, m_vLfo;
    };

    // Sends all delay settings at once, since several depend on the switches. It reads the
    // switches from the controls and not from the flags, because PedalChange calls it before
    // Rewire updates those.
    void SetDelay()
    {
        TParts& parts = *m_pParts;
        const float fDelay = CtrlValue(kDelay), fFeedback = CtrlValue(kFeedback);
        const bool bReverse = CtrlValue(kReverse) != 0.0f, bTape = CtrlValue(kTape) != 0.0f;
        // The Smooth knob counts only with tape on; otherwise the time settles with a fixed 20.
        const float fSmooth = bTape ? CtrlValue(kSmooth) : 20.0f;
        parts.m_Reverser.SetDelay(-1, fDelay);
        parts.m_Reverser.SetDelaySmooth(-1, fSmooth);
        parts.m_Delay.SetDelay(-1, fDelay);
        parts.m_Delay.SetDelaySmooth(-1, fSmooth);
        parts.m_Delay.SetFeedback(-1, 0.000004f * fFeedback * fFeedback * fFeedback);
        parts.m_Delay.SetFeedbackSmooth(-1, bTape ? 50.0f : 20.0f);
        parts.m_Delay.SetWetSmooth(-1, bTape ? 50.0f : 20.0f);
        // Forwards, the delay gives only echoes, as the pedal mixes in the straight sound itself.
        // Backwards, its input is the reversed sound, which has to be heard too: it passes at 100
        // and the echoes follow at the Feedback value, for example 50.
        parts.m_Delay.SetDry(-1, bReverse ? 100.0f : 0.0f);
        parts.m_Delay.SetWet(-1, bReverse ? fFeedback : 100.0f);
        // Wobble belongs to the tape: with tape off both depths are 0, with it on a knob at 100
        // gives 200.
        parts.m_Delay.SetModIntensity(-1, bTape ? 2.0f * CtrlValue(kRandomIntensity) : 0.0f);
        parts.m_Delay.SetLFOIntensity(-1, bTape ? 2.0f * CtrlValue(kLfoIntensity) : 0.0f);
    }
    void Rewire()
    {
        m_bReverse = CtrlValue(kReverse) != 0.0f;
        m_bTape = CtrlValue(kTape) != 0.0f;
        m_bInFeedback = CtrlValue(kInFeedback) != 0.0f;
        // Picks element [0] of either array. The cast is needed because the two arms of the
        // conditional have unrelated pointer types and meet only in CGen.
        CGen* pStage = m_bTape ? static_cast<CGen*>(m_pParts->m_aTape) : m_pParts->m_aClip;
        // The flag serves as the number of modules: 1 puts the stage into the loop, 0 empties it.
        m_pParts->m_Delay.SetExtFBModule(m_bInFeedback, &pStage);
        OnReset();
    }

    std::unique_ptr<TParts> m_pParts;
    bool m_bReverse = false, m_bTape = false, m_bInFeedback = false;
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxDummyDelay)
