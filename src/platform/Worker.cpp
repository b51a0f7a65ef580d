#include "platform/Worker.h"
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include <sys/mman.h>
#include <chrono>
#include <system_error>
#include <thread>

inline namespace vxdsp {

CWorker::CWorker(std::string sName, std::function<void()> work) : m_sName(std::move(sName)), m_Work(std::move(work))
{
    mprotect(m_Stack.data(), size_t(PageSize()), PROT_NONE); // a stack that overflows must not reach other memory
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, m_Stack.data(), m_Stack.size()); // refuses if there is none: then the usual one
    const auto run = [](void* p) -> void* {
        static_cast<CWorker*>(p)->Run();
        return nullptr;
    };
    const int iError = pthread_create(&m_Thread, &attributes, run, this);
    pthread_attr_destroy(&attributes);
    if (iError != 0)
        throw std::system_error(iError, std::generic_category());
}

void CWorker::Request()
{
    m_uRequests.fetch_add(1, std::memory_order_release);
    m_Wake.Post();
}

void CWorker::WaitOffline() const
{
    while (!IsIdle() && (CRenderThread::IsOffline() || IsMainThread()))
        std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void CWorker::Stop()
{
    if (m_bStop.exchange(true))
        return;
    m_Wake.Post();
    if (getpid() == m_iProcess) // a forked child doesn't have the thread, and would wait for ever
        pthread_join(m_Thread, nullptr);
}

void CWorker::Run()
{
    BeginThread(m_sName, &m_bStop);
    const CNoFloatExceptions noExceptions;
    for (;;) {
        m_Wake.Wait();
        if (m_bStop)
            return;
        const unsigned uRequests = m_uRequests.load(std::memory_order_acquire);
        if (uRequests == m_uDone)
            continue; // an earlier run has served this request, too
        m_Work();
        m_uDone.store(uRequests, std::memory_order_release);
    }
}
}
