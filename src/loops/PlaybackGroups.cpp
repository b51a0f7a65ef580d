#include "loops/PlaybackGroups.h"
#include "framework/RuntimeFeatures.h"
#include "loops/LoopBaseFX.h"
#include "platform/Notifications.h"
#include <algorithm>
#include <string>
#include <thread>

static thread_local int s_iOwnWalks = 0;

CPlaybackGroupClient::~CPlaybackGroupClient() { LeaveGroup(); }

void CPlaybackGroupClient::StartingAtomicOperation() { ++g_playerAndLooperRefCountToAllowCommands; }

void CPlaybackGroupClient::EndingAtomicOperation()
{
    CLoopBaseFX const* const pEngine = GetLoopEngine();
    if (g_playerAndLooperRefCountToAllowCommands == 1 && pEngine) {
        if (pEngine->IsHostPlaying() && g_playerAndLooperSomeoneSeekedThePlayhead.Take())
            g_playerAndLooperTimeToAllowCommands = kCommandsFromNextBlock;
        else if (pEngine->isStopped())
            g_playerAndLooperTimeToAllowCommands = kCommandsAnyTime;
    }
    g_playerAndLooperRefCountToAllowCommands -= 1;
}

void CPlaybackGroupClient::InformAtomicOperationThatWeSeeked() { g_playerAndLooperSomeoneSeekedThePlayhead = true; }

long CPlaybackGroupClient::RegisterForGroup(int iGroup)
{
    return CPlaybackGroupProcessor::Instance().RegisterForGroup(this, iGroup);
}

void CPlaybackGroupClient::LeaveGroup()
{
    CPlaybackGroupProcessor::Instance().Unregister(this);
    m_iGroup = 0;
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

bool CPlaybackGroupProcessor::Remove(TTable& table, CPlaybackGroupClient* pClient)
{
    return std::any_of(table.begin(), table.end(), [=](auto& vMembers) { return std::erase(vMembers, pClient) != 0; });
}

void CPlaybackGroupProcessor::Publish(std::unique_ptr<TTable const> pTable)
{
    m_pTable = pTable.get();
    m_vOld.push_back(std::exchange(m_pNewest, std::move(pTable)));
    if (m_iWalks == 0)
        m_vOld.clear();
}

long CPlaybackGroupProcessor::RegisterForGroup(CPlaybackGroupClient* pClient, int iGroup)
{
    const std::lock_guard<std::mutex> lock(m_ChangeMutex);
    auto pTable = std::make_unique<TTable>(*m_pNewest);
    Remove(*pTable, pClient);
    pClient->m_iGroup = iGroup;
    const bool bFull = iGroup > 0 && iGroup < kGroups && (*pTable)[size_t(iGroup)].size() == kMembers;
    if (iGroup > 0 && iGroup < kGroups && !bFull)
        (*pTable)[size_t(iGroup)].push_back(pClient);
    Publish(std::move(pTable));
    if (!bFull)
        return 0;
    if (!CRuntimeFeatures::m_bMustSuppressDialogs)
        ShowAlert(AlertLevel::Caution,
                  "Can't register Dudidava to a group. Please remove some Dudidava instances from group.",
                  std::to_string(iGroup).c_str(), "OK", 10.0);
    return -1;
}

// Returns when no other thread can reach the client any more
long CPlaybackGroupProcessor::Unregister(CPlaybackGroupClient* pClient)
{
    bool bMember;
    {
        const std::lock_guard<std::mutex> lock(m_ChangeMutex);
        auto pTable = std::make_unique<TTable>(*m_pNewest);
        bMember = Remove(*pTable, pClient);
        if (bMember)
            Publish(std::move(pTable));
    }
    while (m_iWalks > s_iOwnWalks) // it may have left a moment ago
        std::this_thread::yield();
    return bMember ? 0 : -1;
}

template <class F> void CPlaybackGroupProcessor::Walk(F&& act)
{
    ++m_iWalks;
    ++s_iOwnWalks;
    act(*m_pTable);
    --s_iOwnWalks;
    --m_iWalks;
}

long CPlaybackGroupProcessor::SendAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llArgument)
{
    pSender->StartingAtomicOperation();
    if (const int iGroup = pSender->m_iGroup; iGroup > 0 && iGroup < kGroups)
        Walk([=](TTable const& table) {
            for (CPlaybackGroupClient* pMember : table[size_t(iGroup)])
                pMember->DoGroupAction(pSender, iAction, fValue, llArgument);
        });
    else
        pSender->DoGroupAction(pSender, iAction, fValue, llArgument);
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
    Walk([=](TTable const& table) {
        for (int i = 1; i < kGroups; ++i)
            if (i != iOwn)
                for (CPlaybackGroupClient* pMember : table[size_t(i)])
                    pMember->DoGroupAction(pSender, iAction, fValue, llArgument);
    });
    pSender->EndingAtomicOperation();
    return 0;
}
