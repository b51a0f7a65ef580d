/*
 * Presents the loudness meter as a plug-in with its settings and four readings. OnSetup builds the
 * effect, defines a synced value for each reading and gives the effect their IDs. The effect posts
 * under these while it processes, and TimedIdle carries the posted values into the parameters that
 * display them. Start, pause and restart go the other way, through EngineChange and ControlChange.
 */
#include "effects/metering/LoudnessMeterFX.h"
#include "effects/metering/MeterShell.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// TimedIdle counts up from kMomentary, so the four readings must stay in a row and in the order of
// kValues.
enum ELoudnessParam : int { kRun = 1, kRestart, kTarget, kMomentary = 5, kShort, kIntegrated, kRange, kNumParams };
} // namespace

static constexpr int kDisplay = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagNotSaved;
// The special values equal kNoLoudness and kNoLoudnessRange, so a reading without a measurement
// shows as a dash.
static constexpr TParamMore kLoudness = { .flags = kDisplay, .special = "-", .specialValue = -70 },
                            kRangeMore = { .flags = kDisplay, .special = "-", .specialValue = -1 };
static constexpr TParamRow kParams[] = {
    // index     kind                name              short          unit    min  max  positions preset format
    { kRun,        EParamKind::Menu,   "Start/Pause",    "Start/Pause", "",     0,   0,   0,    0,   "%f", { .menu = { { "Pause" }, { "Start" } } } },
    { kRestart,    EParamKind::Menu,   "Reset",          "Reset",       "",     0,   0,   0,    0,   "%f", { .flags = C::kFlagNotSaved, .menu = { { "" }, { "" } } } },
    { kTarget,     EParamKind::Linear, "Target Level",   "Target",      "LUFS", -30, 0,   30,   -14 },
    { kMomentary,  EParamKind::Linear, "Momentary",      "Momentary",   "LUFS", -70, 6,   706,  -70, "%.1f", kLoudness },
    { kShort,      EParamKind::Linear, "Short",          "Short",       "LUFS", -70, 6,   706,  -70, "%.1f", kLoudness },
    { kIntegrated, EParamKind::Linear, "Integrated",     "Integrated",  "LUFS", -70, 6,   706,  -70, "%.1f", kLoudness },
    { kRange,      EParamKind::Linear, "Loudness Range", "Range",       "LU",   -1,  100, 1010, -1,  "%.1f", kRangeMore },
};

namespace {
class CLoudnessMeterShell final : public CMeterShell
{
public:
    CLoudnessMeterShell() : CMeterShell("Loudness Meter", "Loudness", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(315), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "loudness in LUFS, now and overall";
    }
    // m_Meters, which TimedIdle reads, still exists at this point.
    ~CLoudnessMeterShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig const* kLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughLCRS,
                                                         &kThroughQuad, &kThrough51,     &kThrough61,
                                                         &kThrough71,   &kThroughSDDS,   &kThrough71Legacy,
                                                         &kThrough512,  &kThrough514,    &kThrough712,
                                                         &kThrough714,  &kThrough716,    nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }
    // A count, not an index: 4 covers 0 to kTarget and leaves out the readings.
    long GetNumSavedControllers() const override { return kTarget + 1; }
    long GetNumEditors() const override { return CMeterShell::GetNumEditors() ? 2 : 0; }
    char const* GetEditorName(long lIndex) override
    {
        return lIndex == 0 ? "Vertical" : lIndex == 1 ? "Horizontal" : nullptr;
    }

    long OnSetup() override
    {
        if (!SameChannels())
            return kErrLayout;
        // The effect comes first: DefineMeters writes IDs into it, and the change handlers use it
        // without a check. The timed calls start last, when the parameters and IDs they need
        // exist.
        m_pFX = std::make_unique<CLoudnessMeterFX>(GetSampleRate(), NumInputChannels(), 512, GetInputBusFormat(0));
        DefineMeters();
        AddControllers(kParams);
        // Mono and stereo get the table's -14 LUFS, larger layouts -18.
        GetController(kTarget)->SetPresetValue(NumInputChannels() > 2 ? -18.0f : -14.0f);
        NewDependency(std::make_unique<CDEPAutoOff>(this, kRestart, 0.0f, false));
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }

    // Only a value above 0 restarts, so setting the parameter back to 0 does nothing.
    void ControlChange(long lIndex) override
    {
        // The restart shows at once; the meter itself begins with its next block
        if (lIndex == kRestart && CtrlValue(kRestart) > 0.0f)
            m_pFX->Restart();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // In the menu 1 is Start and 0 is Pause. Pause stops just the integrated loudness and the
        // range; momentary and short-term go on.
        if (lIndex == kRun)
            m_pFX->SetRunning(fValue == 1.0f);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void TimedIdle() override
    {
        // Reading i lives at index 16 * i, as DefineMeters set it up: 0, 16, 32 and 48.
        for (unsigned i = 0; i < 4; ++i)
            Show(kMomentary + int(i), Posted(m_Meters.ID(16 * i)));
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        // This index counts the readings from 0 to 3; the one in m_Meters is 16 times as large.
        const long i = VXSyncValueIDCpp(pID).GetIndex();
        if (i < 0 || i > 3)
            return nullptr;
        TValue const& value = kValues[i];
        return MeterInfo(value.m_pName, value.m_dMin, value.m_dMax, m_Meters.ID(unsigned(16 * i)), value.m_pUnit,
                         value.m_pShort);
    }

private:
    struct TValue
    {
        char const *m_pDefinition, *m_pName, *m_pShort, *m_pUnit;
        double m_dMin, m_dMax;
    };
    static constexpr TValue kValues[] = {
        { "LoudnessMeterMomentary",  "Momentary",      "M",   "LUFS", -70.0, 6.0 },
        { "LoudnessMeterShort",      "Short",          "S",   "LUFS", -70.0, 6.0 },
        { "LoudnessMeterIntegrated", "Integrated",     "I",   "LUFS", -70.0, 6.0 },
        { "LoudnessMeterRange",      "Loudness Range", "LRA", "LU",   -1.0,  100.0 },
    };
    void DefineMeters()
    {
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        // In the order of kValues, since one index picks both the definition and the place for its
        // ID.
        UISyncManager::TID* const apIDs[] = { &m_pFX->m_Momentary, &m_pFX->m_ShortTerm, &m_pFX->m_Integrated,
                                              &m_pFX->m_Range };
        for (unsigned i = 0; i < 4; ++i) {
            m_Meters.Define(16 * i, kValues[i].m_pDefinition, kValues[i].m_dMin, kValues[i].m_dMax, kValues[i].m_dMin,
                            kSyncMaximum);
            *apIDs[i] = m_Meters.ID(16 * i);
            // Integrated loudness and range keep showing their last value when the effect posts
            // none. Momentary and short-term are posted with every block.
            if (i >= 2)
                KeepLast(*apIDs[i]);
        }
    }

    std::unique_ptr<CLoudnessMeterFX> m_pFX;
    CSyncValues m_Meters{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCLoudnessMeterShell() { return new CLoudnessMeterShell; }
