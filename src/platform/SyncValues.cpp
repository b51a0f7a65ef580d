/*
 * Carries values from the threads that post them to the screen without making a post wait for a
 * lock. Records sit in a table sorted by id; a session copies it, changes the copy and publishes
 * it on closing, while posts and reads just load the current table and search it. Posts gather in
 * one of a record's two sides, and each screen read swaps the sides and condenses what came in by
 * the value's algorithm. Posts to an id that isn't defined are dropped.
 */
#include "platform/SyncValues.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <mutex>
#include <utility>

inline namespace vxdsp {

namespace {
// Values posted since the screen was last updated. There are two: the reader changes the side to which the writer adds,
// and reads the other one. A post during this change may count later.
struct TPosted
{
    std::atomic<double> m_dLatest{ 0.0 }, m_dMin{ 0.0 }, m_dMax{ 0.0 }, m_dSum{ 0.0 };
    std::atomic<unsigned> m_uCount{ 0 }; // may overflow if nobody reads for weeks

    void Add(double d)
    {
        constexpr auto kRelaxed = std::memory_order_relaxed;
        // Separate loads and stores, not atomic additions: a value needs one poster at a time, or
        // posts get lost. A count of 0 starts a new gathering from d.
        const unsigned uCount = m_uCount.load(kRelaxed);
        m_dLatest.store(d, kRelaxed);
        m_dMin.store(uCount ? std::min(d, m_dMin.load(kRelaxed)) : d, kRelaxed);
        m_dMax.store(uCount ? std::max(d, m_dMax.load(kRelaxed)) : d, kRelaxed);
        m_dSum.store(uCount ? d + m_dSum.load(kRelaxed) : d, kRelaxed);
        // Stored last with release, so that a reader who sees the count also sees the four values.
        m_uCount.store(uCount + 1, std::memory_order_release);
    }
};
} // namespace

struct UISyncManager::TRecord
{
    DefinedValue m_Definition;
    double m_dDecay = 0.0, m_dHold = 0.0;
    bool m_bLastKnown = false;

    TPosted m_aPosted[2];
    std::atomic<int> m_iSide{ 0 };
    std::atomic<bool> m_bReset{ false }, m_bOld{ false }; // m_bOld: the values were posted before the reset
    // Used by the reader only
    bool m_bShown = false;
    double m_dShown = 0.0, m_dPostTime = 0.0, m_dHoldUntil = 0.0, m_dReadTime = 0.0;
};

namespace {
struct TTable
{
    // Sorted by id for the binary search. Old and new tables share the records, so a session
    // leaves untouched values as they are; a record goes with the last table that holds it.
    std::vector<std::pair<UISyncManager::TID, std::shared_ptr<void>>> m_vRecords;
};
} // namespace

struct UISyncManager::TImpl
{
    // Recursive because a session holds it until it ends, while the setters lock it again and
    // sessions may nest.
    std::recursive_mutex m_Mutex;
    int m_iDepth = 0;
    std::unique_ptr<TTable> m_pNext; // the new table while a session is open
    std::atomic<TTable*> m_pActive{ new TTable };
    struct TRetired
    {
        double m_dTime;
        std::unique_ptr<TTable> m_pTable;
    };
    std::vector<TRetired> m_vRetired; // old tables, kept for a while because a post may still be reading them
    bool m_bDropsLater = false;

    // Calls itself again later, in case no other session follows: a large project leaves a large table for every
    // plug-in that was loaded
    void DropRetired()
    {
        const double dNow = RealMonotonicSeconds();
        // Posts leave no trace of which table they use, so age decides: after two seconds, a post
        // that loaded the old table is taken to be over.
        std::erase_if(m_vRetired, [=](const auto& retired) { return retired.m_dTime < dNow - 2.0; });
        if (m_vRetired.empty() || std::exchange(m_bDropsLater, true))
            return;
        // The delay outlasts the age limit: a table retired at 10.0 is dropped at 12.5, since 10.0
        // < 10.5. One retired at 11.0 stays and makes this call queue another.
        MainQueue::AsyncAfter(2.5, [this] {
            const std::lock_guard lock(m_Mutex);
            m_bDropsLater = false;
            DropRetired();
        });
    }
};

UISyncManager::UISyncManager() : m_pImpl(std::make_unique<TImpl>()) {}

UISyncManager* UISyncManager::SharedInstance(int)
{
    static UISyncManager* const s_pManager = new UISyncManager; // never deleted, because plug-ins may be deleted late
    return s_pManager;
}

static auto LowerBound(TTable& table, UISyncManager::TID id)
{
    return std::lower_bound(table.m_vRecords.begin(), table.m_vRecords.end(), id,
                            [](const auto& entry, UISyncManager::TID i) { return entry.first < i; });
}

UISyncManager::TRecord* UISyncManager::Find(TID id) const
{
    // Acquire pairs with the exchange at a session's end, so the table is seen complete. Only
    // tables own the record, so callers use the pointer at once and don't keep it.
    TTable& table = *m_pImpl->m_pActive.load(std::memory_order_acquire);
    const auto i = LowerBound(table, id);
    return i != table.m_vRecords.end() && i->first == id ? static_cast<TRecord*>(i->second.get()) : nullptr;
}

UISyncManager::Session::Session(UISyncManager* pManager) : m_pManager(pManager)
{
    TImpl& impl = *m_pManager->m_pImpl;
    impl.m_Mutex.lock();
    // Only the outermost session copies and publishes; inner ones change the same copy.
    if (impl.m_iDepth++ == 0)
        impl.m_pNext = std::make_unique<TTable>(*impl.m_pActive.load(std::memory_order_relaxed));
}
UISyncManager::Session::~Session()
{
    TImpl& impl = *m_pManager->m_pImpl;
    if (--impl.m_iDepth == 0) {
        // The release also leaves m_pNext null, the sign that no session is open.
        std::unique_ptr<TTable> pOld(impl.m_pActive.exchange(impl.m_pNext.release(), std::memory_order_acq_rel));
        impl.m_vRetired.push_back({ RealMonotonicSeconds(), std::move(pOld) });
        impl.DropRetired();
    }
    impl.m_Mutex.unlock();
}

void UISyncManager::ParameterDefineNew_InSession(TID id, char const* pName, double dMin, double dMax, double dInitial,
                                                 UIPostProcessAlg eAlg, int, double)
{
    if (!m_pImpl->m_pNext || id == 0)
        return;
    // A redefined id gets a fresh record: decay, hold time, the last-known flag and the shown
    // value start over, so settings must follow the definition.
    auto pRecord = std::make_shared<TRecord>();
    pRecord->m_Definition = { id, pName ? pName : "", dMin, dMax, dInitial, eAlg };
    TTable& table = *m_pImpl->m_pNext;
    const auto i = LowerBound(table, id);
    if (i != table.m_vRecords.end() && i->first == id)
        i->second = pRecord;
    else
        table.m_vRecords.insert(i, { id, pRecord });
}
void UISyncManager::ParameterUndefine_InSession(TID id)
{
    if (m_pImpl->m_pNext)
        std::erase_if(m_pImpl->m_pNext->m_vRecords, [=](const auto& entry) { return entry.first == id; });
}
void UISyncManager::ParameterDefineNew_MT(TID id, char const* pName, double dMin, double dMax, double dInitial,
                                          UIPostProcessAlg eAlg, int, double)
{
    const Session session(this);
    ParameterDefineNew_InSession(id, pName, dMin, dMax, dInitial, eAlg);
}
void UISyncManager::ParameterUndefine_MT(TID id)
{
    const Session session(this);
    ParameterUndefine_InSession(id);
}

// Finds a value in the open session, or else in the published table
UISyncManager::TRecord* UISyncManager::Edit(TID id)
{
    if (!m_pImpl->m_pNext)
        return Find(id);
    TTable& table = *m_pImpl->m_pNext;
    const auto i = LowerBound(table, id);
    return i != table.m_vRecords.end() && i->first == id ? static_cast<TRecord*>(i->second.get()) : nullptr;
}
void UISyncManager::SetDecayRateForParameterWithID(TID id, double dBPerSecond)
{
    const std::lock_guard lock(m_pImpl->m_Mutex);
    if (TRecord* p = Edit(id))
        p->m_dDecay = dBPerSecond;
}
void UISyncManager::SetHoldTimeForParameterWithID(TID id, double dSeconds)
{
    const std::lock_guard lock(m_pImpl->m_Mutex);
    if (TRecord* p = Edit(id))
        p->m_dHold = dSeconds;
}
void UISyncManager::SetReturnLastKnownValueForParameterWithID(TID id, bool b)
{
    const std::lock_guard lock(m_pImpl->m_Mutex);
    if (TRecord* p = Edit(id))
        p->m_bLastKnown = b;
}

void UISyncManager::SetValueAtSamplePosition(TID id, double dValue, long long, double)
{
    TRecord* const p = id ? Find(id) : nullptr;
    if (!p)
        return;
    // NaN isn't above 0, so it counts as the minimum.
    if (!std::isfinite(dValue)) // infinity would hold a peak for ever
        dValue = dValue > 0.0 ? p->m_Definition.m_dMax : p->m_Definition.m_dMin;
    TPosted& posted = p->m_aPosted[p->m_iSide.load(std::memory_order_acquire)];
    // The first post after a reset discards what this side had gathered. The plain load comes
    // first, so that ordinary posts skip the costlier exchange.
    if (p->m_bOld.load(std::memory_order_relaxed) && p->m_bOld.exchange(false, std::memory_order_acq_rel))
        posted.m_uCount.store(0, std::memory_order_relaxed);
    posted.Add(dValue);
}

void UISyncManager::ResetParameterBuffer(TID id)
{
    if (TRecord* p = id ? Find(id) : nullptr) {
        // Set before m_bReset: a reader that sees the reset then can't miss this flag and take
        // older values for new ones.
        p->m_bOld.store(true, std::memory_order_relaxed);
        p->m_bReset.store(true, std::memory_order_release);
    }
}

double UISyncManager::GetValueForNextUIScreenUpdate(TID id)
{
    TRecord* const p = id ? Find(id) : nullptr;
    if (!p)
        return 0.0;
    const double dNow = MonotonicSeconds(), dSince = dNow - std::exchange(p->m_dReadTime, dNow);
    const bool bReset = p->m_bReset.exchange(false, std::memory_order_acq_rel),
               bOld = bReset && p->m_bOld.exchange(false, std::memory_order_acq_rel);
    const int iSide = p->m_iSide.load(std::memory_order_relaxed);
    // The side now opened to posts was emptied by the previous read. Reading uses posts up, so two
    // readers of one value would each miss some.
    p->m_iSide.store(1 - iSide, std::memory_order_release);
    TPosted& posted = p->m_aPosted[iSide];
    const unsigned uCount = posted.m_uCount.exchange(0, std::memory_order_acquire);
    const double dLatest = posted.m_dLatest, dMin = posted.m_dMin, dMax = posted.m_dMax, dSum = posted.m_dSum;
    if (bReset)
        p->m_bShown = false;
    // No post has come since the reset, so all that was gathered is stale; the exchange of the
    // count has already discarded it.
    if (bOld)
        return p->m_Definition.m_dInitial;
    const UIPostProcessAlg eAlg = p->m_Definition.m_eAlg;
    if (uCount > 0)
        p->m_dPostTime = dNow;
    if (eAlg == kSyncPeak) {
        if (!p->m_bShown && uCount == 0)
            return p->m_Definition.m_dInitial;
        double dFallen = p->m_bShown ? p->m_dShown : -std::numeric_limits<double>::infinity();
        // Only time after the hold counts: held until 10.0 and read at 9.9 and 10.1, a peak with
        // decay 20 falls by 20 * 0.1 = 2, not 4. It stops at the minimum.
        if (p->m_bShown && dNow > p->m_dHoldUntil)
            dFallen =
                std::max(dFallen - p->m_dDecay * std::min(dSince, dNow - p->m_dHoldUntil), p->m_Definition.m_dMin);
        // An equal value renews the hold too; lower ones don't show while the peak falls.
        if (uCount > 0 && dMax >= dFallen) {
            dFallen = dMax;
            p->m_dHoldUntil = dNow + p->m_dHold;
        }
        p->m_bShown = true;
        return p->m_dShown = dFallen;
    }
    if (uCount > 0) {
        p->m_bShown = true;
        return p->m_dShown = eAlg == kSyncMaximum   ? dMax
                             : eAlg == kSyncMinimum ? dMin
                             : eAlg == kSyncMean    ? dSum / double(uCount)
                                                    : dLatest;
    }
    // Without new posts the last result stays for half a second, counted from the read that found
    // the last post. Then the initial value returns, unless m_bLastKnown is set.
    return p->m_bShown && (p->m_bLastKnown || dNow - p->m_dPostTime <= 0.5) ? p->m_dShown : p->m_Definition.m_dInitial;
}

std::vector<UISyncManager::DefinedValue> UISyncManager::List()
{
    const std::lock_guard lock(m_pImpl->m_Mutex);
    std::vector<DefinedValue> v;
    for (const auto& entry : m_pImpl->m_pActive.load()->m_vRecords)
        v.push_back(static_cast<TRecord*>(entry.second.get())->m_Definition);
    return v;
}
void UISyncManager::ResetForTests()
{
    const Session session(this);
    m_pImpl->m_pNext->m_vRecords.clear();
}

void CSyncValues::Undefine()
{
    if (m_vDefined.empty())
        return;
    UISyncManager* const p = UISyncManager::SharedInstance(0);
    // One session around the loop copies and publishes the table once, not for each id.
    const UISyncManager::Session session(p);
    for (UISyncManager::TID id : m_vDefined)
        p->ParameterUndefine_InSession(id);
    m_vDefined.clear();
}

void CSyncValues::Define(unsigned uIndex, char const* pName, double dMin, double dMax, double dInitial,
                         UIPostProcessAlg eAlg, double dDecay)
{
    UISyncManager* const p = UISyncManager::SharedInstance(0);
    const UISyncManager::Session session(p);
    const UISyncManager::TID id = ID(uIndex);
    p->ParameterDefineNew_InSession(id, pName, dMin, dMax, dInitial, eAlg);
    // Works before the session ends because Edit looks in the session's copy first, the only place
    // that has the new record yet.
    if (dDecay > 0.0)
        p->SetDecayRateForParameterWithID(id, dDecay);
    if (std::find(m_vDefined.begin(), m_vDefined.end(), id) == m_vDefined.end())
        m_vDefined.push_back(id);
}
}
