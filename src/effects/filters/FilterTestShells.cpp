// Two filters on their own, to try them: a biquad and a state-variable filter
#include "dsp/Units.h"
#include "dsp/filters/Biquad.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Both shells share these indices: the first three rows come from the table of the derived class,
// the last two from kGains.
enum EFilterParam : int { kType = 1, kFrequency, kQ, kGain, kMaster, kNumParams };
} // namespace

// 80 dB in 160 positions, so steps of 0.5 dB.
static constexpr TParamRow kGains[] = {
    // index    kind                name         short        unit  min  max positions preset format
    { kGain,    EParamKind::Linear, "Gain P/Sh", "Gain P/Sh", "dB", -40, 40, 160, 0, "%f", { .plus = true } },
    { kMaster,  EParamKind::Linear, "MasterGain", "Master",   "dB", -40, 40, 160, 0, "%f", { .plus = true } },
};

namespace {
// Mono, one node
class CFilterTestShell : public CPlugInShell
{
public:
    // Keeps only a view of the rows, so the table must outlive the shell, as the static tables
    // below do.
    CFilterTestShell(char const* pName, char const* pShortName, long lID, std::span<TParamRow const> params)
        : CPlugInShell(pName, pShortName, nullptr, 0), m_Params(params)
    {
        SetPluginInfo(EPlugInID(lID), 0, s_pUnderDevelopmentPath, nullptr);
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMono; }
    long GetNumControllers() const override { return kNumParams; }
    // The order matters: MakeFilter needs the CProcData, and the filter has to exist before the
    // parameters are reset, because ControllerChange in the derived classes uses m_pFilter without
    // a check. The channel counts are judged last: 1 in and 2 out gives kErrChannelCounts, 2 in
    // and 2 out gives kErrLayout.
    long OnSetup() override
    {
        m_pProcData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 0.0004f);
        m_pFilter = MakeFilter(*m_pProcData);
        AddControllers(m_Params);
        AddControllers(kGains);
        ResetAllControllersToDefaultValue();
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        return NumInputChannels() == 1 ? 0 : long(kErrLayout);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Process takes no arguments: the filter learns about the block through m_pProcData and
        // gets its buffers from the two setters, so all three calls must come first.
        m_pProcData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        m_pFilter->SetInput(0, pInfo->m_ppInputs[0]);
        m_pFilter->SetOutput(0, pInfo->m_ppOutputs[0]);
        m_pFilter->Process();
    }
    void OnReset() override { m_pFilter->Reset(); }

protected:
    // Called from OnSetup and not from the constructor, where a virtual call wouldn't reach the
    // derived class yet. ControllerChange casts m_pFilter to the type made here, so the two must
    // be changed together.
    virtual std::unique_ptr<CGen> MakeFilter(CProcData& procData) = 0;

    // Declared before m_pFilter, so that it outlives the filter that was made with a reference to
    // it.
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CGen> m_pFilter;

private:
    const std::span<TParamRow const> m_Params;
};
} // namespace

// The place in the menu becomes m_Param.type unchanged, lowpass as 0 and highpass as 2, so entries
// can't be reordered on their own.
static constexpr TParamRow kBiquadParams[] = {
    { kType,      EParamKind::Menu, "Type",      "Type", "",   0,    0,     0,   0,     "%f",
        { .menu = { { "lowpass" }, { "bandpass" }, { "highpass" }, { "BP 4 GEQ" }, { "parapeak" }, { "HiShelf1" }, { "HiShelf2" }, { "LowShlf1" }, { "LowShlf2" },
            { "1stOrdLP" }, { "1stOrdHP" }, { "1stOrdAP" }, { "2ndOrdAP" }, { "RIAA Emphasis" }, { "RIAA De-Emphasis" } } } },
    { kFrequency, EParamKind::Log,  "Frequency", "Freq", "Hz", 20,   20000, 119, 10000, "%f", { .digits = -2 } },
    { kQ,         EParamKind::Log,  "Q-Factor",  "Q",    "",   0.1f, 10,    127, 0.71f, "%f", { .digits = -2 } },
};

namespace {
class CBiquadShell final : public CFilterTestShell
{
public:
    CBiquadShell() : CFilterTestShell("Universal 2nd Order Filter", "UniFilter", 149, kBiquadParams)
    {
        m_pWhat = "low pass, high pass, band pass and more";
    }

    // Writes all five parameters whichever one has changed, so the argument isn't needed. kGain
    // goes in as dB, the master gain as a factor, 1 for 0 dB.
    void ControllerChange(CCTRLController*) override
    {
        CBiquad& filter = static_cast<CBiquad&>(*m_pFilter);
        filter.m_Param.gaindB = CtrlValue(kGain);
        filter.m_Param.gain = GainFromDb(CtrlValue(kMaster));
        filter.m_Param.q = CtrlValue(kQ);
        filter.m_Param.type = int32_t(CtrlValue(kType));
        filter.SetQi(CtrlValue(kQ), 1.0f);
        filter.SetFrequency(CtrlValue(kFrequency)); // designs the filter with all these parameters
    }

private:
    std::unique_ptr<CGen> MakeFilter(CProcData& procData) override
    {
        return std::make_unique<CBiquad>(procData, 10.0f);
    }
};
} // namespace

// The Q parameter has two straight halves that meet at 0: 400 positions from -20 to 0, 0.05 each,
// and 400 from 0 to 1, 0.0025 each. ParEQMod names its mode itself instead of relying on its place
// in the menu.
static constexpr TParamRow kStateVarParams[] = {
    { kType,      EParamKind::Menu,      "Mode",     "Mode",   "", 0,   0, 0,   2,    "%f",
        { .menu = { { "LowPass" }, { "HighPass" }, { "Peak" }, { "Notch" }, { "BandPass" }, { "PeakUN" }, { "ParEQ" }, { "BPnorm" }, { "LPnorm" }, { "HPnorm" },
            { "LPnoQ" }, { "HPnoQ" }, { "ParEQMod", CStateVarTV::kParEQMod } } } },
    { kFrequency, EParamKind::Linear,    "Cutoff",   "Cutoff", "", 0,   1, 200, 0.5f },
    { kQ,         EParamKind::TwoLinear, "Q-Factor", "Q",      "", -20, 1, 800, 0.5f, "%f", { .breakValue = 0, .breakPosition = 400 } },
};

namespace {
class CStateVarShell final : public CFilterTestShell
{
public:
    CStateVarShell() : CFilterTestShell("State Variable Filter", "StateVar", 153, kStateVarParams)
    {
        m_pWhat = "low pass, high pass, notch and more, resonant";
    }
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; } // cutoffs near Nyquist ring less

    void ControllerChange(CCTRLController*) override
    {
        CStateVarTV& filter = static_cast<CStateVarTV&>(*m_pFilter);
        const float fQ = CtrlValue(kQ);
        filter.SetMode(long(CtrlValue(kType)));
        filter.SetCutoff(CtrlValue(kFrequency));
        // A value of -5 gives mode 2 with a Q of 5, while 0.5 gives mode 0 with 0.5. The sign only
        // picks the mode, hence the abs below.
        filter.SetQMode(fQ < 0.0f ? 2 : 0); // below 0 the parameter is the quality itself
        filter.SetQ(std::abs(fQ));
        filter.SetGaindB(CtrlValue(kGain));
        filter.SetLevel(GainFromDb(CtrlValue(kMaster)));
    }

private:
    std::unique_ptr<CGen> MakeFilter(CProcData& procData) override
    {
        return std::make_unique<CStateVarTV>(procData, 1);
    }
};
} // namespace
}

// The caller gets a bare pointer and owns the object.
CPlugInShell* NewInstanceCBiquadShell() { return new CBiquadShell; }
CPlugInShell* NewInstanceCStateVarShell() { return new CStateVarShell; }
