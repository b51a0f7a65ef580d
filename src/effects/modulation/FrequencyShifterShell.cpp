/*
 * Publishes the frequency shifter engine as a plug-in. One table describes the parameters, a
 * second one maps them to the engine, and the shell class carries values from the controllers to
 * the engine and from there to the editor. Values that the engine takes unchanged go through
 * EngineChange; LFO rate and delay time can be free or synced and go through ControllerChange.
 * Changes that affect a display merely set a flag, which UserIdle later turns into a message.
 * OnSetup has to run before values or audio are passed on, because it creates the engine.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "effects/modulation/FrequencyShifter.h"
#include "effects/modulation/ModulationBaseShell.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "params/StringMappers.h"
#include "params/SyncControllers.h"

inline namespace vxdsp {

using C = CCTRLController;
using FX = CFrequencyShifter;

namespace {
// Controller indices. They start at 1 and leave out 3, and kNumParams comes to 32. kEngineParams
// is filled by position while kParams names its index in each row, so an enumerator inserted in
// the middle needs a new entry at the same place in kEngineParams, or the later parameters reach
// the wrong engine values.
enum EShifterParam : int {
    kTitleOscillator = 1, kFrequency, kScale = 4, kEnvToFrequency, kLfoToFrequency, kTitleGeneral, kMode, kFeedback,
    kStereoWidth, kTitleMix, kMix, kEnvToMix, kLfoToMix, kTitleFollower, kEnvOn, kEnvSensitivity, kEnvAttack,
    kEnvRelease, kTitleLfo, kLfoOn, kLfoSync, kLfoRate, kLfoSymmetry, kLfoSmoothing, kTitleDelay, kDelayMix, kDelaySync,
    kDelayTime, kLowCut, kHighCut, kNumParams
};
} // namespace

static constexpr char kFollowerPath[] = "Envelope Follower", kLfoPath[] = "LFO", kDelayPath[] = "Delay";
// Shared by Attack and Release, so that both times are shown with the same digits and sit under
// the same path.
static constexpr TParamMore kTimeScale{ .digits = -2, .path = kFollowerPath };

// Menu entries carry explicit values that need not follow their order in the list: "Exponential"
// comes first but has the value 1. Other code compares these values, for example IsExponential and
// ControlChange, so they can't be renumbered here alone.
static constexpr TParamRow kParams[] = {
    // index            kind                  name                        short       unit  min    max    positions preset format
    { kTitleOscillator, EParamKind::Plain,    "Oscillator",               "",         "",   0,     0,     0,    0 },
    { kFrequency,       EParamKind::Linear,   "Frequency",                "Freq",     "",   -1,    1,     1000, -0.7f, "%f",    { .neutral = 0 } },
    { kScale,           EParamKind::Menu,     "Freq. Shift Mode",         "Mode",     "",   0,     0,     0,    1,     "%f",    { .menu = { { "Exponential", 1, "Exp" }, { "Linear", 0, "Lin" } } } },
    { kEnvToFrequency,  EParamKind::Linear,   "Env->Osc Modulation",      "Env",      "",   -1,    1,     1000, 0,     "%4.3f" },
    { kLfoToFrequency,  EParamKind::Linear,   "LFO->Osc Modulation",      "LFO",      "",   -1,    1,     1000, 0,     "%4.3f" },
    { kTitleGeneral,    EParamKind::Plain,    "General",                  "",         "",   0,     0,     0,    0 },
    { kMode,            EParamKind::Menu,     "Operating Mode",           nullptr,    "",   0,     0,     0,    2,     "%f",    { .softMute = true, .menu = { { "Ringmodulation Sine", 0, "RM Sine" }, { "Ringmodulation Sidechain", 1, "RM SC" }, { "Frequency Shift Single", 2, "FS Single" }, { "Frequency Shift Dual", 3, "FS Dual" } } } },
    { kFeedback,        EParamKind::Linear,   "Feedback",                 "Feedback", "",   0,     1,     100,  0 },
    { kStereoWidth,     EParamKind::Linear,   "Stereo Width",             "Width",    "",   0,     1,     100,  0.25f },
    { kTitleMix,        EParamKind::Plain,    "Mix",                      "",         "",   0,     0,     0,    0 },
    { kMix,             EParamKind::Linear,   "Dry/Wet",                  "Mix",      "",   0,     1,     100,  1 },
    { kEnvToMix,        EParamKind::Linear,   "Env->Dry/Wet Modulation",  "Env",      "",   -1,    1,     100,  0 },
    { kLfoToMix,        EParamKind::Linear,   "LFO->Dry/Wet Modulation",  "LFO",      "",   -1,    1,     100,  0 },
    { kTitleFollower,   EParamKind::Plain,    "Envelope Follower",        "",         "",   0,     0,     0,    0 },
    { kEnvOn,           EParamKind::OnOff,    "Follower On",              "Follower", "",   0,     0,     0,    0,     "%f",    { .path = kFollowerPath } },
    { kEnvSensitivity,  EParamKind::Linear,   "Sensitivity",              "Env Sens", "dB", -10,   20,    60,   0,     "%f",    { .path = kFollowerPath } },
    { kEnvAttack,       EParamKind::Log,      "Attack",                   "Attack",   "ms", 0.1f,  1000,  100,  0,     "#4.2f", kTimeScale },
    { kEnvRelease,      EParamKind::Log,      "Release",                  "Release",  "ms", 0.1f,  1000,  100,  0,     "#4.2f", kTimeScale },
    { kTitleLfo,        EParamKind::Plain,    "Lfo",                      "",         "",   0,     0,     0,    0 },
    { kLfoOn,           EParamKind::OnOff,    "On",                       "LFO On",   "",   0,     0,     0,    0,     "%f",    { .path = kLfoPath } },
    { kLfoSync,         EParamKind::OnOff,    "Sync",                     "LFO Sync", "",   0,     0,     0,    0,     "%f",    { .path = kLfoPath } },
    { kLfoRate,         EParamKind::PolySync, "Rate",                     "Rate",     "Hz", 0.01f, 20,    102,  0,     "#3.2f", { .digits = 2, .path = kLfoPath, .exponent = 4, .linearShare = 0.05f } },
    { kLfoSymmetry,     EParamKind::Linear,   "Symmetry",                 nullptr,    "",   -1,    1,     100,  0,     "%f",    { .path = kLfoPath } },
    { kLfoSmoothing,    EParamKind::Linear,   "Smooth",                   nullptr,    "",   0,     1,     100,  0,     "%f",    { .path = kLfoPath } },
    { kTitleDelay,      EParamKind::Plain,    "Delay",                    "",         "",   0,     0,     0,    0 },
    { kDelayMix,        EParamKind::Linear,   "Amount",                   nullptr,    "",   0,     1,     100,  0,     "%f",    { .path = kDelayPath } },
    { kDelaySync,       EParamKind::OnOff,    "Sync",                     "DlySync",  "",   0,     0,     0,    0,     "%f",    { .path = kDelayPath } },
    { kDelayTime,       EParamKind::PolySync, "Time",                     nullptr,    "ms", 0,     2000,  300,  0,     "#4.2f", { .digits = 3, .path = kDelayPath, .exponent = 2 } },
    { kLowCut,          EParamKind::Log,      "Low Cut",                  "DlyLoC",   "Hz", 20,    20000, 100,  20,    "%f",    { .digits = -2, .flags = C::kFlagUnrestricted, .path = kDelayPath } },
    { kHighCut,         EParamKind::Log,      "High Cut",                 "DlyHiC",   "Hz", 20,    20000, 100,  10000, "%f",    { .digits = -2, .flags = C::kFlagUnrestricted, .path = kDelayPath } },
};

// For each parameter whose value the engine takes unchanged: the engine's parameter. -1: none, or see ControllerChange.
static constexpr long kEngineParams[kNumParams] = { -1,
                                                    -1,
                                                    FX::kFrequency,
                                                    -1,
                                                    FX::kScale,
                                                    FX::kEnvToFrequency,
                                                    FX::kLfoToFrequency,
                                                    -1,
                                                    FX::kMode,
                                                    FX::kFeedback,
                                                    FX::kStereoWidth,
                                                    -1,
                                                    FX::kMix,
                                                    FX::kEnvToMix,
                                                    FX::kLfoToMix,
                                                    -1,
                                                    FX::kEnvOn,
                                                    FX::kEnvSensitivity,
                                                    FX::kEnvAttack,
                                                    FX::kEnvRelease,
                                                    -1,
                                                    FX::kLfoOn,
                                                    -1,
                                                    -1,
                                                    FX::kLfoSymmetry,
                                                    FX::kLfoSmoothing,
                                                    -1,
                                                    FX::kDelayMix,
                                                    -1,
                                                    -1,
                                                    FX::kLowCut,
                                                    FX::kHighCut };
// Passed to both directions of the conversion and to UserIdle, so that typed text, fader text and
// the editor's display agree. The engine itself gets the fader's value from -1 to 1, not Hertz.
static constexpr float kRange = 5000.0f; // Hz

namespace {
// Shows the fader as the shift in Hertz
class CShiftMapper final : public CCTRLFaderposStringMapperImpl
{
public:
    CShiftMapper(CCTRLController* pFrequency, CCTRLController* pScale)
        : CCTRLFaderposStringMapperImpl(pFrequency), m_pScale(pScale)
    {}
    // The way back from text: reads a number as Hertz, turns it into a fader value with the
    // inverse of ShiftOfValue, and lets the controller find the position. If the text can't be
    // read as a number, it returns false and the controller isn't asked.
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        float fHertz;
        return C::ConvertStringToValue(pText, fHertz) &&
               m_pController->MapValueToFaderPos(FX::ValueOfShift(fHertz, kRange, IsExponential()), lPosition);
    }
    // The scale is looked up at each call, so the same position gives another text once the scale
    // has been switched.
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        float fValue;
        if (!m_pController->MapFaderPosToValue(lPosition, fValue))
            return false;
        const float fHertz = FX::ShiftOfValue(fValue, kRange, IsExponential()), f = std::abs(fHertz);
        // Fewer decimals for larger shifts keep about four digits. The size decides and not the
        // sign: -12.5 is printed as "-12.50 Hz", 250 as "250.0 Hz" and 3000 as "3000 Hz".
        const int iDecimals = f >= 1000.0f ? 0 : f >= 100.0f ? 1 : f >= 10.0f ? 2 : 3;
        PrintNumber(pBuffer, uSize, "%.*f Hz", iDecimals, double(fHertz));
        return true;
    }

private:
    // 1 is the value of the entry "Exponential" in the menu of kScale.
    bool IsExponential() const { return m_pScale->GetValue() == 1.0f; }
    CCTRLController* m_pScale;
};

class CFrequencyShifterShell final : public CModulationBaseShell
{
public:
    CFrequencyShifterShell() : CModulationBaseShell("Swiveler", "Swivel", EPlugInID(252), kMix)
    {
        m_pWhat = "frequency shifter and ring modulator";
    }

    // The highest index plus one, 31 + 1, and not the number of rows in kParams: indices 0 and 3
    // have no row.
    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override
    {
        return m_bSimplifyPlugInsForSXMobix ? kSideChainIntoStereo : kSideChainMonoToStereo;
    }
    std::vector<int> GetMostImportantParameterIDs() override { return { kFrequency, kMix }; }
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // the envelope moves the carrier's phase
    // Follows from the sample rate alone, through the oversampling factor, and so doesn't need the
    // engine.
    long GetProcessDelay() override { return COversampler::LatencyOf(FX::FactorFor(GetSampleRate())); }

    // The order matters. The engine comes first because EngineChange and ControllerChange use
    // m_pFX without a test, then the controllers, then the mapper and the rules that point to
    // them.
    long OnSetup() override
    {
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumInputChannels(), GetNumChannelsOnInputBus(1),
                                     NumOutputChannels(), this, GetMaxFrames());
        AddControllers(kParams);
        // The mapper keeps a pointer to the controller of the scale, so both controllers must
        // exist by now.
        GetController(kFrequency)->m_pStringMapper =
            std::make_unique<CShiftMapper>(GetController(kFrequency), GetController(kScale));
        // Each pair is a sync switch and the value it governs. Without a musical context there is
        // no tempo to follow, so the switch is hidden, but the rule is set up in either case.
        for (const auto& [iSwitch, iSynced] : { std::pair(kLfoSync, kLfoRate), { kDelaySync, kDelayTime } }) {
            if (!m_bMusicalContextIsProvided)
                GetController(iSwitch)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
            auto pRule = std::make_unique<CDEPHandlePolySync>(this, iSwitch);
            pRule->RegisterPolySync(GetController(iSynced));
            NewDependency(std::move(pRule));
        }
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCut, kHighCut, true, 0));
        // Comes last, so that the defaults are set with the mapper and the rules already in place.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Leaves the messages about shift and LFO curve to UserIdle and just marks here what has
    // become stale. A fader that moves many times between two idle calls therefore doesn't send a
    // message for each step.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kFrequency || lIndex == kScale || lIndex == kMode)
            m_bShowShift = true;
        if (lIndex == kLfoSymmetry || lIndex == kLfoSmoothing)
            m_bShowLfo = true;
        // Runs in both directions: choosing the side chain disables frequency and scale, and
        // choosing another mode enables them again.
        if (lIndex == kMode) // with the side chain there is no sine whose frequency could be set
            for (const int i : { kFrequency, kScale })
                SetControllerEnabled(i, CtrlValue(kMode) != float(FX::kRingSideChain));
        if (lIndex == kMode || lIndex == kScale)
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    // lIndex is used directly as an index and has to lie from 0 to kNumParams - 1. Titles, sync
    // switches and the two synced values have -1 in the table; ControllerChange delivers the
    // synced ones.
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(kEngineParams[lIndex], fValue); }
    // Sends LFO rate and delay time again whichever controller has changed, since a sync switch
    // alters the meaning of a value as well as its number.
    void ControllerChange(CCTRLController*) override
    {
        // Indexed by the result of GetValueType, so the order is fixed: 0 for Hertz or
        // milliseconds, 1 for bars, 2 for notes.
        static constexpr long kRates[] = { FX::kLfoHertz, FX::kLfoBars, FX::kLfoNotes };
        static constexpr long kTimes[] = { FX::kDelayMs, FX::kDelayBars, FX::kDelayNotes };
        for (const auto& [iParam, pEngine] : { std::pair(kLfoRate, kRates), { kDelayTime, kTimes } }) {
            auto const& ctrl = static_cast<CCTRLPolySync const&>(*GetController(iParam));
            const float fValue = ctrl.GetValue();
            const long lType = ctrl.GetValueType(fValue);
            // The engine counts in whole bars, so a value of type 1 is divided by the controller's
            // value for one bar: with a bar value of 4, a value of 8 is sent as 2.
            m_pFX->Coefficients(pEngine[lType], lType == 1 ? fValue / ctrl.GetBarValue() : fValue);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        SetRegionGate(m_pFX->RegionGate()); // the delay may follow the song's tempo
    }
    void OnReset() override { m_pFX->Reset(); }

    using CPlugInShell::OnSetSettings;
    // Settings may have been stored with sync on. Without a musical context OnSetup has hidden the
    // switches and the user couldn't turn sync off, so it is done here. The base class has to load
    // first, or it would overwrite the correction; after a failed load nothing is touched.
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        const bool bDone = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
        for (const int i : { kLfoSync, kDelaySync })
            if (bDone && !m_bMusicalContextIsProvided && CtrlValue(i) == 1.0f)
                GetController(i)->SetValue(0.0f);
        return bDone;
    }

    // The value that comes with the property is ignored: its arrival counts as a request for the
    // LFO curve, which UserIdle answers.
    void SetProperty(void const* pID, void const*) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() == kShownLfo)
            m_bShowLfo = true;
    }
    // Sends the editor what has changed since the last call: the level by comparison with the one
    // last sent, shift and curve by their flags.
    void UserIdle() override
    {
        // May run before OnSetup, hence the test of m_pFX; the level then counts as 0.
        if (const float fLevel = m_pFX ? m_pFX->GetEnvActivity() : 0.0f; fLevel != m_fShownLevel) {
            m_fShownLevel = fLevel;
            BroadcastPropertyChange(MakePropertyID(kShownLevel), KolxLend(KolxNumberWithFloat(fLevel)), false);
        }
        if (m_bShowShift.Take()) {
            // The same conversion as in CShiftMapper, so that the display matches the text of the
            // fader.
            const float fHertz = FX::ShiftOfValue(CtrlValue(kFrequency), kRange, CtrlValue(kScale) == 1.0f);
            BroadcastPropertyChange(MakePropertyID(kShownShift), KolxLend(KolxNumberWithFloat(fHertz)), false);
        }
        if (m_bShowLfo.Take())
            ShowLfo();
    }

private:
    using enum Swiveler::EProperty;

    // Draws with an LFO of its own that takes just the control values, so the one that is playing
    // isn't disturbed.
    void ShowLfo()
    {
        constexpr int32_t kPoints = 300;
        // The receiver gets these bytes as they are: the count, then the points, 4 + 300 * 4 =
        // 1204 bytes. Changing the layout means changing the reader too.
        struct
        {
            int32_t m_iPoints = kPoints;
            float m_aPoints[kPoints];
        } record;
        CProcData data(64, 48000.0f, 64L);
        CPolyLfo lfo(data, false);
        lfo.SetWave(CPolyLfo::kBipolarSquare);
        lfo.SetAsymmetry(CtrlValue(kLfoSymmetry));
        // Smoothing from 0 to 1 covers curves from 0 to 0.5.
        lfo.SetCurve(0.5f * CtrlValue(kLfoSmoothing));
        lfo.GetGraphData(record.m_aPoints, kPoints, 3.0f, 0.0f, 0.0f);
        // Three cycles over 300 points make 100 points a cycle, which is where this loop starts.
        // The 100 has to change along with kPoints or the number of cycles.
        for (int i = 100; i < kPoints; ++i) // the first cycle stands out, the others are drawn smaller
            record.m_aPoints[i] *= 0.45f;
        BroadcastPropertyChange(MakePropertyID(kShownLfo), VXPlugInUserDataCpp_Data(&record, sizeof record), false);
    }

    // Null until OnSetup.
    std::unique_ptr<FX> m_pFX;
    // Differs from the 0 that UserIdle assumes without an engine, so even a silent start sends a
    // first level.
    float m_fShownLevel = -1.0f;
    TShared<bool> m_bShowShift{ false }, m_bShowLfo{ false };
};
} // namespace
}

// The caller takes over the new object.
CPlugInShell* NewInstanceCFrequencyShifterShell() { return new CFrequencyShifterShell; }
