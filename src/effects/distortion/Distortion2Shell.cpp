/*
 * Puts five distortions behind one set of parameters. Pre-gain, drive, tone and type go to the
 * engine one by one in EngineChange, while ControllerChange joins level, mix and loudness
 * compensation into one wet and one dry gain. Both use the engine without a check, so OnSetup has
 * to make it before a controller can deliver a value. The tube types are late by some frames, so a
 * change of type also announces a new delay.
 */
#include "dsp/Units.h"
#include "framework/Interpolator.h"
#include "effects/distortion/Distortion2FX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EDistortion2Param : int { kPreGain = 1, kDrive, kTone, kType, kLevel, kMix, kLevelCompensation, kNumParams };
} // namespace

using P = CDistortion2FX;

static constexpr int kFlags = CCTRLController::kFlagUnrestricted;
// The entries of the type menu carry the numbers of EType, which has a gap: the second amplifier
// is 5, not 4. The type needs softMute because SetType may only run while the sound is muted.
static constexpr TParamRow kParams[] = {
    // index              kind                name                       short         unit  min  max  positions preset format
    { kPreGain,           EParamKind::Linear, "Pre Gain",                "PrGain",     "dB", -10, 20,  60,  0 },
    { kDrive,             EParamKind::Linear, "Drive",                   "Drive",      "",   0,   1,   100, 0 },
    { kTone,              EParamKind::Linear, "Tone",                    "Tone",       "dB", -10, 10,  80,  0 },
    { kType,              EParamKind::Menu,   "Distortion Type",         "Dist Type",  "",   0,   0,   0,   0,   "%f", { .softMute = true, .menu = {
        { "Growl", P::kGrowl }, { "Bity", P::kBity }, { "Nasty", P::kNasty }, { "Class AB₁ soft", P::kTubesSoft }, { "Class AB₁ hard", P::kTubesHard } } } },
    { kLevel,             EParamKind::Linear, "Distortion Output Level", "Level",      "dB", -20, 20,  80,  0,   "%f", { .flags = kFlags } },
    { kMix,               EParamKind::Linear, "Mix",                     "Mix",        "%",  0,   100, 100, 100, "%f", { .flags = kFlags } },
    { kLevelCompensation, EParamKind::OnOff,  "Level Compensation",      "Level Comp", "",   0,   0,   0,   0,   "%f", { .flags = kFlags } },
};

namespace {
// The level that compensates each type's loudness, in dB, over the drive from 0 to 127
struct TTypeCompensation
{
    long m_lType;
    float m_aDrive[4], m_aLevel[4];
};
} // namespace
// Each row must fill four points. Where three describe the type, the last level is repeated at
// 128, which the drive, at most 127 here, never reaches.
static constexpr TTypeCompensation kCompensation[] = {
    { P::kGrowl,     { 0.0f, 63.0f, 127.0f, 128.0f }, { -5.1f, -5.0f, -4.8f,  -4.8f } },
    { P::kBity,      { 0.0f, 63.0f, 106.0f, 127.0f }, { -3.3f, -2.0f, -1.5f,  -2.6f } },
    { P::kNasty,     { 0.0f, 64.0f, 127.0f, 128.0f }, { -5.6f, -4.8f, -3.0f,  -3.0f } },
    { P::kTubesSoft, { 0.0f, 64.0f, 127.0f, 128.0f }, { -5.1f, -8.9f, -11.2f, -11.2f } },
    { P::kTubesHard, { 0.0f, 22.0f, 64.0f,  127.0f }, { -1.1f, -4.5f, -7.4f,  -12.1f } },
};

namespace {
class CDistortion2Shell final : public CPlugInShell
{
public:
    CDistortion2Shell() : CPlugInShell("Distortion II", "Dist II", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(228), kHasEditor, s_pDistortionPath, nullptr);
        m_pWhat = "distortion from growl to tube amp";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kTone, kType }; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override
    {
        // Follows the controller rather than m_lType, so the delay is already right when
        // ControlChange announces it. Before OnSetup there is no engine to ask, and the delay is
        // 0.
        return m_pFX && CtrlValue(kType) >= float(P::kTubesSoft) ? m_pFX->TubeLatency() : 0;
    }

    long OnSetup() override
    {
        // The engine has nodes and buffers for two channels only.
        if (NumOutputChannels() > 2)
            return kErrLayout;
        m_pFX = std::make_unique<CDistortion2FX>(GetSampleRate(), NumOutputChannels(), 512);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kType)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kPreGain: m_pFX->SetPreGain(fValue); break;
        case kDrive: m_pFX->SetDrive(fValue); break;
        case kTone: m_pFX->SetTone(fValue); break;
        case kType:
            m_lType = long(fValue);
            m_pFX->SetType(m_lType);
            break;
        }
    }
    // Works out both levels anew whichever controller has changed, since drive and type also move
    // the compensation. With a level of 20 dB, a mix of 25 % and no compensation, wet is 0.25 * 10
    // = 2.5 and dry is 0.75.
    void ControllerChange(CCTRLController*) override
    {
        float fDB = CtrlValue(kLevel);
        for (const auto& points : kCompensation)
            if (points.m_lType == m_lType && CtrlValue(kLevelCompensation) > 0.0f)
                fDB += CInterpolator::GetInterpolatedValue(points.m_aDrive, points.m_aLevel, 4,
                                                           127.0f * CtrlValue(kDrive));
        const float fMix = 0.01f * CtrlValue(kMix);
        m_pFX->SetLevels(fMix * GainFromDb(fDB), 1.0f - fMix);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CDistortion2FX> m_pFX;
    // Set together with the engine's type. ControllerChange picks the compensation by it, so the
    // level fits the type that the engine has, not a menu choice that is still on its way.
    long m_lType = P::kGrowl; // the one that is heard
};
} // namespace
}

CPlugInShell* NewInstanceCDistortion2Shell() { return new CDistortion2Shell; }
