// Plug-ins to try the modelled spring with, and the filter that makes it twang
#include "effects/reverb/spring/SpringReverbFX.h"
#include "framework/PlugInShell.h"

template <class FX> class TSpringTestShell : public CPlugInShell
{
public:
    unsigned GetPeculiarities() const override // the twang spreads over all tones up to half the sample rate
    {
        return kIsDelay | kRemembersLoudness | kMeasuresInFrames;
    }
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    TSpringTestShell(char const* pName, char const* pShortName, long lID) : CPlugInShell(pName, pShortName, pName, 0)
    {
        SetPluginInfo(EPlugInID(lID), 0, s_pUnderDevelopmentPath, nullptr);
    }
    void SetUp(std::span<TParamRow const> params)
    {
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumOutputChannels());
        AddControllers(params);
        ResetAllControllersToDefaultValue();
    }
    std::unique_ptr<FX> m_pFX;
};

class CSchroederPhaseShell final : public TSpringTestShell<CSchroederPhaseFX>
{
    static constexpr TParamRow kParams[] = { { 1, EParamKind::Linear, "C", "C", "", -1, 1, 200, 0 } };

public:
    CSchroederPhaseShell() : TSpringTestShell("Zazede-Rez", "PS", 298) {}
    long GetNumControllers() const override { return 2; }
    long OnSetup() override
    {
        SetUp(kParams);
        return 0;
    }
    void EngineChange(long, float fValue) override { m_pFX->SetSkew(fValue); }
};

class CSpringReverbShell final : public TSpringTestShell<CSpringReverbFX>
{
    static constexpr TParamRow kParams[] = {
        // index kind             name                short      unit  min max  positions preset
        { 1,  EParamKind::Plain,  "Spring 1",         "Spring 1", "",   0,  0,   0,   0 },
        { 2,  EParamKind::Linear, "Delay FWD 1",      "Delay A",  "ms", 0,  200, 100, 100 },
        { 3,  EParamKind::Linear, "Delay FWD 2",      "Delay B",  "ms", 0,  200, 100, 100 },
        { 4,  EParamKind::Linear, "Twang FWD",        "Twang",    "",   -1, 1,   200, 0 },
        { 5,  EParamKind::Linear, "Delay BWD 1",      "Delay C",  "ms", 0,  200, 100, 100 },
        { 6,  EParamKind::Linear, "Delay BWD 2",      "Delay J",  "ms", 0,  200, 100, 100 },
        { 7,  EParamKind::Linear, "Twang BWD",        "Twang B",  "",   -1, 1,   200, 0 },
        { 8,  EParamKind::Linear, "Reflection Start", "Ref ST",   "",   -1, 1,   200, 0 },
        { 9,  EParamKind::Linear, "Reflection Mid",   "Ref Md",   "",   -1, 1,   200, 0 },
        { 10, EParamKind::Linear, "Reflection End",   "Ref Ed",   "",   -1, 1,   200, 0 },
    };

public:
    CSpringReverbShell() : TSpringTestShell("Spring Reverb", "Spring Reverb", 357) {}
    long GetNumControllers() const override { return 11; }
    long OnSetup() override
    {
        SetUp(kParams);
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        using FX = CSpringReverbFX;
        static constexpr FX::ECoefficient kOrder[] = { FX::kForward1,     FX::kForward2,   FX::kForwardTwang,
                                                       FX::kBackward1,    FX::kBackward2,  FX::kBackwardTwang,
                                                       FX::kReflectStart, FX::kReflectMid, FX::kReflectEnd };
        if (lIndex >= 2)
            m_pFX->SetCoefficient(kOrder[lIndex - 2], fValue);
    }
};

CPlugInShell* NewInstanceCSchroederPhaseShell() { return new CSchroederPhaseShell; }
CPlugInShell* NewInstanceCSpringReverbShell() { return new CSpringReverbShell; }
