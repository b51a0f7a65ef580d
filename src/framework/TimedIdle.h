#pragma once
#include "platform/MainLoop.h"
#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>

// Something to be called on the main thread every 50 ms, to show what the audio thread has measured. The call itself
// must not register or unregister.
class CTimedIdleClient
{
public:
    virtual ~CTimedIdleClient() = default;
    virtual void TimedIdle() = 0;
    void RegisterForTimedIdle();
    void UnregisterFromTimedIdle(); // from any thread; afterwards no call begins
};

// The one timer behind all of them; it runs only while there are clients
class CTimedIdle
{
public:
    static CTimedIdle* Instance();
    virtual ~CTimedIdle();
    void Register(CTimedIdleClient* pClient);
    void Unregister(CTimedIdleClient* pClient);
    void Pulse();
    void PowerSavingsSleepTimer(bool bSleep);

private:
    CTimedIdle();
    void Schedule(bool bOn);

    std::set<CTimedIdleClient*> m_Clients;
    __KolxRunLoopTimer* m_pTimer;
    std::mutex m_Lock;
    // Counts up before the lock is asked for: a pulse at work stops and lets the other thread in
    std::atomic<uint32_t> m_u32Changes{ 0 };
    uint32_t m_u32Seen = 0;
    bool m_bScheduled = false;
};

// For those who would hear of short memory; nothing sends such news here
class CSystemStateHandler
{
public:
    virtual ~CSystemStateHandler() = default;
    void RegisterForMemoryNotifications(bool b) { m_bRegistered = b; }
    int GetMemoryLevel() const { return 0; }

private:
    bool m_bRegistered = false;
};
