#pragma once
#include "platform/MainLoop.h"
#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>

inline namespace vxdsp {

// Base for objects that want a call on the main thread every 50 ms, to show what the audio thread has measured.
// TimedIdle itself must not register or unregister.
class CTimedIdleClient
{
public:
    virtual ~CTimedIdleClient() = default;
    virtual void TimedIdle() = 0;
    void RegisterForTimedIdle();
    void UnregisterFromTimedIdle(); // from any thread; afterwards no call begins
};

// The one timer that calls all clients; it runs only while there are any
class CTimedIdle
{
public:
    static CTimedIdle* Instance();
    CTimedIdle(); // for Instance alone
    virtual ~CTimedIdle();
    void Register(CTimedIdleClient* pClient);
    void Unregister(CTimedIdleClient* pClient);
    void Pulse();
    void PowerSavingsSleepTimer(bool bSleep);

private:
    void Schedule(bool bOn);

    std::set<CTimedIdleClient*> m_Clients;
    __KolxRunLoopTimer* m_pTimer;
    std::mutex m_Lock;
    // Counts up before a thread waits for the lock: a pulse that is calling clients then stops and lets that thread in
    std::atomic<uint32_t> m_u32Changes{ 0 };
    uint32_t m_u32Seen = 0;
    bool m_bScheduled = false;
};

// For objects that want to hear of low memory; nothing sends such news here
class CSystemStateHandler
{
public:
    virtual ~CSystemStateHandler() = default;
    void RegisterForMemoryNotifications(bool b) { m_bRegistered = b; }
    int GetMemoryLevel() const { return 0; }

private:
    bool m_bRegistered = false;
};
}
