/*
 * Presents the click synthesizer as a plug-in: it defines the parameters, passes their values to
 * the engine and translates stored settings. A setting keeps its values in the order of kSlots, so
 * MakeSetting writes through that table, and CommonForm goes back through it before the base class
 * loads anything. Velocity response is held in two forms, a level for the softest note and a
 * share, and ControlChange derives one from the other.
 */
#include "dsp/Units.h"
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"
#include "instruments/metronome/Knock.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EKnockParam : int {
    // Numbering starts at 1, which leaves 0 free to mean "no parameter" in kSlots.
    kLevel = 1, kLevelViaVel, kSemitone, kDetune, kTonality, kDamp, kMode, kMinLevel, kNumParams,
    kNumReported = 15                                   // the number of parameters that hosts know
};
} // namespace

static constexpr int kModulated = C::kFlagPlayed; // knobs that people turn while playing

// The presets also serve CommonForm, as the values of parameters that a stored setting lacks.
// Changing one therefore changes how short settings load.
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
static constexpr long kNumSlots = 10;
// Index 0 is skipped when writing and reading. Slot 3 has no parameter of its own: MakeSetting
// puts a value there that it derives from the tuning. The position of an entry is part of the
// stored format, so existing ones must not move.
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
        // The engine is made before the controllers, because ControllerChange uses it without a
        // null check.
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
            // With Level at 0 dB and the lowest level at -6 dB, the share becomes 1 - 0.501 =
            // 0.499.
            GetController(kLevelViaVel)->SetValue(ShareOfVelocity(), C::kSnap | C::kFilter);
        } else if (lIndex == kLevelViaVel) {
            const float fShare = CtrlValue(kLevelViaVel);
            // The inverse of ShareOfVelocity: a share of 0.5 puts the lowest level about 6 dB
            // below Level. A share of 1 would need the logarithm of zero, so it takes the bottom
            // of the range instead.
            GetController(kMinLevel)->SetValue(fShare < 1.0f ? CtrlValue(kLevel) + DbFromGain(1.0f - fShare) : -84.0f,
                                               C::kSnap | C::kFilter | C::kUpdate);
        }
    }
    void ControllerChange(CCTRLController*) override
    {
        SetOutputGain(GainFromDb(CtrlValue(kLevel)));
        CKnockBackplane& knocks = m_pSynth->Backplane();
        // The share comes from the two levels and not from kLevelViaVel, so that parameter affects
        // the sound by way of kMinLevel, which ControlChange sets.
        knocks.SetLevelViaVel(ShareOfVelocity());
        knocks.SetTuning(CtrlValue(kSemitone) + 0.01f * CtrlValue(kDetune));
        knocks.SetNoteOffDamp(CtrlValue(kDamp));
        // SetTonality sets the resonance of all voices, including those that Stop has damped.
        // Calling it only on a real change keeps other knobs from undoing that damping. The
        // initial -1 is outside the parameter's range, so the first value is passed on.
        if (const float fTonality = CtrlValue(kTonality); fTonality != m_fTonality)
            knocks.SetTonality(m_fTonality = fTonality);
        m_pSynth->SetPoly(CtrlValue(kMode) > 0.0f);
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // Until OnSetup has made the engine, the answer is -1.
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
    CStoredSetting MakeSetting() override;
    long LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override
    {
        // A block that CommonForm rejects goes to the base class unchanged, which then decides
        // about it. GetValueFromSetting, in contrast, reports failure.
        const std::optional<CStoredSetting> common = CommonForm(pBlob, lSize);
        return common ? CPlugInShell::LoadSetting(common->Data(), common->Size(), lFlags, pDictionary)
                      : CPlugInShell::LoadSetting(pBlob, lSize, lFlags, pDictionary);
    }
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override
    {
        const std::optional<CStoredSetting> common = CommonForm(pBlob, lSize);
        return common && CPlugInShell::GetValueFromSetting(common->Data(), common->Size(), lIndex, fValue);
    }

private:
    // The engine plays velocity 0 at 1 minus this share. Multiplied by the output gain for kLevel,
    // that is exactly the gain of kMinLevel.
    float ShareOfVelocity() const { return 1.0f - GainFromDb(CtrlValue(kMinLevel) - CtrlValue(kLevel)); }
    std::optional<CStoredSetting> CommonForm(void const* pBlob, long lSize);

    CSyncValues m_Activity;
    std::unique_ptr<CKnock> m_pSynth;
    float m_fTonality = -1.0f; // as the engine has it
};
} // namespace

CStoredSetting CKnockShell::MakeSetting()
{
    CStoredSetting setting = NewSetting(kNumSlots);
    // For the slot without a parameter, the tuning is stored as an offset of the filter's cutoff:
    // 12 semitones and no detune give about 0.1003.
    for (long i = 1; i < kNumSlots; ++i)
        setting.Set(i, kSlots[i]
                           ? CtrlValue(kSlots[i])
                           : CKnockBackplane::kCutoffPerSemitone * (CtrlValue(kSemitone) + 0.01f * CtrlValue(kDetune)));
    setting.SetCount(kNumReported);
    return setting;
}

// Converts a setting to the form that all plug-ins share, with a value for each parameter. Empty: it is no valid
// setting of this plug-in.
std::optional<CStoredSetting> CKnockShell::CommonForm(void const* pBlob, long lSize)
{
    // The size is tested before the ID is read, so a block shorter than a header is not looked
    // into.
    if (!pBlob || lSize < long(sizeof(tSetHeader)) || GetPlugInIDFromSetting(pBlob) != uint32_t(m_ePlugInID))
        return {};
    const CStoredSetting stored = CStoredSetting::FromOutside(*this, pBlob, lSize);
    const tSetHeader header = stored.Header();
    // The count in the header can exceed the slots, as MakeSetting writes 15 for 10 of them. Here
    // 15 becomes 10, while a count of 9 stays 9 and means that kMinLevel is absent.
    const long lStored = std::min(long(header.count), kNumSlots);
    if (header.size < sizeof header || stored.Count() < lStored)
        return {};
    // The shorter form ends just before kMinLevel, the last parameter.
    CStoredSetting common(header, lStored > 9 ? kNumParams : kMinLevel);
    // Presets go in first, so that values the setting does hold overwrite them and the others
    // remain.
    for (TParamRow const& row : kParams)
        common.Set(row.m_iIndex, row.m_fPreset);
    // Slot 3 lands on index 0, which belongs to no parameter; the tuning is taken from kSemitone
    // and kDetune.
    for (long i = 1; i < lStored; ++i)
        common.Set(kSlots[i], stored.Get(i));
    // kLevelViaVel counts only in settings without kMinLevel, which took its place
    if (lStored > 9)
        common.Set(kLevelViaVel, 1.0f - GainFromDb(common.Get(kMinLevel) - common.Get(kLevel)));
    return common;
}
}

CPlugInShell* NewInstanceCKnockShell() { return new CKnockShell; }
