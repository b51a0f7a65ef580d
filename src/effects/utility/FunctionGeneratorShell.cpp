// Oscillator: test signals
#include "effects/utility/FunctionGenerator.h"
#include "framework/PlugInShell.h"
#include "params/ScaleControllers.h"
#include "platform/Preparation.h"
#include <cmath>
#include <limits>

inline namespace vxdsp {

using FX = CFunctionGenerator;

namespace {
// Settings and automation store these numbers
enum EGeneratorParam : int {
    // Stored numbers aside, kPartialsStart to kPartialsPhase must stay next to each other, because
    // EngineChange tests them as a range.
    kFreq = 1, kSaw, kSine, kPulse, kPulseWidth, kNoise, kInput, kRing, kOscillator, kFreqSource, kNote, kOctave, kTune,
    kMode, kOffset, kPartialsStart, kPartialsStop, kPartialsLevel, kPartialsLength, kPartialsCrest, kPartialsPhase,
    kDirtLevel, kDirtMax, kDirtMin, kDirtFlyback, kToneWheel, kNumParams
};
// In the order of the menu of kFreqSource, whose value GetFrequency compares with these.
enum EFreqSource : int { kFromFreq, kFromNote, kFromToneWheel };
} // namespace

// kPartialsStart and kPartialsStop are not in here, because their upper end depends on the sample
// rate. OnSetup adds them by hand.
static constexpr TParamRow kParams[] = {
    // index            kind                name               short     unit   min    max    positions preset format
    { kFreq,           EParamKind::Log,    "Frequency",       "Freq",   "Hz",  20,    20000, 119,   1000, "%f", { .digits = -2 } },
    { kSaw,            EParamKind::Linear, "Sawtooth",        "SAW",    "%",   0,     100,   100,   0 },
    { kSine,           EParamKind::Linear, "Sinewave",        "Sine",   "%",   0,     100,   100,   10 },
    { kPulse,          EParamKind::Linear, "Pulse",           "Pulse",  "%",   0,     100,   100,   0 },
    { kPulseWidth,     EParamKind::Linear, "Pulsewidth",      "PW",     "%",   0,     100,   100,   50 },
    { kNoise,          EParamKind::Linear, "Noise",           "Noise",  "%",   0,     100,   100,   0 },
    { kInput,          EParamKind::Linear, "Input",           "In",     "%",   0,     100,   100,   100 },
    { kRing,           EParamKind::Linear, "Ringmodulation",  "RM",     "%",   0,     100,   100,   0 },
    { kOscillator,     EParamKind::Linear, "Oscillator",      "Osc",    "%",   0,     100,   100,   100 },
    { kFreqSource,     EParamKind::Menu,   "Freq. Source",    "FrqSrc", "",    0,     0,     0,     0,    "%f", { .menu = { { "FREQ" }, { "NOTE" }, { "TW#" } } } },
    { kNote,           EParamKind::Note,   "Note",            nullptr,  "",    0,     0,     0,     9 },
    { kOctave,         EParamKind::Linear, "Octave",          "Oct",    "Oct", -6,    6,     12,    1 },
    { kTune,           EParamKind::Linear, "Tune",            "Tune",   "Hz",  420,   460,   120,   440 },
    { kMode,           EParamKind::Menu,   "Osc Mode",        "OscMde", "",    0,     0,     0,     0,    "%f", { .menu = { { "Normal" }, { "Sine" } } } },
    { kOffset,         EParamKind::Linear, "DC-Offset",       "DC",     "%",   -0.5f, 0.5f,  100,   0 },
    { kPartialsLevel,  EParamKind::Linear, "FFT Level",       "FFTLvl", "%",   0,     100,   100,   0 },
    { kPartialsLength, EParamKind::Menu,   "FFT Length",      "FFTOrd", "",    0,     0,     0,     12,   "%f",
        { .menu = { { "8", 3 }, { "16", 4 }, { "32", 5 }, { "64", 6 }, { "128", 7 }, { "256", 8 }, { "512", 9 }, { "1024", 10 },
                    { "2048", 11 }, { "4096", 12 }, { "8192", 13 }, { "16384", 14 }, { "32768", 15 }, { "65536", 16 } } } },
    { kPartialsCrest,  EParamKind::Linear, "FFT Crest",       "FFTCrt", "%",   0,     1,     100,   1 },
    { kPartialsPhase,  EParamKind::Linear, "FFT Phase",       "FFTCrt", "deg", 0,     90,    90,    0 },
    { kDirtLevel,      EParamKind::Linear, "DirtNoise Level", nullptr,  "%",   0,     100,   100,   0 },
    { kDirtMax,        EParamKind::Linear, "DN Max",          nullptr,  "",    0,     10000, 10000, 0 },
    { kDirtMin,        EParamKind::Linear, "DN Min",          nullptr,  "",    0,     10000, 10000, 0 },
    { kDirtFlyback,    EParamKind::Log,    "DN Flyback",      nullptr,  "",    0.001f, 1,    100,   1,    "%f", { .digits = -2 } },
    { kToneWheel,      EParamKind::Linear, "TW#",             "TW#",    "",    49,    91,    42,    49 },
};

namespace {
// Controller values reach the generator in two ways. ControllerChange gathers the cheap ones into
// one TSettings, while the six for the loop of partials only request a new computation from
// m_pPartials, since an inverse FFT of up to 65536 frames is too much work for each change.
class CFunctionGeneratorShell final : public CPlugInShell
{
public:
    CFunctionGeneratorShell() : CPlugInShell("Oscillator", "Osc", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(144), kNotOffered, s_pUtilityPath, nullptr);
        m_pWhat = "test tones and noise";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMono; }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        // Must exist before the controllers are set up, as ControllerChange and the function below
        // use it without a check.
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumInputChannels());
        m_pPartials = std::make_unique<CPreparation>([this] {
            // The controllers are read when the function runs, not when it is requested, so one
            // run takes in the changes made up to then. The values stand in the order of
            // TPartials' members; the level turns from percent into a gain, 50 into 0.5.
            m_pFX->SetPartials({ CtrlValue(kPartialsStart), CtrlValue(kPartialsStop), 0.01f * CtrlValue(kPartialsLevel),
                                 long(CtrlValue(kPartialsLength)), CtrlValue(kPartialsCrest),
                                 CtrlValue(kPartialsPhase) });
        });
        AddControllers(kParams);
        const auto AddFreq = [this](int iIndex, char const* pName, char const* pShortName, float fPreset) {
            AddController(iIndex, fPreset,
                          std::make_unique<CCTRLLinear>(pName, pShortName, "Hz", 0.0f, 0.5f * GetSampleRate(), 4096,
                                                        this, false, "%f", 0));
        };
        AddFreq(kPartialsStart, "FFT Start", "Start", 0.0f);
        AddFreq(kPartialsStop, "FFT Stop", "Stop", 20000.0f);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The largest long stands for a sound without an end; at a level of 0 the gate goes back
        // to 0.
        if (lIndex == kOscillator) // it sounds without an input, and never ends
            SetRegionGate(CtrlValue(kOscillator) > 0.0f ? std::numeric_limits<long>::max() : 0);
    }
    void EngineChange(long lIndex, float) override
    {
        // The value itself is not needed, because the function given to m_pPartials reads all six
        // controllers afresh. The others are left to ControllerChange.
        if (lIndex >= kPartialsStart && lIndex <= kPartialsPhase)
            m_pPartials->Request();
    }
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Comes before Process, so that a loop it completes can be taken up in this same block.
        m_pPartials->FinishOffline();
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

private:
    float GetFrequency() const;

    std::unique_ptr<FX> m_pFX;
    std::unique_ptr<CPreparation> m_pPartials; // last, so that it ends first
};
} // namespace

// Gives Hz from one of three sources: the frequency controller as it is, a note with its octave,
// or the number of a tone wheel, which is first split into a note and an octave. The tuning
// applies to the last two.
float CFunctionGeneratorShell::GetFrequency() const
{
    // Wheels are counted from 1. Wheel 49 becomes 48, which is note 0 in octave 2, and wheel 91
    // becomes 90, note 6 in octave 5.
    const int iSource = int(CtrlValue(kFreqSource)), iWheel = int(CtrlValue(kToneWheel)) - 1;
    if (iSource == kFromFreq)
        return CtrlValue(kFreq);
    const float fNote = iSource == kFromToneWheel ? float(iWheel % 12) : CtrlValue(kNote),
                fOctave = iSource == kFromToneWheel ? float(iWheel / 12 - 2) : CtrlValue(kOctave);
    // Note 9 in octave 1 makes the exponent 0 and so gives the tuning itself, 440 Hz by default.
    // Wheel 49 has the exponent 2 - 1 - 9 / 12 = 0.25, which gives 523.25 Hz.
    return CtrlValue(kTune) * std::exp2(fOctave - 1.0f + (fNote - 9.0f) / 12.0f);
}

// Ignores which controller has changed and sends a complete set. SetSettings replaces the old
// settings as a whole, so a field left out here would fall back to its default in TSettings; a new
// level needs its line below.
void CFunctionGeneratorShell::ControllerChange(CCTRLController*)
{
    FX::TSettings s;
    // Percent to linear gain: the sine's preset of 10 becomes 0.1.
    const auto SetShare = [&](FX::ELevel eLevel, int iIndex) { s.m_aLevels[eLevel] = 0.01f * CtrlValue(iIndex); };
    SetShare(FX::kSaw, kSaw);
    SetShare(FX::kSine, kSine);
    SetShare(FX::kPulse, kPulse);
    SetShare(FX::kSteps, kNoise);
    SetShare(FX::kInput, kInput);
    SetShare(FX::kRing, kRing);
    SetShare(FX::kOscillator, kOscillator);
    SetShare(FX::kDirt, kDirtLevel);
    // The menu's 0 or 1 is already the gain that fades between the wave and the pure sine, so
    // switching the mode glides like the other levels.
    s.m_aLevels[FX::kPureSine] = CtrlValue(kMode);
    // Not scaled by 0.01: the controller runs from -0.5 to 0.5 and is added to the signal as it
    // is.
    s.m_aLevels[FX::kOffset] = CtrlValue(kOffset);
    // SetSettings limits the frequency, so notes need no check here.
    s.m_fHz = GetFrequency();
    s.m_fPulseWidth = 0.01f * CtrlValue(kPulseWidth);
    s.m_fDirtMin = CtrlValue(kDirtMin);
    s.m_fDirtMax = CtrlValue(kDirtMax);
    // The preset of 1 takes away the whole level in one frame and leaves single-frame impulses;
    // 0.001 lets them fade over thousands of frames.
    s.m_fDirtDecay = CtrlValue(kDirtFlyback);
    m_pFX->SetSettings(s);
}
}

CPlugInShell* NewInstanceCFunctionGeneratorShell() { return new CFunctionGeneratorShell; }
