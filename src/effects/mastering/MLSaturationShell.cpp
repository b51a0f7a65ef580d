// VelvetZora: tubes, tape and preamps as models
#include "dsp/Units.h"
#include "effects/mastering/MLSaturationFX.h"
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"
#include "params/MenuOf.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

using C = CCTRLController;
using S = CMLSaturationFX;

namespace {
// The cuts take five indices each, counted by EFilterParam: 13 to 17 for the high cut and 18 to 22
// for the low cut, so the low cut's frequency is 18 + 3 = 21. Model and styles must stay in one
// run from kModel to kStyleSqueeze, as ControlChange tests that range.
enum ESaturationParam : int {
    kModel = 2,
    kStyleRetro,
    kStylePreamp,
    kStyleMagnetic,
    kStyleModern,
    kStyleSqueeze,
    kLevelIn,
    kLevelOut,
    kMix,
    kDrive,
    kHighCut = 13,
    kLowCut = 18,
    kSplitOn = 23,
    kSplit,
    kNumParams = 26
};
enum EFilterParam : int { kOn, kSlope, kPosition, kFrequency, kResonance }; // of either cut
} // namespace

// In the order of CMLSaturationFX::EType
static constexpr struct
{
    // The Model menu is built from these rows, and Type() uses its value as an index into them.
    char const* m_pName;
    int m_iStyle; // the parameter for its styles
} kModels[] = { { "Retro Tube", kStyleRetro },
                { "Modern Tube", kStyleModern },
                { "Magnetic", kStyleMagnetic },
                { "Squeeze", kStyleSqueeze },
                { "Analog Preamp", kStylePreamp } };

// The stored values are columns in the effect's table of models. The magnetic style needs a menu
// of its own, because there Clean is stored as 1 and Colorful as 0.
static constexpr TParamEntry kCleanOrNot[] = { { "Clean", S::kClean }, { "Colorful", S::kColorful } };
static constexpr TParamMore kStyle = { .flags = C::kFlagTakenOver, .sharedMenu = kCleanOrNot };
// Levels run over 78 dB in 780 positions, about 0.1 dB each.
static constexpr TParamRow kParams[] = {
    // index          kind                name              short      unit  min  max    positions preset format
    { kModel,         EParamKind::Menu,   "Model",          "Model",   "",   0,   0,     0,        1,     "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kMenuOf<kModels> } },
    { kStyleRetro,    EParamKind::Menu,   "Style",          "Style",   "",   0,   0,     0,        0,     "%f", kStyle },
    { kStylePreamp,   EParamKind::Menu,   "Style",          "Style",   "",   0,   0,     0,        0,     "%f", kStyle },
    { kStyleMagnetic, EParamKind::Menu,   "Style",          "Style",   "",   0,   0,     0,        S::kMagneticClean, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Clean", S::kMagneticClean }, { "Colorful", S::kMagneticColorful } } } },
    { kStyleModern,   EParamKind::Menu,   "Style",          "Style",   "",   0,   0,     0,        0,     "%f", kStyle },
    { kStyleSqueeze,  EParamKind::Menu,   "Style",          "Style",   "",   0,   0,     0,        0,     "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Soft Press" }, { "Hard Press" } } } },
    { kLevelIn,       EParamKind::Linear, "Level In",       "Lvl In",  "dB", -60, 18,    780,      0,     "#3.1f" },
    { kLevelOut,      EParamKind::Linear, "Level Out",      "Lvl Out", "dB", -60, 18,    780,      0,     "#3.1f" },
    { kMix,           EParamKind::Linear, "Mix",            "Mix",     "%",  0,   100,   100,      100,   "#3.0f" },
    { kDrive,         EParamKind::Linear, "Drive",          "Drive",   "%",  0,   100,   100,      0,     "#3.0f" },
    { kSplitOn,       EParamKind::OnOff,  "Bypass Below On", "ByBe On", "",  0,   0,     0,        0,     "%f", { .flags = C::kFlagTakenOver } },
    { kSplit,         EParamKind::Log,    "Bypass Below",   "BypBel",  "Hz", 20,  10000, 400,      120,   "r#3.2f", { .digits = 2 } },
};
static constexpr TParamRow kFilterParams[] = {
    { kOn,         EParamKind::OnOff, "Filter On", "On",    "",       0,    0,     0,   0, "%f", { .flags = C::kFlagTakenOver } },
    { kSlope,      EParamKind::Menu,  "Slope",     "Slope", "dB/Oct", 0,    0,     0,   4, "%f",
        { .menu = { { "6", 1 }, { "12", 2 }, { "18", 3 }, { "24", 4 }, { "36", 5 }, { "48", 6 } } } },
    { kPosition,   EParamKind::Menu,  "Position",  "Position", "",    0,    0,     0,   0, "%f", { .flags = C::kFlagTakenOver, .menu = { { "Pre" }, { "Post" } } } },
    { kFrequency,  EParamKind::Log,   "Frequency", "Freq",  "Hz",     20,   20000, 479, 1000, "r#3.2f", { .digits = 2 } },
    { kResonance,  EParamKind::Log,   "Resonance", "Reso",  "",       0.1f, 100,   127, 0.707f, "#3.2f", { .digits = 2 } },
};

namespace {
// Shows the styles of the chosen model, and names the drive after what the model does
class CDEPSaturationMenus final : public CDEPDependency
{
public:
    explicit CDEPSaturationMenus(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
    {
        Watch(Need(long(kModel)), C::kUpdateRules, 0);
    }
    void UpdateRequest(long, long lPosition, long, EventSource) override
    {
        // lPosition is the position in the Model menu, so a style stays visible just when its row
        // has that number. For position 2, kStyleMagnetic shows and the other four are hidden.
        for (int i = 0; i < int(std::size(kModels)); ++i)
            m_pShell->SetControllerHidden(kModels[i].m_iStyle, i != lPosition);
        C* const pDrive = m_pShell->GetController(kDrive);
        // Changed before the broadcast, so whoever answers it by reading the controller finds the
        // new name.
        pDrive->m_pName = pDrive->m_pShortName = lPosition == S::kSqueeze ? "Squeeze" : "Drive";
        m_pShell->BroadcastParameterInfoChange(kDrive, nullptr, false);
        m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
};

class CMLSaturationShell final : public CPlugInShell
{
public:
    CMLSaturationShell() : CPlugInShell("VelvetZora", "Zora", "VelvetZora", 0)
    {
        SetPluginInfo(EPlugInID(321), 0, s_pDistortionPath, nullptr);
        m_pWhat = "warm saturation of tubes, tape and preamps";
    }
    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; } // where resonances run into the guard
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { kModel, kDrive, kStyleRetro, kStylePreamp, kStyleMagnetic, kStyleModern, kStyleSqueeze };
    }

    // The effect is made first, because ControllerChange uses m_pFX without a test and must not
    // run before it exists.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CMLSaturationFX>(GetSampleRate(), NumOutputChannels());
        {
            const UISyncManager::Session session(UISyncManager::SharedInstance(0));
            for (unsigned i = 0; i < CMLSaturationFX::kMeters; ++i) {
                // The same range of -80 to 12 dB stands in GetSyncValueInfo; change both together.
                m_Meters.Define(i, kMeterNames[i], -80.0, 12.0, -80.0, kSyncPeak, 60.0);
                m_pFX->m_aMeters[i] = m_Meters.ID(i);
            }
        }
        AddControllers(kParams);
        AddControllers(kFilterParams, kLowCut, "Low Cut", "LC");
        AddControllers(kFilterParams, kHighCut, "High Cut", "HC");
        // The shared table gives both cuts 1000 Hz, so their own presets must be in place before
        // the controllers are reset to defaults.
        GetController(int(kLowCut) + kFrequency)->SetPresetValue(500.0f);
        GetController(int(kHighCut) + kFrequency)->SetPresetValue(4000.0f);
        NewDependency(std::make_unique<CDEPSaturationMenus>(this));
        ResetAllControllersToDefaultValue();
        SetRegionGate(long(0.5f * GetSampleRate())); // its filters ring on
        // Comes after the menus have their defaults, as OnCatchUp reads them to choose the model.
        CatchUp();
        return 0;
    }
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }

    void ControlChange(long lIndex) override
    {
        // Just marks the change; the model itself is replaced in OnCatchUp. A hidden style sets
        // the mark too, and then the same model is chosen again.
        if (lIndex >= kModel && lIndex <= kStyleSqueeze)
            m_bModelChanged = true;
    }
    void ControllerChange(C*) override
    {
        // A change of one parameter sends all settings again. The type goes first, because the
        // drive's scale depends on it: 40 % becomes 0.4, and for kMagnetic 0.7 * 0.4 + 0.3 = 0.58.
        m_pFX->SetType(Type(), Style());
        m_pFX->SetDrive(0.01f * CtrlValue(kDrive));
        m_pFX->SetLevels(GainFromDb(CtrlValue(kLevelIn)), GainFromDb(CtrlValue(kLevelOut)), 0.01f * CtrlValue(kMix));
        m_pFX->SetFilter(CMLSaturationFX::kLowCut, Filter(kLowCut));
        m_pFX->SetFilter(CMLSaturationFX::kHighCut, Filter(kHighCut));
        m_pFX->SetSplit(CtrlValue(kSplitOn) != 0.0f, CtrlValue(kSplit));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void OnCatchUp() override // the audio thread must not make or free models
    {
        // Exchange clears the mark before the menus are read, so a change that arrives meanwhile
        // sets it again and is taken up next time.
        if (m_bModelChanged.Exchange(false))
            m_pFX->ChooseModel(Type(), Style());
        m_pFX->Idle();
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        // An index outside the three meters gets nullptr. Otherwise it picks both name and value,
        // so kMeterNames must keep the order low, mid, high.
        const long i = VXSyncValueIDCpp(pID).GetIndex();
        return i < 0 || i >= CMLSaturationFX::kMeters
                   ? nullptr
                   : MeterInfo(kMeterNames[i], -80.0, 12.0, m_Meters.ID(unsigned(i)), "dB");
    }

private:
    static constexpr char const* kMeterNames[] = { "Peak", "Peak Mid", "Peak High" };

    int Type() const { return int(CtrlValue(kModel)); }
    // Each model has a style parameter of its own: for Squeeze, row 3, the value comes from
    // kStyleSqueeze. Type() has to be a valid row.
    int Style() const { return int(CtrlValue(kModels[Type()].m_iStyle)); }
    CMLSaturationFX::TFilter Filter(int iFirst) const
    {
        // Indexed by the stored slope, 1 to 6, at 6 dB per order: 24 dB/Oct is stored as 4 and
        // gives order 4, 36 dB/Oct is stored as 5 and gives order 6. The menu has no entry for the
        // first element.
        static constexpr int kOrders[] = { 1, 1, 2, 3, 4, 6, 8 };
        return { CtrlValue(iFirst + kOn) != 0.0f, CtrlValue(iFirst + kPosition) != 0.0f,
                 kOrders[int(CtrlValue(iFirst + kSlope))], CtrlValue(iFirst + kFrequency),
                 CtrlValue(iFirst + kResonance) };
    }

    std::unique_ptr<CMLSaturationFX> m_pFX;
    CSyncValues m_Meters{ this };
    // True from the start, so the first OnCatchUp chooses a model though no menu was touched.
    TShared<bool> m_bModelChanged{ true };
};
} // namespace
}

CPlugInShell* NewInstanceCMLSaturationShell() { return new CMLSaturationShell; }
