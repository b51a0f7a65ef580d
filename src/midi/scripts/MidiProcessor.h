#pragma once
#include "midi/scripts/MidiProcessorEvent.h"
#include "platform/Shared.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

class CMidiEventQueue;
class CMidiProcessorSamplerInterface;
class CMusicalContext;

// Describes one of a processor's parameters
struct TMidiProcessorParameterInfo
{
    enum EType : int { kText, kCheckbox, kMenu, kLog, kLinear, kTarget, kMomentary };
    enum EFlags : unsigned { kAutomatable = 1, kHidden = 2, kReadOnly = 4, kUnrestricted = 8 };

    std::string m_sName, m_sShortName, m_sUnit; // without a short name, the name is used
    int m_iType = kLinear;
    unsigned m_uFlags = 0;
    float m_fMin = 0.0f, m_fMax = 1.0f, m_fDefault = 0.0f;
    int m_iSteps = 100;
    std::vector<std::string> m_vValues; // entries of a menu, or the one label of a button
    std::vector<std::string> m_vPaths;  // the submenu of each entry
};

// Turns MIDI events into others. Events, blocks, Reset and Idle come under the shell's script lock, and so on one
// thread at a time. Any thread may call CacheParameterValue.
class CMidiProcessor
{
public:
    // An event, its delay in milliseconds or in beats, and a beat: the one from which dAfterBeats counts, or at which
    // the event is due. All 0: it leaves at once.
    using TMIDIOut = void (*)(void* pUser, CMidiProcessorEvent& event, double dAfterMs, double dAfterBeats,
                              double dAtBeat);
    using TParameterChanged = void (*)(void* pUser, long lParameter, float fValue);

    CMidiProcessor() = default;
    virtual ~CMidiProcessor() = default;
    CMidiProcessor(const CMidiProcessor&) = delete;
    CMidiProcessor& operator=(const CMidiProcessor&) = delete;

    virtual unsigned long GetNumParameters() { return 0; }
    virtual bool UsesControllerIndices() const { return false; } // true: a parameter has the number of its controller
    virtual void Reset() {}
    virtual void Idle() {} // called by the main thread now and then
    virtual void ParameterChanged(long lParameter, float fValue) {}
    // True: parameters that are built again don't keep their old values
    virtual bool ResetParameterDefaults() { return false; }
    virtual bool NeedsMusicalContext() { return false; }
    // Called when lFrames have passed, at the next event or the end of the block. Delays of what is sent here count
    // from before them.
    virtual void PassTime(long lFrames) {}
    virtual void HandleMIDI(CMidiProcessorEvent const& event) { Send(event); }
    virtual void ProcessMIDI(long lPosition, long lFrames) {} // once in each block, after its events
    virtual bool WantsEveryBlock() const { return true; }     // false: nothing happens in blocks without events
    virtual int GetArticulationIDLimit() { return 0; }
    virtual int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize);
    virtual bool FiltersZeroLengthNotes(CMidiEventQueue&) { return false; }
    virtual std::unique_ptr<TMidiProcessorParameterInfo> CreateParameterInfo(long lParameter);
    virtual int SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface*) { return 0; }
    virtual void Flooded() {} // there is no more room for what it sends

    void SetMIDIOutCallback(TMIDIOut pCallback, void* pUser)
    {
        m_pMIDIOut = pCallback;
        m_pMIDIOutUser = pUser;
    }
    void SetParameterChangedCallback(TParameterChanged pCallback, void* pUser)
    {
        m_pParameterChanged = pCallback;
        m_pParameterChangedUser = pUser;
    }

    // Values by parameter. Any thread may store one; new values are delivered before the next block.
    void AllocateParameterCaches(); // for all parameters that there are now
    void CacheParameterValue(long lParameter, float fValue);
    float GetParameterValue(long lParameter) const; // 0 for an unknown one
    virtual void CallParameterChanged();
    bool HasChangedParameters() const { return m_bChanged; }
    void ForgetChange(long lParameter); // The processor knows this value already. No thread may store one meanwhile.

    void SetMusicalContext(CMusicalContext const* pContext) { m_pContext = pContext; } // for one block

    float m_fSampleRate = 0.0f;
    float m_fProcessDelay = 0.0f;              // seconds
    TShared<bool> m_bStarted{ false };         // it has played a block
    bool m_bGaveUp = false;                    // it no longer ends its notes
    TShared<bool> m_bSettingRestored{ false }; // since the last block
    TShared<bool> m_bReconfigured{ false };    // its parameters have changed and must be built again

protected:
    void Send(CMidiProcessorEvent event, double dAfterMs = 0.0, double dAfterBeats = 0.0, double dAtBeat = 0.0)
    {
        if (m_pMIDIOut)
            m_pMIDIOut(m_pMIDIOutUser, event, dAfterMs, dAfterBeats, dAtBeat);
    }
    void ChangeParameter(long lParameter, float fValue)
    {
        if (m_pParameterChanged)
            m_pParameterChanged(m_pParameterChangedUser, lParameter, fValue);
    }
    // Null outside a block, and if NeedsMusicalContext is false
    CMusicalContext const* GetMusicalContext() const { return m_pContext; }

private:
    TMIDIOut m_pMIDIOut = nullptr;
    void* m_pMIDIOutUser = nullptr;
    TParameterChanged m_pParameterChanged = nullptr;
    void* m_pParameterChangedUser = nullptr;
    CMusicalContext const* m_pContext = nullptr;
    std::vector<TShared<float>> m_vfValues;
    std::vector<std::atomic<uint64_t>> m_vuChanged; // a bit for each parameter
    TShared<bool> m_bChanged{ false };
};
}
