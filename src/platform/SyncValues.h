#pragma once
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

// What a value shows if several were posted since the screen was last updated
enum UIPostProcessAlg : int {
    kSyncLatest = 0, kSyncMaximum = 3, kSyncMinimum = 4, kSyncMean = 5,
    kSyncPeak = 6 // the maximum, which stays for the hold time and then falls at the decay rate (0: never); in dB
};

// Live values, such as meters and modulators, on their way from the audio thread to the screen. They are defined and
// undefined in sessions on the main thread; posting never waits. Identifier 0 belongs to nobody.
class UISyncManager
{
public:
    using TID = unsigned long long;

    static UISyncManager* SharedInstance(int);

    // Definitions made in a session take effect when the outermost session ends
    class Session
    {
    public:
        explicit Session(UISyncManager* pManager);
        ~Session();
        Session(const Session&) = delete;
        Session& operator=(const Session&) = delete;

    private:
        UISyncManager* m_pManager;
    };
    void ParameterDefineNew_InSession(TID id, char const* pName, double dMin, double dMax, double dInitial,
                                      UIPostProcessAlg eAlg, int = 1, double = 0.0);
    void ParameterUndefine_InSession(TID id);
    void ParameterDefineNew_MT(TID id, char const* pName, double dMin, double dMax, double dInitial,
                               UIPostProcessAlg eAlg, int = 1, double = 0.0);
    void ParameterUndefine_MT(TID id);
    void SetDecayRateForParameterWithID(TID id, double dBPerSecond);
    void SetHoldTimeForParameterWithID(TID id, double dSeconds);
    // If b is false, the value returns to the initial one, half a second after the last post. kSyncPeak ignores it.
    void SetReturnLastKnownValueForParameterWithID(TID id, bool b);

    void SetValueAtSamplePosition(TID id, double dValue, long long llPosition, double); // one thread per value
    double GetValueForNextUIScreenUpdate(TID id); // on the main thread; uses up what was posted
    void ResetParameterBuffer(TID id);

    struct DefinedValue
    {
        TID m_ID;
        std::string m_sName;
        double m_dMin, m_dMax, m_dInitial;
        UIPostProcessAlg m_eAlg;
    };
    std::vector<DefinedValue> List();
    void ResetForTests();

private:
    UISyncManager();
    struct TRecord;
    struct TImpl;
    TRecord* Find(TID id) const;
    TRecord* Edit(TID id);

    std::unique_ptr<TImpl> m_pImpl;
};

// The values that one plug-in shows. Identifiers are made of the owner's address and an index that the owner chooses.
class CSyncValues
{
public:
    explicit CSyncValues(void const* pOwner)
        : m_Base(((reinterpret_cast<UISyncManager::TID>(pOwner) >> 4) & ((1ull << 43) - 1)) << 20)
    {}
    ~CSyncValues() { Undefine(); }
    CSyncValues(const CSyncValues&) = delete;
    CSyncValues& operator=(const CSyncValues&) = delete;

    UISyncManager::TID ID(unsigned uIndex) const
    {
        const UISyncManager::TID id = m_Base | uIndex;
        return id ? id : 1;
    }
    void Define(unsigned uIndex, char const* pName, double dMin, double dMax, double dInitial, UIPostProcessAlg eAlg,
                double dDecay = 0.0);
    void Undefine(); // all values
    void Post(unsigned uIndex, double dValue, long long llPosition) const
    {
        UISyncManager::SharedInstance(0)->SetValueAtSamplePosition(ID(uIndex), dValue, llPosition, 0.0);
    }

private:
    UISyncManager::TID m_Base;
    std::vector<UISyncManager::TID> m_vDefined;
};
}
