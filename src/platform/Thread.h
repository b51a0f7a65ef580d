#pragma once
#include "platform/Memory.h"
#include <pthread.h>
#include <unistd.h>
#include <functional>

inline namespace vxdsp {

// Like std::thread, but in a program that locks its memory the stack takes up only what is used of it, not 8 MB
class CThread
{
public:
    explicit CThread(std::function<void()> run); // throws std::system_error if the system allows no more threads
    ~CThread() { Join(); }
    CThread(const CThread&) = delete;
    CThread& operator=(const CThread&) = delete;

    void Join(); // waits for the thread's end

private:
    const std::function<void()> m_Run;
    CSparseMemory m_Stack;
    pthread_t m_Thread;
    const pid_t m_iProcess = getpid();
    bool m_bJoined = false;
};
}
