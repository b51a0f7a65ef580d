/*
 * Keeps the list of all clients in the process and passes actions to the members of a group or to
 * those of other groups. Clients add themselves when constructed and leave through LeaveGroup().
 * Senders walk the list without a lock, while Add() and Remove() replace it by a changed copy
 * under m_ChangeMutex. Each action is enclosed in StartingAtomicOperation() and
 * EndingAtomicOperation(), whose shared count holds back the engines' commands.
 */
#include "loops/PlaybackGroups.h"
#include "framework/RuntimeFeatures.h"
#include "loops/LoopBaseFX.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include <algorithm>
#include <string>
#include <thread>

inline namespace vxdsp {

// How many walks this thread is in, so that Remove() called from within an action doesn't wait for
// itself.
static thread_local int s_iOwnWalks = 0;

// The derived object isn't built yet, but its group is 0, and walks call virtual methods just on
// clients with a group.
CPlaybackGroupClient::CPlaybackGroupClient() { CPlaybackGroupProcessor::Instance().Add(this); }
// Too late as the sole call: the derived part is gone by now, and an action arriving here would
// meet a pure virtual method. After an earlier LeaveGroup() this one finds nothing to remove.
CPlaybackGroupClient::~CPlaybackGroupClient() { LeaveGroup(); }

void CPlaybackGroupClient::StartingAtomicOperation() { ++g_playerAndLooperRefCountToAllowCommands; }

void CPlaybackGroupClient::EndingAtomicOperation()
{
    // Operations may nest, and the outermost one, at count 1, settles the time. That happens
    // before the count drops, so that nobody sees 0 together with the old time.
    if (g_playerAndLooperRefCountToAllowCommands == 1 && g_playerAndLooperSomeoneSeekedThePlayhead.Take())
        g_playerAndLooperTimeToAllowCommands = kCommandsFromNextBlock;
    g_playerAndLooperRefCountToAllowCommands -= 1;
}

void CPlaybackGroupClient::InformAtomicOperationThatWeSeeked() { g_playerAndLooperSomeoneSeekedThePlayhead = true; }

long CPlaybackGroupClient::RegisterForGroup(int iGroup)
{
    return CPlaybackGroupProcessor::Instance().RegisterForGroup(this, iGroup);
}

void CPlaybackGroupClient::LeaveGroup()
{
    // Cleared first, so that walks already under way pass this client over from now on.
    m_iGroup = 0;
    CPlaybackGroupProcessor::Instance().Remove(this);
}

long CPlaybackGroupClient::SendGroupAction(int iAction, float fValue, long long llArgument)
{
    return CPlaybackGroupProcessor::Instance().SendAction(this, iAction, fValue, llArgument);
}

long CPlaybackGroupClient::SendMutExGroupAction(int iAction, float fValue, long long llArgument)
{
    return CPlaybackGroupProcessor::Instance().SendMutExAction(this, iAction, fValue, llArgument);
}

// Never deleted: members may outlive every other static object
CPlaybackGroupProcessor& CPlaybackGroupProcessor::Instance()
{
    static CPlaybackGroupProcessor* const s_pInstance = new CPlaybackGroupProcessor;
    return *s_pInstance;
}

void CPlaybackGroupProcessor::Publish(std::unique_ptr<TClients const> pClients)
{
    // Callers hold m_ChangeMutex. The new list has to be in place before m_iWalks is tested: a
    // walk counts itself before it loads the pointer, so if the count is 0 here, later walks get
    // the new list and the old ones can go. Otherwise they wait for a later change.
    m_pClients = pClients.get();
    m_vOld.push_back(std::exchange(m_pNewest, std::move(pClients)));
    if (m_iWalks == 0)
        m_vOld.clear();
}

void CPlaybackGroupProcessor::Add(CPlaybackGroupClient* pClient)
{
    const std::lock_guard<std::mutex> lock(m_ChangeMutex);
    auto pClients = std::make_unique<TClients>(*m_pNewest);
    pClients->push_back(pClient);
    Publish(std::move(pClients));
}

void CPlaybackGroupProcessor::Remove(CPlaybackGroupClient* pClient)
{
    {
        const std::lock_guard<std::mutex> lock(m_ChangeMutex);
        auto pClients = std::make_unique<TClients>(*m_pNewest);
        std::erase(*pClients, pClient);
        Publish(std::move(pClients));
    }
    // Other threads may still walk an old list with this client in it. The mutex is released by
    // now, so that actions which add or remove clients themselves can finish.
    while (m_iWalks > s_iOwnWalks)
        std::this_thread::yield();
}

template <class F> void CPlaybackGroupProcessor::ForEach(F&& act)
{
    // Counting has to come before m_pClients is loaded, or Publish() could delete the list in
    // between.
    ++m_iWalks;
    ++s_iOwnWalks;
    for (CPlaybackGroupClient* pClient : *m_pClients)
        act(*pClient);
    --s_iOwnWalks;
    --m_iWalks;
}

bool CPlaybackGroupClient::CanAnyBegin() const
{
    const int iGroup = m_iGroup;
    bool bAny = false;
    CPlaybackGroupProcessor::Instance().ForEach([&](auto& client) {
        // The caller counts as a member too. Without a group the answer is false.
        if (iGroup != 0 && client.m_iGroup == iGroup)
            if (CLoopBaseFX const* const pEngine = client.GetLoopEngine())
                bAny = bAny || pEngine->CanBegin();
    });
    return bAny;
}

long CPlaybackGroupProcessor::RegisterForGroup(CPlaybackGroupClient* pClient, int iGroup)
{
    long lMembers = 0;
    ForEach([&](auto& client) { lMembers += client.m_iGroup == iGroup && &client != pClient; });
    // With 127 others the client becomes the 128th member; with 128 it is refused and ends up in
    // no group, even if it was in one before. Group 0 has no limit.
    const bool bFull = iGroup != 0 && lMembers >= kMembers;
    pClient->m_iGroup = bFull ? 0 : iGroup;
    if (!bFull)
        return 0;
    // Registration may come from an audio thread, where no dialog can be shown; the result of -1
    // tells the caller in any case.
    if (!CRuntimeFeatures::m_bMustSuppressDialogs && IsMainThread())
        ShowAlert(AlertLevel::Caution,
                  "Can't register Dudidava to a group. Please remove some Dudidava instances from group.",
                  std::to_string(iGroup).c_str(), "OK", 10.0);
    return -1;
}

long CPlaybackGroupProcessor::Unregister(CPlaybackGroupClient* pClient)
{
    // The client stays in the list and can register again, unlike after LeaveGroup().
    return pClient->m_iGroup.exchange(0) != 0 ? 0 : -1;
}

long CPlaybackGroupProcessor::SendAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument)
{
    pSender->StartingAtomicOperation();
    // The group is read once, so the whole walk uses the same number even if an action changes it.
    // The sender is among the receivers.
    if (const int iGroup = pSender->m_iGroup) {
        ForEach([=](auto& client) {
            if (client.m_iGroup == iGroup)
                client.DoGroupAction(pSender, iAction, fValue, llArgument);
        });
        // Must come before EndingAtomicOperation(), which looks for this mark.
        pSender->InformAtomicOperationThatWeSeeked(); // they all follow in the same block
    } else {
        pSender->DoGroupAction(pSender, iAction, fValue, llArgument);
    }
    pSender->EndingAtomicOperation();
    return 0;
}

long CPlaybackGroupProcessor::SendMutExAction(CPlaybackGroupClient* pSender, int iAction, float fValue,
                                              long long llArgument)
{
    const int iOwn = pSender->m_iGroup;
    if (iOwn == 0)
        return 0;
    pSender->StartingAtomicOperation();
    ForEach([=](auto& client) {
        // A sender in group 3 reaches group 5, but neither its own group nor clients without one.
        if (client.m_iGroup != 0 && client.m_iGroup != iOwn)
            client.DoGroupAction(pSender, iAction, fValue, llArgument);
    });
    pSender->EndingAtomicOperation();
    return 0;
}
}
