#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

class CLoopBaseFX;

// A loop player or recorder, which may be in one of the groups 1 to 127; 0 is none
class CPlaybackGroupClient
{
public:
    virtual ~CPlaybackGroupClient();
    CPlaybackGroupClient(const CPlaybackGroupClient&) = delete;
    CPlaybackGroupClient& operator=(const CPlaybackGroupClient&) = delete;

    // Carries out an action of another looper, on the sender's thread. Its own actions arrive here too, to be ignored.
    // Players send the number of one of their parameters, recorders the number of theirs plus 1000.
    virtual void DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument) = 0;
    virtual CLoopBaseFX* GetLoopEngine() const = 0; // null before the set-up

    // Between these two calls no engine of a group takes commands, so that everything that the group starts begins in
    // one block
    void StartingAtomicOperation();
    void EndingAtomicOperation();
    void InformAtomicOperationThatWeSeeked();

    long RegisterForGroup(int iGroup); // 0; -1: the group is full
    void LeaveGroup();                 // for good: the first thing that a destructor does
    long SendGroupAction(int iAction, float fValue, long long llArgument);      // to the whole group, or to itself
    long SendMutExGroupAction(int iAction, float fValue, long long llArgument); // from a group to all others
    bool CanAnyBegin() const; // whether "Play" would start any member of its group

protected:
    CPlaybackGroupClient();

private:
    friend class CPlaybackGroupProcessor;
    std::atomic<int> m_iGroup{ 0 };
};

// All players and recorders of the process. Actions and changes of groups may come from audio threads: they walk a list
// that is never changed, only replaced.
class CPlaybackGroupProcessor
{
public:
    static constexpr int kGroups = 128;
    static constexpr long kMembers = 128; // of each group

    static CPlaybackGroupProcessor& Instance();
    long RegisterForGroup(CPlaybackGroupClient* pClient, int iGroup);
    long Unregister(CPlaybackGroupClient* pClient); // -1: it was in no group
    long SendAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument);
    long SendMutExAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument);

private:
    friend class CPlaybackGroupClient;
    using TClients = std::vector<CPlaybackGroupClient*>;
    void Add(CPlaybackGroupClient* pClient);
    void Remove(CPlaybackGroupClient* pClient); // returns when no other thread can reach it any more
    void Publish(std::unique_ptr<TClients const> pClients);
    template <class F> void ForEach(F&& act);

    std::mutex m_ChangeMutex;
    std::unique_ptr<TClients const> m_pNewest = std::make_unique<TClients const>();
    std::vector<std::unique_ptr<TClients const>> m_vOld; // somebody may still be walking them
    std::atomic<TClients const*> m_pClients{ m_pNewest.get() };
    std::atomic<int> m_iWalks{ 0 };
};
}
