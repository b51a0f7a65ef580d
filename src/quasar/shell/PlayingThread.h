#pragma once

// While one lives, this thread plays for a host. What would make objects to tell somebody something then waits for the
// next idle work.
class CPlayingThread
{
public:
    CPlayingThread() { ++s_iPlaying; }
    ~CPlayingThread() { --s_iPlaying; }
    CPlayingThread(const CPlayingThread&) = delete;
    CPlayingThread& operator=(const CPlayingThread&) = delete;
    static bool Here() { return s_iPlaying > 0; }

private:
    static inline thread_local int s_iPlaying = 0;
};
