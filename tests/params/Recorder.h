/*
 * Writes down, word by word and in the order of the calls, what a controller tells its delegate,
 * so that a test can compare a whole sequence as one string.
 */
#pragma once
#include "params/CTRLController.h"
#include <string>
#include <utility>

// Notes what a controller reports
class CRecorder : public CCTRLBlindDelegate
{
public:
    uint64_t GetRestrictionMask() override { return ~uint64_t(0); }
    void SetSettingDirty(bool) override { m_sLog += "dirty "; }
    bool IsSoftMuted() override { return false; }
    void SetMute() override { m_sLog += "mute "; }
    void ControllerChanged() override { m_sLog += "count "; }
    void ControlChange(long l) override { m_sLog += "change" + std::to_string(l) + " "; }
    void RememberControlChange(long l) override { m_sLog += "remember" + std::to_string(l) + " "; }
    void AutomationCallback(long, TAutoCallbackHint e, long, EventSource) override
    {
        m_sLog += "hint" + std::to_string(int(e)) + " ";
    }
    void ParameterValueChanged(long, void const*, bool) override { m_sLog += "show "; }
    // Emptied in the same step, so the next call gives just what came after this one.
    std::string Take() { return std::exchange(m_sLog, ""); }
    std::string m_sLog;
};

inline std::string Text(CCTRLController& ctrl, long lPosition)
{
    // The size goes along, so the text can be kept within the 64 bytes.
    char aText[64];
    ctrl.MapFaderPosToString(aText, sizeof aText, lPosition);
    return aText;
}
