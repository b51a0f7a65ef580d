#pragma once
#include <pthread.h>
#include <forward_list>

inline namespace vxdsp {

// The one T that serves the whole process. It is never destroyed: threads and static objects may need it to the end. A
// forked child has none of its parent's threads, and must not do its parent's work, so it gets a new one.
template <class T> T& OfProcess()
{
    static std::forward_list<T>* const s_pObjects = [] {
        pthread_atfork(nullptr, nullptr, [] { s_pObjects->emplace_front(); });
        return new std::forward_list<T>(1);
    }();
    return s_pObjects->front();
}
}
