/*
 * Ties a single-band dynamic equaliser to its controllers and curves. ControlChange looks after
 * the display and the coupling of detector and EQ, while Tell passes values on to the core; both
 * leave the indices they don't handle to the base shell. OnSetup makes the core first, then adds
 * the controllers and gives them their defaults. UserIdle polls the band's target gain and redraws
 * the EQ curve when it has moved, which also ends a preview gain.
 */
#include "effects/dynamics/DynEQBaseShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
class CDynEQShell final : public CDynEQBaseShell
{
public:
    CDynEQShell() : CDynEQBaseShell("Dynamic EQ", "Dyn EQ", EPlugInID(364), 42.0f)
    {
        m_pWhat = "equalizer band that follows the level";
    }

    long OnSetup() override
    {
        MakeCore(1);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        switch (lIndex) {
        case kDetectFreq:
        case kDetectQ:
            // Coupling works one way: the cases for the EQ's own frequency and Q don't write back
            // to the detector, so the two can't set each other in a circle.
            if (CtrlValue(kCouple) != 0.0f)
                Follow(lIndex);
            [[fallthrough]];
        case kDetectType: Redraw(kDetectorCurve); break;
        case kEQType:
        case kEQFreq:
        case kEQQ: PreviewGain(); break;
        case kCouple:
            // Switching on brings both values in line at once: with the detector at 1000 Hz and
            // the EQ at 4000 Hz, the EQ goes to 1000 Hz. Switching off leaves the EQ where it is.
            if (CtrlValue(kCouple) != 0.0f) {
                Follow(kDetectFreq);
                Follow(kDetectQ);
            }
            break;
        default: CDynEQBaseShell::ControlChange(lIndex);
        }
    }

    // kCouple is loaded first: later, it would replace a saved EQ frequency and Q by the detector's
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs = { kCouple }; }

    void UserIdle() override
    {
        // Without a core there is no gain to ask for.
        if (!m_pFX)
            return;
        const float fGain = m_pFX->GetCurrentTargetEQGaindB(0);
        // An unchanged gain needs no redraw, unless a preview gain is left while m_bTouched is
        // false. With m_bTouched set, a preview lasts until the gain itself changes.
        if ((m_bTouched || m_fPreviewGain == 0.0f) && m_fShownGain == fGain)
            return;
        m_fPreviewGain = 0.0f;
        m_fShownGain = fGain;
        Redraw(kEQCurve);
    }

private:
    // These indices, not the places in kParams, tie a row to its case: kFreqOptimizer is 17 and
    // yet has the first row.
    enum EOwnParam : int { kDetectType = 2, kDetectFreq = 3, kEQFreq = 7, kEQQ = 8, kCouple = 15, kFreqOptimizer = 17 };
    // The size is repeated at the definition, and both have to change with a new row.
    static const TParamRow kParams[15];

    void Follow(long lDetectorParam)
    {
        // Whatever isn't kDetectFreq counts as Q, so callers may pass only kDetectFreq or
        // kDetectQ.
        GetController(lDetectorParam == kDetectFreq ? kEQFreq : kEQQ)
            ->SetValue(CtrlValue(lDetectorParam), C::kModeHostText);
    }

    void Tell(CDynEQFX& fx, long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kDetectType: fx.Coefficients(CDynEQ::kDetectorType, fValue); break;
        case kDetectFreq: fx.Coefficients(CDynEQ::kDetectorFreq, fValue); break;
        case kDetectQ: fx.Coefficients(CDynEQ::kDetectorQ, fValue); break;
        case kEQType:
            // "Shelves 1" and "Shelves 2" have no filter of their own and are a bell, instead of keeping the previous
            // type, which isn't saved
            fx.Coefficients(CDynEQ::kTargetType,
                            fValue <= float(CDynTarget::kLevel) ? fValue : float(CDynTarget::kBell));
            break;
        case kEQFreq: fx.Coefficients(CDynEQ::kTargetFreq, fValue); break;
        case kEQQ: fx.Coefficients(CDynEQ::kTargetQ, fValue); break;
        default: CDynEQBaseShell::Tell(fx, lIndex, fValue);
        }
    }

    // In dB, as of the last redraw by UserIdle. The comparison is exact, so even a tiny move of
    // the gain redraws the curve.
    float m_fShownGain = 0.0f;
};
} // namespace

// The position in the menu is the value that Tell hands to the core, so the order matters: 1 is
// BandPass, the preset.
static constexpr TParamEntry kDetectTypes[] = { { "LowPass" }, { "BandPass" }, { "HighPass" }, { "Flat" } };
// Here too the order matters: 1 is Bell, the preset, and the last two are the values that Tell
// replaces.
static constexpr TParamEntry kEQTypes[] = { { "Low Shelf" }, { "Bell" },      { "High Shelf" },
                                            { "Flat" },      { "Shelves 1" }, { "Shelves 2" } };

// For a linear row, the range divided by the positions gives the step: the threshold's 42 dB in
// 420 positions make 0.1 dB, the 84 dB of Gain Max make 0.2 dB.
constexpr TParamRow CDynEQShell::kParams[15] = {
    // index          kind                name                       short        unit  min   max  positions preset format
    { kFreqOptimizer, EParamKind::OnOff,  "Freq Optimizer",          "FreqOpt",   "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver } },
    { kZeroLatency,   EParamKind::OnOff,  "Zero Latency Compressor", "Comp",      "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kMonitor,       EParamKind::OnOff,  "Detect Monitor",          "Monitor",   "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver, .softMute = true } },
    { kThreshold,     EParamKind::Linear, "Detector Threshold",      "D Thresh",  "dB", -30,  12,  420, -9, "%.1f" },
    { kDetectFreq,    EParamKind::Points, "Detect Freq",             "D Freq",    "Hz", 0,    0,   0,   1000, "#3.2f", { .points = kDynEQFreqs } },
    { kDetectQ,       EParamKind::Log,    "Detect Q",                "D Q",       "",   0.1f, 100, 99,  0.7f, "%f", { .digits = -2 } },
    { kDetectType,    EParamKind::Menu,   "Detect Type",             "D Type",    "",   0,    0,   0,   1, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kDetectTypes } },
    { kLookahead,     EParamKind::Linear, "Lookahead",               "Lookahead", "ms", 1,    40,  39,  10, "%f", { .flags = C::kFlagTakenOver } },
    { kRelease,       EParamKind::Linear, "Release",                 "Release",   "ms", 40,   400, 360, 100, "%f", { .flags = C::kFlagTakenOver } },
    { kEQFreq,        EParamKind::Points, "EQ Freq",                 "EQ Freq",   "Hz", 0,    0,   0,   1000, "#3.2f", { .points = kDynEQFreqs } },
    { kEQQ,           EParamKind::Log,    "EQ Q",                    "EQ Q",      "",   0.1f, 100, 99,  0.7f, "%f", { .digits = -2 } },
    { kEQType,        EParamKind::Menu,   "EQ Type",                 "EQ Type",   "",   0,    0,   0,   1, "%f",
        { .flags = C::kFlagTakenOver, .softMute = true, .sharedMenu = kEQTypes } },
    { kGainRatio,     EParamKind::Log,    "Gain Ratio",              "Ratio",     "",   0.1f, 10,  127, 1, "%f", { .digits = -2 } },
    { kGainMax,       EParamKind::Linear, "Gain Max",                "GainMax",   "dB", -42,  42,  420, -12, "%.1f" },
    { kCouple,        EParamKind::OnOff,  "Couple",                  "Couple",    "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver } },
};
}

CPlugInShell* NewInstanceCDynEQShell() { return new CDynEQShell; }
