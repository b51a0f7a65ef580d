#pragma once

// While there is one on a thread, that thread renders offline, if it says so, and waits for workers as the main one
// does
class COfflineRender
{
public:
    explicit COfflineRender(bool bOffline) : m_bOld(s_bOffline) { s_bOffline = m_bOld || bOffline; }
    ~COfflineRender() { s_bOffline = m_bOld; }
    COfflineRender(const COfflineRender&) = delete;
    COfflineRender& operator=(const COfflineRender&) = delete;
    static bool IsOn() { return s_bOffline; }

private:
    static thread_local bool s_bOffline;
    const bool m_bOld;
};
