#pragma once
#include "framework/PlugInShell.h"
#include "loops/LooperParams.h"
#include "loops/LooperSetting.h"
#include "loops/PlaybackGroups.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

extern const TParamEntry kNumerators[16]; // how many beats a bar has

// What loop player and loop recorder have in common as plug-ins: requests to the host, settings and waveforms
class CLooperShell : public CPlugInShell, public CPlaybackGroupClient
{
public:
    bool ReservedC() override { return true; }
    bool SupportsEditorViewControllers() override { return true; }
    void OnBegin() override {} // another reset would forget that it played, and let it start before its group
    void SetProperty(void const* pID, void const* pValue) override;
    void PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface) override;

    short GetCurrentSettingsVersion() override { return 17; }
    bool CheckSettingVersion(short sVersion) override { return (sVersion & ~1) == 16; }
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;

    // In beats; the player's may be in seconds
    virtual float GetLength() const = 0;
    virtual float GetDisplayLength() const = 0; // editors show no more at once
    virtual void overviewData(float fStart, float fSpan, int iPoints, float* pPairs) const = 0;

protected:
    CLooperShell(char const* pName, EPlugInID eID, long lPlaces); // lPlaces: see CLooperSetting
    void Close();                                                 // the first thing that a destructor does

    void Request(ELooperHostRequest e) { AutomationCallback(e, kHintTakeOver, -1, kSourceLibrary); }
    void AskForStart(bool bHere); // of the song, if the change at hand wants it and nobody asked in the last 0.5 s
    void AskForCountIn();
    void EnsureCountInIsTurnOff();

    static constexpr unsigned long kShift = 0x20000; // the Shift key: the whole group follows
    static constexpr int kFromRecorder = 1000;       // marks a recorder's numbers among those of players
    // Sent with a recorder's "Play": where its loop starts again, and with it the members of its group that run
    enum EAnew : long long { kGoesOn, kAtItsStart, kWhereSongIs };

    // Sets a parameter: kSilently, CCTRLController::kModeHost, or kModeHostText for one that has the value already
    static constexpr long kSilently = CCTRLController::kSnap | CCTRLController::kFilter;
    void Set(long lIndex, float fValue, long lMode = kSilently);
    void SetAndReport(long lIndex, float fValue, TAutoCallbackHint eHint);
    void FollowMetronomePref(long lIndex, TAutoCallbackHint eHint); // call it now and then

    CStoredSetting NewLooperSetting(__KolxData const* pFile);    // with the values; pFile: the file's name, or null
    void ReadValues(CLooperSetting const& setting, int iExcept); // except for parameters with one of these flags
    bool FindFileOf(void const* pSetting, CFileRef& file) const; // pSetting: as a host has it
    bool FindSampleFile(CFileRef& file, int iKind, __KolxDictionary* pDictionary);
    // Points for drawing the waveform. A range past the end goes on at the start.
    __KolxData* GetDisplayData(void const* pRequest) const;

    const bool m_bLive;
    const long m_lPlaces;
    TShared<bool> m_bStartWanted{ false }; // the change at hand wants the song to start
    bool m_bMetronomePref;

private:
    TShared<bool> m_bCountInHeld{ false }; // the host counts in for us
    long m_lPrefCount = 0;
};
}
