// The filter bank as a plug-in
#include "effects/vocoder/MurmurFB.h"
#include "effects/vocoder/MurmurShellBasis.h"
#include "effects/vocoder/VocoderParams.h"
#include <algorithm>
#include <cstdio>

inline namespace vxdsp {

static constexpr long kNumBands = TMurmurBands::kMax;

namespace {
// The ids index kSettingPlaces, so both have to change together. Levels of set A have ids 1 to 20,
// those of set B 33 to 52.
enum EMurmurFBParam : int {
    kLevelA = 1, kBoostA = kLevelA + kNumBands, kBands, kStereo, kStereoMode, kLowFrequency, kHighFrequency,
    kFormantShift, kResonance, kSlope, kLfo1Rate, kLfo1Wave, kLfoToFormant, kLevelB, kBoostB = kLevelB +
    kNumBands, kFade, kDistortion, kLowBandMode, kHighBandMode, kLfo2Rate, kLfo2Wave, kLfoToFade, kOutputLevel,
    kNumParams = 65
};
} // namespace

// The place of each parameter in stored settings, by id: level 1 of set A, id 1, is at place 21,
// the number of bands, id 22, at place 3. Saved settings depend on these numbers. kFreePlaces is
// derived from them, so a change here can also move what is stored there.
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
            // Index 20, for example, gives "Level  1 B" and "Lvl 1B".
            const int iBand = i % int(kNumBands) + 1, iSet = i < kNumBands ? 'A' : 'B';
            std::snprintf(m_aNames[i][0], sizeof m_aNames[i][0], "Level %2d %c", iBand, iSet);
            std::snprintf(m_aNames[i][1], sizeof m_aNames[i][1], "Lvl%2d%c", iBand, iSet);
        }
    }
    char m_aNames[2 * kNumBands][2][16];
};

// Connects the parameters with the core and spreads the levels when the number of bands changes.
// ControlChange tells changes by hand from automation, SpreadLevels computes levels from the
// snapshot m_aLevelsBefore, and ControllerChange hands all values to the core. A gesture is the
// time for which one snapshot stays valid: EndGesture ends it, and the next change of the number
// of bands takes a new one.
class CMurmurFBShell final : public CMurmurShellBasis
{
public:
    CMurmurFBShell()
        : CMurmurShellBasis(m_bSimplifyPlugInsForSXdeskoOS ? "Filterbank" : "Murmur 20 Filterbank",
                            m_bSimplifyPlugInsForSXdeskoOS ? "Filterbank" : "Murmur FB", nullptr, kSettingPlaces)
    {
        SetPluginInfo(EPlugInID(221), kHasEditor | kFlag17, s_pFilterPath, nullptr);
        m_pWhat = "filter bank: the level of each band by hand";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kLowFrequency, kHighFrequency }; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long OnSetup() override;
    void ControlChange(long lIndex, EventSource eSource) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pCore->Process(pInfo);
        // ControlChange stamps automated levels with this number, which tells the current block
        // from earlier ones.
        m_uBlock = m_uBlock + 1;
    }
    void OnReset() override
    {
        OnBegin();
        // A snapshot that automation works with survives a reset, so the song finds the same
        // levels when it plays again.
        if (!m_bBySong)
            EndGesture();
    }
    void OnBegin() override { m_pCore->Reset(); } // a gesture may have begun since the reset
    void OnTickleMemory() override { m_pCore->TickleMemory(); }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    // Bands that are shifted far up stop at a limit that depends on the sample rate
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }

private:
    // The parameter of a level; i counts both sets
    static long LevelAt(long i) { return i < kNumBands ? kLevelA + i : kLevelB + i - kNumBands; }
    // Gives up the snapshot: the levels as they are now belong to the current number of bands. The
    // stamps can go too, since the next snapshot will contain those levels.
    void EndGesture()
    {
        m_bGesture = m_bBySong = false;
        m_lBands = m_lShown = long(CtrlValue(kBands));
        for (auto& u : m_auSongSet)
            u = 0;
    }
    void KeepSongLevels();
    void SpreadLevels();

    std::unique_ptr<CMurmurFB> m_pCore;

    // While only the number of bands is being changed, the levels are always interpolated from those before the first
    // change. Changes by the song's automation don't end this: each time that the song plays, it comes back to the same
    // levels.
    std::array<TShared<float>, 2 * kNumBands> m_aLevelsBefore;
    TShared<long> m_lBands{ 10 }; // how many bands m_aLevelsBefore belong to
    TShared<long> m_lShown{ 10 }; // how many bands there are now
    TShared<bool> m_bGesture{ false }, m_bBySong{ false }, m_bSpreads{ false };
    // The block in which automation has set a level, until m_aLevelsBefore contains it. 0: none
    std::array<TShared<uint32_t>, 2 * kNumBands> m_auSongSet{};
    TShared<uint32_t> m_uBlock{ 1 };
};
} // namespace

long CMurmurFBShell::OnSetup()
{
    static const TLevelNames s_Names;
    m_pCore =
        std::make_unique<CMurmurFB>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this, GetMaxFrames());
    AddControllers(kParams);
    for (int i = 0; i < 2 * kNumBands; ++i) {
        const TParamRow row = { int(LevelAt(i)),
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
    // Reads the number of bands from its controller, so the defaults have to be set by now.
    EndGesture();
    // Comes last, so that the defaults set above don't count as changes.
    m_bSpreads = true;
    return 0;
}

// Levels that automation has set in an earlier block become part of m_aLevelsBefore, and so move with the bands, unless
// the number of bands had already changed. Those of this block belong to the new number of bands.
void CMurmurFBShell::KeepSongLevels()
{
    for (long i = 0; i < 2 * kNumBands; ++i)
        if (const uint32_t uSet = m_auSongSet[i]; uSet != 0 && uSet != m_uBlock) {
            // With 10 bands before and 12 now, a level set since then belongs to the 12 and would
            // be wrong in a snapshot of 10.
            if (m_lShown == m_lBands)
                m_aLevelsBefore[i] = CtrlValue(LevelAt(i));
            m_auSongSet[i] = 0;
        }
}

// Interpolates both sets linearly in the snapshot: the lowest and highest band keep their levels,
// those between are stretched or squeezed. As the snapshot itself stays, going by hand from 10
// bands to 5 and back to 10 gives the same levels again.
void CMurmurFBShell::SpreadLevels()
{
    const long lBands = long(CtrlValue(kBands));
    if (!m_bGesture.Exchange(true))
        for (long i = 0; i < 2 * kNumBands; ++i)
            m_aLevelsBefore[i] = CtrlValue(LevelAt(i));
    KeepSongLevels();
    // From 10 to 20 bands the step is 9 / 19, so band 5 lies at 2.37 and gets 63% of the old level
    // 2 and 37% of level 3, counted from 0.
    const float fStep = float(m_lBands - 1) / float(lBands - 1);
    for (long lSet = 0; lSet < 2; ++lSet)
        for (long b = 0; b < lBands; ++b) {
            // Automation has set this level in the current block, so it is meant for the new
            // number of bands and must not be overwritten.
            if (m_auSongSet[lSet * kNumBands + b] != 0)
                continue;
            const float x = fStep * float(b);
            // The neighbour i + 1 has to stay within the set: with 20 bands before, position 19
            // becomes i = 18 with a weight of 1.
            const long i = std::min(long(x), kNumBands - 2);
            const float f0 = m_aLevelsBefore[lSet * kNumBands + i], f1 = m_aLevelsBefore[lSet * kNumBands + i + 1];
            GetController(int(LevelAt(lSet * kNumBands + b)))->SetValue(f0 + (x - float(i)) * (f1 - f0));
        }
}

// Decides whether a change starts, continues or ends a gesture. The controller already has the new
// number of bands here, while m_lShown still has the former one.
void CMurmurFBShell::ControlChange(long lIndex, EventSource eSource)
{
    if (!m_bSpreads)
        return;
    const bool bBySong = eSource == kSourceAutomation, bA = lIndex >= kLevelA && lIndex < kLevelA + kNumBands,
               bLevel = bA || (lIndex >= kLevelB && lIndex < kLevelB + kNumBands);
    if (lIndex != kBands) {
        // Automated levels are only stamped, and the gesture goes on. By hand, a level ends any
        // gesture, while other controllers end only one that was made by hand.
        if (bBySong && bLevel)
            m_auSongSet[bA ? lIndex - kLevelA : lIndex - kLevelB + kNumBands] = m_uBlock;
        else if (!bBySong && (bLevel || !m_bBySong))
            EndGesture();
        return;
    }
    const bool bSongBefore =
        m_bBySong || std::any_of(m_auSongSet.begin(), m_auSongSet.end(), [](auto const& u) { return u != 0; });
    if (!bBySong && bSongBefore) { // a change by hand starts from the levels that are shown
        const long lShown = m_lShown;
        EndGesture();
        // EndGesture has read the new number, but the levels still belong to the former one: from
        // 12 to 15 bands, the snapshot has to count as 12.
        m_lBands = lShown;
    }
    m_bBySong = bBySong;
    m_bSpreads = false; // levels that SpreadLevels sets don't count as changes
    SpreadLevels();
    m_bSpreads = true;
    // Only after the spreading, because KeepSongLevels compares with the former number.
    m_lShown = long(CtrlValue(kBands));
}

// If automation has changed the number of bands, settings also have the levels before that, in places that this plug-in
// doesn't use otherwise: first how many bands they belong to (0: there are none), then each level plus 1
static constexpr auto kFreePlaces = [] {
    std::array<uint8_t, 1 + 2 * kNumBands> a{};
    size_t n = 0;
    // The search starts at 1 and skips what kSettingPlaces uses, so the number of bands gets place
    // 1 and the levels get 2, 7, 9 and so on up to 97.
    for (uint8_t u = 1; n < a.size(); ++u)
        if (std::find(std::begin(kSettingPlaces), std::end(kSettingPlaces), u) == std::end(kSettingPlaces))
            a[n++] = u;
    return a;
}();
static_assert(kFreePlaces.back() < 144);

CStoredSetting CMurmurFBShell::MakeSetting()
{
    CStoredSetting setting = CMurmurShellBasis::MakeSetting();
    if (m_bBySong) {
        setting.Set(kFreePlaces[0], float(m_lBands));
        // The added 1 tells a stored level of 0 from a place that was never set, which reads as 0.
        for (size_t i = 0; i < m_aLevelsBefore.size(); ++i)
            setting.Set(kFreePlaces[1 + i], 1.0f + m_aLevelsBefore[i]);
    }
    return setting;
}

bool CMurmurFBShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    m_bSpreads = false; // the levels are as they were saved
    const bool bDone = CMurmurShellBasis::OnSetSettings(pBlob, lSize, lFlags);
    // Has to follow the base class, since it reads the restored number of bands. m_lShown keeps
    // that number, while m_lBands may be replaced below.
    EndGesture();
    const CStoredSetting setting(pBlob, lSize);
    const auto get = [&](size_t i) { return setting.Get(kFreePlaces[i], 0.0f); };
    // Settings without a snapshot read 0 here. What lies outside of 5 to 20 is ignored, NaN
    // included.
    if (const float fBands = bDone ? get(0) : 0.0f; fBands >= 5.0f && fBands <= float(kNumBands)) {
        m_lBands = long(fBands);
        for (size_t i = 0; i < m_aLevelsBefore.size(); ++i) {
            const float f = get(1 + i) - 1.0f;
            // A place that was never set gives -1 and, like NaN, becomes 100.
            m_aLevelsBefore[i] = f >= 0.0f && f <= 100.0f ? f : 100.0f;
        }
        m_bGesture = m_bBySong = true;
    }
    m_bSpreads = true;
    return bDone;
}

// Collects all values whichever controller has changed, because Set replaces the core's settings
// as a whole.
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
    // Half a second in frames: 24000 at 48 kHz.
    SetRegionGate(long(0.5f * GetSampleRate()));
}
}

CPlugInShell* NewInstanceCMurmurFBShell() { return new CMurmurFBShell; }
