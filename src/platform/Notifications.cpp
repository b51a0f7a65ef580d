/*
 * Keeps two separate services: a table of observers, and a log of alerts with ready answers. Post
 * walks a snapshot of the table and calls each match on the posting thread, under a mutex that the
 * same thread may lock again, so a callback can post, add or remove. ShowAlert records its alert
 * first, then takes the answer from the handler, else from the queue of prepared answers, else
 * logs the text and answers 0. The alert functions share one plain mutex, which must be free
 * whenever the handler runs.
 */
#include "platform/Notifications.h"
#include "platform/Forever.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <deque>
#include <mutex>

inline namespace vxdsp {

namespace {
struct TObserver
{
    long m_lEntry;
    void const* m_pObserver;
    std::string m_sName;
    bool m_bAnyName;
    void const* m_pObject;
    std::function<void(Notification const&)> m_Callback;
    // Set under the mutex and never cleared. A Post further up the stack still holds this entry in
    // its snapshot and skips it by this flag.
    bool m_bGone = false;
};
} // namespace
struct KolxNotificationCenter::TImpl
{
    std::recursive_mutex m_Mutex; // held during callbacks, so that removing an observer waits for them
    std::vector<std::shared_ptr<TObserver>> m_vObservers;
    long m_lNext = 1;

    // Marks before it erases: erasing alone would not reach the snapshot of a running Post, but
    // the entries are shared with it, so the mark does.
    template <class F> void Remove(F&& which)
    {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        for (auto& pObserver : m_vObservers)
            pObserver->m_bGone = pObserver->m_bGone || which(*pObserver);
        std::erase_if(m_vObservers, [](const auto& pObserver) { return pObserver->m_bGone; });
    }
};

KolxNotificationCenter::KolxNotificationCenter() : m_pImpl(std::make_unique<TImpl>()) {}
KolxNotificationCenter::~KolxNotificationCenter() = default;
KolxNotificationCenter& KolxNotificationCenter::Default()
{
    static TForever<KolxNotificationCenter> s_Center;
    return *s_Center;
}
KolxNotificationCenter& KolxNotificationCenter::Distributed()
{
    static TForever<KolxNotificationCenter> s_Center;
    return *s_Center;
}

void KolxNotificationCenter::Post(char const* pName, void const* pObject, __KolxDictionary const* pUserInfo)
{
    const std::lock_guard<std::recursive_mutex> lock(m_pImpl->m_Mutex);
    const auto vObservers = m_pImpl->m_vObservers; // a copy, because callbacks may add and remove observers
    const Notification notification = { pName, pObject, pUserInfo };
    // An observer added by a callback is not in the snapshot, so it first hears the next post.
    for (const auto& pObserver : vObservers)
        if (!pObserver->m_bGone && (pObserver->m_bAnyName || pObserver->m_sName == pName) &&
            (!pObserver->m_pObject || pObserver->m_pObject == pObject))
            pObserver->m_Callback(notification);
}

long KolxNotificationCenter::AddObserver(void const* pObserver, char const* pName, void const* pObject,
                                         std::function<void(Notification const&)> callback)
{
    const std::lock_guard<std::recursive_mutex> lock(m_pImpl->m_Mutex);
    m_pImpl->m_vObservers.push_back(std::make_shared<TObserver>(
        TObserver{ m_pImpl->m_lNext, pObserver, pName ? pName : "", !pName, pObject, std::move(callback) }));
    // Numbers start at 1 and are not reused, so 0 never names an entry.
    return m_pImpl->m_lNext++;
}

// Removes every entry made with this pointer, whatever its name or object.
void KolxNotificationCenter::RemoveObserver(void const* pObserver)
{
    m_pImpl->Remove([=](const TObserver& o) { return o.m_pObserver == pObserver; });
}
void KolxNotificationCenter::RemoveObserver(long lEntry)
{
    m_pImpl->Remove([=](const TObserver& o) { return o.m_lEntry == lEntry; });
}

static std::mutex s_AlertMutex;
static TForever<std::vector<AlertRecord>> s_vAlerts;
static TForever<std::deque<int>> s_Answers;
static TForever<std::function<int(AlertRecord const&)>> s_AlertHandler;

int ShowAlert(AlertLevel eLevel, char const* pHeader, char const* pMessage, char const* pButton, double dTimeoutSeconds)
{
    // File names may not be valid UTF-8
    const auto Text = [](char const* p) { return UTF8FromUTF16(UTF16FromUTF8(p ? p : "")); };
    const AlertRecord record = { eLevel, Text(pHeader), Text(pMessage), Text(pButton), dTimeoutSeconds };
    std::unique_lock<std::mutex> lock(s_AlertMutex);
    s_vAlerts->push_back(record);
    // The handler is copied under the lock and called without it, so it may itself use the alert
    // functions. Prepared answers stay queued while a handler is set.
    if (const auto handler = *s_AlertHandler) {
        lock.unlock();
        return handler(record);
    }
    if (!s_Answers->empty()) {
        // First in, first out: after preparing 1 and 2, two alerts get 1 and 2, and a third gets
        // 0.
        const int iAnswer = s_Answers->front();
        s_Answers->pop_front();
        return iAnswer;
    }
    lock.unlock();
    SystemLog(1, "%s%s%s", record.header.c_str(), record.header.empty() || record.message.empty() ? "" : "\n",
              record.message.c_str());
    return 0;
}

void SetAlertHandler(std::function<int(AlertRecord const&)> handler)
{
    const std::lock_guard<std::mutex> lock(s_AlertMutex);
    *s_AlertHandler = std::move(handler);
}
void PostUserNotification(char const* pTitle, char const* pText, __KolxDictionary const*)
{
    const std::lock_guard<std::mutex> lock(s_AlertMutex);
    // Shares the list with the alerts, but asks no handler and uses up no prepared answer.
    s_vAlerts->push_back({ AlertLevel::Note, pTitle ? pTitle : "", pText ? pText : "", "", 0.0 });
}
std::vector<AlertRecord> TakeAlerts()
{
    const std::lock_guard<std::mutex> lock(s_AlertMutex);
    return std::exchange(*s_vAlerts, {});
}
void PrepareAlertAnswer(int iAnswer)
{
    const std::lock_guard<std::mutex> lock(s_AlertMutex);
    s_Answers->push_back(iAnswer);
}
}
