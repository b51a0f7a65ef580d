#pragma once
#include "platform/Host.h"
#include <memory>

inline namespace vxdsp {

class CSamplerShell;

// Properties of Corvex24 mkII, Bass, Drum Kits, Guitar, Horns and Piano
// Properties of Sound Effects, Strings, Tuned Percussion, Voice and Woodwind
namespace Corvex24 {
enum EProperty : long {
    kPropStatus = 1000, // CSamplerViewCallbacks::GetStatusValue
    kPropInstrument     // the position of parameter 1 as "id", and its text as "name"; empty if the host has no sampler
};
enum ECommand : long {
    // "x", "y" and "view": CSamplerViewCallbacks::ViewNotification1000 and ViewNotification1001
    kViewNews1 = 1000,
    kViewNews2,
    kOpenInstrument // sets the sampler's parameter 2 to 1
};
} // namespace Corvex24

// What the host's sampler answers about its parameters, 1 to 389. Main thread.
class CSamplerViewCallbacks
{
public:
    virtual ~CSamplerViewCallbacks() = default;
    virtual long GetMaxFaderPos(long lIndex) = 0;
    virtual long GetDefaultFaderPos(long lIndex) = 0;
    virtual long GetFaderPos(long lIndex) = 0;
    virtual void SetFaderPos(long lIndex, long lPosition) = 0;
    virtual void GetValueString(long lIndex, char* pBuffer, unsigned long uSize, long lPosition) = 0;
    virtual void GetUnitString(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void GetName(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual bool MapStringToFaderPos(long lIndex, char const* pText, long& lPosition) = 0;
    virtual int GetFaderFlags(long lIndex) = 0;
    virtual void ViewNotification1000(long lX, long lY, void const* pView) {}
    virtual void ViewNotification1001(long lX, long lY, void const* pView) {}
    virtual long GetStatusValue() { return 0; }
    virtual long AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource)
    {
        return 0;
    }
};

// The sampler as a plug-in: parameters, automation and editor work as with any other, and the sound stays the
// sampler's. A change on either side reaches the other.
class CSamplerView final : public CHost
{
public:
    // pFactory makes the callbacks from pContext, and the view owns them; without callbacks nothing works and nothing
    // fails
    CSamplerView(CSamplerViewCallbacks* (*pFactory)(void*), void* pContext, long lCategory, long lVariant);
    ~CSamplerView() override;

    void SetFaderPos(long lIndex, long lPosition); // a parameter of the sampler has moved
    long GetFaderFlags(long lIndex);
    void* MakeEditorView(long lEditor);
    int CloseEditor(long lEditor);
    void SetShellBlock(bool bBlock) { m_llBlocks += bBlock ? 1 : -1; } // while blocked, SetFaderPos does nothing

    long NotifyAutomation(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource) override;

private:
    std::unique_ptr<CSamplerViewCallbacks> m_pCallbacks; // outlives the shell
    std::unique_ptr<CSamplerShell> m_pShell;
    long long m_llBlocks = 0;
};
}
