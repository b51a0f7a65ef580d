/*
 * Connects a data source to the list of its plug-in and cuts the link when either is deleted.
 * m_configLock keeps changes of the registration in order. m_rwPlugInLock guards the pointer and
 * the flag, so the notice of a plug-in's deletion waits for readers that still use it.
 */
#include "framework/ViewDataSourceBase.h"

inline namespace vxdsp {

VXDSPViewDataSourceBase::~VXDSPViewDataSourceBase()
{
    const std::lock_guard<std::mutex> lock(m_configLock);
    if (m_provideData && m_plugIn && !m_plugIn->m_bClosing)
        m_plugIn->m_DataSources.Remove(this);
}

void VXDSPViewDataSourceBase::ForwardNotify(void* pThis, unsigned uCode, void* pArgument)
{
    static_cast<VXDSPViewDataSourceBase*>(pThis)->handleShellNotify_arguments(int(uCode), pArgument);
}

void VXDSPViewDataSourceBase::handleShellNotify_arguments(int iCode, void*)
{
    if (iCode != 0)
        return;
    // m_configLock must not be taken here: setShouldProvideData holds it while it calls the list,
    // which may be making this very call on another thread.
    const std::unique_lock<std::shared_mutex> lock(m_rwPlugInLock);
    m_provideData = m_provideData && !m_plugIn;
    m_plugIn = nullptr;
}

void VXDSPViewDataSourceBase::setShouldProvideData(bool bProvide)
{
    // Held to the end, so that the Add and Remove of two callers reach the list in the order of
    // their flag changes.
    const std::lock_guard<std::mutex> config(m_configLock);
    VXBaseViewDataSourceConnection* pPlugIn;
    {
        const std::unique_lock<std::shared_mutex> lock(m_rwPlugInLock);
        if (bProvide == m_provideData)
            return;
        m_provideData = bProvide;
        pPlugIn = m_plugIn;
    }
    if (!pPlugIn || pPlugIn->m_bClosing) // a plug-in that is being deleted is walking its list
        return;
    // Not under the plug-in lock: the list may be calling this object on another thread, where it needs that lock
    if (bProvide)
        pPlugIn->m_DataSources.Add(this, ForwardNotify);
    else
        pPlugIn->m_DataSources.Remove(this);
}

void VXDSPViewDataSourceBase::setNotificationCenter(KolxNotificationCenter* pCenter)
{
    const std::lock_guard<std::mutex> lock(m_configLock);
    m_notificationCenter = pCenter;
}

void VXDSPViewDataSourceBase::postNotificationName_userInfo(char const* pName, __KolxDictionary const* pInfo)
{
    if (m_notificationCenter)
        m_notificationCenter->Post(pName, this, pInfo);
}
}
