// Low cut and high cut, with and without a choice of their order
#include "dsp/filters/FirstOrderPass.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// The missing parameter holds index 1, so the frequency stays at 2.
enum ECutParam : int { kMissingParam = 1, kCutFrequency };
enum EPassParam : int { kFrequency = 1, kOrder, kSmoothing };

// Describes one plug-in: its names, its ID, the direction of its filter and its parameters. The
// three indexes tell the shell where to find the values that the filter needs, whatever the layout
// of the table.
struct TPass
{
    char const *m_pName, *m_pShortName, *m_pWhat;
    long m_lID;
    bool m_bHighPass;
    std::span<TParamRow const> m_Params;
    int m_iFrequency, m_iOrder, m_iSmoothing; // parameters; 0: third order, 10 ms
};

// One shell for four plug-ins, which differ only in their TPass. OnSetup builds a high pass or a
// low pass, and from there on both are used through their common base class.
class CPassShell final : public CPlugInShell
{
public:
    explicit CPassShell(TPass const& pass) : CPlugInShell(pass.m_pName, pass.m_pShortName, nullptr, 0), m_Pass(pass)
    {
        SetPluginInfo(EPlugInID(pass.m_lID), kLegacy, s_pLegacyEQPath, nullptr);
        m_pWhat = pass.m_pWhat;
    }

    // One more than the rows, because the indexes start at 1: the cuts have 3 and the passes 4.
    long GetNumControllers() const override { return long(m_Pass.m_Params.size()) + 1; }
    // The corner of a steep high pass depends a little on the sample rate
    unsigned GetPeculiarities() const override { return m_Pass.m_bHighPass * kMeasuresInFrames; }
    long OnSetup() override
    {
        const float fFs = GetSampleRate();
        const long lChannels = NumOutputChannels();
        // Created before the parameters, because ControllerChange uses m_pFX without a check. A
        // low cut is a high pass here, and a high cut a low pass.
        if (m_Pass.m_bHighPass)
            m_pFX = std::make_unique<CHighPass>(fFs, lChannels, lChannels);
        else
            m_pFX = std::make_unique<CLowPass>(fFs, lChannels, lChannels);
        AddControllers(m_Pass.m_Params);
        ResetAllControllersToDefaultValue();
        // The two cuts have no order and no smoothing to restrict, so this is for the passes.
        // Frequency, parameter 1, stays free; order and smoothing, 2 and 3, are fixed at the
        // positions 7 and 21, which are places on the fader and not values.
        if (m_bSimplifyPlugInsForSXMobix && m_Pass.m_iOrder) {
            static constexpr long kFree[] = { 1 };
            static constexpr EFaderRestrictions::TPosition kFixed[] = { { 2, 7 }, { 3, 21 } };
            ApplyFaderRestrictions({ 1, kFree, 2, kFixed, nullptr });
        }
        SetRegionGate(m_pFX->RegionGate());
        return 0;
    }

    void ControllerChange(CCTRLController*) override
    {
        // Any change sends all three values again. With its presets the low cut asks for 400 Hz,
        // order 3 and 10 ms, the high pass for 400 Hz, order 3 and 20 ms. An index of 0 is never
        // read as a parameter.
        m_pFX->Coefficients(CtrlValue(m_Pass.m_iFrequency), m_Pass.m_iOrder ? CtrlValue(m_Pass.m_iOrder) : 3.0f,
                            m_Pass.m_iSmoothing ? CtrlValue(m_Pass.m_iSmoothing) : 10.0f);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // Only a reference, so the description must outlive the shell. The four below are static; a
    // temporary one would leave it dangling.
    TPass const& m_Pass;
    std::unique_ptr<CFirstOrderPass> m_pFX;
};
} // namespace

// In place of a parameter that no longer exists
static void ShowAsMissing(CCTRLController& c) { c.ClrFlag(CCTRLController::kFlagPlaceholder); }
// Used for row 1 of both cuts, which has neither a name nor a range and is not read by
// ControllerChange.
static constexpr TParamMore kMissing = { .special = "n/a", .finish = ShowAsMissing };

// From 20 Hz to 20 kHz is a factor of 1000. Spread over 119 positions on a logarithmic scale, that
// is about 6 % for each, close to a semitone.
static constexpr TParamRow kLowCutParams[] = {
    // index kind              name         short     unit  min max   positions preset format
    { kMissingParam, EParamKind::Plain,  "",          "",       "",   0,  0,     0,   0,    "%f", kMissing },
    { kCutFrequency, EParamKind::Log,    "Frequency", "Freq",   "Hz", 20, 20000, 119, 400,  "%f", { .digits = -2 } },
};
static constexpr TParamRow kHighCutParams[] = {
    { kMissingParam, EParamKind::Plain,  "",          "",       "",   0,  0,     0,   0,    "%f", kMissing },
    { kCutFrequency, EParamKind::Log,    "Frequency", "Freq",   "Hz", 20, 20000, 119, 7000, "%f", { .digits = -2 } },
};
// An order from 1 to 12 over 11 positions moves in whole numbers. The smoothing is logarithmic,
// with about 5 % for each position.
static constexpr TParamRow kHighPassParams[] = {
    { kFrequency, EParamKind::Log,    "Frequency", "Freq",   "Hz", 20, 20000, 119, 400,  "%f", { .digits = -2 } },
    { kOrder,     EParamKind::Linear, "Order",     "Order",  "n",  1,  12,    11,  3 },
    { kSmoothing, EParamKind::Log,    "Smoothing", "smooth", "ms", 10, 5000,  119, 20,   "%f", { .digits = -2 } },
};
// Must keep the indexes of the high pass, since both tables share EPassParam.
static constexpr TParamRow kLowPassParams[] = {
    { kFrequency, EParamKind::Log,    "Frequency", "Freq",   "Hz", 20, 20000, 119, 7000, "%f", { .digits = -2 } },
    { kOrder,     EParamKind::Linear, "Order",     "Order",  "n",  1,  12,    11,  3 },
    { kSmoothing, EParamKind::Log,    "Smoothing", "Smooth", "ms", 10, 5000,  119, 20,   "%f", { .digits = -2 } },
};

// The zeros at the end stand for order and smoothing, which this plug-in does not offer.
static constexpr TPass kLowCut = { "Low Cut",     "LowCut", "takes out rumble and bass",
                                   172,           true,     kLowCutParams,
                                   kCutFrequency, 0,        0 };
static constexpr TPass kHighCut = { "High Cut",    "HighCut", "takes out hiss and treble",
                                    171,           false,     kHighCutParams,
                                    kCutFrequency, 0,         0 };
// Uses the same filter class as the low cut, but lets the user set order and smoothing too.
static constexpr TPass kHighPass = { "High Pass Filter",
                                     "HiPass",
                                     "takes out the lows, gently or steeply",
                                     141,
                                     true,
                                     kHighPassParams,
                                     kFrequency,
                                     kOrder,
                                     kSmoothing };
static constexpr TPass kLowPass = { "Low Pass Filter",
                                    "LoPass",
                                    "takes out the highs, gently or steeply",
                                    140,
                                    false,
                                    kLowPassParams,
                                    kFrequency,
                                    kOrder,
                                    kSmoothing };
}

// The names are easily confused: the two with EQ create the simple cuts, the two without it the
// passes with order and smoothing.
CPlugInShell* NewInstanceCHiPassEQShell() { return new CPassShell(kLowCut); }
CPlugInShell* NewInstanceCLoPassEQShell() { return new CPassShell(kHighCut); }
CPlugInShell* NewInstanceCHiPassShell() { return new CPassShell(kHighPass); }
CPlugInShell* NewInstanceCLoPassShell() { return new CPassShell(kLowPass); }
