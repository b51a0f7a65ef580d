/*
 * Calls the registered clients from one repeating timer. m_Lock guards the list and is held during
 * the calls, so Unregister returns only after a running call has ended, and a client that
 * registered from within its call would wait for itself.
 */
#include "framework/TimedIdle.h"
#include "platform/OfProcess.h"

inline namespace vxdsp {

void CTimedIdleClient::RegisterForTimedIdle() { CTimedIdle::Instance()->Register(this); }
void CTimedIdleClient::UnregisterFromTimedIdle() { CTimedIdle::Instance()->Unregister(this); }

CTimedIdle* CTimedIdle::Instance() { return &OfProcess<CTimedIdle>(); }

CTimedIdle::CTimedIdle()
    : m_pTimer(KolxTimerCreate(
          MainLoop::Now() + 1.0, 0.05, 0.005,
          [](__KolxRunLoopTimer*, void* p) { static_cast<CTimedIdle*>(p)->Pulse(); }, this))
{}

CTimedIdle::~CTimedIdle()
{
    KolxTimerInvalidate(m_pTimer);
    KolxRelease(m_pTimer);
}

void CTimedIdle::Schedule(bool bOn)
{
    if (bOn == m_bScheduled)
        return;
    bOn ? KolxTimerAdd(m_pTimer) : KolxTimerRemove(m_pTimer);
    m_bScheduled = bOn;
}

void CTimedIdle::Register(CTimedIdleClient* pClient)
{
    // Before the lock, so that a running Pulse sees the difference from m_u32Seen and stops after
    // its current client.
    ++m_u32Changes;
    const std::lock_guard<std::mutex> lock(m_Lock);
    m_Clients.insert(pClient);
    Schedule(true);
    // Level again, or the next pulse would stop before its first client.
    m_u32Seen = m_u32Changes;
}

void CTimedIdle::Unregister(CTimedIdleClient* pClient)
{
    ++m_u32Changes;
    const std::lock_guard<std::mutex> lock(m_Lock);
    m_Clients.erase(pClient);
    if (m_Clients.empty())
        Schedule(false);
    m_u32Seen = m_u32Changes;
}

void CTimedIdle::Pulse()
{
    // The main thread doesn't wait here: while a client is being added or removed, the pulse is
    // left out.
    const std::unique_lock<std::mutex> lock(m_Lock, std::try_to_lock);
    if (!lock)
        return;
    for (CTimedIdleClient* pClient : m_Clients) {
        if (m_u32Seen != m_u32Changes) {
            m_u32Seen = m_u32Changes;
            break;
        }
        pClient->TimedIdle();
    }
}

void CTimedIdle::PowerSavingsSleepTimer(bool bSleep)
{
    const std::lock_guard<std::mutex> lock(m_Lock);
    Schedule(!bSleep && !m_Clients.empty());
}
}
