#include "platform/Thread.h"
#include <sys/mman.h>
#include <system_error>

inline namespace vxdsp {

// As large as usual, because a host's thread_local variables lie there, too
static size_t UsualStackSize()
{
    pthread_attr_t attributes;
    size_t uBytes = 0;
    pthread_attr_init(&attributes);
    pthread_attr_getstacksize(&attributes, &uBytes);
    pthread_attr_destroy(&attributes);
    return uBytes;
}

CThread::CThread(std::function<void()> run) : m_Run(std::move(run)), m_Stack(size_t(PageSize()) + UsualStackSize())
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (m_Stack.data()) { // otherwise the system's own
        const size_t uPage = size_t(PageSize());
        mprotect(m_Stack.data(), uPage, PROT_NONE); // a stack that overflows must not reach other memory
        pthread_attr_setstack(&attributes, m_Stack.data() + uPage, m_Stack.size() - uPage);
    }
    const auto start = [](void* p) -> void* {
        static_cast<CThread*>(p)->m_Run();
        return nullptr;
    };
    const int iError = pthread_create(&m_Thread, &attributes, start, this);
    pthread_attr_destroy(&attributes);
    if (iError != 0)
        throw std::system_error(iError, std::generic_category());
}

void CThread::Join()
{
    if (m_bJoined)
        return;
    m_bJoined = true;
    if (getpid() == m_iProcess) // a forked child doesn't have the thread, and would wait for ever
        pthread_join(m_Thread, nullptr);
}
}
