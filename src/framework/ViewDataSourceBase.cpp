#include "framework/ViewDataSourceBase.h"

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
    if (m_plugIn)
        setShouldProvideData(false);
    const std::unique_lock<std::shared_mutex> lock(m_rwPlugInLock);
    m_plugIn = nullptr;
}

void VXDSPViewDataSourceBase::setShouldProvideData(bool bProvide)
{
    const std::lock_guard<std::mutex> config(m_configLock);
    if (bProvide == m_provideData)
        return;
    const std::unique_lock<std::shared_mutex> lock(m_rwPlugInLock);
    m_provideData = bProvide;
    if (!m_plugIn || m_plugIn->m_bClosing)              // a plug-in that goes is walking its list
        return;
    if (bProvide)
        m_plugIn->m_DataSources.Add(this, ForwardNotify);
    else
        m_plugIn->m_DataSources.Remove(this);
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
