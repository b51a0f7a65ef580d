#pragma once
#include "platform/PlugInTypes.h"

inline namespace vxdsp {

// How a parameter reaches the plug-in that owns it
class CCTRLDelegate
{
public:
    virtual ~CCTRLDelegate() = default;
    virtual char const* GetDelegateName() = 0;
    virtual void SetSettingDirty(bool bDirty) = 0;
    virtual bool IsSoftMuted() = 0;
    virtual void SetMute() = 0;                  // fade the output out, so that a change is not heard
    virtual void ControlChange(long lIndex) = 0; // react to the new value, on this thread
    // For owners that need the change's source
    virtual void ControlChange(long lIndex, EventSource) { ControlChange(lIndex); }
    virtual void RememberControlChange(long lIndex) = 0; // the audio thread takes the new value before its next block
    virtual void ControllerChanged() = 0;                // something beyond single parameters has changed
    // For the load that is going on: a kind of load from CCTRLController::ERestriction
    virtual uint64_t GetRestrictionMask() = 0;
    virtual void AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource) = 0;
    virtual void SetValuesTouched(bool bTouched) = 0;
    virtual long GetLastBlockPosition() = 0;
    virtual void ParameterInfoChanged(long, void const*, bool) {}
    virtual void ParameterMenuItemsChanged(long, void const*, bool) {}
    virtual void ParameterStateChanged(long, void const*, bool) {}
    virtual void ParameterValueChanged(long, void const*, bool) {}
};

// For parameters without a plug-in: their mappings and SetFaderPosition work, SetValue changes nothing
class CCTRLBlindDelegate : public CCTRLDelegate
{
public:
    char const* GetDelegateName() override { return "Blind Delegate"; }
    void SetSettingDirty(bool) override {}
    bool IsSoftMuted() override { return true; }
    void SetMute() override {}
    void ControllerChanged() override {}
    void ControlChange(long) override {}
    void RememberControlChange(long) override {}
    uint64_t GetRestrictionMask() override { return 0; }
    void AutomationCallback(long, TAutoCallbackHint, long, EventSource) override {}
    void SetValuesTouched(bool) override {}
    long GetLastBlockPosition() override { return 0; }
};
}
