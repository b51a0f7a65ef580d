// Pedals and amplifiers as models
#include "dsp/HalfRateWrapperFX.h"
#include "dsp/Units.h"
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/glide/Glide.h"
#include "effects/mastering/ModelEngine.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The model starts at index 2, and kNumParams comes to 6, which GetNumControllers reports as the
// count.
enum EProfilingParam : int { kModel = 2, kLevelIn, kLevelOut, kMix, kNumParams };
} // namespace
// Both ends are included, which makes 26 models, as many as kProfiles has entries. A new model
// needs a change in both places.
static constexpr int kFirstModel = 24, kLastModel = 49;

// The order matters, because the position in this menu is added to kFirstModel: the entry at
// position 3 plays model 27.
static constexpr TParamEntry kProfiles[] = {
    { "FuzzFace" }, { "Argonaut" }, { "BelleEpoch" }, { "DS1" }, { "DiezelVH4Ch2" }, { "DiezelVH4Ch3" }, { "DiezelVH4Ch4" },
    { "DoverDrive" }, { "DukeOfTone" }, { "FenderPrinceton" }, { "FenderVibratoChamp" }, { "FuzzFactory" }, { "KlonClone" },
    { "Muff" }, { "MultiFuzz" }, { "Octavix" }, { "RAT" }, { "Tchula" }, { "TS808" }, { "TwoRockTCSM57" },
    { "TwoRockCrystalSM57" }, { "VoxAC4SM57" }, { "WamplerTaunus" }, { "KellowCompressor" }, { "XoticACRC" }, { "Zendrive" },
};
// The menu has preset 1, which stands for model 25. The levels have 780 positions over 78 dB, so a
// step is 0.1 dB.
static constexpr TParamRow kParams[] = {
    // index     kind                name         short      unit  min  max  positions preset format
    { kModel,    EParamKind::Menu,   "Model",     "Model",   "",   0,   0,   0,        1,     "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kProfiles } },
    { kLevelIn,  EParamKind::Linear, "Level In",  "Lvl In",  "dB", -60, 18,  780,      0,     "#3.1f" },
    { kLevelOut, EParamKind::Linear, "Level Out", "Lvl Out", "dB", -60, 18,  780,      0,     "#3.1f" },
    { kMix,      EParamKind::Linear, "Mix",       "Mix",     "%",  0,   100, 100,      100,   "#3.0f" },
};

namespace {
// A model with its levels; the dry share is delayed like the model's output
class CAnalogModelingProfilingFX final : public CBasicFX
{
public:
    CAnalogModelingProfilingFX(float fFs, long lChannels)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Engine(m_ProcData, lChannels, 300.0f, ModelsFromTo(kFirstModel, kLastModel))
    {
        for (CGlide* p : { &m_Input, &m_Output, &m_Mix })
            p->SetLength(CGlide::Frames(20.0f, fFs));
        // The dry delay needs the latency of the engine, so the channels can only be made once the
        // engine exists.
        for (long c = 0; c < lChannels; ++c) {
            m_vpChannels.push_back(std::make_unique<TChannel>(m_ProcData, m_Engine.GetLatency()));
            m_vpChannels.back()->m_Dry.SetDelay(m_Engine.GetLatency());
        }
    }
    CModelEngine& Engine() { return m_Engine; }
    void SetLevels(float fInput, float fOutput, float fMix)
    {
        m_Input.Set(fInput);
        m_Output.Set(fOutput);
        m_Mix.Set(fMix);
    }

    long GetProcessDelay() override { return m_Engine.GetLatency(); }
    void Reset() override
    {
        for (CGlide* p : { &m_Input, &m_Output, &m_Mix })
            p->Jump();
        for (const auto& p : m_vpChannels) {
            p->m_Dry.Reset();
            p->m_Guard.Reset();
        }
        m_Engine.Reset();
    }
    // The dry signal is stored before the input level is applied, so Level In changes only what
    // the model hears. Level Out comes after the mix and scales both shares.
    long OnProcess(TProcessInfo* pInfo) override
    {
        const long n = pInfo->m_lFrames;
        m_ProcData.BeginBlock(n, pInfo->m_lPosition);
        const TRamp input = m_Input.Next(n), output = m_Output.Next(n), mix = m_Mix.Next(n);
        // There is room for two channels, so the effect must not be made for more.
        float *apWork[2], *apDry[2];
        for (size_t c = 0; c < m_vpChannels.size(); ++c) {
            apWork[c] = m_vpChannels[c]->m_aWork;
            apDry[c] = m_vpChannels[c]->m_aDry;
            // This loop reads the inputs of all channels before the next one writes an output, so
            // input and output may share their buffers.
            m_vpChannels[c]->m_Dry.Write(pInfo->m_ppInputs[c], n);
            m_vpChannels[c]->m_Dry.ReadWritten(apDry[c], n);
            input.Scale(pInfo->m_ppInputs[c], apWork[c], n);
        }
        m_Engine.Process(apWork, apWork, n);
        bool bTripped = false;
        for (size_t c = 0; c < m_vpChannels.size(); ++c) {
            float* const pOut = pInfo->m_ppOutputs[c];
            mix.Mix(apDry[c], apWork[c], pOut, n);
            output.Scale(pOut, pOut, n);
            m_vpChannels[c]->m_Guard.SetInput(0, pOut);
            m_vpChannels[c]->m_Guard.Process();
            bTripped = bTripped || m_vpChannels[c]->m_Guard.IsTripped();
        }
        // One tripped channel resets the whole effect, so that the model, the dry delays and the
        // guards start again together. It waits until the loop has finished the other channels.
        if (bTripped)
            Reset();
        return n;
    }

private:
    // The work buffers have this size, and the base class and m_ProcData get the same limit.
    // OnProcess relies on blocks that are no longer.
    static constexpr long kMaxFrames = 512;
    struct TChannel
    {
        TChannel(CProcData& procData, long lLatency) : m_Dry(lLatency, 1), m_Guard(procData) {}
        CFadingDelay m_Dry;
        CBoundGuard m_Guard;
        float m_aWork[kMaxFrames], m_aDry[kMaxFrames];
    };

    // Must stay in front of m_Engine, which is built with it.
    CProcData m_ProcData;
    CModelEngine m_Engine;
    std::vector<std::unique_ptr<TChannel>> m_vpChannels;
    CGlide m_Input, m_Output, m_Mix;
};

// Plays the effect directly up to 96000 Hz and through a half-rate wrapper above that; FX picks
// the one to call. Levels go straight to the effect, while a new model is only noted in
// ControlChange and chosen later in OnCatchUp.
class CAnalogModelingProfilingShell final : public CPlugInShell
{
public:
    CAnalogModelingProfilingShell() : CPlugInShell("AnalogModelingProfiling", "Profiling", "AnalogModeling", 0)
    {
        SetPluginInfo(EPlugInID(370), 0, s_pDistortionPath, nullptr);
        m_pWhat = "guitar pedals and amps, as measured";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kModel }; }

    long OnSetup() override
    {
        const float fFs = GetSampleRate();
        // At 192000 Hz the models run at 96000 Hz, but at exactly 96000 Hz there is no wrapper.
        const bool bHalf = fFs > 96000.0f;
        // The wrapper holds a plain pointer to the effect, so it has to go before the next line
        // replaces the effect.
        m_pWrapper = nullptr;
        m_pFX = std::make_unique<CAnalogModelingProfilingFX>(bHalf ? 0.5f * fFs : fFs, NumOutputChannels());
        if (bHalf)
            m_pWrapper = std::make_unique<CHalfRateWrapperFX>(fFs, m_pFX.get(), nullptr, 0.175f * fFs, 2048);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        CatchUp();
        return 0;
    }
    // Before OnSetup there is no effect to ask, and the delay is 0.
    long GetProcessDelay() override { return m_pFX ? FX().GetProcessDelay() : 0; }
    void ControlChange(long lIndex) override
    {
        if (lIndex == kModel)
            m_bModelChanged = true;
    }
    void ControllerChange(C*) override
    {
        // The mix turns from percent into a share, so 50 becomes 0.5.
        m_pFX->SetLevels(GainFromDb(CtrlValue(kLevelIn)), GainFromDb(CtrlValue(kLevelOut)), 0.01f * CtrlValue(kMix));
    }
    void OnExecute(TProcessInfo* pInfo) override { FX().Process(pInfo); }
    void OnReset() override { FX().Reset(); }
    void OnCatchUp() override // the audio thread must not make or free models
    {
        // The flag is cleared before the menu is read. A change that arrives in between sets it
        // again, and the next call takes it.
        if (m_bModelChanged.Exchange(false))
            m_pFX->Engine().Choose(kFirstModel + int(CtrlValue(kModel)));
        // Called even without a new choice, since replaced models still have to be freed.
        m_pFX->Engine().Idle();
    }

private:
    // Without a wrapper this needs m_pFX, so it may only be called after OnSetup.
    CBasicFX& FX() { return m_pWrapper ? static_cast<CBasicFX&>(*m_pWrapper) : *m_pFX; }

    std::unique_ptr<CAnalogModelingProfilingFX> m_pFX;
    // Declared behind the effect, so it is destroyed first and its pointer doesn't outlive its
    // target.
    std::unique_ptr<CHalfRateWrapperFX> m_pWrapper;
    // Starts as true, so the first OnCatchUp chooses a model even if nobody has touched the menu.
    TShared<bool> m_bModelChanged{ true };
};
} // namespace
}

CPlugInShell* NewInstanceCAnalogModelingProfilingShell() { return new CAnalogModelingProfilingShell; }
