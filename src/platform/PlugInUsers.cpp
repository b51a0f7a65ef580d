/*
 * Carries news from a plug-in to its connected users, and makes the identifiers, records,
 * parameter trees, callback lists and editor controllers exchanged along the way. Each Broadcast
 * method ends in Broadcast, which either calls the users at once through Tell or leaves the news
 * in TWaiting, where it stays until the next IdleTick. Delayed news therefore depends on IdleTick
 * being called regularly. The number from ConnectUser is the key that DisconnectUser needs.
 * Identifiers are compared by content, so one made anew matches an earlier one. Records are
 * dictionaries marked with a kind, which is checked when a record is read back.
 */
#include "platform/PlugInUsers.h"
#include "platform/Bundles.h"
#include "platform/MainLoop.h"
#include "platform/PlatformConfig.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include "platform/VXDSPPlugIn.h"
#include <algorithm>
#include <array>
#include <filesystem>

inline namespace vxdsp {

// The answer for every key is the null object, not a null pointer.
void const* VXDSPPlugIn::GetValueForKey(void const*) { return kKolxNull; }

// Identifiers

namespace {
// Immutable after construction, so one object can serve several threads at once. The kind keeps a
// property and a sync value with the same two numbers apart.
class CPlugInID final : public KolxObject
{
public:
    enum EKind { kProperty, kSyncValue };
    CPlugInID(EKind eKind, long lFirst, long lSecond, void const* pCustom)
        : m_eKind(eKind), m_lFirst(lFirst), m_lSecond(lSecond), m_pCustom(static_cast<KolxObject const*>(pCustom))
    {}
    bool Equals(const KolxObject& other) const override
    {
        // The cast yields null for an object of another class, which then counts as unequal.
        CPlugInID const* p = KolxCast<CPlugInID>(&other);
        return p && p->m_eKind == m_eKind && p->m_lFirst == m_lFirst && p->m_lSecond == m_lSecond &&
               KolxEqual(p->m_pCustom.Get(), m_pCustom.Get());
    }
    // Leaves out the kind and the custom data. Equal identifiers still get equal hashes, as hashed
    // containers need; those that differ only in the left-out parts collide and are told apart by
    // Equals. For example, 3 and 2 give 3 * 31 + 2 = 95.
    size_t Hash() const override { return size_t(m_lFirst * 31 + m_lSecond); }
    std::string Describe(int) const override
    {
        return "<id " + std::to_string(m_lFirst) + ", " + std::to_string(m_lSecond) + ">";
    }

    const EKind m_eKind;
    const long m_lFirst, m_lSecond;
    const KolxRef<KolxObject const> m_pCustom;
};
} // namespace

// Common identifiers are made in advance, so that the audio thread creates none
static CPlugInID const* ReadyID(long lMain)
{
    // One table holds two ranges: places 0 to 31 are the main numbers 0 to 31, and places 32 to 95
    // are 1000 to 1063. These objects are shared and kept for the life of the process.
    static const auto s_aReady = [] {
        std::array<CPlugInID const*, 96> a;
        for (size_t i = 0; i < a.size(); ++i)
            a[i] = new CPlugInID(CPlugInID::kProperty, i < 32 ? long(i) : 1000 + long(i) - 32, 0, nullptr);
        return a;
    }();
    // The reverse of the filling above: 1008 is found at place 1008 - 1000 + 32 = 40. Both ranges
    // must match the loop there. Null means that no ready identifier exists.
    return lMain >= 0 && lMain < 32        ? s_aReady[lMain]
           : lMain >= 1000 && lMain < 1064 ? s_aReady[lMain - 1000 + 32]
                                           : nullptr;
}

// Makes a new object on each call, even for numbers in the ready table, because the table has no
// custom data.
void const* MakeCustomPropertyID(long lMain, long lSub, void const* pCustom)
{
    return KolxLend(new CPlugInID(CPlugInID::kProperty, lMain, lSub, pCustom));
}
// Only a sub number of 0 can use the ready table: 1010 with 0 gives the shared object, while 1010
// with 1, or 70 with 0, makes a new one.
void const* MakeCompletePropertyID(long lMain, long lSub)
{
    return lSub == 0 && ReadyID(lMain) ? ReadyID(lMain) : MakeCustomPropertyID(lMain, lSub, nullptr);
}
void const* MakePropertyID(long lMain) { return MakeCompletePropertyID(lMain, 0); }
void const* MakeSyncValueID(long lIndex, long lChannel)
{
    return KolxLend(new CPlugInID(CPlugInID::kSyncValue, lIndex, lChannel, nullptr));
}

// Answers null for a foreign object and for an identifier of the other kind, so that the getters
// below never read a sync value's index as a property's main number.
static CPlugInID const* AsID(void const* p, CPlugInID::EKind eKind)
{
    CPlugInID const* pID = KolxCast<CPlugInID>(p);
    return pID && pID->m_eKind == eKind ? pID : nullptr;
}
// 0 stands both for a real main number 0 and for something that isn't a property identifier; the
// caller can't tell these apart from the result.
long VXPropertyIDCpp::GetMainID() const
{
    CPlugInID const* p = AsID(m_pID, CPlugInID::kProperty);
    return p ? p->m_lFirst : 0;
}
long VXPropertyIDCpp::GetSubID() const
{
    CPlugInID const* p = AsID(m_pID, CPlugInID::kProperty);
    return p ? p->m_lSecond : 0;
}
void const* VXPropertyIDCpp::GetCustomData() const
{
    CPlugInID const* p = AsID(m_pID, CPlugInID::kProperty);
    return p ? p->m_pCustom.Get() : nullptr;
}
long VXSyncValueIDCpp::GetIndex() const
{
    CPlugInID const* p = AsID(m_pID, CPlugInID::kSyncValue);
    return p ? p->m_lFirst : 0;
}
long VXSyncValueIDCpp::GetChannel() const
{
    CPlugInID const* p = AsID(m_pID, CPlugInID::kSyncValue);
    return p ? p->m_lSecond : 0;
}

// Broadcasts

// News from other threads: one bit for each parameter and kind, and a ring for everything else
struct VXProxyPlugIn::TWaiting
{
    // Parameters 0 to 16383 have bits, in 256 words for each kind. News about higher or negative
    // numbers goes through the ring.
    static constexpr size_t kIDs = 16384, kWords = kIDs / 64, kRing = 256;
    struct TItem
    {
        // Says whose turn the slot is. Equal to a ticket u, it is free for the writer with that
        // ticket; u + 1 means filled; after reading it becomes u + 256, free for the next round.
        // Slot 0 thus goes 0, 1, 256, 257 and so on.
        std::atomic<size_t> m_uTurn;
        EKind m_eKind;
        long m_lCode;
        void const* m_pProperty;
        void const* m_pValue;
    };

    // The first index is the kind, so the five kinds from kInfo to kValueStrings must have the
    // values 0 to 4.
    std::atomic<uint64_t> m_aaBits[5][kWords] = {};
    std::atomic<bool> m_bAnyBits{ false };
    std::array<TItem, kRing> m_aRing;
    std::atomic<size_t> m_uIn{ 0 };
    // Not atomic, because only one thread at a time may take items out.
    size_t m_uOut = 0;

    TWaiting()
    {
        // Slot i starts free for ticket i, which is what Put expects in the first round.
        for (size_t i = 0; i < kRing; ++i)
            m_aRing[i].m_uTurn = i;
    }
    ~TWaiting()
    {
        // Items never told still hold the references that Put took. The bits own nothing and need
        // no such care.
        TItem item;
        while (Take(item)) {
            KolxRelease(item.m_pProperty);
            KolxRelease(item.m_pValue);
        }
    }
    // Any number of threads may call this; if the ring is full, the news is dropped
    void Put(EKind eKind, long lCode, void const* pProperty, void const* pValue)
    {
        // Tickets count up without wrapping at the ring's size; the remainder by 256 picks the
        // slot.
        size_t u = m_uIn.load(std::memory_order_relaxed);
        for (;;) {
            const size_t uTurn = m_aRing[u % kRing].m_uTurn.load(std::memory_order_acquire);
            if (uTurn == u) {
                // Winning this exchange makes the slot this thread's own until it stores the new
                // turn. If it fails, u has been reloaded with the current ticket and the loop
                // tries again.
                if (m_uIn.compare_exchange_weak(u, u + 1, std::memory_order_relaxed))
                    break;
            } else if (uTurn < u) {
                // The slot still holds an item from the round before. With ticket 256, slot 0
                // shows 1 if nobody has read it, and 1 < 256. Nothing has been retained yet, so
                // there is nothing to release.
                return;
            } else {
                // Another thread has taken this ticket in the meantime, so go on with the newest
                // one.
                u = m_uIn.load(std::memory_order_relaxed);
            }
        }
        TItem& item = m_aRing[u % kRing];
        item.m_eKind = eKind;
        item.m_lCode = lCode;
        // The caller may let go of its objects long before IdleTick runs, so the item holds
        // references of its own.
        item.m_pProperty = KolxRetain(pProperty);
        item.m_pValue = KolxRetain(pValue);
        // Must come last: the release order makes the fields above visible to the thread that sees
        // this turn in Take.
        item.m_uTurn.store(u + 1, std::memory_order_release);
    }
    bool Take(TItem& out)
    {
        TItem& item = m_aRing[m_uOut % kRing];
        // Also false if a writer has its ticket but hasn't finished. Later items then wait behind
        // it, which keeps the ring in the order of its tickets.
        if (item.m_uTurn.load(std::memory_order_acquire) != m_uOut + 1)
            return false;
        out.m_eKind = item.m_eKind;
        out.m_lCode = item.m_lCode;
        // The references move to the caller along with the pointers, and the caller must release
        // both.
        out.m_pProperty = item.m_pProperty;
        out.m_pValue = item.m_pValue;
        // Frees the slot only after everything has been copied out, since a writer may fill it
        // again from this moment.
        item.m_uTurn.store(m_uOut + kRing, std::memory_order_release);
        ++m_uOut;
        return true;
    }
};

VXProxyPlugIn::VXProxyPlugIn() : m_pWaiting(std::make_unique<TWaiting>()) {}
// Defined here because TWaiting must be a complete type where it is destroyed. News still waiting
// is released without being told.
VXProxyPlugIn::~VXProxyPlugIn() = default;

void VXProxyPlugIn::Tell(EKind eKind, long lID, void const* pProperty, void const* pValue)
{
    const std::vector<TUser> vUsers = m_vUsers; // a copy, because a user may connect or leave meanwhile
    for (const TUser& user : vUsers) {
        // Skips a user who has left since the copy was made, since its pointer may no longer be
        // valid. The comparison uses the number, which isn't given out twice, rather than the
        // pointer, which could have been connected anew. Users who join during the loop don't get
        // this news.
        if (std::none_of(m_vUsers.begin(), m_vUsers.end(), [&](const TUser& u) { return u.m_llID == user.m_llID; }))
            continue;
        switch (eKind) {
        case kInfo: user.m_pUser->ParameterInfoChanged(lID, pValue); break;
        case kMenuItems: user.m_pUser->ParameterMenuItemsChanged(lID, pValue); break;
        case kState: user.m_pUser->ParameterStateChanged(lID, pValue); break;
        case kValue: user.m_pUser->ParameterValueChanged(lID, pValue); break;
        case kValueStrings: user.m_pUser->ParameterValueStringsChanged(lID, pValue); break;
        case kProperty: user.m_pUser->PropertyChanged(pProperty, pValue); break;
        case kNotification: user.m_pUser->Notified(lID, pValue); break;
        }
    }
}

void VXProxyPlugIn::Broadcast(EKind eKind, long lID, void const* pProperty, void const* pValue, bool bDelayed)
{
    // News without listeners isn't kept for users who connect later. The count is atomic because
    // other threads read it here, while the list itself has no lock.
    if (m_lUsers.load(std::memory_order_relaxed) == 0)
        return;
    // Users are called directly only on the main thread, and have then heard the news before this
    // returns. Values can be held back for single parameters even there.
    if (!bDelayed && !TellsLater() && IsMainThread() &&
        !(eKind == kValue && BroadcastParameterValueChangeAlwaysDelayed(lID))) {
        Tell(eKind, lID, pProperty, pValue);
    } else if (eKind <= kValueStrings && !pValue && lID >= 0 && size_t(lID) < TWaiting::kIDs) {
        // Repeated news merges: a hundred changes of one parameter between two ticks are told
        // once. Parameter 130 sets bit 2 of word 2. A bit has no room for a value, so news with
        // one takes the ring.
        m_pWaiting->m_aaBits[eKind][lID / 64].fetch_or(uint64_t(1) << (lID % 64), std::memory_order_relaxed);
        // Set after the bit, so that IdleTick doesn't find the flag without the bit that goes with
        // it.
        m_pWaiting->m_bAnyBits.store(true, std::memory_order_release);
    } else {
        // Here come properties, notifications, news with a value and parameters without a bit.
        // These don't merge, and each takes a slot.
        m_pWaiting->Put(eKind, lID, pProperty, pValue);
    }
}

void VXProxyPlugIn::BroadcastParameterInfoChange(long lID, void const* p, bool b)
{
    Broadcast(kInfo, lID, nullptr, p, b);
}
void VXProxyPlugIn::BroadcastParameterMenuItemsChange(long lID, void const* p, bool b)
{
    Broadcast(kMenuItems, lID, nullptr, p, b);
}
void VXProxyPlugIn::BroadcastParameterStateChange(long lID, void const* p, bool b)
{
    Broadcast(kState, lID, nullptr, p, b);
}
void VXProxyPlugIn::BroadcastParameterValueChange(long lID, void const* p, bool b)
{
    Broadcast(kValue, lID, nullptr, p, b);
}
void VXProxyPlugIn::BroadcastParameterValueStringsChange(long lID, void const* p, bool b)
{
    Broadcast(kValueStrings, lID, nullptr, p, b);
}
void VXProxyPlugIn::BroadcastPropertyChange(void const* pID, void const* p, bool b)
{
    Broadcast(kProperty, 0, pID, p, b);
}
void VXProxyPlugIn::BroadcastNotification(long lCode, void const* p, bool b)
{
    Broadcast(kNotification, lCode, nullptr, p, b);
}

// Tells the bits first, by kind and then by parameter number, and the ring afterwards. The order
// in which news arrived is therefore kept only within the ring. Must run where users may be called
// and where no other thread changes their list.
void VXProxyPlugIn::IdleTick()
{
    const KolxReleaseScope scope;
    TWaiting& waiting = *m_pWaiting;
    // The flag is cleared before the words are read; news that comes in meanwhile sets it again,
    // and the next tick looks once more. Each word is emptied in one step and then worked off from
    // its lowest bit: 12 gives bits 2 and 3, because u & (u - 1) removes the lowest one. Bit 2 of
    // word 2 becomes parameter 130 again.
    if (waiting.m_bAnyBits.exchange(false, std::memory_order_acquire))
        for (int iKind = kInfo; iKind <= kValueStrings; ++iKind)
            for (size_t w = 0; w < TWaiting::kWords; ++w)
                for (uint64_t u = waiting.m_aaBits[iKind][w].exchange(0, std::memory_order_relaxed); u; u &= u - 1)
                    Tell(EKind(iKind), long(w) * 64 + __builtin_ctzll(u), nullptr, nullptr);
    TWaiting::TItem item;
    while (waiting.Take(item)) {
        Tell(item.m_eKind, item.m_lCode, item.m_pProperty, item.m_pValue);
        // Balances the references taken in Put, and only after the users have seen the objects.
        KolxRelease(item.m_pProperty);
        KolxRelease(item.m_pValue);
    }
    if (IsSetUp())
        UserIdle();
}

// The user is in the list and counted before the hook and the notice run, so news sent from these
// already reaches it. The pointer is only stored, so the user must disconnect before it goes away.
long long VXProxyPlugIn::ConnectUser(VXPlugInUser* pUser, bool bIsUserInterface)
{
    const long long llID = m_llNextUser++;
    m_vUsers.push_back({ llID, pUser, bIsUserInterface });
    ++m_lUsers;
    m_lEditors += bIsUserInterface;
    PlugInUserDidConnect(llID, bIsUserInterface);
    Notify(kNewsUserConnected, nullptr);
    return llID;
}

void VXProxyPlugIn::DisconnectUser(long long llUser)
{
    const auto Find = [&] {
        return std::find_if(m_vUsers.begin(), m_vUsers.end(), [=](const TUser& u) { return u.m_llID == llUser; });
    };
    // An unknown number, or a second call with the same one, does nothing.
    if (Find() == m_vUsers.end())
        return;
    const bool bIsUserInterface = Find()->m_bIsUserInterface;
    // The user is still listed during the notice and the hook, and can be told things until both
    // are done.
    Notify(kNewsUserLeaves, nullptr);
    PlugInUserWillDisconnect(llUser, bIsUserInterface);
    // Searched again, because the two calls above may have changed the list and made an earlier
    // iterator invalid. If they have already removed this user, the counters have been lowered too
    // and mustn't be lowered twice.
    const auto it = Find();
    if (it == m_vUsers.end())
        return;
    m_vUsers.erase(it);
    --m_lUsers;
    m_lEditors -= bIsUserInterface;
}

// Records

VXPlugInUserDataCpp::VXPlugInUserDataCpp(char const* pKind) : m_pValues(KolxAdopt(__KolxDictionary::CreateMutable()))
{
    Put("kind", KolxStringCreate(pKind));
}
VXPlugInUserDataCpp::VXPlugInUserDataCpp(char const* pKind, void const* pValues)
{
    // Takes over an existing record only if its kind fits; otherwise m_pValues isn't set here. The
    // dictionary is shared and not copied, so changes made through this object appear in the
    // original.
    __KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(pValues);
    __KolxString const* pText = pDictionary ? KolxCast<__KolxString>(pDictionary->Get("kind")) : nullptr;
    if (pText && pText->Text() == pKind)
        m_pValues = KolxRef<__KolxDictionary>(const_cast<__KolxDictionary*>(pDictionary));
}

VXPlugInUserDataCpp_ParameterInfo::VXPlugInUserDataCpp_ParameterInfo(
    __KolxString const* pName, __KolxString const* pShortName, __KolxString const* pPrefix, long lDefault, long lMin,
    long lNeutral, long lMax, float fMin, float fMax, bool bAutomatable, bool bTwoState, bool bMenu, bool bFlag4000)
    : VXPlugInUserDataCpp("parameterInfo")
{
    PutText("name", pName);
    PutText("shortName", pShortName);
    PutText("prefix", pPrefix);
    // Whole-number positions and the values they stand for have separate keys: "min" and "max" are
    // positions, "minValue" and "maxValue" are floats.
    Put("default", KolxNumberWithLong(lDefault));
    Put("min", KolxNumberWithLong(lMin));
    Put("neutral", KolxNumberWithLong(lNeutral));
    Put("max", KolxNumberWithLong(lMax));
    Put("minValue", KolxNumberWithFloat(fMin));
    Put("maxValue", KolxNumberWithFloat(fMax));
    PutBool("automatable", bAutomatable);
    PutBool("twoState", bTwoState);
    PutBool("menu", bMenu);
    PutBool("flag4000", bFlag4000);
}
VXPlugInUserDataCpp_ParameterValue::VXPlugInUserDataCpp_ParameterValue(long lPosition, float fValue,
                                                                       __KolxString const* pText,
                                                                       __KolxString const* pUnit)
    : VXPlugInUserDataCpp("parameterValue")
{
    Put("position", KolxNumberWithLong(lPosition));
    Put("value", KolxNumberWithFloat(fValue));
    PutText("text", pText);
    PutText("unit", pUnit);
}
VXPlugInUserDataCpp_ParameterMenuItem::VXPlugInUserDataCpp_ParameterMenuItem(
    int iTag, __KolxString const* pTitle, __KolxString const* pShortTitle, __KolxString const* pThird,
    __KolxString const* pUnit, __KolxString const* pPath, bool bSeparator, bool bMarked, bool bEnabled, bool bVisible)
    : VXPlugInUserDataCpp("menuItem")
{
    Put("tag", KolxNumberWithInt(iTag));
    PutText("title", pTitle);
    PutText("shortTitle", pShortTitle);
    PutText("third", pThird);
    PutText("unit", pUnit);
    PutText("path", pPath);
    PutBool("separator", bSeparator);
    PutBool("marked", bMarked);
    PutBool("enabled", bEnabled);
    PutBool("visible", bVisible);
}
VXPlugInUserDataCpp_ParameterMenuItem VXPlugInUserDataCpp_ParameterMenuItem::VXPlugInUserDataCpp_ParameterMenuEndItem(
    bool bMarked)
{
    // An end item has tag -1, no texts, and is neither enabled nor visible. What identifies it is
    // the "end" key, which ordinary items don't have.
    VXPlugInUserDataCpp_ParameterMenuItem item(-1, nullptr, nullptr, nullptr, nullptr, nullptr, false, bMarked, false,
                                               false);
    item.PutBool("end", true);
    return item;
}
VXPlugInUserDataCpp_ParameterState::VXPlugInUserDataCpp_ParameterState(bool bDisabled, bool bReadOnly, bool bHidden,
                                                                       bool bWriteable)
    : VXPlugInUserDataCpp("parameterState")
{
    PutBool("disabled", bDisabled);
    PutBool("readOnly", bReadOnly);
    PutBool("hidden", bHidden);
    PutBool("writeable", bWriteable);
}
VXPlugInUserDataCpp_PropertyInfo::VXPlugInUserDataCpp_PropertyInfo(bool bSettable, bool bReadable)
    : VXPlugInUserDataCpp("propertyInfo")
{
    PutBool("settable", bSettable);
    PutBool("readable", bReadable);
}
VXPlugInUserDataCpp_PlugInInfo::VXPlugInUserDataCpp_PlugInInfo(long lID, long lSubID, __KolxString const* pName,
                                                               DrvPlugInType eType, bool b)
    : VXPlugInUserDataCpp("plugInInfo")
{
    Put("id", KolxNumberWithLong(lID));
    Put("subID", KolxNumberWithLong(lSubID));
    PutText("name", pName);
    Put("type", KolxNumberWithInt(eType));
    PutBool("flag", b);
}
VXPlugInUserDataCpp_IOConfiguration::VXPlugInUserDataCpp_IOConfiguration(TAudioBusFormat eIn, TAudioBusFormat eOut)
    : VXPlugInUserDataCpp("ioConfiguration")
{
    Put("in", KolxNumberWithInt(eIn));
    Put("out", KolxNumberWithInt(eOut));
}
VXPlugInUserDataCpp_SyncValueInfo::VXPlugInUserDataCpp_SyncValueInfo(__KolxString const* pName, double dMin,
                                                                     double dMax, unsigned long long uID,
                                                                     __KolxString const* pShortName,
                                                                     __KolxString const* pUnit)
    : VXPlugInUserDataCpp("syncValueInfo")
{
    PutText("name", pName);
    Put("min", KolxNumberWithDouble(dMin));
    Put("max", KolxNumberWithDouble(dMax));
    // Stored as a signed number. With a 64-bit long, the highest identifier is kept as -1 and
    // becomes the same identifier again when cast back to unsigned.
    Put("id", KolxNumberWithLong(long(uID)));
    PutText("shortName", pShortName);
    PutText("unit", pUnit);
}
VXPlugInUserDataCpp_Data::VXPlugInUserDataCpp_Data(void const* pBytes, unsigned uLength) : VXPlugInUserDataCpp("data")
{
    Put("bytes", __KolxData::Create(pBytes, long(uLength)));
}

// Parameter trees

void VXPlugInParameterTreeCreator::AddParameter(__KolxString const* pName, long lID, long lFlags)
{
    // Entries stand in the tree in the order of the calls. A parameter is recognised by its
    // "parameterID" key, a sync value by "syncValueIndex".
    const auto pEntry = KolxAdopt(__KolxDictionary::CreateMutable());
    pEntry->Set("name", pName);
    pEntry->Put("parameterID", KolxNumberWithLong(lID));
    pEntry->Put("flags", KolxNumberWithLong(lFlags));
    m_pTree->Append(pEntry.Get());
}
void VXPlugInParameterTreeCreator::AddSyncValue(__KolxString const* pName, long lIndex)
{
    const auto pEntry = KolxAdopt(__KolxDictionary::CreateMutable());
    pEntry->Set("name", pName);
    pEntry->Put("syncValueIndex", KolxNumberWithLong(lIndex));
    m_pTree->Append(pEntry.Get());
}

static std::string TreeName(char const* pName)
{
    std::string s = pName ? pName : "";
    // A slash would lead into another folder, so "EQ/Comp" becomes "EQ-Comp.plist".
    std::replace(s.begin(), s.end(), '/', '-');
    return s + ".plist";
}
// Answers the tree only if the file's outermost object is an array. The caller then owns the
// reference; anything else is released here and gives null.
static __KolxArray* ReadTree(const std::string& sPath)
{
    KolxObject const* pTree = static_cast<KolxObject const*>(KolxPListCreateFromPath(sPath, true));
    if (KolxCast<__KolxArray>(pTree))
        return const_cast<__KolxArray*>(static_cast<__KolxArray const*>(pTree));
    KolxRelease(pTree);
    return nullptr;
}
// The user's own trees lie in the host's data folder. Under test they are ignored, so that results
// don't depend on the machine's files.
__KolxArray* PlugInPListHandler::ReadLibraryPlist(char const* pName)
{
    return AmIBeingTested() ? nullptr : ReadTree(HostDataFolder() + "/Parameter Trees/" + TreeName(pName));
}
// The trees delivered with a bundle, which are read under test as well.
__KolxArray* PlugInPListHandler::ReadPlist(char const* pName, __KolxBundle const* pBundle)
{
    return pBundle ? ReadTree(pBundle->Path() + "/Resources/" + TreeName(pName)) : nullptr;
}
void PlugInPListHandler::WriteLibraryPlist(__KolxArray const* pTree, char const* pName)
{
    if (AmIBeingTested())
        return;
    std::error_code error;
    // The folder may not exist before the first tree is written. With the error argument, a
    // failure is put there instead of being thrown.
    std::filesystem::create_directories(HostDataFolder() + "/Parameter Trees", error);
    KolxPListWritePath(pTree, HostDataFolder() + "/Parameter Trees/" + TreeName(pName), kPListXML);
}

// Data sources

void CAddRemoveIterateList::Add(void* pContext, TCallback pCallback)
{
    // The context is the key: adding it again replaces its callback, so one Remove is enough
    // however often it was added.
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    for (TEntry& entry : m_vEntries)
        if (entry.m_pContext == pContext) {
            entry.m_pCallback = pCallback;
            return;
        }
    m_vEntries.push_back({ pContext, pCallback });
}
void CAddRemoveIterateList::Remove(void* pContext)
{
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    std::erase_if(m_vEntries, [=](const TEntry& entry) { return entry.m_pContext == pContext; });
}
void CAddRemoveIterateList::Iterate(unsigned uCode, void* pArgument)
{
    // Held while the callbacks run, so once Remove returns on another thread, the context isn't
    // called any more. The mutex is recursive because a callback may itself add or remove entries.
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    // The loop runs over a copy, since changes by a callback would make iterators into the list
    // invalid. An entry removed meanwhile is skipped, and one added is first called in the next
    // pass.
    const std::vector<TEntry> vEntries = m_vEntries;
    for (const TEntry& entry : vEntries)
        if (std::any_of(m_vEntries.begin(), m_vEntries.end(),
                        [&](const TEntry& e) { return e.m_pContext == entry.m_pContext; }))
            entry.m_pCallback(entry.m_pContext, uCode, pArgument);
}

// Editors

static VXPlugInViewLoader::TFactory& ViewFactory()
{
    // Made at the first use, so a factory can be set even while other static objects are still
    // being constructed.
    static VXPlugInViewLoader::TFactory s_Factory;
    return s_Factory;
}
void VXPlugInViewLoader::SetFactory(TFactory factory) { ViewFactory() = std::move(factory); }
void* VXPlugInViewLoader::MakeGPlugInViewController(VXProxyPlugIn* pPlugIn, void const* pEditorID,
                                                    VXPlugInUserCommunicationChannel eChannel,
                                                    __KolxDictionary const* pArguments, void*)
{
    // Without a factory there are no editors, and the caller gets null.
    return ViewFactory() ? ViewFactory()(pPlugIn, pEditorID, eChannel, pArguments) : nullptr;
}
// Gives up one reference, so a factory must answer a counted object whose reference passes to the
// caller.
void VXPlugInViewLoader::CloseGPlugInViewController(void* pController) { KolxRelease(pController); }
}
