/*
 * Writes texts made of fixed parts and a parameter's current value into buffers of the caller, and
 * notifies the parameters that show them. A change of a server's controller reaches UpdateRequest,
 * which leads to UpdateAll: it writes every text anew and then tells the users. On another thread
 * UpdateAll merely leaves a mark in m_bWaits, and Idle does the work later.
 */
#include "params/DEPValueString.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cstdio>

inline namespace vxdsp {

CDEPValueString::CDEPValueString(CPlugInShell* pShell) : CDEPDependency(Need(pShell)) {}

void CDEPValueString::RegisterStringServer(CCTRLController* pController, char const* pBase, char const* pBefore,
                                           char const* pAfter, char* pDestination, long lSize)
{
    // The destination isn't written here; it gets its text with the next UpdateAll.
    if (pController)
        m_vServers.push_back({ { pController, pBase, pBefore, pAfter, pDestination, lSize, true },
                               Watch(pController, CCTRLController::kUpdateRules, CCTRLController::kFlagLeads) });
}

void CDEPValueString::UnregisterStringServer(CCTRLController* pController)
{
    const auto it = std::find_if(m_vServers.begin(), m_vServers.end(),
                                 [&](TEntry const& entry) { return entry.m_Server.m_pController == pController; });
    if (!pController || it == m_vServers.end())
        return;
    // Switched off first, so that this last update leaves the base alone in the destination.
    it->m_Server.m_bEnabled = false;
    UpdateString(it->m_Server);
    Unwatch(it->m_iWatched);
    m_vServers.erase(it);
}

void CDEPValueString::EnableStringServer(CCTRLController* pController, bool bEnable)
{
    if (!pController)
        return;
    for (TEntry& entry : m_vServers)
        if (entry.m_Server.m_pController == pController)
            entry.m_Server.m_bEnabled = bEnable;
    UpdateAll();
}

void CDEPValueString::RegisterStringUser(CCTRLController* pController)
{
    if (pController)
        m_vUsers.push_back(Watch(pController, 0, 0));
}

void CDEPValueString::UpdateString(TServer server)
{
    char aValue[30];
    CCTRLController* p = server.m_pController;
    const long lPosition = std::max(p->GetPosition(), 0L);
    // With the base "Ctrl A", " (" before, ")" after and the value "Mod Wheel", the text becomes
    // "Ctrl A (Mod Wheel)"; snprintf cuts it off at m_lSize - 1 characters.
    if (server.m_bEnabled &&
        (p->m_pStringMapper ? p->m_pStringMapper->MapFaderPosToString(aValue, sizeof aValue, lPosition)
                            : p->MapFaderPosToString(aValue, sizeof aValue, lPosition)))
        std::snprintf(server.m_pDestination, size_t(server.m_lSize), "%s%s%s%s", server.m_pBase, server.m_pBefore,
                      aValue, server.m_pAfter);
    else
        std::snprintf(server.m_pDestination, size_t(server.m_lSize), "%s", server.m_pBase);
}

void CDEPValueString::UpdateStringUsers()
{
    for (int iUser : m_vUsers)
        if (CCTRLController* p = Watched(iUser)) {
            p->SetDirty(true);
            if (p->GetIndex() != -1) {
                p->GetDelegate()->ParameterValueChanged(p->GetIndex(), nullptr, false);
                p->GetDelegate()->ParameterMenuItemsChanged(p->GetIndex(), nullptr, false);
            }
        }
}

void CDEPValueString::UpdateAll()
{
    if (!IsMainThread()) {
        // The mark is set before IdleRules is called, or Idle might run in between, find nothing
        // and leave the texts old. One mark covers several changes, since UpdateAll writes all
        // texts.
        m_bWaits = true;
        m_pShell->IdleRules();
        return;
    }
    for (TEntry const& entry : m_vServers)
        UpdateString(entry.m_Server);
    UpdateStringUsers();
}

void CDEPValueString::Idle()
{
    if (m_bWaits.Take())
        UpdateAll();
}

void CDEPValueString::UpdateRequest(long lIndex, long, long, EventSource)
{
    if (std::ranges::any_of(m_vServers, [&](TEntry const& entry) { return IsWatched(entry.m_iWatched, lIndex); }))
        UpdateAll();
}

void CDEPValueString::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    CDEPDependency::ControllerReplaced(pOld, pNew);
    // Needs the base class's call first, as Watched then answers the new controller. Entries
    // without one are erased, because UpdateString needs a controller.
    for (TEntry& entry : m_vServers)
        entry.m_Server.m_pController = Watched(entry.m_iWatched);
    std::erase_if(m_vServers, [](TEntry const& entry) { return !entry.m_Server.m_pController; });
}
}
