#pragma once
#include "analysis/notes/NoteFinderFX.h"
#include "framework/PlugInShell.h"
#include "framework/ViewDataSourceBase.h"
#include "platform/MainLoop.h"
#include "platform/RenderThread.h"

inline namespace vxdsp {

extern char const* const VXDSPNoteFinderDataSourceEventsChangedNotification;
extern char const* const VXDSPNoteFinderDataSourceReferenceEventsChangedNotification;
extern char const* const VXDSPNoteFinderDataSourceFrameOffsetChangedNotification;

// Base of the plug-ins that listen to a lesson. The sound passes through, and editors read the lists of events.
class CNoteFinderBaseShell : public CPlugInShell
{
public:
    using TChordCallback = void (*)(void* pContext, VXDSPEvents* pEvents, long lResult);
    enum ENews : int { kEventsChanged = 1, kReferencesChanged, kFrameOffsetChanged };

    CNoteFinderBaseShell(char const* pName, char const* pShortName, char const* pMenuName, EPlugInID eID)
        : CPlugInShell(pName, pShortName, pMenuName, 0)
    {
        SetPluginInfo(eID, kNotOffered, s_pSpecialPath, nullptr);
    }

    virtual VXDSPEvents* GetAllEventsPointer() = 0;
    // Written by editors. References take effect with the next start or reset, the offset at once.
    virtual VXDSPEvents* GetReferenceEventsPointer() = 0;
    virtual long long* GetFrameOffsetPointer() = 0;
    virtual TChordCallback* GetChordDetectedCallbackHandle() { return nullptr; }
    virtual void** GetChordDetectedCallbackContextHandle() { return nullptr; }
    long MaxNoteReportDelay() { return long(GetSampleRate() * 0.8f); } // samples from a note to its event

    void* MakeViewDataSource(VXDSPViewDataSourceType) override;
};

// The same for one kind of note finder, with the parameter that starts it
template <class TFinder> class TNoteFinderShell : public CNoteFinderBaseShell
{
public:
    using CNoteFinderBaseShell::CNoteFinderBaseShell;

    VXDSPEvents* GetAllEventsPointer() override { return m_pFX ? Finder().GetAllEventsPointer() : nullptr; }
    VXDSPEvents* GetReferenceEventsPointer() override { return m_pFX ? Finder().GetReferenceEventsPointer() : nullptr; }
    long long* GetFrameOffsetPointer() override { return m_pFX ? m_pFX->GetFrameOffsetPointer() : nullptr; }

    long OnSetup() override
    {
        static constexpr TParamRow kParams[] = {
            { kAnalysis, EParamKind::OnOff, "Analysis Start", "Analysis", "", 0, 0, 0, 0 },
        };
        m_pFX = std::make_unique<CNoteFinderFX<TFinder>>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        AddMoreControllers();
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex == kAnalysis)
            Finder().PublishReferences();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex != kAnalysis)
            return;
        m_pFX->Reset();
        Finder().SetAnalysis(fValue != 0.0f);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override
    {
        m_pFX->Reset();
        if (IsMainThread() || CRenderThread::IsOffline())
            Finder().PublishReferences();
        else
            m_bTakeReferences = true; // the editor may be writing
    }
    void OnIdle() override
    {
        if (m_bTakeReferences.Take())
            Finder().PublishReferences();
    }

protected:
    enum : int { kAnalysis = 1 };
    virtual void AddMoreControllers() {}
    TFinder& Finder() { return m_pFX->Finder(); }

private:
    std::unique_ptr<CNoteFinderFX<TFinder>> m_pFX;
    TShared<bool> m_bTakeReferences{ false };
};

// An editor's access to such a plug-in; answers null or 0 once the plug-in has gone
class VXDSPNoteFinderViewDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPNoteFinderViewDataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}
    void handleShellNotify_arguments(int iCode, void* pArgument) override;

    VXDSPEvents* getEventsPointer();
    VXDSPEvents* getReferenceEventsPointer();
    long long* getFrameOffsetPointer();
    long maxNoteReportDelay();
    CNoteFinderBaseShell::TChordCallback* getChordDetectedCallbackHandle();
    void** getChordDetectedCallbackContextHandle();

private:
    template <class F> auto Ask(F&& question);
};
}
