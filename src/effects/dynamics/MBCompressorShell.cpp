/*
 * Presents a four-band compressor to a host: it declares the faders, turns their values into one
 * record per band for the engine, and brings the engine's meters to the editor. OnSetup builds the
 * engine first, then the controllers. After that, ControllerChange gathers all bands anew and
 * hands them over in one call, while OnExecute passes audio blocks on. Two idle callbacks serve
 * the meters: one fills the reduction readouts, the other prompts the editor to fetch graph and
 * levels as properties. Engine bands count from the highest, the editor's from the lowest, hence
 * the conversions with 3 minus the band.
 */
#include "framework/Interpolator.h"
#include "effects/EffectProperties.h"
#include "effects/dynamics/MBCompressor.h"
#include "framework/PlugInShell.h"
#include "framework/TimedIdle.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;
using TBand = CMBCompressor::tParameter;

namespace {
// The numbers fit without a gap: four bands of 11 parameters fill 3 to 46, so kMasterGain is 47.
// One more entry in EBandParam would run into it. Number 0 belongs to no controller.
enum EMBCompressorParam : int {
    kBands = 1,
    kLookahead,
    kFirstBand, // from the highest band to the lowest
    kMasterGain = 47,
    kPlaceholder,
    kAutoGain,
    kFirstBypass,
    kFirstSolo = 54,
    kFirstReduction = 58, // the reductions from the lowest up
    kNumParams = 62
};
// Within a band's parameters
enum EBandParam : int {
    // The order sets the controller numbers through Index: the attack of engine band 1 is 3 + 1 *
    // 11 + 8 = 22. kReduction is a setting, the expander's floor, not the meter at
    // kFirstReduction. kMonitor switches the band on and off.
    kCrossover, kResponse, kReduction, kExpThreshold, kExpRatio, kCompThreshold, kCompRatio, kMakeUp, kAttack,
    kRelease, kMonitor, kNumBandParams
};
} // namespace

// Pairs of fader position and dB, shared so that both thresholds have the same scale. Steps get
// finer towards the top: 1 dB per position up to -40, 0.5 dB up to -10, then 0.25 dB.
#define THRESHOLD_POINTS                                                         \
    .points = { { 0, -60 },  { 20, -40 }, { 40, -30 }, { 60, -20 }, { 80, -10 }, \
                { 100, -5 }, { 120, 0 },  { 140, 5 },  { 160, 10 } }
// Indices count within a band; OnSetup adds the band's offset. It also replaces the names of the
// crossover and the switch before they reach a controller.
static constexpr TParamRow kBandRows[] = {
    { kCrossover,     EParamKind::Log,       "Xover Frequency", "Xover",    "Hz", 20,  20000, 119, 10000, "%f", { .digits = -2 } },
    { kResponse,      EParamKind::Linear,    "Response",        "Resp",     "ms", 0,   200,   100, 200 },
    { kReduction,     EParamKind::Linear,    "Reduction",       "Red",      "dB", -50, 0,     100, 0 },
    { kExpThreshold,  EParamKind::Points,    "Exp. Threshold",  "Exp. Thd", "dB", 0,   0,     160, -50, "#3.2f", { THRESHOLD_POINTS } },
    { kExpRatio,      EParamKind::Poly,      "Exp. Ratio",      "ExpRat",   "",   1,   10.1f, 100, 3,   "%2.2f", { .digits = 3, .exponent = 4, .linearShare = 0.05f } },
    { kCompThreshold, EParamKind::Points,    "Comp. Threshold", "CmpThd",   "dB", 0,   0,     160, -20, "#3.2f", { THRESHOLD_POINTS } },
    { kCompRatio,     EParamKind::TwoLinear, "Comp. Ratio",     "CmpRat",   "",   1,   30,    85,  1,   "%f", { .breakValue = 3, .breakPosition = 45 } },
    { kMakeUp,        EParamKind::Linear,    "Make Up",         "MakeUp",   "dB", -20, 20,    80,  0 },
    { kAttack,        EParamKind::TwoLinear, "Attack",          "Att",      "ms", 0,   200,   100, 0,   "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kRelease,       EParamKind::Log,       "Release",         "Rel",      "ms", 2,   2000,  119, 100, "%f", { .digits = -2 } },
    { kMonitor,       EParamKind::Menu,      "Band",            "Band",     "",   0,   0,     0,   1,   "%f", { .flags = C::kFlagSwitch, .menu = { { "Off" }, { "On" } } } },
};
#undef THRESHOLD_POINTS

// Auto Gain runs backwards: On carries 0 and Off carries 1, because 0 is the mode in which the
// engine raises lower levels.
static constexpr TParamRow kCommonRows[] = {
    { kBands,       EParamKind::Linear, "Bands",       "Bands",  "",   2,   4,  2,   4, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } },
    { kLookahead,   EParamKind::Linear, "Lookahead",   "Lookad", "ms", 0,   20, 100, 5, "%f", { .flags = C::kFlagTakenOver } },
    { kMasterGain,  EParamKind::Linear, "Master Gain", "Master", "",   -20, 20, 100, 0, "%.1f" },
    { kPlaceholder, EParamKind::Plain,  "---",         "",       "",   0,   0,  0,   0 },
    { kAutoGain,    EParamKind::Menu,   "Auto Gain",   "AG",     "",   0,   0,  0,   0, "%f", { .flags = C::kFlagSwitch, .menu = { { "Off", 1 }, { "On", 0 } } } },
};
// A template with index 0: OnSetup adds it once for each band and supplies the real number as the
// offset.
static constexpr TParamRow kBypassRow[] = { { 0,
                                              EParamKind::Menu,
                                              "Bypass",
                                              "Byp",
                                              "",
                                              0,
                                              0,
                                              0,
                                              0,
                                              "%f",
                                              { .flags = C::kFlagSwitch, .menu = { { "Off" }, { "On" } } } } };
static constexpr TParamRow kSoloRow[] = { { 0,
                                            EParamKind::Menu,
                                            "Solo",
                                            "Solo",
                                            "",
                                            0,
                                            0,
                                            0,
                                            0,
                                            "%f",
                                            { .flags = C::kFlagSwitch, .menu = { { "Off" }, { "On" } } } } };
// TimedIdle writes this readout, as a positive number of dB.
static constexpr TParamRow kReductionRow[] = { { 0,
                                                 EParamKind::Linear,
                                                 "Gain Reduction",
                                                 "GR",
                                                 "dB",
                                                 0,
                                                 50,
                                                 100,
                                                 0,
                                                 "%f",
                                                 { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout |
                                                            C::kFlagPlayed | C::kFlagNeutralIsMax |
                                                            C::kFlagNotSaved } } };

// By engine band: the highest is "Band 4"
static constexpr struct { char const *m_pName, *m_pNumber, *m_pCrossover, *m_pShortCrossover, *m_pMonitor, *m_pShortMonitor; } kNames[] = {
    { "Band 4", "4", "Xover Frequency 3/4", "Xover 3/4", "Band 4 Monitor", "Band 4" }, { "Band 3", "3", "Xover Frequency 2/3", "Xover 2/3", "Band 3 Monitor", "Band 3" },
    { "Band 2", "2", "Xover Frequency 1/2", "Xover 1/2", "Band 2 Monitor", "Band 2" }, { "Band 1", "1", "Xover Frequency 0/1", "Xover 0/1", "Band 1 Monitor", "Band 1" }
};

namespace {
// Calls that reach into m_pFX need OnSetup to have run. Plays checks for the engine, so UserIdle
// may come earlier.
class CMBCompressorShell final : public CPlugInShell, public CTimedIdleClient
{
public:
    CMBCompressorShell() : CPlugInShell("Quadrant", "Quadrnt", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(194), kHasEditor | kFlag17, s_pDynamicPath, nullptr);
        m_pWhat = "multiband compressor";
    }
    // Leaves the idle list before the members are destroyed, as TimedIdle uses the engine.
    ~CMBCompressorShell() override { UnregisterFromTimedIdle(); }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kMasterGain }; }
    bool SupportsEditorViewControllers() override { return true; }
    static long GetNumBandsMax() { return CMBCompressor::kBands; }

    long OnSetup() override
    {
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        // Comes before the controllers, as ControllerChange hands their values straight to the
        // engine.
        m_pFX = std::make_unique<CMBCompressor>(GetSampleRate(), NumInputChannels(), GetMaxFrames());
        AddControllers(kCommonRows);
        for (int b = 0; b < CMBCompressor::kBands; ++b) {
            auto const& names = kNames[b];
            // Each row is copied, because its names and path are changed for the band before it is
            // added.
            for (TParamRow row : kBandRows) {
                row.m_More.path = names.m_pName;
                // The switch's own name already holds the band, as in "Band 4 Monitor", so it gets
                // no prefix.
                row.m_More.prefix = row.m_iIndex == kMonitor ? nullptr : names.m_pName;
                if (row.m_iIndex == kCrossover) {
                    row.m_pName = names.m_pCrossover;
                    row.m_pShortName = names.m_pShortCrossover;
                } else if (row.m_iIndex == kMonitor) {
                    row.m_pName = names.m_pMonitor;
                    row.m_pShortName = names.m_pShortMonitor;
                }
                AddControllers({ &row, 1 }, Index(b, 0));
            }
            AddControllers(kBypassRow, kFirstBypass + b, names.m_pName, names.m_pNumber);
            AddControllers(kSoloRow, kFirstSolo + b, names.m_pName, names.m_pNumber);
            // The highest band, b = 0, gets 58 + 3 - 0 = 61.
            AddControllers(kReductionRow, kFirstReduction + 3 - b, names.m_pName, names.m_pNumber);
        }
        GetController(Index(3, kCrossover))
            ->SetFlag(C::kFlagsInternal | C::kFlagNotInUse); // there is no band below the lowest
        for (int b = 0; b < CMBCompressor::kBands; ++b) {
            C* pCrossover = GetController(Index(b, kCrossover));
            pCrossover->SetValue(pCrossover->GetPresetValue(), C::kSnap | C::kFilter);
            NewDependency(
                std::make_unique<CDEPDoubleSlider>(this, Index(b, kExpThreshold), Index(b, kCompThreshold), true, 0));
        }
        ResetAllControllersToDefaultValue();
        // Registered last, because TimedIdle needs both the engine and the readouts.
        RegisterForTimedIdle();
        return 0;
    }

    // Rebuilds all records whichever controller has changed, since a solo or a band that is off
    // also alters what other bands get.
    void ControllerChange(C*) override
    {
        TBand aBands[CMBCompressor::kBands];
        bool bSolo = false;
        for (int b = 0; b < CMBCompressor::kBands; ++b) {
            const auto value = [=, this](int iParam) { return CtrlValue(Index(b, iParam)); };
            // Off wins over bypass: an off band gets 0 in either case, a bypassed one 1 and a
            // working one 2.
            const float fState = value(kMonitor) == 0.0f ? 0.0f : CtrlValue(kFirstBypass + b) == 0.0f ? 2.0f : 1.0f;
            // The values are assigned by position, so their order must match tParameter. The
            // Reduction fader lands in floor.
            aBands[b] = { value(kCrossover),     value(kResponse),     0.0f,
                          value(kReduction),     value(kExpThreshold), value(kExpRatio),
                          value(kCompThreshold), value(kCompRatio),    value(kMakeUp),
                          value(kAttack),        value(kRelease),      fState };
            bSolo |= CtrlValue(kFirstSolo + b) == 1.0f;
        }
        // Needs a pass of its own, because a solo on a later band also silences the earlier ones.
        for (int b = 0; b < CMBCompressor::kBands; ++b)
            if (bSolo && CtrlValue(kFirstSolo + b) != 1.0f && aBands[b].state > 0.0f)
                aBands[b].state = 1e-10f; // silent, but its range joins no other band
        // The range of a middle band that is off goes to the next higher one
        for (int b = 0; b < CMBCompressor::kBands - 1; ++b)
            if (aBands[b].state > 0.0f)
                for (int k = b + 1; k < CMBCompressor::kBands && aBands[k].state == 0.0f; ++k)
                    aBands[b].crossover = aBands[k].crossover;
        // An example of the moved edges: with crossovers at 8000, 2000 and 300 Hz and band 1 off,
        // band 0 gets 2000 Hz, the same as band 1, which leaves band 1 no range. With band 0 off
        // instead, nothing is moved here, and the engine joins its range to band 1.
        m_pFX->Coefficients(CtrlValue(kBands), CtrlValue(kLookahead), CtrlValue(kMasterGain), aBands,
                            CtrlValue(kAutoGain));
        // Exchange stores the new delay and returns the old one, so a fader move that rounds to
        // the same number of frames reports nothing.
        if (const long lDelay = GetProcessDelay(); m_lReportedDelay.Exchange(lDelay) != lDelay)
            SetProcessDelayChanged();
    }

    // The crossovers keep their order: one that is moved pushes its neighbours
    void ControlChange(long lIndex) override
    {
        const float f = CtrlValue(lIndex);
        // With bUp a crossover below the moved one is raised to it, without bUp one above it is
        // lowered. Those already in order stay.
        const auto push = [=, this](int iBand, bool bUp) {
            C* pOther = GetController(Index(iBand, kCrossover));
            if (bUp ? pOther->GetValue() < f : pOther->GetValue() > f)
                pOther->SetValue(f);
        };
        // b + 1 is the next crossover down in frequency. If Xover 2/3 (b = 1) goes to 200 Hz while
        // Xover 1/2 is at 500 Hz, the latter is lowered to 200 Hz.
        for (int b = 0; b < 3; ++b)
            if (lIndex == Index(b, kCrossover)) {
                push(b + 1, false);
                // Pushed both ways, the hidden crossover follows this one. ControllerChange may
                // therefore copy it when the lowest band is off, and the split stays where it was.
                if (b == 2) // the lowest band's lower edge isn't shown, so it is pushed back up as well
                    push(3, true);
                if (b > 0)
                    push(b - 1, true);
            }
    }

    // Read from the fader, with the same rounding as LookaheadFrames: 5 ms at 48000 Hz give 240
    // frames.
    long GetProcessDelay() override { return std::lround(CtrlValue(kLookahead) * 0.001f * GetSampleRate()); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void TimedIdle() override
    {
        for (int b = 0; b < CMBCompressor::kBands; ++b) {
            // The sign is turned so that a cut becomes a positive readout. When nothing plays the
            // readout goes to 0; a negative result leaves it as it is.
            const float fReduction = -m_pFX->GetPureGainReduction(b), fShown = Plays() ? fReduction : 0.0f;
            if (fShown >= 0.0f)
                GetController(kFirstReduction + 3 - b)
                    ->SetValue(fShown, C::kSnap | C::kFilter | C::kUpdate | C::kReport);
        }
    }

    // The editor's graph and meters, from 0 to 1
    void UserIdle() override
    {
        // m_iIdle is 0 during the sound, 1 for the single call that drops the meters, and 2 once
        // there is nothing more to send.
        if (Plays())
            m_iIdle = 0;
        else if (m_iIdle < 2)
            ++m_iIdle;
        m_fMeterOffset = m_iIdle == 1 ? 1000.0f : 0.0f; // the first call after the sound's end drops every meter
        if (m_iIdle > 1)
            return;
        BroadcastPropertyChange(MakePropertyID(kBandMeters), nullptr, false);
        BroadcastPropertyChange(MakePropertyID(kMasterMeters), nullptr, false);
    }
    void const* GetPropertyInfo(void const* pID) override
    {
        // The comparison below needs the IDs from kNumBandsProperty to kMasterRight to be
        // consecutive.
        const long lMain = VXPropertyIDCpp(pID).GetMainID();
        return lMain >= kNumBandsProperty && lMain <= kMasterRight
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        const VXPropertyIDCpp id(pID);
        // Sub-ID 0 is the lowest band, so it becomes engine band 3. The band cases answer null if
        // the sub-ID is out of range.
        const long lSub = id.GetSubID(), lBand = 3 - lSub;
        const bool bBand = lSub >= 0 && lSub < CMBCompressor::kBands;
        switch (const long lMain = id.GetMainID()) {
        case kNumBandsProperty: return KolxLend(KolxNumberWithLong(GetNumBandsMax()));
        case kBandMeters: {
            const VXPlugInUserDataCpp_Dictionary all;
            return Filled(all, { { "graph", MakePropertyID(kGraph) }, { "meters", MakePropertyID(kLevels) } });
        }
        case kGraph:
        case kLevels: {
            VXPlugInUserDataCpp_Dictionary all;
            // Asks this method again for each band. Adding 2 turns kGraph into kBandGain and
            // kLevels into kBandLevels, so these IDs must keep their distances.
            for (long s = CMBCompressor::kBands - 1; s >= 0; --s)
                all.SetValueForKey(OnGetProperty(MakeCompletePropertyID(lMain + 2, s)), s);
            return all;
        }
        case kBandGain:
            // When the meters drop, the gain goes to 0 dB, which kGainY puts near the middle, and
            // not to the bottom as the levels do.
            return bBand ? Shown(m_fMeterOffset > 0.0f ? 0.0f : m_pFX->GetGainReduction(lBand), kGainX, kGainY, 3)
                         : nullptr;
        case kBandLevels: {
            if (!bBand)
                return nullptr;
            const VXPlugInUserDataCpp_Dictionary levels;
            return Filled(levels, { { "in", Level(m_pFX->GetInputLevel(lBand)) },
                                    { "out", Level(m_pFX->GetOutputLevel(lBand)) } });
        }
        case kMasterMeters: {
            const VXPlugInUserDataCpp_Dictionary masters;
            return Filled(masters, { { "left", OnGetProperty(MakePropertyID(kMasterLeft)) },
                                     { "right", OnGetProperty(MakePropertyID(kMasterRight)) } });
        }
        case kMasterLeft:
        case kMasterRight:
            // The difference is the channel number, so kMasterRight must directly follow
            // kMasterLeft.
            return Shown(m_pFX->GetMasterLevel(lMain - kMasterLeft) - m_fMeterOffset, kMasterX, kMasterY, 4);
        default: return CPlugInShell::OnGetProperty(pID);
        }
    }
    void BroadcastParameterValueChange(long lID, void const*, bool bDelayed) override
    {
        CPlugInShell::BroadcastParameterValueChange(lID, nullptr, bDelayed);
    }

private:
    using enum Quadrant::EProperty;
    static constexpr float kMasterX[] = { -60, -40, -10, 10 }, kMasterY[] = { 0, 0.14615387f, 0.49230767f, 1 };
    static constexpr float kLevelX[] = { -60, -40, -30, -20, -10, -5, 0, 5, 10 },
                           kLevelY[] = { 0.019685039f, 0.13779527f, 0.25590551f, 0.37401575f, 0.49212599f,
                                         0.61023623f,  0.73228347f, 0.84645671f, 0.96456695f };
    static constexpr float kGainX[] = { -20, 0, 20 }, kGainY[] = { 0, 0.49612403f, 1 };

    static int Index(int iBand, int iParam) { return kFirstBand + iBand * kNumBandParams + iParam; }
    // Half a second without a block counts as the end of the sound.
    bool Plays() const { return m_pFX && m_pFX->SecondsSinceProcess() < 0.5; }
    static void const* Shown(float fDB, float const* pX, float const* pY, int iPoints)
    {
        // The clamp holds the result within 0 to 1 even for levels far outside the table, as with
        // the 1000 dB offset.
        return KolxLend(
            KolxNumberWithFloat(std::clamp(CInterpolator::GetInterpolatedValue(pX, pY, iPoints, fDB), 0.0f, 1.0f)));
    }
    void const* Level(float fDB) const { return Shown(fDB - m_fMeterOffset, kLevelX, kLevelY, 9); }
    static void const* Filled(VXPlugInUserDataCpp_Dictionary all,
                              std::initializer_list<std::pair<char const*, void const*>> values)
    {
        for (auto const& [pKey, pValue] : values)
            all.SetValueForKey(pValue, pKey);
        return all;
    }

    std::unique_ptr<CMBCompressor> m_pFX;
    // No real delay is -1, so the first ControllerChange reports its delay.
    TShared<long> m_lReportedDelay{ -1 };
    // Starts at 2, so that no meters are sent before the first sound.
    int m_iIdle = 2; // calls since the sound ended
    float m_fMeterOffset = 0.0f;
};
} // namespace
}

// Nothing here keeps the pointer, so deleting the object is up to the caller.
CPlugInShell* NewInstanceCMBCompressorShell() { return new CMBCompressorShell; }
