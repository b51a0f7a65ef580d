// Plug-ins to try the modelled spring with, and the filter that makes it twang
#include "effects/reverb/spring/SpringReverbFX.h"
#include "framework/PlugInShell.h"

// Wraps two effects as plug-ins for the host framework. The template owns one effect and forwards
// audio, reset and delay queries to it. Each shell adds a table of parameters and turns a changed
// parameter into a setter call on the effect. OnSetup has to come first, because it creates the
// effect that audio and parameter changes use.
inline namespace vxdsp {

namespace {
template <class FX> class TSpringTestShell : public CPlugInShell
{
public:
    unsigned GetPeculiarities() const override // the twang spreads over all tones up to Nyquist
    {
        return kIsDelay | kRemembersLoudness | kMeasuresInFrames;
    }
    // Can be asked before OnSetup, and answers 0 until the effect exists.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void ControllerChange(CCTRLController*) override { SetRegionGate(m_pFX->RegionGate()); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    TSpringTestShell(char const* pName, char const* pShortName, long lID) : CPlugInShell(pName, pShortName, pName, 0)
    {
        SetPluginInfo(EPlugInID(lID), 0, s_pUnderDevelopmentPath, nullptr);
    }
    // The effect is made before the controllers, so that it is already there if setting the
    // defaults calls EngineChange.
    void SetUp(std::span<TParamRow const> params)
    {
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumOutputChannels());
        AddControllers(params);
        ResetAllControllersToDefaultValue();
    }
    // Null until SetUp; a second SetUp replaces the effect and its state.
    std::unique_ptr<FX> m_pFX;
};

class CSchroederPhaseShell final : public TSpringTestShell<CSchroederPhaseFX>
{
    // Indices begin at 1, so kNumParams is 2 for a single parameter and GetNumControllers counts
    // index 0 as well.
    enum EParam : int { kSkew = 1, kNumParams };
    static constexpr TParamRow kParams[] = { { kSkew, EParamKind::Linear, "C", "C", "", -1, 1, 200, 0 } };

public:
    CSchroederPhaseShell() : TSpringTestShell("Zazede-Rez", "PS", 298)
    {
        m_pWhat = "the twang of a spring, without the reverb";
    }
    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        SetUp(kParams);
        return 0;
    }
    // The index can be ignored, as the table has just one parameter.
    void EngineChange(long, float fValue) override { m_pFX->SetSkew(fValue); }
};

class CSpringReverbShell final : public TSpringTestShell<CSpringReverbFX>
{
    // From kForward1 on, the order has to match kOrder in EngineChange, which finds the
    // coefficient by subtraction.
    enum EParam : int {
        kSpringTitle = 1, kForward1, kForward2, kForwardTwang, kBackward1, kBackward2, kBackwardTwang,
        kReflectStart, kReflectMid, kReflectEnd, kNumParams
    };
    static constexpr TParamRow kParams[] = {
        // index kind             name                short      unit  min max  positions preset
        { kSpringTitle,   EParamKind::Plain,  "Spring 1",         "Spring 1", "",   0,  0,   0,   0 },
        { kForward1,      EParamKind::Linear, "Delay FWD 1",      "Delay A",  "ms", 0,  200, 100, 100 },
        { kForward2,      EParamKind::Linear, "Delay FWD 2",      "Delay B",  "ms", 0,  200, 100, 100 },
        { kForwardTwang,  EParamKind::Linear, "Twang FWD",        "Twang",    "",   -1, 1,   200, 0 },
        { kBackward1,     EParamKind::Linear, "Delay BWD 1",      "Delay C",  "ms", 0,  200, 100, 100 },
        { kBackward2,     EParamKind::Linear, "Delay BWD 2",      "Delay J",  "ms", 0,  200, 100, 100 },
        { kBackwardTwang, EParamKind::Linear, "Twang BWD",        "Twang B",  "",   -1, 1,   200, 0 },
        { kReflectStart,  EParamKind::Linear, "Reflection Start", "Ref ST",   "",   -1, 1,   200, 0 },
        { kReflectMid,    EParamKind::Linear, "Reflection Mid",   "Ref Md",   "",   -1, 1,   200, 0 },
        { kReflectEnd,    EParamKind::Linear, "Reflection End",   "Ref Ed",   "",   -1, 1,   200, 0 },
    };

public:
    CSpringReverbShell() : TSpringTestShell("Spring Reverb", "Spring Reverb", 357)
    {
        m_pWhat = "spring reverb, as in guitar amps";
    }
    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        SetUp(kParams);
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        using FX = CSpringReverbFX;
        // Entry 0 belongs to kForward1, which is index 2. For example kBackwardTwang is index 7,
        // and 7 - 2 = 5 picks FX::kBackwardTwang. A parameter put in the middle of EParam needs
        // its entry at the same place here.
        static constexpr FX::ECoefficient kOrder[] = { FX::kForward1,     FX::kForward2,   FX::kForwardTwang,
                                                       FX::kBackward1,    FX::kBackward2,  FX::kBackwardTwang,
                                                       FX::kReflectStart, FX::kReflectMid, FX::kReflectEnd };
        // The title row has index 1 and no coefficient; without this test it would read
        // kOrder[-1].
        if (lIndex >= kForward1)
            m_pFX->SetCoefficient(kOrder[lIndex - kForward1], fValue);
    }
};
} // namespace
}

// The caller gets a new shell whose effect doesn't exist until OnSetup has run.
CPlugInShell* NewInstanceCSchroederPhaseShell() { return new CSchroederPhaseShell; }
CPlugInShell* NewInstanceCSpringReverbShell() { return new CSpringReverbShell; }
