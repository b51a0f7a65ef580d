#include "analysis/services/vocal/VocalEngine.h"
#include "effects/EffectProperties.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/MusicalContext.h"
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;
using E = CZaziVedFX;

namespace {
// Settings store these numbers; there is room for more up to 62
enum EVocalParam : int {
    kMode = 1,
    kRange,
    kDistribution = 5,
    kBrilliance = 21,
    kBalance,
    kDensity,
    kStages = 42,
    kNumParams = 191
};
} // namespace

static constexpr int kOwn = C::kFlagTakenOver, kFree = C::kFlagUnrestricted, kSwitch = C::kFlagSwitch | kFree;

// clang-format off
static constexpr TParamRow kParams[] = {
    // index         kind                name                    short name          unit  min    max   positions preset
    { kMode,         EParamKind::Menu,   "Mode",                 "Mode,",            "",    0.0f, 0.0f,   0, 0.0f, "%f",
      { .flags = kOwn, .menu = { { "Original" }, { "Capture" }, { "Analyze" }, { "Apply" } } } },
    { kRange,        EParamKind::Menu,   "Analyze Range",        "A Range,",         "",    0.0f, 0.0f,   0, 0.0f, "%f",
      { .flags = kOwn | kFree, .menu = { { "full range" }, { "optimized 10s" }, { "optimized 20s" }, { "optimized 30s" },
                                         { "optimized 40s" }, { "optimized 50s" } } } },
    { kDistribution, EParamKind::OnOff,  "Dynamic Distribution", "DynDistr,",        "",    0.0f, 1.0f,   1, 0.0f, "%f",
      { .flags = kOwn | kSwitch } },
    { kBrilliance,   EParamKind::Linear, "Brilliance",           "Brilliance",       "",   -1.0f, 1.0f, 200, 0.0f },
    { kBalance,      EParamKind::Linear, "Spectral Balance",     "Spectral Balance", "",   -1.0f, 1.0f, 200, 0.0f },
    { kDensity,      EParamKind::Linear, "Density",              "Density",          "dB", -6.0f, 6.0f, 120, 0.0f },
    { kStages,       EParamKind::OnOff,  "EQ1",                  "EQ1",              "",    0.0f, 1.0f,   1, 1.0f, "%f", { .flags = kSwitch } },
    { kStages + 1,   EParamKind::OnOff,  "MatchEQ",              "MatchEQ",          "",    0.0f, 1.0f,   1, 1.0f, "%f", { .flags = kSwitch } },
    { kStages + 2,   EParamKind::OnOff,  "Comp1",                "Comp1",            "",    0.0f, 1.0f,   1, 1.0f, "%f", { .flags = kSwitch } },
    { kStages + 3,   EParamKind::OnOff,  "Comp2",                "Comp2",            "",    0.0f, 1.0f,   1, 1.0f, "%f", { .flags = kSwitch } },
    { kStages + 4,   EParamKind::OnOff,  "Normalizer",           "Normalizer",       "",    0.0f, 1.0f,   1, 0.0f, "%f", { .flags = kSwitch } },
};
// clang-format on

namespace {
// The mode leads through the work: "Capture" records the voice while the song plays; "Analyze" waits for OnIdle, which
// analyses it and changes to "Apply". An analysis lasts seconds, so it is never done where the mode changes, which may
// be the audio thread.
class CZaziVedShell final : public CPlugInShell
{
public:
    CZaziVedShell() : CPlugInShell("ZaziVed", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(372), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "automatic equalizer and compressor for vocals";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Loading doesn't continue a capture
    bool ComesBackOtherwise(long lIndex) const override { return lIndex == kMode; }
    long GetProcessDelay() override { return m_pFX && Mode() == E::kApply ? m_pFX->GetDelay() : 0; }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnReset() override { m_pFX->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->SetPlaying(CMusicalContext(pInfo->m_lPosition, pInfo->m_lFrames, m_fSampleRate).bPlaying);
        m_pFX->Process(pInfo);
    }
    void OnIdle() override;
    // Settings of the processors have numbers without being parameters
    void SetParameterFloatingValue(long lID, float fValue) override
    {
        constexpr long kFirst = 164;
        if (lID < kFirst || lID >= kNumParams || !m_pFX)
            return CPlugInShell::SetParameterFloatingValue(lID, fValue);
        PassOnChoices();
        m_pFX->SetInternalPD(int(lID), fValue);
        if (lID == E::kReferenceId && m_pFX->HasCapture()) // other settings are heard at once
            m_bStale = true;
    }

    long OnGetSettings(void* pBuffer) override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;

private:
    static constexpr int kGraphPoints = 800;
    using enum ZaziVed::EProperty;

    // Each parameter in order; the tape takes the place of parameters that don't exist
    struct TSetting
    {
        tSetHeader m_Header;
        float m_afValues[kNumParams - 1];
    };
    static constexpr size_t kTapePlace = 62;
    static_assert(sizeof(TSetting) == 784 && kTapePlace + E::kTapeLength <= kNumParams - 1);

    E::EMode Mode() const { return E::EMode(long(CtrlValue(kMode))); }
    void SetMode(E::EMode eMode) { SetParam(kMode, float(eMode)); }
    void PassOnChoices();
    void AnalyzeAndApply();
    void AnalyzeIfDue();
    void TellProperty(long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); }

    std::unique_ptr<CZaziVedFX> m_pFX;
    TShared<bool> m_bStale{ false };        // the analysis was made with other stages or another range
    TShared<bool> m_bTiltMoved{ false };    // in the engine, from which editors get the new curve
    TShared<unsigned> m_uChosenStages{ 0 }; // as bits: switched since the last PassOnChoices
};
} // namespace

long CZaziVedShell::OnSetup()
{
    m_pFX = std::make_unique<CZaziVedFX>(GetSampleRate(), NumOutputChannels(), E::kMaxFrames, 3, kGraphPoints);
    AddControllers(kParams);
    ResetAllControllersToDefaultValue();
    m_bStale = false;
    return 0;
}

void CZaziVedShell::ControlChange(long lIndex)
{
    switch (lIndex) {
    case kMode:
        m_pFX->Begin(Mode());
        SetProcessDelayChanged();
        break;
    case kRange: m_bStale = true; break;
    case kBrilliance:
    case kBalance:
    case kDensity: TellProperty(kTiltToo); break;
    default:
        if (lIndex >= kStages && lIndex < kStages + long(E::kNumStages)) {
            m_uChosenStages |= 1u << (lIndex - kStages);
            m_bStale = true;
        }
    }
}

void CZaziVedShell::EngineChange(long lIndex, float fValue)
{
    if (lIndex == kMode)
        m_pFX->SetMode(Mode());
    else if (lIndex == kBalance) {
        m_pFX->SetMacro(E::kBalance, fValue);
        m_bTiltMoved = true;
    }
}

// Passes the chosen range and stages on to the engine, on the thread that analyses
void CZaziVedShell::PassOnChoices()
{
    m_pFX->SetRange(long(CtrlValue(kRange)));
    const unsigned uStages = m_uChosenStages.Exchange(0);
    for (int s = 0; s < E::kNumStages; ++s)
        if (uStages >> s & 1)
            m_pFX->SetStage(E::EStage(s), CtrlValue(kStages + s) > 0.0f);
}

void CZaziVedShell::AnalyzeAndApply()
{
    PassOnChoices();
    if (!m_pFX->Analyze()) {
        // An older analysis stays, with the stages that it was made for
        for (int s = 0; s < E::kNumStages && m_pFX->HasAnalysis(); ++s)
            SetParam(kStages + s, m_pFX->IsHeard(E::EStage(s)) ? 1.0f : 0.0f);
        m_bStale = false;
        return SetMode(E::kOriginal);
    }
    for (const int i : { kBrilliance, kBalance, kDensity })
        SetParam(i, 0.0f);
    SetMode(E::kApply);
}

void CZaziVedShell::AnalyzeIfDue()
{
    const bool bStale = m_bStale.Take();
    if (Mode() == E::kAnalyze || (Mode() == E::kApply && !m_pFX->HasAnalysis()) ||
        (bStale && (m_pFX->HasAnalysis() || m_pFX->HasCapture())))
        AnalyzeAndApply();
}

void CZaziVedShell::OnIdle()
{
    if (Mode() == E::kCapture)
        TellProperty(kOverview);
    if (m_bTiltMoved.Take())
        TellProperty(kTiltToo);
    AnalyzeIfDue();
}

long CZaziVedShell::OnGetSettings(void* pBuffer)
{
    if (!pBuffer)
        return sizeof(TSetting);
    if (m_pFX && m_pFX->HasCapture())
        AnalyzeIfDue(); // otherwise the latest choices would be missing in the setting
    TSetting setting = { NewSetting(kNumParams - 1).Header(), {} };
    for (int i = 1; i < kNumParams; ++i)
        setting.m_afValues[i - 1] = CtrlValue(i);
    // The capture isn't stored: only an analysis that is applied can go on
    const bool bApplies = Mode() == E::kApply && m_pFX && m_pFX->HasAnalysis();
    setting.m_afValues[kMode - 1] = bApplies ? float(E::kApply) : float(E::kOriginal);
    if (bApplies) {
        const E::TTape aTape = m_pFX->GetTape();
        std::copy(aTape.begin(), aTape.end(), setting.m_afValues + kTapePlace);
        for (int s = 0; s < E::kNumStages; ++s) // the tape was made for these; without a capture they can't change
            setting.m_afValues[kStages + s - 1] = m_pFX->IsHeard(E::EStage(s)) ? 1.0f : 0.0f;
    }
    std::memcpy(pBuffer, &setting, sizeof setting);
    return sizeof setting;
}

bool CZaziVedShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    if (lSize < long(sizeof(TSetting)) || !CheckCompatibility(ReadSetHeader(pBlob)))
        return false;
    TSetting setting;
    std::memcpy(&setting, pBlob, sizeof setting);
    for (int i = 1; i < kNumParams; ++i)
        if (GetController(i))
            SetParam(i, setting.m_afValues[i - 1], C::kModeLoad);
    if (setting.m_afValues[kMode - 1] == float(E::kApply) && m_pFX) {
        E::TTape aTape;
        std::copy_n(setting.m_afValues + kTapePlace, aTape.size(), aTape.begin());
        PassOnChoices();
        m_pFX->RestoreTape(aTape);
        SetProcessDelayChanged();
    } else if (m_pFX) {
        m_pFX->ForgetAnalysis(); // it was made for other stages
    }
    m_bStale = false;
    return true;
}

void const* CZaziVedShell::GetPropertyInfo(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    return lMain >= kOverview && lMain < kCaptureFile
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CPlugInShell::GetPropertyInfo(pID);
}

void const* CZaziVedShell::OnGetProperty(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    if (lMain < kOverview || lMain >= kCaptureFile || !m_pFX)
        return CPlugInShell::OnGetProperty(pID);
    float const* const pPoints = m_pFX->GetGraphData(lMain == kOverview ? E::kOverview : E::kTiltCurve);
    const auto graph = KolxAdopt(__KolxDictionary::CreateMutable());
    graph->Set("y", KolxAdopt(__KolxData::Create(pPoints, 4 * kGraphPoints)).Get());
    return KolxLendRef(graph);
}

void CZaziVedShell::SetProperty(void const* pID, void const* pValue)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kCaptureFile || !m_pFX)
        return CPlugInShell::SetProperty(pID, pValue);
    __KolxString const* const pText = KolxCast<__KolxString>(pValue);
    if (CFileRef file; pText && file.SetFromURLString(pText->Text())) {
        m_pFX->LoadCapture(file);
        AnalyzeAndApply();
    }
}
}

CPlugInShell* NewInstanceCZaziVedShell() { return new CZaziVedShell; }
