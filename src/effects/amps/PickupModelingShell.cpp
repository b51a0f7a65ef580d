// Pickup modelling: the six strings of a guitar, each on a channel of its own, as a magnetic pickup hears them together
#include "dsp/models/EffectModels.h"
#include "framework/BasicFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
// Collects the strings into hops of 16 frames. After each whole hop the chosen model gets the last
// 266 frames and its answer is played during the next hop, which makes the delay of 16 frames.
class CPickupModelingFX final : public CBasicFX
{
public:
    static constexpr int kPickups = 8;
    static constexpr long kHop = 16; // frames that the models answer at a time

    CPickupModelingFX(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames)
    {
        for (int i = 0; i < kPickups; ++i) {
            // All models are made in advance, so SetModel has only an index to change.
            m_apModels[i] = VAVozivuzOvuzadov::CreatePickupModel(i);
            m_apModels[i]->Allocate();
            m_apModels[i]->Clear();
        }
    }

    void SetModel(int iPickup) { m_iModel = iPickup; } // 0 to 7; others: the strings are only added up
    long GetProcessDelay() override { return kHop; }
    void Reset() override
    {
        // The rows lie one after another in memory, so one fill clears them all. The 16 frames
        // after a reset are silent.
        std::fill_n(m_aaStrings[0], kHistory * kStrings, 0.0f);
        std::fill_n(m_aSound, kHop, 0.0f);
        m_lFill = 0;
    }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kStrings = 6, kHistory = 266; // kHistory: frames that a model looks at

    std::unique_ptr<VAVozivuzOvuzadov::IRealtimeModel> m_apModels[kPickups];
    int m_iModel = 0;
    // One row for each frame, oldest first, with the six strings side by side.
    float m_aaStrings[kHistory][kStrings] = {}; // the current hop is at the end
    float m_aSound[kHop] = {};                  // the models' answer to the last whole hop
    // Frames of the current hop so far, 0 to 15 between calls; a hop may span several calls.
    long m_lFill = 0;
};
} // namespace

long CPickupModelingFX::OnProcess(TProcessInfo* pInfo)
{
    for (long i = 0; i < pInfo->m_lFrames; ++i) {
        // Rows 250 to 265 take the new hop; the 250 before them are the past.
        float* const pStrings = m_aaStrings[kHistory - kHop + m_lFill];
        for (long s = 0; s < kStrings; ++s)
            pStrings[s] = pInfo->m_ppInputs[s][i];
        // Plays the answer to the previous hop, since the current one isn't complete yet. The
        // first two outputs get the same sound.
        for (long c = 0; c < m_lNumOutputs; ++c)
            pInfo->m_ppOutputs[c][i] = c < 2 ? m_aSound[m_lFill] : 0.0f;
        if (++m_lFill < kHop)
            continue;
        m_lFill = 0;
        if (m_iModel >= 0 && m_iModel < kPickups)
            std::copy_n(m_apModels[m_iModel]->Process(m_aaStrings[0], int(kHistory * kStrings)), kHop, m_aSound);
        else
            for (long k = 0; k < kHop; ++k) {
                // The sum comes from the hop just completed and goes through m_aSound too, so it
                // is delayed as much as the models.
                const float* const p = m_aaStrings[kHistory - kHop + k];
                m_aSound[k] = p[0] + p[1] + p[2] + p[3] + p[4] + p[5];
            }
        // Moves the newest 250 frames to the front. The last 16 rows keep old values until the
        // next hop overwrites them, before a model sees them.
        std::copy_n(m_aaStrings[kHop], (kHistory - kHop) * kStrings, m_aaStrings[0]);
    }
    return pInfo->m_lFrames;
}

static constexpr int kPickup = 2;
// The menu's order is the models' numbering. MixDown comes ninth, so its value of 8 is no model
// and selects the plain sum.
static constexpr TParamRow kParams[] = {
    { kPickup, EParamKind::Menu, "Detect Type", "D Type", "", 0, 0, 0, 1, "%f", { .flags = CCTRLController::kFlagTakenOver, .softMute = true,
        .menu = { { "Tele 01 Neck" }, { "Tele 02 Mid" }, { "Tele 03 Bridge" }, { "Blade 01 Neck" }, { "Blade 02 Neck_Mid" },
            { "Blade 03 Mid" }, { "Blade 04 Mid_Bridge" }, { "Blade 05 Bridge" }, { "MixDown" } } } },
};

namespace {
class CPickupModelingShell final : public CPlugInShell
{
public:
    CPickupModelingShell() : CPlugInShell("Vevoze Veradodi", "PickupModeling", "Vevoze Veradodi", 0)
    {
        SetPluginInfo(EPlugInID(368), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "gives a guitar with six outputs other pickups";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig const* kLayouts[] = { &kThrough61, nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kPickup + 1; }
    long GetProcessDelay() override { return CPickupModelingFX::kHop; }
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; } // the models are made for 44.1 kHz
    long OnSetup() override
    {
        // Has to come before the controllers get their defaults, because EngineChange uses m_pFX
        // without testing it.
        m_pFX = std::make_unique<CPickupModelingFX>(GetSampleRate(), NumOutputChannels(), 512);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The controller's number can be ignored, as kParams has a single row.
    void EngineChange(long, float fValue) override { m_pFX->SetModel(int(fValue)); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CPickupModelingFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCPickupModelingShell() { return new CPickupModelingShell; }
