/*
 * Runs a dynamic equalizer of up to 64 bands and analyzes the spectrum of its input for the
 * editor. OnSetup creates the core, then an analyzer that uses the core's frequency table. Tell
 * translates fader values into calls on the core, while ControlChange keeps the two range limits
 * apart and asks for redraws; both leave other parameters to the base class. OnExecute runs the
 * core and, if the analyzer is on, feeds it the block's inputs. UserIdle requests redraws, and
 * OnGetProperty delivers the spectrum once there is one.
 */
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "effects/dynamics/DynEQBaseShell.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
class CMBDynEQShell final : public CDynEQBaseShell
{
public:
    CMBDynEQShell() : CDynEQBaseShell("MB DynEQ", "MB DynEQ", EPlugInID(367), 24.0f)
    {
        m_pWhat = "many equalizer bands that follow the level";
    }

    long OnSetup() override
    {
        // Comes first, since the analyzer takes its frequency table from the core. 64 is also the
        // top of the Bands fader, and the two must agree.
        MakeCore(64);
        const long lChannels = NumOutputChannels();
        m_pProcData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 1L);
        m_pAnalyzer = std::make_unique<CSpectrumAnalyzer>(*m_pProcData, std::max(lChannels, 1L), kGraphPoints, 14);
        m_pAnalyzer->SetFrequencyTable(m_pFX->EQFreqTable());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        const float f = CtrlValue(lIndex);
        switch (lIndex) {
        case kAnalyzer: m_bAnalyzes = f > 0.0f; break;
        // The two frequencies stay at least an octave apart, as far as the faders' ranges allow it. The bands get the
        // values that the faders reach.
        case kFreqLow:
        case kFreqHigh:
            // The fader that was moved wins and the other gives way. With 1000 and 4000 Hz set,
            // moving the high one to 1500 sets the low one to 750; moving the low one to 3000 sets
            // the high one to 6000.
            if (!m_bLoading && CtrlValue(kFreqHigh) < 2.0f * CtrlValue(kFreqLow))
                lIndex == kFreqLow ? SetParam(kFreqHigh, 2.0f * f) : SetParam(kFreqLow, 0.5f * f);
            [[fallthrough]];
        case kDetectQ:
        case kBands:
        case kBalance: Redraw(kDetectorCurve); break;
        default: CDynEQBaseShell::ControlChange(lIndex);
        }
    }

    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // Keeps ControlChange from altering a saved pair that is closer than an octave. With 15000
        // and 20000 Hz, loading the high one last would otherwise set the low one to 10000.
        m_bLoading = true;
        const bool bLoaded = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
        m_bLoading = false;
        return bLoaded;
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // The last spectrum stays marked as present when the analyzer is switched off, which is
        // why UserIdle and OnGetProperty test both flags.
        if (!m_bAnalyzes)
            return;
        m_pProcData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = 0; c < NumOutputChannels(); ++c)
            m_pAnalyzer->SetInput(c, pInfo->m_ppInputs[c]);
        m_pAnalyzer->Process();
        m_bHasSpectrum = true;
    }
    // It looks ahead by a control step, which the end of a block may cut: differs by 0.4 dB at most
    unsigned GetPeculiarities() const override { return kOwnTimeGrid; }
    void OnReset() override
    {
        CDynEQBaseShell::OnReset();
        m_pAnalyzer->Reset();
        m_bHasSpectrum = false;
    }

    void UserIdle() override
    {
        if (!m_pFX)
            return;
        if (!m_bTouched)
            m_fPreviewGain = 0.0f;
        // The curve follows the level, so it is redrawn on each call, except while a touched
        // control holds a preview gain.
        if (m_fPreviewGain == 0.0f)
            Redraw(kEQCurve);
        if (m_bHasSpectrum && m_bAnalyzes)
            Redraw(kSpectrum);
    }

    void const* OnGetProperty(void const* pID) override
    {
        float aLevels[kGraphPoints];
        // Without a spectrum, or if the analyzer has no graph data to give, the base class
        // answers.
        if (VXPropertyIDCpp(pID).GetMainID() == kSpectrum && m_bHasSpectrum && m_bAnalyzes &&
            m_pAnalyzer->GetGraphData(0, -1, aLevels, kGraphPoints))
            return MakeCurve(aLevels, 1.0f / 42.0f, 1.0f);
        return CDynEQBaseShell::OnGetProperty(pID);
    }

private:
    // Numbers added to those of the base class, which supplies the other indices in kParams; 18 is
    // not defined here.
    enum EOwnParam : int { kAnalyzer = 16, kPeakFinder, kFreqLow = 19, kFreqHigh, kBands, kBalance };
    static const TParamRow kParams[15];

    void Tell(CDynEQFX& fx, long lIndex, float fValue) override
    {
        switch (lIndex) {
        // One fader sets both widths, so the detector listens with the same Q as the filter that
        // it controls.
        case kDetectQ:
            fx.Coefficients(CDynEQ::kDetectorQ, fValue);
            fx.Coefficients(CDynEQ::kTargetQ, fValue);
            break;
        case kEQType: fx.Coefficients(CDynEQ::kTargetType, fValue); break;
        case kFreqLow: fx.SetNumBandsAndRelatedParams(0, fValue, 0.0f); break;
        case kFreqHigh: fx.SetNumBandsAndRelatedParams(0, 0.0f, fValue); break;
        // Each of these three calls passes one value and 0 for the other two. The fader starts at
        // 4 bands, so a 0 is not a band count that it can set.
        case kBands: fx.SetNumBandsAndRelatedParams(int(fValue), 0.0f, 0.0f); break;
        case kBalance: fx.SetThresholdTilt(fValue); break;
        default: CDynEQBaseShell::Tell(fx, lIndex, fValue);
        }
    }

    // Declared before the analyzer, which is built on it, and so destroyed after it.
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CSpectrumAnalyzer> m_pAnalyzer;
    TShared<bool> m_bAnalyzes{ false }, m_bHasSpectrum{ false };
    TShared<bool> m_bLoading{ false }; // then both frequencies stay as they were saved
};
} // namespace

// All three menu entries carry the value 1, so the target type is the same whichever is chosen.
static constexpr TParamEntry kTypes[] = { { "Parametric", 1 }, { "Parametric", 1 }, { "Parametric", 1 } };

constexpr TParamRow CMBDynEQShell::kParams[15] = {
    // index       kind                name                  short        unit  min   max  positions preset format
    { kAnalyzer,   EParamKind::OnOff,  "Analyzer",           "Analyzer",  "",   0,    0,   0,   1, "%f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kEQType,     EParamKind::Menu,   "FilterType",         "Type",      "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kTypes } },
    { kPeakFinder, EParamKind::OnOff,  "Peak Finder",        "PeakF",     "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver } },
    { kMonitor,    EParamKind::OnOff,  "D Monitor",          "Monitor",   "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver, .softMute = true } },
    { kZeroLatency, EParamKind::OnOff, "ZeroLatency Comp",   "Comp",      "",   0,    0,   0,   0, "%f", { .flags = C::kFlagTakenOver } },
    { kThreshold,  EParamKind::Linear, "Detector Threshold", "D Thresh",  "dB", -48,  12,  480, -24, "%.1f" },
    { kBalance,    EParamKind::Linear, "Balance",            "Bal",       "dB", 0,    24,  240, 0, "%.1f" },
    { kDetectQ,    EParamKind::Log,    "Detect Q",           "D Q",       "",   1,    100, 99,  5, "%f", { .digits = -2 } },
    { kFreqLow,    EParamKind::Points, "Freq Low",           "Freq L",    "Hz", 0,    0,   0,   20, "#3.2f", { .points = kDynEQFreqs } },
    { kFreqHigh,   EParamKind::Points, "Freq High",          "Freq H",    "Hz", 0,    0,   0,   20000, "#3.2f", { .points = kDynEQFreqs } },
    { kLookahead,  EParamKind::Linear, "Lookahead",          "Lookahead", "ms", 1,    40,  39,  10, "%f", { .flags = C::kFlagTakenOver } },
    { kRelease,    EParamKind::Linear, "Release",            "Release",   "ms", 40,   400, 360, 100, "%f", { .flags = C::kFlagTakenOver } },
    { kGainRatio,  EParamKind::Linear, "Gain Ratio",         "Ratio",     "",   0.1f, 1,   90,  1 },
    { kGainMax,    EParamKind::Linear, "Gain Max",           "GainMax",   "dB", -24,  24,  240, -12, "%.1f" },
    { kBands,      EParamKind::Linear, "Bands",              "Bands",     "",   4,    64,  60,  64 },
};
}

CPlugInShell* NewInstanceCMBDynEQShell() { return new CMBDynEQShell; }
