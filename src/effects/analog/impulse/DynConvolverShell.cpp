// The library's rotor responses, moved by an LFO, to try them in a host
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/analog/impulse/DynIR.h"
#include "framework/BasicFX.h"
#include "framework/BundleTools.h"
#include "framework/PlugInShell.h"
#include <string>

inline namespace vxdsp {

namespace {
// Turns one input into one or two outputs. The LFO writes its wave into m_Places, OnProcess
// rescales it there to places on the cycle, and m_IR reads the same buffer as its modulation. The
// order of LFO, scaling and convolution must therefore hold within a block.
class CDynConvolverFX final : public CBasicFX
{
public:
    CDynConvolverFX(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
        : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames), m_Data(lMaxFrames, fFs, 1L),
          m_Places(size_t(lMaxFrames)), m_Lfo(m_Data, false), m_IR(m_Data, int(lOutputs), false)
    {
        m_Lfo.SetWave(CPolyLfo::kTriangle);
        m_Lfo.SetOutput(0, m_Places.data());
        m_IR.SetModulation(0, m_Places.data());
    }

    void Reset() override
    {
        m_Lfo.Reset();
        m_Lfo.Start();
        // After a reset the depth starts at its target and doesn't glide there from an older
        // value.
        m_Depth.JumpTo(m_fDepth);
        m_IR.Reset();
    }
    void TickleMemory() override { m_IR.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        m_Data.BeginBlock(pInfo->m_lFrames, m_lPosition);
        m_Lfo.Process();
        const TRamp depth = m_Depth.To(m_fDepth, pInfo->m_lFrames);
        // Turns a wave from -1 to 1 into places from 0 to the depth. With a depth of 0.5, -1
        // becomes 0.5 * 0.5 * 0 = 0 and 1 becomes 0.5 * 0.5 * 2 = 0.5, half of the cycle.
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            m_Places[i] = 0.5f * depth.At(i) * (m_Places[i] + 1.0f);
        m_IR.SetInput(0, pInfo->m_ppInputs[0]);
        for (long c = 0; c < m_lNumOutputs; ++c)
            m_IR.SetOutput(c, pInfo->m_ppOutputs[c]);
        m_IR.Process();
        return pInfo->m_lFrames;
    }
    // Only stores the target; OnProcess glides to it over the following frames, so that the places
    // don't jump.
    void SetDepth(float fDepth) { m_fDepth = fDepth; }
    CPolyLfo& Lfo() { return m_Lfo; }
    CDynIR& IR() { return m_IR; }

private:
    // m_Lfo and m_IR are constructed with m_Data and then get the address of m_Places, so both
    // stay declared ahead of them.
    CProcData m_Data;
    CAlignedBuffer<float> m_Places;
    CPolyLfo m_Lfo;
    CDynIR m_IR;
    float m_fDepth = 0.0f;
    CGlide m_Depth{ CGlide::Frames(20.0f, m_fFs) };
};

// Numbering starts at 1, so kNumParams is 5 and also counts index 0, which has no row here.
enum EDynConvolverParam : int { kSpeed = 1, kDepth, kIRMode, kAngle, kNumParams };
} // namespace

// kIRMode is absent because its menu depends on the files in the bundle; OnSetup adds it.
static constexpr TParamRow kParams[] = {
    // index   kind                 name     short    unit  min max  steps default
    { kSpeed,  EParamKind::Linear,  "Speed", "Speed", "Hz", 0,  10,  1000, 1 },
    { kDepth,  EParamKind::Linear,  "Depth", "Depth", "%",  0,  100, 400,  0 },
    { kAngle,  EParamKind::Linear,  "Angle", "Angle", "",   0,  360, 360,  0 },
};

namespace {
class CDynConvolverShell final : public CPlugInShell
{
public:
    CDynConvolverShell() : CPlugInShell("IR Leslie", "IRL", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(232), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "rotary speaker, as recorded";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kMono = { 3, 1, { kBusMono }, 1, { kBusMono } },
                                   kStereo = { 7, 1, { kBusMono }, 1, { kBusStereo } };
        // The null ends the list. All of it is static because the caller receives pointers to it.
        static constexpr tIOConfig const* kList[] = { &kMono, &kStereo, nullptr };
        return kList;
    }
    long OnSetup() override;
    void ControlChange(long lIndex) override
    {
        // The number of the menu entry serves as the number of the source, since OnSetup adds a
        // file and its name in the same pass. Without files, entry 0 finds no source and nothing
        // is loaded.
        if (lIndex == kIRMode)
            m_pFX->IR().SelectIR(int(CtrlValue(kIRMode))); // here, because the file has to be read first
    }
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    long GetNumControllers() const override { return kNumParams; }

private:
    std::unique_ptr<CDynConvolverFX> m_pFX;
    std::vector<std::string> m_vNames;
};
} // namespace

long CDynConvolverShell::OnSetup()
{
    // Comes before the controllers, because ControlChange and EngineChange use m_pFX without a
    // test for null.
    m_pFX = std::make_unique<CDynConvolverFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this,
                                              GetMaxFrames());
    m_vNames.clear();
    const auto pURLs = KolxAdopt(KolxBundleCopyResourceURLs(GetCurrentBundle(), "pdIR"));
    for (long i = 0; pURLs && i < pURLs->Count(); ++i) {
        const CFileRef file(KolxCast<__KolxURL>(pURLs->At(i)));
        m_pFX->IR().AddIR(file, 1.0f);
        m_vNames.emplace_back(KolxStringUTF8(KolxAdopt(file.CopyFileNameWithoutExtension()).Get()));
    }
    if (m_vNames.empty())
        m_vNames.emplace_back("n/a");
    std::vector<TParamEntry> vEntries;
    // This needs a loop of its own: the entries point into the strings, and a growing m_vNames
    // could move them.
    for (const std::string& sName : m_vNames)
        vEntries.push_back({ sName.c_str() });

    AddControllers(kParams);
    const TParamRow modes[] = {
        { kIRMode, EParamKind::Menu, "IR Mode", "IRM", "", 0, 0, 0, 0, "%f", { .sharedMenu = vEntries } }
    };
    AddControllers(modes);
    ResetAllControllersToDefaultValue();
    return 0;
}

void CDynConvolverShell::EngineChange(long lIndex, float fValue)
{
    // Percent and degrees become fractions here: 50 gives a depth of 0.5, and an angle of 90 gives
    // 0.25 turns. kIRMode has no case, as ControlChange handles it.
    switch (lIndex) {
    case kSpeed: m_pFX->Lfo().SetRate(fValue); break;
    case kDepth: m_pFX->SetDepth(0.01f * fValue); break;
    case kAngle: m_pFX->IR().SetAngleOffset(fValue / 360.0f); break;
    }
}
}

CPlugInShell* NewInstanceCDynConvolverShell() { return new CDynConvolverShell; }
