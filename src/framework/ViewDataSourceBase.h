#pragma once
#include "platform/Notifications.h"
#include "platform/PlugInUsers.h"
#include <mutex>
#include <shared_mutex>

inline namespace vxdsp {

// Where an editor gets a plug-in's waveforms, markers or readings, and is notified when they change. This object and
// the plug-in may be deleted in either order, both on the main thread.
class VXDSPViewDataSourceBase : public KolxObject
{
public:
    static VXDSPViewDataSourceBase* init() { return nullptr; } // null: it needs a plug-in
    static VXDSPViewDataSourceBase* initWithPlugIn(VXBaseViewDataSourceConnection* pPlugIn)
    {
        return pPlugIn ? new VXDSPViewDataSourceBase(pPlugIn) : nullptr;
    }
    ~VXDSPViewDataSourceBase() override;

    virtual void handleShellNotify_arguments(int iCode, void* pArgument); // iCode 0: the plug-in is being deleted
    void setShouldProvideData(bool bProvide); // true: provides data, and the plug-in notifies it of changes
    bool shouldProvideData() const { return m_provideData; }
    void setNotificationCenter(KolxNotificationCenter* pCenter); // must outlive this object, or be set to null
    KolxNotificationCenter* notificationCenter() const { return m_notificationCenter; }
    void postNotificationName(char const* pName) { postNotificationName_userInfo(pName, nullptr); }
    void postNotificationName_userInfo(char const* pName, __KolxDictionary const* pInfo);
    // Null when not providing. Hold m_rwPlugInLock for reading from this call to the end of the plug-in's use.
    VXBaseViewDataSourceConnection* providingPlugIn() const { return m_provideData ? m_plugIn : nullptr; }

protected:
    explicit VXDSPViewDataSourceBase(VXBaseViewDataSourceConnection* pPlugIn) : m_plugIn(pPlugIn) {}
    std::shared_mutex m_rwPlugInLock; // taken after m_configLock

private:
    static void ForwardNotify(void* pThis, unsigned uCode, void* pArgument);

    VXBaseViewDataSourceConnection* m_plugIn;
    std::mutex m_configLock;
    bool m_provideData = false;
    KolxNotificationCenter* m_notificationCenter = nullptr;
};
}
