// BPM Counter
#include "effects/metering/BPMDetectorFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EBPMParam : int { kBPM = 1, kBeatState, kReset, kConfidence = 20, kHalf, kDouble, kNumParams = 25 };
} // namespace

using C = CCTRLController;
// For the rows that only show a reading; OnIdle writes their values.
static constexpr TParamMore kDisplay = { .flags =
                                             C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagNotSaved };
// The positions fit the printed digits: 280 BPM over 2800 positions makes steps of 0.1, and a
// confidence up to 1 over 100 positions makes steps of 0.01.
static constexpr TParamRow kParams[] = {
    // index       kind                name          short    unit  min max  positions preset format
    { kBPM,        EParamKind::Linear, "BPM",        "BPM",   "",   0,  280, 2800, 0, "#4.1f", kDisplay },
    { kReset,      EParamKind::Menu,   "Reset",      "Reset", "",   0,  0,   0,    0, "%f",
        { .flags = C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Keep" }, { "Reset" } } } },
    { kBeatState,      EParamKind::Menu,   "State",      "State", "",   0,  0,   0,    0, "%f",
        { .flags = kDisplay.flags, .menu = { { "No Signal" }, { "Analyzing" }, { "Continuous" } } } },
    { kConfidence, EParamKind::Linear, "Confidence", "Conf",  "",   0,  1,   100,  0, "#3.2f", kDisplay },
    { kHalf,       EParamKind::Menu,   "Half",       "Half",  "",   0,  0,   0,    0, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Full" }, { "Half" } } } },
    { kDouble,     EParamKind::Menu,   "Double",     "Double", "",  0,  0,   0,    0, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Full" }, { "Double" } } } },
};

namespace {
// Readings are polled in OnIdle rather than pushed from the audio side, and the Half and Double
// switches only scale what is shown; the detector knows nothing of them.
class CBPMDetectorShell final : public CPlugInShell
{
public:
    CBPMDetectorShell() : CPlugInShell("BPM Counter", "BPM", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(242), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "shows the tempo of a recording";
    }

    // This is an upper bound for the indices, not the number of rows: the table has six rows with
    // indices up to 22 and leaves gaps between them.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kBPM, kReset }; }

    bool SupportsEditorViewControllers() override { return true; }
    bool ReservedC() override { return true; }
    bool ReservedE() override { return false; }

    long OnSetup() override
    {
        // The detector reads input 0, so at least one input must exist.
        if (NumInputChannels() == 0)
            return kErrLayout;
        // Created before the controllers, because ControlChange uses m_pFX without a check.
        m_pFX = std::make_unique<CBPMDetectorFX>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Only switching on has consequences. A change to 0, such as SwitchOff makes, ends here
        // and cannot set off further switching.
        if (CtrlValue(lIndex) == 0.0f)
            return;
        // Half and Double exclude each other: the one switched on last stays.
        if (lIndex == kHalf || lIndex == kDouble)
            SwitchOff(lIndex == kHalf ? kDouble : kHalf);
        if (lIndex != kReset)
            return;
        // Besides forgetting the tempo history, a reset returns the display factor to 1 and
        // releases the Reset switch itself, so that it can be pressed again.
        m_pFX->ResetHistory();
        for (int iSwitch : { kReset, kHalf, kDouble })
            SwitchOff(iSwitch);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void OnIdle() override
    {
        // A detected tempo of 120 is shown as 60 with Half and as 240 with Double; Half wins if
        // both are on for a moment.
        const float fFactor = CtrlValue(kHalf) != 0.0f ? 0.5f : CtrlValue(kDouble) != 0.0f ? 2.0f : 1.0f;
        ShowChanged(kBPM, fFactor * m_pFX->GetBPM());
        ShowChanged(kConfidence, m_pFX->GetConfidence());
        ShowChanged(kBeatState, float(m_pFX->GetState()));
    }

private:
    void SwitchOff(int iIndex) { GetController(iIndex)->SetValue(0.0f, C::kSnap | C::kFilter); }
    void ShowChanged(int iIndex, float fValue)
    {
        // Compares fader positions instead of values, so a change too small to reach another
        // position does not touch the controller on every idle call.
        CCTRLController& display = *GetController(iIndex);
        long lPosition = 0;
        if (display.MapValueToFaderPos(fValue, lPosition) && lPosition != CtrlGetFaderPosIntern(iIndex))
            display.SetValue(fValue);
    }

    std::unique_ptr<CBPMDetectorFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCBPMDetectorShell() { return new CBPMDetectorShell; }
