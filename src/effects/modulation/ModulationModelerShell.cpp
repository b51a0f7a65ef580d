/*
 * Wraps the modulated delay engine in a plug-in that opens nearly all its settings as parameters.
 * OnSetup creates the engine, the parameters from one table and the rules between them.
 * ControllerChange then hands the whole set of values to the engine. The four LFO rates take a
 * path of their own: a free rate goes to the engine when a parameter changes, a rate tied to the
 * song is worked out again before each block. Both ways end in SetEngineRate, which drops values
 * that the engine already has.
 */
#include "effects/modulation/ModulationDelay.h"
#include "effects/modulation/ModulationModelerRules.h"
#include "effects/modulation/SongRate.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;
using namespace ModulationDelay;

namespace {
// The indexes have gaps, such as 3 to 6 and 41, so a loop over them has to expect numbers without
// a parameter. kNumParams is a bound for the indexes and not the number of rows in kParams.
enum EModelerParam : int {
    kParamMix = 2, kTitleDelay = 7, kSweepMin, kSweepMax, kPredelay, kWidth, kParamFeedback, kParamVolumeMod,
    kTitleTweaks = 18, kParamConstantMod, kParamDeWarble, kParamAllpass, kAllpassL, kAllpassR,
    kTitleLfos = 29, kStereo, kParamLfoMix, kPhase,
    kTitleLfo1 = 37, kSync1, kRate1L, kRate1R, kWave1 = 42, kCurve1, kAsymmetry1,
    kTitleLfo2 = 47, kSync2, kRate2L, kRate2R, kWave2 = 52, kCurve2, kAsymmetry2, kNumParams = 57
};
} // namespace

// Each entry has the menu text, the engine's number for the waveform and a short text. Both LFOs
// share this table.
static constexpr TParamEntry kWaves[] = {
    { "Sine", CPolyLfo::kSine, "Sine" },
    { "Triangle", CPolyLfo::kTriangle, "Tri" },
    { "Sawtooth", CPolyLfo::kFallingRamp, "Saw" },
    { "Rectangle", CPolyLfo::kBipolarSquare, "Rect" },
    { "Sample&Hold", CPolyLfo::kSampleAndHold, "S/H" },
    { "Sample&Hold with Lag", CPolyLfo::kSmoothRandom, "Lag S/H" },
    { "Filtered Noise", CPolyLfo::kNoise, "Noise" },
};
static constexpr TParamMore kRateScale{ .digits = 2, .exponent = 4, .linearShare = 0.05f };

// A row carries its own index, so the rows needn't follow the enum: kPredelay (10) stands before
// kSweepMin (8). A new row also needs an entry in kDirect or code in ControllerChange, or else the
// engine never hears of it. kSweepMin and kSweepMax do without, as they only show what the
// predelay and the width result in.
static constexpr TParamRow kParams[] = {
    // index            kind                  name                        short              unit  min  max    positions preset format
    { kParamMix,         EParamKind::Linear,   "Mix",                      "Mix",             "%",  0,    100,   100,  50,    "%.0f", { .plus = true } },
    { kTitleDelay,       EParamKind::Plain,    "Modulation Delay Settings", "",               "",   0,    0,     0,    0 },
    { kPredelay,         EParamKind::Linear,   "Predelay",                 "Predelay",        "ms", 0,    50,    5000, 0.5f,  "%.2f", { .plus = true } },
    { kWidth,            EParamKind::Linear,   "Modulation Width",         "Mod Width",       "ms", 0,    50,    5000, 5,     "%.2f", { .plus = true } },
    { kSweepMin,         EParamKind::Log,      "Minimum Sweep Freq",       "Sweep Min",       "Hz", 20,   20000, 2000, 1000,  "%.2f", { .plus = true, .digits = 3 } },
    { kSweepMax,         EParamKind::Log,      "Maximum Sweep Freq",       "Sweep Max",       "Hz", 20,   20000, 2000, 1000,  "%.2f", { .plus = true, .digits = 3 } },
    { kParamFeedback,    EParamKind::Linear,   "Feedback",                 "FB",              "%",  -99,  99,    198,  0,     "%f",   { .plus = true } },
    { kParamVolumeMod,   EParamKind::Linear,   "Volume Modulation",        "VolMod",          "%",  0,    100,   100,  0 },
    { kTitleTweaks,      EParamKind::Plain,    "Modulation Delay Tweeks",  "",                "",   0,    0,     0,    0 },
    { kParamConstantMod, EParamKind::OnOff,    "ConstantMod",              "CntMod",          "",   0,    0,     0,    0 },
    { kParamDeWarble,    EParamKind::OnOff,    "De-Warble",                "DeWarb",          "",   0,    0,     0,    0 },
    { kParamAllpass,     EParamKind::OnOff,    "All Pass",                 "Allpass",         "",   0,    0,     0,    0 },
    { kAllpassL,         EParamKind::Log,      "All Pass Left",            "AP L",            "Hz", 20,   20000, 100,  1000,  "%f",   { .plus = true, .digits = -2 } },
    { kAllpassR,         EParamKind::Log,      "All Pass Right",           "AP R",            "Hz", 20,   20000, 100,  1000,  "%f",   { .plus = true, .digits = -2 } },
    { kTitleLfos,        EParamKind::Plain,    "Low Frequency Oscillators", "",               "",   0,    0,     0,    0 },
    { kStereo,           EParamKind::Menu,     "Stereo Lfo",               "Stereo Lfo",      "",   0,    0,     0,    1,     "%f",   { .menu = { { "Use Rate R" }, { "Linked" } } } },
    { kParamLfoMix,      EParamKind::Linear,   "LFO Mix",                  "1 / 2",           "%",  0,    100,   100,  0,     "%f",   { .special = "Lfo 1 only" } },
    { kPhase,            EParamKind::Linear,   "Stereo LFO Phase Offset",  "Stereo Phase",    "°",  -180, 180,   360,  180,   "%f",   { .plus = true } },
    { kTitleLfo1,        EParamKind::Plain,    "Lfo 1",                    "",                "",   0,    0,     0,    0 },
    { kSync1,            EParamKind::Sync,     "Lfo 1 Sync Mode",          "Lfo 1 Sync",      "",   0,    0,     0,    0,     "%f",   { .flags = C::kFlagTakenOver } },
    { kRate1L,           EParamKind::PolySync, "Lfo 1 Rate",               "Lfo 1 Rate",      "Hz", 0,    20,    102,  0.5f,  "#3.2f", kRateScale },
    { kRate1R,           EParamKind::PolySync, "Lfo 1 Rate R",             "Lfo 1 Rate R",    "Hz", 0,    20,    102,  0.5f,  "#3.2f", kRateScale },
    { kWave1,            EParamKind::Menu,     "Lfo 1 Waveform",           "Lfo 1 Wave",      "",   0,    0,     0,    7,     "%f",   { .sharedMenu = kWaves } },
    { kCurve1,           EParamKind::Linear,   "Lfo 1 Curve",              "Lfo 1 Curve",     "%",  -1,   1,     200,  0 },
    { kAsymmetry1,       EParamKind::Linear,   "Lfo 1 Asymmetry",          "Lfo 1 Asymmetry", "%",  -1,   1,     200,  0 },
    { kTitleLfo2,        EParamKind::Plain,    "Low 2",                    "",                "",   0,    0,     0,    0 },
    { kSync2,            EParamKind::Sync,     "Lfo 2 Sync Mode",          "Lfo 2 Sync",      "",   0,    0,     0,    0,     "%f",   { .flags = C::kFlagTakenOver } },
    { kRate2L,           EParamKind::PolySync, "Lfo 2 Rate",               "Lfo 2 Rate",      "Hz", 0,    20,    102,  0.21f, "#3.2f", kRateScale },
    { kRate2R,           EParamKind::PolySync, "Lfo 2 Rate R",             "Lfo 2 Rate R",    "Hz", 0,    20,    102,  0.21f, "#3.2f", kRateScale },
    { kWave2,            EParamKind::Menu,     "Lfo 2 Waveform",           "Lfo 2 Wave",      "",   0,    0,     0,    7,     "%f",   { .sharedMenu = kWaves } },
    { kCurve2,           EParamKind::Linear,   "Lfo 2 Curve",              "Lfo 2 Curve",     "%",  -1,   1,     200,  0 },
    { kAsymmetry2,       EParamKind::Linear,   "Lfo 2 Asymmetry",          "Lfo 2 Asymmetry", "%",  -1,   1,     200,  0 },
};

// Parameters whose values the engine takes unchanged
static constexpr struct
{
    EModelerParam m_eParam;
    // Missing from the pairs below are kStereo, whose meaning is reversed for the engine, and the
    // rates, which may be note values.
    TParaID m_eEngine;
} kDirect[] = {
    { kParamMix, kMix },           { kPredelay, kDelayMs },         { kWidth, kWidthMs },
    { kParamFeedback, kFeedback }, { kParamVolumeMod, kVolumeMod }, { kParamConstantMod, kConstantMod },
    { kParamDeWarble, kDeWarble }, { kParamAllpass, kAllpassOn },   { kAllpassL, kAllpassFreqL },
    { kAllpassR, kAllpassFreqR },  { kParamLfoMix, kLfoMix },       { kPhase, kPhaseSpread },
    { kWave1, kLfo1Wave },         { kCurve1, kLfo1Curve },         { kAsymmetry1, kLfo1Asymmetry },
    { kWave2, kLfo2Wave },         { kCurve2, kLfo2Curve },         { kAsymmetry2, kLfo2Asymmetry },
};
// SetEngineRate adds the position in this array to kLfo1RateL, and m_apSong and m_aHertz use the
// same position. Position 2 is the left rate of LFO 2, for example, so a change of order here
// would swap rates.
static constexpr int kRates[] = { kRate1L, kRate1R, kRate2L, kRate2R }; // in the engine's order

namespace {
// The modulated delay with nearly all its settings as parameters, to find new effects
class CModulationModelerShell final : public CPlugInShell
{
public:
    // The engine and the song rates stay null until OnSetup, where the sample rate and the channel
    // counts are read.
    CModulationModelerShell() : CPlugInShell("Modulation Modeler", "ModModeler", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(324), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "chorus, flanger, vibrato: every setting open";
    }

    // One above the highest index that may be used, gaps included.
    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kIsDelay | kRemembersLoudness; } // its feedback rings for long

    long OnSetup() override
    {
        // ControllerChange uses the song rates and the engine without a null check, so both are
        // created before there are any parameters.
        for (auto& pSong : m_apSong)
            pSong = std::make_unique<CSongRate>(GetSampleRate());
        m_pFX = std::make_unique<CModulationDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), 512,
                                                   100.0f, 0, false);
        // The start phases and the sync phases have no parameter, so they are set here once for
        // both LFOs.
        for (const int iLfo : { 0, 1 }) {
            m_pFX->SetParameter(iLfo == 0 ? kLfo1StartPhase : kLfo2StartPhase, 0.0f);
            m_pFX->SetLfoSyncPhase(iLfo, 0.0f, 1, -1);
        }
        // The parameters come before the rules, because the rules look them up by index.
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kSweepMin, kSweepMax, true, 0));
        NewDependency(std::make_unique<CDEPSweepRange>(this, kPredelay, kWidth, kSweepMin, kSweepMax));
        // Each LFO has one sync parameter for its two rates, for example 38 for 39 and 40.
        for (const auto& [iSync, iLeft, iRight] :
             { std::array{ kSync1, kRate1L, kRate1R }, { kSync2, kRate2L, kRate2R } }) {
            // Both links watch the same switch: "Linked", at position 1, ties 39 to 40 and also 49
            // to 50.
            NewDependency(std::make_unique<CDEPLink>(this, kStereo, iLeft, iRight));
            auto pRule = std::make_unique<CDEPHandlePolySync>(this, iSync);
            pRule->RegisterPolySync(GetController(iLeft));
            pRule->RegisterPolySync(GetController(iRight));
            NewDependency(std::move(pRule));
        }
        // Index 1 and the other gaps have no parameter, hence the null check.
        for (int i = 1; i < kNumParams; ++i)
            if (CCTRLController* const p = GetController(i))
                p->SetFlag(C::kFlagUnrestricted);
        // Comes last, so that the presets are set while all rules are in place.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Ignores which parameter has changed and passes on all of them, so no setting depends on the
    // order of the changes.
    void ControllerChange(CCTRLController*) override
    {
        for (const auto& [eParam, eEngine] : kDirect)
            m_pFX->SetParameter(eEngine, CtrlValue(eParam));
        // The menu has "Use Rate R" at 0 and "Linked" at 1, while the engine's switch is on when
        // the sides are separate: 0 gives true and 1 gives false.
        m_pFX->SetParameter(kUnlinkLfos, CtrlValue(kStereo) != 1.0f);
        for (int k = 0; k < 4; ++k)
            SetSyncableLfoRate(k, CtrlValue(kRates[k]));
        // The ring time follows from the longest delay and the feedback as a factor. With the
        // presets that is 0.5 + 5 = 5.5 ms and 0. Negative feedback rings as long as positive, so
        // -99 % counts as 0.99.
        SetRegionGate(RingFrames(CtrlValue(kPredelay) + CtrlValue(kWidth), 0.01f * std::abs(CtrlValue(kParamFeedback)),
                                 GetSampleRate()));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Only rates tied to the song are renewed here, as the tempo can change without any
        // parameter changing. The others keep what SetSyncableLfoRate gave them. This comes before
        // Process, so that the block already runs at the new rate.
        for (int k = 0; k < 4; ++k)
            if (m_apSong[k]->IsOn()) {
                m_apSong[k]->BeginBlock(*pInfo);
                SetEngineRate(k, m_apSong[k]->GetHertz());
            }
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

    // fValue: the value of the rate's parameter, in Hertz or a note value
    void SetSyncableLfoRate(long lRate, float fValue)
    {
        // Any other number is ignored, since it would reach past the four rates.
        if (lRate < 0 || lRate > 3)
            return;
        CSongRate& song = *m_apSong[lRate];
        // The cast holds because the four rows that kRates names are of the kind PolySync. A row
        // of another kind must not be added to kRates.
        song.Set(static_cast<CCTRLPolySync const&>(*GetController(kRates[lRate])), fValue);
        // While the song sets the rate, fValue is a note value and must not reach the engine as
        // Hertz; OnExecute sends the right rate with the next block.
        if (!song.IsOn())
            SetEngineRate(int(lRate), fValue);
    }

private:
    void SetEngineRate(int iRate, float fHertz)
    {
        // Stores the new rate and compares it with the one before. A first rate of 0.5 differs
        // from the initial 0 and is sent; the same 0.5 in the next block is not. This matters
        // because OnExecute comes here for every block.
        if (std::exchange(m_aHertz[iRate], fHertz) != fHertz)
            m_pFX->SetParameter(TParaID(kLfo1RateL + iRate), fHertz);
    }

    std::unique_ptr<CModulationDelay> m_pFX;
    // One for each rate, in the order of kRates.
    std::unique_ptr<CSongRate> m_apSong[4];
    float m_aHertz[4] = {}; // the rates that the engine has
};
} // namespace
}

// Nothing here keeps the pointer, so the object belongs to the caller.
CPlugInShell* NewInstanceCModulationModelerShell() { return new CModulationModelerShell; }
