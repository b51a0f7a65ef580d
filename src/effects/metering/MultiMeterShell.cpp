/*
 * Runs a set of meters on one bus: spectrum, level, loudness, goniometer and correlation. OnSetup
 * builds the meters the bus needs, gives them IDs for their live values and adds the controllers
 * that fit the layout. After that, EngineChange carries settings into the meters, OnExecute feeds
 * them audio, and ControlChange with TimedIdle passes display times to the UI's sync manager.
 * Editors read results as sync values, as properties or by polling FillDataBlock. The parameter
 * numbers and the live value numbers are shared by several methods and have to stay in step.
 */
#include "effects/EffectProperties.h"
#include "effects/metering/CorrelationMeterFX.h"
#include "effects/metering/CorrelationPairs.h"
#include "effects/metering/GonioMeterFX.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/metering/LoudnessMeterFX.h"
#include "effects/metering/MeterShell.h"
#include "effects/metering/MultiBandAnalyzerFX.h"
#include "params/CTRLMenu.h"
#include "platform/Clocks.h"
#include "platform/Host.h"
#include <cstddef>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

// These numbers are also the positions of the values in stored settings, so a new parameter goes
// at the end and none may move. Numbers 15 to 22 belong to the switches of up to eight channels,
// which is why kTruePeak starts at 23.
enum EMultiMeterParam : int {
    kDisplay = 1, kAnalyzerInput, kAnalyzerMode, kAnalyzerTop, kAnalyzerRange, kGonioBrightness, kGonioDecay,
    kGonioAutoGain, kLevelHold, kLevelHoldTime, kGonioPair, kLFECorrelation, kCorrelation, kFirstChannel = 15,
    kTruePeak = 23, kLevelMode, kLevelReturn, kBands, kTargetLevel, kTargetLoudness, kTargetCenter, kTargetLFE,
    kAnalyzerHold, kAnalyzerHoldTime, kAnalyzerReturn, kGonioHold, kGonioHoldTime, kBalanceHold, kBalanceHoldTime,
    kGonioStyle, kGonioPointSize, kNumParams
};

// Arrays, IDs and display times are laid out for all 63 bands, even while the analyzer runs with
// 31.
static constexpr long kAnalyzerBands = 63;
// Numbers of the bands' live values, 16 apart
static constexpr unsigned kAnalyzerPeak = 224, kAnalyzerPeakHold = 1232, kAnalyzerRMS = 2240;

// Values are seconds. A negative one stands for no end, which HoldMs, ApplyDisplayTimes and
// OnExecute test for.
static constexpr TParamEntry kHoldTimes[] = { { "2 s", 2 }, { "4 s", 4 }, { "6 s", 6 }, { "infinite", -1 } };
// Values are dB per second. Rows that share this menu give the value itself as preset, 11.8, not
// its position.
static constexpr TParamEntry kReturnRates[] = { { "4", 4 },   { "6.3", 6.3f }, { "8.6", 8.6f }, { "11.8", 11.8f },
                                                { "20", 20 }, { "30", 30 },    { "50", 50 } };
// In the order of EDisplay, because OnExecute compares the menu's value with that enum.
// AddLayoutParams cuts the list from the end, so an entry that needs more channels has to come
// later.
static constexpr TParamEntry kDisplays[] = { { "Analyzer" }, { "Goniometer" }, { "Balance" } };
static constexpr TParamEntry kMonoInput[] = { { "Mono", 2, "Mono" } };
static constexpr TParamEntry kStereoInputs[] = {
    { "Left only", 0, "Left" }, { "Right only", 1, "Right" }, { "Mono Sum", 2, "Mono" }, { "L/R max", 3, "L/R max" }
};
static constexpr TParamEntry kSurroundInputs[] = { { "Mono Sum", 2, "Mono" }, { "Channel max", 3, "Cha max" } };

// Entries of menus
enum ELevelMode : int { kPeaks, kRMS, kPeaksAndRMS, kTruePeaks, kTruePeaksAndRMS };
// Values of the kLFECorrelation menu; SelectLFEPartners turns them into a set of active channels.
enum ELFEPartners : int { kLFEWithCenter = 1, kLFEWithFront, kLFEWithAll };
static constexpr int kBothPairs = 4; // of the goniometers; 1 to 3 are single pairs

// Rows for every layout, mono included. AddLayoutParams adds what depends on the number of
// channels.
static constexpr TParamRow kParams[] = {
    // index            kind                name                     short                 unit    min  max positions preset format
    { kAnalyzerMode,    EParamKind::Menu,   "Analyzer Bar Mode",     "Bar Mode",           "",     0,   0,  0,  2, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "RMS slow" }, { "RMS fast" }, { "Peak" } } } },
    { kAnalyzerTop,     EParamKind::Linear, "Analyzer Top",          "Analyzer Top",       "dB",   -40, 20, 12, 5, "%f", { .plus = true } },
    { kAnalyzerRange,   EParamKind::Linear, "Analyzer Range",        "Analyzer Range",     "dB",   20,  80, 12, 60, "%f", { .plus = true } },
    { kLevelHold,       EParamKind::OnOff,  "Level Peak Hold",       "Level Hold",         "",     0,   0,  0,  1, "%f", { .flags = C::kFlagSwitch } },
    { kLevelHoldTime,   EParamKind::Menu,   "Level Hold Time",       "LM Hold Time",       "",     0,   0,  0,  2, "%f", { .sharedMenu = kHoldTimes } },
    { kTruePeak,        EParamKind::OnOff,  "True Peak Detection",   "TP Detection",       "",     0,   0,  0,  0, "%f", { .flags = C::kFlagsInternal | C::kFlagSwitch | C::kFlagUnrestricted | C::kFlagAccessible } },
    { kLevelMode,       EParamKind::Menu,   "Levelmeter Mode",       "LM Mode",            "",     0,   0,  0,  2, "%f",
        { .menu = { { "Peak" }, { "RMS" }, { "Peak & RMS" }, { "True Peak", kTruePeaks, "TP" }, { "True Peak & RMS", kTruePeaksAndRMS, "TP & RMS" } } } },
    { kLevelReturn,     EParamKind::Menu,   "Level Return Rate",     "LM RetRate",         "dB/s", 0,   0,  0,  11.8f, "%f", { .sharedMenu = kReturnRates } },
    { kBands,           EParamKind::Menu,   "Analyzer Bands",        "Bands",              "",     0,   0,  0,  1, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "31 Bands (Third-Octave)", 0, "31" }, { "63 Bands (Major Second)", 1, "63" } } } },
    { kTargetLevel,     EParamKind::Linear, "Target Level",          "Target",             "dB",   -30, 0,  30, -12 },
    { kTargetLoudness,  EParamKind::Linear, "Target Loudness",       "Target LU",          "LUFS", -30, 0,  30, -14 },
    { kAnalyzerHold,    EParamKind::OnOff,  "Analyzer Peak Hold",    "Analyzer Hold",      "",     0,   0,  0,  0, "%f", { .flags = C::kFlagSwitch } },
    { kAnalyzerHoldTime, EParamKind::Menu,  "Analyzer Hold Time",    "Analyzer Hold Time", "",     0,   0,  0,  2, "%f", { .sharedMenu = kHoldTimes } },
    { kAnalyzerReturn,  EParamKind::Menu,   "Analyzer Return Rate",  "Analyzer RetRate",   "dB/s", 0,   0,  0,  11.8f, "%f", { .sharedMenu = kReturnRates } },
};
// The decay starts at 10 ms, and MarkMissing relies on that: a stored 0 can then only mean that
// the layout had no goniometer. A lower limit of 0 would break the test.
static constexpr TParamRow kFromStereoOn[] = {
    { kGonioBrightness, EParamKind::Linear, "Gonio Brightness",      "Gonio Bright",       "%",    10,  100, 9,  80, "%f", { .flags = C::kFlagsInternal } },
    { kGonioDecay,      EParamKind::Poly,   "Gonio Decay",           "Gonio Decay",        "ms",   10,  1000, 99, 500, "#3.1f", { .exponent = 2 } },
    { kGonioAutoGain,   EParamKind::Linear, "Gonio AutoGain",        "Gonio AutoGain",     "%",    0,   100, 10, 50, "%f", { .special = "Off", .specialValue = 0 } },
    { kLFECorrelation,  EParamKind::Menu,   "LFE Correlation",       "LFE Corr",           "",     0,   0,  0,  1, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Center", kLFEWithCenter, "C" }, { "LCR", kLFEWithFront, "LCR" }, { "Sum", kLFEWithAll, "Sum" } } } },
    { kGonioHold,       EParamKind::OnOff,  "Gonio Peak Hold",       "Gonio Hold",         "",     0,   0,  0,  0, "%f", { .flags = C::kFlagSwitch } },
    { kGonioHoldTime,   EParamKind::Menu,   "Gonio Hold Time",       "Gonio Hold Time",    "",     0,   0,  0,  2, "%f", { .sharedMenu = kHoldTimes } },
    { kGonioStyle,      EParamKind::Menu,   "Gonio Mode",            "Gonio Mode",         "",     0,   0,  0,  0, "%f", { .flags = C::kFlagsInternal, .menu = { { "Lines" }, { "Points" } } } },
    { kGonioPointSize,  EParamKind::Linear, "Gonio PointSize",       "Gonio PointSize",    "",     1,   5,  40, 1, "%f", { .flags = C::kFlagsInternal } },
};
// A readout and not a setting: TimedIdle writes the measured correlation into it, and it is not
// saved.
static constexpr TParamRow kStereoOnly[] = {
    { kCorrelation,
      EParamKind::Linear,
      "Correlation",
      "Correlation",
      "",
      -1,
      1,
      200,
      0,
      "%f",
      { .plus = true, .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagNotSaved } },
};
// The hold time is 2, 4, 6 or -1 and never 0, which lets MarkMissing tell surround settings from
// others.
static constexpr TParamRow kSurroundOnly[] = {
    { kBalanceHold,     EParamKind::OnOff,  "Balance Peak Hold",     "Balance Hold",       "",     0,   0,  0,  0, "%f", { .flags = C::kFlagSwitch } },
    { kBalanceHoldTime, EParamKind::Menu,   "Balance Hold Time",     "Balance Hold Time",  "",     0,   0,  0,  -1, "%f", { .sharedMenu = kHoldTimes } },
};
// Added from five channels on.
static constexpr TParamRow kTargets[] = {
    { kTargetCenter,    EParamKind::Linear, "Target Level Center",   "Target Center",      "dB",   -30, 0,  30, -12 },
    { kTargetLFE,       EParamKind::Linear, "Target Level LFE",      "Target LFE",         "dB",   -30, 0,  30, -12 },
};

// All readings at once, for an editor that polls
struct TMeterData
{
    // FillDataBlock writes as many bands as the analyzer runs with. After a change from 63 to 31
    // bands, entries 31 to 62 keep their last values.
    float m_afBandPeak[kAnalyzerBands], m_afBandHold[kAnalyzerBands], m_afBandRMS[kAnalyzerBands];
    // Indexed by channel pair. There is room for 16, as in the blocks of live value numbers for
    // the pairs.
    float m_afBalance[16], m_afCorrForBalance[16], m_afCorrHoldMin[16];
    // Indexed by channel, eight at most.
    float m_afPeak[8], m_afHold[8], m_afRMS[8], m_afMargin[8];
    float m_fCorrelation, m_fHoldMin, m_fHoldMax, m_fLongTimeMin; // of the featured pair
    float m_fAge;                                                 // seconds since the last block
    // 1 if a block was metered or a refresh was asked for since the last poll, else 0. Polling
    // clears it.
    uint32_t m_uFresh;
};
// Readers depend on this layout. Before m_fCorrelation lie 3 * 63 + 3 * 16 + 4 * 8 = 269 floats,
// or 1076 bytes; six more fields of 4 bytes make 1100.
static_assert(sizeof(TMeterData) == 1100 && offsetof(TMeterData, m_fCorrelation) == 1076);

// The meters exist from OnSetup on. Methods that may be called earlier test m_pLevels for null,
// and those that may meet a mono bus test m_pCorrelation.
class CMultiMeterShell final : public CMeterShell
{
public:
    CMultiMeterShell() : CMeterShell("DivazOzade", "MultiMtr", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(240), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "spectrum, level, loudness and phase meters";
    }
    // Undoes the registration made in OnSetup, so that no idle call reaches an object that is
    // gone.
    ~CMultiMeterShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override
    {
        // Each entry has the same format at input and output, which OnSetup insists on. The null
        // pointer ends the list.
        static constexpr tIOConfig const* kLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughLCRS,
                                                         &kThroughQuad, &kThrough51,     &kThrough61,
                                                         &kThrough71,   &kThroughSDDS,   &kThrough71Legacy,
                                                         nullptr };
        return kLayouts;
    }
    // One more than the highest number, not a count of controllers: 14 is unused, and which others
    // exist depends on the layout.
    long GetNumControllers() const override { return kNumParams; }
    long GetNumEditors() const override { return CMeterShell::GetNumEditors() ? 3 : 0; }
    char const* GetEditorName(long lIndex) override
    {
        static constexpr char const* kNames[] = { "Full", "Compact", "Meters" };
        return lIndex >= 0 && lIndex < 3 ? kNames[lIndex] : nullptr;
    }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;

    void TimedIdle() override;
    // Uses the same mark for absent values that MarkMissing puts into older settings.
    CStoredSetting MakeSetting() override { return PlainSetting(CStoredSetting::kMissing); }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void const* OnGetProperty(void const* pID) override;
    // A null value stops here and does not reach the base class.
    void SetProperty(void const* pID, void const* pValue) override
    {
        if (pValue)
            CMeterShell::SetProperty(pID, pValue);
    }
    void const* GetSyncValueInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    void* MakeEditorViewControllerWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel) override
    {
        return CMeterShell::MakeEditorViewControllerWithID(EditorID(pID), eChannel);
    }
    void* GetEditorViewControllerWithID(void const* pID) override
    {
        return CMeterShell::GetEditorViewControllerWithID(EditorID(pID));
    }
    // Returns a pointer to m_Data, which stays with this object and is overwritten by the next
    // call.
    TMeterData* FillDataBlock(long lChannels);

private:
    enum EDisplay : int { kShowAnalyzer, kShowGoniometer, kShowBalance };

    bool IsSurround() const { return NumInputChannels() > 2; }
    void const* EditorID(void const* pID) const // surround buses have view controllers of their own
    {
        // The stereo and mono editors have IDs 0 to 2, so on a surround bus 1 becomes 4.
        return IsSurround() ? KolxNumberWithLong(LongFromKolxNumber(pID) + 3) : pID;
    }
    void AddLayoutParams();
    void DefineMeters();
    template <class TIDs>
    void DefineValues(unsigned uFirst, unsigned uStep, long lCount, TIDs& ids, char const* pName, double dMin,
                      double dMax, UIPostProcessAlg eAlg);
    void DefinePairValue(unsigned uFirst, UISyncManager::TID CCorrelationMeterFX::TIDs::*pID, char const* pName,
                         double dStart, UIPostProcessAlg eAlg);
    void ApplyDisplayTimes();
    void SelectLFEPartners(int iMode);
    void SelectGonioPairs(int iMode);
    void SetCorrelationHold(int iOnParam, int iTimeParam);

    TCorrelationPairs m_Pairs;
    // m_pLevels keeps a plain pointer to this array. It is declared first and so destroyed after
    // the level meter.
    std::unique_ptr<long[]> m_pChannelMap;
    // Also the sign that OnSetup has run: FillDataBlock, GetSyncValueInfo and Notify test it
    // before they touch a meter.
    std::unique_ptr<CLevelMeterFX> m_pLevels;
    std::unique_ptr<CLoudnessMeterFX> m_pLoudness;
    std::unique_ptr<CMultiBandAnalyzerFX> m_pAnalyzer;
    // The second one exists only when the bus has exactly two symmetric pairs. Both are null in
    // mono.
    std::unique_ptr<CGonioMeterFX> m_apGonios[2];
    // Null in mono, where there is no pair to compare.
    std::unique_ptr<CCorrelationMeterFX> m_pCorrelation;
    std::vector<float*> m_vOutputs; // inputs of the meters behind the loudness meter
    // Flags passed between threads. m_bTimesPending goes from ControlChange to TimedIdle and
    // starts as true; m_bFresh goes from OnExecute and Notify to FillDataBlock.
    TShared<bool> m_bTimesPending{ true }, m_bFresh{ false };
    // Starts with the time of construction, so the age in TMeterData makes sense before the first
    // block.
    TShared<double> m_dLastExecute{ MonotonicSeconds() };
    TMeterData m_Data{};
    CSyncValues m_Meters{ this };
};

// The order matters. DefineMeters writes IDs into the meters, so they come first; the defaults
// need the controllers; and ApplyDisplayTimes needs both the IDs and the controllers' values.
long CMultiMeterShell::OnSetup()
{
    const long n = NumInputChannels();
    if (!SameChannels() || n < 1)
        return kErrLayout;
    const float fFs = GetSampleRate();
    m_Pairs = n > 1 ? TCorrelationPairs(*GetHost(), GetInputBusFormat(0)) : TCorrelationPairs();
    // Translates channel positions of the editor into those of the audio buffers.
    m_pChannelMap.reset(CreateChannelMapUItoDSP(GetInputBusFormat(0)));
    m_vOutputs.resize(size_t(n));
    // Built for the full 63 bands whatever kBands says, because DefineMeters fills in that many
    // IDs.
    m_pAnalyzer = std::make_unique<CMultiBandAnalyzerFX>(fFs, n, 512, kAnalyzerBands);
    m_pLevels = std::make_unique<CLevelMeterFX>(fFs, n, 512, true);
    m_pLevels->m_pChannelMap = m_pChannelMap.get();
    m_pLoudness = std::make_unique<CLoudnessMeterFX>(fFs, n, 512, GetInputBusFormat(0));
    // Cleared first, so that a mono bus ends up with null pointers even if an earlier setup had
    // more channels.
    m_pCorrelation.reset();
    for (auto& p : m_apGonios)
        p.reset();
    if (n > 1) {
        m_pCorrelation = std::make_unique<CCorrelationMeterFX>(fFs, n, 512, m_Pairs.m_lCount);
        for (long p = 0; p < m_Pairs.m_lCount; ++p)
            m_pCorrelation->SetChannelPair(p, m_Pairs.m_aPairs[p].m_llFirst, m_Pairs.m_aPairs[p].m_llSecond);
        // Two symmetric pairs can be shown side by side and get a goniometer each. With one or
        // three pairs a single goniometer is enough, as it shows one pair at a time.
        for (int g = 0; g < (m_Pairs.m_lSymmetric == 2 ? 2 : 1); ++g) {
            m_apGonios[g] = std::make_unique<CGonioMeterFX>(fFs, n, 512, 10000);
            m_apGonios[g]->m_fThreshold = 0.15f;
        }
    }
    // From here on the meters are complete, and the rest connects them to live values and
    // controllers.
    DefineMeters();
    AddControllers(kParams);
    AddLayoutParams();
    ResetAllControllersToDefaultValue();
    ApplyDisplayTimes();
    RegisterForTimedIdle();
    return 0;
}

void CMultiMeterShell::AddLayoutParams()
{
    const long n = NumInputChannels();
    // Mono gets the analyzer, stereo the goniometer as well, and surround all three displays: 6
    // channels clamp to 3 entries.
    const std::span<TParamEntry const> displays(kDisplays, size_t(std::clamp(n, 1L, 3L))),
        inputs = n == 1   ? std::span<TParamEntry const>(kMonoInput)
                 : n == 2 ? std::span<TParamEntry const>(kStereoInputs)
                          : std::span<TParamEntry const>(kSurroundInputs);
    // The preset 2 of the input mode is found in all three input lists, as "Mono" or "Mono Sum".
    const TParamRow aMenus[] = {
        { kDisplay, EParamKind::Menu, "Display Select", "Select", "", 0, 0, 0, 0, "%f", { .sharedMenu = displays } },
        { kAnalyzerInput, EParamKind::Menu, "Analyzer Input Mode", "Analyzer In", "", 0, 0, 0, 2, "%f",
          { .flags = n == 1 ? 0 : C::kFlagTakenOver, .sharedMenu = inputs } },
    };
    AddControllers(aMenus);
    if (n == 1)
        return;
    AddControllers(kFromStereoOn);
    // A negative index means the bus has no LFE channel. The controller still exists but has
    // nothing to choose.
    if (m_Pairs.m_lLFE < 0)
        SetControllerHidden(kLFECorrelation, true);
    // Stereo ends here: it has one pair to show, and its channels are picked in the input menu
    // instead of by switches.
    if (n == 2)
        return AddControllers(kStereoOnly);
    AddControllers(kSurroundOnly);
    if (n > 4)
        AddControllers(kTargets);
    // A single pair leaves nothing to choose. Values count from 1, and SelectGonioPairs takes the
    // 1 off again. Two pairs give the values 1, 2 and 4 for both, three pairs give 1, 2 and 3.
    if (m_Pairs.m_lSymmetric == 2 || m_Pairs.m_lSymmetric == 3) {
        std::vector<std::pair<char const*, float>> vEntries;
        for (int i = 0; i < int(m_Pairs.m_lSymmetric); ++i)
            vEntries.emplace_back(m_Pairs.m_aPairs[i].m_acName, float(i + 1));
        if (m_Pairs.m_lSymmetric == 2)
            vEntries.emplace_back("Both", float(kBothPairs));
        AddController(kGonioPair, 1.0f, new CCTRLMenu("Goniometer Mode", "Gonio Mode", "", this, 0, vEntries));
    }
    // One switch per channel, in the editor's order; the map finds the name that belongs to it.
    // Channel 2 becomes parameter 17. More than eight channels would run into kTruePeak at 23.
    for (long c = 0; c < n; ++c) {
        char const* const pName = GetHost()->GetChannelName(GetInputBusFormat(0), m_pChannelMap ? m_pChannelMap[c] : c);
        const TParamRow aRow[] = { { kFirstChannel + int(c),
                                     EParamKind::OnOff,
                                     pName ? pName : "",
                                     nullptr,
                                     "",
                                     0,
                                     0,
                                     0,
                                     1,
                                     "%f",
                                     { .flags = C::kFlagSwitch | C::kFlagTakenOver } } };
        AddControllers(aRow);
    }
}

// Defines lCount live values, numbered uFirst, uFirst + uStep and so on, and stores their IDs
// where the meter finds them. Values start at the bottom of their range. Peaks begin with a rate
// of 11.8, the preset of the return rate menus, until ApplyDisplayTimes sets the chosen one.
template <class TIDs>
void CMultiMeterShell::DefineValues(unsigned uFirst, unsigned uStep, long lCount, TIDs& ids, char const* pName,
                                    double dMin, double dMax, UIPostProcessAlg eAlg)
{
    for (long i = 0; i < lCount; ++i) {
        m_Meters.Define(uFirst + uStep * unsigned(i), pName, dMin, dMax, dMin, eAlg, eAlg == kSyncPeak ? 11.8 : 0.0);
        ids[i] = m_Meters.ID(uFirst + uStep * unsigned(i));
    }
}
// The member pointer says which of a pair's IDs to fill, so one loop serves all six readings. In
// mono the loop does not run.
void CMultiMeterShell::DefinePairValue(unsigned uFirst, UISyncManager::TID CCorrelationMeterFX::TIDs::*pID,
                                       char const* pName, double dStart, UIPostProcessAlg eAlg)
{
    for (long p = 0; m_pCorrelation && p < m_Pairs.m_lCount; ++p) {
        m_Meters.Define(uFirst + unsigned(p), pName, -1.0, 1.0, dStart, eAlg);
        KeepLast(m_pCorrelation->IDs(p).*pID = m_Meters.ID(uFirst + unsigned(p)));
    }
}

void CMultiMeterShell::DefineMeters()
{
    const UISyncManager::Session session(UISyncManager::SharedInstance(0));
    const long n = NumInputChannels();
    // Blocks of 16 numbers, in the order of the names in GetSyncValueInfo, which finds a block as
    // 16 times its index. Moving a block or changing its range means changing it there too.
    DefineValues(0, 1, n, m_pLevels->m_aPeak, "MultiMeterPeak", -60.0, 12.0, kSyncPeak);
    DefineValues(16, 1, n, m_pLevels->m_aRMS, "MultiMeterRMS", -60.0, 12.0, kSyncMaximum);
    DefineValues(32, 1, n, m_pLevels->m_aPeakHold, "MultiMeterPeakHold", -60.0, 12.0, kSyncPeak);
    DefineValues(48, 1, n, m_pLevels->m_aPeakMargin, "MultiMeterPeakMargin", -60.0, 12.0, kSyncMaximum);
    DefineValues(64, 1, n, m_pLevels->m_aRMSMargin, "MultiMeterRMSMargin", -60.0, 12.0, kSyncMaximum);
    for (long c = 0; c < n; ++c) {
        KeepLast(m_pLevels->m_aPeakMargin[c]);
        KeepLast(m_pLevels->m_aRMSMargin[c]);
    }
    UISyncManager::TID aLoudness[3] = {};
    // With a count of 1 the step has no effect and only the first slot is written. The next call
    // overwrites it, so the ID is copied at once.
    DefineValues(80, 16, 1, aLoudness, "MultiMeterMomentary", -70.0, 6.0, kSyncMaximum);
    m_pLoudness->m_Momentary = aLoudness[0];
    DefineValues(96, 16, 1, aLoudness, "MultiMeterShort", -70.0, 6.0, kSyncMaximum);
    m_pLoudness->m_ShortTerm = aLoudness[0];
    DefineValues(112, 16, 1, aLoudness, "MultiMeterIntegrated", -70.0, 6.0, kSyncMaximum);
    KeepLast(m_pLoudness->m_Integrated = aLoudness[0]);

    using IDs = CCorrelationMeterFX::TIDs;
    DefinePairValue(128, &IDs::m_Correlation, "MultiMeterCorrelation", 0.0, kSyncMean);
    // Starts at the far end of the range, so that the first reading is sure to replace it: a
    // minimum at 1, the maximum below at -1.
    DefinePairValue(144, &IDs::m_HoldMin, "MultiMeterCorrHoldMin", 1.0, kSyncMinimum);
    DefinePairValue(160, &IDs::m_HoldMax, "MultiMeterCorrHoldMax", -1.0, kSyncMaximum);
    DefinePairValue(176, &IDs::m_LongTimeMin, "MultiMeterCorrMarginMin", 1.0, kSyncMinimum);
    DefinePairValue(192, &IDs::m_Balance, "MultiMeterCorrBalance", 0.0, kSyncMean);
    DefinePairValue(208, &IDs::m_CorrForBalance, "MultiMeterCorrBalanceCorr", 1.0, kSyncMinimum);

    // Here the bands are 16 numbers apart. Band 62 gets 224 + 16 * 62 = 1216, the last before the
    // peak holds begin at 1232.
    DefineValues(kAnalyzerPeak, 16, kAnalyzerBands, m_pAnalyzer->m_aPeak, "MultiMeterAnalyzerPeak", -120.0, 20.0,
                 kSyncPeak);
    DefineValues(kAnalyzerPeakHold, 16, kAnalyzerBands, m_pAnalyzer->m_aPeakHold, "MultiMeterAnalyzerPeakHold", -120.0,
                 20.0, kSyncPeak);
    DefineValues(kAnalyzerRMS, 16, kAnalyzerBands, m_pAnalyzer->m_aRMS, "MultiMeterAnalyzerRMS", -120.0, 20.0,
                 kSyncMaximum);
}

void CMultiMeterShell::ControlChange(long lIndex)
{
    switch (lIndex) {
    case kTruePeak: { // the level mode has the same choice
        const bool bOn = CtrlValue(kTruePeak) != 0.0f;
        const int iMode = int(CtrlValue(kLevelMode));
        // Switching on turns Peak & RMS (2) into True Peak & RMS (4), and switching off turns 4
        // back into 2. Plain RMS (1) has no true peak form and stays as it is.
        const int iWanted = bOn ? (iMode == kPeaks         ? kTruePeaks
                                   : iMode == kPeaksAndRMS ? kTruePeaksAndRMS
                                                           : iMode)
                                : (iMode == kTruePeaks         ? kPeaks
                                   : iMode == kTruePeaksAndRMS ? kPeaksAndRMS
                                                               : iMode);
        // Set only on a real change. The level mode does not write back to the switch, so the two
        // cannot call each other in a loop.
        if (C* p = GetController(kLevelMode); p && iWanted != iMode)
            p->SetValue(float(iWanted));
        break;
    }
    case kLevelHoldTime:
    case kLevelReturn:
    case kAnalyzerHoldTime:
    case kAnalyzerReturn: m_bTimesPending = true; break; // ApplyDisplayTimes runs on the main thread
    }
}

// Seconds to milliseconds: 6 becomes 6000, while -1 for no end stays -1 and does not become -1000.
static float HoldMs(float fSeconds) { return fSeconds < 0.0f ? -1.0f : 1000.0f * fSeconds; }

// Gives all pairs the same hold settings, read from the two parameters named. In stereo these are
// the level meter's, in surround the balance's own. Needs m_pCorrelation, so callers that can run
// in mono test it first.
void CMultiMeterShell::SetCorrelationHold(int iOnParam, int iTimeParam)
{
    const bool bOn = CtrlValue(iOnParam) != 0.0f;
    // The short decay of 1 applies only in stereo with the hold off; surround keeps 800 either
    // way.
    const float fTime = HoldMs(CtrlValue(iTimeParam)), fDecay = bOn || IsSurround() ? 800.0f : 1.0f;
    m_pCorrelation->ForAll([=](CCorrelationMeter& meter) {
        meter.SetHoldEnabled(bOn);
        meter.SetHoldTime(fTime);
        meter.SetHoldDecay(fDecay);
    });
}

// Hands a parameter to the meters it concerns. Parameters that matter only to the display, such as
// the analyzer's top and range, fall through to the default case and change nothing.
void CMultiMeterShell::EngineChange(long lIndex, float f)
{
    switch (lIndex) {
    case kAnalyzerInput: m_pAnalyzer->SetInputMode(long(f)); break;
    // 0 is slow RMS, 1 fast RMS and 2 peak. For peak the RMS speed is left alone and RMS is merely
    // switched off.
    case kAnalyzerMode:
        if (f < 2.0f)
            m_pAnalyzer->SetRMSMode(long(f));
        m_pAnalyzer->SetRMSEnabled(f < 2.0f);
        break;
    // Percent to a fraction: 50 becomes 0.5.
    case kGonioAutoGain:
        for (auto& p : m_apGonios)
            if (p)
                p->m_fAutoGain = 0.01f * f;
        break;
    case kLevelHold:
        m_pLevels->m_bPeakHoldOn = f != 0.0f;
        m_pLevels->PeakHoldReset(-1);
        // In stereo the correlation meter has no hold switch of its own and follows the level
        // meter's. In surround kBalanceHold takes that part.
        if (m_pCorrelation && !IsSurround()) {
            m_pCorrelation->ResetHold();
            SetCorrelationHold(kLevelHold, kLevelHoldTime);
        }
        break;
    case kLevelHoldTime:
        m_pLevels->SetPeakHoldTime(HoldMs(f));
        if (m_pCorrelation && !IsSurround())
            SetCorrelationHold(kLevelHold, kLevelHoldTime);
        break;
    case kGonioPair: SelectGonioPairs(int(f)); break;
    case kLFECorrelation: SelectLFEPartners(int(f)); break;
    case kTruePeak: m_pLevels->SetISP(f != 0.0f); break;
    case kLevelMode:
        // Modes 3 and 4 are the true peak ones. RMS can be left out only in modes 0 and 3, and
        // only up to stereo, since surround always measures it.
        m_pLevels->SetISP(f >= 3.0f);
        m_pLevels->m_bRMSOn = f == 0.0f || f == 3.0f ? IsSurround() : true;
        m_pLevels->Restart();
        break;
    case kBands:
        // The menu's values are 0 and 1, so anything below 0.5 means 31 bands. The reset follows
        // because the old readings belong to other bands.
        m_pAnalyzer->SetNumBands(f < 0.5f ? 31 : kAnalyzerBands);
        m_pAnalyzer->Reset();
        break;
    case kAnalyzerHold: m_pAnalyzer->PeakHoldReset(); break;
    case kAnalyzerHoldTime: m_pAnalyzer->SetPeakHoldTime(HoldMs(f)); break;
    // Switching the hold drops the held values first, while a new hold time alone keeps them.
    // These parameters exist only in surround, where m_pCorrelation is there too.
    case kBalanceHold: m_pCorrelation->ResetHold(); [[fallthrough]];
    case kBalanceHoldTime: SetCorrelationHold(kBalanceHold, kBalanceHoldTime); break;
    default:
        // Turns the switch's place in the editor into a buffer channel: parameter 17 is place 2,
        // and the map's entry 2 names the channel.
        if (lIndex >= kFirstChannel && lIndex < kFirstChannel + NumInputChannels())
            m_pAnalyzer->SetChannelActive(m_pChannelMap ? m_pChannelMap[lIndex - kFirstChannel] : -1, f != 0.0f);
    }
}

void CMultiMeterShell::SelectGonioPairs(int iMode)
{
    const auto select = [&](int iGonio, long lPair) {
        if (m_apGonios[iGonio])
            m_apGonios[iGonio]->SelectPair(m_Pairs.m_aPairs[lPair].m_llFirst, m_Pairs.m_aPairs[lPair].m_llSecond);
    };
    // Drops what was drawn for the previous pair while the goniometer is on show.
    for (auto& p : m_apGonios)
        if (p && int(CtrlValue(kDisplay)) == kShowGoniometer)
            p->Reset();
    // Menu values 1 to 3 become pairs 0 to 2, and the clamp keeps other values in that range. For
    // both, the first goniometer takes pair 0 and the second pair 1.
    select(0, iMode == kBothPairs ? 0 : std::clamp(iMode - 1, 0, 2));
    if (iMode == kBothPairs)
        select(1, 1);
}

void CMultiMeterShell::SelectLFEPartners(int iMode)
{
    // Does nothing in mono and stereo, as the loop's condition fails at once.
    for (long c = 0; m_pCorrelation && IsSurround() && c < NumInputChannels(); ++c) {
        const float fAngle = GetHost()->GetChannelAngle(GetInputBusFormat(0), c), fSide = std::abs(fAngle);
        // A channel at angle 0 counts as center in both front modes. LCR adds those between 25 and
        // 50 degrees to either side: 30 is in, 110 is out.
        const bool bFront = fAngle == 0.0f || (iMode == kLFEWithFront && fSide > 25.0f && fSide < 50.0f);
        // Sum takes every channel but the LFE itself.
        m_pCorrelation->SetChannelActive(c, iMode == kLFEWithAll ? c != m_Pairs.m_lLFE : bFront);
    }
}

// The loudness meter always runs. The others rest while no editor is open, unless they hold a peak for ever.
void CMultiMeterShell::OnExecute(TProcessInfo* pInfo)
{
    // Has to come first, because the other meters read their input from the output buffers that
    // this call fills.
    m_pLoudness->Process(pInfo);
    // True only for a hold without end. A peak held for a few seconds is no reason to keep
    // measuring unseen.
    const auto holds = [this](int iOn, int iTime) { return CtrlValue(iOn) != 0.0f && CtrlValue(iTime) < 0.0f; };
    const bool bLevelHolds = holds(kLevelHold, kLevelHoldTime),
               bAnalyzerHolds = holds(kAnalyzerHold, kAnalyzerHoldTime),
               bCorrelationHolds = IsSurround() ? holds(kBalanceHold, kBalanceHoldTime) : bLevelHolds;
    const bool bSeen = HasPlugInUser();
    // Tells the level meter how many frames passed without being measured.
    if (!bSeen && !bLevelHolds)
        m_pLevels->Skip(pInfo->m_lFrames);
    // Leaves m_bFresh and m_dLastExecute alone, so a poll sees the age grow while the meters rest.
    if (!bSeen && !bLevelHolds && !bAnalyzerHolds && !bCorrelationHolds)
        return;
    const int iDisplay = int(CtrlValue(kDisplay));
    // Where the loudness meter has put the sound
    std::copy_n(pInfo->m_ppOutputs, m_vOutputs.size(), m_vOutputs.begin());
    // Same position and length as the host's block, but the outputs serve as inputs.
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, m_vOutputs.data(), pInfo->m_ppOutputs);
    if (bSeen || bLevelHolds)
        m_pLevels->Process(&info);
    if (bAnalyzerHolds || (bSeen && iDisplay == kShowAnalyzer))
        m_pAnalyzer->Process(&info);
    // Runs only while on show; its peak hold does not keep it going.
    if (bSeen && iDisplay == kShowGoniometer && m_apGonios[0]) {
        m_apGonios[0]->Process(&info);
        if (m_apGonios[1] && CtrlValue(kGonioPair) == float(kBothPairs))
            m_apGonios[1]->Process(&info);
    }
    // Stereo shows the correlation with any display, so there an open editor is enough. Surround
    // needs the balance display or an endless hold.
    if (m_pCorrelation && (bCorrelationHolds || (bSeen && (!IsSurround() || iDisplay == kShowBalance))))
        m_pCorrelation->Process(&info);
    m_bFresh = true;
    m_dLastExecute = MonotonicSeconds();
}

void CMultiMeterShell::OnReset()
{
    m_pAnalyzer->Reset();
    for (auto& p : m_apGonios)
        if (p)
            p->Reset();
    if (m_pCorrelation)
        m_pCorrelation->Reset();
    m_pLevels->Reset();
    m_pLoudness->Reset();
    // Sent last, when the meters are already reset.
    BroadcastNotification(DivazOzade::kNewsReset, nullptr, false);
}

// Sets how fast the editor's bars fall and how long their peaks stay
void CMultiMeterShell::ApplyDisplayTimes()
{
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    const auto apply = [=, this](UISyncManager::TID bar, UISyncManager::TID hold, int iReturn, int iTime) {
        const double dTime = double(CtrlValue(iTime)), dReturn = double(CtrlValue(iReturn));
        pManager->SetDecayRateForParameterWithID(bar, dReturn);
        pManager->SetDecayRateForParameterWithID(hold, dReturn);
        // The manager gets the largest float in place of "infinite", as a negative time stands for
        // that only in the menus.
        pManager->SetHoldTimeForParameterWithID(hold, dTime < 0.0 ? double(std::numeric_limits<float>::max()) : dTime);
    };
    // Counting outputs is as good as counting inputs here, since OnSetup refuses a bus where they
    // differ.
    for (size_t c = 0; c < size_t(NumOutputChannels()); ++c)
        apply(m_pLevels->m_aPeak[c], m_pLevels->m_aPeakHold[c], kLevelReturn, kLevelHoldTime);
    // Covers all 63 bands, so a change of band count needs no new call.
    for (size_t b = 0; b < kAnalyzerBands; ++b)
        apply(m_pAnalyzer->m_aPeak[b], m_pAnalyzer->m_aPeakHold[b], kAnalyzerReturn, kAnalyzerHoldTime);
}

void CMultiMeterShell::TimedIdle()
{
    // Take clears the flag as it reads it, so several changes between two idle calls cost one
    // update.
    if (m_bTimesPending.Take())
        ApplyDisplayTimes();
    // This controller exists only in stereo, so the correlation meter is there and its first pair
    // is the one to show.
    if (GetController(kCorrelation))
        Show(kCorrelation, double(m_pCorrelation->Pair(0).GetCorrelation()));
}

// Older settings hold 0 for what their layout lacked, but the goniometer's decay (from stereo on) and the balance's
// hold time (in surround) are never 0. The oldest end before that time: there, a channel that is on means surround.
static void MarkMissing(CStoredSetting& setting)
{
    const auto mark = [&](std::span<TParamRow const> rows) {
        for (TParamRow const& row : rows)
            setting.Set(row.m_iIndex, CStoredSetting::kMissing);
    };
    if (setting.Get(kGonioDecay) == 0.0f)
        mark(kFromStereoOn);
    // Settings that end before the hold time read as 0 here, and then the channel switches decide.
    bool bSurround = setting.Get(kBalanceHoldTime, 0.0f) != 0.0f;
    for (int i = kFirstChannel; i < kTruePeak; ++i)
        bSurround |= setting.Get(i) != 0.0f;
    if (bSurround)
        return;
    for (int i = kFirstChannel; i < kTruePeak; ++i)
        setting.Set(i, CStoredSetting::kMissing);
    mark(kSurroundOnly);
    mark(kTargets);
}

// Older settings lack the separate holds, which then follow that of the levels
bool CMultiMeterShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    // Checked before anything is set, so refused settings leave the parameters as they were.
    if (!CheckCompatibility(setting.Header()))
        return false;
    bool bApplied = true;
    // Values move down by one: parameter 1 comes from place 2 and parameter 23 from place 24, the
    // last of the 25.
    if (setting.Count() == 25) { // these have one more value in front
        for (int i = 1; i <= 23; ++i)
            SetParam(i, setting.Get(i + 1), C::kModeLoad);
        ControllerChanged();
    } else {
        // Has to happen before the base class applies the values, or zeros for absent controllers
        // would pass as real ones.
        MarkMissing(setting);
        bApplied = CMeterShell::OnSetSettings(setting.Data(), setting.Size(), lFlags);
    }
    // Runs after loading, because it copies the level hold values that have just been set.
    if (bApplied && setting.Count() < 30) {
        for (int i : { kAnalyzerHold, kGonioHold, kBalanceHold })
            SetParam(i, CtrlValue(kLevelHold));
        for (int i : { kAnalyzerHoldTime, kGonioHoldTime, kBalanceHoldTime })
            SetParam(i, CtrlValue(kLevelHoldTime));
        // The return rate is at place 25, so it takes at least 26 values to have one. Shorter
        // settings leave the analyzer's rate as it is.
        if (setting.Count() > kLevelReturn)
            SetParam(kAnalyzerReturn, CtrlValue(kLevelReturn));
    }
    return bApplied;
}

TMeterData* CMultiMeterShell::FillDataBlock(long lChannels)
{
    // Before OnSetup there is nothing to read, and the block goes out as zeros.
    if (!m_pLevels)
        return &m_Data;
    for (long b = 0; b < m_pAnalyzer->GetNumBands(); ++b) {
        m_Data.m_afBandPeak[b] = m_pAnalyzer->GetPeak(b);
        m_Data.m_afBandHold[b] = m_pAnalyzer->GetPeakHold(b);
        m_Data.m_afBandRMS[b] = m_pAnalyzer->GetRMS(b);
    }
    for (long p = 0; m_pCorrelation && p < m_Pairs.m_lCount; ++p) {
        CCorrelationMeter const& meter = m_pCorrelation->Pair(p);
        m_Data.m_afBalance[p] = meter.GetBalance();
        m_Data.m_afCorrForBalance[p] = meter.GetCorrForBalance();
        m_Data.m_afCorrHoldMin[p] = meter.GetCorrHoldMin();
        // The single fields at the end of the block describe one chosen pair, for displays with
        // room for just one.
        if (p == m_Pairs.m_lFeatured) {
            m_Data.m_fCorrelation = meter.GetCorrelation();
            m_Data.m_fHoldMin = meter.GetCorrHoldMin();
            m_Data.m_fHoldMax = meter.GetCorrHoldMax();
            m_Data.m_fLongTimeMin = meter.GetCorrLongTimeMin();
        }
    }
    // The arrays hold eight channels, so a larger request is cut.
    for (long c = 0; c < std::min(lChannels, 8L); ++c) {
        m_Data.m_afPeak[c] = m_pLevels->GetPeak(c);
        m_Data.m_afHold[c] = m_pLevels->GetPeakHold(c);
        m_Data.m_afRMS[c] = m_pLevels->GetRMS(c);
        m_Data.m_afMargin[c] = m_pLevels->GetMargin(c);
    }
    m_Data.m_fAge = float(MonotonicSeconds() - m_dLastExecute);
    // Reads and clears in one step, so a block that arrives in between is not lost and shows up in
    // the next poll.
    m_Data.m_uFresh = m_bFresh.Exchange(false);
    return &m_Data;
}

// Answers two questions itself, the goniometer's path and the table of pairs, with a dictionary as
// user data. Other IDs go to the base class.
void const* CMultiMeterShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const auto pAnswer = KolxAdopt(__KolxDictionary::CreateMutable());
    const auto put = [&](char const* pKey, void const* pBytes, size_t uSize) {
        pAnswer->Set(pKey, static_cast<KolxObject const*>(
                               static_cast<void const*>(VXPlugInUserDataCpp_Data(pBytes, unsigned(uSize)))));
    };
    if (id.GetMainID() == DivazOzade::kGoniometer) {
        // A sub ID other than 0 asks for the second goniometer and falls back to the first if
        // there is none.
        CGonioMeterFX* const p = id.GetSubID() != 0 && m_apGonios[1] ? m_apGonios[1].get() : m_apGonios[0].get();
        const long n = p ? p->GetXYPathNumPoints() : 0;
        if (n < 1)
            return nullptr;
        float* const pPath = p->GetXYPath(n);
        pAnswer->Put("NumPoints", KolxNumberWithLong(n));
        // A point is two floats, hence 8 bytes.
        put("XYPath", pPath, size_t(n) * 8);
    } else if (id.GetMainID() == DivazOzade::kPairs) {
        pAnswer->Put("NumPairs", KolxNumberWithLong(m_Pairs.m_lCount));
        // Both arrays are sent in full; NumPairs says how many of the pairs count.
        put("ChannelIDs", m_Pairs.m_auChannelIDs.data(), sizeof m_Pairs.m_auChannelIDs);
        put("CorrPairs", m_Pairs.m_aPairs.data(), sizeof m_Pairs.m_aPairs);
        pAnswer->Put("LFEChannel", KolxNumberWithLong(m_Pairs.m_lLFE));
    } else {
        return CMeterShell::OnGetProperty(pID);
    }
    return VXPlugInUserDataCpp_Dictionary(pAnswer.Get());
}

// Tells an editor the name, range and ID of a live value. The index picks the kind of reading, and
// the channel picks the bus channel, pair or band within it.
void const* CMultiMeterShell::GetSyncValueInfo(void const* pID)
{
    const VXSyncValueIDCpp id(pID);
    const long c = id.GetChannel(), i = id.GetIndex();
    if (!m_pLevels)
        return nullptr;
    // Works out the ID from the first one of the block, so it relies on IDs running on like the
    // numbers in DefineMeters. A channel out of range gives null.
    const auto info = [c](char const* pName, double dMin, double dMax, long lCount, UISyncManager::TID first,
                          unsigned uStep) -> void const* {
        return c < 0 || c >= lCount ? nullptr : MeterInfo(pName, dMin, dMax, first + uStep * UISyncManager::TID(c));
    };
    static constexpr char const* kNames[] = { "Peak", "RMS", "PeakHold", "PeakMargin", "RMSMargin", "LoudnessMomentary",
                                              "LoudnessShort", "LoudnessIntegrated", "Correlation", "CorrHoldMin",
                                              "CorrHoldMax", "CorrMarginMin", "CorrBalance", "CorrBalanceCorrelation" };
    if (i >= 0 && i < 14) {
        // Index 9 is CorrHoldMin: its block starts at 16 * 9 = 144, so pair 2 has number 146.
        const UISyncManager::TID first = m_Meters.ID(unsigned(16 * i));
        return i < 5   ? info(kNames[i], -60.0, 12.0, NumInputChannels(), first, 1)
               : i < 8 ? info(kNames[i], -70.0, 6.0, 1, first, 1)
                       : info(kNames[i], -1.0, 1.0, m_Pairs.m_lCount, first, 1);
    }
    constexpr long kFirstBand = 14; // every band has an index, but editors only ask for the first one
    switch (i) {
    case kFirstBand: return info("AnalyzerPeak", -120.0, 20.0, kAnalyzerBands, m_Meters.ID(kAnalyzerPeak), 16);
    // Index 14 + 63 = 77 asks for the peak holds, and 14 + 126 = 140 for RMS. The band is given as
    // the channel.
    case kFirstBand + kAnalyzerBands:
        return info("AnalyzerPeakHold", -120.0, 20.0, kAnalyzerBands, m_Meters.ID(kAnalyzerPeakHold), 16);
    case kFirstBand + 2 * kAnalyzerBands:
        return info("AnalyzerRMS", -120.0, 20.0, kAnalyzerBands, m_Meters.ID(kAnalyzerRMS), 16);
    default: return nullptr;
    }
}

void CMultiMeterShell::Notify(long lCode, void const* pData)
{
    using enum DivazOzade::ECommand;
    // Codes outside the range, and the one just before kResetPeak, belong to the base class. So
    // does everything before OnSetup.
    if (!m_pLevels || lCode < kRefresh || lCode > kResetPeak || lCode == kResetPeak - 1)
        return CMeterShell::Notify(lCode, pData);
    // A number names one channel; any other data gives -1, which is used for all channels.
    const long lChannel = KolxCast<__KolxNumber>(pData) ? LongFromKolxNumber(pData) : -1;
    switch (lCode) {
    // Lets the next poll report new data although no block has run.
    case kRefresh: m_bFresh = true; break;
    case kResetAll:
        if (m_pCorrelation)
            m_pCorrelation->ResetHold();
        // The loudness meter is restarted and not just cleared of peaks, since its integrated
        // value builds up over time.
        m_pLevels->PeakHoldReset(-1);
        m_pLevels->MarginReset(-1);
        m_pLevels->RMSMarginReset(-1);
        m_pAnalyzer->PeakHoldReset();
        m_pLoudness->Restart();
        m_bFresh = true;
        break;
    case kResetPeakMargin: m_pLevels->MarginReset(lChannel); break;
    case kResetPeakHold: m_pLevels->PeakHoldReset(lChannel); break;
    case kResetCorrelation:
        if (m_pCorrelation)
            m_pCorrelation->ResetHold();
        break;
    case kResetAnalyzer: m_pAnalyzer->PeakHoldReset(); break;
    case kHostResumes:
        m_pLevels->ResetNoProcess();
        if (m_pCorrelation)
            m_pCorrelation->ResetNoProcess();
        m_pAnalyzer->ResetNoProcess();
        m_bFresh = true;
        break;
    case kResetRMSMargin: m_pLevels->RMSMarginReset(lChannel); break;
    case kRestartLoudness: m_pLoudness->Restart(); break;
    case kResetPeak: m_pLevels->PeakReset(lChannel); break;
    }
}
}

// The caller takes over the new object, which has no meters until OnSetup has run.
CPlugInShell* NewInstanceCMultiMeterShell() { return new CMultiMeterShell; }
