#pragma once
#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

class CLoopBaseFX;

// A loop player or recorder, which may be in one of the groups 1 to 127; 0 is none
class CPlaybackGroupClient
{
public:
    virtual ~CPlaybackGroupClient();
    CPlaybackGroupClient(const CPlaybackGroupClient&) = delete;
    CPlaybackGroupClient& operator=(const CPlaybackGroupClient&) = delete;

    // What a member does with an action of another one (or of its own), on that one's thread. Players send the number
    // of one of their parameters, recorders that of theirs plus 1000.
    virtual void DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument) = 0;
    virtual CLoopBaseFX* GetLoopEngine() const = 0; // null before the set-up

    // Between the two no engine takes commands. What the group then starts starts in one block.
    void StartingAtomicOperation();
    void EndingAtomicOperation();
    void InformAtomicOperationThatWeSeeked();

    long RegisterForGroup(int iGroup); // 0; -1: the group is full. Not the audio thread.
    void LeaveGroup();                 // no action comes any more: the first thing that a destructor does
    long SendGroupAction(int iAction, float fValue, long long llArgument);      // to the whole group, or to itself
    long SendMutExGroupAction(int iAction, float fValue, long long llArgument); // to all other groups
    int GetPlaybackGroup() const { return m_iGroup; }

protected:
    CPlaybackGroupClient() = default;

private:
    friend class CPlaybackGroupProcessor;
    std::atomic<int> m_iGroup{ 0 };
};

// The groups of the process. Actions may come from audio threads: they walk a table that is never changed, only
// replaced.
class CPlaybackGroupProcessor
{
public:
    static constexpr int kGroups = 128;
    static constexpr size_t kMembers = 128; // of each group

    static CPlaybackGroupProcessor& Instance();
    long RegisterForGroup(CPlaybackGroupClient* pClient, int iGroup);
    long Unregister(CPlaybackGroupClient* pClient); // -1: it was in no group
    long SendAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument);
    long SendMutExAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument);

private:
    using TTable = std::array<std::vector<CPlaybackGroupClient*>, kGroups>;
    static bool Remove(TTable& table, CPlaybackGroupClient* pClient);
    void Publish(std::unique_ptr<TTable const> pTable);
    template <class F> void Walk(F&& act);

    std::mutex m_ChangeMutex;
    std::unique_ptr<TTable const> m_pNewest = std::make_unique<TTable const>();
    std::vector<std::unique_ptr<TTable const>> m_vOld; // somebody may still be walking them
    std::atomic<TTable const*> m_pTable{ m_pNewest.get() };
    std::atomic<int> m_iWalks{ 0 };
};
