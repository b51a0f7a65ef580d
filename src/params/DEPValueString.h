#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Composes texts from the values of parameters, such as "Ctrl A (Mod Wheel)", and updates the parameters whose menus or
// labels show these texts
class CDEPValueString : public CDEPDependency
{
public:
    struct TServer
    {
        CCTRLController* m_pController;
        char const *m_pBase, *m_pBefore, *m_pAfter; // the texts and the destination belong to the caller
        char* m_pDestination;
        long m_lSize;
        bool m_bEnabled; // false: the text is the base alone
    };

    explicit CDEPValueString(CPlugInShell* pShell);
    void RegisterStringServer(CCTRLController* pController, char const* pBase, char const* pBefore, char const* pAfter,
                              char* pDestination, long lSize);
    void UnregisterStringServer(CCTRLController* pController);
    void EnableStringServer(CCTRLController* pController, bool bEnable);
    void RegisterStringUser(CCTRLController* pController);
    void UpdateString(TServer server);
    void UpdateStringUsers();

    void Idle() override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;

private:
    struct TEntry
    {
        TServer m_Server;
        int m_iWatched;
    };
    void UpdateAll(); // people read the texts on the main thread, so they change there

    std::vector<TEntry> m_vServers;
    std::vector<int> m_vUsers; // by the numbers that Watch answered
    TShared<bool> m_bWaits{ false };
};
}
