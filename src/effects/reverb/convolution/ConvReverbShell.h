#pragma once
#include "effects/reverb/convolution/ConvReverb.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

class CBiquadChainResponse;
class CCTRLMenu;
struct TConvReverbRecord;

// The convolution reverb as a plug-in. Files, settings and editors have source files of their own.
class CConvReverbShell final : public CPlugInShell
{
public:
    using enum ConvReverb::EConvParam;

    // Properties of Space Jigsaw
    enum EProperty : long {
        // 0: a recorded response, 1: a synthesised one. Can be set; if it is set to 1 again, a new response is made.
        kPropMode = 1000,
        // 1: a sound field is played, 2: each source has a response of its own, 0: neither. Announced by
        // kNewsDefinition.
        kPropSoundField,
        kPropFile, // "fileName", without the extension; "fileLength" in s; "fileMode", a text about its channels
        kPropOpen, // set to the URL of a sound file: plays it as a response
        // As kPropEQCurve, but a VXPlugInUserDataCpp_Data of 404 doubles: 202 for x, then 202 for y, where -1 is -24
        // dB, and 1 is 24 dB. Never announced.
        kPropEQResponse,
        kPropProgress,  // from 0 to 1 while a response is made, else 0
        kPropReverse,   // whether it is played backwards; never announced
        kPropLength,    // of the response, s; never announced
        kPropCrossover, // Hz; never announced
        kPropEQCurves,  // all kPropEQCurve by their sub-identifiers; never announced
        kPropEQCurve,   // a curve from -24 to 24 dB; sub-identifier: a band from 0 to 5, or -1 for all together
        // A curve from 0 to 1, which ends at the picture's edges. Sub-identifier 0: the attack, 1: the decay
        kPropVolume,
        kPropFilter, // the same, but its decay rises, too: 0 is "Max Level", 1 is "End Level"
        // The response: "curveX" from 0 to 1, "curveYpos" from 0 to 0.5 and "curveYneg" from 0 to -0.5, 2000 floats
        // each. They are the highest and the lowest samples. With two channels, they are the level of the first one
        // and, as negative values, of the second one.
        kPropRecordedResponse, // as the sound file has it; all 0 for a synthesised one
        kPropPlayedResponse,   // with its envelopes
        kPropTimeAxis = 1016 // "lines": positions from 0 to 1; "labels": their texts by position, in s, or ms below 1 s
    };
    enum ECommand : long {
        kEnableEntry = 1000,      // of a menu: "parameterID", "item" (its value) and "enable"
        kResetOneEnvelope = 1004, // 0: volume, 1: filter, 2: density
        kResetAllEQ = 1005,
        kBusy = 1008,        // above 0: a new mode waits until it is 0
        kOrderVolume = 1011, // if the volume's decay ends before the attack, moves it there
        kOrderFilter = 1012, // the same of the filter
        kShowFrequencies = 1015 // sends kNewsScales
    };
    enum ENews : long {
        kNewsMode = 1002,       // another response plays, or its envelopes have changed
        kNewsAllValues = 1003,  // many parameters have changed
        kNewsRendered = 1007,   // true; after each change of a parameter on the main thread
        kNewsHostChange = 1009, // the user or the host has changed a parameter
        kNewsSetting = 1010,    // a setting was loaded
        kNewsFile = 1013,       // kPropFile has changed
        kNewsDialog = 1014,     // the dialog for files has been closed
        kNewsModeChanged = 1017,
        kNewsValuesChange = 1018, // many parameters are about to change
        kNewsScales = 1019,       // parameters show other values at the same positions
        kNewsDefinition = 1020,   // whether each source has a response of its own
        kNewsQuality = 1021       // the parameter "Quality" has changed
    };

    CConvReverbShell();
    ~CConvReverbShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    bool SupportsEditorViewControllers() override { return true; }
    long GetNumControllers() const override { return kNumConvParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kSize, kDry, kWet }; }
    unsigned GetPeculiarities() const override
    {
        return kRemembersLoudness; // for as long as the response is
    }
    long GetProcessDelay() override;
    float GetPendingTaskProgress() override;
    long GetRegionGate() override;

    long OnSetup() override;
    long SetControlsForBusUsage() override;
    void ControlChange(long lIndex, EventSource eSource) override;
    void ControllerChange(CCTRLController*) override;
    void OnReset() override { m_pFX->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override;
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    void OnIdle() override;
    void OnCatchUp() override;
    void OnOffline(bool bOffline) override { m_pFX->SetOffline(bOffline); }

    // Files
    long OnGetUsedFiles(std::vector<CFileRef>& vFiles) override;
    long OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) override;
    long OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&, bool bLater) override;

    // Settings
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override;
    short GetCurrentSettingsVersion() override { return 6; }
    long OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary) override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    void const* GetValueForKey(void const* pKey) override
    {
        return IsKey(pKey, kOfflineKey) && IsOffline() ? kKolxTrue : kKolxFalse;
    }

    // Editors
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;

private:
    enum EFileAction : int { kLoad = 1, kRestore, kLoadAndReset, kShowFile };

    bool IsSampled() const { return m_eMode.Get() != EResponseMode::Synthesized; }
    void Tell(ENews eNews, void const* pValue = nullptr) { BroadcastNotification(eNews, pValue, false); }
    void TellProperty(long lProperty, long lSub = 0)
    {
        BroadcastPropertyChange(MakeCompletePropertyID(lProperty, lSub), nullptr, false);
    }
    void ResetParams(std::initializer_list<int> indices);
    static bool BelongsToMode(int iIndex); // each mode keeps a value of its own

    // Parameters
    void AddLayoutParams();
    void AddFileMenu();
    void SetFlags();
    void SetModePresets();
    void SetWaitingValues();
    bool SwapValues(bool bSampled);
    void ShowMode();
    void SetQualityForRate();
    void SetEQBand(long lBand);
    void ResetFaders();
    void ResetEQ();
    void ResetEnvelope(long lEnvelope);
    void ShowScales();
    float ResponseSeconds() const;
    void Order(int iAttack, int iDecay);
    void Act(long lIndex);

    // The engine
    CConvReverb::TSettings EngineSettings() const;
    TResponseSettings ResponseSettings() const;
    TResponseSettings::TEnvelope Envelope(int iInit, int iAttack, int iDecay, int iEnd) const;
    float PreDelayMs() const;
    void UpdateTail() { SetRegionGate(GetRegionGate()); } // tells the host
    void UpdateResponse();
    void UpdateDelay();
    void TakeNews();
    void ShowProgress();

    // Files
    void Synthesize();
    bool IsFileNamed() const { return m_File.IsValid() && !(m_File == m_StandardFolder); }
    void PlayFile(EFileAction eAction);
    void Play(CFileRef const& file);
    void HandOver(CFileRef const& file);
    void PlayMissing();
    void SetFileName(std::string const& sName);
    void TakeFile(CFileRef const& file);
    void DecodeRecording();

    // Settings
    void WriteFile(TConvReverbRecord& record, __KolxDictionary const* pDictionary) const;
    bool FindFile(TConvReverbRecord const& record, __KolxDictionary* pDictionary);
    void LoadMode(TConvReverbRecord const& record, bool bHasFile);
    void LoadValues(TConvReverbRecord& record);

    // Editors
    KolxRef<__KolxDictionary> MakeEQCurve(long lBand);
    void const* MakeEQResponse(long lBand);
    KolxRef<__KolxDictionary> MakeEnvelopeCurve(long lProperty, bool bDecay) const;
    KolxRef<__KolxDictionary> MakeOverview(long lStage) const;
    KolxRef<__KolxDictionary> MakeTimeAxis() const;
    void EnableMenuEntry(__KolxDictionary const& entry);

    std::unique_ptr<CResponseLoader> m_pLoader;
    std::unique_ptr<CConvReverb> m_pFX;
    TShared<EResponseMode> m_eMode{ EResponseMode::Synthesized };
    TShared<uint32_t> m_uFile{ 0 }; // its number in the loader
    TShared<int> m_iSeed{ 0 };
    TShared<long> m_lDelay{ 0 };                              // frames
    TShared<uint32_t> m_uChanges{ 1 }, m_uLoadedChanges{ 0 }; // parameter changes, counted; the count in the loader
    TShared<float> m_fWholeNote{ 2000.0f };                   // ms

    // Set by other threads for the main thread
    TShared<bool> m_bScalesChanged{ false }, m_bModeChanged{ false }, m_bHostChanged{ false };
    TShared<uint32_t> m_uCurvesChanged{ 0 }; // the equaliser's bands, then attack and decay of both envelopes

    // For the main thread and OnCatchUp
    float m_afWaiting[kNumConvParams] = {}; // values for the mode that doesn't play
    CFileRef m_File, m_StandardFolder;      // m_File is the folder until a file is named
    CFileRef m_Told;                        // the last response's file if it can't be read: the host knows of it
    std::string m_sFileName;
    CCTRLMenu* m_pFileMenu = nullptr;
    CResponseLoader::TNews m_News;
    bool m_bNewResponse = false; // editors don't know it yet
    float m_fShownProgress = 0.0f;
    bool m_bShowsProgress = false, m_bTouched = false, m_bEditorBusy = false;
    std::unique_ptr<CBiquadChainResponse> m_pEQResponse;
};
}
