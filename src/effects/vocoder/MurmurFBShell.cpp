// The filter bank as a plug-in
#include "effects/vocoder/MurmurFB.h"
#include "effects/vocoder/MurmurShellBasis.h"
#include "effects/vocoder/VocoderParams.h"
#include <cstdio>

static constexpr long kNumBands = TMurmurBands::kMax;

namespace {
enum EMurmurFBParam : int {
    kLevelA = 1, kBoostA = kLevelA + kNumBands, kBands, kStereo, kStereoMode, kLowFrequency, kHighFrequency,
    kFormantShift, kResonance, kSlope, kLfo1Rate, kLfo1Wave, kLfoToFormant, kLevelB, kBoostB = kLevelB +
    kNumBands, kFade, kDistortion, kLowBandMode, kHighBandMode, kLfo2Rate, kLfo2Wave, kLfoToFade, kOutputLevel,
    kNumParams = 65
};
} // namespace

static constexpr uint8_t kSettingPlaces[kNumParams] = {
    0,  21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39,  40, 108, 3,   12,  87, 4,  5,  6,  8,  41, 42,
    43, 44, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55, 56, 57, 58, 59, 60, 61, 62, 63,  64, 65,  109, 66,  110, 111, 112, 85, 86, 84, 20
};

static constexpr TParamRow kParams[] = {
    { kBoostA,        EParamKind::Linear,    "Boost A",        "Boost A", "dB", -20,  20,   120, 0 },
    { kBands,         EParamKind::Linear,    "Bands",          "Bands",   "",   5,    20,   15,  10 },
    { kStereo,        EParamKind::TwoLinear, "Stereo",         "Stereo",  "",   0,    5,    100, 1, "%f", { .breakValue = 1, .breakPosition = 50 } },
    { kStereoMode,    EParamKind::Menu,      "Stereo Mode",    "StrMde",  "",   0,    0,    0,   0, "%f", { .softMute = true, .sharedMenu = kStereoModes } },
    { kLowFrequency,  EParamKind::Log,       "Low Frequency",  "Lo Freq", "Hz", 75,   750,  100, 80,   "%f", { .digits = -2 } },
    { kHighFrequency, EParamKind::Log,       "High Frequency", "Hi Freq", "Hz", 800,  8000, 100, 8000, "%f", { .digits = -2 } },
    { kFormantShift,  EParamKind::TwoLinear, "Formant Shift",  "Shift",   "",   -2,   2,    100, 0, "%f", { .breakValue = 0, .breakPosition = 50 } },
    { kResonance,     EParamKind::Log,       "Resonance",      "Res",     "",   0.5f, 16,   100, 1, "%f", { .digits = -2 } },
    { kSlope,         EParamKind::Menu,      "Slope",          "Slope",   "",   0,    0,    0,   1, "%f", { .menu = { { " 1 " }, { " 2 " } } } },
    { kLfo1Rate,      EParamKind::SyncLfo,   "LFO1 Rate",      "Lfo1Rt",  "Hz", 0.1f, 200,  200, 1, "%3.2f", { .digits = 3, .scaledNotes = true } },
    { kLfo1Wave,      EParamKind::Menu,      "LFO Waveform",   "Lfo1Wv",  "",   0,    0,    0,   0, "%f", { .sharedMenu = kLfoWaves } },
    { kLfoToFormant,  EParamKind::Poly,      "LFO -> Formant", "LfoFmt",  "",   0,    1,    100, 0, "%f", { .digits = 3, .exponent = 2 } },
    { kBoostB,        EParamKind::Linear,    "Boost B",        "Boost B", "dB", -20,  20,   120, 0 },
    { kFade,          EParamKind::Linear,    "Level A<>B",     "A<>B",    "%",  0,    100,  100, 0 },
    { kDistortion,    EParamKind::OnOff,     "Distortion",     "Dist",    "",   0,    0,    0,   0, "%f", { .flags = CCTRLController::kFlagSwitch } },
    { kLowBandMode,   EParamKind::Menu,      "Low Band Mode",  "LB Mode", "",   0,    0,    0,   0, "%f", { .sharedMenu = kLowBandModes } },
    { kHighBandMode,  EParamKind::Menu,      "High Band Mode", "HB Mde",  "",   0,    0,    0,   0, "%f", { .sharedMenu = kHighBandModes } },
    { kLfo2Rate,      EParamKind::SyncLfo,   "LFO2 Rate",      "Lfo2Rt",  "Hz", 0.1f, 100,  200, 5, "%3.2f", { .digits = 3, .scaledNotes = true } },
    { kLfo2Wave,      EParamKind::Menu,      "LFO Waveform",   "Lfo2Wv",  "",   0,    0,    0,   0, "%f", { .sharedMenu = kLfoWaves } },
    { kLfoToFade,     EParamKind::Linear,    "LFO -> Xfade",   "LfoXfd",  "",   0,    1,    100, 0 },
    { kOutputLevel,   EParamKind::Linear,    "Output Level",   "OutLvl",  "dB", -60,  60,   120, -5 },
};

namespace {
struct TLevelNames
{
    TLevelNames()
    {
        for (int i = 0; i < 2 * kNumBands; ++i) {
            const int iBand = i % int(kNumBands) + 1, iSet = i < kNumBands ? 'A' : 'B';
            std::snprintf(m_aNames[i][0], sizeof m_aNames[i][0], "Level %2d %c", iBand, iSet);
            std::snprintf(m_aNames[i][1], sizeof m_aNames[i][1], "Lvl%2d%c", iBand, iSet);
        }
    }
    char m_aNames[2 * kNumBands][2][16];
};

class CMurmurFBShell final : public CMurmurShellBasis
{
public:
    CMurmurFBShell()
        : CMurmurShellBasis(m_bSimplifyPlugInsForSXdeskoOS ? "Filterbank" : "Murmur 20 Filterbank",
                            m_bSimplifyPlugInsForSXdeskoOS ? "Filterbank" : "Murmur FB", nullptr, kSettingPlaces)
    {
        SetPluginInfo(EPlugInID(221), kHasEditor | kFlag17, s_pFilterPath, nullptr);
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kLowFrequency, kHighFrequency }; }
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kMono = { 7, 1, { 1 }, 1, { 2 } }, kStereoIn = { 10, 1, { 2 }, 1, { 2 } };
        static constexpr tIOConfig const* kList[] = { &kMono, &kStereoIn, nullptr };
        return kList;
    }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pCore->Process(pInfo); }
    void OnReset() override
    {
        m_pCore->Reset();
        EndGesture();
    }
    void OnTickleMemory() override { m_pCore->TickleMemory(); }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    // Bands that are shifted far up end where the sample rate ends
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }

private:
    void EndGesture()
    {
        m_bGesture = false;
        m_lBands = long(CtrlValue(kBands));
    }
    void SpreadLevels();

    std::unique_ptr<CMurmurFB> m_pCore;

    // While only the number of bands is being changed, the levels are spread anew from what they were before
    std::array<TShared<float>, 2 * kNumBands> m_aLevelsBefore;
    TShared<long> m_lBands{ 10 }; // these belong to
    TShared<bool> m_bGesture{ false }, m_bSpreads{ false };
};
} // namespace

long CMurmurFBShell::OnSetup()
{
    static const TLevelNames s_Names;
    m_pCore =
        std::make_unique<CMurmurFB>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this, GetMaxFrames());
    AddControllers(kParams);
    for (int i = 0; i < 2 * kNumBands; ++i) {
        const TParamRow row = { int(i < kNumBands ? kLevelA + i : kLevelB + i - kNumBands),
                                EParamKind::Poly,
                                s_Names.m_aNames[i][0],
                                s_Names.m_aNames[i][1],
                                "%",
                                0,
                                100,
                                120,
                                100,
                                "%f",
                                { .digits = 3, .exponent = 2 } };
        AddControllers({ &row, 1 });
    }
    OfferFreeRatesOnly({ kLfo1Rate, kLfo2Rate });
    ResetAllControllersToDefaultValue();
    EndGesture();
    m_bSpreads = true;
    return 0;
}

void CMurmurFBShell::SpreadLevels()
{
    const long lBands = long(CtrlValue(kBands));
    const auto first = [](long lSet) { return lSet == 0 ? long(kLevelA) : long(kLevelB); };
    if (!m_bGesture.Exchange(true))
        for (long i = 0; i < 2 * kNumBands; ++i)
            m_aLevelsBefore[i] = CtrlValue(first(i / kNumBands) + i % kNumBands);
    const float fStep = float(m_lBands - 1) / float(lBands - 1);
    for (long lSet = 0; lSet < 2; ++lSet)
        for (long b = 0; b < lBands; ++b) {
            const float x = fStep * float(b);
            const long i = std::min(long(x), kNumBands - 2);
            const float f0 = m_aLevelsBefore[lSet * kNumBands + i], f1 = m_aLevelsBefore[lSet * kNumBands + i + 1];
            GetController(int(first(lSet) + b))
                ->SetValue(f0 + (x - float(i)) * (f1 - f0), CCTRLController::kModeHost, nullptr, -1, kSourceLibrary);
        }
}

void CMurmurFBShell::ControlChange(long lIndex)
{
    if (!m_bSpreads)
        return;
    if (lIndex != kBands)
        return EndGesture();
    m_bSpreads = false; // the levels change with it
    SpreadLevels();
    m_bSpreads = true;
}

bool CMurmurFBShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    m_bSpreads = false; // the levels are as they were saved
    const bool bDone = CMurmurShellBasis::OnSetSettings(pBlob, lSize, lFlags);
    EndGesture();
    m_bSpreads = true;
    return bDone;
}

void CMurmurFBShell::ControllerChange(CCTRLController*)
{
    CMurmurFB::TSettings s;
    for (int b = 0; b < kNumBands; ++b) {
        s.m_aSets[0].m_aLevels[b] = 0.01f * Engine(kLevelA + b);
        s.m_aSets[1].m_aLevels[b] = 0.01f * Engine(kLevelB + b);
    }
    s.m_aSets[0].m_fBoost = Engine(kBoostA);
    s.m_aSets[1].m_fBoost = Engine(kBoostB);
    s.m_fFade = 0.01f * Engine(kFade);
    s.m_Bands = BandSettings();
    s.m_Bands.m_bTwoStages = Engine(kSlope) == 1.0f;
    s.m_bStereo = Engine(kStereoMode) == 1.0f;
    s.m_fShift = Engine(kFormantShift);
    s.m_ToShift = { Engine(kLfo1Rate), long(Engine(kLfo1Wave)), Engine(kLfoToFormant) };
    s.m_ToFade = { Engine(kLfo2Rate), long(Engine(kLfo2Wave)), Engine(kLfoToFade) };
    s.m_fLevel = Engine(kOutputLevel);
    m_pCore->Set(s);
    SetRegionGate(long(0.5f * GetSampleRate()));
}

CPlugInShell* NewInstanceCMurmurFBShell() { return new CMurmurFBShell; }
