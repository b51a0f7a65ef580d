#pragma once
#include "framework/PlugInShell.h"
#include "instruments/drumlin/DrumSounds.h"
#include "instruments/minnow/Minnow.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include <array>
#include <atomic>
#include <optional>

namespace Minnow {
// Beside the knobs; from 1000 on those of its drum
enum EParam : int {
    kCategory = 590, kModule, kReset, kFirstVoiceParam = 1000, kKeyTracking, kFilterTracking, kMode, kKeyOffset
};
} // namespace Minnow

// The compact drum synthesizer as a plug-in: people choose a module and turn eight knobs, which move the hidden
// parameters of the drum. What the knobs do comes with the module.
class CMinnowShell final : public CPlugInShell
{
public:
    CMinnowShell();
    ~CMinnowShell() override { ClearDependencies(); }

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kDrumModuleWords; }
    std::vector<int> GetMostImportantParameterIDs() override;
    long OnSetup() override;
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    void OnTickleMemory() override;
    void OnIdle() override;
    using CPlugInShell::ControlChange;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
    }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }

    // What the host shows of the sound
    char const* GetPatchName() const override; // the module's, unless a setting was loaded since
    bool GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const override;
    bool SetRootKey(unsigned char uKey, bool bKeyTracking) override; // 255: leaves the key
    int GetRootKey() const override;
    int GetIconId() const override { return m_iIcon; }
    void SetValueForKey(void const* pKey, void const* pValue) override;
    void const* GetValueForKey(void const* pKey) override;

    // Those of the large drum synthesizer are taken too, though nothing in them fits
    using CPlugInShell::CheckCompatibility;
    using CPlugInShell::OnGetSettings;
    using CPlugInShell::OnSetSettings;
    bool CheckCompatibility(tSetHeader const& header) override;
    short GetCurrentSettingsVersion() override { return 2; }
    long OnGetSettings(void* pBuffer) override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;

    bool SupportsEditorViewControllers() override { return true; }
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

private:
    using enum Minnow::EParam;
    static constexpr long kKnobs = 8, kModules = 10; // the latter: the most of a category
    // Of each knob: its attribute, which names it, and what it moves
    static constexpr long kFirstKnob = 600, kKnobParams = 35, kTargets = 8, kFirstTarget = 3, kTargetParams = 4;
    static constexpr long Knob(long m) { return kFirstKnob + kKnobParams * m; }
    static constexpr long kVolumeKnob = kKnobs - 1;
    static constexpr float kVolumeAttribute = 41.0f; // always the last one's, by which settings are known
    enum EOwnProperty : long { kKnobNames = 1000 };
    enum ENews : long { kPreview = 1010, kIcon }; // from editors
    using TKnobValues = std::array<float, kKnobs>;

    // Many parameters change: the engine hears of them together, the host when it is over. Main thread.
    class CBulk : CSettingOperation
    {
    public:
        explicit CBulk(CMinnowShell& shell);
        ~CBulk();

    private:
        CMinnowShell& m_Shell;
        const bool m_bOuter;
    };

    void Set(long lIndex, float fValue, long lMode = CCTRLController::kModeHostText);
    void AddKnobs();
    void AddTargets(long lKnob, std::span<TParamEntry const> targets);
    void MakeFolders();
    bool CanTrackKeys() const { return !ControllerHidden(kKeyTracking); } // some modules don't

    // Modules and their knobs (MinnowModules.cpp)
    std::span<float const> ModuleData() const { return GetDrumModule(m_lCategory, m_alModules[m_lCategory]); }
    void Choose();                                // what the menus say
    bool SetModule(long lCategory, long lModule); // false, and nothing else, when there is none
    void ShowCategory(long lCategory);
    void LoadModule(bool bLastValues); // of its knobs
    void LoadKnobs(TKnobValues const& values);
    void NameKnobs();
    TKnobValues ModuleKnobs() const;
    void MoveTargets(long lKnob);
    void MoveTargetsAside(long lKnob);
    void WaitForOthers() const;
    void ShowReset(); // only where it would change something
    void TellHost();

    std::unique_ptr<CMinnow> m_pSynth;
    CDS1VoiceFaders m_Faders{ this };
    std::atomic<bool> m_bBulk{ false }, m_bMissed{ false };          // the latter: a knob turned aside meanwhile
    std::atomic<int> m_iOthers{ 0 };                                 // threads that move targets
    TShared<bool> m_bChosen{ false };                                // on another thread: Idle follows
    TShared<long> m_lCategory{ 0 }, m_alModules[kDrumCategories];    // the latter: last chosen there
    std::optional<TKnobValues> m_aaKnobs[kDrumCategories][kModules]; // as they were left
    std::optional<TKnobValues>* m_pLeft = nullptr;                   // where those of this module go
    bool m_bNamed = false, m_bTrackingWanted = false;
    TShared<int> m_iIcon{ 4096 };
    KolxRef<__KolxDictionary> m_pTrackIcon;
};
