// "ZuzeZavav": the polyphonic tuner to try out
#include "effects/metering/MeterShell.h"
#include "analysis/notes/ZuzeZavav.h"
#include "framework/BasicFX.h"
#include <bit>

inline namespace vxdsp {

namespace {
// The strings take 4 to 9, so string i, counted from 0, is kString1 + i. The rows and TimedIdle
// rely on their being consecutive.
enum ETunerParam : int { kTuning = 1, kAutoSelect, kStringSelect, kString1, kNumParams = 10 };
} // namespace

// The range of 0.4 over 400 positions gives steps of 0.001 for the strings, matching the three
// decimals of their format.
static constexpr TParamRow kParams[] = {
    // index          kind                name                short     unit min  max  positions preset format
    { kTuning,       EParamKind::Linear, "Tuning",           "Tuning", "",  410, 470, 600, 440, "%3.1f" },
    { kAutoSelect,   EParamKind::OnOff,  "Automatic Select", "Auto",   "",  0,   0,   0,   0 },
    { kStringSelect, EParamKind::Menu,   "String Select",    "String", "",  0,   0,   0,   0, "%f",
        { .menu = { { "All" }, { "String 1" }, { "String 2" }, { "String 3" }, { "String 4" }, { "String 5" }, { "String 6" } } } },
    { kString1,      EParamKind::Linear, "String 1",         "Str 1",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
    { kString1 + 1,  EParamKind::Linear, "String 2",         "Str 2",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
    { kString1 + 2,  EParamKind::Linear, "String 3",         "Str 3",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
    { kString1 + 3,  EParamKind::Linear, "String 4",         "Str 4",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
    { kString1 + 4,  EParamKind::Linear, "String 5",         "Str 5",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
    { kString1 + 5,  EParamKind::Linear, "String 6",         "Str 6",  "",  0.8f, 1.2f, 400, 1, "%1.3f" },
};

namespace {
// Runs the tuner and keeps its results for the display
class CZuzeZavavFX final : public CBasicFX
{
public:
    // The tuner is constructed with m_ProcData, so that member must stay declared before it.
    CZuzeZavavFX(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1.0f),
          m_Tuner(m_ProcData)
    {}
    void Reset() override { m_Tuner.Reset(); }
    // The tuner listens to the first channel alone. The block has to be begun and the input set
    // before Process, and the results are read after it.
    long OnProcess(TProcessInfo* pInfo) override
    {
        m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        m_Tuner.SetInput(0, pInfo->m_ppInputs[0]);
        m_Tuner.Process();
        // Copies go into shared members, so the display reads these and doesn't touch the tuner
        // while it works.
        m_uDetected = m_Tuner.GetStringsDetected();
        for (size_t i = 0; i < CZuzeZavav::kStrings; ++i)
            m_afResults[i] = m_Tuner.GetTuneResultPointer()[i];
        Bypass(pInfo, -1);
        return pInfo->m_lFrames;
    }
    void SetTuning(float fHz) { m_Tuner.SetTuning(fHz); }

    // Bit i stands for string i, which has its result at the same index in m_afResults.
    TShared<unsigned> m_uDetected{ 0 };
    TShared<float> m_afResults[CZuzeZavav::kStrings];

private:
    CProcData m_ProcData;
    CZuzeZavav m_Tuner;
};

class CZuzeZavavShell final : public CMeterShell
{
public:
    CZuzeZavavShell() : CMeterShell("ZuzeZavav", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(329), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "guitar tuner for all six strings at once";
    }
    // Ends the idle calls before the members go, because TimedIdle uses m_pFX.
    ~CZuzeZavavShell() override { UnregisterFromTimedIdle(); }
    tIOConfig const* const* GetIOConfigList() const override
    {
        // Static, because the caller gets a pointer to it; the null marks the end of the list.
        static constexpr tIOConfig const* kLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughQuad,
                                                         &kThroughLCRS, &kThrough51,     &kThrough61,
                                                         &kThrough71,   &kThroughSDDS,   &kThrough71Legacy,
                                                         nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }

    // The effect is made before the controllers are reset, which may call EngineChange, and before
    // TimedIdle can be called.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CZuzeZavavFX>(GetSampleRate(), NumOutputChannels(), 1024);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        RegisterForTimedIdle();
        return 0;
    }
    // The tuning is the one parameter that reaches the tuner. Automatic selection is read in
    // TimedIdle, which also writes the displayed values.
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex == kTuning)
            m_pFX->SetTuning(fValue);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void TimedIdle() override
    {
        // Read once, so the strings and the selection below are judged by the same set. A string
        // that isn't detected keeps the value shown last.
        const unsigned uDetected = m_pFX->m_uDetected;
        for (int i = 0; i < int(CZuzeZavav::kStrings); ++i)
            if (uDetected & 1u << i)
                Show(kString1 + i, double(m_pFX->m_afResults[i]));
        // Bits 000100 have two zeros below the one, so entry 3, "String 3", is chosen; 000101 has
        // two strings and gives 0, "All". If nothing is detected the selection stays.
        if (CtrlValue(kAutoSelect) != 0.0f && uDetected) // one string alone, or all
            Show(kStringSelect, std::has_single_bit(uDetected) ? 1 + std::countr_zero(uDetected) : 0);
    }

private:
    std::unique_ptr<CZuzeZavavFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCZuzeZavavShell() { return new CZuzeZavavShell; }
