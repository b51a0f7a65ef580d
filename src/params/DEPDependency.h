#pragma once
#include "platform/PlugInTypes.h"
#include <cstddef>
#include <vector>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // they say what an override gets

class CCTRLController;
class CPlugInShell;

// A rule between parameters. Controllers ask and tell it about their changes (CCTRLController::SetFaderPosition), on
// the thread that makes them. A rule that changes a controller passes itself as the sender, and is not asked again. The
// plug-in owns the rules and deletes them before its controllers.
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
    virtual void Idle() {} // the main thread, after CPlugInShell::IdleRules
    // A controller gives way to another one, or to none. What is watched follows by itself; a rule that keeps other
    // pointers renews them here.
    virtual void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew);

protected:
    // For constructors, before anything is watched: throw std::invalid_argument for what is missing
    static CPlugInShell* Need(CPlugInShell* pShell);
    CCTRLController* Need(long lID) const;

    // Enters the rule in a controller's lists (CCTRLController::ERules, or 0 to keep it only) and sets flags on it,
    // until the rule ends or Unwatch. Null holds a place. Answers the number by which Watched finds the controller,
    // also after it was replaced.
    int Watch(CCTRLController* pCtrl, long lRules, int iFlags);
    void Unwatch(int iWatched); // the number may be given out again
    // Null: it is gone
    CCTRLController* Watched(int iWatched) const
    {
        return size_t(iWatched) < m_vWatched.size() ? m_vWatched[iWatched].m_pCtrl : nullptr;
    }
    bool IsWatched(int iWatched, long lIndex) const;
    long WatchedPosition(int iWatched) const; // 0 when never set or removed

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

#pragma GCC diagnostic pop
