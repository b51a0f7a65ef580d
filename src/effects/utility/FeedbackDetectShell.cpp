// Feedback Detector
#include "effects/metering/MeterShell.h"
#include "effects/utility/FeedbackDetectFX.h"
#include "params/LinkRules.h"
#include "platform/RenderThread.h"

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EFeedbackParam : int { kMode = 1, kReset, kShownState, kNumParams = 32 };
} // namespace

static constexpr int kDisplay = CCTRLController::kFlagFixed | CCTRLController::kFlagTakenOver |
                                CCTRLController::kFlagReadout | CCTRLController::kFlagNotSaved;
// The Mode and State entries stand in the order of EMode and EState, because EngineChange casts
// the number straight to EMode and ShowState passes the state on as a number. A new state needs
// its entry in the same place.
static constexpr TParamRow kParams[] = {
    // index   kind              name              short    unit min max positions preset format
    { kMode,  EParamKind::Menu, "Mode",           "Mode",  "",  0,  0,  0,  CFeedbackDetectFX::kDetect, "%f", { .menu = { { "Off" }, { "Detect" }, { "Detect&Protect" } } } },
    { kReset, EParamKind::Menu, "Reset Detector", "Reset", "",  0,  0,  0,  0, "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = { { "-" }, { "Reset" } } } },
    { kShownState, EParamKind::Menu, "State",          "State", "",  0,  0,  0,  0, "%f", { .flags = kDisplay, .menu = { { "OK" }, { "Clipping detected" }, { "Sines detected" }, { "Feedback detected" }, { "Feedback blocked" } } } },
};

namespace {
// OnExecute runs the detector, and ShowState copies its state into the State controller, from the
// idle callbacks or, in an offline render, from OnExecute itself.
class CFeedbackDetectShell final : public CMeterShell
{
public:
    CFeedbackDetectShell() : CMeterShell("Feedback Detector", "FbDetect", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(270), kNotOffered, s_pUtilityPath, nullptr);
        m_pWhat = "mutes a microphone that howls";
    }
    // The destructor body runs before m_pFX is destroyed, so the timer is gone while TimedIdle
    // still has a detector to read.
    ~CFeedbackDetectShell() override { UnregisterFromTimedIdle(); }

    bool SupportsEditorViewControllers() override { return false; }
    bool ReservedC() override { return false; }
    bool ReservedE() override { return true; }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // Made before the controllers, because ControlChange and EngineChange use m_pFX without a
        // check.
        m_pFX = std::make_unique<CFeedbackDetectFX>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPAutoOff>(this, kReset, 0.0f, false));
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Going back to 0 is a change too and must not reset a second time.
        if (lIndex == kReset && CtrlValue(kReset) != 0.0f)
            m_pFX->Reset();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex == kMode)
            m_pFX->SetMode(CFeedbackDetectFX::EMode(fValue));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Taken before Process, so that a step such as kSines to kFeedback within this block is
        // noticed.
        const int iOld = m_pFX->GetState();
        m_pFX->Process(pInfo);
        if (const int iNew = m_pFX->GetState();
            CRenderThread::IsOffline() && iNew != iOld && iNew >= CFeedbackDetectFX::kFeedback)
            ShowState(); // a fast render is over before the timer comes
    }
    void OnReset() override { m_pFX->Reset(); }

    void TimedIdle() override { ShowState(); }
    void OnIdle() override { ShowState(); }

private:
    void ShowState()
    {
        const int iState = m_pFX->GetState(), iShown = int(CtrlValue(kShownState));
        // The controller itself remembers what was shown last. A reset drops the state to kOK,
        // which differs from a shown kFeedback and so is displayed as well.
        if (iState == iShown)
            return;
        Show(kShownState, iState);
        // States 1 and 2 are only displayed; 3 and 4 also go out as automation.
        if (iState >= CFeedbackDetectFX::kFeedback)
            AutomationCallback(kShownState, kHintTakeOver, -1, kSourceLibrary);
    }

    std::unique_ptr<CFeedbackDetectFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCFeedbackDetectShell() { return new CFeedbackDetectShell; }
