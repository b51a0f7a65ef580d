// Rides the gain of a sound so that it is as loud as the side chain
#include "analysis/services/LoudnessAnalyzer.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EGainRiderParam : int { kGain = 1, kMinOver, kRange, kAttack, kRelease, kLevelAttack, kLevelRelease, kNumParams };
} // namespace

static constexpr TParamMore kOfHost = { .flags = C::kFlagTakenOver | C::kFlagUnrestricted };
static constexpr TParamRow kParams[] = {
    // index        kind                name             short            unit  min  max   positions preset format
    { kGain,         EParamKind::Linear, "Gain",          "Gain",          "dB", -36, 36,   72,  0,   "%f", kOfHost },
    { kMinOver,      EParamKind::Linear, "GainMinOver",   "GainMinOver",   "dB", -6,  12,   18,  3,   "%f", kOfHost },
    { kRange,        EParamKind::Linear, "GainChangeMax", "GainChangeMax", "dB", 0,   12,   12,  6,   "%f", kOfHost },
    { kAttack,       EParamKind::Linear, "GainAttack",    "GainA",         "ms", 1,   200,  199, 10,  "%f", kOfHost },
    { kRelease,      EParamKind::Linear, "GainRelease",   "GainR",         "ms", 10,  2000, 199, 100, "%f", kOfHost },
    { kLevelAttack,  EParamKind::Linear, "EnvAttack",     "EnvA",          "ms", 2,   200,  198, 20,  "%f", kOfHost },
    { kLevelRelease, EParamKind::Linear, "EnvRelease",    "EnvR",          "ms", 10,  1000, 99,  200, "%f", kOfHost },
};

namespace {
// Leaves the audio work to the analyzer: OnProcess only gives it, for each channel, pointers to
// the input, the reference and the output, and then runs it.
class CGainRiderFX final : public CBasicFX
{
public:
    CGainRiderFX(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
          m_Analyzer(m_ProcData, 20), m_Silence(size_t(lMaxFrames))
    {
        m_lNumKeys = lChannels;
        // At 48 kHz, 64 frames are about 1.3 ms.
        SetSubBlockSize(64); // a new gain is found this often
    }
    void Reset() override { m_Analyzer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        // Length and position are set before the analyzer runs, as it was built on m_ProcData.
        m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = 0; c < m_lNumInputs; ++c) {
            // The side chain follows the main inputs: in stereo, inputs 0 and 1 are paired with 2
            // and 3.
            float* const pReference = pInfo->m_ppInputs[m_lNumInputs + c]; // null: nothing is connected
            m_Analyzer.SetInput(c, pInfo->m_ppInputs[c]);
            // All unconnected channels read the same m_Silence, so nothing may write to it, and no
            // block may be longer than lMaxFrames.
            m_Analyzer.SetInputA(c, pReference ? pReference : m_Silence.data());
            m_Analyzer.SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_Analyzer.Process();
        return pInfo->m_lFrames;
    }

private:
    // Members are built in the order they are declared, and the analyzer's constructor takes
    // m_ProcData, so this one has to stay above it.
    CProcData m_ProcData;

public:
    // Public because the shell sets the range and times on it and reads the gain from it.
    CLoudnessAnalyzer m_Analyzer;

private:
    CAlignedBuffer<float> m_Silence;
};

class CGainRiderShell final : public CPlugInShell
{
public:
    CGainRiderShell() : CPlugInShell("Gain Rider", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(333), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "keeps a voice at the level of the music";
    }
    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // The outputs give the number of main channels, since the inputs may also hold the side
        // chain.
        m_pFX = std::make_unique<CGainRiderFX>(GetSampleRate(), NumOutputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        CLoudnessAnalyzer& analyzer = m_pFX->m_Analyzer;
        // The two time setters take attack and release together, so a change of one reads the
        // other from its controller. kGain has no case, because it is a display that OnIdle fills.
        switch (lIndex) {
        case kRange: analyzer.SetGainRange(fValue); break;
        case kAttack:
        case kRelease: analyzer.SetGainTimes(CtrlValue(kAttack), CtrlValue(kRelease)); break;
        case kLevelAttack:
        case kLevelRelease: analyzer.SetEnvelopeTimes(CtrlValue(kLevelAttack), CtrlValue(kLevelRelease)); break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Carries the present gain from the engine to the controller, the opposite way to the range
    // and times.
    void OnIdle() override { GetController(kGain)->SetValue(m_pFX->m_Analyzer.GetGainDb()); }

private:
    // Made by OnSetup; the methods above use it without a check, so OnSetup has to run first.
    std::unique_ptr<CGainRiderFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCGainRiderShell() { return new CGainRiderShell; }
