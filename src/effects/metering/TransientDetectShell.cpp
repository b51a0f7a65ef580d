// Runs a transient detector on live sound, to try its settings. Its findings are neither heard nor shown.
#include "analysis/transients/TransientDetect.h"
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// m_ProcData has to be declared before m_Detector, because members are built in that order and the
// detector is constructed with it.
class CTransientDetectFX final : public CBasicFX
{
public:
    CTransientDetectFX(float fFs, long lChannels)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Detector(m_ProcData, kBands, true, 2.0f, true, false)
    {}

    void Reset() override { m_Detector.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Detector);
        Bypass(pInfo, -1);
        return 0;
    }
    // The shell sets the detector directly through this reference. It ends with this object, which
    // OnSetup replaces, so fetch it anew rather than keep it.
    CTransientDetect& GetDetector() { return m_Detector; }

private:
    // kMaxFrames goes both to the base class and to m_ProcData, so the two limits stay equal.
    // Inside this class kBands is the number of bands; the table of the same name further down
    // holds menu texts.
    static constexpr long kMaxFrames = 1024, kBands = 16;
    CProcData m_ProcData;
    CTransientDetect m_Detector;
};

// Counting starts at 1, so the ten parameters end at 10 and kNumParams is 11. Index 0 has no row
// in kParams.
enum ETransientParam : int {
    kLookAhead = 1, kBand, kEnvRelease, kBaseFreq, kMaxFreq, kRecognition, kAmpThreshold, kTimeLock, kClickSine,
    kAnalyzeEnv, kNumParams
};
} // namespace

// The place in this menu is the number that SetBand receives: 0 to 15 for a single band and 16 for
// the last entry, which is also the preset.
static constexpr TParamEntry kBands[] = { { "B 0" }, { "B 1" }, { "B 2" }, { "B 3" }, { "B 4" }, { "B 5" },
                                          { "B 6" }, { "B 7" }, { "B 8" }, { "B 9" }, { "B10" }, { "B11" },
                                          { "B12" }, { "B13" }, { "B14" }, { "B15" }, { "All16" } };
static constexpr TParamMore kPlain = { .flags = CCTRLController::kFlagPlayed };
// Range divided by positions gives round steps, such as 200 / 20 = 10 ms for the look-ahead or
// 14000 / 14 = 1000 Hz for the highest frequency. Keep that in mind when changing a limit.
static constexpr TParamRow kParams[] = {
    // index           kind                name            short         unit     min   max    positions preset format
    { kLookAhead,      EParamKind::Linear, "LookAhead",    "ms",         " ",     0,    200,   20,       200,   "%.0f", kPlain },
    { kBand,           EParamKind::Menu,   "Band",         "Band",       " 0..n", 0,    0,     0,        16,    "%f",   { .flags = CCTRLController::kFlagPlayed, .sharedMenu = kBands } },
    { kEnvRelease,     EParamKind::Linear, "Env Release",  "EnvRel",     " ms",   20,   2000,  198,      240,   "%f",   kPlain },
    { kBaseFreq,       EParamKind::Linear, "Base Freq",    "BP 0",       " Hz",   100,  500,   40,       300,   "%f",   kPlain },
    { kMaxFreq,        EParamKind::Linear, "Max Freq",     "BP N-1",     " Hz",   1000, 15000, 14,       6000,  "%f",   kPlain },
    { kRecognition,    EParamKind::Linear, "Recognition",  "Recog",      "  ",    0,    1,     100,      0,     "%f",   kPlain },
    { kAmpThreshold,   EParamKind::Linear, "AmpThreshold", "AmpdB",      "dB",    0,    0.08f, 80,       0.02f, "#4.2", kPlain },
    { kTimeLock,       EParamKind::Linear, "TimeLock",     "Lock",       "ms",    10,   100,   9,        50,    "%f",   kPlain },
    { kClickSine,      EParamKind::OnOff,  "Click/Sine",   "Click/Sine", "",      0,    0,     0,        0,     "%f",   kPlain },
    { kAnalyzeEnv,     EParamKind::OnOff,  "Analyze Env",  "AnaEnv",     "",      0,    0,     0,        0,     "%f",   kPlain },
};

namespace {
class CTransientDetectShell final : public CPlugInShell
{
public:
    CTransientDetectShell() : CPlugInShell("TransientDetector", "TrDetect", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(233), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "finds where notes and drum hits begin";
    }

    long GetNumControllers() const override { return kNumParams; }
    // The effect comes first, because resetting the controllers may send their values to
    // EngineChange, which uses m_pFX without a check.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CTransientDetectFX>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        CTransientDetect& detector = m_pFX->GetDetector();
        switch (lIndex) {
        // The fraction is dropped, so 12.7 becomes 12 ms.
        case kLookAhead: detector.SetLookAhead(std::trunc(fValue)); break;
        case kBand: detector.SetBand(long(fValue)); break;
        case kEnvRelease: detector.SetEnvRelease(fValue); break;
        // The detector takes both ends of the range together, so the end that isn't being changed
        // is read back from it. Moving the base from 300 to 200 Hz leaves the top where it was.
        case kBaseFreq: detector.SetFrequencyRange(fValue, detector.HighestFrequency()); break;
        case kMaxFreq: detector.SetFrequencyRange(detector.LowestFrequency(), fValue); break;
        case kAmpThreshold: detector.SetThresholddB(fValue, fValue); break;
        case kTimeLock: detector.SetTimeLock(fValue, fValue, 1.0f); break;
        default: break; // the others do nothing
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // Null until OnSetup has run; processing, resetting and parameter changes need it.
    std::unique_ptr<CTransientDetectFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCTransientDetectShell() { return new CTransientDetectShell; }
