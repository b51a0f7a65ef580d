#pragma once
#include <algorithm>
#include <cstdint>

// While there is one on a thread, a plug-in works there, perhaps within another one. What matters most counts.
class CRenderThread
{
public:
    enum EWork : uint8_t { kNothing, kPrepares, kPlays, kRendersOffline };

    explicit CRenderThread(EWork eWork) : m_eOld(s_eWork)
    {
        s_eWork = std::max(m_eOld, eWork);
        if (s_eWork >= kPlays)
            s_bPlayed = s_eWork == kPlays;
    }
    ~CRenderThread() { s_eWork = m_eOld; }
    CRenderThread(const CRenderThread&) = delete;
    CRenderThread& operator=(const CRenderThread&) = delete;

    static bool IsPlaying() { return s_eWork >= kPlays; } // a block, live or offline
    static bool IsOffline() { return s_eWork == kRendersOffline; }
    // Somebody listens, so the thread must not be late, nor between two blocks, when automation comes. On the main
    // thread nobody does.
    static bool IsLive();

private:
    static thread_local EWork s_eWork;
    static thread_local bool s_bPlayed; // the last block was live
    const EWork m_eOld;
};
