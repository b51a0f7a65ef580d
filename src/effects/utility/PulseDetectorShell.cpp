// Pulse Counter: counts the changes of polarity in a frame clock, and those that are missing
#include "effects/metering/MeterShell.h"
#include "framework/BasicFX.h"
#include "params/LinkRules.h"

// Turns a clock signal whose polarity flips once per video frame into two counts, pulses seen and
// pulses missing. The effect folds its channels into one signal, skips samples near zero and hands
// the others to Count, which compares their position with the one where the next flip is due. The
// shell passes control changes to the effect, and on a timer copies the counts into hidden display
// controls. Only the processing code changes the counts; a reset is a request that the next block
// carries out.
inline namespace vxdsp {

using C = CCTRLController;

namespace {
class CPulseDetectorFX final : public CBasicFX
{
public:
    CPulseDetectorFX(float fFs, long lChannels) : CBasicFX(fFs, lChannels, lChannels, nullptr, 0) {}

    // Frames from one change of polarity to the next: 44100 Hz at 30 fps gives 1470, the initial
    // value below, and 48000 Hz at 25 fps gives 1920.
    void SetFrameRate(float fFps) { m_dPeriod = double(m_fFs) / double(fFps); }
    void SetJitterTolerance(float fFrames) { m_dTolerance = fFrames; }
    void SetPulseThreshold(float f) { m_fThreshold = f; }
    // Leaves just a flag, so that the counts keep a single writer. They hold their old values
    // until the next OnProcess takes the flag.
    void Reset() override { m_bResetPending = true; } // any thread
    long OnProcess(TProcessInfo* pInfo) override;

    long GetPulses() const { return m_lPulses; }
    long GetLost() const { return m_lLost; }

private:
    void Count(double dPosition, bool bChanged);

    double m_dPeriod = 1470.0, m_dTolerance = 441.0;
    float m_fThreshold = 0.2f;
    TShared<bool> m_bResetPending{ false };
    TShared<long> m_lPulses{ 0 }, m_lLost{ 0 };
    double m_dPosition = 0.0, m_dExpected = 0.0; // frames; periods have fractions of them
    bool m_bPositive = false, m_bResync = false;
};
} // namespace

// Called for each sample beyond the threshold. bChanged: its polarity is not that of the last pulse.
void CPulseDetectorFX::Count(double dPosition, bool bChanged)
{
    // With a change due at 10000 and a tolerance of 441, a change at 9500 is early, and a sample
    // at 10442 that still has the old polarity is overdue.
    const bool bEarly = bChanged && dPosition < m_dExpected - m_dTolerance,
               bOverdue = !bChanged && dPosition > m_dExpected + m_dTolerance;
    m_lPulses = m_lPulses + bChanged;
    // The first change after a loss sets the time base anew and is not judged itself. Otherwise
    // one displaced pulse could make the following ones look early or late.
    if (bChanged && m_bResync) {
        m_bResync = false;
        m_dExpected = dPosition + m_dPeriod;
        return;
    }
    if (bEarly || bOverdue) {
        m_lLost = m_lLost + 1;
        m_bResync = true;
    }
    // The grid moves on from the expected position, not the real one, so jitter does not add up.
    // An overdue pulse moves it too: a polarity that is stuck costs one loss per period, not one
    // per sample.
    if (bChanged || bOverdue)
        m_dExpected += m_dPeriod;
}

long CPulseDetectorFX::OnProcess(TProcessInfo* pInfo)
{
    // The positions need no reset: with a count of 0, the next pulse sets the expected one again.
    if (m_bResetPending.Exchange(false)) {
        m_lPulses = m_lLost = 0;
        m_bResync = false;
    }
    float const *const pLeft = pInfo->m_ppInputs[0], *const pRight = pInfo->m_ppInputs[m_lNumInputs - 1];
    for (long i = 0; i < pInfo->m_lFrames; ++i, m_dPosition += 1.0) {
        const float x = 0.5f * (pLeft[i] + pRight[i]);
        // Written as a negation so that NaN is skipped too.
        if (!(std::abs(x) > m_fThreshold))
            continue;
        const bool bPositive = x > 0.0f;
        // The first pulse has no predecessor to compare with, so it bypasses Count and starts the
        // time base.
        if (m_lPulses == 0) {
            m_lPulses = 1;
            m_dExpected = m_dPosition + m_dPeriod;
        } else {
            Count(m_dPosition, bPositive != m_bPositive);
        }
        m_bPositive = bPositive;
    }
    Bypass(pInfo, -1);
    return pInfo->m_lFrames;
}

namespace {
enum EPulseParam : int {
    kPulses = 1,
    kLost,
    kPulseState,
    kLostState,
    kWaitsForPulse,
    kWaitsForLost,
    kFrameRate,
    kReset,
    kTolerance,
    kThreshold,
    kNumParams
};
} // namespace

static constexpr TParamMore kDisplay = { .flags = CCTRLController::kFlagHidden };
static constexpr TParamRow kParams[] = {
    // index           kind                name                short        unit        min   max   positions preset format
    { kPulses,        EParamKind::Linear, "measured Pulse",   "Pulse",     "val",      0,    9999, 9999, 0, "#4.0f", kDisplay },
    { kLost,          EParamKind::Linear, "Pulses Lost",      "Lost",      "val",      0,    9999, 9999, 0, "#4.0f", kDisplay },
    { kPulseState,    EParamKind::Linear, "State",            "State",     "",         0,    4,    4,    0, "%.0f", kDisplay },
    { kLostState,     EParamKind::Linear, "State",            "State",     "",         0,    4,    4,    0, "%.0f", kDisplay },
    { kWaitsForPulse, EParamKind::OnOff,  "Reset",            "Reset",     "",         0,    0,    0,    0, "%f", kDisplay },
    { kWaitsForLost,  EParamKind::OnOff,  "Reset",            "Reset",     "",         0,    0,    0,    0, "%f", kDisplay },
    { kFrameRate,     EParamKind::Linear, "Frame Rate",       "fps",       " fps",     24,   60,   36,   30, "%f", { .flags = C::kFlagUnrestricted } },
    { kReset,         EParamKind::Menu,   "Reset",            "Reset",     "",         0,    0,    0,    0, "%f", { .flags = C::kFlagUnrestricted, .menu = { { "" }, { "" } } } },
    { kTolerance,     EParamKind::Linear, "Jitter Tolerance", "Tolerance", " samples", 200,  1000, 40,   441, "%f", { .flags = C::kFlagUnrestricted } },
    { kThreshold,     EParamKind::Linear, "Pulse Threshold",  "Threshold", "",         0.1f, 0.5f, 20,   0.2f, "%f", { .flags = C::kFlagUnrestricted } },
};

namespace {
class CPulseDetectorShell final : public CMeterShell
{
public:
    CPulseDetectorShell() : CMeterShell("Pulse Counter", "Pulse", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(340), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "counts the pulses of a video frame clock";
    }
    // Ends the idle calls before m_pFX is destroyed, because TimedIdle reads through it.
    ~CPulseDetectorShell() override { UnregisterFromTimedIdle(); }

    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // Has to exist before the controllers are reset and the idle calls begin, as their
        // callbacks use it.
        m_pFX = std::make_unique<CPulseDetectorFX>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPAutoOff>(this, kReset, 0.0f, false));
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kReset && CtrlValue(kReset) != 0.0f)
            m_pFX->Reset();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kFrameRate: m_pFX->SetFrameRate(fValue); break;
        case kTolerance: m_pFX->SetJitterTolerance(fValue); break;
        case kThreshold: m_pFX->SetPulseThreshold(fValue); break;
        default: break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override {} // only the button clears the counts

    void TimedIdle() override
    {
        const long lPulses = m_pFX->GetPulses(), lLost = m_pFX->GetLost();
        Show(kPulses, double(lPulses));
        Show(kLost, double(lLost));
        Show(kPulseState, lPulses > 0 ? 2 : 0);
        // Without a pulse there is nothing to judge, hence 0. With 120 pulses the state is 1 if
        // none was lost, and 2 from the first loss on.
        Show(kLostState, lPulses == 0 ? 0 : lLost > 0 ? 2 : 1);
        Show(kWaitsForPulse, lPulses == 0);
        Show(kWaitsForLost, lPulses == 0);
    }

private:
    std::unique_ptr<CPulseDetectorFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCPulseDetectorShell() { return new CPulseDetectorShell; }
