/*
 * Drives a test plug-in through the calls that hosts, editors and other users make, and compares
 * what comes back or is reported. Listeners collect short text tokens, and taking them empties the
 * store, so a check covers what happened since the last take. Other cases leave the shell aside
 * and try the list of plug-ins, the idle timer, data source connections and the printing of
 * events. The view factory and the idle timer are shared by the whole program, so the cases undo
 * what they set there.
 */
#include "TestHost.h"
#include "framework/DSPEvent.h"
#include "framework/DSPLibLoader.h"
#include "framework/TimedIdle.h"
#include "framework/ViewDataSourceBase.h"
#include "platform/MainLoop.h"
#include "platform/kit/ViewController.h"
#include <doctest/doctest.h>
#include <sstream>

CPlugInShell* NewInstanceCPlugInTestShell();

// A null from KolxStringUTF8 becomes "(none)": a missing path then shows in the comparison, and no
// std::string is built from null.
static std::string Text(void const* p)
{
    return KolxStringUTF8(KolxCast<__KolxString>(p)) ? KolxStringUTF8(KolxCast<__KolxString>(p)) : "(none)";
}

// Notes what it is told
class CUser : public VXPlugInUser
{
public:
    // Each call adds a letter for its kind, the number and a space, so a change of parameter 2
    // reads "v2 ".
    void ParameterValueChanged(long lID, void const*) override { m_s += "v" + std::to_string(lID) + " "; }
    void PropertyChanged(void const* pID, void const*) override
    {
        m_s += "p" + std::to_string(VXPropertyIDCpp(pID).GetMainID()) + " ";
    }
    void Notified(long lCode, void const*) override { m_s += "n" + std::to_string(lCode) + " "; }
    std::string Take() { return std::exchange(m_s, {}); }
    std::string m_s;
};

TEST_CASE("Menus reach the host item by item")
{
    const KolxReleaseScope scope;
    CTestPlugIn run(NewInstanceCPlugInTestShell());
    // Writes an item as title, "*" if marked, and path in brackets. "Sine*((none)) " is thus a
    // marked item without a path, and an end item gives "end" with no space behind it.
    const auto List = [&](long lID) {
        std::string s;
        const VXPlugInUserDataCpp_ParameterMenuItems items(run->GetParameterMenuItems(lID));
        for (long i = 0; i < items.Count(); ++i) {
            const VXPlugInUserDataCpp_ParameterMenuItem item(items.At(i));
            s += item.IsEnd()
                     ? "end"
                     : Text(item.GetTitle()) + (item.IsMarked() ? "*" : "") + "(" + Text(item.GetPath()) + ") ";
        }
        return s;
    };
    CHECK(List(6) == "Sine*((none)) Triangle((none)) ");
    CHECK(List(7) == "Selection1 AD*(GroupA) Selection1 B((none)) Selection1 A((none)) Selection1 AC(GroupA) end");
    CHECK(List(11) == "TestMenuCheck((none)) "); // a switch is one item with a mark
    run->SetParameterPositionValue(11, 1);
    CHECK(List(11) == "TestMenuCheck*((none)) ");
    // Value strings are counted apart from menu items: parameter 7 lists four titles and an end,
    // but has six strings.
    CHECK(VXPlugInUserDataCpp_ParameterValueStrings(run->GetParameterValueStrings(7)).Count() == 6);
}

TEST_CASE("Users read and set parameters and properties, and hear of changes")
{
    const KolxReleaseScope scope;
    CTestPlugIn run(NewInstanceCPlugInTestShell());
    CUser user;
    const long long llUser = run->ConnectUser(&user, true);

    // Ten positions make one unit here: 4.0 is position 40, and "5.5" further down is position 55.
    run->SetParameterFloatingValue(2, 4.0f);
    const VXPlugInUserDataCpp_ParameterValue value(run->GetParameterValue(2));
    CHECK(value.GetPosition() == 40);
    CHECK(Text(value.GetText()) + Text(value.GetUnit()) == "4.0%");
    CHECK(user.Take() == "v2 ");
    run->SetParameterStringValue(2, KolxCast<__KolxString>(KolxLend(KolxStringCreate("5.5"))));
    CHECK(run->GetParameterPositionValue(2) == 55);

    // Questions about a parameter that is not set for them
    VXPlugInUserDataCpp_Dictionary question;
    question.SetValueForKey(KolxLend(KolxNumberWithLong(2)), "parameterID");
    // 3.04 lies between positions 30 and 31. The answer rounds the position to 30 but keeps the
    // value as it was asked.
    question.SetValueForKey(KolxLend(KolxNumberWithFloat(3.04f)), "floating");
    const VXPlugInUserDataCpp_ParameterValue asked(run->GetProperty(MakeCustomPropertyID(9, 0, question)));
    CHECK(asked.GetPosition() == 30);
    CHECK(asked.GetValue() == 3.04f);
    CHECK_FALSE(run->GetProperty(MakeCustomPropertyID(9, 0, nullptr)));
    CCTRLController& hidden = *run->GetController(2); // from hosts: editors still ask
    hidden.SetFlag(CCTRLController::kFlagsInternal);
    for (long lPosition : { -1L, 0L, hidden.GetMaxPosition(), hidden.GetMaxPosition() + 1 }) {
        CAPTURE(lPosition);
        // The dictionary still holds parameterID 2 from above; only the position changes from
        // round to round. Both ends, 0 and the highest position, count as inside.
        question.SetValueForKey(KolxLend(KolxNumberWithLong(lPosition)), "position");
        const bool bInside = lPosition >= 0 && lPosition <= hidden.GetMaxPosition();
        CHECK((run->GetProperty(MakeCustomPropertyID(8, 0, question)) != nullptr) == bInside);
    }
    hidden.ClrFlag(CCTRLController::kFlagsInternal);
    CHECK_FALSE(run->GetPropertyInfo(MakePropertyID(16)));

    // Drops the tokens of the calls above, so that "p3 " can be compared alone.
    user.Take();
    run->SetProperty(MakePropertyID(3), kKolxTrue);
    CHECK(run->GetProperty(MakePropertyID(3)) == kKolxTrue);
    CHECK(user.Take() == "p3 ");
    // From here on neither the property nor the parameter takes a user's change: property 3 stays
    // true and parameter 2 stays at 55.
    run->SetAcceptUserSideChanges(false);
    run->SetProperty(MakePropertyID(3), kKolxFalse);
    run->SetParameterPositionValue(2, 1);
    CHECK(run->GetProperty(MakePropertyID(3)) == kKolxTrue);
    CHECK(run->GetParameterPositionValue(2) == 55);
    run->SetAcceptUserSideChanges(true);

    run.m_Host.TakeReports();
    user.Take();
    void const* pParameter = KolxLend(KolxNumberWithLong(2));
    // Two begins and two ends of a touch reach the host as one pair, "2:0 " and "2:1 ".
    for (long lCode : { 2, 2, 3, 3 })
        run->Notify(lCode, pParameter);
    CHECK(run.m_Host.TakeReports() == "2:0 2:1 "); // one touch

    std::vector<char> vSettings = SettingOf(*run);
    user.Take();
    // Three bytes can't hold a setting's header, so the load is refused with -1006.
    CHECK(run->SetSettings(vSettings.data(), 3, 0, nullptr) == -1006);
    CHECK(user.Take() == "n10 n11 "); // also around a load that fails
    // The user was declared after the plug-in and is destroyed before it, so it has to be
    // disconnected while both exist.
    run->DisconnectUser(llUser);
}

// Gives back the id it was made with, which lets the lookup by user id be tried without a
// connected user.
class CTestView : public KitViewController
{
public:
    explicit CTestView(long long llUser) : m_llUser(llUser) {}
    long long PlugInUserID() const override { return m_llUser; }
    long long m_llUser;
};

TEST_CASE("Editors are made, found and closed, and go with their plug-in")
{
    const KolxReleaseScope scope;
    std::vector<KolxRef<CTestView>> vMade;
    VXPlugInViewLoader::SetFactory([&](VXProxyPlugIn*, void const*, VXPlugInUserCommunicationChannel,
                                       __KolxDictionary const*) -> KitViewController* {
        // The id is worked out before the view is added: the first view gets 0 + 7 = 7, the second
        // 8. The vector adopts the reference that new brings, and the retain below adds one for
        // whoever receives the pointer.
        vMade.push_back(KolxAdopt(new CTestView(long(vMade.size()) + 7)));
        KolxRetain(vMade.back().Get());
        return vMade.back().Get();
    });
    const VXPlugInUserCommunicationChannel eChannel{};
    {
        CTestPlugIn run(NewInstanceCPlugInTestShell());
        void* pFirst = run->MakeEditorViewController(0, eChannel);
        void* pView = run->MakeEditorView(0, eChannel);
        REQUIRE(pFirst);
        CHECK(run->NumberOfEditorViewControllers() == 2);
        CHECK(run->GetEditorViewController(8LL) == vMade[1].Get());
        CHECK(run->GetEditorViewControllerWithView(pView) == vMade[1].Get());
        CHECK(run->CloseEditorView(pView));
        CHECK_FALSE(run->CloseEditorView(pView));
        CHECK(run->NumberOfEditorViewControllers() == 1);
        CHECK(run->CloseEditor(0));
        CHECK(run->NumberOfEditorViewControllers() == 0);
        // This editor is still open when the plug-in is destroyed at the end of the block, so the
        // plug-in has to let go of it.
        run->MakeEditorView(0, eChannel);
    }
    // The factory refers to vMade, a local of this case, so it must not outlive it.
    VXPlugInViewLoader::SetFactory(nullptr);
    // A count of 1 is the vector's own reference: nobody else holds on to a view, whichever way it
    // was closed.
    for (auto& pView : vMade)
        CHECK(pView->RetainCount() == 1);
}

TEST_CASE("The list of plug-ins is the one of the host")
{
    struct TCase
    {
        CDSPLibLoader::TDSPLibType m_eHost;
        long m_lCount;
    };
    for (const TCase c : { TCase{ CDSPLibLoader::kMainHost, 185 },
                           { CDSPLibLoader::kLiveHost, 175 },
                           { CDSPLibLoader::kSimpleDesktopHost, 121 },
                           { CDSPLibLoader::kSimpleMobileHost, 54 } }) {
        const long lCount = CDSPLibLoader::InitPlugInsForHost(c.m_eHost);
        CHECK(lCount == c.m_lCount);
        // Goes from index to the two ids and back. If two plug-ins shared the same pair, one of
        // them would come back with the other's index.
        for (long i = 0; i < lCount; ++i)
            CHECK(CDSPLibLoader::GetPlugInIndexByIDAndSubID(CDSPLibLoader::GetPlugInIDByIndex(i),
                                                            CDSPLibLoader::GetPlugInSubIDByIndex(i)) == i);
    }
}

class CClient : public CTimedIdleClient
{
public:
    // Clients are locals, so they leave the timer before their memory goes.
    ~CClient() override { UnregisterFromTimedIdle(); }
    void TimedIdle() override { ++m_iCalls; }
    int m_iCalls = 0;
};

TEST_CASE("Idle clients tick twenty times a second while they are registered")
{
    CClient a, b;
    a.RegisterForTimedIdle();
    // Registering twice counts once: the second measured below brings 20 calls, not 40.
    a.RegisterForTimedIdle();
    MainLoop::Advance(1.1);
    a.m_iCalls = 0;
    b.RegisterForTimedIdle();
    // b joined a timer that was already running, so its first tick may fall outside this second;
    // hence 19 is enough for it.
    MainLoop::Advance(1.0);
    CHECK(a.m_iCalls == 20);
    CHECK(b.m_iCalls >= 19);
    a.UnregisterFromTimedIdle();
    // With the sleep timer on, a whole second leaves b at 21 or less, where twenty more ticks
    // would have made it at least 39.
    CTimedIdle::Instance()->PowerSavingsSleepTimer(true);
    MainLoop::Advance(1.0);
    CHECK(b.m_iCalls <= 21);
    CTimedIdle::Instance()->PowerSavingsSleepTimer(false);
    MainLoop::Advance(1.0);
    CHECK(a.m_iCalls == 20);
    CHECK(b.m_iCalls >= 38);
}

TEST_CASE("A data source hears of its plug-in's end, and may go first")
{
    VXBaseViewDataSourceConnection connection;
    CHECK_FALSE(VXDSPViewDataSourceBase::initWithPlugIn(nullptr));
    {
        const auto pShort = KolxAdopt(VXDSPViewDataSourceBase::initWithPlugIn(&connection));
        pShort->setShouldProvideData(true);
    }
    // The short-lived source was providing data when it was released, so it must have left this
    // list by itself.
    connection.m_DataSources.Iterate(1, nullptr); // it is no longer called

    auto pLong = KolxAdopt(VXDSPViewDataSourceBase::initWithPlugIn(&connection));
    CHECK_FALSE(pLong->providingPlugIn());
    pLong->setShouldProvideData(true);
    CHECK(pLong->providingPlugIn() == &connection);
    // Once the connection is closing and has told its sources, asking for data again doesn't bring
    // the plug-in back.
    connection.m_bClosing = true;
    connection.m_DataSources.Iterate(0, &connection);
    pLong->setShouldProvideData(true);
    CHECK_FALSE(pLong->providingPlugIn());
}

TEST_CASE("Events print as one line")
{
    struct TCase
    {
        uint16_t m_u16Status;
        char const* m_pName;
    };
    // Unknown statuses are printed in hexadecimal: 257 is 101. 40000 has the top bit of its 16 set
    // and is extended with its sign, which gives ffff9c40.
    for (const TCase c : { TCase{ 146, "st_NoteOn" },
                           { 257, "unknown status 101" },
                           { 40000, "unknown status ffff9c40" },
                           { 65535, "st_AllStati" } }) {
        std::ostringstream stream;
        stream << VXDSPEvent{ .m_llPosition = 12,
                              .m_llLength = 3,
                              .m_u16Status = c.m_u16Status,
                              .m_u8Channel = 3,
                              .m_u8Data1 = 60,
                              .m_u8Data2 = 100 };
        CHECK(stream.str() == "VXDSPEvent Pos 12 Length 3 Ch3 0x" + std::string(c.m_pName) + " MB1 60 MB2 100");
    }
}
