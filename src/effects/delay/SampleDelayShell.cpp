/*
 * Plug-in that delays the left and right channel separately, set in samples or in ms. Both units
 * have their own pair of parameters, and kUnit decides which pair is heard and visible. A turned
 * delay passes through CDEPDelayLink, which may copy it to the other side, and through
 * ControlChange, which has TakeAlong carry it over to the other unit. ControllerChange then hands
 * whole samples to CSampleDelay. Settings hold both pairs, so the carrying over is skipped while
 * they load, except for older ones that end before the delays in ms.
 */
#include "effects/delay/SampleDelay.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The order matters: right follows left in each pair, so a channel can be added to the left index,
// and an index from kMsL on is taken for a delay in ms. Older settings end before kMsL.
enum ESampleDelayParam : int { kSamplesL = 1, kSamplesR, kLink, kUnit, kMsL, kMsR, kNumParams };
} // namespace

static constexpr int kNotInUse = C::kFlagHidden | C::kFlagNotInUse; // for the delays in the unit that isn't chosen

// One step is 1 sample or 250 / 2500 = 0.1 ms. TakeAlong relies on half of these steps.
static constexpr TParamRow kParams[] = {
    // index      kind                name                 short    unit       min max    positions preset format
    { kSamplesL, EParamKind::Linear, "Left Delay",         "Del L", "samples", 0,  10000, 10000,    0, "%.0f" },
    { kSamplesR, EParamKind::Linear, "Right Delay",        "Del R", "samples", 0,  10000, 10000,    0, "%.0f" },
    { kLink,     EParamKind::OnOff,  "Link Left & Right",  "Link",  "",        0,  0,     0,        0 },
    { kUnit,     EParamKind::Menu,   "Unit",               "Unit",  "",        0,  0,     0,        0, "%f", { .menu = { { "Samples" }, { "ms" } } } },
    { kMsL,      EParamKind::Linear, "Left Delay",         "Del L", "ms",      0,  250,   2500,     0, "%.1f" },
    { kMsR,      EParamKind::Linear, "Right Delay",        "Del R", "ms",      0,  250,   2500,     0, "%.1f" },
};

namespace {
// Keeps both delays equal while a switch is on; with one channel always
class CDEPDelayLink final : public CDEPDependency
{
public:
    CDEPDelayLink(CPlugInShell* pShell, long lSwitch, long lLeft, long lRight, bool bMono)
        : CDEPDependency(Need(pShell)), m_bMono(bMono)
    {
        C *const pLeft = Need(lLeft), *const pRight = Need(lRight), *const pSwitch = Need(lSwitch);
        Watch(pLeft, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
        Watch(pRight, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
        Watch(pSwitch, C::kUpdateRules, C::kFlagLeads);
    }
    void UpdateRequest(long lIndex, long, long lMode, EventSource eSource) override
    {
        C *const pLeft = Watched(kLeft), *const pRight = Watched(kRight);
        const bool bLoads = C::IsLoading(lMode);
        // A setting brings both delays itself, so the link leaves them alone while it loads. With
        // one channel the right one still has to follow, as nobody can see it.
        if (!pLeft || !pRight || (bLoads ? !m_bMono : !m_bMono && WatchedPosition(kSwitch) == 0))
            return;
        // Only a right delay that is turned moves the left. In the other cases, such as the switch
        // coming on, the right takes over the value of the left.
        const bool bToLeft = IsWatched(kRight, lIndex) && !bLoads;
        (bToLeft ? pLeft : pRight)
            ->SetValue((bToLeft ? pRight : pLeft)->GetValue(), bLoads ? C::kSnap | C::kFilter : lMode, this, lIndex,
                       eSource);
    }

private:
    enum { kLeft, kRight, kSwitch };
    bool m_bMono;
};

class CSampleDelayShell final : public CPlugInShell
{
public:
    CSampleDelayShell() : CPlugInShell("Sample Delay", "SmpleDly", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(259), kHasEditor, s_pDelayPath, nullptr);
        m_pWhat = "delays single channels to line them up";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kSamplesL, kSamplesR, kMsL, kMsR, kLink }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.push_back(kUnit); } // first: others depend on it
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kIsDelay | kMeasuresInFrames; }

    long OnSetup() override
    {
        const bool bMono = NumOutputChannels() == 1;
        // Room for 10000 samples or 250 ms, whichever is longer: at 44100 Hz that is 11026
        // samples, while at 32000 Hz the 10000 decide.
        const long lLongest = std::max(10000L, long(0.25f * GetSampleRate()) + 1);
        m_pFX = std::make_unique<CSampleDelay>(GetSampleRate(), NumInputChannels() == 1, NumOutputChannels(), lLongest);
        AddControllers(kParams);
        if (bMono) {
            for (int i : { kSamplesR, kLink, kMsR })
                GetController(i)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
            for (int i : { kSamplesL, kMsL }) {
                GetController(i)->m_pName = "Delay";
                GetController(i)->m_pShortName = "Delay";
            }
            // The hidden switch then rests in the position that matches what CDEPDelayLink does
            // with one channel.
            GetController(kLink)->SetPresetValue(1.0f);
        }
        // One link for each unit, both obeying the same switch.
        NewDependency(std::make_unique<CDEPDelayLink>(this, kLink, kSamplesL, kSamplesR, bMono));
        NewDependency(std::make_unique<CDEPDelayLink>(this, kLink, kMsL, kMsR, bMono));
        // Comes last, so that the changed preset of the link is used and the links are already in
        // place.
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The switch has no sound of its own; the delays that it moves arrive here themselves.
        if (lIndex == kLink)
            return;
        const bool bMs = CtrlValue(kUnit) == 1.0f;
        if (lIndex == kUnit) {
            // With one channel only the left pair is swapped, because clearing the flags would
            // bring the hidden right delay into view.
            for (int c = 0; c < std::min(int(NumOutputChannels()), 2); ++c) {
                GetController((bMs ? kSamplesL : kMsL) + c)->SetFlag(kNotInUse);
                GetController((bMs ? kMsL : kSamplesL) + c)->ClrFlag(kNotInUse);
            }
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        } else if (bMs == (lIndex >= kMsL) && !SettingOperation()) { // settings hold both
            TakeAlong(lIndex);
        }
        SetRegionGate(std::max(Delay(0), Delay(1)));
    }

    void ControllerChange(CCTRLController*) override
    {
        for (int c = 0; c < NumOutputChannels(); ++c)
            m_pFX->Coefficients(c, float(Delay(c)));
    }
    // An older setting holds samples only
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        // A setting that ends before a delay in ms has it worked out from the samples just loaded.
        // This needs the base class to have finished.
        const long lStored = CStoredSetting(pBlob, lSize).Count();
        for (int c = 0; c < 2; ++c)
            if (kMsL + c >= lStored)
                TakeAlong(kSamplesL + c);
        return true;
    }

    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // The delay in the other unit follows the one that was turned, unless it already shows the same: it may be finer
    void TakeAlong(long lTurned)
    {
        const bool bMs = lTurned >= kMsL;
        // fScale leads from the turned unit to the other: at 48000 Hz it is 48 from ms to samples
        // and 1/48 back.
        const float fFramesPerMs = 0.001f * GetSampleRate(), fScale = bMs ? fFramesPerMs : 1.0f / fFramesPerMs;
        const float fTurned = CtrlValue(lTurned), fHalfStep = bMs ? 0.05f : 0.5f;
        C& other = *GetController(int(lTurned) + (bMs ? kSamplesL - kMsL : kMsL - kSamplesL));
        // Compared in the unit that was turned. At 48000 Hz, 100 samples are 2.083 ms, so turning
        // the ms to 2.1 leaves them at 100 and doesn't make them 101.
        if (std::abs(other.GetValue() / fScale - fTurned) <= fHalfStep)
            return;
        // The other range may be shorter: 250 ms at 48000 Hz would be 12000 samples and stops at
        // 10000.
        other.SetValue(std::min(fTurned * fScale, bMs ? 10000.0f : 250.0f), C::kSnap | C::kFilter);
        ControllerChanged(); // the unit may have changed on another thread meanwhile
    }
    long Delay(int iChannel) const // whole samples
    {
        return CtrlValue(kUnit) == 1.0f ? long(CtrlValue(kMsL + iChannel) * 0.001f * m_fSampleRate)
                                        : long(CtrlValue(kSamplesL + iChannel));
    }

    std::unique_ptr<CSampleDelay> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSampleDelayShell() { return new CSampleDelayShell; }
