#pragma once
#include "platform/RenderThread.h"
#include <chrono>
#include <mutex>
#include <thread>

// While one lives, this thread plays for a host. It waits for nobody, and what would make objects to tell somebody
// something is left to the next idle work.
class CPlayingThread
{
public:
    CPlayingThread() { ++s_iPlaying; }
    ~CPlayingThread() { --s_iPlaying; }
    CPlayingThread(const CPlayingThread&) = delete;
    CPlayingThread& operator=(const CPlayingThread&) = delete;
    static bool Here() { return s_iPlaying > 0; }

    // A microsecond or two: long enough for somebody who just stores a value. A bounce waits for some milliseconds,
    // since nobody hears that, but whoever has the mutex may wait for the block in turn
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

// While one lives, host and editors hear of what this thread changes with the next idle work. It isn't the user's work,
// so it makes no undo steps either.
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

// Held while values change that the engine reads, and no longer: for each block it tries the preset's mutex, and is
// silent while somebody has it.
class CStoreLock
{
public:
    explicit CStoreLock(std::recursive_mutex& mutex) : m_Lock(mutex, std::defer_lock)
    {
        if (CPlayingThread::Here())
            CPlayingThread::TryForAMoment(m_Lock); // single values may be stored without
        else
            m_Lock.lock();
    }

private:
    std::unique_lock<std::recursive_mutex> m_Lock;
};
