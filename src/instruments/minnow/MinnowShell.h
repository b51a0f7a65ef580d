#pragma once
#include "framework/PlugInShell.h"
#include "instruments/drumlin/DrumSounds.h"
#include "instruments/minnow/Minnow.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "params/MenuKnobs.h"
#include <array>
#include <atomic>
#include <optional>
#include <thread>

inline namespace vxdsp {

namespace Minnow {
// Parameters beside the knobs; from 1000 on those of the drum
enum EParam : int {
    kCategory = 590, kModule, kReset, kFirstVoiceParam = 1000, kKeyTracking, kFilterTracking, kMode, kKeyOffset
};
} // namespace Minnow

// The compact drum synthesizer as a plug-in: people choose a module and turn eight knobs. The first is the pitch, the
// last the volume; the others move the hidden parameters of the drum, as the module says.
class CMinnowShell final : public CPlugInShell
{
public:
    // Properties of Drum Synth
    enum EOwnProperty : long { kKnobNames = 1000 }; // an array of eight texts
    enum ECommand : long {
        kPreview = 1010, // with any data: plays the drum; without: ends it
        kIcon            // the number of the icon that the host is asked to show for the track
    };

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
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_ModuleKnobs.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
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

    // Settings of the large drum synthesizer are accepted, too, but only load the first module: none of their values
    // fits
    using CPlugInShell::CheckCompatibility;
    using CPlugInShell::OnSetSettings;
    bool CheckCompatibility(tSetHeader const& header) override;
    short GetCurrentSettingsVersion() override { return 2; }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;

    bool SupportsEditorViewControllers() override { return true; }
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

private:
    using enum Minnow::EParam;
    static constexpr long kKnobs = 8, kModules = 10; // the latter: at most, in a category
    // Parameters of each knob: its value, its attribute, which names it, and the targets that it moves
    static constexpr long kFirstKnob = 600, kKnobParams = 35, kTargets = 8, kFirstTarget = 3, kTargetParams = 4;
    static constexpr long Knob(long m) { return kFirstKnob + kKnobParams * m; }
    static constexpr long kVolumeKnob = kKnobs - 1;
    static constexpr float kVolumeAttribute = 41.0f; // always that of the last knob: settings are recognised by it
    using TKnobValues = std::array<float, kKnobs>;
    static std::vector<long> SetByCategory()
    {
        std::vector<long> v = CMenuKnobs::Row(kFirstKnob, kKnobs, kKnobParams);
        v.push_back(kModule);
        return v;
    }

    // Only one thread at a time moves the drum's parameters, the holder. Whoever makes a CHold waits until it is free.
    // The audio thread never waits: if another thread is the holder, it leaves the consequences of its changes as tasks
    // (Follow), and the holder does them when it has finished.
    class CHold
    {
    public:
        explicit CHold(CMinnowShell& shell);
        ~CHold();
        CHold(CHold const&) = delete;

    protected:
        CMinnowShell& m_Shell;

    private:
        const bool m_bOuter;
    };
    // For changes of many parameters: the engine gets them together. Call TellHost afterwards.
    class CBulk : CHold, CSettingOperation
    {
    public:
        explicit CBulk(CMinnowShell& shell);
        ~CBulk();
    };
    static constexpr uint32_t kChoice = 1; // task: a module was chosen; the other bits are knobs that were turned
    bool Holds() const { return m_Holder == std::this_thread::get_id(); }
    bool TryHold();
    void Follow(uint32_t uTasks);
    void DoTasks();

    void Set(long lIndex, float fValue, long lMode = CCTRLController::kModeHostText);
    void AddKnobs();
    void AddTargets(long lKnob, std::span<TParamEntry const> targets);
    void MakeFolders();
    bool CanTrackKeys() const { return !ControllerHidden(kKeyTracking); } // some modules can't

    // Modules and their knobs (MinnowModules.cpp)
    std::span<float const> ModuleData() const
    {
        const long c = m_lCategory; // read once, since another thread may be choosing
        return GetDrumModule(c, m_alModules[c]);
    }
    void Choose();                                // loads the module that the menus say
    bool IsOtherChosen() const;                   // whether the menus say another module than the one that plays
    bool SetModule(long lCategory, long lModule); // only chooses it, see LoadModule; false: there is no such module
    void ShowCategory(long lCategory);
    void LoadModule(bool bLastValues); // true: with the knobs as they were left
    void LoadKnobs(TKnobValues const& values);
    void NameKnobs();
    TKnobValues ModuleKnobs() const;
    void MoveTargets(long lKnob);
    void ShowReset(); // enables "Reset" only if it would change something
    void TellHost();  // also of the knobs' names

    std::unique_ptr<CMinnow> m_pSynth;
    CDS1VoiceFaders m_Faders{ this };
    std::atomic<std::thread::id> m_Holder{ std::thread::id() };
    std::atomic<uint32_t> m_uTasks{ 0 };
    int m_iBulks = 0;                                                // nested CBulks of the holder
    TShared<bool> m_bTells{ false };                                 // OnIdle has to tell the host of a new module
    TShared<long> m_lCategory{ 0 }, m_alModules[kDrumCategories];    // the latter: chosen last in each category
    std::optional<TKnobValues> m_aaKnobs[kDrumCategories][kModules]; // as the player left them
    std::optional<TKnobValues>* m_pLeft = nullptr;                   // where the present module's knobs are kept
    CMenuKnobs m_ModuleKnobs{ *this, { kCategory, kModule }, SetByCategory() };
    TShared<bool> m_bNamed{ false }, m_bTrackingWanted{ false };
    TShared<int> m_iIcon{ 4096 };
    KolxRef<__KolxDictionary> m_pTrackIcon;
};
}
