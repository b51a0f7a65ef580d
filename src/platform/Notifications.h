#pragma once
#include "platform/Collections.h"
#include <memory>

inline namespace vxdsp {

struct Notification
{
    char const* name;
    void const* object;
    __KolxDictionary const* userInfo;
};

// Tells all observers of a name or an object, at once and on the thread that posts
class KolxNotificationCenter
{
public:
    KolxNotificationCenter();
    ~KolxNotificationCenter();
    static KolxNotificationCenter& Default();
    static KolxNotificationCenter& Distributed(); // between programs on other systems; here within the process

    void Post(char const* pName, void const* pObject, __KolxDictionary const* pUserInfo);
    // pName or pObject null: any. Observers are not retained. Answers the entry's number, for RemoveObserver.
    long AddObserver(void const* pObserver, char const* pName, void const* pObject,
                     std::function<void(Notification const&)> callback);
    // Safe inside a callback; no call begins after they return
    void RemoveObserver(void const* pObserver);
    void RemoveObserver(long lEntry);

private:
    struct TImpl;
    std::unique_ptr<TImpl> m_pImpl;
};

enum class AlertLevel { Note, Caution };
struct AlertRecord
{
    AlertLevel level;
    std::string header, message, button;
    double timeout;
};

// There is no screen: an alert is recorded and answered at once, by the handler that the host has set or with the
// answer that a test has prepared. Without either it goes to standard error, and the answer is 0.
int ShowAlert(AlertLevel eLevel, char const* pHeader, char const* pMessage, char const* pButton,
              double dTimeoutSeconds);
void SetAlertHandler(std::function<int(AlertRecord const&)> handler); // called on any thread; it answers 0
void PostUserNotification(char const* pTitle, char const* pText, __KolxDictionary const* pInfo);
std::vector<AlertRecord> TakeAlerts();
void PrepareAlertAnswer(int iAnswer);
}
