#pragma once
#include "platform/RenderThread.h"
#include <chrono>
#include <mutex>
#include <thread>

inline namespace vxdsp {

// While an object of this class exists, its thread plays for a host. Except in a bounce, it waits for other threads
// only for a moment. Notifications that would allocate are left to the next idle work.
class CPlayingThread
{
public:
    CPlayingThread() { ++s_iPlaying; }
    ~CPlayingThread() { --s_iPlaying; }
    CPlayingThread(const CPlayingThread&) = delete;
    CPlayingThread& operator=(const CPlayingThread&) = delete;
    static bool Here() { return s_iPlaying > 0; }

    // Tries for 2 microseconds: long enough for a thread that just stores a value. In a bounce it goes on for some 20
    // ms, since nobody hears that, but no longer: the thread that has the mutex may be waiting for the block
    template <class Mutex> static bool TryForAMoment(std::unique_lock<Mutex>& lock)
    {
        using TClock = std::chrono::steady_clock;
        constexpr std::chrono::microseconds kMoment(2);
        if (lock.try_lock())
            return true;
        for (const auto start = TClock::now(); TClock::now() - start < kMoment;)
            if (lock.try_lock())
                return true;
        for (int i = 0; i < 200 && !CRenderThread::IsLive(); ++i) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            if (lock.try_lock())
                return true;
        }
        return false;
    }

private:
    static inline thread_local int s_iPlaying = 0;
};

// While an object of this class exists, host and editors learn of this thread's changes only with the next idle work.
// These aren't the user's changes, so they make no undo steps either.
class CTellingLater
{
public:
    CTellingLater() { ++s_iLater; }
    ~CTellingLater() { --s_iLater; }
    CTellingLater(const CTellingLater&) = delete;
    CTellingLater& operator=(const CTellingLater&) = delete;
    static bool Here() { return s_iLater > 0 || CPlayingThread::Here(); }

private:
    static inline thread_local int s_iLater = 0;
};

// Locks the preset while values change that the engine reads. Hold it no longer than that: the engine tries this mutex
// for each block, and is silent while another thread has it.
class CStoreLock
{
public:
    explicit CStoreLock(std::recursive_mutex& mutex) : m_Lock(mutex, std::defer_lock)
    {
        if (CPlayingThread::Here())
            CPlayingThread::TryForAMoment(m_Lock); // single values may be stored without the lock
        else
            m_Lock.lock();
    }

private:
    std::unique_lock<std::recursive_mutex> m_Lock;
};
}
