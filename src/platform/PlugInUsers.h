/*
 * Connects a plug-in with its users, such as editors, and defines the records that they exchange.
 * A host passes a VXPlugInUser to ConnectUser; the plug-in's Broadcast methods then bring news to
 * the users, who fetch the new state through the getters of VXProxyPlugIn and send changes back by
 * its setters and Notify. Data crosses as void const* property-list objects: the
 * VXPlugInUserDataCpp classes build such an object on one side and read it on the other, tied
 * together by a kind and by key strings. IdleTick has to be called regularly, or waiting news
 * isn't delivered. The rest builds parameter trees, keeps lists of callbacks and makes editors.
 */
#pragma once
#include "platform/Collections.h"
#include "platform/PlugInTypes.h"
#include "platform/SpeakerLayouts.h"
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

// Editors and other users of one plug-in, and the news that they get

// Identifiers of properties and sync values. The results are borrowed; objects of other kinds read as 0.
void const* MakePropertyID(long lMain);
void const* MakeCompletePropertyID(long lMain, long lSub); // lSub -1: all
void const* MakeCustomPropertyID(long lMain, long lSub, void const* pCustom);
void const* MakeSyncValueID(long lIndex, long lChannel);
// Use this instead of ==, which would compare only the addresses of the two objects.
inline bool EditorIDsEqual(void const* a, void const* b) { return KolxEqual(a, b); }

// Reads an identifier without keeping it: the class stores the bare pointer and takes no
// reference. Use it while the identifier is sure to exist, for instance inside PropertyChanged,
// and don't store it.
class VXPropertyIDCpp
{
public:
    explicit VXPropertyIDCpp(void const* pID) : m_pID(pID) {}
    long GetMainID() const;
    long GetSubID() const;
    void const* GetCustomData() const;

private:
    void const* m_pID;
};
// Holds a bare pointer like VXPropertyIDCpp, so the same limit on its lifetime applies.
class VXSyncValueIDCpp
{
public:
    explicit VXSyncValueIDCpp(void const* pID) : m_pID(pID) {}
    long GetIndex() const;
    long GetChannel() const;

private:
    void const* m_pID;
};

// The bodies are empty, so a user overrides only the news that it wants. The signatures must match
// exactly; mark overrides with override, or a slip creates a new method that is never called by
// the plug-in.
class VXPlugInUser
{
public:
    virtual ~VXPlugInUser() = default;
    // News of parameters: pValue is null, ask the plug-in
    virtual void ParameterInfoChanged(long lID, void const* pValue) {}
    virtual void ParameterMenuItemsChanged(long lID, void const* pValue) {}
    virtual void ParameterStateChanged(long lID, void const* pValue) {}
    virtual void ParameterValueChanged(long lID, void const* pValue) {}
    virtual void ParameterValueStringsChanged(long lID, void const* pValue) {}
    // Take the identifier apart with VXPropertyIDCpp. A sub-number of -1 means that all
    // sub-properties are concerned, so comparing with one complete identifier isn't enough.
    virtual void PropertyChanged(void const* pPropertyID, void const* pValue) {}
    // lCode is one of the numbers in EUserNews that go to users, or a plug-in's own number from
    // 1000 on. Ignore unknown codes, since plug-ins can add some.
    virtual void Notified(long lCode, void const* pValue) {}
};

// The plug-in as its users see it. News sent on the main thread reaches them at once, unless it is to be delayed; from
// other threads it waits, without a lock or an allocation, for the next IdleTick.
class VXProxyPlugIn
{
public:
    // Numbers of messages between users and the plug-in; a plug-in's own ones begin at 1000
    enum EUserNews : long {
        // To the plug-in, by Notify, with the parameter's number as an object: an editor holds a knob, and lets it go
        kNewsTouchBegins = 2,
        // Each touch that a user begins has to be ended with the same parameter number, or the
        // plug-in goes on believing that the knob is held.
        kNewsTouchEnds = 3,
        // To the plug-in, by Notify. A user that leaves is still among the users then.
        kNewsUserConnected = 5,
        kNewsUserLeaves = 6,
        // To users, by BroadcastNotification
        kNewsEditorDisabled = 8,
        kNewsEditorEnabled = 9,
        kNewsSettingWillChange = 10,
        kNewsSettingDidChange = 11
    };

    // The constructor and the destructor are defined where TWaiting is complete, because the
    // unique_ptr to it has to be able to delete it. Moving either of them into this header
    // wouldn't compile.
    VXProxyPlugIn();
    virtual ~VXProxyPlugIn();

    virtual void* GetCommunicator(VXPlugInUserCommunicationChannel) { return nullptr; }
    virtual void* CreateCommunicator(VXPlugInUserCommunicationChannel) { return nullptr; }
    virtual bool SupportsEditorViewControllers() { return false; }
    // Reads an atomic counter and not the list of users, so other threads may ask, too.
    virtual long NumPlugInUsers() { return m_lUsers; }
    // Goes by the editors alone. It can be false while NumPlugInUsers is above 0, when the
    // connected users have no user interface.
    virtual bool HasPlugInUser() const { return m_lEditors > 0; }
    virtual void PlugInUserDidConnect(long long llUser, bool bIsUserInterface) {}
    virtual void PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface) {}

    // The getters from here on have neutral defaults: null, 0 or an empty body. An override can
    // return one of the records below directly, since they convert to void const*; the caller
    // wraps the pointer in the same record class to read it, and doesn't release it.
    virtual void const* GetParameterInfo(long) { return nullptr; }
    virtual void const* GetParameterMenuItems(long) { return nullptr; }
    virtual void const* GetParameterState(long) { return nullptr; }
    virtual void const* GetParameterValue(long) { return nullptr; }
    virtual void const* GetParameterValueStrings(long) { return nullptr; }
    virtual float GetParameterFloatingValue(long) { return 0.0f; }
    virtual long GetParameterPositionValue(long) { return 0; }
    virtual __KolxString const* GetParameterStringValue(long) { return nullptr; }
    virtual __KolxString const* GetParameterUnit(long) { return nullptr; }
    virtual void SetParameterFloatingValue(long, float) {}
    virtual void SetParameterPositionValue(long, long) {}
    virtual void SetParameterStringValue(long, __KolxString const*) {}
    virtual void SetParameterState(long, void const*) {}
    // The argument is an identifier from MakePropertyID or its relatives, not a number. Null
    // stands for a property that the plug-in doesn't have, which is why the default answers it.
    virtual void const* GetProperty(void const*) { return nullptr; }
    virtual void const* GetPropertyInfo(void const*) { return nullptr; }
    virtual void const* GetSyncValueInfo(void const*) { return nullptr; }
    virtual void SetProperty(void const*, void const*) {}
    // Takes the codes that EUserNews marks as going to the plug-in. For the touch codes the second
    // argument is a number object with the parameter's number, not the number cast to a pointer.
    virtual void Notify(long, void const*) {}
    virtual void UserIdle() {}
    virtual bool IsSetUp() const { return true; }     // false: IdleTick doesn't call UserIdle
    virtual bool TellsLater() const { return false; } // true: news from the main thread waits, too

    // bDelayed makes a difference only on the main thread, as news from other threads waits in any
    // case. Delay news if a user's answer to it could call back into code that isn't ready for
    // that yet.
    virtual void BroadcastParameterInfoChange(long lID, void const* pValue, bool bDelayed);
    virtual void BroadcastParameterMenuItemsChange(long lID, void const* pValue, bool bDelayed);
    virtual void BroadcastParameterStateChange(long lID, void const* pValue, bool bDelayed);
    virtual void BroadcastParameterValueChange(long lID, void const* pValue, bool bDelayed);
    virtual void BroadcastParameterValueStringsChange(long lID, void const* pValue, bool bDelayed);
    virtual void BroadcastPropertyChange(void const* pPropertyID, void const* pValue, bool bDelayed);
    virtual void BroadcastNotification(long lCode, void const* pValue, bool bDelayed);
    virtual bool BroadcastParameterValueChangeAlwaysDelayed(long) const { return false; }
    // Up to how many changes at a time users want to get one by one; without effect here
    virtual int DelayedParameterChangeCapacity() { return 10; }
    virtual bool IsParameterUsed(long) const { return true; }

    // The flag is a plain bool, unlike the counters, so set and read it on the same thread.
    bool AcceptUserSideChanges() const { return m_bAcceptUserSideChanges; }
    void SetAcceptUserSideChanges(bool b) { m_bAcceptUserSideChanges = b; }

    // For the host
    long long ConnectUser(VXPlugInUser* pUser, bool bIsUserInterface);
    void DisconnectUser(long long llUser);
    void IdleTick(); // on the main thread, about every 50 ms: delivers waiting news, then calls UserIdle

private:
    // The entries match the seven Broadcast methods above and the seven news methods of
    // VXPlugInUser, one to one. A new sort of news needs an addition in all three places.
    enum EKind : int { kInfo, kMenuItems, kState, kValue, kValueStrings, kProperty, kNotification };
    struct TUser
    {
        long long m_llID;
        // Not owned, as the raw pointer shows: the user has to stay alive until DisconnectUser has
        // returned for its number.
        VXPlugInUser* m_pUser;
        bool m_bIsUserInterface;
    };
    struct TWaiting;

    // One path for all sorts of news. pProperty matters only for kProperty; the other sorts are
    // told apart by lID, which holds the code in the case of a notification. Tell has no bDelayed,
    // because the choice between now and later is made before it.
    void Broadcast(EKind eKind, long lID, void const* pProperty, void const* pValue, bool bDelayed);
    void Tell(EKind eKind, long lID, void const* pProperty, void const* pValue);

    std::vector<TUser> m_vUsers;
    // Copies of what the list would tell, atomic so that the two queries above needn't touch
    // m_vUsers. Whoever changes the list has to change them as well.
    std::atomic<long> m_lUsers{ 0 }, m_lEditors{ 0 };
    // Numbers start at 1, so 0 is free to mean no user.
    long long m_llNextUser = 1;
    bool m_bAcceptUserSideChanges = true;
    std::unique_ptr<TWaiting> m_pWaiting;
};

// Records that plug-ins and users exchange: value classes that turn into one borrowed property-list object
class VXPlugInUserDataCpp
{
public:
    // Takes a further reference and lends it, so the object outlives this record and a function
    // may return a local record as void const*. Every conversion yields the same object, not a
    // copy: finish filling the record before handing it over.
    operator void const*() const { return KolxLend(KolxRetain(m_pValues.Get())); }
    // Ask this after wrapping a received pointer. Put, PutText and PutBool use m_pValues without a
    // test, so they are only for valid records.
    bool IsValid() const { return bool(m_pValues); }

protected:
    explicit VXPlugInUserDataCpp(char const* pKind);             // a new record
    VXPlugInUserDataCpp(char const* pKind, void const* pValues); // a received one; invalid if it is of another kind
    // Made for objects that were just created, whose single reference the dictionary receives.
    // Passing a borrowed object here would release a reference that belongs to somebody else; use
    // Set for those.
    void Put(char const* pKey, void const* pNew) { m_pValues->Put(pKey, pNew); } // takes over the reference
    void PutText(char const* pKey, __KolxString const* pText)
    {
        // Null leaves the key out, and Text then answers null again, so an absent text survives
        // the exchange as absent and doesn't become an empty one.
        if (pText)
            m_pValues->Set(pKey, pText);
    }
    // Calls Set and not Put, because the two constants are shared and no reference to them was
    // made for this record.
    void PutBool(char const* pKey, bool b) { m_pValues->Set(pKey, b ? kKolxTrue : kKolxFalse); }
    // Null means either an invalid record or an absent key. The readers below pass it on to their
    // conversions, so a getter can't tell the two cases apart; where that matters, ask IsValid
    // first.
    void const* Get(char const* pKey) const { return m_pValues ? m_pValues->Get(pKey) : nullptr; }
    long Long(char const* pKey) const { return LongFromKolxNumber(Get(pKey)); }
    float Float(char const* pKey) const { return float(DoubleFromKolxNumber(Get(pKey))); }
    bool IsTrue(char const* pKey) const { return KolxBoolIsTrue(Get(pKey)); }
    // The text still belongs to the record. Retain it if it is needed for longer than the record
    // exists.
    __KolxString const* Text(char const* pKey) const { return KolxCast<__KolxString>(Get(pKey)); }
    KolxRef<__KolxDictionary> m_pValues;
};

// As in all records here, the constructor and the getters are linked only by the key strings. A
// misspelt key is no error for the compiler; its getter just finds nothing.
class VXPlugInUserDataCpp_ParameterInfo : public VXPlugInUserDataCpp
{
public:
    // The four positions are all of type long and come in the order default, min, neutral, max.
    // The compiler doesn't notice if two are swapped, nor does it for the four flags at the end.
    VXPlugInUserDataCpp_ParameterInfo(__KolxString const* pName, __KolxString const* pShortName,
                                      __KolxString const* pPrefix, long lDefault, long lMin, long lNeutral, long lMax,
                                      float fMin, float fMax, bool bAutomatable, bool bTwoState, bool bMenu,
                                      bool bFlag4000);
    explicit VXPlugInUserDataCpp_ParameterInfo(void const* p) : VXPlugInUserDataCpp("parameterInfo", p) {}
    __KolxString const* GetName() const { return Text("name"); }
    __KolxString const* GetShortName() const { return Text("shortName"); }
    __KolxString const* GetPrefix() const { return Text("prefix"); }
    long GetDefaultPosition() const { return Long("default"); }
    long GetMinPosition() const { return Long("min"); }
    long GetNeutralPosition() const { return Long("neutral"); }
    long GetMaxPosition() const { return Long("max"); }
    float GetMinValue() const { return Float("minValue"); }
    float GetMaxValue() const { return Float("maxValue"); }
    bool IsAutomatable() const { return IsTrue("automatable"); }
    bool IsTwoState() const { return IsTrue("twoState"); }
    bool IsMenu() const { return IsTrue("menu"); }
    bool HasFlag4000() const { return IsTrue("flag4000"); }
};

class VXPlugInUserDataCpp_ParameterValue : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_ParameterValue(long lPosition, float fValue, __KolxString const* pText,
                                       __KolxString const* pUnit);
    explicit VXPlugInUserDataCpp_ParameterValue(void const* p) : VXPlugInUserDataCpp("parameterValue", p) {}
    long GetPosition() const { return Long("position"); }
    float GetValue() const { return Float("value"); }
    __KolxString const* GetText() const { return Text("text"); }
    __KolxString const* GetUnit() const { return Text("unit"); }
};

class VXPlugInUserDataCpp_ParameterMenuItem : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_ParameterMenuItem(int iTag, __KolxString const* pTitle, __KolxString const* pShortTitle,
                                          __KolxString const* pThird, __KolxString const* pUnit,
                                          __KolxString const* pPath, bool bSeparator, bool bMarked, bool bEnabled,
                                          bool bVisible);
    explicit VXPlugInUserDataCpp_ParameterMenuItem(void const* p) : VXPlugInUserDataCpp("menuItem", p) {}
    // Makes the item for which IsEnd is true. The public constructor has no argument for that, so
    // menus get their end items from here.
    static VXPlugInUserDataCpp_ParameterMenuItem VXPlugInUserDataCpp_ParameterMenuEndItem(bool bMarked);
    int GetTag() const { return int(Long("tag")); }
    __KolxString const* GetTitle() const { return Text("title"); }
    __KolxString const* GetShortTitle() const { return Text("shortTitle"); }
    __KolxString const* GetUnit() const { return Text("unit"); }
    __KolxString const* GetPath() const { return Text("path"); }
    bool IsSeparator() const { return IsTrue("separator"); }
    bool IsMarked() const { return IsTrue("marked"); }
    bool IsEnabled() const { return IsTrue("enabled"); }
    bool IsVisible() const { return IsTrue("visible"); }
    bool IsEnd() const { return IsTrue("end"); }
};

// Lists of records or texts
class VXPlugInUserDataCpp_List : public VXPlugInUserDataCpp
{
public:
    // An invalid list counts 0 items, so a loop up to Count needs no test before it. Items is
    // looked up anew in each call; fetch the count once in long loops.
    long Count() const { return Items() ? Items()->Count() : 0; }
    void const* At(long i) const { return Items() ? Items()->At(i) : nullptr; }

protected:
    explicit VXPlugInUserDataCpp_List(char const* pKind) : VXPlugInUserDataCpp(pKind)
    {
        // CreateMutable returns a new reference, which Put takes over. Every list made by this
        // constructor therefore has its array from the start, even if nothing is added.
        Put("items", __KolxArray::CreateMutable());
    }
    VXPlugInUserDataCpp_List(char const* pKind, void const* p) : VXPlugInUserDataCpp(pKind, p) {}
    // The const_cast is right only for lists from the first constructor, whose array was created
    // as mutable. Don't call it on a received list: its array may be missing or belong to the
    // sender.
    void Append(void const* p) { const_cast<__KolxArray*>(Items())->Append(p); }
    __KolxArray const* Items() const { return KolxCast<__KolxArray>(Get("items")); }
};
class VXPlugInUserDataCpp_ParameterMenuItems : public VXPlugInUserDataCpp_List
{
public:
    VXPlugInUserDataCpp_ParameterMenuItems() : VXPlugInUserDataCpp_List("menuItems") {}
    explicit VXPlugInUserDataCpp_ParameterMenuItems(void const* p) : VXPlugInUserDataCpp_List("menuItems", p) {}
    // The item converts to its property-list object here, so change it before adding it, not
    // afterwards.
    void Add(VXPlugInUserDataCpp_ParameterMenuItem const& item) { Append(item); }
};
// The items are plain texts, not records with a kind: cast what At returns to __KolxString, and
// don't wrap it in a record class.
class VXPlugInUserDataCpp_ParameterValueStrings : public VXPlugInUserDataCpp_List
{
public:
    VXPlugInUserDataCpp_ParameterValueStrings() : VXPlugInUserDataCpp_List("valueStrings") {}
    explicit VXPlugInUserDataCpp_ParameterValueStrings(void const* p) : VXPlugInUserDataCpp_List("valueStrings", p) {}
    void Add(__KolxString const* pText) { Append(pText); }
};

// The four flags are stored separately. Nothing here derives IsWriteable from IsReadOnly or the
// reverse, so whoever makes the record sets both.
class VXPlugInUserDataCpp_ParameterState : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_ParameterState(bool bDisabled, bool bReadOnly, bool bHidden, bool bWriteable);
    explicit VXPlugInUserDataCpp_ParameterState(void const* p) : VXPlugInUserDataCpp("parameterState", p) {}
    bool IsDisabled() const { return IsTrue("disabled"); }
    bool IsReadOnly() const { return IsTrue("readOnly"); }
    bool IsHidden() const { return IsTrue("hidden"); }
    bool IsWriteable() const { return IsTrue("writeable"); }
};
class VXPlugInUserDataCpp_PropertyInfo : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_PropertyInfo(bool bSettable, bool bReadable);
    explicit VXPlugInUserDataCpp_PropertyInfo(void const* p) : VXPlugInUserDataCpp("propertyInfo", p) {}
    bool IsSettable() const { return IsTrue("settable"); }
    bool IsReadable() const { return IsTrue("readable"); }
};
class VXPlugInUserDataCpp_PlugInInfo : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_PlugInInfo(long lID, long lSubID, __KolxString const* pName, DrvPlugInType eType, bool b);
    explicit VXPlugInUserDataCpp_PlugInInfo(void const* p) : VXPlugInUserDataCpp("plugInInfo", p) {}
    long GetID() const { return Long("id"); }
    long GetSubID() const { return Long("subID"); }
    __KolxString const* GetName() const { return Text("name"); }
    // The enumeration travels as its number, so sender and receiver must be built with the same
    // values of DrvPlugInType.
    DrvPlugInType GetType() const { return DrvPlugInType(Long("type")); }
};
class VXPlugInUserDataCpp_IOConfiguration : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_IOConfiguration(TAudioBusFormat eIn, TAudioBusFormat eOut);
    explicit VXPlugInUserDataCpp_IOConfiguration(void const* p) : VXPlugInUserDataCpp("ioConfiguration", p) {}
    TAudioBusFormat GetInputFormat() const { return TAudioBusFormat(Long("in")); }
    TAudioBusFormat GetOutputFormat() const { return TAudioBusFormat(Long("out")); }
};
class VXPlugInUserDataCpp_SyncValueInfo : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_SyncValueInfo(__KolxString const* pName, double dMin, double dMax, unsigned long long uID,
                                      __KolxString const* pShortName = nullptr, __KolxString const* pUnit = nullptr);
    explicit VXPlugInUserDataCpp_SyncValueInfo(void const* p) : VXPlugInUserDataCpp("syncValueInfo", p) {}
    __KolxString const* GetName() const { return Text("name"); }
    // Read directly and not through Float, which would round the limit to single precision.
    double GetMin() const { return DoubleFromKolxNumber(Get("min")); }
    double GetMax() const { return DoubleFromKolxNumber(Get("max")); }
    // The number is read as a signed long and then cast, which restores identifiers in the upper
    // half of the range: a stored -1 reads as 18446744073709551615.
    unsigned long long GetID() const { return (unsigned long long)Long("id"); }
};
class VXPlugInUserDataCpp_Data : public VXPlugInUserDataCpp
{
public:
    VXPlugInUserDataCpp_Data(void const* pBytes, unsigned uLength);
    explicit VXPlugInUserDataCpp_Data(void const* p) : VXPlugInUserDataCpp("data", p) {}
    // Points into the data object that the record holds; copy the bytes if they are needed for
    // longer. Without data it answers null, and GetLength 0, so the pair can be used together.
    void const* GetBytes() const
    {
        __KolxData const* p = KolxCast<__KolxData>(Get("bytes"));
        return p ? p->Bytes() : nullptr;
    }
    unsigned GetLength() const
    {
        __KolxData const* p = KolxCast<__KolxData>(Get("bytes"));
        return p ? unsigned(p->Length()) : 0;
    }
};

// Plain arrays and dictionaries, also as arguments of properties
class VXPlugInUserDataCpp_Array
{
public:
    VXPlugInUserDataCpp_Array() : m_pItems(KolxAdopt(__KolxArray::CreateMutable())) {}
    // Wraps the received array itself and doesn't copy it, so Append would change it for everyone
    // who holds it. An object of another type gives an invalid array, on which Count and At still
    // work but Append must not be called.
    explicit VXPlugInUserDataCpp_Array(void const* p) : m_pItems(const_cast<__KolxArray*>(KolxCast<__KolxArray>(p))) {}
    operator void const*() const { return KolxLend(KolxRetain(m_pItems.Get())); }
    bool IsValid() const { return bool(m_pItems); }
    void Append(void const* p) { m_pItems->Append(p); }
    long Count() const { return m_pItems ? m_pItems->Count() : 0; }
    void const* At(long i) const { return m_pItems ? m_pItems->At(i) : nullptr; }

private:
    KolxRef<__KolxArray> m_pItems;
};
class VXPlugInUserDataCpp_Dictionary
{
public:
    VXPlugInUserDataCpp_Dictionary() : m_pValues(KolxAdopt(__KolxDictionary::CreateMutable())) {}
    explicit VXPlugInUserDataCpp_Dictionary(void const* p)
        : m_pValues(const_cast<__KolxDictionary*>(KolxCast<__KolxDictionary>(p)))
    {}
    operator void const*() const { return KolxLend(KolxRetain(m_pValues.Get())); }
    bool IsValid() const { return bool(m_pValues); }
    void SetValueForKey(void const* pValue, char const* pKey) { m_pValues->Set(pKey, pValue); }
    // The key is a number object, so the value is found again by GetObject(long), not by a text
    // with the same digits. The temporary key is released at the end of the statement. A literal 0
    // fits this overload and the one for texts equally and doesn't compile; write 0L.
    void SetValueForKey(void const* pValue, long lKey)
    {
        m_pValues->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), pValue);
    }
    void const* GetObject(char const* pKey) const { return m_pValues ? m_pValues->Get(pKey) : nullptr; }
    void const* GetObject(long lKey) const
    {
        return m_pValues ? m_pValues->Get(KolxAdopt(KolxNumberWithLong(lKey)).Get()) : nullptr;
    }
    // The type of the key chooses the overload of GetObject. As key is a variable by then,
    // GetBool(0) works and means the number 0.
    template <class K> bool GetBool(K key) const { return BoolFromKolxNumber(GetObject(key)); }
    template <class K> long GetLong(K key) const { return LongFromKolxNumber(GetObject(key)); }
    template <class K> float GetFloat(K key) const { return float(DoubleFromKolxNumber(GetObject(key))); }
    template <class K> __KolxString const* GetString(K key) const { return KolxCast<__KolxString>(GetObject(key)); }

private:
    KolxRef<__KolxDictionary> m_pValues;
};

// The tree from which editors build their controls: dictionaries of name, identifier and flags
class VXPlugInParameterTreeCreator
{
public:
    // The flags also decide the control. In PreferredControlForFlags the bit of value 2 goes
    // first: 3 gives 2, a switch; 1 gives a menu; 4 has neither bit and gives a slider.
    void AddParameter(__KolxString const* pName, long lID, long lFlags);
    void AddSyncValue(__KolxString const* pName, long lIndex);
    // Borrowed: retain the array if it has to outlive this creator. Parameters added later go into
    // the same array.
    __KolxArray const* ParameterTree() const { return m_pTree.Get(); }
    // 0 slider, 1 menu, 2 switch
    static long PreferredControlForFlags(long lFlags) { return lFlags & 2 ? 2 : lFlags & 1; }

private:
    KolxRef<__KolxArray> m_pTree = KolxAdopt(__KolxArray::CreateMutable());
};
class __KolxBundle;
// Reads and writes parameter trees in files. Answers new arrays, or null.
class PlugInPListHandler
{
public:
    // The caller owns the result and can hand it to a KolxRef with KolxAdopt.
    static __KolxArray* ReadLibraryPlist(char const* pName);
    static __KolxArray* ReadPlist(char const* pName, __KolxBundle const* pBundle);
    static void WriteLibraryPlist(__KolxArray const* pTree, char const* pName);
};

// A list of callbacks, named by their contexts. Entries may be added and removed during Iterate; after Remove has
// returned, nothing is called for its context.
class CAddRemoveIterateList
{
public:
    using TCallback = void (*)(void* pContext, unsigned uCode, void* pArgument);
    void Add(void* pContext, TCallback pCallback);
    void Remove(void* pContext);
    // Calls every entry with its own context and the same code and argument.
    void Iterate(unsigned uCode, void* pArgument);

private:
    struct TEntry
    {
        void* m_pContext;
        TCallback m_pCallback;
    };
    // Recursive, so that a callback may call Add or Remove on the thread that iterates. A Remove
    // on another thread has to wait for a running Iterate, so a callback must not in turn wait for
    // that thread.
    std::recursive_mutex m_Mutex;
    // Callbacks can make this vector grow or shrink during Iterate, so iterators and references
    // into it don't survive a call.
    std::vector<TEntry> m_vEntries;
};

// Where view data sources connect to a plug-in
class VXBaseViewDataSourceConnection
{
public:
    virtual ~VXBaseViewDataSourceConnection() = default;
    CAddRemoveIterateList m_DataSources;
    // Atomic, so that data sources on other threads can test it without a lock.
    std::atomic<bool> m_bClosing{ false }; // the plug-in is being deleted
};

// Makes editors, for hosts with a user interface. Without a factory there are none.
class KitViewController;
class VXPlugInViewLoader
{
public:
    using TFactory = std::function<KitViewController*(
        VXProxyPlugIn*, void const* pEditorID, VXPlugInUserCommunicationChannel, __KolxDictionary const* pArguments)>;
    // The result is an untyped pointer that goes back to CloseGPlugInViewController when the
    // editor is closed.
    static void* MakeGPlugInViewController(VXProxyPlugIn* pPlugIn, void const* pEditorID,
                                           VXPlugInUserCommunicationChannel eChannel,
                                           __KolxDictionary const* pArguments, void* pCallback);
    static void CloseGPlugInViewController(void* pController);
    static void SetFactory(TFactory factory); // tests, and hosts with a user interface
};
}

#pragma GCC diagnostic pop
