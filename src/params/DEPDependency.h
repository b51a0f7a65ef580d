#pragma once
#include "platform/PlugInTypes.h"
#include <cstddef>
#include <vector>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

class CCTRLController;
class CPlugInShell;

// A rule between parameters. Controllers ask it before they change and tell it afterwards
// (CCTRLController::SetFaderPosition), on the thread that makes the change. A rule that changes a controller passes
// itself as the sender, and is not asked again. The plug-in owns the rules and deletes them before its controllers.
class CDEPDependency
{
public:
    explicit CDEPDependency(CPlugInShell* pShell) : m_pShell(pShell) {}
    virtual ~CDEPDependency();
    CDEPDependency(const CDEPDependency&) = delete;
    CDEPDependency& operator=(const CDEPDependency&) = delete;

    // lIndex: the controller that asks. The answer is the position it takes; a negative one keeps the old position.
    virtual long FilterRequest(long lIndex, long lPosition, long lMode) { return lPosition; }
    virtual void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) {}
    virtual bool MouseRequest(long lIndex, bool bDown) { return true; } // false: the rule reports the touch itself
    virtual void PresetRequest(long lIndex, float fValue) {}
    virtual void Idle() {} // on the main thread, after CPlugInShell::IdleRules
    // Called when another controller takes a controller's place, or none (pNew null). Updates what the rule watches; a
    // rule that keeps other pointers overrides it to renew them, and calls this one, too.
    virtual void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew);

protected:
    // For constructors, before anything is watched: throw std::invalid_argument if the plug-in or controller is missing
    static CPlugInShell* Need(CPlugInShell* pShell);
    CCTRLController* Need(long lID) const;

    // Enters the rule in a controller's lists (lRules: CCTRLController::ERules; 0: in none) until the rule ends or
    // Unwatch is called, and sets flags on the controller, which stay. pCtrl null: only takes a number. Answers the
    // number by which Watched finds the controller, also after it was replaced.
    int Watch(CCTRLController* pCtrl, long lRules, int iFlags);
    void Unwatch(int iWatched); // the number may be given out again
    // Null: there is no controller, or it is gone
    CCTRLController* Watched(int iWatched) const
    {
        return size_t(iWatched) < m_vWatched.size() ? m_vWatched[iWatched].m_pCtrl : nullptr;
    }
    bool IsWatched(int iWatched, long lIndex) const;
    long WatchedPosition(int iWatched) const; // 0 if it was never set, or is gone

    CPlugInShell* m_pShell;

private:
    struct TWatched
    {
        CCTRLController* m_pCtrl = nullptr;
        long m_lRules = 0;
        int m_iFlags = 0;
        bool m_bFree = true;
    };
    std::vector<TWatched> m_vWatched;
};
}

#pragma GCC diagnostic pop
