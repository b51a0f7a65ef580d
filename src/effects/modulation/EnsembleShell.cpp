/*
 * Puts the CEnsemble chorus behind the host's plug-in interface, as a parameter table and a thin
 * shell that owns the engine. OnSetup builds the engine from the sample rate, the channel layout
 * and the speaker angles, then adds the controllers and sets their defaults. After that, a
 * controller change sends the whole set of values to the engine, and OnExecute passes the audio on
 * to it. The sound's state lives in the engine, so calls after OnSetup depend on its pointer
 * alone.
 */
#include "effects/modulation/Ensemble.h"
#include "effects/modulation/ModulationBaseShell.h"
#include "platform/Host.h"

inline namespace vxdsp {

namespace {
// Counting starts at 1, so kNumParams is 15 for 14 parameters, and GetNumControllers reports that
// 15.
enum EEnsembleParam : int {
    kMix = 1,
    kVolume,
    kVoices,
    kRate1,
    kIntensity1,
    kRate2,
    kIntensity2,
    kRandomRate,
    kRandomIntensity,
    kPhase,
    kSpread,
    kLfo1,
    kLfo2,
    kRandom,
    kNumParams
};
} // namespace

// The number of positions sets the step: Phase goes from -90 to 100 in 19 steps of 10, Voices in 7
// whole steps. The rates bend at 2 Hz, position 60: about 0.033 Hz a step below it, 0.3 Hz above.
static constexpr TParamRow kParams[] = {
    // index            kind                   name               short     unit  min  max  positions preset
    { kMix,             EParamKind::Linear,    "Mix",              "Mix",    "%",  0,   100, 100, 50 },
    { kVolume,          EParamKind::Linear,    "Effect Volume",    "Effect", "dB", -10, 10,  100, 0 },
    { kVoices,          EParamKind::Linear,    "Voices",           "Voices", "",   1,   8,   7,   3 },
    // Both rates end at 0.1 and 10 Hz. Their scales reach further and stay so: automation stores positions on them.
    { kRate1,           EParamKind::TwoLinear, "Rate LFO 1",       "Rate 1", "Hz", 0,   20,  120, 0.7f, "%f", { .breakValue = 2, .breakPosition = 60 } },
    { kIntensity1,      EParamKind::Linear,    "Intensity LFO 1",  "LFO 1",  "%",  0,   100, 100, 20 },
    { kRate2,           EParamKind::TwoLinear, "Rate LFO 2",       "Rate 2", "Hz", 0,   20,  120, 5.5f, "%f", { .breakValue = 2, .breakPosition = 60 } },
    { kIntensity2,      EParamKind::Linear,    "Intensity LFO 2",  "LFO 2",  "%",  0,   100, 100, 5 },
    { kRandomRate,      EParamKind::Linear,    "Random Rate",      "RndRte", "Hz", 1,   10,  90,  2 },
    { kRandomIntensity, EParamKind::Linear,    "Random Intensity", "RndInt", "%",  0,   100, 100, 0 },
    { kPhase,           EParamKind::Linear,    "Phase",            "Phase",  "%",  -90, 100, 19,  0,    "%f", { .plus = true, .neutral = 0 } },
    { kSpread,          EParamKind::Linear,    "Spread",           "Spread", "%",  0,   200, 100, 100 },
    { kLfo1,            EParamKind::OnOff,     "LFO 1",            "LFO 1",  "",   0,   0,   0,   1 },
    { kLfo2,            EParamKind::OnOff,     "LFO 2",            "LFO 2",  "",   0,   0,   0,   1 },
    { kRandom,          EParamKind::OnOff,     "Random",           "Random", "",   0,   0,   0,   1 },
};

namespace {
class CEnsembleShell final : public CModulationBaseShell
{
public:
    CEnsembleShell() : CModulationBaseShell("Ensemble", nullptr, EPlugInID(161), kMix)
    {
        m_pWhat = "thick chorus of up to eight voices";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return kEnsembleLayouts; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kMix, kVoices, kPhase, kSpread }; }

    long OnSetup() override
    {
        std::vector<float> vAngles;
        for (long c = 0; c < NumOutputChannels(); ++c)
            vAngles.push_back(GetHost()->GetChannelAngle(GetOutputBusFormat(0), c));
        // The vector is local, so the pointer to the angles is good only until OnSetup returns.
        m_pFX = std::make_unique<CEnsemble>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), GetMaxFrames(),
                                            NumOutputChannels() > 2 ? vAngles.data() : nullptr);
        // ControllerChange uses m_pFX without a check, so the engine has to exist before a
        // controller can report a value.
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Whichever controller moved, all values go out together. A switch that is off multiplies
        // its intensity by 0 and leaves the knob alone: 20 % with LFO 1 off arrives as 0. The
        // initializers must keep the order of the fields in TSettings.
        m_pFX->Coefficients({ .m_fMix = CtrlValue(kMix),
                              .m_fVolume = CtrlValue(kVolume),
                              .m_fVoices = CtrlValue(kVoices),
                              .m_fRate1 = CtrlValue(kRate1),
                              .m_fIntensity1 = CtrlValue(kIntensity1) * CtrlValue(kLfo1),
                              .m_fRate2 = CtrlValue(kRate2),
                              .m_fIntensity2 = CtrlValue(kIntensity2) * CtrlValue(kLfo2),
                              .m_fRandomRate = CtrlValue(kRandomRate),
                              .m_fRandomIntensity = CtrlValue(kRandomIntensity) * CtrlValue(kRandom),
                              .m_fPhase = CtrlValue(kPhase),
                              .m_fSpread = CtrlValue(kSpread) });
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CEnsemble> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCEnsembleShell() { return new CEnsembleShell; }
