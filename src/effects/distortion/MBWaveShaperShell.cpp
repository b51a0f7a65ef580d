/*
 * Presents the three-band waveshaper as a plug-in and turns its tables into controllers, one set
 * for the crossover and one for each band. A band's controllers lie at 100, 200 or 300 plus the
 * parameter's number, the scheme that the engine decodes again. Values pass to the engine as they
 * are, except the crossover gains, which become mixer levels. The delay is worked out from the
 * controllers' values alone, so it can be asked for without an engine, while processing and
 * parameter changes need OnSetup to have run.
 */
#include "dsp/Units.h"
#include "effects/distortion/MBWaveShaperFX.h"
#include "effects/distortion/WaveShaperTypes.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// A parameter's index is its number in the engine
using P = CMBWaveShaperFX;

// Index 1 has no parameter in the engine, which ignores that number. The other indices must stay
// equal to the engine's enum.
static constexpr TParamRow kCrossover[] = {
    // index            kind                name                short     unit      min max    positions preset format
    { 1,                EParamKind::Plain,  "Xover",            "",       "",       0,  0,     0,   0 },
    { P::kLowMidHz,     EParamKind::Log,    "Low / Mid",        "L/M",    "Hz",     20, 20000, 300, 200,  "%f", { .digits = -2 } },
    { P::kMidHighHz,    EParamKind::Log,    "Mid / High",       "M/H",    "Hz",     20, 20000, 300, 5000, "%f", { .digits = -2 } },
    { P::kLowMidSlope,  EParamKind::Linear, "Low / Mid Slope",  "L/M S",  "dB/Oct", 12, 24,    24,  0 },
    { P::kMidHighSlope, EParamKind::Linear, "Mid / High Slope", "M/H S",  "dB/Oct", 12, 24,    24,  0 },
    { P::kPostFilter,   EParamKind::OnOff,  "Post Filter",      "PF",     "",       0,  0,     0,   1 },
    { P::kMinPhase,     EParamKind::OnOff,  "MinimalPhase",     "MinPhs", "",       0,  0,     0,   0,    "%f", { .softMute = true } },
};

// Parameters of every band: kNamed get the band's name in front, kUnnamed don't
static constexpr TParamRow kNamed[] = {
    // index              kind                name                  short       unit  min max  positions preset format
    { P::kInputScale,     EParamKind::Linear, "Input Scale",        "InScale",  "",   -1, 1,   200,  0 },
    { P::kReferenceLevel, EParamKind::Linear, "Ref Level",          "RefLevel", "",   -1, 1,   200,  0.05f },
    { P::kShape,          EParamKind::Linear, "Shape",              "Shape",    "",   -1, 1,   200,  0 },
    { P::kDry,            EParamKind::Linear, "Dry",                "Dry",      "",   0,  100, 1000, 0 },
    { P::kWet,            EParamKind::Linear, "Wet",                "Wet",      "",   0,  100, 1000, 100 },
};
// The crossover gain is the one row here whose value doesn't go to Coefficients; see EngineChange.
static constexpr TParamRow kUnnamed[] = {
    { P::kType,              EParamKind::Menu,   "Type",               "Type",    "",   0,  0, 0,   0, "%f", { .softMute = true, .sharedMenu = kWaveShaperTypes } },
    { P::kOversampling,      EParamKind::Menu,   "Oversampling",       "OV",      "",   0,  0, 0,   1, "%f", kOversamplingSwitch },
    { P::kOptimized,         EParamKind::OnOff,  "Optimized Core",     "Opt",     "",   0,  0, 0,   1 }, // does nothing
    { P::kLevelCompensation, EParamKind::OnOff,  "Level Compensation", "LevComp", "",   0,  0, 0,   1 },
    { P::kCrossoverGain,     EParamKind::Linear, "XoverGain",          "X Gain",  "dB", -6, 6, 120, 0 },
};

namespace {
// What differs between the bands: the name and the range of the filter offset.
struct TShaperBand
{
    char const* m_pName;
    TParamRow m_FilterOffset;
};
} // namespace
// The offsets point out of the band: up for the low passes of Low and Mid, down for the high pass
// of High. With crossovers at 200 and 5000 Hz, the presets put the filters at 400, 10000 and 2500
// Hz.
static constexpr TShaperBand kBands[P::kBands] = {
    { "Low",  { P::kFilterOffset, EParamKind::Linear, "Filter offset", "F off", "Oct", 0,   10, 100, 1 } },
    { "Mid",  { P::kFilterOffset, EParamKind::Linear, "Filter offset", "F off", "Oct", 0,   10, 100, 1 } },
    { "High", { P::kFilterOffset, EParamKind::Linear, "Filter offset", "F off", "Oct", -10, 0,  100, -1 } },
};

namespace {
class CMBWaveShaperShell final : public CPlugInShell
{
public:
    CMBWaveShaperShell() : CPlugInShell("MB WaveShaper", "MB WS", "Multi band Waveshaper", 0)
    {
        SetPluginInfo(EPlugInID(296), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "distortion in three separate bands";
    }

    // The highest index is 311, the high band's crossover gain, so this is 312. It spans the
    // unused numbers between the bands too.
    long GetNumControllers() const override { return P::kBands * P::kPerBand + P::kCrossoverGain + 1; }
    long GetProcessDelay() override
    {
        // One oversampling band is enough, because the engine then makes the other bands keep the
        // same latency. The menu's value 2 switches it on, as in the engine.
        bool bOversampling = false;
        for (int b = 1; b <= P::kBands; ++b)
            bOversampling = bOversampling || CtrlValue(b * P::kPerBand + P::kOversampling) > 1.0f;
        return P::DelayAt(GetSampleRate(), CtrlValue(P::kMinPhase) != 0.0f, bOversampling);
    }

    long OnSetup() override
    {
        // Comes before the controllers, because EngineChange uses the engine unchecked. 512 frames
        // is the size of its band buffers.
        m_pFX = std::make_unique<CMBWaveShaperFX>(GetSampleRate(), NumOutputChannels(), 512);
        AddControllers(kCrossover);
        for (int b = 0; b < P::kBands; ++b) {
            const long lFirst = (b + 1) * P::kPerBand;
            // The band's own number, such as 200, carries only its name. The engine has no
            // parameter there.
            AddController(int(lFirst), 0.0f, std::make_unique<CCTRLController>(kBands[b].m_pName, this));
            AddControllers(kNamed, lFirst, kBands[b].m_pName);
            AddControllers(kUnnamed, lFirst);
            AddControllers({ &kBands[b].m_FilterOffset, 1 }, lFirst);
        }
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Exactly the values that GetProcessDelay reads: 7 for the phase, and 107, 207 and 307 for
        // oversampling.
        if (lIndex == P::kMinPhase || lIndex % P::kPerBand == P::kOversampling)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The gain goes to the mixer, where it counts in both phase modes; the crossover's own
        // gain would count with minimal phase only. For example, 211 at 6 dB sets the mid band to
        // a level of about 2. The first test keeps out index 11, which would give band -1.
        if (lIndex > P::kPerBand && lIndex % P::kPerBand == P::kCrossoverGain)
            m_pFX->SetBandLevel(int(lIndex / P::kPerBand) - 1, GainFromDb(fValue));
        else
            m_pFX->Coefficients(lIndex, fValue);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }

private:
    std::unique_ptr<CMBWaveShaperFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCMBWaveShaperShell() { return new CMBWaveShaperShell; }
