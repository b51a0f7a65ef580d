#pragma once
#include <algorithm>
#include <cstdint>

inline namespace vxdsp {

// While such an object exists on a thread, a plug-in works there, perhaps within another plug-in. Of several, the
// highest EWork counts.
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

    static bool IsPlaying() { return s_eWork >= kPlays; } // renders a block, live or offline, or resets for a bounce
    static bool IsOffline() { return s_eWork == kRendersOffline; }
    // Somebody listens, so the thread must not be late; also between two blocks, when automation comes. The main thread
    // never counts as live.
    static bool IsLive();

private:
    static thread_local EWork s_eWork;
    static thread_local bool s_bPlayed; // whether the last block on this thread was live
    const EWork m_eOld;
};
}
