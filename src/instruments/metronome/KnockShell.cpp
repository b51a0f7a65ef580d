#include "dsp/Units.h"
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"
#include "instruments/metronome/Knock.h"
#include "params/LinkRules.h"
#include "platform/SystemServices.h"
#include <cstring>

using C = CCTRLController;

namespace {
enum EKnockParam : int {
    kLevel = 1, kLevelViaVel, kSemitone, kDetune, kTonality, kDamp, kMode, kMinLevel, kNumParams,
    kNumReported = 15                                   // the number of parameters that hosts know
};
} // namespace

static constexpr int kModulated = C::kFlagPlayed; // knobs that people turn while playing

static constexpr TParamRow kParams[] = {
    // index        kind                   name             short      unit      min     max  positions preset format
    { kLevel,       EParamKind::TwoLinear, "Level",         "Level",   "dB",    -84.0f, 12.0f, 84,      0.0f, "%f", { .flags = kModulated, .breakValue = -12.0f, .breakPosition = 36 } },
    // 1 - the lowest level's share of the highest: how old projects know it
    { kLevelViaVel, EParamKind::Linear,    "Level Via Vel", "LvlVel",  "",        0.0f,  1.0f, 100,     1.0f, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } },
    { kSemitone,    EParamKind::Linear,    "Semitone",      "Semi",    " semi", -48.0f, 48.0f, 96,      0.0f, "%f", { .flags = kModulated } },
    { kDetune,      EParamKind::Linear,    "Detune",        "Detune",  " cent", -50.0f, 50.0f, 100,     0.0f, "%f", { .flags = kModulated } },
    { kTonality,    EParamKind::Linear,    "Tonality",      "Tonal",   "",        0.0f,  1.0f, 100,     0.5f, "%f", { .flags = kModulated } },
    { kDamp,        EParamKind::Linear,    "NoteOff Damp",  "Damp",    "",        0.0f,  1.0f, 100,     0.0f, "%f", { .flags = kModulated } },
    { kMode,        EParamKind::Menu,      "Mode",          "Mode",    "",        0.0f,  0.0f, 0,       1.0f, "%f", { .menu = { { "mono" }, { "poly" } } } },
    { kMinLevel,    EParamKind::TwoLinear, "Level Min Vel", "LvlMinV", "dB",    -84.0f, 12.0f, 84,      0.0f, "%f", { .flags = kModulated, .breakValue = -12.0f, .breakPosition = 36 } },
};

// A setting has its own order of values, and its header counts more values than it holds
static constexpr long kSettingSize = 64, kNumSlots = 10;
static constexpr int kSlots[kNumSlots] = { 0,     kLevel,    kLevelViaVel, 0,     kTonality,
                                           kMode, kSemitone, kDetune,      kDamp, kMinLevel };

namespace {
class CKnockShell final : public CPlugInShell
{
public:
    CKnockShell() : CPlugInShell("Tocsin", "Tocsin", nullptr, 0), m_Activity(this)
    {
        SetPluginInfo(EPlugInID(158), kInstrument | kHasEditor, s_pUtilityPath, nullptr);
        m_pWhat = "metronome click";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoOut; }
    long GetNumControllers() const override { return kNumReported; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kSemitone, kTonality }; }

    long OnSetup() override
    {
        m_pSynth = std::make_unique<CKnock>(GetSampleRate(), NumOutputChannels(), this, 512, CKnockBackplane::kVoices);
        m_Activity.Define(0, "TocsinActivity", 0.0, 1.0, 0.0, kSyncMaximum);
        m_pSynth->Backplane().SetActivity(&m_Activity);
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kMinLevel, kLevel, true, 0));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kLevel || lIndex == kMinLevel) {
            GetController(kLevelViaVel)->SetValue(ShareOfVelocity(), C::kSnap | C::kFilter);
        } else if (lIndex == kLevelViaVel) {
            const float fShare = CtrlValue(kLevelViaVel);
            GetController(kMinLevel)->SetValue(fShare < 1.0f ? CtrlValue(kLevel) + DbFromGain(1.0f - fShare) : -84.0f,
                                               C::kSnap | C::kFilter | C::kUpdate);
        }
    }
    void ControllerChange(CCTRLController*) override
    {
        SetOutputGain(GainFromDb(CtrlValue(kLevel)));
        CKnockBackplane& knocks = m_pSynth->Backplane();
        knocks.SetLevelViaVel(ShareOfVelocity());
        knocks.SetTuning(CtrlValue(kSemitone) + 0.01f * CtrlValue(kDetune));
        knocks.SetNoteOffDamp(CtrlValue(kDamp));
        if (const float fTonality = CtrlValue(kTonality); fTonality != m_fTonality)
            knocks.SetTonality(m_fTonality = fTonality);
        m_pSynth->SetPoly(CtrlValue(kMode) > 0.0f);
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }
    void const* GetSyncValueInfo(void const* pID) override
    {
        return VXSyncValueIDCpp(pID).GetIndex() == 0 ? MeterInfo("Activity", 0.0, 1.0, m_Activity.ID(0)) : nullptr;
    }

    bool CheckSettingVersion(short sVersion) override { return sVersion <= GetCurrentSettingsVersion(); }
    using CPlugInShell::OnGetSettings;
    long OnGetSettings(void* pBuffer) override;
    long LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override
    {
        const std::vector<char> vCommon = CommonForm(pBlob, lSize);
        return vCommon.empty() ? CPlugInShell::LoadSetting(pBlob, lSize, lFlags, pDictionary)
                               : CPlugInShell::LoadSetting(vCommon.data(), long(vCommon.size()), lFlags, pDictionary);
    }
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override
    {
        const std::vector<char> vCommon = CommonForm(pBlob, lSize);
        return !vCommon.empty() &&
               CPlugInShell::GetValueFromSetting(vCommon.data(), long(vCommon.size()), lIndex, fValue);
    }

private:
    float ShareOfVelocity() const { return 1.0f - GainFromDb(CtrlValue(kMinLevel) - CtrlValue(kLevel)); }
    std::vector<char> CommonForm(void const* pBlob, long lSize) const;

    CSyncValues m_Activity;
    std::unique_ptr<CKnock> m_pSynth;
    float m_fTonality = -1.0f; // as the engine has it
};
} // namespace

long CKnockShell::OnGetSettings(void* pBuffer)
{
    if (!pBuffer)
        return kSettingSize;
    std::vector<char> vCommon(size_t(CPlugInShell::OnGetSettings(nullptr)));
    CPlugInShell::OnGetSettings(vCommon.data());
    tSetHeader header = ReadSetHeader(vCommon.data());
    header.size = kSettingSize;
    float aValues[kNumSlots] = {};
    for (long i = 1; i < kNumSlots; ++i)
        aValues[i] = kSlots[i]
                         ? CtrlValue(kSlots[i])
                         : CKnockBackplane::kCutoffPerSemitone * (CtrlValue(kSemitone) + 0.01f * CtrlValue(kDetune));
    std::memcpy(pBuffer, &header, sizeof header);
    std::memcpy(static_cast<char*>(pBuffer) + sizeof header, aValues, sizeof aValues);
    return kSettingSize;
}

// Converts a setting to the form that all plug-ins share, with a value for each parameter. Empty: it is no setting of
// this plug-in.
std::vector<char> CKnockShell::CommonForm(void const* pBlob, long lSize) const
{
    tSetHeader header;
    if (!pBlob || lSize < long(sizeof header) || GetPlugInIDFromSetting(pBlob) != uint32_t(m_ePlugInID))
        return {};
    const bool bSwapped =
        SwapSettingsHeader(reinterpret_cast<unsigned char*>(&header), static_cast<unsigned char const*>(pBlob));
    const long lStored = std::min(long(header.count), kNumSlots),
               lHeld = (std::min(long(header.size), lSize) - long(sizeof header)) / 4;
    if (lStored > lHeld)
        return {};
    float aSlots[kNumSlots] = {}, aValues[kNumParams] = {};
    std::memcpy(aSlots, static_cast<char const*>(pBlob) + sizeof header, 4 * size_t(lStored));
    if (bSwapped)
        PSwapInt32(aSlots, lStored);
    for (TParamRow const& row : kParams)
        aValues[row.m_iIndex] = row.m_fPreset;
    for (long i = 1; i < lStored; ++i)
        aValues[kSlots[i]] = aSlots[i];
    // kLevelViaVel counts only in settings without kMinLevel, which took its place
    header.count = lStored > 9 ? kNumParams : kMinLevel;
    if (lStored > 9)
        aValues[kLevelViaVel] = 1.0f - GainFromDb(aValues[kMinLevel] - aValues[kLevel]);
    header.size = uint32_t(sizeof header + 4 * header.count);
    std::vector<char> vCommon(header.size);
    std::memcpy(vCommon.data(), &header, sizeof header);
    std::memcpy(vCommon.data() + sizeof header, aValues, 4 * size_t(header.count));
    return vCommon;
}

CPlugInShell* NewInstanceCKnockShell() { return new CKnockShell; }
