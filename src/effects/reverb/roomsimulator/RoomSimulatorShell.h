#pragma once
#include "effects/metering/LevelMeterFX.h"
#include "effects/reverb/classic/ReverbBaseShell.h"
#include "effects/reverb/roomsimulator/RoomParams.h"
#include <array>
#include <deque>
#include <memory>
#include <string>

inline namespace vxdsp {

class CDEPLimits;
class CDEPSurroundMacro;
class RoomSimulatorChain;

// Two old room simulators in one plug-in, also in surround. RoomSimulatorControls.cpp makes the parameters, with
// blocks for every channel or pair; RoomSimulatorSettings.cpp saves them and takes them over into other layouts.
class RoomSimulatorShell final : public CReverbBaseShell
{
public:
    // Properties of Quantec Room Simulator
    enum EOwnProperty : long {
        kBlockNames = 1000 // an array for each block of output parameters: the names of its channels; never announced
    };

    RoomSimulatorShell();
    ~RoomSimulatorShell() override;

    tIOConfig const* const* GetIOConfigList() const override { return kRoomLayouts; }
    long GetNumControllers() const override { return Room::kNumRoomParams; }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { m_aValues[lIndex] = fValue; }
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;
    void OnBegin() override;
    void OnTickleMemory() override;
    long SetControlsForBusUsage() override;

    // The editor
    void const* GetParameterInfo(long lID) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetValueForKey(void const* pKey) override;

    // Settings
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override;

private:
    enum EMacro {
        kFirstDelayMacro, kDelayMacro, kHighCutMacro, kDryLevelMacro, kFirstLevelMacro, kLevelMacro, kNumMacros
    };
    static constexpr unsigned kOutputMeters = 16; // index of their first one, after those of the inputs

    // Parameters
    long LayoutID() const { return RoomLayoutID(GetInputBusFormat(0), GetOutputBusFormat(0)); }
    void CreateMainControls();
    void CreateMacroControls();
    void CreateOutputCtrls();
    void CreateInputCtrls();
    void AddHeading(int iIndex, std::string sName, TAudioBusFormat eFormat, TRoomBlock const& block);
    void SetPath(int iHeading, int iCount);
    void AddSourceMenu(size_t uBlock, int iParam, char const* pName, char const* pShortName);
    void AddPatternMenus(size_t uBlock);
    void AddToMacros(size_t uBlock);
    void AddRoomInputMenu(size_t uBlock, ERoomMode eMode);
    std::string ChannelName(TAudioBusFormat eFormat, int iChannel) const;
    char const* Keep(std::string sText) { return m_vTexts.emplace_back(std::move(sText)).c_str(); }

    long Tail(const TRoomSettings& settings) const; // frames

    // What people see
    ERoomMode Mode() const { return RoomMode(CtrlValue(Room::kModel), CtrlValue(Room::kMode)); }
    void ShowControllerForMode();
    void ShowEnabled();
    void Show(int iIndex, bool bShow);
    void LimitTimes();

    // Settings
    void ReadMacros(CStoredSetting const& setting);
    void RestartMacros();
    bool Convert(CStoredSetting& setting) const;

    std::vector<TRoomBlock> m_vInputs, m_vOutputs;           // no inputs for mono and stereo
    std::deque<std::string> m_vTexts;                        // names that parameters only point to
    std::array<CDEPSurroundMacro*, kNumMacros> m_apMacros{}; // only for surround outputs; the shell owns them
    CDEPLimits *m_pTimeLimits = nullptr, *m_pHighFactorLimits = nullptr;
    TShared<int> m_iMode{ kRoomQRS }; // that the controls show

    std::array<float, Room::kNumRoomParams> m_aValues{}; // as the engine knows them
    std::unique_ptr<RoomSimulatorChain> m_pChain;
    std::unique_ptr<CLevelMeterFX> m_pInputMeter, m_pOutputMeter;
    CSyncValues m_Meters{ this };
};
}
