/*
 * Offers the equaliser with five bands as a plug-in and draws its curve for the editor. A table
 * describes the parameters, and a second one tells which of them belong to which band. Settings
 * gathers their values into one structure, which goes to the playing equaliser after a change and
 * to a temporary one when the curve is wanted. OnSetup must run before sound or parameter changes
 * arrive, because it creates the equaliser they use.
 */
#include "effects/eq/simple/FatEQ.h"
#include "framework/GraphShell.h"

inline namespace vxdsp {

namespace {
// Indexes start at 1, so 0 is free to mean "no parameter" in kBands. kNumParams is 26: 25
// parameters and the unused index 0.
enum EFatEQParam : int {
    kBand1 = 1, kMode1, kFrequency1, kOrder1, kGain1, kBand2, kMode2, kFrequency2, kQ2, kGain2, kBand3,
    kFrequency3, kQ3, kGain3, kBand4, kMode4, kFrequency4, kQ4, kGain4, kBand5, kMode5, kFrequency5, kOrder5,
    kGain5, kMasterLevel, kNumParams
};
} // namespace

static constexpr int kBipolar = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric,
                     kModulatedQ = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric |
                                   CCTRLController::kFlagNeutralIsMax;
// Settings takes a mode other than 0 as the other shape, so the plain shape has to stay first in
// both menus.
static constexpr TParamEntry kShelfOrCut[] = { { "Shelf" }, { "Cut" } }, kPeakOrShelf[] = { { "Par" }, { "Shelf" } };

// The positions work out as steps: a gain from -18 to 18 dB over 72 of them moves by 0.5 dB, an
// order from 1 to 10 over 9 by 1. The index in each row is the one that Settings reads through
// kBands.
static constexpr TParamRow kParams[] = {
    // index kind              name           short     unit  min   max    positions preset format
    { kBand1,       EParamKind::OnOff,  "Band 1",      "Band 1", "",   0,    0,     0,   1 },
    { kMode1,       EParamKind::Menu,   "Mode 1",      "Mode 1", "",   0,    0,     0,   0,     "%f", { .sharedMenu = kShelfOrCut } },
    { kFrequency1,  EParamKind::Log,    "Frequency 1", "Freq 1", "Hz", 20,   20000, 119, 20,    "%f", { .digits = -2 } },
    { kOrder1,      EParamKind::Linear, "Order 1",     "Order 1", "",  1,    10,    9,   3,     "%f", { .flags = kModulatedQ } },
    { kGain1,       EParamKind::Linear, "Gain 1",      "Gain 1", "dB", -18,  18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kBand2,       EParamKind::OnOff,  "Band 2",      "Band 2", "",   0,    0,     0,   1 },
    { kMode2,       EParamKind::Menu,   "Mode 2",      "Mode 2", "",   0,    0,     0,   0,     "%f", { .sharedMenu = kPeakOrShelf } },
    { kFrequency2,  EParamKind::Log,    "Frequency 2", "Freq 2", "Hz", 20,   20000, 119, 200,   "%f", { .digits = -2 } },
    { kQ2,          EParamKind::Log,    "Q-Factor 2",  "Q 2",    "",   0.1f, 10,    30,  0.7f,  "%f", { .digits = -2, .flags = kModulatedQ } },
    { kGain2,       EParamKind::Linear, "Gain 2",      "Gain 2", "dB", -18,  18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kBand3,       EParamKind::OnOff,  "Band 3",      "Band 3", "",   0,    0,     0,   1 },
    { kFrequency3,  EParamKind::Log,    "Frequency 3", "Freq 3", "Hz", 20,   20000, 119, 1000,  "%f", { .digits = -2 } },
    { kQ3,          EParamKind::Log,    "Q-Factor 3",  "Q 3",    "",   0.1f, 10,    30,  0.7f,  "%f", { .digits = -2, .flags = kModulatedQ } },
    { kGain3,       EParamKind::Linear, "Gain 3",      "Gain 3", "dB", -18,  18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kBand4,       EParamKind::OnOff,  "Band 4",      "Band 4", "",   0,    0,     0,   1 },
    { kMode4,       EParamKind::Menu,   "Mode 4",      "Mode 4", "",   0,    0,     0,   0,     "%f", { .sharedMenu = kPeakOrShelf } },
    { kFrequency4,  EParamKind::Log,    "Frequency 4", "Freq 4", "Hz", 20,   20000, 119, 4000,  "%f", { .digits = -2 } },
    { kQ4,          EParamKind::Log,    "Q-Factor 4",  "Q 4",    "",   0.1f, 10,    30,  0.7f,  "%f", { .digits = -2, .flags = kModulatedQ } },
    { kGain4,       EParamKind::Linear, "Gain 4",      "Gain 4", "dB", -18,  18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kBand5,       EParamKind::OnOff,  "Band 5",      "Band 5", "",   0,    0,     0,   1 },
    { kMode5,       EParamKind::Menu,   "Mode 5",      "Mode 5", "",   0,    0,     0,   0,     "%f", { .sharedMenu = kShelfOrCut } },
    { kFrequency5,  EParamKind::Log,    "Frequency 5", "Freq 5", "Hz", 20,   20000, 119, 10000, "%f", { .digits = -2 } },
    { kOrder5,      EParamKind::Linear, "Order 5",     "Order 5", "",  1,    10,    9,   3,     "%f", { .flags = kModulatedQ } },
    { kGain5,       EParamKind::Linear, "Gain 5",      "Gain 5", "dB", -18,  18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kMasterLevel, EParamKind::Linear, "Masterlevel", "Level",  "dB", -20,  20,    80,  0,     "%f", { .flags = kBipolar } },
};

namespace {
struct TFatBand
{
    int m_iOn, m_iMode, m_iFrequency, m_iQ, m_iGain;
};
} // namespace
// Band 3 has a mode index of 0, since it can only be a peak.
static constexpr TFatBand kBands[CFatEQ::kBands] = {
    { kBand1, kMode1, kFrequency1, kOrder1, kGain1 },
    { kBand2, kMode2, kFrequency2, kQ2, kGain2 },
    { kBand3, 0, kFrequency3, kQ3, kGain3 },
    { kBand4, kMode4, kFrequency4, kQ4, kGain4 },
    { kBand5, kMode5, kFrequency5, kOrder5, kGain5 }
};

// The editor's picture: heights in pixels, 20 dB are 47 of them. Points go from 20 Hz to 20 kHz.
static constexpr long kGraphMargin = 24, kGraphPoints = 329, kGraphLength = 349;

namespace {
class CFatEQShell final : public CGraphShell
{
public:
    CFatEQShell() : CGraphShell("Fat EQ", "FatEQ", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(173), kHasEditor | kLegacy, s_pLegacyEQPath, nullptr);
        m_pWhat = "equalizer with five bands";
    }

    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    // Steep low cuts depend a little on the sample rate
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }
    long OnSetup() override
    {
        // The effect comes first, because ControllerChange uses m_pFX without a check and setting
        // the defaults can change parameters.
        m_pFX = std::make_unique<CFatEQ>(GetSampleRate(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        // Nine tenths of a second in frames: at 48 kHz 9 * 4800 = 43200.
        SetRegionGate(9 * long(0.1f * GetSampleRate()));
        return 0;
    }
    // A change of one parameter sends the settings of the whole equaliser, so no band depends on
    // the order in which changes arrive.
    void ControllerChange(CCTRLController*) override { m_pFX->Set(Settings()); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Only notes that a new curve is wanted; the curve itself is computed in Graph.
    void Notify(long lCode, void const* pData) override
    {
        if (lCode == kGraph)
            m_bNewGraph = true;
        else
            CPlugInShell::Notify(lCode, pData);
    }

private:
    CFatEQ::TSettings Settings() const
    {
        CFatEQ::TSettings settings;
        // The braces fill TBand in the order of its members: on, other shape, frequency, gain, Q.
        // The gain comes before the Q here, unlike in TFatBand. Where the mode index is 0, no
        // controller is read and the shape stays the plain one.
        for (int b = 0; b < CFatEQ::kBands; ++b)
            settings.m_aBands[b] = { CtrlValue(kBands[b].m_iOn) != 0.0f,
                                     kBands[b].m_iMode && CtrlValue(kBands[b].m_iMode) != 0.0f,
                                     CtrlValue(kBands[b].m_iFrequency), CtrlValue(kBands[b].m_iGain),
                                     CtrlValue(kBands[b].m_iQ) };
        settings.m_fLevel = CtrlValue(kMasterLevel);
        return settings;
    }

    // Computed by a separate equaliser, because m_pFX belongs to the audio thread
    void const* Graph() const override
    {
        // One channel is enough, as the settings are the same for all of them. Reset has to follow
        // Set, so that the new equaliser has reached its targets before the response is read.
        CFatEQ eq(m_fSampleRate, 1);
        eq.Set(Settings());
        eq.Reset();
        float aHz[kGraphPoints], aLevels[kGraphPoints];
        // Three decades in even steps on a logarithmic scale: point 0 is 20 Hz, point 164 about
        // 632 Hz and point 328 20 kHz.
        for (long i = 0; i < kGraphPoints; ++i)
            aHz[i] = 20.0f * std::pow(10.0f, 3.0f * float(i) / float(kGraphPoints - 1));
        eq.GetResponse(aHz, aLevels, kGraphPoints);
        int32_t aHeights[kGraphLength] = {};
        // The first 24 entries stay 0 as the margin, and the curve takes the other 325. Boosts
        // become negative heights: 6 dB give -14, and 20 dB or more give -47.
        for (long i = 0; i < kGraphLength - kGraphMargin; ++i)
            aHeights[kGraphMargin + i] = int32_t(std::lround(-2.3333f * std::clamp(aLevels[i], -20.0f, 20.0f)));
        return VXPlugInUserDataCpp_Data(aHeights, sizeof aHeights);
    }

    std::unique_ptr<CFatEQ> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCFatEQShell() { return new CFatEQShell; }
